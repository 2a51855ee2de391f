/*
 * Runs vehicles, explosives, player-carrying tools and hand-held gadgets through simulated frames
 * and checks the resulting positions, gravity and holds. Simple cases use Range, whose hands are
 * moved directly; the travel cases use Flight, which adds a player rig steered by device poses,
 * grip and trigger. Grabs are forced by a direct call, so the grip has to be down beforehand where
 * a device holds the item. Tests that loop over frame rates or variants reuse one world and
 * therefore remove their objects before the next pass.
 */
#include "game/mechanisms/damageable.h"
#include "game/mechanisms/explosive.h"
#include "game/mechanisms/grapple_shot.h"
#include "game/mechanisms/hand_jet.h"
#include "game/mechanisms/hand_lights.h"
#include "game/mechanisms/remote_grabber.h"
#include "game/mechanisms/skinned_bone_sync.h"
#include "game/mechanisms/vehicle_controller.h"
#include "game/mechanisms/zipline.h"
#include "game/player/moving_platform.h"
#include "game/player/player_teleport.h"
#include "tests/game/mechanisms/range.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

// --- car

TEST_F(Range, CarStartsDrivesStraightAndStaysOnItsWheels) {
    SceneObject& object = put("workshop/car", {0, 0.05f, 0});
    auto& car = *object.get<VehicleController>();
    run(1);
    Vector3 start = object.position();
    // Even a tiny input begins the start-up but must not switch the engine on at once. EngineOn
    // still has to be false 0.5 s later, after 0.2 s at 0.01 and 0.3 s at full input.
    car.SetMotorTorqueInput(0.01f);
    run(0.2);
    EXPECT_FALSE(car.EngineOn);
    car.SetMotorTorqueInput(1.0f);
    run(0.3);
    EXPECT_FALSE(car.EngineOn) << "the starter is still running";
    ASSERT_TRUE(world.runUntil([&] { return car.CurrentSpeed > 29; }, 15, frame)) << car.CurrentSpeed;
    Vector3 path = object.position() - start;
    // Allows 2 cm of drift per metre driven, so 2 m after 100 m. It also fails if the car went
    // backwards, as the limit is then negative.
    EXPECT_LT(std::abs(path.x), 0.02f * path.z) << "the car must drive straight ahead";
    car.SetSteeringAngle(1.0f);
    // Three seconds of full steering, checked frame by frame so that a car which tips and recovers
    // is caught too. An up.y of 0.9 is a tilt of about 26 degrees.
    for (int i = 0; i < 3 * 72; ++i) {
        world.frame(frame);
        ASSERT_GT(object.up().y, 0.9f) << "the car tips over";
    }
    EXPECT_GT(angle(object.forward(), forward), 20);
    // Drops the car far below the floor. The controller has to bring it back to its starting place
    // within 0.2 s, and the two seconds after that show that it lands on the ground there.
    object.setPosition({0, -600, 0});
    run(0.2);
    EXPECT_LT(distance(object.position(), start), 0.5f);
    run(2);
    EXPECT_GT(object.position().y, -0.1f) << "the car must not fall through the ground";
}
TEST_F(Range, BrakedCarsStandStillOnASlope) {
    SceneObject& slope = world.box("Slope", {0, 2, 50}, {20, 0.5f, 20});
    slope.setRotation(euler(10, 0, 0));
    // The slope is 0.5 thick, so its surface is 0.25 above its middle; 0.3 leaves the car 0.05
    // above it, tilted by the same 10 degrees.
    SceneObject& object = put("workshop/car", slope.toWorld({0, 0.3f, 0}), euler(10, 0, 0));
    for (auto& wheel : object.get<VehicleController>()->Wheels) wheel.Wheel->brakeTorque = 100;
    run(1);
    // Measured after a second of settling, so that only creeping counts: less than 1 cm in ten
    // seconds.
    Vector3 start = object.position();
    run(10);
    EXPECT_LT(distance(object.position(), start), 0.01f);
}

// --- explosions

TEST_F(Range, ExplodingBarrelsSetOffTheNext) {
    SceneObject &first = put("workshop/barrel", {0, 0, 5}), &second = put("workshop/barrel", {1.5f, 0, 5});
    // The plain references dangle once a barrel is destroyed. A Ref turns false instead, which is
    // what the checks below rely on.
    Ref<SceneObject> next = second, gone = first;
    SceneObject& crate = put("workshop/crate", {0, 0, 6});
    Vector3 place = crate.position();
    first.get<Damageable>()->DealDamage(50);
    // Two frames are about 0.03 s. The first barrel must be gone by then and the second, 1.5 m
    // away, must still stand; it has another 0.15 s to go off, so the chain is delayed but short.
    world.frames(2, frame);
    EXPECT_FALSE(gone);
    EXPECT_TRUE(next) << "the next barrel explodes later than the first one";
    run(0.15);
    EXPECT_FALSE(next);
    EXPECT_GT(distance(crate.position(), place), 0.1f);
    run(2);
    // The effect object has to clean itself up within about two seconds.
    EXPECT_FALSE(world.find("Explosion"));
}

