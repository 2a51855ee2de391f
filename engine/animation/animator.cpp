#include "engine/animation/animator.h"

#include "engine/animation/animated_tree.h"
#include "engine/animation/players.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>
#include <span>

namespace engine {

int Animator::idOf(const std::string& name) {
    uint32_t hash = 2166136261u;
    for (char c : name) hash = (hash ^ uint8_t(c)) * 16777619u;
    return int(hash);
}

// The playing states: on each layer the newest one, and those that are still fading out.
struct Animator::Machine {
    struct Playing {
        const AnimatorState* state;
        double time = 0;                // 1 is the end of the state
        double checked = 0;             // `time` when the transitions were last checked
        double fade = 0, remaining = 0; // duration of the fade-in, and how much of it remains; seconds
        bool entered = false;
        std::vector<Keep<StateBehaviour>>* behaviours = nullptr;
    };
    struct Layer {
        const AnimatorLayer* content;
        std::span<const AnimatorState> states; // of `content`
        float weight = 1;
        std::vector<Playing> playing; // newest last
        std::map<const AnimatorState*, std::vector<Keep<StateBehaviour>>> behaviours;
    };
    enum class Moment { Enter, Update, Exit };
    struct Notification {
        Keep<StateBehaviour> to;
        Moment moment;
        StateInfo info;
        int layer;
    };

    Machine(SceneObject& object, const Keep<AnimatorController>& controller)
        : controller(controller), machine(controller->machine()), parameters(machine.parameters),
          tree(std::make_shared<AnimatedTree>(object)) {
        for (auto& content : machine.layers) {
            Layer& layer = layers.emplace_back(Layer{&content, content.states, content.weight, {}, {}});
            for (auto& state : content.states)
                for (auto& data : state.behaviours) layer.behaviours[&state].push_back(data.make());
        }
        for (Layer& layer : layers) begin(layer);
    }
    // Whether these are still the states of the controller; a script may have added or removed some.
    bool belongsTo(const AnimatorController& wanted) const {
        return &wanted.machine() == &machine &&
               std::ranges::equal(layers, machine.layers, [](const Layer& layer, const AnimatorLayer& content) {
                   return layer.content == &content && layer.states.data() == content.states.data() &&
                          layer.states.size() == content.states.size();
               });
    }
    void begin(Layer& layer) {
        if (layer.content->states.empty()) return;
        start(layer, layer.content->start.empty() ? 0 : std::max(0, layer.content->find(layer.content->start)), 0, 0);
    }

    float value(const std::string& name) const {
        for (auto& p : parameters)
            if (p.name == name) return p.value;
        return 0;
    }
    struct Part {
        Clip* clip;
        float weight;
    };
    // The state's clip, or the two clips of its blend that are next to the parameter's value.
    std::vector<Part> partsOf(const AnimatorState& state) const {
        auto play = [&](const Keep<Clip>& clip) { return controller->clipFor(clip); };
        auto& blend = state.blend;
        if (blend.empty()) return {{play(state.clip), 1}};
        float by = value(state.blendBy);
        auto next = std::upper_bound(blend.begin(), blend.end(), by, [](float at, auto& part) { return at < part.at; });
        if (next == blend.begin()) return {{play(next->clip), 1}};
        if (next == blend.end()) return {{play(blend.back().clip), 1}};
        float share = (by - next[-1].at) / (next->at - next[-1].at);
        return {{play(next[-1].clip), 1 - share}, {play(next->clip), share}};
    }
    float lengthOf(const AnimatorState& state) const {
        float length = 0;
        for (auto [clip, weight] : partsOf(state)) length += clip ? clip->length * weight : 0;
        return length > 0 ? length : 1;
    }
    float speedOf(const AnimatorState& state) const {
        return state.speed * (state.speedParameter.empty() ? 1 : value(state.speedParameter));
    }
    double rateOf(const AnimatorState& state) const { return double(speedOf(state)) / lengthOf(state); } // per second
    bool loops(const AnimatorState& state) const {
        return std::ranges::any_of(partsOf(state), [](const Part& part) { return part.clip && part.clip->loops; });
    }
    StateInfo info(const Layer& layer, const Playing& playing) const {
        StateInfo info;
        info.name = playing.state->name;
        info.fullName = layer.content->name + "." + info.name;
        info.hash = idOf(info.fullName);
        info.normalizedTime = float(playing.time);
        info.length = lengthOf(*playing.state);
        info.speed = speedOf(*playing.state);
        info.loops = loops(*playing.state);
        return info;
    }

