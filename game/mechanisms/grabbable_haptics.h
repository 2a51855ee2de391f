#pragma once

#include "game/grab/grabbable_events.h"

namespace Hestan {

// The hand feels it: a pulse when a thing comes within reach, is taken, or hits something while it is held.
class GrabbableHaptics : public GrabbableEvents {
public:
    bool HapticsOnValidPickup = true, HapticsOnValidRemotePickup = true, HapticsOnCollision = true,
         HapticsOnGrab = true;
    float VibrateFrequency = 0.3f, VibrateAmplitude = 0.1f, VibrateDuration = 0.1f; // seconds
    float ContinuousVibrateFrequency = 0.3f, ContinuousVibrateAmplitude = 0.1f;
    engine::Ref<Grabber> currentGrabber; // while it is held

    void DoHaptics(ControllerHand hand); // whatever the switches say
    void ContinuouslyDoHaptics(ControllerHand hand) { ContinuouslyDoHaptics(hand, ContinuousVibrateAmplitude); }
    void ContinuouslyDoHaptics(ControllerHand hand, float amplitude);
    void StopDoHaptics(ControllerHand hand) { StopDoHaptics(hand, ContinuousVibrateAmplitude, 0.02f); }
    void StopDoHaptics(ControllerHand hand, float amplitude, float duration); // it fades with a last short one

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    void OnGrab(Grabber* grabber) override;
    void OnRelease() override { currentGrabber = nullptr; }
    void OnBecomesClosestGrabbable(ControllerHand hand) override;
    void OnBecomesClosestRemoteGrabbable(ControllerHand hand) override;
    void onContactBegin(const engine::Contact&) override;
};

}
