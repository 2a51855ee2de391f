#include "engine/graphics/light.h"

#include "engine/scene/world.h"

namespace engine {
static PerWorld<Keep<Surroundings>> surroundings;
Surroundings& Surroundings::current() {
    if (!*surroundings) *surroundings = make<Surroundings>();
    return **surroundings;
}
void Surroundings::use(Surroundings& now) { *surroundings = &now; }
}

using namespace engine;
DESCRIBE_ENUM(engine::LightType, Spot, Directional, Point);
DESCRIBE_ENUM(engine::LightShadows, None, Hard, Soft);
DESCRIBE(engine::Light, engine::Component) {
    field<&Self::type>("type");
    field<&Self::color>("color");
    field<&Self::intensity>("intensity");
    field<&Self::range>("range");
    field<&Self::spotAngle>("spotAngle");
    field<&Self::innerSpotAngle>("innerSpotAngle");
    field<&Self::shadows>("shadows");
    field<&Self::shadowStrength>("shadowStrength");
    field<&Self::shadowBias>("shadowBias");
    field<&Self::shadowNormalBias>("shadowNormalBias");
    field<&Self::cullingMask>("cullingMask");
    field<&Self::renderingLayers>("renderingLayerMask");
}
DESCRIBE(engine::Surroundings, engine::Asset) {
    field<&Self::sky>("sky");
    field<&Self::horizon>("horizon");
    field<&Self::ground>("ground");
    field<&Self::ambientIntensity>("ambientIntensity");
    field<&Self::reflectionIntensity>("reflectionIntensity");
    field<&Self::reflections>("reflections");
    field<&Self::fog>("fog");
    field<&Self::fogColor>("fogColor");
    field<&Self::fogStart>("fogStart");
    field<&Self::fogEnd>("fogEnd");
    field<&Self::exposure>("exposure");
    property<&Self::current>("current");
    method<&Self::use>("Use");
}
