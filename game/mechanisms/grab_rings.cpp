/*
 * Draws three kinds of rings. RingHelper checks the item, the hands and the camera distance in
 * each frame and then shows, fades or hides its ring; GrabbableRingHelper creates such a ring as a
 * child of the item. SnapZoneRingHelper blends size and switches colour with the state of its
 * zone. NearRingHelper registers with an updater on the patient and leaves it to callers to show
 * the ring and fill it, while it only hides the ring or turns it to the camera.
 */
#include "game/mechanisms/grab_rings.h"

#include "engine/content/content.h"
#include "engine/graphics/camera.h"
#include "engine/scene/template.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Hestan {

static constexpr const char* noText = "No Text Component Found on RingHelper";

// Text is readable when seen along its z axis, so this axis points away from the camera.
static void faceCamera(SceneObject& ring, const SceneObject& camera) {
    Vector3 direction = ring.position() - camera.position();
    // A ring exactly at the camera keeps its rotation, because there is no direction to look
    // along.
    if (!isZero(direction)) ring.setRotation(lookRotation(direction));
}

// --- rings on items

void RingHelper::onStart() {
    AssignCamera();
    if (!grabbable && object().parent()) grabbable = object().parent()->get<Grabbable>();
    canvas = object().get<Canvas>();
    scaler = object().get<CanvasScaler>();
    text = object().get<Label>();
    // Without a label the ring stays idle, since onFrame() returns early as well.
    if (!text) return logWarning(noText);
    // The label's own alpha is the upper limit when the ring fades in.
    initialOpacity = currentOpacity = text->color().a;
    AssignGrabbers();
}

void RingHelper::onFrame() {
    // Skipped frames do no checks at all.
    if (framesToSkip > 0) return void(--framesToSkip);
    if (!mainCam) AssignCamera();
    if (!text || !mainCam || !grabbable || !canvas) return;
    if (!hasBothHands()) AssignGrabbers();
    Grabbable& item = *grabbable;
    if (item.BeingHeld || !item.isActive() ||
        (item.OtherGrabbableMustBeGrabbed && !item.OtherGrabbableMustBeGrabbed->BeingHeld))
        return canvas->setEnabled(false);
    // Full hands make the ring fade even within range.
    handsFull = hasBothHands() && (areHandsFull() || isGripStale(item));
    // Negative or zero while the camera is within grab distance.
    float beyondRange = distance(object().position(), mainCam->position()) - item.RemoteGrabDistance;
    if (!handsFull && beyondRange <= 0) return show();
    // Frames are skipped only once the ring is hidden, because fade() has to run in each frame.
    // After that, 0.35 m beyond the range skips 3 frames, and 0.5 m or more skips 5.
    if (canvas->isEnabled()) return fade();
    // The player hardly comes nearer by more than 0.1 m per frame, so skip some frames. After a teleport the ring is a
    // little late.
    framesToSkip = int(clamp(beyondRange * 10, 0, 5));
}

void RingHelper::show() {
    canvas->setEnabled(true);
    faceCamera(object(), *mainCam);
    text->setText("o");
    Color color = RingColor;
    float size = ringSizeInRange;
    if (grabberFor(*grabbable)) color = getSelectedColor(), size = ringSizeGrabbable;
    if (scaler) scaler->dynamicPixelsPerUnit = size;
    // Continues from the opacity that the last fade reached, so a ring that returns midway does
    // not jump. At RingFadeSpeed 5, going from 0 to 1 takes 0.2 s.
    currentOpacity = std::min(currentOpacity + world().clock.frameTime * RingFadeSpeed, initialOpacity);
    text->setColor({color.r, color.g, color.b, currentOpacity});
}

void RingHelper::fade() {
    currentOpacity = std::max(currentOpacity - world().clock.frameTime * RingFadeSpeed, 0.0f);
    // Disabling the canvas here is what lets onFrame() start to skip frames.
    if (currentOpacity == 0) return canvas->setEnabled(false);
    Color color = text->color();
    text->setColor({color.r, color.g, color.b, currentOpacity});
}

Color RingHelper::getSelectedColor() {
    closestGrabber = grabbable ? grabbable->GetClosestGrabber() : nullptr;
    // Without a closest hand, the colour of the right hand is used.
    return closestGrabber && closestGrabber->HandSide == ControllerHand::Left ? RingSecondarySelectedColor
                                                                              : RingSelectedColor;
}

void GrabbableRingHelper::onStart() {
    if (!RingOnValidPickup || object().inChildren<RingHelper>(true)) return;
    auto ring = content().resource<Template>("RingHelper");
    if (!ring) return;
    // As a child of the item, the ring can find the grabbable on its parent in
    // RingHelper::onStart().
    SceneObject& made = ring->instantiate(world(), &object());
    made.setName("Ring Helper");
    Vector3 position = grab ? grab->GrabPositionOffset() : Vector3(0);
    // The first grab point takes precedence over the general grab offset; without either, the ring
    // sits at the item's origin.
    if (grab && !grab->GrabPoints.empty() && grab->GrabPoints[0]) position = grab->GrabPoints[0]->localPosition();
    made.setLocalPosition(position);
    made.setLocalScale(Vector3(RingHelperScale));
}

