#include "game/ui/fade_controller.h"

#include "game/scripts/asset_load_extension.h"

using namespace engine;

void FadeController::onCreate() {
    if (!fadeImage) fadeImage = object().inChildren<Image>(true);
    if (!canvas) canvas = object().get<Canvas>();
    vrCamera = Camera::main();
    InitializeCanvas();
    SetAlpha(0);
}

// A fade stops when its object is disabled. It is restarted here, otherwise the view would stay dark and `onComplete`
// would never be called.
void FadeController::onEnable() {
    auto again = restartFade; // a copy, because the restart replaces it
    if (again && !currentFadeRoutine->isRunning()) again();
}

void FadeController::onFrame() {
    if (followHeadRotation) UpdateCanvasPosition();
}

void FadeController::InitializeCanvas() {
    if (canvas) {
        canvas->renderMode = CanvasMode::World;
        canvas->worldCamera = vrCamera;
        canvas->rectangle().setSizeDelta({3000, 3000});
        canvas->sortingOrder = 32767; // in front of all others
    }
    UpdateCanvasPosition();
}

void FadeController::UpdateCanvasPosition() {
    if (!vrCamera) vrCamera = Camera::main(); // the previous camera was destroyed with its scene
    if (!vrCamera) return;
    SceneObject& eye = vrCamera->object();
    object().setPose(eye.position() + eye.forward() * canvasDistance,
                     followHeadRotation ? eye.rotation() : euler(0, eye.eulerAngles().y, 0));
}

void FadeController::SetAlpha(float alpha) {
    if (!fadeImage) return;
    Color color = fadeImage->color();
    color.a = alpha;
    fadeImage->setColor(color);
    fadeImage->setEnabled(alpha > 0); // a transparent image would still be drawn over the whole view
}

void FadeController::StartFade(bool fadeOut, std::function<void()> onComplete) {
    if (currentFadeRoutine) currentFadeRoutine->stop();
    restartFade = [=, this] { StartFade(fadeOut, onComplete); };
    currentFadeRoutine = start(fade(fadeOut, std::move(onComplete)));
}

Routine FadeController::fade(bool fadeOut, std::function<void()> onComplete) {
    float from = fadeOut ? 0 : 1, to = 1 - from;
    for (float timer = 0; timer <= fadeDuration;) {
        timer += world().clock.frameTime;
        SetAlpha(fadeDuration > 0 ? lerp(from, to, timer / fadeDuration) : to);
        co_await nextFrame();
    }
    SetAlpha(to);
    restartFade = nullptr;
    if (onComplete) onComplete();
}

void FadeController::TransitionToScene(const std::string& sceneName) {
    std::string address = "scenes/" + sceneName;
    AssetLoadExtension::prepare(address);
    StartFade(true, [this, address] {
        AssetLoadExtension::LoadSceneSync(address, 0);
        if (isAlive()) StartFade(false);
    });
}

DESCRIBE(FadeController, Component) {
    FIELDS(fadeDuration, fadIngDuration, canvasDistance, followHeadRotation, fadeImage, canvas);
    method<&Self::StartFade>("StartFade").defaults(nullptr);
    METHODS(TransitionToScene);
}
