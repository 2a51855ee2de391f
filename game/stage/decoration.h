#pragma once

#include "engine/animation/clip_player.h"
#include "engine/graphics/particles.h"

// Fades from opaque to clear over the last 5 s of its time.
class ChangeAplan : public engine::Component {
public:
    float timer = 5, aplan = 1; // seconds, alpha
    engine::Keep<engine::Material> material;
    void onStart() override;
    void onFrame() override;
};

// A bottle that pours while it is tilted, until it is empty.
class WaterRegime : public engine::Component {
public:
    engine::Vector3 worldYAxis{0, 1, 0}; // its up axis at the start
    engine::Ref<engine::ParticleEffect> particle;
    engine::Ref<engine::Renderer> meshRenderer;
    engine::Keep<engine::Material> material;
    float water = 0; // the level shown
    float timer = 5; // seconds of pouring left
    void onStart() override;
    void onFrame() override;
};

// Sways between two rotations.
class WaveObject : public engine::Component {
public:
    engine::Vector3 fromV3{0}, toV3{0}; // Euler angles
    float useTime = 2;                  // seconds there and back
    float waveRate = 1;                 // how long it lingers at the ends
    float random = 0;                   // seconds ahead of others
    void onFrame() override;
};

// Plays clips one after the other, by chance or in their order.
class AnimationPlayController : public engine::Component {
public:
    struct AnimationSet {
        engine::Keep<engine::Clip> clip;
        int weight = 0, limit = 0; // limit: the weights up to this one
    };
    engine::Ref<engine::ClipPlayer> anim;
    bool isRandom = true;
    std::vector<AnimationSet> animationSets;
    engine::Keep<engine::Clip> clip; // the present one
    int totalweight = 0;
    void onStart() override;
    void onStep() override;

private:
    engine::Clip* next() const;
};