// --- rings of snap zones

void SnapZoneRingHelper::onStart() {
    ringCanvas = object().get<CanvasScaler>();
    ringText = object().get<Label>();
    if (Snap) nearbyGrabbables = Snap->object().get<GrabbablesInTrigger>();
}

void SnapZoneRingHelper::onFrame() {
    // Without a GrabbablesInTrigger on the zone this stays false and the ring keeps its resting
    // look.
    validSnap = nearbyGrabbables && Snap && !Snap->HeldItem && Snap->ClosestGrabbable;
    if (ringCanvas) {
        float& size = ringCanvas->dynamicPixelsPerUnit;
        // Closes a share of the gap: at ScaleSpeed 50, a frame of 0.01 s takes the size from 1000
        // halfway to 800, that is to 900.
        size = lerp(size, validSnap ? ValidSnapScale : RestingScale, world().clock.frameTime * ScaleSpeed);
    }
    if (ringText) ringText->setColor(validSnap ? ValidSnapColor : RestingColor);
}

}

// --- rings on the patient

void NearRingHelper::onCreate() {
    AssignCamera();
    // Registers with the first updater below the root that handles rings; other snap zone updaters
    // are passed over. It is remembered for onDestroy().
    for (Component* updater : object().root().allInChildren<Hestan::SnapZoneUpdater>(true))
        if (auto* rings = dynamic_cast<NearRingUpdater*>(updater)) {
            updateHelper = updater;
            rings->RegisterNearRingHelper(this);
            break;
        }
    canvas = object().get<Canvas>();
    if (canvas) {
        canvas->setEnabled(false);
        canvas->renderMode = CanvasMode::World;
        object().setLocalScale(Vector3(1));
    } else {
        logWarning("No rectangle transform Found on RingHelper");
    }
    text = object().inChildren<Label>(true);
    if (text) text->setColor(RingColor);
    else logWarning(Hestan::noText);
    canvasScaler = object().get<CanvasScaler>();
    if (!canvasScaler) return logWarning("No canvas scaler Found on RingHelper");
    canvasScaler->uiScaleMode = CanvasScaler::Mode::ScaleWithScreenSize;
    canvasScaler->referenceResolution = screenSize();
    canvasScaler->dynamicPixelsPerUnit = standardValue;
    ShowRingHelper = false;
}

void NearRingHelper::onDestroy() {
    // The cast gives null if no updater was found, and then there is nothing to unregister.
    if (auto* rings = dynamic_cast<NearRingUpdater*>(updateHelper.get())) rings->UnregisterNearRingHelper(this);
}

void NearRingHelper::AssignCamera() {
    if (mainCam) return;
    if (Camera* camera = Camera::main()) mainCam = camera->object();
    else mainCam = world().findByTag("MainCamera");
}

void NearRingHelper::DoUpdate(float, float) {
    if (!canvas || !text) return;
    // ShowCanvas(true) therefore lasts only while ShowRingHelper is set; otherwise the next call
    // hides the ring again.
    if (!ShowRingHelper) return canvas->setEnabled(false);
    AssignCamera();
    double now = world().clock.time;
    // Both `onFrame` and the patient's updater call this function, so the interval is checked here.
    if (lastUpdateTime != 0 && now - lastUpdateTime <= UpdateInterval) return;
    // A stored time of 0 means that the ring has not been turned yet, so the first call turns it
    // without waiting.
    lastUpdateTime = now;
    if (mainCam) Hestan::faceCamera(object(), *mainCam);
}

void NearRingHelper::ShowCanvas(bool show) {
    if (!canvas) return;
    canvas->setEnabled(show);
    if (show) Canvas::forceUpdate();
}

void NearRingHelper::SetText(bool close) {
    if (text) text->setText(close ? "●" : "○");
    if (!canvasScaler) return;
    // Leaves the scaler enabled, even if it was off before.
    canvasScaler->setEnabled(false);
    canvasScaler->setEnabled(true);
}

using namespace Hestan;
DESCRIBE(Hestan::RingHelper, Component) {
    FIELDS(grabbable, RingColor, RingSelectedColor, RingSecondarySelectedColor, ringSizeInRange, ringSizeGrabbable,
           RingFadeSpeed);
}
DESCRIBE(Hestan::GrabbableRingHelper, Hestan::GrabbableEvents) { FIELDS(RingOnValidPickup, RingHelperScale); }
DESCRIBE(Hestan::SnapZoneRingHelper, Component) {
    FIELDS(Snap, RestingColor, ValidSnapColor, RestingScale, ValidSnapScale, ScaleSpeed);
}
DESCRIBE(NearRingHelper, NearRing) { FIELDS(RingColor, UpdateInterval, standardValue); }
