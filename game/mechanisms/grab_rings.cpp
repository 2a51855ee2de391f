#include "game/mechanisms/grab_rings.h"

#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/scene/template.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

static constexpr const char* noText = "No Text Component Found on RingHelper";

// --- on a thing

void RingHelper::onStart() {
    AssignCamera();
    if (!grabbable && object().parent()) grabbable = object().parent()->get<Grabbable>();
    canvas = object().get<Canvas>();
    scaler = object().get<CanvasScaler>();
    text = object().get<Label>();
    if (!text) return logWarning(noText);
    _initalOpacity = _currentOpacity = text->color().a;
    AssignGrabbers();
}

void RingHelper::onFrame() {
    if (rest > 0) return void(--rest);
    if (!mainCam) AssignCamera();
    if (!text || !mainCam || !grabbable || !canvas) return;
    if (!seesBothHands()) AssignGrabbers();
    Grabbable& item = *grabbable;
    if (item.BeingHeld || !item.isActive() ||
        (item.OtherGrabbableMustBeGrabbed && !item.OtherGrabbableMustBeGrabbed->BeingHeld))
        return canvas->setEnabled(false);
    handsFull = seesBothHands() && (areHandsFull() || isGripStale(item));
    float tooFar = distance(object().position(), mainCam->position()) - item.RemoteGrabDistance;
    if (!handsFull && tooFar <= 0) return show();
    if (canvas->isEnabled()) return fade();
    // Nothing comes nearer by more than a hand's breadth in a frame, but for a player who teleports: he waits a moment.
    rest = int(clamp(tooFar * 10, 0, 5));
}
void RingHelper::show() {
    canvas->setEnabled(true);
    object().lookAt(mainCam->position());
    text->setText("o");
    Color color = RingColor;
    float size = ringSizeInRange;
    if (takerOf(*grabbable)) color = getSelectedColor(), size = ringSizeGrabbable;
    if (scaler) scaler->dynamicPixelsPerUnit = size;
    _currentOpacity = std::min(_currentOpacity + world().clock.frameTime * RingFadeSpeed, _initalOpacity);
    text->setColor({color.r, color.g, color.b, _currentOpacity});
}
void RingHelper::fade() {
    _currentOpacity = std::max(_currentOpacity - world().clock.frameTime * RingFadeSpeed, 0.0f);
    if (_currentOpacity == 0) return canvas->setEnabled(false);
    Color color = text->color();
    text->setColor({color.r, color.g, color.b, _currentOpacity});
}
Color RingHelper::getSelectedColor() {
    closestGrabber = grabbable ? grabbable->GetClosestGrabber() : nullptr;
    return closestGrabber && closestGrabber->HandSide == ControllerHand::Left ? RingSecondarySelectedColor
                                                                              : RingSelectedColor;
}

void GrabbableRingHelper::onStart() {
    if (!RingOnValidPickup || object().inChildren<RingHelper>(true)) return;
    auto ring = content().resource<Template>("RingHelper");
    if (!ring) return;
    SceneObject& made = ring->instantiate(world(), &object());
    made.setName("Ring Helper");
    Vector3 place = grab ? grab->GrabPositionOffset() : Vector3(0);
    if (grab && !grab->GrabPoints.empty() && grab->GrabPoints[0]) place = grab->GrabPoints[0]->localPosition();
    made.setLocalPosition(place);
    made.setLocalScale(Vector3(RingHelperScale));
}

// --- on a socket

void SnapZoneRingHelper::onStart() {
    ringCanvas = object().get<CanvasScaler>();
    ringText = object().get<Label>();
    if (Snap) nearbyGrabbables = Snap->object().get<GrabbablesInTrigger>();
}
void SnapZoneRingHelper::onFrame() {
    validSnap = nearbyGrabbables && Snap && !Snap->HeldItem && Snap->ClosestGrabbable;
    if (ringCanvas) {
        float& size = ringCanvas->dynamicPixelsPerUnit;
        size = lerp(size, validSnap ? ValidSnapScale : RestingScale, world().clock.frameTime * ScaleSpeed);
    }
    if (ringText) ringText->setColor(validSnap ? ValidSnapColor : RestingColor);
}

}

