#pragma once

#include "engine/animation/tween.h"
#include "engine/ui/button.h"
#include "engine/ui/toggle.h"
#include "game/patient/follow_controller.h"

// The robot's menu: each button shows its own panel.
class MainRobot : public engine::Component {
public:
    std::vector<engine::Ref<engine::Button>> mainbtns;
    std::vector<engine::Ref<engine::SceneObject>> panels;
    void onStart() override;

private:
    void show(size_t panel);
};

// Keeps the robot's menu beside the player while the robot walks.
class RobotUI : public engine::Component {
public:
    engine::Ref<engine::SceneObject> robotobj;
    engine::Ref<engine::SceneObject> target; // the position of the menu while the robot walks
    engine::Ref<engine::SceneObject> camer;  // the player
    engine::Vector3 followOffset{0};         // no effect; scripts and content may set it
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<FollowController> follower;
};

class TurntableController : public engine::Component {
public:
    engine::Ref<engine::SceneObject> turntable;
    engine::Ease rotationEase = engine::Ease::InOutQuad;
    engine::Callback<void()> OnRotateFinishedEvent;
    void RotateTurntable(float targetAngle, float duration); // in degrees and seconds

private:
    engine::Keep<engine::Tween> turn;
};

// The tabs of an inventory. They have no function yet.
class InventoFirst : public engine::Component {
public:
    engine::Ref<engine::ToggleGroup> toggleGroup;
    std::vector<engine::Ref<engine::Toggle>> toggles;
    engine::Ref<engine::SceneObject> content;
    void onStart() override;
};
