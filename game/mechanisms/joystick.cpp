/*
 * Points a stick at the hand that holds it, limits its two angles, and reports them as percentages
 * and as a vector with a dead zone. JoystickControl turns its own object, while
 * JoystickVehicleControl splits the motion over two hinges, one for each axis. In both, the frame
 * update poses the stick before it raises the percentage event and then the vector event. Rotation
 * about y drives the X output, and rotation about x drives the Y output.
 */
#include "game/mechanisms/joystick.h"

#include "game/grab/grabber.h"
#include "game/mechanisms/angles.h"

#include <cmath>

using namespace engine;

namespace Hestan {

void JoystickControl::onStart() {
    grab = object().get<Grabbable>();
    rigid = object().get<Body>();
}

void JoystickControl::stop() {
    if (!rigid) return;
    rigid->setVelocity(Vector3(0));
    rigid->setAngularVelocity(Vector3(0));
}

// Cancels the body's speed in each physics step, so that it doesn't drift away from the pose set
// in onFrame.
void JoystickControl::onStep() { stop(); }

void JoystickControl::onFrame() {
    look();
    Vector3 turned = object().localEulerAngles();
    auto whole = [](float degrees) { return signedDegrees(std::floor(degrees)); };
    angleX = whole(turned.x), angleY = whole(turned.y);
    // The whole-degree angle decides whether a limit applies, but an angle within the limits keeps
    // its fraction, so the motion stays smooth. With a MaxDegrees of 45, 30.7 stays 30.7 and 50.2
    // becomes 45.
    Vector3 kept(clamp(angleX, MinDegrees, MaxDegrees) == angleX ? turned.x : clamp(angleX, MinDegrees, MaxDegrees),
                 clamp(angleY, MinDegrees, MaxDegrees) == angleY ? turned.y : clamp(angleY, MinDegrees, MaxDegrees), 0);
    // Resetting the position and the z angle leaves the stick only its two tilts about the
    // parent's origin.
    object().setLocalPose(Vector3(0), euler(kept));

    float fractionX = fractionOf(angleY, MinDegrees, MaxDegrees),
          fractionY = fractionOf(angleX, MinDegrees, MaxDegrees);
    LeverPercentageX = fractionX * 100, LeverPercentageY = fractionY * 100;
    OnJoystickChange(LeverPercentageX, LeverPercentageY);
    // A listener of the first event may have destroyed this component.
    if (!isAlive()) return;
    LeverVector = {toStickAxis(fractionX, DeadZone), toStickAxis(fractionY, DeadZone)};
    OnJoystickChange(LeverVector);
}

void JoystickControl::look() {
    Grabber* hand = grab && grab->BeingHeld ? grab->GetPrimaryGrabber() : nullptr;
    if (rigid) rigid->setKinematic(KinematicWhileInactive && !hand);
    float amount = world().clock.frameTime * SmoothLookSpeed;
    if (hand) {
        stop();
        Vector3 direction = hand->object().position() - object().position();
        // A hand exactly at the pivot gives no direction to look along, so the rotation is left as
        // it is.
        if (isZero(direction)) return;
        Quaternion wanted = lookRotation(direction, object().up());
        // With a speed of 10 and a frame of 0.02 s, smoothing covers 20% of the remaining turn.
        object().setRotation(UseSmoothLook ? slerp(object().rotation(), wanted, amount) : wanted);
    } else if (rigid && rigid->isKinematic()) {
        // Only a kinematic stick is eased back to the centre; otherwise it keeps its rotation
        // after release.
        object().setLocalRotation(slerp(object().localRotation(), noRotation, amount));
    }
}

// --- joystick made of two hinges

void JoystickVehicleControl::lean(SceneObject& hinge, const Grabber& hand, bool aboutX) {
    Vector3 direction = hand.object().position() - hinge.position();
    if (isZero(direction)) return;
    // Saved because the next line turns the hinge fully towards the hand, just to read the result
    // as local angles. Smoothing must start from the rotation before that.
    Quaternion before = hinge.localRotation();
    hinge.setRotation(lookRotation(direction, -right));
    Vector3 turned = hinge.localEulerAngles();
    float& angle = aboutX ? angleX : angleY;
    angle = signedDegrees(aboutX ? turned.x : turned.y);
    // Keeps one axis and drops the others, so each hinge turns only about its own: with a
    // MaxXAngle of 45, an x angle of 60 becomes 45.
    Quaternion wanted =
        aboutX ? euler(clamp(angle, MinXAngle, MaxXAngle), 0, 0) : euler(0, clamp(angle, MinYAngle, MaxYAngle), 0);
    hinge.setLocalRotation(UseSmoothLook ? slerp(before, wanted, world().clock.frameTime * SmoothLookSpeed) : wanted);
}

void JoystickVehicleControl::onFrame() {
    if (!JoystickGrabbable) return;
    Grabber* hand = JoystickGrabbable->BeingHeld ? JoystickGrabbable->GetPrimaryGrabber() : nullptr;
    for (auto& hinge : {HingeXTransform, HingeYTransform}) {
        if (!hinge) continue;
        // While the item is held but has no primary hand, neither branch runs and the hinge stays
        // put.
        if (hand) lean(*hinge, *hand, hinge == HingeXTransform);
        else if (!JoystickGrabbable->BeingHeld && ReturnToCenterSpeed > 0)
            hinge->setLocalRotation(
                slerp(hinge->localRotation(), noRotation, world().clock.frameTime * ReturnToCenterSpeed));
    }
    CallJoystickEvents();
}

void JoystickVehicleControl::CallJoystickEvents() {
    if (!HingeXTransform || !HingeYTransform) return;
    // Read back from the hinges, so that the output follows their limited and smoothed pose and
    // not the hand.
    angleX = signedDegrees(HingeXTransform->localEulerAngles().x);
    angleY = signedDegrees(HingeYTransform->localEulerAngles().y);
    float fractionX = fractionOf(angleY, MinYAngle, MaxYAngle), fractionY = fractionOf(angleX, MinXAngle, MaxXAngle);
    LeverPercentageX = fractionX * 100, LeverPercentageY = fractionY * 100;
    OnJoystickChange(LeverPercentageX, LeverPercentageY);
    if (!isAlive()) return;
    LeverVector = {toStickAxis(fractionX, DeadZone), toStickAxis(fractionY, DeadZone)};
    OnJoystickChange(LeverVector);
}

}

using namespace Hestan;
DESCRIBE(Hestan::JoystickControl, Component) {
    FIELDS(DeadZone, MinDegrees, MaxDegrees);
    // The outputs are recalculated in each frame, so they aren't stored.
    field<&Self::LeverPercentageX>("LeverPercentageX").isStored = false;
    field<&Self::LeverPercentageY>("LeverPercentageY").isStored = false;
    field<&Self::LeverVector>("LeverVector").isStored = false;
    FIELDS(UseSmoothLook, SmoothLookSpeed, KinematicWhileInactive);
    EVENTS(onJoystickChange, onJoystickVectorChange);
}
DESCRIBE(Hestan::JoystickVehicleControl, Component) {
    FIELDS(JoystickGrabbable, UseSmoothLook, SmoothLookSpeed, HingeXTransform, MinXAngle, MaxXAngle, HingeYTransform,
           MinYAngle, MaxYAngle, ReturnToCenterSpeed, DeadZone);
    EVENTS(onJoystickChange, onJoystickVectorChange);
    field<&Self::LeverPercentageX>("LeverPercentageX").isStored = false;
    field<&Self::LeverPercentageY>("LeverPercentageY").isStored = false;
    field<&Self::LeverVector>("LeverVector").isStored = false;
}
