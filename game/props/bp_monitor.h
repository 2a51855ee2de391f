#pragma once

#include "engine/animation/tween.h"
#include "engine/reflect/any_number.h"
#include "game/player/avatar_body.h"
#include "game/props/on_body.h"

// A reading, as scripts get the last one.
struct BpData {
    float DeathRate = 0;
    float Bp = 0; // degrees that the needle stands from its rest
};

// A gauge with a cuff: it goes around a forearm, and whoever holds it there pumps with the trigger. Each full squeeze
// raises the needle, up to the pressure that the scripts say.
class BpMonitorController : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;
    enum class BpMonitorState { Idle, Attached, Measuring };
    enum class GrabPointState { None, Monitor, MonitorAndCuffL, MonitorAndCuffR };
    static constexpr float TriggerThreshold = 0.5f;

    engine::Keep<engine::Table> LuaObject; // first argument of the functions
    Script LuaGetBpData;                   // also gets the last reading; returns a table with the new one
    Script LuaOnPullOff;

    bool IsLeftArm() const { return _isLeftArm; }
    void IsLeftArm(bool isLeft) { _isLeftArm = isLeft; }
    engine::SceneObject* NpcRoot() const { return body.npc; }
    BpMonitorState State() const { return _state; }
    GrabPointState GPState() const { return _gpState; }
    void GPState(GrabPointState state); // where hands can take it
    void GPState(engine::AnyNumber<GrabPointState> state) { GPState(state.value); }

    void OnPutOn(Hestan::SnapZone* snapZone);
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void OnPullOff(Hestan::Grabbable* grabbable);
    void UpdateTriggerInMeasuring(float triggerValue); // of the hand that holds the cuff
    void EnableTeleportGrab(bool isTeleportGrab);
    void MovePointer(float newOffset);

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onEnable() override { // a hand may have held the bulb all the time
        if (_grabbable) OnGrab(_grabbable->GetPrimaryGrabber());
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
    bool _isOnceSqueezed = false; // this squeeze has moved the needle
    bool _isSqueezing = true;     // which sound comes next
    engine::Ref<Hestan::Grabbable> _grabbable;
    BpMonitorState _state = BpMonitorState::Idle;
    GrabPointState _gpState = GrabPointState::None;
    engine::Ref<Hestan::GrabbableRelayEvents> _grabEvents;
    engine::Ref<Hestan::AttachNodeOffset> _attachNodeOffset;
    OnBody body;
    engine::Ref<engine::SceneObject> _cuffTransform;
    BpData _bpData;
    bool isMissing = false; // the scripts have no reading, and the log knows
    Hestan::ControllerHand _handSide = Hestan::ControllerHand::Left;
    engine::Ref<Hestan::HandBody> _handPhysics;
    Passing handAndPatient, handAndMonitor;    // while it pumps
    float _pointerOffset = 0, shownOffset = 0; // degrees from the needle's rest: meant, and turned so far
    engine::Quaternion pointerAtRest{1, 0, 0, 0};
    engine::Keep<engine::Tween> turning;
    bool _isLeftArm = false;

    struct Grip {
        const char* name;
        bool onCuff, onLeftArm; // a cuff has other ones on either arm
        engine::Ref<engine::SceneObject> point;
    };
    std::vector<Grip> grips;
};
