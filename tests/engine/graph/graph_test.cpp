/*
 * Runs behaviour graphs, written as JSON, on an object in a small test world and checks their
 * results, their side effects and their variables. Patient holds the world and the object with its
 * Blackboard, GraphOwner and Visitor. Nodes act on the Visitor, whose collected text shows which
 * of them ran and in which order, while CountTask records its starts, pauses and stops. Time
 * passes only when a test advances the world, so a graph must be set and frames must run before a
 * result can be expected.
 */
#include "engine/animation/spline.h"
#include "engine/graph/nodes.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// Say returns false for "no", which makes the CallNode that calls it fail. The word is added to
// the text in either case, so a failed call can be seen too.
struct Visitor : Component {
    std::string said;
    bool Say(const std::string& what) {
        said += what;
        return what != "no";
    }
};
// Counts to a goal, by one in each frame.
struct CountTask : GraphTask {
    // Shared by all CountTasks: "<" for a start, "=" for a pause and ">" for a stop. A test that
    // reads it must clear it first.
    static inline std::string lines;
    int goal = 3, reached = 0;
    void onTaskStart() override { reached = 0, lines += "<"; }
    void onTaskUpdate() override {
        // A goal of 7 is the way to ask for a task that ends in failure; other goals end in
        // success.
        if (++reached >= goal) end(goal != 7);
    }
    void onStop() override { lines += ">"; }
    void onPause() override { lines += "="; }
};
struct BrokenTask : GraphTask {
    void onTaskUpdate() override { throw Error("out of ideas"); }
};
struct QuittingTask : GraphTask { // stops its graph when it is paused
    void onPause() override {
        // Stopping the graph may drop the node while its own function is still running. The
        // reference would then be empty.
        Ref<GraphNode> self = this;
        owner().stopGraph();
        EXPECT_TRUE(self) << "destroyed in its own function";
    }
};

// The world is declared first because the members below are initialised from it.
struct Patient {
    TestWorld world;
    SceneObject& body = world.create("Patient");
    Visitor& visitor = body.add<Visitor>();
    Blackboard& board = body.add<Blackboard>();
    GraphOwner& owner = body.add<GraphOwner>();

    // Only sets the graph. It starts by itself in a later frame unless a test starts it. Without
    // repeats, a finished graph stays finished, so its effects are seen once.
    void think(const char* json) {
        owner.graph = BehaviourGraph::parse(json, "thoughts");
        owner.repeats = false;
    }
    // Runs a graph for at most 20 frames. Running is returned if onStopped was not raised by then.
    GraphStatus outcome(const char* json) {
        GraphStatus result = GraphStatus::Running;
        think(json);
        auto key =
            owner.onStopped.add([&](bool success) { result = success ? GraphStatus::Success : GraphStatus::Failure; });
        owner.startGraph();
        world.frames(20);
        // The listener refers to a local variable and must be gone before the return. It is also
        // removed before stopGraph, so that stopping an unfinished graph cannot change the result
        // from Running.
        owner.onStopped.removeKey(key);
        owner.stopGraph();
        return result;
    }
};
}
DESCRIBE(Visitor, Component) { method<&Visitor::Say>("Say"); }
DESCRIBE(CountTask, GraphTask) { FIELDS(goal, reached); }
DESCRIBE(BrokenTask, GraphTask) {}
DESCRIBE(QuittingTask, GraphTask) {}

TEST(Graph, WaitsForItsEventThenActs) {
    Patient p;
    p.board.add("mood", "calm");
    p.think(R"({"type": "SequenceNode", "children": [
        {"type": "WaitForEventNode", "event": "punch", "value": {"variable": "strength"}},
        {"type": "CheckNode", "key": "strength", "compare": "Greater", "to": 10},
        {"type": "SetNode", "key": "mood", "to": "angry"},
        {"type": "CallNode", "call": "Say", "arguments": ["ouch"]}]})");
    int started = 0;
    p.owner.onStarted.add([&] { ++started; });
    p.world.frames(3);
    // The wrong event is ignored, although its value of 50 would pass the check for more than 10.
    p.owner.sendEvent("kiss", 50);
    p.world.frames(2);
    EXPECT_EQ(p.board.get<std::string>("mood"), "calm");
    // The value 20 is stored in strength, passes the check, and the remaining nodes finish within
    // one frame.
    p.owner.sendEvent("punch", 20);
    p.world.frames(1);
    EXPECT_EQ(p.board.get<std::string>("mood"), "angry");
    EXPECT_EQ(p.visitor.said, "ouch");
    EXPECT_EQ(started, 1);
    EXPECT_FALSE(p.owner.isRunning());
}

