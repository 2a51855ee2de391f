/*
 * Runs short Lua scripts against a C++ component and checks what both sides see afterwards. The
 * DESCRIBE blocks make Hestan::Oximeter known to scripts, and the ScriptTest fixture puts one into
 * a fresh world and publishes it to a fresh Vm as the global tool. Many tests hand their texts to
 * check, which wants true back, and use tool directly from C++ between the scripts. Globals and
 * changes to tool last until the end of a test, so the order of the scripts within it matters.
 */
#include "engine/graphics/mesh.h"
#include "engine/physics/physics.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace Hestan {
enum class Side { Left, Right };
struct Reading {
    int value = 0;
    float risk = 0;
};
// Offers scripts many kinds of members: numbers, text, an enum, records, containers, references,
// events and a Lua table. The tests rely on the initial values, for example steps of 3, a history
// of 97 and 98, and a limit low of 90.
class Oximeter : public Component {
public:
    float beepVolume = 0.5f;
    int steps = 3;
    uint32_t layers = 1;
    bool running = false;
    std::string label = "SpO2";
    Side side = Side::Right;
    Vector3 offset{1, 2, 3};
    std::vector<int> history{97, 98};
    std::vector<Reading> readings{{97, 0.1f}};
    std::vector<Vector3> places{{0, 0, 0}};
    std::map<std::string, float> limits{{"low", 90}};
    // SameObject serves as both hash and equality. An entry stays in the map when its key's
    // component is destroyed, so loops in scripts must cope with such keys.
    std::unordered_map<Ref<Oximeter>, int, SameObject<Oximeter>, SameObject<Oximeter>> neighbours;
    Reading last;
    Ref<Oximeter> twin;
    Event<float, Oximeter*> OnRead;
    Callback<bool(int)> CheckCan;
    Keep<Table> LuaObject;
    // One value for the whole program: it isn't reset with the fixture, so a test must set it
    // before relying on it.
    static inline int made = 0;

    void PutOn(Side where) { side = where; }
    std::string ShowList(int count) { return "number " + std::to_string(count); }
    std::string ShowList(const std::string& name) { return "name " + name; }
    float Mix(float a, float b, bool twice) { return (a + b) * (twice ? 2 : 1); }
    // Scripts pass only from. The two non-const references are outputs and come back as further
    // results, so a call returns the flag, hit and part.
    bool Raycast(const Vector3& from, Vector3& hit, int& part) {
        hit = from + up;
        part = 7;
        return true;
    }
    Oximeter& Self() { return *this; }
    std::vector<int>& History() { return history; }
    void Fail() { throw Error("the battery is flat"); }
    // Rest takes the arguments after the pattern and counts nil as well: Say('a', 1, nil, 'x')
    // gives "a 3".
    std::string Say(const std::string& pattern, const Rest& rest) {
        return pattern + " " + std::to_string(rest.size());
    }
    void Each(std::function<void(int, Oximeter*)> call) { call(1, this); }
    int StartGame(int a) {
        // Lets a replacement installed by a script answer the call. Without one, or when the
        // replacement itself calls StartGame, control goes on to the line below.
        HOTFIX(int, StartGame, a);
        return int(unsigned(a) + 1); // wraps around, because random calls also pass the largest int
    }
    Routine Blink() { co_await seconds(0.1f); }

private:
    DESCRIBED;
    // Listed in the description in spite of being private, so scripts can read it while outside
    // C++ code can't.
    int secret = 5;
};
}
using namespace Hestan;
// The enumerators have the values 0 and 1, which is also the range that assignments from scripts
// and content are held to.
DESCRIBE_ENUM(Hestan::Side, Left, Right);
DESCRIBE(Hestan::Reading, Record) { FIELDS(value, risk); }
DESCRIBE(Hestan::Oximeter, Component) {
    FIELDS(beepVolume, steps, layers, running, label, side, offset, history, readings, places, limits, neighbours, last,
           twin, secret, made, LuaObject);
    EVENTS(OnRead, CheckCan);
    METHODS(PutOn);
    // The name alone would be ambiguous, so Args picks an overload by its parameter types. Both
    // are registered under one script name, and the argument of the call decides: 4 goes to the
    // first, 'coins' to the second.
    method<Args<int>::of(&Self::ShowList)>("ShowList");
    method<Args<const std::string&>::of(&Self::ShowList)>("ShowList");
    // The defaults fill the last two parameters. Mix(1) is (1 + 2) * 1 = 3, Mix(1, 4) is 5 and
    // Mix(1, 4, true) is (1 + 4) * 2 = 10.
    method<&Self::Mix>("Mix").defaults(2.0f, false);
    METHODS(Raycast, Self, History, Fail, Say, Each, StartGame, Blink);
}