    void notify(const Layer& layer, const Playing& playing, Moment moment) {
        if (!playing.behaviours) return;
        for (auto& behaviour : *playing.behaviours)
            notifications.push_back({behaviour, moment, info(layer, playing), int(&layer - layers.data())});
    }
    void removeOldest(Layer& layer, size_t count) {
        for (size_t i = 0; i < count; ++i)
            if (layer.playing[i].entered) notify(layer, layer.playing[i], Moment::Exit);
        layer.playing.erase(layer.playing.begin(), layer.playing.begin() + ptrdiff_t(count));
    }
    void enterNew(Layer& layer) {
        for (Playing& playing : layer.playing)
            if (!std::exchange(playing.entered, true)) notify(layer, playing, Moment::Enter);
    }
    void start(Layer& layer, int state, float fadeSeconds, double time) {
        const AnimatorState* next = &layer.content->states[size_t(state)];
        auto behaviours = layer.behaviours.find(next);
        layer.playing.push_back({next, time, time, fadeSeconds, fadeSeconds, false,
                                 behaviours == layer.behaviours.end() ? nullptr : &behaviours->second});
        constexpr size_t maxStates = 8; // limits the states that accumulate when a script starts a fade each frame
        if (fadeSeconds <= 0) removeOldest(layer, layer.playing.size() - 1);
        else if (layer.playing.size() > maxStates) removeOldest(layer, 1);
    }

    bool holds(const AnimatorCondition& condition) const {
        float now = value(condition.parameter);
        switch (condition.is) {
        case Is::True: return now != 0;
        case Is::False: return now == 0;
        case Is::Greater: return now > condition.value;
        case Is::Less: return now < condition.value;
        case Is::Equals: return now == condition.value;
        case Is::NotEqual: return now != condition.value;
        }
        return false;
    }

    // Returns the time at which a transition leaves the state, where 1 is the state's end; infinite if it doesn't.
    double exitOf(const AnimatorTransition& transition, const Playing& from) const {
        constexpr double never = std::numeric_limits<double>::infinity();
        auto& conditions = transition.conditions;
        if (!std::ranges::all_of(conditions, [&](auto& condition) { return holds(condition); })) return never;
        double exit = transition.exitTime;
        // Without any condition, the state would be left immediately.
        if (exit < 0) return conditions.empty() ? never : from.time;
        bool repeats = exit > 0 && exit <= 1 && loops(*from.state);
        return repeats ? exit + std::floor(from.checked - exit) + 1 : exit; // in a loop, the next time after `checked`
    }
    // Returns the next time at which the state can be left; infinite during a fade, because it has to end first.
    double nextExit(const Layer& layer) const {
        const Playing& from = layer.playing.back();
        double next = std::numeric_limits<double>::infinity();
        if (layer.playing.size() == 1)
            for (auto* list : {&layer.content->fromAny, &from.state->transitions})
                for (auto& transition : *list)
                    if (double exit = exitOf(transition, from); exit > from.time) next = std::min(next, exit);
        return next;
    }

    void transit(Layer& layer) {
        if (layer.playing.size() != 1) return;
        Playing& from = layer.playing.back();
        for (auto* list : {&layer.content->fromAny, &from.state->transitions})
            for (auto& transition : *list) {
                int to = layer.content->find(transition.to);
                if (to < 0) { // a script has changed the transition
                    if (complaints.insert(transition.to).second)
                        logWarning("{0}: a transition leads to an unknown state: {1}", controller->name, transition.to);
                    continue;
                }
                bool toItself = list == &layer.content->fromAny && &layer.content->states[size_t(to)] == from.state;
                if (toItself || exitOf(transition, from) > from.time) continue;
                for (auto& condition : transition.conditions)
                    for (auto& p : parameters)
                        if (p.kind == ParameterKind::Trigger && p.name == condition.parameter) p.value = 0;
                return start(layer, to, transition.duration, transition.offset);
            }
        from.checked = from.time;
    }

