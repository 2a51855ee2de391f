#pragma once

#include "engine/audio/lip_sync.h"
#include "engine/graphics/renderer.h"
#include "game/grab/grabbable.h"

// Whom the patient looks at: the player, and now and then a hand that holds something. Shuts lids, too.
class EyeGazeEyelidController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using ControllerHand = Hestan::ControllerHand;
    enum class EYEStatue { None, Normal, GazeLeft, GazeRight, GazeBoth, Disable, ForceTarget };
    enum class BoolValueBeforeInitHasSet { None, False, True };
    struct RandRange {
        float minValue = 3, maxValue = 4; // seconds
    };

    std::vector<engine::Ref<Transform>> yanpis; // lids: two of the left eye, two of the right one
    std::vector<engine::Vector3> yanpipos;      // where each is when it is shut, below its parent
    RandRange GazePlayerSingle, GazeHandSingle, GazePlayerBoth, GazeHandBoth; // how long one look lasts

    void SetStatue(EYEStatue state);
    EYEStatue CurrentEyeStatue() const { return m_EYEStatue; }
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

    EYEStatue m_EYEStatue = EYEStatue::None;
    engine::Ref<engine::EyeModule> eyes;
    engine::Ref<Transform> playerTr, playerLeftHand, playerRightHand, ForceTarget;
    engine::RoutineHandle currentRoutine;
    // What was asked before the eyes were there.
    BoolValueBeforeInitHasSet headEnableSetBeforeInit{}, blinkEnableSetBeforeInit{}, allEnableSetBeforeInit{},
        eyeEnableSetBeforeInit{};
};

// Shuts the eyes while something is right in front of one of them.
class EyelidController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class OpenStatue { None, Open, Close };

    std::vector<engine::Ref<Transform>> targets; // the latest two
    float distanceThreshold = 0.2f;              // metres
    float closeSpeed = 5;                        // for scripts
    float coneAngle = 30;                        // degrees, from edge to edge
    bool drawGizmos = true;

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

// Colours of the eyes: red after something was sprayed into them, and white again after a while.
class EyeGazeController : public engine::Component {
public:
    static constexpr float RESET_TIME = 4; // seconds

    float color_speed = 4; // of its way a second
    bool drawGizmos = true;

    void RedEye(bool left);
    void ResetEye(bool left);
    void SetLeftEyeTexture(engine::Texture* texture) { setTexture(this->left, texture); }
    void SetRightEyeTexture(engine::Texture* texture) { setTexture(this->right, texture); }
    engine::Texture* GetLeftEyeTexture() { return texture(this->left); }
    engine::Texture* GetRightEyeTexture() { return texture(this->right); }

    void onCreate() override { findEyes(); } // scripts give a new patient its eyes at once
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
