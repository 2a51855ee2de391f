#pragma once

#include "game/grab/grabbable.h"
#include "game/sculpt/plastrel_thread.h"

// A tool that heals: once a second while it is held and in use, what its ray meets on the patient gets a little better.
class RagdollSculptingRaycaster : public engine::Component {
public:
    int ragdollLayer = 0;                                                  // a mask
    float defaultRadius = 0.1f, defaultIntensity = 0.5f, defaultRange = 1; // metres, share, metres
    engine::Ref<engine::SceneObject> vertex; // the ray begins there, along its forward axis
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
