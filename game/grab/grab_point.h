#pragma once

#include "game/controls/controller_bindings.h"
#include "game/grab/grab_types.h"
#include "game/grab/hand_pose.h"

#include "engine/scene/world.h"

namespace Hestan {

class Grabbable;
class GrabbablesInTrigger;

// Marks a position at which hands hold an item. Placed on a child of the item.
class GrabPoint : public engine::Component {
public:
    bool IsDynamic = false; // true: the grab point moves to the hand's pose when the item is grabbed
    HandPoseType handPoseType = HandPoseType::HandPose;
    engine::Keep<Hestan::HandPose> SelectedHandPose;
    HandPoseId HandPose = HandPoseId::Default;
    bool LeftHandIsValid = true, RightHandIsValid = true;
    engine::Ref<engine::SceneObject> HandPosition; // unused, kept for existing content
    float MaxDegreeDifferenceAllowed = 360;        // degrees between the rotations of hand and grab point
    float IndexBlendMax = 0, ThumbBlendMax = 0;    // how far the hand's animator lifts the fingers, 0 to 1
    float IndexBlendMin = 0, ThumbBlendMin = 0;    // unused, kept for existing content
    engine::Vector3 previewModelOffsetLeft{0.007f, -0.0179f, 0.0071f},
        previewModelOffsetRight{-0.029f, 0.0328f, 0.044f};
    bool ShowAngleGizmo = true;

    bool isFor(ControllerHand hand) const;
};

// Marks a child's collider as a part of an item, so that hands can grab the item there.
class GrabbableChild : public engine::Component {
public:
    engine::Ref<Grabbable> ParentGrabbable;
};

// On a collider that represents a grabbable elsewhere, such as a held item's copy on the hand.
class GrabbableReference : public engine::Component {
public:
    engine::Ref<Grabbable> targetGrabbable;
    // Hands and snap zones that have the collider in reach.
    std::vector<engine::Ref<GrabbablesInTrigger>> JoinGrabbablesInTrigger;
    void onDestroy() override;
};

}
