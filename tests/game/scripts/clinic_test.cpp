/*
 * Puts the running clinic into unusual states and checks how its rules respond. SetUp plays a
 * recorded visit until the clinic is open; a test then sends Lua to the game with run(), lets time
 * pass with play() and asks for a result with is(). Script globals such as hand or cuff stay alive
 * between these calls, so later lines build on earlier ones. Objects can also be moved and read
 * directly through the world. At the end, TearDown fails the test for any error in the log.
 */
#include "engine/audio/events.h"
#include "engine/graphics/pipeline.h"
#include "engine/input/input.h"
#include "engine/platform/platform.h"
#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "game/ads/ads_manager2.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"
#include "game/scripts/lua_manager.h"
#include "tests/support/visit.h"

using namespace engine;

// The clinic's rules in rare situations, such as lost items or a patient who leaves during an examination.
struct ClinicTest : testing::Test {
    PlayedVisit visit{"headset_late"}; // its player stands still in the end
    // Refers into visit, so visit has to be declared, and thus built, first.
    TestWorld& world = visit.world;
    // The clinic should be open once the clock passes 15 seconds, and the oximeter is the sign
    // that it is. Both are asserted, since the tests use its items without looking for null.
    void SetUp() override {
        ASSERT_TRUE(visit.playUntil([&] { return world.clock.time > 15; }, 20));
        ASSERT_TRUE(world.find("oximeter")) << "the clinic never opened";
    }
    void TearDown() override {
        for (const LogLine& line : world.lines) EXPECT_NE(line.level, LogLevel::Error) << line.text;
    }
    void run(const std::string& script) { Varnholt::LuaManager::Instance().SafeDoString(script); }
    // Stores the condition in the script global "answer" and reads it back. It must therefore be a
    // single Lua expression, and a script should not keep a value of its own under that name.
    bool is(const std::string& condition) {
        run("answer = " + condition);
        return Varnholt::LuaManager::Instance().LuaEnv()->global("answer").flag();
    }
    // The condition is never met, so the visit plays for the full time.
    void play(double seconds) {
        visit.playUntil([] { return false; }, seconds);
    }
};

