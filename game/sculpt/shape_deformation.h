#pragma once

#include "game/sculpt/plastrel_realtime.h"

// A shape that cuts hair, or lets it grow, to its own form wherever it comes near.
class Plastrel_ShapeDeformation : public engine::Component {
public:
    engine::Ref<Plastrel_Realtime> plastrel_Realtime;
    engine::Ref<Plastrel_Model> plastrel_Model;
    bool autoTrigger = true;
    float triggerDistance = 0.5f;               // metres to the model's pivot
    float coolingTime = 0.6f, _coolingTime = 0; // seconds; the first one is kept for content
    BoundShape boundShape = BoundShape::Box;
    bool is_sculpting = false;
    std::function<void(bool)> onChangeState; // the hair changes, or has stopped to
    engine::Keep<BoxBound> _boxBound;
    engine::Keep<SphereBound> _sphereBound;
    engine::Keep<CapsuleBound> _capsuleBound;
    bool showGizmo = true; // kept for content

    ShapeBoundBase* shapeBound();
    void InitCallBack(std::function<void(bool)> callback) { onChangeState = std::move(callback); }
    void RemoveCallBack() { onChangeState = nullptr; }
    void DeformHairLength(float lengthOffset, bool isRaise);
    void DeformHairLengthEditor() { DeformHairLength(0.05f, false); }
    void RestoreHairLength();
    void onStart() override;
    void onFrame() override;

private:
    void stroke(ShapeBoundBase& bound, const engine::Vector3& normal, bool isRaise, float intensity);
    void tell(bool changes);
};
