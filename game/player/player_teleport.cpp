/*
 * Lets the player aim an arc with one hand and moves them to where it lands. `onAfterFrame` polls
 * the stick or button: while it is held, `calculateParabola` looks for a landing point, and on
 * release a valid point starts the move. The move is a routine, `moveRig`, which scripted
 * teleports and trigger areas use too. `validTeleport`, `hitCollider` and `DestinationObject`
 * carry the result from the arc to the move. Whatever cancels an aim has to clear `validTeleport`,
 * or the next release still teleports the player.
 */
#include "game/player/player_teleport.h"

#include "engine/physics/selective_queries.h"
#include "engine/physics/teleport.h"
#include "engine/scene/scripted_routine.h"
#include "game/controls/controller_changes.h"
#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"
#include "game/grab/grabbable.h"
#include "game/grab/in_hands.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan {

void TeleportPlayerOnEnter::onTriggerEnter(Collider& other) {
    // The capsule must be on the entering object itself, so a hand or a held item without one
    // doesn't set off the teleport. The teleport component may sit further up.
    if (!TeleportDestination || !other.object().get<CharacterCapsule>()) return;
    if (auto* teleport = other.object().inParents<PlayerTeleport>())
        teleport->TeleportPlayerToTransform(*TeleportDestination);
}

// --- set-up

void PlayerTeleport::setupVariables() {
    HOTFIX(void, setupVariables);
    // Both `onStart` and `moveRig` call this, so that a teleport requested before the start finds
    // its references. A second run would read the line's width again after it may have changed.
    if (std::exchange(setVariables, true)) return;
    playerController = object().get<HestanPlayerController>();
    playerRigid = object().get<Body>();
    controller = object().inChildren<CharacterCapsule>();
    playerGravity = object().inChildren<PlayerGravity>();
    cameraRig = playerController ? playerController->CameraRig : nullptr;
    fader = cameraRig ? cameraRig->inChildren<ScreenFader>(true) : nullptr;
    if (TeleportLine) {
        TeleportLine->object().survivesScenes = object().root().survivesScenes;
        // The arc is computed in world space. Without a parent and with an identity pose, the
        // line's local space is the same, and the line doesn't move along with the rig.
        TeleportLine->object().setParent(nullptr);
        TeleportLine->object().setPose(Vector3(0), noRotation);
        initialLineWidth = TeleportLine->startWidth;
    }
    if (CollisionLayers == 0) {
        logInfo("Teleport layer not set. Setting Default.");
        CollisionLayers = 1;
    }
    if (ControlType == TeleportControls::ThumbstickRotate && InputBridge::Instance().IsHTCDevice()) {
        logInfo("HTC Device detected, switching Teleport Mode to Thumbstick Down");
        ControlType = TeleportControls::ThumbstickDown;
    }
}

void PlayerTeleport::onStart() {
    setupVariables();
    world().part<ControllerChanges>().onChange.add(*this, [this](ControllerHand hand) {
        if (hand == HandSide) validTeleport = false; // the player doesn't teleport
    });
    if (vRUISystem) return;
    if (SceneObject* manager = world().find("Boot/EventSystemManager")) vRUISystem = manager->get<VRUISystem>();
}

void PlayerTeleport::onEnable() {
    if (auto* foot = object().get<SphereCollider>(); foot && FrictionMaterial) foot->setMaterial(FrictionMaterial);
}
void PlayerTeleport::onDisable() { stopAiming(); }
void PlayerTeleport::stopAiming() {
    // Clearing `isStickPushed` too means that a stick still held after a pause has to pass 0.75
    // again before it aims.
    aimingTeleport = validTeleport = isStickPushed = false;
    hideTeleport();
}
void PlayerTeleport::onDestroy() {
    if (setVariables && TeleportLine) TeleportLine->object().destroy(); // detached from the rig by `setupVariables`
}

