/*
 * Carries a cuffed monitor from its snap zone on an arm through pumping to removal. Grab events
 * drive `currentState`: putting it on leads from Idle to Attached, a hand on a cuff point to
 * Measuring, letting go back to Attached, and pulling off to Idle. While it is on an arm, a script
 * supplies the reading once a frame, and this value caps how far squeezes can raise the needle.
 * `needleOffset` is the value that pumping and readings both work on; the displayed angle only
 * follows it.
 */
#include "game/props/bp_monitor.h"

#include "game/base/call_if_set.h"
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
    item = object().get<Grabbable>();
    grabEvents = object().get<Hestan::GrabbableRelayEvents>();
    attachNodeOffset = object().get<Hestan::AttachNodeOffset>();
    cuff = GameUtility::RecursiveSearchChildren(object(), "Dummy004");
    if (_pointer) pointerAtRest = _pointer->localRotation();
    // The flags are `onCuff` and `onLeftArm`; the second matters only for cuff points. The last
    // field stays empty until a grab point with the same name is found below.
    grips = {{"l_monitor_grab_point", false, false, {}}, {"r_monitor_grab_point", false, false, {}},
             {"lh_la_cuff_grab_point", true, true, {}},  {"lh_ra_cuff_grab_point", true, false, {}},
             {"rh_la_cuff_grab_point", true, true, {}},  {"rh_ra_cuff_grab_point", true, false, {}}};
    if (!item) return;
    item->forbidSubscribeRigidGrab = true; // a hand on the cuff only pumps and must not pull the arm
    // The points are remembered here because `GPState` removes unwanted ones from `GrabPoints` and
    // needs them again later. A name without a match leaves its grip empty, and `GPState` skips
    // it.
    for (auto& point : item->GrabPoints)
        for (Grip& grip : grips)
            if (point && point->name() == grip.name) grip.point = point;
}

void BpMonitorController::onStart() {
    currentState = BpMonitorState::Idle;
    // Takes the cuff points out of the list until the monitor sits on an arm.
    GPState(GrabPointState::Monitor);
    if (item) item->HaveSecondHandPose = false;
    if (!grabEvents) return;
    grabEvents->onSnapZoneGetIn.add(*this, &BpMonitorController::OnPutOn);
    grabEvents->onGrab.add(*this, &BpMonitorController::OnGrab);
    grabEvents->onRelease.add(*this, &BpMonitorController::OnRelease);
    grabEvents->onPullOff.add(*this, &BpMonitorController::OnPullOff);
}

// Edits the item's list in place, so points that aren't in `grips` stay untouched. `None` is
// rejected and leaves the former state in force.
void BpMonitorController::GPState(GrabPointState state) {
    if (state != GrabPointState::Monitor && state != GrabPointState::MonitorAndCuffL &&
        state != GrabPointState::MonitorAndCuffR)
        return logError("Invalid GrabPointState!");
    gpState = state;
    if (!item) return;
    auto& points = item->GrabPoints;
    for (Grip& grip : grips) {
        if (!grip.point) continue;
        bool isThere = std::find(points.begin(), points.end(), grip.point) != points.end();
        // Monitor points are wanted in all three states, cuff points only for the matching arm.
        // With all six points found, `MonitorAndCuffL` keeps the two monitor points and the two
        // with `onLeftArm`, so four; `Monitor` keeps two.
        bool isWanted = !grip.onCuff || (state != GrabPointState::Monitor &&
                                         grip.onLeftArm == (state == GrabPointState::MonitorAndCuffL));
        if (isWanted && !isThere) points.push_back(grip.point);
        if (!isWanted) std::erase(points, grip.point);
    }
}

// --- attaching to an arm, and coming off

