#include "game/props/bp_monitor.h"

#include "game/base/ask.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/patient/whole_patient.h"
#include "game/scripts/game_utility.h"
#include "game/sound/audio_manager.h"

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;
using Hestan::SnapZone;

void BpMonitorController::onCreate() {
    _grabbable = object().get<Grabbable>();
    _grabEvents = object().get<Hestan::GrabbableRelayEvents>();
    _attachNodeOffset = object().get<Hestan::AttachNodeOffset>();
    _cuffTransform = GameUtility::RecursiveSearchChildren(object(), "Dummy004");
    if (_pointer) pointerAtRest = _pointer->localRotation();
    grips = {{"l_monitor_grab_point", false, false, {}}, {"r_monitor_grab_point", false, false, {}},
             {"lh_la_cuff_grab_point", true, true, {}},  {"lh_ra_cuff_grab_point", true, false, {}},
             {"rh_la_cuff_grab_point", true, true, {}},  {"rh_ra_cuff_grab_point", true, false, {}}};
    if (!_grabbable) return;
    _grabbable->forbidSubscribeRigidGrab = true; // it pumps, and does not pull the arm
    for (auto& point : _grabbable->GrabPoints)
        for (Grip& grip : grips)
            if (point && point->name() == grip.name) grip.point = point;
}
void BpMonitorController::onStart() {
    _state = BpMonitorState::Idle;
    GPState(GrabPointState::Monitor);
    if (_grabbable) _grabbable->HaveSecondHandPose = false;
    if (!_grabEvents) return;
    _grabEvents->onSnapZoneGetIn.add(*this, &BpMonitorController::OnPutOn);
    _grabEvents->onGrab.add(*this, &BpMonitorController::OnGrab);
    _grabEvents->onRelease.add(*this, &BpMonitorController::OnRelease);
    _grabEvents->onPullOff.add(*this, &BpMonitorController::OnPullOff);
}

void BpMonitorController::GPState(GrabPointState state) {
    if (state != GrabPointState::Monitor && state != GrabPointState::MonitorAndCuffL &&
        state != GrabPointState::MonitorAndCuffR)
        return logError("Invalid GrabPointState!");
    _gpState = state;
    if (!_grabbable) return;
    auto& points = _grabbable->GrabPoints;
    for (Grip& grip : grips) {
        if (!grip.point) continue;
        bool isThere = std::find(points.begin(), points.end(), grip.point) != points.end();
        bool isWanted = !grip.onCuff || (state != GrabPointState::Monitor &&
                                         grip.onLeftArm == (state == GrabPointState::MonitorAndCuffL));
        if (isWanted && !isThere) points.push_back(grip.point);
        if (!isWanted) std::erase(points, grip.point);
    }
}

// --- around an arm, and off

void BpMonitorController::OnPutOn(SnapZone* snapZone) {
    Ref<BpMonitorController> self(this);
    Ref<SnapZone> zone(snapZone);
    if (!zone || !_grabbable) return;
    zone->ReleaseAll();
    if (!self || !zone) return;
    SceneObject& arm = zone->object();
    bool isLeft = arm.name().find("bpmonitor_node_l") != std::string::npos;
    const char* bone = isLeft ? "Bip001 L Forearm" : "Bip001 R Forearm";
    SceneObject* forearm = OnBody::boneOf(wholePatient(arm), bone);
    if (!forearm || !forearm->get<Grabbable>()) return object().setParent(nullptr);

    object().setParent(&arm);
    _isLeftArm = isLeft;
    if (_attachNodeOffset)
        _attachNodeOffset->UpdatePositionAndRotation(isLeft ? "bpmonitor_node_l" : "bpmonitor_node_r", &object());
    _grabbable->SwitchToDrag();
    body.putOn(*_grabbable, arm, bone);
    _grabbable->CanPulledOff = false; // the scripts take it off
    EnableTeleportGrab(true);
    _state = BpMonitorState::Attached;
    GPState(isLeft ? GrabPointState::MonitorAndCuffL : GrabPointState::MonitorAndCuffR);
}
void BpMonitorController::OnPullOff(Grabbable*) {
    stopMeasuring(); // or the hand would pass through the patient for good
    body.end();
    if (_grabbable) {
        _grabbable->EnableTeleportGrab = false;
        _grabbable->RemoteGrabbable = true;
        _grabbable->SwitchToOrigin();
    }
    MovePointer(0);
    _state = BpMonitorState::Idle;
    GPState(GrabPointState::Monitor);
    ask(LuaOnPullOff, LuaObject);
}
void BpMonitorController::EnableTeleportGrab(bool isTeleportGrab) {
    if (!_grabbable) return;
    _grabbable->RemoteGrabbable = true;
    _grabbable->EnableTeleportGrab = isTeleportGrab;
}

// --- in the player's hand