SceneObject* PlayerTeleport::teleportTransform() {
    HOTFIX(SceneObject*, get_teleportTransform);
    return HandSide == ControllerHand::Left ? TeleportBeginTransform : TeleportBeginTransformAlt;
}

Vector2 PlayerTeleport::handedThumbstickAxis() {
    HOTFIX(Vector2, get_handedThumbstickAxis);
    InputBridge& input = InputBridge::Instance();
    return HandSide == ControllerHand::Left ? input.LeftThumbstickAxis : input.RightThumbstickAxis;
}

bool PlayerTeleport::AimingTeleport() {
    HOTFIX(bool, get_AimingTeleport);
    return aimingTeleport;
}
void PlayerTeleport::EnableTeleportation() {
    HOTFIX(void, EnableTeleportation);
    teleportationEnabled = true;
}

void PlayerTeleport::DisableTeleportation() {
    HOTFIX(void, DisableTeleportation);
    // `KeyUpFromTeleport` doesn't look at `teleportationEnabled`, so a landing point left valid
    // here would still be used when the player lets go.
    aimingTeleport = validTeleport = teleportationEnabled = false;
    hideTeleport();
}

// --- the stick

bool PlayerTeleport::isScrolling() const {
    // Scrolling with the left hand blocks the teleport whichever hand aims.
    return vRUISystem && vRUISystem->SelectedHand == ControllerHand::Left && vRUISystem->isEnterScrollView();
}

// True from when the stick is pushed beyond 0.75 until it is back at 0.25.
bool PlayerTeleport::holdsStick(const Vector2& axis) {
    // The gap between the limits keeps the aim steady: after a push to 0.8, easing back to 0.4
    // still aims, and 0.25 ends it. A push to 0.4 alone does nothing. The flag isn't cleared here
    // but in `onAfterFrame`, once `KeyUpFromTeleport` reports the release.
    float most = std::max(std::abs(axis.x), std::abs(axis.y));
    if (most >= 0.75f) isStickPushed = true;
    return isStickPushed && most > 0.25f;
}

bool PlayerTeleport::KeyDownForTeleport() {
    HOTFIX(bool, KeyDownForTeleport);
    if (!teleportationEnabled || isScrolling()) return false;
    // The action works beside any control type. If it isn't pushed, the control type decides.
    if (InitiateTeleportAction && holdsStick(InitiateTeleportAction->value2D())) return true;
    InputBridge& input = InputBridge::Instance();
    switch (ControlType) {
    case TeleportControls::BButton: return input.BButton;
    case TeleportControls::ThumbstickDown:
        return HandSide == ControllerHand::Left ? input.LeftThumbstick : input.RightThumbstick;
    case TeleportControls::ThumbstickRotate: return holdsStick(handedThumbstickAxis());
    default: return false;
    }
}

// This isn't the plain opposite of `KeyDownForTeleport`: if a button is held while a view scrolls
// or teleporting is disabled, both are false, and no teleport starts.
bool PlayerTeleport::KeyUpFromTeleport() {
    HOTFIX(bool, KeyUpFromTeleport);
    InputBridge& input = InputBridge::Instance();
    switch (ControlType) {
    case TeleportControls::BButton: return !input.BButton;
    case TeleportControls::ThumbstickDown:
        return HandSide == ControllerHand::Left ? !input.LeftThumbstick : !input.RightThumbstick;
    case TeleportControls::ThumbstickRotate: {
        Vector2 axis = handedThumbstickAxis();
        return std::max(std::abs(axis.x), std::abs(axis.y)) <= 0.25f;
    }
    // With no control of its own, the release counts as soon as the action stops aiming, because
    // `onAfterFrame` asks `KeyDownForTeleport` first.
    default: return true;
    }
}

