#pragma once

#include "engine/graph/graph.h"

// The nodes that every graph is made of. What an agent can do stands with the game, as `GraphTask`s.
namespace engine {

class SequenceNode : public GraphNode { // its children one after another, while they succeed
    void onStart() override { at = 0; }
    GraphStatus onTick() override;
    size_t at = 0;
};
class SelectorNode : public GraphNode { // its children one after another, until one succeeds
    void onStart() override { at = 0; }
    GraphStatus onTick() override;
    size_t at = 0;
};
class ParallelNode : public GraphNode { // all at once; one that fails ends the others
public:
    bool untilFirst = false; // the first that succeeds does, too

private:
    GraphStatus onTick() override;
};
class RandomNode : public GraphNode { // one of its children, by chance
    void onStart() override;
    GraphStatus onTick() override { return children.empty() ? GraphStatus::Failure : children[at]->tick(); }
    size_t at = 0;
};

class InvertNode : public GraphNode { // success for failure, and the other way round
    GraphStatus onTick() override;
};
class RepeatNode : public GraphNode {
public:
    int times = -1;            // below 0: for ever
    bool untilFailure = false; // then it succeeds

private:
    void onStart() override { done = 0; }
    GraphStatus onTick() override;
    int done = 0;
};
class GuardNode : public GraphNode { // its child as long as a variable has a value; looks each frame
public:
    std::string variable;
    Value is = true;

private:
    GraphStatus onTick() override;
};

class WaitNode : public GraphNode { // game seconds
public:
    float seconds = 1;

private:
    void onStart() override;
    GraphStatus onTick() override;
    double due = 0;
};
class WaitForEventNode : public GraphNode {
public:
    std::string event;
    Value value; // of the event; bind it to a variable to keep it

private:
    void onStart() override;
    void onStop() override;
    GraphStatus onTick() override { return heard ? GraphStatus::Success : GraphStatus::Running; }
    bool heard = false;
    ListenerKey listener{};
};

enum class Compare { Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual };
class CheckNode : public GraphNode { // succeeds when the variable compares so
public:
    std::string variable;
    Compare compare = Compare::Equal;
    Value to = true;

private:
    GraphStatus onTick() override;
};
class SetNode : public GraphNode {
public:
    std::string variable;
    Value to;

private:
    GraphStatus onTick() override;
};
// Calls an operation of one of the agent's components by name. What it answers goes to `result`; false is a failure.
class CallNode : public GraphNode {
public:
    std::string component, call; // the first component that has the operation, unless one is named
    std::vector<Value> arguments;
    Value result;

private:
    GraphStatus onTick() override;
};
class SendEventNode : public GraphNode { // to this graph, or to that of another object
public:
    std::string event;
    Value value;
    Ref<SceneObject> to;

private:
    GraphStatus onTick() override;
};
class SubGraphNode : public GraphNode { // another graph, with the same agent and blackboard
public:
    Keep<BehaviourGraph> graph;

private:
    GraphStatus onTick() override;
};

}
