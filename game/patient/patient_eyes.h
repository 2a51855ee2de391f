#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/graphics/renderer.h"
#include "game/grab/grabbable.h"

// Makes the patient look at the player, and now and then at a hand that holds something. It also closes the eyelids.
class EyeGazeEyelidController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using ControllerHand = Hestan::ControllerHand;
    enum class EYEStatue { None, Normal, GazeLeft, GazeRight, GazeBoth, Disable, ForceTarget };
    enum class BoolValueBeforeInitHasSet { None, False, True };
    struct RandRange {
        float minValue = 3, maxValue = 4; // seconds
    };

    std::vector<engine::Ref<Transform>> yanpis; // eyelids: two of the left eye, then two of the right one
    std::vector<engine::Vector3> yanpipos;      // local position of each eyelid while it is closed
    RandRange GazePlayerSingle, GazeHandSingle, GazePlayerBoth, GazeHandBoth; // duration of one look

    void SetStatue(EYEStatue state);
    EYEStatue CurrentEyeStatue() const { return eyeStatue; }
    void SetTargetPlayer(Transform* player, Transform* leftHand, Transform* rightHand);
    void ForceSetTarget(Transform* target);
    void EnableHead(bool enable);
    void EnableEye(bool enable);
    void EnableBlink(bool enable);
    void EnableAll(bool enable);
    void onOpenCloseEye(bool open);
    void CloseLeftEye(bool close) { closeEye(0, close); }
    void CloseRightEye(bool close) { closeEye(2, close); }
    void grabItem(ControllerHand hand);
    void releaseItem(ControllerHand hand);

    void onEnable() override;
    void onStart() override;

private:
    void look(engine::Routine routine);
    void stopLooking();
    engine::Routine lookAtHand(engine::Ref<Transform> hand);
    engine::Routine lookAtBothHands();
    void closeEye(size_t first, bool close);
    void pinLid(size_t index);

    EYEStatue eyeStatue = EYEStatue::None;
    engine::Ref<engine::EyeModule> eyes;
    engine::Ref<Transform> playerTr, playerLeftHand, playerRightHand, ForceTarget;
    engine::RoutineHandle currentRoutine;
    // Settings from before the eyes were found; `onStart` applies them.
    BoolValueBeforeInitHasSet headEnableSetBeforeInit{}, blinkEnableSetBeforeInit{}, allEnableSetBeforeInit{},
        eyeEnableSetBeforeInit{};
};

// Closes the eyes while an object is close in front of one of them.
class EyelidController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class OpenStatue { None, Open, Close };

    std::vector<engine::Ref<Transform>> targets; // the latest two objects near the eyes
    float distanceThreshold = 0.2f;              // metres
    float closeSpeed = 5;                        // unused, kept for scripts
    float coneAngle = 30;                        // degrees, from edge to edge
    bool drawGizmos = true;                      // unused, kept for existing content

    void SetTargetTransform(Transform* target);
    void SetTargetNull(Transform* target);

    void onStart() override;
    void onFrame() override;
    void onAfterFrame() override;

private:
    enum class Place { Close, Between, Away };
    Place placeOf(const engine::Vector3& target) const;

    engine::Ref<EyeGazeEyelidController> eyelidController;
    engine::Ref<Transform> left_eye, right_eye;
    OpenStatue preOpen = OpenStatue::None, open = OpenStatue::None;
};

// Colours the eyes: red while something is sprayed into them, and as before some seconds later.
class EyeGazeController : public engine::Component {
public:
    static constexpr float RESET_TIME = 4; // seconds

    float color_speed = 4;  // rate at which the eyes approach a new colour, per second
    bool drawGizmos = true; // unused, kept for existing content

    void RedEye(bool left);
    void ResetEye(bool left);
    void SetLeftEyeTexture(engine::Texture* texture) { setTexture(this->left, texture); }
    void SetRightEyeTexture(engine::Texture* texture) { setTexture(this->right, texture); }
    engine::Texture* GetLeftEyeTexture() { return texture(this->left); }
    engine::Texture* GetRightEyeTexture() { return texture(this->right); }

    void onCreate() override { findEyes(); } // scripts may set textures before `onStart`
    void onStart() override;
    void onFrame() override;

private:
    struct Eye {
        engine::Ref<engine::Renderer> renderer;
        bool red = false;
        float timer = 0;
    };
    bool hasBoth() const { return left.renderer && right.renderer; }
    void colorStep(Eye& eye, const engine::Color& goal);
    static void setTexture(Eye& eye, engine::Texture* texture);
    static engine::Texture* texture(Eye& eye);
    void findEyes();

    Eye left, right;
    engine::Color init_eye_color{1, 1, 1, 1}, target_red{0.78f, 0.09f, 0.09f, 1};
};

class Eyeball;
// A pupil that a hand can put onto an eyeball.
class PupilController : public engine::Component {
public:
    engine::Ref<Hestan::Grabbable> GrabbableComp;
    engine::Callback<void(Eyeball*)> PutOnPupilCallBack;

    void InitCallBack(engine::Callback<void(Eyeball*)> callback) { PutOnPupilCallBack = std::move(callback); }
    void PutOnPupil(Eyeball* eyeball) { PutOnPupilCallBack(eyeball); }

    void onCreate() override { GrabbableComp = object().get<Hestan::Grabbable>(); }
};

class Eyeball : public engine::Component {
public:
    void onTriggerEnter(engine::Collider& other) override;
};
