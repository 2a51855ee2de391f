#pragma once

#include "engine/physics/character.h"
#include "engine/physics/physics.h"
#include "game/grab/player_rig.h"
#include "game/hands/hand_physics.h"

namespace Hestan {

class PlayerTeleport;
class SmoothLocomotion;

enum class PlayerControllerType { CharacterController, Rigidbody };

// What climbing tells the body; the component that climbs derives from it.
class ClimbingBody : public engine::Component {
public:
    float ClimbingCapsuleHeight = 0.5f, ClimbingCapsuleCenter = -0.25f; // metres
    virtual bool GrippingAtLeastOneClimbable() { return false; }
};
// Looks down from an object's origin, which may have sunk a little into the ground: `way` is then below 0.
engine::Hit groundBelow(const engine::SceneObject& from, uint32_t layers, float& way);

// The root of the player's rig: keeps the body, a capsule, under the tracked head while the view stays where it is.
class HestanPlayerController : public PlayerRig {
public:
    using Transform = engine::SceneObject;

    ControllerBinding ScalePlayerInput = ControllerBinding::AButtonDown; // measures the player anew
    float armSpanToHeight = 1;
    float playerHeight = 1.88f, modelStandHeight = 1.88f, modelCurrentHeight = 1.88f; // metres
    float rotationHorizontal = 0, rotationVertical = 0; // degrees, of the camera rig once it is placed
    bool allowPlayerHeightAdjust = true;                // scale the rig; else the shown body
    bool MoveCharacterWithCamera = true, RotateCharacterWithCamera = true, ResizeCharacterHeightWithCamera = true;
    engine::Ref<Transform> TrackingSpace, CameraRig, CenterEyeAnchor;
    uint32_t GroundedLayers = 1;
    float DistanceFromGround = 0; // metres; the largest number over an abyss
    float DistanceFromGroundOffset = 0;
    float MinimumCapsuleHeight = 0.4f, MaximumCapsuleHeight = 3;
    double LastTeleportTime = 0;
    float CharacterControllerYOffset = -0.025f;
    float CameraHeight = 0; // of the head above the rig's floor
    bool ElevateCameraIfNoHMDPresent = true, EnableResetPlayerHeight = true;
    float ElevateCameraHeight = 1.8f;
    float MinElevation = -6000, MaxElevation = 6000;
    double LastPlayerMoveTime = 0;
    engine::Vector3 bornPosition{0};
    engine::Quaternion bornRotation = engine::noRotation;

    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<engine::Body> playerRigid;
    engine::Ref<engine::CapsuleCollider> playerCapsule;
    engine::Ref<SmoothLocomotion> smoothLocomotion;
    engine::Ref<ClimbingBody> playerClimbing;
    engine::Ref<PlayerTeleport> teleport;
    engine::Ref<Transform> mainCamera, Destination;
    engine::Hit groundHit, hit;
    std::vector<float> rigScaleSmoothList;
    int camRigScaleSmoothGroupSize = 5;
    float camRigScaleValue = 1;
    bool playerScaleUpdate = false; // the rig's scale is on its way
    int PlayerID = 0;
    float SphereColliderRadius = 0.08f;
    engine::Vector3 cameraDelta{0}, moveTest{0};

    static inline engine::PerWorld<int> PlayerCount; // the next id
    static inline engine::PerWorld<std::map<int, engine::Ref<HestanPlayerController>>> PlayerControllers;
    static HestanPlayerController* GetPlayerController(int playerId);
    static HestanPlayerController* player(); // the first one, or the latest that lives

    void OnSetCameraRigPos(); // once the headset is worn, or after 5 seconds
    void OnSetCameraRigPosRecenter();
    float GetPlayerHeight();
    float GetPlayerHandLength();
    void UpdatePlayerHeight(bool isAsked);
    void UpdateCameraRigScale();
    void SetPlayerBornPosition(const engine::Vector3& position, const engine::Quaternion& rotation);
    void SetAllowUIInput(bool allow);

    virtual void CheckPlayerElevationRespawn();
    virtual void UpdateDistanceFromGround();
    virtual void RotateTrackingSpaceToCamera();
    virtual void UpdateCameraRigPosition();
    virtual void UpdateCharacterHeight();
    virtual void UpdateCameraHeight();
    virtual void CheckCharacterCollisionMove();
    virtual void CheckRigidbodyCapsuleMove(const engine::Vector3& movePosition);
    virtual bool IsGrounded();
    virtual void OnClimbingChange(); // for scripts to fill

    void onCreate() override;
    void onStart() override;
    void onFrame() override;
    void onAfterFrame() override;
    void onDestroy() override;

private:
    DESCRIBED;
    engine::Routine placeCameraRig();
    bool isGripping() const { return playerClimbing && playerClimbing->GrippingAtLeastOneClimbable(); }
    Transform* body() const;
    bool isClimbing = false, wasClimbing = false;
    engine::Vector3 _initialPosition{0};
};

}
