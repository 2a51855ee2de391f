/*
 * Tests the behaviour of a living patient and of the robot that follows the player: blows, gaze,
 * lids, turning, falling, animation, the tongue and captured faces. Each test builds a small scene
 * in a fresh world, steps simulated time with frames() or run(), and checks the components' public
 * state. The Living fixture supplies the world and the content folder, and Tongue extends it with
 * a minimal head. Components mostly find their partners when they are added or in the first
 * frames, so the tests set references and fields before they step the world. Scripts, hands and a
 * TCP connection stand in for the outside callers.
 */
#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "game/base/layers.h"
#include "game/controls/haptic_pulse.h"
#include "game/patient/animation_state_behaviour.h"
#include "game/patient/face_capture_client.h"
#include "game/patient/fall_detector.h"
#include "game/patient/follow_controller.h"
#include "game/patient/ice_shell_fall.h"
#include "game/patient/manual_animator_controller.h"
#include "game/patient/npc_turn_controller.h"
#include "game/patient/patient_eyes.h"
#include "game/patient/tongue_controller.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
struct Living : testing::Test {
    GameWorld world;
    Living() { content().addFolder(SOURCE_FOLDER "/content"); }
    // The place is relative to the parent if there is one, and a world position otherwise. The
    // returned reference belongs to the world, so it must not be used after the object is
    // destroyed.
    SceneObject& create(const std::string& name, Vector3 place, SceneObject* parent = nullptr) {
        SceneObject& object = world.create(name, parent);
        object.setLocalPosition(place);
        return object;
    }
};
// Creates a controller that loops a clip of one second, with the given parameters and behaviours.
Keep<AnimatorController> loopingController(const std::string& parameters, const std::string& behaviours) {
    // The clip is registered before the JSON is parsed, because the states refer to it by name.
    // Each call replaces the entry under the same name, so two controllers in one test would share
    // that name.
    auto clip = make<Clip>();
    clip->length = 1;
    clip->loops = true;
    clip->channels = {{.path = "Arm", .times = {0, 1}, .values = {0, 0, 0, 1, 0, 0}}};
    content().put("clips/living", clip);
    // Both arguments are pasted between brackets, so they must be comma-separated JSON objects
    // without brackets of their own. The tests start in "Sit", the first state; the behaviours
    // belong to it alone, and "Stand" is there to leave it.
    return AnimatorController::parse(R"({"parameters": [)" + parameters + R"(], "layers": [{"states": [
        {"name": "Sit", "clip": {"asset": "clips/living"}, "behaviours": [)" +
                                         behaviours + R"(]},
        {"name": "Stand", "clip": {"asset": "clips/living"}}]}, {"name": "Face", "states": [{"name": "Calm"}]}]})",
                                     "looping");
}
}

TEST_F(Living, BlowsAreReportedOnceWithTheirForce) {
    struct Case {
        float speed, force; // a negative force: no blow is reported
        bool isHit;
    };
    // Below some speed nothing is reported, then blows are reported but not as real, then as real.
    // The force follows mass times speed at first (2 kg at 0.8 m/s gives 1.6), but 10 m/s gives 12
    // and not 20, so it is limited.
    for (auto [speed, force, isHit] : {Case{0.2f, -1, false}, {0.5f, 1, false}, {0.8f, 1.6f, true}, {10, 12, true}}) {
        SceneObject& patient = world.box("Belly", {0, 1, 0}, {0.4f, 0.4f, 0.4f}, 30);
        patient.setLayer(9);
        patient.get<Body>()->setUsesGravity(false);
        SceneObject& shoe = world.box("Shoe", {0, 1, -0.3f}, {0.1f, 0.1f, 0.1f}, 2);
        shoe.get<Body>()->setUsesGravity(false);
        auto& reaction = shoe.add<HitCollisionReaction>();
        reaction.ragdollLayer = 1 << 9;
        int calls = 0;
        reaction.onHitReactionCallback.add([&](float hit, Collider* who, Vector3 where, Vector3 direction, bool real) {
            ++calls;
            EXPECT_NEAR(hit, force, 0.05f);
            EXPECT_EQ(&who->object(), &patient);
            // The belly is 0.4 m deep around z = 0, so the shoe, coming from negative z, must
            // touch it at z = -0.2.
            EXPECT_NEAR(where.z, -0.2f, 0.03f);
            EXPECT_NEAR(direction.z, 1, 1e-3f);
            EXPECT_EQ(real, isHit) << speed;
        });
        world.frames(2);
        shoe.get<Body>()->setVelocity({0, 0, speed});
        // The shoe's front starts at z = -0.25, 5 cm from the belly. Even at 0.2 m/s it arrives
        // after 0.25 s, so the slowest case does touch and is left out for its speed, not for lack
        // of contact.
        world.run(0.6);
        EXPECT_EQ(calls, force < 0 ? 0 : 1) << speed;
        patient.destroy();
        shoe.destroy();
        world.frames(1);
    }
}

// A hand slides along the chest to the arm, or slips off the chest and jumps onto the arm. Striking the arm later is a
// blow.
TEST_F(Living, SlidingAlongThePatientIsNoBlow) {
    // The hand touches the arm at x = 0.15 + gap and leaves the belly at x = 0.25. With a gap of
    // 0.05 the contacts overlap; with 0.2 there are 0.1 m between them, or 0.05 s at 2 m/s; with
    // 0.55 it is 0.45 m, or about 0.23 s, long enough to count as a new blow.
    for (auto [gap, blows] : {std::pair{0.05f, 0}, {0.2f, 0}, {0.55f, 1}}) {
        SceneObject &belly = world.box("Belly", {0, 1, 0}, {0.4f, 0.4f, 0.4f}, 30),
                    &arm = world.box("Arm", {0.25f + gap, 1, -0.25f}, {0.1f, 0.4f, 0.3f}, 30);
        for (auto* limb : {&belly, &arm}) {
            limb->setLayer(9);
            limb->get<Body>()->setKinematic(true);
        }
        // The hand's front is at z = -0.195, 5 mm inside the belly, so it is in contact from the
        // start.
        SceneObject& hand = world.box("Hand", {-0.1f, 1, -0.245f}, {0.1f, 0.1f, 0.1f}, 1);
        hand.get<Body>()->setUsesGravity(false);
        auto& reaction = hand.add<HitCollisionReaction>();
        reaction.ragdollLayer = 1 << 9;
        int calls = 0;
        reaction.onHitReactionCallback.add([&](float, Collider*, Vector3, Vector3, bool) { ++calls; });
        world.frames(2);
        for (int i = 0; i < 40; ++i) {
            // The velocity is set again before each frame, since contacts and friction would slow
            // the hand. The small z part keeps it pressed against the belly.
            hand.get<Body>()->setVelocity({2, 0, 0.3f});
            world.frames(1);
        }
        // Without this check, a hand that got stuck on the belly would also give no blows and pass
        // the first two cases.
        EXPECT_GT(hand.position().x, 0.1f + gap); // at the arm
        EXPECT_EQ(calls, blows) << gap;
        for (auto* made : {&belly, &arm, &hand}) made->destroy();
        world.frames(1);
    }
}

