/*
 * Implements the general nodes, which turn the statuses of their children, the blackboard, the
 * clock or events into a status of their own. Running makes the parent tick the same node again in
 * the next frame, so progress such as a position, a count or the remaining time is kept in fields
 * that `onStart` sets anew for each run. When a node ends, `GraphNode::tick` resets its children,
 * so the code here returns early without stopping them.
 */
#include "engine/graph/nodes.h"

#include "engine/scene/world.h"

namespace engine {

static bool failed(GraphStatus status) { return status == GraphStatus::Failure || status == GraphStatus::Error; }
static GraphStatus asStatus(bool success) { return success ? GraphStatus::Success : GraphStatus::Failure; }

// `at` stays on a running child, so the next frame continues there and doesn't repeat earlier
// ones. Children that finish at once follow each other in the same frame. Without children it
// succeeds.
GraphStatus SequenceNode::onTick() {
    for (; at < children.size(); ++at) {
        GraphStatus status = children[at]->tick();
        if (status == GraphStatus::Running || failed(status)) return status;
    }
    return GraphStatus::Success;
}

GraphStatus SelectorNode::onTick() {
    for (; at < children.size(); ++at) {
        GraphStatus status = children[at]->tick();
        // Running also returns here and keeps the place. Only a failure or an error leads to the
        // next child.
        if (!failed(status)) return status;
    }
    return GraphStatus::Failure;
}

GraphStatus ParallelNode::onTick() {
    bool all = true, any = false;
    for (auto& child : children) {
        // A child that has succeeded keeps that status until this node ends; ticking it again
        // would start it anew.
        GraphStatus status = child->status() == GraphStatus::Success ? GraphStatus::Success : child->tick();
        if (failed(status)) return status;
        all &= status == GraphStatus::Success;
        any |= status == GraphStatus::Success;
    }
    // With the statuses Success, Running and Running, `all` is false and `any` is true, so only
    // `untilFirst` ends the node. Without children, `all` stays true and it succeeds.
    return all || (any && untilFirst) ? GraphStatus::Success : GraphStatus::Running;
}
// Drawn once per run, so a child that takes several frames isn't swapped for another.
void RandomNode::onStart() { at = children.empty() ? 0 : size_t(chance().range(0, int(children.size()))); }

// An error is passed on as it is, so a broken child doesn't count as a success.
GraphStatus InvertNode::onTick() {
    if (children.empty()) return GraphStatus::Failure;
    GraphStatus status = children[0]->tick();
    return status == GraphStatus::Running || status == GraphStatus::Error ? status
                                                                          : asStatus(status == GraphStatus::Failure);
}
GraphStatus RepeatNode::onTick() {
    if (children.empty()) return GraphStatus::Failure;
    GraphStatus status = children[0]->tick();
    if (status == GraphStatus::Running) return status;
    if (untilFailure && failed(status)) return GraphStatus::Success;
    ++done;
    // With `times` at 3, the first two rounds return Running and the third returns Success. A
    // failed round counts too, unless `untilFailure` has ended the node above.
    return times >= 0 && done >= times ? GraphStatus::Success
                                       : GraphStatus::Running; // the next round begins in the next frame
}
// The variable is compared at each tick, so a change also ends a child that is still running.
GraphStatus GuardNode::onTick() {
    Blackboard* board = blackboard();
    if (children.empty() || !board || !(board->get(variable) == is)) return GraphStatus::Failure;
    return children[0]->tick();
}

// With 1 second and frames of 0.25, this starts at 1.25. The first tick leaves 1, and the fifth
// reaches 0, four frames after the start.
void WaitNode::onStart() { remaining = seconds + agent().world().clock.frameTime; } // the first tick subtracts it
GraphStatus WaitNode::onTick() {
    remaining -= agent().world().clock.frameTime;
    return remaining <= 0 ? GraphStatus::Success : GraphStatus::Running;
}

void WaitForEventNode::onStart() {
    heard = false;
    owner().onEvent.removeKey(listener);
    listener = owner().onEvent.add(*this, [this](const std::string& name, const Value& given, Object*) {
        // The first matching event wins; later ones don't replace its value before the next tick.
        // Events from before the start are missed.
        if (heard || name != event) return;
        heard = true;
        // A bound variable receives this after the next tick, when the fields are written back.
        value = given;
    });
}
void WaitForEventNode::onStop() { owner().onEvent.removeKey(listener); }

GraphStatus CheckNode::onTick() {
    Value now = blackboard() ? blackboard()->get(variable) : Value();
    if (compare == Compare::Equal || compare == Compare::NotEqual)
        return asStatus((now == to) == (compare == Compare::Equal));
    // Order is defined for numbers only, so a missing variable fails here, whereas the tests for
    // equality accept any kind.
    if (!now.isNumber() || !to.isNumber()) return GraphStatus::Failure;
    double a = now.number(), b = to.number();
    switch (compare) {
    case Compare::Less: return asStatus(a < b);
    case Compare::LessOrEqual: return asStatus(a <= b);
    case Compare::Greater: return asStatus(a > b);
    default: return asStatus(a >= b);
    }
}
// Fails without a blackboard or if the variable's kind refuses the value.
GraphStatus SetNode::onTick() { return asStatus(blackboard() && blackboard()->set(variable, to)); }

GraphStatus CallNode::onTick() {
    for (Component* c : agent().components()) {
        const Class& type = classOf(*c);
        if (!type.method(call) || (!component.empty() && type.name != component && type.shortName() != component))
            continue;
        result = callMember(*c, call, arguments);
        // Only a returned false is a failure; other results, such as the number 0, are a success.
        return asStatus(result.kind() != Value::Kind::Flag || result.flag());
    }
    // The exception ends the node with the status Error.
    throw Error("{0} has no component with {1}", agent().name(), call);
}
GraphStatus SendEventNode::onTick() {
    GraphOwner* receiver = to ? to->get<GraphOwner>() : &owner();
    if (receiver) receiver->sendEvent(event, value, &owner());
    // Tells whether there was a receiver, not whether its graph was running and took the event.
    return asStatus(receiver);
}
// The nodes are kept for the next run unless another graph has been assigned since.
void SubGraphNode::onStart() {
    if (std::exchange(built, graph) != graph) children.clear();
}
GraphStatus SubGraphNode::onTick() {
    // Counts the calls of this method that are in progress. `Level` lowers it on every way out,
    // also after an exception.
    static int depth = 0; // number of nested graphs, to detect graphs that contain themselves
    struct Level {
        Level() { ++depth; }
        ~Level() { --depth; }
    } level;
    if (depth > 50) throw Error("behaviour graphs that contain each other: {0}", graph ? graph->name : "");
    // Built only when it is reached, one level at a time, so a graph that contains itself runs
    // into the limit above and isn't built endlessly.
    if (children.empty() && graph) children.push_back(graph->build(owner()));
    return children.empty() || !children[0] ? GraphStatus::Failure : children[0]->tick();
}

}

