/*
 * Plays the sample rooms frame by frame and checks that their scripts leave the world as a player
 * should find it. A PlayedVisit opens a room, and playUntil waits for an object or state within a
 * time limit, because rooms take several frames to appear. After that, a test changes the game
 * with Lua through LuaManager or raises buttons, keys and ad news itself. The outcome is read from
 * the objects, labels, log lines, Lua globals or rendered pictures. Scripts that use app.room must
 * wait until the room exists.
 */
#include "engine/graphics/camera.h"
#include "engine/graphics/gl/display.h"
#include "engine/input/input.h"
#include "engine/platform/ads.h"
#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/debug/debug_console.h"
#include "game/grab/grabbable.h"
#include "game/patient/patient_ragdoll.h"
#include "game/scripts/lua_manager.h"
#include "game/ui/nameplate.h"
#include "tests/support/visit.h"

#include <set>

using namespace engine;

// Plays the sample scripts, which authors use as a starting point.
TEST(Sample, LeavingASceneRemovesAllItsObjects) {
    PlayedVisit visit("clinic");
    TestWorld& world = visit.world;
    ASSERT_TRUE(visit.playUntil([&] { return world.find("oximeter") != nullptr; }, 15)) << "the clinic never opened";
    auto& host = Varnholt::LuaManager::Instance();
    // Plays 20 frames before it looks, so that objects which are removed or created a little later
    // have settled. A multiset also reveals a second object of the same name.
    auto rootNames = [&] {
        for (int i = 0; i < 20; ++i) visit.frame();
        std::multiset<std::string> names;
        for (SceneObject* root : world.roots()) names.insert(root->name());
        return names;
    };
    auto before = rootNames();
    // Both props leave the hierarchy of their room, one without a parent and one in a hand.
    // Removing only the room's own children would leave them behind in the next scene.
    host.SafeDoString(R"(
        engine.Find("oximeter"):SetParent(nil) -- like props that were put on a patient
        engine.Find("rightphysichand"):GetComponentInChildren("Hestan.Grabber"):GrabGrabbable(engine.Find("rubber_ball"):GetComponent("Hestan.Grabbable")))");
    ASSERT_TRUE(world.find("rubber_ball")->get<Hestan::Grabbable>()->BeingHeld);
    // Unlike the ball, the thermometer is marked to survive, so it must still be in the hand after
    // the change of scene.
    host.SafeDoString(R"(
        keepsake = engine.Find("thermometer")
        keepsake:SetParent(nil)
        keepsake.survivesScenes = true
        engine.Find("leftphysichand"):GetComponentInChildren("Hestan.Grabber"):GrabGrabbable(keepsake:GetComponent("Hestan.Grabbable"))
        app:enter('scenes/letter'))");
    SceneObject* keepsake = world.find("thermometer");
    EXPECT_TRUE(keepsake && keepsake->get<Hestan::Grabbable>()->BeingHeld) << "the held item stays in the hand";
    // The keepsake would be an extra root in the comparisons with "before", so it has to go,
    // together with the global that refers to it.
    host.SafeDoString("GameUtility.Destroy(keepsake) keepsake = nil");
    rootNames();
    EXPECT_EQ(world.all<PatientRagdoll>().size(), 0u);
    for (const char* former : {"oximeter", "rubber_ball"}) EXPECT_FALSE(world.find(former)) << former;
    host.SafeDoString("app:enter('scenes/clinic')");
    EXPECT_EQ(rootNames(), before);
    EXPECT_EQ(world.all<PatientRagdoll>().size(), 1u);
    // The clinic is prepared while it is still open. Entering it must replace the open room and
    // not add a second one.
    host.SafeDoString("app:prepare('scenes/clinic')"); // a door can lead back into the same room
    rootNames();
    host.SafeDoString("app:enter('scenes/clinic')");
    EXPECT_EQ(rootNames(), before);
    content().put("scenes/damaged",
                  Template::parse(R"({"children": [{"template": "models/gone"}]})", "scenes/damaged"));
    // The child's template doesn't exist, so entering must fail, which pcall turns into false. The
    // patient shows that the app has a complete room again and isn't left without one.
    host.SafeDoString("came_back = not pcall(app.enter, app, 'scenes/damaged') and app.room.patient ~= nil");
    EXPECT_TRUE(host.LuaEnv()->global("came_back").flag());
    EXPECT_EQ(rootNames(), before);
    // A module that all scenes share, for example one that leads new players to another room.
    host.SafeDoString(R"(
        table.insert(app.parts, 1, { enter = function(_, scene) if scene == 'scenes/letter' then app:enter('scenes/clinic') end end })
        app:enter('scenes/letter'))");
    // The inserted part enters the clinic while the letter is still being entered. The inner
    // change has to win, without anything of the letter remaining.
    EXPECT_EQ(rootNames(), before);
    host.Restart();
    EXPECT_EQ(rootNames(), before);

    // The README's example of a walking patient, copied word for word.
    std::string page = files::readText(SOURCE_FOLDER "/content/README.md");
    // Cuts the code from the first line of the function up to the fence that closes its block in
    // the page.
    size_t begin = page.find("function ward:enter()"), end = page.find("```", begin);
    ASSERT_NE(begin, page.npos);
    // The excerpt expects a table named ward, so one is declared before it. The open room is left
    // first, because the app then gets ward as its room without the usual way through enter.
    host.SafeDoString("local ward = {} " + page.substr(begin, end - begin) + R"(
        local bed = engine.Create("Bed")
        app:leave_room()
        bed.position = engine.Vector3(0, 0, -1)
        app.room = ward
        ward:enter())");
    SceneObject* patient = world.find("b_00001_1_container(Clone)");
    ASSERT_TRUE(patient);
    EXPECT_TRUE(visit.playUntil([&] { return distance(patient->position(), {0, 0, -1}) < 0.05f; }, 5));
    // This covers the whole visit, so even the failed attempt to enter the damaged room must not
    // have logged an error.
    for (const LogLine& line : world.lines)
        EXPECT_TRUE(line.level == LogLevel::Info || line.level == LogLevel::Warning) << line.text;
}

