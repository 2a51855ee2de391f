/*
 * Drives three handheld props: a blade that extends and is cut short by obstacles, a lamp with a
 * moving switch, and a sloshing liquid. The sword's trigger handler only sets a flag, and its
 * frame update turns the flags into blade length, sparks and sound pitch. The lamp reacts directly
 * in its trigger and release events. The liquid is simulated in each frame and its lean is passed
 * to the material.
 */
#include "game/mechanisms/hand_lights.h"

#include "engine/physics/physics.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

// --- sword

void LaserSword::onStart() { grabbable = object().get<Grabbable>(); }
void LaserSword::OnTrigger(float triggerValue) {
    if (isFromPrimaryHand()) BladeEnabled = triggerValue > 0.2f;
    GrabbableEvents::OnTrigger(triggerValue);
}

void LaserSword::onFrame() {
    if (grabbable && grabbable->BeingHeld && input && input->BButtonDown) SaberSwitchOn = !SaberSwitchOn;
    if (BladeTransform) {
        // Only y collapses, so the blade keeps its thickness. At speed 10, a frame of 0.01 s
        // covers a tenth of the remaining way: y goes 0, 0.1, 0.19.
        Vector3 target = BladeEnabled || SaberSwitchOn ? Vector3(1) : Vector3(1, 0, 1);
        BladeTransform->setLocalScale(
            lerp(BladeTransform->localScale(), target, world().clock.frameTime * LaserActivateSpeed));
        // The smoothing approaches zero without quite reaching it, so a threshold decides when the
        // blade is hidden.
        BladeTransform->setActive(BladeTransform->localScale().y >= 0.01f);
    }
    // Must follow the smoothing, because a hit overwrites the y scale that was just set.
    checkCollision();
    if (CollisionAudio) CollisionAudio->pitch = Colliding ? 2 : 1;
}

void LaserSword::checkCollision() {
    Colliding = false;
    if (!CollisionParticle) return;
    Hit hit;
    // Requiring a positive length also protects the division by LaserLength below.
    if ((BladeEnabled || SaberSwitchOn) && RaycastTransform && LaserLength > 0)
        hit = physics().ray(RaycastTransform->position(), RaycastTransform->up(), LaserLength, LaserCollision,
                            Triggers::Ignore);
    if (!hit) {
        if (!CollisionParticle->isPaused()) CollisionParticle->pause();
        return;
    }
    if (BladeTransform) {
        Vector3 scale = BladeTransform->localScale();
        // A hit at 0.5 m with a LaserLength of 2 gives a y scale of 0.25. The next frame smooths
        // from there, so the blade grows back gradually once the obstacle is gone.
        BladeTransform->setLocalScale({scale.x, hit.distance / LaserLength, scale.z});
    }
    if (SceneObject* sparks = CollisionParticle->object().parent()) sparks->setPose(hit.point, fromTo(up, hit.normal));
    if (!CollisionParticle->isPlaying() || CollisionParticle->isPaused()) CollisionParticle->play();
    if (input && grabbable)
        input->VibrateController(0.2f, 0.1f, 0.1f, grabbable->GetControllerHand(grabbable->GetPrimaryGrabber()));
    Colliding = true;
}

// --- torch

void Flashlight::onStart() {
    if (LightSwitch) originalSwitchPosition = LightSwitch->localPosition();
}
void Flashlight::shine(bool on, float pulled) {
    if (SpotLight) SpotLight->setEnabled(on);
    // Only x follows the trigger: an original x of 0.04 and a pull of 0.5 give 0.02. Passing 1
    // restores the original position.
    if (LightSwitch) LightSwitch->setLocalPosition(originalSwitchPosition * Vector3(pulled, 1, 1));
}
void Flashlight::OnTrigger(float triggerValue) {
    if (isFromPrimaryHand()) shine(triggerValue > 0.2f, triggerValue);
    GrabbableEvents::OnTrigger(triggerValue);
}
void Flashlight::OnTriggerUp() {
    if (isFromPrimaryHand()) shine(false, 1);
    GrabbableEvents::OnTriggerUp();
}

// --- liquid

void LiquidWobble::onStart() { rend = object().get<Renderer>(); }

void LiquidWobble::onFrame() {
    static const Property x("_WobbleX"), z("_WobbleZ");
    // Copied in each frame, so that changed settings take effect while running.
    slosh.maxWobble = MaxWobble, slosh.speed = WobbleSpeed, slosh.recovery = Recovery;
    slosh.advance(object(), world().clock.frameTime);
    Material* liquid = rend ? rend->material() : nullptr;
    if (!liquid) return;
    liquid->setFloat(x, slosh.lean.x);
    // The lean has two components, and its y drives the wobble along z.
    liquid->setFloat(z, slosh.lean.y);
}

}

using namespace Hestan;
DESCRIBE(Hestan::LaserSword, Hestan::GrabbableEvents) {
    FIELDS(BladeTransform, RaycastTransform, LaserCollision, CollisionParticle, BladeEnabled, SaberSwitchOn,
           LaserLength, LaserActivateSpeed, CollisionAudio);
    field<&Self::Colliding>("Colliding").isStored = false;
}
DESCRIBE(Hestan::Flashlight, Hestan::GrabbableEvents) { FIELDS(SpotLight, LightSwitch); }
DESCRIBE(Hestan::LiquidWobble, Component) { FIELDS(MaxWobble, WobbleSpeed, Recovery); }
