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

// The initial variables of a blackboard, from content.
class BlackboardAsset : public Asset {
public:
    std::vector<Variable> variables;
};

// Named variables of an object, for its behaviour graph, scripts and components. A name that it doesn't have is looked
// up in the world's variables, which all blackboards share.
class Blackboard : public Component {
public:
    std::vector<Variable> variables;
    Event<std::string, Value> onChanged;

    void fill(const BlackboardAsset& asset); // adds or replaces these variables
    const Variable* find(const std::string& name) const;
    // Adds a variable of the value's kind, or replaces the one with this name.
    Variable& add(const std::string& name, const Value& value);
    Variable& add(const std::string& name, VariableKind kind, const Value& value = {});

    Value get(const std::string& name) const;                 // None if there is no such variable
    template <class T> T get(const std::string& name) const { // the default of T if it is missing or has another type
        Value value = get(name);
        return !value.isNone() && typeOf<T>().fits(value) ? TypeOf<T>::from(value) : T{};
    }
    // Creates the variable if neither this blackboard nor the world has it. Numbers are converted to the variable's
    // kind; other values of a different kind are refused with a warning.
    bool set(const std::string& name, const Value& value);

    static std::vector<Variable>& shared(); // the world's variables
};

VariableKind kindOf(const Value& value);

}
