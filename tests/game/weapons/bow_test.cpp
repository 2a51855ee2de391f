/*
 * Lets simulated hands draw bows, and shoots arrows at boxes in a physics world. In the bow tests
 * one hand holds the bow while the other goes to its String child, takes an arrow with the trigger
 * or brings one along, and pulls back; the length of the draw decides the speed. The remaining
 * tests call ShootArrow directly and wait until Flying ends, to see where arrows stick, what they
 * damage and when they disappear. The tip of an arrow is taken to be 0.72 metres in front of its
 * origin throughout.
 */
#include "game/weapons/bow.h"

#include "game/controls/controller_changes.h"
#include "game/mechanisms/damageable.h"
#include "game/weapons/arrow.h"
#include "tests/game/mechanisms/range.h"

using namespace engine;
using namespace Hestan;

namespace {
struct Archery : Range {};
}

TEST_F(Archery, ArrowsFlyAsFastAsTheyWereDrawnAndLeaveTheHandEmpty) {
    SceneObject& object = put("workshop/bow", {0, 1.4f, 0});
    auto& bow = *object.get<Bow>();
    // The speed is this force times the draw in metres: 50 * 0.45 gives the 22.5 metres per second
    // expected below.
    bow.BowForce = 50;
    grab(object, other);
    run(0.5);
    SceneObject& string = *object.child("String");
    hand.target.setPosition(string.position());
    run(0.1);
    EXPECT_TRUE(bow.CanGrabArrow);
    world.input->RightTrigger = 1;
    run(0.1);
    ASSERT_TRUE(bow.GrabbedArrow) << "the hand takes an arrow from the string";
    // The bow forgets its arrow on release, so the test keeps its own reference for the flight.
    Ref<Arrow> arrow = bow.GrabbedArrow;
    hand.moveTo(object.toWorld({0, 0.03f, -0.45f}), 0.3f);
    run(0.1);
    EXPECT_LT(distance(arrow->object().position(), bow.ArrowKnock->position()), 0.001f)
        << "the arrow follows the string in the same frame";
    EXPECT_NEAR(bow.StringDistance, 0.45f, 0.005f);
    // Noted before the release, because the flight has to continue in the direction in which the
    // drawn arrow pointed.
    Vector3 ahead = arrow->object().forward();
    world.input->RightTrigger = 0;
    // Three frames are enough for the release, and so few that gravity hardly changes the speed or
    // the direction.
    world.frames(3, frame);
    EXPECT_FALSE(bow.GrabbedArrow);
    EXPECT_FALSE(hand.grabber->HoldingItem());
    Vector3 flight = arrow->object().get<Body>()->velocity();
    EXPECT_NEAR(length(flight), 22.5f, 0.5f);
    EXPECT_LT(angle(flight, ahead), 3);
    EXPECT_TRUE(arrow->Flying);
    EXPECT_TRUE(arrow->item()->AddControllerVelocityOnDrop) << "the arrow can be thrown later";
    hand.moveTo({1, 1, -1}, 0.2f);
    EXPECT_FALSE(bow.CanGrabArrow);
    SceneObject& lost = put("resources/Arrow2", {0, 5, 0});
    Ref<SceneObject> last = lost;
    // Shot straight up from a height of 5 metres, the arrow meets nothing, so its time alone can
    // end it within the 0.7 seconds.
    lost.get<Arrow>()->destroyTime = 0.5f;
    lost.get<Arrow>()->ShootArrow({0, 20, 0});
    run(0.7);
    EXPECT_FALSE(last) << "the arrow disappears after destroyTime";

    // A hand takes an arrow just before it would disappear, in a frame without a physics step.
    SceneObject& saved = put("resources/Arrow2", {0, 5, 0});
    last = saved;
    // The first run stops just short of 0.51 seconds and the second goes well beyond. The arrow
    // survives only if the grab cancels its removal.
    saved.get<Arrow>()->destroyTime = 0.51f;
    saved.get<Arrow>()->ShootArrow({0, 1, 0});
    world.run(0.506, 0.004f);
    hand.grabber->ForceGrab = true;
    hand.grabber->GrabGrabbable(saved.get<Grabbable>(), false, nullptr);
    world.run(0.2, 0.004f);
    EXPECT_TRUE(last);
}

