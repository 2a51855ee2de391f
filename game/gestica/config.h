#pragma once

#include "engine/animation/clip.h"
#include "engine/audio/clip.h"
#include "engine/core/event.h"
#include "game/grab/hand_pose.h"

// Animations of the player's hands: punches, stabs, hammer blows and others that designers define in assets.
namespace Gestica {

using engine::Curve;
using engine::Vector3;

enum class FirstPersonAnimationType {
    None,
    Punch,
    Stab,
    Hammer,
    Swing,
    Block,
    Reload,
    Throw,
    AnimationClip,
    Composite,
    Custom1 = 100,
    Custom2,
    Custom3
};
enum class HandSide { Left, Right };
enum class FirstPersonAnimationState { Idle, Playing, Paused, Stopping };
enum class AnimationDirection { Forward, Backward, PingPong };
enum class AnimationBlendMode { Override, Additive, Multiply };

struct FloatAnimationData {
    bool Enabled = false;
    float StartValue = 0, EndValue = 1;
    engine::Curve Curve = engine::Curve::linear(0, 0, 1, 1);

    float GetValue(float normalizedTime, float customTarget = 0) const; // customTarget replaces EndValue unless it is 0
    float GetCurveValues(float normalizedTime) const;
};
struct Vector3AnimationData {
    bool Enabled = false;
    Vector3 StartValue{0}, EndValue{0};
    engine::Curve Curve = engine::Curve::linear(0, 0, 1, 1);
    bool SeparateComponents = false;
    FloatAnimationData XComponent, YComponent, ZComponent;
    bool UseRelativeValues = true;

    // Returns the value at a time. customTarget replaces EndValue unless it is zero.
    Vector3 GetComponentValues(float normalizedTime, const Vector3& customTarget) const;
    Vector3 GetCurveValues(float normalizedTime) const;
};

struct PunchAnimationSettings { // distances in metres, in the space of the hand's parent
    Vector3 PunchDirection{0, 0, 0.3f}, InitialPositionOffset{0};
    float MaxPunchDistance = 0.5f; // also scales the impulse on what is hit
    bool UseCustomTrajectory = false;
    std::vector<Vector3> TrajectoryPoints; // relative to the start position
    float RecoilIntensity = 0.2f;
    bool EnableMultiStage = false;
    int StageCount = 1;
    float StageInterval = 0.1f; // unused, kept for existing content
    bool EnableCollisionDetection = false;
    float CollisionRadius = 0.1f, CollisionDistance = 0.5f;
    int CollisionLayers = -1;
    bool EnableTrailEffect = false, EnableShockwaveEffect = false; // unused, kept for existing content
    float TrailDuration = 0.2f;                                    // unused, kept for existing content
};
struct StabAnimationSettings {
    Vector3 StabDirection{0, 0, 0.4f}, InitialPositionOffset{0};
    float MaxStabDistance = 0.6f, HoldTime = 0.1f, StabInSpeed = 2, StabOutSpeed = 1;
};
struct HammerAnimationSettings {
    float ArcHeight = 0.3f, DownwardDistance = 0.4f;
    Vector3 InitialPositionOffset{0};
    float LiftPhaseRatio = 0.4f, SmashPhaseRatio = 0.3f, RecoverPhaseRatio = 0.3f;
    float ImpactForce = 2, ImpactShakeDuration = 0.3f;                   // unused, kept for existing content
    Vector3 HammerRotationStart{-45, 0, 0}, HammerRotationEnd{30, 0, 0}; // degrees
};
struct AnimationClipSettings {
    engine::Keep<engine::Clip> AnimationClip;
    bool UseRelativePose = true, RestoreToInitialPosition = true;
    Vector3 InitialPositionOffset{0}, InitialRotationOffset{0};
    Vector3 InitialScaleOffset{1}; // unused, kept for existing content
    float PlaybackSpeed = 1;
    bool StartFromBeginning = true;
    float StartTimeOffset = 0;                                            // seconds, for `StartFromBeginning`
    float FadeInDuration = 0.1f, FadeOutDuration = 0.1f, BlendWeight = 1; // unused, kept for existing content
    engine::Event<> OnClipComplete;
};

// The definition of an animation.
class FirstPersonAnimationConfig : public engine::Asset {
public:
    FirstPersonAnimationType AnimationType = FirstPersonAnimationType::None;
    std::string Name; // for display only; animations are found by the name of their asset
    HandSide Hand = HandSide::Right;
    float DefaultDuration = 0.5f; // seconds
    bool DontStop = false;        // true: the hand holds the end pose until the animation is stopped
    bool CanInterrupt = false;    // false: waits until the current animation has ended
    int Priority = 0;
    Vector3 StartOffset{0};
    Curve AnimationCurve = Curve::easeInOut(0, 0, 1, 1);
    Vector3AnimationData PositionAnimation, RotationAnimation, ScaleAnimation;
    engine::Keep<Hestan::HandPose> HandPoseOverride;
    bool EnableTarget = true, StopOnHit = false;
    Vector3 TargetOffset{0}, CameraSpaceTargetOffset{0};
    bool UseRaycast = false;
    int RaycastLayerMask = -1;
    float RaycastMaxDistance = 10;
    bool ShowRaycastDebug = false;
    bool Loop = false;
    bool RestoreToInitialPositionOnComplete = true;
    float RestoreDuration = 0.2f;
    Curve RestoreCurve = Curve::easeInOut(0, 0, 1, 1);
    bool EnableCameraShake = false; // unused, kept for existing content
    float CameraShakeIntensity = 1, CameraShakeDuration = 0.2f, CameraShakeFrequency = 10; // also unused
    engine::Keep<engine::AudioClip> StartSound, EndSound;
    float SoundVolume = 1;
    engine::Event<> OnAnimationStart, OnAnimationEnd, OnAnimationProgress, OnAnimationRestore;

