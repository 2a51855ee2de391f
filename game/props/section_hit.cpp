/*
 * Finds surfaces along a ray, works out how a decal lies on them and places it. A `SectionHit`
 * carries the point, rotation and surface to `Stamp::put`, which creates the decal there and
 * attaches it to the surface. The lists of placed decals belong to the callers, who pass them to
 * `removeDestroyed`.
 */
#include "game/props/section_hit.h"

#include "engine/graphics/renderer.h"
#include "game/base/layers.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/game_data_controller.h"
#include "game/render/decal_projector_helper.h"

#include <algorithm>

using namespace engine;

namespace marks {

// Judges each surface on the ragdoll layer by the current patient, without checking whose part it
// is.
bool acceptsDecals(const SceneObject& surface) {
    if (surface.layer() != layers::ragdoll) return true;
    SceneObject* patient = GameDataController::Instance().GetNpc();
    auto* bridge = patient ? patient->get<ExtensionsBehaviourTree>() : nullptr;
    return bridge && !bridge->NpcIsFrozen();
}

Quaternion rotationInto(const Vector3& normal) {
    // On a floor or ceiling the view direction is parallel to `up`, which would leave the roll
    // undefined, so `forward` replaces it.
    return lookRotation(-normal, std::abs(normal.y) > 0.999f ? forward : up);
}

std::vector<Hit> hitsAlong(const Vector3& from, const Vector3& direction, float length, uint32_t layers) {
    std::vector<Hit> hits(64);
    // Cuts the buffer to the number of hits found, at most 64, so that no empty entries get
    // sorted.
    hits.resize(physics().rayAll(from, direction, hits, length, layers));
    std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) { return a.distance < b.distance; });
    return hits;
}

Vector3 centreOf(const SceneObject& prop, const Collider* collider) {
    if (collider) return collider->bounds().center;
    auto* renderer = prop.inChildren<Renderer>();
    return renderer ? renderer->bounds().center : prop.position();
}

void removeDestroyed(List& list) {
    // Also drops decals whose destruction is still pending; the others keep their order, oldest
    // first.
    std::erase_if(list, [](auto& decal) { return !decal || decal->isBeingDestroyed(); });
}

SceneObject& Stamp::put() const {
    Pose pose{where.point, where.rotation};
    SceneObject& object = decal.instantiate(World::current(), nullptr, &pose);
    if (auto* projector = object.get<DecalProjector>()) {
        if (layers) projector->renderingLayers = *layers;
        if (depth > 0) projector->size.z = depth;
    }
    if (auto* helper = object.get<DecalProjectorHelper>()) helper->fadeMode = FadeMode::Linear;
    if (angleOffset != 0) {
        Vector3 angles = object.eulerAngles();
        // Replaces only z: an angle of 30 with an offset of 10 gives 20.
        object.setEulerAngles({angles.x, angles.y, where.angle - angleOffset});
    }
    object.setParent(where.transform);
    object.setActive(isShown);
    return object;
}

}

DESCRIBE(SectionHit, Record) {
    FIELDS(point, rotation, transform, angle);
    constructor<const Vector3&, const Quaternion&, Ref<SceneObject>, float>();
}
