#pragma once

#include "engine/audio/audio.h"

#include <deque>
#include <optional>

namespace engine {

// A blend shape of the mesh that a face is drawn with.
struct FaceShape {
    std::string name;
    float weight = 100; // when it is all the way there
};

// Moves the mouth with the loudness of a voice.
class LipSync : public Component {
public:
    Ref<Component> face; // its skinned mesh renderer
    std::vector<FaceShape> mouth{{"mouth_a"}};
    float loudest = 1; // opens the mouth all the way
    float speed = 12;  // of its way a second

    Callback<float()> analysis; // how loud the voice is; without one, the audio source of this object is heard

    float openness() const { return theOpenness; } // 0 to 1

    void onAfterFrame() override;
    void onDisable() override;

private:
    float theOpenness = 0;
};

// Holds a bone at a pose below its parent.
struct BoneOverride {
    Ref<SceneObject> bone;
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};
    Vector3 scale{1};
};

// The eyes of the same figure. They turn to what they look at, then the head follows; lids blink.
class EyeModule : public Component {
public:
    Ref<SceneObject> lookTarget;
    bool headFollows = true, eyesFollow = true, blinks = true;
    void enableAll(bool enabled) { headFollows = eyesFollow = blinks = enabled; }
    std::vector<BoneOverride> boneOverrides; // stronger than all that moves these bones else; they glide there and back

    Ref<SceneObject> head, leftEye, rightEye; // an eye looks along its forward axis
    float eyeLimit = 30, headLimit = 50;      // degrees away from straight ahead
    float eyeSpeed = 400, headSpeed = 90;     // degrees a second
    float headDelay = 0;                      // seconds that the head comes after the eyes
    float restless = 0;                       // degrees that the eyes stray at most; they jump now and then
    Ref<Component> face;
    std::vector<FaceShape> closedShapes{{"blink_left"}, {"blink_right"}};
    std::vector<BoneOverride> closedLids;     // for a face whose lids are bones
    float blinkEvery = 4, blinkLength = 0.2f; // seconds

    // The head has its turn first: a body of flesh may hinder it, and the eyes look from where it then is.
    void turnHead();

    void onStart() override;
    void onAfterFrame() override;
    void onDisable() override;

private:
    struct Turned { // a bone that this module moved
        Ref<SceneObject> bone;
        BoneOverride before, after;
    };
    using List = std::vector<Turned>;
    static SceneObject& take(SceneObject& bone, List& list);
    static void giveBack(List& list);
    static void keep(List& list);
    void turn(SceneObject* bone, List& list, const Vector3& ahead, const Vector3& from, Quaternion& kept,
              const std::optional<Vector3>& target, float limit, float most);
    std::optional<Vector3> targetOfHead();
    std::optional<Vector3> targetOfEyes();
    void blink(float seconds);
    void pin(float seconds);

    List turned, turnedHead;
    struct Pin {
        BoneOverride pose;
        float weight; // 0 to 1
    };
    std::vector<Pin> pins; // of `boneOverrides`, and of those that were taken off a moment ago
    uint64_t headFrame = 0;
    Vector3 headAhead{0, 0, 1}; // where the face points, in the head's space
    Vector3 headEyes{0};        // the point between the eyes, likewise, metres from its bone
    Quaternion headTurn{1, 0, 0, 0}, leftTurn{1, 0, 0, 0}, rightTurn{1, 0, 0, 0};
    float untilBlink = 0, closed = 0;
    std::deque<std::pair<double, std::optional<Vector3>>> looked; // where, and when
    int jumps = 0;
    double nextJump = 0;
};

// The head's part of an eye module, so that the two can have different ranks.
class HeadTurn : public Component {
public:
    Ref<EyeModule> eyes;
    void onAfterFrame() override {
        if (eyes && eyes->isActive()) eyes->turnHead();
    }
};

}
