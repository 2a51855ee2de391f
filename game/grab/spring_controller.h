#pragma once

#include "game/grab/limb_body.h"

#include <limits>

// Stores the pose and scale of an object.
struct VisualTransform {
    engine::Vector3 position{0};
    engine::Quaternion rotation{1, 0, 0, 0};
    engine::Vector3 scale{1};
    void Init(const engine::SceneObject& from);
    void Apply(engine::SceneObject& to) const;
};

struct SpringSettingsOfGrab {
    float springStiffness = 10, controlStiffness = 15, damping = 2;
    float breakForce = std::numeric_limits<float>::max();
    float breakDistance = std::numeric_limits<float>::max(); // metres
    float freeDistance = 0; // metres; subtracted from the hand's offset if that is longer
};

// Grab point of a hand that holds a limb. It moves like a damped mass between two springs: one pulls it to the animated
// limb, the other one follows the hand's movement since the grab. This makes the limb yield softly.
class SpringController : public engine::Component, public SpringSettingsOfGrab {
public:
    engine::Vector3 OriginTarget{0}; // position that the point springs back to
    engine::Ref<engine::SceneObject> attachedPoint, controlPointC, oldParent;
    engine::Ref<LimbBody> body;
    int muscle = LimbBody::noMuscle;
    bool isRigid = false, isControlled = true, autoUpdateAnchor = true;
    float rotateSpeed = 360; // degrees per second
    engine::Vector3 curForce{0}, springForce{0}, controlForce{0}, velocity{0};
    float forceManual = 0;

    void TakeControl();
    void ReleaseControl() { isControlled = false; }
    void moveAlong(const engine::Pose& displacement);      // moves the point along when the held body is moved
    void setGrabPosition(const engine::Vector3& position); // continues as if the hand had grabbed the limb there

    void ResetSpring();
    bool IsConnected() const;
    bool EnableControl() const { return controls; }
    void SetEnableControl(bool enable);

    void onCreate() override;
    void onStart() override;
    void onFrame() override;

private:
    DESCRIBED;
    engine::SceneObject* limbTarget() const;
    void turnTowardsHand(float time);

    SpringSettingsOfGrab defaults;
    bool defaultIsRigid = false, controls = true;
    engine::Quaternion referenceRotation{1, 0, 0, 0};
    // Offset from the hand to the grab point, in the hand's space. Includes the length of a tool that grips the limb.
    engine::Vector3 offsetFromHand{0};
    VisualTransform controlVisualTransform;
};

// On an item, such as a tool: spring settings that apply while the hand holds a limb with it.
class SpringControllerOverride : public engine::Component, public SpringSettingsOfGrab {};
