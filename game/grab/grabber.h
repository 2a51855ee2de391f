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

// Grabs and releases items by the player's input. Each hand has one, and so has each prop that can hold items.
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
    float GripAmount = 0.9f;        // grip value, 0 to 1, from which the hand grabs
    float ReleaseGripAmount = 0.5f; // grip value, 0 to 1, at which the hand releases
    float GrabCheckSeconds = 0.5f;  // seconds after which a closed hand no longer grabs the items that it reaches
    float currentGrabTime = 0;
    engine::Ref<Grabbable> EquipGrabbableOnStart;
    engine::Ref<Transform> HandsGraphics, _grabbableParent;
    engine::Ref<Grabbable> HeldGrabbable;
    bool ForceGrab = false, ForceRelease = false, CanDropRelease = true;
    double LastDropTime = 0;
    bool isSnapToParent = false;  // true: `TryRelease` does nothing
    float snapToParentSpeed = 10; // unused, kept for existing content
    bool isAutoAttach = false;    // true: the player's input doesn't release the item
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
    // Where the hand closes. An obstacle, for example another part of the item, may have stopped the hand before.
    engine::Pose closingPose() const;
    // The palm, and the point where thumb and fingertips meet. The hand takes the item that is closest to both.
    std::array<engine::Vector3, 2> gripPoints() const;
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
    virtual void DidDrop(); // called by the item when it leaves this hand
    virtual void HideHandGraphics();
    virtual void ResetHandGraphics();
    virtual void TryRelease();
    virtual engine::Vector3 GetGrabberAveragedVelocity() const;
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
    void returnToOrigin();
    float squeeze(GrabButton button); // the larger of the controller's and `GrabAction`'s values
    bool startRemoteGrab(Grabbable& item);
    bool mayGrab(const Grabbable& item) const;
    bool isControllerLost();

    engine::Ref<GrabbablesInTrigger> grabsInTrigger;
    engine::Ref<Grabbable> previousClosest, previousClosestRemote;
    engine::Ref<Transform> handsGraphicsParent;
    engine::Pose handsGraphicsPose, origin; // local
    bool isAway = false;                    // true: `TeleportGrab` has moved the hand to an item
    engine::Vector3 handsGraphicsScale{1};
    engine::Ref<InputBridge> input;
    engine::Ref<SpringController> springController;
    std::string fixedJointControllerName = "fixedJointController";
    engine::Ref<Transform> fixedJointController;
    // True after the item left the hand while the grab button was pressed: no new grab until the button is released.
    bool waitsForRelease = false;
    static constexpr float neverConnected = 1e9f;
    float controllerLostFor = neverConnected; // seconds since the controller was last connected
};

}