// A walking patient kicks a hammer that lies on the floor, and it slides into their other foot.
TEST_F(Living, ItemsKickedByThePatientGiveNoBlow) {
    SceneObject &foot = world.box("Foot", {-0.4f, 1, 0}, {0.1f, 0.1f, 0.1f}, 30),
                &otherFoot = world.box("OtherFoot", {0.4f, 1, 0}, {0.1f, 0.1f, 0.1f}, 30),
                &hammer = world.box("Hammer", {0, 1, 0}, {0.1f, 0.1f, 0.1f}, 0.12f);
    for (auto* part : {&foot, &otherFoot, &hammer}) part->get<Body>()->setUsesGravity(false);
    foot.setLayer(9), otherFoot.setLayer(9);
    hammer.add<Hestan::Grabbable>();
    auto& reaction = hammer.add<HitCollisionReaction>();
    reaction.ragdollLayer = 1 << 9;
    int calls = 0;
    reaction.onHitReactionCallback.add([&](float, Collider*, Vector3, Vector3, bool) { ++calls; });
    world.frames(2);
    // The foot's face is 0.3 m from the hammer, so at 2 m/s it strikes after 0.15 s, within the
    // 0.2 s before it is stopped.
    foot.get<Body>()->setVelocity({2, 0, 0});
    world.run(0.2);
    foot.get<Body>()->setVelocity(Vector3(0));
    world.run(0.3);
    EXPECT_GT(otherFoot.get<Body>()->velocity().x, 0); // the hammer has hit it
    EXPECT_EQ(calls, 0);
    hammer.setPosition({0, 1, -1});
    otherFoot.setPosition({0, 1, 0});
    // The wait separates the kick from the throw, so that the next contact counts as the player's
    // doing again.
    world.run(1);
    otherFoot.get<Body>()->setVelocity(Vector3(0));
    // Both bodies may have drifted during the wait, so the direction comes from their present
    // positions. The speed is three times the distance, which brings the hammer to the foot's
    // centre in about a third of a second, however far it is.
    hammer.get<Body>()->setVelocity((otherFoot.position() - hammer.position()) * 3.0f); // thrown
    world.run(0.5);
    EXPECT_EQ(calls, 1);
}

TEST_F(Living, EyesLookAtHandsThatHoldAnItem) {
    SceneObject& patient = create("Patient", {});
    auto& eyes = patient.add<EyeModule>();
    auto& gaze = patient.add<EyeGazeEyelidController>();
    SceneObject &player = create("Player", {0, 0, 2}), &left = create("Left", {-1, 0, 1}),
                &right = create("Right", {1, 0, 1});
    gaze.SetTargetPlayer(&player, &left, &right);
    gaze.EnableHead(false); // before the module has found the eyes
    gaze.SetStatue(EyeGazeEyelidController::EYEStatue::Normal);
    world.frames(2);
    EXPECT_FALSE(eyes.headFollows);
    EXPECT_EQ(eyes.lookTarget, &player);
    // With these pairs at 1, a look at a hand has given way to a look at the player after 1.1 s.
    gaze.GazeHandSingle = gaze.GazePlayerSingle = {1, 1};
    using enum EyeGazeEyelidController::EYEStatue;
    gaze.grabItem(ControllerHand::Left);
    EXPECT_EQ(eyes.lookTarget, &left);
    world.run(1.1);
    EXPECT_EQ(eyes.lookTarget, &player);
    gaze.grabItem(ControllerHand::Right);
    EXPECT_EQ(gaze.CurrentEyeStatue(), GazeBoth);
    // Both hands held something until now, so dropping one item must narrow the state to the other
    // hand and not reset it.
    gaze.releaseItem(ControllerHand::Left);
    EXPECT_EQ(gaze.CurrentEyeStatue(), GazeRight);
    // Hiding the patient must not lose the gaze state: after being shown again, the eyes start at
    // the hand that still holds an item, and the alternation with the player goes on.
    patient.setActive(false);
    world.frames(1);
    patient.setActive(true);
    EXPECT_EQ(eyes.lookTarget, &right);
    world.run(1.1);
    EXPECT_EQ(eyes.lookTarget, &player);
    SceneObject& lamp = create("Lamp", {0, 2, 1});
    // A forced target takes precedence over grabbing. The 5 s cover several of the 1 s looks that
    // would otherwise move the eyes.
    gaze.ForceSetTarget(&lamp);
    gaze.grabItem(ControllerHand::Left);
    world.run(5);
    EXPECT_EQ(eyes.lookTarget, &lamp);
}

