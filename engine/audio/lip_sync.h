#pragma once

#include "engine/audio/audio.h"

#include <deque>
#include <optional>

namespace engine {

// A blend shape of a face's mesh.
struct FaceShape {
    std::string name;
    float weight = 100; // weight at its full effect, 0 to 100
};

// Moves the mouth with the loudness of a voice.
class LipSync : public Component {
public:
    Ref<Component> face; // the skinned mesh renderer of the face
    std::vector<FaceShape> mouth{{"mouth_a"}};
    float loudest = 1; // the loudness that opens the mouth fully
    float speed = 12;  // how much of its range the mouth opens or closes per second

    // Returns how loud the voice is. By default, the audio source of this object is measured.
    Callback<float()> analysis;

    float openness() const { return theOpenness; } // 0 to 1

    void onAfterFrame() override;
    void onDisable() override;

private:
    float theOpenness = 0;
};

// Holds a bone at a pose relative to its parent.
struct BoneOverride {
    Ref<SceneObject> bone;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
    Vector3 scale{1};
};

// Turns a figure's eyes to what they look at, then its head, and lets the eyes blink.
class EyeModule : public Component {
public:
    Ref<SceneObject> lookTarget;
    bool headFollows = true, eyesFollow = true, blinks = true;
    void enableAll(bool enabled) { headFollows = eyesFollow = blinks = enabled; }
    // These poses override all other movements of their bones. The bones move smoothly to these poses and back.
    std::vector<BoneOverride> boneOverrides;

    Ref<SceneObject> head, leftEye, rightEye; // an eye looks along its forward axis
    float eyeLimit = 30, headLimit = 50;      // degrees from straight ahead
    float eyeSpeed = 400, headSpeed = 90;     // degrees per second
    float headDelay = 0;                      // seconds by which the head follows the eyes
    float restless = 0;                       // degrees by which the eyes may stray from the target, in small jumps
    Ref<Component> face;
    std::vector<FaceShape> closedShapes{{"blink_left"}, {"blink_right"}};
    // For each of `closedShapes`, the bones that move the upper and the lower lid of the same eye, if any.
    std::vector<Ref<SceneObject>> lidBones, lowerLidBones;
    std::vector<FaceShape> squints;           // facial expressions, and how far they close the eyelids, in percent
    std::vector<BoneOverride> closedLids;     // poses of the closed lids, if the lids are bones
    float blinkEvery = 4, blinkLength = 0.2f; // seconds

    // Turns the head before the eyes, because the ragdoll may hold it back and the eyes have to start from its final
    // pose.
    void turnHead();

    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    struct Turned { // a bone that this module has turned
        Ref<SceneObject> bone;
        BoneOverride before, after;
    };
    using List = std::vector<Turned>;
    static SceneObject& take(SceneObject& bone, List& list);
    static void restore(List& list);
    static void storePoses(List& list);
    void turn(SceneObject* bone, List& list, const Vector3& ahead, const Vector3& from, Quaternion& kept,
              const std::optional<Vector3>& target, float limit, float maxStep);
    std::optional<Vector3> targetOfHead();
    std::optional<Vector3> targetOfEyes();
    void blink(float seconds);
    void followGaze();
    void pin(float seconds);
    float squinted() const;
    void shapeLids();

    List turned, turnedHead;
    struct Pin {
        BoneOverride pose;
        float weight; // 0 to 1
    };
    std::vector<Pin> pins; // for `boneOverrides`, and for removed ones whose bones are still moving back
    uint64_t headFrame = 0;
    Vector3 headAhead{0, 0, 1}; // direction of the face, relative to the head's bone
    Vector3 headEyes{0};        // the point between the eyes, relative to the head's bone; metres
    Quaternion headTurn{1, 0, 0, 0}, leftTurn{1, 0, 0, 0}, rightTurn{1, 0, 0, 0};
    float untilBlink = 0;                                                // seconds
    float closed = 0;                                                    // how far a blink closes the lids, 0 to 1
    std::vector<float> lidWeights;                                       // of `closedShapes`, 1 is their full effect
    std::deque<std::pair<double, std::optional<Vector3>>> recentTargets; // with their times
    int jumps = 0;
    double nextJump = 0;
};

// Turns the head for an eye module. It is a separate component because the order of updates is set by class.
class HeadTurn : public Component {
public:
    Ref<EyeModule> eyes;
    void onAfterFrame() override {
        if (eyes && eyes->isActive()) eyes->turnHead();
    }
};

}
