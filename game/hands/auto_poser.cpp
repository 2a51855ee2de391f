/*
 * Finds a hand pose in which the fingers close around whatever they touch. GetAutoPose opens all
 * fingers in a copy of the joints, then closes them in turns by one degree per step, and stops
 * each finger when its tip's sphere meets a collider. The result goes to the HandPoser, either
 * each frame while UpdateContinuously is set or on a call of UpdateAutoPose. The closed pose, the
 * working pose and the hit flags are members that the helpers share during a search.
 */
#include "game/hands/auto_poser.h"

#include "engine/physics/character.h"
#include "engine/physics/selective_queries.h"
#include "game/grab/grab_point.h"
#include "game/hands/hand_physics.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Hestan {

// The order from thumb to pinky is the finger index, which `hits` and `markers` below must follow
// too.
static constexpr HandPoser::Bones HandPoser::*bonesOf[] = {&HandPoser::ThumbJoints, &HandPoser::IndexJoints,
                                                           &HandPoser::MiddleJoints, &HandPoser::RingJoints,
                                                           &HandPoser::PinkyJoints};
static constexpr HandPoser::Joints HandPoseDefinition::*jointsOf[] = {
    &HandPoseDefinition::ThumbJoints, &HandPoseDefinition::IndexJoints, &HandPoseDefinition::MiddleJoints,
    &HandPoseDefinition::RingJoints, &HandPoseDefinition::PinkyJoints};

void AutoPoser::onStart() {
    if (!InspectedPose) InspectedPose = object().get<HandPoser>();
    auto* hand = object().inParents<HandPhysics>();
    // Collected once, so colliders that join the hand later still stop the fingers.
    for (Collider* own : (hand ? hand->object() : object()).allInChildren<Collider>(true)) ownColliders.push_back(own);
}
void AutoPoser::onFrame() {
    if (!UpdateContinuously) return;
    if (CollisionDetected() || !IdleHandPose || !InspectedPose) return UpdateAutoPose(true);
    // The search also runs while the idle pose is shown, which keeps the hit flags up to date.
    collisionPose = GetAutoPose();
    InspectedPose->UpdateHandPose(IdleHandPose, true);
}

void AutoPoser::UpdateAutoPose(bool lerp) {
    collisionPose = GetAutoPose();
    if (!collisionPose) return;
    InspectedPose->UpdateHandPose(*collisionPose, lerp);
    InspectedPose->AfterDoPsseUpdate.raise(InspectedPose);
}

void AutoPoser::UpdateAutoPoseOnce() {
    UpdateContinuously = true;
    // A repeated call restarts the 0.2 s: after calls at 0 and 0.15 s, the updates end at 0.35 s.
    cancelScheduledStop();
    callAfter(
        0.2f, [this] { UpdateContinuously = false; }, "UpdateAutoPoseOnce");
}

// --- the search uses a copy of the joints: moving the bones would move the colliders hundreds of times a frame

std::optional<HandPoseDefinition> AutoPoser::GetAutoPose() {
    if (!InspectedPose || !OpenHandPose || !ClosedHandPose) return std::nullopt;
    tempPose = InspectedPose->GetHandPoseDefinition();
    const HandPoseDefinition& open = OpenHandPose->Joints;
    if (!open.WristJoint.isNone()) tempPose->WristJoint.LocalRotation = open.WristJoint.LocalRotation;
    tempPose->OtherJoints = open.OtherJoints;
    closedPose = ClosedHandPose->Joints;
    int stepsLeft[5];
    for (int finger = 0; finger < 5; ++finger) stepsLeft[finger] = openFinger(finger);
    bool* hits[] = {&thumbHit, &indexHit, &middleHit, &ringHit, &pinkyHit};
    for (bool* hit : hits) *hit = false;
    // The limit of 300 steps ends the search even if a finger has more steps left.
    for (steps = 0; steps < 300 && std::any_of(stepsLeft, stepsLeft + 5, [](int left) { return left > 0; }); ++steps)
        for (int finger = 0; finger < 5; ++finger) {
            if (stepsLeft[finger]-- <= 0) continue;
            *hits[finger] = closeFinger(*InspectedPose, finger);
            if (*hits[finger]) stepsLeft[finger] = 0;
        }
    return tempPose;
}