void BpMonitorController::OnPutOn(SnapZone* snapZone) {
    Ref<SnapZone> zone(snapZone);
    if (!zone || !item) return;
    zone->ReleaseAll();
    // The release may end the life of this component or the zone, so both are checked again before
    // use.
    if (!isAlive() || !zone) return;
    SceneObject& arm = zone->object();
    // A zone whose name lacks this text counts as the right arm.
    bool isLeft = arm.name().find("bpmonitor_node_l") != std::string::npos;
    const char* bone = isLeft ? "Bip001 L Forearm" : "Bip001 R Forearm";
    SceneObject* forearm = OnBody::boneOf(patientRoot(arm), bone);
    // Without a grabbable forearm the monitor is unparented and its state stays as it was, since
    // nothing has been changed yet.
    if (!forearm || !forearm->get<Grabbable>()) return object().setParent(nullptr);

    object().setParent(&arm);
    isLeftArm = isLeft;
    if (attachNodeOffset)
        attachNodeOffset->UpdatePositionAndRotation(isLeft ? "bpmonitor_node_l" : "bpmonitor_node_r", &object());
    item->SwitchToDrag();
    body.putOn(*item, arm, bone);
    item->CanPulledOff = false; // only scripts may take the monitor off
    EnableTeleportGrab(true);
    currentState = BpMonitorState::Attached;
    GPState(isLeft ? GrabPointState::MonitorAndCuffL : GrabPointState::MonitorAndCuffR);
}

void BpMonitorController::OnPullOff(Grabbable*) {
    // Must run before the state becomes Idle, because `stopMeasuring` does nothing outside
    // Measuring.
    stopMeasuring(); // otherwise the hand would keep passing through the patient
    body.end();
    if (item) {
        item->EnableTeleportGrab = false;
        item->RemoteGrabbable = true;
        item->SwitchToOrigin();
    }
    MovePointer(0);
    currentState = BpMonitorState::Idle;
    GPState(GrabPointState::Monitor);
    // Called last, so the script already finds the Idle state and the reduced grab points.
    callIfSet(LuaOnPullOff, LuaObject);
}

void BpMonitorController::EnableTeleportGrab(bool isTeleportGrab) {
    if (!item) return;
    // Set whatever the argument is; only the teleport flag follows `isTeleportGrab`.
    item->RemoteGrabbable = true;
    item->EnableTeleportGrab = isTeleportGrab;
}

// --- in the player's hand

void BpMonitorController::OnGrab(Grabber* grabber) {
    // `onEnable` passes the primary grabber even if there is none, so null is a normal case here.
    if (!grabber || !item) return;
    hand = grabber->handPhysics;
    bool isCuff = std::any_of(grips.begin(), grips.end(), [&](Grip& grip) {
        // The check for an empty `grip.point` matters: without it, a missing cuff point would
        // equal a missing current grab point and start a measurement.
        return grip.onCuff && grip.point && grip.point == item->GetGrabPoint();
    });
    if (!isCuff || !body) return;
    currentState = BpMonitorState::Measuring;
    item->HaveSecondHandPose = true;
    // Pumping works without a physical hand; only the collision exceptions are left out.
    if (!hand) return;
    handAndPatient = passThrough(body.npc, hand->object());
    handAndMonitor = passThrough(object(), hand->object());
}

// Also runs when the component is disabled. The needle keeps its height, and later readings can
// still lower it.
void BpMonitorController::OnRelease() {
    if (currentState == BpMonitorState::Measuring) {
        stopMeasuring();
        currentState = BpMonitorState::Attached;
    }
    if (currentState == BpMonitorState::Attached) EnableTeleportGrab(true);
}

// Leaves `currentState` alone; the callers set the state that follows.
void BpMonitorController::stopMeasuring() {
    if (currentState != BpMonitorState::Measuring) return;
    if (item) item->HaveSecondHandPose = false;
    handAndPatient.end();
    handAndMonitor.end();
    squeeze(0); // releases the bulb for the next hand
    // Set directly, so that no release sound plays and the next press is heard as a new one.
    isBulbReleased = true;
}

// --- pumping

void BpMonitorController::UpdateTriggerInMeasuring(float triggerValue) {
    if (currentState != BpMonitorState::Measuring) return;
    squeeze(triggerValue);
    // A squeeze counts once at 0.9 and is armed again only at 0.1 or below, so a trigger trembling
    // around 0.9 can't pump repeatedly. With 10 degrees per squeeze, a needle at 35 and a reading
    // of 40, the needle stops at 40, not 45.
    if (triggerValue >= 0.9f && !hasPumped) {
        MovePointer(std::min(lastReading.Bp, needleOffset + _offsetAnglePerSqueeze));
        hasPumped = true;
    }
    TryPlaySound(triggerValue);
}

