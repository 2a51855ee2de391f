/*
 * Plays the animations of both hands, with one current executor and one queue for each hand.
 * PlayAnimation turns the name of a config into a request, which starts at once or waits in the
 * queue of its hand. Every frame, waiting requests start on idle hands, and then the current
 * executors are updated. A hand becomes idle only when updateCurrent finds that its executor has
 * ended, and this is what lets the queue advance. RememberRest and PutToRest keep the pose from
 * before an animation, while ResetToInitialState returns to the poses stored in `onStart`.
 */
#include "game/gestica/controller.h"

#include "engine/reflect/names.h"
#include "game/gestica/composite.h"
#include "game/gestica/config_manager.h"
#include "game/gestica/strikes.h"
#include "game/gestica/transform_executors.h"
#include "game/grab/grabbable.h"
#include "game/hands/hand_controller.h"

#include <algorithm>

using namespace engine;

namespace Gestica {

// An enum variable can hold a number that isn't one of its enumerators, for example one read from
// an asset. Methods that take a side from outside use this test before they pick a hand.
static bool isHand(HandSide side) { return side == HandSide::Left || side == HandSide::Right; }

void FirstPersonAnimationController::onCreate() {
    // A camera that is already assigned is kept. Otherwise the main camera is used, and if there
    // is none, the first one in the world.
    if (!FirstPersonCamera) FirstPersonCamera = Camera::main();
    if (!FirstPersonCamera) FirstPersonCamera = world().first<Camera>();
    // Goes through the named values instead of counting up from 0, because the enumeration has a
    // gap: Composite is 9 and Custom1 is 100. Each hand gets its own executor for a type, so both
    // hands can play the same type at once.
    for (auto& [name, value] : enumerationOf(typeid(Type))->values) // scripts may play animations before `onStart`
        for (HandSide side : {HandSide::Left, HandSide::Right})
            if (Executor made = CreateExecutorByType(Type(value), side)) {
                made->HandSideValue = side;
                of(side).executors[Type(value)] = made;
            }
}

void FirstPersonAnimationController::onStart() {
    // hands[0] is the left hand and hands[1] the right one, so `hand == hands` is true for the
    // left. A hand without an object keeps its default pose.
    for (Hand* hand : {&hands[1], &hands[0]})
        if (Transform* object = hand == hands ? LeftHand : RightHand) hand->atStart = LocalPose::of(*object);
    logInfo(
        "[FirstPersonAnimationController] Initial Right Hand Position: {0}, Rotation: {1}, Initial Left Hand Position: {2}, Rotation: {3}",
        hands[1].atStart.position, hands[1].atStart.rotation, hands[0].atStart.position, hands[0].atStart.rotation);
    if (ArmsRoot) armsAtStart = LocalPose::of(*ArmsRoot);
}

// Types without a case, such as Swing, Throw and Custom1, share the generic executor, so they can
// be played without any code of their own. The side isn't used here; `onCreate` stores it in the
// executor afterwards.
FirstPersonAnimationController::Executor FirstPersonAnimationController::CreateExecutorByType(Type type, HandSide) {
    switch (type) {
    case Type::Punch: return make<PunchAnimationExecutor>(*this);
    case Type::Stab: return make<StabAnimationExecutor>(*this);
    case Type::Hammer: return make<HammerAnimationExecutor>(*this);
    case Type::AnimationClip: return make<AnimationClipAnimationExecutor>(*this);
    case Type::Composite: return make<CompositeAnimationExecutor>(*this);
    default: return make<GenericTransformAnimationExecutor>(*this);
    }
}

// --- playing

FirstPersonAnimationConfig* FirstPersonAnimationController::GetAnimationConfigByName(const std::string& name) const {
    // Without a manager in this world, each name counts as unknown: GetAnimationDuration returns 0
    // and PlayAnimation logs an error.
    auto manager = FirstPersonAnimationConfigManager::Instance.get();
    return manager ? manager->GetConfigByName(name) : nullptr;
}

float FirstPersonAnimationController::GetAnimationDuration(const std::string& name) const {
    auto* config = GetAnimationConfigByName(name);
    return config ? config->DefaultDuration : 0;
}

// Starts the animation or puts it into the queue of its hand. The callback is attached to the
// request and not to the config, so it belongs to this one call and waits in the queue with it.
void FirstPersonAnimationController::PlayAnimation(const std::string& name, float intensity, float duration,
                                                   std::function<void()> onComplete, float restoreDelay) {
    if (!EnableProceduralAnimation) return logWarning("Procedural Animation is disabled.");
    Keep<FirstPersonAnimationConfig> config = GetAnimationConfigByName(name);
    if (!config) return logError("No animation config found for: {0}", name);
    auto request = make<FirstPersonAnimationRequest>();
    request->Type = config->AnimationType;
    request->Intensity = GlobalAnimationIntensity * intensity;
    // Zero and negative durations mean the duration of the config: with -1, the default for
    // scripts, and a DefaultDuration of 0.5 the request lasts 0.5 seconds.
    request->Duration = duration > 0 ? duration : config->DefaultDuration;
    request->Config = config;
    request->RestoreDelay = restoreDelay;
    request->Name = config->name;
    if (onComplete) request->OnCompleteEvent.add(std::move(onComplete));
    if (!isHand(config->Hand)) return;
    Hand& hand = of(config->Hand);
    // Only a config that can't interrupt has to wait, and only while its hand is busy. One that
    // can interrupt overtakes the queue but doesn't clear it, so the waiting requests follow after
    // it.
    if (!config->CanInterrupt && hand.state != FirstPersonAnimationState::Idle) hand.queue.push_back(request);
    else ExecuteAnimation(config->AnimationType, request, config->Hand);
}

void FirstPersonAnimationController::ExecuteAnimation(Request request) {
    if (request && request->Config) ExecuteAnimation(request->Type, request, request->Config->Hand);
}

// Makes the executor for this type the current one of the hand. Without an executor or a request
// it returns before it changes anything, so a running animation goes on. The previous executor is
// stopped as well as the current one, since a stab still gets updates from updateCurrent after it
// has ended.
void FirstPersonAnimationController::ExecuteAnimation(Type type, Request request, HandSide side) {
    Executor next = GetExecutor(type, side);
    if (!next || !request) return;
    Hand& hand = of(side);
    // Earlier animations end first, so that this one starts from the rest pose.
    for (const Executor& earlier : {hand.current, hand.previous})
        if (earlier) earlier->Stop();
    // If `Execute` ends at once, the hand still counts as busy until the next updateCurrent sets
    // it to idle.
    hand.state = FirstPersonAnimationState::Playing;
    hand.current = next;
    hand.config = request->Config;
    // Set for every run, even when it is 0, so that a delay meant for an earlier run of the same
    // executor doesn't carry over.
    next->SetRestoreDelaySingleUse(request->RestoreDelay);
    next->Execute(request);
}

void FirstPersonAnimationController::onFrame() {
    // While animations are disabled, nothing is updated and no queue advances; only the time spent
    // this way is added up.
    if (!EnableProceduralAnimation) return void(idleTime += world().clock.frameTime);
    for (Hand& hand : hands) {
        if (hand.state != FirstPersonAnimationState::Idle || hand.queue.empty()) continue;
        // Taken off the queue before it runs, so a request whose executor has been removed is
        // dropped and can't block those behind it.
        Request next = hand.queue.front();
        hand.queue.pop_front();
        ExecuteAnimation(next);
    }
    // Runs after the queues, so a request started above gets its first update in the same frame.
    // If an animation ends during the update of frame 10, its hand becomes idle in frame 11 and
    // the next request starts in frame 12.
    for (Hand& hand : hands) updateCurrent(hand);
}

// Handles three cases: a playing or paused executor is updated; one that has ended becomes the
// previous executor and the hand turns idle; and on an idle hand, a previous stab goes on getting
// InitialUpdate each frame.
void FirstPersonAnimationController::updateCurrent(Hand& hand) {
    Executor current = hand.current;
    if (current && (current->IsPlaying() || current->IsPaused())) {
        current->Update();
    } else if (hand.state != FirstPersonAnimationState::Idle) {
        hand.state = FirstPersonAnimationState::Idle;
        hand.previous = current;
        hand.current = nullptr;
    } else if (auto* stab = dynamic_cast<StabAnimationExecutor*>(hand.previous.get()); stab && !current) {
        stab->InitialUpdate();
    }
}

// Works for stabs only; configs of other types are ignored. The executor can be the current or the
// previous one, because a stab can be sent back after it has ended. If another type has taken its
// place, nothing happens.
void FirstPersonAnimationController::RestoreToInitial(const std::string& name) {
    auto* config = GetAnimationConfigByName(name);
    if (!config) return logError("No animation config found for: {0}", name);
    if (config->AnimationType != Type::Stab || !isHand(config->Hand)) return;
    Hand& hand = of(config->Hand);
    if (auto* stab = dynamic_cast<StabAnimationExecutor*>((hand.current ? hand.current : hand.previous).get()))
        stab->StartRestoreHandToInitial();
}

void FirstPersonAnimationController::SetRestoreDelaySingleUse(float delay, HandSide side) {
    if (isHand(side) && of(side).current) of(side).current->SetRestoreDelaySingleUse(delay);
}
void FirstPersonAnimationController::PausePlay(HandSide side) {
    if (isHand(side) && of(side).current) of(side).current->Pause();
}
void FirstPersonAnimationController::ResumePlay(HandSide side) {
    if (isHand(side) && of(side).current) of(side).current->Resume();
}

// --- stopping

void FirstPersonAnimationController::StopAllAnimations() {
    for (Hand& hand : hands) {
        for (auto& [type, executor] : hand.executors) executor->Stop();
        hand.queue.clear();
        hand.current = nullptr;
        hand.state = FirstPersonAnimationState::Idle;
    }
}

// A composite is treated separately, because stopping it first ends only the parts that are active
// at the moment.
bool FirstPersonAnimationController::StopCurrentAnimation(IFirstPersonAnimationExecutor* executor, bool forceComplete) {
    if (auto* composite = dynamic_cast<CompositeAnimationExecutor*>(executor))
        return StopCurrentSubAnimation(composite, forceComplete);
    return StopSingleAnimation(executor, forceComplete);
}

// Returns false if nothing was playing. ForceComplete exists only in the common base class, so an
// executor that doesn't derive from it is stopped the plain way even if forceComplete is true.
bool FirstPersonAnimationController::StopSingleAnimation(IFirstPersonAnimationExecutor* executor, bool forceComplete) {
    if (!executor || !executor->IsPlaying()) return false;
    auto* base = dynamic_cast<FirstPersonAnimationExecutorBase*>(executor);
    if (forceComplete && base) {
        base->ForceComplete();
    } else {
        executor->Stop();
        logInfo("[StopCurrentAnimation] 停止动画: {0}", nameOf(executor->AnimationType()));
    }
    return true;
}

// Ends the active parts and lets the composite go on with the rest: if a punch and a stab are
// active and a hammer blow comes later, the first two end and the blow still plays. The whole
// composite ends only if no part is active or none could be stopped.
bool FirstPersonAnimationController::StopCurrentSubAnimation(CompositeAnimationExecutor* composite,
                                                             bool forceComplete) {
    if (!composite) return false;
    if (composite->GetActiveSubAnimationCount() == 0) return StopSingleAnimation(composite, forceComplete);
    bool any = false;
    for (Type type : composite->GetActiveSubAnimationTypes()) {
        if (!composite->IsSubAnimationPlaying(type) || !composite->StopSubAnimation(type, forceComplete)) continue;
        logInfo("[StopCurrentAnimation] 成功停止组合动画中的子动画: {0}", nameOf(type));
        any = true;
    }
    if (any) {
        logInfo("[StopCurrentAnimation] 组合动画将继续执行剩余的子动画");
        return true;
    }
    logInfo("[StopCurrentAnimation] 没有活跃的子动画，结束整个组合动画");
    return StopSingleAnimation(composite, forceComplete);
}

// Ends the animation through the forceComplete path, and only if its executor asks to stop on
// hits. For a composite, this ends the active parts first.
void FirstPersonAnimationController::OnHitCollider(HandSide side) {
    Executor current = of(side).current;
    if (current && current->IsPlaying() && current->ShouldStopOnHit()) StopCurrentAnimation(current, true);
}

void FirstPersonAnimationController::ResetToInitialState() {
    // Comes before the poses are set, so that they replace whatever stopping does to the hands.
    StopAllAnimations();
    auto put = [](Transform* object, const LocalPose& pose) {
        if (object) object->setLocalPose(pose.position, pose.rotation);
    };
    put(RightHand, hands[1].atStart);
    put(LeftHand, hands[0].atStart);
    put(ArmsRoot, armsAtStart);
}

// Shows one moment of an animation through the same executor that plays it, but leaves the current
// executor, state and queue of the hand as they are. It doesn't check EnableProceduralAnimation,
// so it also works while animations are disabled.
void FirstPersonAnimationController::PreviewAnimationAtProgress(const std::string& name, float progress,
                                                                float intensity) {
    Keep<FirstPersonAnimationConfig> config = GetAnimationConfigByName(name);
    if (!config) return logWarning("No animation config found for: {0}", name);
    IFirstPersonAnimationExecutor* executor =
        GetExecutor(config->AnimationType, config->Hand == HandSide::Left ? HandSide::Left : HandSide::Right);
    if (!executor) return logWarning("No animation executor found for: {0}", name);
    auto request = make<FirstPersonAnimationRequest>();
    request->Config = config;
    request->Type = config->AnimationType;
    request->Intensity = GlobalAnimationIntensity * intensity;
    request->Duration = config->DefaultDuration;
    executor->PreviewAtProgress(request, progress);
}

// --- state of each hand

FirstPersonAnimationType FirstPersonAnimationController::GetCurrentAnimationType(HandSide side) const {
    // An animation that has ended is still reported here until updateCurrent clears it;
    // IsAnyAnimationPlaying asks the executor itself.
    return of(side).current ? of(side).current->AnimationType() : Type::None;
}
float FirstPersonAnimationController::GetCurrentAnimationProgress(HandSide side) const {
    return of(side).current ? of(side).current->Progress() : 0;
}
bool FirstPersonAnimationController::IsAnyAnimationPlaying(HandSide side) const {
    return of(side).current && of(side).current->IsPlaying();
}
bool FirstPersonAnimationController::IsCompositeAnimationPlaying(HandSide side) const {
    return IsAnyAnimationPlaying(side) && dynamic_cast<CompositeAnimationExecutor*>(of(side).current.get());
}

IFirstPersonAnimationExecutor* FirstPersonAnimationController::GetExecutor(Type type, HandSide side) const {
    if (!isHand(side)) return nullptr;
    auto found = of(side).executors.find(type);
    return found == of(side).executors.end() ? nullptr : found->second.get();
}

// Replaces the executor that the hand has for this type. HandSideValue must be set before the
// call, since it decides which hand gets the executor.
void FirstPersonAnimationController::AddCustomExecutor(Type type, Executor executor) {
    if (!executor) return;
    if (!isHand(executor->HandSideValue))
        return logWarning("Executor for {0} must specify a valid HandSide.", nameOf(type));
    of(executor->HandSideValue).executors[type] = executor;
}

// True if there was an executor. From then on, requests of this type do nothing on this hand until
// another executor is added.
bool FirstPersonAnimationController::RemoveExecutor(Type type, HandSide side) {
    return isHand(side) && of(side).executors.erase(type);
}

// True while an animation moves the hand. This can also be a composite of the other hand.
bool FirstPersonAnimationController::isMoved(HandSide side) const {
    return std::any_of(std::begin(hands), std::end(hands), [side](const Hand& hand) {
        // Executors that don't derive from the base class can't tell which hands they move, so
        // they don't count.
        auto* playing = dynamic_cast<FirstPersonAnimationExecutorBase*>(hand.current.get());
        if (!playing || !(playing->IsPlaying() || playing->IsPaused())) return false;
        auto moved = playing->MovedHands();
        return std::find(moved.begin(), moved.end(), side) != moved.end();
    });
}

// Stores the pose to return to, before an animation moves the hand. A pose is stored for a new
// hand object, or on refresh if the hand isn't displaced; otherwise a pose from the middle of an
// animation would become the rest pose.
void FirstPersonAnimationController::RememberRest(HandSide side, bool refresh) {
    Hand& hand = of(side);
    Transform* object = HandOf(side);
    // Both hands share the arms, so their pose is stored only while neither hand is displaced.
    // This must come before isDisplaced is set below, or it would never be stored.
    if (ArmsRoot && !hands[0].isDisplaced && !hands[1].isDisplaced) armsAtRest = LocalPose::of(*ArmsRoot);
    if (object && (hand.restOwner != object || (refresh && !hand.isDisplaced))) {
        hand.rest = LocalPose::of(*object);
        hand.restOwner = object;
    }
    hand.isDisplaced = true;
}

void FirstPersonAnimationController::PutToRest(HandSide side) {
    Hand& hand = of(side);
    Transform* object = HandOf(side);
    if (!object || hand.restOwner != object) return; // no animation has moved the hand
    hand.rest.applyTo(*object);
    // The arms go back only if this hand was displaced, so a repeated call doesn't pull them away
    // from an animation of the other hand.
    if (ArmsRoot && hand.isDisplaced) armsAtRest.applyTo(*ArmsRoot);
    hand.isDisplaced = isMoved(side); // otherwise the next animation would store the pose of another one as rest pose
}

}

