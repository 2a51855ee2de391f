#pragma once

#include "engine/graphics/camera.h"

// Moves panels after a teleport, so that they stay in front of the player. `uiControllerType` selects how; by default,
// they don't move.
class UIController : public engine::Component {
public:
    enum class UIControllerType { None, Follow, HUD, FrontCenter };
    using Transform = engine::SceneObject;
    engine::Ref<Transform> followTarget; // the player's head
    engine::Vector3 offset{0};           // offset from `curFloowTarget`, in its local rotation
    engine::Ref<Transform> curFloowTarget;
    bool isFloow = false;
    UIControllerType uiControllerType = UIControllerType::None;
    int SmoothGroupSize = 5;     // no effect; scripts and content may set it
    float defautDistance = 1.5f; // metres in front of the head
    float recenterAngleThreshold = 30;
    float transitionDuration = 1; // seconds of the movement back to the front

    void OnAfterMove();
    void ForceFrontCenter();
    void SetCurDir();
    void SetFollowTargetForward();
    void SetFloowFlag(bool fFlag);
    void SetFrontCenterFlag(bool fFlag);
    void SetHUDFlag(bool fFlag);
    void SetUIControllerType(UIControllerType type) { uiControllerType = type; }
    void SetFloowTransform(Transform* floowTransform) { curFloowTarget = floowTransform; }
    void Update();

    void onStart() override;
    void onFrame() override { Update(); }

private:
    // Horizontal direction of the head; while the player looks straight up or down, the direction of the panels.
    engine::Vector3 heading() const;
    void frontCenter();
    void moveTo(const engine::Vector3& flatForward);

    engine::Vector3 panelDirection{0}; // direction for which the panels were placed; zero before the first time
    engine::Vector3 transitionDirection{0};
    bool isTransitioning = false;
    engine::Pose transitionStart, transitionTarget;
    double transitionStartTime = 0;
};

// Turns its object about the vertical axis so that it faces the camera.
class UILookCamer : public engine::Component {
public:
    engine::Ref<engine::Camera> mainCamera;
    void onStart() override;
    void onFrame() override;
};

// Follows a point two metres in front of the camera, at a constant height.
class UIMovement : public engine::Component {
public:
    engine::Ref<engine::SceneObject> m_Camera;
    void onFrame() override;
};

// Returns the horizontal part of `direction`, normalized; zero if the direction is vertical.
inline engine::Vector3 flattened(const engine::Vector3& direction) {
    return engine::normalized(engine::Vector3(direction.x, 0, direction.z));
}