    static engine::Keep<FirstPersonAnimationConfig> CreateConfig(FirstPersonAnimationType type,
                                                                 const std::string& fileName = {});
    // Loads a resource such as "Gestica/Configs/Punch_Default".
    static engine::Keep<FirstPersonAnimationConfig> LoadConfig(const std::string& path);
    void SaveConfig() {}
    // Copies everything except the asset's name and the event listeners.
    engine::Keep<FirstPersonAnimationConfig> DuplicateConfig(const std::string& newFileName = {}) const;
    static Vector3AnimationData CopyVector3AnimationData(const Vector3AnimationData& record) { return record; }
    static void CopySubclassSettingsIfAny(const FirstPersonAnimationConfig* source, FirstPersonAnimationConfig& dest);

protected:
    virtual FirstPersonAnimationConfig* copy() const { return new FirstPersonAnimationConfig(*this); }
};

// An animation config with further settings for its type.
template <class Record> class ConfigWith : public FirstPersonAnimationConfig {
public:
    Record Settings;

protected:
    FirstPersonAnimationConfig* copy() const override { return new ConfigWith(*this); }
};
using FirstPersonPunchAnimationConfig = ConfigWith<PunchAnimationSettings>;
using FirstPersonStabAnimationConfig = ConfigWith<StabAnimationSettings>;
using FirstPersonHammerAnimationConfig = ConfigWith<HammerAnimationSettings>;
using FirstPersonAnimationClipAnimationConfig = ConfigWith<AnimationClipSettings>;

struct CompositeAnimationItem {
    engine::Keep<FirstPersonAnimationConfig> AnimationConfig;
    float StartTime = 0, EndTime = 1; // fractions of the composite animation, 0 to 1
    float PlaybackSpeed = 1, IntensityMultiplier = 1;
    bool Enabled = true;
    float BlendWeight = 1, FadeInRatio = 0, FadeOutRatio = 0; // only for `GetBlendWeight`; poses aren't blended
    float CustomDuration = 0;                                 // seconds; 0: the duration of AnimationConfig
    bool WaitForPrevious = false;                             // unused, kept for existing content

    float GetEffectiveDuration() const;
    float GetNormalizedDuration() const;
    bool IsInTimeRange(float normalizedTime) const;
    float GetLocalTime(float globalNormalizedTime) const;
    float GetBlendWeight(float localTime) const;
};

// Combines several animations on one timeline.
class FirstPersonCompositeAnimationConfig : public FirstPersonAnimationConfig {
public:
    FirstPersonCompositeAnimationConfig() { AnimationType = FirstPersonAnimationType::Composite; }

    std::vector<CompositeAnimationItem> SubAnimations;
    bool PlayInSequence = false; // only affects the calculated duration; items always play at their own times
    float SequenceInterval = 0;
    bool AutoCalculateDuration = true;
    bool AllowOverlap = true;  // unused, kept for existing content
    float GlobalTimeScale = 1; // unused, kept for existing content

    void AddSubAnimation(FirstPersonAnimationConfig* config, float startTime = 0, float endTime = 1);
    void RemoveSubAnimation(int index);
    void ClearSubAnimations();
    std::vector<CompositeAnimationItem> GetActiveAnimationsAt(float normalizedTime) const;
    using Configs = std::vector<engine::Keep<FirstPersonAnimationConfig>>;
    void CreateSequence(const Configs& configs);
    void CreateParallel(const Configs& configs);
    void CalculateAndSetDuration();
    void ValidateTimeRanges();
    void Validate(); // to be called after editing or loading

protected:
    FirstPersonAnimationConfig* copy() const override { return new FirstPersonCompositeAnimationConfig(*this); }

private:
    void updateDuration() {
        if (AutoCalculateDuration) CalculateAndSetDuration();
    }
};

}
