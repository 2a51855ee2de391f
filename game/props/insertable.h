#pragma once

#include "engine/scene/routine.h"
#include "game/grab/grabbable.h"

class ExtensionsBehaviourTree;
class Insertor;

// A prop that fits into a socket. Near the socket it leaves the hand and snaps in. To take it out, a hand has to pull
// it far enough away; if released earlier, it snaps back.
class Insertable : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;

    float AttachThreshold = 0.05f, DetachThreshold = 0.15f; // metres from the socket's attach point
    float VibrationFrequency = 0.2f, VibrationAmplitude = 0.2f;
    engine::Keep<engine::Table> LuaObject;
    Script LuaOnStartInsert, LuaOnInsertProgress, LuaOnAttachTarget, LuaOnStartRemoval, LuaOnRemovalProgress,
        LuaOnDetachTarget;

    bool IsAttached() const { return isAttached; }
    bool InInsertingProgress() const { return isInserting; }
    bool InRemovalProgress() const { return isRemoving; }

    void StartInsert(Insertor* insertor);
    void StartRemoval(Hestan::Grabber* grabber);
    void EndProgress();
    void AttachTarget();
    void DetachTarget();
    void DisableCollision() { switchColliders(false); }
    void EnableCollision() { switchColliders(true); }
    void OnInsertorGrabbed(Hestan::Grabber* grabber);
    void OnInsertorReleased();

    void onCreate() override;
    void onFrame() override;

private:
    DESCRIBED;
    void switchColliders(bool on);
    void listenToSocket(bool listens);
    void startVibration();
    engine::Routine vibrate();

    engine::Ref<Hestan::Grabbable> item;
    Hestan::ControllerHand handSide = Hestan::ControllerHand::None;
    engine::Ref<Insertor> targetInsertor;
    engine::Ref<engine::SceneObject> attachPoint, formerParent;
    engine::Ref<engine::Body> body;
    bool isAttached = false, isInserting = false, isRemoving = false;
    bool isLockedToSocket = false;                 // true: the prop is moved to the attach point in each frame
    bool wasKinematic = false, usedGravity = true; // state of the body before it was inserted
    engine::Keep<engine::RunningRoutine> vibration;
};

// A socket, with a trigger around it.
class Insertor : public engine::Component {
public:
    engine::Ref<engine::SceneObject> AttachPoint;
    engine::Ref<Hestan::Grabbable> GrabbableComp; // while a hand holds this, the other can grab the inserted prop

    void OnInsertableAttached(Insertable*) {}
    void OnInsertableDetached(Insertable*) {}
    void onTriggerEnter(engine::Collider& collider) override;
};

// On an item such as earwax on a swab: when the item touches an ear, calls the item's script, which attaches it to the
// ear.
class InsertIntoEarHelper : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<FixJoint> fixJoint;
    void onTriggerEnter(engine::Collider& collider) override;
};
