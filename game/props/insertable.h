#pragma once

#include "engine/scene/routine.h"
#include "game/grab/grabbable.h"

class ExtensionsBehaviourTree;
class Insertor;

// A prop that is put into a socket: brought near enough it leaves the hand and sits there, until a hand pulls it far
// enough away. Let go half way, it goes back.
class Insertable : public engine::Component {
public:
    using Script = engine::Keep<engine::Function>;

    float AttachThreshold = 0.05f, DetachThreshold = 0.15f; // metres from the socket's point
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

    engine::Ref<Hestan::Grabbable> _grabbable;
    Hestan::ControllerHand _heldByHandSide = Hestan::ControllerHand::None;
    engine::Ref<Insertor> _targetInsertor;
    engine::Ref<engine::SceneObject> _targetAttachPoint, formerParent;
    engine::Ref<engine::Body> _rigidbody;
    bool isAttached = false, isInserting = false, isRemoving = false;
    bool _isLockPosition = false;                  // it sits on the point
    bool wasKinematic = false, usedGravity = true; // before it sat in the socket
    engine::Keep<engine::RunningRoutine> vibration;
};

// A socket, with a trigger around it.
class Insertor : public engine::Component {
public:
    engine::Ref<engine::SceneObject> AttachPoint;
    engine::Ref<Hestan::Grabbable> GrabbableComp; // while a hand holds the socket, what sits in it can be taken

    void OnInsertableAttached(Insertable*) {}
    void OnInsertableDetached(Insertable*) {}
    void onTriggerEnter(engine::Collider& collider) override;
};

// On what hangs at a tool, as earwax on a swab: it asks its scripts to hang it on an ear that it touches.
class InsertIntoEarHelper : public engine::Component {
public:
    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<FixJoint> fixJoint;
    void onTriggerEnter(engine::Collider& collider) override;
};
