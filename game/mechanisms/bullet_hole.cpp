/*
 * Sizes and times a hit effect, and hands its decal over to the object that was hit. Once attached
 * there, the decal no longer depends on the puff and is removed by its own timer.
 */
#include "game/mechanisms/bullet_hole.h"

#include "engine/audio/source.h"

using namespace engine;

namespace Hestan {

void BulletHole::onStart() {
    object().setLocalScale(Vector3(chance().range(0.75f, 1.5f)));
    if (BulletHoleDecal && RandomYRotation) {
        Vector3 angles = BulletHoleDecal->localEulerAngles();
        BulletHoleDecal->setLocalEulerAngles({angles.x, angles.y, chance().range(0.0f, 90.0f)});
    }
    // In slow motion the sound slows down too: a clock scale of 0.5 halves the pitch.
    if (auto* source = object().get<AudioSource>()) source->pitch = world().clock.scale;
    callAfter(DestroyTime, [this] { DestroySelf(); });
}

void BulletHole::TryAttachTo(Collider* col) {
    if (!BulletHoleDecal || !col) return;
    SceneObject& hit = col->object();
    const Vector3& scale = hit.localScale();
    // The decal doesn't follow a non-uniformly scaled object, because it would shear when the object turns.
    bool isUniform = scale.x == scale.y && scale.x == scale.z;
    if (isUniform) BulletHoleDecal->setParent(&hit);
    // A static object can't move away from a decal that doesn't follow it, so the decal may stay
    // for the full time there.
    BulletHoleDecal->destroyAfter(isUniform || hit.isStatic ? DestroyTime : 0.1f);
}

void BulletHole::DestroySelf() {
    object().setParent(nullptr);
    object().destroy();
}

}

using namespace Hestan;
DESCRIBE(Hestan::BulletHole, Component) { FIELDS(BulletHoleDecal, RandomYRotation, DestroyTime); }
