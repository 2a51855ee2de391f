/*
 * Turns stick, action and on-screen joystick input into player movement, either as a character
 * capsule or as a rigid body. In each frame `Update` makes sure that the body exists, reads the
 * input into `movementX`, `movementY` and `movementZ`, and calls `MoveCharacter`, which moves the
 * capsule. A rigid body is instead steered in `FixedUpdate` from the same three values. Jumps go
 * through `CheckJump` in both cases, and `lastJumpTime` keeps the nearby ground from ending or
 * repeating them. Contacts counted in `onContactStay` add to the controller's own ground test.
 */
#include "game/player/smooth_locomotion.h"

#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"

using namespace engine;

namespace Hestan {

static bool isAny(const std::vector<ControllerBinding>& bindings) {
    InputBridge& input = InputBridge::Instance();
    return std::any_of(bindings.begin(), bindings.end(),
                       [&](ControllerBinding b) { return input.GetControllerBindingValue(b); });
}

// Compares the squared length, so the limit is a length of 0.00001.
static bool isNearlyZero(const Vector2& v) { return dot(Vector3(v, 0), Vector3(v, 0)) < 1e-10f; }

// The order matters: a jump in `UpdateInputs` needs the rigid body that the first call sets up,
// and the movement uses the input of this frame. With `UpdateMovement` off, input is still read
// and the stick events are still raised.
void SmoothLocomotion::Update() {
    HOTFIX(void, Update);
    CheckControllerReferences();
    UpdateInputs();
    if (UpdateMovement) MoveCharacter();
}

void SmoothLocomotion::FixedUpdate() {
    HOTFIX(void, FixedUpdate);
    if (!UpdateMovement || ControllerType != PlayerControllerType::Rigidbody) return;
    MoveRigidCharacter();
    // Reset only after the movement has used the count. Without this, the body would still count
    // as grounded after leaving the ground.
    GroundContacts = 0;
}

void SmoothLocomotion::onDisable() {
    movementX = movementY = movementZ = verticalSpeed = 0;
    PlayerMovement::isMovedByStick = false;
    // Listeners are notified when only this component is disabled, not when the whole object is
    // inactive.
    if (object().isActive()) endInput();
}

// Notifies the listeners when the stick no longer counts. Otherwise the view would stay narrow.
void SmoothLocomotion::endInput() {
    // The exchange makes repeated calls harmless: with `AllowInput` off this runs in every frame,
    // but raises the event once.
    if (std::exchange(isStickPushed, false)) afterMoveAction.raise();
}

// --- the body

void SmoothLocomotion::CheckControllerReferences() {
    // Called in every frame and before each move. The controller and the joystick are looked for
    // until found, while `playerInitialized` ends the search for a body once it is set up.
    HOTFIX(void, CheckControllerReferences);
    if (!playerController) playerController = object().inParents<HestanPlayerController>();
    if (!VirtualJoystick && AutoFindVirtualJoystick) FindVirtualJoystick();
    if (playerInitialized) return;
    if (ControllerType == PlayerControllerType::CharacterController) {
        if (!characterController) SetupCharacterController();
        playerInitialized = true;
    } else if (!playerRigid) {
        playerRigid = object().get<Body>();
        playerSphere = object().get<SphereCollider>();
        if (!playerRigid) SetupRigidbodyPlayer();
        playerInitialized = true;
    }
}

void SmoothLocomotion::SetupCharacterController() {
    HOTFIX(void, SetupCharacterController);
    playerRigid = object().get<Body>();
    if (auto* rig = object().get<HestanPlayerController>()) rig->DistanceFromGroundOffset = 0;
    characterController = object().get<CharacterCapsule>();
    // An existing capsule keeps its own dimensions; these values apply only to one added here.
    if (!characterController) {
        characterController = object().add<CharacterCapsule>();
        characterController->skinWidth = 0.001f;
        characterController->setCenter({0, -0.25f, 0});
        characterController->setRadius(0.1f);
        characterController->setHeight(1.5f);
    }
    playerInitialized = true;
}

void SmoothLocomotion::SetupRigidbodyPlayer() {
    HOTFIX(void, SetupRigidbodyPlayer);
    // Removed at once rather than later, so that the capsule and the rigid body never coexist.
    if (auto* capsule = object().get<CharacterCapsule>()) SceneObject::destroyNow(*capsule);
    playerRigid = object().add<Body>();
    playerRigid->setMass(50);
    playerRigid->setDamping(1);
    playerRigid->setAngularDamping(0.05f);
    // Keeps collisions from tipping the player over.
    playerRigid->setConstraints(Freeze::Rotation);
    // No interpolation: the body follows the head from its displayed position, so that must equal the simulated
    // position.
    playerRigid->setInterpolation(Interpolation::None);
    if (auto* rig = object().get<HestanPlayerController>()) {
        rig->DistanceFromGroundOffset = -0.087f;
        rig->playerRigid = playerRigid; // the rig looked for a body before this one existed
    }
    auto& capsule = object().add<CapsuleCollider>();
    capsule.setRadius(0.1f);
    capsule.setCenter({0, 0.785f, 0});
    capsule.setHeight(1.25f);
    // The sphere forms the foot, from -0.001 to 0.159 in height. The capsule above it, with its
    // round ends counted in the height, spans 0.16 to 1.41. On flat ground the player therefore
    // rests on the sphere, whose material `MoveRigidCharacter` switches.
    playerSphere = object().add<SphereCollider>();
    playerSphere->setCenter({0, 0.079f, 0});
    playerSphere->setRadius(0.08f);
    playerInitialized = true;
}

// --- input

Vector2 SmoothLocomotion::GetMovementAxis() {
    // Takes the longest input instead of adding them up, so two devices used together don't double
    // the speed. For example, (0.3, 0) from a stick and (0, 0.8) from the joystick give (0, 0.8).
    // On equal lengths the earlier source wins: `inputAxis`, then `MoveAction`, then the joystick.
    HOTFIX(Vector2, GetMovementAxis);
    Vector2 strongest(0);
    auto consider = [&](const Vector2& value) {
        if (isNearlyZero(strongest) || (!isNearlyZero(value) && length(value) > length(strongest))) strongest = value;
    };
    for (InputAxis axis : inputAxis) consider(InputBridge::Instance().GetInputAxisValue(axis));
    if (canRead(MoveAction)) consider(MoveAction->value2D());
    if (Vector2 stick = GetVirtualJoystickInput(); !isNearlyZero(stick)) consider(stick);
    return strongest;
}

Vector2 SmoothLocomotion::GetVirtualJoystickInput() {
    HOTFIX(Vector2, GetVirtualJoystickInput);
    if (!VirtualJoystick && AutoFindVirtualJoystick) FindVirtualJoystick();
    return VirtualJoystick && VirtualJoystick->IsDragging() ? VirtualJoystick->Value() : Vector2(0);
}

void SmoothLocomotion::FindVirtualJoystick() {
    // A tagged joystick takes precedence. If the tag is empty, or the tagged object has no
    // joystick, the whole world is searched.
    HOTFIX(void, FindVirtualJoystick);
    using Joystick = Palmvane::UI::VirtualJoystick;
    SceneObject* tagged = VirtualJoystickTag.empty() ? nullptr : world().findByTag(VirtualJoystickTag);
    if (Joystick* found = tagged ? tagged->get<Joystick>() : nullptr) {
        VirtualJoystick = found;
        return;
    }
    auto found = world().all<Joystick>();
    if (found.empty()) return;
    VirtualJoystick = found[0];
    // The callers here search only while `VirtualJoystick` is empty, so this isn't logged in every
    // frame.
    if (found.size() > 1)
        logWarning(
            "[SmoothLocomotion] Multiple Virtual Joysticks found in scene. Using the first one: {0}. Consider using tags to specify "
            "which joystick to use.",
            found[0]->object().name());
}

void SmoothLocomotion::SetVirtualJoystick(Palmvane::UI::VirtualJoystick* joystick) {
    HOTFIX(void, SetVirtualJoystick, joystick);
    VirtualJoystick = joystick;
}
// Lasts only while `AutoFindVirtualJoystick` is off; otherwise the next check looks for a joystick
// again.
void SmoothLocomotion::ClearVirtualJoystick() {
    HOTFIX(void, ClearVirtualJoystick);
    VirtualJoystick = nullptr;
}

void SmoothLocomotion::UpdateInputs() {
    HOTFIX(void, UpdateInputs);
    // Cleared before the early return, so that movement stops as soon as input is disallowed.
    movementX = movementY = movementZ = 0;
    PlayerMovement::isMovedByStick = false;
    if (!AllowInput) return endInput();
    Vector2 axis = GetMovementAxis();
    // This threshold only decides which event is raised. Smaller values still move the player.
    isStickPushed = length(axis) > 0.01f;
    (isStickPushed ? beforeMoveAction : afterMoveAction).raise();
    // Scales the speed: fully on the ground, by `AirControlSpeed` in the air, or not at all
    // without air control. With a walking speed of 2 and an `AirControlSpeed` of 0.5, a
    // half-pushed stick gives 0.5 in the air.
    float control = IsGrounded() ? 1 : AirControl ? AirControlSpeed : 0;
    // A rigid body gets its push here. For the capsule, `movementY` makes the jump count as
    // movement, while the rise itself comes from `verticalSpeed` in `MoveCharacter`.
    if (CheckJump()) {
        if (ControllerType == PlayerControllerType::Rigidbody) DoRigidBodyJump();
        else movementY += JumpForce;
    }
    float speed = control * (WhetherSwitchToRun() ? RunSpeed : WalkSpeed);
    movementX = axis.x * speed;
    movementZ = axis.y * speed;
    PlayerMovement::isMovedByStick = !IfInputMovement();
}

bool SmoothLocomotion::WhetherSwitchToRun() {
    HOTFIX(bool, WhetherSwitchToRun);
    return isAny(switchRunBindings) || (canRead(SwitchRunAction) && SwitchRunAction->isPressed());
}
// Stays true for as long as `JumpAction` is held on the ground, so each caller needs its own check
// of the time since the last jump.
bool SmoothLocomotion::CheckJump() {
    HOTFIX(bool, CheckJump);
    bool isSeated = playerController && playerController->seatedOffset; // a jump would end on top of the seat
    return UpdateJump && !isSeated && IsGrounded() && (isAny(JumpInput) || (JumpAction && JumpAction->value() > 0));
}
// `SprintAction` counts only at exactly 1; a value of 0.9 isn't enough.
bool SmoothLocomotion::CheckSprint() {
    HOTFIX(bool, CheckSprint);
    return isAny(SprintInput) || (SprintAction && SprintAction->value() == 1);
}
// Contacts matter only for a rigid body, because `onContactStay` ignores the other controller
// type.
bool SmoothLocomotion::IsGrounded() {
    HOTFIX(bool, IsGrounded);
    return (playerController && playerController->IsGrounded()) || GroundContacts > 0;
}

// True when there is no movement, which is why `UpdateInputs` negates it.
bool SmoothLocomotion::IfInputMovement() {
    HOTFIX(bool, IfInputMovement);
    return movementX == 0 && movementY == 0 && movementZ == 0;
}
void SmoothLocomotion::EnableMovement() {
    HOTFIX(void, EnableMovement);
    UpdateMovement = true;
}
void SmoothLocomotion::DisableMovement() {
    HOTFIX(void, DisableMovement);
    UpdateMovement = false;
}

// --- as a capsule

Vector3 SmoothLocomotion::movement() {
    // Input is relative to `ForwardDirection` if set, otherwise to the player's own axes.
    SceneObject& frame = ForwardDirection ? *ForwardDirection : object();
    return frame.directionToWorld({movementX, movementY, movementZ});
}

void SmoothLocomotion::MoveCharacter() {
    HOTFIX(void, MoveCharacter);
    Vector3 wanted = movement();
    // Just after a jump the ground is still near, but it must not end the jump.
    if (playerController && playerController->IsGrounded() && !hasJustJumped(0.2)) {
        verticalSpeed = 0;
        if (world().clock.frameTime > 0 && CheckJump()) { // while the game is paused, the button operates a menu
            verticalSpeed = JumpForce;
            lastJumpTime = world().clock.time;
        }
    }
    if (playerController) playerController->LastPlayerMoveTime = world().clock.time;
    // Only the horizontal part of the input is used; height comes from the jump alone.
    Vector3 speed(wanted.x, verticalSpeed, wanted.z);
    // Metres per second become metres for this frame: 2 at a frame time of 0.02 gives 0.04. While
    // the game is paused the product is zero, and the overload returns without raising events.
    if (!isZero(speed)) MoveCharacter(speed * world().clock.frameTime);
}

// Without a bound, or with one that isn't assigned, every place is allowed.
bool SmoothLocomotion::isInBounds(const Vector3& place) const {
    return !BoxBound || !BoxBound->isAssigned() || BoxBound->IsInside(place);
}

// Takes a distance in metres. Only an enabled capsule is moved here; for a rigid body this just
// raises the movement events, and `FixedUpdate` does the moving.
void SmoothLocomotion::MoveCharacter(Vector3 motion) {
    HOTFIX(void, MoveCharacter, motion);
    if (isZero(motion)) return;
    // Rounded to three decimals, so tiny motions raise no events although the capsule still moves:
    // 0.0004 becomes 0, and 0.0006 becomes 0.001.
    Magnitude = float(roundEven(length(motion), 3));
    CheckControllerReferences();
    // Decided once, so that each `beforeMove` is followed by its `afterMove` even if a listener
    // causes another move that changes `Magnitude`.
    bool isNotified = Magnitude > 0;
    if (isNotified) PlayerMovement::beforeMove->raise();
    if (ControllerType == PlayerControllerType::CharacterController && characterController &&
        characterController->isEnabled()) {
        // Both positions are noted before the move, because the difference in height is needed
        // afterwards. If the player rises from 0 to 0.2, `keptStill` goes from 1.6 to 1.8.
        Vector3 here = object().position(), kept = keptStill ? keptStill->position() : here;
        // A target outside the bounds is replaced by the point that the bound returns for it, and
        // the motion is recalculated from the current position.
        if (!isInBounds(here + motion)) motion = BoxBound->GetClosesPoint(here + motion) - here;
        if (characterController->move(motion) & CharacterCapsule::Above) verticalSpeed = 0; // a ceiling ends the jump
        if (keptStill)
            // `keptStill` keeps its horizontal position, but rises with the player on steps.
            keptStill->setPosition({kept.x, kept.y + object().position().y - here.y, kept.z});
    }
    if (isNotified) PlayerMovement::afterMove->raise();
}

// --- as a rigid body

void SmoothLocomotion::DoRigidBodyJump() {
    HOTFIX(void, DoRigidBodyJump);
    // The ground can still be in reach for a moment after takeoff. Without the wait, a held button
    // would add the push several times.
    if (!playerRigid || hasJustJumped(0.2)) return;
    // A velocity change ignores the mass, so `JumpForce` is the speed gained in metres per second.
    playerRigid->addForce({0, JumpForce, 0}, ForceMode::VelocityChange);
    lastJumpTime = world().clock.time;
}

void SmoothLocomotion::MoveRigidCharacter(const Vector3& motion) { HOTFIX(void, MoveRigidCharacter, motion); }

// Steers by closing the gap between the wanted and the current velocity, by a limited amount in
// each step. With a `MovementForce` of 100 and a step of 0.02, the limit is 2, so a gap of (3, 0,
// 4) is closed by (1.2, 0, 1.6).
void SmoothLocomotion::MoveRigidCharacter() {
    HOTFIX(void, MoveRigidCharacter);
    if (!playerRigid) return;
    Body& body = *playerRigid;
    body.wake(); // a sleeping body reports no ground contacts
    Vector3 wanted = movement(), speed = body.velocity();
    const float maxChange = MovementForce * world().clock.step; // largest change of the velocity, metres per second
    // Height is left out, so that steering doesn't work against a jump or a fall.
    Vector3 missing(wanted.x - speed.x, 0, wanted.z - speed.z);
    bool isMoving = length(wanted) > 0.001f;
    // Airborne steering is far weaker: an `AirControlSpeed` of 1 allows a hundredth of the change
    // possible on the ground. In the first 0.1 seconds after a jump, neither branch steers.
    if (!IsGrounded()) {
        body.setDamping(AirDrag);
        if (isMoving && AirControl && !hasJustJumped(0.1))
            body.addForce(clampLength(missing, maxChange * AirControlSpeed * 0.01f), ForceMode::VelocityChange);
    } else if (!hasJustJumped(0.1)) {
        // At rest no force is applied; stopping is left to `FrictionMaterial` and `StaticDrag`.
        if (playerSphere) playerSphere->setMaterial(isMoving ? MovementMaterial : FrictionMaterial);
        body.setDamping(isMoving ? MovementDrag : StaticDrag);
        if (isMoving) body.addForce(clampLength(missing, maxChange), ForceMode::VelocityChange);
    }
    speed = body.velocity();
    // Horizontal and vertical speed are limited separately, so a fast fall doesn't slow the walk.
    // With a limit of 5, a horizontal velocity of (6, 8) becomes (3, 4).
    Vector3 level = clampLength({speed.x, 0, speed.z}, MaxHorizontalVelocity);
    Vector3 limited(level.x, clamp(speed.y, -MaxVerticalVelocity, MaxVerticalVelocity), level.z);
    if (!same(limited, speed)) body.setVelocity(limited);
}

// A point counts as ground if it is low enough or flat enough. With a `StepHeight` of 0.1 and a
// `MaxSlopeAngle` of 45, a wall touched at 0.05 counts, as does a 30 degree slope at 0.5, but not
// a wall at 0.5.
void SmoothLocomotion::onContactStay(const Contact& contact) {
    if (ControllerType != PlayerControllerType::Rigidbody) return;
    for (auto& point : contact.points) {
        SurfaceAngle = angle(point.normal, object().up());
        SurfaceHeight = std::abs(point.position.y - object().position().y);
        // Absorbs rounding errors, so that contacts at foot level count even with a `StepHeight`
        // of 0.
        if (SurfaceHeight < 0.0001f) SurfaceHeight = 0;
        if (SurfaceHeight <= StepHeight || SurfaceAngle <= MaxSlopeAngle) ++GroundContacts;
    }
}

}

