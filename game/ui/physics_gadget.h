#pragma once

#include "engine/physics/collider.h"
#include "engine/physics/joint.h"

// Reads how far a thing on a joint is pushed along the axes on which the joint lets it move.
class PhysicsGadgetConfigurableLimitReader : public engine::Component {
public:
    bool invertValue = false;
    float playRange = 0.01f; // around its rest, that counts as none

    float GetValue(); // -1 to 1
    engine::ConfigurableJoint* GetJoint() const { return joint; }
    void onStart() override;

protected:
    engine::Ref<engine::ConfigurableJoint> joint;
    engine::Vector3 axisPos{0}, limitAxis{0}; // its rest; 1 for each axis that is free
    float value = 0;
};

class PhysicsGadgetButton : public PhysicsGadgetConfigurableLimitReader {
public:
    float threshold = 0.1f; // from both ends
    bool lockOnPressed = false;
    engine::Callback<void(int hand)> OnPressed; // 0 left, 1 right
    engine::Callback<void()> OnUnpressed;
    engine::Ref<engine::Collider> buttonCollider;

    void Pressed();
    void TriggerPressByUI(int handIdx);
    void Unlock();
    bool isPressed() const { return pressed; }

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
};
