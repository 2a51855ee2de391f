/*
 * Runs a breathing aid that is put on the patient's mouth, and keeps its sound in step with
 * `currentState`. `OnPutOn` moves the object from the snap zone to the head bone and calls
 * `StartUsing`; `OnPullOff` takes it off and calls `StopUsing`. `ReattachToNPC` and
 * `DetachFromNPC` switch the same state without calling `putOn` or `comeOff`.
 */
#include "game/props/oxygen_cylinder.h"

#include "game/base/call_if_set.h"
#include "game/patient/whole_patient.h"
#include "game/scripts/game_utility.h"
#include "game/sound/audio_manager.h"

using namespace engine;
using Hestan::SnapZone;

void OxygenCylinderController::onCreate() {
    item = object().get<Hestan::Grabbable>();
    grabbableEvents = object().get<Hestan::GrabbableRelayEvents>();
}

void OxygenCylinderController::onStart() {
    if (grabbableEvents) grabbableEvents->onSnapZoneGetIn.add(*this, &OxygenCylinderController::OnPutOn);
}

void OxygenCylinderController::onEnable() {
    // `onDisable` has ended the sound but left the state alone, so a cylinder in use becomes
    // audible again here.
    if (currentState == OxygenCylinderState::Using) breath.play(object());
}

void OxygenCylinderController::onFrame() {
    body.update();
    if (currentState == OxygenCylinderState::Using) breath.play(object());
}

void OxygenCylinderController::OnPutOn(SnapZone* snapZone) {
    Ref<SnapZone> zone(snapZone);
    if (!zone || !item) return;
    zone->ReleaseAll();
    // Releasing can run other code, so both objects are checked before they are used again.
    if (!isAlive() || !zone) return;
    SceneObject& mouth = zone->object();
    // If the mouth is taken or `putOn` fails, the cylinder is left without a parent, and its state
    // and `isAttached` stay as they were.
    if (isMouthTaken(patientRoot(mouth)) || !body.putOn(*item, mouth, "Bip001 Head"))
        return object().setParent(nullptr);
    isAttached = true;
    StartUsing();
}

// True if another item that the mouth accepts is already in it.
bool OxygenCylinderController::isMouthTaken(SceneObject& npc) const {
    SceneObject* mouth = GameUtility::RecursiveSearchChildren(npc, "kouqiang_virtual");
    auto* zone = mouth ? mouth->get<SnapZone>() : nullptr;
    if (!zone) return false;
    auto& allowed = zone->OnlyAllowNames;
    return std::any_of(mouth->children().begin(), mouth->children().end(), [&](SceneObject* inside) {
        // The cylinder may itself be among the children, so its own name doesn't count. If A and B
        // are allowed and this object is called A, a child B makes the mouth taken, but a child A
        // or C doesn't.
        return inside->name() != object().name() &&
               std::find(allowed.begin(), allowed.end(), inside->name()) != allowed.end();
    });
}

void OxygenCylinderController::StartUsing() {
    // Set before the sound, so that `onEnable` can start the sound later if the cylinder is
    // inactive now.
    currentState = OxygenCylinderState::Using;
    if (isActive()) breath.play(object()); // nothing would end the sound if an inactive cylinder is destroyed
    callIfSet(LuaStartUsing);
}

void OxygenCylinderController::StopUsing() {
    currentState = OxygenCylinderState::Idle;
    breath.end();
    callIfSet(LuaStopUsing);
}

void OxygenCylinderController::ReattachToNPC() {
    if (item) item->EnableTeleportGrab = true;
    isAttached = true;
    StartUsing();
}

void OxygenCylinderController::DetachFromNPC() {
    // With a parent, `body` keeps its patient. Without one, forgetting the patient lets `update`
    // restore the collisions once both are apart.
    if (!object().parent()) body.end();
    isAttached = false;
    if (item) item->EnableTeleportGrab = false;
    StopUsing();
}

void OxygenCylinderController::OnPullOff() {
    if (item) body.comeOff(*item);
    isAttached = false;
    AudioManager::Instance().Play("event:/gameplay/pull", &object(), AudioManager::PlayMode::Single);
    // Comes last, so the script function already finds `IsAttached` false.
    StopUsing();
}

DESCRIBE_ENUM(OxygenCylinderController::OxygenCylinderState, None, Using, Idle);
DESCRIBE(OxygenCylinderController, Component) {
    FIELDS(LuaObject, LuaStartUsing, LuaStopUsing);
    PROPERTIES(State, IsAttached);
    METHODS(OnPutOn, OnPullOff, StartUsing, StopUsing, ReattachToNPC, DetachFromNPC);
}
