/*
 * Runs a bow from nocking to shot. ArrowGrabArea notes which hand is at the string; Bow then takes
 * the arrow from that hand or creates one when the trigger is pulled. While an arrow is held, each
 * frame moves the string to the hand, the arrow to the string and the bow to the arrow's
 * direction, in this order because each step uses the one before. Letting go shoots the arrow with
 * a speed that grows with the hand's distance. The string's position gives DrawPercent, which
 * drives the text, the sound, the haptics and the bending of BowArm.
 */
#include "game/weapons/bow.h"

#include "engine/content/content.h"
#include "engine/scene/template.h"
#include "game/controls/controller_changes.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabber.h"
#include "game/grab/hand_body.h"
#include "game/mechanisms/sound_slice.h"
#include "game/weapons/arrow.h"

using namespace engine;

namespace Hestan {

void Bow::onStart() {
    if (ArrowKnock) initialKnockPosition = ArrowKnock->localPosition();
    audioSource = object().get<AudioSource>();
    // Lets the arrow fall if the controller of a hand in use changes. Otherwise an input that
    // drops to 0.2 or less during the change would shoot it.
    world().part<ControllerChanges>().onChange.add(*this, [this](ControllerHand hand) {
        Grabber* holder = grab ? grab->GetPrimaryGrabber() : nullptr;
        bool isUsed = (arrowGrabber && arrowGrabber->HandSide == hand) || (holder && holder->HandSide == hand);
        if (GrabbedArrow && isUsed) dropArrow();
    });
    // Must stay in ascending order, because checkBowHaptics takes the last entry that is reached.
    drawDefs = {{30, 0.1f, 0.1f}, {40, 0.1f, 0.1f}, {50, 0.1f, 0.1f}, {60, 0.1f, 0.1f},
                {70, 0.1f, 0.1f}, {80, 0.1f, 0.1f}, {90, 0.1f, 0.9f}, {100, 0.1f, 1}};
}

void Bow::onFrame() {
    if (!ArrowKnock) return;
    // Measures the string as the last frame left it, since it is moved further down.
    updateDrawDistance();
    checkBowHaptics();
    if (!grab || !grab->BeingHeld) {
        if (GrabbedArrow) ReleaseArrow();
        return resetStringPosition();
    }
    if (canGrabArrowFromKnock()) takeNewArrow();
    if (!GrabbedArrow) resetStringPosition();
    StringDistance = arrowGrabber ? distance(object().position(), arrowGrabber->object().position()) : 0;
    if (GrabbedArrow) {
        setKnockPosition();
        alignArrow();
        checkDrawSound();
        checkBowHaptics();
        // A new arrow needs more than 0.75, so a trigger at 0.5 keeps an arrow but takes none.
        // Without a drawing hand the input is 0, which also lets the arrow go.
        if (getGrabArrowInput() <= 0.2f) ReleaseArrow();
    }
    alignBow();
}

void Bow::onDisable() {
    if (GrabbedArrow && !world().isQuitting()) ReleaseArrow();
}

// --- input

float Bow::inputOf(ControllerHand hand, bool trigger) const {
    if (!input || hand == ControllerHand::None) return 0;
    if (hand == ControllerHand::Right) return trigger ? input->RightTrigger : input->RightGrip;
    return trigger ? input->LeftTrigger : input->LeftGrip;
}

float Bow::getGrabArrowInput() const { // trigger or grip of the drawing hand
    if (!arrowGrabber || !arrowGrabbable) return 0;
    GrabButton button = arrowGrabber->GetGrabButton(arrowGrabbable);
    if (button != GrabButton::Trigger && button != GrabButton::Grip) return 0;
    return inputOf(arrowGrabber->HandSide, button == GrabButton::Trigger);
}

bool Bow::canGrabArrowFromKnock() const {
    if (!CanGrabArrowFromKnock || !CanGrabArrow || GrabbedArrow || !ClosestGrabber || ClosestGrabber->HoldingItem())
        return false;
    // onFrame has already checked that the bow is held, so grab is set. The trigger of the other
    // hand counts.
    Grabber* holder = grab->GetPrimaryGrabber();
    bool isInLeft = holder && holder->HandSide == ControllerHand::Left;
    return inputOf(isInLeft ? ControllerHand::Right : ControllerHand::Left, true) > 0.75f;
}

// --- arrows

Bow::Transform* Bow::getArrowRest() const {
    Grabber* holder = grab ? grab->GetPrimaryGrabber() : nullptr;
    return holder && holder->HandSide == ControllerHand::Right && ArrowRestLeftHanded ? ArrowRestLeftHanded : ArrowRest;
}

void Bow::takeNewArrow() {
    Keep<Template> made = content().resource<Template>(ArrowPrefabName);
    if (!made) return;
    Pose place{ArrowKnock->position(), object().rotation()};
    // With the rest and the string at the same place there is no direction to look in, so the
    // bow's rotation stays.
    if (Transform* rest = getArrowRest(); rest && !isZero(rest->position() - place.position))
        place.rotation = lookRotation(rest->position() - place.position);
    SceneObject& shaft = made->instantiate(world(), nullptr, &place);
    auto* arrow = shaft.get<Arrow>();
    if (!arrow) return shaft.destroy();
    if (Grabbable* item = arrow->item()) {
        // getGrabArrowInput reads the button named here, and the trigger has just taken this
        // arrow. ReleaseArrow sets it to Grip.
        item->GrabButton = GrabButton::Trigger;
        item->AddControllerVelocityOnDrop = false;
    }
    GrabArrow(arrow);
}

void Bow::GrabArrow(Arrow* arrow) {
    if (!arrow || !ClosestGrabber) return;
    // Kept apart from ClosestGrabber, which onTriggerExit clears when the drawing hand leaves the
    // string's area.
    arrowGrabber = ClosestGrabber;
    GrabbedArrow = arrow;
    // Off until ReEnableCollider turns it on again after the shot.
    if (arrow->ShaftCollider) arrow->ShaftCollider->setEnabled(false);
    arrowGrabbable = arrow->item();
    if (arrowGrabbable) {
        arrowGrabbable->GrabItem(*arrowGrabber, false, nullptr);
        if (!arrowGrabbable) return;
        arrowGrabbable->AddControllerVelocityOnDrop = false;
    }
    SceneObject* player = world().findByTag("Player");
    auto* body = player ? player->inChildren<Collider>() : nullptr;
    if (body && GrabbedArrow && GrabbedArrow->ShaftCollider) GrabbedArrow->ShaftCollider->ignore(*body);
}

void Bow::ReleaseArrow() {
    playBowRelease();
    // The members are cleared before the drop and the shot, so code that these calls run finds no
    // arrow on the string.
    Ref<Arrow> arrow = std::exchange(GrabbedArrow, nullptr);
    Ref<Grabbable> item = std::exchange(arrowGrabbable, nullptr);
    Ref<Grabber> hand = std::exchange(arrowGrabber, nullptr);
    playedDrawSound = false;
    // A BowForce of 50 and a distance of 0.6 give 30 metres per second.
    float speed = BowForce * StringDistance;
    if (item) {
        item->GrabButton = GrabButton::Grip;
        item->DropItem(false, true, false);
        if (item) item->AddControllerVelocityOnDrop = true;
    }
    // Comes after the drop, so that the shot's parent, physics and velocity settings are the last
    // ones.
    if (arrow) arrow->ShootArrow(arrow->object().forward() * speed);
    if (hand) hand->ResetHandGraphics();
}

// Needs a GrabbedArrow. It uses ReleaseArrow with a StringDistance of 0, so the speed is 0, and
// then clears Flying, which ShootArrow has set, so that the falling arrow doesn't search for
// targets.
void Bow::dropArrow() { // instead of shooting it
    Ref<Arrow> arrow = GrabbedArrow;
    if (arrow->ShaftCollider) // otherwise it would push the bow away
        for (Collider* part : object().allInChildren<Collider>()) arrow->ShaftCollider->ignore(*part);
    StringDistance = 0;
    CanGrabArrow = false; // until a hand comes to the string again
    ReleaseArrow();
    if (arrow) arrow->Flying = false;
}

// --- the string

void Bow::updateDrawDistance() {
    lastDrawPercent = DrawPercent;
    float drawn = distance(ArrowKnock->localPosition(), initialKnockPosition);
    // A string drawn by 0.3 with a maximum of 0.4 gives 75.
    DrawPercent = MaxStringDistance > 0 ? drawn / MaxStringDistance * 100 : 0;
    if (PercentageUI) PercentageUI->setText(format("{0}%", int(DrawPercent)));
}

void Bow::resetStringPosition() {
    // At 200 frames per second the factor is 0.5, so the string covers half of the remaining way
    // in each frame.
    ArrowKnock->setLocalPosition(
        lerp(ArrowKnock->localPosition(), initialKnockPosition, world().clock.frameTime * 100));
}

void Bow::setKnockPosition() {
    if (!arrowGrabber) return;
    Transform& knock = *ArrowKnock;
    Vector3 hand = arrowGrabber->object().position();
    if (StringDistance <= MaxStringDistance) {
        knock.setPosition(hand);
    } else { // beyond the limit the string only points towards the hand
        knock.setLocalPosition(initialKnockPosition);
        knock.lookAt(hand, knock.forward());
        knock.setPosition(knock.position() + knock.forward() * (MaxStringDistance * 0.65f));
    }
    Vector3 position = knock.localPosition();
    if (Transform* rest = getArrowRest(); IgnoreXPosition && rest) position.x = rest->localPosition().x;
    if (IgnoreYPosition) position.y = 0;
    // Drawing lowers z, so this keeps a hand in front of the string from pushing it past its
    // resting place.
    if (!AllowNegativeZ) position.z = std::min(position.z, initialKnockPosition.z);
    knock.setLocalPosition(position);
}

void Bow::alignArrow() {
    SceneObject& arrow = GrabbedArrow->object();
    // As a kinematic child of the bow, the arrow follows it without physics. ShootArrow undoes
    // both.
    arrow.setParent(&object());
    if (auto* body = arrow.get<Body>()) {
        body->setCollisionMode(CollisionMode::Discrete);
        body->setKinematic(true);
    }
    arrow.setPosition(ArrowKnock->position());
    if (Transform* rest = getArrowRest()) arrow.lookAt(rest->position());
}

// --- aligning the bow with the arrow

void Bow::alignBow() {
    if (!AlignBowToArrow || !BowModel || !grab || !grab->BeingHeld) return;
    if (!GrabbedArrow)
        return BowModel->setLocalRotation(
            slerp(BowModel->localRotation(), noRotation, world().clock.frameTime * AlignBowSpeed));
    // Copies the arrow's world rotation, then removes the local roll around z, so the bow tilts
    // with the arrow but doesn't spin about it.
    BowModel->setRotation(GrabbedArrow->object().rotation());
    Vector3 turned = BowModel->localEulerAngles();
    BowModel->setLocalEulerAngles({turned.x, turned.y, 0});
}

void Bow::ResetBowAlignment() {
    if (BowModel) BowModel->setLocalRotation(noRotation);
}
void Bow::OnRelease() {
    ResetBowAlignment();
    if (ArrowKnock) resetStringPosition();
}

// --- sounds and haptics

void Bow::playBowDraw() { playSoundInterval(audioSource, 0, 1.66f, 0.4f); }
void Bow::playBowRelease() { playSoundInterval(audioSource, 1.67f, 2.2f, 0.3f); }
void Bow::checkDrawSound() {
    // The flag is set only above 30 percent and cleared by ReleaseArrow, so the sound plays once
    // per arrow.
    if (DrawPercent <= 30 || std::exchange(playedDrawSound, true)) return;
    playBowDraw();
}

void Bow::checkBowHaptics() {
    double now = world().clock.time;
    // Nothing pulses while the string goes back or within 0.11 s of the last pulse. A negative
    // time means that there was none.
    if (DrawPercent < lastDrawPercent || (lastHapticTime >= 0 && now - lastHapticTime < 0.11)) return;
    const DrawDefinition* reached = nullptr;
    for (const DrawDefinition& one : drawDefs)
        if (one.DrawPercentage <= DrawPercent) reached = &one;
    // At 47 percent the entry for 40 applies, and the next pulse comes at 50. A level doesn't
    // repeat until another one has pulsed.
    if (!reached || reached->DrawPercentage == lastHapticPercent || !arrowGrabber || !input) return;
    input->VibrateController(reached->HapticFrequency, reached->HapticAmplitude, 0.1f, arrowGrabber->HandSide);
    lastHapticPercent = reached->DrawPercentage;
    lastHapticTime = now;
}

// --- hands at the string

void ArrowGrabArea::onStart() { theBow = object().parent() ? object().parent()->get<Bow>() : nullptr; }

void ArrowGrabArea::onTriggerEnter(Collider& collider) {
    auto* hand = collider.object().get<Grabber>();
    // The hand that holds the bow can't draw it.
    if (!theBow || !hand || (hand->HeldGrabbable && hand->HeldGrabbable == theBow->grab)) return;
    theBow->ClosestGrabber = hand;
    if (hand->handPhysics) passing = hand->handPhysics->passFingersThrough(theBow->object());
    if (!hand->HoldingItem() || theBow->GrabbedArrow) { // after letting the string down, it can take another arrow
        theBow->CanGrabArrow = true;
    } else if (auto* arrow = hand->HeldGrabbable->object().get<Arrow>()) {
        theBow->GrabArrow(arrow);
    }
}

void ArrowGrabArea::onTriggerExit(Collider& collider) {
    auto* hand = collider.object().get<Grabber>();
    // The other hand may pass through the area; that doesn't take the string from the noted hand.
    if (!theBow || !hand || theBow->ClosestGrabber != hand) return;
    passing.end();
    theBow->ClosestGrabber = nullptr;
    theBow->CanGrabArrow = false;
}

void BowArm::onStart() {
    Vector3 turned = object().localEulerAngles();
    startRotation = endRotation = euler(turned);
    if (RotateX) endRotation = euler(turned + Vector3(RotateDegrees, 0, 0));
    if (RotateZ) endRotation = euler(turned + Vector3(0, 0, RotateDegrees));
}

void BowArm::onFrame() {
    if (!BowItem) return;
    float drawn = BowItem->DrawPercent, maxStep = Speed * world().clock.frameTime;
    // From BowPercentStart on the arm bends, between 5 percent and there it eases back, and at 5
    // or less it snaps back, as after a shot.
    if (drawn >= BowPercentStart)
        object().setLocalRotation(rotateTowards(object().localRotation(), endRotation, maxStep));
    else if (drawn > 5) object().setLocalRotation(rotateTowards(object().localRotation(), startRotation, maxStep));
    else object().setLocalRotation(startRotation);
}

void AutoGrabGrabbable::OnBecomesClosestGrabbable(Grabber* touchingGrabber) {
    if (touchingGrabber && grab) touchingGrabber->GrabGrabbable(grab, false, nullptr);
}

}