// --- tools that carry the player

namespace {
// Range with a player rig driven by a headset and a right-hand device. Tests act by changing the
// device's pose, Grip and Trigger. The hands of Range still exist, and `other` serves as a hand
// that is independent of the rig.
struct Flight : Range {
    Flight() {
        player = content().load<Template>("player/rig")->instantiate(world);
        Input& input = world.part<Input>();
        input.hasKeyboard = false;
        input.connect(InputDevice::Head, "headset").set(Pose{{0, 1.6f, 0}});
        device = input.connect(InputDevice::RightHand, "right");
        device->set(Pose{{0.2f, 1.3f, 0.3f}});
        run(0.5);
        grabber = player->inChildren<HestanPlayerController>()->rightHandPhysics->ThisGrabber;
    }
    // Creates the tool at the grabber, so that the grab has no distance to bridge. Grip is pressed
    // before the grab and stays pressed after the return; a test lets go by setting it to 0.
    SceneObject& hold(const char* tool) {
        SceneObject& object = put(tool, grabber->object().position());
        device->set(Control::Grip, 1);
        grabber->GrabGrabbable(object.get<Grabbable>(), false, nullptr);
        run(0.3);
        return object;
    }
    // Looks at the gravity setting, not at motion, so it is also true for a player who stands on
    // the ground.
    bool falls() { return player->inChildren<PlayerGravity>(true)->Gravity.y < -9; }
    Ref<SceneObject> player;
    Ref<InputDevice> device;
    Ref<Grabber> grabber;
};
}

