#pragma once

#include "game/grab/grabbable.h"
#include "game/sculpt/plastrel_thread.h"

// A healing tool: while it is held and in use, it heals the skin that its ray hits a little, once a second.
class RagdollSculptingRaycaster : public engine::Component {
public:
    int ragdollLayer = 0;                    // a mask, despite the name
    float defaultRadius = 0.1f;              // metres
    float defaultIntensity = 0.5f;           // 0 to 1
    float defaultRange = 1;                  // length of the ray, metres
    engine::Ref<engine::SceneObject> vertex; // start of the ray, which follows its forward axis
    BrushState brushState = BrushState::Raise;
    SmoothingType smoothingType = SmoothingType::LaplacianFilter;
    engine::Ref<Hestan::Grabbable> grabbable;
    bool grabing = false, useing = false;
    int handside = 0;   // 1: right, 2: left
    float ray_time = 0; // seconds since the last ray

    void OnTriggerDown() { useing = true; }
    void OnTriggerUp() { useing = false; }
    void CheckTriggerState();
    void OnGrab(Hestan::Grabber* grabber);
    void OnRelease();
    void CheckRay();
    engine::Keep<SculptingInputData> GetSculptingInputFromRay(engine::Ray ray);
    void onStart() override;
    void onFrame() override;
};
