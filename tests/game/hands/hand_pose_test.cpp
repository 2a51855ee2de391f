/*
 * Checks how hands take their finger poses and how their physical bodies follow the controllers.
 * Many tests create a Hand, which loads a hand from the content below an anchor; they move the
 * anchor or set the grip and trigger in world.input, run the world for a while and then compare
 * the finger joints with a recorded pose through differenceTo. Blending and physics need time, so
 * the run before each comparison is part of the test. Smaller tests build bare objects in a
 * TestWorld for scripts, saved settings, avatars and joint mapping.
 */
#include "engine/script/vm.h"
#include "game/controls/player_movement.h"
#include "game/gestica/config_manager.h"
#include "game/gestica/test_panels.h"
#include "game/grab/grab_point.h"
#include "game/hands/controller_offset_helper.h"
#include "game/hands/finger_mapping.h"
#include "game/hands/hand_controller.h"
#include "game/hands/hand_model_selector.h"
#include "game/hands/hand_tracking_poser.h"
#include "game/hands/interaction_finger.h"
#include "game/hands/sample_hand_controller.h"
#include "game/mechanisms/grab_point_trigger.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
// Makes the game's content available to the tests that load hands and poses.
struct Fingers : testing::Test {
    // The comma runs addFolder and then yields true, so the folder is added while the fixture is
    // built, before the test's body starts.
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
};

// One of the player's hands from the game's content, below an anchor that a test moves.
struct Hand {
    // Members are initialized in the order of their declaration, so the anchor exists and is moved
    // before the hand is created below it. The hand thus starts in its place and needn't travel
    // there from the origin.
    Hand(GameWorld& world, const char* side, Vector3 place)
        : anchor(world.create(format("{0}Anchor", side))),
          object((anchor.setPosition(place),
                  content().load<Template>(format("player/hands/{0}", side))->instantiate(world, &anchor))),
          controller(*object.get<HandController>()), grabber(*object.inChildren<Grabber>()),
          poser(*object.inChildren<HandPoser>()), autoPoser(*object.inChildren<AutoPoser>()) {}

    // Returns the largest angle between a finger joint and the pose, in degrees.
    float differenceTo(const std::string& pose) const {
        // Kept in a local variable, since the pairs below refer to its parts.
        auto joints = content().load<HandPose>("player/poses/" + pose)->Joints;
        float largest = 0;
        std::pair<const HandPoser::Joints&, const HandPoser::Bones&> fingers[] = {
            {joints.ThumbJoints, poser.ThumbJoints},
            {joints.IndexJoints, poser.IndexJoints},
            {joints.PinkyJoints, poser.PinkyJoints}};
        // Thumb, index and little finger stand for the whole hand. Each recorded joint goes
        // through poseFor with the bone it's meant for, so a pose recorded with the other hand can
        // be compared too. The recording must have at least as many joints as the finger has
        // bones.
        for (auto& [recorded, bones] : fingers)
            for (size_t i = 0; i < bones.size(); ++i)
                largest = std::max(largest, angle(poseFor(*bones[i], recorded[i]).rotation, bones[i]->localRotation()));
        return largest;
    }
    // The order of these members matters: object is created from anchor, and the members after it
    // are looked up in object.
    SceneObject &anchor, &object;
    HandController& controller;
    Grabber& grabber;
    HandPoser& poser;
    AutoPoser& autoPoser;
};
Keep<HandPose> poseNamed(const std::string& name) { return content().load<HandPose>("player/poses/" + name); }
// Adds a small box that can be grabbed and has the "pen" pose. The callback sets the pose while
// the component is being added.
Grabbable& addPen(GameWorld& world) {
    return static_cast<Grabbable&>(
        world.box("Pen", {0, 1, 0}, Vector3(0.02f), 0.1f).add(classOf<Grabbable>(), [](Component& made) {
            static_cast<Grabbable&>(made).SelectedHandPose = poseNamed("pen");
        }));
}
}

// A captured pose has to fit hands of other sizes and the other side: rotations are taken over,
// the lengths of the fingers are kept, and a left hand's pose is mirrored for a right hand.
TEST_F(Fingers, TakePosesThatWereCapturedFromAnotherHand) {
    GameWorld world;
    Hand left(world, "left", {0, 1, 0}), other(world, "left", {0, 1, 1}), right(world, "right", {0, 1, 2});
    for (Hand* hand : {&left, &other, &right})
        hand->object.visit([](SceneObject& o) {
            // With their components switched off, nothing but the direct calls to UpdateHandPose
            // changes the fingers. No frame runs in this test, so the poses must take effect at
            // once.
            for (Component* c : o.components()) c->setEnabled(false);
        });
    left.poser.UpdateHandPose(poseNamed("pinch"), false);
    Vector3 atRest = other.poser.IndexJoints[1]->localPosition();
    HandPoseDefinition captured = left.poser.GetHandPoseDefinition();
    captured.IndexJoints[1].LocalPosition = {9, 9, 9}; // as if from a longer finger
    other.poser.UpdateHandPose(captured, false);
    right.poser.UpdateHandPose(captured, false);
    EXPECT_EQ(other.poser.IndexJoints[1]->localPosition(), atRest);
    for (size_t i = 0; i < 4; ++i) {
        EXPECT_TRUE(same(other.poser.ThumbJoints[i]->localRotation(), left.poser.ThumbJoints[i]->localRotation()));
        // Compares the joints in the space of their own hand, as the two hands stand at different
        // places. A left joint at x = 0.03 must have its twin at x = -0.03.
        Vector3 tip = left.object.toLocal(left.poser.ThumbJoints[i]->position()),
                twin = right.object.toLocal(right.poser.ThumbJoints[i]->position());
        EXPECT_LT(distance(twin, tip * Vector3(-1, 1, 1)), 0.0005f) << "joint " << i; // mirrored
    }
}

TEST_F(Fingers, KeepTheWristInPosesWithoutWrist) {
    GameWorld world;
    Hand hand(world, "right", {0, 1, 0});
    Quaternion wrist = hand.poser.WristJoint->localRotation();
    auto pose = make<HandPose>();
    // Just the index finger is filled in. The wrist entry stays as a new pose has it, and applying
    // that would twist the hand, so the poser must leave the wrist exactly as it was.
    pose->Joints.IndexJoints = poseNamed("fist")->Joints.IndexJoints;
    hand.poser.UpdateHandPose(pose, false);
    EXPECT_EQ(hand.poser.WristJoint->localRotation(), wrist);
}