using namespace Hestan;
using Motion = engine::Vector3;
DESCRIBE(Hestan::PlayerBound, Component) {}
DESCRIBE(Hestan::SmoothLocomotion, Component) {
    FIELDS(ControllerType, WalkSpeed, RunSpeed, MovementForce, MaxHorizontalVelocity, MaxVerticalVelocity, StepHeight,
           MaxSlopeAngle, MovementMaterial, FrictionMaterial, MovementDrag, StaticDrag, AirDrag, ForwardDirection,
           AllowInput, UpdateMovement, UpdateJump, inputAxis, switchRunBindings, MoveAction, SwitchRunAction,
           RequireAppFocus, SprintSpeed, SprintInput, SprintAction, VirtualJoystick, AutoFindVirtualJoystick,
           VirtualJoystickTag, StrafeSpeed, StrafeSprintSpeed, JumpForce, JumpInput, JumpAction, AirControl,
           AirControlSpeed, BoxBound);
    EVENTS(beforeMoveAction, afterMoveAction);
    FIELDS(Magnitude, GroundContacts, SurfaceAngle, SurfaceHeight);
    // These two events belong to `PlayerMovement`, but are offered here under names of their own.
    event<&PlayerMovement::beforeMove>("OnBeforeMove");
    event<&PlayerMovement::afterMove>("OnAfterMove");
    METHODS(Update, FixedUpdate, CheckControllerReferences, UpdateInputs, DoRigidBodyJump, GetMovementAxis,
            GetVirtualJoystickInput, FindVirtualJoystick, SetVirtualJoystick, ClearVirtualJoystick, WhetherSwitchToRun);
    // The casts pick one overload each, since the name alone is ambiguous.
    method<static_cast<void (Self::*)()>(&Self::MoveCharacter)>("MoveCharacter");
    method<static_cast<void (Self::*)(Motion)>(&Self::MoveCharacter)>("MoveCharacter");
    method<static_cast<void (Self::*)(const Motion&)>(&Self::MoveRigidCharacter)>("MoveRigidCharacter");
    method<static_cast<void (Self::*)()>(&Self::MoveRigidCharacter)>("MoveRigidCharacter");
    METHODS(CheckJump, CheckSprint, IsGrounded, SetupCharacterController, SetupRigidbodyPlayer, EnableMovement,
            DisableMovement, IfInputMovement);
}
