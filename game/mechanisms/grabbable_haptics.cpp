/*
 * Turns grab events and collisions of an item into controller vibrations. OnGrab() remembers the
 * hand, so that later contacts vibrate the right controller, and OnRelease() forgets it. Scripts
 * can also start a long vibration, which they have to end themselves.
 */
#include "game/mechanisms/grabbable_haptics.h"

#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void GrabbableHaptics::OnGrab(Grabber* grabber) {
    // Stored even if HapticsOnGrab is false, because onContactBegin() needs the hand.
    currentGrabber = grabber;
    if (HapticsOnGrab && grabber) DoHaptics(grabber->HandSide);
}
void GrabbableHaptics::OnBecomesClosestGrabbable(ControllerHand hand) {
    if (HapticsOnValidPickup) DoHaptics(hand);
}
void GrabbableHaptics::OnBecomesClosestRemoteGrabbable(ControllerHand hand) {
    if (HapticsOnValidRemotePickup) DoHaptics(hand);
}
void GrabbableHaptics::onContactBegin(const Contact&) {
    // Contacts use fixed values instead of the Vibrate fields. An item that lies loose stays
    // silent.
    if (HapticsOnCollision && currentGrabber && input && grab && grab->BeingHeld)
        input->VibrateController(0.1f, 0.1f, 0.1f, currentGrabber->HandSide);
}

void GrabbableHaptics::DoHaptics(ControllerHand hand) {
    if (input) input->VibrateController(VibrateFrequency, VibrateAmplitude, VibrateDuration, hand);
}
// The caller should follow up with StopDoHaptics() for the same hand.
void GrabbableHaptics::ContinuouslyDoHaptics(ControllerHand hand, float amplitude) {
    // Lasts for 360 seconds unless the next request ends it earlier.
    if (input) input->VibrateController(ContinuousVibrateFrequency, amplitude, 360, hand);
}
void GrabbableHaptics::StopDoHaptics(ControllerHand hand, float amplitude, float duration) {
    // The short request takes the place of the long one; by default it runs out after 0.02 s.
    if (input) input->VibrateController(ContinuousVibrateFrequency, amplitude, duration, hand);
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabbableHaptics, Hestan::GrabbableEvents) {
    FIELDS(HapticsOnValidPickup, HapticsOnValidRemotePickup, HapticsOnCollision, HapticsOnGrab, VibrateFrequency,
           VibrateAmplitude, VibrateDuration, ContinuousVibrateFrequency, ContinuousVibrateAmplitude);
    METHODS(DoHaptics);
    // Both functions are overloaded, so the argument types select which version each entry binds.
    method<Args<ControllerHand>::of(&Self::ContinuouslyDoHaptics)>("ContinuouslyDoHaptics");
    method<Args<ControllerHand, float>::of(&Self::ContinuouslyDoHaptics)>("ContinuouslyDoHaptics");
    method<Args<ControllerHand>::of(&Self::StopDoHaptics)>("StopDoHaptics");
    method<Args<ControllerHand, float, float>::of(&Self::StopDoHaptics)>("StopDoHaptics");
}
