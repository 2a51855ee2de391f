#pragma once

#include "engine/graphics/volume.h"
#include "engine/scene/routine.h"
#include "game/player/player_rotation.h"
#include "game/player/smooth_locomotion.h"

namespace Hestan {

// Narrows the view with a vignette while the stick moves or turns the player, to reduce motion sickness.
class SpeechFader : public engine::Component {
public:
    enum class FadeType { FadeIn, FadeOut };
    enum class RotateFadeType { RotateFadeIn, RotateFadeOut };

    float FadeInSpeed = 1, FadeOutSpeed = 2; // change of the vignette's intensity per second
    engine::Vector2 indensityRange{0, 0.5f}; // intensity at rest and while moving
    FadeType fadeType = FadeType::FadeOut;
    RotateFadeType rotatefadeType = RotateFadeType::RotateFadeOut;

    void SetIndensity(float value) { indensityRange.y = value; } // intensity while moving, from the next fade on
    virtual void initialize();
    virtual void DoFadeIn() { setMoving(true); }
    virtual void DoFadeIn_Rotate() { setTurning(true); }
    virtual void DoFadeOut() { setMoving(false); }
    virtual void DoFadeOut_Rotate() { setTurning(false); }
    virtual void updateVignetteIntensity(float value);
    engine::Routine fadeOutWithDelay(float seconds);

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;

private:
    void setMoving(bool moving);
    void setTurning(bool turning);
    void fade();
    engine::Routine doFade(float from, float to);

    engine::Ref<engine::Vignette> vignette;
    engine::Keep<engine::RunningRoutine> fadeRoutine;
    engine::Ref<SmoothLocomotion> smooothLocomotion;
    engine::Ref<PlayerRotation> playerRotation;
    bool isNarrow = false;
};

}
