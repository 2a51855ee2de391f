#pragma once

#include "game/gestica/executor.h"

namespace Gestica {

// What punch, stab and hammer share: a start point, an aim that is fixed when they start, and turning as the config
// says.
class StrikeExecutor : public FirstPersonAnimationExecutorBase {
public:
    using FirstPersonAnimationExecutorBase::FirstPersonAnimationExecutorBase;

protected:
    void startAt(const Vector3& offset); // from where the hand rests
    void logStart(std::string_view pattern) const;
    Vector3 animatedOffset(float t) const; // of the config's position record, towards the aim
    bool turnByConfig(float t);            // false when the config does not say how
    float intensity() const { return m_CurrentRequest->Intensity; }
    float GetTargetDistance(float maxDistance) const override;

    Vector3 m_StartPosition{0}, m_CachedTargetDirection{0};
    float m_CachedTargetDistance = 0;
};

class PunchAnimationExecutor : public StrikeExecutor { // out and back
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
    PunchAnimationSettings m_CurrentSettings;
    int m_CurrentStage = 0;
};

class StabAnimationExecutor : public StrikeExecutor { // out fast, held, withdrawn
public:
    using StrikeExecutor::StrikeExecutor;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Stab; }
    void StartRestoreHandToInitial() { StartRestoreToInitial(); }

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;

private:
    float reachAt(float t) const; // 0 to 1
    StabAnimationSettings m_CurrentSettings;
};

class HammerAnimationExecutor : public StrikeExecutor { // lifted slowly, smashed down, and up a little
public:
    using StrikeExecutor::StrikeExecutor;
    FirstPersonAnimationType AnimationType() const override { return FirstPersonAnimationType::Hammer; }

protected:
    void OnAnimationStart() override;
    void OnAnimationUpdate(float t) override;

private:
    float arcAt(float t) const;
    HammerAnimationSettings m_CurrentSettings;
};

}