TEST_F(Fingers, StraightenTheWristAfterAPoseThatBentIt) {
    GameWorld world;
    physics().gravity = Vector3(0);
    Hand hand(world, "right", {0, 1, 0});
    auto& ball = static_cast<Grabbable&>(
        world.box("Ball", {0, 1, 0}, Vector3(0.03f), 0.1f).add(classOf<Grabbable>(), [](Component& made) {
            // With this type, the fingers close by themselves around the held ball and no recorded
            // pose brings the wrist back. The hand has to straighten it on its own.
            static_cast<Grabbable&>(made).handPoseType = HandPoseType::AutoPoseContinuous;
        }));
    auto bent = make<HandPose>();
    // The bend goes into a new pose, since the loaded "fist" is also used by other tests.
    bent->Joints = poseNamed("fist")->Joints;
    bent->Joints.WristJoint.LocalRotation = bent->Joints.WristJoint.LocalRotation * euler(0, 0, 50);
    world.frames(10);
    Quaternion straight = hand.poser.WristJoint->localRotation();
    // The grip stays pressed so that the hand keeps the ball during the whole test.
    world.input->RightGrip = 1;
    hand.grabber.GrabGrabbable(&ball, false, nullptr);
    hand.controller.SetHandPoseOverride(bent);
    world.run(1);
    EXPECT_GT(angle(hand.poser.WristJoint->localRotation(), straight), 45);
    // Sets the field without SetHandPoseOverride. The controller must notice the change by itself,
    // so code that runs only in the setter isn't enough to end an override.
    hand.controller.HandPoseOverride = nullptr; // as scripts may do
    world.run(1);
    EXPECT_LT(angle(hand.poser.WristJoint->localRotation(), straight), 1);
}

TEST_F(Fingers, CloseAroundTheObjectTheyTouch) {
    GameWorld world;
    Hand hand(world, "left", {0, 1, 0});
    hand.controller.IdlePoseType = HandPoserType::AutoPoser;
    hand.autoPoser.IdleHandPose = poseNamed("relaxed");
    // Without hand physics and with a kinematic body, the hand can't be pushed away by the pipe.
    // Only the fingers react.
    hand.object.get<HandPhysics>()->setEnabled(false);
    hand.object.get<Body>()->setKinematic(true);
    Vector3 knuckle = hand.poser.IndexJoints[1]->localPosition();
    world.run(0.6);
    EXPECT_FALSE(hand.autoPoser.CollisionDetected());
    EXPECT_LT(hand.differenceTo("relaxed"), 1);
    // Closing the fingers may turn the joints but must not move them, or the fingers would change
    // their length.
    EXPECT_EQ(hand.poser.IndexJoints[1]->localPosition(), knuckle);

    SceneObject& pipe = world.create("Pipe");
    // The place is given relative to the hand, so that the pipe lies in front of the palm and
    // within reach of the fingers.
    pipe.setPosition(hand.object.toWorld({0.006f, 0, 0.022f}));
    auto& form = pipe.add<CapsuleCollider>();
    form.setRadius(0.022f);
    form.setHeight(0.4f);
    world.run(0.6);
    EXPECT_TRUE(hand.autoPoser.CollisionDetected());
    for (auto* bones :
         {&hand.poser.IndexJoints, &hand.poser.MiddleJoints, &hand.poser.RingJoints, &hand.poser.PinkyJoints}) {
        // Takes the pipe's position off the fingertip. The pipe stands upright, so x and z alone
        // give the distance from its axis, and height doesn't matter. The tip touches when this
        // distance is the pipe's radius plus the tip's radius, with 3 mm to spare.
        Vector3 tip =
            HandPoser::GetFingerTipPositionWithOffset(*bones, hand.autoPoser.FingerTipRadius) - pipe.position();
        EXPECT_NEAR(length(Vector2(tip.x, tip.z)), 0.022f + hand.autoPoser.FingerTipRadius, 0.003f)
            << bones->back()->name();
    }
}

// Goes through the changes in one world without a reset, because errors show up when one pose has
// to give way to another. An override comes first, then the held tool's pose, then the idle pose.
TEST_F(Fingers, PreferAnimationsToToolsAndToolsToTheIdlePose) {
    GameWorld world;
    physics().gravity = Vector3(0);
    Hand hand(world, "right", {0, 1, 0});
    Grabbable& pen = addPen(world);
    auto expectPose = [&](const char* pose, const char* when) {
        // The fingers blend into a pose over some time, so the comparison waits 0.8 s and accepts
        // 2 degrees.
        world.run(0.8);
        EXPECT_LT(hand.differenceTo(pose), 2) << when;
    };
    expectPose("relaxed", "nothing held");
    world.input->RightGrip = 1;
    expectPose("pen", "pen in hand");
    ASSERT_EQ(hand.grabber.HeldGrabbable, &pen);
    hand.controller.SetHandPoseOverride(poseNamed("point"));
    expectPose("point", "an animation plays");
    hand.controller.SetHandPoseOverride(nullptr);
    expectPose("pen", "animation over");
    world.input->RightGrip = 0;
    expectPose("relaxed", "dropped");

    // For a tool with a second pose, the trigger selects it. An animation's pose still takes precedence.
    pen.HaveSecondHandPose = true;
    pen.SecondRightHandPose = poseNamed("fist");
    // The pen was dropped before and, without gravity, would keep drifting. It's put back into the
    // hand at rest so that the next press of the grip finds it.
    pen.object().setPosition(hand.grabber.object().position());
    pen.object().get<Body>()->setVelocity(Vector3(0));
    world.input->RightGrip = 1;
    expectPose("pen", "trigger free");
    world.input->RightTrigger = 1;
    expectPose("fist", "trigger pressed");
    hand.controller.SetHandPoseOverride(poseNamed("point"));
    expectPose("point", "an animation plays");
    hand.controller.SetHandPoseOverride(nullptr);
    expectPose("fist", "animation over");
    // The pen is destroyed while it's held, so the hand gets no ordinary release. It must still go
    // back to its idle pose.
    pen.object().destroyNow();
    world.input->RightGrip = world.input->RightTrigger = 0;
    expectPose("relaxed", "the pen was destroyed");
}

// The first hand grabs and reads the input, but its controller poses the bones of a second one.
// The second hand's own controller is off, so it can't work against that, and the first hand's
// poser is inactive.
TEST_F(Fingers, PoseAnAvatarsHandWhenTheTriggerIsPulled) {
    GameWorld world;
    physics().gravity = Vector3(0);
    Hand hand(world, "right", {0, 1, 0}), avatar(world, "right", {0, 1, 2});
    Grabbable& pen = addPen(world);
    pen.HaveSecondHandPose = true;
    pen.SecondRightHandPose = poseNamed("fist");
    avatar.controller.setEnabled(false);
    hand.poser.object().setActive(false);
    hand.controller.handPoser = avatar.poser;
    world.frames(5);
    world.input->RightGrip = 1;
    world.run(1);
    EXPECT_LT(avatar.differenceTo("pen"), 2);
    world.input->RightTrigger = 1;
    world.run(1);
    EXPECT_LT(avatar.differenceTo("fist"), 2);
}