using namespace Gestica;
// Gives scripts a PlayAnimation whose arguments after the name are optional; their defaults are at
// its registration below.
static void playAnimation(FirstPersonAnimationController& controller, const std::string& name, float intensity,
                          float duration, Callback<void()> onComplete, float restoreDelay) {
    controller.PlayAnimation(name, intensity, duration, std::move(onComplete), restoreDelay);
}

DESCRIBE(Gestica::FirstPersonAnimationController, Hestan::HandAnimations) {
    field<&Self::GlobalAnimationIntensity>("m_GlobalAnimationIntensity");
    field<&Self::EnableProceduralAnimation>("m_EnableProceduralAnimation");
    field<&Self::RightHand>("m_RightHand");
    field<&Self::LeftHand>("m_LeftHand");
    field<&Self::ArmsRoot>("m_ArmsRoot");
    field<&Self::Target>("m_Target");
    field<&Self::LeftWidePose>("m_LeftWidePose");
    field<&Self::RightWidePose>("m_RightWidePose");
    FIELDS(visualizeDebug);
    field<&Self::RightHandController>("m_RightHandController");
    field<&Self::LeftHandController>("m_LeftHandController");
    field<&Self::FirstPersonCamera>("m_FirstPersonCamera");
    extension<playAnimation>("PlayAnimation").defaults(1.0f, -1.0f, nullptr, 0.0f);
    METHODS(GetAnimationDuration, RestoreToInitial, SetRestoreDelaySingleUse, PausePlay, ResumePlay, StopAllAnimations,
            GetCurrentAnimationType, GetCurrentAnimationProgress, IsAnyAnimationPlaying, IsCompositeAnimationPlaying,
            CurrentState, CurrentConfig, ResetToInitialState);
    method<&Self::PreviewAnimationAtProgress>("PreviewAnimationAtProgress").defaults(1.0f);
    METHODS(StopPreview);
    // OnHitCollider is overloaded, so the argument type has to select which function is
    // registered; scripts can call both under one name.
    method<Args<HandSide>::of(&Self::OnHitCollider)>("OnHitCollider");
    method<Args<bool>::of(&Self::OnHitCollider)>("OnHitCollider");
}
