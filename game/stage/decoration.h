#pragma once

#include "engine/animation/clip_player.h"
#include "engine/graphics/particles.h"

// Fades its object out over the last 5 s of `timer`.
class ChangeAplan : public engine::Component {
public:
    float timer = 5; // seconds
    float aplan = 1; // alpha
    engine::Keep<engine::Material> material;
    void onStart() override;
    void onFrame() override;
};

// A bottle that pours while it is tilted, until it is empty.
class WaterRegime : public engine::Component {
public:
    engine::Vector3 worldYAxis{0, 1, 0}; // the up axis at the start
    engine::Ref<engine::ParticleEffect> particle;
    engine::Ref<engine::Renderer> meshRenderer;
    engine::Keep<engine::Material> material;
    float water = 0; // the level shown
    float timer = 5; // seconds of pouring left
    void onStart() override;
    void onFrame() override;

private:
    bool isTilted = false; // in the latest frame
};

// Makes its object sway between two rotations.
class WaveObject : public engine::Component {
public:
    engine::Vector3 fromV3{0}, toV3{0}; // Euler angles in degrees
    float useTime = 2;                  // seconds there and back
    float waveRate = 1;                 // 1: linear; below 1: slower at the ends; above 1: slower in the middle
    float random = 0;                   // seconds added to the time, so that objects don't sway in step
    void onFrame() override;
};

// Plays clips one after the other, in random or in fixed order.
class AnimationPlayController : public engine::Component {
public:
    struct AnimationSet {
        engine::Keep<engine::Clip> clip;
        int weight = 0;
        int limit = 0; // sum of the weights up to this clip
    };
    engine::Ref<engine::ClipPlayer> anim;
    bool isRandom = true;
    std::vector<AnimationSet> animationSets;
    engine::Keep<engine::Clip> clip; // the current one
    int totalweight = 0;
    void onStart() override;
    void onStep() override;

private:
    engine::Clip* next() const;
};
