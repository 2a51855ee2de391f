/*
 * Describes hand poses to the engine by field name, from a single bone up to the whole asset, and
 * names the values of `HandPoseId`; it adds no behaviour.
 */
#include "game/grab/hand_pose.h"

using namespace engine;
using namespace Hestan;

DESCRIBE_ENUM(Hestan::HandPoseId, Default, Generic, PingPongBall, Controller, Rock, PistolGrip);
DESCRIBE(Hestan::HandPoseDefinitions, Component) {}
DESCRIBE(Hestan::FingerJoint, Record) {
    constructor<>();
    FIELDS(TransformName, LocalPosition, LocalRotation);
}
DESCRIBE(Hestan::HandPoseDefinition, Record) {
    constructor<>();
    FIELDS(WristJoint, ThumbJoints, IndexJoints, MiddleJoints, RingJoints, PinkyJoints, OtherJoints);
}
DESCRIBE(Hestan::HandPose, Asset) {
    constructor<>();
    FIELDS(PoseName, Joints);
}
