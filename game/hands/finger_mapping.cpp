/*
 * Transfers poses between skeletons in three independent components. `FingerMapping` runs after
 * each solve of the body's IK, so that the solver doesn't overwrite its fingers, while the other
 * two run every frame. The finger components blend world rotations by a weight and skip missing
 * bones; the target mover instead changes the parent of its own object.
 */
#include "game/hands/finger_mapping.h"

#include "game/grab/grabbable.h"

#include <algorithm>

using namespace engine;

namespace Hestan {

void FingerMapping::onStart() {
    if (!ik) ik = object().inParents<FullBodyIk>();
    if (ik) ik->onSolved.add(*this, &FingerMapping::AfterBodyIK);
}

void FingerMapping::AfterBodyIK() {
    if (weight <= 0) return;
    for (const Finger& finger : fingers) {
        if (mode == Mode::FromToRotation) pointBones(finger);
        else copyRotations(finger);
    }
}

// Points each bone at the target skeleton's next joint.
void FingerMapping::pointBones(const Finger& finger) const {
    auto& bones = finger.avatarBones;
    // The last joint has no successor to point at: 4 avatar bones and 3 target bones turn only
    // bones 0 and 1. Writing `i + 1 <` rather than subtracting 1 keeps an empty list from wrapping
    // around.
    for (size_t i = 0; i + 1 < std::min(bones.size(), finger.targetBones.size()); ++i) {
        if (!bones[i] || !bones[i + 1] || !finger.targetBones[i + 1]) continue;
        // Turning a bone moves the ones after it, so positions are read anew in each pass, and the
        // bones must be listed from the root to the tip.
        Vector3 from = bones[i]->position();
        Quaternion rotation = fromTo(bones[i + 1]->position() - from, finger.targetBones[i + 1]->position() - from);
        bones[i]->setRotation(slerp(noRotation, rotation, weight) * bones[i]->rotation());
    }
}

void FingerMapping::copyRotations(const Finger& finger) const {
    bool sameAxes =
        same(finger.avatarForwardAxis, finger.targetForwardAxis) && same(finger.avatarUpAxis, finger.targetUpAxis);
    // Takes the avatar's forward and up axes to the target's, so that bones modelled along
    // different axes still point the same way. With equal axes the product would be no rotation at
    // all.
    Quaternion change = sameAxes ? noRotation
                                 : lookRotation(finger.targetForwardAxis, finger.targetUpAxis) *
                                       inverse(lookRotation(finger.avatarForwardAxis, finger.avatarUpAxis));
    for (size_t i = 0; i < std::min(finger.avatarBones.size(), finger.targetBones.size()); ++i)
        if (finger.avatarBones[i] && finger.targetBones[i])
            finger.avatarBones[i]->setRotation(
                slerp(finger.avatarBones[i]->rotation(), finger.targetBones[i]->rotation() * change, weight));
}

void BoneMapping::onFrame() {
    if (Weight <= 0) return;
    // Blends from the current rotation. If nothing else poses the bones in between, a weight of
    // 0.5 halves the remaining difference each frame, leaving an eighth after three.
    for (const BoneObject& finger : Fingers)
        for (size_t i = 0; i + 1 < finger.destinationBones.size() && i < finger.targetBones.size(); ++i)
            if (finger.destinationBones[i] && finger.targetBones[i])
                finger.destinationBones[i]->setRotation(
                    slerp(finger.destinationBones[i]->rotation(), finger.targetBones[i]->rotation(), Weight));
}

void IKHandTargetMover::onStart() {
    // Return to the hand on release; otherwise the IK target would be destroyed together with a consumed item.
    if (grabber) grabber->onReleaseEvent.add(*this, &IKHandTargetMover::returnToHand);
}
void IKHandTargetMover::attachTo(SceneObject* parent, const Vector3& position, const Vector3& angles) {
    object().setParent(parent);
    object().setLocalPose(position, euler(angles));
}
void IKHandTargetMover::returnToHand(Grabbable*) {
    if (HandTarget) attachTo(HandTarget, Vector3(0), Vector3(0));
}

void IKHandTargetMover::onFrame() {
    Grabbable* item = grabber ? grabber->HeldGrabbable.get() : nullptr;
    if (!item) return returnToHand();
    SceneObject* point = item->GetGrabPoint();
    if (!point && item->ActiveGrabPoint) point = &item->ActiveGrabPoint->object();
    // Attaching again each frame lets the target follow a change of grab point or offsets during
    // the hold. Without snapping or a point, only the parent changes here.
    if (item->GrabMechanic == GrabType::Snap && point) attachTo(point, positionOffset, rotationOffset);
    else if (grabber->HandsGraphics) object().setParent(grabber->HandsGraphics);
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::FingerMapping::Mode, FromToRotation, MatchRotation);
DESCRIBE(Hestan::FingerMapping::Finger, Record) {
    FIELDS(avatarBones, targetBones, avatarForwardAxis, avatarUpAxis, targetForwardAxis, targetUpAxis);
}
DESCRIBE(Hestan::FingerMapping, Component) { FIELDS(ik, weight, mode, fingers, ShowGizmos); }
DESCRIBE(Hestan::BoneMapping::BoneObject, Record) { FIELDS(targetBones, destinationBones); }
DESCRIBE(Hestan::BoneMapping, Component) { FIELDS(Weight, Fingers, ShowGizmos); }
DESCRIBE(Hestan::IKHandTargetMover, Component) { FIELDS(grabber, HandTarget, rotationOffset, positionOffset); }
