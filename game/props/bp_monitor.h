#pragma once

#include "engine/animation/tween.h"
#include "engine/reflect/any_number.h"
#include "game/player/avatar_body.h"
#include "game/props/on_body.h"

// A blood pressure reading, as passed to the scripts.
struct BpData {
    float DeathRate = 0;
    float Bp = 0; // pressure, as the needle's angle in degrees
};

// A blood pressure monitor with a cuff for the forearm. A hand that holds the attached cuff pumps with the trigger:
// each full squeeze raises the needle, up to the pressure that the scripts return.
class BpMonitorController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class BpMonitorState { Idle, Attached, Measuring };
    enum class GrabPointState { None, Monitor, MonitorAndCuffL, MonitorAndCuffR };
    static constexpr float TriggerThreshold = 0.5f;

    engine::Keep<engine::Table> LuaObject; // first argument of the script functions
    Script LuaGetBpData; // called with `LuaObject` and the last reading; returns {death_rate = 0.1, bp_value = 120}
    Script LuaOnPullOff;

    bool IsLeftArm() const { return isLeftArm; }
    void IsLeftArm(bool isLeft) { isLeftArm = isLeft; }
    engine::SceneObject* NpcRoot() const { return body.npc; }
    BpMonitorState State() const { return currentState; }
    GrabPointState GPState() const { return gpState; }
    void GPState(GrabPointState state); // selects the points where hands can grab the monitor
    void GPState(engine::AnyNumber<GrabPointState> state) { GPState(state.value); }

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void OnPullOff(Hestan::Grabbable* grabbable);
    void UpdateTriggerInMeasuring(float triggerValue); // trigger of the hand that holds the cuff, 0 to 1
    void EnableTeleportGrab(bool isTeleportGrab);
    void MovePointer(float newOffset);

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onEnable() override { // a hand may already hold the cuff
        if (item) OnGrab(item->GetPrimaryGrabber());
    }
    void onDisable() override { OnRelease(); }

private:
    DESCRIBED;
    void stopMeasuring();
    void readValue();
    void squeeze(float triggerValue);
    void TryPlaySound(float triggerValue);

    engine::Ref<engine::SceneObject> _pointer; // the needle
    float _offsetAnglePerSqueeze = 10;         // degrees
    engine::Vector3 _squeezedCuffScale{0.6f, 0.6f, 0.6f};
    bool hasPumped = false;     // true: the current squeeze has already raised the needle
    bool isBulbReleased = true; // true: the next sound is that of a squeeze; false: that of a release
    engine::Ref<Hestan::Grabbable> item;
    BpMonitorState currentState = BpMonitorState::Idle;
    GrabPointState gpState = GrabPointState::None;
    engine::Ref<Hestan::GrabbableRelayEvents> grabEvents;
    engine::Ref<Hestan::AttachNodeOffset> attachNodeOffset;
    OnBody body;
    engine::Ref<engine::SceneObject> cuff;
    BpData lastReading;
    bool isMissingLogged = false; // a missing reading is logged only once
    engine::Ref<Hestan::HandBody> hand;
    engine::IgnoredCollisions handAndPatient, handAndMonitor; // a pumping hand collides with neither of them
    float needleOffset = 0;                                   // degrees of the needle from its rest position
    float shownOffset = 0;                                    // offset on display, which moves towards `needleOffset`
    engine::Quaternion pointerAtRest{1, 0, 0, 0};
    engine::Keep<engine::Tween> needleTween;
    bool isLeftArm = false;

    struct Grip {
        const char* name;
        bool onCuff, onLeftArm; // the cuff has separate points for each arm
        engine::Ref<engine::SceneObject> point;
    };
    std::vector<Grip> grips;
};