// The order of the members matters: tool is created in world, so world comes first. Destruction
// runs backwards, so the Vm goes while the component that its global refers to still exists.
struct ScriptTest : testing::Test {
    TestWorld world;
    Oximeter& tool = world.create("Oximeter").add<Oximeter>();
    Vm vm;
    ScriptTest() { vm.setGlobal("tool", Value(tool)); }
    // Runs a script that must return true.
    void check(const std::string& text) {
        // Catching the error here adds the Lua trace to the report and lets a loop over several
        // texts go on with the next one.
        try {
            EXPECT_TRUE(vm.run(text).flag()) << text;
        } catch (const ScriptError& error) {
            ADD_FAILURE() << text << "\n" << error.what() << "\n" << error.trace;
        }
    }
};

TEST_F(ScriptTest, ScriptsReachEverythingDescribed) {
    // The texts share one tool and run in this order, so those that need initial values come
    // before those that change them. Writing history[3] in a list of two appends, and after
    // add(100) the sum is 97 + 98 + 99 + 100 = 394. The complement of 1 << 3 has 64 bits in Lua,
    // and layers keeps the lower 32 of them, 0xfffffff7. Numbers assigned to label become text
    // without a trailing ".0".
    for (
        const char* text : {
            "return tool.beepVolume == 0.5 and tool.steps == 3 and math.type(tool.steps) == 'integer'",
            "tool.beepVolume = 1; tool.running = true; tool.label = 'x'; return tool.running and tool.label == 'x'",
            "tool.label = 100 * 1.1 local price = tool.label tool.label = -2^40 / 8 return price == '110' and tool.label == '-137438953472'",
            "tool.layers = ~(1 << 3) return tool.layers == 0xfffffff7",
            "return tool.side == Hestan.Side.Right",
            "tool:PutOn(Hestan.Side.Left) return tool.side == 0",
            "return tool:ShowList(4) == 'number 4' and tool:ShowList('coins') == 'name coins'",
            "return tool:Mix(1) == 3 and tool:Mix(1, 4) == 5 and tool:Mix(1, 4, true) == 10",
            "local ok, hit, part = tool:Raycast(engine.Vector3(0, 1, 0)) return ok and hit == engine.Vector3(0, 2, 0) and part == 7",
            "return tool:Self() == tool and ({[tool] = 1})[tool:Self()] == 1",
            "tool.history[3] = 99; tool:History():add(100) local s = 0 for i, v in ipairs(tool.history) do s = s + v end return #tool.history == 4 and s == 394",
            "tool.history = {1, 2} return #tool.history == 2 and tool.history[2] == 2 and tool.history[3] == nil",
            "tool.history = {1, 2, 3} tool.history:remove() return #tool.history == 2 and tool.history[2] == 2",
            "return tool.history == tool.history and tool.history ~= tool.readings",
            "tool.readings[1].value = 5 return tool.readings[1].value == 5",
            "tool.last.risk = 0.5 local r = Hestan.Reading{value = 3} tool.readings:add(r) return tool.last.risk == 0.5 and #tool.readings == 2 and tool.readings[2].value == 3",
            "tool.limits.high = 100 local n = 0 for k, v in pairs(tool.limits) do n = n + v end return n == 190 and tool.limits.none == nil",
            "Hestan.Oximeter.made = 4 return Hestan.Oximeter.made == 4 and tool.secret == 5",
            "tool.twin = tool local t = tool.twin tool.twin = nil return t == tool and tool.twin == nil",
            "return tool:Say('a') == 'a 0' and tool:Say('a', 1, nil, 'x') == 'a 3'",
            "local got tool:Each(function(n, who) got = who end) return got == tool",
            "return tool.object.name == 'Oximeter' and tool.object:GetComponent('Hestan.Oximeter') == tool and tool.object:GetComponent(Hestan.Oximeter) == tool",
            "tool.object.position = engine.Vector3(1, 2, 3) return engine.Find('Oximeter').position.y == 2",
            "local v = engine.Vector3(3, 4, 0) return v.length == 5 and (v * 2).x == 6 and -v == engine.Vector3(-3, -4, 0) and engine.Quaternion.Euler(0, 90, 0) * engine.Vector3(0, 0, 1) == engine.Vector3(1, 0, 0)",
            "local o = engine.Create('Cup') o:Destroy() return o.name == 'Cup' and engine.IsAlive(o)",
        })
        check(text);
}

TEST_F(ScriptTest, ListsAndMapsMayChangeWhileALoopVisitsThem) {
    // Removing the current entry moves the others down. Index 1 sees 1 and leaves {2, 3}; index 2
    // then sees 3 and leaves {2}. So seen is 1 * 10 + 3 = 13, and the value 2 is passed over.
    check("tool.history = {1, 2, 3} local seen = 0 "
          "for i, v in pairs(tool.history) do seen = seen * 10 + v tool.history:remove(i) end "
          "return seen == 13 and #tool.history == 1");
    // The map is ordered by key, so the loop sees a = 1 first. The clear then leaves it nothing to
    // go on to.
    check("tool.limits = {a = 1, b = 2, c = 3} local seen = 0 "
          "for k, v in pairs(tool.limits) do seen = seen + v tool.limits:clear() end return seen == 1");
}

