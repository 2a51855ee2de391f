#pragma once

#include "game/grab/fix_joint.h"
#include "game/props/on_body.h"

// A swab that goes into a nostril and slides back and forth there, until a hand pulls it out.
class NasalSwabController : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<Transform> swabTip;
    float attachDepth = 0.03f, disattachDistance = 0.02f, initValue = 0.06f; // unused; kept for existing content
    float insertDepth = 0.03f; // metres that the swab can be pushed deeper, or pulled back before it comes out
    engine::Keep<engine::Table> luaObject;
    engine::Keep<engine::Function> luaOnSwabAttach; // called with `luaObject` and the hand
    engine::Ref<engine::Collider> nostrilCollider;  // for `TextTriggerEnter` only
    engine::Ref<engine::Collider> swabCollider;     // unused; kept for existing content
    engine::Ref<Transform> _springController;

    bool isGrabbed() const { return thisGrabbable && thisGrabbable->BeingHeld; }
    bool wasInsert() const { return isInserted; }
    void TextTriggerEnter();
    void Reset(); // takes the swab out of the nose and restores its normal physics
    void FixJointBreak() { Reset(); }

    void onStart() override;
    void onFrame() override;
    void onDestroy() override;
    void onTriggerEnter(engine::Collider& collider) override;

private:
    DESCRIBED;
    void attach(Hestan::Grabber* hand);
    void pin(Hestan::Grabber* hand);
    void OnGrabEvent(Hestan::Grabber* grabber);
    void OnGrabReleaseEvent(Hestan::Grabber*);
    void OnPullOff(Hestan::Grabbable*);
    void OnFixJointBreak();
    bool isTornOut() const;
    void unpin();

    bool isInserted = false, isEntered = false;
    double cameOutAt = -1; // game time
    engine::Ref<Transform> targetNostril;
    engine::Vector3 insertionDirection{0};
    engine::Ref<Hestan::Grabbable> thisGrabbable;
    float tipDistance = 0;
    engine::Ref<FixJoint> fixJoint;
    StuckIn nose;
    engine::IgnoredCollisions passing; // the swab passes through the patient until it is out and clear of them
};
