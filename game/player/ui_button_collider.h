#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/button.h"

namespace Hestan {

// On the collider of a fingertip that presses keys.
class UITrigger : public engine::Component {};

// The volume before a key: a finger in it pushes the key in and clicks the button above, again and again while it
// stays.
class UIButtonCollider : public engine::Component {
public:
    bool CanBeHeldDown = true;
    float InitialHoldDownDelay = 0.5f,
          HoldDownDelay = 0.1f; // seconds before the second click, and between further ones
    bool AnimateKey = true;
    float PressedInZValue = 0.01f; // metres that the key, our parent, sinks in
    float PressInSpeed = 15;       // part of the way a second
    engine::Ref<engine::Button> uiButton;

    int itemsInTrigger(); // fingers

    void onCreate() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    void moveKey(float to);
    void press();

    std::vector<engine::Ref<engine::Collider>> fingers;
    bool readyForDownEvent = true;
    int clickCount = 0; // since the volume was last empty
    double lastPressTime = 0;
    engine::Ref<engine::BoxCollider> boxCollider;
    float colliderInitialCenterZ = 0;
};

// Shows one panel of several.
class UICanvasGroup : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> CanvasObjects;
    void ActivateCanvas(int CanvasIndex);
};

}