TEST_F(Living, LidsCloseWhenAnObjectComesNear) {
    SceneObject& patient = create("Patient", {});
    SceneObject& left = create("yanqiu_l_root", {-0.03f, 0, 0}, &patient);
    create("yanqiu_r_root", {0.03f, 0, 0}, &patient);
    auto& eyes = patient.add<EyeModule>();
    auto& gaze = patient.add<EyeGazeEyelidController>();
    // There is one entry in yanpipos for each lid in yanpis. Only the left eye gets lids here, so
    // closed lids show up as exactly two bone overrides.
    gaze.yanpis = {create("yanpi_l_up", {}, &left), create("yanpi_l_low", {}, &left)};
    gaze.yanpipos = {{0, -0.01f, 0}, {0, 0.01f, 0}};
    auto& lids = patient.add<EyelidController>();
    SceneObject& needle = create("Needle", {-0.03f, 0, 0.5f});
    lids.SetTargetTransform(&needle);
    struct {
        float distance;
        // The order of the cases matters, because the lids have hysteresis. At 0.205 m they stay
        // open when the needle comes from 0.5 m, but stay shut when it comes from 0.199 m; they
        // open again by 0.22 m. The last case leaves them shut for the steps after the loop.
        bool shut;
    } cases[] = {{0.5f, false}, {0.205f, false}, {0.199f, true}, {0.205f, true}, {0.22f, false}, {0.15f, true}};
    for (auto [distance, shut] : cases) {
        needle.setPosition({-0.03f, 0, distance});
        world.frames(2);
        EXPECT_EQ(eyes.boneOverrides.size(), shut ? 2u : 0u) << distance;
    }
    // The target vanishes without ever moving away, so the lids must open because it is gone, not
    // because of its distance.
    needle.destroy(); // while the lids are closed
    world.frames(3);
    EXPECT_TRUE(eyes.boneOverrides.empty());
    gaze.CloseLeftEye(true);
    // A repeated call must not add the overrides a second time.
    gaze.CloseLeftEye(true);
    gaze.CloseRightEye(true); // the right eye has no lids
    EXPECT_EQ(eyes.boneOverrides.size(), 2u);
}

TEST_F(Living, LidsFollowEyesThatLookUpAndDown) {
    SceneObject& head = create("Head", {0, 1.6f, 0});
    auto& eyes = head.add<EyeModule>();
    SceneObject& left = create("LeftEye", {-0.03f, 0, 0}, &head);
    SceneObject& lid = create("LeftLid", {-0.03f, 0, 0}, &head);
    eyes.leftEye = &left, eyes.rightEye = &create("RightEye", {0.03f, 0, 0}, &head);
    eyes.lidBones = {&lid};
    // A blink during the measurement would move the lid away from the angle that follows the eye.
    eyes.blinks = false;
    // The eyes are 1.6 m high and the target is 1 m ahead, so 1.2 m gives atan2(-0.4, 1), about
    // -21.8 degrees, 2.0 m gives +21.8 and 1.6 m gives 0. The last case also shows that the lid
    // comes back.
    for (float height : {1.2f, 2.0f, 1.6f}) {
        eyes.lookTarget = &create("Target", {0, height, 1});
        world.run(1);
        float elevation = asin(left.forward().y) * toDegrees;
        // The lid may lag the eye by up to 8 degrees, while the eye itself must hit the target's
        // elevation within 1 degree.
        EXPECT_NEAR(asin(lid.forward().y) * toDegrees, elevation, 8);
        EXPECT_NEAR(elevation, atan2(height - 1.6f, 1.0f) * toDegrees, 1);
    }
}

TEST_F(Living, SmilesShowTeethUpToTheirCorners) {
    SceneObject& figure = content().load<Template>("models/patient.glb")->instantiate(world);
    auto meshOf = [&](const char* name) { return figure.descendant(name)->get<SkinnedMeshRenderer>()->sharedMesh; };
    Keep<Mesh> skin = meshOf("body"), teeth = meshOf("mouth");
    // The blend shape stores offsets from the resting vertices, not positions. A negative index
    // would turn into a huge size_t, and at() would throw instead of reading outside the array.
    auto& smile = skin->blendShapes.at(size_t(skin->blendShape("smile"))).frames.at(0).positions;
    size_t corner = 0; // the vertex that a smile lifts most
    for (size_t i = 0; i < smile.size(); ++i)
        if (smile[i].y > smile[corner].y) corner = i;
    // The vertex and its offset add up to the corner's place in a full smile. The teeth must reach
    // at least 85 % of that distance from the middle; abs() allows the corner to be on either
    // side, so this takes the teeth to be symmetric about x = 0.
    EXPECT_GT(teeth->bounds.max().x, 0.85f * std::abs(skin->vertices[corner].x + smile[corner].x));
}

TEST_F(Living, SprayedEyesStayRedForAWhile) {
    SceneObject& patient = create("Patient", {});
    std::vector<MeshRenderer*> whites;
    for (auto* name : {"l_eye", "r_eye"}) {
        whites.push_back(&create(name, {}, &patient).add<MeshRenderer>());
        whites.back()->setSharedMaterial(Material::plain({1, 1, 1, 1}));
    }
    auto& colors = patient.add<EyeGazeController>();
    // White has a green value of 1 and red has none, so the green value tells how far an eye has
    // turned red. Index 0 is the left eye, in the order in which the renderers were created.
    auto green = [&](int eye) { return whites[size_t(eye)]->material()->getColor("_BaseColor").g; };
    auto lens = Texture::plain({0, 1, 0, 1});
    colors.SetRightEyeTexture(lens); // scripts set it before the first frame
    EXPECT_EQ(colors.GetRightEyeTexture(), lens);
    world.frames(1);
    // 144 frames are 2 s at 72 frames a second. RedEye is called in each frame, as during a
    // lasting spray.
    for (int i = 0; i < 144; ++i) {
        colors.RedEye(true);
        world.frames(1);
    }
    EXPECT_LT(green(0), 0.15f);
    EXPECT_EQ(green(1), 1);
    // Without further calls the eye must still be fully red after 3.8 s and nearly white 2 s
    // later, so the redness holds for a time before it fades.
    world.run(3.8);
    EXPECT_LT(green(0), 0.15f);
    world.run(2);
    EXPECT_GT(green(0), 0.9f);
}

