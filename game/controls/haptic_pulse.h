#pragma once

// The pulse that a hand feels when the patient takes itself out of it.
struct Constant {
    static constexpr float GrabbableHapticsFrequency = 0.3f, GrabbableHapticsAmplitude = 0.3f;
    static constexpr float GrabbableHapticsDuration = 0.25f; // seconds
};
