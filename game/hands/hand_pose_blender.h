#pragma once

#include "game/hands/hand_poser.h"

namespace Hestan {

// Blends each finger between two poses.
class FingerBlender : public engine::Component {
public:
    engine::Keep<HandPose> Pose1, Pose2; // the fingers' poses at value 0 and at value 1
    float ThumbValue = 0, IndexValue = 0, MiddleValue = 0, RingValue = 0, PinkyValue = 0;
    float GripValue = 0;        // sets the middle, ring and little finger together
    bool IsUseHandPose = false; // has no effect; kept for scripts

    virtual void UpdatePoseFromInputs() { DoIdleBlendPose(); }
    virtual void DoIdleBlendPose() = 0;
    // Moves the finger from its current pose towards `Pose2`; `amount` is 0 to 1.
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
    float lastGripValue = 0;
};

// Poses the empty hand according to the fingers on the controller.
class HandPoseBlender : public FingerBlender {
public:
    bool UpdatePose = true; // update the pose each frame
    void DoIdleBlendPose() override;
    bool FistBump() const;
    bool Clap(engine::SceneObject* target) const;
    bool IsFacingTarget(engine::SceneObject* target) const;
    void onFrame() override;
};

// Blends the hand between the two grips of a tool, such as tweezers.
class GrabHandPoseBlender : public FingerBlender {
public:
    void DoIdleBlendPose() override; // applies `IndexValue` to all fingers
    void ResetBlending();
};

}
