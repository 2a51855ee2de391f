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
    float value = 0; // initial value; 1 means true
};

enum class Is { True, False, Greater, Less, Equals, NotEqual };
struct AnimatorCondition {
    std::string parameter;
    Is is = Is::True; // a trigger is true while it is set
    float value = 0;
};
struct AnimatorTransition {
    std::string to;
    std::vector<AnimatorCondition> conditions; // all must be true
    // The earliest time to leave the state, where 1 is its end; below 0: at any time.
    float exitTime = -1;
    float duration = 0.25f; // seconds of cross-fade
    float offset = 0;       // start time in the next state, where 1 is its end
};

struct BlendClip {
    Keep<Clip> clip;
    float at = 0; // the parameter's value at which this clip plays alone
};
// Receives callbacks when its state is entered, updated and left. Content names its class; each animator creates its
// own instance.
class StateBehaviour : public Counted {
public:
    virtual void onEnter(Animator&, const StateInfo&, int) {} // animator, state, layer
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
    std::string blendBy; // the float parameter that blends the clips of `blend`
    std::vector<BlendClip> blend;
    float speed = 1;
    std::string speedParameter; // multiplies `speed`
    std::vector<AnimatorTransition> transitions;
    std::vector<BehaviourData> behaviours;
};
struct AnimatorLayer {
    std::string name = "Base Layer";
    float weight = 1;              // the first layer always has full weight
    std::vector<std::string> mask; // paths or names of bones; only these and all below them move. Empty: all
    std::string start;             // name of the initial state; empty: the first one
    std::vector<AnimatorState> states;
    std::vector<AnimatorTransition> fromAny;

    int find(std::string_view state) const; // index by name or by "Layer.Name"; -1 if there is none
};

// The state machine of an animator, from content.
class AnimatorController : public Asset {
public:
    std::vector<AnimatorParameter> parameters;
    std::vector<AnimatorLayer> layers;

    static Keep<AnimatorController> parse(std::string_view json, const std::string& name);
    virtual const AnimatorController& machine() const { return *this; } // the controller whose states are played
    virtual Clip* clipFor(Clip* base) const { return base; }
    std::vector<Keep<Clip>> clips() const; // without duplicates, in the order of the states
};

struct ClipPair {
    Keep<Clip> base, replacement; // without a replacement, `base` itself plays
};
// Plays the states of another controller with other clips.
class OverrideController : public AnimatorController {
public:
    explicit OverrideController(AnimatorController& base); // if `base` is an override too, its replacements are kept

    const std::vector<ClipPair>& pairs() const { return list; }
    void apply(const std::vector<ClipPair>& pairs); // replaces several clips; ignores base clips that no state uses
    void set(Clip& base, Clip* replacement);
    void set(std::string_view baseName, Clip* replacement); // replaces all clips with this name
    const AnimatorController& machine() const override { return *base; }
    Clip* clipFor(Clip* base) const override;

private:
    Keep<AnimatorController> base;
    std::vector<ClipPair> list;
};

}
