#include "engine/animation/controller.h"

#include "engine/animation/reader.h"
#include "engine/scene/lists.h"

#include <algorithm>

namespace engine {

int AnimatorLayer::find(std::string_view state) const {
    if (state.size() > name.size() && state.starts_with(name) && state[name.size()] == '.')
        state.remove_prefix(name.size() + 1);
    auto found = std::find_if(states.begin(), states.end(), [&](auto& s) { return s.name == state; });
    return found == states.end() ? -1 : int(found - states.begin());
}

std::vector<Keep<Clip>> AnimatorController::clips() const {
    std::vector<Keep<Clip>> all;
    auto add = [&](const Keep<Clip>& clip) {
        if (clip) addOnce(all, clip);
    };
    for (auto& layer : machine().layers)
        for (auto& state : layer.states) {
            add(state.clip);
            for (auto& part : state.blend) add(part.clip);
        }
    return all;
}

OverrideController::OverrideController(AnimatorController& other)
    : base(const_cast<AnimatorController*>(&other.machine())) {
    name = other.name;
    for (auto& clip : base->clips()) {
        Clip* current = other.clipFor(clip);
        list.push_back({clip, current == clip ? nullptr : current});
    }
}
Clip* OverrideController::clipFor(Clip* original) const {
    for (auto& pair : list)
        if (pair.base == original) return pair.replacement ? pair.replacement.get() : original;
    return original;
}
void OverrideController::set(Clip& original, Clip* replacement) {
    for (auto& pair : list)
        if (pair.base == &original) pair.replacement = replacement;
}
void OverrideController::set(std::string_view baseName, Clip* replacement) {
    for (auto& pair : list)
        if (pair.base && pair.base->name == baseName) pair.replacement = replacement;
}
void OverrideController::apply(const std::vector<ClipPair>& pairs) {
    for (auto& pair : pairs)
        if (pair.base) set(*pair.base, pair.replacement);
}

// --- reading content

namespace {
class ControllerReader : public AnimationReader {
public:
    using AnimationReader::AnimationReader;

    // In content, a behaviour looks like a component: {"type": "SitDownStateBehaviour", "finalForward": [0, 0, 1]}
    bool special(const Type& type, void* at, const Json& json) override {
        if (*type.info != typeid(BehaviourData)) return false;
        if (!json.is_object() || !json.contains("type") || !json["type"].is_string())
            fail("a behaviour wants its \"type\"");
        auto& behaviour = *static_cast<BehaviourData*>(at);
        behaviour.type = Class::find(json["type"].get<std::string>());
        if (!behaviour.type || !behaviour.type->isA(classOf<StateBehaviour>()) || !behaviour.type->create)
            fail("there is no state behaviour " + json["type"].get<std::string>());
        behaviour.fields = std::make_shared<const Json>(json);
        Keep<StateBehaviour> test = make(behaviour); // reports a wrong field now, while the file is being read
        return true;
    }
    Keep<StateBehaviour> make(const BehaviourData& data) {
        Keep<StateBehaviour> made(static_cast<StateBehaviour*>(data.type->create()));
        readFields(*data.type, made.get(), *data.fields, {"type"});
        return made;
    }
};
}

Keep<StateBehaviour> BehaviourData::make() const { return ControllerReader("a state behaviour").make(*this); }

static void check(const AnimatorController& controller) {
    auto known = [&](const std::string& name) {
        return std::any_of(controller.parameters.begin(), controller.parameters.end(),
                           [&](auto& p) { return p.name == name; });
    };
    for (auto& layer : controller.layers) {
        auto fail = [&](const std::string& where, const std::string& why) {
            throw Error("{0}, layer {1}, {2}: {3}", controller.name, layer.name, where, why);
        };
        if (layer.states.empty()) fail("states", "a layer needs at least one state");
        if (!layer.start.empty() && layer.find(layer.start) < 0) fail("start", "there is no state " + layer.start);
        auto checkAll = [&](const std::string& where, const std::vector<AnimatorTransition>& transitions) {
            for (auto& transition : transitions) {
                if (layer.find(transition.to) < 0) fail(where, "there is no state " + transition.to);
                for (auto& condition : transition.conditions)
                    if (!known(condition.parameter)) fail(where, "there is no parameter " + condition.parameter);
            }
        };
        checkAll("fromAny", layer.fromAny);
        for (auto& state : layer.states) {
            checkAll(state.name, state.transitions);
            for (auto* name : {&state.blendBy, &state.speedParameter})
                if (!name->empty() && !known(*name)) fail(state.name, "there is no parameter " + *name);
            if (!std::is_sorted(state.blend.begin(), state.blend.end(), [](auto& a, auto& b) { return a.at < b.at; }))
                fail(state.name, "the clips of a blend must be sorted by their values");
        }
    }
}

Keep<AnimatorController> AnimatorController::parse(std::string_view json, const std::string& name) {
    auto controller = engine::make<AnimatorController>();
    controller->name = name;
    ControllerReader(name).readAsset(*controller, json);
    check(*controller);
    return controller;
}

static AssetReader readsControllers(classOf<AnimatorController>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    Json json = parseJson(file.text(), file.address);
    if (!json.is_object() || !json.contains("base")) return AnimatorController::parse(file.text(), file.address);
    // An override controller: {"base": "props/hand", "clips": {"Idle": "clips/idle2"}}
    auto base = content().load<AnimatorController>(json["base"].get<std::string>());
    auto made = make<OverrideController>(*base);
    made->name = file.address;
    if (json.contains("clips"))
        for (auto& [clip, address] : json["clips"].items())
            made->set(clip, content().load<Clip>(address.get<std::string>()));
    return made;
});

}

using engine::Record;
static engine::Keep<engine::OverrideController> overrideOf(engine::AnimatorController& base) {
    return engine::make<engine::OverrideController>(base);
}

DESCRIBE_ENUM(engine::ParameterKind, Float, Int, Bool, Trigger);
DESCRIBE_ENUM(engine::Is, True, False, Greater, Less, Equals, NotEqual);
DESCRIBE(engine::AnimatorParameter, Record) { FIELDS(name, kind, value); }
DESCRIBE(engine::AnimatorCondition, Record) { FIELDS(parameter, is, value); }
DESCRIBE(engine::AnimatorTransition, Record) { FIELDS(to, conditions, exitTime, duration, offset); }
DESCRIBE(engine::BlendClip, Record) { FIELDS(clip, at); }
DESCRIBE(engine::StateBehaviour, engine::Object) {}
DESCRIBE(engine::BehaviourData, Record) {}
DESCRIBE(engine::AnimatorState, Record) {
    FIELDS(name, clip, blendBy, blend, speed, speedParameter, transitions, behaviours);
}
DESCRIBE(engine::AnimatorLayer, Record) { FIELDS(name, weight, mask, start, states, fromAny); }
DESCRIBE(engine::AnimatorController, engine::Asset) {
    FIELDS(parameters, layers);
    method<&Self::clips>("GetClips");
}
DESCRIBE(engine::ClipPair, Record) { FIELDS(base, replacement); }
DESCRIBE(engine::OverrideController, engine::AnimatorController) {
    method<&Self::pairs>("GetOverrides");
    method<&Self::apply>("ApplyOverrides");
    method<engine::Args<std::string_view, engine::Clip*>::of(&Self::set)>("SetClip");
    method<&overrideOf>("Of");
}
