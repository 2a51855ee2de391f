#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// Base of punch, stab and hammer: a start position, a target that is fixed at the start, and a rotation that the config
// can define.
class StrikeExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;

protected:
    void startAt(const Vector3& offset); // moves the hand to this offset from its rest position
    void logStart(std::string_view pattern) const;
    Vector3 animatedOffset(float t) const; // from the config's PositionAnimation, towards the target
    bool rotateByConfig(float t);          // false if the config has no rotation animation
    float intensity() const { return currentRequest->Intensity; }
    float GetTargetDistance(float maxDistance) const override;

    Vector3 startPosition{0}, targetDirection{0};
    float targetDistance = 0;
};

class PunchAnimationExecutor : public StrikeExecutor { // moves out and back
public:
    using StrikeExecutor::StrikeExecutor;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Punch; }

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;

private:
    Vector3 offsetAt(float t, float strength) const;
    Vector3 trajectoryAt(float t) const;
    void push(engine::SceneObject& hand) const;
    PunchAnimationSettings settings;
};

class StabAnimationExecutor : public StrikeExecutor { // moves out fast, holds, and moves back
public:
    using StrikeExecutor::StrikeExecutor;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Stab; }
    void StartRestoreHandToInitial() { StartRestoreToInitial(); }

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;

private:
    float reachAt(float t) const; // 0 to 1
    StabAnimationSettings settings;
};

class HammerAnimationExecutor : public StrikeExecutor { // lifts slowly, smashes down, and rises a little
public:
    using StrikeExecutor::StrikeExecutor;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Hammer; }

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;

private:
    float arcAt(float t) const;
    HammerAnimationSettings settings;
};

}
