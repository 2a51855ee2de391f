/*
 * Throws props around a room and moves held ones against tables, walls and desks, then checks that
 * physics doesn't let them pass through. After the first test, the cases build a FullHands world
 * with boxes as obstacles, choose a rest pose, bring the hands there with moveHands, usually take
 * an item, and run for a moment so that the grip settles. Then the controller is led into or past
 * the obstacle, where nothing stops it, while the physical hand and the item must stay back. Once
 * the way is free, hand or item must return to the anchor.
 */
#include "game/player/player_teleport.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

// The game's own props never fall through tables and walls, fly off or shake.
namespace {
// Frames per second. The slow rate is the hard one for thin obstacles: at 30 frames a second and
// 10 m/s, a controller moves 0.33 m between two frames, while the thinnest walls here are 2 cm
// thick.
constexpr float rates[] = {30, 72, 120};
const char* const props[] = {"bandage_roll",  "bottle",  "oximeter", "pen",        "plush_toy",
                             "reflex_hammer", "syringe", "tweezers", "rubber_ball"};
}

// Throws 45 items, five rounds of nine props, into one world with 0.1 s between them, so that they
// can also hit and pile up on each other. After five more seconds, their places and speeds are
// checked.
TEST(SolidGround, ThrownItemsStayInTheRoomAndComeToRest) {
    for (float rate : rates)
        for (float speed : {0.0f, 8.0f, 30.0f}) { // metres a second
            SCOPED_TRACE(format("{0} frames a second, {1} m/s", rate, speed));
            GameWorld world;
            content().load<Template>("models/clinic.glb")->instantiate(world);
            content().load<Template>("models/tray.glb")->instantiate(world).setPosition({0.95f, 0.834f, 0.35f});
            auto wall = [&](const char* name) { return world.find(name)->get<Collider>()->bounds().center; };
            float left = wall("wall_left_collider").x, right = wall("wall_right_collider").x;
            // Which of the two z values is the smaller one is left open. The check below therefore
            // sorts them with min and max, while x relies on left being less than right.
            float near = wall("wall_near_left_collider").z, far = wall("wall_far_collider").z;

            // The fixed seed is set anew for each combination of rate and speed, so a failing
            // throw can be repeated, and the combinations differ in nothing but rate and speed.
            Random dice(7);
            std::vector<Ref<SceneObject>> thrown;
            for (int i = 0; i < 5; ++i)
                for (const char* prop : props) {
                    SceneObject& object = content().load<Template>("props/" + std::string(prop))->instantiate(world);
                    // The first round starts above the tray, at the same x and z, and is thrown
                    // straight down. A thin tray hit at 30 m/s is a harder test than the floor.
                    bool ontoTray = i == 0;
                    Vector3 from = ontoTray ? Vector3(0.95f, 1.3f, 0.35f)
                                            : Vector3(dice.range(-1.0f, 1.0f), 1.4f, dice.range(-1.0f, 1.0f));
                    object.setPose({from, dice.rotation()});
                    object.get<Body>()->setVelocity((ontoTray ? -up : dice.onSphere()) * speed);
                    object.get<Body>()->setAngularVelocity(dice.onSphere() * speed);
                    thrown.push_back(object);
                    // Lets the item get out of the way before the next one appears. In the first
                    // round, all props start at the same point and would otherwise overlap.
                    world.run(0.1, 1 / rate);
                }
            world.run(5, 1 / rate);
            for (auto& object : thrown) {
                Vector3 at = object->position();
                // Two centimetres below zero are allowed, because resting bodies may sink in a
                // little. The upper limit of 3 m catches items that were flung upwards.
                EXPECT_TRUE(at.y > -0.02f && at.y < 3 && at.x > left && at.x < right && at.z > std::min(near, far) &&
                            at.z < std::max(near, far))
                    << object->name() << " at " << at.x << " " << at.y << " " << at.z;
                if (object->name() != "rubber_ball(Clone)") { // the ball bounces and rolls for a long time
                    EXPECT_LT(length(object->get<Body>()->velocity()), 0.05f) << object->name();
                }
            }
        }
}