TEST_F(ClinicTest, LostItemsComeBackAndPlacedOnesStay) {
    // A lost item is expected back at its home, the others where they were put. An item with
    // isLaid set is first taken and released by the hand, which makes a place count that would
    // otherwise be out of reach.
    struct {
        const char* item;
        Vector3 position;
        bool isLost, isLaid = false;
        Vector3 home{0};
    } cases[] = {
        {"bandage_roll", {2.6f, 0.1f, 2.6f}, true}, // behind the couch
        {"ice_lolly", {2.1f, 0.23f, 2.05f}, true},  // under the couch
        {"rubber_ball", {3.8f, 0.05f, 0}, true},    // behind the wall
        {"bottle", {0, -5, 0}, true},
        {"tweezers", {-2.6f, 0.78f, -0.35f}, false},     // on the desk
        {"reflex_hammer", {-1.5f, 0.05f, -1.5f}, false}, // on the floor
        {"thermometer", {0.95f, 0.32f, 0.35f}, false},   // on the trolley's lower shelf
        {"oximeter", {2.5f, 0.23f, 2.05f}, false, true}, // beside the lolly, but placed by hand
    };
    for (auto& c : cases) {
        SceneObject& item = *world.find(c.item);
        // Has to be read before the item is moved, as it is the place a lost item should return
        // to.
        c.home = item.position();
        if (c.isLaid) {
            run(format(
                "hand = engine.Find('rightphysichand'):GetComponentInChildren('Hestan.Grabber') hand.ForceGrab = true hand:GrabGrabbable(engine.Find('{0}'):GetComponent('Hestan.Grabbable'))",
                c.item));
            play(0.3);
            // ForceGrab is cleared before the release. Tests that need the item to stay in the
            // hand leave it on.
            run("hand.ForceGrab = false hand:TryRelease()");
        }
        item.setPosition(c.position);
    }
    // All the items wait together, so one span of five seconds serves every case.
    play(5);
    for (auto& c : cases) {
        Vector3 position = world.find(c.item)->position();
        // The bottle at a height of -5 must be within 0.3 of its home again, while the tweezers
        // must be within 0.3 of the desk position they were given.
        EXPECT_LT(distance(position, c.isLost ? c.home : c.position), 0.3f)
            << c.item << " lies at " << position.x << ", " << position.y << ", " << position.z;
    }

    SceneObject& roll = *world.find("bandage_roll"); // is behind the couch twice, each time only for a moment
    // The roll is out of reach for two seconds, at home for two, and out of reach for two more.
    // Time from the first stay must not be added to the second, or the roll would be fetched too
    // early.
    for (const Vector3& position : {cases[0].position, cases[0].home}) {
        roll.setPosition(position);
        play(2);
    }
    roll.setPosition(cases[0].position);
    play(2);
    EXPECT_LT(distance(roll.position(), cases[0].position), 0.3f);

    run("app:put_player(engine.Vector3(0, 1.2, -2), engine.Quaternion.Euler(0, 0, 0))"); // on the ladder
    world.find("plush_toy")->setPosition({0.6f, 3.13f, 2.1f});
    EXPECT_FALSE(
        is("require('gameplay.lost'):is_out_of_reach(engine.Find('plush_toy'), engine.Vector3(1.75, 0.7, 1.9))"))
        << "an item on another level than the player is not lost";

    run("app:enter('scenes/boards')");
    play(1);
    run("require('gameplay.purse'):earn(20, 0) app.room:buy(1)");
    play(0.5);
    // One item came with the player, the other was just bought. Both fall below the floor and must
    // reappear above 0.7 and in front of the cabinet, not inside it, where the hand could not get
    // at them.
    for (const char* item : {"bank_card", "rubber_ball(Clone)"}) {
        SceneObject& lost = *world.find(item);
        lost.setPosition({0, -5, 0});
        play(1);
        EXPECT_GT(lost.position().y, 0.7f) << item;
        EXPECT_LT(lost.position().z, 0.5f) << item << " is not in front of the cabinet";
    }
    // The bought ball is put back into its cell before the cell is filled again. The new thing
    // takes the cell, and the old ball must survive and move out to the front.
    run("ball = engine.Find('rubber_ball(Clone)') ball.position = app.room.cabinet.cabinetGrids[1].object.position app.room:refill(0)");
    play(0.5);
    EXPECT_TRUE(is("engine.IsAlive(ball) and ball ~= app.room.things[1] and ball.position.z < 0.5"))
        << "a bought item is gone once its cell is refilled";

    run("app:enter('scenes/surgery')");
    play(0.5);
    // The bottle is fixed in the syringe's snap zone, but only the syringe is dropped. Being
    // within 0.1 of each other afterwards shows that the pair returned as one.
    run("engine.FindComponent(SyringeControll).PotionSnapZone:GrabGrabbable(engine.Find('bottle'):GetComponent('Hestan.Grabbable'), true)");
    SceneObject &syringe = *world.find("syringe"), &bottle = *world.find("bottle");
    syringe.setPosition({0, -5, 0});
    play(1);
    EXPECT_GT(syringe.position().y, 0.7f);
    EXPECT_LT(distance(syringe.position(), bottle.position()), 0.1f) << "the bottle came back without the syringe";
    // The syringe itself lies just above the floor here, at 0.05. With this turn it is the
    // attached bottle that could end up below it, so the bottle's height is what counts.
    syringe.setPose({0, 0.05f, -1}, euler(-90, 0, 0));
    play(1);
    EXPECT_GT(bottle.position().y, 0) << "the bottle lies in the floor";
}

TEST_F(ClinicTest, TheMirrorShowsAnInjury) {
    run("engine.Settings.Set('clinic.turn', 2) app:enter('scenes/clinic')"); // a graze
    play(2);
    // The player is placed in front of the mirror and turned towards it before the mirrored injury
    // is looked up.
    run(R"(engine.FindComponent(Hestan.PlayerTeleport):TeleportPlayerNoAuto(engine.Vector3(-0.75, 0, -1.5), engine.Quaternion.Euler(0, 180, 0))
           mirrored = app.room.mirror.root:FindDeep('Mirrored graze(Clone)'))");
    play(0.5);
    EXPECT_TRUE(is("mirrored.active and not mirrored:Find('Mirrored bandage').active"));
    // A point and its reflection are equally far from the mirror, so their z values add up to
    // twice -3. A spot at z = -1 has its image at -6 + 1 = -5, while x and y stay as they are.
    run("place = app.room.chart.illnesses[1].spot.position place.z = -6 - place.z"); // the mirror is at z = -3
    EXPECT_TRUE(is("(mirrored.position - place).length < 0.05"));
    run("app.room.chart.illnesses[1].spot:Find('bandage'):SetActive(true)");
    play(0.1);
    EXPECT_TRUE(is("mirrored:Find('Mirrored bandage').active"));
    // Once the spot is taken out of its parent, the mirror must hide the copy instead of leaving
    // it in the air.
    run("app.room.chart.illnesses[1].spot:SetParent(nil)");
    play(0.1);
    EXPECT_FALSE(is("mirrored.active"));
    // Only 0.4 from the mirror and turned by 90 degrees, the player looks along its surface, where
    // a check of the viewing direction alone could switch it off.
    run("engine.FindComponent(Hestan.PlayerTeleport):TeleportPlayerNoAuto(engine.Vector3(-0.75, 0, -2.6), engine.Quaternion.Euler(0, 90, 0))");
    play(0.5);
    EXPECT_TRUE(is("app.room.mirror.root.active")) << "a player who looks along the wall still sees the mirror's edge";
}

