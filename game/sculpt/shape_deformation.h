#pragma once

#include "game/sculpt/plastrel_realtime.h"

// A volume that trims the hair of a nearby model, or lets it grow, up to the volume's surface.
class Plastrel_ShapeDeformation : public engine::Component {
public:
    engine::Ref<Plastrel_Realtime> plastrel_Realtime;
    engine::Ref<Plastrel_Model> plastrel_Model;
    bool autoTrigger = true;
    float triggerDistance = 0.5f; // metres to the model's pivot
    float coolingTime = 0.6f;     // unused, kept for existing content
    float _coolingTime = 0;       // seconds until the next stroke
    BoundShape boundShape = BoundShape::Box;
    bool is_sculpting = false;
    // Called with true when the hair starts to change, with false when it stops.
    std::function<void(bool)> onChangeState;
    engine::Keep<BoxBound> _boxBound;
    engine::Keep<SphereBound> _sphereBound;
    engine::Keep<CapsuleBound> _capsuleBound;
    bool showGizmo = true; // unused, kept for existing content

    ShapeBoundBase* shapeBound();
    void InitCallBack(std::function<void(bool)> callback) { onChangeState = std::move(callback); }
    void RemoveCallBack() { onChangeState = nullptr; }
    void DeformHairLength(float lengthOffset, bool isRaise);
    void DeformHairLengthEditor() { DeformHairLength(0.05f, false); }
    void RestoreHairLength();
    void onStart() override;
    void onFrame() override;
    void onDisable() override { stop(); }

private:
    void stroke(ShapeBoundBase& bound, const engine::Vector3& normal, bool isRaise, float intensity);
    void tell(bool changes);
    void stop();            // reports that the hair no longer changes
    bool hasStroke = false; // true: a stroke of this tool may still change the hair
};
