#pragma once

#include "game/grab/grabbable_events.h"

namespace Hestan {

// Vibrates the controller when an item comes within reach, is grabbed, or hits something while it is held.
class GrabbableHaptics : public GrabbableEvents {
public:
    bool HapticsOnValidPickup = true, HapticsOnValidRemotePickup = true, HapticsOnCollision = true,
         HapticsOnGrab = true;
    float VibrateFrequency = 0.3f, VibrateAmplitude = 0.1f;
    float VibrateDuration = 0.1f; // seconds
    float ContinuousVibrateFrequency = 0.3f, ContinuousVibrateAmplitude = 0.1f;
    engine::Ref<Grabber> currentGrabber; // null while no hand holds the item

    void DoHaptics(ControllerHand hand); // vibrates even if all `HapticsOn…` fields are false
    void ContinuouslyDoHaptics(ControllerHand hand) { ContinuouslyDoHaptics(hand, ContinuousVibrateAmplitude); }
    void ContinuouslyDoHaptics(ControllerHand hand, float amplitude);
    void StopDoHaptics(ControllerHand hand) { StopDoHaptics(hand, ContinuousVibrateAmplitude, 0.02f); }
    void StopDoHaptics(ControllerHand hand, float amplitude, float duration); // ends with a last, short vibration

    using GrabbableEvents::OnBecomesClosestGrabbable;
    using GrabbableEvents::OnBecomesClosestRemoteGrabbable;
    void OnGrab(Grabber* grabber) override;
    void OnRelease() override { currentGrabber = nullptr; }
    void OnBecomesClosestGrabbable(ControllerHand hand) override;
    void OnBecomesClosestRemoteGrabbable(ControllerHand hand) override;
    void onContactBegin(const engine::Contact&) override;
};

}
