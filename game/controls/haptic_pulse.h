#pragma once

// Vibration of the controller when the patient pulls free of a hand.
struct Constant {
    static constexpr float GrabbableHapticsFrequency = 0.3f, GrabbableHapticsAmplitude = 0.3f;
    static constexpr float GrabbableHapticsDuration = 0.25f; // seconds
};
