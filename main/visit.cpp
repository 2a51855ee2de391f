/*
 * Loads a visit's file into a Visit, rejects it if a rule is broken, and plays it while Lua
 * snippets act on the scene and test it. Everything later relies on the order and ranges that
 * reading enforces: the watch keeps one index into the actions and one into the expectations, and
 * both only move forward. Each failure, in the file or during play, leaves as an exception.
 */
#include "main/visit.h"

#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/graphics/camera.h"
#include "engine/platform/platform.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"
#include "engine/scene/wanted_scene.h"
#include "game/scripts/lua_manager.h"

using namespace engine;

DESCRIBE(Visit::Expectation, engine::Record) { FIELDS(by, from, to, that, lua); }

DESCRIBE(Visit::Action, engine::Record) { FIELDS(at, lua); }

DESCRIBE(Visit, engine::Record) {
    FIELDS(about, scene, seconds, rate, phone, pictures);
    // `do` is a keyword in C++, so the member has another name than the key in the file.
    field<&Self::actions>("do");
    FIELDS(expect);
    METHODS(Find, Counts);
}

Visit Visit::read(const std::filesystem::path& file) {
    JsonReader reader;
    reader.file = file.filename().string();
    Visit visit;
    reader.readFields(classOf<Visit>(), &visit, parseJson(files::readText(file), reader.file), {"marks"});
    // Written as a negation so that a NaN is rejected too, like the 0 of a missing field.
    if (visit.scene.empty() || !(visit.seconds > 0)) reader.fail("needs \"scene\" and \"seconds\"");
    double last = 0;
    // `last` takes the new time while the old one is compared: 1, 1, 0.5 fails at the third. act()
    // stops at the first action that isn't due, so it needs this order.
    for (auto& action : visit.actions)
        if (std::exchange(last, action.at) > action.at || action.at > visit.seconds || action.lua.empty())
            reader.fail("each of \"do\" needs \"at\", in order and within the visit's seconds, and \"lua\"");
    last = 0;
    for (auto& e : visit.expect) {
        // Missing times fail below through their defaults: `by` is 0, and `to` is -1.
        double end = e.isLasting() ? e.to : e.by;
        if (e.that.empty() || e.lua.empty()) reader.fail("each of \"expect\" needs \"that\", in words, and \"lua\"");
        if (!(end > e.from && end > 0 && end <= visit.seconds))
            reader.fail("\"" + e.that + "\" needs \"by\", or \"from\" and \"to\", within the visit's seconds");
        // Deadlines may be equal but not decrease. Lasting expectations don't take part: "by" 5,
        // "to" 9, "by" 6 is valid.
        if (!e.isLasting() && std::exchange(last, end) > end)
            reader.fail("\"" + e.that + "\" is due before the expectation above it");
    }
    return visit;
}

// Functions for conditions and actions, in addition to those of all scripts: the("Tray") returns the object,
// the("Board/Text", engine.Label) its component, or one of its children's; held("Tray") is true while a hand holds it.
static constexpr const char* helpers = // without line breaks, so that errors name the right line of the action
    "local function the(path, class) "
    "local object = Visit.Find(path) or error('there is no ' .. path, 0) "
    "return class and (object:GetComponentInChildren(class) or error(path .. ' has no ' .. tostring(class), 0)) or object "
    "end "
    "local function held(path) return the(path, Hestan.Grabbable).BeingHeld end ";

static Value run(const std::string& lua, const char* name) {
    Vm* scripts = Varnholt::LuaManager::LuaEnv();
    if (!scripts) throw Error("the game's scripts do not run yet");
    return scripts->run(helpers + lua, name);
}

// Runs all due actions in order, even several in one frame. The index advances before the call, so
// an action that throws isn't tried again.
void VisitWatch::act() {
    double now = world.clock.unscaledTime;
    while (nextAction < visit.actions.size() && now >= visit.actions[nextAction].at) {
        const std::string& lua = visit.actions[nextAction++].lua;
        try {
            run(lua, "do");
        } catch (const std::exception& error) {
            throw Error("{0:F1} s: an action failed\n    {1}\n    {2}", now, lua, error.what());
        }
    }
}

// Follows Lua's idea of truth: only false and nil fail, while 0 or an empty text holds. An error
// counts as "not yet", since an object may appear later; its text stays in `why` for fail().
bool VisitWatch::holds(const Visit::Expectation& expectation) {
    why.clear();
    try {
        Value answer = run("return " + expectation.lua, "expect");
        return answer.kind() == Value::Kind::Flag ? answer.flag() : !answer.isNone();
    } catch (const std::exception& error) {
        why = error.what();
        return false;
    }
}

// Reports `why`, so it has to follow directly after holds() for the same expectation.
void VisitWatch::fail(const Visit::Expectation& expectation) const {
    throw Error("{0:F1} s: expected that {1}\n    {2}{3}", world.clock.unscaledTime, expectation.that, expectation.lua,
                why.empty() ? "" : "\n    " + why);
}

void VisitWatch::check(const std::function<void(const std::string&)>& tell) {
    double now = world.clock.unscaledTime;
    for (auto& e : visit.expect)
        if (e.isLasting() && now >= e.from && now <= e.to && !holds(e)) fail(e);
    for (; next < visit.expect.size(); ++next) {
        auto& e = visit.expect[next];
        if (e.isLasting()) {
            if (now < e.from) return; // the next expectations may already be true before this one begins
            // From its start on, a lasting expectation no longer blocks those after it; the loop
            // above keeps checking it until `to`.
            continue;
        }
        if (!holds(e)) {
            // The deadline matters only after the condition was evaluated, so one that becomes
            // true in the first frame past `by` is still met.
            if (now >= e.by) fail(e);
            return;
        }
        tell(format("{0:F1} s: {1}", now, e.that));
    }
}

EndPlaying playVisit(World& world, const Visit& visit, const std::filesystem::path& file) {
    if (!content().has(visit.scene)) throw Error("{0}: there is no scene {1}", file.filename().string(), visit.scene);
    world.part<WantedScene>().address = visit.scene;
    if (visit.phone.x > 0) {
        world.part<Platform>().kind = DeviceKind::Handheld;
        Input& input = world.part<Input>();
        input.hasTouchscreen = true;
        input.hasMouse = input.hasKeyboard = false;
        setScreenSize(int(visit.phone.x), int(visit.phone.y));
    }
    return playDevices(world, file, visitGuide(world));
}
