#pragma once

#include "engine/audio/source.h"
#include "engine/physics/joint.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

namespace Hestan {

// A button that an empty hand or a finger pushes down along its y axis. A spring or the component itself moves it up
// again.
class Button : public engine::Component {
public:
    float MinLocalY = 0.25f;        // height when pressed
    float MaxLocalY = 0.55f;        // height when released
    float ClickTolerance = 0.01f;   // distance from either end at which the button clicks
    bool AllowPhysicsForces = true; // true: a spring moves it up; false: the body is kinematic
    engine::Keep<engine::AudioClip> ButtonClick, ButtonClickUp;
    engine::Event<> onButtonDown, onButtonUp;
    float ButtonSpeed = 15;   // smoothing rate, per second
    float SpringForce = 1500; // newtons per metre, while nothing presses the button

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
    float distanceTo(const engine::Vector3& point) const; // metres from the region that reacts to hands
    void stopAt(const engine::Vector3& end);
    void playSound(engine::AudioClip* clip);

    std::vector<engine::Ref<Grabber>> grabbers;
    std::vector<engine::Ref<engine::Component>> fingertips;
    engine::Ref<engine::SpringJoint> joint;
    engine::Ref<engine::AudioSource> audioSource;
    engine::Ref<engine::Body> rigid;
    bool clickingDown = false;
};

}
