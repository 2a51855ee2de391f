#pragma once

#include "engine/graphics/line.h"
#include "engine/input/action.h"
#include "game/controls/vr_ui_system.h"
#include "game/player/player_controller.h"
#include "game/player/player_gravity.h"
#include "game/render/screen_fader.h"

namespace Hestan {

class LocomotionManager;

// A fixed landing point for teleports that hit this object.
class TeleportDestination : public engine::Component {
public:
    engine::Ref<engine::SceneObject> DestinationTransform; // 1 m above the landing point; null: this object's origin
    bool ForcePlayerRotation = false;
    engine::Event<> OnPlayerTeleported;
};
class InvalidTeleportArea : public engine::Component {}; // the player can't teleport onto colliders of its object

// Teleports a player who enters its trigger.
class TeleportPlayerOnEnter : public engine::Component {
public:
    engine::Ref<engine::SceneObject> TeleportDestination;
    void onTriggerEnter(engine::Collider& other) override;
};

enum class TeleportControls { ThumbstickRotate, ThumbstickDown, BButton, None };

// Shows an arc from a hand while aiming, and teleports the player to its end when the stick is released.
class PlayerTeleport : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<engine::LineRenderer> TeleportLine;
    engine::Color ValidTeleport{0, 1, 0, 1}, InvalidTeleport{1, 0, 0, 1};
    ControllerHand HandSide = ControllerHand::Left;
    engine::Ref<Transform> TeleportBeginTransform;    // start of the arc for the left hand
    engine::Ref<Transform> TeleportBeginTransformAlt; // start of the arc for the right hand
    engine::Ref<Transform> TeleportDestination; // 1 m above the landing point; a child of the marker, in free space
    engine::Ref<Hestan::TeleportDestination> DestinationObject; // the one aimed at, or reached by the last teleport
    engine::Ref<Transform> TeleportMarker, DirectionIndicator;
    float MaxRange = 20; // unused, kept for existing content
    int SegmentCount = 1000;
    float SimulationVelocity = 500; // initial speed of the arc in metres per second, divided by the physics step
    float SegmentScale = 0.01f;     // metres
    uint32_t CollisionLayers = 0, ValidLayers = 0;
    TeleportControls ControlType = TeleportControls::ThumbstickRotate;
    engine::Keep<engine::InputAction> InitiateTeleportAction;
    bool AllowTeleportRotation = true, ForceStraightArrow = false, UpdateMovement = true;
    float MaxSlope = 60; // degrees
    float TeleportYOffset = 0;
    bool FadeScreenOnTeleport = true;
    float TeleportFadeSpeed = 10, TeleportDelay = 0.2f;
    engine::Keep<engine::PhysicsMaterial> FrictionMaterial;
    engine::Ref<VRUISystem> vRUISystem;

    static inline engine::PerWorld<engine::Event<>> OnBeforeTeleportFade;

    Transform* teleportTransform();
    engine::Vector2 handedThumbstickAxis();
    bool AimingTeleport();
    void EnableTeleportation();
    void DisableTeleportation();
    void TeleportPlayer(const engine::Vector3& destination, const engine::Quaternion& rotation);
    void TeleportPlayerNoAuto(const engine::Vector3& destination, const engine::Quaternion& rotation);
    void TeleportPlayerToTransform(Transform& destination);
    void DoCheckTeleport();
    void TryOrHideTeleport();

    virtual void calculateParabola();
    virtual bool teleportClear();
    virtual void hideTeleport();
    virtual void updateTeleport();
    virtual void rotateMarker();
    virtual void tryTeleport();
    virtual void BeforeTeleportFade();
    virtual void BeforeTeleport();
    virtual void BeforeTeleportNoAuto();
    virtual void AfterTeleport();
    virtual void AfterTeleportNoAuto();
    virtual bool KeyDownForTeleport();
    virtual bool KeyUpFromTeleport();

    void onStart() override;
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override;
    void onAfterFrame() override;

private:
    DESCRIBED;
    struct PhysicsPause;
    struct FadeGuard;
    void setupVariables();
    void stopAiming();
    bool isScrolling() const; // true while the left hand points at a list; its stick then scrolls the list
    bool holdsStick(const engine::Vector2& axis);
    engine::Vector3 arcStart(const engine::SceneObject& hand) const;
    bool mayLandOn(engine::Collider& ground);
    bool hasFloor() const;
    void fadeView(bool covered);
    void endFade();
    void notifyArrival();
    engine::Routine doTeleport(const engine::Vector3& position, const engine::Quaternion& rotation, bool turns,
                               bool automatic);
    engine::Routine moveRig(engine::Vector3 position, engine::Quaternion rotation, bool turns, bool automatic);

    engine::Ref<engine::CharacterCapsule> controller;
    engine::Ref<HestanPlayerController> playerController;
    engine::Ref<PlayerGravity> playerGravity;
    engine::Ref<engine::Body> playerRigid;
    engine::Ref<Transform> cameraRig;
    engine::Ref<ScreenFader> fader;
    bool aimingTeleport = false, validTeleport = false, teleportationEnabled = true;
    bool isStickPushed = false, setVariables = false;
    engine::Pose aimedPose; // of the marker when the player last aimed, in world coordinates
    int invalidFrames = 0;
    float initialLineWidth = 0.02f;
    std::optional<float> usualFadeSpeed; // the fader's own speed, while a teleport overrides it
    bool isCovered = false;              // true while a teleport keeps the view faded out
    engine::Ref<engine::Collider> hitCollider;
    std::vector<engine::Vector3> segments;
};

}