TEST_F(Living, PupilsLeaveTheHandWhenTheyTouchAnEye) {
    SceneObject& eye = create("Eye", {0, 1, 0.5f});
    eye.add<SphereCollider>().setRadius(0.05f);
    // As a trigger, the eye reports the pupil's touch without pushing it or the hand away.
    eye.get<SphereCollider>()->setTrigger(true);
    eye.add<Eyeball>();
    TestHand right{world, ControllerHand::Right, {0, 1, 0}};
    Grabbable& item = world.item("pupil_blue", {0, 1, 0}, Vector3(0.04f));
    Vm vm;
    vm.setGlobal("pupil", Value(item.object().add<PupilController>()));
    // The callback stores the name of the touched object in a global, which the test reads back to
    // see that the eye itself is handed to the script.
    vm.run("pupil:InitCallBack(function(eyeball) on = eyeball.object.name end)");
    world.frames(3);
    right.grab();
    ASSERT_TRUE(item.BeingHeld);
    // The hand carries the pupil into the eye and never opens. The release checked below must
    // therefore come from the touch.
    right.moveTo({0, 1, 0.5f}, 0.5);
    EXPECT_EQ(vm.global("on"), Value("Eye"));
    EXPECT_FALSE(item.BeingHeld);
}

TEST_F(Living, DraggingAShoulderTurnsThePatient) {
    struct Case {
        bool left;
        float drag, turn, start = 0; // degrees
        ControllerHand by = ControllerHand::Right;
    };
    std::vector<ControllerHand> vibrated;
    world.input->onVibrationRequested.add([&](float, float amplitude, float, ControllerHand hand) {
        // Other haptic pulses go through the same event, so only those with the grab amplitude
        // count.
        if (amplitude == Constant::GrabbableHapticsAmplitude) vibrated.push_back(hand);
    });
    // The cases at 59 and 61 degrees enclose the limit at which a drag becomes a turn. A turn is
    // always a quarter, whichever shoulder is held, and takes the sign of the drag. Starting at
    // 300 degrees, it ends at 390, which is 30, so the angle has to wrap.
    for (auto [left, drag, turn, start, by] : {Case{true, 59, 0},
                                               {true, 61, 90},
                                               {true, -61, -90},
                                               {false, 61, 90},
                                               {false, -61, -90},
                                               {true, 61, 90, 300, ControllerHand::Left},
                                               {true, -61, -90, 20}}) {
        SceneObject &patient = create("Patient", {}), &bones = create("Bones", {});
        patient.setRotation(euler(0, start, 0));
        auto& control = patient.add<NPCTurnController>();
        control.npcRoot = patient;
        control.leftShoulderJoint = create("L", {-0.2f, 1.4f, 0}, &bones);
        control.rightShoulderJoint = create("R", {0.2f, 1.4f, 0}, &bones);
        control.leftGrabHandle = world.item("LHandle", {-0.2f, 1.4f, 0});
        control.rightGrabHandle = world.item("RHandle", {0.2f, 1.4f, 0});
        for (auto& handle : {control.leftGrabHandle, control.rightGrabHandle})
            handle->object().get<Body>()->setKinematic(true);
        world.run(2.1);
        TestHand hand{world, by, {left ? -0.2f : 0.2f, 1.4f, 0}};
        hand.grab();
        ASSERT_TRUE(control.IsBeingGrabbed());
        // Grabbing the handle may vibrate too, so the list is emptied to leave only what the turn
        // requests.
        vibrated.clear();
        // Both shoulder joints hang on this object, so turning it about the vertical axis moves
        // them like a torso being pulled round, while the patient's root keeps its rotation.
        bones.setRotation(euler(0, drag, 0));
        world.frames(2);
        EXPECT_EQ(control.IsTurning(), turn != 0) << drag;
        // Once the turn starts, the controller ends the grab by itself, although the hand still
        // squeezes.
        EXPECT_EQ(control.IsBeingGrabbed(), turn == 0);
        // The bool serves as the element count: a turn expects exactly one pulse in the dragging
        // hand, no turn expects an empty list.
        EXPECT_EQ(vibrated, std::vector<ControllerHand>(turn != 0, by));
        world.run(1.1);
        // deltaAngle gives the signed shortest difference, so the case from 300 to 30 degrees
        // yields 90 and not -270.
        EXPECT_NEAR(deltaAngle(start, eulerAngles(patient.rotation()).y), turn, 0.1f) << drag;
        EXPECT_FALSE(control.IsTurning()) << start;
        hand.release();
        for (auto* object :
             {&patient, &bones, &control.leftGrabHandle->object(), &control.rightGrabHandle->object(), &hand.target})
            object->destroy();
        world.frames(1);
    }
}

TEST_F(Living, ThrownWeightsKnockThePatientOver) {
    SceneObject& ground = create("Ground", {});
    SceneObject& patient = world.box("Patient", {0, 1, 0}, {0.4f, 1.6f, 0.3f}, 60);
    create("Foot", {0, -0.9f, 0}, &patient);
    auto& body = *patient.get<Body>();
    body.setConstraints(Freeze::All);
    auto& fall = patient.add<FallDetector>();
    fall.rb = body;
    auto& control = patient.add<ColliderController>();
    control.fallDetector = fall;
    // Adding the controller has put the patient's foot at a set height above the ground. The next
    // line undoes that shift, so that the weights hit a patient at a known place.
    EXPECT_NEAR(patient.inChildren<ColliderController>()->footTransform->position().y, 0.487f, 1e-3f);
    patient.setPosition({0, 1, 0});
    fall.StartTreat({0, 0, 0});
    // The weight has 0.75 m to fly, which takes about 0.1 s at 8 m/s, so 20 frames (0.28 s) cover
    // the flight and the blow. Without gravity it keeps its height of 1.2 m, above the patient's
    // centre.
    auto hurl = [&](float mass) {
        SceneObject& weight = world.box("Weight", {0, 1.2f, -1}, Vector3(0.2f), mass);
        weight.setLayer(Layers::number("Grabbable"));
        weight.get<Body>()->setUsesGravity(false);
        weight.get<Body>()->setVelocity({0, 0, 8});
        float fastest = 0;
        for (int i = 0; i < 20; ++i) {
            world.frames(1);
            fastest = std::max(fastest, length(body.velocity()));
        }
        weight.destroy();
        return fastest;
    };
    hurl(20); // ignored in the first two seconds
    EXPECT_EQ(body.constraints(), Freeze::All);
    world.run(2);
    hurl(4); // 16 kg m/s: too weak
    EXPECT_EQ(body.constraints(), Freeze::All);
    hurl(20); // 80 kg m/s: strong enough
    EXPECT_EQ(body.constraints(), Freeze::None);
    EXPECT_TRUE(control.flying);
    EXPECT_NEAR(control.lastHitForce, 2, 1e-3f);
    // The patient is put back upright in the weight's path, because a second blow that missed
    // would prove nothing.
    body.setVelocity(Vector3(0));
    patient.setPosition({0, 1, 0});
    hurl(4);
    EXPECT_NEAR(control.lastHitForce, 2, 1e-3f) << "only the first of two blows counts";
    world.run(5);
    EXPECT_TRUE(fall.fallen);
    EXPECT_TRUE(body.isKinematic());
    // Disabling and enabling the controller stands the fallen patient up again: the fall is
    // forgotten, the body is dynamic and frozen, and the foot is placed anew. The ground is now
    // 0.2 m higher, hence 0.687 instead of 0.487.
    control.setEnabled(false);
    ground.setPosition({0, 0.2f, 0});
    patient.setPose({0, -0.3f, 0}, noRotation); // with the foot below the ground
    control.setEnabled(true);
    EXPECT_FALSE(fall.fallen);
    EXPECT_FALSE(body.isKinematic());
    EXPECT_EQ(body.constraints(), Freeze::All);
    EXPECT_NEAR(control.footTransform->position().y, 0.687f, 1e-3f);
}

