#pragma once

#include "engine/graph/blackboard.h"
#include "engine/reflect/json_name.h"

namespace engine {

class GraphOwner;

enum class GraphStatus { Failure, Success, Running, Resting, Error, Optional };

// A node of a behaviour graph. In content, it has the name of its class and values for its fields:
//
//     {"type": "HopAlong", "path": {"variable": "splineContainer"}, "speed": 2}
//
// A field that is bound to a variable receives its value before each call. If the node changes the field, the variable
// is set.
class GraphNode : public Counted {
public:
    std::string name;
    std::vector<Keep<GraphNode>> children;

    GraphStatus tick(); // runs one step; starts the node if it isn't running
    void reset();       // stops the node and its children
    void pause();
    GraphStatus status() const { return now; }

    GraphOwner& owner() const { return *theOwner; }
    SceneObject& agent() const; // the object that runs the graph
    Blackboard* blackboard() const;

protected:
    virtual void onStart() {}
    virtual GraphStatus onTick() = 0;
    virtual void onStop() {} // called when the node ends or is stopped
    virtual void onPause() {}

private:
    friend class BehaviourGraph;
    friend class GraphOwner;
    void discard(); // lets no node of the tree run again
    void readBound();
    void writeBound();
    template <class Call> void call(Call&& work);

    struct Binding {
        const Field* field;
        std::string variable;
        Value variableValue, fieldValue; // values after the previous call, to detect changes
    };
    std::vector<Binding> bindings;
    Ref<GraphOwner> theOwner;
    GraphStatus now = GraphStatus::Resting;
    bool isDiscarded = false;
};

// The base class for an agent's actions. Override the callbacks, and call `end` when the action is done.
class GraphTask : public GraphNode {
public:
    void end(bool success) { answer = success ? GraphStatus::Success : GraphStatus::Failure; }

protected:
    void onStart() final {
        answer = GraphStatus::Running;
        onTaskStart();
    }
    GraphStatus onTick() final {
        if (answer == GraphStatus::Running) onTaskUpdate();
        return answer;
    }
    virtual void onTaskStart() {}
    virtual void onTaskUpdate() {}

private:
    GraphStatus answer = GraphStatus::Running;
};

// A tree of nodes from content. Each owner gets its own copy of the nodes.
class BehaviourGraph : public Asset {
public:
    static Keep<BehaviourGraph> parse(std::string_view json, const std::string& name);
    Keep<GraphNode> build(GraphOwner& owner) const;

private:
    std::shared_ptr<const Json> json;
};

// Runs a behaviour graph for its object, one step per frame.
class GraphOwner : public Component {
public:
    Keep<BehaviourGraph> graph;
    Ref<Blackboard> blackboard; // by default the blackboard on the same object
    bool repeats = true;        // restarts the graph when it has ended
    bool startsByItself = true;

    Event<> onStarted;
    Event<bool> onStopped;                        // true after a success
    Event<std::string, GraphStatus> onNodeStatus; // a node's name and its new status; not for nodes without a name
    Event<std::string, Value, Object*> onEvent;   // name, value, sender

    void startGraph();
    void stopGraph(bool success = true);
    void pause();
    void resume();
    void restart();
    void sendEvent(const std::string& name, const Value& value = {}, Object* sender = nullptr);
    bool isRunning() const { return running; }
    bool isPaused() const { return paused; }
    GraphStatus status() const { return root ? root->status() : GraphStatus::Resting; }

    void onStart() override;
    void onFrame() override;
    void onDisable() override;
    void onDestroy() override { stopGraph(false); }

private:
    Keep<GraphNode> root;
    bool running = false, paused = false;
};

}
