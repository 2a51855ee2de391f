#include "game/props/stethoscope.h"

#include "engine/physics/selective_queries.h"
#include "engine/physics/teleport.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/scripts/game_utility.h"

#include <cmath>

using namespace engine;
using Hestan::Grabbable;
using Hestan::Grabber;
using Hestan::HandPhysics;

// --- the head of the one-piece stethoscope

void StethoscopeHeadController::onTriggerEnter(Collider& other) {
    const std::string& tag = other.object().tag();
    if (tag == HeartTag) sound.touch(other, HeartSoundEvent);
    else if (tag == LungTag) sound.touch(other, LungSoundEvent);
    else if (tag == BellyTag) sound.touch(other, BellySoundEvent);
    else if (tag == AssTag) sound.touch(other, AssSoundEvent);
}

void StethoscopeHeadController::onFrame() { sound.listen(object()); }

void StethoscopeHeadController::AfterGrab() {
    Ref<Grabber> holder = grabbable ? grabbable->GetPrimaryGrabber() : nullptr;
    if (!isEnabled() || !holder || !stethoscopeController) return;
    GrabHand = stethoscopeController->GetHandPhysics(holder->HandSide == Hestan::ControllerHand::Right);
    if (GrabHand) handAndRope = passThrough(stethoscopeController->GetRope(), GrabHand->object());
}

void StethoscopeHeadController::AfterDrop() {
    handAndRope.end();
    GrabHand = nullptr;
}

// --- the tube

void StethoscopeController::onCreate() {
    auto hand = [&](const char* name) {
        SceneObject* found = world().find(name);
        return found ? found->get<HandPhysics>() : nullptr;
    };
    leftHand = hand("leftphysichand");
    rightHand = hand("rightphysichand");
    player = world().find("PlayerController");
    if (!leftHand || !rightHand || !player) {
        auto foundOrNull = [](bool isThere) { return isThere ? "found" : "null"; };
        logError("leftHand or rightHand or playerController is null, leftHand:{0}, rightHand:{1}, playerController:{2}",
                 foundOrNull(bool(leftHand)), foundOrNull(bool(rightHand)), foundOrNull(bool(player)));
    }
    auto* start = ropeStart ? ropeStart->get<Grabbable>() : nullptr;
    auto* end = ropeEnd ? ropeEnd->get<Grabbable>() : nullptr;
    if (start) start->LinkToRope(ropeEndRigidBody, ropeLength);
    if (end) end->LinkToRope(ropeStartRigidBody, ropeLength);
    auto rest = [](const Ref<Grabbable>& of) {
        return of ? Pose{of->object().localPosition(), of->object().localRotation()} : Pose{};
    };
    ropeStartAtRest = rest(ropeStartGrabbable);
    ropeEndAtRest = rest(ropeEndGrabbable);
    for (auto& ground : {LeftTriggerMap, RightTriggerMap})
        if (ground) ground->onTrigger.add(*this, &StethoscopeController::OnTriggerOver);
}

void StethoscopeController::onStart() {
    if (!rope || !ropeEnd) return;
    for (SceneObject* piece : rope->children())
        if (auto* joint = piece->get<Joint>()) {
            joints.push_back(*joint);
            piecesAtRest.push_back({piece->localPosition(), piece->localRotation()});
        }
    if (auto* joint = ropeEnd->get<Joint>()) joints.push_back(*joint);
}

// Moves the points between the pieces until each piece has its original length. The two ends stay fixed.
static void relax(std::vector<Vector3>& bends, float piece) {
    size_t last = bends.size() - 1;
    const Vector3 from = bends.front(), to = bends.back();
    if (distance(from, to) >= piece * float(last)) { // the tube is taut
        for (size_t i = 1; i < last; ++i) bends[i] = lerp(from, to, float(i) / float(last));
        return;
    }
    auto pull = [piece](Vector3& bend, const Vector3& towards) {
        Vector3 offset = bend - towards;
        if (!isZero(offset)) bend = towards + offset * (piece / length(offset));
    };
    for (int round = 0; round < 20; ++round) {
        for (size_t i = last; i-- > 1;) pull(bends[i], bends[i + 1]);
        for (size_t i = 1; i < last; ++i) pull(bends[i], bends[i - 1]);
        if (std::abs(distance(bends[last - 1], to) - piece) < 0.0002f) return;
    }
}

