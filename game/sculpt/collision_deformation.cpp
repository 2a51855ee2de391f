/*
 * Turns blows into bruises on the sculpted model and into loosened ragdoll muscles. Blows arrive
 * through the callback of the HitCollisionReaction, which passes them to Hit, or directly through
 * ApplyForceToModel. Both paths first store the collider, ray and force in fields, because bruise
 * and loosen read them from there. Hit bruises only while the ragdoll is active, but loosens the
 * muscle either way.
 */
#include "game/sculpt/collision_deformation.h"

#include "engine/graphics/skin_point.h"

using namespace engine;

void Plastrel_CollisionDeformation::onStart() {
    if (!plastrel_Realtime) plastrel_Realtime = *Plastrel_Realtime::instance;
    auto reactions = object().all<HitCollisionReaction>();
    // A hand has two reactions: the first one is for all touches, the second one for blows.
    hitCollisionReaction = reactions.empty() ? nullptr : reactions.back();
    if (hitCollisionReaction)
        hitCollisionReaction->onHitReactionCallback.add(*this, &Plastrel_CollisionDeformation::OnHitReactionCallback);
    // A configuration that was set beforehand takes precedence over the shared one.
    if (!config)
        config = content().resource<PlastrelCollisionDeformationConfig>("Config/PlastrelCollisionDeformationConfig");
    // The component keeps running without a configuration: bruise and loosen then do nothing for a
    // blow, while mere touches still reach the muscle.
    if (!config)
        logError("未能加载默认的碰撞变形配置，请确保目录下有 Config/PlastrelCollisionDeformationConfig 文件。");
}

void Plastrel_CollisionDeformation::OnHitReactionCallback(float force, Collider* struck, Vector3 start, Vector3 dir,
                                                          bool isHit) {
    col = struck;
    rayStart = start, rayDir = dir;
    hitForce = force;
    onHit = isHit;
    if (isHit) return Hit();
    // A touch pushes the muscle with the full force but passes 0 where loosen passes its
    // loosening, and leaves no bruise.
    auto* muscle = struck ? struck->object().get<MuscleCollisionBroadcaster>() : nullptr;
    if (muscle) muscle->Hit(0, dir * force, start, false, false, false);
}

// Bruises the skin at the point nearest to the blow. The blow hits a collider of the limb, but the skin lies around the
// colliders and lags behind them.
void Plastrel_CollisionDeformation::bruise(Plastrel_ModelBindingHelper& binding, SceneObject& limb, bool evenIfLimp) {
    // The start of the ray remains the place of the bruise if no skin point is found below.
    hitPos = rayStart, hitNormal = rayDir;
    if (!config) return;
    // With the default values, force 6 gives radius 0.06 and strength 0.03. Force 20 would give
    // radius 0.2, which is cut to 0.1.
    radius = std::min(config->maxRadius, config->sculptingRadiusScale * hitForce);
    indentity = std::min(config->sculptingIndentity * hitForce, config->maxIndentity);
    Plastrel_Model* model = binding.modelObject ? binding.modelObject->get<Plastrel_Model>() : nullptr;
    if (!plastrel_Realtime) plastrel_Realtime = *Plastrel_Realtime::instance; // a scene may create it later
    if (!model || !plastrel_Realtime) return;
    auto* muscle = limb.get<MuscleCollisionBroadcaster>();
    // A limb without a muscle or ragdoll counts as limp.
    bool isActive = muscle && muscle->ragdoll() && muscle->ragdoll()->mode() == RagdollController::Mode::Active;
    if (!isActive && !evenIfLimp) return;
    if (SkinnedMeshRenderer* skin = model->skinnedMeshRenderer) {
        SkinPoint place = nearestSkinPoint(*skin, limb, limb.toLocal(rayStart));
        if (place.triangle >= 0) hitPos = place.point;
    }
    plastrel_Realtime->Kdt_OnCustomHitSculpting(model, hitPos, hitNormal, config->raiseBrush, radius, indentity, false);
}

// Only the loosening is limited, not the push. With the default values, force 1.5 loosens by 0.75,
// and force 3 by 1 instead of 1.5.
void Plastrel_CollisionDeformation::loosen(MuscleCollisionBroadcaster& muscle, bool forcedHit) {
    if (config)
        muscle.Hit(std::clamp(hitForce * config->unPinScale, 0.0f, config->maxUnpin), rayDir * hitForce, rayStart,
                   false, true, forcedHit);
}

void Plastrel_CollisionDeformation::Hit() {
    // Clears the flag at once, so that another call of Hit doesn't apply the same blow twice.
    if (!std::exchange(onHit, false) || !col) return;
    auto* muscle = col->object().get<MuscleCollisionBroadcaster>();
    if (!muscle) return;
    if (auto* binding = muscle->object().inParents<Plastrel_ModelBindingHelper>()) {
        // A muscle on the binding's object is loosened in place of the struck one. The bruise
        // still goes to the limb that was struck.
        if (auto* other = binding->object().get<MuscleCollisionBroadcaster>()) muscle = other;
        bruise(*binding, col->object(), false);
    } else {
        logInfo("hit collider: {0} Can not find bindingHelper", col->object().name());
    }
    loosen(*muscle, false);
}

// Unlike Hit, this looks for the binding on `obj` itself and not in its parents. Without a
// collider or a muscle on `obj`, nothing is bruised or loosened; without a binding, only the
// bruise is left out.
void Plastrel_CollisionDeformation::ApplyForceToModel(float force, Vector3 start, Vector3 direction, SceneObject* obj) {
    if (!obj) return logError("Object parameter is null. Ensure a valid object is passed.");
    col = obj->get<Collider>();
    if (!col) return logError("Collider not found on the provided object.");
    rayStart = start, rayDir = direction;
    hitForce = force;
    auto* muscle = obj->get<MuscleCollisionBroadcaster>();
    if (!muscle) return;
    if (auto* binding = obj->get<Plastrel_ModelBindingHelper>()) bruise(*binding, *obj, true);
    else logInfo("Can not find bindingHelper");
    loosen(*muscle, true);
}

DESCRIBE(PlastrelCollisionDeformationConfig, Asset) {
    FIELDS(maxDistance, sculptingRadiusScale, sculptingIndentity, raiseBrush, maxRadius, maxIndentity, unPinScale,
           maxUnpin);
}
DESCRIBE(Plastrel_CollisionDeformation, Component) {
    FIELDS(plastrel_Realtime, hitCollisionReaction, config, hitForce);
    readOnly<&Self::hitPos>("hitPos");
    METHODS(ApplyForceToModel, OnHitReactionCallback);
}