DESCRIBE_ENUM(engine::Compare, Equal, NotEqual, Less, LessOrEqual, Greater, GreaterOrEqual);
DESCRIBE(engine::SequenceNode, engine::GraphNode) {}
DESCRIBE(engine::SelectorNode, engine::GraphNode) {}
DESCRIBE(engine::ParallelNode, engine::GraphNode) { field<&Self::untilFirst>("untilFirst"); }
DESCRIBE(engine::RandomNode, engine::GraphNode) {}
DESCRIBE(engine::InvertNode, engine::GraphNode) {}
DESCRIBE(engine::RepeatNode, engine::GraphNode) { FIELDS(times, untilFailure); }
DESCRIBE(engine::GuardNode, engine::GraphNode) {
    // Content calls this field "key"; "variable" is the word that marks a binding.
    field<&Self::variable>("key");
    FIELDS(is);
}
DESCRIBE(engine::WaitNode, engine::GraphNode) { field<&Self::seconds>("seconds"); }
DESCRIBE(engine::WaitForEventNode, engine::GraphNode) { FIELDS(event, value); }
DESCRIBE(engine::CheckNode, engine::GraphNode) {
    field<&Self::variable>("key");
    FIELDS(compare, to);
}
DESCRIBE(engine::SetNode, engine::GraphNode) {
    field<&Self::variable>("key");
    FIELDS(to);
}
// `result` is listed so that it can be bound, which brings the return value to the blackboard.
DESCRIBE(engine::CallNode, engine::GraphNode) { FIELDS(component, call, arguments, result); }
DESCRIBE(engine::SendEventNode, engine::GraphNode) { FIELDS(event, value, to); }
DESCRIBE(engine::SubGraphNode, engine::GraphNode) { field<&Self::graph>("graph"); }
