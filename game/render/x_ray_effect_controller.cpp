#include "engine/graphics/material.h"
#include "engine/scene/world.h"

using namespace engine;

// While enabled, shows the objects that are visible only in x-rays.
class XRayEffectController : public Component {
public:
    void onEnable() override { Shader::setGlobalKeyword("USE_XRAY", true); }
    void onDisable() override { Shader::setGlobalKeyword("USE_XRAY", false); }
};
DESCRIBE(XRayEffectController, Component) {}
