#pragma once

#include "engine/scene/world.h"

namespace Hestan {

class Damageable;

// Hurts and pushes away what is near; other explosives among it go off a little later.
class Explosive : public engine::Component {
public:
    float ExplosionRadius = 5; // metres
    float ExplosionDamage = 0;
    float ExplosionForce = 500; // newtons, in one physics step
    float ExplosiveUpwardsModifier = 3;
    bool ShowExplosionRadius = false; // kept for content
    virtual void DoExplosion();
};

}
