#pragma once

#include "engine/physics/collider.h"

namespace engine {

// Replaces a collider's material for a while. Scripts and copies of the collider get the original.
class TemporaryMaterial : public PhysicsMaterial {
public:
    explicit TemporaryMaterial(const Keep<PhysicsMaterial>& original)
        : PhysicsMaterial(original ? *original : PhysicsMaterial()), original(original) {}
    Keep<PhysicsMaterial> original; // null: the default material
};

inline Keep<PhysicsMaterial> originalMaterial(const Collider& collider) {
    auto* temporary = dynamic_cast<TemporaryMaterial*>(collider.material().get());
    return temporary ? temporary->original : collider.material();
}

}