TEST_F(ScriptTest, LoopsSkipKeysThatAreDestroyed) {
    // Powers of two make each sum tell which entries were visited. All four give 15, and the
    // number of the destroyed key is subtracted from that below.
    for (int number : {1, 2, 4, 8}) tool.neighbours.emplace(world.create("Neighbour").add<Oximeter>(), number);
    // The order of an unordered map isn't fixed, so the test takes whichever key comes first, the
    // place where a loop that starts on a destroyed key would show.
    Ref<Oximeter> first = tool.neighbours.begin()->first;
    int rest = 15 - tool.neighbours.begin()->second;
    first->object().destroyNow();
    vm.setGlobal("rest", rest);
    check("local seen = 0 for other, number in pairs(tool.neighbours) do seen = seen + number end return seen == rest");
    // The first step of the outer loop destroys the other neighbours by way of an inner loop, so
    // no second step may follow. The term number // number adds 1 and would raise an error if
    // number were nil.
    check("local visits = 0 "
          "for other, number in pairs(tool.neighbours) do "
          "    visits = visits + number // number "
          "    for each in pairs(tool.neighbours) do if each ~= other then each.object:DestroyNow() end end "
          "end return visits == 1");
}

TEST_F(ScriptTest, DestroyWaitsForItsDelay) {
    Keep<Mesh> mesh = make<Mesh>();
    vm.setGlobal("mesh", Value(mesh));
    vm.run("engine.Destroy(tool, 0.5) engine.Destroy(mesh, 0.5) engine.Destroy(engine.Create('Cup'), 0.5)");
    // The world has run for 0.4 of the 0.5 seconds here, and for 0.6 after the second run.
    world.run(0.4);
    check("return engine.IsAlive(tool) and engine.IsAlive(mesh) and engine.Find('Cup') ~= nil");
    world.run(0.2);
    // The Keep above still holds the mesh, so a script must see it as destroyed even though C++
    // hasn't let go of it.
    check("return not engine.IsAlive(tool) and not engine.IsAlive(mesh) and engine.Find('Cup') == nil");
}

TEST_F(ScriptTest, MisuseRaisesAHelpfulError) {
    world.create("Gone").add<Oximeter>();
    // Published while the component is alive and destroyed on the next line, so the scripts hold a
    // reference that has outlived its target.
    vm.setGlobal("gone", Value(world.find("Gone")->get<Oximeter>()));
    world.find("Gone")->destroyNow();
    world.create("Cup");
    world.create("Gift").setActive(false);
    world.frames(1);
    // Each text must raise a ScriptError whose message contains says. An empty says accepts any
    // message: there it only matters that endless recursion through C++, or an error value that is
    // a table, still arrives as a ScriptError.
    struct {
        const char *text, *says;
    } cases[] = {
        {"tool.beepVolume = 'loud'", "beepVolume: wants a number, got the text \"loud\""},
        {"tool.volume = 1", "a Hestan.Oximeter has no field volume"},
        {"return tool.volume", "has no volume"},
        {"tool:PutOn()", "PutOn wants 1 arguments, got 0"},
        {"tool:ShowList({})", "ShowList does not accept these arguments: (a table)"},
        {"tool:ShowList(2.5)", "ShowList: wants a whole number, got the number 2.5"},
        {"tool.PutOn(5, 1)", "PutOn wants a Hestan.Oximeter before the colon, got the number 5"},
        {"tool:PutOn('Up')", "wants a value of Hestan.Side"},
        {"tool:PutOn(Hestan.Side.Upp)", "wants a value of Hestan.Side"},
        {"gone:PutOn(1)", "PutOn: this Hestan.Oximeter is destroyed"},
        {"return gone.beepVolume", "destroyed"},
        {"tool:Fail()", "the battery is flat"},
        {"tool.steps = 1.5", "wants a whole number"},
        {"tool.steps = 1 << 40", "wants a whole number from"},
        {"tool.history[9] = 1", "there is no entry 9 in a list of 2"},
        {"tool.twin = tool.object", "wants a Hestan.Oximeter, got an engine.SceneObject"},
        {"local function f() return f() + 1 end f()", "stack overflow"},
        {"local function f() tool:Each(f) end f()", ""},
        {"error({})", ""},
        {"Hestan.Oximeter()", "AddComponent"},
        {"x = nothing.here", "nil value (global 'nothing')"},
        {"assert(load('\\27Lua'))", "attempt to load a binary chunk"},
        {"tool.OnRead:add(5)", "wants a function"},
        {"hotfix(Hestan.Oximeter, 'StartGme', print)",
         "Hestan.Oximeter has no operation StartGme to replace; StartGame can"},
        {"hotfix(Hestan.Oximeter, 'PutOn', print)", "Hestan.Oximeter.PutOn can't be replaced"},
        {"engine.FindComponent(Hestan.Oximetr)",
         "FindComponent: wants a class, got none; there is no Hestan.Oximetr, but Hestan.Oximeter"},
        {"tool.object:GetComponent('Hestan.Oximetr')", "Hestan.Oximeter"},
        {"tool:PutOn(7)", "wants a whole number from 0 to 1, got 7"},
        {"tool.side = -1", "wants a whole number from 0 to 1"},
        {"tool.beepVolum = 1", "has no field beepVolum, but beepVolume"},
        {"local cup = engine.Find('Cpu') cup:Destroy()", "Find has found no \"Cpu\", but Cup"},
        {"engine.Find('Desk/Gift'):Destroy()", "Find has found no \"Desk/Gift\", but there is an inactive one"},
        {"engine.find('Cup')", "there is no engine.find, but engine.Find"},
        {"Engine.Find('Cup')", "there is no Engine, but engine"},
        {"local room = {} function room.enter() self:show() end room:enter()", "defined with a colon"},
        {"local x = pcall(tool.Fail, tool) return require('rooms.none')", "prop:1: "},
        {"engine.Mesh.Sphere(0.5, 1 << 30)", "segments"},
        {"hotfix(engine.Body, 'mass', print)", "engine.Body has no operation that can be replaced"},
        {"table.move({}, 1, math.maxinteger - 1, 2)", "is too long"},
    };
    for (auto& c : cases) {
        try {
            vm.run(c.text, "prop");
            ADD_FAILURE() << c.text;
        } catch (const ScriptError& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << c.text << "\n" << error.what();
        }
    }
    // The same VM has been through all the errors above and must still run scripts. None of the
    // failed calls may have destroyed tool.
    check("return engine.IsAlive(gone) == false and engine.IsAlive(tool)");
}