void PlayerTeleport::onAfterFrame() {
    if (!UpdateMovement) return;
    if (world().clock.frameTime <= 0) return stopAiming(); // while the game is paused, the stick operates a menu
    aimingTeleport = KeyDownForTeleport();
    if (aimingTeleport) {
        // Runs before `calculateParabola`, so the line's colour and the marker's visibility follow
        // the result of the previous frame, while the line's points are those of this frame.
        DoCheckTeleport();
    } else if (KeyUpFromTeleport()) {
        isStickPushed = false;
        if (validTeleport && TeleportMarker) TeleportMarker->setPose(aimedPose); // it has moved with the player since
        TryOrHideTeleport();
    }
    if (aimingTeleport) calculateParabola();
    if (validTeleport && TeleportMarker) aimedPose = TeleportMarker->pose();
    if (!isScrolling()) return;
    // A scroll that begins during an aim cancels it, so that a later release doesn't teleport the
    // player.
    validTeleport = false;
    hideTeleport();
}

// --- the arc

void PlayerTeleport::DoCheckTeleport() {
    HOTFIX(void, DoCheckTeleport);
    if (TeleportLine) {
        TeleportLine->setEnabled(true);
        // One or two failed frames in a row keep the valid colour, so the line doesn't flicker
        // when the arc brushes an edge. The third failure changes it. The marker has no such
        // delay.
        Color color = validTeleport || invalidFrames <= 2 ? ValidTeleport : InvalidTeleport;
        color.a = 1;
        TeleportLine->startColor = color;
        color.a = 0;
        TeleportLine->endColor = color;
        TeleportLine->startWidth = initialLineWidth;
    }
    // Aiming refreshes this time as well, not just the move itself.
    if (playerController) playerController->LastTeleportTime = world().clock.time;
    updateTeleport();
}

void PlayerTeleport::updateTeleport() {
    HOTFIX(void, updateTeleport);
    if (validTeleport) rotateMarker();
    if (TeleportMarker) TeleportMarker->setActive(validTeleport);
}

void PlayerTeleport::TryOrHideTeleport() {
    HOTFIX(void, TryOrHideTeleport);
    if (validTeleport) tryTeleport();
    else hideTeleport();
}

void PlayerTeleport::hideTeleport() {
    HOTFIX(void, hideTeleport);
    if (TeleportLine) TeleportLine->setEnabled(false);
    if (TeleportMarker && TeleportMarker->isActiveSelf()) TeleportMarker->setActive(false);
}

// Returns the start of the arc: the hand, or a point in front of a wall that the real hand reaches through. Otherwise
// the player could teleport out of the room.
Vector3 PlayerTeleport::arcStart(const SceneObject& hand) const {
    SceneObject* eyes = playerController ? playerController->CenterEyeAnchor.get() : nullptr;
    if (!eyes) return hand.position();
    constexpr float before = 0.05f; // metres from the wall to the arc's start
    Vector3 offset = hand.position() - eyes->position();
    // Only colliders without a body that aren't in the hands count as walls, so a loose or held
    // item between head and hand doesn't shift the arc.
    Hit wall = nearestHit(eyes->position(), offset, length(offset), CollisionLayers,
                          [](Collider& c) { return !c.body() && !isInHands(c); });
    // With the hand 0.6 metres from the eyes and a wall at 0.4, the arc starts at 0.35. A wall
    // closer than 0.05 puts the start at the eyes, not behind them.
    float reach = wall ? std::max(0.0f, wall.distance - before) : length(offset);
    return eyes->position() + normalized(offset) * reach;
}

static bool isTeleportArea(const SceneObject& ground) {
    // Both kinds have to stop the arc even as triggers: a destination attracts the marker, an
    // invalid area refuses the landing.
    return ground.get<TeleportDestination>() || ground.inParents<InvalidTeleportArea>();
}