TEST_F(Flight, GrapplePullsThePlayerAndReleasesThemWhenItsTargetIsDestroyed) {
    Ref<SceneObject> wall = world.box("Wall", {0, 4, 8}, {6, 8, 0.4f});
    SceneObject& gun = hold("workshop/grapple");
    ASSERT_TRUE(grabber->HoldingItem());
    auto& shot = *gun.get<GrappleShot>();
    // A negative pitch aims upwards. The wall's near face is at z = 7.8, so from a hand at height
    // 1.3 and z = 0.3 the shot climbs 7.5 * tan(20), about 2.7, and hits at a height of about 4,
    // the middle of the wall.
    device->set(Pose{{0.2f, 1.3f, 0.3f}, euler(-20, 0, 0)});
    run(0.3);
    EXPECT_TRUE(shot.HitTargetPrefab->isActive());
    device->set(Control::Trigger, 1);
    run(0.1);
    EXPECT_TRUE(shot.isGrappling());
    EXPECT_FALSE(falls());
    float last = player->position().z;
    // Six seconds of pulling, checked frame by frame: 2 mm of backward movement is tolerated, and
    // 7.7 keeps the player's origin 0.1 m clear of the wall's face at 7.8.
    for (int i = 0; i < 6 * 72; ++i) {
        world.frame(frame);
        ASSERT_GT(player->position().z, last - 0.002f) << "the player must not move back";
        ASSERT_LT(player->position().z, 7.7f) << "the player must not enter the wall";
        last = player->position().z;
    }
    EXPECT_GT(player->position().y, 1);
    EXPECT_GT(player->position().z, 6.5f);
    // The trigger is still pulled here. Losing the target alone must end the pull, give gravity
    // back and let the player come down to the floor.
    wall->destroy();
    run(2);
    EXPECT_TRUE(falls());
    EXPECT_NEAR(player->position().y, 0, 0.05f);
    EXPECT_TRUE(shot.HitTargetPrefab) << "the marker must not be destroyed with the target";
    // The trigger has to be let go first, as a new shot starts with a new pull. The second wall
    // stands further ahead because the player has already travelled more than 6 m.
    device->set(Control::Trigger, 0);
    world.box("Wall", {0, 4, 12}, {10, 8, 0.4f});
    run(0.3);
    device->set(Control::Trigger, 1);
    run(0.1);
    EXPECT_TRUE(shot.isGrappling());
    // The trigger stays down and the target still exists, so gravity can only come back because
    // the gun gives it back when it is deactivated.
    gun.setActive(false); // deactivated on the way
    run(1);
    EXPECT_TRUE(falls());
}
TEST_F(Flight, GrapplePullsOnWhenItsTargetMovesAway) {
    SceneObject& elevator = world.box("Elevator", {0, 5, 6}, {3, 0.4f, 3}, 50);
    elevator.get<Body>()->setKinematic(true);
    auto& shot = *hold("workshop/grapple").get<GrappleShot>();
    // The underside of the elevator is at 4.8, which is 3.5 above the hand. At 32 degrees the shot
    // gets there after about 5.6 m, near z = 5.9 and so close to the middle of the elevator.
    device->set(Pose{{0.2f, 1.3f, 0.3f}, euler(-32, 0, 0)});
    run(0.4);
    device->set(Control::Trigger, 1);
    run(4);
    ASSERT_LT(shot.currentGrappleDistance, 0.3f);
    // Moves at 0.5 m/s for three seconds. The player hangs within 0.3 m at the start, and the
    // distance may grow to 0.6 m at most, so the pull has to follow the moving target for the 1.5
    // m.
    for (float moved = 0; moved < 1.5f; moved += 0.5f * frame) { // metres
        elevator.get<Body>()->moveTo({moved, 5, 6});
        world.frame(frame);
    }
    EXPECT_TRUE(shot.isGrappling());
    EXPECT_LT(shot.currentGrappleDistance, 0.6f);
}
TEST_F(Flight, GrapplePullsLooseObjectsEquallyFastAtAnyFrameRate) {
    SceneObject& gun = hold("workshop/grapple");
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        // Changes the fixture's own step, so that run() uses this rate as well.
        frame = 1 / rate;
        Vector3 muzzle = gun.get<GrappleShot>()->MuzzleTransform->position();
        // The load starts 5 m from the muzzle and has to be about 3.8 m away after 0.3 s, so about
        // 1.2 m nearer at 30 frames a second as well as at 120. A pull applied per frame instead
        // of per second would fail here.
        SceneObject& load = world.box("Load", muzzle + Vector3(0, 0, 5), Vector3(0.5f), 2);
        world.frames(2, frame);
        device->set(Control::Trigger, 1);
        run(0.3);
        EXPECT_NEAR(distance(load.position(), muzzle), 3.8f, 0.4f) << rate;
        device->set(Control::Trigger, 0);
        load.destroy();
        run(0.2);
    }
}
TEST_F(Flight, GrappleCarriesABarrelThatItHitsAboveTheMiddle) {
    for (float rate : {15.0f, 72.0f, 144.0f}) {
        SCOPED_TRACE(rate);
        frame = 1 / rate;
        auto& shot = *hold("workshop/grapple").get<GrappleShot>();
        // Lies 0.7 m below the muzzle's height, so the shot strikes it high up. A pull at that
        // point tends to tip the barrel over, which the check of up.y below rules out.
        SceneObject& barrel = put("workshop/barrel", shot.MuzzleTransform->position() + Vector3(0, -0.7f, 6));
        device->set(Control::Trigger, 1);
        run(1.2);
        EXPECT_LT(shot.currentGrappleDistance, shot.MinReelDistance);
        // Once reeled in, the barrel hangs on the gun as its child.
        EXPECT_EQ(barrel.parent(), &shot.object());
        EXPECT_GT(barrel.up().y, 0.9f);
        device->set(Control::Trigger, 0);
        // The hand is emptied before the gun is destroyed, because the next pass takes a new gun
        // with hold().
        device->set(Control::Grip, 0);
        run(0.2);
        barrel.destroy();
        shot.object().destroy();
    }
}
TEST_F(Flight, GrappleLeavesItsTargetToAHandThatCatchesIt) {
    SceneObject& gun = hold("workshop/grapple");
    Vector3 muzzle = gun.get<GrappleShot>()->MuzzleTransform->position();
    other.grabber->CanDropRelease = false;
    for (float caughtAt : {1.0f, 0.0f}) { // in flight, or out of the gun that already carries it
        SCOPED_TRACE(caughtAt);
        Grabbable& ball = world.item("Ball", muzzle + Vector3(0, 0, 2), Vector3(0.1f));
        world.frames(2, frame);
        device->set(Control::Trigger, 1);
        // With caughtAt = 1 this stops when the ball, which starts 2 m away, has come within 1 m.
        // With 0 the condition cannot become true, as no distance is below 0, so the full three
        // seconds pass and the gun has the ball by then.
        world.runUntil([&] { return distance(ball.object().position(), muzzle) < caughtAt; }, 3, frame);
        // The hand goes to the ball first, so that the grab itself does not move it.
        other.target.setPosition(ball.object().position());
        other.grabber->GrabGrabbable(&ball, false, nullptr);
        run(0.3);
        // The trigger is still pulled while the ball passes about 0.14 m from the muzzle. The gun
        // must not take it back from the hand.
        other.moveTo(muzzle + Vector3(-0.1f, 0, 0.1f), 0.5); // close to the gun
        run(0.2);
        other.moveTo(muzzle + Vector3(-0.6f, 0, 0.2f), 0.5);
        run(0.2);
        EXPECT_LT(distance(ball.object().position(), other.target.position()), 0.02f);
        // Letting go of the trigger ends the shot, but the ball belongs to the hand now: the gun
        // must neither move it nor switch its gravity back on.
        device->set(Control::Trigger, 0);
        run(0.2);
        EXPECT_FALSE(ball.object().get<Body>()->usesGravity()) << "the hand carries its weight";
        EXPECT_LT(distance(ball.object().position(), other.target.position()), 0.02f);
        ball.object().destroyNow();
        run(0.2);
    }
}
TEST_F(Flight, PlatformsCarryThePlayerWithoutShaking) {
    for (float rate : {30.0f, 72.0f, 120.0f})
        for (Vector3 path : {Vector3(0, 2, 0), Vector3(3, 0, 1), Vector3(-1, 1, 2)}) {
            SceneObject& lift = put("workshop/platform", {10, 0, 10});
            SceneObject& floor = *lift.child("Platform");
            auto& mover = *floor.get<MoveToWaypoint>();
            // The waypoint sets the path. Clearing its Destination makes it the last stop, so that
            // ReachedDestination can be checked at the end.
            lift.child("Above")->setPosition(floor.position() + path);
            lift.child("Above")->get<Waypoint>()->Destination = nullptr;
            // The delay lets the player land before the platform sets off. The longest path is
            // about 3.2 m and takes 3.2 s at this speed, so the platform starts, travels and stops
            // within the four seconds that are checked.
            mover.StartDelay = 0.5f, mover.MovementSpeed = 1;
            player->inChildren<PlayerTeleport>(true)->TeleportPlayer(floor.position() + Vector3(0.3f, 0.1f, 0.2f),
                                                                     noRotation);
            world.run(0.4, 1 / rate);
            SceneObject& eye = *player->descendant("CenterEyeAnchor");
            Vector3 spot = eye.position() - floor.position();
            for (int i = 0; i < int(rate * 4); ++i) {
                world.frame(1 / rate);
                // Compares the eye with the platform after each frame, so a lag of a single frame
                // fails: at 30 frames a second it would be 33 mm, against the 2 mm allowed.
                ASSERT_LT(distance(eye.position() - floor.position(), spot), 0.002f)
                    << rate << " frames, " << path.x << " " << path.y << ", frame " << i;
            }
            EXPECT_TRUE(mover.ReachedDestination);
            // The platform is destroyed while the player may still be attached to it. The rig has
            // to survive this and end up without a parent.
            lift.destroy();
            player->inChildren<PlayerTeleport>(true)->TeleportPlayer({0, 0, 0}, noRotation);
            world.run(1, frame);
            EXPECT_EQ(player->parent(), nullptr);
        }
}
TEST_F(Flight, PlatformsTurnThePlayerWithTheirHandsButDoNotTiltThem) {
    for (float rate : {15.0f, 72.0f}) {
        SCOPED_TRACE(rate);
        SceneObject& raft = world.box("Raft", {10, 0.1f, 10}, {4, 0.2f, 4}, 10);
        Body& body = *raft.get<Body>();
        body.setKinematic(true);
        raft.add<MovingPlatform>();
        // The top of the raft is at 0.2, so the player lands from 5 cm above it. They stand 1 m
        // from its middle, so that the turning also carries them round in a circle.
        player->inChildren<PlayerTeleport>(true)->TeleportPlayer({10, 0.25f, 11}, noRotation);
        world.run(0.7, 1 / rate);
        SceneObject &eye = *player->descendant("CenterEyeAnchor"), &hand = grabber->handPhysics->object(),
                    &controller = *player->descendant("RightControllerAnchor");
        // Kept in the raft's own space, where a player who is carried correctly stays at one spot
        // however the raft turns and tilts.
        Vector3 spot = raft.toLocal(player->position());
        for (float t = 0; t < 3; t += 1 / rate) {
            // Tilts back and forth by up to 10 degrees while turning by 60 degrees a second, so
            // half a turn in three seconds.
            body.turnTo(euler(10 * std::sin(2 * t), 60 * t, 0));
            world.frame(1 / rate);
            ASSERT_LT(distance(raft.toLocal(player->position()), spot), 0.02f) << t;
            // The player takes over the turn but not the tilt: deltaAngle copes with the jump
            // where the angle wraps round, and an up.y of 0.9999 allows less than one degree of
            // tilt.
            ASSERT_NEAR(deltaAngle(raft.eulerAngles().y, eye.eulerAngles().y), 0, 0.1f) << t;
            ASSERT_GT(eye.up().y, 0.9999f) << t;
            // The physical hand has to keep up with the tracked controller, although both are
            // moved along by the raft.
            ASSERT_LT(distance(hand.position(), controller.position()), 0.002f) << t;
        }
        raft.destroy();
        player->inChildren<PlayerTeleport>(true)->TeleportPlayer({0, 0, 0}, noRotation);
        run(1);
    }
}
TEST_F(Flight, ItemsThatAreLetGoOnAPlatformMoveOnWithIt) {
    SceneObject& raft = world.box("Raft", {10, 0.1f, 10}, {4, 0.2f, 4}, 10);
    Body& body = *raft.get<Body>();
    body.setKinematic(true);
    raft.add<MovingPlatform>();
    player->inChildren<PlayerTeleport>(true)->TeleportPlayer({10, 0.25f, 10}, noRotation);
    run(0.7);
    SceneObject& ball = hold("props/rubber_ball");
    for (float t = 0; t < 1.2f; t += frame) {
        // Lets go after one second while the raft moves on for another 0.2 s. The hand rests
        // relative to the player, so the ball's 2 m/s can only come from the platform.
        if (t > 1) device->set(Control::Grip, 0);
        body.moveTo({10 + 2 * t, 0.1f, 10}); // 2 metres a second
        world.frame(frame);
    }
    ASSERT_FALSE(grabber->HoldingItem());
    EXPECT_NEAR(ball.get<Body>()->velocity().x, 2, 0.2f);
}
TEST_F(Flight, PlatformsDoNotPushThePlayerIntoAWall) {
    for (float rate : {30.0f, 72.0f, 120.0f})
        for (bool upwards : {false, true}) {
            SceneObject& lift = put("workshop/platform", {10, 0, 10});
            SceneObject& floor = *lift.child("Platform");
            // The ceiling's underside is at 3.1 - 0.1 = 3 and the wall's near face at 12 - 0.1 =
            // 11.9. These are the limits checked in the loop.
            SceneObject& wall = upwards ? world.box("Ceiling", {10, 3.1f, 10}, {4, 0.2f, 4})
                                        : world.box("Wall", {12, 2, 10}, {0.2f, 3, 4});
            // Both paths lead further than the player has room for, for example 4 m sideways with
            // the wall 1.9 m away, so the platform has to go on without pushing them along.
            lift.child("Above")->setPosition(floor.position() + (upwards ? Vector3(0, 2.5f, 0) : Vector3(4, 0, 0)));
            lift.child("Above")->get<Waypoint>()->Destination = nullptr;
            floor.get<MoveToWaypoint>()->StartDelay = 0.5f;
            player->inChildren<PlayerTeleport>(true)->TeleportPlayer(floor.position() + Vector3(0.1f, 0.1f, 0.1f),
                                                                     noRotation);
            auto& capsule = *player->inChildren<CharacterCapsule>(true);
            for (int i = 0; i < int(rate * 6); ++i) {
                world.frame(1 / rate);
                // The capsule's centre is local to its object. Half the height above it is the
                // head, and one radius along x is the side that meets the wall.
                Vector3 middle = capsule.object().toWorld(capsule.center());
                ASSERT_LT(upwards ? middle.y + capsule.height() / 2 : middle.x + capsule.radius(), upwards ? 3 : 11.9f)
                    << rate << " frames, frame " << i;
            }
            lift.destroy();
            wall.destroy();
            player->inChildren<PlayerTeleport>(true)->TeleportPlayer({0, 0, 0}, noRotation);
            world.run(1, frame);
        }
}
TEST_F(Flight, ZiplineCarriesThePlayerSteadilyAndNotIntoAWall) {
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        device->set(Pose{{0.2f, 1.9f, 0.3f}});
        device->set(Control::Grip, 1);
        SceneObject& line = put("workshop/zipline", {0.2f, -0.3f, -0.6f});
        SceneObject& wall = world.box("Wall", {0, 0.75f, 5}, {6, 1.5f, 0.4f}); // below the line
        SceneObject& trolley = line.inChildren<Zipline>()->object();
        run(0.1);
        grabber->GrabGrabbable(trolley.get<Grabbable>(), false, nullptr);
        world.run(0.3, 1 / rate);
        ASSERT_TRUE(grabber->HoldingItem());
        // The hand is fixed to the trolley, so lowering the controller by 0.3 m raises the body
        // instead. This has to be over before `spot` is measured.
        device->set(Pose{{0.2f, 1.6f, 0.3f}}); // the player pulls themselves up
        world.run(0.3, 1 / rate);
        device->set(Control::Trigger, 1);
        auto& capsule = *player->inChildren<CharacterCapsule>(true);
        SceneObject& eye = *player->descendant("CenterEyeAnchor");
        Vector3 spot = eye.position() - trolley.position();
        for (int i = 0; i < int(rate * 3); ++i) {
            world.frame(1 / rate);
            // The foremost point of the player's capsule; the wall's near face is at 5 - 0.2 =
            // 4.8.
            float front = capsule.object().toWorld(capsule.center()).z + capsule.radius();
            ASSERT_LT(front, 4.8f) << rate << " frames, frame " << i;
            // Up to 0.1 m before the wall the eye has to keep its offset from the trolley within 2
            // mm. Closer than that the wall may hold the player back while the trolley rolls on,
            // so the offset no longer counts.
            bool isCarried = front < 4.7f;
            ASSERT_LT(isCarried ? distance(eye.position() - trolley.position(), spot) : 0, 0.002f)
                << rate << " frames, frame " << i;
        }
        EXPECT_FALSE(grabber->HoldingItem()) << "the wall stops the player, but not the trolley";
        EXPECT_TRUE(falls());
        device->set(Control::Trigger, 0);
        device->set(Control::Grip, 0);
        line.destroy();
        wall.destroy();
        player->inChildren<PlayerTeleport>(true)->TeleportPlayer({0, 0, 0}, noRotation);
        run(1);
    }
}
TEST_F(Flight, JetsLiftThePlayerAndRestoreGravityAfterwards) {
    SceneObject& tool = world.box("Jet", grabber->object().position(), Vector3(0.05f), 0.3f);
    tool.add<HandJet>();
    tool.add<Grabbable>();
    device->set(Control::Grip, 1);
    // Points the hand straight up, so that the thrust lifts the player.
    device->set(Pose{{0.2f, 1.3f, 0.3f}, euler(-90, 0, 0)});
    run(0.2);
    // The hand has turned and the loose tool may have dropped during the last 0.2 s, so it is
    // brought back to the hand before the grab.
    tool.setPose(grabber->object().pose());
    grabber->GrabGrabbable(tool.get<Grabbable>(), false, nullptr);
    tool.get<HandJet>()->JetForce = 2;
    run(0.2);
    ASSERT_TRUE(grabber->HoldingItem());
    // Holding the jet is enough to take gravity away; the trigger has not been pulled yet.
    EXPECT_FALSE(falls());
    float ground = player->position().y;
    device->set(Control::Trigger, 1);
    run(1);
    EXPECT_GT(player->position().y, ground + 1);
    device->set(Control::Trigger, 0);
    // Gives the climb time to die away before the height is noted. After that the player may drift
    // by 1 cm at most in half a second.
    run(0.2);
    float high = player->position().y;
    run(0.5);
    EXPECT_NEAR(player->position().y, high, 0.01f) << "the player floats while holding the jet";
    device->set(Control::Grip, 0);
    run(2);
    EXPECT_TRUE(falls());
    EXPECT_NEAR(player->position().y, ground, 0.05f);
}

