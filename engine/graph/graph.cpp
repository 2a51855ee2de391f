/*
 * Builds trees of nodes from JSON and runs them one step per frame. `parse` builds a tree once as
 * a check, and each owner builds its own in `startGraph`; `onFrame` then ticks the root, which
 * ticks its children. Around each callback of a node, its bound fields are exchanged with the
 * blackboard. A callback may stop, pause or restart its own graph, so the code holds on to the
 * nodes it is running and looks at their state again after each call.
 */
#include "engine/graph/graph.h"

#include "engine/animation/reader.h"
#include "engine/scene/world.h"

namespace engine {

// --- a node

SceneObject& GraphNode::agent() const { return theOwner->object(); }
Blackboard* GraphNode::blackboard() const { return theOwner->blackboard; }

// Only a variable that has changed since the last exchange is written to its field. A missing
// variable leaves the field alone.
void GraphNode::readBound() {
    Blackboard* board = blackboard();
    if (!board) return;
    for (Binding& binding : bindings) {
        const Variable* variable = board->find(binding.variable);
        if (!variable || variable->value == binding.variableValue) continue;
        binding.variableValue = variable->value;
        binding.field->write(this, variable->value);
        // The field may store the value in another form. Reading it back keeps `writeBound` from
        // taking that for a change by the node.
        binding.fieldValue = binding.field->read(this, this);
    }
}

void GraphNode::writeBound() {
    Blackboard* board = blackboard();
    if (!board) return;
    for (Binding& binding : bindings) {
        Value present = binding.field->read(this, this);
        if (present == binding.fieldValue) continue;
        board->set(binding.variable, present);
        // The blackboard may convert or refuse the value. If a whole 3 goes to a Float variable,
        // 3.0 is remembered here, and the next `readBound` sees no change. As `fieldValue` is
        // updated in either case, a refused value isn't tried again at every call.
        binding.variableValue = board->get(binding.variable);
        binding.fieldValue = present;
    }
}
template <class Call> void GraphNode::call(Call&& work) {
    readBound();
    work();
    // The work may have destroyed the owner, through which the blackboard is reached.
    if (theOwner) writeBound();
}

GraphStatus GraphNode::tick() {
    // When a child stops the graph, it returns Resting, which a sequence doesn't take for a
    // failure. The sequence goes on to its next child, and this line keeps that child from
    // starting.
    if (isDiscarded) return now; // the previous node has stopped the graph
    // If the previous node has paused the graph or hidden its object, this one runs once the graph continues.
    if (theOwner->isPaused() || !theOwner->isActive()) return GraphStatus::Running;
    Keep<GraphNode> self = this; // the node may stop its graph, which destroys the nodes
    bool starts = now != GraphStatus::Running;
    // Set before the callbacks, so that a reset during them can be recognized by a different
    // status.
    now = GraphStatus::Running;
    GraphStatus result = GraphStatus::Error;
    bool works = guarded("a node of a behaviour graph", [&] {
        if (starts) call([&] { onStart(); });
        if (now == GraphStatus::Running) call([&] { result = onTick(); });
    });
    if (now != GraphStatus::Running) return now; // the node was reset during the call
    // `now` has its final value before `onStop` runs, so a `reset` from there doesn't call
    // `onStop` a second time.
    now = works ? result : GraphStatus::Error;
    if (now != GraphStatus::Running) {
        guarded("a node's end", [&] { call([&] { onStop(); }); });
        // Stops children that still run, such as those of a parallel node that has failed, and
        // clears old results, which the next run would otherwise take for its own.
        for (auto& child : children) child->reset();
    }
    // Raised at the start and at the end, not at each step. A node that does both in one tick
    // raises it once, with the final status.
    if (theOwner && !name.empty() && (starts || now != GraphStatus::Running)) theOwner->onNodeStatus.raise(name, now);
    return now;
}

// Children stop before their parent. The status changes first, so a nested reset finds nothing
// left to stop, and `onStop` is called only for a node that was running.
void GraphNode::reset() {
    bool ran = now == GraphStatus::Running;
    now = GraphStatus::Resting;
    for (auto& child : children) child->reset();
    if (ran && theOwner) guarded("a node's end", [&] { call([&] { onStop(); }); });
}
void GraphNode::discard() {
    isDiscarded = true;
    for (auto& child : children) child->discard();
}
// The status stays Running, so the next tick continues with `onTick` and doesn't call `onStart`
// again.
void GraphNode::pause() {
    if (now != GraphStatus::Running) return;
    Keep<GraphNode> self = this; // as in `tick`
    guarded("a node's pause", [&] { call([&] { onPause(); }); });
    for (auto& child : children) child->pause();
}

// --- reading from content

namespace {
class GraphReader : public AnimationReader {
public:
    using AnimationReader::AnimationReader;