void PlayerTeleport::calculateParabola() {
    HOTFIX(void, calculateParabola);
    // Cleared before the early return below, so that a missing hand or marker can't leave an old
    // landing point valid.
    validTeleport = false;
    hitCollider = nullptr;
    SceneObject* start = teleportTransform();
    if (!start || !TeleportMarker || SegmentCount < 2) return;
    segments.resize(size_t(SegmentCount));
    segments[0] = arcStart(*start);
    const Clock& clock = world().clock;
    // In slow motion the physics step is shorter, but the arc keeps its range.
    bool isSlowed = clock.scale > 0 && clock.scale < 0.95f;
    // The velocity is measured per physics step. At normal speed with a step of 0.02, the factor
    // is 0.02; at half speed with a step of 0.01, it is 0.01 / 0.5, again 0.02.
    Vector3 speed = start->forward() * (SimulationVelocity * (isSlowed ? clock.step / clock.scale : clock.step));
    Hestan::TeleportDestination* spot = nullptr;
    float slope = 0;
    int count = 0;
    while (count + 1 < SegmentCount) {
        const Vector3 from = segments[size_t(count++)];
        // The time needed to cover `SegmentScale` at the present pace, so the segments stay about
        // equally long while the arc speeds up. At a pace of 0 the duration is 0, which avoids a
        // division by zero.
        float pace = length(speed), duration = pace > 0 ? SegmentScale / pace : 0;
        speed += physics().gravity * duration;
        Vector3& next = segments[size_t(count)];
        next = from + speed * duration;
        // Starts a few segments back, because a ray that begins inside a wall which the arc grazes would miss that
        // wall.
        const Vector3& before = segments[size_t(std::max(0, count - 4))];
        Hit hit = physics().ray(before, next - before, distance(before, next), CollisionLayers);
        // The first ray has to report triggers to find teleport areas. Any other trigger would end
        // the arc in mid-air, so the ray is repeated without triggers.
        if (hit && hit.collider->isTrigger() && !isTeleportArea(hit.collider->object())) // such as a place on a patient
            hit = physics().ray(before, next - before, distance(before, next), CollisionLayers, Triggers::Ignore);
        // The arc passes through what the player holds.
        if (!hit || isInHands(*hit.collider)) continue;
        hitCollider = hit.collider;
        next = hit.point;
        slope = angle(object().up(), hit.normal);
        // Align the marker with the ground, but keep its direction.
        TeleportMarker->setPose(next, fromTo(TeleportMarker->up(), hit.normal) * TeleportMarker->rotation());
        spot = hit.collider->object().get<Hestan::TeleportDestination>();
        // A destination replaces the pose just set, so the marker snaps to the spot and takes its
        // direction, wherever on it the arc lands.
        if (spot) TeleportMarker->setPose(spot->object().pose());
        break;
    }
    DestinationObject = spot;
    // A destination is accepted without tests of slope, layer or free space. Other ground needs
    // all of them, and the slope comes first because it needs no physics queries.
    validTeleport = hitCollider && (spot || (slope <= MaxSlope && mayLandOn(*hitCollider)));
    if (TeleportLine) TeleportLine->positions.assign(segments.begin(), segments.begin() + count);
    invalidFrames = validTeleport ? 0 : invalidFrames + 1;
}

bool PlayerTeleport::mayLandOn(Collider& ground) {
    return !ground.object().inParents<Grabbable>() && !ground.object().inParents<InvalidTeleportArea>() &&
           teleportClear();
}

// True when there is floor below the whole capsule. Otherwise the player would land on the edge of a car or a ledge.
bool PlayerTeleport::hasFloor() const {
    // Casts four rays at the capsule's edge, from one step height above the marker's plane to one
    // below it. With a step of 0.3, the floor there may lie up to 0.3 metres higher or lower; one
    // miss rejects the place. The controller and the marker must exist, which `teleportClear`
    // checks before the call.
    float edge = controller->radius(), step = controller->stepOffset;
    Vector3 upwards = TeleportMarker->up(); // perpendicular to the ground, which may be a slope
    for (Vector3 place :
         {Vector3(edge, step, 0), Vector3(-edge, step, 0), Vector3(0, step, edge), Vector3(0, step, -edge)})
        if (!physics().ray(TeleportMarker->toWorld(place), -upwards, 2 * step, CollisionLayers, Triggers::Ignore))
            return false;
    return true;
}