    // Plays a layer until a fade ends or its state can be left. Returns the remaining seconds.
    double play(Layer& layer, double seconds) {
        double piece = seconds;
        for (const Playing& playing : layer.playing)
            if (playing.remaining > 0) piece = std::clamp(piece, -playing.remaining, playing.remaining);
        const Playing& newest = layer.playing.back();
        double exit = nextExit(layer), untilExit = (exit - newest.time) / rateOf(*newest.state);
        bool reachesExit = untilExit > 0 && untilExit <= piece;
        if (reachesExit) piece = untilExit;
        for (Playing& playing : layer.playing) {
            double before = playing.time;
            playing.time = reachesExit ? exit : before + piece * rateOf(*playing.state);
            playing.remaining = std::max(playing.remaining - std::abs(piece), 0.0);
            notify(layer, playing, Moment::Update);
            for (auto [clip, weight] : partsOf(*playing.state))
                if (clip && weight > 0 && !clip->events.empty())
                    due.push_back({clip, before * clip->length, playing.time * clip->length});
        }
        return seconds - piece;
    }
    // Removes the states that are covered by one that has faded in.
    void endFades(Layer& layer) {
        for (size_t i = layer.playing.size(); i-- > 1;) {
            Playing& playing = layer.playing[i];
            if (playing.remaining > 0) continue;
            playing.checked = playing.time;
            return removeOldest(layer, i);
        }
    }
    // Divides the time where a fade ends or a state is left, so that the next state begins exactly there.
    void step(Layer& layer, double seconds) {
        if (layer.playing.empty()) return;
        constexpr int maxPieces = 50; // because states without a duration could follow each other endlessly
        for (int i = 0; i == 0 || (seconds != 0 && i < maxPieces); ++i) {
            enterNew(layer);
            seconds = play(layer, seconds);
            endFades(layer);
            transit(layer);
        }
        enterNew(layer);
    }

    void pose() {
        for (size_t i = 0; i < layers.size(); ++i) {
            Layer& layer = layers[i];
            float left = 1;
            for (size_t k = layer.playing.size(); k-- > 0;) {
                Playing& playing = layer.playing[k];
                float share = k == 0 ? left : left * clamp01(float(1 - playing.remaining / playing.fade));
                left -= share;
                for (auto [clip, weight] : partsOf(*playing.state))
                    if (clip) tree->add(*clip, clip->wrapped(playing.time * clip->length), share * weight);
            }
            tree->finishLayer(int(i), layer.weight, layer.content->mask);
        }
        auto written = tree; // an animated field may change the controller, which destroys this machine
        written->write();
    }

