#pragma once

#include "engine/graph/graph.h"

// General nodes of behaviour graphs. The game defines the actions of its agents as `GraphTask`s.
namespace engine {

class SequenceNode : public GraphNode { // runs its children one after another until one fails
    void onStart() override { at = 0; }
    GraphStatus onTick() override;
    size_t at = 0;
};
class SelectorNode : public GraphNode { // runs its children one after another until one succeeds
    void onStart() override { at = 0; }
    GraphStatus onTick() override;
    size_t at = 0;
};
class ParallelNode : public GraphNode { // runs its children at the same time until all succeed or one fails
public:
    bool untilFirst = false; // also ends when the first child succeeds

private:
    GraphStatus onTick() override;
};
class RandomNode : public GraphNode { // runs a random child
    void onStart() override;
    GraphStatus onTick() override { return children.empty() ? GraphStatus::Failure : children[at]->tick(); }
    size_t at = 0;
};

class InvertNode : public GraphNode { // swaps success and failure of its child
    GraphStatus onTick() override;
};
class RepeatNode : public GraphNode { // runs its child again and again
public:
    int times = -1;            // number of repetitions; negative: indefinitely
    bool untilFailure = false; // ends with success when the child fails

private:
    void onStart() override { done = 0; }
    GraphStatus onTick() override;
    int done = 0;
};
class GuardNode : public GraphNode { // runs its child as long as a variable has a certain value
public:
    std::string variable;
    Value is = true;

private:
    GraphStatus onTick() override;
};

class WaitNode : public GraphNode { // waits for some seconds of game time, without those while the graph is paused
public:
    float seconds = 1;

private:
    void onStart() override;
    GraphStatus onTick() override;
    double remaining = 0; // seconds
};
class WaitForEventNode : public GraphNode { // waits until the graph receives an event
public:
    std::string event;
    Value value; // of the received event; bind this field to a variable to store the value

private:
    void onStart() override;
    void onStop() override;
    GraphStatus onTick() override { return heard ? GraphStatus::Success : GraphStatus::Running; }
    bool heard = false;
    ListenerKey listener{};
};

enum class Compare { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual };
class CheckNode : public GraphNode { // succeeds if the comparison of a variable with a value is true
public:
    std::string variable;
    Compare compare = Compare::Equal;
    Value to = true;

private:
    GraphStatus onTick() override;
};
class SetNode : public GraphNode { // sets a variable
public:
    std::string variable;
    Value to;

private:
    GraphStatus onTick() override;
};
// Calls an operation of one of the agent's components by name and stores its return value in `result`. Fails if the
// call returns false.
class CallNode : public GraphNode {
public:
    std::string component; // class of the component; empty: the first one that has the operation
    std::string call;      // name of the operation
    std::vector<Value> arguments;
    Value result;

private:
    GraphStatus onTick() override;
};
class SendEventNode : public GraphNode { // sends an event to this graph or to that of another object
public:
    std::string event;
    Value value;
    Ref<SceneObject> to;

private:
    GraphStatus onTick() override;
};
class SubGraphNode : public GraphNode { // runs another graph with the same agent and blackboard
public:
    Keep<BehaviourGraph> graph;

private:
    void onStart() override;
    GraphStatus onTick() override;
    Keep<BehaviourGraph> built; // the graph of `children`; `graph` may be bound to a variable
};

}
