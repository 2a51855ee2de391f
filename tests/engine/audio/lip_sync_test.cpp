/*
 * Tests the movements of mouth, lids, eyes and head without a real model. Face and FaceMesh take
 * the place of a renderer with blend shapes and are described by DESCRIBE, so LipSync and
 * EyeModule can write weights that the tests read back as plain fields. The tests set up bones or
 * a face, move a target or change a loudness, let frames pass and check angles or weights. As the
 * movements take time, the length of a run is part of what is checked.
 */
#include "engine/audio/lip_sync.h"
#include "engine/audio/source.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct FaceMesh : Asset {
    int index(const std::string& name) {
        return name == "mouth_a" ? 0 : name == "blink_left" ? 1 : name == "pain" ? 2 : -1;
    }
};
struct Face : Component { // stands in for the renderer of the patient's face
    Keep<FaceMesh> mesh = make<FaceMesh>();
    float mouth = 0, lid = 0, pain = 0;
    // Takes every index but 0 for the lid, even the -1 of an unknown shape, so such shapes have to
    // be skipped before the call.
    void set(int shape, float weight) { (shape == 0 ? mouth : lid) = weight; }
    float get(int) { return pain; }
};
}
// The engine can't name these local types and reaches them by the registered names, so the strings
// must match what it looks for.
DESCRIBE(FaceMesh, Asset) { method<&FaceMesh::index>("GetBlendShapeIndex"); }
DESCRIBE(Face, Component) {
    field<&Face::mesh>("sharedMesh");
    method<&Face::set>("SetBlendShapeWeight");
    method<&Face::get>("GetBlendShapeWeight");
}

TEST(LipSync, MouthOpensWithTheVoiceAndClosesInSilence) {
    TestWorld world;
    SceneObject& patient = world.create("Patient");
    auto& face = patient.add<Face>();
    auto& lips = patient.add<LipSync>();
    lips.face = face;
    // With a weight of 80, a loudness of 0.5 opens mouth_a to 40, and a loudness of 7 counts as 1
    // and gives 80. The mesh has no mouth_none.
    lips.mouth = {{"mouth_a", 80}, {"mouth_none"}};
    float loudness = 0.5f;
    lips.analysis = [&] { return loudness; };
    world.run(0.5);
    EXPECT_NEAR(face.mouth, 40, 0.01f);
    loudness = 7;
    world.run(0.5);
    EXPECT_NEAR(face.mouth, 80, 0.01f);
    loudness = 0;
    world.run(0.5);
    EXPECT_EQ(face.mouth, 0);

    lips.analysis = nullptr; // back to the default: the audio source on this object
    auto& voice = patient.add<AudioSource>();
    // These 24000 samples last 0.5 s: the voice still plays after 0.3 s, and has been over for 0.4
    // s at the second check.
    voice.clip = AudioClip::make("voice", std::vector<float>(24000, 0.2f), 1, 48000);
    voice.play();
    world.run(0.3);
    EXPECT_GT(face.mouth, 50);
    world.run(0.6);
    EXPECT_EQ(face.mouth, 0);
}

TEST(EyeModule, AimsFromTheEyesNotFromTheNeck) {
    TestWorld world;
    SceneObject &head = world.create("Head"), &eye = world.create("Eye", &head), &target = world.create("Target");
    eye.setLocalPosition({0, 0.1f, 0.08f});
    auto& eyes = head.add<EyeModule>();
    eyes.head = head;
    eyes.leftEye = eye;
    // With the eyes held, the head must do the aiming. The first place lies straight ahead of the
    // eye, yet 14 degrees above the forward direction of the neck (0.1 up, 0.4 ahead), far more
    // than the 0.5 degrees allowed.
    eyes.eyesFollow = false;
    eyes.lookTarget = target;
    for (Vector3 place : {Vector3(0, 0.1f, 0.4f), Vector3(0.2f, 0, 0.4f),
                          Vector3(0, 0.5f, 2)}) { // straight ahead, then beside, then above
        target.setPosition(place);
        world.run(1);
        EXPECT_LT(angle(eye.forward(), place - eye.position()), 0.5f) << place.z;
    }
}

TEST(EyeModule, EyesTurnBeforeTheHeadAndKeepMoving) {
    TestWorld world;
    SceneObject &head = world.create("Head"), &eye = world.create("Eye", &head), &target = world.create("Target");
    auto& eyes = head.add<EyeModule>();
    eyes.head = head;
    eyes.leftEye = eye;
    eyes.headDelay = 0.1f;
    eyes.restless = 1;
    target.setPosition({0, 0, 1});
    eyes.lookTarget = target;
    world.run(1);
    target.setPosition({0.4f, 0, 1});
    // Shorter than headDelay, so the eye alone has turned. The target stands about 22 degrees to
    // the side.
    world.run(0.08);
    EXPECT_GT(angle(eye.forward(), forward), 15);
    EXPECT_LT(angle(head.forward(), forward), 0.1f);
    world.run(1);
    EXPECT_GT(angle(head.forward(), forward), 15);
    int jumps = 0;
    Vector3 before = eye.forward();
    for (int i = 0; i < 500; ++i) {
        world.frames(1);
        EXPECT_LT(angle(eye.forward(), target.position() - eye.position()), 1.05f);
        // The exchange returns the direction of the frame before and stores the new one, so a jump
        // is a turn of more than 0.1 degrees within one frame. At 20 ms a frame, the loop covers
        // 10 s.
        jumps += angle(std::exchange(before, eye.forward()), eye.forward()) > 0.1f;
    }
    EXPECT_GT(jumps, 3);
    EXPECT_LT(jumps, 30);
}

