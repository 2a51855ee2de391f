#pragma once

#include "engine/scene/component.h"

// Accepts requests for curved panels without any effect, because all panels are flat.
class CurvedPanelHelper : public engine::Component {
public:
    void EnableAll() {}
    void DisableAll() {}
    void SetEffectActive(bool) {}
};

namespace ShaderPropertyUtil {

// Property names of shaders that move leaves and cloth in the wind.
struct Name {
    static inline const std::string Wind = "_Wind", WindEdgeFlutter = "_WindEdgeFlutter",
                                    WindEdgeFlutterFreqScale = "_WindEdgeFlutterFreqScale";
};

}
