#pragma once

#include "engine/graphics/camera.h"

// Keeps the root of all panels before the player, above all after a teleport.
class UIController : public engine::Component {
public:
    enum class UIControllerType { None, Follow, HUD, FrontCenter };
    using Transform = engine::SceneObject;
    engine::Ref<Transform> followTarget; // the head
    engine::Vector3 offset{0};           // from `curFloowTarget`, in its own rotation
    engine::Ref<Transform> curFloowTarget;
    bool isFloow = false;
    UIControllerType uiControllerType = UIControllerType::None;
    int SmoothGroupSize = 5;     // for the scripts
    float defautDistance = 1.5f; // metres ahead of the head
    float recenterAngleThreshold = 30;
    float transitionDuration = 1; // seconds of the glide back to the front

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
    engine::Vector3 heading() const; // of the head, level; the last one while it looks straight up or down
    void frontCenter();
    void glideTo(const engine::Vector3& flatForward);

    engine::Vector3 _lastHeadForward{0}; // for which the panels stand; zero: they were never placed
    engine::Vector3 _transitonForward{0};
    bool _isTransitioning = false;
    engine::Pose _transitionStart, _transitionTarget;
    double _transitionStartTime = 0;
};

// Turns about the vertical axis so that its face looks at the camera.
class UILookCamer : public engine::Component {
public:
    engine::Ref<engine::Camera> mainCamera;
    void onStart() override;
    void onFrame() override;
};

// Trails two metres ahead of the camera at its own height.
class UIMovement : public engine::Component {
public:
    engine::Ref<engine::SceneObject> m_Camera;
    void onFrame() override;
};

// `direction` without its vertical part, of length 1; zero where nothing is left.
inline engine::Vector3 flattened(const engine::Vector3& direction) {
    return engine::normalized(engine::Vector3(direction.x, 0, direction.z));
}