bool PlayerTeleport::teleportClear() {
    HOTFIX(bool, teleportClear);
    if (!controller) controller = object().inChildren<CharacterCapsule>();
    // The space is tested only if capsule, destination and marker are all present. Otherwise the
    // ground's layer alone decides.
    if (controller && TeleportDestination && TeleportMarker) {
        if (physics().checkSphere(TeleportDestination->position(), controller->radius(), CollisionLayers,
                                  Triggers::Ignore))
            return false;
        // Headroom: nothing may lie within the capsule's height above the marker.
        if (physics().ray(TeleportMarker->position(), TeleportMarker->up(), controller->height(), CollisionLayers,
                          Triggers::Ignore))
            return false;
        if (isBlocked(*controller, TeleportMarker->position(), CollisionLayers, hitCollider)) return false;
        if (!hasFloor()) return false;
    }
    // The two masks differ in purpose: `CollisionLayers` says what stops the arc, `ValidLayers`
    // what the player may land on. A wall can thus end the arc without being a landing place.
    return hitCollider && (ValidLayers & hitCollider->object().layerBit());
}

void PlayerTeleport::rotateMarker() {
    HOTFIX(void, rotateMarker);
    if (DirectionIndicator && DirectionIndicator->isActiveSelf() != AllowTeleportRotation)
        DirectionIndicator->setActive(AllowTeleportRotation);
    if (!AllowTeleportRotation || !TeleportMarker) return;
    Vector2 axis = handedThumbstickAxis();
    if (axis == Vector2(0)) axis = {0, 1}; // aimed with a key: forwards
    SceneObject& body = controller ? controller->object() : object();
    // The stick is read relative to the body. If the marker faces the body's front on level
    // ground, a stick pushed fully right gives a quarter turn to the right. On a slope, the
    // direction is first projected onto the marker's plane, because the marker turns about its own
    // up axis.
    Vector3 wanted = body.directionToWorld({axis.x, 0, axis.y});
    float turn =
        signedAngle(TeleportMarker->forward(), projectOnPlane(wanted, TeleportMarker->up()), TeleportMarker->up());
    TeleportMarker->turn({0, turn, 0});
    // Overrides the turn above and also the alignment with the ground.
    if (ForceStraightArrow) TeleportMarker->setRotation(object().rotation());
}

// --- the move

void PlayerTeleport::fadeView(bool covered) {
    if (!FadeScreenOnTeleport || !fader) return;
    isCovered = covered;
    if (!covered) return fader->DoFadeOut();
    // An aimed teleport covers the view twice, in `BeforeTeleportFade` and again in
    // `BeforeTeleport`. Saving the speed the second time would store the teleport's own speed as
    // the usual one.
    if (!usualFadeSpeed) usualFadeSpeed = fader->FadeInSpeed; // restored afterwards, because others use the fader too
    fader->FadeInSpeed = TeleportFadeSpeed;
    fader->DoFadeIn();
}

void PlayerTeleport::endFade() {
    if (!fader) return;
    // After a completed teleport the view is already uncovering, and just the speed is left to
    // restore. If the routine ended early, the view is uncovered here; a fader whose object is
    // inactive gets its alpha set directly.
    if (std::exchange(isCovered, false))
        fader->object().isActive() ? fader->DoFadeOut() : fader->SetSceneAlpha(0, true);
    if (usualFadeSpeed) fader->FadeInSpeed = *std::exchange(usualFadeSpeed, {});
}

// Called on release, before `TeleportDelay`, so that the view can darken while the routine waits.
// `BeforeTeleport` follows after the delay, right before the move.
void PlayerTeleport::BeforeTeleportFade() {
    HOTFIX(void, BeforeTeleportFade);
    OnBeforeTeleportFade->raise();
    fadeView(true);
}