TEST_F(Fingers, FollowTheirOwnControllersSensors) {
    GameWorld world;
    physics().gravity = Vector3(0);
    Hand right(world, "right", {0, 1, 0}), left(world, "left", {0, 1, 2});
    Grabbable& pen = addPen(world);
    pen.object().setPosition({0, 1, 2});
    pen.HaveSecondHandPose = true;
    // The second poses differ on purpose. If the left hand took the right one's entry, it would
    // stay in the "pen" pose and the check for "fist" would fail.
    pen.SecondRightHandPose = poseNamed("pen");
    pen.SecondLeftHandPose = poseNamed("fist");
    world.frames(5);
    world.input->LeftThumbNear = true;
    world.frames(1);
    // An amount of 1 means a lifted thumb. Only the left sensor reports a thumb, so the left
    // amount falls to 0 and the right one must stay at 1.
    EXPECT_EQ(std::pair(left.controller.ThumbAmount, right.controller.ThumbAmount), std::pair(0.0f, 1.0f))
        << "the left thumb is down";
    world.input->LeftGrip = 1;
    world.run(1);
    ASSERT_TRUE(pen.BeingHeld);
    world.input->LeftTrigger = 1;
    world.run(1);
    EXPECT_LT(left.differenceTo("fist"), 2);
    world.input->LeftGrip = 0;
    world.frames(2);
    // The trigger is still pressed here. The value must go back to 0 on release all the same, or
    // the next item would be taken with its second pose.
    EXPECT_EQ(left.controller.grabPoseBlender->IndexValue, 0) << "the next item begins with its first pose";
}

TEST_F(Fingers, HoldAToolAtItsGrabPoint) {
    for (const char* side : {"left", "right"}) {
        GameWorld world;
        physics().gravity = Vector3(0);
        Hand hand(world, side, {0, 1, 0});
        // The tool lists two grab points, one for each hand. With the Snap mechanic it moves to
        // the hand, so its final direction and the fingers' places can be checked.
        Ref<SceneObject> tool = Template::parse(R"({"template": "models/thermometer.glb", "components": [
            {"type": "engine.Body", "mass": 0.2},
            {"type": "Hestan.Grabbable", "GrabMechanic": "Snap", "MakeChildCollidersGrabbable": true, "GrabPoints": [{"ref": "LeftGrip"}, {"ref": "RightGrip"}]}],
            "children": [{"template": "player/hands/grips/thermometer_left"}, {"template": "player/hands/grips/thermometer_right"}]})",
                                                "Thermometer")
                                    ->instantiate(world);
        bool isLeft = hand.grabber.HandSide == ControllerHand::Left;
        tool->setPosition({isLeft ? 0.07f : -0.07f, 1.04f, 0.04f}); // in front of the palm
        world.frames(5);
        (isLeft ? world.input->LeftGrip : world.input->RightGrip) = 1;
        world.run(1);
        ASSERT_TRUE(hand.grabber.HoldingItem()) << side;
        EXPECT_LT(hand.differenceTo("thermometer"), 2) << side;
        EXPECT_GT(dot(tool->forward(), hand.anchor.forward()), 0.99f) << side; // points where the controller points
        // The hand encloses the handle: the palm is on one side, the middle finger's tip on the other.
        Vector3 palm = tool->toLocal(hand.poser.MiddleJoints[0]->position()),
                tip = tool->toLocal(hand.poser.MiddleJoints[3]->position());
        // The two x values have different signs when palm and fingertip are on opposite sides of
        // the handle: -0.03 * 0.025 is below 0. A hand beside the handle would give a positive
        // product.
        EXPECT_LT(palm.x * tip.x, 0) << side;
        EXPECT_NEAR(std::abs(tip.x), 0.025f, 0.008f) << side;
    }
}

TEST_F(Fingers, HoldSmallItemsBetweenTheirTips) {
    for (const char* side : {"left", "right"})
        for (const char* prop : {"sweet", "toy_magazine"}) {
            GameWorld world;
            physics().gravity = Vector3(0);
            Hand hand(world, side, {0, 1, 0});
            SceneObject& item = content().load<Template>(format("props/{0}", prop))->instantiate(world);
            auto parts = item.allInChildren<Collider>();
            // Triggers are skipped, as they are areas without a surface that a finger could touch.
            // The item needs at least one solid collider, because the result is used unchecked.
            Collider& form =
                **std::find_if(parts.begin(), parts.end(), [](Collider* part) { return !part->isTrigger(); });
            item.setPosition({0, 1, 0});
            world.frames(5);
            // Presses both grips, which saves a distinction by side. There is just one hand in
            // this world.
            world.input->LeftGrip = world.input->RightGrip = 1;
            hand.grabber.GrabGrabbable(item.get<Grabbable>(), false, nullptr);
            world.run(1);
            ASSERT_EQ(hand.grabber.HeldGrabbable, item.get<Grabbable>());
            for (auto* finger : {&hand.poser.ThumbJoints, &hand.poser.IndexJoints}) {
                Vector3 tip = (*finger)[3]->position();
                EXPECT_LT(distance(form.closestPoint(tip), tip), 0.013f)
                    << side << " " << prop; // the finger's thickness around the bone
            }
        }
}

// Measures recorded poses against the real size of the handles. No frame runs here: the hand is
// posed directly, and the rest is a calculation.
TEST_F(Fingers, LieOnHandlesOfEveryThickness) {
    struct {
        const char *address, *part;
        Vector3 axis;
        float radius; // metres
    } cases[] = {{"props/rung", "rung", right, 0.017f},
                 {"props/rail", "rail", forward, 0.014f},
                 {"workshop/cabinet", "DrawerHandle", right, 0.009f},
                 {"workshop/marker", "Marker", up, 0.0095f}};
    for (auto& c : cases) {
        GameWorld world;
        Hand leftHand(world, "left", {0, 1, 0}), rightHand(world, "right", {0, 1, 2});
        SceneObject& item = content().load<Template>(c.address)->instantiate(world);
        SceneObject* held = item.descendant(c.part);
        // Some props are the handle themselves and have no descendant with that name.
        if (!held) held = &item;
        auto points = held->allInChildren<GrabPoint>();
        // At least two grab points are needed, so that there can be one for each hand.
        EXPECT_GE(points.size(), 2u);
        for (GrabPoint* point : points) {
            Hand& hand = point->RightHandIsValid ? rightHand : leftHand;
            hand.poser.UpdateHandPose(point->SelectedHandPose, false);
            // Tells where a bone would be relative to the handle if the hand's anchor lay exactly
            // at the grab point. Read from the right, it goes from the world into the anchor's
            // space, from there to the grab point, and into the handle's space.
            Pose toItem = held->pose().inverse() * point->object().pose() * hand.anchor.pose().inverse();
            for (auto* finger : {&hand.poser.ThumbJoints, &hand.poser.IndexJoints})
                for (size_t i = 1; i < 4; ++i) {
                    Vector3 bone = (toItem * Pose{(*finger)[i]->position()}).position;
                    // Removes the part along the handle, so that the distance from its axis
                    // remains, and subtracts the radius. For the rung, a bone at (0.3, 0.02,
                    // 0.015) is 0.025 from the axis, which leaves a gap of 0.008.
                    float gap = length(bone - c.axis * dot(bone, c.axis)) - c.radius;
                    EXPECT_GT(gap, 0.004f) << c.address << ", " << (*finger)[i]->name() << " is inside";
                    // Only the last bone must be close to the surface. For the others, a limit of
                    // one metre means none, since the middle of a finger may arch away from the
                    // handle.
                    EXPECT_LT(gap, i == 3 ? 0.018f : 1) << c.address << ", " << (*finger)[i]->name() << " holds air";
                }
        }
    }
}

