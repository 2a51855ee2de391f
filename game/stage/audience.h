#pragma once

#include "engine/animation/animator.h"
#include "engine/audio/events.h"

// What the audience can do: with weights for the states that each of its people picks from.
struct AudienceBehavior {
    int id = 0; // lower ones interrupt higher ones
    std::string name;
    float time = 0; // seconds; 0: until another one comes
    std::vector<int> animationRate;
    std::string soundEvent;
    void StartBehavior();
};

class AudienceBehaviorController : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AudienceBehaviorController>> Instance; // the last one made
    static constexpr int idle = 6;                                                    // what it falls back to
    static constexpr int cheer = 5;                                                   // grows louder each time

    bool debug = false;
    std::vector<int> animationRate; // of the present behaviour
    int totalRate = 0;
    std::vector<AudienceBehavior> audienceBehaviors;
    int playing = 0; // the present one's id; 0: none
    std::vector<engine::Ref<engine::Animator>> animators;
    std::vector<std::string> stateMachine; // names of states
    int level = 1;

    void StartBehavior(int id);
    int GetBehaviour(); // a state's index, by chance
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
    double endsAt = 0; // game time, while `stopping` waits for it
};

// On a state of the audience's people: each time that it is entered, the next state is picked.
class AudienceController : public engine::StateBehaviour {
public:
    std::string m_parametersName = "RandomState";
    void onEnter(engine::Animator& animator, const engine::StateInfo& state, int layer) override;
};