void PlayerTeleport::BeforeTeleport() {
    HOTFIX(void, BeforeTeleport);
    fadeView(true);
    PlayerMovement::beforeTeleport->raise();
}

// The variants without automatic fading raise the same events but leave the view as it is.
void PlayerTeleport::BeforeTeleportNoAuto() {
    HOTFIX(void, BeforeTeleportNoAuto);
    PlayerMovement::beforeTeleport->raise();
}
void PlayerTeleport::notifyArrival() {
    PlayerMovement::afterTeleport->raise();
    if (DestinationObject) DestinationObject->OnPlayerTeleported.raise();
}

void PlayerTeleport::AfterTeleport() {
    HOTFIX(void, AfterTeleport);
    fadeView(false);
    notifyArrival();
}

void PlayerTeleport::AfterTeleportNoAuto() {
    HOTFIX(void, AfterTeleportNoAuto);
    notifyArrival();
}

void PlayerTeleport::tryTeleport() {
    HOTFIX(void, tryTeleport);
    if (validTeleport && TeleportDestination && TeleportMarker) {
        BeforeTeleportFade();
        Vector3 target = TeleportDestination->position();
        Quaternion facing = TeleportMarker->rotation();
        bool turns = AllowTeleportRotation;
        DestinationObject = hitCollider ? hitCollider->object().get<Hestan::TeleportDestination>() : nullptr;
        if (DestinationObject && DestinationObject->DestinationTransform) {
            target = DestinationObject->DestinationTransform->position();
            // A forced rotation applies even if the player isn't allowed to choose a direction.
            if (DestinationObject->ForcePlayerRotation) {
                facing = DestinationObject->DestinationTransform->rotation();
                turns = true;
            }
        }
        // The body is placed one metre below the target plus the offset: with an offset of 0, a
        // target at height 2 puts it at 1. Scripted teleports skip this shift and use their
        // position as given.
        start(doTeleport(target + Vector3(0, TeleportYOffset - 1, 0), facing, turns, true));
    }
    aimingTeleport = validTeleport = false;
    hideTeleport();
}

void PlayerTeleport::TeleportPlayer(const Vector3& destination, const Quaternion& rotation) {
    HOTFIX(void, TeleportPlayer, destination, rotation);
    // Forgets the last aimed destination, which would otherwise be told that the player has
    // arrived there.
    DestinationObject = nullptr;
    start(doTeleport(destination, rotation, true, true));
}

void PlayerTeleport::TeleportPlayerNoAuto(const Vector3& destination, const Quaternion& rotation) {
    HOTFIX(void, TeleportPlayerNoAuto, destination, rotation);
    DestinationObject = nullptr;
    start(doTeleport(destination, rotation, true, false));
}

void PlayerTeleport::TeleportPlayerToTransform(SceneObject& destination) {
    HOTFIX(void, TeleportPlayerToTransform, destination);
    TeleportPlayer(destination.position(), destination.rotation());
}

// Disables capsule and gravity while the rig is moved, and enables them again even if the move is interrupted.
struct PlayerTeleport::PhysicsPause {
    explicit PhysicsPause(PlayerTeleport& teleport) : capsule(teleport.controller), gravity(teleport.playerGravity) {
        set(false);
    }
    PhysicsPause(const PhysicsPause&) = delete;
    ~PhysicsPause() { set(true); }
    void set(bool acts) {
        // Done both when pausing and when resuming, so that a fall from before the teleport
        // doesn't continue at the new place.
        if (gravity) gravity->StopFalling();
        if (gravity) gravity->setEnabled(acts);
        if (capsule) capsule->setEnabled(acts);
    }
    Ref<CharacterCapsule> capsule;
    Ref<PlayerGravity> gravity;
};