TEST_F(ScriptTest, ListenersCanBeAddedAndRemoved) {
    check(R"(heard = 0
        function hear(value, who) heard = heard + value; last = who end
        tool.OnRead:add(hear) tool.OnRead:add(hear) return true)");
    // The function was added twice, so one raise counts 2 + 2 = 4. The next raise comes after the
    // removal and must leave heard at 4.
    tool.OnRead.raise(2, &tool);
    check("tool.OnRead:remove(hear) return heard == 4 and last == tool"); // removes both subscriptions
    tool.OnRead.raise(2, &tool);
    // Assigning a function leaves it as the only listener, so raising 1 brings heard from 4 to 5.
    // Assigning nil then empties the event.
    check("tool.OnRead = hear return heard == 4");
    tool.OnRead.raise(1, &tool);
    check("tool.OnRead = nil return heard == 5");
    EXPECT_TRUE(tool.OnRead.empty());
    check("tool.CheckCan:add(function() return true end) tool.CheckCan:add(function(n) return n > 3 end) return true");
    EXPECT_TRUE(tool.CheckCan(4));
    EXPECT_FALSE(tool.CheckCan(3)); // the last listener's result counts
    check("tool.OnRead:add(function() error('no finger') end) return true");
    // An error in a listener doesn't reach the C++ code that raises the event; it goes to the log.
    tool.OnRead.raise(1, &tool);
    EXPECT_EQ(world.logged("no finger"), 1u);
}

TEST_F(ScriptTest, CppFunctionsAreOrdinaryFunctions) {
    vm.setGlobal("add", toValue(std::function<int(int, int)>([](int a, int b) { return a + b; })));
    // The function must keep its identity when it is copied to another variable, because scripts
    // compare functions.
    check("local heard = add return type(add) == 'function' and heard == add and add(2, 3) == 5");
    // An argument of the wrong type is an ordinary Lua error, which pcall can catch, and not a C++
    // exception that passes through the script.
    check("local done, why = pcall(add, 'two', 3) return not done and why:find('whole number') ~= nil");
}

TEST_F(ScriptTest, ScriptsCanReplaceOperations) {
    EXPECT_EQ(tool.StartGame(1), 2);
    check("hotfix(Hestan.Oximeter, 'StartGame', function(self, a) return self.steps * a end) return true");
    // The replacement gets the component as self, so it computes steps * a = 3 * 5.
    EXPECT_EQ(tool.StartGame(5), 15);
    check("hotfix(Hestan.Oximeter, 'StartGame', nil) return true");
    EXPECT_EQ(tool.StartGame(1), 2);
    // Inside the replacement, the call of StartGame must reach the C++ body, or it would call
    // itself without end: 10 * (1 + 1) = 20. The second call from C++ must find the replacement
    // again: 10 * (2 + 1) = 30.
    check("hotfix(Hestan.Oximeter, 'StartGame', function(self, a) return 10 * self:StartGame(a) end) return true");
    EXPECT_EQ(tool.StartGame(1), 20); // a replacement that calls the original
    EXPECT_EQ(tool.StartGame(2), 30);
    check("hotfix(Hestan.Oximeter, 'StartGame', function() return 0 end) return true");
    // Closing must take the replacement away, since its function belongs to the VM. The result is
    // 1 + 1 again and not 0.
    vm.close();
    EXPECT_EQ(tool.StartGame(1), 2);
}

