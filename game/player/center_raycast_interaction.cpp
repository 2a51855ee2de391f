/*
 * Finds what the player aims at by casting a ray from the camera through a screen point in each
 * frame. The first cast goes to the `OnCheckRaycast` listener, whose verdict in `LastHit` and
 * `lastHasHit` decides the target; `aimAt` then reports changes and copies the target to
 * `ScreenCentre`. Two more casts with their own layer masks refill the assistant and ragdoll
 * results. The three casts share `raycastHits`, so the listener must be done with it before the
 * next one.
 */
#include "game/player/center_raycast_interaction.h"

#include "engine/ui/canvas.h"
#include "game/controls/screen_centre.h"

using namespace engine;

namespace Palmvane::Interaction {

void CenterRaycastInteraction::onCreate() {
    Instance = Ref<CenterRaycastInteraction>(this);
    // Kept so that `ResetAssistantLayerMask` can undo layers added later.
    originalAssistantLayerMask = assistantLayerMask;
}

void CenterRaycastInteraction::onDestroy() {
    // A later instance may have taken over; its registration and target must then stay.
    if (*Instance != this) return;
    Instance = Ref<CenterRaycastInteraction>();
    Hestan::ScreenCentre::lastHitObject = Ref<SceneObject>();
}

void CenterRaycastInteraction::onDisable() { // clears the target, so that nothing can be grabbed remotely
    if (world().isQuitting()) return;
    lastHasHit = false;
    aimAt(nullptr);
}

// Returns the point on the screen that the ray goes through, in pixels.
Vector2 CenterRaycastInteraction::aimPoint() const {
    if (!referenceRectTransform) return screenSize() * 0.5f;
    SceneObject& element = referenceRectTransform->object();
    Canvas* canvas = Canvas::above(element);
    bool isOverlay = canvas && canvas->mode() == CanvasMode::Overlay; // its elements have positions in pixels
    // Overlay positions are already pixels, so no camera is passed to project them.
    return screenPoint(element.position(), isOverlay ? nullptr : mainCamera.get());
}

void CenterRaycastInteraction::onFrame() {
    if (!mainCamera) mainCamera = Camera::main();
    if (!mainCamera || OnCheckRaycast.empty()) return;
    Ray ray = mainCamera->screenPointToRay({aimPoint(), 0});
    lastRayDirection = ray.direction;

    if (cast(ray, interactLayerMask)) OnCheckRaycast.raise({raycastHits, *this});
    else lastHasHit = false;
    if (lastHasHit && debugLogHitInfo && LastHit.collider) {
        SceneObject& hit = LastHit.collider->object();
        logInfo("CenterRaycastInteraction Hit:{0}, parent:{1}", hit.name(), hit.parent() ? hit.parent()->name() : "");
    }
    // A hit that the listener accepts without a collider leaves the target as it was.
    if (!lastHasHit) aimAt(nullptr);
    else if (LastHit.collider) aimAt(&LastHit.collider->object());

    // Keyed by object: if one object is hit twice, the later entry's point replaces the earlier.
    // The ragdoll list below keeps both.
    AssistantHitObject.clear();
    for (size_t i = 0, n = cast(ray, assistantLayerMask); i < n; ++i)
        if (SceneObject* hit = raycastHits[i].object())
            AssistantHitObject[Ref<SceneObject>(hit)] = raycastHits[i].point;
    RagdollHitObject.clear();
    for (size_t i = 0, n = cast(ray, ragdollLayerMask); i < n; ++i)
        if (SceneObject* hit = raycastHits[i].object()) RagdollHitObject.push_back(hit);
}

size_t CenterRaycastInteraction::cast(const Ray& ray, uint32_t layers) {
    // Restores the full size in case a listener changed it; a cast returns at most 10 hits. After
    // 3 hits, entries 3 to 9 are emptied.
    raycastHits.resize(10);
    // An empty mask skips the physics query and counts as no hits.
    size_t count = layers ? physics().rayAll(ray.origin, ray.direction, raycastHits, maxDistance, layers) : 0;
    std::fill(raycastHits.begin() + ptrdiff_t(count), raycastHits.end(), Hit()); // clears the results of earlier casts
    return count;
}

void CenterRaycastInteraction::aimAt(Object* object) {
    if (lastHitObject == object) return;
    // Copied before the events, because a listener could change `LastHit` before `OnCenterHit`
    // passes it on.
    const Hit hit = LastHit;
    Ref<SceneObject> former = lastHitObject, next(object);
    if (former) OnCenterMiss.raise(former); // raised first, so that listeners still get it from `LastHitObject`
    if (lastHitObject != former) return;    // a listener has disabled this component
    lastHitObject = next;
    Hestan::ScreenCentre::lastHitObject = next;
    if (next) OnCenterHit.raise(next, hit);
}

// The order of the result is unspecified, since it comes from a hash map.
std::vector<Ref<SceneObject>> CenterRaycastInteraction::GetAssistantHitObjects() const {
    std::vector<Ref<SceneObject>> objects;
    for (auto& [object, point] : AssistantHitObject) objects.push_back(object);
    return objects;
}

// Empty if the latest assistant cast didn't hit the object.
std::optional<Vector3> CenterRaycastInteraction::GetAssistantHitPoint(Object* object) const {
    auto found = AssistantHitObject.find(Ref<SceneObject>(object));
    return found == AssistantHitObject.end() ? std::nullopt : std::optional(found->second);
}

}

DESCRIBE(Palmvane::Interaction::CenterRaycastInteraction, engine::Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(raycastHits, interactLayerMask, assistantLayerMask, ragdollLayerMask, lastRayDirection, maxDistance,
           debugDrawRay, debugLogHitInfo, debugUseBtn, debugStopUseBtn);
    EVENTS(OnCenterHit, OnCenterMiss, OnCheckRaycast);
    FIELDS(LastHit, lastHasHit, AssistantHitObject, RagdollHitObject, referenceRectTransform);
    PROPERTIES(LastHitObject);
    METHODS(SetAssistantLayerMask, AddAssistantLayers, ResetAssistantLayerMask, GetAssistantHitObjects,
            GetAssistantHitPoint);
}
