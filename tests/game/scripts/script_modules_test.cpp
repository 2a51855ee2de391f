/*
 * Runs snippets of Lua against the shared timer and event modules and compares the order of their
 * callbacks with an expected string. The fixture's run puts a snippet between code that empties
 * the global called and code that returns it, and the snippets append to it through log. After the
 * cases, a test also looks for the message of the callback that failed, because a failure has to
 * be logged without stopping the callbacks after it.
 */
#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// Loads the modules of content/scripts that all rooms share.
struct ScriptModules : testing::Test {
    TestWorld world;
    Vm vm;
    ScriptModules() {
        // Turns a module name into a path below the content folder: base.timers is read from
        // content/scripts/base/timers.lua.
        vm.loader = [](std::string& path) -> std::optional<std::string> {
            return files::readText(SOURCE_FOLDER "/content/scripts/" + replaceAll(path, ".", "/") + ".lua");
        };
    }
    // The cases of a test share one machine, so called has to be emptied first. The chunk is named
    // test and has one line, which is why the logged errors begin with test:1.
    std::string run(const std::string& text) { return vm.run("called = '' " + text + " return called", "test").text(); }
};
}

// In the uneven case, 13 updates of 0.75 make 9.75 seconds and thus nine calls. After a long
// frame, missed calls are not made up for: 10.5 seconds in two updates give two calls.
TEST_F(ScriptModules, TimersRunInOrderAndNeverAfterTheirCancellation) {
    struct {
        const char *what, *script, *calls;
    } cases[] = {
        {"the order of equal times", "for i = 1, 9 do t:after(1, function() log(i) end) end t:update(1)", "123456789"},
        {"an earlier timer that was created later",
         "t:after(2, function() log('b') end) t:after(1, function() log('a') end) t:update(3)", "ab"},
        {"a timer that another one cancels in the same update",
         "local b t:after(1, function() t:cancel(b) log('a') end) b = t:after(1, function() log('b') end) t:update(1)",
         "a"},
        {"a repeated timer that cancels itself",
         "local r r = t:every(1, function() log('r') t:cancel(r) end) for i = 1, 5 do t:update(1) end", "r"},
        {"a repeated timer in frames that don't divide its time",
         "t:every(1, function() log('r') end) for i = 1, 13 do t:update(0.75) end", "rrrrrrrrr"},
        {"a long frame", "t:every(1, function() log('r') end) t:update(10) t:update(0.5)", "rr"},
        {"a timer that fails",
         "t:after(1, function() error('lost') end) t:after(1, function() log('b') end) t:update(1)", "b"},
    };
    for (auto& c : cases)
        EXPECT_EQ(run("function log(text) called = called .. text end local t = require('base.timers').new() " +
                      std::string(c.script)),
                  c.calls)
            << c.what;
    EXPECT_EQ(world.logged("a timer: test:1: lost"), 1u);
}

// A removal takes effect within the running dispatch, but an added listener has to wait for the
// next one.
TEST_F(ScriptModules, EventsCallTheListenersThatWereThereAndStillAre) {
    struct {
        const char *what, *script, *calls;
    } cases[] = {
        {"arguments", "e:add_listener(1, function(a, b) log(a .. b) end) e:cs_dispatch(1, {'x', 'y'})", "xy"},
        {"a listener that removes itself",
         "local a a = e:add_listener(1, function() log('a') e:remove_listener(a) end) e:add_listener(1, function() log('b') end) e:dispatch(1) e:dispatch(1)",
         "abb"},
        {"a listener that removes the next one",
         "local b e:add_listener(1, function() log('a') e:remove_listener(b) end) b = e:add_listener(1, function() log('b') end) e:dispatch(1)",
         "a"},
        {"a listener that adds another one",
         "e:add_listener(1, function() log('a') e:add_listener(1, function() log('b') end) end) e:dispatch(1)", "a"},
        {"a listener that fails",
         "e:add_listener(1, function() error('lost') end) e:add_listener(1, function() log('b') end) e:dispatch(1)",
         "b"},
    };
    for (auto& c : cases)
        EXPECT_EQ(run("function log(text) called = called .. text end local e = require('base.events').new() " +
                      std::string(c.script)),
                  c.calls)
            << c.what;
    EXPECT_EQ(world.logged("event 1: test:1: lost"), 1u);
}