TEST_F(Living, AnimationStatesSetTheirParametersOnce) {
    SceneObject& figure = create("Figure", {});
    auto& animator = figure.add<Animator>();
    // The name "n" belongs to both a Float and an Int parameter, and the enter event carries a
    // value for each type. Only the integer may be set. The event for "nobody" has no parameter to
    // match and must be ignored.
    animator.controller = loopingController(
        R"({"name": "n", "kind": "Float"}, {"name": "n", "kind": "Int"}, {"name": "half", "kind": "Bool"}, {"name": "left", "kind": "Bool"})",
        R"({"type": "AnimationStateBehaviour", "onEnterEvents": [{"paramName": "n", "paramIntValue": 3, "paramFloatValue": 5}, {"paramName": "nobody"}],
            "onUpdateEvents": [{"paramName": "half", "paramBoolValue": true, "time": 0.5}], "onExitEvents": [{"paramName": "left", "paramBoolValue": true}]},
           {"type": "SitDownStateBehaviour", "finalForward": [1, 0, 0]})");
    // The update event is due at 0.5 of a clip that lasts 1 s, so 0.4 s is just before it and the
    // 0.2 s after that pass it.
    world.run(0.4);
    EXPECT_EQ(animator.getInteger("n"), 3);
    EXPECT_EQ(animator.getFloat("n"), 0);
    EXPECT_FALSE(animator.getBool("half"));
    world.run(0.2);
    EXPECT_TRUE(animator.getBool("half"));
    // Clearing the parameter by hand exposes a second firing, which would set it again in a later
    // loop.
    animator.setBool("half", false);
    world.run(2);
    EXPECT_FALSE(animator.getBool("half")); // although the clip has looped twice
    animator.play("Stand");
    world.frames(2);
    EXPECT_TRUE(animator.getBool("left"));
    EXPECT_NEAR(figure.forward().x, 1, 1e-4f);
}

TEST_F(Living, ManuallyAdvancedAnimatorsKeepTheirSpeed) {
    SceneObject& figure = create("Figure", {});
    create("Arm", {}, &figure);
    auto& animator = figure.add<Animator>();
    animator.controller = loopingController(R"({"name": "sick", "kind": "Bool"})", "");
    auto& control = figure.add<ManualAnimatorController>();
    control.SetAnimationParameter("sick", true); // scripts may call it before the first frame
    world.frames(1);
    EXPECT_TRUE(animator.getBool("sick"));
    float before = animator.currentState().normalizedTime, last = before;
    int steps = 0;
    for (int i = 0; i < 300; ++i) {
        world.frame(0.01f);
        steps += std::exchange(last, animator.currentState().normalizedTime) != last;
    }
    // 300 frames of 0.01 s make 3 s, or three rounds of the one-second clip. About 100 steps mean
    // that the pose moves on only in every third frame, but each step makes up for the skipped
    // time, so the overall speed is kept.
    EXPECT_NEAR(last - before, 3, 0.05f);
    EXPECT_NEAR(steps, 100, 1);

    control.pauseDuration = control.playDuration = 0.5f;
    control.SetPerformanceTimer(true);
    before = last;
    for (int i = 0; i < 200; ++i) world.frame(0.01f);
    EXPECT_NEAR(animator.currentState().normalizedTime - before, 1, 0.1f); // the animator pauses half of the time
    // 0.75 s into a cycle of 0.5 s playing and 0.5 s pausing, the animator stands still. Hiding
    // the figure at this moment must not leave it paused for good once it is shown again.
    for (int i = 0; i < 75; ++i) world.frame(0.01f);
    figure.setActive(false); // during a pause
    world.frames(1);
    figure.setActive(true);
    before = animator.currentState().normalizedTime;
    for (int i = 0; i < 200; ++i) world.frame(0.01f);
    EXPECT_NEAR(animator.currentState().normalizedTime - before, 1, 0.1f);
    // Only the component is removed, not the figure. It must hand the animator back with the speed
    // and update mode that it had taken over.
    SceneObject::destroy(control);
    world.frames(1);
    EXPECT_EQ(animator.speed, 1);
    EXPECT_EQ(animator.updateMode, Animator::UpdateMode::Normal);
}

// Callbacks during a manual step may set parameters, which requests another step, or end the manual control.
TEST_F(Living, CallbacksCanControlTheAnimatorThatTheyBelongTo) {
    SceneObject& figure = create("Figure", {});
    auto& animator = figure.add<Animator>();
    animator.controller = loopingController(R"({"name": "sick", "kind": "Bool"})", "");
    auto& control = figure.add<ManualAnimatorController>();
    world.frames(1);
    int calls = 0;
    auto sets = animator.onIk.add([&](int) {
        // The bound of 100 ends the chain if each call did cause another step at once, so the test
        // would fail instead of recursing without end.
        if (++calls < 100) control.SetAnimationParameter("sick", true);
    });
    world.frames(3);
    EXPECT_LT(calls, 10);
    EXPECT_TRUE(animator.getBool("sick"));
    animator.onIk.removeKey(sets);
    animator.onIk.add([&](int) {
        // Between manual steps the speed is 0, so a positive speed tells that this callback runs
        // inside a step. Manual control that ends there must leave the speed at 1; the rest of the
        // step may not set it back to 0.
        bool isStep = animator.speed > 0;
        if (isStep) control.SetManualControl(false);
    });
    world.frames(3);
    EXPECT_FALSE(control.useManualControl);
    EXPECT_EQ(animator.speed, 1);
}