// Swings a held item down at the table and then forward at the wall. The table's top is at 0.78 +
// 0.02 = 0.8 m, and the wall's front is at z = 1.31 - 0.01 = 1.3, which are the limits for the
// centre of mass below.
TEST(SolidGround, ItemsSwungAgainstATableOrAWallStayOnTheirSide) {
    for (float rate : rates)
        for (const char* prop : {"pen", "reflex_hammer", "bottle"})
            for (float speed : {4.0f, 10.0f}) { // metres a second
                SCOPED_TRACE(format("{0} frames a second, {1} at {2} m/s", rate, prop, speed));
                FullHands w(rate);
                w.world.box("Table", {0, 0.78f, 0.9f}, {2, 0.04f, 0.8f});
                w.world.box("Wall", {0, 1.5f, 1.31f}, {4, 3, 0.02f});
                FullHands::Side& side = w.sides[1];
                side.rest.position = {0.25f, 1.1f, 0.8f};
                w.moveHands(0.5f, [](auto& s, float) { return s.rest; });
                Body& body = *w.take(side, prop).object().get<Body>();
                w.run(0.6);
                for (Vector3 direction : {-up, forward})
                    for (float t = 0; t < 1; t += w.frame) { // to the obstacle, wait, and back
                        // The controller goes 0.6 m, which is past both obstacles: down to y = 0.5
                        // below the table, or forward to z = 1.4 behind the wall. It waits until t
                        // = 0.6 and returns at 1.5 m/s. Both formulas give 0.6 at t = 0.6, so
                        // there is no jump.
                        float offset = t < 0.6f ? std::min(t * speed, 0.6f) : 1.5f * (1 - t);
                        side.device->set(Pose{side.rest.position + direction * offset});
                        w.world.frame(w.frame);
                        // Checked after every frame, because an item that passes through and comes
                        // back would look fine at the end. ASSERT leaves the whole test at the
                        // first bad frame.
                        ASSERT_GT(body.worldCenterOfMass().y, 0.8f);
                        ASSERT_LT(body.worldCenterOfMass().z, 1.3f);
                        // The item may be faster than the controller while it catches up, but must
                        // not be shot away: at 4 m/s, the limit is 11 m/s.
                        ASSERT_LT(length(body.velocity()), 2 * speed + 3);
                    }
                w.moveHands(1, [](auto& s, float) { return s.rest; });
                EXPECT_TRUE(side.item->BeingHeld);
                // Being held isn't enough. The item must also have lost the offset that the
                // obstacle forced on it.
                EXPECT_LT(distance(side.item->GetGrabPoint()->position(), side.anchor->position()), 0.01f);
            }
}

// Presses long thin items against a wall of 2 cm with three ways of holding them. The controller
// moves at 6 m/s from z = 0.9 to 1.6, well behind the wall, and stays there.
TEST(SolidGround, ItemsPushedAgainstAThinWallStayInFrontOfIt) {
    for (float rate : rates)
        for (GrabPhysics kind : {GrabPhysics::Velocity, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint})
            for (auto [prop, pitch] :
                 {std::pair("pen", -90.0f), {"swab", -90.0f}, {"syringe", 0.0f}, {"syringe", 45.0f}}) {
                SCOPED_TRACE(format("{0} frames a second, {1} turned by {2}, kind {3}", rate, prop, pitch, int(kind)));
                FullHands w(rate);
                w.world.box("Wall", {0, 1.5f, 1.31f}, {4, 3, 0.02f});
                FullHands::Side& side = w.sides[1];
                // The pitch also sets a smaller yaw, so that the item meets the wall at a slant:
                // -90 degrees of pitch give -60 degrees of yaw.
                side.rest = {{0.25f, 1.1f, 0.9f}, euler(pitch, pitch / 1.5f, 0)};
                w.moveHands(0.5f, [](auto& s, float) { return s.rest; });
                Body& body = *w.take(side, prop, kind).object().get<Body>();
                w.run(0.6);
                for (float t = 0; t < 1; t += w.frame) {
                    side.device->set(Pose{side.rest.position + forward * std::min(t * 6, 0.7f), side.rest.rotation});
                    w.world.frame(w.frame);
                    ASSERT_LT(body.worldCenterOfMass().z, 1.31f);
                }
                // With the two joint kinds, the hand must stop close to the wall together with its
                // item. With Velocity, the limit of 2 lies beyond the controller's farthest point
                // at 1.6, so it only catches a hand that flies off.
                EXPECT_LT(side.hand->rigid->simulatedPose().position.z, kind == GrabPhysics::Velocity ? 2 : 1.4f)
                    << "the hand pulls too far away from the item";
                w.moveHands(1, [](auto& s, float) { return s.rest; });
                EXPECT_LT(distance(side.item->GetGrabPoint()->position(), side.anchor->position()), 0.01f);
            }
}

