#pragma once

#include "engine/physics/collider.h"
#include "game/hands/hand_poser.h"

#include <optional>

namespace Hestan {

// The tip of a finger, for the auto poser.
class FingerTipCollider : public engine::Component {
public:
    float Radius = 0.00875f; // metres
};

enum class GizmoDisplayType { Wire, Solid, None };

// Closes the fingers around whatever they touch.
class AutoPoser : public engine::Component {
public:
    using Joints = HandPoser::Joints;

    engine::Keep<HandPose> OpenHandPose, ClosedHandPose; // each search goes from the first one to the second
    float FingerTipRadius = 0.00875f;                    // of fingers without a tip of their own
    engine::Ref<FingerTipCollider> ThumbCollider, IndexFingerCollider, MiddleFingerCollider, RingFingerCollider,
        PinkyFingerCollider;
    bool UpdateContinuously = false;
    engine::Keep<HandPose> IdleHandPose; // while nothing is touched
    uint32_t CollisionLayerMask = ~0u;
    bool ShowGizmos = true;
    GizmoDisplayType GizmoType = GizmoDisplayType::Wire;
    engine::Color GizmoColor{1, 1, 1, 1};
    engine::Ref<HandPoser> InspectedPose; // the one that it moves

    const std::optional<HandPoseDefinition>& CollisionPose() const { return collisionPose; }
    bool CollisionDetected() const { return _thumbHit || _indexHit || _middleHit || _ringHit || _pinkyHit; }

    virtual void UpdateAutoPose(bool lerp);
    virtual void UpdateAutoPoseOnce(); // for 0.2 s
    // Searches without moving a bone.
    std::optional<HandPoseDefinition> GetAutoPose();

    // One step of a search, for one finger: true when its tip touches something.
    bool GetThumbHit(HandPoser& poser) { return closeFinger(poser, 0); }
    bool GetIndexHit(HandPoser& poser) { return closeFinger(poser, 1); }
    bool GetMiddleHit(HandPoser& poser) { return closeFinger(poser, 2); }
    bool GetRingHit(HandPoser& poser) { return closeFinger(poser, 3); }
    bool GetPinkyHit(HandPoser& poser) { return closeFinger(poser, 4); }
    virtual bool LoopThroughJoints(Joints& fromJoints, const Joints& toJoints, const engine::Vector3& tipPosition,
                                   float tipRadius);
    virtual bool IsValidCollision(engine::Collider* collider);

    void stopBurst() { cancelCalls("UpdateAutoPoseOnce"); }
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
    HandPoseDefinition closed; // as this hand's bones take it
    int _count = 0;            // steps of the last search
    bool _thumbHit = false, _indexHit = false, _middleHit = false, _ringHit = false, _pinkyHit = false;
    std::vector<engine::Ref<engine::Collider>> ownColliders;
};

}
