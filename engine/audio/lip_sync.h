#pragma once

#include "engine/audio/audio.h"

namespace engine {

// Part of a face that moves by name. Whoever draws the face has the operation `setBlendShape(name, weight)`.
struct FaceShape {
    std::string name;
    float weight = 1; // when it is all the way
};

// Moves the mouth with the loudness of a voice.
class LipSync : public Component {
public:
    Ref<Component> face;
    std::vector<FaceShape> mouth{{"mouth_a", 1}};
    float loudest = 0.25f; // opens the mouth all the way
    float speed = 12;      // of the way a second

    // Who says how loud the voice is; none: the audio source of this object.
    Callback<float()> analysis;

    float loudness() const { return theLoudness; }
    float openness() const { return theOpenness; } // 0 to 1

    void onAfterFrame() override;
    void onDisable() override;

private:
    void show();
    float theLoudness = 0, theOpenness = 0;
};

// Holds a bone at a local pose.
struct BoneOverride {
    Ref<SceneObject> bone;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
    Vector3 scale{1};
};

// The eyes of the same figure: they, and then the head, turn to what they look at; lids blink.
class EyeModule : public Component {
public:
    Ref<SceneObject> lookTarget;
    bool headFollows = true, eyesFollow = true, blinks = true;
    void enableAll(bool enabled) { headFollows = eyesFollow = blinks = enabled; }
    std::vector<BoneOverride> boneOverrides; // instead of all that moves these bones else

    Ref<SceneObject> head, leftEye, rightEye; // each looks along its forward axis
    float eyeLimit = 30, headLimit = 50;      // degrees away from straight ahead
    float eyeSpeed = 400, headSpeed = 90;     // degrees a second
    std::vector<BoneOverride> closedLids;
    Ref<Component> face;
    std::vector<FaceShape> closedShapes{{"blink_left", 1}, {"blink_right", 1}};
    float blinkEvery = 4, blinkLength = 0.15f; // seconds

    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    void turnHead(float seconds);
    void turnEye(SceneObject* eye, Quaternion& turn, float seconds);
    void blink(float seconds);
    Quaternion headTurn{1, 0, 0, 0}, leftTurn{1, 0, 0, 0}, rightTurn{1, 0, 0, 0};
    float untilBlink = 0, closed = 0;
};

}