    struct Bound {
        const Field* field;
        std::string variable;
    };
    // Creates one node without its children. A field whose value is an object with the key
    // "variable" isn't read but collected in `bound`, because there is no owner here whose
    // blackboard could be asked.
    Keep<GraphNode> node(const Json& json, std::vector<Bound>& bound) {
        if (!json.is_object() || !json.contains("type") || !json["type"].is_string()) fail("a node wants its \"type\"");
        const Class* type = Class::find(json["type"].get<std::string>());
        if (!type || !type->isA(classOf<GraphNode>()) || !type->create)
            fail("there is no node " + json["type"].get<std::string>());
        Keep<GraphNode> made(static_cast<GraphNode*>(type->create()));
        for (auto& [name, value] : json.items()) {
            if (name == "type" || name == "children") continue;
            if (!value.is_object() || !value.contains("variable")) {
                readField(*type, made.get(), name, value);
                continue;
            }
            Step step(*this, name);
            const Field* field = type->field(name);
            if (!field) fail(type->name + " has no such field");
            if (field->type->inPlace() || !value["variable"].is_string()) fail("cannot be bound to a variable");
            bound.push_back({field, value["variable"].get<std::string>()});
        }
        return made;
    }
};
}

// Builds the children before it hands their parent to `finish`, so `finish` sees the leaves first
// and the root last.
static Keep<GraphNode> buildNode(GraphReader& reader, const Json& json,
                                 const std::function<void(GraphNode&, std::vector<GraphReader::Bound>&)>& finish) {
    std::vector<GraphReader::Bound> bound;
    Keep<GraphNode> made = reader.node(json, bound);
    if (auto list = json.find("children"); list != json.end()) {
        JsonReader::Step all(reader, "children");
        if (!list->is_array()) reader.fail("wants a list");
        for (size_t i = 0; i < list->size(); ++i) {
            JsonReader::Step one(reader, i);
            made->children.push_back(buildNode(reader, (*list)[i], finish));
        }
    }
    finish(*made, bound);
    return made;
}

Keep<BehaviourGraph> BehaviourGraph::parse(std::string_view text, const std::string& name) {
    auto graph = make<BehaviourGraph>();
    graph->name = name;
    // The JSON is kept because each start of a graph builds new nodes from it.
    graph->json = std::make_shared<const Json>(parseJson(text, name));
    GraphReader reader(name);
    buildNode(reader, *graph->json, [](auto&, auto&) {}); // only to find errors early
    return graph;
}

Keep<GraphNode> BehaviourGraph::build(GraphOwner& owner) const {
    if (!json) return nullptr;
    GraphReader reader(name);
    return buildNode(reader, *json, [&](GraphNode& node, auto& bound) {
        node.theOwner = owner;
        // The variable's remembered value starts as None, so the first call copies any other value
        // to the field. The field's own value is remembered as it is, so its default isn't written
        // to the blackboard.
        for (auto& [field, variable] : bound) node.bindings.push_back({field, variable, {}, field->read(&node, &node)});
    });
}

static AssetReader readsGraphs(classOf<BehaviourGraph>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    return BehaviourGraph::parse(file.text(), file.address);
});
static AssetReader readsBlackboards(classOf<BlackboardAsset>, {".json"}, [](const AssetFile& file) -> Keep<Asset> {
    auto made = make<BlackboardAsset>();
    AnimationReader(file.address).readAsset(*made, file.text());
    return made;
});

