#pragma once

#include "game/hands/hand_poser.h"

namespace Hestan {

// How far each finger is on its way from one pose to another.
class FingerBlender : public engine::Component {
public:
    engine::Keep<HandPose> Pose1, Pose2; // at 0 and at 1
    float ThumbValue = 0, IndexValue = 0, MiddleValue = 0, RingValue = 0, PinkyValue = 0;
    float GripValue = 0;        // middle, ring and little finger together
    bool IsUseHandPose = false; // for the scripts

    virtual void UpdatePoseFromInputs() { DoIdleBlendPose(); }
    virtual void DoIdleBlendPose() = 0;
    // From where they are so far towards the second pose.
    void UpdateThumb(float amount);
    void UpdateIndex(float amount);
    void UpdateMiddle(float amount);
    void UpdateRing(float amount);
    void UpdatePinky(float amount);
    void UpdateGrip(float amount);

    void onStart() override { findPoser(); }

protected:
    DESCRIBED;
    HandPoser* findPoser();
    engine::Ref<HandPoser> handPoser;
    float _lastGripValue = 0;
};

// Shapes the empty hand by what its fingers do on the controller.
class HandPoseBlender : public FingerBlender {
public:
    bool UpdatePose = true; // each frame
    void DoIdleBlendPose() override;
    bool FistBump() const;
    bool Clap(engine::SceneObject* target) const;
    bool IsFacingTarget(engine::SceneObject* target) const;
    void onFrame() override;
};

// Shapes the hand around a tool with two grips, such as tweezers.
class GrabHandPoseBlender : public FingerBlender {
public:
    void DoIdleBlendPose() override; // all fingers by `IndexValue`
    void ResetBlending();
};

}
