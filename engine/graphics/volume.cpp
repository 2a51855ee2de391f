/*
 * Finds a profile's effect by its class, and describes the volume classes and their fields by name
 * for reflection.
 */
#include "engine/graphics/volume.h"

namespace engine {
VolumeEffect* VolumeProfile::find(const Class& type) const {
    // Empty entries are skipped, the first of several matches wins, and an effect whose `active`
    // is false is returned too.
    for (auto& effect : effects)
        if (effect && &classOf(*effect) == &type) return effect;
    return nullptr;
}
}

using namespace engine;
DESCRIBE(engine::VolumeEffect, engine::Asset) { field<&Self::active>("active"); }
DESCRIBE(engine::Vignette, engine::VolumeEffect) { FIELDS(color, intensity, smoothness); }
DESCRIBE(engine::ColorAdjustments, engine::VolumeEffect) {
    // The string differs from the member's name, so `FIELDS` can't list it.
    field<&Self::exposure>("postExposure");
    FIELDS(saturation, contrast);
    field<&Self::filter>("colorFilter");
}
DESCRIBE(engine::VolumeProfile, engine::Asset) { field<&Self::effects>("components"); }
DESCRIBE(engine::Volume, engine::Component) { FIELDS(profile, weight, priority); }