TEST_F(ClinicTest, TheReceptionBoardKnowsAchievementsFromEarlierSessions) {
    // The setting must be stored before the room is entered, because the board counts what it
    // finds on entry as old.
    run("engine.Settings.Set('achieved.1', 1) app:enter('scenes/boards')");
    play(0.5);
    run("board = app.room.achievements");
    EXPECT_TRUE(is("#board.achievementInfoList == 1 and not board:HasNewAchievement()"));
    // Reaching a known achievement again must not make it new. The second one was not stored, so
    // it adds an entry and does count as new.
    run("app.room:achieve(1)");
    EXPECT_FALSE(is("board:HasNewAchievement()")) << "the achievement is from an earlier session";
    run("app.room:achieve(2)");
    EXPECT_TRUE(is("#board.achievementInfoList == 2 and board:HasNewAchievement()"));
}

TEST_F(ClinicTest, AHeldCuffStaysInTheHandWhenTheNextPatientIsCalled) {
    play(8);
    run(R"(cuff = engine.Find("blood_pressure_monitor"):GetComponent("Hestan.Grabbable")
        palm = engine.Find("rightphysichand") hand = palm:GetComponentInChildren("Hestan.Grabber")
        app.room.patient:FindDeep("bpmonitor_node_l"):GetComponent("Hestan.SnapZone"):GrabGrabbable(cuff))");
    play(0.5);
    // on_arm is read before the patient changes. It proves that the cuff was still fastened to the
    // arm while the hand held it, which is the case this test is about.
    run("hand.ForceGrab = true hand:TeleportGrab(cuff) on_arm = cuff.BAttachToGrabbable app.room:change_patient()");
    play(2);
    EXPECT_TRUE(is("on_arm and cuff.BeingHeld and (cuff.object.position - palm.position).length < 0.2"));
}

TEST_F(ClinicTest, ACuffStaysOnTheArmWhileItsHandOperatesThePauseMenu) {
    run(R"(cuff = engine.Find("blood_pressure_monitor"):GetComponent("Hestan.Grabbable")
        hand = engine.Find("rightphysichand"):GetComponentInChildren("Hestan.Grabber")
        app.room.patient:FindDeep("bpmonitor_node_l"):GetComponent("Hestan.SnapZone"):GrabGrabbable(cuff))");
    play(0.5);
    run("hand.ForceGrab = true hand:TeleportGrab(cuff)");
    play(0.5);
    run("GameUtility.PauseGame()");
    // From now on the right hand gets this fixed pose in each input stage, so it moves away from
    // the arm during the pause, as a hand does when it points at a menu.
    world.at(
        Stage::Input,
        [this] {
            world.part<Input>().device(InputDevice::RightHand)->set(Pose{{0.3f, 1.5f, 0.6f}});
        },
        -1);
    for (int i = 0; i < 20; ++i) visit.frame();
    // Makes sure that the hand has really left the cuff. Otherwise the next check would pass
    // without testing anything.
    EXPECT_TRUE(is("(hand.handPhysics.AttachTo.position - cuff.object.position).length > 0.2"));
    EXPECT_TRUE(is("cuff.BAttachToGrabbable and cuff.BeingHeld"));
    run("GameUtility.ResumeGame()");
    play(0.5);
    EXPECT_TRUE(is("cuff.BAttachToGrabbable and cuff.BeingHeld")) << "after the pause";
}