TEST_F(Fingers, StopAtAWallWhetherOpenOrClosed) {
    for (float grip : {0.0f, 1.0f}) {
        GameWorld world;
        Hand hand(world, "right", {0, 1, 0});
        world.box("Wall", {0, 1, 0.6f}, {2, 2, 0.4f}); // its front is at z = 0.4
        world.input->RightGrip = grip;
        // Returns the z of the foremost joint of three fingers. The start value of -9 is lower
        // than any place used here.
        auto reachesTo = [&] {
            float largest = -9;
            for (auto* bones : {&hand.poser.IndexJoints, &hand.poser.MiddleJoints, &hand.poser.ThumbJoints})
                for (auto& bone : *bones) largest = std::max(largest, bone->position().z);
            return largest;
        };
        // Moves the anchor in equal steps at 72 frames a second. The count is cut to a whole
        // number, so 0.3 s give 21 frames, but the last step has the factor 1 and ends exactly at
        // z.
        auto moveTo = [&](float z, double time) {
            float from = hand.anchor.position().z;
            for (int frame = 0, count = int(time * 72); frame < count; ++frame) {
                hand.anchor.setPosition({0, 1, lerp(from, z, float(frame + 1) / float(count))});
                world.frame(1 / 72.0f);
            }
        };
        moveTo(0.2f, 0.3);
        world.run(0.3);
        // The reach of the unhindered fingers beyond the anchor, measured before the hand gets to
        // the wall.
        float free = reachesTo() - hand.anchor.position().z;
        // The anchor ends 0.3 m behind the wall's front, so a hand that simply followed would be
        // well inside.
        moveTo(0.7f, 0.5);
        world.run(1);
        EXPECT_LT(reachesTo(), 0.42f) << grip;
        moveTo(0, 0.5);
        world.run(0.5);
        // The anchor is back at z = 0, so the foremost joint's z is itself the reach and can be
        // compared directly. Fingers that stayed bent or pushed back would fail here.
        EXPECT_NEAR(reachesTo(), free, 0.01f) << grip;
        EXPECT_LT(distance(hand.object.position(), hand.anchor.position()), 0.01f) << grip;
    }
}

TEST_F(Fingers, FollowTrackedFingers) {
    TestWorld world;
    SceneObject& rig = world.create("Rig");
    auto& visualizer = rig.add<HandVisualizer>();
    SceneObject &model = world.create("Hand", &rig), &bone = world.create("Bone", &model),
                &tracked = world.create("IndexProximal");
    auto& poser = model.add<HandPoser>();
    poser.IndexJoints = {bone};
    auto& blender = model.add<HandPoseBlender>();
    // The device is set in the callback, because the visualizer must know the new poser as its
    // left hand right after it's added, with no frame in between.
    auto& tracking = static_cast<HandTrackingPoser&>(model.add(classOf<HandTrackingPoser>(), [](Component& c) {
        static_cast<HandTrackingPoser&>(c).trackableDevice = TrackableDevice::LeftController;
    }));
    EXPECT_EQ(visualizer.leftHand, &tracking);
    // Tracked fingers and the blender would both turn the same bones, so the blender has to be off
    // while the tracked hand is shown and on again afterwards.
    visualizer.UpdateRenderingVisibility(visualizer.leftHand, true);
    EXPECT_FALSE(blender.isEnabled());
    visualizer.UpdateRenderingVisibility(visualizer.leftHand, false);
    EXPECT_TRUE(blender.isEnabled());
    tracking.indexJoints = {tracked};
    tracking.enableDebug = true;
    tracked.setRotation(euler(20, 70, 40));
    world.frames(1);
    EXPECT_LT(distance(bone.rotation() * -right, tracked.forward()), 1e-5f); // points along the finger
    EXPECT_LT(distance(bone.rotation() * -up, tracked.up()), 1e-5f);         // points out of the back of the finger
    tracking.xMapping = HandTrackingPoser::AxisMapping::InverseX;
    // InverseX changes the sign of the angle about x and leaves the other two: (10, 20, 30)
    // becomes (-10, 20, 30).
    EXPECT_LT(angle(tracking.RemapRotation(euler(10, 20, 30)), euler(-10, 20, 30)), 0.01f);
}

// Calls the methods from a script, so it also checks that scripts can reach them by name. Each way
// of posing must switch on its own component of the preview and leave the others alone.
TEST(HandModels, PreviewsShowThePoseOfTheirGrabPoint) {
    TestWorld world;
    Vm vm;
    auto& point = world.create("Point").add<GrabPoint>();
    // The grab point has to find its preview among its children, even though the preview is
    // inactive.
    SceneObject& preview = world.create("RightHandModelsEditorPreview", &point.object());
    preview.setActive(false);
    auto& poser = preview.add<HandPoser>();
    auto& closing = preview.add<AutoPoser>();
    auto& animator = preview.add<Animator>();
    point.SelectedHandPose = make<HandPose>();
    vm.setGlobal("point", Value(point));
    auto update =
        "point:UpdatePreviewTransforms() point:UpdateHandPosePreview() point:UpdateAutoPoserPreview() point:UpdateChildAnimators()";
    vm.run(update);
    EXPECT_EQ(preview.localPosition(), point.previewModelOffsetRight);
    EXPECT_EQ(poser.CurrentPose, point.SelectedHandPose);
    EXPECT_FALSE(closing.UpdateContinuously);
    EXPECT_FALSE(animator.isEnabled());
    point.handPoseType = HandPoseType::AutoPoseOnce;
    vm.run(update);
    EXPECT_TRUE(closing.UpdateContinuously);
    point.handPoseType = HandPoseType::AnimatorID;
    vm.run(update);
    EXPECT_TRUE(animator.isEnabled());
}

