#pragma once

// Options for grabbing, holding and releasing items. Don't change the numeric values: templates and scripts use them.
namespace Hestan {

enum class GrabButton { Grip, Trigger, Inherit, GripOrTrigger };
enum class HoldType { HoldDown, Toggle, Inherit };
enum class GrabType { Snap, Precise, SnapThenPrecise };
enum class GrabPhysics { PhysicsJoint = 0, Kinematic = 1, None = 2, FixedJoint = 3, Velocity = 4 };
enum class RemoteGrabMovement { Linear, Velocity, Flick };
enum class OtherGrabBehavior { None, SwapHands, DualGrab };
enum class TwoHandedPositionType { Lerp, None };
enum class TwoHandedRotationType { Lerp, Slerp, LookAtSecondary, None };
enum class TwoHandedDropMechanic { Drop, Transfer, None };
enum class TwoHandedLookDirection { Horizontal, Vertical };
enum class HandPoseType { AnimatorID, HandPose, AutoPoseOnce, AutoPoseContinuous, None };
enum class RopeLinkType { None, BeFollowed, Following, ForceMove };

}

// Selects how an item is pinned to another object, and in which direction it can be pushed and pulled.
enum class PunctureType { None, TinyItem, Item, Npc, Swab };
