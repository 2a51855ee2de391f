/*
 * Keeps named, typed values in a list and converts each new value to the kind of its variable. A
 * lookup goes through the blackboard's own list first and then through the world's shared one, and
 * `set` uses the same lookup, so it changes a shared variable for all blackboards if the own list
 * lacks the name. `add` and `fill` touch the own list only and can thereby hide a shared variable.
 * Only `set` reports changes through `onChanged`.
 */
#include "engine/graph/blackboard.h"

#include "engine/animation/spline.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

VariableKind kindOf(const Value& value) {
    switch (value.kind()) {
    case Value::Kind::Flag: return VariableKind::Bool;
    case Value::Kind::Whole: return VariableKind::Int;
    case Value::Kind::Number: return VariableKind::Float;
    case Value::Kind::Text: return VariableKind::Text;
    case Value::Kind::Vector3: return VariableKind::Vector3;
    case Value::Kind::Quaternion: return VariableKind::Quaternion;
    default: break;
    }
    // These tests go from the special to the general, so that a spline container isn't classed as
    // a mere component.
    if (value.as<SceneObject>()) return VariableKind::Object;
    if (value.as<SplineContainer>()) return VariableKind::Spline;
    return value.as<Component>() ? VariableKind::Component : VariableKind::Any;
}

// Converts the value to this kind; false if that isn't possible.
static bool convert(VariableKind kind, Value& value) {
    // None becomes the default of the kind, so a variable that is added as Float without a value
    // holds 0.0. It is tested up front because the cases overwrite the value.
    bool none = value.isNone();
    switch (kind) {
    case VariableKind::Bool:
        if (none) value = false;
        return value.kind() == Value::Kind::Flag;
    case VariableKind::Int:
        if (none) value = 0;
        if (!value.isNumber()) return false;
        value = value.whole();
        return true;
    case VariableKind::Float:
        if (none) value = 0.0;
        if (!value.isNumber()) return false;
        value = value.number();
        return true;
    case VariableKind::Text:
        if (none) value = "";
        return value.kind() == Value::Kind::Text;
    case VariableKind::Vector3:
        if (none) value = Vector3(0);
        return value.kind() == Value::Kind::Vector3;
    case VariableKind::Quaternion:
        if (none) value = noRotation;
        return value.kind() == Value::Kind::Quaternion;
    case VariableKind::Object: return none || value.as<SceneObject>();
    case VariableKind::Component: return none || value.as<Component>();
    case VariableKind::Spline:
        // A scene object stands for the spline container on it, so it is replaced before the test.
        if (SceneObject* object = value.as<SceneObject>()) value = object->get<SplineContainer>();
        return value.isNone() || value.as<SplineContainer>();
    case VariableKind::Any: return true;
    }
    return false;
}

// The result refers to `name` and must not outlive it.
static auto named(const std::string& name) {
    return [&name](const Variable& variable) { return variable.name == name; };
}

std::vector<Variable>& Blackboard::shared() {
    static PerWorld<std::vector<Variable>> variables;
    return *variables;
}
void Blackboard::fill(const BlackboardAsset& asset) {
    for (auto& variable : asset.variables) add(variable.name, variable.kind, variable.value);
}
// The pointer leads into a vector, so it is valid only until variables are added or removed.
const Variable* Blackboard::find(const std::string& name) const {
    for (auto* list : {&variables, &const_cast<const std::vector<Variable>&>(shared())})
        if (auto found = std::find_if(list->begin(), list->end(), named(name)); found != list->end()) return &*found;
    return nullptr;
}
Variable& Blackboard::add(const std::string& name, const Value& value) { return add(name, kindOf(value), value); }
// Converts a copy first, so an unsuitable value throws and leaves the list as it was. A replaced
// variable takes the new kind too.
Variable& Blackboard::add(const std::string& name, VariableKind kind, const Value& value) {
    Variable made{name, kind, value};
    if (!convert(kind, made.value)) throw Error("the variable {0} cannot hold {1}", name, value.describe());
    auto found = std::find_if(variables.begin(), variables.end(), named(name));
    if (found == variables.end()) return variables.emplace_back(std::move(made));
    return *found = std::move(made);
}
Value Blackboard::get(const std::string& name) const {
    const Variable* found = find(name);
    return found ? found->value : Value();
}

bool Blackboard::set(const std::string& name, const Value& value) {
    auto* found = const_cast<Variable*>(find(name));
    if (!found) {
        found = &add(name, value);
    } else {
        Value converted = value;
        if (!convert(found->kind, converted)) {
            logWarning("the variable {0} cannot hold {1}", name, value.describe());
            return false;
        }
        if (converted == found->value) return true;
        found->value = converted;
    }
    // Only listeners of this blackboard hear of the change, even if the variable is a shared one.
    onChanged.raise(name, found->value);
    return true;
}

}

static engine::Value getValue(engine::Blackboard& board, const std::string& name) { return board.get(name); }
static void addVariable(engine::Blackboard& board, const std::string& name, const engine::Value& value) {
    board.add(name, value);
}

DESCRIBE_ENUM(engine::VariableKind, Int, Float, Bool, Text, Vector3, Quaternion, Object, Component, Spline, Any);
DESCRIBE(engine::Variable, engine::Record) { FIELDS(name, kind, value); }
DESCRIBE(engine::BlackboardAsset, engine::Asset) { field<&Self::variables>("variables"); }
DESCRIBE(engine::Blackboard, engine::Component) {
    FIELDS(variables);
    event<&Self::onChanged>("OnChanged");
    method<&Self::fill>("Fill");
    extension<getValue>("GetValue");
    extension<addVariable>("AddVariable");
    method<&Self::set>("SetValue");
}
