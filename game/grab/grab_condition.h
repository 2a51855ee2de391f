#pragma once

#include "engine/physics/contact.h"
#include "engine/scene/world.h"

namespace Hestan {
class Grabbable;
}

// Restricts grabbing: a grabbable can only be grabbed while `IsGrabbable` is true for all its conditions.
class GrabbableCondition : public engine::Component {
public:
    engine::Ref<Hestan::Grabbable> grabbable;
    bool canBeGrabbed = true;

    virtual bool IsGrabbable() { return canBeGrabbed; }
    void onStart() override;
};

// Allows only a hand that touches the patient's limb to grab it.
class LimbGrabbableCondition : public GrabbableCondition {
public:
    bool CouldBeingHeldByHand = true;
    float grabOffset = 0; // metres between the hand model and the skin
    engine::Vector3 LeftHitPointNormal{0}, LeftHitPointPosition{0}, RightHitPointNormal{0}, RightHitPointPosition{0};
    bool canRightGrabbed = false, canLeftGrabbed = false;

    float GrabOffset() { return grabOffset; }
    bool CanThisHandGrabbed(bool isRight) { return isRight ? canRightGrabbed : canLeftGrabbed; }
    engine::Vector3 GetHitPointNormal(bool isRight) { return isRight ? RightHitPointNormal : LeftHitPointNormal; }
    engine::Vector3 GetHitPointPosition(bool isRight) { return isRight ? RightHitPointPosition : LeftHitPointPosition; }
    void EnableGrabbedForce(bool couldBeGrabbed) { canBeGrabbed = couldBeGrabbed; }

    void onStart() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onContactEnd(const engine::Contact& contact) override;

private:
    void updateTouch(const engine::Contact& contact, bool touches);
    std::vector<engine::Ref<engine::Collider>> leftFingers, rightFingers; // touching the limb
};
