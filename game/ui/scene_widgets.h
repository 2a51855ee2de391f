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
    engine::Ref<engine::SceneObject> robotobj, target, camer; // the robot, where the menu is then, the player
    engine::Vector3 followOffset{0};                          // kept for content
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
    void RotateTurntable(float targetAngle, float duration); // degrees, seconds

private:
    engine::Keep<engine::Tween> turn;
};

// The tabs of an inventory, which lead nowhere yet.
class InventoFirst : public engine::Component {
public:
    engine::Ref<engine::ToggleGroup> toggleGroup;
    std::vector<engine::Ref<engine::Toggle>> toggles;
    engine::Ref<engine::SceneObject> content;
    void onStart() override;
};
