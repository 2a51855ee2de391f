/*
 * Turns the events of a snap zone into calls to `enc`, to the prop's own script and to the
 * `Observer`. The methods for entering look up the prop below this object and keep it in `prop`.
 * Those for leaving rely on that stored prop and then clear it, except for a carrot.
 */
#include "game/props/snap_zone_event.h"

#include "engine/physics/body.h"
#include "game/scripts/observer.h"

using namespace engine;

void SnapZoneEvent::onCreate() {
    if (!enc) enc = object().get<ExtensionsBehaviourTree>();
}

void SnapZoneEvent::PlayerWearXRayGlasses() { Observer::Instance().Dispatch(62005); }
void SnapZoneEvent::PlayerTakeOffXRayGlasses() { Observer::Instance().Dispatch(62006); }
void SnapZoneEvent::PlayerWearStethoscope() { Observer::Instance().Dispatch(62007); }
void SnapZoneEvent::PlayerTakeOffStethoscope() { Observer::Instance().Dispatch(62008); }

bool SnapZoneEvent::findProp() {
    Ref<PropItem> found = object().inChildren<PropItem>(true);
    // An empty zone leaves `prop` unchanged, so a later detach still knows which prop was there.
    if (found) prop = found;
    return bool(found);
}

ExtensionsBehaviourTree* SnapZoneEvent::bridgeOfProp() const {
    return prop ? prop->object().get<ExtensionsBehaviourTree>() : nullptr;
}

void SnapZoneEvent::OnPropSnapEvent() {
    if (!findProp()) return;
    PropType kind = prop->propType;
    // The exchange sets the flag again, so `OnStartEventDIS` silences just the next event. It
    // comes first in the condition, so a carrot uses up the silence too. `OnPropEnterEar` shares
    // the flag.
    if (std::exchange(issendstart, true) && kind != PropType::Carrot) {
        // A stone isn't reported to `enc`, but its own script is still called.
        if (enc && kind != PropType::Stone) enc->OnPropEnterBody(kind);
        CallLuaAttachFunction(true);
    }
}

void SnapZoneEvent::OnPropDetachEvent() {
    if (!prop) return;
    PropType kind = prop->propType;
    // The sound and the script call both go through `prop`, so it must be cleared last.
    PlayPullSound();
    if (kind == PropType::Carrot) return; // a carrot stays in `prop` and isn't reported
    if (enc && kind != PropType::Stone) enc->OnPropLeaveBody(kind);
    CallLuaAttachFunction(false);
    prop = nullptr;
}

void SnapZoneEvent::OnPropEnterEar(bool isRight) {
    if (!findProp()) return;
    if (std::exchange(issendstart, true) && enc) enc->OnPropEnterEar(prop->propType, isRight);
}

void SnapZoneEvent::OnPropLeaveEar(bool isRight) {
    if (!prop) return;
    PlayPullSound();
    if (enc) enc->OnPropLeaveEar(isRight);
    prop = nullptr;
}

void SnapZoneEvent::PlayPullSound() {
    if (auto* bridge = bridgeOfProp()) bridge->PlayPullSound(&object());
}

void SnapZoneEvent::CallLuaAttachFunction(bool attach) {
    auto* bridge = bridgeOfProp();
    if (bridge && bridge->luaObject)
        bridge->luaObject->call(attach ? "on_enter_npc_body" : "on_leave_npc_body", enc ? enc->luaObject : nullptr);
}

void SnapZoneEvent::CancelKinematic() {
    if (auto* body = prop ? prop->object().get<Body>() : nullptr) body->setKinematic(false);
}

void SnapZoneEvent::CallLuaDeactivate() {
    // Uses the component on this object, even if `enc` refers to another one.
    if (auto* own = object().get<ExtensionsBehaviourTree>()) own->tell("on_deactivate");
}

void SnapZoneEvent::OnDogEat(Collider* collider) {
    if (collider && enc && collider->object().name() == "poop_eaten(Clone)") enc->CallLuaFunction("on_eat", collider);
}

DESCRIBE(SnapZoneEvent, Component) {
    FIELDS(enc, prop, issendstart);
    METHODS(PlayerWearXRayGlasses, PlayerTakeOffXRayGlasses, PlayerWearStethoscope, PlayerTakeOffStethoscope,
            OnPropSnapEvent, OnPropDetachEvent, OnPropEnterEar, OnPropLeaveEar, PlayPullSound, CallLuaAttachFunction,
            CancelKinematic, CallLuaDeactivate, OnStartEventDIS, OnDogEat);
}