TEST_F(ScriptTest, ClosingTheVmReleasesItsValues) {
    check(
        "tool.LuaObject = {name = 'oximeter', read = function(self, n) return self.name .. n end} tool.OnRead:add(print) return true");
    EXPECT_EQ(tool.LuaObject->call("read", 5).text(), "oximeter5");
    // Calling a function that the table lacks gives an empty value and doesn't throw.
    EXPECT_TRUE(tool.LuaObject->call("missing").isNone());
    vm.setGlobal("double", toValue(std::function<int(int)>([](int n) { return 2 * n; })));
    check("return double(4) == 8 and not pcall(tool, 1)");
    Vm other;
    // A table belongs to the VM that made it, so another VM must refuse it.
    EXPECT_THROW(other.setGlobal("t", Value(tool.LuaObject)), Error);
    vm.close();
    EXPECT_FALSE(tool.LuaObject);
    // The script had added print as a listener. It must be gone by now, because raising the event
    // would otherwise run it in a closed VM.
    tool.OnRead.raise(1, &tool);
    // The described classes aren't tied to the closed VM; another one still finds them.
    EXPECT_TRUE(other.run("return Hestan.Oximeter ~= nil").flag());
    EXPECT_TRUE(world.lines.empty());
}

TEST_F(ScriptTest, ScriptsRunCoroutinesAsRoutines) {
    // StartRoutine runs the function up to its first yield before it returns, so steps is 'a' at
    // once. An empty yield waits for the next frame, and yield(0.1) waits for that many seconds.
    check(R"(steps = ''
        handle = tool:StartRoutine(function() steps = steps .. 'a' coroutine.yield() steps = steps .. 'b' coroutine.yield(0.1) steps = steps .. 'c' end)
        return steps == 'a' and handle.isRunning)");
    world.frames(1);
    check("return steps == 'ab'");
    world.run(0.12);
    check("return steps == 'abc' and not handle.isRunning");
    // Yielding a C++ routine waits until it ends. Blink takes 0.1 seconds, so the script is still
    // waiting after 0.08 and has finished after 0.14.
    check("handle = tool:StartRoutine(function() coroutine.yield(tool:Blink()) end) return true");
    world.run(0.08);
    check("return handle.isRunning");
    world.run(0.06);
    check("return not handle.isRunning");
    check("tool:StartRoutine(coroutine.create(function() error('lost the thread') end)) return true");
    EXPECT_EQ(world.logged("lost the thread"), 1u);
}

TEST_F(ScriptTest, DroppedFunctionsAreReleased) {
    // These rounds let the VM's memory settle before it is measured, so that its first growth
    // doesn't count as a leak.
    for (int i = 0; i < 300; ++i) {
        check("tool.OnRead = function() end return true");
        vm.tick();
    }
    size_t before = vm.memoryInUse();
    // Each round drops a function from C++ and adds a new one with its own counter n. The
    // allowance of 100000 bytes is about 33 for each round, less than a leaked function and its
    // counter would take.
    for (int i = 0; i < 3000; ++i) {
        tool.OnRead.removeAll();
        vm.run("local n = 0 kept = kept or print tool.OnRead = function() n = n + 1 end");
        vm.tick();
    }
    vm.collect();
    EXPECT_LT(vm.memoryInUse(), before + 100000);
}

TEST_F(ScriptTest, LoadedTextsReadGlobalsUnlessTheyGetAnEnvironment) {
    check("x = 5 return load('return x')() == 5 and load('return x', 'rules', 't')() == 5");
    // The fourth argument becomes the chunk's environment, so x is the 6 from that table and not
    // the global 5.
    check("return load('return x', 'rules', 't', {x = 6})() == 6");
}

TEST_F(ScriptTest, LoaderProvidesModulesAndMayRenameThem) {
    // The name comes by reference, so the loader can rewrite it: "gameplay.app" becomes
    // "gameplay/app". An empty optional means that there is no such module, and require then
    // raises an error.
    vm.loader = [](std::string& name) -> std::optional<std::string> {
        name = replaceAll(name, ".", "/");
        if (name == "gameplay/app") return "app = {} return 3";
        return std::nullopt;
    };
    check("return require('gameplay.app') == 3 and app ~= nil");
    EXPECT_THROW(vm.run("require('gameplay.missing')"), ScriptError);
}
TEST_F(ScriptTest, CircularRequiresAreReported) {
    std::map<std::string, std::string> texts = {{"bell", "return {rope = require 'rope'}"},
                                                {"rope", "return {tower = require 'tower'}"},
                                                {"tower", "\xef\xbb\xbfreturn {bell = require 'bell'}"}};
    // The modules require each other in the order bell, rope, tower, bell, and the last step
    // closes the circle.
    vm.loader = [&](std::string& name) { return std::optional(texts.at(name)); };
    try {
        vm.run("require 'bell'");
        FAIL() << "the circular require was accepted";
    } catch (const ScriptError& error) {
        EXPECT_NE(std::string(error.what()).find("tower:1: bell requires itself, by way of rope and tower"),
                  std::string::npos)
            << error.what();
    }
    // Now tower requires bell only when its function is called, and by then bell has finished
    // loading. This also needs the failed attempt above to leave none of the modules marked as
    // loading.
    texts["tower"] = "\xef\xbb\xbfreturn {bell = function() return require 'bell' end}"; // with a byte order mark
    check("local bell = require 'bell' return bell.rope.tower.bell() == bell");
}

