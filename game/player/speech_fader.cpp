/*
 * Fades a vignette in when the player starts to move or turn, and out once both have ended. The
 * events of the two components found in `onCreate` set one state each, `fade` joins the states,
 * and `doFade` changes the intensity frame by frame. A new fade stops the former one, so that they
 * don't both write the intensity.
 */
#include "game/player/speech_fader.h"

using namespace engine;

namespace Hestan {

void SpeechFader::onCreate() {
    smooothLocomotion = object().inParents<SmoothLocomotion>();
    playerRotation = object().inParents<PlayerRotation>();
}

void SpeechFader::onEnable() {
    if (smooothLocomotion) {
        smooothLocomotion->beforeMoveAction.add(*this, &SpeechFader::DoFadeIn);
        smooothLocomotion->afterMoveAction.add(*this, &SpeechFader::DoFadeOut);
    }
    if (!playerRotation) return;
    playerRotation->beforeRotateAction.add(*this, &SpeechFader::DoFadeIn_Rotate);
    playerRotation->afterRotateAction.add(*this, &SpeechFader::DoFadeOut_Rotate);
}

void SpeechFader::onDisable() {
    if (smooothLocomotion) {
        smooothLocomotion->beforeMoveAction.remove(*this, &SpeechFader::DoFadeIn);
        smooothLocomotion->afterMoveAction.remove(*this, &SpeechFader::DoFadeOut);
    }
    if (playerRotation) {
        playerRotation->beforeRotateAction.remove(*this, &SpeechFader::DoFadeIn_Rotate);
        playerRotation->afterRotateAction.remove(*this, &SpeechFader::DoFadeOut_Rotate);
    }
    fadeType = FadeType::FadeOut;
    rotatefadeType = RotateFadeType::RotateFadeOut;
    if (fadeRoutine) fadeRoutine->stop();
    fadeRoutine = nullptr;
    isNarrow = false;
    updateVignetteIntensity(indensityRange.x); // also when the view was just widening
}

void SpeechFader::initialize() {
    // While no vignette is found, the search is repeated at the next change of the view.
    if (vignette) return;
    SceneObject* object = world().find("Boot/GlobalVolume");
    auto* volume = object ? object->get<Volume>() : nullptr;
    if (volume && volume->profile) vignette = volume->profile->find<Vignette>();
}

void SpeechFader::setMoving(bool moving) {
    FadeType type = moving ? FadeType::FadeIn : FadeType::FadeOut;
    // The move events are raised in each frame, so only a change of the state goes on to `fade`.
    if (std::exchange(fadeType, type) != type) fade();
}
void SpeechFader::setTurning(bool turning) {
    RotateFadeType type = turning ? RotateFadeType::RotateFadeIn : RotateFadeType::RotateFadeOut;
    if (std::exchange(rotatefadeType, type) != type) fade();
}

void SpeechFader::fade() {
    bool narrow = fadeType == FadeType::FadeIn || rotatefadeType == RotateFadeType::RotateFadeIn;
    // A turn that starts during a walk changes nothing here, and the view widens only when both
    // have ended.
    if (std::exchange(isNarrow, narrow) == narrow) return;
    initialize();
    if (fadeRoutine) fadeRoutine->stop();
    // Starting from the present intensity lets a fade that is reversed halfway go on without a
    // jump.
    fadeRoutine = vignette ? start(doFade(vignette->intensity, narrow ? indensityRange.y : indensityRange.x)) : nullptr;
}

Routine SpeechFader::doFade(float from, float to) {
    float alpha = from;
    for (updateVignetteIntensity(alpha); alpha != to; co_await frameEnd()) {
        float speed = to > alpha ? FadeInSpeed : FadeOutSpeed;
        // With the default values, 0 to 0.5 takes half a second at speed 1, and the way back a
        // quarter at speed 2.
        alpha = moveTowards(alpha, to, world().clock.unscaledFrameTime * speed); // the game may be paused
        updateVignetteIntensity(alpha);
    }
    co_await frameEnd();
    updateVignetteIntensity(to);
}

Routine SpeechFader::fadeOutWithDelay(float wait) {
    co_await seconds(wait);
    DoFadeOut();
}

void SpeechFader::updateVignetteIntensity(float value) {
    if (!vignette) return;
    // Snapping to an end makes the comparison below exact, so rounding can't leave the vignette
    // active at rest.
    for (float end : {indensityRange.y, indensityRange.x})
        if (nearlyEqual(value, end)) value = end;
    vignette->intensity = value;
    vignette->active = value != indensityRange.x;
}

}

using namespace Hestan;
DESCRIBE(Hestan::SpeechFader, Component) { FIELDS(FadeInSpeed, FadeOutSpeed, indensityRange); }
