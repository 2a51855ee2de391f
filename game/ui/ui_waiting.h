#pragma once

#include "engine/animation/tween.h"
#include "engine/scene/world.h"

// A turning circle that is shown while the player has to wait, even if the game is paused. There is only one.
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
    float _rotateSpeed = 360; // degrees per second
    engine::Keep<engine::Tween> _rotateTween;
};
