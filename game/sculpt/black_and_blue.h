#pragma once

#include "game/sculpt/model_binding_helper.h"

// A patient who has been in a fight before: bruises that are there once its skin is.
class BlackAndBlue : public engine::Component {
public:
    struct HurtPair {
        engine::Ref<Plastrel_ModelBindingHelper> target;
        engine::Ref<engine::SceneObject> RayTarget; // where it was hit, and its forward axis from where
    };
    engine::Vector2 HitRadioMinMax{0.01f, 0.1f}, HitIndentityMinMax{1, 10};
    std::vector<HurtPair> HurtPairs;
    engine::Ref<Plastrel_Model> model; // that was bruised last

    int getHurtCount() const { return int(HurtPairs.size()); }
    bool GenHurt(int idx);
    void onStart() override { start(hurtAll()); }

private:
    engine::Routine hurtAll();
};
