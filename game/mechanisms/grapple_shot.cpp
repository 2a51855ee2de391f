/*
 * Fires a grapple that pulls a loose target to the gun or the player to a fixed one. While the gun
 * is held and idle, onAfterFrame() aims with a ray and aimAt() stores the target. OnTrigger() then
 * shoots, reels in on later calls and releases when the trigger is let go. The marker's pose
 * stands for the hooked point throughout, even while the marker is inactive. Each ending goes
 * through onReleaseGrapple(), which gives back gravity, parent and climbing state before the flags
 * are cleared.
 */
#include "game/mechanisms/grapple_shot.h"

#include "engine/physics/physics.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void GrappleShot::onStart() {
    player.find(world());
    audioSource = object().get<AudioSource>();
}

// --- aiming

void GrappleShot::onAfterFrame() {
    bool isHeld = grab && grab->BeingHeld;
    // Moved first, so that the line drawn below ends at the target's present position.
    if (grappling) followTarget();
    if (grappling || !isHeld || requireRelease) hideGrappleHelper();
    else drawGrappleHelper();
    bool isOut = grappling && validTargetFound && isHeld && MuzzleTransform && HitTargetPrefab;
    if (isOut && GrappleLine) GrappleLine->positions = {MuzzleTransform->position(), HitTargetPrefab->position()};
    showLine(GrappleLine, isOut);
}

void GrappleShot::showLine(LineRenderer* line, bool shown) {
    if (line && line->isEnabled() != shown) line->setEnabled(shown);
}
void GrappleShot::hideGrappleHelper() {
    if (HitTargetPrefab) HitTargetPrefab->setActive(false);
    showLine(HelperLine, false);
}

void GrappleShot::drawGrappleHelper() {
    if (!HitTargetPrefab || !MuzzleTransform) return;
    Hit hit = physics().ray(MuzzleTransform->position(), MuzzleTransform->forward(), MaxRange, GrappleLayers,
                            Triggers::Ignore);
    // A hit on an object whose name starts with "Grapple" counts as no target, and it also blocks
    // what lies behind it.
    if (hit && !hit.object()->name().starts_with("Grapple")) return aimAt(hit);
    hideGrappleHelper();
    // Without a valid target, shootGrapple() does nothing.
    validTargetFound = isDynamic = false;
}

// The marker has no parent; as a child it would be destroyed together with the target.
void GrappleShot::aimAt(const Hit& target) {
    HitTargetPrefab->setActive(true);
    HitTargetPrefab->setParent(nullptr);
    HitTargetPrefab->setPose(target.point, lookRotation(target.normal));
    HitTargetPrefab->setLocalScale(Vector3(1));
    if (HelperLine) HelperLine->positions = {MuzzleTransform->position(), target.point};
    showLine(HelperLine, true);
    grappleTargetCollider = target.collider;
    grappleTargetRigid = target.object()->get<Body>();
    // Only a body that moves freely and falls is pulled to the gun; with anything else, the player
    // is pulled.
    isDynamic = grappleTargetRigid && !grappleTargetRigid->isKinematic() && grappleTargetRigid->usesGravity();
    // Remembered because arrive() makes the target a child of the gun; pullTarget() and
    // releaseTarget() restore it.
    grappleTargetParent = isDynamic ? grappleTargetRigid->object().parent() : nullptr;
    // The marker's pose relative to the target. If an unrotated target at x = 5 is hit at x = 4,
    // the offset is -1, and when the target moves to x = 7, followTarget() puts the marker at x =
    // 6.
    markerOnTarget = target.object()->pose().inverse() * HitTargetPrefab->pose();
    validTargetFound = true;
}

void GrappleShot::followTarget() {
    if (grappleTargetCollider && HitTargetPrefab)
        HitTargetPrefab->setPose(grappleTargetCollider->object().pose() * markerOnTarget);
}

// --- shooting