TEST_F(Living, FrozenPatientsHopAlongTheirPath) {
    SceneObject& patient = create("Patient", {});
    auto& path = create("Path", {}).add<SplineContainer>();
    path.spline.knots = {{{0, 0, 0}}, {{2.3f, 0, 0}}};
    // The direction at the end of the path is stored as spline data and points to -z, at a right
    // angle to the path along x.
    path.spline.data["DestinationDirection"].defaultValue = {0, 0, -1, 0};
    auto& board = patient.add<Blackboard>();
    board.add("path", VariableKind::Spline);
    board.set("path", &path);
    board.add("progress", VariableKind::Float);
    auto& owner = patient.add<GraphOwner>();
    // The graph runs once and only when it is started here, so onStopped reports the result of
    // that single run.
    owner.repeats = owner.startsByItself = false;
    owner.graph =
        BehaviourGraph::parse(R"({"type": "IceShellFall", "splineContainer": {"variable": "path"}, "moveSpeed": 1,
        "taskProgressOutput": {"variable": "progress"}})",
                              "fall");
    bool success = false;
    owner.onStopped.add([&](bool well) { success = well; });
    owner.startGraph();
    world.run(0.4); // a quarter turn takes 0.5 s
    EXPECT_EQ(patient.position().x, 0);
    int hops = 0;
    float progress = 0;
    bool wasUp = false;
    // Steps the world frame by frame. A hop counts when the patient comes back below 0.1 m after
    // being above it, and the progress may never go down, not even across the pause.
    auto watch = [&](float seconds) {
        for (int i = 0; i < int(seconds * 72); ++i) {
            world.frames(1);
            bool isUp = patient.position().y > 0.1f;
            hops += std::exchange(wasUp, isUp) && !isUp;
            float now = board.get<float>("progress");
            EXPECT_GE(now, progress);
            progress = now;
        }
    };
    watch(1.2f);
    owner.pause();
    Vector3 here = patient.position();
    // A paused graph must hold the patient in place exactly, even in the middle of a hop.
    watch(1);
    EXPECT_EQ(patient.position(), here);
    owner.resume();
    watch(3);
    EXPECT_EQ(hops, 4);
    EXPECT_EQ(progress, 1);
    EXPECT_NEAR(patient.position().x, 2.3f, 1e-4f);
    EXPECT_NEAR(patient.forward().z, -1, 1e-3f);
    EXPECT_TRUE(success);

    // A missing path and a speed of 0, with which the patient would never arrive, must both end
    // the task as a failure. The variable success is still true from the run above, so the first
    // case also shows that onStopped was called.
    for (auto* fields : {R"({"type": "IceShellFall"})",
                         R"({"type": "IceShellFall", "splineContainer": {"variable": "path"}, "moveSpeed": 0})"}) {
        owner.graph = BehaviourGraph::parse(fields, "fault");
        owner.startGraph();
        world.frames(3);
        EXPECT_FALSE(success || owner.isRunning()) << fields;
    }
}

TEST_F(Living, RobotsFollowThePlayerAroundAWall) {
    // The controller gets no reference to the player, so it depends on these object names, spelled
    // as they are.
    SceneObject& player = create("PlayerController", {}, &create("MaleContrller", {}));
    create("FollowPoint", {0, 1, 0}, &player);
    // The wall spans x = 0.25 to 1.25 at z = 1.5. The straight way from the robot at (1, 3) to the
    // player at (0, 0) crosses it at x = 0.5, so the robot has to go round.
    SceneObject& wall = world.box("Wall", {0.75f, 1, 1.5f}, {1, 3, 0.2f});
    wall.setLayer(11);
    SceneObject& robot = create("Robot", {1, 1, 3});
    robot.add<Body>().setUsesGravity(false);
    auto& form = robot.add<CapsuleCollider>();
    form.setRadius(0.1f);
    form.setHeight(0.3f);
    auto& control = robot.add<FollowController>();
    control.mask = 1 << 11;
    control.moveSpeed = 1;
    bool entered = false;
    for (int i = 0; i < 72 * 12; ++i) {
        world.frames(1);
        // For each axis this is the distance outside the wall's faces, negative within them.
        // Combining the positive parts of x and z gives the distance to the wall seen from above.
        // The robot's radius is 0.1 m, so less than 0.09 m means that it has pushed into the wall
        // by more than 1 cm.
        Vector3 gap = abs(robot.position() - wall.position()) - Vector3(0.5f, 1.5f, 0.1f);
        entered |= std::hypot(std::max(gap.x, 0.0f), std::max(gap.z, 0.0f)) < 0.09f;
    }
    EXPECT_FALSE(entered);
    EXPECT_FALSE(control.following);
    EXPECT_LT(control.curDistance, 0.51f);
    player.setRotation(euler(0, 180, 0)); // the follow point moves to the other side
    world.run(8);
    EXPECT_FALSE(control.following);
    EXPECT_LT(robot.position().z, 0);

    auto& handle = robot.add<RobotFollowEvent>();
    handle.Robot = robot;
    world.frames(2);
    handle.OnGrab(nullptr);
    robot.setPosition({0, 1, 4});
    world.run(1);
    EXPECT_EQ(robot.position().z, 4); // doesn't move while held
    handle.OnRelease();
    world.run(0.5);
    EXPECT_NEAR(control.moveSpeed, 3, 1e-6f);
    EXPECT_LT(robot.position().z, 3.5f);

    // The robot is 0.15 m from the wall's face, and the given direction has length 1. The way must
    // turn along the wall to +x and keep the full 0.3 m, not just the x share of 0.18 m.
    robot.setPosition({0.3f, 1, 1.25f}); // scripts can ask for the way around the wall
    Vm vm;
    vm.setGlobal("robot", Value(control));
    vm.run("way, ahead = robot:AdjustMoveDirection(engine.Vector3(0.6, 0, 0.8), 0.3)");
    EXPECT_NEAR(vm.global("way").number(), 0.3, 1e-5);
    EXPECT_EQ(vm.global("ahead"), Value(engine::right));
}

