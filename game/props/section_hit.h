#pragma once

#include "engine/graphics/decal.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"

// A point on a surface where a decal will be placed.
struct SectionHit {
    engine::Vector3 point{0};
    engine::Quaternion rotation = engine::noRotation;
    engine::Ref<engine::SceneObject> transform; // the surface's object
    float angle = 0;                            // the prop's rotation about z, degrees

    SectionHit() = default;
    SectionHit(const engine::Vector3& point, const engine::Quaternion& rotation,
               engine::Ref<engine::SceneObject> transform, float angle)
        : point(point), rotation(rotation), transform(transform), angle(angle) {}
};

// Functions shared by all components that leave decals.
namespace marks {

using List = std::vector<engine::Ref<engine::SceneObject>>; // oldest first

bool acceptsDecals(const engine::SceneObject& surface); // false for a patient in a block of ice, or one who has left
engine::Quaternion rotationInto(const engine::Vector3& normal); // rotation whose forward axis points into the surface
std::vector<engine::Hit> hitsAlong(const engine::Vector3& from, const engine::Vector3& direction, float length,
                                   uint32_t layers); // nearest first
engine::Vector3 centreOf(const engine::SceneObject& prop, const engine::Collider* collider);
void removeDestroyed(List& list);

struct Stamp {
    engine::Template& decal;
    const SectionHit& where;
    float angleOffset = 0; // degrees subtracted from the hit's angle; 0: the rotation is not changed
    bool isShown = true;
    const uint32_t* layers = nullptr; // null: the decal keeps its own layers
    float depth = 0;                  // metres; 0: the decal keeps its own depth
    engine::SceneObject& put() const;
};

}
