#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

// How a liquid leans after its container was moved or turned. Whoever shows one writes `lean` to "_WobbleX" and
// "_WobbleZ".
struct Slosh {
    float most = 0.03f; // that one frame adds
    float speed = 1;    // back and forth, times a second
    float recovery = 1; // how fast it comes to rest, share a second
    Vector2 lean{0}, amplitude{0};
    float time = 0.5f;

    void advance(const SceneObject& container, float seconds);
    bool isCalm() const { return std::max(std::abs(amplitude.x), std::abs(amplitude.y)) < 1e-5f; }

private:
    Vector3 lastPosition{0}, lastAngles{0};
    bool knowsContainer = false;
};

// Fills the mesh beside it, whose material has the shader "Liquid", up to a level that stays flat however it is held.
class Liquid : public Component {
public:
    float level = 1; // 0 to 1 of the height that it has just now
    Slosh slosh;

    void onEnable() override;
    void onBeforeRender() override;

private:
    bool measure(); // whether it has another form or stands elsewhere
    Ref<MeshRenderer> renderer;
    Ref<Mesh> measured;
    uint32_t placeVersion = 0;
    float shownLevel = -1;
    float lowest = 0, highest = 0; // in the world, from the container's origin
};

}
