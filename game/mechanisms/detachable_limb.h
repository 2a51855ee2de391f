#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabber.h"

namespace Hestan {

// A body part that a hand can tear off: the original is hidden, and the hand gets a loose copy.
class DetachableLimb : public engine::Component {
public:
    engine::Ref<engine::SceneObject> ShrinkBone;           // the original part
    engine::Ref<engine::SceneObject> ReplaceGrabbableWith; // the copy for the hand
    engine::Ref<engine::SceneObject> EnableOnDetach;       // shown while the part is off
    void DoDismemberment(Grabber* grabbedBy);
    void ReverseDismemberment(); // shows the original again; the copy stays where it is
};

class CustomCenterOfMass : public engine::Component {
public:
    engine::Vector3 CenterOfMass{0};                        // in the body's local space
    engine::Ref<engine::SceneObject> CenterOfMassTransform; // its local position replaces `CenterOfMass`
    bool ShowGizmo = true;                                  // unused, kept for existing content

    virtual void SetCenterOfMass(const engine::Vector3& center);
    virtual engine::Vector3 getThisCenterOfMass() const {
        return CenterOfMassTransform ? CenterOfMassTransform->localPosition() : CenterOfMass;
    }
    void onStart() override;

private:
    engine::Ref<engine::Body> rigid;
};

}