static void setAtRest(Body& body, const Vector3& place, const Quaternion& turned) {
    body.object().setPose(place, turned);
    if (body.isKinematic()) return;
    body.setVelocity(Vector3(0));
    body.setAngularVelocity(Vector3(0));
}

// Returns the first static obstacle between two points. Movable objects don't count, because the tube pushes them away.
static Hit wallBetween(const Vector3& from, const Vector3& to, const Collider* tube) {
    float far = distance(from, to);
    if (far < 0.001f) return {};
    return nearestHit(from, (to - from) / far, far, defaultLayers,
                      [&](Collider& c) { return !c.body() && !(tube && tube->ignores(c)); });
}

// Returns the offset, redirected along static obstacles that are in its way. Its length stays the same.
static Vector3 avoidWalls(const Vector3& from, Vector3 offset, const Collider* tube) {
    float far = length(offset);
    for (int tries = 0; tries < 4; ++tries) {
        // Check a little farther, so that the offset doesn't end at a wall either.
        Hit wall = wallBetween(from, from + offset * 1.1f, tube);
        if (!wall) break;
        offset -= wall.normal * (1.05f * dot(offset, wall.normal));
        if (length(offset) < 0.1f * far) offset = cross(wall.normal, std::abs(wall.normal.y) < 0.9f ? up : right);
        offset = normalized(offset) * far;
    }
    return offset;
}

// Returns the held end if the other one is free, otherwise null.
Body* StethoscopeController::onlyHeldEnd() const {
    if (!ropeStartRigidBody || !ropeEndRigidBody ||
        ropeStartRigidBody->isKinematic() == ropeEndRigidBody->isKinematic())
        return nullptr;
    return ropeStartRigidBody->isKinematic() ? ropeStartRigidBody : ropeEndRigidBody;
}

// If only one end is held, lays the tube from that end around static obstacles. Only the part behind the first obstacle
// that the tube goes through is moved, or the whole tube with `moveAll`. Returns true if anything was moved.
bool StethoscopeController::layTube(bool moveAll) {
    Body* held = onlyHeldEnd();
    if (!held) return false;
    // Joints are counted from the hand; each connects the piece before it, nearer to the hand, with the one behind it.
    bool isStartHeld = held == ropeStartRigidBody;
    size_t last = joints.size() - 1;
    auto jointAt = [&](size_t i) -> Joint& { return *joints[isStartHeld ? i : last - i]; };
    auto endBefore = [&](size_t i) { return isStartHeld ? jointAt(i).connectedAnchor() : jointAt(i).anchor(); };
    auto endBehind = [&](size_t i) { return isStartHeld ? jointAt(i).anchor() : jointAt(i).connectedAnchor(); };
    Vector3 at = held->object().toWorld(endBefore(0));
    for (size_t i = 0; i <= last; ++i) {
        Body& piece = isStartHeld ? *jointAt(i).body() : *jointAt(i).connectedBody();
        Vector3 start = endBehind(i), end = i < last ? endBefore(i + 1) : 2.0f * piece.centerOfMass() - start;
        auto* form = piece.object().get<Collider>();
        if (Vector3 there = piece.object().toWorld(end); !moveAll && !wallBetween(at, there, form)) {
            at = there;
            continue;
        }
        moveAll = true;
        Quaternion turned = piece.object().rotation();
        Vector3 offset = turned * (end - start), free = avoidWalls(at, offset, form);
        turned = fromTo(offset, free) * turned;
        setAtRest(piece, at - turned * start, turned);
        at += free;
    }
    return moveAll;
}

// Returns true for a second after the hand moved fast or through a wall, because the tube may now be in an obstacle.
bool StethoscopeController::mayBeInWall() {
    Body* held = onlyHeldEnd();
    if (!held) return false;
    constexpr float fast = 1.5f, far = 0.02f; // metres per second, metres
    Vector3 hand = held->object().position();
    bool isFast = distance(hand, previousHand) > fast * world().clock.frameTime;
    previousHand = hand;
    if (isFast || distance(hand, checkedHand) > far) {
        if (isFast || checkTimeLeft > 0 || wallBetween(checkedHand, hand, nullptr))
            checkTimeLeft = 1; // seconds; restarted while the hand keeps moving
        checkedHand = hand;
    }
    checkTimeLeft -= world().clock.frameTime;
    return checkTimeLeft > 0;
}

