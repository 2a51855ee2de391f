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
    Vector3 way(eye.x - here.x, 0, eye.z - here.z);
    if (length(way) <= 0) return;
    character->move(way);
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
    _initialGravityModifier = Gravity;
}
void PlayerGravity::ToggleGravity(bool gravityOn) {
    GravityEnabled = gravityOn;
    Gravity = gravityOn ? _initialGravityModifier : Vector3(0);
    StopFalling();
}
void PlayerGravity::onAfterFrame() {
    if (!GravityEnabled) isStanding = false; // he may be carried off the ground meanwhile
    if (!GravityEnabled || !characterController || !characterController->isEnabled()) return;
    float duration = world().clock.frameTime;
    _movementY += Gravity.y * duration;
    Vector3 motion(0, std::min(_movementY * duration, -dropOfTheGround()), 0);
    if (smoothLocomotion) smoothLocomotion->MoveCharacter(motion);
    else characterController->move(motion);
    bool hasStood = std::exchange(isStanding, characterController->isGrounded()),
         jumps = smoothLocomotion && smoothLocomotion->IsJumping();
    // A lift that sinks is gone from below his feet in each frame: who fell after it would hop all the way down.
    if (platform && (isStanding || hasStood) && !jumps && platform->StandStill()) isStanding = true;
    if (isStanding) StopFalling();
}
// Who walks down a slope keeps to it, instead of hopping from one small fall to the next.
float PlayerGravity::dropOfTheGround() {
    Vector3 here = object().position(), way = here - std::exchange(lastPlace, here);
    if (!isStanding || Gravity.y >= 0 || (smoothLocomotion && smoothLocomotion->IsJumping())) return 0;
    return std::min(length(Vector3(way.x, 0, way.z)), characterController->stepOffset);
}
void PlayerGravity::onStep() {
    if (playerRigidbody && GravityEnabled) playerRigidbody->addForce(Gravity * playerRigidbody->mass());
}

// --- riding along

SceneObject& PlayerMovingPlatformSupport::body() {
    return characterController ? characterController->object() : object();
}

void PlayerMovingPlatformSupport::onStart() {
    smoothLocomotion = object().inChildren<SmoothLocomotion>(true);
    characterController = object().inChildren<CharacterCapsule>();
    _initialCharacterParent = body().parent();
}
void PlayerMovingPlatformSupport::UpdateDistanceFromGround() {
    float way = 0;
    groundHit = groundBelow(body(), GroundedLayers, way);
    DistanceFromGround = 9999;
    if (!groundHit) return;
    onGround = groundHit.object()->toLocal(groundHit.point);
    if (characterController)
        way +=
            characterController->center().y - (characterController->height() * 0.5f + characterController->skinWidth);
    DistanceFromGround = float(roundEven(way, 3));
}
void PlayerMovingPlatformSupport::UpdateCurrentPlatform() {
    SceneObject* ground = groundHit.object();
    if (ground == _lastHitObject) return;
    _lastHitObject = ground;
    CurrentPlatform = ground ? ground->inParents<MovingPlatform>() : nullptr; // its floor may be a part of it
}

// Whether there is a platform below.
bool PlayerMovingPlatformSupport::ride() {
    if (!CurrentPlatform || !CurrentPlatform->isActive()) return false;
    if (CurrentPlatform->MovementMethod == MovingPlatformMethod::PositionDifference) {
        const Vector3& way = CurrentPlatform->PositionDelta;
        if (isZero(way)) return true;
        if (!smoothLocomotion && characterController) characterController->move(way);
        else if (smoothLocomotion && smoothLocomotion->ControllerType != PlayerControllerType::Rigidbody)
            smoothLocomotion->MoveCharacter(way);
        return true;
    }
    bool isRigid = smoothLocomotion && smoothLocomotion->ControllerType == PlayerControllerType::Rigidbody;
    if (characterController || isRigid) {
        if (body().parent() != &CurrentPlatform->object()) seen = CurrentPlatform->object().pose();
        body().setParent(&CurrentPlatform->object());
        requiresReparent = true;
    }
    return true;
}
// What he is a part of while he stands on it.
MovingPlatform* PlayerMovingPlatformSupport::carrier() {
    return wasOnPlatform && body().parent() ? body().parent()->get<MovingPlatform>() : nullptr;
}
void PlayerMovingPlatformSupport::onStep() {
    UpdateDistanceFromGround();
    MovingPlatform* platform = carrier();
    PlayerMovement::asSeen = platform ? seen * platform->object().pose().inverse() : Pose{};
}
void PlayerMovingPlatformSupport::onDisable() { PlayerMovement::asSeen = Pose{}; }

// The platform has carried the player along already. Hands hear of it as of any other move, from where it began, and
// before they are shown; and where a wall is in his way, it goes on below his feet.
void PlayerMovingPlatformSupport::goAlong() {
    MovingPlatform* platform = carrier();
    if (!platform) return;
    Pose there = platform->object().pose(), before = std::exchange(seen, there) * there.inverse() * body().pose();
    Vector3 carried = body().position(), way = carried - before.position;
    if (isZero(way)) return;
    body().setPosition(before.position);
    PlayerMovement::withHands([&] {
        using Capsule = CharacterCapsule;
        int touched = characterController ? characterController->move(way) : Capsule::None;
        isHindered |= touched & (Capsule::Sides | Capsule::Above) && distance(body().position(), carried) > 0.001f;
        if (!isHindered) body().setPosition(carried);
    });
}
void PlayerMovingPlatformSupport::CheckMovingPlatform() {
    isHindered = false;
    goAlong();
    // A platform that sinks is up to a few physics steps ahead of its rider.
    if (groundHit && DistanceFromGround < (wasOnPlatform ? 0.06f : 0.01f)) {
        UpdateCurrentPlatform();
        if (ride()) {
            wasOnPlatform = true;
            return;
        }
    } else {
        CurrentPlatform = nullptr;
        _lastHitObject = nullptr;
    }
    StepOff();
}
// Who falls onto it lands where physics has it, and it is shown up to a step behind: he would tremble. So he stands on
// the spot of its floor that was below him, wherever that is shown.
bool PlayerMovingPlatformSupport::StandStill() {
    if (!wasOnPlatform || isHindered || !CurrentPlatform || !characterController || !groundHit.object() ||
        groundHit.normal.y < 0.999f)
        return false;
    float feet =
        characterController->center().y - characterController->height() * 0.5f - characterController->skinWidth;
    Vector3 place = body().position();
    float y = groundHit.object()->toWorld(onGround).y - feet;
    if (std::abs(y - place.y) > 1e-5f) PlayerMovement::withHands([&] { body().setPosition({place.x, y, place.z}); });
    return true;
}
void PlayerMovingPlatformSupport::StepOff() {
    if (std::exchange(wasOnPlatform, false) && requiresReparent) body().setParent(_initialCharacterParent);
}

}

using namespace Hestan;
DESCRIBE(Hestan::CharacterConstraint, Component) {}
DESCRIBE(Hestan::CharacterYOffset, Component) {}
DESCRIBE(Hestan::PlayerGravity, Component) {
    field<&Self::GravityEnabled>("GravityEnabled");
    field<&Self::Gravity>("Gravity");
}
DESCRIBE(Hestan::PlayerMovingPlatformSupport, Component) { field<&Self::GroundedLayers>("GroundedLayers"); }
