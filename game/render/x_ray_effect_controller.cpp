#include "engine/graphics/material.h"
#include "engine/scene/world.h"

using namespace engine;

// While it is enabled, what only x-rays show is seen.
class XRayEffectController : public Component {
public:
    void onEnable() override { Shader::setGlobalKeyword("USE_XRAY", true); }
    void onDisable() override { Shader::setGlobalKeyword("USE_XRAY", false); }
};
DESCRIBE(XRayEffectController, Component) {}
