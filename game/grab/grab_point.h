#pragma once

#include "game/controls/controller_bindings.h"
#include "game/grab/grab_types.h"
#include "game/grab/hand_pose.h"

#include "engine/scene/world.h"

namespace Hestan {

class Grabbable;
class GrabbablesInTrigger;

// A place at which hands take a thing, on a child of it.
class GrabPoint : public engine::Component {
public:
    bool IsDynamic = false; // moves to where the hand is
    HandPoseType handPoseType = HandPoseType::HandPose;
    engine::Keep<Hestan::HandPose> SelectedHandPose;
    HandPoseId HandPose = HandPoseId::Default;
    bool LeftHandIsValid = true, RightHandIsValid = true;
    engine::Ref<engine::SceneObject> HandPosition;
    float MaxDegreeDifferenceAllowed = 360; // between hand and point
    float IndexBlendMin = 0, IndexBlendMax = 0, ThumbBlendMin = 0, ThumbBlendMax = 0;
    engine::Vector3 previewModelOffsetLeft{0.007f, -0.0179f, 0.0071f},
        previewModelOffsetRight{-0.029f, 0.0328f, 0.044f};
    bool ShowAngleGizmo = true;

    bool isFor(ControllerHand hand) const;
};

// On a child collider: the item that it belongs to.
class GrabbableChild : public engine::Component {
public:
    engine::Ref<Grabbable> ParentGrabbable;
};

// On a collider that stands in for a grabbable, such as a copy in a hand.
class GrabbableReference : public engine::Component {
public:
    engine::Ref<Grabbable> targetGrabbable;
    std::vector<engine::Ref<GrabbablesInTrigger>> JoinGrabbablesInTrigger; // the hands that have it in reach
    void onDestroy() override;
};

}
