/*
 * Contains two ways in which tweezers move things. For an object that comes out, `PullItem` stores
 * the hand's position, `onFrame` waits until the hand has moved far enough, `onAfterFrame` keeps
 * the tweezers on the object meanwhile, and `comeOut` hands it to the clamp grabber and reports
 * through `OnPullOut`. A `Clampable` is instead dragged by a force in each physics step until the
 * tweezers are released. Callbacks and scripts may destroy the component, so `isAlive` is checked
 * after several of them.
 */
#include "game/props/tweezer_pullable.h"

#include "game/base/call_if_set.h"
#include "game/patient/whole_patient.h"
#include "game/player/player_controller.h"
#include "game/props/tweezers.h"
#include "game/scripts/game_utility.h"

using namespace engine;
using Hestan::ControllerHand;
using Hestan::Grabbable;
using Hestan::Grabber;

void TweezerPullableController::onStart() {
    if (!_grabbable) _grabbable = object().get<Grabbable>();
    patient = patientRoot(object());
    // The routine waits for a frame, so the hands are still unknown when `OnInitCallback` runs.
    start(findHands());
    OnInitCallback();
}

Routine TweezerPullableController::findHands() {
    co_await nextFrame();
    auto* player =
        Hestan::HestanPlayerController::GetPlayerController(*Hestan::HestanPlayerController::PlayerCount - 1);
    // Without a player the hands stay null, and the next `PullItem` starts the search again.
    if (!player) co_return;
    auto take = [](auto& hand, Ref<SceneObject>& body, Ref<SceneObject>& model) {
        if (!hand) return;
        body = hand->object();
        model = hand->HandModelOffset;
    };
    take(player->leftHandPhysics, leftPhysicalHand, leftModelHand);
    take(player->rightHandPhysics, rightPhysicalHand, rightModelHand);
}

void TweezerPullableController::passThroughPatient(bool passes) {
    if (patient) GameUtility::IgnoreCollision(object(), patient, passes);
}

Vector3 TweezerPullableController::handPosition() const {
    Grabber* clamp = _tweezersController ? _tweezersController->ClampGrabber() : nullptr;
    SceneObject* hand = clamp && clamp->HandSide == ControllerHand::Left ? leftPhysicalHand : rightPhysicalHand;
    return hand ? hand->position() : Vector3(0);
}

// --- the pull

void TweezerPullableController::PullItem(TweezersController* tweezers) {
    if (_isPulling || !tweezers || !tweezers->ClampGrabber()) return;
    // This call only restarts the search. The pull does not begin later by itself, so the caller
    // has to try again.
    if (!leftPhysicalHand || !rightPhysicalHand) {
        logWarning("Physical hands not initialized yet. Cannot pull item. Trying init again...");
        start(findHands());
        return;
    }
    _tweezersController = tweezers;
    _isPulling = true;
    tweezers->KeepMouseOpen = true;
    if (_grabbable && _grabbable->object().inChildren<Collider>(true)) tweezers->AdjustClampValueByCollider(nullptr);
    // `_isPulling` must be set before this, because the loop in `vibrate` ends as soon as it is
    // false.
    start(vibrate());
    isLocked = false;
    // Needs `_tweezersController`, which tells `handPosition` whether the left or the right hand
    // pulls.
    startOfPull = handPosition();
}

Routine TweezerPullableController::vibrate() {
    while (_isPulling && _tweezersController) {
        if (Grabber* clamp = _tweezersController->ClampGrabber())
            Hestan::InputBridge::Instance().VibrateController(0.2f, 0.2f, 0.1f, clamp->HandSide);
        co_await seconds(0.1f);
    }
}

void TweezerPullableController::onFrame() {
    bool isPaused = world().clock.frameTime <= 0; // the hand moves even then
    if (!_isPulling || isPaused) return;
    // If the tweezers were destroyed, the pull ends without callbacks and the object stays in
    // place.
    if (!_tweezersController) return void(_isPulling = false);
    callIfSet(LuaOnPulling, LuaObject);
    constexpr float slack = 0.025f; // metres that the hand can move before the object comes out
    // The script called above may have ended the pull or destroyed the object, so both are tested
    // again. A hand that has moved 0.03 m pulls the object out.
    if (isAlive() && _isPulling && distance(handPosition(), startOfPull) > slack) comeOut();
}

