#include "game/player/player_gravity.h"

#include "game/controls/player_movement.h"
#include "game/player/smooth_locomotion.h"

using namespace engine;

namespace Hestan {

void CharacterConstraint::onStart() { character = object().get<CharacterCapsule>(); }

void CharacterConstraint::CheckCharacterCollisionMove() {
    HestanPlayerController* rig = HestanPlayerController::player();
    if (!rig || !rig->CameraRig || !rig->CenterEyeAnchor || !character) return;
    Vector3 place = rig->CameraRig->position(), eye = rig->CenterEyeAnchor->position(), here = object().position();
    Vector3 offset(eye.x - here.x, 0, eye.z - here.z);
    if (length(offset) <= 0) return;
    character->move(offset);
    rig->CameraRig->setPosition(place);
}

void CharacterYOffset::onAfterFrame() {
    SceneObject* parent = object().parent();
    Vector3 place = object().localPosition();
    object().setLocalPosition({place.x, -1 - (parent ? parent->localPosition().y : 0), place.z});
}

// --- falling

void PlayerGravity::onCreate() {
    if (isZero(Gravity)) Gravity = physics().gravity;
}

void PlayerGravity::onStart() {
    characterController = object().get<CharacterCapsule>();
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    playerRigidbody = object().get<Body>();
    platform = object().get<PlayerMovingPlatformSupport>();
    climbing = object().inChildren<ClimbingBody>(true);
    initialGravity = Gravity;
}

void PlayerGravity::ToggleGravity(bool gravityOn) {
    if (GravityEnabled) initialGravity = Gravity; // scripts may have changed it
    stops = std::max(stops + (gravityOn ? -1 : 1), 0);
    GravityEnabled = !stops;
    Gravity = GravityEnabled ? initialGravity : Vector3(0);
    StopFalling();
}

void PlayerGravity::onAfterFrame() {
    if (!GravityEnabled) isStanding = false; // without gravity, the player may be lifted off the ground
    if (!GravityEnabled || !characterController || !characterController->isEnabled()) return;
    if (climbing && climbing->isOnRung()) return StopFalling();
    float duration = world().clock.frameTime, speedBefore = verticalSpeed;
    verticalSpeed += Gravity.y * duration;
    // The mean speed of the frame, so that jumps are equally high at any frame rate.
    float fall = (speedBefore + verticalSpeed) / 2 * duration;
    Vector3 motion(0, std::min(fall, -groundDrop()), 0);
    if (smoothLocomotion) smoothLocomotion->MoveCharacter(motion);
    else characterController->move(motion);
    bool hasStood = std::exchange(isStanding, characterController->isGrounded()),
         jumps = smoothLocomotion && smoothLocomotion->IsJumping();
    // A descending lift drops away below the player's feet in each frame. Without `StandStill`, the player would hop
    // all the way down.
    if (platform && (isStanding || hasStood) && !jumps && platform->StandStill()) isStanding = true;
    // A ledge that the player grazes on the way up must not end the fall; otherwise the jump would start again there.
    bool rises = smoothLocomotion && smoothLocomotion->JumpSpeed() + verticalSpeed > 0;
    if (isStanding && !rises) StopFalling();
}

// Returns how far a standing player drops in this frame to stay on the ground: on a slope they would otherwise hop down
// in small falls, and in short frames, gravity alone wouldn't reach the floor of a lift.
float PlayerGravity::groundDrop() {
    Vector3 here = object().position(), offset = here - std::exchange(lastPosition, here);
    if (!isStanding || Gravity.y >= 0 || (smoothLocomotion && smoothLocomotion->IsJumping())) return 0;
    constexpr float least = 0.001f; // metres
    return std::min(std::max(length(Vector3(offset.x, 0, offset.z)), least), characterController->stepOffset);
}

void PlayerGravity::onStep() {
    if (playerRigidbody && GravityEnabled) playerRigidbody->addForce(Gravity * playerRigidbody->mass());
}

// --- moving platforms

SceneObject& PlayerMovingPlatformSupport::body() {
    return characterController ? characterController->object() : object();
}

void PlayerMovingPlatformSupport::onStart() {
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    characterController = object().inChildren<CharacterCapsule>();
    initialParent = body().parent();
}

void PlayerMovingPlatformSupport::UpdateDistanceFromGround() {
    float height = 0;
    groundHit = groundBelow(body(), GroundedLayers, height);
    DistanceFromGround = 9999;
    if (!groundHit) return;
    groundPoint = groundHit.object()->toLocal(groundHit.point);
    if (characterController)
        height +=
            characterController->center().y - (characterController->height() * 0.5f + characterController->skinWidth);
    DistanceFromGround = float(roundEven(height, 3));
}

void PlayerMovingPlatformSupport::UpdateCurrentPlatform() {
    SceneObject* ground = groundHit.object();
    if (ground == lastGround) return;
    lastGround = ground;
    // The ground may be a child of the platform.
    CurrentPlatform = ground ? ground->inParents<MovingPlatform>() : nullptr;
}

static bool hasSize(const SceneObject& platform) {
    Vector3 size = platform.worldScale();
    return std::min({std::abs(size.x), std::abs(size.y), std::abs(size.z)}) > 1e-4f;
}

// Moves the player with the platform below; false if there is none.
bool PlayerMovingPlatformSupport::ridePlatform() {
    if (!CurrentPlatform || !CurrentPlatform->isActive()) return false;
    if (!hasSize(CurrentPlatform->object())) return false; // it has shrunk to nothing
    if (CurrentPlatform->MovementMethod == MovingPlatformMethod::PositionDifference) {
        const Vector3& offset = CurrentPlatform->PositionDelta;
        if (isZero(offset)) return true;
        if (!smoothLocomotion && characterController) characterController->move(offset);
        else if (smoothLocomotion && smoothLocomotion->ControllerType != PlayerControllerType::Rigidbody)
            smoothLocomotion->MoveCharacter(offset);
        return true;
    }
    bool isRigid = smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::Rigidbody;
    if (characterController || isRigid) {
        if (attachedPlatform() != CurrentPlatform) followedPose = CurrentPlatform->object().pose();
        moveBelow(&carrier());
        requiresReparent = true;
    }
    return true;
}

// Returns the object that carries the player: the platform itself, or if it is scaled, a child that undoes the scale.
SceneObject& PlayerMovingPlatformSupport::carrier() {
    SceneObject& platform = CurrentPlatform->object();
    if (distance(platform.worldScale(), Vector3{1}) < 0.0001f) return platform;
    if (!seat || seat->parent() != &platform) {
        if (seat) seat->destroy();
        seat = world().create("Seat", &platform);
    }
    undoScale();
    return *seat;
}
void PlayerMovingPlatformSupport::undoScale() {
    if (seat && seat->parent() && hasSize(*seat->parent())) seat->setLocalScale(1.0f / seat->parent()->worldScale());
}

// Keeps the local scale, because none of the player's parents is scaled.
void PlayerMovingPlatformSupport::moveBelow(SceneObject* parent) {
    Vector3 size = body().localScale();
    body().setParent(parent);
    body().setLocalScale(size);
}

// Returns the platform that the player is attached to; null if there is none.
MovingPlatform* PlayerMovingPlatformSupport::attachedPlatform() {
    return wasOnPlatform && body().parent() ? body().parent()->inParents<MovingPlatform>() : nullptr;
}

void PlayerMovingPlatformSupport::onStep() {
    UpdateDistanceFromGround();
    MovingPlatform* platform = attachedPlatform();
    PlayerMovement::simulatedToDisplayed = platform ? followedPose * platform->object().pose().inverse() : Pose{};
}

void PlayerMovingPlatformSupport::onDisable() { PlayerMovement::simulatedToDisplayed = Pose{}; }

// The platform has already moved the player as its child. Repeats this movement from the previous position, so that the
// hands are notified before they are drawn, and so that a wall holds the player back while the platform moves on.
void PlayerMovingPlatformSupport::followPlatform() {
    MovingPlatform* platform = attachedPlatform();
    if (!platform) return;
    undoScale();
    Pose there = platform->object().pose(), previous = std::exchange(followedPose, there);
    if (there.position == previous.position && there.rotation == previous.rotation) return;
    Pose before = previous * there.inverse() * body().pose();
    Vector3 carried = body().position(), offset = carried - before.position;
    // On a floor that tilts, the player stays upright.
    float turned = deltaAngle(eulerAngles(previous.rotation).y, eulerAngles(there.rotation).y);
    bool turns = std::abs(turned) > 0.001f; // degrees
    body().setPose(before);
    PlayerMovement::withHands(
        [&] {
            using Capsule = CharacterCapsule;
            body().setRotation(angleAxis(turned, up) * before.rotation);
            int touched = characterController ? characterController->move(offset) : Capsule::None;
            isHindered |= touched & (Capsule::Sides | Capsule::Above) && distance(body().position(), carried) > 0.001f;
            if (!isHindered) body().setPosition(carried);
        },
        turns);
}

void PlayerMovingPlatformSupport::CheckMovingPlatform() {
    isHindered = false;
    followPlatform();
    // A platform that moves down can be a few physics steps ahead of the player.
    if (groundHit && DistanceFromGround < (wasOnPlatform ? 0.06f : 0.01f)) {
        UpdateCurrentPlatform();
        if (ridePlatform()) {
            wasOnPlatform = true;
            return;
        }
    } else {
        CurrentPlatform = nullptr;
        lastGround = nullptr;
    }
    StepOff();
}

// Keeps the player on the displayed floor of the platform. Gravity alone would put them on the simulated floor, which
// is up to a physics step ahead of the displayed one, so the view would tremble.
bool PlayerMovingPlatformSupport::StandStill() {
    if (!wasOnPlatform || isHindered || !CurrentPlatform || !characterController || !groundHit.object() ||
        groundHit.normal.y < 0.999f)
        return false;
    float feet =
        characterController->center().y - characterController->height() * 0.5f - characterController->skinWidth;
    Vector3 place = body().position();
    float y = groundHit.object()->toWorld(groundPoint).y - feet;
    if (std::abs(y - place.y) > 1e-5f) PlayerMovement::withHands([&] { body().setPosition({place.x, y, place.z}); });
    return true;
}

void PlayerMovingPlatformSupport::StepOff() {
    if (std::exchange(wasOnPlatform, false) && requiresReparent) moveBelow(initialParent);
    if (seat) seat->destroy();
}

}

using namespace Hestan;
DESCRIBE(Hestan::CharacterConstraint, Component) {}
DESCRIBE(Hestan::CharacterYOffset, Component) {}
DESCRIBE(Hestan::PlayerGravity, Component) { FIELDS(GravityEnabled, Gravity); }
DESCRIBE(Hestan::PlayerMovingPlatformSupport, Component) { field<&Self::GroundedLayers>("GroundedLayers"); }
