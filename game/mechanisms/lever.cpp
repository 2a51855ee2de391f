/*
 * Turns the object about its local x axis towards the hand that holds it in each physics step, and
 * reports the angle as a percentage and as on and off events in each frame. `onStep` either
 * follows the hand or eases back; `onFrame` only reads the rotation, so a lever moved by physics
 * or by `SetLeverAngle` is reported in the same way. `isFollowing` marks whether a grab is already
 * under way, and `switchedOn` keeps `onFrame` from repeating a switch event.
 */
#include "game/mechanisms/lever.h"

#include "game/grab/grabber.h"
#include "game/mechanisms/angles.h"

using namespace engine;

namespace Hestan {

void Lever::onCreate() { object().setLocalEulerAngles({InitialXRotation, 0, 0}); }

void Lever::onStart() {
    grab = object().get<Grabbable>();
    rigid = object().get<Body>();
    hinge = object().get<HingeJoint>();
    configJoint = object().get<ConfigurableJoint>();
    audioSource = object().get<AudioSource>();
    if (!audioSource && (SwitchOnSound || SwitchOffSound)) {
        audioSource = object().add<AudioSource>();
        audioSource->spatialBlend = 1;
    }
}

// --- following the hand

void Lever::onStep() {
    Grabber* hand = grab && grab->BeingHeld ? grab->GetPrimaryGrabber() : nullptr;
    if (hand) return follow(*hand);
    // Makes the next grab start from the lever's angle at that time.
    isFollowing = false;
    // Each step covers a share of the remaining angle: a tenth at a step of 0.02 s and a speed of
    // 5. The goal is 0 degrees, not `InitialXRotation`.
    if (ReturnToCenter && !AllowPhysicsForces)
        object().setLocalRotation(slerp(object().localRotation(), noRotation, world().clock.step * ReturnLookSpeed));
}

void Lever::follow(const Grabber& hand) {
    Quaternion base = object().parent() ? object().parent()->rotation() : noRotation;
    Vector3 direction = inverse(base) * (hand.object().position() - object().position());
    if (isZero(direction * Vector3(0, 1, 1))) return; // the direction is undefined while the hand is on the axis
    // Measured from the z axis, positive towards -y: (0, -1, 1) gives 45 degrees.
    auto angleOf = [](const Vector3& d) { return std::atan2(-d.y, d.z) * toDegrees; };
    float pointed = angleOf(direction), current = angleAbout(object().localRotation(), right);
    if (!std::exchange(isFollowing, true)) {
        unlimitedAngle = current;
        // With `SnapToGrabber`, the lever turns its grip to the hand: the grab point, or its z axis if there is none.
        SceneObject* grip = grab->GetGrabPoint();
        // Without `SnapToGrabber` the first change below is 0, so the lever stays where it is.
        handAngle = !SnapToGrabber ? pointed : current + (grip ? angleOf(object().toLocal(grip->position())) : 0);
    }
    // Added up, because the hand may move past a stop, and all the way round.
    unlimitedAngle += deltaAngle(std::exchange(handAngle, pointed), pointed);
    bool hasStops = hinge && hinge->useLimits;
    // With a stop at 45, an `unlimitedAngle` of 60 holds the lever at 45 until the hand has come
    // back by more than 15 degrees.
    float goal = clamp(unlimitedAngle, hasStops ? hinge->minLimit : MinimumXRotation,
                       hasStops ? hinge->maxLimit : MaximumXRotation);
    object().setLocalRotation(
        angleAxis(UseSmoothLook ? lerp(current, goal, world().clock.step * SmoothLookSpeed) : goal, right));
    if (!rigid) return;
    rigid->setVelocity(Vector3(0)); // the hand alone moves the lever
    rigid->setAngularVelocity(Vector3(0));
}

// --- reporting the position

void Lever::onFrame() {
    bool isHeld = grab && grab->BeingHeld;
    if (rigid) rigid->setKinematic(!AllowPhysicsForces && !isHeld);
    float angle = signedDegrees(float(roundEven(object().localEulerAngles().x)));
    LeverPercentage = GetAnglePercentage(angle);
    OnLeverChange(LeverPercentage);
    // With the default tolerance and hinge limits of -45 and 45, it switches on from 43 degrees
    // (97.8 percent) and off from -43 (2.2 percent).
    if (LeverPercentage + SwitchTolerance > 99 && !switchedOn) OnLeverUp();
    else if (LeverPercentage - SwitchTolerance < 1 && switchedOn) OnLeverDown();
}

float Lever::GetAnglePercentage(float currentAngle) {
    if (hinge) return fractionOf(currentAngle, hinge->minLimit, hinge->maxLimit) * 100;
    return configJoint ? fractionOf(currentAngle, 0, configJoint->linearLimit.limit) * 100 : 0;
}
// The percentage and events follow in the next `onFrame`. While a hand holds the lever, `follow`
// turns it back, because `unlimitedAngle` is not changed here.
void Lever::SetLeverAngle(float angle) {
    object().setLocalEulerAngles({clamp(angle, MinimumXRotation, MaximumXRotation), 0, 0});
}
void Lever::OnLeverUp() { switchTo(true, SwitchOnSound, onLeverUp); }
void Lever::OnLeverDown() { switchTo(false, SwitchOffSound, onLeverDown); }

void Lever::switchTo(bool on, AudioClip* sound, Event<>& event) {
    switchedOn = on;
    if (sound && audioSource) {
        audioSource->clip = sound;
        audioSource->play();
    }
    event.raise();
    // A handler of the event may have destroyed the lever, so `isAlive` is tested before `grab` is
    // read.
    if (isAlive() && DropLeverOnActivation && grab && grab->BeingHeld) grab->DropItem(false, false, false);
}

}

using namespace Hestan;
DESCRIBE(Hestan::Lever, Component) {
    FIELDS(MinimumXRotation, MaximumXRotation, InitialXRotation, SwitchOnSound, SwitchOffSound, SwitchTolerance,
           UseSmoothLook, SmoothLookSpeed, AllowPhysicsForces, ReturnToCenter, ReturnLookSpeed, SnapToGrabber,
           DropLeverOnActivation);
    field<&Self::LeverPercentage>("LeverPercentage").isStored = false;
    FIELDS(ShowEditorGizmos);
    EVENTS(onLeverDown, onLeverUp, onLeverChange);
    METHODS(SetLeverAngle);
}