TEST_F(ClinicTest, AStethoscopeStaysAroundTheNeckWhenTheNextPatientIsCalled) {
    // The hand takes the end of the tube and lets it go again, so that nothing but the neck can
    // hold it when the patient changes.
    run(R"(tube = engine.FindComponent(StethoscopeController)
        hand = engine.Find("rightphysichand"):GetComponentInChildren("Hestan.Grabber")
        hand.ForceGrab = true hand:GrabGrabbable(tube.ropeEndGrabbable))");
    play(0.5);
    run("hand.ForceGrab = false hand:TryRelease()");
    play(1);
    run("app.room:change_patient()");
    play(2);
    // The main camera stands for the player's head: the start of the tube has to be within 0.5 of
    // it.
    EXPECT_TRUE(is(
        "(tube.ropeStart.position - engine.Camera.main.object.position).length < 0.5 and not tube.ropeEndGrabbable.BeingHeld"));
}

TEST_F(ClinicTest, TheUnfoldedListLeavesRoomForTheHint) {
    SceneObject& board = *world.find("wall_panel_screen/Board");
    // Works in the panel's own units first and then converts to a world height, so that panels of
    // different sizes and parents can be compared. With a rect from -50 to 50, part 0 gives -50
    // and part 1 gives 50.
    auto edge = [](SceneObject& panel, float part) { // 0 is the lower edge, 1 the upper one
        Rect rect = panel.get<Rectangle>()->rect();
        return panel.toWorld({0, rect.y + part * rect.height, 0}).y;
    };
    // Each press toggles the list, and the names in the messages hold because it starts folded.
    // Both states are checked, as the hint has to move or shrink with the list.
    for (const char* state : {"unfolded", "folded"}) {
        board.child("Info/Arrow/Fold")->get<Button>()->Press();
        visit.frame();
        SceneObject &hint = *board.child("Hint"), &list = *board.child("Info");
        // The hint has to fit between the lower edge of the list and that of the board. The small
        // tolerance allows for rounding in the conversion to world heights.
        EXPECT_LE(edge(hint, 1), edge(list, 0) + 1e-4f) << state;
        EXPECT_GE(edge(hint, 0), edge(board, 0) - 1e-4f) << state;
        // Staying within the edges is not enough, since a hint squeezed to nothing would do that
        // too. A font size of 20 needs a height of at least 24.
        EXPECT_GE(hint.get<Rectangle>()->size().y, hint.get<Label>()->fontSize() * 1.2f)
            << state << ": a line does not fit";
    }
}

// After a crash, the player finds what was on the disk.
TEST_F(ClinicTest, APatientReturnsUntilTheyAreWellAndPaysOnce) {
    std::filesystem::path file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    // Waits for the purse to be saved, copies the file, and continues with a store that knows only
    // the copy. Each crash adds ".saved" to the name, so whatever the replaced store still writes
    // goes to the older file. The scripts are not restarted: only the store and the room are new,
    // which is why illnesses is fetched again while person, first and second keep their earlier
    // values for comparison.
    auto crash = [&] {
        EXPECT_TRUE(visit.playUntil([&] { return is("require('gameplay.purse').is_saved"); }, 30));
        std::filesystem::path saved = file;
        world.settings->finishSaving();
        std::filesystem::copy_file(file, saved += ".saved");
        world.settings = std::make_unique<StoredSettings>(file = saved);
        run("app:enter('scenes/clinic') illnesses, purse = app.room.chart.illnesses, require('gameplay.purse')");
    };
    run("engine.Settings.Set('clinic.turn', 4) app:enter('scenes/clinic')"); // two illnesses
    run("person, first, second = app.room.person, app.room.chart.illnesses[1].number, app.room.chart.illnesses[2].number");
    // Leaves the clinic before the first crash, so the patient has to come from the saved file and
    // not from a room that is still open.
    run("app:enter('scenes/patient')");
    const char* isSamePatient =
        "app.room.person == person and illnesses[1].number == first and illnesses[2].number == second";
    crash();
    EXPECT_TRUE(is(isSamePatient)) << "before the diagnosis";
    EXPECT_FALSE(is("illnesses[1].is_found or illnesses[2].is_found"));

    run("illnesses[1].found()");
    EXPECT_TRUE(is("app.room.chart:task() == illnesses[2].find")) << "both illnesses are found before one is cured";
    crash();
    EXPECT_TRUE(is("app.room.oxygen_label.text == '88%'")) << "the board names low oxygen without a reading";
    // Saves the state halfway: the first illness is cured, the second one is only found.
    run("illnesses[1].cured() illnesses[2].found()");
    crash();
    EXPECT_TRUE(is(isSamePatient)) << "between the cures";
    // Repeats what was done before the crash. The coins are read first, so a second payment for
    // the same cure would show as a difference.
    run("coins = purse.Coin illnesses[1].cured() illnesses[2].found()");
    EXPECT_TRUE(is("purse.Coin == coins")) << "the same patient pays again";
    // Only the last cure completes the patient, and it pays 100 coins: a purse with 20 must then
    // hold 120.
    run("illnesses[2].cured()");
    EXPECT_TRUE(is("purse.Coin == coins + 100 and app.room.chart.is_well"));
    EXPECT_TRUE(is("app.room.task:find('reception') ~= nil")) << "nothing tells the player what the coins are for";

    crash();
    EXPECT_TRUE(is("app.room.person ~= person and illnesses[1].number ~= first")) << "a cured patient returns";
    EXPECT_FALSE(is("illnesses[1].is_found")) << "the next patient has the state of the one before";

    // A stored "clinic.first" of 2 must not let the illness of turn 0 appear as cured already on
    // entry.
    run("engine.Settings.Set('clinic.turn', 0) engine.Settings.Set('clinic.first', 2) app:enter('scenes/clinic')");
    EXPECT_FALSE(is("app.room.chart.illnesses[1].is_cured")) << "nobody can call the next patient";
}