// Starts with the hand under a desk and pulls the controller straight through its top. The item or
// the empty hand must find its way around the edge instead of staying caught below.
TEST(SolidGround, ItemsPickedUpBelowADeskReachTheController) {
    for (float rate : rates)
        for (const char* prop : {"pen", "syringe", "tweezers", "nothing"})
            // In front of the desk, and beside its corner
            for (Vector3 place : {Vector3(0.25f, 1.1f, 0.5f), Vector3(0.9f, 1.5f, 0.3f)}) {
                SCOPED_TRACE(format("{0} frames a second, {1} to {2}", rate, prop, place));
                FullHands w(rate);
                // The top spans y = 0.725 to 0.755 and z = 0.6 to 1.2. On the way to the first
                // place, the controller reaches y = 0.725 at z = 0.69, so the straight path does
                // hit the board.
                w.world.box("Top", {0.1f, 0.74f, 0.9f}, {1.2f, 0.03f, 0.6f});
                w.world.box("Side", {0.69f, 0.36f, 0.9f}, {0.02f, 0.72f, 0.6f});
                FullHands::Side& side = w.sides[1];
                side.rest.position = {0.45f, 0.1f, 1};
                w.moveHands(0.7f, [](auto& s, float) { return s.rest; });
                // The comparison needs a std::string, since comparing two char pointers would
                // compare addresses. Without an item, the check at the end measures the hand
                // itself.
                if (prop != std::string("nothing")) w.take(side, prop);
                w.run(0.4);
                w.moveHands(2, [&](auto& s, float t) {
                    // The controller arrives after 0.6 s. The rest of the two seconds is time for
                    // the item to slide out and catch up.
                    return Pose{s.isRight ? lerp(s.rest.position, place, std::min(t / 0.6f, 1.0f)) : s.rest.position};
                });
                const SceneObject& shown = side.item ? *side.item->GetGrabPoint() : side.hand->object();
                EXPECT_LT(distance(shown.position(), side.anchor->position()), 0.01f);
            }
}

// The left hand passes a bouncing pen to the right one, which lifts it against the desk from below.
TEST(SolidGround, PassedItemsSlideOutFromBelowADesk) {
    FullHands w(72);
    w.world.box("Top", {0.1f, 0.74f, 0.9f}, {1.2f, 0.03f, 0.6f});
    w.sides[0].rest.position = {0.25f, 0.1f, 1};
    w.sides[1].rest.position = {0.45f, 0.1f, 1};
    w.moveHands(0.7f, [](auto& s, float) { return s.rest; });
    Pose place = w.sides[0].anchor->pose();
    // The pen is created at the left hand's anchor, so the left hand can take it without having to
    // pull it closer first.
    Grabbable& pen = *content().load<Template>("props/pen")->instantiate(w.world, nullptr, &place).get<Grabbable>();
    auto rubber = make<PhysicsMaterial>();
    rubber->bounciness = 0.5f;
    for (Collider* part : pen.object().allInChildren<Collider>()) part->setMaterial(rubber);
    pen.ParentHandModel = false; // the hands get copies of its colliders
    HandPhysics& right = *w.sides[1].hand;
    for (auto& side : w.sides) {
        // The order of the sides matters: the left hand grabs first, and then the right one takes
        // the pen while the left still has it.
        side.hand->ThisGrabber->GrabGrabbable(&pen, false, nullptr);
        w.run(0.4);
    }
    // The loop below goes through the copies under this root, so the test can't continue without
    // it.
    ASSERT_TRUE(right.GrabbableColRoot());
    float friction = 1;
    w.moveHands(2, [&](auto& s, float t) {
        // Keeps the lowest friction seen during the whole pull, because it may be lowered for just
        // a short time. The test expects that it reached exactly 0, so that the pen can slide
        // along the board.
        for (Collider* copy : right.GrabbableColRoot()->template allInChildren<Collider>())
            friction = std::min(friction, copy->material()->friction);
        return Pose{s.isRight ? lerp(s.rest.position, Vector3(0.25f, 1.1f, 0.5f), std::min(t / 0.6f, 1.0f))
                              : s.rest.position};
    });
    EXPECT_EQ(friction, 0);
}