    struct Due {
        Keep<Clip> clip;
        double before, after;
    };
    std::vector<Due> due;                // includes events of states that are left in the same step
    Keep<AnimatorController> controller; // null once a script has destroyed it
    const AnimatorController& machine;   // the controller of the states; `controller` keeps it in memory
    std::vector<AnimatorParameter> parameters;
    std::vector<Layer> layers;
    std::vector<Notification> notifications;
    std::set<std::string> complaints;
    std::shared_ptr<AnimatedTree> tree;
};

Animator::Animator() = default;
Animator::~Animator() = default;
void Animator::onCreate() { world().part<Players<Animator>>(); }

Animator::Machine* Animator::machine() {
    if (!controller) {
        playing.reset();
    } else if (!playing || !playing->belongsTo(*controller)) {
        bones(); // finds them while they are still in their original pose
        playing = std::make_unique<Machine>(object(), controller);
    } else {
        playing->controller = controller;
    }
    return playing.get();
}

void Animator::onAnimate(bool inStep) {
    if (inStep != (updateMode == UpdateMode::Physics)) return;
    isHidden = cullingMode != CullingMode::AlwaysAnimate && !isSeen(object());
    if (isHidden && cullingMode == CullingMode::CullCompletely) return;
    const Clock& clock = world().clock;
    advance(inStep ? clock.step : updateMode == UpdateMode::Unscaled ? clock.unscaledFrameTime : clock.frameTime);
    isHidden = false; // so that a direct call of `advance` updates the pose
}

void Animator::advance(float seconds) {
    Machine* now = machine();
    if (!now) return;
    seconds *= speed;
    if (!std::isfinite(seconds)) throw Error("{0}: an animator cannot advance by {1} s", object().name(), seconds);
    for (auto& layer : now->layers) now->step(layer, seconds);
    for (auto& [to, moment, info, layer] : std::exchange(now->notifications, {}))
        guarded("a state's behaviour", [&] {
            if (moment == Machine::Moment::Enter) to->onEnter(*this, info, layer);
            else if (moment == Machine::Moment::Update) to->onUpdate(*this, info, layer);
            else to->onExit(*this, info, layer);
        });
    if (!isAlive() || !(now = machine())) return; // a behaviour may have destroyed the animator or its controller
    auto due = std::exchange(now->due, {});
    if (!isHidden) now->pose();
    for (auto& [clip, before, after] : due) callEvents(*clip, before, after, object());
    if (!isAlive() || isHidden) return;
    onIk.raise(0);
    if (isAlive()) reachGoals();
}

// --- parameters

static bool isOneOf(ParameterKind kind, std::initializer_list<ParameterKind> kinds) {
    return std::find(kinds.begin(), kinds.end(), kind) != kinds.end();
}
AnimatorParameter* Animator::parameter(const std::string& name, std::initializer_list<ParameterKind> kinds) {
    Machine* now = machine();
    if (!now) return nullptr;
    for (auto& p : now->parameters)
        if (p.name == name && isOneOf(p.kind, kinds)) return &p;
    if (now->complaints.insert(name).second)
        logWarning("the animator of {0} has no such parameter: {1}", object().name(), name);
    return nullptr;
}
AnimatorParameter* Animator::parameter(int id, std::initializer_list<ParameterKind> kinds) {
    if (Machine* now = machine())
        for (auto& p : now->parameters)
            if (idOf(p.name) == id) return parameter(p.name, kinds);
    return parameter(format("with the id {0}", id), kinds);
}
const std::vector<AnimatorParameter>& Animator::parameters() {
    static const std::vector<AnimatorParameter> none;
    Machine* now = machine();
    return now ? now->parameters : none;
}
int Animator::parameterCount() { return int(parameters().size()); }
bool Animator::hasParameter(const std::string& name, ParameterKind kind) {
    auto& list = parameters();
    return std::any_of(list.begin(), list.end(), [&](auto& p) { return p.name == name && p.kind == kind; });
}

using enum ParameterKind;
static void put(AnimatorParameter* parameter, float value) {
    if (parameter && std::isfinite(value)) parameter->value = value;
}
void Animator::setFloat(const std::string& name, float value) { put(parameter(name, {Float}), value); }
void Animator::setInteger(const std::string& name, int value) { put(parameter(name, {Int}), float(value)); }
void Animator::setBool(const std::string& name, bool value) { put(parameter(name, {Bool}), value); }
void Animator::setTrigger(const std::string& name) { put(parameter(name, {Trigger, Bool}), 1); }
void Animator::resetTrigger(const std::string& name) { put(parameter(name, {Trigger, Bool}), 0); }
void Animator::setFloat(int id, float value) { put(parameter(id, {Float}), value); }
void Animator::setInteger(int id, int value) { put(parameter(id, {Int}), float(value)); }
void Animator::setBool(int id, bool value) { put(parameter(id, {Bool}), value); }
void Animator::setTrigger(int id) { put(parameter(id, {Trigger, Bool}), 1); }
void Animator::resetTrigger(int id) { put(parameter(id, {Trigger, Bool}), 0); }
static float valueOf(const AnimatorParameter* parameter) { return parameter ? parameter->value : 0; }
float Animator::getFloat(const std::string& name) { return valueOf(parameter(name, {Float})); }
int Animator::getInteger(const std::string& name) { return int(valueOf(parameter(name, {Int}))); }
bool Animator::getBool(const std::string& name) { return valueOf(parameter(name, {Bool, Trigger})) != 0; }

// --- layers and states

int Animator::layerCount() { return machine() ? int(playing->layers.size()) : 0; }
int Animator::layerIndex(const std::string& name) {
    for (int i = 0; i < layerCount(); ++i)
        if (playing->layers[size_t(i)].content->name == name) return i;
    return -1;
}
float Animator::layerWeight(int layer) {
    return layer >= 0 && layer < layerCount() ? playing->layers[size_t(layer)].weight : 0;
}
void Animator::setLayerWeight(int layer, float weight) {
    if (layer >= 0 && layer < layerCount() && std::isfinite(weight))
        playing->layers[size_t(layer)].weight = clamp01(weight);
}
bool Animator::hasState(const std::string& state, int layer) {
    return layer >= 0 && layer < layerCount() && playing->layers[size_t(layer)].content->find(state) >= 0;
}
void Animator::enter(const std::string& state, int layer, float fade, bool isNormalized, float time) {
    // Layer -1 means the first layer that has the state.
    for (int i = std::max(layer, 0); i < (layer < 0 ? layerCount() : layer + 1); ++i) {
        if (!hasState(state, i)) continue;
        auto& on = playing->layers[size_t(i)];
        if (isNormalized) fade *= playing->lengthOf(*on.playing.back().state);
        return playing->start(on, on.content->find(state), std::isfinite(fade) ? fade : 0,
                              std::isfinite(time) ? time : 0);
    }
    logWarning("the animator of {0} has no state {1} on layer {2}", object().name(), state, layer);
}
void Animator::stop() {
    if (Machine* now = machine())
        for (auto& layer : now->layers) now->begin(layer);
}
void Animator::play(const std::string& state, int layer, float time) { enter(state, layer, 0, false, time); }
void Animator::crossFade(const std::string& state, float fade, int layer, float time) {
    enter(state, layer, fade, true, time);
}
void Animator::crossFadeSeconds(const std::string& state, float seconds, int layer, float time) {
    enter(state, layer, seconds, false, time);
}

StateInfo Animator::currentState(int layer) {
    if (layer < 0 || layer >= layerCount() || playing->layers[size_t(layer)].playing.empty()) return {};
    auto& on = playing->layers[size_t(layer)];
    return playing->info(on, on.playing[on.playing.size() > 1 ? on.playing.size() - 2 : 0]);
}
StateInfo Animator::nextState(int layer) {
    return isInTransition(layer)
               ? playing->info(playing->layers[size_t(layer)], playing->layers[size_t(layer)].playing.back())
               : StateInfo();
}
bool Animator::isInTransition(int layer) {
    return layer >= 0 && layer < layerCount() && playing->layers[size_t(layer)].playing.size() > 1;
}

// --- human bones

const HumanBones& Animator::bones() {
    if (!human.pelvis) {
        human = HumanBones::detect(object());
        axes = TargetAxes::of(human);
    }
    return human;
}
SceneObject* Animator::bone(HumanBone bone) { return bones()[bone]; }

void Animator::setGoalWeights(Limb limb, float position, float rotation) {
    setGoalPositionWeight(limb, position);
    setGoalRotationWeight(limb, rotation);
}

void Animator::reachGoals() {
    using enum HumanBone;
    static constexpr HumanBone limbs[4][3] = {{LeftThigh, LeftCalf, LeftFoot},
                                              {RightThigh, RightCalf, RightFoot},
                                              {LeftUpperArm, LeftForearm, LeftHand},
                                              {RightUpperArm, RightForearm, RightHand}};
    for (int i = 0; i < 4; ++i) {
        const Goal& goal = goals[i];
        if (goal.positionWeight <= 0 && goal.rotationWeight <= 0) continue;
        SceneObject *upper = bone(limbs[i][0]), *lower = bone(limbs[i][1]), *end = bone(limbs[i][2]);
        if (!upper || !lower || !end) continue;
        Quaternion turned = end->rotation();
        Vector3 bend = object().rotation() * (i < 2 ? forward : Vector3(0, -1, -0.5f)); // knees ahead, elbows down
        reach(*upper, *lower, *end, goal.position, clamp01(goal.positionWeight), bend);
        Quaternion wanted = goal.rotation * (i < 2 ? axes.feet[i] : axes.hands[i - 2]);
        end->setRotation(slerp(turned, wanted, goal.rotationWeight));
    }
    SceneObject* head = lookAtWeight > 0 || lastLook ? bone(Head) : nullptr;
    if (!head) return;
    // A clip that doesn't animate the head leaves it as it was turned in the last frame.
    if (auto last = std::exchange(lastLook, {}); last && head->localRotation() == last->after)
        head->setLocalRotation(last->before);
    if (lookAtWeight <= 0 || isZero(lookAtPosition - head->position())) return;
    constexpr float maxAngle = 80; // degrees, limit for the neck
    Quaternion full = fromTo(object().forward(), lookAtPosition - head->position()), before = head->localRotation();
    head->setRotation(slerp(noRotation, rotateTowards(noRotation, full, maxAngle), lookAtWeight) * head->rotation());
    lastLook = {before, head->localRotation()};
}

}