// Opens the finger and returns the number of steps that close it. With nothing in reach, closes it and returns 0.
int AutoPoser::openFinger(int finger) {
    const HandPoser::Bones& bones = *InspectedPose.*bonesOf[finger];
    const Joints& open = OpenHandPose->Joints.*jointsOf[finger];
    Joints &current = *tempPose.*jointsOf[finger], &target = closedPose.*jointsOf[finger];
    // tipOf reads one joint for each bone and needs a first bone, so a finger that doesn't match
    // is left as it is.
    if (bones.empty() || current.size() != bones.size()) return 0;
    float largestAngle = 0, reach = FingerTipRadius * 2;
    for (size_t i = 0; i < bones.size(); ++i) {
        if (i < open.size()) current[i].LocalRotation = poseFor(*bones[i], open[i]).rotation;
        // Bone lengths don't change when the finger bends, so the sphere of this radius around the
        // first bone covers its joints in any pose.
        if (i) reach += distance(bones[i]->position(), bones[i - 1]->position());
        if (i >= target.size()) continue;
        Pose end = poseFor(*bones[i], target[i]);
        target[i] = {current[i].TransformName, end.position, end.rotation};
        // The angle counts from the opened joint, so the opening above must come first. The joint
        // with the longest way decides the number of steps.
        largestAngle = std::max(largestAngle, angle(current[i].LocalRotation, target[i].LocalRotation));
    }
    // An angle of 72.4 degrees gives 74 steps: 73 close the finger, and the extra one tests the
    // closed pose, as closeFinger tests the tip from before its move.
    if (touches(bones[0]->position(), reach)) return int(std::ceil(largestAngle)) + 1;
    for (size_t i = 0; i < std::min(current.size(), target.size()); ++i) current[i] = target[i]; // nothing in reach
    return 0;
}

// The fingertip's sphere with the joints in `tempPose`.
AutoPoser::Tip AutoPoser::tipOf(const HandPoser& poser, int finger) const {
    const HandPoser::Bones& bones = poser.*bonesOf[finger];
    const Joints& joints = *tempPose.*jointsOf[finger];
    // Chains the copied joints from the first bone's parent outwards, which gives the tip's
    // position without moving a bone.
    Matrix transform = bones[0]->parent() ? bones[0]->parent()->matrix() : Matrix(1);
    Vector3 previous{0}, tip{0};
    for (size_t i = 0; i < bones.size(); ++i) {
        transform = transform * placement(joints[i].LocalPosition, joints[i].LocalRotation, bones[i]->localScale());
        previous = std::exchange(tip, Vector3(transform[3]));
    }
    FingerTipCollider* markers[] = {ThumbCollider, IndexFingerCollider, MiddleFingerCollider, RingFingerCollider,
                                    PinkyFingerCollider};
    // The marker's offset from the last bone is taken from the real hand and applied to the copied
    // joint.
    if (auto* marker = markers[finger])
        return {transformPoint(transform, bones.back()->toLocal(marker->object().position())), marker->Radius};
    // Moves the centre back towards the previous joint, so that the sphere's surface ends at the
    // last joint.
    if (bones.size() > 1) tip += normalized(previous - tip) * FingerTipRadius;
    return {tip, FingerTipRadius};
}

bool AutoPoser::closeFinger(HandPoser& poser, int finger) {
    Tip tip = tipOf(poser, finger);
    return LoopThroughJoints(*tempPose.*jointsOf[finger], closedPose.*jointsOf[finger], tip.position, tip.radius);
}

bool AutoPoser::LoopThroughJoints(Joints& from, const Joints& to, const Vector3& tipPosition, float tipRadius) {
    for (size_t i = 0; i < std::min(from.size(), to.size()); ++i) {
        // Positions move by up to 1 unit per step, so they normally arrive in the first one, while
        // rotations take one degree at a time.
        from[i].LocalPosition = moveTowards(from[i].LocalPosition, to[i].LocalPosition, 1);
        from[i].LocalRotation = rotateTowards(from[i].LocalRotation, to[i].LocalRotation, 1);
    }
    // A finger with fewer closed joints than current ones never reports a hit and just uses up its
    // steps.
    return !from.empty() && from.size() <= to.size() && touches(tipPosition, tipRadius);
}

bool AutoPoser::touches(const Vector3& center, float radius) {
    return isAnyInSphere(center, radius, CollisionLayerMask, [this](Collider& c) { return IsValidCollision(&c); });
}

// Fingers ignore the hand's own colliders and the player's capsule, but not the copied colliders of the held item.
bool AutoPoser::IsValidCollision(Collider* collider) {
    return collider && !collider->isTrigger() && !dynamic_cast<CharacterCapsule*>(collider) &&
           std::find(ownColliders.begin(), ownColliders.end(), collider) == ownColliders.end();
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::GizmoDisplayType, Wire, Solid, None);
DESCRIBE(Hestan::FingerTipCollider, Component) { field<&Self::Radius>("Radius"); }
DESCRIBE(Hestan::AutoPoser, Component) {
    FIELDS(OpenHandPose, ClosedHandPose, FingerTipRadius, ThumbCollider, IndexFingerCollider, MiddleFingerCollider,
           RingFingerCollider, PinkyFingerCollider, UpdateContinuously, IdleHandPose, CollisionLayerMask, ShowGizmos,
           GizmoType, GizmoColor, InspectedPose);
}