TEST_F(ClinicTest, ACrashKeepsClothesAndTheSettingsOfTheRoomsBefore) {
    std::filesystem::path file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    // Opens the file with a second store, so the number comes from the disk and not from the
    // memory of the store in use. Saving has to be finished first, or the file could still be the
    // older one.
    auto saved = [&](const char* key) {
        world.settings->finishSaving();
        return StoredSettings(file).number(key);
    };
    run("app:enter('scenes/boards') app.room.room:Find('ColorPicker/Board'):GetComponent(ColorBoard):SetPanelHSV(engine.Color(1, 0, 0))");
    run("app:enter('scenes/patient')");
    // The colour is looked up after the room has been left, the garment below while its room is
    // still open. Neither may depend on a regular end of the game.
    EXPECT_GT(saved("sign.r"), 0.9);
    run("app:enter('scenes/wardrobe') app.room:next_garment('Top')");
    EXPECT_EQ(saved("wardrobe.Top"), 1);
}

TEST_F(ClinicTest, WornInstrumentsReturnWhenTheNextPatientIsCalled) {
    // Pairs each instrument with the snap zone on the patient that holds it.
    const std::pair<const char*, const char*> worn[] = {{"oximeter", "pinch_l_virtual"},
                                                        {"oxygen_cylinder", "kouqiang_virtual"},
                                                        {"blood_pressure_monitor", "bpmonitor_node_r"}};
    for (auto& [tool, place] : worn) {
        // Notes where the instrument lies before it is put on, because that is where it must
        // return. The table is created in the first round and kept for the others.
        run(format(
            R"(item = engine.Find('{0}'):GetComponent('Hestan.Grabbable') places = places or {} places['{0}'] = item.object.position
            app.room.patient:FindDeep('{1}'):GetComponent('Hestan.SnapZone'):GrabGrabbable(item))",
            tool, place));
        play(0.3);
        // Being below the patient in the hierarchy is the risky state: if the instrument were not
        // taken off in time, it would be destroyed together with the patient.
        EXPECT_TRUE(is("item.object:IsBelow(app.room.patient)")) << tool;
    }
    auto& hand = *world.find("rightphysichand")->inChildren<Hestan::Grabber>();
    // Counted while the first patient is there. The next one may add listeners of its own, so the
    // number has to be the same again and not smaller.
    size_t listeners = hand.onGrabEvent.size();
    run("app.room:change_patient()");
    play(2);
    EXPECT_EQ(hand.onGrabEvent.size(), listeners) << "the previous patient still listens to the hand";
    EXPECT_FALSE(is("app.room.gets_oxygen"));
    // The search for the object comes first, so an instrument that vanished with the patient gives
    // a failed check and not a script error.
    for (auto& [tool, place] : worn)
        EXPECT_TRUE(
            is(format("engine.Find('{0}') and (engine.Find('{0}').position - places['{0}']).length < 0.2", tool)))
            << tool;
}

