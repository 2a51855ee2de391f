#pragma once

#include "engine/graphics/decal.h"
#include "engine/physics/physics.h"
#include "engine/scene/template.h"

// A place on a surface that waits for its mark.
struct SectionHit {
    engine::Vector3 point{0};
    engine::Quaternion rotation = engine::noRotation;
    engine::Ref<engine::SceneObject> transform; // what was hit
    float angle = 0;                            // degrees

    SectionHit() = default;
    SectionHit(const engine::Vector3& point, const engine::Quaternion& rotation,
               engine::Ref<engine::SceneObject> transform, float angle)
        : point(point), rotation(rotation), transform(transform), angle(angle) {}
};

// What all that leaves marks has in common.
namespace marks {

using List = std::vector<engine::Ref<engine::SceneObject>>; // the oldest first

bool canTake(const engine::SceneObject& surface);       // the patient takes none while it is frozen, or not there
engine::Quaternion into(const engine::Vector3& normal); // looks into the surface that has it
std::vector<engine::Hit> hitsAlong(const engine::Vector3& from, const engine::Vector3& direction, float length,
                                   uint32_t layers); // the nearest first
engine::Vector3 middleOf(const engine::SceneObject& prop, const engine::Collider* collider);
void dropGone(List& list);

struct Stamp {
    engine::Template& decal;
    const SectionHit& where;
    float turnedBack = 0; // degrees taken from the angle; 0: it stays as it is
    bool isShown = true;
    const uint32_t* layers = nullptr; // none: the decal's own
    float depth = 0;                  // metres; 0: the decal's own
    engine::SceneObject& put() const;
};

}
