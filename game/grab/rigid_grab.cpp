/*
 * Pins a patient's limb to a grab point while a hand holds the limb or an item attached to it.
 * Each frame compares who holds the limb with onGrab, and starts or ends the grab on a difference.
 * OnGrabEvent detaches the point from the hand and gives it to its spring; OnReleaseEvent gives it
 * back and releases the muscle, unless another hand takes over. While the grab lasts, the frame
 * also decides whether the hand loses the limb or an equipped item comes off.
 */
#include "game/grab/rigid_grab.h"

#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;

void RigidGrab::onStart() {
    grabbable = object().get<Grabbable>();
    if (!grabbable) return logError("{0} has no grabbable component.", object().name());
    body = LimbBody::of(object());
    // Without a body, muscle stays noMuscle: the limb can still be grabbed, but nothing is pinned,
    // hit or pulled off.
    if (!body) return;
    muscle = body->muscleOf(object());
    body->OnHitEvent.add(*this, &RigidGrab::OnHitEvent);
}

// A later harmless hit must not clear the flag; it stays set until the limb has been pulled off
// once.
void RigidGrab::OnHitEvent(Vector3, Vector3, bool isDead, bool) { canBePulledOff |= isDead; }

void RigidGrab::onFrame() {
    std::erase(equipGrabbables, nullptr); // removes destroyed items
    bool held = grabbable && grabbable->BeingHeld;
    if (!held && !targetTransform) {
        if (onGrab) OnReleaseEvent(false);
        return;
    }
    Grabber* holder = held ? grabbable->GetPrimaryGrabber() : nullptr;
    // A hand on the limb itself takes precedence over one that holds an attached item.
    SceneObject* point = holder && holder->RigidGrabPoint ? holder->RigidGrabPoint.get() : targetTransform.get();
    if (!onGrab) OnGrabEvent(point, false);
    SceneObject* place = body ? body->animatedTarget(muscle) : nullptr;
    // Also protects loseEquipment, which uses body and grabPoint without testing them.
    if (!grabPoint || !place || !bPullOff) return;
    // Only after a fatal hit can the hand lose the whole limb, here at 0.5 metres from the
    // animated pose by default. If nothing else holds the limb then, the next frame ends the grab.
    if (canBePulledOff && distance(grabPoint->position(), place->position()) >= pullOffDis) {
        if (holder) grabbable->DropItem(holder);
        targetTransform = nullptr;
        canBePulledOff = false;
    }
    // Asks the item again, because the drop above may have changed who holds it.
    if (grabbable && grabbable->BeingHeld && !equipGrabbables.empty()) loseEquipment(grabbable->GetPrimaryGrabber());
}

// Takes off at most one item per frame. Velocity counts only if the hand on the grab point is on
// the same side as the limb's primary holder. Distance measures to the limb itself, not to its
// animated pose: with 0.2 metres as the limit, a point 0.25 metres away takes off an item in each
// frame until the limb follows or the list is empty.
void RigidGrab::loseEquipment(Grabber* holder) {
    bool comesOff = false;
    if (pullOffType == PullOffType::Velocity)
        comesOff = heldGrabber && holder && heldGrabber->HandSide == holder->HandSide &&
                   length(heldGrabber->GetGrabberAveragedVelocity()) >= pulloffVelocity;
    else if (pullOffType == PullOffType::Distance)
        comesOff =
            body->joint(muscle) && distance(grabPoint->position(), body->joint(muscle)->position()) >= pullOffDisFreak;
    if (!comesOff) return;
    if (SceneObject* item = PopEquipGrabbable()) body->OnDisPulledOff(object(), *item, holder);
}

void RigidGrab::OnGrabEvent(SceneObject* point, bool switchHand) {
    // Set before the checks below, so that a point without a spring is reported once and not in
    // every frame.
    onGrab = true;
    auto* spring = point ? point->get<SpringController>() : nullptr;
    if (!spring) return logError("SpringController not found on the grab point '{0}'.", grabPointName);
    SceneObject* place = body ? body->animatedTarget(muscle) : nullptr;
    heldGrabber = place && spring->oldParent ? spring->oldParent->get<Grabber>() : nullptr;
    if (!heldGrabber && grabbable) heldGrabber = grabbable->GetPrimaryGrabber();
    Ref<SceneObject> former = std::exchange(grabPoint, Ref<SceneObject>(point));
    logInfo("{0}, Grab point is in '{1}'", object().name(), point->name());
    point->survivesScenes = point->root().survivesScenes; // otherwise a change of scenes would destroy the hand's point
    // As a child of the hand, the point would follow it rigidly instead of being pulled by the
    // spring.
    point->setParent(nullptr);
    // A hand that takes over starts where the former point was, so the limb doesn't jump; a first
    // grab starts at the animated pose.
    SceneObject* from = switchHand && former ? former.get() : place;
    if (from) point->setPose(from->pose());
    springController = spring;

    Grabbable* other = heldGrabber ? heldGrabber->HeldGrabbable.get() : nullptr;
    // The hand holds an attached item and not the limb, so its fingers would collide with the
    // limb, and the item may bring its own spring settings.
    if (other && other != grabbable) {
        if (heldGrabber->handPhysics) passing = heldGrabber->handPhysics->passFingersThrough(object());
        if (auto* values = other->object().get<SpringControllerOverride>())
            static_cast<SpringSettingsOfGrab&>(*spring) = *values;
    }
    spring->body = body;
    spring->muscle = muscle;
    spring->TakeControl();
    if (body) body->OnGrabbedEvent(muscle, *point);
}

