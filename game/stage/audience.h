#pragma once

#include "engine/animation/animator.h"
#include "engine/audio/events.h"

// A behaviour of the audience, with the weights by which each spectator picks an animation state.
struct AudienceBehavior {
    int id = 0; // a behaviour with a lower id interrupts one with a higher id
    std::string name;
    float time = 0; // seconds; 0: until another behaviour starts
    std::vector<int> animationRate;
    std::string soundEvent;
    void StartBehavior();
};

class AudienceBehaviorController : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AudienceBehaviorController>> Instance; // the last one created
    static constexpr int idle = 6;  // the behaviour that follows all others
    static constexpr int cheer = 5; // grows louder each time

    bool debug = false;
    std::vector<int> animationRate; // weights of the current behaviour
    int totalRate = 0;
    std::vector<AudienceBehavior> audienceBehaviors;
    int playing = 0; // id of the current behaviour, or 0
    std::vector<engine::Ref<engine::Animator>> animators;
    std::vector<std::string> stateMachine; // names of states
    int level = 1;

    void StartBehavior(int id);
    int GetBehaviour(); // returns the index of a random state
    std::string GetPlayingBehaviorName() const;

    void onCreate() override;
    void onStart() override { StartBehavior(idle); }
    void onEnable() override;
    void onDestroy() override { stopSound(); }

private:
    const AudienceBehavior* find(int id) const;
    engine::Routine endAfter(float seconds, std::string name);
    void startSound(const AudienceBehavior& behavior);
    void stopSound();

    engine::Keep<engine::SoundInstance> eventInstance;
    engine::RoutineHandle stopping;
    double endsAt = 0; // game time at which `stopping` ends the behaviour
};

// For a state of the spectators' animators: picks the next state each time it is entered.
class AudienceController : public engine::StateBehaviour {
public:
    std::string m_parametersName = "RandomState";
    void onEnter(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
};
