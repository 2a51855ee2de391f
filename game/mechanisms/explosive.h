#pragma once

#include "engine/scene/world.h"

namespace Hestan {

class Damageable;

// Damages nearby objects and pushes them away. Other explosives among them explode a little later.
class Explosive : public engine::Component {
public:
    float ExplosionRadius = 5; // metres
    float ExplosionDamage = 0;
    float ExplosionForce = 500; // newtons, applied for one physics step
    float ExplosiveUpwardsModifier = 3;
    bool ShowExplosionRadius = false; // unused, kept for existing content
    virtual void DoExplosion();
};

}
