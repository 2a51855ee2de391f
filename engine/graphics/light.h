#pragma once

#include "engine/graphics/texture.h"
#include "engine/scene/object.h"

namespace engine {

enum class LightType { Spot, Directional, Point };
enum class LightShadows { None, Hard, Soft };

// Shines along its object's forward axis. Each pixel is lit by the main directional light and by a limited number of
// others, the strongest first.
class Light : public Component {
public:
    LightType type = LightType::Point;
    Color color{1, 1, 1, 1};
    float intensity = 1;
    float range = 10;                             // metres, for point and spot lights
    float spotAngle = 30, innerSpotAngle = 21.8f; // degrees across the whole cone
    // Only the brightest directional light with shadows casts them.
    LightShadows shadows = LightShadows::None;
    float shadowStrength = 1;
    float shadowBias = 0.05f, shadowNormalBias = 0.4f; // no effect; accepted for existing content
    uint32_t cullingMask = ~0u;
    uint32_t renderingLayers = ~0u;
};

// Ambient light, reflections and fog of a world. Only the first active one is used.
class Surroundings : public Component {
public:
    // Colours of the light from above (sky), from the sides (horizon) and from below (ground).
    Color sky{0.76f, 0.79f, 0.82f, 1}, horizon{0.72f, 0.71f, 0.69f, 1}, ground{0.62f, 0.59f, 0.55f, 1};
    float ambientIntensity = 1, reflectionIntensity = 1;
    Keep<CubeMap> reflections; // null: reflects `sky`, `horizon` and `ground`
    bool fog = false;
    Color fogColor{0.5f, 0.5f, 0.5f, 1};
    float fogStart = 10, fogEnd = 100;
    float exposure = 1;

    static Surroundings& current(); // the active one, or the defaults of a bright room
};

// Captures its surroundings once, for reflections on smooth surfaces.
class ReflectionProbe : public Component {
public:
    int resolution = 64;
    uint32_t cullingMask = ~0u;
    void onBeforeRender() override;

private:
    void capture(int face);
    Keep<CubeMap> captured;
    int nextFace = 0; // one per frame, because all six would delay the frame in which players enter a room
};

}