// Starts without a saved choice, steps through the models, and then builds a second rig that must
// begin with the saved one.
TEST(HandModels, SelectionIsSavedAndWrapsAround) {
    TestWorld world;
    auto rig = [&] {
        SceneObject& root = world.create("Rig");
        auto holder = [&](const char* name) {
            SceneObject& hand = world.create(name, &root);
            hand.add<HandController>();
            SceneObject& models = world.create("Models", &hand);
            // The order counts: the saved selection is the index in this list, so 0 is
            // "PhysicalHands" and 2 is "IKHands".
            for (auto model : {"PhysicalHands", "AnimatedHands", "IKHands"})
                world.create(model, &models).add<Animator>();
            return Ref<SceneObject>(models);
        };
        auto& selector = root.add<HandModelSelector>();
        selector.LoadHandSelectionFromPrefs = true;
        selector.LeftHandGFXHolder = holder("Left");
        selector.RightHandGFXHolder = holder("Right");
        return Ref<HandModelSelector>(selector);
    };
    // Joins the names of all visible models, so a second visible model or none at all also fails
    // the comparison.
    auto shown = [](const Ref<HandModelSelector>& selector) {
        std::string names;
        for (SceneObject* model : selector->LeftHandGFXHolder->children())
            if (model->isActive()) names += model->name();
        return names;
    };
    auto first = rig();
    // Everything is hidden first, so the model that shows up after a frame was switched on by the
    // selector.
    for (SceneObject* holder : {first->LeftHandGFXHolder.get(), first->RightHandGFXHolder.get()})
        for (SceneObject* model : holder->children()) model->setActive(false);
    world.frames(1);
    EXPECT_EQ(shown(first), "AnimatedHands");
    auto* hand = first->LeftHandGFXHolder->parent()->get<HandController>();
    EXPECT_EQ(&hand->HandAnimator->object(), first->LeftHandGFXHolder->childAt(1));
    InputBridge& input = InputBridge::Instance();
    // The selection begins at index 1. The first press leads to 2, and the second wraps around to
    // 0.
    for (const char* next : {"IKHands", "PhysicalHands"}) {
        input.RightThumbstickDown = true;
        first->onFrame();
        EXPECT_EQ(shown(first), next);
    }
    // With the first model, the controller must have no animator, although that model does contain
    // one.
    EXPECT_FALSE(hand->HandAnimator);
    // The fallback of -1 can't be confused with the saved 0, so this fails if nothing was saved.
    EXPECT_EQ(world.settings->whole("HandSelection", -1), 0);
    first->object().destroyNow();
    input.RightThumbstickDown = false;
    world.settings->set("HandSelection", int64_t(2));
    auto second = rig();
    for (SceneObject* model : second->LeftHandGFXHolder->children()) model->setActive(false);
    world.frames(1);
    EXPECT_EQ(shown(second), "IKHands");
}

namespace {
// Fails for one animation and passes the others on, so that the validation has a single error to
// find.
struct BrokenHammer : Gestica::FirstPersonAnimationController {
    void ExecuteAnimation(Type type, Gestica::Request request, Gestica::HandSide side) override {
        if (type == Type::Hammer) throw Error("no hammer");
        FirstPersonAnimationController::ExecuteAnimation(type, request, side);
    }
};
}
DESCRIBE(BrokenHammer, Gestica::FirstPersonAnimationController) {}

TEST(HandAnimation, ValidationPassesOnlyWhenAllAnimationsWork) {
    enum { Works, BrokenStrike, NoConfigs };
    for (int what : {Works, BrokenStrike, NoConfigs}) {
        TestWorld world;
        // Loads the configs from the content
        if (what != NoConfigs) world.create("Configs").add<Gestica::FirstPersonAnimationConfigManager>();
        SceneObject& object = world.create("Test");
        if (what == BrokenStrike) object.add<BrokenHammer>();
        auto& test = object.add<Gestica::Tests::FinalValidationTest>();
        world.run(15);
        // After 15 s the validation must not report success yet, whatever the case. Two seconds
        // later the result is final, so changes to the length of its steps also affect these
        // times.
        EXPECT_FALSE(test.allTestsPassed);
        world.run(2);
        EXPECT_EQ(test.allTestsPassed, what == Works) << what;
        // The message must come exactly once on success and not at all otherwise. The flag alone
        // wouldn't show a wrong message.
        EXPECT_EQ(world.logged("所有测试完成！插件功能正常。"), what == Works ? 1u : 0u) << what;
    }
}

TEST(InteractionFinger, CallsTheScriptWithTheTouchedBubble) {
    TestWorld world;
    Vm vm;
    SceneObject& bubble = world.create("Bubble");
    auto& finger = world.create("Bip001 R Finger12").add<InteractionFinger>();
    // The side is read from the object's name when the component is added: " R " here and " L " in
    // the next line.
    EXPECT_TRUE(finger.IsRightHand);
    EXPECT_FALSE(world.create("Bip001 L Finger12").add<InteractionFinger>().IsRightHand);
    // No script function is set yet, so this call must do nothing instead of failing.
    finger.RunLuaOnHitSleepyBubble(&bubble);
    vm.setGlobal("finger", Value(&finger));
    // The function gets luaObject as its first argument and the bubble as its second. It appends
    // the name to the table, so the number of entries tells how many calls reached the script.
    vm.run(
        "touched = {} finger.luaObject = touched finger.luaOnHitSleepyBubble = function(self, bubble) self[#self + 1] = bubble.name end");
    finger.RunLuaOnHitSleepyBubble(&bubble);
    // Taking the function away must also stop the calls. Of the three touches, only the second one
    // is recorded.
    vm.run("finger.luaOnHitSleepyBubble = nil");
    finger.RunLuaOnHitSleepyBubble(&bubble);
    EXPECT_TRUE(vm.run("return #touched == 1 and touched[1] == 'Bubble'").flag());
}

// While the item is held, the hand's target is a child of the item's grab point. Destroying the
// item would destroy the target as well, so it must move back to the wrist before that.
TEST(AvatarHand, ReturnsToTheWristWhenTheHeldItemIsDestroyed) {
    for (bool immediately : {true, false}) {
        GameWorld world;
        TestHand hand(world, ControllerHand::Right, {0, 1, 0});
        Grabbable& sweet = world.item("Sweet", {0, 1, 0});
        SceneObject &grip = world.create("Grip", &sweet.object()), &wrist = world.create("Wrist", &hand.target);
        grip.add<GrabPoint>();
        sweet.GrabPoints = {grip};
        sweet.GrabMechanic = GrabType::Snap;
        Ref<SceneObject> target = world.create("Target");
        auto& mover = target->add<IKHandTargetMover>();
        mover.grabber = hand.grabber;
        mover.HandTarget = wrist;
        world.frames(2);
        hand.grab();
        world.frames(1);
        ASSERT_EQ(target->parent(), &grip);
        // The two ways differ in the time left for the rescue: destroyNow removes the object
        // during the call, destroy does so later.
        immediately ? sweet.object().destroyNow() : sweet.object().destroy();
        world.frames(2);
        // The reference turns empty if the target was destroyed along with the item.
        ASSERT_TRUE(target) << immediately;
        EXPECT_EQ(target->parent(), &wrist);
    }
}

