#pragma once

#include "game/sculpt/model_binding_helper.h"

// Gives a patient bruises from an earlier fight, as soon as the skin is initialized.
class BlackAndBlue : public engine::Component {
public:
    struct HurtPair {
        engine::Ref<Plastrel_ModelBindingHelper> target;
        engine::Ref<engine::SceneObject> RayTarget; // position of the blow; its forward axis is the direction
    };
    engine::Vector2 HitRadioMinMax{0.01f, 0.1f}, HitIndentityMinMax{1, 10};
    std::vector<HurtPair> HurtPairs;
    engine::Ref<Plastrel_Model> model; // the model bruised last

    int getHurtCount() const { return int(HurtPairs.size()); }
    bool GenHurt(int idx);
    void onStart() override { hurting = start(hurtAll()); }
    void onEnable() override;

private:
    engine::Routine hurtAll();
    engine::RoutineHandle hurting;
    size_t next = 0; // index of the first pair that has not bruised its target yet
};
