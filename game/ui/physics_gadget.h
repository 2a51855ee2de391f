#pragma once

#include "engine/physics/collider.h"
#include "engine/physics/joint.h"

// Restarts a button's joint at the button's rest position. `pushed` is the button's displacement in its parent's space.
// Needed when a button is shown again that was hidden while pressed, because joints start at the current position.
void restartJoint(engine::Joint& joint, const engine::Vector3& pushed);

// Measures how far an object on a joint is pushed along the free axes of the joint.
class PhysicsGadgetConfigurableLimitReader : public engine::Component {
public:
    bool invertValue = false;
    float playRange = 0.01f; // smaller values count as 0

    float GetValue(); // -1 to 1
    engine::ConfigurableJoint* GetJoint() const { return joint; }
    void onStart() override;

protected:
    engine::Ref<engine::ConfigurableJoint> joint;
    engine::Vector3 axisPos{0}, limitAxis{0}; // `axisPos`: rest position; `limitAxis`: 1 for each free axis
    float value = 0;
};

// A button on a joint, which is pressed by pushing it in.
class PhysicsGadgetButton : public PhysicsGadgetConfigurableLimitReader {
public:
    // Distance from the ends of the travel at which the button is pressed or released, as a fraction of the travel.
    float threshold = 0.1f;
    bool lockOnPressed = false;
    engine::Callback<void(int hand)> OnPressed; // 0 left, 1 right
    engine::Callback<void()> OnUnpressed;
    engine::Ref<engine::Collider> buttonCollider;

    void Pressed();
    void TriggerPressByUI(int handIdx);
    void Unlock();
    bool isPressed() const { return pressed; }

    void onEnable() override { wasHidden = bool(joint); }
    void onStart() override;
    void onStep() override;
    void onContactBegin(const engine::Contact& contact) override;

private:
    void Released();
    engine::Vector3 startPos{0}, pressedPos{0};
    float pressedValue = 0;
    int hand = 1;
    engine::Ref<engine::Body> body;
    bool pressed = false;
    bool wasHidden = false; // true until the next step after the button was shown again
};