TEST_F(Archery, ArrowsCanHitTheirShooterAfterASecond) {
    // The underside of the hat is at 18 - 0.1 = 17.9 metres. The tip starts at 1.72 and, slowed by
    // normal gravity, needs about 1.1 seconds to get there, just over the second in which an arrow
    // passes through its shooter.
    world.box("Hat", {0, 18, 0}, {2, 0.2f, 2}).setTag("Player");
    SceneObject& shaft = put("resources/Arrow2", {0, 1, 0});
    shaft.setPose({0, 1, 0}, fromTo(forward, up));
    shaft.get<Arrow>()->ShootArrow({0, 20, 0});
    run(2);
    EXPECT_NEAR(shaft.toWorld({0, 0, 0.72f}).y, 17.9f, 0.02f);
}

TEST_F(Archery, ArrowsStickWhereTheyHitAndFollowTheTarget) {
    struct {
        const char* what;
        float mass; // 0: no body
        bool kinematic, isStatic;
        float scale, distance; // metres
    } cases[] = {{"a wall", 0, false, true, 1, 5},   {"a board", 0, false, false, 1, 5},
                 {"a lift", 5, true, false, 1, 5},   {"a stretched lift", 5, true, false, 2, 5},
                 {"a crate", 5, false, false, 1, 5}, {"a wall nearby", 0, false, true, 1, 0.9f}};
    for (auto& c : cases) {
        // The box is 1 metre wide whatever its scale, since its size is divided by the scale that
        // is set next. Its front is exactly at c.distance.
        SceneObject& target = world.box("Bowl", {0, 1, c.distance + 0.5f}, Vector3(1) / c.scale, c.mass);
        target.setLocalScale({c.scale, c.scale, c.scale});
        target.isStatic = c.isStatic;
        if (c.mass > 0) {
            target.get<Body>()->setKinematic(c.kinematic);
            target.get<Body>()->setUsesGravity(false);
        }
        SceneObject& shaft = put("resources/Arrow2", {0.1f, 1.1f, -0.8f});
        auto& arrow = *shaft.get<Arrow>();
        arrow.ShaftCollider->setEnabled(false); // as on the bow
        shaft.setPose({0.1f, 1.2f, -0.8f}, noRotation);
        // The shot must start from rest, because ShootArrow keeps the speed that the arrow already
        // has.
        shaft.get<Body>()->setVelocity(Vector3(0));
        shaft.get<Body>()->setAngularVelocity(Vector3(0));
        arrow.ShootArrow({0, 0, 22.5f});
        Vector3 tip;
        ASSERT_TRUE(world.runUntil([&] { return !arrow.Flying; }, 1, frame)) << c.what;
        world.frames(2, frame);
        tip = shaft.toWorld({0, 0, 0.72f});
        // The local position is multiplied by the scale to get metres. At scale 2 the front is at
        // -0.25 in local units, which is again -0.5.
        EXPECT_NEAR(target.toLocal(tip).z * c.scale, -0.5f, 0.01f) << c.what;
        EXPECT_NEAR(shaft.position().x, 0.1f, 0.02f) << c.what;
        Vector3 at = target.toLocal(tip);
        // Each kind of target is moved in the way that suits it: kinematic bodies by moveTo, free
        // ones by their velocity, and objects without a body by their position. Static ones stay.
        if (c.kinematic) target.get<Body>()->moveTo(target.position() + Vector3(0.5f, 0, 0));
        else if (c.mass > 0) target.get<Body>()->setVelocity({1, 0, 0});
        else if (!c.isStatic) target.setPosition(target.position() + Vector3(0.5f, 0, 0));
        run(0.5);
        tip = shaft.toWorld({0, 0, 0.72f});
        if (c.scale == 1) {
            EXPECT_LT(distance(target.toLocal(tip), at), 0.01f) << c.what;
        }
        grab(shaft, hand); // the arrow must be removable
        run(0.5);
        // A wrongly released joint or overlap could fling the arrow away, so a rough limit is
        // enough here.
        EXPECT_LT(distance(shaft.position(), target.position()), 100) << c.what;
        EXPECT_FALSE(shaft.get<Body>()->isKinematic()) << c.what;
        hand.release();
        shaft.destroy();
        target.destroy();
        run(0.1);
    }
}

