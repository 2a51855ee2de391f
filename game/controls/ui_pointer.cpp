/*
 * Draws the line and the cursor at the hit that `VRUISystem` found, which is the same hit for both
 * hands. In each frame the script events are read first, then `UpdatePointer` either follows the
 * hit or leaves the drawing to `HidePointer`. A pointer also registers its object as its hand,
 * which the system needs before it can switch between hands.
 */
#include "game/controls/ui_pointer.h"

#include "engine/ui/canvas.h"
#include "engine/ui/event_system.h"

#include <typeinfo>

using namespace engine;

namespace Hestan {

void UIPointer::onCreate() {
    if (cursor) {
        _cursor = cursor->instantiate(world());
        _cursor->setParent(&object());
    }
    if (!lineRenderer) lineRenderer = object().get<LineRenderer>();
    uiSystem = VRUISystem::Instance();
    for (int opens : {23002, 23004}) guidance.on(*this, opens, [this] { navisopen = true; });
    for (int closes : {23001, 23003, 23005}) guidance.on(*this, closes, [this] { navisopen = false; });
}

void UIPointer::onEnable() { updateUITransforms(); }
void UIPointer::updateUITransforms() {
    registerAt(VRUISystem::Instance());
    // Being enabled selects this hand: once both are registered, the system switches the other one
    // off. Registration therefore has to come first.
    uiSystem->UpdateControllerHand(ControllerSide);
}

void UIPointer::registerAt(VRUISystem& system) {
    // Set before the return, so a pointer that doesn't register still reads its hits from this
    // system.
    uiSystem = system;
    if (!AutoUpdateUITransforms || isBeingDestroyed()) return;
    if (ControllerSide == ControllerHand::Left) system.LeftPointerTransform = object();
    if (ControllerSide == ControllerHand::Right) system.RightPointerTransform = object();
}

void UIPointer::onFrame() {
    guidance.listen();
    UpdatePointer();
}

void UIPointer::UpdatePointer() {
    PointerEvent* data = uiSystem ? uiSystem->EventData() : nullptr;
    if (!data || !data->pointerCurrentRaycast.gameObject || !uiSystem->allowInput()) return HidePointer();
    const PointerHit& hit = data->pointerCurrentRaycast;
    bool isVisible = isShownOn(hit);
    if (_cursor) {
        // Applies only with a cursor, and then hides the line too. Without a cursor the line is
        // drawn to objects that don't accept the pointer as well.
        if (!acceptsPointer(hit)) return HidePointer();
        _cursor->setPose(hit.worldPosition, fromTo(forward, hit.worldNormal));
        _cursor->setActive(isVisible);
        // Menus are in front of all panels and would otherwise hide the cursor.
        if (auto* canvas = _cursor->inChildren<Canvas>(true)) canvas->sortingOrder = hit.sortingOrder + 1;
    }
    if (!lineRenderer) return;
    lineRenderer->useWorldSpace = true;
    lineRenderer->positions = {object().position(), hit.worldPosition};
    lineRenderer->sortingOrder = hit.sortingOrder + 1;
    lineRenderer->setEnabled(isVisible);
}

bool UIPointer::isShownOn(const PointerHit& hit) const {
    bool isMasked = hit.gameObject->layerBit() & uiSystem->RayCastMaskLayer;
    return hit.distance > 0 && (!isMasked || uiSystem->ShowRaycastWhenHitMaskLayer);
}

// True for panels, and for objects with `PointerEvents` that are within `MaxDistance`.
bool UIPointer::acceptsPointer(const PointerHit& hit) {
    selectedPointerEvents = hit.gameObject->get<PointerEvents>();
    // The object's own limit takes precedence over the kind of raycaster that hit it.
    if (selectedPointerEvents) return hit.distance <= selectedPointerEvents->MaxDistance;
    const Raycaster* caster = hit.module.get();
    // An exact type comparison: a class derived from `GraphicRaycaster` doesn't count as a panel.
    return caster && typeid(*caster) == typeid(GraphicRaycaster);
}

void UIPointer::HidePointer() {
    if (_cursor) _cursor->setActive(false);
    if (!lineRenderer) return;
    bool hidesAll = HidePointerIfNoObjectsFound && !navisopen;
    lineRenderer->setEnabled(!hidesAll);
    if (hidesAll) return;
    lineRenderer->useWorldSpace = false;
    // In local space, so the line follows the hand. With the default values it is 0.5 * 0.8 = 0.4
    // m long.
    lineRenderer->positions = {Vector3(0), Vector3(0, 0, FixedPointerLength * LineDistanceModifier)};
}

// A hidden cursor stays where it was, so after the ray has left everything this still measures to
// the last place.
float UIPointer::GetCastDistance() const {
    Camera* caster = uiSystem ? uiSystem->CameraCaster() : nullptr;
    return _cursor && caster ? distance(caster->object().position(), _cursor->position()) : 0;
}
void UIPointer::SetLineRenderColor(const Color& color) {
    if (lineRenderer) lineRenderer->startColor = color;
}

}

DESCRIBE(Hestan::UIPointer, Component) {
    FIELDS(ControllerSide, AutoUpdateUITransforms, cursor, _cursor, HidePointerIfNoObjectsFound, FixedPointerLength,
           LineDistanceModifier, lineRenderer, navisopen);
}