// The tweezers stay on the object, however the hand and the patient move.
void TweezerPullableController::onAfterFrame() {
    if (!_isPulling || !_tweezersController) return;
    if (!std::exchange(isLocked, true)) lock(); // the patient's displayed pose is known only now
    _tweezersController->object().setPose(object().pose() * lockedTweezers);
    if (Grabber* clamp = _tweezersController->ClampGrabber()) clamp->object().setPose(object().pose() * lockedClamp);
}

// Shifts tweezers and clamp by the same offset, so that the clamp sits exactly on the object, and
// stores both poses relative to it. With the clamp at x = 1.00, the object at 1.02 and the
// tweezers at 0.90, the clamp goes to 1.02 and the tweezers to 0.92. Rotations are kept.
void TweezerPullableController::lock() {
    SceneObject& tool = _tweezersController->object();
    Pose clamp =
        _tweezersController->ClampGrabber() ? _tweezersController->ClampGrabber()->object().pose() : tool.pose();
    Vector3 offset = object().position() - clamp.position;
    Pose item = object().pose().inverse();
    lockedTweezers = item * Pose{tool.position() + offset, tool.rotation()};
    lockedClamp = item * Pose{clamp.position + offset, clamp.rotation};
}

void TweezerPullableController::comeOut() {
    _isPulling = false;
    Ref<Grabber> clamp = _tweezersController ? _tweezersController->ClampGrabber() : nullptr;
    if (clamp && _grabbable) clamp->GrabGrabbable(_grabbable, false, nullptr);
    if (!isAlive()) return;
    if (clamp) object().setPose(clamp->object().pose());
    // Must follow `setPose`, which would overwrite the offset.
    object().setLocalEulerAngles(object().localEulerAngles() + _clampAngleOffset);
    OnPullOut(false);
}

void TweezerPullableController::endPull() {
    _isPulling = false;
    // Taking the pointer out first makes a second call, such as the one from `onDisable`, do
    // nothing more.
    auto tweezers = std::exchange(_tweezersController, nullptr);
    if (!tweezers) return;
    tweezers->KeepMouseOpen = false;
    tweezers->letArmsClose();
}

void TweezerPullableController::OnPullOut(bool isHit) {
    // Has to come before `endPull`, which clears `_tweezersController`.
    if (_tweezersController) _tweezersController->IsRaycasterClamping = false;
    endPull();
    RestoreCollisions();
    // Set before the callbacks, so that they already see the object as pulled out.
    _isPulledOut = true;
    callIfSet(LuaPullOutCallback, LuaObject, isHit);
    if (isAlive()) OnPullOutCallback();
}

void TweezerPullableController::ReleasePull() { endPull(); }
void TweezerPullableController::ForcePullOut(TweezersController* tweezers) {
    // There was no `PullItem`, so the tweezers are stored here: `comeOut` takes the clamp grabber
    // from them and `endPull` lets them close.
    _tweezersController = tweezers;
    comeOut();
}

void TweezerPullableController::ForceDrop(bool isHit) {
    _isPulling = false;
    object().setParent(nullptr);
    OnFroceDropCallback();
    if (isAlive()) OnPullOut(isHit);
}

// --- clamped and dragged

void Clampable::ClampItem(TweezersController* tweezers) {
    ClampedByGrabbable = tweezers ? tweezers->selfGrabbable.get() : nullptr;
    Grabber* hand = ClampedByGrabbable ? ClampedByGrabbable->GetPrimaryGrabber() : nullptr;
    if (!hand) return;
    // Set before `GetMoveRef`, which makes these tweezers the parent of `MoveRef`.
    ClampedBy = tweezers;
    GetMoveRef(hand);
    localClampReferenceRotation = inverse(MoveRef->rotation()) * tweezers->object().rotation();
    AfterClamp.raise();
}

SceneObject* Clampable::GetMoveRef(Grabber* grabber) {
    auto place = [this](Ref<SceneObject>& ref, const char* name, SceneObject* parent) {
        if (!ref) ref = world().create(name);
        ref->setPose(object().pose());
        ref->setParent(parent);
    };
    place(JudgeRef, "ClampJudgeReference", grabber ? &grabber->object() : nullptr);
    place(MoveRef, "ClampMoveReference", ClampedBy ? &ClampedBy->object() : nullptr);
    return MoveRef;
}