TEST_F(Living, RobotsMakeWayForAPatientWhoGetsUpBelowThem) {
    SceneObject& robot = create("Robot", {0, 1.3f, 0});
    robot.add<Body>().setKinematic(true);
    auto& form = robot.add<CapsuleCollider>();
    form.setRadius(0.1f);
    form.setHeight(0.22f);
    robot.add<FollowController>();
    SceneObject& head = world.box("Bip001 Head", {0.05f, 0.8f, 0}, {0.2f, 0.2f, 0.2f});
    head.setLayer(layers::ragdoll);
    // The head rises by 0.8 m in 48 frames. The robot's half height is 0.11 m and the head's is
    // 0.1 m, so the check compares the robot's lowest point with the top of the head in every
    // frame. At the end the head's top is at 1.7 m, so the robot must be above 1.81 m.
    for (int i = 0; i < 48; ++i) { // to the height of a standing patient's head
        head.move({0, 0.8f / 48, 0}, true);
        world.frames(1);
        EXPECT_GT(robot.position().y - 0.11f, head.position().y + 0.1f) << i;
    }
}

TEST_F(Living, HeldRobotsFollowTheHandAndFallWhenReleased) {
    SceneObject& player = create("PlayerController", {}, &create("MaleContrller", {}));
    // The follow point is 3 m to the side, so a robot that kept following while held would leave
    // the hand.
    create("FollowPoint", {3, 1, 0}, &player);
    auto& events = world.itemWith<RobotFollowEvent>("Robot", {0, 1, 0.5f});
    SceneObject& robot = events.object();
    events.Robot = robot;
    robot.get<Body>()->setKinematic(true); // the robot hovers
    robot.add<FollowController>();
    TestHand right{world, ControllerHand::Right, {0, 1, 0.5f}};
    right.grab();
    ASSERT_TRUE(events.grab->BeingHeld);
    right.moveTo({0, 1.5f, 0.2f}, 0.5);
    EXPECT_LT(distance(robot.position(), right.target.position()), 0.1f);
    right.release();
    // The robot was kinematic before the grab and would hover on. It has to fall at least 0.2 m
    // from the 1.5 m at which it is let go.
    world.run(0.8);
    EXPECT_LT(robot.position().y, 1.3f);
}

namespace {
// A patient who is just a head with a tongue, 1 m above the floor.
struct Tongue : Living {
    SceneObject& patient = create("Patient", {});
    SceneObject& flesh = world.box("shetou", {0, 1, 0}, {0.03f, 0.01f, 0.06f});
    // The comma expression gives the tongue its kinematic body before the Grabbable is added.
    // Members are initialised in the order of their declaration, so flesh must stay above this
    // one.
    Grabbable& tongue = (flesh.add<Body>().setKinematic(true), flesh.add<Grabbable>());
    TongueController& control = patient.add<TongueController>();
    Tongue() {
        SceneObject* jaw = &patient;
        // Each object becomes the parent of the next, so jaw ends up as the last one, which
        // carries the tongue.
        for (auto* name : {"RagdollRoot", "Bip001 Pelvis", "Bip001 Spine1", "Bip001 Head", "xiaba02"})
            jaw = &create(name, {}, jaw);
        jaw->setPosition({0, 1, 0});
        jaw->add<Body>().setKinematic(true);
        jaw->add<Grabbable>();
        flesh.setParent(jaw);
        control.shetouGrabbable = tongue;
        // The limits are metres from the jaw, at 1 m height: x from -0.1 to 0.1 and y from -0.05
        // to 0.1. The tests below rely on these values.
        control.minX = -0.1f, control.minY = -0.05f;
        control.maxX = control.maxY = 0.1f;
    }
};
}

TEST_F(Tongue, CanBePulledOutToItsLimit) {
    TestHand right{world, ControllerHand::Right, {0, 1, 0}, true};
    SceneObject& target = create("Target", {}, &right.target);
    // The target hangs on the player's hand and the visible hand follows it. While the tongue is
    // at its limit, the controller moves the target away from the player's hand to stop the
    // visible one.
    right.hand->AttachTo = target;
    world.frames(3);
    right.grab();
    ASSERT_TRUE(control.isGrabbed);
    right.moveTo({0.05f, 1.15f, -0.1f}, 0.5);
    world.frames(2);
    EXPECT_TRUE(control.isConstraintActive);
    // The hand is 0.15 m above the jaw and the limit is 0.1 m, so the target stops at a height of
    // 1.1 m, while x and z pass unchanged.
    EXPECT_LT(distance(target.position(), {0.05f, 1.1f, -0.1f}), 1e-3f);
    right.moveTo({0.05f, 1.05f, -0.1f}, 0.3);
    EXPECT_FALSE(control.isConstraintActive);
    EXPECT_LT(length(target.localPosition()), 1e-5f); // the target is back at the player's hand
    right.moveTo({-0.2f, 0.9f, -0.1f}, 0.3);
    // Both lower limits apply here: x is held at -0.1 instead of -0.2, and y at 1 - 0.05 = 0.95
    // instead of 0.9.
    EXPECT_LT(distance(target.position(), {-0.1f, 0.95f, -0.1f}), 1e-3f);
    right.moveTo({0, 1.3f, 0}, 0.3);
    right.release();
    EXPECT_FALSE(control.isGrabbed);
    EXPECT_LT(length(target.localPosition()), 1e-5f);
    world.run(0.6);
    EXPECT_TRUE(control.isCanGrab);
    EXPECT_LT(length(flesh.localPosition()), 1e-3f);

    right.moveTo({0, 1, 0}, 0.3);
    right.grab();
    ASSERT_TRUE(control.isGrabbed);
    right.moveTo({0, 1.3f, 0}, 0.3);
    ASSERT_TRUE(control.isConstraintActive);
    // The patient is hidden while the tongue is held at its limit, so the limit has to survive
    // being switched off and on.
    patient.setActive(false);
    world.run(0.3);
    patient.setActive(true);
    world.run(0.3);
    EXPECT_TRUE(control.isConstraintActive) << "the tongue of a patient who was hidden stretches without a limit";
    patient.destroy(); // the hand must be free afterwards
    right.squeeze(0);
    world.run(0.5);
    EXPECT_LT(length(target.localPosition()), 1e-5f);
    EXPECT_LT(distance(right.hand->object().position(), target.position()), 0.05f);
}

