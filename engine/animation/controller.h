#pragma once

#include "engine/animation/clip.h"
#include "engine/reflect/json_name.h"

namespace engine {

class Animator;
struct StateInfo;

enum class ParameterKind { Float, Int, Bool, Trigger };
struct AnimatorParameter {
    std::string name;
    ParameterKind kind = ParameterKind::Float;
    float value = 0; // at first; 1 is true
};

enum class Is { True, False, Greater, Less, Equals, NotEqual };
struct AnimatorCondition {
    std::string parameter;
    Is is = Is::True; // a trigger is true while it is set
    float value = 0;
};
struct AnimatorTransition {
    std::string to;
    std::vector<AnimatorCondition> conditions; // all of them
    float exitTime = -1;    // in lengths of the state, from when on it may be left; below 0: at any time
    float duration = 0.25f; // seconds of cross-fade
    float offset = 0;       // where the next state starts, in its lengths
};

struct BlendClip {
    Keep<Clip> clip;
    float at = 0; // the parameter's value at which this clip plays alone
};
// Something that is told when its state is entered, played and left. Made by type name, one for each animator.
class StateBehaviour : public Counted {
public:
    virtual void onEnter(Animator&, const StateInfo&, int) {} // player, state, layer
    virtual void onUpdate(Animator&, const StateInfo&, int) {}
    virtual void onExit(Animator&, const StateInfo&, int) {}
};
struct BehaviourData {
    const Class* type = nullptr;
    std::shared_ptr<const Json> fields;
    Keep<StateBehaviour> make() const;
};

struct AnimatorState {
    std::string name;
    Keep<Clip> clip;
    std::string blendBy; // a float parameter that mixes the clips of `blend`
    std::vector<BlendClip> blend;
    float speed = 1;
    std::string speedParameter; // multiplies `speed`
    std::vector<AnimatorTransition> transitions;
    std::vector<BehaviourData> behaviours;
};
struct AnimatorLayer {
    std::string name = "Base Layer";
    float weight = 1;              // the first layer always counts fully
    std::vector<std::string> mask; // paths or names of bones; only they and what is below them move. Empty: all
    std::string start;             // the first state when empty
    std::vector<AnimatorState> states;
    std::vector<AnimatorTransition> fromAny;

    int find(std::string_view state) const; // by name, or by "Layer.Name"; -1
};

// The state machine of an animator, as content has it.
class AnimatorController : public Asset {
public:
    std::vector<AnimatorParameter> parameters;
    std::vector<AnimatorLayer> layers;

    static Keep<AnimatorController> parse(std::string_view json, const std::string& name);
    virtual const AnimatorController& machine() const { return *this; } // whose states play
    virtual Clip* clipFor(Clip* base) const { return base; }
    std::vector<Keep<Clip>> clips() const; // each once, in the order of the states
};

struct ClipPair {
    Keep<Clip> base, replacement; // no replacement: the base itself plays
};
// The states of another controller with other clips.
class OverrideController : public AnimatorController {
public:
    explicit OverrideController(AnimatorController& base); // what an override below it replaces stays replaced

    const std::vector<ClipPair>& pairs() const { return list; }
    void apply(const std::vector<ClipPair>& pairs); // those whose base it knows
    void set(Clip& base, Clip* replacement);
    void set(std::string_view baseName, Clip* replacement); // each of that name
    const AnimatorController& machine() const override { return *base; }
    Clip* clipFor(Clip* base) const override;

private:
    Keep<AnimatorController> base;
    std::vector<ClipPair> list;
};

}