void GrappleShot::OnTrigger(float triggerValue) {
    if (!isFromPrimaryHand()) return;
    // Has to precede reeling: the call that shoots leaves the distance at 0, which reelInGrapple()
    // would take for an arrival.
    updateGrappleDistance();
    // A trigger value of 0.3 shoots, the same value in the next call reels in, and 0.2 lets go. If
    // the grapple ends by itself, requireRelease stays set, so the gun cannot shoot again until
    // the value falls below 0.25.
    if (triggerValue < 0.25f) grappling = requireRelease = false;
    else if (grappling) reelInGrapple(triggerValue);
    else if (!requireRelease) shootGrapple();
    // wasGrappling is still set here only if the trigger ended the grapple; other endings have
    // cleared it already, so the release does not run twice.
    if (!grappling && wasGrappling) onReleaseGrapple();
}

void GrappleShot::updateGrappleDistance() {
    currentGrappleDistance = grappling && MuzzleTransform && HitTargetPrefab
                                 ? distance(MuzzleTransform->position(), HitTargetPrefab->position())
                                 : 0;
}

void GrappleShot::shootGrapple() {
    if (!validTargetFound) return;
    if (GrappleShotSound && audioSource) {
        audioSource->clip = GrappleShotSound;
        // The sound slows down together with the game's time.
        audioSource->pitch = world().clock.scale;
        audioSource->play();
    }
    grappling = wasGrappling = requireRelease = true;
}

void GrappleShot::reelInGrapple(float triggerValue) {
    if (!validTargetFound) return;
    if (!grappleTargetCollider || !grappleTargetCollider->isActive()) return onReleaseGrapple(); // the target is gone
    if (isDynamic && isTargetTaken()) return onReleaseGrapple();
    // Arrival and departure use different limits, so that climbing does not flicker. With a
    // MinReelDistance of 0.5, the player holds on at 0.5 m and loses hold only beyond 1 m.
    if (currentGrappleDistance <= MinReelDistance) return arrive();
    // The target has moved away, for example an elevator.
    if (currentGrappleDistance > 2 * MinReelDistance) stopClimbing();
    if (isDynamic) pullTarget();
    else if (!climbing) pullPlayer(triggerValue);
}

void GrappleShot::pullTarget() {
    if (!grappleTargetRigid || !MuzzleTransform || !HitTargetPrefab) return;
    Body& loose = *grappleTargetRigid;
    // These steps undo arrive() in case the distance has grown again.
    loose.setKinematic(false);
    loose.object().setParent(grappleTargetParent);
    loose.setUsesGravity(false);
    // The hooked point flies straight to the muzzle and slows down there; otherwise the target would swing past it.
    constexpr float pull = 7.2f; // metres per second squared, for each metre of distance
    constexpr float limit = 6;   // metres per second, for each metre of distance
    Vector3 offset = MuzzleTransform->position() - HitTargetPrefab->position();
    Vector3 direction = normalized(offset);
    float left = length(offset), speed = std::max(dot(loose.velocity(), direction), 0.0f);
    // Motion away from the muzzle or sideways is discarded. From rest at 2 m, a frame of 1/72 s
    // gives 0.2 m/s, and the speed may not exceed 12 m/s there.
    loose.setVelocity(direction * std::min(speed + pull * left * world().clock.frameTime, limit * left));
    loose.setAngularVelocity(Vector3(0));
}

