/*
 * Keeps the player's body under the tracked head and adapts its height, while the camera rig is
 * put back so that the view doesn't jump. Each frame reads the head's height, resizes the capsule,
 * moves the body to the head, turns it, and then measures the ground, in that order, because each
 * step uses the results of earlier ones. A body blocked by furniture stays behind and is later
 * placed at a free spot by `standAt`. Height calibration sets a target scale, which
 * `UpdateCameraRigScale` approaches over several calls; `playerScaleUpdate` tells the body
 * movement about it in the meantime.
 */
#include "game/player/player_controller.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/physics/selective_queries.h"
#include "engine/physics/teleport.h"
#include "game/base/layers.h"
#include "game/controls/input_bridge.h"
#include "game/controls/vr_ui_system.h"
#include "game/grab/in_hands.h"
#include "game/hands/character_ik.h"
#include "game/player/player_gravity.h"
#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"

using namespace engine;

namespace Hestan {

static constexpr float noGround = std::numeric_limits<float>::max();

// The ray starts 0.2 m above the origin, so that it still finds ground slightly above it. A hit at
// 0.25 m gives a height of 0.05, one at 0.15 m gives -0.05. Callers must check the returned hit
// before they use `height`.
Hit groundBelow(const SceneObject& from, uint32_t layers, float& height) {
    constexpr float lift = 0.2f;
    Hit ground = physics().ray(from.position() + from.up() * lift, -from.up(), 20 + lift, layers, Triggers::Ignore);
    height = ground.distance - lift;
    return ground;
}

bool isObstacle(const CharacterCapsule& capsule, const Collider& collider) {
    return !isInHands(collider) && !capsule.ignores(collider);
}

bool isBlocked(const CharacterCapsule& capsule, const Vector3& feet, uint32_t layers, const Collider* ground) {
    Vector3 up = capsule.object().up();
    float radius = capsule.radius();
    return isAnyInCapsule(feet + up * (capsule.stepOffset + radius), feet + up * (capsule.height() - radius), radius,
                          layers, [&](Collider& c) { return &c != ground && isObstacle(capsule, c); });
}

// --- players

void HestanPlayerController::onCreate() {
    // `onDestroy` removes the map entry but doesn't lower the counter, so a later player doesn't
    // take over the id of a destroyed one.
    PlayerID = (*PlayerCount)++;
    (*PlayerControllers)[PlayerID] = *this;
}
void HestanPlayerController::onDestroy() { PlayerControllers->erase(PlayerID); }

HestanPlayerController* HestanPlayerController::GetPlayerController(int playerId) {
    HOTFIX_STATIC(HestanPlayerController, HestanPlayerController*, GetPlayerController, playerId);
    auto found = PlayerControllers->find(playerId);
    return found == PlayerControllers->end() ? nullptr : found->second.get();
}

// The map is ordered by id, so the last entry that remains is the one with the highest id. Returns
// null if there is no usable player.
HestanPlayerController* HestanPlayerController::player() {
    HestanPlayerController* latest = nullptr;
    for (auto& [id, one] : *PlayerControllers) {
        if (!one || one->isBeingDestroyed()) continue;
        if (id == 0) return one;
        latest = one;
    }
    return latest;
}

void HestanPlayerController::onStart() {
    // Overrides the field's configured value, so `UpdateCameraHeight` follows the tracked head
    // from here on.
    ElevateCameraIfNoHMDPresent = false;
    characterController = object().inChildren<CharacterCapsule>();
    playerRigid = object().get<Body>();
    playerCapsule = object().get<CapsuleCollider>();
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    teleport = object().inChildren<PlayerTeleport>(true);
    mainCamera = world().findByTag("MainCamera");
    // `CheckPlayerElevationRespawn` brings a lost player back to this place.
    initialPosition = (body() ? body() : &object())->position();
    playerClimbing = object().inChildren<ClimbingBody>();
}

// The character capsule takes precedence over the rigid body. Null if the player has neither.
SceneObject* HestanPlayerController::body() const {
    return characterController ? &characterController->object() : playerRigid ? &playerRigid->object() : nullptr;
}

// --- each frame

void HestanPlayerController::onFrame() {
    if (!mainCamera)
        if (Camera* camera = Camera::main()) mainCamera = camera->object();
    UpdateCameraHeight();
    isClimbing = isGripping();
    // Reports only the frames in which climbing begins or ends.
    if (isClimbing != wasClimbing) {
        OnClimbingChange();
        wasClimbing = isClimbing;
    }
    if (ResizeCharacterHeightWithCamera) UpdateCharacterHeight();
    // Must come after `UpdateCharacterHeight`, which would otherwise replace the climbing height
    // with one derived from the head.
    if (isGripping()) {
        if (characterController) characterController->setHeight(playerClimbing->ClimbingCapsuleHeight);
        if (playerRigid && playerCapsule) playerCapsule->setHeight(playerClimbing->ClimbingCapsuleHeight);
    }
    CheckCharacterCollisionMove();
    standUpBesideFurniture();
    if (RotateCharacterWithCamera) RotateTrackingSpaceToCamera();
    CheckPlayerElevationRespawn();
    UpdateDistanceFromGround(); // before the locomotion checks whether the player is grounded
}

void HestanPlayerController::onAfterFrame() {
    if (!EnableResetPlayerHeight) return;
    bool isRequested = InputBridge::Instance().GetControllerBindingValue(ScalePlayerInput) ||
                       world().part<Input>().keys.wentDown(Key::Enter);
    if (isRequested) UpdatePlayerHeight(true);
}

void HestanPlayerController::OnClimbingChange() { HOTFIX(void, OnClimbingChange); }

void HestanPlayerController::UpdateCameraHeight() {
    HOTFIX(void, UpdateCameraHeight);
    if (ElevateCameraIfNoHMDPresent && InputBridge::Instance().GetHMDName().empty()) CameraHeight = ElevateCameraHeight;
    else if (CenterEyeAnchor) CameraHeight = CenterEyeAnchor->localPosition().y;
}

// Without an active headset, the capsule is at least 1 m high, whatever the minimum says.
void HestanPlayerController::UpdateCharacterHeight() {
    HOTFIX(void, UpdateCharacterHeight);
    bool isHeadReal = InputBridge::Instance().HMDActive;
    float lower = isHeadReal ? MinimumCapsuleHeight : std::max(MinimumCapsuleHeight, 1.0f);
    // Small and seated players have a raised rig (see `OnSetCameraRigPosRecenter`). The body reaches up to their view.
    float head = CameraHeight + (isHeadReal && CameraRig ? CameraRig->localPosition().y : 0);
    // The lower limit is applied last, so it wins over a smaller `MaximumCapsuleHeight`.
    auto limited = [&](float height) { return std::max(std::min(height, MaximumCapsuleHeight), lower); };
    if (characterController) {
        // With the head at 1.7 m, an offset of -0.025 and a skin width of 0.05, the height becomes
        // 1.625 m.
        characterController->setHeight(limited(CharacterControllerYOffset + head - characterController->skinWidth));
        if (isGripping() && playerCapsule) playerCapsule->setHeight(playerClimbing->ClimbingCapsuleHeight);
        // The lower end stays just above the ground. A capsule that overlapped the floor could sink through it.
        constexpr float gap = 0.0125f; // metres
        float lowerEnd = gap + characterController->skinWidth * 0.5f;
        // Derived from the height that was just set. In the example above, the lower end is at
        // 0.0375 m and the centre at 0.85 m.
        characterController->setCenter({0, lowerEnd + characterController->height() * 0.5f, 0});
    } else if (playerRigid && playerCapsule) {
        float height = limited(head + CharacterControllerYOffset);
        playerCapsule->setHeight(height);
        // Raises the capsule's lower end two sphere radii above the origin: 0.16 m for a radius of
        // 0.08.
        playerCapsule->setCenter({0, height * 0.5f + 2 * SphereColliderRadius, 0});
    }
}

// Moves the body horizontally to the point below the head. The rig's position is read before the
// move and written back afterwards, since a rig that went along with the body would carry the head
// away from it again.
void HestanPlayerController::CheckCharacterCollisionMove() {
    HOTFIX(void, CheckCharacterCollisionMove);
    if (!MoveCharacterWithCamera || !CameraRig || !CenterEyeAnchor) return;
    Vector3 rig = CameraRig->position(), eye = CenterEyeAnchor->position(), here = object().position();
    cameraDelta = {eye.x - here.x, 0, eye.z - here.z};
    if (length(cameraDelta) <= 0) return;
    // While the rig is being scaled, the head shifts without the player walking. The rig is
    // therefore moved back over the body, instead of the body following the head.
    if (playerScaleUpdate) return CameraRig->setPosition({rig.x - cameraDelta.x, rig.y, rig.z - cameraDelta.z});
    if (smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::CharacterController) {
        // `MoveCharacter` restores the rig's position before it notifies the hands.
        smoothLocomotion->keptStill = CameraRig;
        smoothLocomotion->MoveCharacter(cameraDelta);
        smoothLocomotion->keptStill = nullptr;
    } else if (smoothLocomotion) {
        CheckRigidbodyCapsuleMove({eye.x, here.y, eye.z});
    } else if (characterController) {
        characterController->move(cameraDelta);
    }
    float rise = object().position().y - here.y; // when the body climbs a step, the view rises too
    CameraRig->setPosition({rig.x, rig.y + rise, rig.z});
    catchUp();
}

static constexpr float leaning = 0.5f; // metres that the head can be ahead while the feet stand still

// Furniture stops the body, but not the head of a player who walks through it. Once the head has reached free floor
// behind it, the body follows. Otherwise the player could not walk on, because the body would still be blocked.
void HestanPlayerController::catchUp() {
    // `feet` is the point below the head, at the body's current height. If the body is less than
    // 0.5 m away from it, it stays. If `standAt` refuses the place, the next frame tries again.
    if (!characterController || isGripping()) return;
    Vector3 eye = CenterEyeAnchor->position(), here = object().position(), feet(eye.x, here.y, eye.z);
    if (distance(feet, here) >= leaning) standAt(feet);
}

// A player who crouched at the edge of a table and rises would stay low below it, and could then walk through the
// table. Moves the body to the nearest place with room for it.
void HestanPlayerController::standUpBesideFurniture() {
    constexpr float low = 0.05f, pace = 0.05f; // metres
    // Goes on only if the capsule's present form is at least 0.05 m lower than the height set for
    // it, which means that it couldn't rise fully.
    if (!characterController || !characterController->isEnabled() || !CameraRig || !CenterEyeAnchor || isGripping() ||
        characterController->form().height > characterController->height() - low)
        return;
    // Searches in rings around the body, 16 directions each, from the inside outwards, so the
    // first place that fits is also among the nearest.
    for (float away = pace; away < leaning; away += pace)
        for (float direction = 0; direction < 360; direction += 22.5f) {
            Vector3 offset = angleAxis(direction, up) * Vector3(0, 0, away);
            if (characterController->hasRoomAt(offset) && standAt(object().position() + offset)) return;
        }
}

// Moves the body but not the view. Returns false if the place is out of bounds, if there is no floor or no room, or if
// there is a wall before it.
bool HestanPlayerController::standAt(const Vector3& feet) {
    // The checks run from bounds to floor to wall to room, and nothing has been moved when one of
    // them fails.
    if (smoothLocomotion && !smoothLocomotion->isInBounds(feet)) return false;
    float level = CenterEyeAnchor->position().y, step = characterController->stepOffset;
    Vector3 here = object().position(), above(feet.x, level, feet.z);
    auto isInWay = [&](Collider& c) { return isObstacle(*characterController, c); };
    // Looks down from head height to one step below the feet. With the head 1.6 m above the feet
    // and a step of 0.3, the ray is 1.9 m long. The next line rejects a surface more than a step
    // above the feet, such as a table top.
    Hit ground = nearestHit(above, -up, level - here.y + step, GroundedLayers, isInWay);
    if (!ground || ground.point.y > here.y + step) return false;
    // A level ray at head height: furniture lower than the head may lie between the two places,
    // but a wall may not.
    Hit wall = nearestHit({here.x, level, here.z}, feet - here, distance(feet, here), GroundedLayers, isInWay);
    if (wall || isBlocked(*characterController, feet, GroundedLayers | 1u << layers::ragdoll)) return false;
    // Moving the object would take the rig along, so the rig's pose is saved and restored.
    Pose view = CameraRig->pose();
    object().setPosition(feet);
    CameraRig->setPose(view);
    return true;
}

// Tests the new place with a sphere cast from the feet up to half the capsule's height, then the
// way there with a thinner one at that half height. The body either goes all the way or stays
// where it is; it doesn't slide along the obstacle.
void HestanPlayerController::CheckRigidbodyCapsuleMove(const Vector3& movePosition) {
    HOTFIX(void, CheckRigidbodyCapsuleMove, movePosition);
    moveTest = movePosition;
    auto* capsule = object().get<CapsuleCollider>();
    float reach = capsule ? capsule->height() * 0.5f : 0;
    Vector3 here = object().position(), offset = movePosition - here;
    Hit wall = physics().sphereCast(movePosition, 0.2f, object().up(), reach, GroundedLayers, Triggers::Ignore);
    if (!wall && !isZero(offset)) // the cast above misses colliders that it starts in
        wall = physics().sphereCast(here + object().up() * reach, 0.09f, offset, length(offset), GroundedLayers,
                                    Triggers::Ignore);
    if (!wall) return object().setPosition(movePosition);
    // Keeps the obstacle in `hit` for other code. The position stays unchanged.
    hit = wall;
    logInfo("{0}", wall.object()->name());
}

// Gives the body the head's yaw only, so that it stays upright when the player looks up or down.
// The tracking space would turn along and change the yaw again, so its pose is restored.
void HestanPlayerController::RotateTrackingSpaceToCamera() {
    HOTFIX(void, RotateTrackingSpaceToCamera);
    SceneObject* turned = body();
    if (!turned || !TrackingSpace || !CenterEyeAnchor) return;
    Pose view = TrackingSpace->pose();
    turned->setEulerAngles({0, CenterEyeAnchor->eulerAngles().y, 0});
    TrackingSpace->setPose(view);
}

void HestanPlayerController::CheckPlayerElevationRespawn() {
    HOTFIX(void, CheckPlayerElevationRespawn);
    // Setting both limits to 0 turns the check off.
    if (MinElevation == 0 && MaxElevation == 0) return;
    bool isLost = false;
    // The capsule and the rigid body can be on different objects, so each is checked and put back
    // by itself.
    for (SceneObject* lost : {characterController ? &characterController->object() : nullptr,
                              playerRigid ? &playerRigid->object() : nullptr})
        if (lost && (lost->position().y < MinElevation || lost->position().y > MaxElevation)) {
            lost->setPosition(initialPosition);
            markTeleported(*lost);
            isLost = true;
        }
    // Without this, the speed gathered in the fall would continue after the respawn.
    if (auto* gravity = isLost ? object().inChildren<PlayerGravity>() : nullptr) gravity->StopFalling();
}

// --- ground and size

void HestanPlayerController::UpdateDistanceFromGround() {
    HOTFIX(void, UpdateDistanceFromGround);
    SceneObject& from = playerRigid && playerCapsule ? playerCapsule->object() : object();
    float height = 0;
    groundHit = groundBelow(from, GroundedLayers, height);
    // With no ground within reach of the ray, the largest float makes the distance test in
    // `IsGrounded` fail.
    if (!groundHit) {
        DistanceFromGround = noGround;
        return;
    }
    // For a rigid body, adds the position of the capsule's lower end relative to its origin. With
    // a centre of 1 m and a height of 1.8 m that is 0.1 m, so the result is measured from the
    // lower end of the body.
    height += playerRigid && playerCapsule ? playerCapsule->center().y - playerCapsule->height() * 0.5f : -0.0875f;
    height = float(roundEven(height, 3)) - DistanceFromGroundOffset;
    // Values closer to zero than a millimetre become exactly 0.
    DistanceFromGround = std::abs(height) < 0.001f ? 0 : height;
}

// Any one of three signs is enough: the capsule's own contact, a ground distance of at most 7 mm,
// or a ladder rung. The distance is the one last measured by `UpdateDistanceFromGround`.
bool HestanPlayerController::IsGrounded() {
    HOTFIX(bool, IsGrounded);
    return (characterController && characterController->isGrounded()) || DistanceFromGround <= 0.007f ||
           (playerClimbing && playerClimbing->isOnRung());
}
float HestanPlayerController::GetPlayerHeight() {
    HOTFIX(float, GetPlayerHeight);
    return InputBridge::Instance().HMDActive ? CameraHeight : ElevateCameraHeight;
}

float HestanPlayerController::GetPlayerHandLength() {
    HOTFIX(float, GetPlayerHandLength);
    InputBridge& input = InputBridge::Instance();
    return distance(input.GetControllerLocalPosition(ControllerHand::Left),
                    input.GetControllerLocalPosition(ControllerHand::Right));
}

// --- height and scale

void HestanPlayerController::UpdatePlayerHeight(bool isRequested) {
    HOTFIX(void, UpdatePlayerHeight, isRequested);
    float height = GetPlayerHeight();
    // The height is a divisor below, so zero must not get through. The previous `playerHeight`
    // stays in use.
    if (!isFinite(height) || height <= 0) return; // for example when the headset lies on the floor
    playerHeight = height;
    auto* shown = object().inChildren<HestanIKPlayerScale>(true);
    if (allowPlayerHeightAdjust) {
        playerScaleUpdate = true;
        // Scales the rig so that the player's eyes reach the model's height. A measured 1.6 m with
        // a model of 1.88 m and a multiplier of 1 gives 1.175. This only sets the target;
        // `UpdateCameraRigScale` applies it.
        camRigScaleValue = (shown ? shown->scaleMlp : 1) * modelCurrentHeight / playerHeight;
    } else if (shown) {
        shown->ScaleRoot();
    }
}

// Approaches the target scale as a moving average, so that the view grows or shrinks gradually.
void HestanPlayerController::UpdateCameraRigScale() {
    HOTFIX(void, UpdateCameraRigScale);
    if (!CameraRig) return;
    if (!allowPlayerHeightAdjust) return CameraRig->setLocalScale(Vector3(1));
    std::vector<float>& last = rigScaleSmoothList;
    // Removes at most one entry per call, before the new one is added. With a group size of 5, the
    // list settles at six entries.
    if (!last.empty() && int(last.size()) > camRigScaleSmoothGroupSize) last.erase(last.begin());
    last.push_back(camRigScaleValue);
    float mean = 0;
    for (float scale : last) mean += scale;
    mean /= float(last.size());
    // The change is over once the mean equals the scale set by the previous call. When the target
    // goes from 1 to 1.1, this happens after the old entries have left the list.
    if (CameraRig->localScale().x == mean) playerScaleUpdate = false;
    CameraRig->setLocalScale(Vector3(mean));
    if (!TrackingSpace || InputBridge::Instance().GetHMDName().empty()) return;
    Vector3 place = TrackingSpace->localPosition();
    TrackingSpace->setLocalPosition({place.x, 0, place.z});
}

void HestanPlayerController::UpdateCameraRigPosition() {
    HOTFIX(void, UpdateCameraRigPosition);
    if (!CameraRig) return;
    float y = CharacterControllerYOffset;
    // Puts the rig at the capsule's lower end plus the offset. A lower end at 0.0375 m and an
    // offset of -0.025 give 0.0125 m.
    if (characterController) y += characterController->center().y - characterController->height() * 0.5f;
    else if (playerRigid && playerCapsule) y += playerCapsule->center().y - playerCapsule->height() * 0.5f;
    // With the default climbing values, this lowers the rig by 0.5 - (-0.25) = 0.75 m.
    if (isGripping()) y -= playerClimbing->ClimbingCapsuleHeight - playerClimbing->ClimbingCapsuleCenter;
    Vector3 place = CameraRig->localPosition();
    CameraRig->setLocalPosition({place.x, y, place.z});
}

void HestanPlayerController::OnSetCameraRigPos() {
    HOTFIX(void, OnSetCameraRigPos);
    start(placeCameraRig());
}

Routine HestanPlayerController::placeCameraRig() {
    // Checks once per frame, so the rig is placed at the end of the wait even if no headset became
    // active.
    for (float wait = 5; wait > 0 && !InputBridge::Instance().HMDActive; co_await frameEnd())
        wait -= world().clock.frameTime;
    OnSetCameraRigPosRecenter();
    // Sets pitch and yaw from the fields and keeps the rig's roll.
    if (CameraRig)
        CameraRig->setLocalEulerAngles({rotationVertical, rotationHorizontal, CameraRig->localEulerAngles().z});
}

void HestanPlayerController::OnSetCameraRigPosRecenter() {
    HOTFIX(void, OnSetCameraRigPosRecenter);
    if (!CenterEyeAnchor || !CameraRig) return;
    // The height by which the eyes fall short of `playerHeight`. Eyes at 1.6 m with a height of
    // 1.88 m raise the rig by 0.28 m; a negative value lowers it.
    float missing = playerHeight - (CenterEyeAnchor->position().y - object().position().y);
    CameraRig->move({0, missing, 0}, true);
}

// Only stores the pose. The player isn't moved here.
void HestanPlayerController::SetPlayerBornPosition(const Vector3& position, const Quaternion& rotation) {
    HOTFIX(void, SetPlayerBornPosition, position, rotation);
    bornPosition = position;
    bornRotation = rotation;
}

void HestanPlayerController::SetAllowUIInput(bool allow) {
    HOTFIX(void, SetAllowUIInput, allow);
    VRUISystem::Instance().setAllowInput(allow);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::PlayerControllerType, CharacterController, Rigidbody);
DESCRIBE(Hestan::ClimbingBody, Component) { FIELDS(ClimbingCapsuleHeight, ClimbingCapsuleCenter); }
DESCRIBE(Hestan::HestanPlayerController, Hestan::PlayerRig) {
    FIELDS(ScalePlayerInput, armSpanToHeight, playerHeight, modelStandHeight, modelCurrentHeight, rotationHorizontal,
           rotationVertical, allowPlayerHeightAdjust, MoveCharacterWithCamera, RotateCharacterWithCamera,
           ResizeCharacterHeightWithCamera, TrackingSpace, CameraRig, CenterEyeAnchor, GroundedLayers,
           DistanceFromGround, DistanceFromGroundOffset, MinimumCapsuleHeight, MaximumCapsuleHeight, LastTeleportTime,
           CharacterControllerYOffset, CameraHeight, leftHandPhysics, rightHandPhysics, ElevateCameraIfNoHMDPresent,
           EnableResetPlayerHeight, ElevateCameraHeight, MinElevation, MaxElevation, LastPlayerMoveTime, bornPosition,
           bornRotation, groundHit, Destination, rigScaleSmoothList, camRigScaleSmoothGroupSize, camRigScaleValue,
           playerScaleUpdate, PlayerID, PlayerCount, PlayerControllers, SphereColliderRadius, cameraDelta);
    METHODS(GetPlayerController, OnSetCameraRigPos, OnSetCameraRigPosRecenter, GetPlayerHeight, GetPlayerHandLength,
            UpdatePlayerHeight, UpdateCameraRigScale, UpdateDistanceFromGround, UpdateCameraRigPosition,
            UpdateCharacterHeight, UpdateCameraHeight, CheckCharacterCollisionMove, RotateTrackingSpaceToCamera,
            CheckPlayerElevationRespawn, OnClimbingChange, CheckRigidbodyCapsuleMove, IsGrounded, SetPlayerBornPosition,
            SetAllowUIInput);
}
