#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

// A button that an empty hand or a finger pushes down its y axis. A spring brings it back, or it comes back by itself.
class Button : public engine::Component {
public:
    float MinLocalY = 0.25f, MaxLocalY = 0.55f; // down and up
    float ClickTolerance = 0.01f;               // so close to an end counts as there
    bool AllowPhysicsForces = true;             // else it is kinematic
    engine::Keep<engine::AudioClip> ButtonClick, ButtonClickUp;
    engine::Event<> onButtonDown, onButtonUp;
    float ButtonSpeed = 15;   // part of the way a second
    float SpringForce = 1500; // newtons a metre, while nobody presses

    virtual engine::Vector3 GetButtonUpPosition() const { return atHeight(MaxLocalY); }
    virtual engine::Vector3 GetButtonDownPosition() const { return atHeight(MinLocalY); }
    virtual void OnButtonDown();
    virtual void OnButtonUp();

    void onStart() override;
    void onFrame() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    engine::Vector3 atHeight(float y) const { return {object().localPosition().x, y, object().localPosition().z}; }
    bool isPressed();
    bool isPushedBy(const Grabber& hand) const;
    void stopAt(const engine::Vector3& end);
    void sound(engine::AudioClip* clip);

    std::vector<engine::Ref<Grabber>> grabbers;
    std::vector<engine::Ref<engine::Component>> uiTriggers;
    engine::Ref<engine::SpringJoint> joint;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::Body> rigid;
    bool clickingDown = false;
};

}