TEST(Graph, TasksReadTheirVariablesAndWriteThemBack) {
    Patient p;
    p.board.add("goal", 4);
    p.board.add("progress", VariableKind::Int);
    p.think(R"({"type": "CountTask", "goal": {"variable": "goal"}, "reached": {"variable": "progress"}})");
    p.owner.repeats = true;
    CountTask::lines.clear();
    p.world.frames(2);
    EXPECT_EQ(p.board.get<int>("progress"), 2);
    p.owner.pause();
    p.world.frames(5);
    EXPECT_EQ(p.board.get<int>("progress"), 2);
    p.owner.resume();
    // The count stands at 2 and goes to 3 in the next frame. With the old goal of 4 the task would
    // still be running there.
    p.board.set("goal", 3); // a running task reads the new value
    p.world.frames(1);
    EXPECT_EQ(CountTask::lines, "<=>");
    p.world.frames(1);
    EXPECT_EQ(p.board.get<int>("progress"), 1); // the task has started again
    // Hiding the object pauses the task rather than restarting it: the count goes from 1 to 2
    // afterwards, and the pause adds the second "=".
    p.body.setActive(false);
    p.world.frames(5);
    p.body.setActive(true);
    p.world.frames(1);
    EXPECT_EQ(p.board.get<int>("progress"), 2);
    p.owner.stopGraph();
    EXPECT_EQ(CountTask::lines, "<=><=>");
}

TEST(Graph, StaysPausedWhenItsObjectIsHidden) {
    Patient p;
    p.board.add("goal", 50);
    p.board.add("progress", VariableKind::Int);
    p.think(R"({"type": "CountTask", "goal": {"variable": "goal"}, "reached": {"variable": "progress"}})");
    p.world.frames(2);
    p.body.setActive(false);
    // The pause is asked for while the hidden object has already halted the graph. Showing the
    // object again must not undo it.
    p.owner.pause();
    p.body.setActive(true);
    p.world.frames(5);
    EXPECT_EQ(p.board.get<int>("progress"), 2);
    p.owner.resume();
    p.world.frames(1);
    EXPECT_EQ(p.board.get<int>("progress"), 3);
}

TEST(Graph, NodesAfterAPauseWaitForItsEnd) {
    Patient p;
    // The first node pauses its own graph from within the sequence, so the sequence must not go on
    // to the next child in the same frame. Type names are also accepted with their namespace.
    p.think(R"({"type": "engine.SequenceNode", "children": [
        {"type": "engine.CallNode", "call": "PauseBehaviour"},
        {"type": "engine.CallNode", "call": "Say", "arguments": ["on"]}]})");
    p.owner.startGraph();
    p.world.frames(5);
    EXPECT_EQ(p.visitor.said, "");
    p.owner.resume();
    p.world.frames(5);
    EXPECT_EQ(p.visitor.said, "on");
    EXPECT_FALSE(p.owner.isRunning());
}

TEST(Graph, PauseMayStopIt) {
    Patient p;
    p.think(R"({"type": "QuittingTask"})");
    p.world.frames(2);
    // onPause calls stopGraph, so the graph ends while pause is still at work on it.
    p.owner.pause();
    EXPECT_FALSE(p.owner.isRunning());
}

TEST(Graph, DoesNotWaitWhilePaused) {
    Patient p;
    p.think(R"({"type": "WaitNode", "seconds": 0.5})");
    p.world.run(0.2);
    p.owner.pause();
    p.world.run(1);
    p.owner.resume();
    p.world.run(0.2);
    // 0.4 of 0.5 seconds have counted; the paused second has not. The next 0.2 seconds complete
    // the wait.
    EXPECT_TRUE(p.owner.isRunning());
    p.world.run(0.2);
    EXPECT_FALSE(p.owner.isRunning());
}

