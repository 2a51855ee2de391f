#pragma once

#include "engine/animation/tween.h"
#include "engine/scene/world.h"

// A circle that turns while the player has to wait, also while the game stands still. There is one.
class UIWaiting : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<UIWaiting>> Instance;

    void StartRotate();
    void StopRotate();
    void SetActivateInternal(bool active);

    void onCreate() override;
    void onDestroy() override { StopRotate(); }

private:
    DESCRIBED;
    engine::Ref<engine::SceneObject> _root, _circle;
    bool _isClockwise = true;
    float _rotateSpeed = 360; // degrees a second
    engine::Keep<engine::Tween> _rotateTween;
};
