#pragma once

#include "engine/physics/character.h"
#include "engine/physics/physics.h"
#include "game/grab/player_rig.h"
#include "game/hands/hand_physics.h"

namespace Hestan {

class PlayerTeleport;
class SmoothLocomotion;

enum class PlayerControllerType { CharacterController, Rigidbody };

// Interface of the climbing component for the player's body.
class ClimbingBody : public engine::Component {
public:
    float ClimbingCapsuleHeight = 0.5f, ClimbingCapsuleCenter = -0.25f; // metres
    virtual bool GrippingAtLeastOneClimbable() { return false; }
    virtual bool isOnRung() { return false; } // true while the player stands on a ladder without holding it
};
// Casts a ray down from an object's origin. `height` is the origin's height above the ground, in metres; it is negative
// when the origin is slightly below the ground.
engine::Hit groundBelow(const engine::SceneObject& from, uint32_t layers, float& height);
// False for the player's hands, and for items that the player holds or wears. A worn item ignores the capsule's
// collisions.
bool isObstacle(const engine::CharacterCapsule& capsule, const engine::Collider& collider);
// True when furniture or people leave no room for the player's capsule. `ground` doesn't count.
bool isBlocked(const engine::CharacterCapsule& capsule, const engine::Vector3& feet, uint32_t layers,
               const engine::Collider* ground = nullptr);

// Root of the player's rig. Keeps the capsule of the body under the tracked head, without moving the view.
class HestanPlayerController : public PlayerRig {
public:
    using Transform = engine::SceneObject;

    ControllerBinding ScalePlayerInput = ControllerBinding::AButtonDown; // measures the player's height again
    float armSpanToHeight = 1;                                           // unused, kept for existing content
    float playerHeight = 1.88f, modelStandHeight = 1.88f, modelCurrentHeight = 1.88f; // metres
    float rotationHorizontal = 0, rotationVertical = 0; // degrees; rotation of the camera rig after `OnSetCameraRigPos`
    bool allowPlayerHeightAdjust = true; // true: adjust the height by scaling the rig; false: by scaling the avatar
    bool MoveCharacterWithCamera = true, RotateCharacterWithCamera = true, ResizeCharacterHeightWithCamera = true;
    engine::Ref<Transform> TrackingSpace, CameraRig, CenterEyeAnchor;
    uint32_t GroundedLayers = 1;
    float DistanceFromGround = 0; // metres; the largest float if there is no ground
    float DistanceFromGroundOffset = 0;
    float MinimumCapsuleHeight = 0.4f, MaximumCapsuleHeight = 3;
    double LastTeleportTime = 0;
    float CharacterControllerYOffset = -0.025f;
    float CameraHeight = 0; // metres of the head above the rig's floor
    bool ElevateCameraIfNoHMDPresent = true, EnableResetPlayerHeight = true;
    float ElevateCameraHeight = 1.8f;
    // Metres by which a seat raises the view, negative on ordinary chairs; empty while the player stands.
    std::optional<float> seatedOffset;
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
    bool playerScaleUpdate = false; // true while the rig's scale is changing
    int PlayerID = 0;
    float SphereColliderRadius = 0.08f;
    engine::Vector3 cameraDelta{0}, moveTest{0};

    static inline engine::PerWorld<int> PlayerCount; // id of the next player
    static inline engine::PerWorld<std::map<int, engine::Ref<HestanPlayerController>>> PlayerControllers;
    static HestanPlayerController* GetPlayerController(int playerId);
    static HestanPlayerController* player(); // the player with id 0, otherwise the latest one

    void OnSetCameraRigPos(); // places the camera rig once the headset is worn, after 5 seconds at the latest
    void OnSetCameraRigPosRecenter();
    float GetPlayerHeight();
    float GetPlayerHandLength();
    void UpdatePlayerHeight(bool isRequested);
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
    virtual void OnClimbingChange(); // empty; scripts can replace it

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
    void catchUp();
    void standUpBesideFurniture();
    bool standAt(const engine::Vector3& feet);
    bool isClimbing = false, wasClimbing = false;
    engine::Vector3 initialPosition{0};
};

}