TEST_F(ClinicTest, OnlyBlowsThatCountFrightenThePatient) {
    for (bool counts : {false, true}) {
        // The oxygen is noted in the same script, just before the blow. No time passes until the
        // check, so a blow that doesn't count must leave exactly the same value, and one that does
        // must cost more than 5: from 90 to below 85.
        run(format(
            "oxygen = app.room.oxygen app.room.body:OnHit(engine.Vector3(0, 0, 9), engine.Vector3(0, 1, 0), false, {0})",
            counts ? "true" : "false"));
        EXPECT_TRUE(is(counts ? "app.room.oxygen < oxygen - 5" : "app.room.oxygen == oxygen"));
    }
}

TEST_F(ClinicTest, AnAdPaysForItsOwnUnitAndCanBeRepeatedAfterAFailure) {
    auto& manager = *world.first<Varnholt::Framework::AdsManager2>();
    const char* canWatch = "engine.Find('Earn/Watch'):GetComponent('engine.Button').interactable";
    run("coins = require('gameplay.purse').Coin");
    // The coins are noted once, before both rounds. Starting from 0, the banner must leave 0 and
    // the second unit must make it 10; a reward for the banner would fail its own round.
    for (auto [unit, isOurs] : {std::pair("banner", false), {"coins", true}}) {
        manager.OnRewardedAdReceivedReward.raise(unit);
        EXPECT_EQ(is("require('gameplay.purse').Coin == coins + 10"), isOurs) << unit;
    }
    // While an ad is shown the button is locked, and a failed display has to unlock it, or the
    // player could not try again.
    manager.OnRewardedAdDisplayed.raise("coins");
    EXPECT_FALSE(is(canWatch));
    manager.OnRewardedAdDisplayFailed.raise("coins");
    EXPECT_TRUE(is(canWatch));

    // Sets the cover and presses the button in one script, so no frame can change the cover in
    // between.
    auto press = [&](int covered) {
        run(format("engine.FindComponent(Hestan.ScreenFader):SetSceneAlpha({0}, true) "
                   "engine.Find('Earn/Watch'):GetComponent('engine.Button'):Press()",
                   covered));
    };
    press(1);
    EXPECT_TRUE(is(canWatch)) << "the ad would pause the game behind a covered view";
    press(0);
    EXPECT_FALSE(is(canWatch));

    const char* attempt = "[AdsManager] Attempting initialize AdsManager...";
    manager.Dispose();
    // Counted after Dispose(), so that only attempts made from here on matter.
    size_t attempts = world.logged(attempt);
    manager.OnManagerInitialized.raise(false); // the service can't be reached
    // Moves the room's timers on by 31 seconds at once instead of playing them. Exactly one new
    // attempt must fall into that time.
    run("app.timers:update(31)");
    EXPECT_EQ(world.logged(attempt), attempts + 1);
}

TEST_F(ClinicTest, SettingsAreRestoredByTheNextStart) {
    run("settings = require('gameplay.settings')");
    // Both values are tried because one of them may equal the default, and would then be right
    // even if nothing had been stored.
    for (const char* silence : {"true", "false"}) {
        // Removing the module from package.loaded makes require run it again. The new table knows
        // nothing of the old one, so its values can only come from the stored settings, as after a
        // real start.
        run(format(R"(settings:changed('silence', {0}) settings:changed('music', 0.25) settings:changed('comfort', 2)
            package.loaded['gameplay.settings'] = nil
            next_start = require('gameplay.settings') next_start:enter())",
                   silence));
        // Checks that the setting also reached the sound and is not just kept in the table. The
        // conversion to std::string makes this compare the text instead of two pointers.
        EXPECT_EQ(world.part<SoundEvents>().bus("bus:/").mute, silence == std::string("true"));
        EXPECT_TRUE(
            is(format("next_start.silence == {0} and next_start.music == 0.25 and next_start.comfort == 2", silence)));
    }
    // Neither number is a valid choice, so each text must fall back to a usable one. The music
    // volume from the loop above is valid and must not be reset with them.
    run(R"(engine.Settings.Set('settings.comfort', 7) engine.Settings.Set('settings.picture', -1) -- by another version
        package.loaded['gameplay.settings'] = nil
        next_start = require('gameplay.settings') next_start:enter())");
    EXPECT_TRUE(
        is("next_start.comfort_text == 'low' and next_start.picture_text == 'sharp' and next_start.music == 0.25"));
    // With the last language chosen, the next one has to wrap around to the first. The check asks
    // for more than one language, since a single one would be its own successor.
    run(R"(words = MultiLangManager.Instance words.language = words.languages[#words.languages]
        next_start:offer_language())");
    EXPECT_TRUE(is("#words.languages > 1 and next_start.next_language == 'English'")) << "the last one's button";
}