TEST_F(Flight, JetIsOffOnceAnotherListenerOfItsTriggerHasDroppedIt) {
    SceneObject& tool = world.box("Jet", grabber->object().position(), Vector3(0.05f), 0.3f);
    auto& relay = tool.add<GrabbableRelayEvents>();
    tool.add<HandJet>();
    auto& item = tool.add<Grabbable>();
    device->set(Control::Grip, 1);
    run(0.2);
    grabber->GrabGrabbable(&item, false, nullptr);
    run(0.2);
    ASSERT_TRUE(grabber->HoldingItem());
    // The relay was added before the jet. If listeners are called in that order, the item is
    // dropped before the jet hears of the same press, and the jet must not take gravity away for a
    // tool that nobody holds.
    relay.onTriggerDown.add([&] { item.DropItem(grabber); });
    device->set(Control::Trigger, 1);
    run(0.1);
    ASSERT_FALSE(grabber->HoldingItem());
    EXPECT_TRUE(falls());
}

// The player hangs from a rung with one hand and holds a jet in the other, or has a jet in each hand.
TEST(Jets, KeepThePlayerAfloatTogetherWithOtherToolsAndHolds) {
    for (bool isRung : {false, true}) {
        SCOPED_TRACE(isRung ? "rung" : "jet");
        FullHands w(72);
        // Forces the grab by a direct call, which leaves the side's grip as it is; the grip has to
        // be down already, or the item would be let go again.
        auto take = [&](FullHands::Side& side, SceneObject& object) {
            side.item = object.get<Grabbable>();
            side.item->BreakDistance = 0;
            side.hand->ThisGrabber->GrabGrabbable(side.item, false, nullptr);
            w.run(0.2);
        };
        auto addJet = [&](FullHands::Side& side) -> SceneObject& {
            SceneObject& jet = w.world.box("Jet", side.anchor->position(), Vector3(0.05f), 0.3f);
            jet.add<HandJet>();
            jet.add<Grabbable>();
            w.run(0.02);
            return jet;
        };
        // Opens the hand long enough to let go, then closes it again so that the next take() finds
        // the grip down.
        auto drop = [&](FullHands::Side& side) {
            side.grip = 0;
            w.run(0.2);
            side.grip = 0.7f;
            w.run(0.1);
        };
        auto& gravity = *w.player->inChildren<PlayerGravity>(true);
        FullHands::Side &left = w.sides[0], &right = w.sides[1];
        SceneObject& jet = addJet(right);
        SceneObject* rung = nullptr;
        if (isRung) {
            Pose place{left.anchor->position()};
            rung = &content().load<Template>("props/rung")->instantiate(w.world, nullptr, &place);
            w.run(0.02);
        }
        take(left, isRung ? *rung : addJet(left));
        // The first pass drops the right jet while the left hand holds on; the second takes the
        // jet again and drops the left item. Gravity has to stay off both times, so one tool that
        // is let go must not switch it on while another still needs it. Only the drop after the
        // loop empties both hands.
        for (FullHands::Side* first : {&right, &left}) {
            take(right, jet);
            EXPECT_FALSE(gravity.GravityEnabled);
            // Hiding the jet may end its hold on gravity, but showing it again has to renew it.
            // The second pass proves this: once the left hand lets go, the jet is all that keeps
            // the player afloat.
            jet.setActive(false);
            w.run(0.1);
            jet.setActive(true);
            w.run(0.1);
            EXPECT_FALSE(gravity.GravityEnabled) << "the jet was hidden for a moment";
            drop(*first);
            EXPECT_FALSE(gravity.GravityEnabled) << "one hand still holds on";
        }
        drop(right);
        w.run(1);
        EXPECT_TRUE(gravity.GravityEnabled);
    }
}

