#pragma once

#include "engine/audio/source.h"
#include "engine/graphics/light.h"
#include "engine/graphics/liquid.h"
#include "engine/graphics/particles.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A blade of light, which ends where it meets something.
class LaserSword : public GrabbableEvents {
public:
    engine::Ref<engine::SceneObject> BladeTransform;   // its y scale is how far it is out
    engine::Ref<engine::SceneObject> RaycastTransform; // the blade runs up its y axis
    uint32_t LaserCollision = 1;
    engine::Ref<engine::ParticleEffect> CollisionParticle; // sparks, moved by their parent
    bool BladeEnabled = false, SaberSwitchOn = false;      // by the trigger, by the button
    float LaserLength = 1;                                 // metres
    float LaserActivateSpeed = 10;                         // of the way, a second
    engine::Ref<engine::AudioSource> CollisionAudio;
    bool Colliding = false;

    void OnTrigger(float triggerValue) override;
    void onStart() override;
    void onFrame() override;

private:
    void checkCollision();
    engine::Ref<Grabbable> grabbable;
};

// A torch, lit while its trigger is pulled.
class Flashlight : public GrabbableEvents {
public:
    engine::Ref<engine::Light> SpotLight;
    engine::Ref<engine::SceneObject> LightSwitch;
    void OnTrigger(float triggerValue) override;
    void OnTriggerUp() override;
    void onStart() override;

private:
    void shine(bool on, float pulled);
    engine::Vector3 originalSwitchPosition{0};
};

// Lets the liquid in a moved container slosh.
class LiquidWobble : public engine::Component {
public:
    float MaxWobble = 0.03f, WobbleSpeed = 1, Recovery = 1; // a frame, times a second, share a second
    engine::Slosh slosh;
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<engine::Renderer> rend;
};

}
