#pragma once

#include "game/grab/grab_condition.h"
#include "game/props/tweezer_pullable.h"

// A tooth: fast in the mouth, out of reach for fingers, until tweezers have pulled it and let it go.
class ToothController : public engine::Component {
public:
    bool IsPullOut = false;

    void OnPullOut() { IsPullOut = true; }
    void OnForceDrop();
    void OnRelease();

    void onCreate() override;
    void onStart() override;
    void onTriggerEnter(engine::Collider& collider) override;

private:
    void setSolid(bool solid);
    engine::Ref<engine::Body> _rigidbody;
    engine::Ref<Hestan::Grabbable> _grabbable;
    engine::Ref<TweezerPullableController> _pullable;
    engine::Ref<GrabbableCondition> _grabbableCondition;
};
