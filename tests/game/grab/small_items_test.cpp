/*
 * Simulated hands approach, lift, hit or catch small props, and the tests check which item ends up
 * in the hand or how far it was moved. A test places its props, then feeds poses to a side's
 * device and sets its grip while the world advances frame by frame; the outcome is read from
 * HeldGrabbable, BeingHeld or the centre of mass. The fixture's world and random numbers are
 * shared by the rounds of a test, so most loops destroy their prop and send the controller back to
 * rest before the next round. The test of thrown items builds a new world for each case instead.
 */
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

// Hands reach for, carry or hit light items on a table. The parameter is the frame rate.
namespace {
struct SmallItems : testing::TestWithParam<float> {
    FullHands w{GetParam()};
    // The fixed seed gives each test the same tremor and directions on each run, so a failing
    // round can be repeated.
    Random dice{3};
    SmallItems() {
        // The top of the table is at 0.4 + 0.8 / 2 = 0.8 m, so put() drops its items from 6 cm
        // above it by default and lets them settle.
        w.world.box("Table", {0, 0.4f, 0.8f}, {2, 0.8f, 1});
        for (auto& side : w.sides) side.grip = 0;
    }
    SceneObject& put(const std::string& prop, const Pose& place = {{0, 0.86f, 0.6f}}, float seconds = 1) {
        SceneObject& object = content().load<Template>("props/" + prop)->instantiate(w.world);
        object.setPose(place);
        w.run(seconds);
        return object;
    }
    Vector3 centreOfMass(SceneObject& object) { return object.get<Body>()->worldCenterOfMass(); }
    // Moves the controller with a slight tremor, like a real hand.
    void move(FullHands::Side& side, const Pose& from, const Pose& to, float seconds) {
        // The position stops one step short of the target: at 30 frames per second, a move of 0.2
        // s ends about 5/6 of the way. Callers therefore hold the target pose afterwards. The
        // rotation is that of the target from the first frame on, and equal poses keep the hand in
        // place, apart from the tremor.
        for (float t = 0; t < seconds; t += w.frame) {
            side.device->set(
                Pose{lerp(from.position, to.position, t / seconds) + dice.onSphere() * 0.001f, to.rotation});
            w.world.frame(w.frame);
        }
    }
};
}

TEST_P(SmallItems, AreGrabbedWithoutBeingPushedAway) {
    const struct {
        const char* from;
        Vector3 offset; // metres, for the right hand
        Vector3 turn;   // of its wrist
    } approaches[] = {{"above", {0, 0.2f, 0}, {20, 0, 90}},
                      {"the side", {0.2f, 0.05f, -0.05f}, {0, 0, 20}},
                      {"the front", {0, 0.1f, -0.2f}, {30, 0, 45}}};
    // Items, and the distance in metres that the palm may roll them
    const std::pair<const char*, float> items[] = {
        {"sweet", 0.005f}, {"strawberry", 0.005f},  {"pen", 0.005f},       {"tweezers", 0.005f},
        {"swab", 0.005f},  {"sticker_roll", 0.08f}, {"rubber_ball", 0.08f}};
    for (auto& [prop, maxRoll] : items)
        for (auto& approach : approaches)
            for (float seconds : {0.6f, 0.2f})
                for (auto& side : w.sides) {
                    SCOPED_TRACE(format("{0} from {1} in {2} s by the {3} hand", prop, approach.from, seconds,
                                        side.isRight ? "right" : "left"));
                    SceneObject& object = put(prop, {{0, 0.86f, 0.6f}, euler(0, dice.range(0.0f, 360.0f), 0)});
                    // The hand misses the item by 2 cm in a random direction. The height of this
                    // offset is made positive below, so that the hand is not aimed into the table.
                    Vector3 place = centreOfMass(object), beside = dice.onSphere() * 0.02f,
                            mirror(side.isRight ? 1 : -1, 1, 1);
                    // The left wrist is a mirror image in x, which reverses turns about y and z.
                    // The y turns are 0 in the table above, so only z needs the sign.
                    Quaternion wrist = euler(approach.turn * Vector3(1, 1, mirror.x));
                    beside.y = std::abs(beside.y);
                    // Puts a point 5 mm above and 22 mm in front of the hand's origin, in the
                    // hand's own axes, at the item's centre before the random offset is added.
                    Pose there{place - wrist * Vector3(0, 0.005f, 0.022f) + beside, wrist},
                        before{there.position + approach.offset * mirror, wrist};
                    move(side, before, before, 0.3f);
                    move(side, before, there, seconds);
                    move(side, there, there, 0.1f);
                    // Measured before the fingers close, so this is the effect of the approach
                    // alone.
                    EXPECT_LT(distance(centreOfMass(object), place), maxRoll);
                    // Half a frame makes move() run exactly one frame, so the grip closes
                    // gradually. At 30 frames per second it takes the values 0, 0.28, 0.56 and
                    // 0.83, and the line after the loop completes it.
                    for (float t = 0; t < 0.12f; t += w.frame)
                        side.grip = t / 0.12f, move(side, there, there, w.frame / 2);
                    side.grip = 1;
                    move(side, there, there, 0.5f);
                    EXPECT_EQ(side.hand->ThisGrabber->HeldGrabbable, object.get<Grabbable>());
                    side.grip = 0;
                    object.destroyNow();
                    side.device->set(side.rest);
                }
}