// --- lights, liquid, reach

TEST_F(Range, BladesEndAtWallsAndTorchesShineWhileTheTriggerIsPulled) {
    SceneObject& sword = world.box("Sword", {0, 1, 0}, Vector3(0.05f), 0.2f);
    auto& laser = sword.add<LaserSword>();
    laser.grab = sword.add<Grabbable>();
    laser.BladeTransform = world.create("Blade", &sword);
    laser.RaycastTransform = world.create("Ray", &sword);
    laser.RaycastTransform->setLocalRotation(euler(90, 0, 0)); // ahead
    laser.CollisionParticle = world.create("Sparks", &world.create("SparksPlace")).add<ParticleEffect>();
    // The hand is at z = -0.4. The sword must not follow it when grabbed, because the blade length
    // expected below is measured from z = 0.
    sword.get<Body>()->setKinematic(true);
    sword.get<Grabbable>()->GrabPhysics = GrabPhysics::None;
    world.box("Wall", {0, 1, 0.9f}, {2, 2, 1}); // its front is 0.4 m away
    grab(sword, hand);
    world.input->RightTrigger = 1;
    run(1);
    EXPECT_NEAR(laser.BladeTransform->localScale().y, 0.4f, 0.01f);
    EXPECT_TRUE(laser.Colliding);
    // The blade needs time to draw in and is deactivated once it has gone.
    world.input->RightTrigger = 0;
    run(2);
    EXPECT_FALSE(laser.BladeTransform->isActiveSelf());
    world.input->RightTrigger = 1;
    run(1);
    EXPECT_TRUE(laser.BladeTransform->isActiveSelf());
    hand.release(); // with the trigger still pulled
    run(2);
    EXPECT_FALSE(laser.BladeTransform->isActiveSelf());

    SceneObject& torch = put("workshop/torch", {0, 1, -1});
    auto& light = *torch.get<Flashlight>()->SpotLight;
    grab(torch, hand);
    for (float pulled : {0.1f, 0.5f, 0.0f}) {
        world.input->RightTrigger = pulled;
        world.frames(2, frame);
        // The limit of 0.2 just separates a light touch of 0.1, which must not switch the torch
        // on, from a real pull of 0.5.
        EXPECT_EQ(light.isEnabled(), pulled > 0.2f) << pulled;
    }
    world.input->RightTrigger = 0.8f;
    run(0.5);
    EXPECT_TRUE(light.isEnabled());
    EXPECT_GT(light.object().forward().z, 0.7f) << "the hand points ahead, but the torch shines on the ceiling";
    // The trigger value stays at 0.8, so the light has to go out because of the release itself.
    hand.release();
    EXPECT_FALSE(light.isEnabled()) << "a dropped torch goes out, even if the finger leaves its trigger later";
}
TEST_F(Range, LiquidsComeToRestEvenAfterAPause) {
    SceneObject& bottle = world.create("Bottle");
    auto& liquid = bottle.add<LiquidWobble>();
    run(0.1);
    // Moves 5 cm a frame, which is 3.6 m/s, to get the liquid sloshing.
    for (int i = 0; i < 20; ++i) bottle.setPosition({float(i) * 0.05f, 0, 0}), world.frame(frame);
    EXPECT_GT(std::abs(liquid.slosh.amplitude.x), 0.01f);
    // Frames of zero length, as in a pause, while the bottle jumps from 0.95 to 2. A speed worked
    // out as distance / time would be infinite or not a number here, and would stay in the slosh
    // values from then on.
    for (int i = 0; i < 3; ++i) bottle.setPosition({2, 0, 0}), world.frame(0);
    run(12);
    EXPECT_TRUE(isFinite(liquid.slosh.lean.x));
    EXPECT_LT(std::abs(liquid.slosh.amplitude.x), 0.001f);
}
TEST_F(Range, PointingHandsHaveOneCandidateAtATime) {
    Grabbable &left = world.item("Left", {-1, 1, 3}), &right = world.item("Right", {1, 1, 3});
    for (Grabbable* item : {&left, &right}) item->object().get<Body>()->setKinematic(true);
    other.target.setPosition({0, 1, -9});
    left.RemoteGrabbable = right.RemoteGrabbable = true;
    SceneObject& aim = world.create("Aim", &hand.grabber->object());
    run(0.1);
    for (auto type : {RemoteGrabber::RemoteGrabType::Raycast, RemoteGrabber::RemoteGrabType::Spherecast}) {
        auto& remote = aim.add<RemoteGrabber>();
        remote.PhysicsCheckType = type;
        remote.ParentGrabber = hand.grabber->GrabsInTrigger();
        auto& candidates = remote.ParentGrabber->ValidRemoteGrabbables;
        // One frame after the aim changes, the old candidate has to be gone and the new one
        // present. Going back to the left item shows that a removed candidate can return.
        for (Grabbable* item : {&left, &right, &left}) {
            aim.lookAt(item->object().position());
            world.frames(1, frame);
            ASSERT_EQ(candidates.size(), 1u);
            EXPECT_EQ(candidates.begin()->second, item);
        }
        aim.lookAt({0, 50, 0});
        world.frames(1, frame);
        EXPECT_TRUE(candidates.empty());
        // Removed at once, so that the next type is tested with a single RemoteGrabber filling the
        // shared candidates.
        SceneObject::destroyNow(remote);
    }
}

