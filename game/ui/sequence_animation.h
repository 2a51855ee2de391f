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
    Append, // after all before it
    Join,   // together with the one before it
};

// One step of a sequence: a property of a target goes from a value to another one. Content authors fill it in.
struct SequenceAnimation {
    ::AddType AddType{};
    ::AnimationKind AnimationType{};
    engine::Ref<engine::Object> Target; // an object, or the component that has the property
    engine::Vector4 ToValue{0};
    bool UseToTarget = false; // to what that one has when the step is built
    engine::Ref<engine::Object> ToTarget;
    bool UseFromValue = false; // else from what the target has when the step begins
    engine::Vector4 FromValue{0};
    bool SpeedBased = false;
    float DurationOrSpeed = 1; // seconds, or units a second
    float Delay = 0;           // seconds
    engine::TweenUpdate UpdateType = engine::TweenUpdate::Frame;
    bool CustomEase = false;
    engine::Curve EaseCurve;
    engine::Ease Ease = engine::Ease::OutQuad;
    int Loops = 1;
    engine::LoopKind LoopType = engine::LoopKind::Restart;
    bool Snapping = false;
    engine::Event<> OnPlay, OnUpdate, OnComplete;

    // None where the target has no such property. `start` is where the target will be by then, if that is known.
    engine::Keep<engine::Tween> CreateTween(bool reverse, std::optional<engine::Vector4> start = {}) const;
    static float GetEulerAnglesAngle(const engine::Vector3& euler1, const engine::Vector3& euler2);

    std::optional<engine::Vector4> value() const; // that the target has now
    void show(const engine::Vector4& value) const;
    engine::Vector4 end() const;
    bool movesSameAs(const SequenceAnimation& other) const {
        return Target == other.Target && AnimationType == other.AnimationType;
    }
};