TEST(EyeModule, StaysWithinItsLimitsBlinksAndRestoresBones) {
    TestWorld world;
    SceneObject& patient = world.create("Patient");
    SceneObject& head = world.create("Head", &patient);
    head.setLocalRotation(euler(0, 0, 90)); // the bone's axes differ from the face's
    SceneObject& eye = world.create("Eye", &head);
    // Set in world space and after the head's rotation, so that the eye looks along the face's
    // forward axis whatever the axes of its parent.
    eye.setRotation(noRotation);
    SceneObject& lid = world.create("Lid", &head);
    SceneObject& target = world.create("Target");
    auto& face = patient.add<Face>();
    auto& eyes = patient.add<EyeModule>();
    eyes.head = head;
    eyes.leftEye = eye;
    eyes.face = face;
    eyes.closedLids = {{lid, {0, 0, 0}, euler(40, 0, 0)}};
    eyes.lookTarget = target;
    auto looksAt = [&] { return angle(eye.forward(), target.position() - eye.position()); };

    target.setPosition({1, 0.2f, 1}); // 45 degrees to the side: first the eyes, then the head too
    world.run(0.1);
    EXPECT_NEAR(angle(eye.forward(), forward), 39, 3); // the eye turns by 30 degrees, the head by 9
    world.run(2);
    EXPECT_LT(looksAt(), 1);
    // Taking the rest pose's 90 degrees away leaves the turn of the face. At 45 degrees the head
    // has taken over the whole angle from the eye.
    float faceTurn = angle(head.rotation() * inverse(euler(0, 0, 90)), noRotation);
    EXPECT_NEAR(faceTurn, 45, 3);

    target.setPosition({1, 0, -4}); // behind the head: turn as far as neck and eyes allow
    world.run(3);
    EXPECT_NEAR(angle(eye.forward(), forward), eyes.headLimit + eyes.eyeLimit, 2);

    // Weight and bone must be closed in the same frame, and open counts only after shut, because
    // the lid is open at the start too.
    bool shut = false, open = false;
    eyes.blinkEvery = 1;
    for (int i = 0; i < 500; ++i) {
        world.frames(1);
        shut |= face.lid > 80 && angle(lid.localRotation(), noRotation) > 30;
        open |= shut && face.lid == 0 && angle(lid.localRotation(), noRotation) < 0.1f;
    }
    EXPECT_TRUE(shut);
    EXPECT_TRUE(open);

    eyes.boneOverrides = {{lid, {0, 0.01f, 0}, euler(10, 0, 0), Vector3(1)}};
    world.run(0.05);
    EXPECT_NEAR(angle(lid.localRotation(), noRotation), 5, 1.5f); // halfway to the override's 10 degrees
    world.run(0.06);
    // Blinking is still on, at blinkEvery = 1; it must not move an overridden lid.
    for (int i = 0; i < 200; ++i) {
        world.frames(1);
        ASSERT_NEAR(angle(lid.localRotation(), euler(10, 0, 0)), 0, 0.1f);
    }
    eyes.boneOverrides.clear();
    eyes.enableAll(false);
    world.run(3);
    EXPECT_LT(angle(eye.forward(), forward), 0.5f);
    EXPECT_LT(length(lid.localPosition()), 1e-6f);
}

// Otherwise the lid would move over the cheek, and the eyeball would be visible through it.
TEST(EyeModule, BlinkClosesASquintingOrClosedEyeNoFurther) {
    TestWorld world;
    SceneObject &head = world.create("Head"), &lid = world.create("Lid", &head);
    auto& face = head.add<Face>();
    auto& eyes = head.add<EyeModule>();
    eyes.face = face;
    eyes.lidBones = {lid};
    eyes.squints = {{"pain", 60}};
    // The first 0.2 s let the weights of the previous case settle, so they don't enter the range.
    auto lidRange = [&] {
        float low = 1000, high = -1000;
        world.run(0.2);
        for (int i = 0; i < 1000; ++i) {
            world.frames(1);
            low = std::min(low, face.lid), high = std::max(high, face.lid);
        }
        return Vector2(low, high);
    };
    auto expectRange = [&](float low, float high) {
        Vector2 range = lidRange();
        EXPECT_NEAR(range.x, low, 0.01f);
        EXPECT_NEAR(range.y, high, 15) << "20 ms frames may miss the middle of a blink";
        EXPECT_LT(range.y, high + 0.01f);
    };
    expectRange(0, 100);
    face.pain = 100;
    // At pain 100 the squint closes the lid by 60, which leaves 40 for a blink. Once the lid's
    // bone is overridden, the weight stays at -60 and takes back the squint's 60; without pain it
    // stays at 0.
    expectRange(0, 40);
    eyes.boneOverrides = {{lid}};
    expectRange(-60, -60);
    face.pain = 0;
    expectRange(0, 0);
}
