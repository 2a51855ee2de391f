#pragma once

#include "engine/physics/collider.h"
#include "game/hands/hand_poser.h"

#include <optional>

namespace Hestan {

// Marks a fingertip for `AutoPoser`.
class FingerTipCollider : public engine::Component {
public:
    float Radius = 0.00875f; // metres
};

enum class GizmoDisplayType { Wire, Solid, None };

// Closes the fingers around whatever they touch.
class AutoPoser : public engine::Component {
public:
    using Joints = HandPoser::Joints;

    engine::Keep<HandPose> OpenHandPose, ClosedHandPose; // the fingers close from the open towards the closed pose
    float FingerTipRadius = 0.00875f;                    // metres, for fingers without a `FingerTipCollider`
    engine::Ref<FingerTipCollider> ThumbCollider, IndexFingerCollider, MiddleFingerCollider, RingFingerCollider,
        PinkyFingerCollider;
    bool UpdateContinuously = false;
    engine::Keep<HandPose> IdleHandPose; // shown while no finger touches anything
    uint32_t CollisionLayerMask = ~0u;
    bool ShowGizmos = true;
    GizmoDisplayType GizmoType = GizmoDisplayType::Wire;
    engine::Color GizmoColor{1, 1, 1, 1};
    engine::Ref<HandPoser> InspectedPose; // the hand to pose

    const std::optional<HandPoseDefinition>& CollisionPose() const { return collisionPose; }
    bool CollisionDetected() const { return thumbHit || indexHit || middleHit || ringHit || pinkyHit; }

    virtual void UpdateAutoPose(bool lerp);
    virtual void UpdateAutoPoseOnce(); // updates each frame for 0.2 s
    // Computes the pose without moving a bone.
    std::optional<HandPoseDefinition> GetAutoPose();

    // Closes one finger by one step of the search; true if its tip touches something.
    bool GetThumbHit(HandPoser& poser) { return closeFinger(poser, 0); }
    bool GetIndexHit(HandPoser& poser) { return closeFinger(poser, 1); }
    bool GetMiddleHit(HandPoser& poser) { return closeFinger(poser, 2); }
    bool GetRingHit(HandPoser& poser) { return closeFinger(poser, 3); }
    bool GetPinkyHit(HandPoser& poser) { return closeFinger(poser, 4); }
    virtual bool LoopThroughJoints(Joints& fromJoints, const Joints& toJoints, const engine::Vector3& tipPosition,
                                   float tipRadius);
    virtual bool IsValidCollision(engine::Collider* collider);

    void cancelScheduledStop() { cancelCalls("UpdateAutoPoseOnce"); }
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    struct Tip {
        engine::Vector3 position{0};
        float radius = 0;
    };
    int openFinger(int finger);
    Tip tipOf(const HandPoser& poser, int finger) const;
    bool closeFinger(HandPoser& poser, int finger);
    bool touches(const engine::Vector3& center, float radius);

    std::optional<HandPoseDefinition> tempPose, collisionPose;
    HandPoseDefinition closedPose; // `ClosedHandPose`, converted to this hand's bones
    int steps = 0;                 // number of steps in the last search
    bool thumbHit = false, indexHit = false, middleHit = false, ringHit = false, pinkyHit = false;
    std::vector<engine::Ref<engine::Collider>> ownColliders;
};

}
