#pragma once

#include "engine/ui/label.h"
#include "game/mechanisms/followers.h"
#include "game/player/player_controller.h"

// Shakes its object, the camera, for a while. The body does not follow the head meanwhile.
class CameraShake : public engine::Component {
public:
    float seconds = 0;  // that the present shake lasts
    float quake = 0.2f; // metres
    engine::Ref<Hestan::HestanPlayerController> hestanPlayerController;

    void ShakeFor(float seconds, float quake);

    void onBeforeRender() override;
    void onDisable() override { stop(); }

private:
    void calm();
    void stop();
    bool isShaking = false, followedHead = true;
    float timer = 0;
    engine::Vector3 shift{0}, shown{0}; // from the rest place; where that put it
};

namespace Hestan {

// A sign beside a thing, with a line to it. Its z axis points to the player, so text below it is turned round to be
// read; it leaves him alone from afar.
class Tooltip : public engine::Component {
public:
    engine::Vector3 TipOffset{1.5f, 0.2f, 0}; // metres, in the thing's space
    bool UseWorldYAxis = true;                // the height counts upwards, however the thing lies
    float MaxViewDistance = 10;               // metres
    Ref<SceneObject> DrawLineTo;

    virtual void UpdateTooltipPosition();

    void onStart() override;
    void onFrame() override { UpdateTooltipPosition(); }

private:
    Ref<SceneObject> childTransform, lookAt; // what it shows, and the camera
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