using engine::Args;
DESCRIBE_ENUM(engine::Limb, LeftFoot, RightFoot, LeftHand, RightHand);
DESCRIBE_ENUM(engine::Animator::UpdateMode, Normal, Physics, Unscaled);
DESCRIBE_ENUM(engine::Animator::CullingMode, AlwaysAnimate, CullUpdateTransforms, CullCompletely);
DESCRIBE(engine::StateInfo, engine::Record) {
    FIELDS(name, fullName, hash, normalizedTime, length, speed, loops);
    method<&Self::isName>("IsName");
}
DESCRIBE(engine::Animator, engine::Component) {
    FIELDS(controller, speed, updateMode, cullingMode);
    event<&Self::onIk>("OnIk");
    PROPERTIES(layerCount, parameterCount);
    method<&Self::advance>("Update");
    method<&Self::idOf>("StringToHash");
    method<&Self::hasParameter>("HasParameter");
    method<Args<const std::string&, float>::of(&Self::setFloat)>("SetFloat");
    method<Args<const std::string&, int>::of(&Self::setInteger)>("SetInteger");
    method<Args<const std::string&, bool>::of(&Self::setBool)>("SetBool");
    method<Args<const std::string&>::of(&Self::setTrigger)>("SetTrigger");
    method<Args<const std::string&>::of(&Self::resetTrigger)>("ResetTrigger");
    method<Args<int, float>::of(&Self::setFloat)>("SetFloat");
    method<Args<int, int>::of(&Self::setInteger)>("SetInteger");
    method<Args<int, bool>::of(&Self::setBool)>("SetBool");
    method<Args<int>::of(&Self::setTrigger)>("SetTrigger");
    method<Args<int>::of(&Self::resetTrigger)>("ResetTrigger");
    method<&Self::getFloat>("GetFloat");
    method<&Self::getInteger>("GetInteger");
    method<&Self::getBool>("GetBool");
    method<&Self::layerIndex>("GetLayerIndex");
    method<&Self::layerWeight>("GetLayerWeight");
    method<&Self::setLayerWeight>("SetLayerWeight");
    method<&Self::hasState>("HasState").defaults(0);
    method<&Self::play>("Play").defaults(0, 0.0f);
    method<&Self::stop>("StopPlayback");
    method<&Self::crossFade>("CrossFade").defaults(0, 0.0f);
    method<&Self::crossFadeSeconds>("CrossFadeInFixedTime").defaults(0, 0.0f);
    method<&Self::currentState>("GetCurrentState").defaults(0);
    method<&Self::nextState>("GetNextState").defaults(0);
    method<&Self::isInTransition>("IsInTransition").defaults(0);
    method<&Self::bone>("GetBone");
    method<&Self::setLookAtWeight>("SetLookAtWeight");
    method<&Self::setLookAtPosition>("SetLookAtPosition");
    method<&Self::setGoalPosition>("SetIKPosition");
    method<&Self::setGoalRotation>("SetIKRotation");
    method<&Self::setGoalPositionWeight>("SetIKPositionWeight");
    method<&Self::setGoalRotationWeight>("SetIKRotationWeight");
}
