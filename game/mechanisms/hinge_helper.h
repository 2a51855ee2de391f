#pragma once

#include "engine/audio/clip.h"
#include "engine/physics/body.h"
#include "engine/ui/label.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// Reports the angle of a door or dial that turns about its y axis, and can click at regular steps.
class HingeHelper : public GrabbableEvents {
public:
    bool SnapToDegrees = false;
    float SnapDegrees = 5; // degrees between two steps; with 0, each change of the angle is a step
    engine::Ref<engine::SceneObject> SnapGraphics;
    engine::Keep<engine::AudioClip> SnapSound;
    float RandomizePitch = 0.001f, SnapHaptics = 0.5f;
    engine::Ref<engine::Label> LabelToUpdate;
    FloatEvent onHingeChange, onHingeSnapChange;

    void OnHingeChange(float hingeAmount) { onHingeChange.raise(hingeAmount); }
    void OnSnapChange(float yAngle);
    void OnRelease() override;
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<engine::Body> rigid;
    float lastDegrees = 0, lastSnapDegrees = 0;
};

}