// --- on the patient

void NearRingHelper::onCreate() {
    AssignCamera();
    for (Component* updater : object().root().allInChildren<Hestan::SnapZoneUpdater>(true))
        if (auto* rings = dynamic_cast<NearRingUpdater*>(updater)) {
            _updateHelper = updater;
            rings->RegisterNearRingHelper(this);
            break;
        }
    _canvas = object().get<Canvas>();
    if (_canvas) {
        _canvas->setEnabled(false);
        _canvas->renderMode = CanvasMode::World;
        object().setLocalScale(Vector3(1));
    } else {
        logWarning("No rectangle transform Found on RingHelper");
    }
    _text = object().inChildren<Label>(true);
    if (_text) _text->setColor(RingColor);
    else logWarning(Hestan::noText);
    _canvasScaler = object().get<CanvasScaler>();
    if (!_canvasScaler) return logWarning("No canvas scaler Found on RingHelper");
    _canvasScaler->uiScaleMode = CanvasScaler::Mode::ScaleWithScreenSize;
    _canvasScaler->referenceResolution = screenSize();
    _canvasScaler->dynamicPixelsPerUnit = standardValue;
    ShowRingHelper = false;
}
void NearRingHelper::onDestroy() {
    if (auto* rings = dynamic_cast<NearRingUpdater*>(_updateHelper.get())) rings->UnregisterNearRingHelper(this);
}
void NearRingHelper::AssignCamera() {
    if (_mainCam) return;
    if (Camera* camera = Camera::main()) _mainCam = camera->object();
    else _mainCam = world().findByTag("MainCamera");
}

void NearRingHelper::DoUpdate(float, float) {
    if (!_canvas || !_text) return;
    if (!ShowRingHelper) return _canvas->setEnabled(false);
    AssignCamera();
    double now = world().clock.time;
    if (_lastUpdateTime != 0 && now - _lastUpdateTime <= UpdateInterval) return; // the patient's updater calls it, too
    _lastUpdateTime = now;
    if (_mainCam) object().lookAt(_mainCam->position());
}
void NearRingHelper::ShowCanvas(bool show) {
    if (!_canvas) return;
    _canvas->setEnabled(show);
    if (show) Canvas::forceUpdate();
}
void NearRingHelper::SetText(bool close) {
    if (_text) _text->setText(close ? "●" : "○");
    if (!_canvasScaler) return;
    _canvasScaler->setEnabled(false);
    _canvasScaler->setEnabled(true);
}

using namespace Hestan;
DESCRIBE(Hestan::RingHelper, Component) {
    field<&Self::grabbable>("grabbable");
    field<&Self::RingColor>("RingColor");
    field<&Self::RingSelectedColor>("RingSelectedColor");
    field<&Self::RingSecondarySelectedColor>("RingSecondarySelectedColor");
    field<&Self::ringSizeInRange>("ringSizeInRange");
    field<&Self::ringSizeGrabbable>("ringSizeGrabbable");
    field<&Self::RingFadeSpeed>("RingFadeSpeed");
}
DESCRIBE(Hestan::GrabbableRingHelper, Hestan::GrabbableEvents) {
    field<&Self::RingOnValidPickup>("RingOnValidPickup");
    field<&Self::RingHelperScale>("RingHelperScale");
}
DESCRIBE(Hestan::SnapZoneRingHelper, Component) {
    field<&Self::Snap>("Snap");
    field<&Self::RestingColor>("RestingColor");
    field<&Self::ValidSnapColor>("ValidSnapColor");
    field<&Self::RestingScale>("RestingScale");
    field<&Self::ValidSnapScale>("ValidSnapScale");
    field<&Self::ScaleSpeed>("ScaleSpeed");
}
DESCRIBE(NearRingHelper, NearRing) {
    field<&Self::RingColor>("RingColor");
    field<&Self::UpdateInterval>("UpdateInterval");
    field<&Self::standardValue>("standardValue");
}