TEST_F(Tongue, AttachesToNearbyHandsWhenAScriptAsks) {
    Vm vm;
    TestHand right{world, ControllerHand::Right, {0, 1, 0.3f}, true};
    world.frames(3);
    auto attachesAt = [&](float away) {
        right.moveTo({0, 1, away}, 0.2);
        world.frames(2);
        vm.run("engine.Find('Patient'):GetComponent('TongueController'):CheckForNearbyGrabbers()");
        // The tongue and the hand each keep a flag for the attachment, and the two must agree
        // after each check.
        EXPECT_EQ(tongue.AutoAttach, right.grabber->isAutoAttach);
        return tongue.AutoAttach;
    };
    // The same 0.12 m gives different results before and after attaching, so a hand near the limit
    // doesn't flicker between both states.
    EXPECT_FALSE(attachesAt(0.12f));
    EXPECT_TRUE(attachesAt(0.05f));
    EXPECT_TRUE(attachesAt(0.12f)) << "an attached hand stays attached at a small distance";
    EXPECT_FALSE(attachesAt(0.3f));

    attachesAt(0.05f);
    right.grab();
    ASSERT_TRUE(control.isGrabbed);
    // The script forbids releasing, so opening the hand must leave the tongue grabbed. Allowing it
    // later doesn't repeat the missed release, hence the new grab and release below.
    vm.run("engine.Find('Patient'):GetComponent('TongueController').isCanRelease = false");
    right.release();
    EXPECT_TRUE(control.isGrabbed);

    control.isCanRelease = true;
    right.grab();
    right.release();
    ASSERT_FALSE(control.isGrabbed);
    right.moveTo({0, 1.4f, -0.6f}, 0.5);
    // With no finger colliders the loop below would check nothing and pass.
    ASSERT_FALSE(right.hand->handColliders.empty());
    for (auto& finger : right.hand->handColliders)
        EXPECT_FALSE(finger->ignores(*flesh.get<Collider>())) << "the hand collides with the patient again";
}

// An attached hand shows its glove on the tongue and can't release it by itself.
TEST_F(Tongue, ReleasesAttachedHandsWhenThePatientDisappears) {
    // The hidden patient comes first because it can be shown again and reused; the destroyed one
    // ends the test.
    for (bool isDestroyed : {false, true}) {
        TestHand right{world, ControllerHand::Right, {0, 1, 0.05f}, true};
        Ref<SceneObject> glove = world.create("Glove", &right.grabber->object());
        right.grabber->HandsGraphics = glove;
        world.frames(3);
        control.TryAutoAttach(right.grabber);
        // While attached, the glove is a child of the tongue. It would be destroyed along with the
        // patient unless it is given back to the hand first, which is what the check of the Ref
        // below tells.
        EXPECT_EQ(glove->parent(), &flesh);
        isDestroyed ? patient.destroyNow() : patient.setActive(false);
        world.frames(2);
        EXPECT_TRUE(glove && glove->parent() == &right.grabber->object()) << isDestroyed;
        EXPECT_FALSE(right.grabber->isAutoAttach) << isDestroyed;
        if (!isDestroyed) patient.setActive(true);
    }
}

TEST_F(Living, CapturedFacesAreShown) {
    SceneObject& figure = create("Figure", {});
    SceneObject& head = create("def:head", {}, &figure);
    std::vector<SkinnedMeshRenderer*> meshes;
    for (int count : {136, 40}) { // the second mesh lacks most blend shapes
        auto mesh = make<Mesh>();
        mesh->blendShapes.resize(size_t(count));
        meshes.push_back(&create("Skin", {}, &figure).add<SkinnedMeshRenderer>());
        meshes.back()->sharedMesh = mesh;
    }
    // Port 0 lets the system choose a free port, which is then passed to the client before its
    // first frame.
    TcpListener camera(0, "127.0.0.1");
    auto& client = figure.add<FaceCaptureClient>();
    client.port = camera.port();
    client.dropPackets = false;
    world.frames(1);
    ASSERT_TRUE(camera.waitToReceive(5));
    auto line = camera.accept();
    ASSERT_TRUE(line);
    std::string text =
        "no frame\n"
        R"({"animationValues": {"jaw_open": 0.8, "mouth_phoneme_mbp": 0.5, "eyes_leftEye_blink": 0.2, "eyes_rightEye_blink": 0.5, )"
        R"("mouth_leftMouth_smile": 1, "brows_leftBrow_up": 0.4, "mouth_left": 0.6, "mouth_phoneme_oo": 1}, "headRot": [0, 0, 0]})"
        "\n";
    // Nested too deeply for a recursive parser
    text.insert(0, "{\"uvs\": " + std::string(400000, '[') + std::string(400000, ']') + "}\n");
    line->send(ByteView(reinterpret_cast<const uint8_t*>(text.data()), text.size()));
    // The data arrives in real time, not in simulated time, so the loop sleeps between frames and
    // gives up after about 5 s.
    for (int i = 0; i < 500 && meshes[0]->blendShapeWeight(64) == 0; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        world.frames(1);
    }
    struct {
        int index;
        float weight;
    } cases[] = {{64, 67.5f}, {20, 0}, {22, 50}, {5, 40}, {102, 57.6f}, {106, 12.8f}, {114, 100}, {32, 35}};
    for (auto [index, weight] : cases) EXPECT_NEAR(meshes[0]->blendShapeWeight(index), weight, 0.01f) << index;
    // The mesh with 40 shapes must still get the weights that it has room for, while the higher
    // indices are left out for it.
    EXPECT_NEAR(meshes[1]->blendShapeWeight(32), 35, 0.01f);
    // A head rotation of zero from the camera doesn't mean a zero local rotation; the client adds
    // a fixed offset for this skeleton.
    EXPECT_LT(angle(head.localRotation(), euler(11.68f, 180, 0)), 0.1f);
}