// Ads don't open while the view is faded out.
static bool isCovered(World& world) {
    // The cover counts only while it is active, as it can exist without hiding anything.
    SceneObject* cover = world.find("ScreenFader");
    return cover && cover->isActive();
}

TEST(Sample, TheEarnButtonIsEnabledAgain) {
    PlayedVisit visit("clinic");
    // The button is looked up at each call because a restart replaces it, so a stored pointer
    // could outlive its object.
    auto button = [&]() -> Button* {
        SceneObject* found = visit.world.find("Earn/Watch");
        return found ? found->get<Button>() : nullptr;
    };
    auto isOn = [&] { return button() && button()->interactable(); };
    ASSERT_TRUE(visit.playUntil(isOn, 20));
    Varnholt::LuaManager::Instance().Restart();
    EXPECT_FALSE(isOn());
    // The new scripts have to find out that an ad is ready although it was loaded in the time of
    // the former VM.
    ASSERT_TRUE(visit.playUntil(isOn, 5)) << "the ad was loaded before the restart";

    ASSERT_TRUE(visit.playUntil([&] { return !isCovered(visit.world); }, 5));
    // There is no such template, so the ad fails to open after the click. The button goes off at
    // once and must not stay off.
    visit.world.part<AdService>().adTemplate = "ui/none";
    button()->onClick.raise();
    EXPECT_FALSE(isOn());
    EXPECT_TRUE(visit.playUntil(isOn, 5)) << "the ad could not be shown";
}

// Some networks confirm a reward only after the player has closed the ad.
TEST(Sample, EachAdPaysEvenIfItsRewardArrivesDuringTheNextOne) {
    PlayedVisit visit("clinic");
    AdService& service = visit.world.part<AdService>();
    auto button = [&]() -> Button* {
        SceneObject* found = visit.world.find("Earn/Watch");
        return found ? found->get<Button>() : nullptr;
    };
    auto coins = [&] { return visit.world.find("Board/Coins/Text")->get<Label>()->text(); };
    // A failed ASSERT leaves only this lambda and not the whole test. The lambda returns once an
    // ad is open.
    auto watch = [&] {
        auto isReady = [&] { return button() && button()->interactable() && !isCovered(visit.world); };
        ASSERT_TRUE(visit.playUntil(isReady, 20));
        button()->onClick.raise();
        ASSERT_TRUE(visit.playUntil([&] { return service.currentAd().has_value(); }, 1));
    };
    watch();
    // The number is copied now because currentAd() will describe the second ad when the late
    // reward is sent.
    int first = service.currentAd()->number;
    std::string before = coins();
    service.close(); // before its end, so that the simulation gives no reward
    watch();
    // The second ad is open at this moment, but "show" names the first one, so the reward must be
    // matched by its number.
    service.onNews.raise({.format = AdFormat::Rewarded, .what = AdNews::Rewarded, .unit = "coins", .show = first});
    visit.playUntil([&] { return service.secondsLeft() <= 0; }, 10);
    service.close();
    // The condition is never true, so this just plays half a second for the coins to arrive.
    visit.playUntil([] { return false; }, 0.5);
    // 20 is the sum for both ads: the late reward of the first and the one that the second earned
    // by running to its end. If either were lost, the board would show less.
    EXPECT_EQ(coins(), std::to_string(std::stoi(before) + 20));
}