void Clampable::onStep() {
    // Runs before the release below, so the blow follows one physics step after the release.
    if (hitsInNextStep) HitNpc();
    bool isHeld = ClampedByGrabbable && ClampedByGrabbable->BeingHeld;
    if (ClampedBy && !isHeld) ReleaseItem(); // the tweezers were released or destroyed
    else if (ClampedBy && JudgeRef && OtherPoint) pull();
}

void Clampable::pull() {
    float reach = MaxDistance + BreakDistance;
    if (distance(object().position(), OtherPoint->position()) >= reach) return;
    if (!rb) return object().setPosition(moveTowards(object().position(), JudgeRef->position(), reach));
    // The pull is as stiff as possible without oscillating, and no stronger than a hand.
    constexpr float strongest = 100; // newtons
    // With 1 kg and a step of 0.02 s, the multiplier would give 100000 N/m, so the limit of 0.25 *
    // 1 / 0.0004 = 625 N/m applies. The damping is then 2 * sqrt(625) = 50, the critical value. A
    // gap of 0.2 m at rest asks for 125 N and is cut to 100 N.
    float step = world().clock.step, stiffness = std::min(ForceMultiplier * step, 0.25f * rb->mass() / (step * step));
    Vector3 force = (JudgeRef->position() - OtherPoint->position()) * stiffness -
                    rb->velocity() * (2 * std::sqrt(stiffness * rb->mass()));
    if (float size = length(force); size > strongest) force *= strongest / size;
    rb->addForce(force);
}

void Clampable::onAfterFrame() {
    if (!ClampedBy || !JudgeRef || !MoveRef) return;
    SceneObject& tool = ClampedBy->object();
    // The rotation comes first, because it also moves `MoveRef`, a child of the tweezers. The next
    // line then shifts them until `MoveRef` lies on the part.
    tool.setRotation(JudgeRef->rotation() * localClampReferenceRotation);
    tool.setPosition(object().position() + (tool.position() - MoveRef->position()));
}

void Clampable::ReleaseItem() {
    ClampedBy = nullptr;
    if (auto tool = std::exchange(ClampedByGrabbable, nullptr)) tool->updateGrabbable = true;
    hitsInNextStep = true;
    AfterRelease.raise();
}

void Clampable::HitNpc() {
    hitsInNextStep = false;
    if (headRigidGrab && OtherPoint) headRigidGrab->DoHit(hitUnPin, object().position() - OtherPoint->position());
}

void Clampable::onDestroy() {
    if (ClampedByGrabbable) ClampedByGrabbable->updateGrabbable = true;
    // The references hang under the hand and the tweezers, so they would outlive the part.
    for (auto* ref : {&JudgeRef, &MoveRef})
        if (*ref) (*ref)->destroy();
}

DESCRIBE(TweezerPullableController, Component) {
    FIELDS(_vibrateFrequency, _vibrateAmplitude, LuaObject, LuaPullOutCallback, LuaOnPulling);
    EVENTS(OnFroceDropCallback, OnInitCallback, OnPullOutCallback);
    FIELDS(_attachPoint, _grabbable, _clampAngleOffset);
    field<&Self::_isPulling>("IsPulling").isStored = false;
    field<&Self::_isPulledOut>("IsPulledOut").isStored = false;
    PROPERTIES(AttachPoint);
    METHODS(PullItem, ReleasePull, ForcePullOut, ForceDrop, IgnoreCollisions, RestoreCollisions);
}
DESCRIBE(Clampable, Component) {
    field<&Self::ClampedBy>("ClampedBy").isStored = false;
    field<&Self::ClampedByGrabbable>("ClampedByGrabbable").isStored = false;
    field<&Self::JudgeRef>("JudgeRef").isStored = false;
    field<&Self::MoveRef>("MoveRef").isStored = false;
    FIELDS(ForceMultiplier, OtherPoint, MaxDistance, BreakDistance, headRigidGrab, hitUnPin);
    EVENTS(AfterClamp, AfterRelease);
    PROPERTIES(BeingClamped);
    METHODS(ClampItem, ReleaseItem, GetMoveRef, HitNpc, CutOff);
}