using namespace Hestan;
DESCRIBE(Hestan::Bow, Hestan::GrabbableEvents) {
    FIELDS(BowForce, AlignBowToArrow, BowModel, ArrowRest, CanGrabArrowFromKnock, ArrowPrefabName, ArrowRestLeftHanded,
           ArrowKnock, IgnoreXPosition, IgnoreYPosition, AllowNegativeZ);
    field<&Self::CanGrabArrow>("CanGrabArrow").isStored = false;
    field<&Self::ClosestGrabber>("ClosestGrabber").isStored = false;
    field<&Self::GrabbedArrow>("GrabbedArrow").isStored = false;
    FIELDS(LastValidPosition, MaxStringDistance);
    field<&Self::StringDistance>("StringDistance").isStored = false;
    field<&Self::DrawPercent>("DrawPercent").isStored = false;
    FIELDS(PercentageUI, BowUp, AlignBowSpeed);
    METHODS(GrabArrow);
}
DESCRIBE(Hestan::ArrowGrabArea, Component) {}
DESCRIBE(Hestan::BowArm, Component) { FIELDS(BowItem, BowPercentStart, RotateDegrees, Speed, RotateX, RotateZ); }
DESCRIBE(Hestan::AutoGrabGrabbable, Hestan::GrabbableEvents) {}
