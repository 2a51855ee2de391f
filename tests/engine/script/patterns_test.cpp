/*
 * Runs the same Lua script in Lua's own library and in `Vm` and compares the two logs line by
 * line. The script makes its own random numbers from a fixed seed, so both sides try the same
 * 10000 patterns, and `pcall` turns errors into lines that are compared as well.
 */
#include "engine/script/lua_api.h"
#include "engine/script/vm.h"

#include <gtest/gtest.h>

using namespace engine;

// Matches random Lua patterns, valid and invalid ones, and logs the results.
static constexpr const char* trials = R"(
    local seed = 7
    local function chance(most) seed = seed * 48271 % 2147483647 return seed % most + 1 end
    local parts = {'a', 'b', '.', '%a', '%A', '%d', '%s', '%z', '%%', '%.', '[ab]', '[^a]', '[%w_]', '[a-c]', '[]a]', '[^]]', '[a-]', '[a-%]]',
                   '(', ')', '()', '*', '+', '-', '?', '*', '-', '$', '^', '%1', '%2', '%b()', '%bab', '%f[%w]', '%f[^%w]', '[', '%', '%f', '%b', '\0', '\xE4'}
    local texts = {'', 'a', 'ab', 'aab b(a)b', 'abcabc', '(a(b)a)', 'a-b_c 12', 'x\0b\xE4y', ']a[', '  aaa  '}
    local fixes = {'<%0>', '%1%1', '%%', '%2', '%', 'x', 7, {a = 'A', b = false, ab = 1}, function(a, b) return b or a ~= 'a' and a end, string.upper}
    local log = {}
    local function note(...)
        local line = {}
        for i = 1, select('#', ...) do line[i] = tostring((select(i, ...))) end
        log[#log + 1] = table.concat(line, '|')
    end
    for i = 1, 10000 do
        local pattern = chance(4) == 1 and '^' or ''
        for _ = 1, chance(6) do pattern = pattern .. parts[chance(#parts)] end
        local text, from, fix = texts[chance(#texts)], chance(8) - 4, fixes[chance(#fixes)]
        note(i, (pattern:gsub('%c', '?')), text)
        note(pcall(string.find, text, pattern, from, chance(5) == 1))
        note(pcall(string.match, text, pattern, from))
        note(pcall(string.gsub, text, pattern, fix, chance(3) == 1 and from or nil))
        note(pcall(function() for a, b in text:gmatch(pattern, from) do note(a, b) end end))
    end
    return table.concat(log, '\n'))";

TEST(Patterns, MatchLikeLuasOwnLibrary) {
    std::unique_ptr<lua_State, decltype(&lua_close)> library(luaL_newstate(), lua_close);
    luaL_openlibs(library.get());
    // The call runs only if loading returned 0. Either way one value is on top of the stack: the
    // result, or the message printed here.
    ASSERT_EQ(
        luaL_loadbuffer(library.get(), trials, std::strlen(trials), "@trials") || lua_pcall(library.get(), 0, 1, 0), 0)
        << lua_tostring(library.get(), -1);
    // The length is needed because texts with a zero byte go into the log.
    size_t length = 0;
    const char* text = lua_tolstring(library.get(), -1, &length);
    Vm vm;
    auto expected = split(std::string(text, length), '\n'), found = split(vm.run(trials, "trials").text(), '\n');
    // The loop indexes both logs with the same number.
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0, wrong = 0; i < found.size() && wrong < 10; ++i) {
        if (found[i] == expected[i]) continue;
        ++wrong;
        // Goes back to the nearest line that starts with a digit, to show the number, pattern and
        // text of the trial with the difference.
        size_t trial = i;
        while (trial > 0 && !isdigit(found[trial][0])) --trial;
        ADD_FAILURE() << found[trial] << "\nfound     " << found[i] << "\nexpected  " << expected[i];
    }
}
