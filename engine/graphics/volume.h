#pragma once

#include "engine/graphics/texture.h"
#include "engine/scene/object.h"

namespace engine {

// An effect on the finished picture.
class VolumeEffect : public Asset {
public:
    bool active = true;
};
class Vignette : public VolumeEffect { // darker corners
public:
    Color color{0, 0, 0, 1};
    float intensity = 0; // 0 to 1
    float smoothness = 0.2f;
};
class ColorAdjustments : public VolumeEffect {
public:
    float exposure = 0;                 // in stops: 1 doubles the brightness
    float saturation = 0, contrast = 0; // -100 to 100
    Color filter{1, 1, 1, 1};
};

class VolumeProfile : public Asset {
public:
    std::vector<Keep<VolumeEffect>> effects;
    VolumeEffect* find(const Class& type) const; // of exactly this type
    template <class T> T* find() const { return static_cast<T*>(find(classOf<T>())); }
};

// Applies its effects to all cameras that have post-processing and its layer in their `volumeMask`. Higher priorities
// win.
class Volume : public Component {
public:
    Keep<VolumeProfile> profile;
    float weight = 1, priority = 0;
};

}