TEST(AvatarBody, GetsThePlayersHeightOnRequest) {
    GameWorld world;
    SceneObject &body = content().load<Template>("models/patient.glb")->instantiate(world),
                &eyes = world.create("Eyes");
    auto& solver = body.add<FullBodyIk>();
    solver.headTarget = eyes;
    body.add<HestanIKPlayerScale>().ik = solver;
    for (float height : {2.0f, 1.2f}) {
        eyes.setPosition({0, height, 0});
        // Two full presses for each height. If the scale were applied on top of the last one, the
        // second press would change the size again.
        for (bool isDown : {true, false, true, false}) { // the second press changes nothing
            world.part<Input>().report(Key::Enter, isDown);
            world.frames(2);
        }
        EXPECT_NEAR(solver.restingHeight(), height, 0.01f);
    }
}

TEST_F(Fingers, FollowTheControllerAndUseThePoseOfTheHeldItem) {
    // Values are rounded to three decimals, and a value halfway between two goes to the even
    // digit: 0.0125 becomes 0.012, but 0.0135 becomes 0.014.
    for (auto& [read, rounded] : {std::pair{0.0125f, 0.012f}, {0.0135f, 0.014f}})
        EXPECT_EQ(SampleHandController::correctValue(read), rounded);
    TestWorld world;
    InputDevice& controller = world.part<Input>().connect(InputDevice::RightHand, "controller");
    SceneObject& object = world.create("Hand");
    auto& poser = object.add<HandPoser>();
    auto& autoPoser = object.add<AutoPoser>();
    auto& hand = object.add<SampleHandController>();
    auto& item = world.create("Item").add<PoseableObject>();
    item.poseType = PoseType::AutoPoseContinuous;
    controller.set(Control::Grip, 0.7f);
    world.frames(2);
    EXPECT_EQ(hand.poseBlender->GripValue, 0.7f);
    hand.SetCurrentlyHeldObject(&item.object());
    // This controller ends the updates soon, even for the continuous type: they still run after
    // 0.1 s and are over after 0.2 s. The two runs lie on either side of that moment.
    world.run(0.1);
    EXPECT_TRUE(autoPoser.UpdateContinuously);
    world.run(0.1);
    EXPECT_FALSE(autoPoser.UpdateContinuously);
    hand.ClearCurrentlyHeldObject();
    item.poseType = PoseType::HandPose;
    item.EquipHandPose = poseNamed("fist");
    hand.SetCurrentlyHeldObject(&item.object());
    world.frames(1);
    EXPECT_EQ(poser.CurrentPose, item.EquipHandPose);
}

// Repeats grabbing and letting go, since a pose that is remembered as already applied could be
// skipped the second time.
TEST_F(Fingers, TakeTheSamePoseEachTime) {
    GameWorld world;
    physics().gravity = Vector3(0);
    // At a grab point, to which a hand is attached when it comes near.
    Hand hand(world, "right", {0, 1, 0});
    SceneObject &handle = world.create("Handle"), &grip = world.create("Grip", &handle);
    handle.setPosition({0, 1, 0.9f});
    grip.add<GrabPoint>().SelectedHandPose = poseNamed("fist");
    // A trigger has no solid surface, so the hand can move into it and is noticed within 0.1 m.
    handle.add<SphereCollider>().setTrigger(true);
    handle.get<SphereCollider>()->setRadius(0.1f);
    handle.add<GrabPointTrigger>().GrabPoints = {*grip.get<GrabPoint>()};
    for (int visit : {1, 2}) {
        hand.anchor.setPosition(handle.position());
        world.run(3);
        EXPECT_LT(hand.differenceTo("fist"), 2) << visit;
        // Takes the hand 0.9 m away, far outside the trigger, which must release it from the grab
        // point.
        hand.anchor.setPosition({0, 1, 0});
        world.run(3);
        EXPECT_LT(hand.differenceTo("relaxed"), 2) << visit;
    }
    // With an item of a simple scene.
    Hand simple(world, "left", {1, 1, 0});
    // Both controllers would pose the same fingers, so the game's own is switched off before the
    // sample one is added.
    simple.controller.setEnabled(false);
    auto& sample = simple.object.add<SampleHandController>();
    world.frames(1);
    // The blender mixes between its two poses. With the same pose at both ends, the free hand is
    // "relaxed" whatever the input says.
    sample.poseBlender->Pose1 = sample.poseBlender->Pose2 = poseNamed("relaxed");
    for (int hold : {1, 2, 3}) {
        auto& item = world.create("Item").add<PoseableObject>();
        item.EquipHandPose = poseNamed("fist");
        sample.SetCurrentlyHeldObject(&item.object());
        world.run(3);
        EXPECT_LT(simple.differenceTo("fist"), 2) << hold;
        // The second item disappears without being cleared first. The third round then shows that
        // the hand can still take an item after that.
        if (hold == 2) item.object().destroyNow();
        else sample.ClearCurrentlyHeldObject();
        world.run(3);
        EXPECT_LT(simple.differenceTo("relaxed"), 2) << hold;
    }
}

TEST(PhysicalHand, TurnsWithItsControllerOnAJoint) {
    GameWorld world;
    TestHand hand(world, ControllerHand::Right, {0, 1, 0}, true);
    // The body is driven by a joint here and not by setting velocities. Position and rotation must
    // both arrive, because the joint handles them separately.
    hand.hand->updateType = HandPhysics::UpdateType::JOINT;
    hand.hand->object().add<ConfigurableJoint>();
    world.run(0.2);
    hand.target.setRotation(euler(0, 60, 0));
    hand.moveTo({0.3f, 1.2f, 0}, 0.5);
    world.run(1);
    EXPECT_LT(distance(hand.hand->object().position(), hand.target.position()), 0.01f);
    EXPECT_LT(angle(hand.hand->object().rotation(), hand.target.rotation()), 2);
}

