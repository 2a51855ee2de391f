#pragma once

#include "engine/animation/controller.h"
#include "engine/animation/ik.h"
#include "engine/core/event.h"
#include "engine/scene/component.h"

#include <memory>
#include <optional>

namespace engine {

struct StateInfo {
    std::string name, fullName; // "Selected", "Base Layer.Selected"
    int hash = 0;               // of the full name
    // 1 is the end of the state; grows beyond it in loops, and falls below 0 when played backwards.
    float normalizedTime = 0;
    float length = 0; // seconds, at speed 1
    float speed = 1;
    bool loops = false;
    bool isName(const std::string& state) const { return state == name || state == fullName; }
};

enum class Limb { LeftFoot, RightFoot, LeftHand, RightHand };

// Plays a state machine on the tree below its object.
class Animator : public Component {
public:
    enum class UpdateMode { Normal, Physics, Unscaled };
    enum class CullingMode { AlwaysAnimate, CullUpdateTransforms, CullCompletely };

    Animator();
    ~Animator() override;

    // Changing to another override of the same controller keeps the current states.
    Keep<AnimatorController> controller;
    float speed = 1;
    UpdateMode updateMode = UpdateMode::Normal;
    CullingMode cullingMode = CullingMode::AlwaysAnimate;

    void advance(float seconds); // advances by this time immediately, in addition to each frame's update

    // --- parameters, identified by name or by the id from `idOf`. A missing parameter is logged and reads as 0.
    static int idOf(const std::string& name);
    int parameterCount();
    bool hasParameter(const std::string& name, ParameterKind kind);
    const std::vector<AnimatorParameter>& parameters();
    void setFloat(const std::string& name, float value);
    void setInteger(const std::string& name, int value);
    void setBool(const std::string& name, bool value);
    void setTrigger(const std::string& name);
    void resetTrigger(const std::string& name);
    void setFloat(int id, float value);
    void setInteger(int id, int value);
    void setBool(int id, bool value);
    void setTrigger(int id);
    void resetTrigger(int id);
    float getFloat(const std::string& name);
    int getInteger(const std::string& name);
    bool getBool(const std::string& name);

    // --- layers and states
    int layerCount();
    int layerIndex(const std::string& name); // index of the layer with this name; -1 if there is none
    float layerWeight(int layer);
    void setLayerWeight(int layer, float weight);
    bool hasState(const std::string& state, int layer = 0);
    void play(const std::string& state, int layer = 0, float normalizedTime = 0);
    void stop(); // restarts each layer in its initial state
    void crossFade(const std::string& state, float normalizedDuration, int layer = 0, float normalizedTime = 0);
    void crossFadeSeconds(const std::string& state, float seconds, int layer = 0, float normalizedTime = 0);
    StateInfo currentState(int layer = 0); // the playing state; during a transition, the one that is being left
    StateInfo nextState(int layer = 0); // the state that a transition leads to; without a transition, its name is empty
    bool isInTransition(int layer = 0);

    void onCreate() override;
    void onAnimate(bool inStep); // called each frame and in each physics step

    // --- human bones
    SceneObject* bone(HumanBone bone);
    const HumanBones& bones();

    // --- IK goals for head, hands and feet: set them in `onIk`; they stay until they are set again
    Event<int> onIk; // raised once each frame with layer 0, after the clips and before the IK
    void setLookAtWeight(float weight) { lookAtWeight = weight; }
    void setLookAtPosition(const Vector3& point) { lookAtPosition = point; }
    void setGoalPosition(Limb limb, const Vector3& position) { goals[int(limb)].position = position; }
    // The rotation of the device that the limb follows; `TargetAxes` describes its axes.
    void setGoalRotation(Limb limb, const Quaternion& rotation) { goals[int(limb)].rotation = rotation; }
    void setGoalWeights(Limb limb, float position, float rotation);
    void setGoalPositionWeight(Limb limb, float weight) { goals[int(limb)].positionWeight = weight; }
    void setGoalRotationWeight(Limb limb, float weight) { goals[int(limb)].rotationWeight = weight; }

private:
    struct Goal {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
        float positionWeight = 0, rotationWeight = 0;
    };
    struct Machine;     // the playing states
    Machine* machine(); // created or updated for the current controller; null without one
    AnimatorParameter* parameter(const std::string& name, std::initializer_list<ParameterKind> kinds);
    AnimatorParameter* parameter(int id, std::initializer_list<ParameterKind> kinds);
    void enter(const std::string& state, int layer, float seconds, bool isNormalized, float normalizedTime);
    void reachGoals();

    std::unique_ptr<Machine> playing;
    bool isHidden = false; // not visible in this frame
    HumanBones human;
    TargetAxes axes;
    float lookAtWeight = 0;
    Vector3 lookAtPosition{0};
    struct Look {
        Quaternion before, after;
    };
    std::optional<Look> lastLook; // the head's local rotation in the last frame, before and after it was turned
    Goal goals[4];
};

}
