/*
 * Small effects for objects on the stage, each a component that works by itself. The fade and the
 * bottle count down their `timer` with the frame time, the swaying follows the game clock, and the
 * clip player waits until its current clip has stopped.
 */
#include "game/stage/decoration.h"

using namespace engine;

void ChangeAplan::onStart() {
    if (auto* shown = object().get<Renderer>()) material = shown->material();
}

void ChangeAplan::onFrame() {
    timer -= world().clock.frameTime;
    if (timer < 0 || !material) return;
    // With 8 s on the timer the object stays opaque for 3 s; with 2.5 s left, alpha is 0.5.
    aplan = clamp(timer / 5, 0, 1);
    material->setColor("_BaseColor", Color(1, 1, 1, aplan));
}

void WaterRegime::onStart() {
    worldYAxis = object().up();
    if (!meshRenderer) meshRenderer = object().get<Renderer>();
    if (meshRenderer) material = meshRenderer->material();
}

void WaterRegime::onFrame() {
    bool wasTilted = std::exchange(isTilted, angle(object().up(), worldYAxis) > 85);
    if (isTilted) timer -= world().clock.frameTime;
    if (!isTilted || timer < 0) {
        if (particle && wasTilted) particle->stop();
        return;
    }
    // The level is 0.22 with 5 s or more left, -0.075 with 2.5 s and -0.37 with 0 s.
    water = 0.22f - 0.59f * (1 - clamp(timer / 5, 0, 1));
    if (material) material->setFloat("_HeightFactor", water);
    // Starts the effect at each new tilt, and again if it ended by itself during the pouring.
    if (particle && !(wasTilted && particle->isPlaying())) particle->play();
}

void WaveObject::onFrame() {
    // `fmod` by 0 would give NaN.
    if (useTime == 0) return;
    float at = float(std::fmod(world().clock.time + random, double(useTime))), half = std::max(useTime * 0.5f, 1e-4f);
    float there = at <= half ? clamp(at / half, 0, 1) : 1 - clamp((at - half) / half, 0, 1);
    float side = there - 0.5f;
    // Bends the line around its middle: 0.75 with a `waveRate` of 2 becomes 0.5 + 0.5 * 0.25 =
    // 0.625. The power takes the absolute value because a negative base with a fractional exponent
    // gives NaN.
    float eased = clamp(0.5f + std::copysign(0.5f, side) * std::pow(2 * std::abs(side), waveRate), 0, 1);
    object().setEulerAngles(lerp(fromV3, toV3, eased));
}

void AnimationPlayController::onStart() {
    if (!anim) {
        anim = object().add<ClipPlayer>();
        anim->cullingMode = ClipPlayer::CullingMode::BasedOnRenderers;
    }
    totalweight = 0;
    for (AnimationSet& set : animationSets) {
        if (set.clip) anim->addClip(*set.clip, set.clip->name);
        // Running sums turn the weights 2, 3 and 5 into the limits 2, 5 and 10; a draw of 4 then
        // picks the second set.
        set.limit = totalweight += set.weight;
    }
}

Clip* AnimationPlayController::next() const {
    if (animationSets.empty()) return nullptr;
    if (isRandom) {
        int drawn = totalweight > 0 ? chance().range(0, totalweight) : 0;
        for (const AnimationSet& set : animationSets)
            if (set.limit > drawn) return set.clip;
        return animationSets[0].clip;
    }
    // Fixed order goes on from the first set whose clip has the same name as `clip`, and wraps at
    // the end. So `clip` has to be one of the sets' clips before the first step.
    for (size_t i = 0; i < animationSets.size(); ++i)
        if (clip && animationSets[i].clip && animationSets[i].clip->name == clip->name)
            return animationSets[(i + 1) % animationSets.size()].clip;
    return nullptr;
}

void AnimationPlayController::onStep() {
    if (!anim || anim->isPlaying()) return;
    Keep<Clip> chosen = next();
    if (!chosen) return;
    clip = anim->clip = chosen;
    anim->play(clip->name);
}

DESCRIBE(ChangeAplan, Component) { FIELDS(timer, aplan, material); }
DESCRIBE(WaterRegime, Component) { FIELDS(worldYAxis, particle, meshRenderer, material, water, timer); }
DESCRIBE(WaveObject, Component) { FIELDS(fromV3, toV3, useTime, waveRate, random); }
DESCRIBE(AnimationPlayController::AnimationSet, Record) { FIELDS(clip, weight, limit); }
DESCRIBE(AnimationPlayController, Component) { FIELDS(anim, isRandom, animationSets, clip, totalweight); }
