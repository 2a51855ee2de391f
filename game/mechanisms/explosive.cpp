/*
 * Turns one call of DoExplosion into a short sequence on a new object. The settings are copied to
 * that object first, so the sequence no longer needs the explosive. It deals damage at once,
 * pushes bodies after the next physics step, then waits before it destroys itself.
 */
#include "game/mechanisms/explosive.h"

#include "engine/physics/physics.h"
#include "game/mechanisms/damageable.h"

using namespace engine;

namespace Hestan {

// Runs the explosion on an object of its own, because the explosive is often destroyed in the same frame.
class Blast : public Component {
public:
    Ref<SceneObject> source;
    float radius = 0, damage = 0, force = 0, upwards = 0;
    void goOff() { start(run()); }

private:
    std::vector<Ref<Collider>> near() const {
        std::vector<Ref<Collider>> found(256);
        // A full buffer may mean that hits were cut off, so even exactly 256 hits cause another
        // query with 512 places.
        for (;; found.resize(found.size() * 2)) {
            size_t count = physics().overlapSphere(object().position(), radius, found);
            if (count == found.size()) continue;
            found.resize(count);
            return found;
        }
    }
    void hurt() {
        Vector3 centre = object().position();
        for (auto& hit : near()) {
            auto* victim = hit ? hit->object().get<Damageable>() : nullptr;
            if (!victim) continue;
            if (hit->object().get<Explosive>()) {
                // Damaging another explosive at once could set it off inside this loop, and that
                // one the next. The routine belongs to this object, whose final wait of 0.5
                // seconds outlasts the delay of 0.1.
                start(dealDamageLater(victim));
                continue;
            }
            Vector3 point = hit->closestPoint(centre);
            victim->DealDamage(damage, &point, nullptr, true, source, &hit->object());
        }
    }
    Routine dealDamageLater(Ref<Damageable> victim) {
        co_await seconds(0.1);
        // The victim may have been destroyed during the wait, so the reference is tested again.
        if (victim) victim->DealDamage(damage);
    }
    void push() {
        for (auto& hit : near())
            if (auto* body = hit ? hit->object().get<Body>() : nullptr)
                body->addExplosionForce(force, object().position(), radius, upwards);
    }
    Routine run() {
        if (damage > 0) hurt();
        co_await physicsStep();
        // Queries the surroundings anew, so bodies that appeared when something broke are pushed
        // too.
        push();
        co_await seconds(0.5); // time for nearby explosives to explode
        object().destroy();
    }
};

void Explosive::DoExplosion() {
    SceneObject& explosion = world().create("Explosion");
    explosion.setPosition(object().position());
    // The fields must be set before goOff, because the routine reads them from its start.
    auto& blast = explosion.add<Blast>();
    blast.source = object();
    blast.radius = ExplosionRadius;
    blast.damage = ExplosionDamage;
    blast.force = ExplosionForce;
    blast.upwards = ExplosiveUpwardsModifier;
    blast.goOff();
}

}

using namespace Hestan;
DESCRIBE(Hestan::Blast, Component) {}
DESCRIBE(Hestan::Explosive, Component) {
    FIELDS(ExplosionRadius, ExplosionDamage, ExplosionForce, ExplosiveUpwardsModifier, ShowExplosionRadius);
    METHODS(DoExplosion);
}