TEST(PhysicalHand, StaysWhereItIsDisabledAndFollowsAgainAfterwards) {
    for (GrabPhysics kind :
         {GrabPhysics::Velocity, GrabPhysics::Kinematic, GrabPhysics::PhysicsJoint, GrabPhysics::FixedJoint}) {
        SCOPED_TRACE(int(kind));
        GameWorld world;
        TestHand hand{world, ControllerHand::Right, {0, 1, 0}, true};
        world.frames(5);
        Grabbable& cup = world.item("Cup", {0, 1, 0});
        cup.GrabPhysics = kind;
        // This amount is too low to grab and too high to let go, so the cup is held through the
        // direct call alone.
        hand.squeeze(0.7f);
        hand.grabber->GrabGrabbable(&cup, false, nullptr);
        world.run(0.2);
        hand.moveTo({0.5f, 1, 0}, 0.2);
        // The hand is disabled right after a quick move and may still lag behind its target. What
        // counts is therefore the place where it is now: it and the cup must stay within 0.1 m of
        // it.
        hand.hand->setEnabled(false);
        Vector3 place = hand.hand->object().position();
        world.run(2);
        EXPECT_LT(distance(hand.hand->object().position(), place), 0.1f);
        EXPECT_LT(distance(cup.object().position(), place), 0.1f);

        // Enables the hand between the two teleport events, as happens when it was off and the
        // player is moved. It must then find its target again and not remain attached to it.
        PlayerMovement::beforeTeleport->raise();
        hand.hand->setEnabled(true);
        PlayerMovement::afterTeleport->raise();
        world.run(0.5);
        EXPECT_LT(distance(hand.hand->object().position(), hand.target.position()), 0.01f);
        EXPECT_FALSE(hand.hand->object().parent()) << "as a part of the controller, the hand would pass through walls";
    }
}

// With ParentHandModel off, the hand carries copies of the item's colliders while the item's own
// are disabled. The test looks at both ends: the copies must push other things, and afterwards
// everything must be as before.
TEST_F(Fingers, HoldItemsThatCollideWithOthersAndRestoreTheirColliders) {
    for (bool fromAfar : {false, true}) {
        GameWorld world;
        physics().gravity = Vector3(0);
        Hand hand(world, "right", {0, 1, 0});
        Grabbable& held = world.item("Held", {-0.03f, 1, fromAfar ? 1 : 0.05f}, Vector3(0.06f));
        held.ParentHandModel = false;
        Collider& own = *held.object().get<Collider>();
        SceneObject& ball = world.box("Ball", {-0.4f, 1, 0.05f}, Vector3(0.1f), 0.2f);
        world.frames(3);
        world.input->RightGrip = 1;
        // The far item is a metre away and must fly to the hand first, hence the wait of up to 3 s
        // below.
        if (fromAfar) hand.grabber.RemoteGrabGrabbable(&held);
        ASSERT_TRUE(world.runUntil([&] { return hand.grabber.HoldingItem(); }, 3)) << fromAfar;
        world.run(0.2);
        EXPECT_LT(distance(held.object().position(), hand.grabber.object().position()), 0.08f) << fromAfar;
        EXPECT_FALSE(own.isEnabled());
        EXPECT_TRUE(world.find("Held_RuntimeCopy"));
        for (int frame = 0; frame < 60; ++frame) {
            // Moves the hand 0.59 m to the left in 60 frames. The ball starts at x = -0.4 and can
            // get beyond -0.5 only if the hand or the copied collider pushes it.
            hand.anchor.setPosition({-0.01f * float(frame), 1, 0});
            world.frame(1 / 72.0f);
        }
        EXPECT_LT(ball.position().x, -0.5f) << fromAfar;
        world.input->RightGrip = 0;
        world.run(0.7);
        EXPECT_TRUE(own.isEnabled());
        EXPECT_FALSE(world.find("Held_RuntimeCopy"));
        // During the grab, the fingers may be disabled or told to ignore the item. Both must be
        // undone, or the hand would pass through this item from then on.
        for (auto& finger : hand.object.get<HandPhysics>()->handColliders)
            EXPECT_TRUE(finger->isEnabled() && !own.ignores(*finger)) << fromAfar << finger->object().name();
    }
}

TEST(PhysicalHand, CollidesWhileItHoldsAnItemIfEnabled) {
    FullHands w(72);
    HandPhysics& hand = *w.sides[1].hand;
    auto& collision = *hand.object().get<HandCollision>();
    // Switches off the other option that would keep the colliders on, so the result depends on
    // EnableCollisionDuringGrab alone.
    collision.EnableCollisionOnAllPoses = false;
    collision.EnableCollisionDuringGrab = true;
    w.run(0.2);
    w.take(w.sides[1], "rubber_ball");
    w.run(0.5);
    for (auto& finger : hand.handColliders) EXPECT_TRUE(finger->isEnabled()) << finger->object().name();
}

// A script puts the next item into the hand as soon as the first one is released, also after the hand was hidden.
TEST_F(Fingers, HoldAnItemThatReplacesTheReleasedOne) {
    GameWorld world;
    physics().gravity = Vector3(0);
    Hand hand(world, "right", {0, 1, 0});
    Grabbable* items[2];
    for (int i : {0, 1}) {
        items[i] = &world.item(i ? "Next" : "First", {-0.03f, 1 + 0.2f * float(i), 0.05f}, Vector3(0.06f));
        items[i]->ParentHandModel = false;
    }
    world.frames(3);
    world.input->RightGrip = 0.7f; // neither grabs nor releases
    // The next grab begins inside the release event of the first item. Whatever is still cleaned
    // up after the event must concern the first item and not the copies of the new one. The
    // condition keeps the handler from grabbing again when the second item is released.
    hand.grabber.onReleaseEvent.add([&](Grabbable* item) {
        if (item == items[0]) hand.grabber.GrabGrabbable(items[1], false, nullptr);
    });
    // Hiding and showing the hand runs its disable and enable steps before the first grab, which
    // must not change how items are taken over.
    hand.anchor.setActive(false);
    world.frames(3);
    hand.anchor.setActive(true);
    world.frames(3);
    hand.grabber.GrabGrabbable(items[0], false, nullptr);
    world.run(0.2);
    EXPECT_TRUE(world.find("First_RuntimeCopy"));
    items[0]->DropItem(&hand.grabber);
    world.run(0.2);
    ASSERT_EQ(hand.grabber.HeldGrabbable, items[1]);
    EXPECT_TRUE(world.find("Next_RuntimeCopy"));
    EXPECT_FALSE(world.find("First_RuntimeCopy"));
    EXPECT_TRUE(items[0]->object().get<Collider>()->isEnabled());
    EXPECT_FALSE(items[1]->object().get<Collider>()->isEnabled());
}