TEST(Graph, NodesDeriveTheirResultFromTheirChildren) {
    Patient p;
    auto Success = GraphStatus::Success, Failure = GraphStatus::Failure, Running = GraphStatus::Running;
    p.board.add("open", true);
    // Each case gives the wanted result, the graph and the words said. A sequence ends at its
    // first failure and a selector at its first success, so "c" is not said. A failing child ends
    // a parallel node despite the wait of 100 seconds. Twenty frames are enough for a wait of 0.2
    // seconds but not for 0.5.
    struct {
        GraphStatus wanted;
        const char *json, *said;
    } cases[] = {
        {Failure,
         R"({"type": "SequenceNode", "children": [{"type": "CallNode", "call": "Say", "arguments": ["no"]}, {"type": "CallNode", "call": "Say", "arguments": ["b"]}]})",
         "no"},
        {Success,
         R"({"type": "SelectorNode", "children": [{"type": "CallNode", "call": "Say", "arguments": ["no"]}, {"type": "CallNode", "call": "Say", "arguments": ["b"]}, {"type": "CallNode", "call": "Say", "arguments": ["c"]}]})",
         "nob"},
        {Success,
         R"({"type": "ParallelNode", "children": [{"type": "CountTask"}, {"type": "CallNode", "call": "Say", "arguments": ["a"]}]})",
         "a"},
        {Failure,
         R"({"type": "ParallelNode", "children": [{"type": "CountTask", "goal": 7}, {"type": "WaitNode", "seconds": 100}]})",
         ""},
        {Success, R"({"type": "InvertNode", "children": [{"type": "CountTask", "goal": 7}]})", ""},
        {Success,
         R"({"type": "RepeatNode", "times": 3, "children": [{"type": "CallNode", "call": "Say", "arguments": ["x"]}]})",
         "xxx"},
        {Success,
         R"({"type": "RepeatNode", "untilFailure": true, "children": [{"type": "CallNode", "call": "Say", "arguments": ["no"]}]})",
         "no"},
        {Success, R"({"type": "GuardNode", "key": "open", "children": [{"type": "CountTask"}]})", ""},
        {Failure, R"({"type": "GuardNode", "key": "open", "is": false, "children": [{"type": "CountTask"}]})", ""},
        {Success, R"({"type": "WaitNode", "seconds": 0.2})", ""},
        {Running, R"({"type": "WaitNode", "seconds": 0.5})", ""},
        {Failure, R"({"type": "BrokenTask"})", ""},
        // Nothing runs after a node has stopped the graph.
        {Success,
         R"({"type": "SequenceNode", "children": [{"type": "ParallelNode", "children": [{"type": "CallNode", "call": "StopBehaviour"}, {"type": "CallNode", "call": "Say", "arguments": ["a"]}]}, {"type": "CallNode", "call": "Say", "arguments": ["b"]}]})",
         ""},
    };
    for (auto& c : cases) {
        // The cases share one Visitor, so the text of the last case must go.
        p.visitor.said.clear();
        EXPECT_EQ(p.outcome(c.json), c.wanted) << c.json;
        EXPECT_EQ(p.visitor.said, c.said) << c.json;
    }
    EXPECT_EQ(p.world.logged("out of ideas"), 1u);
}

TEST(Graph, NestedGraphsShareVariables) {
    Patient p;
    content().put("graphs/greet",
                  BehaviourGraph::parse(R"({"type": "SetNode", "key": "greeted", "to": true})", "greet"));
    EXPECT_EQ(p.outcome(R"({"type": "SubGraphNode", "graph": {"asset": "graphs/greet"}})"), GraphStatus::Success);
    EXPECT_TRUE(p.board.get<bool>("greeted"));
    // The graph is stored empty and then filled with a node that names its own path, so it
    // contains itself. Running it must end in failure and one message, not in endless recursion.
    auto endless = make<BehaviourGraph>();
    content().put("graphs/endless", endless);
    auto inner = BehaviourGraph::parse(R"({"type": "SubGraphNode", "graph": {"asset": "graphs/endless"}})", "endless");
    *endless = *inner;
    EXPECT_EQ(p.outcome(R"({"type": "SubGraphNode", "graph": {"asset": "graphs/endless"}})"), GraphStatus::Failure);
    EXPECT_EQ(p.world.logged("contain each other"), 1u);
}

