#pragma once

#include "engine/physics/collider.h"

namespace Hestan {

// The effect of a hit: a short puff, and a decal that stays on the object that was hit.
class BulletHole : public engine::Component {
public:
    engine::Ref<engine::SceneObject> BulletHoleDecal;
    bool RandomYRotation = true; // rotates the decal randomly about its normal
    float DestroyTime = 10;      // seconds until puff and decal are destroyed

    void TryAttachTo(engine::Collider* col);
    void DestroySelf();
    void onStart() override;
};

}