// Uncovers the view when the teleport's routine ends, even if the rig is disabled during the teleport.
struct PlayerTeleport::FadeGuard {
    explicit FadeGuard(PlayerTeleport& teleport) : teleport(teleport) {}
    FadeGuard(const FadeGuard&) = delete;
    ~FadeGuard() {
        if (teleport) teleport->endFade();
    }
    Ref<PlayerTeleport> teleport;
};

Routine PlayerTeleport::doTeleport(const Vector3& position, const Quaternion& rotation, bool turns, bool automatic) {
    HOTFIX(ScriptedRoutine, doTeleport, position, rotation, turns, automatic);
    return moveRig(position, rotation, turns, automatic);
}

// Takes position and rotation by value, because the routine goes on after its caller has returned
// and references could then dangle.
Routine PlayerTeleport::moveRig(Vector3 position, Quaternion rotation, bool turns, bool automatic) {
    setupVariables();
    // Declared before the delay, because an aimed teleport may already have covered the view, and
    // an interruption while waiting has to uncover it.
    FadeGuard fadeGuard(*this);
    Ref<Hestan::TeleportDestination> spot = DestinationObject;
    if (TeleportDelay > 0) co_await seconds(TeleportDelay);
    DestinationObject = spot; // the player may have aimed at another one since
    // Declared after the delay, so the player still falls and collides normally while waiting.
    PhysicsPause physicsPause(*this);
    automatic ? BeforeTeleport() : BeforeTeleportNoAuto();
    SceneObject& body = controller ? controller->object() : object();
    body.setPosition(position);
    // Keeps the heading alone, so a marker tilted by a slope doesn't tilt the player.
    if (turns) body.setEulerAngles({0, eulerAngles(rotation).y, 0});
    markTeleported(object()); // including the hands and held items
    if (playerController) playerController->LastTeleportTime = world().clock.time;
    automatic ? AfterTeleport() : AfterTeleportNoAuto();
    // Holds both guards until the end of the frame, so capsule and gravity stay off for the rest
    // of the frame in which the body moves.
    co_await frameEnd();
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::TeleportControls, ThumbstickRotate, ThumbstickDown, BButton, None);
DESCRIBE(Hestan::TeleportDestination, Component) {
    FIELDS(DestinationTransform, ForcePlayerRotation);
    EVENTS(OnPlayerTeleported);
}
DESCRIBE(Hestan::InvalidTeleportArea, Component) {}
DESCRIBE(Hestan::TeleportPlayerOnEnter, Component) { field<&Self::TeleportDestination>("TeleportDestination"); }
DESCRIBE(Hestan::PlayerTeleport, Component) {
    FIELDS(TeleportLine, ValidTeleport, InvalidTeleport, HandSide, TeleportBeginTransform, TeleportBeginTransformAlt,
           TeleportDestination, DestinationObject, TeleportMarker, DirectionIndicator, MaxRange, SegmentCount,
           SimulationVelocity, SegmentScale, CollisionLayers, ValidLayers, ControlType, InitiateTeleportAction,
           AllowTeleportRotation, ForceStraightArrow, UpdateMovement, MaxSlope, TeleportYOffset, FadeScreenOnTeleport,
           TeleportFadeSpeed, TeleportDelay, FrictionMaterial, vRUISystem);
    PROPERTIES(AimingTeleport);
    EVENTS(OnBeforeTeleportFade);
    // These two events are shared ones of `PlayerMovement`, not members of this component, so a
    // listener added here isn't bound to one teleport component.
    event<&PlayerMovement::beforeTeleport>("OnBeforeTeleport");
    event<&PlayerMovement::afterTeleport>("OnAfterTeleport");
    METHODS(DoCheckTeleport, TryOrHideTeleport, EnableTeleportation, DisableTeleportation, BeforeTeleportFade,
            BeforeTeleport, BeforeTeleportNoAuto, AfterTeleport, AfterTeleportNoAuto, TeleportPlayer,
            TeleportPlayerNoAuto, TeleportPlayerToTransform, KeyDownForTeleport, KeyUpFromTeleport);
}