void BpMonitorController::OnGrab(Grabber* grabber) {
    if (!grabber || !_grabbable) return;
    _handSide = grabber->HandSide;
    _handPhysics = grabber->handPhysics;
    bool isCuff = std::any_of(grips.begin(), grips.end(), [&](Grip& grip) {
        return grip.onCuff && grip.point && grip.point == _grabbable->GetGrabPoint();
    });
    if (!isCuff || !body) return;
    _state = BpMonitorState::Measuring;
    _grabbable->HaveSecondHandPose = true;
    if (!_handPhysics) return;
    handAndPatient = Passing(body.npc, _handPhysics->object());
    handAndMonitor = Passing(object(), _handPhysics->object());
}
void BpMonitorController::OnRelease() {
    if (_state == BpMonitorState::Measuring) {
        stopMeasuring();
        _state = BpMonitorState::Attached;
    }
    if (_state == BpMonitorState::Attached) EnableTeleportGrab(true);
}
void BpMonitorController::stopMeasuring() {
    if (_state != BpMonitorState::Measuring) return;
    if (_grabbable) _grabbable->HaveSecondHandPose = false;
    handAndPatient.end();
    handAndMonitor.end();
    squeeze(0); // the next hand finds the bulb full
    _isSqueezing = true;
}

// --- pumping

void BpMonitorController::UpdateTriggerInMeasuring(float triggerValue) {
    if (_state != BpMonitorState::Measuring) return;
    squeeze(triggerValue);
    if (triggerValue >= 0.9f && !_isOnceSqueezed) {
        MovePointer(std::min(_bpData.Bp, _pointerOffset + _offsetAnglePerSqueeze));
        _isOnceSqueezed = true;
    }
    TryPlaySound(triggerValue);
}
void BpMonitorController::squeeze(float triggerValue) {
    if (_cuffTransform)
        _cuffTransform->setLocalScale(lerp(Vector3(1), _squeezedCuffScale, clamp(triggerValue, 0.0f, 1.0f)));
    if (triggerValue <= 0.1f) _isOnceSqueezed = false;
}
void BpMonitorController::TryPlaySound(float triggerValue) {
    bool isPressed = triggerValue >= TriggerThreshold && _isSqueezing,
         isLet = triggerValue <= TriggerThreshold && !_isSqueezing;
    if (!isPressed && !isLet) return;
    SceneObject& at = _cuffTransform ? *_cuffTransform : object();
    AudioManager::Instance().Play(isPressed ? "event:/gameplay/bp_deflat" : "event:/gameplay/bp_inflate", &at,
                                  AudioManager::PlayMode::Single);
    _isSqueezing = !isPressed;
}
void BpMonitorController::MovePointer(float newOffset) {
    _pointerOffset = newOffset;
    if (turning) turning->kill();
    turning = tweens::value([this] { return shownOffset; },
                            [this](float offset) {
                                shownOffset = offset;
                                if (_pointer) _pointer->setLocalRotation(pointerAtRest * euler(0, 0, offset));
                            },
                            newOffset, 0.1f);
    turning->target = this;
}

// --- the reading

void BpMonitorController::onFrame() {
    body.update();
    if (_state != BpMonitorState::Idle && !world().isQuitting()) readValue();
}
void BpMonitorController::readValue() {
    Ref<BpMonitorController> self(this);
    Keep<Table> reading = ask(LuaGetBpData, LuaObject, toValue(_bpData)).table();
    if (!self) return;
    if (!reading) {
        if (!std::exchange(isMissing, true)) logError("获取 BP 数据失败"); // each frame asks, the log needs it once
        return;
    }
    isMissing = false;
    _bpData = {float(reading->get("death_rate").number()), float(reading->get("bp_value").number())};
    if (_pointerOffset > _bpData.Bp) MovePointer(_bpData.Bp); // it falls by itself, and rises only by pumping
}

DESCRIBE_ENUM(BpMonitorController::BpMonitorState, Idle, Attached, Measuring);
DESCRIBE_ENUM(BpMonitorController::GrabPointState, None, Monitor, MonitorAndCuffL, MonitorAndCuffR);
DESCRIBE(BpData, Record) {
    constructor<>();
    constructor<float, float>();
    field<&Self::DeathRate>("DeathRate");
    field<&Self::Bp>("Bp");
}
DESCRIBE(BpMonitorController, Component) {
    field<&Self::_pointer>("_pointer");
    field<&Self::_offsetAnglePerSqueeze>("_offsetAnglePerSqueeze");
    field<&Self::_squeezedCuffScale>("_squeezedCuffScale");
    field<&Self::LuaObject>("LuaObject");
    field<&Self::LuaGetBpData>("LuaGetBpData");
    field<&Self::LuaOnPullOff>("LuaOnPullOff");
    property<Args<>::of(&Self::IsLeftArm), Args<bool>::of(&Self::IsLeftArm)>("IsLeftArm");
    property<&Self::NpcRoot>("NpcRoot");
    property<&Self::State>("State");
    property<Args<>::of(&Self::GPState), Args<AnyNumber<Self::GrabPointState>>::of(&Self::GPState)>("GPState");
    method<&Self::OnPutOn>("OnPutOn");
    method<&Self::OnGrab>("OnGrab");
    method<&Self::OnRelease>("OnRelease");
    method<&Self::OnPullOff>("OnPullOff");
    method<&Self::UpdateTriggerInMeasuring>("UpdateTriggerInMeasuring");
    method<&Self::EnableTeleportGrab>("EnableTeleportGrab");
    method<&Self::MovePointer>("MovePointer");
}
