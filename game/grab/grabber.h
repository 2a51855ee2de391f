#pragma once

#include "engine/input/action.h"
#include "engine/physics/joint.h"
#include "game/grab/grab_types.h"
#include "game/grab/grabbable_events.h"
#include "game/grab/grabbables_in_trigger.h"
#include "game/grab/velocity_tracker.h"

class FixJoint;
class SpringController;

namespace Hestan {

class GrabPoint;
class HandBody;

// One on each hand, and on props that hold things: turns input into taking and letting go.
class Grabber : public engine::Component {
public:
    using Transform = engine::SceneObject;

    bool _onlyGrabSpecificItems = false;
    std::string _specificItemTag;
    bool IsProp = false;
    ControllerHand HandSide = ControllerHand::None;
    HoldType DefaultHoldType = HoldType::HoldDown;
    GrabButton DefaultGrabButton = GrabButton::Grip;
    engine::Keep<engine::InputAction> GrabAction;
    float GripAmount = 0.9f, ReleaseGripAmount = 0.5f; // pressed from here, released from there
    float GrabCheckSeconds = 0.5f;                     // how long a held grip stays fresh
    float currentGrabTime = 0;
    engine::Ref<Grabbable> EquipGrabbableOnStart;
    engine::Ref<Transform> HandsGraphics, _grabbableParent;
    engine::Ref<Grabbable> HeldGrabbable;
    bool ForceGrab = false, ForceRelease = false, CanDropRelease = true;
    double LastDropTime = 0;
    bool isSnapToParent = false; // then nothing is released
    float snapToParentSpeed = 10;
    bool isAutoAttach = false; // then input releases nothing
    engine::Ref<Grabbable> flyingGrabbable;
    float flyingTime = 0;
    engine::Vector3 handsGraphicsGrabberOffset{0}, handsGraphicsGrabberOffsetRotation{0};
    engine::Vector3 PreviousPosition{0};
    engine::Ref<Transform> DummyTransform, RigidGrabPoint;
    engine::Ref<engine::Body> rb;
    engine::Ref<engine::ConfigurableJoint> joint;
    bool FreshGrip = true;
    GrabbableEvent onGrabEvent, onAfterGrabEvent, onReleaseEvent;
    engine::Ref<VelocityTracker> velocityTracker;
    engine::Ref<HandBody> handPhysics;

    bool HoldingItem() const { return bool(HeldGrabbable); }
    bool RemoteGrabbingItem() const { return bool(flyingGrabbable); }
    GrabbablesInTrigger* GrabsInTrigger() const { return grabsInTrigger; }
    Grabbable* RemoteGrabbingGrabbable() const { return flyingGrabbable; }
    Transform& GrabbableParent() const { return _grabbableParent ? *_grabbableParent : object(); }
    SpringController* GetSpringController();

    virtual void updateFreshGrabStatus();
    virtual bool InputCheckGrab();
    virtual bool GetInputDownForGrabbable(Grabbable* item);
    virtual GrabButton GetGrabButton(Grabbable* item);
    virtual bool inputCheckRelease();
    virtual float GetGrabInput(GrabButton button) { return getGrabInput(button); }
    virtual float getGrabInput(GrabButton button);
    virtual bool getToggleInput(GrabButton button);
    virtual bool TryGrab();
    virtual void GrabGrabbable(Grabbable* item, bool forceEnableGrabTrans, GrabPoint* specifiedPoint);
    virtual void DidDrop(); // the item lets go of this hand
    virtual void HideHandGraphics();
    virtual void ResetHandGraphics();
    virtual void TryRelease();
    virtual engine::Vector3 GetGrabberAveragedVelocity();
    virtual engine::Vector3 GetGrabberAveragedAngularVelocity();
    virtual engine::Vector3 GetPhysicalVelocity();

    void SetGrabSpecificItem(const std::string& itemTag);
    void AllowGrabAll();
    void TeleportGrab(Grabbable* grabbable, GrabPoint* specifiedPoint);
    void OnRestPositon();
    void RemoteGrabGrabbable(Grabbable* item);
    bool IsFakeHand() const { return object().name() == "ClampPoint"; }
    void PullDownGrabbable();
    void PushIntoGrabbable(Grabbable* intoGrabbable, FixJoint*& fixJoint);
    void RefreshSpingController(Grabbable* intoGrabbable, FixJoint* fixJoint);
    void GrabItemRefreshSpingController(FixJoint* fixJoint);

    void onStart() override;
    void onFrame() override;
    void onDisable() override;

protected:
    DESCRIBED;
    HoldType getHoldType(Grabbable* item);
    Grabbable* getClosestOrRemote() const;
    void resetFlyingGrabbable();
    void checkGrabbableEvents();
    void toOrigin();
    float squeeze(GrabButton button); // of the controller or of `GrabAction`
    bool startRemoteGrab(Grabbable& item);
    bool mayTake(const Grabbable& item) const;
    bool isControllerLost();

    engine::Ref<GrabbablesInTrigger> grabsInTrigger;
    engine::Ref<Grabbable> previousClosest, previousClosestRemote;
    engine::Ref<Transform> handsGraphicsParent;
    engine::Pose handsGraphicsPose, origin; // local
    bool isAway = false;                    // at a thing that it was brought to
    engine::Vector3 handsGraphicsScale{1};
    engine::Ref<InputBridge> input;
    engine::Ref<SpringController> _springController;
    std::string fixedJointControllerName = "fixedJointController";
    engine::Ref<Transform> fixedJointController;
    bool mustLetGo = false; // lost its item to the other hand with the button still down
    float awayFor = 1e9f;   // seconds since the controller was there
};

}