// Returns the displayed positions of the ends and of the points between the pieces, or none if a joint is missing. Sets
// `largestGap` to the largest distance between two neighbouring pieces in metres.
std::vector<Vector3> StethoscopeController::findBends(float& largestGap) const {
    std::vector<Vector3> bends;
    largestGap = 0;
    for (auto& joint : joints) {
        if (!joint || !joint->connectedBody()) return {};
        Vector3 before = joint->connectedBody()->object().toWorld(joint->connectedAnchor()),
                own = joint->object().toWorld(joint->anchor());
        largestGap = std::max(largestGap, distance(before, own));
        bends.push_back(joint == joints.front() ? before : own);
    }
    return bends;
}

// Moves the tube to the displayed positions of its ends, which follow the player's hand and neck in every frame, not
// only in each physics step.
void StethoscopeController::onAfterFrame() {
    std::vector<Vector3> previous = std::exchange(previousBends, {});
    if (joints.size() < 2 || joints.size() != piecesAtRest.size() + 1) return;
    if (resetting && resetting->isRunning()) return; // the whole tube is moving to its initial pose
    float largestGap;
    std::vector<Vector3> bends = findBends(largestGap);
    if (bends.empty()) return;
    // When the player teleports or snap-turns, the tube moves along at once. Otherwise it would whip after them, or
    // catch on the furniture.
    constexpr float jump = 0.15f; // metres
    if ((mayBeInWall() && layTube(false)) || (largestGap > jump && layTube(true))) bends = findBends(largestGap);
    bool hasJumped = largestGap > jump;
    float piece = distance(joints[0]->anchor(), joints[1]->connectedAnchor()),
          whole = piece * float(piecesAtRest.size());
    if (hasJumped) {
        float far = std::min(distance(bends.front(), bends.back()), whole),
              sag = std::sqrt(whole * whole - far * far) / 2;
        for (size_t i = 1; i + 1 < bends.size(); ++i) {
            float t = float(i) / float(bends.size() - 1);
            bends[i] = lerp(bends.front(), bends.back(), t) - up * (4 * t * (1 - t) * sag);
        }
    }
    auto put = [hasJumped](Body* body, const Vector3& place, const Quaternion& turned) {
        if (!hasJumped) return body->object().showAt(place, turned);
        setAtRest(*body, place, turned);
    };
    bool isGliding = false;
    if (ropeStartRigidBody && ropeEndRigidBody) {
        bool isStart = !ropeStartRigidBody->isKinematic();
        Body* free = isStart ? ropeStartRigidBody : ropeEndRigidBody;
        Vector3 &end = isStart ? bends.front() : bends.back(), &other = isStart ? bends.back() : bends.front();
        const Vector3 simulated = end;
        Quaternion turned = free->object().rotation();
        // A taut tube pulls the free end along.
        if (!free->isKinematic() && distance(end, other) > whole) end = moveTowards(other, end, whole);
        // A tube that is caught on furniture comes free all at once in the simulation. It is displayed gliding after
        // the hand instead, a little faster than a free end falls.
        if (onlyHeldEnd() && previous.size() == bends.size()) {
            constexpr float fastest = 4, fastestTurn = 1000; // metres and degrees per second
            float time = world().clock.frameTime,
                  reach = distance(isStart ? previous.back() : previous.front(), other) + fastest * time;
            for (size_t i = 0; i < bends.size(); ++i) {
                isGliding |= distance(previous[i], bends[i]) > reach;
                bends[i] = moveTowards(previous[i], bends[i], reach);
            }
            turned = rotateTowards(previousRotations[isStart ? 0 : 1], turned, fastestTurn * time);
        }
        if (end != simulated || turned != free->object().rotation()) {
            Vector3 anchor = isStart ? joints.front()->connectedAnchor() : joints.back()->anchor();
            put(free, end - turned * anchor, turned);
        }
        previousRotations = {ropeStartRigidBody->object().rotation(), ropeEndRigidBody->object().rotation()};
    }
    if (largestGap >= 0.0005f || isGliding) {
        relax(bends, piece);
        for (size_t i = 0; i < piecesAtRest.size(); ++i) {
            SceneObject& part = joints[i]->object();
            Vector3 start = joints[i]->anchor();
            Quaternion turned = part.rotation();
            turned = fromTo(turned * (joints[i + 1]->connectedAnchor() - start), bends[i + 1] - bends[i]) * turned;
            put(joints[i]->body(), bends[i] - turned * start, turned);
        }
    }
    previousBends = std::move(bends);
}

