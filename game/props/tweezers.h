#pragma once

#include "engine/animation/tween.h"
#include "game/grab/grab_condition.h"
#include "game/grab/pass_through.h"
#include "game/grab/snap_zone.h"
#include "game/hands/hand_controller.h"
#include "game/hands/hand_physics.h"
#include "game/props/shape_change.h"
#include "game/props/tweezer_pullable.h"

class ExtensionsBehaviourTree;
class PunctureController;
class TweezersController;

// The ray between the tips of the tweezers. While the tweezers are open, it finds objects that they can pull out.
class ClampRaycaster : public engine::Component {
public:
    engine::Ref<TweezersController> _tweezersController;
    engine::Ref<Hestan::Grabber> _grabber;
    float _grabDistance = 10; // metres
    uint32_t _grabbableLayers = engine::defaultLayers;
    bool _snapToTarget = true; // the tweezers jump to the object that they take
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
    engine::Ref<Hestan::Grabbable> heldItem;
    engine::Ref<engine::SceneObject> heldRoot;
};

// Tweezers. Scripts close the two arms; a small grabber between the tips holds what they catch.
class TweezersController : public engine::Component {
public:
    using Transform = engine::SceneObject;
    enum class ActionType { None, Clamp, Release };
    static constexpr float POOP_VOLUME_EXTRACT_AMOUNT = 0.2f; // the tweezers take only a portion of a larger volume
    static constexpr float POOP_SMALL_SCALE_FACTOR = 0.585f, POOP_MIN_SCALE = 0.2f; // for scripts

    engine::Ref<ExtensionsBehaviourTree> enc;
    engine::Ref<engine::Body> bodyRigidbody;
    engine::Ref<PropItem> propItem;
    engine::Ref<Hestan::Grabbable> selfGrabbable;
    engine::Ref<Hestan::Grabber> clampGrabber;
    engine::Ref<ClampRaycaster> clampRaycaster;
    engine::Ref<Transform> leftClampArm, rightClampArm;
    float leftMinAngle = -1.2f, rightMinAngle = 0.6f; // degrees about z when closed
    float leftMaxAngle = 0, rightMaxAngle = 0;        // degrees about z when open, read from the template
    engine::Ref<Transform> clampPoint;
    // For scripts: names of the items that the tweezers may take. The engine doesn't check them.
    std::vector<std::string> allowGrabbableNames{"virus",     "poop_eaten(Clone)", "stone_broken(Clone)", "virus_cold",
                                                 "globefish", "small_poop",        "earwax_2(Clone)"};
    bool _generatingNoseHair = false; // for scripts; the engine doesn't use it
    engine::Ref<ShapeChangeProxy> shapeChangeProxy;
    float inClampingValue = 0; // 0 open, 1 closed
    engine::Ref<LimbGrabbableCondition> _clampingLimb;
    bool IsMouthOpen = false, KeepMouseOpen = false, IsRaycasterClamping = false;
    float TargetClampOffset = 0;     // for scripts; the engine doesn't use it
    float clampWait = 0.8f;          // `inClampingValue` at which the arms lift an object out
    float clampAnimationLast = 0.4f; // seconds

    float ExactClampValue() const { return touchValue; }
    void setExactClampValue(float value) { touchValue = std::min(value, 0.95f); }
    bool InUsed() const { return selfGrabbable && selfGrabbable->GetPrimaryGrabber(); }
    Hestan::Grabber* ClampGrabber() const { return clampGrabber; }
    Hestan::Grabbable* DroppingGrabbable() const { return liftedItem; }

    void OnGrab();
    void OnRelease();
    void UpdateClampingValue(float value);
    void TryReleaseByGrabber();
    void SwitchGrabMode(bool drag);
    bool ClampGrabbableByUI(Hestan::Grabbable* grabbable);
    void EndClampGrabbableByUI();
    void TryExtractPoopPortion(Hestan::Grabbable* originalPoop, PropItem* originalPoopPropItem);
    void ClampGrabbableFromLua(Hestan::Grabbable* grabbable);
    void AdjustClampValueByCollider(engine::Collider*) { minOpening = 0.4f; }
    void letArmsClose() { minOpening = 0; }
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

    bool isPimpleClamped = false, isExtractingPoop = false, isLiftPending = false, isRegripping = false;
    float touchValue = 0; // `inClampingValue` at which the arms touched the held item
    float minOpening = 0; // minimum opening of the arms, 0 to 1
    ActionType _actionType = ActionType::None;
    engine::Ref<Hestan::HandPhysics> leftHand, rightHand;
    engine::Ref<Hestan::HandController> handController;
    engine::IgnoredCollisions handAndItem;
    // The object to lift out of the patient, and the component that holds it there.
    engine::Ref<Hestan::Grabbable> liftedItem;
    engine::Ref<PunctureController> liftedPuncture;
    engine::Ref<TweezerPullableController> liftedPullable;
    engine::Ref<Hestan::SnapZone> liftedSnapZone;
    engine::Keep<engine::Tween> lifting;
};
