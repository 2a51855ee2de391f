#pragma once

#include "engine/physics/ignored_collisions.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"

namespace Hestan {

// Makes a sharp item, whose tip is ahead on its y axis, stick in an object that it hits hard enough. The object can
// then slide along this axis, as the hands push and pull, until it is pulled off.
class PunctureCollider : public engine::Component {
public:
    float FRequiredPenetrationForce = 150;               // newtons
    float MinPenetration = 0.01f, MaxPenetration = 0.2f; // metres
    float BreakDistance = 0.2f;                          // metres at which the object comes off; 0 for never
    bool HasPunctured = false;
    engine::Ref<engine::SceneObject> PuncturedObject;
    float PunctureValue = 0; // metres by which the object lags behind its anchor
    float TargetDistance = 0;

    virtual void UpdatePunctureValue();
    virtual void MovePunctureUp() { moveAnchor(1); }
    virtual void MovePunctureDown() { moveAnchor(-1); }
    virtual void CheckBreakDistance();
    virtual void CheckPunctureRelease();
    virtual void AdjustJointMass();
    virtual void ApplyResistanceForce();
    virtual void DoPuncture(engine::Collider* colliderHit, const engine::Vector3& connectPosition);
    virtual bool CanPunctureObject(engine::SceneObject* go);
    void SetPenetration(float penetrationAmount);
    void ReleasePuncture();

    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;
    void onDisable() override { ReleasePuncture(); }
    void onDestroy() override { ReleasePuncture(); }

private:
    void makeHelper(engine::SceneObject& struck);
    void moveAnchor(float direction);
    void setAnchorHeight(float height);
    bool isHeld() const { return thisGrabbable && thisGrabbable->BeingHeld; }

    engine::Ref<engine::Collider> col;
    engine::IgnoredCollisions::Colliders ownColliders; // the item's, which pass through the punctured object
    engine::IgnoredCollisions passing;
    engine::Ref<engine::Body> rigid;
    engine::Ref<engine::SceneObject> jointHelper; // the body to which the object is joined
    engine::Ref<engine::ConfigurableJoint> jointHelperJoint;
    engine::Ref<Grabbable> thisGrabbable;
    engine::Ref<engine::FixedJoint> fj;
    float previousPunctureValue = 0, yPuncture = 0, yPunctureMin = 0, yPunctureMax = 0;
};

}
