#pragma once

#include "engine/audio/source.h"
#include "engine/graphics/light.h"
#include "engine/graphics/liquid.h"
#include "engine/graphics/particles.h"
#include "game/grab/grabbable_events.h"

namespace Hestan {

// A sword with a blade of light, which ends at the first obstacle.
class LaserSword : public GrabbableEvents {
public:
    engine::Ref<engine::SceneObject> BladeTransform;   // its y scale is the extended fraction of the blade
    engine::Ref<engine::SceneObject> RaycastTransform; // the start of the blade, which points along the y axis
    uint32_t LaserCollision = 1;
    engine::Ref<engine::ParticleEffect> CollisionParticle; // sparks; their parent is moved to the obstacle
    bool BladeEnabled = false;                             // true while the trigger is pulled
    bool SaberSwitchOn = false;                            // toggled by the B button
    float LaserLength = 1;                                 // metres
    float LaserActivateSpeed = 10;                         // smoothing rate, per second
    engine::Ref<engine::AudioSource> CollisionAudio;
    bool Colliding = false;

    void OnTrigger(float triggerValue) override;
    void OnRelease() override { BladeEnabled = false; }
    void onStart() override;
    void onFrame() override;

private:
    void checkCollision();
    engine::Ref<Grabbable> grabbable;
};

// A torch that shines while its trigger is pulled.
class Flashlight : public GrabbableEvents {
public:
    engine::Ref<engine::Light> SpotLight;
    engine::Ref<engine::SceneObject> LightSwitch;
    void OnTrigger(float triggerValue) override;
    void OnTriggerUp() override;
    void OnRelease() override { shine(false, 1); }
    void onStart() override;

private:
    void shine(bool on, float pulled);
    engine::Vector3 originalSwitchPosition{0};
};

// Makes the liquid in a container slosh when the container moves.
class LiquidWobble : public engine::Component {
public:
    float MaxWobble = 0.03f; // maximum tilt that one frame adds to the liquid's surface
    float WobbleSpeed = 1;   // oscillations per second
    float Recovery = 1;      // rate at which the liquid comes to rest, per second
    engine::Slosh slosh;
    void onStart() override;
    void onFrame() override;

private:
    engine::Ref<engine::Renderer> rend;
};

}