// --- the owner of a graph

void GraphOwner::onStart() {
    // If a script has already started and paused the graph, `startGraph` would resume it.
    if (startsByItself && graph && !running) startGraph();
}
// Tells the nodes but doesn't set `paused`, so the graph continues without `resume` once its
// object is active again.
void GraphOwner::onDisable() {
    if (running && !paused) root->pause();
}

// A running graph is only resumed; `restart` begins anew.
void GraphOwner::startGraph() {
    if (running) return resume();
    if (!graph) return;
    if (!blackboard) blackboard = object().get<Blackboard>();
    root = graph->build(*this);
    running = root;
    paused = false;
    if (running) onStarted.raise();
}
void GraphOwner::stopGraph(bool success) {
    // Cleared first, so a nested stop from a node or a listener does nothing.
    if (!std::exchange(running, false)) return;
    paused = false;
    // The root is detached before the nodes' `onStop` runs. Discarding them then keeps a tick that
    // is still under way from starting more of them.
    if (auto old = std::exchange(root, nullptr)) old->reset(), old->discard();
    onStopped.raise(success);
}
void GraphOwner::pause() {
    if (!running || std::exchange(paused, true)) return;
    root->pause();
}
void GraphOwner::resume() { paused = false; }
// Listeners of `onStopped` get true here, the default of `stopGraph`.
void GraphOwner::restart() {
    stopGraph();
    startGraph();
}
// A paused graph still receives events, a stopped one doesn't.
void GraphOwner::sendEvent(const std::string& name, const Value& value, Object* sender) {
    if (running) onEvent.raise(name, value, sender ? sender : this);
}

void GraphOwner::onFrame() {
    if (!running || paused) return;
    Keep<GraphNode> ticked = root;
    GraphStatus result = ticked->tick();
    // If the root has changed, the tick stopped or restarted the graph, and the result belongs to
    // the old tree.
    if (result == GraphStatus::Running || root != ticked) return;
    // This also applies after a failure or an error, and `onStopped` isn't raised between rounds.
    if (repeats) ticked->reset(); // starts again in the next frame
    else stopGraph(result == GraphStatus::Success);
}

}

DESCRIBE_ENUM(engine::GraphStatus, Failure, Success, Running, Resting, Error, Optional);
DESCRIBE(engine::GraphNode, engine::Object) {
    FIELDS(name);
    PROPERTIES(status);
}
DESCRIBE(engine::GraphTask, engine::GraphNode) { method<&Self::end>("EndAction"); }
DESCRIBE(engine::BehaviourGraph, engine::Asset) {}
DESCRIBE(engine::GraphOwner, engine::Component) {
    FIELDS(graph, blackboard);
    field<&Self::repeats>("repeat");
    FIELDS(startsByItself);
    event<&Self::onStarted>("OnStarted");
    event<&Self::onStopped>("OnStopped");
    event<&Self::onNodeStatus>("OnNodeStatus");
    event<&Self::onEvent>("OnEvent");
    method<&Self::startGraph>("StartBehaviour");
    method<&Self::stopGraph>("StopBehaviour").defaults(true);
    method<&Self::pause>("PauseBehaviour");
    method<&Self::resume>("ResumeBehaviour");
    method<&Self::restart>("RestartBehaviour");
    method<&Self::sendEvent>("SendEvent").defaults(engine::Value(), engine::Value());
    method<&Self::isRunning>("IsRunning");
    method<&Self::isPaused>("IsPaused");
    method<&Self::status>("GetStatus");
}