TEST_F(Archery, ArrowsStickBesideEachOther) {
    world.box("Board", {0, 1, 6}, {2, 2, 0.1f});
    Vector3 first;
    for (int i = 0; i < 4; ++i) {
        SceneObject& shaft = put("resources/Arrow2", {0, 1.2f, -0.8f});
        shaft.setPose({0, 1.2f, -0.8f}, noRotation);
        shaft.get<Body>()->setVelocity(Vector3(0));
        shaft.get<Body>()->setAngularVelocity(Vector3(0));
        // The earlier arrows stay in the board, directly in the line of this one. It must not be
        // stopped by their shafts.
        shaft.get<Arrow>()->ShootArrow({0, 0, 24});
        run(1);
        Vector3 tip = shaft.toWorld({0, 0, 0.72f});
        if (i == 0) first = tip;
        EXPECT_LT(distance(tip, first), 0.02f) << i << " arrows are already there";
    }
}

TEST_F(Archery, BowsWorkInEitherHand) {
    for (bool isInRight : {false, true}) {
        SceneObject& object = put("workshop/bow", {0, 1.4f, 0});
        auto& bow = *object.get<Bow>();
        SceneObject &restLeft = world.create("Rest", &object), &restRight = world.create("OtherRest", &object);
        restLeft.setLocalPosition({0.05f, 0.03f, 0.05f});
        restRight.setLocalPosition({-0.05f, 0.03f, 0.05f});
        // A bow in the left hand uses ArrowRest, one in the right hand ArrowRestLeftHanded; the
        // two lie on opposite sides.
        bow.ArrowRest = restLeft, bow.ArrowRestLeftHanded = restRight;
        // These settings are what the string is tested for: the hand goes 0.1 up, but the knock
        // stays at height 0, and it goes 0.1 forwards, but the string doesn't follow.
        bow.IgnoreXPosition = bow.AllowNegativeZ = false;
        bow.IgnoreYPosition = true;
        TestHand &holder = isInRight ? hand : other, &drawing = isInRight ? other : hand;
        // The trigger belongs to the drawing hand, so it is the left one when the right hand holds
        // the bow.
        float& trigger = isInRight ? world.input->LeftTrigger : world.input->RightTrigger;
        holder.target.setPosition({0, 1.4f, 0});
        grab(object, holder);
        run(0.5);
        drawing.target.setPosition(object.child("String")->position());
        run(0.1);
        trigger = 1;
        run(0.1);
        ASSERT_TRUE(bow.GrabbedArrow) << isInRight;
        drawing.moveTo(object.toWorld({0, 0.1f, -0.3f}), 0.2f);
        run(0.1);
        SceneObject &arrow = bow.GrabbedArrow->object(), &rest = isInRight ? restRight : restLeft;
        EXPECT_LT(angle(arrow.forward(), rest.position() - arrow.position()), 0.5f) << isInRight;
        EXPECT_EQ(bow.ArrowKnock->localPosition().y, 0);
        drawing.moveTo(object.toWorld({0, 0, 0.1f}), 0.2f);
        run(0.1);
        EXPECT_LT(bow.ArrowKnock->localPosition().z, 0.01f) << "the string can't be pushed forwards";

        drawing.moveTo(object.toWorld({0, 0, -0.3f}), 0.2f);
        // The string is let down before the trigger opens, so the arrow is put away instead of
        // being shot.
        drawing.moveTo(object.child("String")->position(), 0.2f);
        trigger = 0;
        run(0.1);
        ASSERT_FALSE(bow.GrabbedArrow);
        trigger = 1;
        run(0.1);
        ASSERT_TRUE(bow.GrabbedArrow) << "the hand is still at the string after letting it down";

        // A lost controller doesn't shoot the arrow, and the hand doesn't take the next one.
        drawing.moveTo(object.toWorld({0, 0, -0.3f}), 0.2f);
        run(0.1);
        Ref<Arrow> dropped = bow.GrabbedArrow;
        // The trigger is still pulled here, so a release that is not the player's must neither
        // shoot nor take a new arrow.
        world.part<ControllerChanges>().onChange.raise(drawing.grabber->HandSide);
        run(0.05);
        EXPECT_FALSE(bow.GrabbedArrow);
        EXPECT_LT(length(dropped->object().get<Body>()->velocity()), 2);
        dropped->object().destroy();
        trigger = 0;
        // The hand opens and goes away from the string and back, to begin anew. The second loss
        // then happens without a draw, right where the next arrow could be taken.
        drawing.moveTo(object.toWorld({0, 0, -0.6f}), 0.2f);
        drawing.moveTo(object.child("String")->position(), 0.2f);
        trigger = 1;
        run(0.1);
        dropped = bow.GrabbedArrow;
        ASSERT_TRUE(dropped);
        world.part<ControllerChanges>().onChange.raise(drawing.grabber->HandSide);
        run(0.05);
        EXPECT_FALSE(bow.GrabbedArrow) << "the hand is still at the string";
        trigger = 0;
        holder.release();
        object.destroy();
        dropped->object().destroy();
        // Both hands go back to their sides, out of the way of the next bow.
        for (TestHand* one : {&hand, &other}) one->target.setPosition({one == &hand ? 1.0f : -1.0f, 1.4f, -1});
        run(0.3);
    }
}

