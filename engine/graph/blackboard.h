#pragma once

#include "engine/core/event.h"
#include "engine/scene/component.h"

namespace engine {

enum class VariableKind { Int, Float, Bool, Text, Vector3, Quaternion, Object, Component, Spline, Any };

struct Variable {
    std::string name;
    VariableKind kind = VariableKind::Any;
    Value value;
};

// The variables that a blackboard starts with, as content has them.
class BlackboardAsset : public Asset {
public:
    std::vector<Variable> variables;
};

// What a behaviour graph, scripts and components know of an object, by name. A name that it lacks is looked up among
// the world's own variables, which all blackboards share.
class Blackboard : public Component {
public:
    std::vector<Variable> variables;
    Event<std::string, Value> onChanged;

    void fill(const BlackboardAsset& asset); // adds its variables, or sets those that are there
    const Variable* find(const std::string& name) const;
    Variable& add(const std::string& name, const Value& value); // of the value's kind; replaces one of that name
    Variable& add(const std::string& name, VariableKind kind, const Value& value = {});

    Value get(const std::string& name) const;                 // none when there is no such variable
    template <class T> T get(const std::string& name) const { // the default of T when it is missing or does not fit
        Value value = get(name);
        return !value.isNone() && typeOf<T>().fits(value) ? TypeOf<T>::from(value) : T{};
    }
    // A number converts to the variable's kind of number; any other value of another kind is refused with a warning.
    // A name that nobody holds becomes a new variable.
    bool set(const std::string& name, const Value& value);

    static std::vector<Variable>& shared(); // the world's own
};

VariableKind kindOf(const Value& value);

}
