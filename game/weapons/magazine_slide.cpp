/*
 * Moves a magazine through the socket of a tool: touching, sliding, locking, and leaving by hand
 * or by ejection. A held magazine that touches the trigger becomes a child of the socket with its
 * colliders off. Each step then puts it on the socket's axis, and after each frame its distance
 * from the end decides whether it locks or comes out. All ways out pass through `clearMagazine`,
 * which resets the state, starts a short pause and informs the tool. Meanwhile, a hand in the area
 * makes a held tool ungrabbable, so that its grip reaches the magazine.
 */
#include "game/weapons/magazine_slide.h"

#include "engine/scene/lists.h"
#include "game/controls/input_bridge.h"
#include "game/weapons/ammunition.h"
#include "game/weapons/sliding_part.h"

using namespace engine;

namespace Hestan {

void MagazineSlide::onStart() {
    // A magazine preset in `HeldMagazine` is taken out of the field first, because
    // `AttachGrabbableMagazine` refuses a second one while the field is set.
    grabClipArea = object().inChildren<GrabberArea>();
    if (Ref<Grabbable> first = std::exchange(HeldMagazine, nullptr))
        AttachGrabbableMagazine(first, first->object().inChildren<Collider>());
}

// Without its frame callbacks the socket could no longer lift the block, so the tool is released
// here.
void MagazineSlide::onDisable() { makeToolGrabbable(); }

// Notifies the listeners on the tool and on the socket's parent, which are usually the same object.
void MagazineSlide::notifyTool(void (AmmoListener::*what)()) {
    // The listeners are collected as references before the first call, since a callback may
    // destroy some of them. `addOnce` prevents a double call when parent and tool are the same
    // object.
    std::vector<Ref<Component>> listeners;
    auto add = [&](SceneObject* on) {
        for (Component* c : on ? on->components() : std::vector<Component*>())
            if (dynamic_cast<AmmoListener*>(c)) addOnce(listeners, c);
    };
    add(object().parent());
    if (AttachedWeapon) add(&AttachedWeapon->object());
    for (auto& listener : listeners)
        if (listener) (dynamic_cast<AmmoListener&>(*listener).*what)();
}

// --- inserting

// Other tools aren't magazines, although a loaded one contains `Bullet`s.
static bool isMagazine(const SceneObject& item) {
    return item.inChildren<Bullet>() && !item.inChildren<MagazineSlide>() && !item.inChildren<RaycastWeapon>();
}

void MagazineSlide::onTriggerEnter(Collider& collider) {
    Grabbable* magazine = grabbableOf(collider);
    bool isHeldMagazine =
        magazine && magazine->BeingHeld && magazine != AttachedWeapon && isMagazine(magazine->object());
    if (!isHeldMagazine || HeldMagazine || !isActive()) return;
    if (magazine == lastDetached && !hasPassed(lastEjectTime, 0.1f)) return; // the hand has just taken it out
    AttachGrabbableMagazine(magazine, &collider);
}

void MagazineSlide::AttachGrabbableMagazine(Grabbable* mag, Collider* magCollider) {
    Ref<Grabbable> next(mag);
    Ref<Collider> touched(magCollider);
    // `EjectMagazine` empties `HeldMagazine`. If the same magazine is passed again, nothing is
    // ejected and the next check returns.
    if (HeldMagazine && next && HeldMagazine != next) EjectMagazine(); // only one fits
    if (!next || HeldMagazine) return;
    HeldMagazine = next;
    mag->object().setParent(&object());
    HeldMagazineOutLine = mag->object().get<Outline>();
    HeldCollider = touched;
    for (Collider* collider : mag->object().allInChildren<Collider>()) collider->setEnabled(false);
    // The collider that touched the trigger may not be below the magazine's object, so it is
    // remembered and switched separately, here and in `detachMagazine`.
    if (touched) touched->setEnabled(false);
}

// True if `since` was at least `seconds` ago, or is 0 because it never happened.
bool MagazineSlide::hasPassed(double since, float seconds) const {
    return since <= 0 || world().clock.time - since >= seconds;
}

// A quick hand lets go before the magazine may lock. Until then the magazine stays in instead of falling out.
bool MagazineSlide::staysIn() const {
    float fromEnd = distance(object().position(), HeldMagazine->object().position());
    return magazineInPlace || (!HeldMagazine->BeingHeld && fromEnd < ClipSnapDistance);
}

Pose MagazineSlide::targetPose() const {
    // The magazine can't slide past the end: a local y of 0.02 becomes 0, while -0.05 stays.
    float y = staysIn() ? 0 : std::min(HeldMagazine->object().localPosition().y, 0.0f);
    return {{0, y, 0}, noRotation};
}

void MagazineSlide::onStep() {
    if (!HeldMagazine) return;
    Body* magazine = HeldMagazine->object().get<Body>();
    if (magazine && !magazineInPlace && HeldMagazine->object().parent() == &object())
        putOnTool(*magazine, object().inParents<Body>(), targetPose(), staysIn() ? Vector3(0) : up);
}

void MagazineSlide::onAfterFrame() {
    if (!HeldMagazine && (HeldMagazine.identityOrNull() || magazineInPlace))
        clearMagazine(); // destroyed while attached
    giveToHand();
    blockTool(); // a hand may have grabbed or released the tool
    if (!HeldMagazine) return;
    SceneObject& magazine = HeldMagazine->object();
    // Target pose and lock position are in the socket's space, so the magazine has to be its
    // child, even if something else changed the parent.
    if (magazine.parent() != &object()) magazine.setParent(&object());
    if (magazineInPlace) {
        if (magazine.localPosition() != Vector3(0) || magazine.localRotation() != noRotation)
            magazine.setLocalPose(Vector3(0), noRotation);
        return;
    }
    showOnTool(magazine, targetPose());
    MagazineDistance = distance(object().position(), magazine.position());
    // Between the two distances the magazine just slides: with the defaults it locks below 0.075
    // m, comes out from 0.15 m, and at 0.1 m does neither. The pauses of 0.1 s after a removal and
    // 1 s after a grab keep it from locking again while the hand is pulling it out.
    if (MagazineDistance >= ClipUnsnapDistance && hasPassed(lastEjectTime, 0.1f)) detachMagazine();
    else if (MagazineDistance < ClipSnapDistance && hasPassed(HeldMagazine->LastGrabTime, 1) &&
             hasPassed(lastEjectTime, 0.1f))
        attachMagazine();
}

void MagazineSlide::attachMagazine() {
    Ref<Grabbable> magazine = HeldMagazine;
    // Set before the drop, so that the magazine already counts as locked when the hand lets go.
    // The drop can run other code, so the socket and the magazine are checked again after it.
    magazineInPlace = true;
    magazine->DropItem(magazine->GetPrimaryGrabber(), false, false, false);
    if (!isAlive() || !magazine || HeldMagazine != magazine) return;
    if (magazine->object().parent() != &object()) magazine->object().setParent(&object());
    if (auto* body = magazine->object().get<Body>()) body->setEnabled(false);
    magazine->object().setLocalPose(Vector3(0), noRotation);
    // A locked magazine can't be grabbed directly any more; a hand gets it through `giveToHand`.
    magazine->setEnabled(false);
    // The hand that inserted the magazine may still be in the area, which only reports hands that enter.
    if (grabClipArea && !grabClipArea->grabbersInArea.empty()) OnGrabberEnter();
    if (object().parent()) notifyTool(&AmmoListener::OnAttachedAmmo);
}

// --- removing

void MagazineSlide::giveToHand() {
    if (!HeldMagazine || !grabClipArea || (AttachedWeapon && !AttachedWeapon->BeingHeld)) return;
    Ref<Grabber> hand = grabClipArea->GetOpenGrabber();
    InputBridge& input = InputBridge::Instance();
    bool grips = hand && ((hand->HandSide == ControllerHand::Left && input.LeftGripDown) ||
                          (hand->HandSide == ControllerHand::Right && input.RightGripDown));
    if (!grips) return;
    // The magazine has to be detached before the grab, because detaching enables its `Grabbable`,
    // body and colliders again.
    Ref<Grabbable> magazine = detachMagazine();
    if (magazine && hand) hand->GrabGrabbable(magazine, false, nullptr);
}

// The listeners are called last, when the socket is already empty and the tool grabbable again.
void MagazineSlide::clearMagazine() {
    HeldMagazine = nullptr;
    magazineInPlace = false;
    HeldCollider = nullptr;
    makeToolGrabbable();
    if (auto outline = std::exchange(HeldMagazineOutLine, nullptr)) outline->setEnabled(false);
    lastEjectTime = world().clock.time;
    notifyTool(&AmmoListener::OnDetachedAmmo);
}

Grabbable* MagazineSlide::detachMagazine() {
    // The local reference keeps the magazine for the caller, because `clearMagazine` empties
    // `HeldMagazine`.
    Ref<Grabbable> magazine = lastDetached = HeldMagazine;
    if (!magazine) return nullptr;
    magazine->object().setParent(nullptr);
    if (auto* body = magazine->object().get<Body>(); body && !body->isEnabled()) {
        body->setEnabled(true);
        // The disabled body has no motion of its own, so it takes over the tool's velocity at its
        // centre of mass. Otherwise it would stay behind a moving tool.
        if (Body* tool = object().inParents<Body>()) body->setVelocity(tool->velocityAt(body->worldCenterOfMass()));
    }
    for (Collider* collider : magazine->object().allInChildren<Collider>()) collider->setEnabled(true);
    if (HeldCollider) HeldCollider->setEnabled(true);
    magazine->setEnabled(true);
    clearMagazine();
    return magazine;
}

void MagazineSlide::EjectMagazine() {
    Ref<Grabbable> magazine = detachMagazine();
    lastEjectTime = world().clock.time;
    if (magazine && isActive()) start(eject(magazine));
}

Routine MagazineSlide::eject(Ref<Grabbable> magazine) {
    Body* body = magazine->object().get<Body>();
    if (!body) co_return;
    SceneObject& out = magazine->object();
    // With the defaults, a magazine at y = -0.05 is within the 0.075 m in which it would lock, so
    // it is moved to -0.1.
    if (object().toLocal(out.position()).y > -ClipSnapDistance)
        out.setPosition(object().toWorld({0, -0.1f, 0})); // so that the magazine doesn't lock again
    // `VelocityChange` ignores the mass, so light and heavy magazines leave at the same speed.
    body->addForce(-out.up() * EjectForce, ForceMode::VelocityChange);
    co_await physicsStep();
    if (magazine) magazine->object().setParent(nullptr);
}

// --- a hand at the magazine

void MagazineSlide::OnGrabberEnter() {
    if (HeldMagazineOutLine) HeldMagazineOutLine->setEnabled(true);
    isHandNear = true;
    blockTool();
}

void MagazineSlide::OnGrabberEmpty() {
    if (HeldMagazineOutLine) HeldMagazineOutLine->setEnabled(false);
    isHandNear = false;
    makeToolGrabbable();
}

// A hand at the magazine takes it instead of the tool. While no hand holds the tool, the magazine can't be taken, and
// the tool stays grabbable.
void MagazineSlide::blockTool() {
    if (!isHandNear || !HeldMagazine || !AttachedWeapon || !AttachedWeapon->BeingHeld) return makeToolGrabbable();
    // A tool that other code has made ungrabbable is left alone: `blocksTool` stays false, and
    // `makeToolGrabbable` won't enable it.
    if (!AttachedWeapon->bGrabbable) return;
    AttachedWeapon->bGrabbable = false;
    blocksTool = true;
}

void MagazineSlide::makeToolGrabbable() {
    if (std::exchange(blocksTool, false) && AttachedWeapon) AttachedWeapon->bGrabbable = true;
}

}

using namespace Hestan;
DESCRIBE(Hestan::MagazineSlide, Component) {
    FIELDS(AttachedWeapon, ClipSnapDistance, ClipUnsnapDistance, EjectForce, HeldMagazine);
    // The lock isn't stored, because `onStart` attaches a stored magazine again and the lock
    // follows from its position.
    field<&Self::magazineInPlace>("magazineInPlace").isStored = false;
    method<&Self::AttachGrabbableMagazine>("AttachGrabbableMagazine").defaults(nullptr);
    METHODS(EjectMagazine);
}
