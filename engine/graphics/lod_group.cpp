/*
 * Chooses a level of detail from the fraction of the screen's height that a group fills.
 * `recalculateBounds` stores the group's size without the object's scale, and `levelFor`
 * multiplies by the current scale before `levelAt` compares the result with the thresholds.
 */
#include "engine/graphics/lod_group.h"

#include "engine/graphics/camera.h"

namespace engine {

void LodGroup::recalculateBounds() {
    Bounds whole;
    bool any = false;
    for (const LodLevel& level : levels)
        for (const Ref<Renderer>& renderer : level.renderers) {
            if (!renderer) continue;
            Bounds one = renderer->bounds();
            // The first box replaces the default one, so that the world's origin doesn't become
            // part of the group.
            if (any) whole.include(one);
            else whole = one;
            any = true;
        }
    if (!any) return;
    Vector3 scale = object().worldScale();
    float widest = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z), 1e-6f});
    // Extents are half sizes: a largest extent of 3 at scale 2 gives a size of 3.
    size = 2 * std::max({whole.extents.x, whole.extents.y, whole.extents.z}) / widest;
    center = object().toLocal(whole.center);
}

int LodGroup::levelAt(float screenHeight) const {
    // The first match wins, so thresholds must decrease. With 0.6 and 0.3, a height of 0.4 selects
    // level 1.
    for (size_t i = 0; i < levels.size(); ++i)
        if (screenHeight >= levels[i].screenHeight) return int(i);
    return hidesWhenSmall ? -1 : int(levels.size()) - 1;
}

int LodGroup::levelFor(const Camera& camera) const {
    if (forced >= 0) return std::min(forced, int(levels.size()) - 1);
    Vector3 scale = object().worldScale();
    float height = size * std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
    if (camera.orthographic) return levelAt(height / (2 * camera.orthographicSize) * bias);
    float away = distance(object().toWorld(center), camera.object().position());
    // The divisor is the height visible at that distance: 10 m away at 60 degrees it is 11.5 m, so
    // a group of 2 m fills 0.17. The lower limit covers a camera at the centre.
    return levelAt(height / std::max(2 * away * std::tan(camera.fieldOfView * toRadians / 2), 1e-6f) * bias);
}

}

using namespace engine;
DESCRIBE(engine::LodLevel, engine::Record) {
    field<&Self::screenHeight>("screenRelativeTransitionHeight");
    FIELDS(renderers);
}
DESCRIBE(engine::LodGroup, engine::Component) {
    FIELDS(levels, size);
    field<&Self::center>("localReferencePoint");
    FIELDS(hidesWhenSmall, bias);
    method<&Self::setLevels>("SetLODs");
    method<&Self::recalculateBounds>("RecalculateBounds");
    method<&Self::force>("ForceLOD");
}