void BpMonitorController::squeeze(float triggerValue) {
    // Half a pull with the default scale of 0.6 gives 0.8; values outside 0 to 1 are clamped.
    if (cuff) cuff->setLocalScale(lerp(Vector3(1), _squeezedCuffScale, clamp(triggerValue, 0.0f, 1.0f)));
    if (triggerValue <= 0.1f) hasPumped = false;
}

void BpMonitorController::TryPlaySound(float triggerValue) {
    // Sounds play only when the threshold is crossed. Values 0.2, 0.6, 0.8, 0.3 give one sound at
    // 0.6 and another at 0.3, because `isBulbReleased` flips after each.
    bool isPressed = triggerValue >= TriggerThreshold && isBulbReleased,
         isReleased = triggerValue < TriggerThreshold && !isBulbReleased;
    if (!isPressed && !isReleased) return;
    SceneObject& at = cuff ? *cuff : object();
    AudioManager::Instance().Play(isPressed ? "event:/gameplay/bp_deflat" : "event:/gameplay/bp_inflate", &at,
                                  AudioManager::PlayMode::Single);
    isBulbReleased = !isPressed;
}

void BpMonitorController::MovePointer(float newOffset) {
    needleOffset = newOffset;
    // The old tween would go on writing `shownOffset` towards its former target. The new one
    // starts from the offset on display, so an interrupted movement continues without a jump.
    if (needleTween) needleTween->kill();
    needleTween = tweens::value([this] { return shownOffset; },
                                [this](float offset) {
                                    shownOffset = offset;
                                    // Built from the rest rotation and the whole offset, so
                                    // repeated movements don't add up errors.
                                    if (_pointer) _pointer->setLocalRotation(pointerAtRest * euler(0, 0, offset));
                                },
                                newOffset, 0.1f);
    needleTween->target = this;
}

// --- the reading

void BpMonitorController::onFrame() {
    body.update();
    if (currentState != BpMonitorState::Idle && !world().isQuitting()) readValue();
}

void BpMonitorController::readValue() {
    Keep<Table> reading = callIfSet(LuaGetBpData, LuaObject, toValue(lastReading)).table();
    // The script may have destroyed this component during the call, so members must not be touched
    // before this check.
    if (!isAlive()) return;
    if (!reading) {
        if (!std::exchange(isMissingLogged, true))
            logError("获取 BP 数据失败"); // logged only once, because this runs each frame
        return;
    }
    // Allows a new message if readings fail again after a good one. During a failure the previous
    // reading stays valid as the cap.
    isMissingLogged = false;
    lastReading = {float(reading->get("death_rate").number()), float(reading->get("bp_value").number())};
    // With the needle at 50, a reading of 45 pulls it down to 45, while a reading of 60 leaves it
    // at 50 until the next squeeze.
    if (needleOffset > lastReading.Bp)
        MovePointer(lastReading.Bp); // the needle falls by itself, but rises only by pumping
}

DESCRIBE_ENUM(BpMonitorController::BpMonitorState, Idle, Attached, Measuring);
DESCRIBE_ENUM(BpMonitorController::GrabPointState, None, Monitor, MonitorAndCuffL, MonitorAndCuffR);
DESCRIBE(BpData, Record) {
    constructor<>();
    constructor<float, float>();
    FIELDS(DeathRate, Bp);
}
DESCRIBE(BpMonitorController, Component) {
    FIELDS(_pointer, _offsetAnglePerSqueeze, _squeezedCuffScale, LuaObject, LuaGetBpData, LuaOnPullOff);
    // `Args` picks the getter and setter among the overloads. Setting this only changes the flag;
    // the grab points change through `GPState`.
    property<Args<>::of(&Self::IsLeftArm), Args<bool>::of(&Self::IsLeftArm)>("IsLeftArm");
    PROPERTIES(NpcRoot, State);
    property<Args<>::of(&Self::GPState), Args<AnyNumber<Self::GrabPointState>>::of(&Self::GPState)>("GPState");
    METHODS(OnPutOn, OnGrab, OnRelease, OnPullOff, UpdateTriggerInMeasuring, EnableTeleportGrab, MovePointer);
}
