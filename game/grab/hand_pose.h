#pragma once

#include "engine/scene/world.h"

namespace Hestan {

enum class HandPoseId { Default = 0, Generic = 1, PingPongBall = 2, Controller = 3, Rock = 4, PistolGrip = 50 };

// Marker without fields or behaviour, kept because stored objects contain it.
class HandPoseDefinitions : public engine::Component {};

struct FingerJoint {
    std::string TransformName; // name of the recorded bone
    engine::Vector3 LocalPosition{0};
    engine::Quaternion LocalRotation{1, 0, 0, 0};
    bool isNone() const {
        return TransformName.empty() && LocalPosition == engine::Vector3(0) && LocalRotation == engine::noRotation;
    }
};

// Bones of one hand, each finger from its root to its tip.
struct HandPoseDefinition {
    FingerJoint WristJoint;
    std::vector<FingerJoint> ThumbJoints, IndexJoints, MiddleJoints, RingJoints, PinkyJoints, OtherJoints;
};

class HandPose : public engine::Asset {
public:
    std::string PoseName;
    HandPoseDefinition Joints;
};

}
