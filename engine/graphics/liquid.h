#pragma once

#include "engine/graphics/pipeline.h"

namespace engine {

// The tilt of a liquid's surface after its container was moved or turned. `lean` is for the material's properties
// "_WobbleX" and "_WobbleZ".
struct Slosh {
    float maxWobble = 0.03f; // maximum tilt that one frame adds
    float speed = 1;         // oscillations per second
    float recovery = 1;      // fraction of the tilt that is lost per second
    Vector2 lean{0}, amplitude{0};
    float time = 0.5f;

    void advance(const SceneObject& container, float seconds);
    bool isCalm() const { return std::max(std::abs(amplitude.x), std::abs(amplitude.y)) < 1e-5f; }

private:
    Vector3 lastPosition{0}, lastAngles{0};
    bool knowsContainer = false;
};

// Fills the mesh of its object up to `level`; the surface stays horizontal however the object is held. The mesh's
// material must have the shader "Liquid".
class Liquid : public Component, public DrawSource {
public:
    float level = 1; // 0 to 1 of the mesh's current height in the world
    Slosh slosh;

    void onEnable() override;
    void onDisable() override;
    void onBeforeRender() override;
    void draw(Camera& camera, DrawList& list) override;

private:
    bool measure(); // updates `lowest` and `highest`; false if mesh and transform are unchanged
    void cutSurface(float height);
    Keep<Mesh> surface; // cross-section of the mesh at its level, in world space
    Ref<MeshRenderer> renderer;
    Ref<Mesh> measured;
    uint32_t transformVersion = 0;
    float shownLevel = -1;
    float lowest = 0, highest = 0; // height above the container's origin, in world space
};

}