TEST_F(ClinicTest, AScreenIsSharpAfterASlowHeadset) {
    // scale is a reference to the setting of the pipeline in use now, while usual is a copy of its
    // value. When the quality changes later, scale still shows the pipeline that was left.
    float &scale = Quality::current().pipeline().renderScale, usual = scale;
    run("sharpness = require('gameplay.sharpness') sharpness.scaler:SetResolutionScale(0.5)");
    EXPECT_EQ(scale, 0.5f);
    world.part<Platform>().refreshRate = 60; // chosen by the player because of the blurred picture
    play(0.1);
    // The new refresh rate has to undo the reduction, since the slow frames were measured against
    // the old rate. The threshold follows the rate as well: 60 * 0.875 = 52.5.
    EXPECT_EQ(scale, usual);
    EXPECT_TRUE(is("sharpness.scaler.lowFrameRateThreshold == 52.5"));
    run("sharpness.scaler:SetResolutionScale(0.5)");
    run("Varnholt.Framework.GraphSetting.Instance:SetQualityLevel(2)"); // the player tries another picture quality
    play(0.1);
    // The pipeline that was left must get its usual scale back, or it would be blurred when the
    // player returns to it. The one now in use has its own scale of 0.6.
    EXPECT_EQ(scale, usual);
    EXPECT_FLOAT_EQ(Quality::current().pipeline().renderScale, 0.6f);
    run("Varnholt.Framework.GraphSetting.Instance:SetQualityLevel(1)");
    play(0.1);
    run("sharpness.scaler:SetResolutionScale(0.5)");
    // No frame runs before the next check, so finish() has to restore the scale itself.
    run("sharpness:finish()"); // the headset is taken off
    EXPECT_EQ(scale, usual);
}

TEST_F(ClinicTest, ARoomIsEnteredAtItsStartWithTheItemsThatSurvive) {
    // The delay gives a teleport time to be overtaken by a change of rooms. The ball is marked to
    // survive that change and is held throughout it.
    run(R"(player = engine.FindComponent(Hestan.PlayerTeleport) player.TeleportDelay = 0.3
        hand = engine.Find('rightphysichand'):GetComponentInChildren('Hestan.Grabber') hand.ForceGrab = true
        ball = engine.Find('rubber_ball'):GetComponent('Hestan.Grabbable') ball.object.survivesScenes = true
        hand:GrabGrabbable(ball))");
    play(0.3);
    // Both orders are given in one script, so the teleport is still waiting when the room changes.
    // It must not carry the player to (1, 0, -1) after the new room has put them at its start.
    run(R"(player:TeleportPlayer(engine.Vector3(1, 0, -1), engine.Quaternion.Euler(0, 0, 0)) -- has not begun to move yet
        app:enter('scenes/boards'))");
    play(1);
    EXPECT_TRUE(is("(player.object.position - engine.Find('PlayerStart').position).length < 0.3"));
    // The delay of 0.3 set above must still apply after the room was entered.
    EXPECT_TRUE(is("player.TeleportDelay > 0.2"));
    EXPECT_TRUE(is("engine.IsAlive(ball) and hand.HeldGrabbable == ball"));
}

