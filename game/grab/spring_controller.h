#pragma once

#include "game/grab/limb_body.h"

#include <limits>

// Where a thing stood at a moment.
struct VisualTransform {
    engine::Vector3 position{0};
    engine::Quaternion rotation{1, 0, 0, 0};
    engine::Vector3 scale{1};
    void Init(const engine::SceneObject& from);
    void Apply(engine::SceneObject& to) const;
};

struct SpringSettingsOfGrab {
    float springStiffness = 10, controlStiffness = 15, damping = 2;
    float breakForce = std::numeric_limits<float>::max(), breakDistance = std::numeric_limits<float>::max(); // metres
    float freeDistance = 0; // metres that the hand moves for nothing
};

// The grab point of a hand that holds a limb: a damped mass between the limb's own place and the way that the hand went
// since the grab, so that the limb gives way like a body and not like a puppet.
class SpringController : public engine::Component, public SpringSettingsOfGrab {
public:
    engine::Vector3 OriginTarget{0}; // the anchor
    engine::Ref<engine::SceneObject> attachedPoint, controlPointC, oldParent;
    engine::Ref<LimbBody> body;
    int muscle = LimbBody::noMuscle;
    bool isRigid = false, isControlled = true, autoUpdateAnchor = true;
    float rotateSpeed = 360; // degrees a second
    engine::Vector3 curForce{0}, springForce{0}, controlForce{0}, velocity{0};
    float forceManual = 0;

    void TakeControl();
    void ReleaseControl() { isControlled = false; }
    void carry(const engine::Pose& way);         // whoever it holds goes on by that, and it goes along
    void pullFrom(const engine::Vector3& place); // as if the hand had taken the limb there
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
    engine::Vector3 reach{0}; // from the hand to what it took, as the hand is turned: a tool's length
    VisualTransform controlVisualTransform;
};

// On an item: other values for the time in which the hand that holds it grabs a limb.
class SpringControllerOverride : public engine::Component, public SpringSettingsOfGrab {};
