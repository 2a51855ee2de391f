#pragma once

#include "engine/ui/label.h"
#include "game/mechanisms/followers.h"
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

namespace Hestan {

// A label beside an object, with a line to it. Its z axis points to the camera, so a text on a child object must be
// rotated by 180 degrees to be readable.
class Tooltip : public engine::Component {
public:
    engine::Vector3 TipOffset{1.5f, 0.2f, 0}; // metres, in the object's local space
    bool UseWorldYAxis = true;                // the offset's height is measured along the world's y axis
    float MaxViewDistance = 10;               // metres; hidden from farther away
    Ref<SceneObject> DrawLineTo;

    virtual void UpdateTooltipPosition();

    void onStart() override;
    void onFrame() override { UpdateTooltipPosition(); }

private:
    Ref<SceneObject> childTransform, lookAt; // the label's content, and the camera
    Ref<LineToTransform> lineTo;
};

class FPSText : public engine::Component {
public:
    void onStart() override { text = object().get<engine::Label>(); }
    void onFrame() override;

private:
    Ref<engine::Label> text;
    float deltaTime = 0; // seconds, smoothed
};

}
