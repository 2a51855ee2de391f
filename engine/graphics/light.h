#pragma once

#include "engine/graphics/texture.h"
#include "engine/scene/object.h"

namespace engine {

enum class LightType { Spot, Directional, Point };
enum class LightShadows { None, Hard, Soft };

// Shines along its object's forward axis. On each pixel the main directional light counts, and the strongest others.
class Light : public Component {
public:
    LightType type = LightType::Point;
    Color color{1, 1, 1, 1};
    float intensity = 1;
    float range = 10;                             // metres, where a point or spot light ends
    float spotAngle = 30, innerSpotAngle = 21.8f; // degrees, whole cone
    LightShadows shadows = LightShadows::None;    // the brightest directional light with shadows throws them
    float shadowStrength = 1, shadowBias = 0.05f, shadowNormalBias = 0.4f;
    uint32_t cullingMask = ~0u;
    uint32_t renderingLayers = ~0u;
};

// The light that comes from everywhere, and what lies behind all things. The first active one of a world counts.
class Surroundings : public Component {
public:
    Color sky{0.76f, 0.79f, 0.82f, 1}, horizon{0.72f, 0.71f, 0.69f, 1}, ground{0.62f, 0.59f, 0.55f, 1}; // a light room
    float ambientIntensity = 1, reflectionIntensity = 1;
    Keep<CubeMap> reflections; // none: made of the three colours
    bool fog = false;
    Color fogColor{0.5f, 0.5f, 0.5f, 1};
    float fogStart = 10, fogEnd = 100;
    float exposure = 1;

    static Surroundings& current(); // where a world has none: a light room
};

// Takes a picture of what stands around it before the world is first drawn, for smooth things to mirror.
class ReflectionProbe : public Component {
public:
    int resolution = 64;
    uint32_t cullingMask = ~0u;
    void onBeforeRender() override;
    Keep<CubeMap> capture() const; // none without a GPU

private:
    bool isDone = false;
};

}
