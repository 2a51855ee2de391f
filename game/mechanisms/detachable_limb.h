#pragma once

#include "engine/physics/body.h"
#include "game/grab/grabber.h"

namespace Hestan {

// A part that a hand can tear off: the part shrinks away, and the hand gets a loose copy of it.
class DetachableLimb : public engine::Component {
public:
    engine::Ref<engine::SceneObject> ShrinkBone, ReplaceGrabbableWith,
        EnableOnDetach; // the part, the copy, what is seen then
    void DoDismemberment(Grabber* grabbedBy);
    void ReverseDismemberment(); // the copy stays where it is
};

class CustomCenterOfMass : public engine::Component {
public:
    engine::Vector3 CenterOfMass{0};                        // in the body's own space
    engine::Ref<engine::SceneObject> CenterOfMassTransform; // a marker that counts instead
    bool ShowGizmo = true;

    virtual void SetCenterOfMass(const engine::Vector3& center);
    virtual engine::Vector3 getThisCenterOfMass() const {
        return CenterOfMassTransform ? CenterOfMassTransform->localPosition() : CenterOfMass;
    }
    void onStart() override;

private:
    engine::Ref<engine::Body> rigid;
};

}