void StethoscopeController::OnTriggerOver(Collider* collider, bool enter, bool isRightHand) {
    if (!collider || collider->object().name() != "Ground") return;
    int before = TouchGroundState, side = isRightHand ? 2 : 1;
    TouchGroundState = enter ? before | side : before & ~side;
    if (!enc || (before == 3) == (TouchGroundState == 3)) return;
    enc->tell(TouchGroundState == 3 ? "add_reset_timer" : "remove_reset_timer");
}

void StethoscopeController::UseThis() {
    BeingUsed = true;
    if (stethoscopeHeadController) stethoscopeHeadController->setEnabled(true);
    letPlayerPass();
}

void StethoscopeController::UseThisEnd() {
    BeingUsed = false;
    if (stethoscopeHeadController) stethoscopeHeadController->setEnabled(false);
    letPlayerPass();
}

// While the player wears or holds the stethoscope, the tube passes through them.
void StethoscopeController::letPlayerPass() {
    bool isHeld = !startAndHand.empty() || !endAndHand.empty();
    ropeAndPlayer = BeingUsed || isHeld ? passThrough(player, rope) : IgnoredCollisions();
}

void StethoscopeController::AfterGrab(Grabbable* grabbable) {
    Ref<Grabber> holder = grabbable ? grabbable->GetPrimaryGrabber() : nullptr;
    if (!holder) return;
    bool isStart = grabbable == ropeStartGrabbable;
    auto& passing = isStart ? startAndHand : endAndHand;
    passing.clear();
    HandPhysics* hand = GetHandPhysics(holder->HandSide == Hestan::ControllerHand::Right);
    SceneObject* held = hand ? hand->GrabbableColRoot() : nullptr;
    int first = isStart ? 0 : ropeTotalSegmentCount - ropePointSegmentCount;
    for (int i = first; rope && i < first + ropePointSegmentCount; ++i)
        passing.push_back(passThrough(held, rope->childAt(i)));
    letPlayerPass();
    grabbable->TurnToRopeMainPoint();
}

void StethoscopeController::AfterRelease(Grabbable* grabbable) {
    if (!grabbable) return;
    (grabbable == ropeStartGrabbable ? startAndHand : endAndHand).clear();
    letPlayerPass();
    grabbable->TurnToRopeNormalPoint();
}

void StethoscopeController::ResetChildTransforms() {
    if (auto running = std::exchange(resetting, nullptr)) running->stop(); // also releases the ends
    resetting = start(resetEnds());
}

Routine StethoscopeController::resetEnds() {
    // Holds an end in place, and releases it even if the routine is stopped.
    struct HeldStill {
        explicit HeldStill(Ref<Body> body) : body(body), wasKinematic(body && body->isKinematic()) {
            if (body) body->setKinematic(true);
        }
        ~HeldStill() {
            if (body) body->setKinematic(wasKinematic);
        }
        Ref<Body> body;
        bool wasKinematic;
    } start(ropeStartRigidBody), end(ropeEndRigidBody);
    if (ropeStartGrabbable)
        ropeStartGrabbable->object().setLocalPose(ropeStartAtRest.position, ropeStartAtRest.rotation);
    if (ropeEndGrabbable) ropeEndGrabbable->object().setLocalPose(ropeEndAtRest.position, ropeEndAtRest.rotation);
    for (size_t i = 0; i < piecesAtRest.size(); ++i)
        if (joints[i]) joints[i]->object().setLocalPose(piecesAtRest[i].position, piecesAtRest[i].rotation);
    markTeleported(object()); // otherwise the tube would be displayed relative to the ends' last position for a frame
    co_await seconds(0.2f);
}

void RopePoint::onStart() {
    if (stethoscopeController) ropeLength = stethoscopeController->ropeLength;
    ropeWarningLength = 0.9f * ropeLength;
}

void RopePoint::onStep() {
    if (!OtherPoint || !rb || rb->isKinematic() ||
        distance(object().position(), OtherPoint->object().position()) <= ropeWarningLength)
        return;
    rb->setVelocity(Vector3(0));
    rb->setAngularVelocity(Vector3(0));
}

// --- the two-piece stethoscope

void ChestPieceController::onFrame() {
    if (EarPieces) return;
    if (SceneObject* found = world().find("stethoscope_1(Clone)")) EarPieces = found->get<EarPiecesController>();
}

void ChestPieceController::StartUse() {
    if (listenTrigger) listenTrigger->setEnabled(true);
}

void ChestPieceController::StopUse() {
    if (listenTrigger) listenTrigger->setEnabled(false);
    if (EarPieces) EarPieces->StopPlay();
}

