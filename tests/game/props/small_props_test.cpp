/*
 * Exercises small prop components directly: a path-following car, a pose recorder, smoke that
 * ends, stethoscope parts and puncturing tips. Each test adds a component to a plain object in a
 * fresh GameWorld, sets its public fields where loaded content would, then advances frames or
 * seconds and reads the result. Trigger handlers are also called by hand, so those checks don't
 * depend on real contacts. Several tests switch gravity off so that a free body moves only as the
 * test or the component makes it.
 */
#include "engine/graphics/particles.h"
#include "engine/physics/body.h"
#include "game/props/auto_car.h"
#include "game/props/particle_stopped.h"
#include "game/props/puncture.h"
#include "game/props/record_grabbable_pos.h"
#include "game/props/stethoscope.h"
#include "tests/support/player.h"

using namespace engine;

TEST(SmallProps, ACarFollowsAPathThatIsSetLaterAndRestsAtASinglePoint) {
    GameWorld world;
    SceneObject& object = world.create("Car");
    object.setPosition({5, 0, 0});
    auto& car = object.add<AutoCar>();
    // These frames run with an empty path. A car that took the missing point for the origin would
    // drive toward x = 0 here, and the check for x above 5.3 would fail.
    world.frames(5);
    car.points = {{6, 0, 0}, {6, 0, 3}};
    world.frames(5);
    EXPECT_EQ(object.position().z, 0); // the car doesn't drive to the origin first
    EXPECT_GT(object.position().x, 5.3f);
    ASSERT_TRUE(world.runUntil([&] { return object.position().z > 0.5f && car.currentPointIndex == 1; }, 2));
    EXPECT_NEAR(object.forward().z, -1, 0.01f); // its model faces backward
    // The path shrinks to one point while currentPointIndex is 1, which is past the new end. Once
    // the car stands on that point there is no direction left to face, so its rotation must stay
    // as it is.
    car.points = {{6, 0, 3}};
    world.run(2);
    Quaternion then = object.rotation();
    world.frames(1);
    EXPECT_LT(angle(object.rotation(), then), 0.01f);
}

TEST(SmallProps, AResetItemRestsInItsOriginalPose) {
    GameWorld world;
    physics().gravity = Vector3(0);
    SceneObject& cup = world.box("Cup", {1, 2, 3}, Vector3(0.1f), 0.2f);
    cup.setRotation(euler(10, 20, 30));
    auto& recorder = cup.add<RecordGrabbablepos>();
    cup.get<Body>()->setVelocity({3, 0, 0});
    cup.get<Body>()->setAngularVelocity({0, 5, 0});
    world.run(1);
    EXPECT_GT(cup.position().x, 3);
    recorder.OnReset();
    // The second run matters: a velocity or spin that survived the reset would carry the cup away
    // from its pose within this second.
    world.run(1);
    EXPECT_LT(distance(cup.position(), {1, 2, 3}), 1e-4f);
    EXPECT_LT(angle(cup.rotation(), euler(10, 20, 30)), 0.1f);
}

TEST(SmallProps, AnObjectIsDeactivatedOnceItsSmokeHasGone) {
    GameWorld world;
    SceneObject& smoke = world.create("Smoke");
    auto& effect = smoke.add<ParticleEffect>();
    effect.looping = false, effect.duration = 0.5f, effect.lifetimeMin = effect.lifetimeMax = 0.5f;
    smoke.add<ParticleStopped>();
    // Emission lasts 0.5 s and a particle lives 0.5 s, so the last one dies at about 1.0 s. The
    // checks at 0.8 s and 1.2 s lie on either side.
    world.run(0.8);
    EXPECT_TRUE(smoke.isActive());
    world.run(0.4);
    EXPECT_FALSE(smoke.isActive());
}

TEST(SmallProps, AStethoscopeTellsWhichOfItsEndsLieOnTheGround) {
    GameWorld world;
    auto& tube = world.create("Tube").add<StethoscopeController>();
    Collider &ground = *world.box("Ground", {0, 0, 0}, Vector3(1)).get<Collider>(),
             &table = *world.box("Table", {0, 0, 0}, Vector3(1)).get<Collider>();
    // The rows build on each other, since the state carries over. Its two bits add up: the right
    // end gives 2, the left joins for 3, the right leaves for 1. The table has the ground's size
    // and place and must change nothing.
    const struct {
        Collider& touched;
        bool begins, isRight;
        int state; // 1: the left end, 2: the right end
    } steps[] = {{table, true, true, 0},   {ground, true, true, 2}, {ground, true, false, 3},
                 {ground, false, true, 1}, {ground, true, true, 3}, {ground, false, false, 2},
                 {table, false, true, 2},  {ground, false, true, 0}};
    for (auto& step : steps) {
        tube.OnTriggerOver(&step.touched, step.begins, step.isRight);
        EXPECT_EQ(tube.TouchGroundState, step.state) << &step - steps;
    }
}

TEST(SmallProps, ATipEntersSoftItemsAndReportsPushedOnesAtItsInterval) {
    GameWorld world;
    physics().gravity = Vector3(0);
    auto& tip = world.create("Tip").add<PuncturableCollider>();
    tip.excludePropItemTypes = {PropType::Hammer};
    int entered = 0, reports = 0;
    tip.OnEnterAction.add([&](Collider*) { ++entered; });
    PropItem* last = nullptr;
    for (PropType type : {PropType::Hammer, PropType::Ice})
        for (bool isSoft : {false, true}) {
            last = &world.item("Item", {3, 0, 0}).object().add<PropItem>();
            last->propType = type;
            last->Spiked = isSoft;
            entered = 0;
            tip.onTriggerEnter(*last->object().get<Collider>());
            EXPECT_EQ(entered, isSoft && type == PropType::Ice);
        }
    auto& spring = world.create("Spring").add<PuncturableSpringCollider>();
    spring.CD = 0.19f;
    spring.OnStayAction.add([&](PropItem*, float) { ++reports; });
    last->Broken = true;
    last->BeforeBrokenLock = false;
    spring.onTriggerEnter(*last->object().get<Collider>());
    // Intervals of 0.19 s end at 0.19, 0.38, 0.57, 0.76 and 0.95 s, so one second holds five
    // reports; a sixth would come at 1.14 s.
    world.run(1);
    EXPECT_EQ(reports, 5);
}

TEST(SmallProps, TheEndOfATubeStopsBeforeTheTubeIsOverstretched) {
    // The two distances straddle 0.9 of the rope length of 1. The push is sideways and slow, so
    // the distance hardly changes in two frames and only the starting distance decides whether the
    // end is stopped.
    for (bool isKinematic : {false, true})
        for (float metres : {0.89f, 0.91f}) {
            GameWorld world;
            physics().gravity = Vector3(0);
            auto& tube = world.create("Tube").add<StethoscopeController>();
            tube.ropeLength = 1;
            auto end = [&](float x) -> RopePoint& {
                auto& point = world.box("End", {x, 0, 0}, Vector3(0.01f), 0.1f).add<RopePoint>();
                point.rb = point.object().get<Body>(), point.stethoscopeController = tube;
                return point;
            };
            RopePoint &first = end(0), &other = end(metres);
            other.OtherPoint = first;
            other.rb->setKinematic(isKinematic);
            other.rb->setVelocity({0, 0.1f, 0});
            world.frames(2);
            EXPECT_EQ(length(other.rb->velocity()) > 0, !isKinematic && metres < 0.9f);
        }
}
