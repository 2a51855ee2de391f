#include "game/grab/hand_pose.h"

using namespace engine;
using namespace Hestan;

DESCRIBE_ENUM(Hestan::HandPoseId, Default, Generic, PingPongBall, Controller, Rock, PistolGrip);
DESCRIBE(Hestan::HandPoseDefinitions, Component) {}
DESCRIBE(Hestan::FingerJoint, Record) {
    constructor<>();
    field<&Self::TransformName>("TransformName");
    field<&Self::LocalPosition>("LocalPosition");
    field<&Self::LocalRotation>("LocalRotation");
}
DESCRIBE(Hestan::HandPoseDefinition, Record) {
    constructor<>();
    field<&Self::WristJoint>("WristJoint");
    field<&Self::ThumbJoints>("ThumbJoints");
    field<&Self::IndexJoints>("IndexJoints");
    field<&Self::MiddleJoints>("MiddleJoints");
    field<&Self::RingJoints>("RingJoints");
    field<&Self::PinkyJoints>("PinkyJoints");
    field<&Self::OtherJoints>("OtherJoints");
}
DESCRIBE(Hestan::HandPose, Asset) {
    constructor<>();
    field<&Self::PoseName>("PoseName");
    field<&Self::Joints>("Joints");
}
