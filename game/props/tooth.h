#pragma once

#include "game/grab/grab_condition.h"
#include "game/props/tweezer_pullable.h"

// A tooth. It is fixed in the mouth and can only be grabbed with tweezers. Once they have pulled it out and released
// it, it falls like other objects.
class ToothController : public engine::Component {
public:
    bool IsPullOut = false;

    void OnPullOut();
    void OnForceDrop();
    void OnRelease();

    void onCreate() override;
    void onStart() override;
    void onTriggerEnter(engine::Collider& collider) override;

private:
    void setSolid(bool solid);
    engine::Ref<engine::Body> body;
    engine::Ref<Hestan::Grabbable> item;
    engine::Ref<TweezerPullableController> pullable;
    engine::Ref<GrabbableCondition> condition;
};