TEST_P(SmallItems, StayOnAnOpenHand) {
    for (const char* prop : {"sweet", "strawberry", "bandage_roll"})
        for (auto& side : w.sides) {
            SCOPED_TRACE(format("{0}, {1} hand", prop, side.isRight ? "right" : "left"));
            // A quarter turn, in opposite directions for the two hands, makes the palm face up.
            Pose low{{0, 1.1f, 0.3f}, euler(0, 0, side.isRight ? -90 : 90)},
                high{low.position + up * 0.2f, low.rotation};
            move(side, low, low, 0.7f);
            SceneObject& object = put(prop, {low.position + Vector3(0, 0.06f, 0.01f)}, 0);
            move(side, low, low, 0.7f);
            move(side, low, high, 1);
            // The hand rises from 1.1 m to 1.3 m. An item that slid off would lie on the table or
            // the floor, well below this height.
            EXPECT_GT(centreOfMass(object).y, 1.25f);
            object.destroyNow();
            side.device->set(side.rest);
        }
}

// Fast hands and hands that were closed before don't reach for an item, so they collide with it.
TEST_P(SmallItems, AreKnockedAwayByBlowsAndFists) {
    FullHands::Side& side = w.sides[1];
    const struct {
        const char* by;
        const char* prop;
        float grip, seconds;
    } cases[] = {{"a blow", "rubber_ball", 0, 0.25f},
                 {"a fist", "rubber_ball", 1, 0.6f},
                 {"a fist", "pen", 1, 0.6f},
                 {"an open palm", "rubber_ball", 0, 1.5f},
                 {"an open hand", "bottle", 0, 0.6f}};
    for (auto& c : cases) {
        SCOPED_TRACE(format("{0} by {1}", c.prop, c.by));
        SceneObject& object = put(c.prop);
        Vector3 place = centreOfMass(object);
        // The hand covers 0.7 m towards negative x, through the item's place. This makes 2.8 m/s
        // for the blow and about 0.5 m/s for the slow open palm.
        Pose from{place + Vector3(0.3f, 0.02f, -0.02f)}, to{place + Vector3(-0.4f, 0.02f, -0.02f)};
        side.grip = c.grip;
        move(side, from, from, 0.7f); // long enough that the closed grip no longer grabs
        move(side, from, to, c.seconds);
        w.run(0.3);
        EXPECT_LT(centreOfMass(object).x, place.x - 0.05f);
        side.grip = 0;
        object.destroyNow();
        side.device->set(side.rest);
        w.run(0.3);
    }
}
// The hand is a little behind its controller, and still above the first item when the fingers close.
TEST_P(SmallItems, FastHandTakesTheItemThatItReachesForNotOneOnItsWay) {
    const Vector3 place{0.25f, 0.82f, 0.7f};
    Grabbable& wanted = w.world.item("Earpiece", place, Vector3(0.03f), 0.1f);
    // This item lies 8 cm nearer to the start, so the hand passes above it on its way to the other
    // one.
    w.world.item("Chestpiece", place - Vector3(0, 0, 0.08f), Vector3(0.03f), 0.1f);
    FullHands::Side& side = w.sides[1];
    side.device->set(Pose{place + Vector3(0, 0.3f, -0.25f)});
    w.run(0.5);
    constexpr float duration = 0.2f;
    // Ends with the first item that the hand takes, right or wrong, or after a second without one.
    for (float t = 0; !side.hand->HoldingObject() && t < 1; t += w.frame) {
        float part = std::min(t / duration, 1.0f);
        // The curve has no speed at its ends and passes 0.5 at half time. In between, the
        // controller reaches about 3.5 m/s.
        part = part * part * part * (10 - 15 * part + 6 * part * part); // speeds up and slows down like an arm
        side.device->set(Pose{place + Vector3(0, 0.02f, 0) + Vector3(0, 0.28f, -0.25f) * (1 - part)});
        side.grip = t < duration ? 0.0f : 1.0f;
        w.world.frame(w.frame);
    }
    EXPECT_EQ(side.hand->ThisGrabber->HeldGrabbable, &wanted);
}