TEST_F(Archery, HandsBringArrowsToTheString) {
    SceneObject &object = put("workshop/bow", {0, 1.4f, 0}), &shaft = put("resources/Arrow2", {0.5f, 1.4f, -0.6f});
    auto& bow = *object.get<Bow>();
    grab(object, other);
    grab(shaft, hand);
    world.input->RightTrigger = 1;
    run(0.5);
    hand.moveTo(object.child("String")->position(), 0.3f);
    run(0.1);
    // The bow takes over the arrow from the hand and doesn't create one of its own.
    ASSERT_EQ(bow.GrabbedArrow, shaft.get<Arrow>());
    // Opens the grip while the trigger stays pulled, which at the string would otherwise ask for
    // another arrow.
    hand.squeeze(0);
    run(0.1);
    EXPECT_FALSE(bow.GrabbedArrow) << "a hand whose trigger opens last takes no other arrow";
}

TEST_F(Archery, ArrowsStickOnlyInTargetsThatSurvive) {
    for (float health : {100.0f, 10.0f}) {
        auto& target = world.box("Target", {0, 1.2f, 3}, {1, 1, 0.1f}).add<Damageable>();
        target.Health = health;
        // The dead target stays in place, so the arrow falls because of the death and not because
        // there is nothing to hit.
        target.DestroyOnDeath = false;
        SceneObject& shaft = put("resources/Arrow2", {0, 1.2f, -0.8f});
        shaft.setPose({0, 1.2f, -0.8f}, noRotation);
        // During the flight of about 0.15 seconds this carries the arrow 0.15 metres sideways,
        // still well within the target.
        shaft.get<Body>()->setVelocity({1, 0, 0}); // of the hand that held it
        shaft.get<Arrow>()->ShootArrow({0, 0, 20});
        EXPECT_NEAR(shaft.get<Body>()->velocity().x, 1, 0.01f);
        ASSERT_TRUE(world.runUntil([&] { return !shaft.get<Arrow>()->Flying; }, 1, frame));
        run(0.5);
        // An arrow does 50 damage: a health of 100 leaves 50 and the arrow stays at 1.2 metres,
        // while 10 is used up and the arrow drops below 1 metre within half a second.
        EXPECT_EQ(shaft.position().y > 1, health > 50) << shaft.position().y;
        EXPECT_EQ(target.Health, std::max(health - 50, 0.0f));
        shaft.destroy();
        target.object().destroy();
        run(0.1);
    }
}
