#pragma once

#include "engine/input/action.h"
#include "game/player/player_controller.h"
#include "game/touch/virtual_joystick.h"

namespace Hestan {

// An area that the player cannot leave.
class PlayerBound : public engine::Component {
public:
    virtual bool isAssigned() const = 0;
    virtual bool IsInside(const engine::Vector3& worldPoint) = 0;
    virtual engine::Vector3 GetClosesPoint(const engine::Vector3& worldPoint) = 0;
};

// Lets the player walk, run and jump. Gravity and the movements of the head also move a capsule player through
// `MoveCharacter`.
class SmoothLocomotion : public engine::Component {
public:
    using Bindings = std::vector<ControllerBinding>;
    using Action = engine::Keep<engine::InputAction>;

    PlayerControllerType ControllerType = PlayerControllerType::CharacterController;
    float WalkSpeed = 1.25f, RunSpeed = 2.4f; // metres per second
    // Only used by a player with a rigid body.
    float MovementForce = 500, MaxHorizontalVelocity = 5, MaxVerticalVelocity = 10;
    float StepHeight = 0.1f;  // metres up to which a contact counts as ground
    float MaxSlopeAngle = 45; // degrees up to which a contact counts as ground
    engine::Keep<engine::PhysicsMaterial> MovementMaterial, FrictionMaterial;
    float MovementDrag = 1, StaticDrag = 5, AirDrag = 1;

    // Object whose axes define the directions of the stick; null: this object.
    engine::Ref<engine::SceneObject> ForwardDirection;
    bool AllowInput = true, UpdateMovement = true, UpdateJump = true;
    std::vector<InputAxis> inputAxis{InputAxis::LeftThumbStickAxis};
    Bindings switchRunBindings{ControllerBinding::LeftThumbstick};
    Action MoveAction, SwitchRunAction;
    bool RequireAppFocus = true;
    float SprintSpeed = 1.5f; // unused, kept for existing content
    Bindings SprintInput{ControllerBinding::None};
    Action SprintAction;
    engine::Ref<Palmvane::UI::VirtualJoystick> VirtualJoystick;
    bool AutoFindVirtualJoystick = true;
    std::string VirtualJoystickTag = "VirtualJoystick";
    float StrafeSpeed = 1, StrafeSprintSpeed = 1.25f; // unused, kept for existing content
    float JumpForce = 3;                              // metres per second
    Bindings JumpInput{ControllerBinding::None};
    Action JumpAction;
    bool AirControl = true;
    float AirControlSpeed = 1;
    engine::Ref<PlayerBound> BoxBound;
    engine::Event<> beforeMoveAction; // raised in each frame while the stick is pushed
    engine::Event<> afterMoveAction;  // raised in each frame while the stick is at rest
    float Magnitude = 0;              // metres of the last move
    int GroundContacts = 0;
    float SurfaceAngle = 0, SurfaceHeight = 0;

    engine::Ref<HestanPlayerController> playerController;
    engine::Ref<engine::CharacterCapsule> characterController;
    engine::Ref<engine::Body> playerRigid;
    engine::Ref<engine::SphereCollider> playerSphere;
    engine::Ref<engine::SceneObject> keptStill; // a child that keeps its world position during a move

    virtual void Update();
    virtual void FixedUpdate();
    virtual void CheckControllerReferences();
    virtual void UpdateInputs();
    virtual void DoRigidBodyJump();
    virtual engine::Vector2 GetMovementAxis();
    virtual engine::Vector2 GetVirtualJoystickInput();
    virtual void FindVirtualJoystick();
    virtual void SetVirtualJoystick(Palmvane::UI::VirtualJoystick* joystick);
    virtual void ClearVirtualJoystick();
    virtual bool WhetherSwitchToRun();
    virtual void MoveCharacter();
    virtual void MoveRigidCharacter(const engine::Vector3& motion); // empty; scripts can replace it
    virtual void MoveRigidCharacter();
    virtual void MoveCharacter(engine::Vector3 motion); // `motion` in metres
    virtual bool CheckJump();
    virtual bool CheckSprint();
    virtual bool IsGrounded();
    virtual void SetupCharacterController();
    virtual void SetupRigidbodyPlayer();
    virtual void EnableMovement();
    virtual void DisableMovement();
    bool IsJumping() const { return verticalSpeed > 0; }
    float JumpSpeed() const { return verticalSpeed; }    // metres per second upwards, without the effect of gravity
    bool IfInputMovement();                              // true while there is no input
    bool isInBounds(const engine::Vector3& place) const; // false outside `BoxBound`

    void onFrame() override { Update(); }
    void onStep() override { FixedUpdate(); }
    void onDisable() override;
    void onContactStay(const engine::Contact& contact) override;

private:
    DESCRIBED;
    bool canRead(const Action& action) const { return action && (!RequireAppFocus || world().isFocused); }
    engine::Vector3 movement();
    void endInput();
    bool hasJustJumped(double within) const { return world().clock.time < lastJumpTime + within; }
    float movementX = 0, movementY = 0, movementZ = 0, verticalSpeed = 0;
    bool playerInitialized = false, isStickPushed = false;
    double lastJumpTime = -1;
};

}