// The VM stops endless loops wherever they run, even if they catch errors, and stays usable afterwards.
TEST_F(ScriptTest, EndlessLoopsAreStopped) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "the thread sanitizer delays signals until the next system call, which an endless loop never makes";
#endif
    vm.maxCallTime = 0.3f;
    // Some of these never run a loop in Lua code. The pattern with twelve lazy wildcards tries a
    // vast number of ways to split 400 letters inside a single find, load keeps asking its reader
    // for more text, and table.sort believes in 1 << 26 entries. Others loop in a finalizer, a
    // __close or __tostring metamethod, a coroutine or a callback from C++.
    for (
        const char* loop : {
            "while true do end",
            "while true do pcall(function() while true do end end) end",
            "local function f() while true do pcall(f) end end f()",
            "while true do xpcall(error, function() while true do end end) end",
            "coroutine.wrap(function() while true do pcall(error) end end)()",
            "local t = coroutine.create(function() while true do end end) while true do coroutine.resume(t) end",
            "while true do tool:Self() end",
            "tool:Each(function() while true do end end)",
            "local t = setmetatable({}, {__close = function() while true do end end}) do local x <close> = t end",
            "debug.sethook() while true do end",
            "print(setmetatable({}, {__tostring = function() while true do end end}))",
            "load(function() return 'x = 1 ' end)",
            "return ('a'):rep(400):find(('.-'):rep(12) .. 'b')",
            "setmetatable({}, {__gc = function() while true do end end}) collectgarbage() for i = 1, 9 do end",
            "local m = {__gc = true} setmetatable({}, m) m.__gc = function() while true do end end collectgarbage() for i = 1, 9 do end",
            "setmetatable({}, {__gc = setmetatable({}, {__call = function() while true do end end})}) collectgarbage() for i = 1, 9 do end",
            "table.sort(setmetatable({}, {__len = function() return 1 << 26 end, __index = rawlen, __newindex = rawequal}))",
        }) {
        auto began = std::clock(); // CPU time, which doesn't depend on other load on the machine
        try {
            vm.run(loop, "rules");
            ADD_FAILURE() << loop;
        } catch (const ScriptError& error) {
            std::string why = error.what();
            EXPECT_TRUE(why.find("was ended") != why.npos || why.find("for the script debugger") != why.npos)
                << loop << "\n"
                << why;
            EXPECT_TRUE(why.find("rules:1: ") != why.npos) << loop << "\n" << why;
        }
        EXPECT_LT(double(std::clock() - began) / CLOCKS_PER_SEC, 5) << loop;
        // The VM must be able to do a long but finite job after each stop. The sum is 100000 *
        // 100001 / 2.
        check("local n = 0 for i = 1, 100000 do n = n + i end return n == 5000050000");
    }
    try { // the error names the line of the loop, not of the code that caught the error
        vm.run("local function loop()\nwhile true do end end\npcall(loop)\nlocal n = 0 for i = 1, 9 do n = n + i end",
               "rules");
        ADD_FAILURE();
    } catch (const ScriptError& error) {
        EXPECT_TRUE(std::string(error.what()).starts_with("rules:2: this call took")) << error.what();
    }
    check("return ('').rep('', 1 << 60) == '' and ('').rep('', 3, '-') == '--'"); // fast, because the result is short
    // Each lookup calls getmetatable, which returns the empty __metatable text. The joined result
    // would therefore never grow, and no memory limit would end a run over 1 << 60 entries.
    check(
        "return not pcall(table.concat, setmetatable({}, {__index = getmetatable, __metatable = ''}), '', 1, 1 << 60)");
    check("kept = coroutine.wrap(function() while true do coroutine.yield(1) end end) return kept() == 1");
    EXPECT_THROW(vm.run("kept() while true do end"), ScriptError);
    check("return kept() == 1"); // the suspended coroutine isn't stopped with the endless loop
    // Hides Lua's own load for the rest of this test. The sleep takes three times the limit of 0.3
    // seconds.
    vm.setGlobal("load",
                 toValue(std::function<void()>([] { std::this_thread::sleep_for(std::chrono::milliseconds(900)); })));
    check("load() return true"); // time spent in C++ doesn't count towards the limit
    // Zero switches the limit off, so a loop of 0.8 seconds may finish.
    vm.maxCallTime = 0;
    check("local begin = os.clock() while os.clock() - begin < 0.8 do end return true");
}

