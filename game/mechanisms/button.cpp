#include "game/mechanisms/button.h"

#include "engine/scene/lists.h"
#include "game/hands/interaction_finger.h"
#include "game/player/ui_button_collider.h"

#include <algorithm>

using namespace engine;

namespace Hestan {

void Button::onStart() {
    joint = object().get<SpringJoint>();
    rigid = object().get<Body>();
    audioSource = object().get<AudioSource>();
    if (!AllowPhysicsForces && rigid) rigid->setKinematic(true);
    object().setLocalPosition(GetButtonUpPosition());
}

// Returns the fingertip on the collider. Any finger can push a button, while only index fingers operate panels.
static Component* fingertip(Collider& collider) {
    if (auto* pointing = collider.object().get<UITrigger>()) return pointing;
    return collider.object().get<InteractionFinger>();
}
void Button::onTriggerEnter(Collider& collider) {
    if (auto* hand = collider.object().get<Grabber>()) addOnce(grabbers, hand);
    if (auto* finger = fingertip(collider)) addOnce(fingertips, finger);
}
void Button::onTriggerExit(Collider& collider) {
    std::erase(grabbers, collider.object().get<Grabber>()); // `isPressed` removes fingertips
}

float Button::distanceTo(const Vector3& point) const {
    float nearest = INFINITY;
    for (Collider* region : object().allInChildren<Collider>())
        if (region->isTrigger()) nearest = std::min(nearest, distance(region->closestPoint(point), point));
    return nearest;
}

// A finger that pushes hard slips and bounces by this many metres, which must not count as several presses.
static constexpr float bounce = 0.02f;
// A grabber's trigger is as large as the hand's reach. The hand only counts once its palm is at the button.
static constexpr float palm = 0.03f; // metres from the palm's centre to its skin

bool Button::isPressed() {
    std::erase_if(grabbers, [](auto& g) { return !g || !g->isActive(); }); // an inactive hand sends no exit event
    std::erase_if(fingertips, [this](auto& t) {
        auto* tip = t && t->isActive() ? t->object().template get<Collider>() : nullptr;
        return !tip || distanceTo(tip->closestPoint(object().position())) > bounce;
    });
    return !fingertips.empty() || std::any_of(grabbers.begin(), grabbers.end(), [this](auto& g) {
        return !g->HoldingItem() && distanceTo(g->object().position()) <= palm;
    });
}

void Button::onFrame() {
    bool pressed = isPressed(), isScripted = pressed || !AllowPhysicsForces;
    if (isScripted) {
        Vector3 target = pressed ? GetButtonDownPosition() : GetButtonUpPosition();
        object().setLocalPosition(lerp(object().localPosition(), target, world().clock.frameTime * ButtonSpeed));
    }
    if (joint) joint->spring = isScripted ? 0 : SpringForce;
    float height = object().localPosition().y;
    if (height < MinLocalY) stopAt(GetButtonDownPosition());
    if (height > MaxLocalY) stopAt(GetButtonUpPosition());

    height = object().localPosition().y;
    if (height - MinLocalY <= ClickTolerance && !clickingDown) {
        clickingDown = true;
        OnButtonDown();
    } else if (MaxLocalY - height <= ClickTolerance && clickingDown) {
        clickingDown = false;
        OnButtonUp();
    }
}

void Button::stopAt(const Vector3& end) {
    object().setLocalPosition(end);
    if (rigid) rigid->setVelocity(Vector3(0));
}

void Button::playSound(AudioClip* clip) {
    if (!audioSource || !clip) return;
    audioSource->clip = clip;
    audioSource->play();
}

void Button::OnButtonDown() {
    playSound(ButtonClick);
    onButtonDown.raise();
}
void Button::OnButtonUp() {
    playSound(ButtonClickUp);
    onButtonUp.raise();
}

}

using namespace Hestan;
DESCRIBE(Hestan::Button, Component) {
    FIELDS(MinLocalY, MaxLocalY, ClickTolerance, AllowPhysicsForces, ButtonClick, ButtonClickUp);
    EVENTS(onButtonDown, onButtonUp);
    FIELDS(ButtonSpeed, SpringForce);
}
