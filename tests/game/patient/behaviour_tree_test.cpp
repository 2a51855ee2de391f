/*
 * Exercises ExtensionsBehaviourTree, the bridge between a patient in the scene and the Lua table
 * that scripts attach to it. Calls on the bridge come out as calls of functions in that table, as
 * events for the observer or as changes to the patient's Blackboard, and answers from Lua are
 * converted back. The last tests add a DynamicBehaviourTreeLoader, whose graph is steered by
 * Blackboard variables and reports its progress through the bridge.
 */
#include "game/patient/extensions_behaviour_tree.h"

#include "engine/animation/animator.h"
#include "engine/content/content.h"
#include "game/patient/dynamic_behaviour_tree_loader.h"
#include "game/scripts/lua_manager.h"
#include "game/scripts/observer.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// A patient whose script object records the calls it gets.
struct Scripted {
    // Must stay the first member, since the patient is created in it. Members are destroyed in
    // reverse order, so the Vm goes before the world.
    TestWorld world;
    Vm vm;
    SceneObject& patient = world.create("b_00001_1");
    Blackboard& board = patient.add<Blackboard>();
    GraphOwner& owner = patient.add<GraphOwner>();
    ExtensionsBehaviourTree& bridge = patient.add<ExtensionsBehaviourTree>();

    Scripted() {
        vm.setGlobal("b", Value(bridge));
        vm.setGlobal("patient", Value(patient));
        // Apart from uid, a lookup in recorder finds no field, so __index supplies a function that
        // appends its name and arguments to calls. It returns the global answer, which is nil
        // until a test sets it. The assert makes sure that the bridge passes the table itself as
        // the first argument. Numbers keep their Lua type in the text: an integer gives 4, a float
        // 4.0.
        vm.run(R"lua(
            calls = ""
            recorder = setmetatable({uid = 7}, {__index = function(_, name)
                return function(self, ...)
                    assert(self == recorder)
                    local words = {}
                    for i, word in ipairs({...}) do words[i] = tostring(word == patient and "patient" or word) end
                    calls = calls .. name .. "(" .. table.concat(words, ", ") .. ")"
                    return answer
                end
            end}))lua");
    }
    std::string calls(const std::string& call) {
        vm.run("calls = '' " + call);
        return vm.global("calls").text();
    }
};
}

TEST(BehaviourBridge, CallsTheScriptsWhenSomethingHappensToThePatient) {
    Scripted s;
    // Whether a missing script object is logged, or also a missing function.
    enum Logs { Nothing, NoTable, Both };
    struct {
        const char *call, *calls;
        Logs logs = Nothing;
    } cases[] = {
        {"OnTreeStarted()", "on_behaviour_tree_start_callback()"},
        {"NotifyNpcShattered()", "notify_npc_shattered()"},
        {"StartMoveToSeat()", "on_start_move_to_seat()"},
        {"StartMoveToDoctor()", "on_start_move_to_doctor()"},
        {"StartLeavingDoctor()", "on_start_leaving_doctor()"},
        {"NotifyMovementComplete()", "on_movement_complete_callback()", NoTable},
        {"CallLuaFunc(5)", "on_call_lua_func(5)", NoTable},
        {"NotifyTreatmentComplete()", "notify_treatment_complete()", NoTable},
        {"NotifyTreatmentStart()", "notify_treatment_start()", NoTable},
        {"SetNpcBaseValueByIntValue(10001, 4)", "set_npc_base_value(10001, 4)", Both},
        {"SetNpcBaseValueByFloatValue(10001, 4)", "set_npc_base_value(10001, 4.0)", Both},
        {"SetNpcColdVirusInside(1)", "set_npc_base_value(10013, 1)"},
        {"PlayGrabbedEffect(patient)", "play_grabbed_effect(patient)"},
        {"PlayThunderEffect(patient)", "play_thunder_effect(patient)"},
        {"NpcStruckByLightning()", "struck_by_lightning()"},
        {"NpcStruckByLightningOff()", "struck_by_lightning_off()"},
        {"NotifyNpcFall()", "notify_npc_iceshell_fall()"},
        {"NotifyNpcEnablePuppet()", "notify_npc_enable_puppet()"},
        {"NpcTummyOnPrick(true, patient)", "on_prick(true, patient)"},
        {"NpcOnPrick(patient, true, patient)", ""}, // only pricks in the belly are reported
        {"OnPropEnterEar(10039, true)", "update_detailed_value(100092, 10039)"},
        {"OnPropLeaveEar(false)", "update_detailed_value(100091, 0)"},
        {"SetNpcTemperature(38)", "set_npc_value_by_treatment(1000404, 38.0)"},
        {"OnPropEnterBody(10012)", "set_npc_value_by_treatment(1005301, 2)"},
        {"OnPropLeaveBody(10012)", "set_npc_value_by_treatment(1005301, 0)"},
        {"OnPropEnterBody(10035)", "set_npc_value_by_treatment(1005502, 4)"},
        {"OnPropEnterBody(10013)", ""},
        {"OnHitOtherProp()", "hit_other_prop()"},
        {"PlayPullSound(patient)", "play_pull_out_from_npc_sound(patient)"},
        {"NpcStopAnimator()", "stop_animator_play()enable_all_force(false)"},
        {"NpcPlayAnimator()", "recover_animator_play()enable_all_force(true)"},
        {"NpcForceDie()", "force_die()"},
        {"CallLuaFunction('f', 'a', 'b')", "f()", Both},
        {"CallLuaFunction('set_tongue_out', true)", "set_tongue_out(true)", Both},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.call);
        auto check = [&](const char* table, const std::string& calls, size_t errors) {
            // The table is attached before the log is cleared, so only lines logged by the tested
            // call are counted.
            s.vm.run(std::string("b:SetLuaObject(") + table + ")");
            s.world.lines.clear();
            EXPECT_EQ(s.calls(std::string("b:") + c.call), calls) << table;
            EXPECT_EQ(s.world.lines.size(), errors) << table;
        };
        // Each call meets a table with every function, one with none and no table at all. For
        // example, CallLuaFunc is silent on an empty table and logs one line on nil, while
        // SetNpcBaseValueByIntValue logs one line in both cases.
        check("recorder", c.calls, 0);
        check("{}", "", c.logs == Nothing || !*c.calls ? 0 : 1);
        check("nil", "", c.logs == Nothing ? 0 : 1);
        // Looks at the log of the nil check, the last to run. The calls marked Both log a
        // different text.
        EXPECT_EQ(s.world.logged("luaObject is null"), c.logs == NoTable ? 1u : 0u);
    }
}

