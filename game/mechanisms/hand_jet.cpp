/*
 * Turns the trigger of a held item into thrust for the player. A player with a rigid body gets a
 * force that the trigger handler stores and the physics step applies, while other players are
 * moved directly in the handler. Stopping clears the stored force, and releasing or disabling the
 * item also turns gravity back on.
 */
#include "game/mechanisms/hand_jet.h"

#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void HandJet::onStart() {
    player.find(world());
    audioSource = object().get<AudioSource>();
}
void HandJet::OnGrab(Grabber* grabber) {
    thisGrabber = grabber;
    if (DisableGravityWhileHeld) ChangeGravity(false);
}

void HandJet::OnTrigger(float triggerValue) {
    if (!isFromPrimaryHand()) return;
    if (triggerValue > 0.25f) doJet(triggerValue);
    else stopJet();
    if (DisableGravityWhileHeld) ChangeGravity(false); // a jet that was hidden in the hand has turned it on
    GrabbableEvents::OnTrigger(triggerValue);
}

void HandJet::OnTriggerUp() {
    if (isFromPrimaryHand()) stopJet();
}
void HandJet::OnRelease() {
    stopJet();
    ChangeGravity(true);
}

void HandJet::onDisable() {
    if (world().isQuitting()) return;
    stopJet();
    ChangeGravity(true);
}

void HandJet::doJet(float triggerValue) {
    Vector3 moveDirection = object().forward() * JetForce;
    // The force stays stored between trigger calls, so onStep keeps applying it until stopJet
    // zeroes it. With JetForce 10 and the trigger at 0.5 it has a size of 5; without a rigid body,
    // a frame of 0.01 s moves the player 0.05 m.
    if (player.isRigid()) addRigidForce = moveDirection * triggerValue;
    else player.move(moveDirection * (world().clock.frameTime * triggerValue));
    ChangeGravity(false);
    if (audioSource && !audioSource->isPlaying()) {
        audioSource->pitch = world().clock.scale;
        audioSource->play();
    }
    if (JetFX && !JetFX->isPlaying()) JetFX->play();
    if (input && thisGrabber) input->VibrateController(0.1f, 0.5f, 0.2f, thisGrabber->HandSide);
}

void HandJet::onStep() {
    if (grab && grab->BeingHeld && !isZero(addRigidForce) && player.playerRigid)
        player.playerRigid->addForce(addRigidForce);
}

void HandJet::stopJet() {
    if (audioSource && audioSource->isPlaying()) audioSource->stop();
    if (JetFX && JetFX->isPlaying()) JetFX->stop();
    // With DisableGravityWhileHeld, gravity stays off between bursts and returns in OnRelease or
    // onDisable.
    if (!DisableGravityWhileHeld) ChangeGravity(true);
    addRigidForce = Vector3(0);
}

}

using namespace Hestan;
DESCRIBE(Hestan::HandJet, Hestan::GrabbableEvents) { FIELDS(JetForce, JetFX, DisableGravityWhileHeld); }