TEST(Sample, DebugModeHasAButtonForTheConsole) {
    PlayedVisit visit("clinic");
    TestWorld& world = visit.world;
    deployment().set("scriptDebuggerPort", "0"); // any free port
    // A time one minute ago switches debug mode on. It has to be set before the visit plays on and
    // the scripts start.
    world.settings->set("HarrowVinelyDebugTimeStamps", unixTime() - 60);
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Developer(Clone)") != nullptr; }, 15));
    world.run(0.2); // the options are added a little later
    world.find("Developer(Clone)/Console")->get<Button>()->onClick.raise();
    world.run(0.1);
    EXPECT_TRUE(world.find("Boot/UIRoot/RootOffset/DebugConsolePanel/Board/View/List/金币数量"));

    Varnholt::LuaManager::Instance().SafeDoString("app:enter('scenes/letter')");
    // The Ref becomes empty when its object is destroyed, so it tells the old room from a new one
    // of the same name.
    Ref<SceneObject> room = world.find("Letter(Clone)");
    DebugConsole::Instance().find("重载场景")->run();
    EXPECT_FALSE(room);
    EXPECT_TRUE(world.find("Letter(Clone)")) << "the room has not been loaded again";

    Varnholt::LuaManager::Instance().SafeDoString("app:enter('scenes/clinic')");
    world.run(0.5);
    DebugConsole::Instance().find("重载场景")->run();
    world.run(0.5);
    // Loading the room again must also fill the list of a console that is already open.
    EXPECT_TRUE(world.find("List/重载场景")) << "the open console has no options any more";
    for (const LogLine& line : world.lines) EXPECT_NE(line.level, LogLevel::Error) << line.text;
}

TEST(Sample, TimersThatAreDueTogetherRunInTheOrderOfTheirCreation) {
    TestWorld world;
    Vm vm;
    vm.setGlobal("timers", vm.run(files::readText(SOURCE_FOLDER "/content/scripts/base/timers.lua")));
    // Each timer appends its own number, and all eight are due at 1. Any other order of timers
    // with equal times, for example from an unstable sort, would give a different text than
    // "12345678".
    EXPECT_EQ(vm.run(R"(local order, all = "", timers.new()
        for i = 1, 8 do all:after(1, function() order = order .. i end) end
        all:update(1)
        return order)")
                  .text(),
              "12345678");
}

TEST(Sample, ScriptsCanChangeRoomsAndRestartDuringAnUpdate) {
    PlayedVisit visit("phone");
    TestWorld& world = visit.world;
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Clinic(Clone)") != nullptr; }, 15));
    // The third entry enters the room that is already open, and the last one ends the VM whose
    // timer is running.
    for (const char* what : {"app:enter('scenes/patient')", "app:enter('scenes/touch_gestures')",
                             "app:enter('scenes/touch_gestures')", "Varnholt.LuaManager.Instance:Restart()"}) {
        for (int i = 0; i < 20; ++i) visit.frame();
        // A timer with no delay runs in the next update, so the room or the VM changes while the
        // app is still going through its timers. Calling the script directly from here would not
        // test that.
        Varnholt::LuaManager::Instance().SafeDoString(format("app.timers:after(0, function() {0} end)", what));
    }
    for (int i = 0; i < 20; ++i) visit.frame();
    EXPECT_TRUE(world.find("Clinic(Clone)"));
    for (const LogLine& line : world.lines) EXPECT_NE(line.level, LogLevel::Error) << line.text;
}

