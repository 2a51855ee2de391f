#pragma once

#include "engine/physics/collider.h"
#include "engine/ui/button.h"

namespace Hestan {

// On the collider of a fingertip that presses keys.
class UITrigger : public engine::Component {};

// Trigger volume in front of a key. A finger inside pushes the key in and clicks the parent button, repeatedly while it
// stays.
class UIButtonCollider : public engine::Component {
public:
    bool CanBeHeldDown = true;
    float InitialHoldDownDelay = 0.5f; // seconds before the second click
    float HoldDownDelay = 0.1f;        // seconds between further clicks
    bool AnimateKey = true;
    // Metres that the key, which is the parent object, is pushed in; negative if its z axis points towards the player.
    float PressedInZValue = 0.01f;
    float PressInSpeed = 15; // fraction of the distance per second
    engine::Ref<engine::Button> uiButton;

    int itemsInTrigger(); // number of fingers in the volume

    void onCreate() override;
    void onFrame() override;
    void onDisable() override;
    void onTriggerEnter(engine::Collider& collider) override;
    void onTriggerExit(engine::Collider& collider) override;

private:
    bool isPulledOut(const engine::Collider& finger) const;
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