void RigidGrab::OnReleaseEvent(bool switchHand) {
    // Makes repeated calls harmless, for example when the component is disabled after the hand has
    // let go.
    if (!std::exchange(onGrab, false)) return;
    passing.end();
    heldGrabber = nullptr;
    if (!grabPoint) {
        // A reference to a destroyed point still has an identity, while one that was never set has
        // none.
        bool wasDestroyed = std::exchange(grabPoint, nullptr).identityOrNull();
        if (wasDestroyed && !switchHand) releaseMuscle(unPin, forceVector()); // otherwise the body would stay pinned
        return;
    }
    if (springController) {
        springController->ReleaseControl();
        springController->muscle = LimbBody::noMuscle;
        // The point can't return to a destroyed hand, so it is destroyed below instead of staying
        // behind without an owner.
        bool handIsGone = springController->oldParent.identityOrNull() && !springController->oldParent;
        grabPoint->setParent(springController->oldParent);
        springController->ResetSpring();
        if (handIsGone) grabPoint->destroy();
    }
    springController = nullptr;
    if (!switchHand) releaseMuscle(unPin, forceVector()); // otherwise the other hand takes over
}

SceneObject* RigidGrab::remainingGrabPoint() const {
    if (!grabbable) return nullptr;
    if (Grabber* holder = grabbable->GetPrimaryGrabber(); holder && holder->RigidGrabPoint)
        return holder->RigidGrabPoint;
    // pullsLimb() has to imply a primary grabber, which is used here without a test.
    for (auto& item : grabbable->attachedGrabbables)
        if (item && item->pullsLimb()) return item->GetPrimaryGrabber()->RigidGrabPoint;
    return nullptr;
}

void RigidGrab::releaseFrom(Grabber* hand, bool switchHand) {
    if (heldGrabber && heldGrabber != hand) return; // another hand has taken the limb since
    targetTransform = nullptr;
    SceneObject* next = onGrab && !switchHand ? remainingGrabPoint() : nullptr;
    // With a next point, the muscle isn't released in between, so the body stays pinned while the
    // limb changes hands.
    OnReleaseEvent(switchHand || next);
    if (!next) return;
    targetTransform = next;
    OnGrabEvent(next, true);
}

void RigidGrab::onDisable() {
    if (world().isQuitting()) return;
    targetTransform = nullptr;
    OnReleaseEvent(false);
}

void RigidGrab::DoHit(float unPinValue, const Vector3& forceDir) { releaseMuscle(unPinValue, forceDir); }

void RigidGrab::releaseMuscle(float unPinValue, const Vector3& force) {
    if (!body) return;
    // Must come before the question below, so that this muscle no longer counts as pinned. The
    // body takes the hit only when its last pinned muscle is released.
    body->OnReleaseEvent(muscle);
    if (!body->hasPinnedMuscles()) body->hit(muscle, unPinValue, -force, object().position());
}

void RigidGrab::EquipGrabbable(SceneObject* item) {
    if (!item) return logError("Grabbable object is null.");
    auto* added = item->get<Grabbable>();
    if (!added) return logError("{0} has no grabbable component.", item->name());
    if (std::find(equipGrabbables.begin(), equipGrabbables.end(), item) != equipGrabbables.end())
        return logWarning("Grabbable object is already equipped.");
    // Finds the first item of higher priority. Adding priority 1 to 1, 3 puts it second; adding 3
    // puts it last, so among equals the newest comes off first.
    auto place = std::find_if(equipGrabbables.begin(), equipGrabbables.end(), [&](auto& other) {
        auto* worn = other ? other->template get<Grabbable>() : nullptr;
        return worn && worn->grabPriority > added->grabPriority;
    });
    equipGrabbables.insert(place, Ref<SceneObject>(item));
    added->OnEquip(this);
}

void RigidGrab::UnequipGrabbable(SceneObject* item) {
    if (!std::erase(equipGrabbables, item)) logWarning("Grabbable object not found in equipped list.");
}

SceneObject* RigidGrab::PopEquipGrabbable() {
    if (equipGrabbables.empty()) {
        logWarning("No grabbable objects equipped.");
        return nullptr;
    }
    Ref<SceneObject> last = equipGrabbables.back();
    equipGrabbables.pop_back();
    return last;
}

float RigidGrab::forceManual() {
    SceneObject* pinned = body ? body->customTarget(muscle) : nullptr;
    if (!pinned) return 0;
    if (auto* spring = pinned->get<SpringController>()) return spring->springStiffness;
    logError("SpringController not found on the custom target.");
    return 0;
}

DESCRIBE_ENUM(PullOffType, None, Distance, Velocity);
// The body, the muscle and the ignored collisions aren't described, because onStart and each grab
// determine them anew.
DESCRIBE(RigidGrab, Component) {
    FIELDS(grabbable, targetTransform, springController, pullOffDis, canBePulledOff, unPin, pullOffType,
           pullOffDisFreak, pulloffVelocity, onGrab, grabPointName, grabPoint, heldGrabber, equipGrabbables, bPullOff);
    PROPERTIES(forceManual, forceVector, GrabPointName);
    METHODS(OnGrabEvent, OnReleaseEvent, DoHit, EquipGrabbable, UnequipGrabbable, PopEquipGrabbable,
            IsEquipGrabbablesEmpty);
}