// --- skeletons that follow another one

TEST_F(Range, SkeletonsFollowAnotherOneAndReturnToTheirOwnPose) {
    using namespace Hestan::Framework;
    SceneObject* figures[2];
    for (auto& figure : figures) {
        figure = &content().load<Template>("models/patient.glb")->instantiate(world);
        auto& bones = figure->add<HumanBodyBonesReference>();
        bones.bones = HumanBones::detect(*figure);
        // Comes after the bones are assigned, since the dictionary is built from them.
        bones.InitBoneDictionary();
    }
    auto& sync = figures[1]->add<SkinnedBoneSync>();
    run(0.1);
    auto &from = figures[0]->get<HumanBodyBonesReference>()->bones,
         &to = figures[1]->get<HumanBodyBonesReference>()->bones;
    sync.SetupHumanBodyBonesReference(figures[0]->get<HumanBodyBonesReference>(),
                                      figures[1]->get<HumanBodyBonesReference>());
    // The pairs depend on both references, so they are rebuilt after the references are set.
    sync.RebuildBonePairs();
    EXPECT_EQ(sync.bonePairs.size(), 21u);
    // Noted before the source bends its arm, so that the revert can be compared with the target's
    // own pose.
    Quaternion rest = to.leftForearm->localRotation();
    from.leftForearm->setLocalRotation(euler(0, 0, 50) * rest);
    run(1);
    EXPECT_LT(angle(to.leftForearm->localRotation(), from.leftForearm->localRotation()), 0.5f);
    int done = 0;
    sync.ResetSkeletonComplete = engine::Callback<void()>([&] { ++done; });
    sync.StartRevert(0.5f);
    run(1);
    // The source's arm is still bent by 50 degrees, so this also shows that following has stopped.
    // The equality is exact: the revert has to end on the stored pose, not merely near it.
    EXPECT_EQ(to.leftForearm->localRotation(), rest);
    EXPECT_EQ(done, 1);
    int moved = 0;
    sync.UpdateRootTransformComplete = engine::Callback<void()>([&] { ++moved; });
    SceneObject& shelf = world.create("Shelf");
    shelf.setPosition({2, 1, 0});
    figures[1]->setLocalScale(Vector3(0.5f));
    // The scale was halved just before and has to be 1 again afterwards. Each of the two
    // SetupParent calls must report its completion once; the second has three seconds to bring the
    // figure to within 1 mm of the shelf's origin.
    sync.SetupParent(&shelf, true, true);
    run(1);
    EXPECT_EQ(moved, 1);
    EXPECT_EQ(figures[1]->localScale(), Vector3(1));
    sync.SetupParent(&shelf, true, false);
    run(3);
    EXPECT_EQ(moved, 2);
    EXPECT_LT(length(figures[1]->localPosition()), 0.001f);
}

