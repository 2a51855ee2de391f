#pragma once

#include "engine/animation/tween.h"

enum class AnimationKind {
    Move,
    MoveX,
    MoveY,
    MoveZ,
    LocalMove,
    LocalMoveX,
    LocalMoveY,
    LocalMoveZ,
    Scale,
    ScaleX,
    ScaleY,
    ScaleZ,
    Rotate,
    LocalRotate,
    AnchorPos,
    AnchorPosX,
    AnchorPosY,
    AnchorPosZ,
    AnchorPos3D,
    Color,
    Fade,
    CanvasGroupFade,
    FillAmount,
    FlexibleSize,
    MinSize,
    PreferredSize,
    SizeDelta,
    Value
};
enum class AddType {
    Append, // starts after all previous steps
    Join,   // starts together with the previous step
};

// A step of a `TweenSequence`, defined in content. It changes a property of a target from one value to another.
struct SequenceAnimation {
    ::AddType AddType{};
    ::AnimationKind AnimationType{};
    engine::Ref<engine::Object> Target; // an object, or the component with the property
    engine::Vector4 ToValue{0};
    bool UseToTarget = false; // true: the step ends at the value that `ToTarget` has when the step is created
    engine::Ref<engine::Object> ToTarget;
    bool UseFromValue = false; // true: the step starts at `FromValue`; false: at the target's value at that time
    engine::Vector4 FromValue{0};
    bool SpeedBased = false;
    float DurationOrSpeed = 1; // seconds, or units per second if `SpeedBased`
    float Delay = 0;           // seconds
    engine::TweenUpdate UpdateType = engine::TweenUpdate::Frame;
    bool CustomEase = false;
    engine::Curve EaseCurve;
    engine::Ease Ease = engine::Ease::OutQuad;
    int Loops = 1;
    engine::LoopKind LoopType = engine::LoopKind::Restart;
    bool Snapping = false;
    engine::Event<> OnPlay, OnUpdate, OnComplete;

    // Returns null if the target has no such property. `start` is the target's expected value at the start of the step,
    // if known. The caller raises the events.
    engine::Keep<engine::Tween> CreateTween(bool reverse, std::optional<engine::Vector4> start = {}) const;
    static float GetEulerAnglesAngle(const engine::Vector3& euler1, const engine::Vector3& euler2);

    std::optional<engine::Vector4> value() const; // the target's current value
    void show(const engine::Vector4& value) const;
    engine::Vector4 end() const;
    bool movesSameAs(const SequenceAnimation& other) const {
        return Target == other.Target && AnimationType == other.AnimationType;
    }
};
