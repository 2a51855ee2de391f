/*
 * Turns a held tool's ray into healing strokes for the sculpting thread. Grab events set grabing
 * and the hand, while the trigger methods set useing; onFrame needs both before it counts time.
 * When the interval is over, CheckRay casts from vertex, has GetSculptingInputFromRay build a
 * stroke from the hit, and queues it.
 */
#include "game/sculpt/ragdoll_sculpting_raycaster.h"

#include "engine/graphics/skin_point.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/sculpt/model_binding_helper.h"

using namespace engine;

static constexpr float rayInterval = 1; // seconds between two rays

// Without a Grabbable no handler is added, so grabing stays false and onFrame casts no rays.
void RagdollSculptingRaycaster::onStart() {
    grabbable = object().get<Hestan::Grabbable>();
    if (!grabbable) return;
    grabbable->OnGrabEvent.add(*this, &RagdollSculptingRaycaster::OnGrab);
    grabbable->OnReleaseEvent.add(*this, &RagdollSculptingRaycaster::OnRelease);
}

void RagdollSculptingRaycaster::OnGrab(Hestan::Grabber* grabber) {
    grabing = true;
    // A null grabber counts as the left hand.
    handside = grabber && grabber->HandSide == Hestan::ControllerHand::Right ? 1 : 2;
}

void RagdollSculptingRaycaster::OnRelease() {
    ray_time = 0;
    grabing = false;
}

void RagdollSculptingRaycaster::CheckTriggerState() {
    const Hestan::InputBridge& input = Hestan::InputBridge::Instance();
    // Before the first grab handside is 0 and useing stays as it is. Afterwards a trigger at 0.95
    // counts as pressed and one at 0.85 does not.
    if (handside) useing = (handside == 1 ? input.RightTrigger : input.LeftTrigger) >= 0.9f;
}

void RagdollSculptingRaycaster::onFrame() {
    // A pause in use keeps ray_time: after 0.6 seconds of use and a break, 0.4 more bring the next
    // ray. Only a release or a ray resets it.
    if (!grabing || !useing) return;
    ray_time += world().clock.frameTime;
    if (ray_time < rayInterval) return;
    ray_time = 0;
    CheckRay();
}

void RagdollSculptingRaycaster::CheckRay() {
    if (!vertex) return;
    if (auto stroke = GetSculptingInputFromRay({vertex->position(), vertex->forward()}))
        Plastrel_Thread::enqueueHealing(*stroke);
}

// Returns null if the ray hits nothing, or if the object hit has no binding helper with a model;
// CheckRay then queues nothing.
Keep<SculptingInputData> RagdollSculptingRaycaster::GetSculptingInputFromRay(Ray ray) {
    Hit hit = physics().ray(ray.origin, ray.direction, defaultRange, uint32_t(ragdollLayer));
    auto* binding = hit ? hit.object()->get<Plastrel_ModelBindingHelper>() : nullptr;
    if (!binding || !binding->model) return nullptr;
    Plastrel_Model& model = *binding->model;
    auto stroke = make<SculptingInputData>();
    stroke->worldPoint = hit.point;
    stroke->normalVector = hit.normal;
    if (model.skinnedMeshRenderer) // the ray hits a collider of the limb, but the skin lies around it
        if (SkinPoint place =
                nearestSkinPoint(*model.skinnedMeshRenderer, *hit.object(), hit.object()->toLocal(hit.point));
            place.triangle >= 0)
            stroke->worldPoint = place.point;
    stroke->modelInput = model;
    stroke->radius = defaultRadius;
    stroke->intensity = defaultIntensity;
    stroke->modelTransformData = TransformModelData::of(model.object());
    stroke->addParams->brushState = brushState;
    stroke->addParams->smoothingType = smoothingType;
    stroke->takePose();
    return stroke;
}

DESCRIBE(RagdollSculptingRaycaster, Component) {
    FIELDS(ragdollLayer, defaultRadius, defaultIntensity, defaultRange, vertex, brushState, smoothingType);
    readOnly<&Self::grabing>("grabing");
    FIELDS(useing);
    METHODS(OnTriggerDown, OnTriggerUp, CheckTriggerState, CheckRay);
}