// The positions of long items are at one of their ends, so another item's position is often closer to the hand.
TEST_P(SmallItems, AreTakenWhereTheFingersClose) {
    const Quaternion flat = euler(90, 0, 0);
    const Vector3 above{40, 0, 70}, beside{0, 0, 0}; // rotations of the right wrist
    const struct {
        const char* prop;
        Pose place;
        Vector3 turn;
    } tray[] = {{"syringe", {{-0.1f, 0.81f, 0.56f}, flat}, above},
                {"tweezers", {{0, 0.806f, 0.62f}, flat}, above},
                {"swab", {{0.1f, 0.804f, 0.6f}, flat}, above},
                {"apple", {{-0.12f, 0.835f, 0.76f}}, above},
                {"bottle", {{0.02f, 0.8f, 0.7f}}, beside}};
    std::vector<SceneObject*> items;
    // The items stay on the tray together, so the neighbours compete for the hand in each round.
    // Their order matches that of the tray, which the indices below rely on.
    for (auto& one : tray) items.push_back(&put(one.prop, one.place, 0.2f));
    for (size_t i = 0; i < items.size(); ++i)
        for (auto& side : w.sides) {
            SCOPED_TRACE(format("{0} by the {1} hand", tray[i].prop, side.isRight ? "right" : "left"));
            // The previous round lifted or pushed items, so they are laid back before a centre of
            // mass is read.
            for (size_t k = 0; k < items.size(); ++k) items[k]->setPose(tray[k].place);
            Vector3 mirror(side.isRight ? 1 : -1, 1, 1), grip = Vector3(-0.015f, 0.017f, 0.04f) * mirror;
            Quaternion wrist = euler(tray[i].turn * Vector3(1, 1, mirror.x));
            // Brings the grip point, given in the hand's axes, to the item's centre of mass.
            Pose there{centreOfMass(*items[i]) - wrist * grip, wrist},
                before{there.position + Vector3(0, 0.1f, -0.2f), wrist};
            move(side, before, before, 0.3f);
            move(side, before, there, 0.4f);
            side.grip = 1;
            move(side, there, there, 0.2f);
            Grabbable* held = side.hand->ThisGrabber->HeldGrabbable;
            EXPECT_EQ(held, items[i]->get<Grabbable>()) << "it holds " << (held ? held->object().name() : "nothing");
            side.grip = 0;
            move(side, before, before, 0.3f);
        }
}

INSTANTIATE_TEST_SUITE_P(At, SmallItems, testing::Values(30.0f, 72.0f, 120.0f),
                         [](auto& test) { return format("{0}", int(test.param)); });

TEST(ThrownItems, AreCaughtAtEachFrameRate) {
    for (float rate : {15.0f, 30.0f, 72.0f})
        for (float speed : {3.0f, 5.0f})
            for (int phase = 0; phase < 4; ++phase) {
                SCOPED_TRACE(format("{0} frames per second, {1} m/s, phase {2}", rate, speed, phase));
                FullHands w(rate);
                FullHands::Side& side = w.sides[1];
                side.grip = 0;
                side.device->set(Pose{side.rest.position, euler(-90, 90, 0)}); // the palm faces the ball
                w.run(0.5);
                SceneObject& ball = content().load<Template>("props/rubber_ball")->instantiate(w.world);
                // Each phase delays the arrival by a quarter of a frame, so the ball meets the
                // palm at different moments between two frames. At 15 frames per second and 3 m/s,
                // that is a shift of 5 cm.
                float flight = 0.4f + phase * w.frame / 4;
                Vector3 palm = side.hand->ThisGrabber->object().position();
                ball.setPosition(palm + Vector3(0, 0, speed * flight));
                ball.get<Body>()->setUsesGravity(false);
                ball.get<Body>()->setVelocity({0, 0, -speed});
                while (ball.position().z - palm.z > speed * (w.frame + 0.03f)) w.world.frame(w.frame);
                // The ball is still up to one frame and 30 ms away: at 15 frames per second and 3
                // m/s, about 29 cm. The hand must catch it even though it closes early.
                side.grip = 1;
                w.run(0.3);
                EXPECT_TRUE(ball.get<Grabbable>()->BeingHeld);
            }
}