TEST(Graph, NestedGraphCanComeFromAVariable) {
    Patient p;
    p.think(R"({"type": "SubGraphNode", "graph": {"variable": "plan"}})");
    p.owner.repeats = true;
    // The owner and its graph stay the same while the variable changes. The graph runs once per
    // frame and reads the variable anew, which gives two words for each plan.
    for (const char* word : {"a", "b"}) {
        auto plan =
            BehaviourGraph::parse(format(R"({"type": "CallNode", "call": "Say", "arguments": ["{0}"]})", word), word);
        p.board.set("plan", Value(plan));
        p.world.frames(2);
    }
    EXPECT_EQ(p.visitor.said, "aabb");
}

TEST(Graph, ErrorsInContentNameTheirLocation) {
    struct {
        const char *json, *says;
    } cases[] = {
        {R"({"type": "SequenceNode", "children": [{"type": "Visitor"}]})", "children/0: there is no node Visitor"},
        {R"({"type": "WaitNode", "minutes": 1})", "minutes: engine.WaitNode has no such field"},
        {R"({"type": "WaitNode", "minutes": {"variable": "x"}})", "has no such field"},
        {R"(["WaitNode"])", "a node wants its \"type\""}};
    for (auto& c : cases) {
        try {
            BehaviourGraph::parse(c.json, "test");
            ADD_FAILURE() << c.json;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << error.what();
        }
    }
}

TEST(Blackboard, VariablesKeepTheirTypes) {
    Patient p;
    SceneObject& path = p.world.create("Path");
    SplineContainer& spline = path.add<SplineContainer>();
    p.board.add("count", 1);
    p.board.add("speed", 0.5);
    p.board.add("way", VariableKind::Spline);
    p.board.add("door", VariableKind::Object);
    Value told;
    p.board.onChanged.add([&](const std::string&, const Value& value) { told = value; });
    // The whole number is converted to the variable's type, and the listener receives the
    // converted value.
    EXPECT_TRUE(p.board.set("speed", 3));
    EXPECT_EQ(p.board.get("speed").kind(), Value::Kind::Number);
    EXPECT_EQ(told.kind(), Value::Kind::Number);
    EXPECT_FALSE(p.board.set("count", "many"));
    EXPECT_EQ(p.board.get<int>("count"), 1);
    EXPECT_EQ(p.board.get<Vector3>("count"), Vector3(0)); // the default, because the variable has another type
    // An object given to a spline variable is stored as the SplineContainer on it, whereas an
    // object variable refuses a component.
    EXPECT_TRUE(p.board.set("way", path));
    EXPECT_EQ(p.board.get<SplineContainer*>("way"), &spline);
    EXPECT_FALSE(p.board.set("door", p.visitor));
    // Setting an unknown name adds a variable, whose kind comes from the value.
    EXPECT_TRUE(p.board.set("new", Vector3(1)));
    EXPECT_EQ(p.board.find("new")->kind, VariableKind::Vector3);
    path.destroyNow();
    EXPECT_TRUE(p.board.get("way").isNone());

    Blackboard::shared().push_back({"night", VariableKind::Bool, true});
    EXPECT_TRUE(p.board.get<bool>("night"));
    // A shared variable is changed for all boards: another one, added later, reads false as well.
    p.board.set("night", false);
    EXPECT_FALSE(p.world.create("Other").add<Blackboard>().get<bool>("night"));
}

TEST(Graph, CanBeControlledByScripts) {
    Patient p;
    Vm vm;
    vm.setGlobal("patient", Value(p.body));
    // The owner has no graph yet, and starting it must do no harm. The globals board and owner
    // stay available to the later scripts.
    vm.run(R"(
        board = patient:GetComponent("engine.Blackboard")
        board:AddVariable("can_move", true)
        board:SetValue("can_move", false)
        owner = patient:GetComponent("engine.GraphOwner")
        owner.OnEvent:add(function(name, value) heard = name .. value end)
        owner:StartBehaviour()
    )");
    EXPECT_EQ(vm.run("return board:GetValue('can_move')"), Value(false));
    p.think(R"({"type": "WaitNode", "seconds": 9})");
    vm.run("owner:StartBehaviour() owner:SendEvent('hello', 5)");
    EXPECT_EQ(vm.global("heard"), Value("hello5"));
}
