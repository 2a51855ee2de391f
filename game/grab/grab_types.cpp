/*
 * Lists the enumerators of the grab options for the engine's reflection, so that each enum's
 * values are known by name.
 */
#include "game/grab/grab_types.h"

#include "engine/reflect/describe.h"

using namespace Hestan;
DESCRIBE_ENUM(Hestan::GrabButton, Grip, Trigger, Inherit, GripOrTrigger);
DESCRIBE_ENUM(Hestan::HoldType, HoldDown, Toggle, Inherit);
DESCRIBE_ENUM(Hestan::GrabType, Snap, Precise, SnapThenPrecise);
// In the declaration PhysicsJoint is 0 and None is 2, so a name's place in this list isn't its
// numeric value.
DESCRIBE_ENUM(Hestan::GrabPhysics, None, PhysicsJoint, FixedJoint, Velocity, Kinematic);
DESCRIBE_ENUM(Hestan::RemoteGrabMovement, Linear, Velocity, Flick);
DESCRIBE_ENUM(Hestan::OtherGrabBehavior, None, SwapHands, DualGrab);
DESCRIBE_ENUM(Hestan::TwoHandedPositionType, Lerp, None);
DESCRIBE_ENUM(Hestan::TwoHandedRotationType, Lerp, Slerp, LookAtSecondary, None);
DESCRIBE_ENUM(Hestan::TwoHandedDropMechanic, Drop, Transfer, None);
DESCRIBE_ENUM(Hestan::TwoHandedLookDirection, Horizontal, Vertical);
DESCRIBE_ENUM(Hestan::HandPoseType, AnimatorID, HandPose, AutoPoseOnce, AutoPoseContinuous, None);
DESCRIBE_ENUM(Hestan::RopeLinkType, None, BeFollowed, Following, ForceMove);
// PunctureType is declared outside the namespace, hence no prefix.
DESCRIBE_ENUM(PunctureType, None, TinyItem, Item, Npc, Swab);