// While the controller itself is inside the cupboard, the item stays behind the cupboard.
TEST(SolidGround, ItemsStuckBehindACupboardReturnToTheVisibleHand) {
    for (const char* prop : {"pen", "plaster"})
        for (bool isSeen : {true, false}) {
            SCOPED_TRACE(format("{0}, {1}", prop, isSeen));
            FullHands w(72);
            w.world.box("Cupboard", {0.25f, 0.6f, 1}, {1, 1.2f, 0.2f});
            FullHands::Side& side = w.sides[1];
            side.rest.position = {0.25f, 0.9f, 1.35f};
            w.moveHands(0.3f, [](auto& s, float) { return s.rest; });
            w.take(side, prop);
            w.run(0.5);
            // The pose doesn't depend on the time, so the controller jumps to its new place at
            // once and then stays for two seconds.
            w.moveHands(2, [&](auto& s, float) {
                return Pose{s.rest.position - forward * (s.isRight ? isSeen ? 0.8f : 0.33f : 0)};
            });
            float off = distance(side.item->GetGrabPoint()->position(), side.anchor->position());
            if (isSeen) EXPECT_LT(off, 0.01f);
            else EXPECT_GT(side.item->object().get<Body>()->worldCenterOfMass().z, 1.1f);
        }
}

// A teleport or turn puts the controller behind the wall. The hand stays in front until the player draws the arm back.
TEST(SolidGround, HandsDoNotReachThroughAWallAfterATeleportOrTurn) {
    for (bool turns : {false, true}) // with snap turns next to the wall
        for (const char* prop : {"", "pen", "tweezers", "plush_toy"}) {
            SCOPED_TRACE(format("{0} {1}", turns ? "turned with" : "teleported with", prop));
            FullHands w(72);
            w.world.box("Wall", {5, 1.5f, 5.35f}, {4, 3, 0.02f});
            FullHands::Side& side = w.sides[1];
            side.rest.position = {0.1f, 1.2f, 0.55f};
            w.moveHands(0.3f, [](auto& s, float) { return s.rest; });
            if (*prop) w.take(side, prop);
            // The hand is held 0.55 m ahead of the player, so a teleport to z = 5 puts the
            // controller at 5.55, behind the wall at 5.34 to 5.36. With turns, the player first
            // faces along the wall.
            w.player->inChildren<PlayerTeleport>()->TeleportPlayer({5, 0, 5}, turns ? euler(0, 90, 0) : noRotation);
            w.run(0.5);
            // The stick is centred between the two flicks so that they count as separate turns.
            // Together they must bring the controller behind the wall, which the ASSERT below
            // makes sure of. Otherwise the test would prove nothing.
            for (int i = 0; i < 2 && turns; ++i) {
                w.rightStick = {-1, 0};
                w.run(0.1);
                w.rightStick = {0, 0};
                w.run(0.2);
            }
            ASSERT_GT(side.anchor->position().z, 5.45f);
            auto reach = [&] {
                return side.item ? side.item->object().get<Body>()->worldCenterOfMass().z
                                 : side.hand->object().position().z;
            };
            EXPECT_LT(reach(), 5.36f);
            // Drawing the arm back by 0.4 m brings the controller from z = 5.55 to 5.15, in front
            // of the wall again.
            w.moveHands(0.5f, [](auto& s, float t) { return Pose{s.rest.position - forward * std::min(t, 0.4f)}; });
            w.run(0.5);
            EXPECT_LT(distance(side.item ? side.item->GetGrabPoint()->position() : side.hand->object().position(),
                               side.anchor->position()),
                      0.01f);
        }
}

// While a hand holds tweezers, their colliders belong to the hand.
TEST(SolidGround, PressedTweezersKeepTheHandAboveTheTable) {
    // Stands outside the loop, so that the twelve runs get different rotations. The seed makes
    // them the same each time the test runs.
    Random dice(3);
    for (int i = 0; i < 12; ++i) {
        SCOPED_TRACE(i);
        FullHands w(rates[i % 3]);
        w.world.box("Table", {0, 0.735f, 1}, {3, 0.03f, 1.2f});
        FullHands::Side& side = w.sides[1];
        side.rest.position = {0.2f, 1.2f, 0.7f};
        w.moveHands(0.3f, [](auto& s, float) { return s.rest; });
        w.take(side, "tweezers");
        w.run(0.4);
        Quaternion turned = euler(dice.range(-90.0f, 90.0f), dice.range(-90.0f, 90.0f), dice.range(-180.0f, 180.0f));
        w.moveHands(0.3f, [&](auto& s, float t) {
            return Pose{s.rest.position, slerp(noRotation, s.isRight ? turned : noRotation, t / 0.3f)};
        });
        for (float t = 0; t < 1; t += w.frame) {
            float part = std::min(t / 0.4f, 1.0f);
            // The factor rises from 0 to 1 with no speed at either end: a part of 0.5 gives 0.25 *
            // 2 = 0.5, or 0.35 m. The controller ends at y = 0.5, far below the table top at 0.75.
            side.device->set(Pose{side.rest.position - up * (0.7f * part * part * (3 - 2 * part)), turned});
            w.world.frame(w.frame);
            ASSERT_GT(side.hand->rigid->simulatedPose().position.y, 0.7f);
        }
    }
}