TEST(Sample, CoinsFromTheClinicBuyItemsAtTheReception) {
    PlayedVisit visit("clinic");
    TestWorld& world = visit.world;
    auto shows = [&](const char* label, const std::string& text) {
        return visit.playUntil([&] { return world.find(label) && world.find(label)->get<Label>()->text() == text; },
                               12);
    };
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Clinic(Clone)") != nullptr; }, 15));
    auto& host = Varnholt::LuaManager::Instance();
    ASSERT_TRUE(shows("Coins/Text", "0"));
    host.SafeDoString("app.room:earn(490, 20) app:enter('scenes/boards')");
    auto* name = world.find("Nameplate")->get<NameplateController>();
    EXPECT_TRUE(visit.playUntil([&] { return name->GoldCoin() == 490 && name->Reputation() == 20; }, 12));
    // "paid" keeps the bought ball, so that it can be compared with whatever lies in the first
    // cell after the refill. A bought thing has no parent, while one for sale hangs in its cell.
    host.SafeDoString("app.room:buy(1) paid = app.room.things[1] app.room:refill(0)");
    for (int i = 0; i < 30; ++i) visit.frame();
    EXPECT_TRUE(
        host.LuaEnv()->run("return engine.IsAlive(paid) and not paid.parent and paid ~= app.room.things[1]").flag())
        << "the bought ball must stay when its cell is refilled";
    host.SafeDoString("app:enter('scenes/clinic')");
    // 490 earned coins less 20 for the ball leave 470, which must survive the change of rooms.
    EXPECT_TRUE(shows("Coins/Text", "470"));
    host.SafeDoString("app:enter('scenes/boards')");
    EXPECT_TRUE(host.LuaEnv()->run("return not app.room.things[1].parent and app.room.things[2].parent ~= nil").flag())
        << "the bought item is for sale again";
}

// Even a slow phone shows the room only when the player has been placed there and the patient is dressed.
TEST(Sample, ARoomIsReadyBeforeItIsShown) {
    PlayedVisit visit("phone");
    visit.frameLength = 1 / 15.0f;
    // The VM may not exist during the first frames. Within Lua, the "and" chain stops at a missing
    // app or room, so the condition is never evaluated on nil.
    auto isTrue = [](const std::string& lua) {
        Vm* scripts = Varnholt::LuaManager::LuaEnv();
        return scripts && scripts->run("return app and app.room and " + lua).flag();
    };
    auto cover = []() -> SceneObject& { return *Camera::main()->object().child("ScreenFader"); };
    // 0 means a free view and 1 a fully covered one. An inactive cover counts as 0 whatever its
    // alpha is.
    auto covered = [&] { return cover().isActiveSelf() ? cover().get<CanvasGroup>()->alpha : 0; };
    auto playSecond = [&] {
        // 15 frames of 1/15 second make one second.
        for (int i = 0; i < 15; ++i) visit.frame();
    };
    ASSERT_TRUE(visit.playUntil([&] { return isTrue("not app.room.is_hidden"); }, 15));
    playSecond();
    SceneObject& player = *visit.world.find("PlayerController");
    for (std::string scene : {"'scenes/surgery'", "'scenes/clinic'"}) {
        Varnholt::LuaManager::Instance().SafeDoString(
            "app.timers:after(0, function() AssetLoadExtension.LoadSceneAsync(" + scene + ", 0, nil, true) end)");
        float brightest = 0; // of the colours that cover the view
        // playUntil asks this after frames, so it also records the cover's brightest green value
        // on the way. The address is checked because the view of the former room is still free at
        // first.
        auto isVisible = [&] {
            if (covered() == 1) brightest = std::max(brightest, cover().get<Image>()->color().g);
            return isTrue("app.address == " + scene) && covered() < 1;
        };
        ASSERT_TRUE(visit.playUntil(isVisible, 5)) << scene;
        EXPECT_LT(brightest, 0.1f) << scene << " flashes after a dark view";
        EXPECT_TRUE(isTrue("not app.room.is_hidden")) << scene;
        Vector3 first = player.position();
        // If the player were placed only after the view opened, the position would jump within
        // this second.
        playSecond();
        EXPECT_LT(distance(player.position(), first), 0.05f) << scene;
    }
}

