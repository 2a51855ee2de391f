#pragma once

#include "game/gestica/config.h"

namespace Gestica::Core {

// Settings for the return of a hand to its rest pose, which can be applied to any config.
class PositionRestorePreset : public engine::Asset {
public:
    bool enableRestore = true;
    float restoreDuration = 0.5f; // seconds
    Curve restoreCurve = Curve::easeInOut(0, 0, 1, 1);
    std::string presetName = "Default Restore", description = "默认的位置恢复设置";

    void ApplyTo(FirstPersonAnimationConfig* config) const;
    // Only logs a hint, because punch settings have no fields for the return.
    void ApplyTo(const PunchAnimationSettings* settings) const;

    static engine::Keep<PositionRestorePreset> CreateDefault();
    static engine::Keep<PositionRestorePreset> CreateFast();
    static engine::Keep<PositionRestorePreset> CreateSlow();
    static engine::Keep<PositionRestorePreset> CreateBounce();
    static engine::Keep<PositionRestorePreset> CreateElastic();
    static engine::Keep<PositionRestorePreset> CreateDisabled();
};

}