TEST(BehaviourBridge, ReadsValuesFromTheScripts) {
    Scripted s;
    EXPECT_EQ(s.bridge.GetUID(), 0);
    EXPECT_FALSE(s.bridge.NpcIsFrozen());
    s.vm.run("b.LuaObject = recorder");
    EXPECT_EQ(s.bridge.GetUID(), 7);
    s.vm.run("answer = true");
    EXPECT_TRUE(s.bridge.NpcIsFrozen());
    EXPECT_FALSE(s.bridge.GetNpcLuaObject());
    s.vm.run("answer = {name = 'Ann'}");
    // A table counts as true in Lua, but the bridge accepts only a real boolean here.
    EXPECT_FALSE(s.bridge.NpcIsFrozen());
    EXPECT_EQ(s.bridge.GetNpcLuaObject()->get("name"), Value("Ann"));
    for (int i = 0; i < 20; ++i) { // with and without fever
        s.vm.run("calls = '' b:OnPropEnterBody(10010)");
        // Skips "set_npc_value_by_treatment(", a seven-digit id and ", ", which are 27 + 7 + 2 =
        // 36 characters. stod then stops at the closing bracket.
        double hot = std::stod(s.vm.global("calls").text().substr(36));
        s.vm.run("calls = '' b:OnPropLeaveBody(10010)");
        double well = std::stod(s.vm.global("calls").text().substr(36));
        EXPECT_TRUE(hot >= 39 && hot <= 49 && hot == std::floor(hot)) << hot;
        EXPECT_TRUE(well == 35 || well == 36) << well;
    }
    // Destroying a copy must not send on_destroy to the script object of the original.
    EXPECT_EQ(s.calls("engine.Instantiate(b.object):DestroyNow()"), ""); // the original stays
    EXPECT_EQ(s.calls("b:OnDestroy()"), "on_destroy()");
    EXPECT_FALSE(s.bridge.GetLuaObject());
}

TEST(BehaviourBridge, DispatchesPunchesToAllListeners) {
    TestWorld world;
    auto& scripts = Varnholt::LuaManager::Instance();
    // The observer is reached through the manager's own Vm, so the script has to run in this one
    // and Scripted cannot be used.
    scripts.luaEnv = std::make_unique<Vm>();
    Vm& vm = *scripts.luaEnv;
    auto& bridge = world.create("b_00001_1").add<ExtensionsBehaviourTree>();
    vm.setGlobal("b", Value(bridge));
    vm.run(R"(heard = ''
        app = {observer = {cs_dispatch = function(self, id, values) heard = heard .. id .. ':' .. table.concat(values, ',') .. ' ' end}}
        b.LuaObject = {on_get_npc_tran = function() return 3, 'x', 5 end})");
    Observer::Instance().OnInit();
    // The first punch passes on the three values from on_get_npc_tran. With an empty table the
    // event is still sent, without values, as is 1006. Without a table nothing is sent and one
    // line is logged.
    vm.run("b:OnNpcPunch() b.LuaObject = {} b:OnNpcPunch() b:SendCallbackEvent(1006) b.LuaObject = nil b:OnNpcPunch()");
    EXPECT_EQ(vm.global("heard"), Value("3005:3,x,5 3005: 1006: "));
    EXPECT_EQ(world.logged("luaObject is null"), 1u);
}