TEST(Sample, TheMenuWaitsForTheViewAlsoInSlowFrames) {
    PlayedVisit visit("clinic");
    auto is = [](const std::string& condition) {
        auto& host = Varnholt::LuaManager::Instance();
        host.SafeDoString("answer = " + condition);
        return host.LuaEnv()->global("answer").flag();
    };
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("oximeter") != nullptr; }, 15))
        << "the clinic never opened";
    ASSERT_TRUE(is("require('gameplay.pause').is_covered()"));
    visit.frameLength = 1;
    Input& input = visit.world.part<Input>();
    // The key is pressed while the view is still covered, and a frame now lasts a whole second.
    // The menu may appear only when the cover has gone, however coarse the steps are.
    input.report(Key::Escape, true);
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("Pause(Clone)") != nullptr; }, 5));
    EXPECT_FALSE(is("require('gameplay.pause').is_covered()")) << "the paused game would stay hidden";
}

TEST(Sample, BoardShowsTheNextStepOfAnIllness) {
    PlayedVisit visit("clinic");
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("oximeter") != nullptr; }, 15));
    // Only the Lua table changes here, so the label can follow only if the board reads the step
    // again while the room is open.
    Varnholt::LuaManager::Instance().SafeDoString("app.room.chart.illnesses[1].find = 'Now hold the hand'");
    for (int i = 0; i < 20; ++i) visit.frame();
    EXPECT_EQ(visit.world.find("Hint")->get<Label>()->text(), "Now hold the hand");
}

#ifndef __SANITIZE_THREAD__ // delays signals until the next system call, and an endless loop makes none
TEST(Sample, EndlessLoopsDoNotFreezeTheGameAgainAndAgain) {
    PlayedVisit visit("shelf");
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("Shelf(Clone)") != nullptr; }, 15));
    auto& host = Varnholt::LuaManager::Instance();
    // The count rises before the loop begins, so it tells how often the game called each function,
    // although none of them returns.
    host.SafeDoString(R"(
        counts = { update = 0, tick = 0, timer = 0 }
        local function hang(what) counts[what] = counts[what] + 1 while true do end end
        function app.room:update() hang("update") end
        function app.room:on_timer_tick() hang("tick") end
        app.timers:every(0.05, function() hang("timer") end))");
    host.LuaEnv()->maxCallTime = 0.3f;
    for (int i = 0; i < 72; ++i) visit.frame();
    // The digits are 2 updates, 2 ticks and 1 timer: the room's functions are given up after two
    // failures, the timer after one. Five hangs of 0.3 seconds cost 1.5 seconds, while 72 hanging
    // updates alone would take more than 21.
    EXPECT_EQ(host.LuaEnv()->run("return counts.update .. counts.tick .. counts.timer").text(), "221");
}
#endif

TEST(Sample, AnEndlessRecursionDoesNotFreezeTheGameAgainAndAgain) {
    PlayedVisit visit("shelf");
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("Shelf(Clone)") != nullptr; }, 15));
    auto& host = Varnholt::LuaManager::Instance();
    // The inner calls pass no seconds, so only calls from the game are counted. Without "return"
    // it isn't a tail call, so the stack grows until Lua raises an error.
    host.SafeDoString(R"(
        count = 0
        function app.room:late_update(seconds) if seconds then count = count + 1 end self:late_update() end)");
    for (int i = 0; i < 4; ++i) visit.frame();
    // Four frames are played, but the function is no longer called after its second failure.
    EXPECT_EQ(host.LuaEnv()->run("return tostring(count)").text(), "2");
}

TEST(Sample, MissingFunctionsOfModulesAreReported) {
    PlayedVisit visit("shelf");
    ASSERT_TRUE(visit.playUntil([&] { return visit.world.find("Shelf(Clone)") != nullptr; }, 15));
    auto& host = Varnholt::LuaManager::Instance();
    // A module placed in package.loaded is what require returns, so the room gets this table
    // instead of its own script.
    host.SafeDoString("package.loaded['rooms.letter'] = { onTimerTick = print } app:enter('scenes/letter')");
    EXPECT_EQ(visit.world.logged("the game doesn't call onTimerTick of rooms.letter, but on_timer_tick"), 1u);
    host.SafeDoString("package.loaded['rooms.clinic.fever'] = true app:enter('scenes/clinic')"); // without "return"
    EXPECT_EQ(visit.world.logged("the module rooms.clinic.fever returns no table"), 1u);
}

