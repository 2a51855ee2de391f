/*
 * Keeps one waiting display per world and turns its circle with an endless tween. `StartRotate`
 * replaces a running tween, and `StopRotate` ends it and resets the circle, also on destruction.
 */
#include "game/ui/ui_waiting.h"

using namespace engine;

void UIWaiting::onCreate() {
    // A second instance removes its own object, and the first one stays registered.
    if (*Instance && *Instance != this) return object().destroy();
    Instance = Ref<UIWaiting>(this);
    if (!_rotateTween) SetActivateInternal(false); // a script may have started it already
}

void UIWaiting::SetActivateInternal(bool active) {
    if (_root) _root->setActive(active);
}

void UIWaiting::StartRotate() {
    if (_rotateTween) _rotateTween->kill();
    SetActivateInternal(true);
    if (!_circle) return;
    _circle->setLocalRotation(noRotation);
    // The tween lasts one second, so its end value equals the speed: -360 by default.
    float turn = _isClockwise ? -_rotateSpeed : _rotateSpeed;
    Ref<SceneObject> circle = _circle;
    auto spin = tweens::value([] { return 0.0f; },
                              [circle](float degrees) {
                                  circle->setLocalEulerAngles({0, 0, degrees});
                              },
                              turn, 1);
    spin->target = circle;
    spin->ease = Ease::Linear;
    spin->loops = -1;
    // Each loop continues where the last one ended. At a speed of 90, the second loop runs from 90
    // to 180 instead of jumping back to 0.
    spin->loopKind = LoopKind::Incremental;
    spin->unscaled = true;
    _rotateTween = spin;
}

void UIWaiting::StopRotate() {
    SetActivateInternal(false);
    if (_rotateTween) _rotateTween->kill();
    _rotateTween = nullptr;
    if (_circle) _circle->setLocalRotation(noRotation);
}

DESCRIBE(UIWaiting, Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(_root, _circle, _isClockwise, _rotateSpeed);
    METHODS(StartRotate, StopRotate, SetActivateInternal);
}