TEST(BehaviourBridge, VariablesKeepTheirType) {
    Scripted s;
    s.board.add("humanstate_id", 1);
    s.board.add("speed", 1.5f);
    s.board.add("can_move", false);
    struct {
        const char *key, *value;
        Value stored;
    } cases[] = {
        {"humanstate_id", "2.5", 2}, {"humanstate_id", "3.5", 4}, {"humanstate_id", "'7'", 7}, {"speed", "3", 3.0},
        {"speed", "'0.5'", 0.5},     {"can_move", "true", true},  {"new", "'x'", "x"},         {"gone", "nil", Value()},
    };
    // An existing variable keeps its type and the new value is converted: for an integer, 2.5
    // becomes 2 and 3.5 becomes 4, so halves go to the even neighbour. An unknown key takes the
    // type of the value.
    for (auto& c : cases) {
        s.vm.run(std::string("b:SetBlackboardVariable('") + c.key + "', " + c.value + ")");
        Value stored = s.bridge.GetBlackboardVariable(c.key);
        EXPECT_EQ(stored, c.stored) << c.key << " = " << c.value;
        EXPECT_EQ(stored.kind(), c.stored.kind()) << c.key << " = " << c.value;
    }
    EXPECT_EQ(s.world.logged("SetBlackboardVariable humanstate_id is"), 3u);
    EXPECT_FALSE(s.bridge.GetBlackboardVariable("unknown"));
    s.bridge.AddBodyGuardVar();
    EXPECT_EQ(s.board.get<float>("trun_speed"), 360);
    EXPECT_TRUE(s.board.get<bool>("can_move"));
}

// Runs the patient's own behaviour graph, driven by script calls.
TEST(BehaviourBridge, GuidesThePatientThroughAVisit) {
    Scripted s;
    content().addFolder(SOURCE_FOLDER "/content");
    auto& loader = s.patient.add<DynamicBehaviourTreeLoader>();
    int loaded = 0;
    loader.OnBehaviourTreeLoaded.add([&] { ++loaded; });
    loader.behaviourTreeAssetPath = "nowhere.json";
    loader.LoadBehaviourTree();
    // Loading needs some frames to finish. A failed load is logged and does not raise
    // OnBehaviourTreeLoaded, so loaded is still 1 after the second attempt.
    s.world.frames(5);
    EXPECT_EQ(s.world.logged("Failed to load Behaviour Tree."), 1u);
    loader.behaviourTreeAssetPath = "patient/behaviour.json";
    s.patient.add<Animator>();
    s.vm.run("b.LuaObject = recorder");
    loader.LoadBehaviourTree();
    s.world.frames(5);
    EXPECT_EQ(loaded, 1);
    // Applies a change, lets the graph run for the given time and returns the calls made
    // meanwhile. The steps below build on each other, so their order matters.
    auto after = [&](const char* change, double seconds = 1.5) {
        s.vm.run(std::string("calls = '' ") + change);
        s.world.run(seconds);
        return s.vm.global("calls").text();
    };
    EXPECT_EQ(after("b:RestartBehaviourTree()"), "on_behaviour_tree_start_callback()");
    EXPECT_EQ(after("b:RestartBehaviourTree()"), "") << "a patient arrives only once";
    EXPECT_EQ(after("b:EnableNpcMoveToDoctor(true)"), "on_start_move_to_seat()on_movement_complete_callback()");
    EXPECT_EQ(after("b:SetBlackboardVariable('is_treatment', true)"), "notify_treatment_start()");
    EXPECT_EQ(after("b:SetBlackboardVariable('is_treatment', false)"), "notify_treatment_complete()");
    EXPECT_EQ(after("b:SetBlackboardVariable('start_leave', true)"), "on_start_leaving_doctor()");
    EXPECT_TRUE(s.bridge.IsNpcFinishLeave());
    // With no time to run, the call must come directly from deactivating the object.
    EXPECT_EQ(after("patient.tag = 'IceShell' patient:SetActive(false)", 0), "notify_npc_shattered()");
}

TEST(BehaviourBridge, ALoadedGraphReplacesTheRunningOne) {
    TestWorld world;
    content().addFolder(SOURCE_FOLDER "/content"); // has the variables
    SceneObject& guest = world.create("Guest");
    auto& loader = guest.add<DynamicBehaviourTreeLoader>();
    // Each graph sets its own variable and then waits nine seconds, so the first is still busy
    // when the second is loaded.
    for (auto* mood : {"glad", "sad"}) {
        auto graph = format(R"~({"type": "SequenceNode", "children": [{"type": "SetNode", "key": "{0}", "to": true},
            {"type": "WaitNode", "seconds": 9}]})~",
                            mood);
        content().put(loader.behaviourTreeAssetPath = std::string(mood) + ".json", BehaviourGraph::parse(graph, mood));
        loader.LoadBehaviourTree();
        world.frames(5);
        EXPECT_TRUE(guest.get<Blackboard>()->get<bool>(mood)) << mood;
    }
    // If loading the same graph started it over, its first node would set this back to true.
    guest.get<Blackboard>()->set("sad", false);
    loader.LoadBehaviourTree();
    world.frames(5);
    EXPECT_FALSE(guest.get<Blackboard>()->get<bool>("sad")) << "the same graph continues";
}
