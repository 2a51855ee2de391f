#include "game/props/accessory.h"

#include "engine/scene/template.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/patient/whole_patient.h"
#include "game/scripts/asset_load_extension.h"

using namespace engine;
using Hestan::Grabber;
using Hestan::SnapZone;

// --- the place

void AccessoryDetectPoint::onStart() {
    _originalLayer = object().layer();
    if (!RingOnValidPickup || (rh = object().get<NearRingHelper>())) return;
    Keep<Loading> loading = AssetLoadExtension::LoadGameObjectAsync("Assets/Res/prefabs/help/nearringhelper.prefab");
    if (loading->isDone()) return makeRing(*loading);
    loading->onDone.add(*this, std::function<void(Loading*)>([this](Loading* done) { makeRing(*done); }));
}
void AccessoryDetectPoint::makeRing(Loading& loaded) {
    auto* ring = static_cast<Template*>(loaded.result());
    if (!ring) return logError("Failed to load NearRingHelper template: " + loaded.failure);
    SceneObject& made = ring->instantiate(world(), &object());
    made.setName("Near Ring Helper");
    made.setLocalPose(RingHelperOffset, euler(RingHelperRot));
    rh = made.get<NearRingHelper>();
}
void AccessoryDetectPoint::EnableRaycastHit(bool open) { object().setLayer(open ? layers::grabbable : _originalLayer); }

// --- the accessory

void AccessoryController::onCreate() {
    _grabbable = object().get<Hestan::Grabbable>();
    _grabbableEvents = object().get<Hestan::GrabbableRelayEvents>();
}
void AccessoryController::onStart() {
    if (_grabbableEvents) _grabbableEvents->onSnapZoneGetIn.add(*this, &AccessoryController::OnPutOn);
    if (!_grabbable) return;
    _grabbable->OnGrabEvent.add(*this, &AccessoryController::OnGrab);
    _grabbable->OnReleaseEvent.add(*this, &AccessoryController::OnRelease);
    _grabbable->OnPullOffEvent.add(*this, &AccessoryController::OnPullOff);
}

void AccessoryController::OnPutOn(SnapZone* snapZone) {
    Ref<AccessoryController> self(this);
    Ref<SnapZone> zone(snapZone);
    if (!zone || !_grabbable) return;
    zone->ReleaseAll();
    if (!self || !zone) return;
    SceneObject& place = zone->object();
    auto* other = place.inChildren<AccessoryController>(true);
    if (other && other != this) return; // it is taken
    // Nothing that isn't pinned stays below the place, or that would count as taken.
    auto refuse = [&] { object().setParent(nullptr); };

    _accessoryDetectPoint = place.inParents<AccessoryDetectPoint>();
    std::string bone = _accessoryDetectPoint ? _accessoryDetectPoint->_attachObjectName : "";
    SceneObject* found = bone.empty() ? nullptr : OnBody::boneOf(wholePatient(place), bone);
    if (!found) return refuse(), logError("Attach object '{0}' not found in RagdollRoot.", bone);
    auto* bridge = bridgeOfPatient(place);
    if (!bridge || !bridge->luaObject) return refuse(), logWarning("未找到NPC实体，无法执行挂载操作");

    if (!body.putOn(*_grabbable, place, bone)) return refuse();
    _grabbable->UpdateOriginalParent(found);
    _accessoryDetectPoint->ShowRingHelper(false);
    Hestan::InputBridge::Instance().VibrateController(0.3f, 0.3f, 0.25f, _handSide);
    _grabbable->RemoteGrabbable = false;
    OnAttachToNpc.raise(bridge->luaObject, _accessoryDetectPoint.get());
}
void AccessoryController::OnPullOff(Hestan::Grabbable*) {
    body.comeOff(*_grabbable);
    handAndPatient.end();
    if (auto place = std::exchange(_accessoryDetectPoint, nullptr)) place->ShowRingHelper(true);
}

void AccessoryController::OnGrab(Grabber* grabber) {
    if (!grabber) return;
    _handSide = grabber->HandSide;
    auto* hand = grabber->object().parent() ? grabber->object().parent()->get<Hestan::HandBody>() : nullptr;
    if (hand && body && _grabbable->attachToGrabbable) handAndPatient = Passing(hand->object(), body.npc);
}
void AccessoryController::OnRelease() { handAndPatient.end(); }

DESCRIBE(AccessoryDetectPoint, Component) {
    field<&Self::_attachObjectName>("_attachObjectName");
    field<&Self::RingOnValidPickup>("RingOnValidPickup");
    field<&Self::RingHelperOffset>("RingHelperOffset");
    field<&Self::RingHelperRot>("RingHelperRot");
    field<&Self::rh>("rh");
    property<Args<>::of(&Self::ShowRingHelper), Args<bool>::of(&Self::ShowRingHelper)>("ShowRingHelper");
    property<Args<>::of(&Self::UseUpdate), Args<bool>::of(&Self::UseUpdate)>("UseUpdate");
    method<&Self::ShowCanvas>("ShowCanvas");
    method<&Self::SetText>("SetText");
    method<&Self::EnableRaycastHit>("EnableRaycastHit");
}
DESCRIBE(AccessoryController, Component) {
    event<&Self::OnAttachToNpc>("OnAttachToNpc");
    method<&Self::OnPutOn>("OnPutOn");
    method<&Self::OnGrab>("OnGrab");
    method<&Self::OnRelease>("OnRelease");
}
