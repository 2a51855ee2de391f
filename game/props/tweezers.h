#pragma once

#include "engine/animation/tween.h"
#include "game/grab/grab_condition.h"
#include "game/grab/passing.h"
#include "game/grab/snap_zone.h"
#include "game/hands/hand_controller.h"
#include "game/hands/hand_physics.h"
#include "game/props/shape_change.h"
#include "game/props/tweezer_pullable.h"

class ExtensionsBehaviourTree;
class PunctureController;
class TweezersController;

// The ray between the tips of the tweezers: while their mouth is open it finds what they could pull out.
class ClampRaycaster : public engine::Component {
public:
    engine::Ref<TweezersController> _tweezersController;
    engine::Ref<Hestan::Grabber> _grabber;
    float _grabDistance = 10; // metres
    uint32_t _grabbableLayers = engine::defaultLayers;
    bool _snapToTarget = true; // the tweezers jump to what they take
    engine::Ref<Hestan::Grabbable> HoveredGrabbable;
    bool _isEnabled = true;

    bool IsGrabbing() const { return isGrabbing; }
    void TryGrab();
    void TryClamp();
    void TryPullOut();
    void TryReleasePull();
    void EnableClampRaycaster() { _isEnabled = true; }
    void DisableClampRaycaster();

    void onFrame() override;

private:
    DESCRIBED;
    bool begin(bool jumps);
    void TeleportToGrabbable();
    bool isGrabbing = false;
    engine::Ref<Hestan::Grabbable> _heldGrabbable;
    engine::Ref<engine::SceneObject> _heldOriginalRoot;
};

// Tweezers: two arms that the scripts close, and between their tips a small grabber that holds what they have caught.
class TweezersController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class ActionType { None, Clamp, Release };
    static constexpr float POOP_VOLUME_EXTRACT_AMOUNT = 0.2f;                       // the most that they take whole
    static constexpr float POOP_SMALL_SCALE_FACTOR = 0.585f, POOP_MIN_SCALE = 0.2f; // for scripts

    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Body> bodyRigidbody;
    engine::Ref<PropItem> propItem;
    engine::Ref<Hestan::Grabbable> selfGrabbable;
    engine::Ref<Hestan::Grabber> clampGrabber;
    engine::Ref<ClampRaycaster> clampRaycaster;
    engine::Ref<Transform> leftClampArm, rightClampArm;
    float leftMinAngle = -1.2f, rightMinAngle = 0.6f; // degrees about z when closed
    float leftMaxAngle = 0, rightMaxAngle = 0;        // and open, as the template has them
    engine::Ref<Transform> clampPoint;
    std::vector<std::string> allowGrabbableNames{"virus",     "poop_eaten(Clone)", "stone_broken(Clone)", "virus_cold",
                                                 "globefish", "small_poop",        "earwax_2(Clone)"};
    bool _generatingNoseHair = false;
    engine::Ref<ShapeChangeProxy> shapeChangeProxy;
    float inClampingValue = 0; // 0 open, 1 closed
    engine::Ref<LimbGrabbableCondition> _clampingLimb;
    bool IsMouthOpen = false, KeepMouseOpen = false, IsRaycasterClamping = false;
    float TargetClampOffset = 0;
    float clampWait = 0.8f;          // how far closed the arms are when they lift a thing out
    float clampAnimationLast = 0.4f; // seconds

    float ExactClampValue() const { return _exactClampValue; }
    void setExactClampValue(float value) { _exactClampValue = std::min(value, 0.95f); }
    bool InUsed() const { return selfGrabbable && selfGrabbable->GetPrimaryGrabber(); }
    Hestan::Grabber* ClampGrabber() const { return clampGrabber; }
    Hestan::Grabbable* DroppingGrabbable() const { return _droppingGrabbable; }

    void OnGrab();
    void OnRelease();
    void UpdateClampingValue(float value);
    void TryReleaseByGrabber();
    void SwitchGrabMode(bool drag);
    bool ClampGrabbableByUI(Hestan::Grabbable* grabbable);
    void EndClampGrabbableByUI();
    void TryExtractPoopPortion(Hestan::Grabbable* originalPoop, PropItem* originalPoopPropItem);
    void ClampGrabbableFromLua(Hestan::Grabbable* grabbable);
    void AdjustClampValueByCollider(engine::Collider*) { _adaptiveClampValue = 0.4f; }
    void openArmsFreely() { _adaptiveClampValue = 0; }
    void DetachAndGrabItem();
    void SnapToGrab(Hestan::Grabbable* grabbable);

    void onCreate() override;
    void onEnable() override;
    void onStart() override;
    void onFrame() override;
    void onDisable() override;

private:
    DESCRIBED;
    void OnClampEvent(Hestan::Grabbable* grabbable);
    void OnLoosenEvent(Hestan::Grabbable* grabbable);
    void listenToClamp(bool listens);
    void regrip(const std::function<void()>& between);
    void letGoOfPimple();
    bool prepareLift(Hestan::Grabbable& item, PropType kind);
    void lift();
    void takePoopWhole(Hestan::Grabbable& poop, float scale);
    engine::Routine clampAtFrameEnd(engine::Ref<Hestan::Grabbable> item);

    bool _clampingObjectIsPimple = false, _isExtractingPoop = false, _isDropping = false, isRegripping = false;
    float _exactClampValue = 0;    // where the arms met what they hold
    float _adaptiveClampValue = 0; // how far open they stay at least
    ActionType _actionType = ActionType::None;
    engine::Ref<Hestan::HandPhysics> _leftHand, _rightHand;
    engine::Ref<Hestan::HandController> _handController;
    Passing handAndItem;
    engine::Ref<Hestan::Grabbable> _droppingGrabbable; // to be lifted out, and what holds it there:
    engine::Ref<PunctureController> _droppingPuncture;
    engine::Ref<TweezerPullableController> _droppingPullable;
    engine::Ref<Hestan::SnapZone> _droppingSnapZone;
    engine::Keep<engine::Tween> lifting;
};
