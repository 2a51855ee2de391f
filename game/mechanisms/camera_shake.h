#pragma once

#include "game/player/player_controller.h"

// Shakes the camera that it is attached to. During a shake, the player's body doesn't follow the head.
class CameraShake : public engine::Component {
public:
    float seconds = 0;  // duration of the current shake
    float quake = 0.2f; // metres
    engine::Ref<Hestan::HestanPlayerController> hestanPlayerController;

    void ShakeFor(float seconds, float quake);

    void onBeforeRender() override;
    void onDisable() override { stop(); }

private:
    void undoOffset();
    void stop();
    bool isShaking = false, followedHead = true;
    float timer = 0;
    engine::Vector3 offset{0}, shakenPosition{0}; // the current displacement, and the local position that includes it
};
