/*
 * Covers a camera's view with a coloured canvas and fades it by changing the alpha of its canvas
 * group. A new fade first stops the running one and starts from the current alpha, so a change of
 * direction does not jump. A finished fade to full cover calls the callback and can start the
 * delay that leads to the fade-out. A loaded scene is covered at once and uncovered after its own
 * delay. The canvas is created on first use, so the entry points tolerate a camera that appears
 * late.
 */
#include "game/render/screen_fader.h"

#include "engine/graphics/camera.h"

using namespace engine;

namespace Hestan {

void ScreenFader::initialize() {
    if (fadeObject) return;
    if (Canvas* present = object().inChildren<Canvas>(true); present && present->object().name() == faderName)
        return SceneObject::destroy(*this); // this camera already has a fader
    Camera* camera = object().get<Camera>() ? object().get<Camera>() : Camera::main();
    if (!camera) return; // tried again at the next fade
    SceneObject& quad = world().create(faderName, &camera->object());
    fadeObject = quad;
    quad.setLayer(2); // "Ignore Raycast", otherwise reflections captured where the player arrives would be black
    auto& canvas = quad.add<Canvas>();
    canvas.renderMode = CanvasMode::World;
    canvas.overrideSorting = true;
    canvas.sortingOrder = 100;
    canvasGroup = quad.add<CanvasGroup>();
    canvasGroup->alpha = 0;
    canvasGroup->interactable = false;
    fadeImage = quad.add<Image>();
    fadeImage->setColor(FadeColor);
    fadeImage->raycastTarget = false;
    Rectangle& rect = canvas.rectangle();
    rect.setAnchors({1, 0}, {0, 1});
    rect.setPivot({0.5f, 0.5f});
    rect.setSizeDelta({0.2f, 0.2f});
    quad.setLocalScale({2, 2, 1});
    // Just beyond the near plane, because anything closer would be clipped: 0.1 gives 0.11.
    quad.setLocalPose({0, 0, camera->nearClip + 0.01f}, noRotation);
    quad.setActive(false);
}

void ScreenFader::onEnable() { world().onSceneLoaded.add(*this, &ScreenFader::OnSceneLoaded); }

void ScreenFader::onDisable() {
    world().onSceneLoaded.remove(*this, &ScreenFader::OnSceneLoaded);
    if (object().isActive() || !(fadeRoutine || uncovering)) return;
    uncovering = nullptr;
    SetSceneAlpha(0, true); // otherwise the view would stay covered if a fade was interrupted
}

void ScreenFader::stopFading() {
    if (fadeRoutine) fadeRoutine->stop();
    fadeRoutine = nullptr;
}

void ScreenFader::fadeTo(float level) {
    stopFading();
    initialize();
    if (canvasGroup) fadeRoutine = start(fade(canvasGroup->alpha, level));
}

void ScreenFader::DoFadeIn() { fadeTo(1); }
void ScreenFader::DoFadeOut() { fadeTo(0); }
void ScreenFader::SetFadeLevel(float fadeLevel) { fadeTo(fadeLevel); }

void ScreenFader::SetSceneAlpha(float alphaValue, bool bStopFading) {
    if (bStopFading) stopFading();
    updateImageAlpha(alphaValue);
}

void ScreenFader::updateImageAlpha(float alphaValue) {
    initialize();
    if (!canvasGroup || !fadeObject) return;
    // Nearly full cover counts as full, so 0.985 becomes 1; fade() uses the same limit for its
    // callback.
    canvasGroup->alpha = alphaValue >= 0.98f ? 1 : alphaValue;
    fadeImage->setColor(FadeColor);
    fadeObject->setActive(canvasGroup->alpha != 0);
}

Routine ScreenFader::fade(float from, float to) {
    updateImageAlpha(from);
    for (float level = from; level != to; co_await frameEnd()) {
        level = moveTowards(level, to, world().clock.frameTime * (to > level ? FadeInSpeed : FadeOutSpeed));
        updateImageAlpha(level);
    }
    // Waits even if both levels are equal, so fadeTo has stored the handle before it is cleared
    // here.
    co_await frameEnd();
    updateImageAlpha(to);
    // Cleared before the callback, which may start another fade; stopFading would otherwise stop
    // the routine that is still running the callback.
    fadeRoutine = nullptr;
    if (to < 0.98f) co_return;
    if (auto tell = std::exchange(luaOnFadeInCmp, nullptr)) // an error must not leave the view covered
        guarded("the callback of a fade-in", [&] { tell->call(); });
    if (std::exchange(bAutoFadeToWhite, false) && !uncovering) uncovering = start(uncover(0));
}

Routine ScreenFader::uncover(float wait) {
    // Even without a delay this waits for a frame, so the caller has stored the handle before it
    // is cleared below.
    if (wait > 0) co_await seconds(wait);
    else co_await nextFrame();
    uncovering = nullptr;
    DoFadeOut();
}

void ScreenFader::OnSceneLoaded(SceneObject&) {
    initialize();
    if (!FadeOnSceneLoaded || !fadeObject) return logWarning("FadeOnSceneLoaded is false or fadeObject is null");
    updateImageAlpha(FadeColor.a);
    // Replaced, not just stopped: if FadeColor.a is at least 0.98, the new fade still reaches the
    // callback that the old one owed.
    if (fadeRoutine) fadeTo(FadeColor.a); // a fade in progress would show the new scene too early
    if (uncovering) uncovering->stop();   // the previous scene's delay ends earlier
    uncovering = start(uncover(SceneFadeInDelay));
}

}

DESCRIBE(Hestan::ScreenFader, Component) {
    FIELDS(FadeOnSceneLoaded, FadeColor, FadeInSpeed, FadeOutSpeed, bAutoFadeToWhite, SceneFadeInDelay, faderName,
           luaOnFadeInCmp);
    METHODS(DoFadeIn, DoFadeOut, SetFadeLevel, SetSceneAlpha);
}