void GrappleShot::pullPlayer(float triggerValue) {
    if (!MuzzleTransform || !HitTargetPrefab) return;
    // The pull grows with the distance to the hooked point.
    Vector3 pull = (HitTargetPrefab->position() - MuzzleTransform->position()) * GrappleReelForce;
    changeGravity(false);
    // Only this path scales with the trigger value; a player with a body is pulled at the same
    // strength however far the trigger is pressed.
    if (!player.isRigid()) return player.move(pull * (world().clock.frameTime * triggerValue));
    if (!player.playerRigid) return;
    Body& body = *player.playerRigid;
    // 1 at 72 frames per second and 2 at 36, so slower frames apply proportionally more.
    float referenceFrames = 72 * world().clock.frameTime; // the forces are tuned for 72 frames per second
    if (GrappleForceMode == ForceMode::VelocityChange)
        body.setVelocity(moveTowards(body.velocity(), pull * (GrappleForce * world().clock.step), referenceFrames));
    else body.addForce(pull * (GrappleForce * referenceFrames), GrappleForceMode);
}

// Runs in each call while the hooked point is near; the climbing flag ensures that the climber is
// added just once.
void GrappleShot::arrive() {
    if (isDynamic) {
        if (!grappleTargetRigid) return;
        grappleTargetRigid->setVelocity(Vector3(0));
        grappleTargetRigid->setKinematic(true);
        grappleTargetRigid->object().setParent(&object()); // the target now moves with the gun
    } else if (!climbing && player.playerClimbing && ClimbHelper && thisGrabber) {
        ClimbHelper->object().setLocalPosition(Vector3(0));
        player.playerClimbing->AddClimber(ClimbHelper, thisGrabber);
        climbing = true;
    }
}

// --- release

// True if a hand, a snap zone or another item has taken the loose target, and now controls its body.
bool GrappleShot::isTargetTaken() const {
    auto* item = grappleTargetRigid ? grappleTargetRigid->object().get<Grabbable>() : nullptr;
    return item && (item->BeingHeld || item->attachToGrabbable || item->isInZone());
}

void GrappleShot::releaseTarget() {
    SceneObject& target = grappleTargetRigid->object();
    // A target that nobody took gets its physics back. One that was taken keeps its body settings,
    // and its parent is restored only if it is still the gun.
    if (!isTargetTaken()) {
        grappleTargetRigid->setUsesGravity(true);
        grappleTargetRigid->setKinematic(false);
    } else if (target.parent() != &object()) {
        return;
    }
    target.setParent(grappleTargetParent);
    if (auto* item = target.get<Grabbable>()) item->ResetParent();
}

void GrappleShot::onReleaseGrapple() {
    changeGravity(true);
    // Must come before dropGrapple(), which clears isDynamic.
    if (isDynamic && grappleTargetRigid) releaseTarget();
    if (ClimbHelper) ClimbHelper->object().setLocalPosition(Vector3(0));
    stopClimbing();
    dropGrapple();
}

void GrappleShot::stopClimbing() {
    // The exchange makes repeated calls harmless: the climber is removed only if arrive() added
    // it.
    if (std::exchange(climbing, false) && player.playerClimbing && thisGrabber)
        player.playerClimbing->RemoveClimber(thisGrabber);
}

// Clears flags only; gravity, parent and climbing are restored by onReleaseGrapple(), which calls
// this last.
void GrappleShot::dropGrapple() { grappling = wasGrappling = validTargetFound = isDynamic = false; }
void GrappleShot::OnRelease() {
    onReleaseGrapple();
    // The next hand can shoot without first letting go of the trigger.
    requireRelease = false;
}

void GrappleShot::onDisable() {
    if (world().isQuitting()) return;
    // An idle gun skips the release, so that disabling it does not touch the player's gravity.
    if (wasGrappling || climbing) onReleaseGrapple();
    hideGrappleHelper();
    showLine(GrappleLine, false);
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrappleShot, Hestan::GrabbableEvents) {
    FIELDS(MaxRange, GrappleReelForce, MinReelDistance, GrappleForce, GrappleForceMode, GrappleLayers, MuzzleTransform,
           HitTargetPrefab, GrappleLine, HelperLine, GrappleShotSound, ClimbHelper);
    field<&Self::currentGrappleDistance>("currentGrappleDistance").isStored = false;
    METHODS(dropGrapple);
}
