#pragma once

#include "engine/graph/blackboard.h"
#include "engine/reflect/json_name.h"

namespace engine {

class GraphOwner;

enum class GraphStatus { Failure, Success, Running, Resting, Error, Optional };

// One node of a behaviour graph. Content names it by its class, with values for its fields:
//
//     {"type": "HopAlong", "path": {"variable": "splineContainer"}, "speed": 2}
//
// A field that is bound to a variable is read from it before each call and written back when the node changed it.
class GraphNode : public Counted {
public:
    std::string name;
    std::vector<Keep<GraphNode>> children;

    GraphStatus tick(); // one step; a node that rests starts anew
    void reset();       // stops it and those below it
    void pause();
    GraphStatus status() const { return now; }

    GraphOwner& owner() const { return *theOwner; }
    SceneObject& agent() const; // whose graph it is
    Blackboard* blackboard() const;

protected:
    virtual void onStart() {}
    virtual GraphStatus onTick() = 0;
    virtual void onStop() {} // after its end, and when it is stopped before
    virtual void onPause() {}

private:
    friend class BehaviourGraph;
    friend class GraphOwner;
    void readBound();
    void writeBound();
    template <class Call> void call(Call&& work);

    struct Binding {
        const Field* field;
        std::string variable;
        Value seen, last; // of the variable, of the field
    };
    std::vector<Binding> bindings;
    Ref<GraphOwner> theOwner;
    GraphStatus now = GraphStatus::Resting;
};

// What an agent does until it says that it has done it: override the callbacks, and call `end`.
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

// A tree of nodes as content has it; each owner gets nodes of its own.
class BehaviourGraph : public Asset {
public:
    static Keep<BehaviourGraph> parse(std::string_view json, const std::string& name);
    Keep<GraphNode> build(GraphOwner& owner) const;

private:
    std::shared_ptr<const Json> json;
};

// Runs a behaviour graph for its object, one step a frame.
class GraphOwner : public Component {
public:
    Keep<BehaviourGraph> graph;
    Ref<Blackboard> blackboard; // the one on the same object when not set
    bool repeats = true;        // starts over when the graph has ended
    bool startsByItself = true;

    Event<> onStarted;
    Event<bool> onStopped;                        // with success
    Event<std::string, GraphStatus> onNodeStatus; // a node's name, and what it came to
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
    void onEnable() override;
    void onDestroy() override { stopGraph(false); }

private:
    Keep<GraphNode> root;
    Keep<BehaviourGraph> built;
    bool running = false, paused = false, pausedByDisabling = false;
};

}
