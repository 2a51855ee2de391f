#pragma once

#include "engine/scene/component.h"

// Panels are flat: those who ask for curved ones are heard, and nothing changes.
class CurvedPanelHelper : public engine::Component {
public:
    void EnableAll() {}
    void DisableAll() {}
    void SetEffectActive(bool) {}
};

namespace ShaderPropertyUtil {

// Of shaders whose leaves and cloths move in the wind.
struct Name {
    static inline const std::string Wind = "_Wind", WindEdgeFlutter = "_WindEdgeFlutter",
                                    WindEdgeFlutterFreqScale = "_WindEdgeFlutterFreqScale";
};

}