// A patient's swelling can be right beside a trolley. The hand must not stay on top because its heel is above the edge.
TEST(SolidGround, TweezersReachDownBesideATable) {
    for (float rate : rates)
        for (float gap : {0.04f, 0.06f}) { // metres between the hand and the edge
            SCOPED_TRACE(format("{0} frames a second, {1} m", rate, gap));
            FullHands w(rate);
            FullHands::Side& side = w.sides[1];
            side.rest = {{0.2f, 1.2f, 0.7f}, euler(0, -80, 0)};
            // Half the width is added to the centre, so the near edge lies exactly the gap away
            // from the hand: with 0.04, at x = 0.24. The controller ends at y = 0.7, below the
            // board, and the hand must get there.
            w.world.box("Table", {0.2f + gap + 0.3f, 0.826f, 0.7f}, {0.6f, 0.016f, 0.4f});
            w.moveHands(0.3f, [](auto& s, float) { return s.rest; });
            w.take(side, "tweezers");
            w.run(0.4);
            w.moveHands(0.5f, [](auto& s, float t) {
                return s.isRight ? Pose{s.rest.position - up * t, s.rest.rotation} : s.rest;
            });
            w.run(0.5);
            EXPECT_LT(distance(side.hand->object().position(), side.anchor->position()), 0.02f);
        }
}

// The hand is drawn ahead of the last physics step, which doesn't know yet that the table will stop the hand.
TEST(SolidGround, HandsThatSlapATableAreShownAboveIt) {
    for (float rate : rates)
        for (float speed : {2.0f, 8.0f}) { // metres a second
            SCOPED_TRACE(format("{0} frames a second, {1} m/s", rate, speed));
            FullHands w(rate);
            w.world.box("Table", {0, 0.735f, 1}, {3, 0.03f, 1.2f});
            FullHands::Side& side = w.sides[1];
            side.rest.position = {0.2f, 1.1f, 0.7f};
            w.moveHands(0.4f, [](auto& s, float) { return s.rest; });
            for (float t = 0; t < 0.5f; t += w.frame) {
                side.device->set(Pose{side.rest.position - up * std::min(t * speed, 0.6f)});
                w.world.frame(w.frame);
                // Checks the model that the player sees, not the physical body. The table's
                // surface is at 0.735 + 0.015 = 0.75, so the model's origin may never be drawn
                // below it.
                ASSERT_GT(side.hand->HandModelOffset->position().y, 0.75f);
            }
        }
}

TEST(SolidGround, TweezersThatSlapATableAreShownAboveIt) {
    for (float rate : rates)
        for (float speed : {1.0f, 3.0f}) // metres a second
            for (Vector3 turn : {Vector3(0), Vector3(40, 0, 0), Vector3(60, 0, 30)}) {
                SCOPED_TRACE(format("{0} frames a second, {1} m/s, held at {2}", rate, speed, turn));
                FullHands w(rate);
                w.world.box("Table", {0, 0.735f, 1}, {3, 0.03f, 1.2f});
                FullHands::Side& side = w.sides[1];
                side.rest = {{0.2f, 1.2f, 0.7f}, euler(turn)};
                w.moveHands(0.5f, [](auto& s, float) { return s.rest; });
                SceneObject& tip = *w.take(side, "tweezers").object().child("ClampPoint");
                w.run(0.8);
                for (float t = 0; t < 0.8f; t += w.frame) {
                    side.device->set(Pose{side.rest.position - up * std::min(t * speed, 0.5f), side.rest.rotation});
                    w.world.frame(w.frame);
                    // The tip may sink 2 cm into the surface at 0.75, but not come out at the
                    // underside at 0.72.
                    ASSERT_GT(tip.position().y, 0.73f) << t;
                }
            }
}