// The player can leave a room in whatever way its script fails.
TEST(Sample, ARoomCanBeLeftWhateverItsScriptDoes) {
    PlayedVisit visit("shelf");
    TestWorld& world = visit.world;
    ASSERT_TRUE(visit.playUntil([&] { return world.find("Shelf(Clone)") != nullptr; }, 15));
    auto& host = Varnholt::LuaManager::Instance();
    visit.frame();
    host.SafeDoString(R"(
        ball = engine.Find("rubber_ball")
        ball.survivesScenes = true
        engine.Find("leftphysichand"):GetComponentInChildren("Hestan.Grabber"):GrabGrabbable(ball:GetComponent("Hestan.Grabbable"))
        function app.room:leave() error({}) end
        app:enter("scenes/letter"))");
    EXPECT_TRUE(world.find("Letter(Clone)")) << "the script's error value is not a string";
    SceneObject* ball = world.find("rubber_ball");
    EXPECT_TRUE(ball && ball->get<Hestan::Grabbable>()->BeingHeld) << "the held item stays in the hand";
    // The first way enters another room while the room is being left, so the change of rooms is
    // nested in itself. The second never returns and ends only by the time limit.
    std::vector<const char*> leaves{"app:enter('scenes/letter')"};
#ifndef __SANITIZE_THREAD__ // delays signals until the next system call, and an endless loop makes none
    leaves.push_back("while true do end");
#endif
    for (const char* leave : leaves) {
        host.LuaEnv()->maxCallTime = 0.3f;
        host.SafeDoString(format("function app.room:leave() {0} end app:enter('scenes/shelf')", leave));
        // The short limit is only for the failing attempt. Loading the shelf in the next one may
        // need more time than 0.3 seconds.
        host.LuaEnv()->maxCallTime = 5;
        host.SafeDoString("app:enter('scenes/shelf')");
        EXPECT_TRUE(world.find("Shelf(Clone)")) << leave;
    }
}

TEST(Sample, PaleInstrumentsStandOutFromTheirTrolley) {
    const std::map<std::string, std::map<std::string, int>> rooms = {
        // instruments, and how many pixels must differ
        {"surgery", {{"syringe", 250}, {"tweezers", 250}, {"swab", 250}, {"bottle", 250}}},
        {"fun", {{"pointer", 2000}}}};
    for (auto& [room, instruments] : rooms) {
        PlayedVisit visit(room);
        visit.frameLength = 1 / 15.0f;
        ASSERT_TRUE(visit.playUntil([&] { return visit.world.find(instruments.begin()->first) != nullptr; }, 15));
        for (int i = 0; i < 15; ++i) visit.frame();
        Display display(visit.world, {.width = 320, .height = 240});
        Camera& eye = visit.world.create("Eye").add<Camera>();
        eye.depth = 100;
        // The eye is about 0.68 away from the item (0.65 up, 0.2 back). 2 * 0.68 * tan(10°) gives
        // a height of 0.24, spread over 240 rows.
        eye.fieldOfView = 20; // 1 mm per pixel
        for (auto& [name, pixels] : instruments) {
            SceneObject& item = *visit.world.find(name);
            eye.object().setPosition(item.position() + Vector3(0, 0.65f, -0.2f));
            eye.object().lookAt(item.position());
            visit.frame();
            Keep<Texture> with = display.picture();
            // The same view is drawn again without the item, so the two pictures differ just where
            // it stands out from what is behind it.
            for (Renderer* part : item.allInChildren<Renderer>()) part->setEnabled(false);
            visit.frame();
            Keep<Texture> without = display.picture();
            int clear = 0;
            for (int y = 0; y < 240; ++y)
                for (int x = 0; x < 320; ++x) {
                    Color a = with->pixel(x, y), b = without->pixel(x, y);
                    // The differences of the three channels are added up: 0.15 in each makes 0.45
                    // and counts, 0.05 in each makes 0.15 and doesn't. At 1 mm per pixel, 250 such
                    // pixels are 2.5 square centimetres.
                    clear += std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b) > 0.3f;
                }
            EXPECT_GT(clear, pixels) << name;
        }
    }
}