TEST_F(ScriptTest, FinalizersAreLookedUpWhenTheyRun) {
    // Finalizers run in the reverse order of marking: c, b, a. The objects a and b were marked
    // while __gc said 'never ' but must use the function found at collection. For d, __gc is not a
    // function and nothing is called; e has no __gc, and kept is still in use.
    check(R"(
        local said, kind = {}, {}
        local function say(word) return function(t) said[#said + 1] = word .. t.name end end
        kind.__gc = say('never ')
        local function make(name, kind) return setmetatable({name = name}, kind) end
        make('a', kind) make('b', kind) make('c', {__gc = say('own ')}) make('d', {__gc = true}) make('e', {})
        local kept = make('kept', kind)
        kind.__gc = say('later ')
        collectgarbage() collectgarbage()
        return table.concat(said, ',') == 'own c,later b,later a' and getmetatable(kept).__gc == kind.__gc)");
    // The finalizer revives its object and marks it again by setting the metatable anew, so it
    // must run again in later collections and not just once.
    check(R"(
        local lives, kind = 0
        kind = {__gc = function(t) lives = lives + 1 setmetatable(t, kind) end}
        setmetatable({}, kind)
        for i = 1, 6 do collectgarbage() end
        return lives > 2)");
    // A __metatable field protects a metatable from being replaced, and a __gc in the new one must
    // not get round that.
    check("return not pcall(setmetatable, setmetatable({}, {__metatable = 1}), {__gc = print})");
}

// The settings file may have been edited by hand, or hold a value of another type from an older script.
TEST_F(ScriptTest, StoredValuesAreReadWithTheTypeOfTheDefault) {
    // With a number as the default, the text '3' is read as the integer 3, while 'third' and 'nan'
    // give the default. Without a default the stored text comes back unchanged. A stored false
    // must not be mistaken for a missing value, which would give true.
    check(R"(
        local S = engine.Settings
        local function back(value, otherwise) S.Set('turn', value) return S.Get('turn', otherwise) end
        return back('3', 0) == 3 and math.type(back('3', 0)) == 'integer' and back('third', 7) == 7 and back('nan', 7) == 7 and back('0.5', 1) == 0.5
            and back(2.5, 0) == 2.5 and back('third', '') == 'third' and back('3') == '3' and back(3, '') == 3
            and back(false, true) == false and back(true, false) == true and back('third', true) == true)");
}

TEST_F(ScriptTest, MemoryOfScriptsIsLimited) {
    vm.maxMemory = 32 << 20;
    // Memory runs out in three ways: through many small tables, through one request for 1 GiB and
    // through a text that doubles.
    for (const char* greedy : {"local t = {} while true do t[#t + 1] = {} end", "return ('x'):rep(1 << 30)",
                               "local s = 'x' while true do s = s .. s end"}) {
        EXPECT_THROW(vm.run(greedy), ScriptError) << greedy;
        vm.collect();
        // What the failed script had gathered must be free after a collection, well below the
        // limit of 32 MiB.
        EXPECT_LT(vm.memoryInUse(), size_t(4 << 20));
    }
    check("return #('x'):rep(1 << 20) == 1 << 20");
    for (const char* greedy :
         {"\nlocal t = {}\nwhile true do\nt[#t + 1] = {}\nend", "\nlocal s = 'x'\nwhile true do\ns = s .. s\nend"}) {
        vm.tick();
        try {
            vm.run("local function leak()" + std::string(greedy) + "\nend\n\nleak()", "rooms/leak");
            ADD_FAILURE();
        } catch (const ScriptError& error) {
            EXPECT_NE(std::string(error.what()).find("not enough memory"), std::string::npos) << error.what();
            EXPECT_NE(std::string(error.what()).find("rooms/leak:4"), std::string::npos) << error.what();
            EXPECT_NE(error.trace.find("rooms/leak:8"), std::string::npos) << error.trace;
        }
        vm.collect();
    }
    vm.setGlobal("full", toValue(std::function<void()>([this] { // the error's text needs memory, too
                     vm.maxMemory = 0;
                     throw Error("no more");
                 })));
    try {
        vm.run("coroutine.resume(coroutine.create(function() full() end))");
    } catch (const ScriptError&) {}
    // Whether the failed coroutine ends in an exception doesn't matter here. The VM must have
    // noticed that the call is over.
    EXPECT_FALSE(vm.isRunning());
}

// --- attacks

// A finalizer can add listeners and tables while the VM closes. They must be released, too.
TEST_F(ScriptTest, ValuesFromFinalizersAreReleasedOnClose) {
    check(
        "kept = setmetatable({}, {__gc = function() tool.OnRead:add(function() end) tool.LuaObject = {} end}) return true");
    vm.close();
    EXPECT_FALSE(tool.LuaObject);
    tool.OnRead.raise(1, &tool);
}

TEST_F(ScriptTest, RunningCoroutinesCannotBeStartedAgain) {
    check("tool:StartRoutine(coroutine.running()) tool.OnRead:add(coroutine.running()) return true");
    tool.OnRead.raise(1, &tool);
    check(R"(local t = coroutine.create(function() tool:StartRoutine(coroutine.running()) coroutine.yield(4) end)
        return select(2, coroutine.resume(t)) == 4)");
    // One message for each attempt: starting the coroutine that runs the script, adding it as a
    // listener, and starting t from within itself. None of them throws, and t still gets to its
    // yield of 4.
    EXPECT_EQ(world.logged("this coroutine runs already"), 3u);
}

TEST_F(ScriptTest, DebugLibraryCannotInspectCppFunctions) {
    // Level 2 inside the callback is the C++ function that called it, and level 0 of the suspended
    // thread is yield; both must show nothing. Variables of Lua functions, such as own, stay
    // visible for debugging.
    check(R"(
        local function secrets(...) return debug.getupvalue(...) or debug.getlocal(...) end
        local inside
        for _, f in ipairs({tool.PutOn, print, engine.Find, coroutine.wrap(print), getmetatable('').__index.rep}) do
            if secrets(f, 1) then return false end
        end
        tool:Each(function() inside = debug.getlocal(2, 1) end) -- the frame of Each itself
        local thread = coroutine.create(function() local own = 1 coroutine.yield() end)
        coroutine.resume(thread)
        local own = 5
        return inside == nil and debug.getlocal(thread, 0, 1) == nil and debug.getlocal(thread, 1, 1) == 'own' and debug.getlocal(1, 3) ~= nil
            and debug.getupvalue(function() return own end, 1) == 'own')");
    check(
        "return io == nil and os.execute == nil and os.remove == nil and dofile == nil and loadfile == nil and string.dump == nil and package.loadlib == nil and debug.getregistry == nil and debug.setmetatable == nil");
    // Internal functions must be unreachable, or safe with arguments that only a malicious script would pass.
    check("return getmetatable(_G).__index(5, 'engine') == nil");
    // The error handler runs before the stack is unwound, so level 2 would be the internal
    // function behind the failed addition.
    check(
        "local inner xpcall(function() return engine.Vector3(1, 2, 3) + {} end, function() inner = debug.getinfo(2, 'f').func end) return inner == nil");
}

// While a table is assigned to an entry of a list, the table's metamethod clears the list.
TEST_F(ScriptTest, AssignedTableMayClearTheListItIsWrittenTo) {
    // Reading the parts x, y and z clears the list before the vector is complete, so a place in
    // the list found earlier would no longer be valid. The entry must still be written: 4 for x, 5
    // for the others.
    check(R"(
        local function trap(list) return setmetatable({}, {__index = function(_, part) list:clear() return part == 'x' and 4 or 5 end}) end
        tool.places[1] = trap(tool.places)
        return #tool.places == 1 and tool.places[1] == engine.Vector3(4, 5, 5))");
}

TEST_F(ScriptTest, ObjectCanBeCopiedIntoItself) {
    // The tray ends up with its cup and the copy, two children. The copy holds only a cup, because
    // it must not take in itself as a new child of the tray.
    check(R"(
        local tray = engine.Create('Tray')
        engine.Create('Cup', tray)
        local copy = engine.Instantiate(tray, tray)
        return tray.childCount == 2 and copy.childCount == 1 and copy:GetChild(0).childCount == 0)");
}

TEST_F(ScriptTest, MeshCollidersTakeMeshesFromScenesAndScripts) {
    content().put("hill", Mesh::box(Vector3(2)));
    content().put(
        "park",
        Template::parse(
            R"({"name": "Hill", "components": [{"type": "engine.MeshCollider", "mesh": {"asset": "hill"}}]})", "park"));
    check(R"(engine.Instantiate('park')
        local ramp = engine.Create('Ramp')
        ramp.position = engine.Vector3(5, 0, 0)
        ramp:AddComponent('engine.MeshCollider').mesh = engine.Mesh.Box()
        return true)");
    world.frames(1);
    // The box of size 2 reaches up to y = 1, so a ray that starts at 5 travels 4. The default box
    // on the ramp reaches 0.5, which gives 4.5.
    EXPECT_NEAR(physics().ray({0, 5, 0}, -up, 9).distance, 4, 0.01f);
    EXPECT_NEAR(physics().ray({5, 5, 0}, -up, 9).distance, 4.5f, 0.01f);
}

TEST_F(ScriptTest, InvalidEnumValuesInContentAreRefused) {
    // Both texts can be parsed; the value 7 is refused only when the object is created.
    content().put("good",
                  Template::parse(R"({"name": "A", "components": [{"type": "Hestan.Oximeter", "side": 1}]})", "good"));
    content().put("bad",
                  Template::parse(R"({"name": "A", "components": [{"type": "Hestan.Oximeter", "side": 7}]})", "bad"));
    check("return engine.Instantiate('good'):GetComponent('Hestan.Oximeter').side == 1");
    EXPECT_THROW(vm.run("engine.Instantiate('bad')"), ScriptError);
}
