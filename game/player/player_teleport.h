#pragma once

#include "engine/graphics/line.h"
#include "engine/input/action.h"
#include "game/controls/vr_ui_system.h"
#include "game/player/player_controller.h"
#include "game/player/player_gravity.h"
#include "game/render/screen_fader.h"

namespace Hestan {

class LocomotionManager;

// A spot where the player lands exactly.
class TeleportDestination : public engine::Component {
public:
    engine::Ref<engine::SceneObject> DestinationTransform;
    bool ForcePlayerRotation = false;
    engine::Event<> OnPlayerTeleported;
};
class InvalidTeleportArea : public engine::Component {}; // nobody lands on its collider

// Sends whoever walks into it elsewhere.
class TeleportPlayerOnEnter : public engine::Component {
public:
    engine::Ref<engine::SceneObject> TeleportDestination;
    void onTriggerEnter(engine::Collider& other) override;
};

enum class TeleportControls { ThumbstickRotate, ThumbstickDown, BButton, None };

// Aims an arc from a hand and moves the rig to where it ends, once the stick is let go.
class PlayerTeleport : public engine::Component {
public:
    using Transform = engine::SceneObject;

    engine::Ref<engine::LineRenderer> TeleportLine;
    engine::Color ValidTeleport{0, 1, 0, 1}, InvalidTeleport{1, 0, 0, 1};
    ControllerHand HandSide = ControllerHand::Left;
    engine::Ref<Transform> TeleportBeginTransform,
        TeleportBeginTransformAlt;              // where the arc starts: left hand, other hand
    engine::Ref<Transform> TeleportDestination; // below the marker: the landing point, which must be free
    engine::Ref<Hestan::TeleportDestination> DestinationObject;
    engine::Ref<Transform> TeleportMarker, DirectionIndicator;
    float MaxRange = 20;
    int SegmentCount = 1000;
    float SimulationVelocity = 500; // metres a second for a second of a physics step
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
    struct Grounding;
    struct Covering;
    void setupVariables();
    bool isScrolling() const; // the left hand points at a list that its stick moves
    bool holdsStick(const engine::Vector2& axis);
    engine::Vector3 arcStart(const engine::SceneObject& hand) const;
    bool mayLandOn(engine::Collider& ground);
    bool wouldStandIn(const engine::Vector3& place);
    void setFades(bool covered);
    void endFade();
    void tellArrival();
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
    bool _reachThumbThreshold = false, setVariables = false;
    int _invalidFrames = 0;
    float _initialLineWidth = 0.02f;
    std::optional<float> usualFadeSpeed; // of the fader, while a teleport has set its own
    bool isCovered = false;              // the view, by a teleport
    engine::Ref<engine::Collider> _hitObject;
    std::vector<engine::Vector3> segments;
};

}
