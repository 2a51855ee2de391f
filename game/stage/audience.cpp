/*
 * Runs the audience's behaviours one at a time. `StartBehavior` checks the priority, takes over
 * the new weights, starts the routine that ends a timed behaviour, and sets off animations and
 * sound. When the time is up, `endAfter` clears `playing` and starts the idle behaviour. Through
 * `AudienceController`, the animators' states draw from the weights held here.
 */
#include "game/stage/audience.h"

#include <numeric>

using namespace engine;

void AudienceBehavior::StartBehavior() {
    if (auto& audience = *AudienceBehaviorController::Instance) audience->StartBehavior(id);
}

void AudienceBehaviorController::onCreate() {
    Instance = this;
    animators.clear();
    for (Animator* animator : object().allInChildren<Animator>(true)) animators.push_back(animator);
}

const AudienceBehavior* AudienceBehaviorController::find(int id) const {
    for (const AudienceBehavior& behavior : audienceBehaviors)
        if (behavior.id == id) return &behavior;
    return nullptr;
}

std::string AudienceBehaviorController::GetPlayingBehaviorName() const {
    const AudienceBehavior* current = find(playing);
    return current ? current->name : "";
}

void AudienceBehaviorController::StartBehavior(int id) {
    // Equal ids pass, so a behaviour can restart itself: while 5 plays, 5 or 3 may start, but 6 is
    // refused. 0 means that nothing plays, so no behaviour should have that id.
    if (playing && playing < id) {
        if (debug) logInfo("无法打断当前表现");
        return;
    }
    const AudienceBehavior* behavior = find(id);
    if (!behavior) return; // the current behaviour continues
    if (playing) {
        stopSound();
        if (stopping) std::exchange(stopping, nullptr)->stop();
        if (debug) logInfo("开始当前表现");
    }
    animationRate = behavior->animationRate;
    // Weights and total have to change together and before the loop below, since `GetBehaviour`
    // draws with both.
    totalRate = std::accumulate(animationRate.begin(), animationRate.end(), 0);
    playing = id;
    if (behavior->time > 0) {
        endsAt = world().clock.time + behavior->time;
        stopping = start(endAfter(behavior->time, behavior->name));
    }
    // Idle leaves the animators in their current states; other behaviours draw separately for each
    // animator.
    if (id != idle)
        for (auto& animator : animators) {
            size_t state = size_t(GetBehaviour());
            if (animator && state < stateMachine.size()) animator->play(stateMachine[state]);
        }
    if (!behavior->soundEvent.empty()) startSound(*behavior);
    if (debug) logInfo("{0}start show", behavior->name);
}

// Restarts the routine that ends the current behaviour, because deactivating the object has stopped it.
void AudienceBehaviorController::onEnable() {
    if (!stopping || stopping->isRunning()) return;
    // If the end was due at 108 s and the object is enabled at 105 s, the routine waits 3 s; at
    // 110 s it waits 0 s.
    stopping = start(endAfter(std::max(0.0f, float(endsAt - world().clock.time)), GetPlayingBehaviorName()));
}

Routine AudienceBehaviorController::endAfter(float howLong, std::string name) {
    co_await seconds(howLong);
    if (debug) logInfo("{0}stop show", name);
    stopping = nullptr;
    // Must come before the call below: while 5 was still marked as playing, the higher id of the
    // idle behaviour would be refused.
    playing = 0;
    if (eventInstance && eventInstance->description().event.loop) stopSound(); // other sounds end by themselves
    StartBehavior(idle);
}

void AudienceBehaviorController::startSound(const AudienceBehavior& behavior) {
    if (eventInstance) eventInstance->release();
    eventInstance = world().part<SoundEvents>().create(behavior.soundEvent);
    const SoundEvent& event = eventInstance->description().event;
    if (event.is3D) eventInstance->place = SoundPlace::of(object());
    if (behavior.id == cheer) {
        // The first cheer gets 1, the next 2; the count also rises if the event has no such
        // parameter.
        if (event.parameters.contains("level")) eventInstance->setParameter("level", float(level));
        ++level;
    }
    eventInstance->start();
}

void AudienceBehaviorController::stopSound() {
    if (!eventInstance) return;
    eventInstance->stop(StopMode::AllowFadeOut);
    std::exchange(eventInstance, nullptr)->release();
}

int AudienceBehaviorController::GetBehaviour() {
    int drawn = totalRate > 0 ? chance().range(0, totalRate) : 0, index = 0;
    // Each step takes the weight it passes off the draw. With weights 1 and 3, a draw of 2 isn't
    // below 1, becomes 1, and is below 3, so the index is 1. A weight of 0 is passed over; without
    // weights the index stays 0.
    for (size_t i = 0; i < animationRate.size(); drawn -= animationRate[i++]) {
        if (drawn >= animationRate[i]) continue;
        index = int(i);
        break;
    }
    if (debug) logInfo("RandomState:{0}", index);
    return index;
}

void AudienceController::onEnter(Animator& animator, const StateInfo&, int) {
    auto& audience = *AudienceBehaviorController::Instance;
    animator.setInteger(m_parametersName, audience && !audience->animationRate.empty() ? audience->GetBehaviour() : 0);
}

DESCRIBE(AudienceBehavior, Record) {
    FIELDS(id, name, time, animationRate, soundEvent);
    METHODS(StartBehavior);
}
DESCRIBE(AudienceBehaviorController, Component) {
    FIELDS(Instance, debug, animationRate, totalRate, audienceBehaviors, playing, animators, stateMachine, level);
    METHODS(StartBehavior, GetBehaviour, GetPlayingBehaviorName);
}
DESCRIBE(AudienceController, StateBehaviour) { field<&Self::m_parametersName>("m_parametersName"); }
