#pragma once

#include "engine/physics/collider.h"

namespace Hestan {

// What a hit leaves: a puff that is soon over, and a mark that goes with the thing that was hit.
class BulletHole : public engine::Component {
public:
    engine::Ref<engine::SceneObject> BulletHoleDecal; // the mark
    bool RandomYRotation = true;                      // of the mark, about where it looks
    float DestroyTime = 10;                           // seconds that both last

    void TryAttachTo(engine::Collider* col);
    void DestroySelf();
    void onStart() override;
};

}