TEST_F(ClinicTest, RoomsLeaveNothingBehind) {
    auto& hand = *world.find("rightphysichand")->inChildren<Hestan::Grabber>();
    // Every comparison is made in this one room, because the other rooms have different objects
    // and listeners of their own.
    auto leave = [&] {
        run("app:enter('scenes/props')");
        play(1);
    };
    // The first visit comes before the counting, so things that are created once and then kept are
    // already included.
    leave();
    size_t listeners = hand.onGrabEvent.size(), objects = world.objectCount();
    for (const char* room : {"clinic", "surgery", "boards", "letter", "loft", "patient", "fun", "stage"}) {
        run(format("app:enter('scenes/{0}')", room));
        play(1);
        EXPECT_TRUE(is("app.room and not app.room.was_here")) << room;
        // Marks the room's table, to recognise it if a later visit gets the same one. Then the
        // hand takes an item that belongs to the room where there is one, a bought one if the room
        // sells things, and the room is left with it in the hand. This is the hardest case for
        // cleaning up.
        run(R"(app.room.was_here = true
            local hand = engine.Find("rightphysichand"):GetComponentInChildren("Hestan.Grabber")
            local limb = engine.FindComponent(LimbGrabbableCondition)
            local item = limb and limb.object or engine.Find("rubber_ball")
            if app.room.buy then
                require("gameplay.purse"):earn(20, 0)
                app.room:buy(1)
                item = app.room.things[1]
            end
            hand.ForceGrab = true
            if item then hand:GrabGrabbable(item:GetComponent("Hestan.Grabbable")) end)");
        play(0.2);
        leave();
        // Listeners are counted apart from objects, because one that stays on the hand would not
        // show in the number of objects.
        EXPECT_EQ(hand.onGrabEvent.size(), listeners) << room;
        EXPECT_EQ(world.objectCount(), objects) << room;
    }
    // Wraps the function that dresses people to count the calls for each person, and still calls
    // the real one so that the room works as usual. The wrapper has to be in place before the
    // stage is entered. Person 3 is cured beforehand and must be dressed just once.
    run(R"(local people = require("gameplay.people")
        local dress = people.dress
        people.cure(3)
        dressed = {}
        people.dress = function(figure, who, ...)
            dressed[who] = (dressed[who] or 0) + 1
            return dress(figure, who, ...)
        end
        app:enter("scenes/stage"))");
    play(1);
    EXPECT_FALSE(is("app.room.was_here")) << "the room still has the state of the previous visit";
    EXPECT_TRUE(is("engine.Find('Task(Clone)') ~= nil")) << "the task is shown again";
    EXPECT_TRUE(is("dressed[3] == 1")) << "the dancer also sits in the audience";
}

TEST_F(ClinicTest, TheReceptionAsksForARatingAndPaysForItOnce) {
    run("app:enter('scenes/boards')");
    EXPECT_TRUE(is("app.room.room:Find('Feedback/Rating').active"));
    // Goes through the board as a player would: choose the fifth face, confirm, wait, and follow
    // the link. The purse is empty at first, so 20 coins are the reward alone.
    run("board = app.room.feedback board:OnSmileFaceClick(board.feedbackFaces[5])");
    play(1);
    run("board:OnConfirmClick()");
    play(4); // the board gives the player time to read
    run("board:OnRedirect()");
    play(1);
    EXPECT_TRUE(is("require('gameplay.purse').Coin == 20 and app.room.room:Find('Feedback/Award/Gift').active"));
    // Entering the room again rebuilds the board, so the rating stays hidden only if the answer
    // was remembered outside it.
    run("app:enter('scenes/boards')");
    EXPECT_FALSE(is("app.room.room:Find('Feedback/Rating').active")) << "it asks again";

    run("app.room:charge()");
    play(4);
    // The second payment starts in the same script that skips the first receipt, so anything still
    // waiting from the first payment falls into the second one.
    run("app.room:skip_receipt() app.room:charge()");
    play(4);
    EXPECT_TRUE(is("app.room.machine.State == PosMachineState.Success"))
        << "the second receipt disappears with the first one";
}

TEST_F(ClinicTest, TheBoardShowsADangerOnlyWhileTheOximeterReadsIt) {
    // Turns the needle's angle into a share of the scale. Angles come as 0 to 360, so the left end
    // at -90 reads as 270 and gives 0; upright gives 90 / 180 = 0.5, and 90 degrees give 1.
    auto danger = [&] { // 0 to 1
        float angle = world.find("Board/Risk/Needle")->localEulerAngles().z;
        return (angle > 180 ? angle - 270 : angle + 90) / 180;
    };
    run("app.room:change_patient()");
    play(1);
    // The patient must really be in danger first. Otherwise a needle at 0 would not show that the
    // board is holding the value back.
    ASSERT_TRUE(is("app.room:danger() > 0.4"));
    EXPECT_NEAR(danger(), 0, 0.01f) << "before the patient is examined";
    // Passes a reading in directly, without the instrument. The needle has to follow at once, as
    // no frame runs before the check.
    run("app.room:read_oxygen({ BloodOxygenValue = 0 })");
    EXPECT_GT(danger(), 0.4f);
    run("engine.FindComponent(OximeterController).LuaOnPutOn()"); // called when it is pulled off
    EXPECT_NEAR(danger(), 0, 0.01f) << "after the oximeter is taken off";
}