ChestType ChestPieceController::TagToType(const std::string& tag) const {
    if (tag == HeartTag) return ChestType::Heart;
    if (tag == LungTag) return ChestType::Lung;
    if (tag == BellyTag) return ChestType::Belly;
    if (tag == AssTag) return ChestType::Ass;
    return tag == VampireTag ? ChestType::Vampire : ChestType::None;
}

void ChestPieceController::OnListenMgrTriggerEnter(Collider* collider) {
    ChestType type = collider ? TagToType(collider->object().tag()) : ChestType::None;
    if (type != ChestType::None && EarPieces) EarPieces->ChestPieceTouchNpc(collider, type);
}

void ChestPieceController::OnListenMgrTriggerExit(Collider* collider) {
    ChestType type = collider ? TagToType(collider->object().tag()) : ChestType::None;
    if (type != ChestType::None && EarPieces) EarPieces->ChestPieceLeaveNpc(collider);
}

void EarPiecesController::ChestPieceTouchNpc(Collider* collider, ChestType type) {
    if (!isEnabled() || !collider) return;
    std::string event = TypeToEvent(type);
    if (type != ChestType::Vampire || !event.empty()) return sound.touch(*collider, event);
    if (sound.isPlaying()) return;
    int64_t now = int64_t(world().realTime() * 1000);
    if (now - lastPlayTime < VampirePlayInterval) return;
    lastPlayTime = now;
    OnStethoscopeHeadTouchVampire.raise();
}

void EarPiecesController::ChestPieceLeaveNpc(Collider* collider) {
    if (collider) sound.leave(*collider);
}

std::string EarPiecesController::TypeToEvent(ChestType type) const {
    switch (type) {
    case ChestType::Heart: return HeartSoundEvent;
    case ChestType::Lung: return LungSoundEvent;
    case ChestType::Belly: return BellySoundEvent;
    case ChestType::Ass: return AssSoundEvent;
    default: return "";
    }
}

void EarPiecesController::onEnable() {
    if (enc) enc->tell("on_snap_enter");
}

void EarPiecesController::onFrame() { sound.listen(object()); }
void EarPiecesController::onDisable() {
    sound.stop();
    if (enc) enc->tell("on_snap_exit");
}

DESCRIBE(TriggerMap, Component) {
    FIELDS(rightHand);
    EVENTS(onTrigger);
}
DESCRIBE(StethoscopeHeadController, Component) {
    FIELDS(stethoscopeController, grabbable, GrabHand, HeartTag, LungTag, BellyTag, AssTag, HeartSoundEvent,
           LungSoundEvent, BellySoundEvent, AssSoundEvent);
    METHODS(AfterGrab, AfterDrop, StopPlay);
}
DESCRIBE(StethoscopeController, Component) {
    FIELDS(BeingUsed, stethoscopeHeadController, LeftTriggerMap, RightTriggerMap, TouchGroundState, enc, rope,
           ropeStart, ropeEnd, ropeStartRigidBody, ropeEndRigidBody, ropeStartGrabbable, ropeEndGrabbable, ropeLength,
           ropePointSegmentCount, ropeTotalSegmentCount);
    METHODS(UseThis, UseThisEnd, AfterGrab, AfterRelease, ResetChildTransforms, GetHandPhysics, GetRope, OnTriggerOver);
}
DESCRIBE(RopePoint, Component) { FIELDS(OtherPoint, rb, stethoscopeController, ropeLength, ropeWarningLength); }
DESCRIBE_ENUM(ChestType, None, Heart, Lung, Belly, Ass, Vampire);
DESCRIBE(EarPiecesController, Component) {
    FIELDS(enc, HeartSoundEvent, LungSoundEvent, BellySoundEvent, AssSoundEvent, VampirePlayInterval);
    EVENTS(OnStethoscopeHeadTouchVampire);
    METHODS(ChestPieceTouchNpc, ChestPieceLeaveNpc, StopPlay, ForceStopPlay, TypeToEvent);
}
DESCRIBE(ChestPieceController, Component) {
    FIELDS(HeartTag, LungTag, BellyTag, AssTag, VampireTag, EarPieces, listenTrigger);
    METHODS(StartUse, StopUse, TagToType, OnListenMgrTriggerEnter, OnListenMgrTriggerExit);
}
DESCRIBE(StethoscopeListenManager, Component) { field<&Self::ChestPiece>("ChestPiece"); }