TEST_F(Fingers, RestWhenTwoHandsPressAgainstEachOther) {
    GameWorld world;
    Hand left(world, "left", {-0.3f, 1, 0}), right(world, "right", {0.3f, 1, 0});
    world.run(0.1);
    for (int frame = 0; frame <= 40; ++frame) { // palm to palm, and 8 cm further
        // Each anchor goes from 0.3 m on its own side to 0.04 m beyond the middle, so the hands
        // can't both reach their targets without yielding.
        float x = lerp(0.3f, -0.04f, float(frame) / 40);
        left.anchor.setPosition({-x, 1, 0});
        right.anchor.setPosition({x, 1, 0});
        world.frame(1 / 72.0f);
    }
    world.run(3); // the hands slide past each other and settle
    Vector3 leftRests = left.object.position(), rightRests = right.object.position();
    // Looks for trembling: for 50 frames, neither hand may be a millimetre or more away from where
    // it came to rest.
    for (int frame = 0; frame < 50; ++frame) {
        world.frame(1 / 72.0f);
        ASSERT_LT(distance(left.object.position(), leftRests), 0.001f);
        ASSERT_LT(distance(right.object.position(), rightRests), 0.001f);
    }
}

TEST(HandPoseBlender, RecognizesFistsAndClapsOfTheWholeHand) {
    TestWorld world;
    auto& hand = world.create("Hand").add<HandPoseBlender>();
    SceneObject &ahead = world.create("Ahead"), &behind = world.create("Behind");
    ahead.setPosition({0, 0, 1}), behind.setPosition({0, 0, -1});
    float* fingers[] = {&hand.ThumbValue, &hand.IndexValue, &hand.MiddleValue, &hand.RingValue, &hand.PinkyValue};
    for (float closed : {1.0f, 0.0f}) {
        for (float* finger : fingers) *finger = closed;
        EXPECT_EQ(hand.FistBump(), closed == 1);
        EXPECT_EQ(hand.Clap(&ahead), closed == 0);
        EXPECT_FALSE(hand.Clap(&behind));
        // Changes one finger at a time to half closed and back. A single finger out of place must
        // be enough to reject both gestures, so that none of the five is left out of the check.
        for (float* finger : fingers) {
            *finger = 0.5f;
            EXPECT_FALSE(hand.FistBump() || hand.Clap(&ahead));
            *finger = closed;
        }
    }
}

// An avatar's finger along x and a hand's finger that points up.
TEST(FingerMapping, TurnsAnAvatarsFingersByItsWeight) {
    TestWorld world;
    SceneObject &bone = world.create("Bone"), &tip = world.create("Tip", &bone), &target = world.create("Target"),
                &targetTip = world.create("Target tip", &target);
    tip.setPosition(right), targetTip.setPosition(up);
    auto& ik = world.create("Avatar").add<FullBodyIk>();
    auto& mapping = world.create("Mapping").add<FingerMapping>();
    mapping.ik = ik;
    mapping.fingers.resize(1);
    FingerMapping::Finger& finger = mapping.fingers[0];
    finger.avatarBones = {bone, tip}, finger.targetBones = {target, targetTip};
    // One frame lets the mapping start and connect to the solver's event. After that, the test
    // raises onSolved itself and needs no solved body.
    world.frames(1);
    for (float weight : {1.0f, 0.5f}) {
        // Each weight starts from the unturned bone, or the second turn would be added to the
        // first. The bone has to turn by 90 degrees from x to y, and a weight of 0.5 gives 45
        // degrees.
        bone.setRotation(noRotation);
        mapping.mode = FingerMapping::Mode::FromToRotation;
        mapping.weight = weight;
        ik.onSolved.raise();
        EXPECT_LT(distance(tip.position(), euler(0, 0, 90 * weight) * right), 1e-4f) << weight;
    }
    // Copied rotations take into account which axes run along the fingers.
    mapping.mode = FingerMapping::Mode::MatchRotation;
    mapping.weight = 1;
    // The same directions have different names on the two skeletons: the finger runs along x on
    // the avatar and along y on the target. The copied rotation must bring each pair of axes
    // together.
    finger.avatarForwardAxis = right, finger.avatarUpAxis = forward;
    finger.targetForwardAxis = up, finger.targetUpAxis = right;
    target.setRotation(euler(20, 130, 50));
    ik.onSolved.raise();
    EXPECT_LT(distance(bone.rotation() * right, target.rotation() * up), 1e-4f);
    EXPECT_LT(distance(bone.rotation() * forward, target.rotation() * right), 1e-4f);
}

TEST(ControllerOffsets, AreMirroredBetweenTheHands) {
    TestWorld world;
    auto& helper = world.create().add<ControllerOffsetHelper>();
    // Fills the list, which must happen before it's read. The OpenXR offset comes from a method of
    // its own and is added so that the same rule covers it.
    helper.DefineControllerOffsets();
    auto offsets = helper.ControllerOffsets;
    offsets.push_back(helper.GetOpenXROffset());
    for (auto& offset : offsets)
        EXPECT_EQ(offset.RightControllerPositionOffset, offset.LeftControllerPositionOffset * Vector3(-1, 1, 1))
            << offset.ControllerName;
}

// Mirroring in z reverses rotations about x.
TEST(HandPoser, TakesEachNewPoseAndMirrorsThoseOfTheOtherHand) {
    TestWorld world;
    auto& poser = world.create("Hand").add<HandPoser>();
    // The bone's name has an R and the recorded ones an L, which marks the pose as one of the
    // other hand. A recorded position of (1, 2, 3) must arrive as (1, 2, -3), and a turn of 20
    // degrees about x as -20.
    SceneObject &bone = world.create("Bip R Finger1", &poser.object()), &tip = world.create("Tip", &bone);
    poser.IndexJoints = {bone};
    poser.UpdateJointPositions = true;
    for (float i : {1.0f, 2.0f, 3.0f}) {
        auto pose = make<HandPose>();
        pose->name = format("pose {0}", i);
        pose->Joints.IndexJoints = {{"Bip L Finger1", {i, 2, 3}, euler(20 * i, 0, 0)}};
        // Nothing but the field is set. The poser has to notice each new pose by itself, also when
        // the one before was finished long ago.
        poser.CurrentPose = pose;
        world.run(2);
        EXPECT_LT(distance(bone.localPosition(), {i, 2, -3}), 0.01f) << i;
        EXPECT_LT(angle(bone.localRotation(), euler(-20 * i, 0, 0)), 0.5f) << i;
    }
    // With another number of joints, only those with the same name count.
    poser.IndexJoints = {bone, tip};
    // One recorded joint meets two bones, so they are matched by name and not by index. "Thumb"
    // fits neither, and the bone must keep the place it had from the third pose.
    poser.UpdateJoints({{"Thumb", Vector3(0), noRotation}}, poser.IndexJoints, 1.0f);
    EXPECT_LT(distance(bone.localPosition(), {3, 2, -3}), 0.01f);
    poser.UpdateJoints({{"Bip R Finger1", Vector3(0), noRotation}}, poser.IndexJoints, 1.0f);
    EXPECT_EQ(bone.localPosition(), Vector3(0));
}