TEST_F(Range, DollsStayInTheHandAtTheGrabPointSetByAScript) {
    using namespace Hestan::Framework;
    for (GrabType mechanic : {GrabType::Precise, GrabType::Snap})
        for (bool isParented : {false, true}) {
            SCOPED_TRACE(std::string(mechanic == GrabType::Snap ? "snap" : "precise") +
                         (isParented ? ", parented to the hand" : ""));
            SceneObject& doll = world.item("Doll", hand.target.position(), {0.05f, 0.2f, 0.05f}).object();
            Grabbable& item = *doll.get<Grabbable>();
            item.GrabMechanic = mechanic;
            item.ParentToHands = isParented;
            SceneObject& arm = world.create("Arm", &doll);
            // The arm is 0.1 m from the doll's origin, which starts at the hand. Without the grab
            // point the arm would therefore stay well outside the 1 cm allowed below.
            arm.setLocalPosition({0, 0.1f, 0});
            auto& skeleton = doll.add<HumanBodyBonesReference>();
            skeleton.bones.leftHand = arm;
            skeleton.InitBoneDictionary();
            auto& sync = doll.add<SkinnedBoneSync>();
            auto distanceToHand = [&] { return distance(arm.position(), hand.grabber->object().position()); };
            run(0.1);
            grab(doll, hand);
            run(0.1);
            // Set while the doll is already held: the arm, found by its name, has to come to the
            // hand without an offset and stay there when the hand moves 0.5 m.
            sync.SetupGrabPoint("Arm", Vector3(0), noRotation);
            run(1.2);
            hand.moveTo({0.5f, 1.4f, -0.4f}, 0.3);
            run(0.3);
            EXPECT_LT(distanceToHand(), 0.01f);

            item.DropItem(hand.grabber);
            // Whatever the grab point changed while the doll was held, the item must have its own
            // mechanic back after the drop.
            EXPECT_EQ(item.GrabMechanic, mechanic);
            run(0.1);
            grab(doll, hand);
            run(0.3);
            // The second grab sets no grab point, so the arm need not be at the hand. It only has
            // to keep its distance while the hand moves.
            float before = distanceToHand();
            hand.moveTo({0, 1.4f, -0.4f}, 0.3);
            run(0.3);
            EXPECT_NEAR(distanceToHand(), before, 0.01f) << "grabbed again";
            doll.destroyNow();
        }
}
