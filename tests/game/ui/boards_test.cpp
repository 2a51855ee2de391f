/*
 * Plays through the boards and small widgets of the game's interface as a player or a script would
 * use them, and checks what they show, report and leave behind. Most tests place a board from its
 * template, let it start for a moment, act on it, let time pass and then check it. Where a board
 * calls a script, a Lua table takes the script's place and notes the calls in global variables,
 * which the test reads afterwards. Physical buttons are pushed by a simulated fingertip, others by
 * direct calls. Several tests act on a board before it is shown, while the game is paused, or in
 * the middle of an animation.
 */
#include "engine/script/vm.h"
#include "game/controls/input_bridge.h"
#include "game/sound/audio_manager.h"
#include "game/ui/button_helpers.h"
#include "game/ui/cabinet.h"
#include "game/ui/color_picker.h"
#include "game/ui/countdown_timer.h"
#include "game/ui/country_flags.h"
#include "game/ui/economy_ui.h"
#include "game/ui/feedback_board.h"
#include "game/ui/finger_scroll.h"
#include "game/ui/nameplate.h"
#include "game/ui/physics_gadget.h"
#include "game/ui/pos_machine.h"
#include "game/ui/recycle_view.h"
#include "game/ui/scene_widgets.h"
#include "game/ui/toggles.h"
#include "tests/support/player.h"

#include <set>

using namespace engine;

namespace {
struct Boards : testing::Test {
    GameWorld world;
    Vm vm;
    // The pose is set before any frame runs, so a board that notes its resting position when it
    // starts will note the final one. The turn is in degrees around the vertical axis.
    SceneObject& placeBoard(const char* address, Vector3 at = Vector3(0), float turn = 0) {
        SceneObject& object = content().load<Template>(address)->instantiate(world);
        object.setPose(at, euler(0, turn, 0));
        return object;
    }
    // The script runs at once and must return a table. Assignments before its return set globals,
    // which a test can read later through the vm.
    Keep<Table> table(const char* lua) { return vm.run(lua, "test").table(); }
};

// A fingertip that moves at a given speed, whatever it pushes.
struct Fingertip {
    Fingertip(GameWorld& world, const char* name = "Bip001 R Finger12") : world(world), object(world.create(name)) {
        body = object.add<Body>();
        // Kinematic, so that neither gravity nor a button's spring can move the finger from its
        // path.
        body->setKinematic(true);
        object.add<SphereCollider>().setRadius(0.008f);
        object.add<Hestan::InteractionFinger>();
    }
    // Moves in even steps at 72 frames per second and runs the world meanwhile. For 0.088 m at 0.4
    // m/s that is 0.22 seconds or 15 steps of about 6 mm; at 2 m/s just 3 steps of 29 mm, more
    // than the height of a button. At least one step is made, so that no distance leads to a
    // division by zero.
    void go(Vector3 to, float speed) { // metres per second
        Vector3 from = object.position();
        int steps = std::max(1, int(distance(from, to) / speed * 72));
        for (int i = 1; i <= steps; ++i) {
            body->moveTo(lerp(from, to, float(i) / float(steps)));
            world.frame(1 / 72.0f);
        }
    }
    GameWorld& world;
    SceneObject& object;
    Ref<Body> body;
};
}

TEST_F(Boards, ACabinetButtonReportsEachPressOnceHoweverItIsPressed) {
    // The turned cabinets show that a press is measured along the button's own axis and not along
    // one of the world.
    for (float turn : {0.0f, 90.0f, 125.0f}) {
        SceneObject& object = placeBoard("boards/cabinet", {0, 1, 0}, turn);
        auto& cabinet = *object.get<Cabinet>();
        std::vector<int> pressed;
        cabinet.AfterGridButtonPressed.add([&](int number) { pressed.push_back(number); });
        world.run(0.3, 1 / 72.0f);
        EXPECT_TRUE(pressed.empty()) << "no finger has touched the button";
        SceneObject& button = cabinet.cabinetGrids[1]->button->object();
        // The button is pressed along its up axis, so the finger starts on the opposite side of
        // the resting point. Positions are taken from the button at rest, before anything has
        // touched it.
        Vector3 rest = button.position(), in = button.up(), side = button.right();
        auto before = [&](float far, float aside = 0) { return rest - in * far + side * aside; };
        struct {
            const char* what;
            float speed, aside;
        } cases[] = {
            {"slowly", 0.05f, 0}, {"at normal speed", 0.4f, 0}, {"struck", 2, 0}, {"at an angle", 0.4f, 0.05f}};
        Fingertip finger(world);
        for (auto& c : cases) {
            pressed.clear();
            finger.object.setPosition(before(0.1f, c.aside));
            // The finger has been put elsewhere without passing through the space between; these
            // frames let the physics take note before it moves.
            world.frames(2, 1 / 72.0f);
            finger.go(before(0.012f), c.speed); // the fingertip has a radius of 8 mm, the cap a height of 10 mm
            world.run(0.3, 1 / 72.0f);          // the finger stays there
            // The cell has index 1, but the cabinet reports numbers that start from 1, hence 2.
            EXPECT_EQ(pressed, std::vector<int>({2})) << c.what << " at " << turn;
            finger.go(before(0.1f, c.aside), 0.5f);
            world.run(0.5, 1 / 72.0f);
            // The next case relies on this, since all distances are measured from the same resting
            // point.
            EXPECT_LT(distance(button.position(), rest), 0.0005f)
                << "the button comes back, " << c.what << " at " << turn;
        }
        // A half pressed button reports nothing, however long, and two fingers count as one press.
        pressed.clear();
        // The tip's surface stops 16.5 - 8 = 8.5 mm before the resting point. A full press reaches
        // 12 - 8 = 4 mm, so this one is 4.5 mm less deep.
        finger.go(before(0.0165f), 0.2f);
        world.run(60, 1 / 30.0f);
        EXPECT_TRUE(pressed.empty()) << "half pressed for a minute";
        Fingertip other(world, "Bip001 L Finger12");
        other.object.setPosition(before(0.1f, 0.01f));
        finger.object.setPosition(before(0.1f, -0.01f));
        world.frames(2, 1 / 72.0f);
        // The fingers press one after the other and leave in the same order, so the button is held
        // down throughout. They stand 16 mm apart, twice their radius, and so fit side by side.
        finger.go(before(0.012f, -0.008f), 0.4f);
        other.go(before(0.012f, 0.008f), 0.4f);
        finger.go(before(0.1f, -0.01f), 0.4f);
        other.go(before(0.1f, 0.01f), 0.4f);
        EXPECT_EQ(pressed, std::vector<int>({2})) << "two fingers";
        // A locked button doesn't move.
        world.run(1);
        // This state locks the button: the finger goes as deep as in a full press, yet the button
        // may not move by more than 0.2 mm.
        cabinet.cabinetGrids[1]->button->SetButtonState(PressableButtonState::Success);
        pressed.clear();
        finger.go(before(0.012f), 0.4f);
        EXPECT_LT(distance(button.position(), rest), 0.0002f);
        EXPECT_TRUE(pressed.empty());
        // The next cabinet stands in the same place and would collide with this one and its
        // fingers.
        object.destroyNow();
        finger.object.destroyNow();
        other.object.destroyNow();
    }
}

TEST_F(Boards, ACellCanBeBoughtAgainWhenItIsRefilled) {
    auto& cabinet = *placeBoard("boards/cabinet", {0, 1, 0}).get<Cabinet>();
    int sold = 0;
    // The cell is hidden from within the button's own report, that is, in the middle of a press.
    // If the button still took itself for pressed when it is shown again, the second purchase
    // would go unnoticed.
    cabinet.AfterGridButtonPressed.add([&](int number) {
        ++sold;
        cabinet.HideGrid(number - 1, true); // also hides the button, which is still pressed
    });
    world.run(0.3);
    SceneObject& button = cabinet.cabinetGrids[1]->button->object();
    Vector3 rest = button.position(), in = button.up();
    Fingertip finger(world);
    finger.object.setPosition(rest - in * 0.1f);
    for (int times = 1; times <= 2; ++times) {
        finger.go(rest - in * 0.012f, 0.4f);
        world.run(0.1, 1 / 72.0f);
        EXPECT_EQ(sold, times);
        // The finger withdraws before the cell is refilled, so the button doesn't reappear inside
        // it.
        finger.go(rest - in * 0.1f, 0.4f);
        cabinet.ShowGrid(1);
        cabinet.ShowGridTips(1);
        world.run(0.5);
    }
}

TEST_F(Boards, ALevelRequiresItsReputation) {
    SceneObject& object = placeBoard("boards/cabinet");
    auto& cabinet = *object.get<Cabinet>();
    // The table notes each level it is asked to fill, and so shows the order of the calls.
    object.get<ExtensionsBehaviourTree>()->SetLuaObject(
        table("asked = '' return { create_item_in_grid = function(_, level) asked = asked .. level .. ' ' end }"));
    cabinet.ReputationButtonSimulatePress(0); // as a script does when it enters the scene
    world.run(0.2);
    cabinet.setReputation(600);
    auto state = [&](int i) { return cabinet.propLevelButtons[size_t(i)]->state(); };
    using enum PressableButtonState;
    cabinet.propLevelButtons[1]->TriggerPressByUI(1);
    EXPECT_EQ(state(1), Success);
    // 600 is not enough for this level, so its button fails and the one selected before is
    // released. The script is asked for the level all the same.
    cabinet.propLevelButtons[2]->TriggerPressByUI(1);
    EXPECT_EQ(state(2), Fail);
    EXPECT_EQ(state(1), Normal);
    EXPECT_EQ(vm.global("asked").text(), "0 1 2 ");
    // No button is pressed here: a change of reputation alone must judge the selected level again.
    // Exactly 2000 is enough, 1999 is not.
    cabinet.setReputation(2000);
    EXPECT_EQ(state(2), Success);
    cabinet.setReputation(1999);
    EXPECT_EQ(state(2), Fail);
    cabinet.OnReputationButtonPressed(7, 0); // content may have more buttons than limits
    EXPECT_EQ(world.logged("has no level 7"), 1u);
    // Without the function the press throws. The button must have taken its state by then, or it
    // would no longer match the level that was chosen.
    object.get<ExtensionsBehaviourTree>()->SetLuaObject(table("return {}"));
    EXPECT_THROW(cabinet.propLevelButtons[1]->TriggerPressByUI(1), Error);
    EXPECT_EQ(state(1), Success) << "although the script has failed";

    // The glass breaks, and can be shown again before it has finished.
    auto& cell = *cabinet.cabinetGrids[0];
    SceneObject& pane = *cell.glass->object().child("Pane");
    cabinet.HideGrid(0, true);
    world.run(0.3);
    EXPECT_FALSE(cabinet.IsGridShow(0) || pane.isActive());
    // The breaking glass may still have steps to come. None of them may hide the pane again during
    // the half second that follows.
    cabinet.ShowGrid(0);
    world.run(0.5);
    EXPECT_TRUE(cabinet.IsGridShow(0) && pane.isActive());
    // Without the animation the glass must be gone at once, before another frame.
    cabinet.HideGrid(0, false);
    EXPECT_FALSE(cell.glass->object().isActive());
}

TEST_F(Boards, ACabinetCanBeSetUpBeforeItIsShown) {
    SceneObject& hidden = world.create("Hidden");
    // Under an inactive parent the cabinet doesn't start, so the calls below reach it beforehand.
    // It has to keep their results and must not overwrite them when it is shown.
    hidden.setActive(false);
    auto& cabinet = *content().load<Template>("boards/cabinet")->instantiate(world, &hidden).get<Cabinet>();
    auto& front = world.create("Front").add<BoxCollider>();
    cabinet.cabinetCollider = front;
    cabinet.HideGrid(0, false);
    cabinet.SetGridTips(1, "Level 3", 14);
    // The level is chosen before the reputation is set. Both must be remembered, because together
    // they decide that the button shows a failure.
    cabinet.OnReputationButtonPressed(2, 0);
    cabinet.setReputation(600);
    hidden.setActive(true);
    world.frames(2);
    CabinetGrid &empty = *cabinet.cabinetGrids[0], &closed = *cabinet.cabinetGrids[1];
    EXPECT_FALSE(empty.glass->object().isActive() || empty.button->object().isActive());
    EXPECT_TRUE(closed.glass->object().isActive() && closed.button->object().isActive());
    EXPECT_EQ(closed.unlockTips->text(), "Level 3");
    EXPECT_TRUE(front.ignores(*empty.button->pressCollider)) << "the button would get stuck when it is shown";
    EXPECT_EQ(cabinet.propLevelButtons[2]->state(), PressableButtonState::Fail) << "this level requires 2000";
}

TEST_F(Boards, AnItemPutIntoTheCabinetLeavesTheHand) {
    auto& cabinet = *placeBoard("boards/cabinet", {0, 1, 0}).get<Cabinet>();
    TestHand hand(world, Hestan::ControllerHand::Right, {0, 1, 1});
    // The hand stays closed to the end, so the cup can leave it just because the cabinet takes it.
    hand.squeeze(0.7f);
    Hestan::Grabbable& cup = world.item("Cup", {0, 1, 1}, Vector3(0.04f));
    world.frames(2);
    hand.grabber->GrabGrabbable(&cup, false, nullptr);
    world.run(0.2);
    ASSERT_TRUE(cup.BeingHeld);
    cabinet.GridSnapItems(0, &cup.object());
    world.run(0.5);
    EXPECT_FALSE(hand.grabber->HoldingItem());
    EXPECT_LT(distance(cup.object().position(), cabinet.cabinetGrids[0]->snapZone->position()), 0.15f);
}

TEST_F(Boards, APatientPaysWhatTheDisplaySays) {
    SceneObject& object = placeBoard("boards/pos_machine");
    auto& machine = *object.get<PosMachine>();
    vm.setGlobal("machine", Value(&machine));
    object.get<ExtensionsBehaviourTree>()->SetLuaObject(table(R"(
        rates = ""
        return {
            update_charge_probability = function(_, rate) rates = rates .. rate .. " " end,
            try_charge = function() charges = (charges or 0) + 1 machine.State = PosMachineState.Success end,
        })"));
    world.run(0.2);
    // The machine isn't charging, so this press must be ignored. It would otherwise add a rate to
    // the list that is checked below.
    machine.OnButtonPress(0, 5); // nothing is charged yet
    struct {
        int coins, rate;
        const char* shown;
    } cases[] = {{60, 5, "63"}, {100, 15, "115"}, {120, 15, "138"}, {7, 25, "8"}};
    for (auto& c : cases) {
        machine.Coin = c.coins;
        machine.setState(PosMachineState::Charging);
        EXPECT_EQ(machine.tips->text(), std::to_string(c.coins));
        machine.OnButtonPress(1, c.rate);
        EXPECT_EQ(machine.tips->text(), c.shown);
    }
    machine.OnButtonPress(1, 25);
    EXPECT_EQ(machine.tips->text(), "7") << "a second press removes the surcharge";
    // Each of the four charges begins by reporting a rate of 0, followed by the rate that was
    // pressed. The last 0 comes from the second press of 25.
    EXPECT_EQ(vm.global("rates").text(), "0 5 0 15 0 15 0 25 0 ");
    machine.HideTips();
    EXPECT_TRUE(machine.tips->isEnabled());
    SceneObject& card = world.box("Card", {0, 1, 0}, Vector3(0.02f), 0.02f);
    card.setTag("BankCard");
    // The card has to hover where it is put instead of falling.
    card.get<Body>()->setKinematic(true);
    world.run(0.1);
    // The card is held to the machine and taken away three times. The first time pays, and
    // afterwards the machine must go on showing that it is paid without asking the script again.
    for (int times = 0; times < 3; ++times) {
        card.setPosition(object.toWorld({0, 0.07f, 0.05f}));
        world.run(0.2);
        EXPECT_EQ(machine.tips->text(), "Paid");
        card.setPosition(object.toWorld({0, 1, 0.05f}));
        world.run(0.2);
    }
    EXPECT_EQ(vm.global("charges").whole(), 1) << "the patient pays once";
}

TEST_F(Boards, TheNameplateCountsToThePlayersCoinsAndReputation) {
    StarStages stages;
    // The bar is never quite empty: no reputation already fills 0.02. At 5000 it still stops at
    // 0.98, and one point more fills it.
    std::pair<int, float> fills[] = {{0, 0.02f}, {500, 0.3f}, {1250, 0.5f}, {5000, 0.98f}, {5001, 1}};
    for (auto& [reputation, fill] : fills) EXPECT_NEAR(stages.filled(reputation), fill, 1e-4f) << reputation;
    auto& name = *placeBoard("boards/nameplate").get<NameplateController>();
    world.frames(1);
    name.setReputation(1250);
    name.setGoldCoin(25);
    // The number rises by 10 in each of these frames, and the last step is cut to 5 so that it
    // doesn't pass 25.
    for (const char* shown : {"10", "20", "25"}) {
        world.frames(1, 1 / 72.0f);
        EXPECT_EQ(name.GoldCoinText1->text(), shown);
    }
    world.run(3, 1 / 72.0f);
    EXPECT_NEAR(name.Process(), 0.5f, 1e-4f);
    EXPECT_EQ(name.ReputationText1->text(), "1250");
    name.setGoldCoin(10025);
    world.run(1);
    EXPECT_NEAR(name.GoldCoinAnimator->currentState().normalizedTime, 2, 0.1f) << "the number moves while it counts";
    name.setGoldCoin(0);
    world.run(4);
    EXPECT_EQ(name.GoldCoinText1->text(), "0");
    // Once the counting is over, the animation and its second text must be switched off.
    EXPECT_FALSE(name.GoldCoinAnimator->isEnabled() || name.GoldCoinText2->isEnabled());
}

TEST_F(Boards, AchievementsAreNewUntilTheyAreSeenAlsoAfterARestart) {
    auto report = [](AchievementController& page, int id, int64_t time) {
        page.UpdateIllness(id, "text", 3, time, "three <size=14>{1}", true, 1000 + id, "today");
    };
    {
        auto& page = *placeBoard("boards/achievements").get<AchievementController>();
        world.frames(2);
        EXPECT_FALSE(page.Left_imgar->isActive()) << "there is nothing to see yet";
        // The first achievement is reported twice and must still be listed once. Both of its
        // times, 30 and 99, are later than 20 and 10, so it comes first, followed by 3 and 2.
        for (auto [id, time] : {std::pair(1, 30), {2, 10}, {3, 20}, {1, 99}}) report(page, id, time);
        page.SetNewtag();
        world.frames(2);
        EXPECT_TRUE(page.Left_imgar->isActive() && page.New_image->isActive());
        auto list = AchievementController::achievementInfoList();
        ASSERT_EQ(list.size(), 3u) << "each achievement is listed once";
        for (auto [index, id] : {std::pair(0, 1), {1, 3}, {2, 2}}) { // the newest first
            EXPECT_EQ(list[size_t(index)].id, id);
            EXPECT_EQ(list[size_t(index)].order, index + 1);
        }
        auto* row = page.IllnessListView->Row(0)->get<AchievementItem>();
        EXPECT_TRUE(row->firstitem->isActive());
        // The placeholder {1} has been replaced by a coloured number, and the size tag that the
        // text opened has been closed.
        EXPECT_EQ(row->f_tagtext->text(), "three <size=14><color=#00FF00>#3</size></color>");
        // The page is destroyed, but the world keeps its settings. The next page can know of the
        // new achievement from there.
        page.object().destroyNow();
    }
    auto& page = *placeBoard("boards/achievements").get<AchievementController>(); // with the same settings
    world.frames(2);
    EXPECT_TRUE(page.New_image->isActive());
    page.OnStartViewingAchievements();
    EXPECT_FALSE(page.New_image->isActive());
    page.SetNewtag(); // the player is already viewing the achievements
    // The fallback of -1 differs from 0, so this shows that a 0 was really stored and not that the
    // entry is absent.
    EXPECT_EQ(world.settings->whole("HasNewAchievement", -1), 0);
    EXPECT_TRUE(world.settings->text("LastViewedAchievementTime").starts_with("-")) << "a local time";

    auto file = world.dataFolder / "settings.json";
    world.settings = std::make_unique<StoredSettings>(file);
    // While the achievements are being viewed nothing counts as new, so the viewing has to end
    // before the tag can be set again.
    page.OnStopViewingAchievements();
    page.SetNewtag();
    world.settings->finishSaving();
    // A second object reads the file afresh, so the value must have reached the disk and not just
    // the memory of the first one.
    EXPECT_EQ(StoredSettings(file).whole("HasNewAchievement"), 1) << "the player would miss it after a crash";

    // This is an ordinary file, so no folder of that name can exist and every attempt to save
    // below it fails.
    files::write(world.dataFolder / "full", "no folder");
    world.settings = std::make_unique<StoredSettings>(world.dataFolder / "full/settings.json");
    page.OnStopViewingAchievements();
    page.SetNewtag(); // a new achievement must not fail on a full disk
    EXPECT_TRUE(page.HasNewAchievement());
}

TEST_F(Boards, ARatingOpensItsPlatform) {
    SceneObject& object = placeBoard("boards/feedback");
    auto& board = *object.get<FeedbackManager>();
    object.get<ExtensionsBehaviourTree>()->SetLuaObject(
        table("led = '' return { redirect_to_feedback = function(_, platform) led = led .. platform .. ' ' end }"));
    SceneObject& tip = world.create("Tip", &object);
    tip.setLocalPosition({0, 1, 0});
    board.tipEffect = tip.add<ParticleEffect>();
    board.SetActive(); // as a script does when it enters the scene
    world.run(1);
    EXPECT_EQ(tip.localPosition(), Vector3(0, 1, 0));
    // Rates once from the beginning: the board is switched off and on, a face is chosen and
    // confirmed, and the redirection is requested after the given wait. The last 4 seconds give a
    // late redirection time to show up.
    auto rate = [&](int face, double wait) {
        board.SetInactive();
        board.SetActive();
        world.run(0.7);
        board.OnSmileFaceClick(board.feedbackFaces[size_t(face)]);
        world.run(0.7);
        board.OnConfirmClick();
        world.run(wait);
        board.OnRedirect();
        world.run(4);
    };
    rate(2, 3.1);
    rate(3, 3.1);
    // A wait of 2 seconds after the confirmation is too short. This request adds nothing to the
    // list, while the two with 3.1 seconds add one platform each.
    rate(3, 2);
    EXPECT_EQ(vm.global("led").text(), "1 2 ");
    EXPECT_TRUE(board.storeInterface->isActive());
    EXPECT_FALSE(board.communityInterface->isActive() || board.activateInterface->isActive());
}

TEST_F(Boards, ACountdownWarnsOnceAndEndsOnce) {
    auto& timer = world.create("Timer").add<CountdownTimer>();
    timer.countdownText = world.create("Text").add<Label>();
    vm.run("done = 0", "test");
    timer.LuaFunctionOnCmp = vm.run("return function() done = done + 1 end", "test").function();
    timer.SetTotalSecond(90, false);
    EXPECT_EQ(timer.countdownText->text(), "01:30");
    timer.SetTotalSecond(16, true);
    // The set keeps each text once. From 00:16 down to 00:00 there are 17 of them, provided that
    // the first frame still shows 16 and so rounds up.
    std::set<std::string> texts;
    // 17 seconds at 15 frames each, one second longer than the countdown, so that a second report
    // of its end would be noticed.
    for (int i = 0; i < 17 * 15; ++i) {
        world.frame(1 / 15.0f);
        texts.insert(timer.countdownText->text());
    }
    EXPECT_EQ(texts.size(), 17u) << "the text has skipped a second";
    EXPECT_EQ(vm.global("done").whole(), 1);
    EXPECT_EQ(timer.countdownText->text(), "00:00");
    EXPECT_FALSE(timer.broadcast) << "the warning has been played";
    // A negative time must not start the countdown, which could never reach zero from there.
    timer.SetTotalSecond(-0.6f, true);
    EXPECT_FALSE(timer.bRun);
}

TEST_F(Boards, TheColourPickerReturnsTheMarkedColour) {
    SceneObject& hidden = world.create("Hidden");
    hidden.setActive(false);
    SceneObject& object = content().load<Template>("boards/color_picker")->instantiate(world, &hidden);
    auto& board = *object.inChildren<ColorBoard>(true);
    auto& hue = *board.colorHue;
    // The panel is hidden and has not started yet. The colour must be kept and applied when it is
    // shown.
    board.SetPanelHSV({0.3f, 0.3f, 0.9f, 1});
    hidden.setActive(true);
    world.frames(1);
    EXPECT_NEAR(board.GetBoardColor().b, 0.9f, 0.012f) << "the colour was set before the board is shown";
    // 86 / 259 is 0.3320, not quite a third, and the tolerance is narrow enough to tell the two
    // apart.
    EXPECT_NEAR(hue.GetSliderValueByColor({0, 1, 0, 1}), 86 / 259.0f, 1e-5f);
    // Red lies at both ends of the hues; the picker must choose the beginning.
    EXPECT_EQ(hue.GetSliderValueByColor({1, 0, 0, 1}), 0);
    EXPECT_NEAR(hue.GetColorBySliderValue(0.5f).b, 0.5f, 0.01f);
    int changes = 0, hues = 0;
    board.OnColorChanged.add([&](Color) { ++changes; });
    board.sliderCRGB->onValueChanged.add([&](float) { ++hues; });
    // Each colour comes with its hue as a part of the full circle. In the second one green leads
    // with 0.8 and the range is 0.7, so the hue is 120 + 60 * (0.4 - 0.1) / 0.7 = 145.7 degrees,
    // or 0.405.
    const std::pair<Color, float> cases[] = {{{0.5f, 0.25f, 0.25f, 1}, 0},
                                             {{0.1f, 0.8f, 0.4f, 1}, (120 + 60 * 3 / 7.0f) / 360},
                                             {{1, 1, 0, 1}, 60 / 360.0f},
                                             {{0, 0, 0, 1}, 0},
                                             {{1, 1, 1, 1}, 0},
                                             {{0.3f, 0.3f, 0.9f, 1}, 240 / 360.0f}};
    for (auto& [c, hueOfColor] : cases) {
        board.SetPanelHSV(c);
        EXPECT_NEAR(board.sliderCRGB->value(), hueOfColor, 0.001f);
        Color now = board.GetBoardColor();
        EXPECT_NEAR(now.r, c.r, 0.012f) << c.r << ' ' << c.g << ' ' << c.b;
        EXPECT_NEAR(now.g, c.g, 0.012f);
        EXPECT_NEAR(now.b, c.b, 0.012f);
    }
    EXPECT_EQ(changes, 6);
    // The slider starts at 240 degrees from the colour set above, so the first red already moves
    // it. Just the step from black to white leaves it at 0, which makes five changes for six
    // colours.
    EXPECT_EQ(hues, 5) << "black and white have the same hue";
    // The listener sets the colour that it has just been told of. The picker must recognise it as
    // unchanged, or the two would call each other without end.
    board.OnColorChanged.add([&](Color c) { board.SetPanelHSV(c); }); // as with two boards that share one colour
    board.SetPanelHSV({0.2f, 0.4f, 0.6f, 1});
    EXPECT_EQ(changes, 7);
    int ends = 0;
    board.OnEndDrageEvent.add([&] { ++ends; });
    auto event = make<PointerEvent>();
    board.OnEndDrag(*event);
    world.run(0.2);
    // This drag ends 0.2 seconds after the previous one and is not reported. In the test with the
    // paused game the ends are 0.7 seconds apart, and both count.
    board.OnEndDrag(*event);
    EXPECT_EQ(ends, 1);
}

TEST_F(Boards, TurntablesTurnAndSlidersBorrowTheThumbstick) {
    SceneObject& table = world.create("Table");
    auto& turntable = world.create("Turn").add<TurntableController>();
    turntable.turntable = table;
    int finished = 0;
    turntable.OnRotateFinishedEvent.add([&] { ++finished; });
    // This turn is replaced after 0.2 seconds. It must stop moving the table and must not report
    // that it has finished, so one report remains in the end.
    turntable.RotateTurntable(90, 5);
    world.run(0.2);
    table.setEulerAngles({0, 0, 0});
    turntable.RotateTurntable(720, 2);
    float turned = 0, last = 0;
    for (int i = 0; i < 110; ++i) {
        world.frames(1);
        float now = table.eulerAngles().z;
        // The angle starts again at 0 after a full turn, so the small differences are added up
        // instead. This works as long as the table turns by less than 180 degrees in a frame.
        turned += std::abs(deltaAngle(last, now));
        last = now;
    }
    EXPECT_NEAR(turned, 720, 1);
    EXPECT_EQ(finished, 1);

    // While the pointer is on a slider, the thumbstick moves the slider instead of turning the player.
    auto& rotation = world.input->object().getOrAdd<Hestan::PlayerRotation>();
    SceneObject& panel = world.create("Slider");
    auto& slider = panel.add<Slider>();
    slider.setMaxValue(10);
    slider.setWholeNumbers(true);
    auto& stick = panel.add<SliderJoystick>();
    world.frames(1);
    auto pointer = make<PointerEvent>();
    // Both starting values are tried, because the slider must restore what it found and not simply
    // allow turning again. Hiding the panel counts as leaving it, since no exit event will come.
    for (bool allowed : {true, false}) {
        rotation.AllowInput = allowed;
        stick.OnPointerEnter(*pointer);
        EXPECT_FALSE(rotation.AllowInput);
        panel.setActive(false);
        EXPECT_EQ(rotation.AllowInput, allowed);
        panel.setActive(true);
    }
    stick.OnPointerEnter(*pointer);
    // The axis is set after the inputs have been updated, so that the update doesn't replace it
    // with the real state of the stick.
    Hestan::InputBridge::OnInputsUpdated->add([&] { world.input->RightThumbstickAxis = {1, 0}; });
    world.run(3.1);
    EXPECT_EQ(slider.value(), 3);
    // The slider moves one step per second. These frames last 3.3 seconds, 6.4 in all, and so lead
    // to 6. A timer that began at 0 after each step would need four frames or 1.2 seconds per step
    // and reach just 5.
    world.frames(11, 0.3f);
    EXPECT_EQ(slider.value(), 6) << "no fraction is lost at a low frame rate";
    stick.OnPointerExit(*pointer);
    world.run(1);
    EXPECT_EQ(slider.value(), 6);
    auto& picture = world.create("Picture").add<ToggleImage>();
    picture.Switch(); // without pictures
    picture.Init(3);
}

TEST_F(Boards, PanelsWorkWhileTheGameIsPaused) {
    auto& knob = *placeBoard("boards/settings").inChildren<Switch>();
    SceneObject& lists = placeBoard("boards/lists");
    auto& rows = *lists.inChildren<Varnholt::UI::RecycleView>();
    auto& colors = *placeBoard("boards/color_picker").inChildren<ColorBoard>();
    int ends = 0;
    colors.OnEndDrageEvent.add([&] { ++ends; });
    world.run(0.1);
    // The boards have started by now. From here the game's clock stands still, so their animations
    // must follow real time to come to an end.
    world.clock.scale = 0;
    rows.GoToCellPos(500, 0.3f);
    for (bool on : {true, false}) {
        knob.SetSwitch(on);
        colors.OnEndDrag(*make<PointerEvent>());
        world.run(0.7);
        EXPECT_EQ(knob.isOn, on);
        EXPECT_FALSE(knob.isAnimating);
    }
    EXPECT_EQ(ends, 2);
    // The list makes cells for the rows in view, so a cell for row 501 shows that the scrolling
    // has arrived.
    EXPECT_TRUE(rows.GetCellGameObject(501));
    float off = knob.canclick->rectangle().anchoredPosition().x;
    knob.SetSwitch(true);
    world.frames(2);
    knob.object().setActive(false); // the panel closes while the knob moves
    // The knob was stopped after two frames and must jump to its end position, as it would
    // otherwise reappear between on and off.
    EXPECT_GT(std::abs(knob.canclick->rectangle().anchoredPosition().x - off), 10);
    EXPECT_FALSE(knob.isAnimating);
}

TEST_F(Boards, ABoardCanBeDestroyedDuringItsAnimations) {
    // Creates the audio service in advance, so that it isn't counted among the objects that a
    // board leaves behind.
    AudioManager::Instance();
    struct {
        const char* address;
        std::function<void(SceneObject&)> begin;
    } cases[] = {
        {"boards/cabinet",
         [](SceneObject& o) { o.get<Cabinet>()->setReputation(5000), o.get<Cabinet>()->HideGrid(1, true); }},
        {"boards/pos_machine",
         [](SceneObject& o) {
             o.get<PosMachine>()->setState(PosMachineState::Charging), o.get<PosMachine>()->Shake();
         }},
        {"boards/nameplate", [](SceneObject& o) { o.get<NameplateController>()->setGoldCoin(10000); }},
        {"boards/feedback", [](SceneObject& o) { o.get<FeedbackManager>()->SetActive(); }},
        {"boards/achievements",
         [](SceneObject& o) { o.inChildren<HorizontalScrollHelper>()->JumpToTargetachievement(); }},
        {"boards/color_picker",
         [](SceneObject& o) {
             o.inChildren<ColorBoard>()->SetPanelHSV({0, 1, 0, 1});
         }},
        {"boards/settings",
         [](SceneObject& o) {
             o.inChildren<Switch>()->SetSwitch(true), o.inChildren<CountdownTimer>()->SetTotalSecond(5, true);
         }},
        {"boards/lists", [](SceneObject& o) { o.inChildren<Varnholt::UI::RecycleView>()->GoToCellPos(900, 1); }},
    };
    world.run(0.1);
    for (int round = 0; round < 2; ++round) { // the first round may create services, which remain
        for (auto& c : cases) {
            // Complaints are compared with their number before the board was placed, so an earlier
            // one isn't blamed on this board.
            size_t count = world.objectCount(), complaints = world.logged("exception");
            SceneObject& board = placeBoard(c.address);
            world.run(0.2);
            c.begin(board);
            world.run(0.1);
            // The board is hidden in the middle of its animation, then shown, started again and
            // finally destroyed in the middle. The second that follows gives anything still
            // scheduled a chance to touch the destroyed board.
            board.setActive(false);
            world.run(0.3);
            board.setActive(true);
            c.begin(board);
            world.run(0.1);
            board.destroyNow();
            world.run(1);
            EXPECT_TRUE(round == 0 || world.objectCount() == count) << c.address;
            EXPECT_EQ(world.logged("exception"), complaints) << c.address;
        }
    }
}

TEST_F(Boards, SmallWidgetsWork) {
    // Each button of the robot's menu opens its panel.
    auto& menu = world.create("Menu").add<MainRobot>();
    for (const char* name : {"One", "Two"}) {
        menu.mainbtns.push_back(world.create(name).add<Button>());
        menu.panels.push_back(world.create(std::string(name) + "Panel"));
    }
    world.frames(1);
    // Buttons and panels belong together by their index in the two lists, so the second button
    // must open the second panel and close the first.
    menu.mainbtns[1]->onClick.raise();
    EXPECT_TRUE(menu.panels[1]->isActive() && !menu.panels[0]->isActive());

    // The coin effect counts up only once.
    auto& effect = world.create("Effect").add<economyUI>();
    effect.coinEffectNumber = world.create("Counting");
    effect.coinTrueNumber = world.create("Plain");
    effect.coinEffectNumberTop = effect.coinEffectNumber->add<Label>();
    effect.StartCoinEffect(10, 60);
    world.run(1);
    EXPECT_TRUE(effect.coinEffectNumber->isActive() && !effect.coinTrueNumber->isActive());
    int now = std::stoi(effect.coinEffectNumberTop->text());
    EXPECT_TRUE(now > 10 && now < 60) << now;
    world.run(2);
    EXPECT_EQ(effect.coinEffectNumberTop->text(), "60");
    EXPECT_TRUE(effect.coinTrueNumber->isActive());
    world.clock.scale = 0; // on the pause menu
    effect.StartCoinEffect(7, 8);
    world.run(1);
    EXPECT_TRUE(effect.coinTrueNumber->isActive()) << "the coin effect counts only once";
    world.clock.scale = 1;
    effect.StartCoinEffect(10, 60);
    // One frame of 3 seconds is longer than the whole effect. Its time must not be charged to the
    // effect, which would end before a single number is shown.
    world.frame(3); // loads a room
    EXPECT_FALSE(effect.coinTrueNumber->isActive()) << "the player hasn't seen the effect yet";
    // There is nothing to count between equal numbers, so the plain number must appear right away.
    effect.StartCoinEffect(7, 7);
    world.frames(2);
    EXPECT_TRUE(effect.coinTrueNumber->isActive());
    effect.StartCoinEffect(0, 1000);
    world.run(0.5);
    // If the first count went on beside this one, it would write numbers up to 1000 into the same
    // text.
    effect.StartCoinEffect(50, 60); // before the other one has ended
    for (int i = 0; i < 150; ++i) {
        world.frames(1);
        now = std::stoi(effect.coinEffectNumberTop->text());
        ASSERT_TRUE(now >= 50 && now <= 60) << now;
    }
    effect.StartCoinEffect(0, 1000);
    world.run(0.5);
    effect.object().setActive(false); // the board is hidden while it counts
    // The effect can't finish while its board is hidden, so it must switch to the plain number at
    // that moment.
    EXPECT_TRUE(effect.coinTrueNumber->isActiveSelf() && !effect.coinEffectNumber->isActiveSelf());

    // A toggle's label follows it, also when a script has set the label later.
    SceneObject& box = world.create("Box");
    auto& toggle = box.add<Toggle>();
    auto& looks = box.add<ToggleExtend>();
    looks.text = world.create("Label").add<Label>();
    looks.checktextColor = {1, 0, 0, 1};
    int changes = 0;
    looks.onValueChanged.add([&](bool) { ++changes; });
    looks.Awake();
    // The second call must not subscribe to the toggle again, or the single change below would be
    // reported twice.
    looks.Awake();
    toggle.setIsOn(true);
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(looks.text->color().g, 0);
    vm.setGlobal("looks", Value(&looks));
    // A script has no pointer event to pass, so the method must manage without one.
    vm.run("looks:OnPointerEnter(nil)", "test");
    EXPECT_EQ(looks.state, ToggleExtend::ToggleState::Highlighted);
    SceneObject& closed = world.create("Closed"); // the panel hasn't been open yet
    closed.setActive(false);
    auto& hidden = closed.add<Toggle>();
    // The component hasn't started and may not have looked up its toggle yet, but the call must
    // reach it all the same.
    closed.add<ToggleExtend>().OnChangeIsOnFasle(true);
    EXPECT_TRUE(hidden.isOn());

    // A control that is selected when its menu opens has the colour for it from the start.
    SceneObject& first = world.create("First");
    auto& picture = first.add<Image>();
    auto& colors = first.add<ButtonNormal>();
    colors.graphicList = {picture};
    colors.selectColor = {1, 0, 0, 1};
    colors.OnSelect(*make<UiEvent>());
    world.frames(1);
    EXPECT_EQ(picture.color().g, 0);

    // A button on a joint reports each press once, and stays pressed when it locks.
    SceneObject& base = world.box("Base", {0, 0, 0}, Vector3(0.02f));
    base.add<Body>().setKinematic(true);
    SceneObject& cap = world.create("Cap");
    cap.setPosition({0, 0.1f, 0});
    cap.add<Body>().setUsesGravity(false);
    auto& joint = cap.add<ConfigurableJoint>();
    joint.setConnectedBody(base.get<Body>());
    joint.setMotions(JointMotion::Locked, JointMotion::Locked);
    joint.yMotion = JointMotion::Limited;
    joint.linearLimit.limit = 0.01f;
    // At the limit of 0.01 a spring of 500 pulls back with 5, so the force of 50 used below pushes
    // the cap right to its stop.
    joint.yDrive = {500, 20};
    auto& button = cap.add<PhysicsGadgetButton>();
    std::string heard;
    button.OnPressed.add([&](int) { heard += "in "; });
    button.OnUnpressed.add([&] { heard += "out "; });
    world.run(0.2);
    for (int i = 0; i < 2; ++i) {
        // A force acts for one step, so it is applied again in each frame. The second that follows
        // lets the cap rise and be released.
        for (int step = 0; step < 30; ++step) cap.get<Body>()->addForce({0, -50, 0}), world.frames(1);
        world.run(1);
    }
    EXPECT_EQ(heard, "in out in out ");
    for (int step = 0; step < 30; ++step) cap.get<Body>()->addForce({0, -50, 0}), world.frames(1);
    cap.setActive(false);
    // Moved while it is hidden and still pressed. When it is shown, the button must take the new
    // place as its resting position, or the joint would pull it back.
    cap.setPosition(cap.position() + Vector3(0.05f, 0, 0));
    cap.setActive(true);
    world.run(1);
    EXPECT_FALSE(button.isPressed()) << "it was hidden while it was pressed";
    EXPECT_NEAR(cap.position().x, 0.05f, 1e-3f) << "it was moved while it was hidden";
    button.lockOnPressed = true;
    button.TriggerPressByUI(0);
    world.run(1);
    EXPECT_TRUE(button.isPressed() && cap.get<Body>()->isKinematic());
    button.Unlock();
    world.run(1);
    EXPECT_FALSE(button.isPressed());

    SceneObject& early = world.create("Early"); // pressed by a script before its first frame
    early.setPosition({1, 0.1f, 0});
    early.add<Body>().setUsesGravity(false);
    auto& tie = early.add<ConfigurableJoint>();
    tie.setMotions(JointMotion::Locked, JointMotion::Locked);
    tie.yMotion = JointMotion::Limited;
    tie.linearLimit.limit = 0.01f;
    auto& lock = early.add<PhysicsGadgetButton>();
    lock.lockOnPressed = true;
    lock.TriggerPressByUI(1);
    EXPECT_TRUE(early.get<Body>()->isKinematic());
    // The press must take effect without a single frame. It lowers the button from 0.1 to 0.092,
    // by four fifths of its limit of 0.01.
    EXPECT_NEAR(early.localPosition().y, 0.092f, 1e-4f);
}

TEST_F(Boards, AToggleStaysSelectedAfterThePointerHasPassedOverIt) {
    std::string parameters, states, transitions;
    for (const char* name : {"Normal", "Highlighted", "Selected"}) {
        // The three lists grow together, so one of them tells whether this is the first entry,
        // which has no comma before it.
        const char* comma = states.empty() ? "" : ", ";
        parameters += format(R"({0}{{"name": "{1}", "kind": "Trigger"}})", comma, name);
        states += format(R"({0}{{"name": "{1}"}})", comma, name);
        // The transitions start from any state, so a trigger that is still set could pull the tab
        // out of its selected state later.
        transitions += format(R"({0}{{"to": "{1}", "conditions": [{{"parameter": "{1}"}}]}})", comma, name);
    }
    SceneObject& tab = world.create("Tab");
    auto& animator = tab.add<Animator>();
    animator.controller = AnimatorController::parse(
        format(R"({{"parameters": [{0}], "layers": [{{"states": [{1}], "fromAny": [{2}]}}]}})", parameters, states,
               transitions),
        "tab");
    auto& toggle = tab.add<Toggle>();
    auto& looks = tab.add<ToggleExtend>();
    looks.text = tab.add<Label>();
    looks.Awake();
    auto event = make<PointerEvent>();
    looks.OnPointerEnter(*event);
    world.run(0.5);
    looks.OnPointerExit(*event);
    // The pointer has come and gone by now. What it set off must not override the selection that
    // follows.
    world.run(0.5);
    toggle.setIsOn(true);
    world.run(1);
    EXPECT_EQ(animator.currentState().name, "Selected");
}

TEST_F(Boards, AnInactiveButtonCanBeLocked) {
    SceneObject& hidden = world.create("Hidden");
    hidden.setActive(false);
    auto& button = hidden.add<PressableButton>();
    // Both calls come before the button has started. The lock must survive until it is shown, and
    // its start must not free the body again.
    button.SimulatePress();
    button.SetButtonState(PressableButtonState::Success);
    hidden.setActive(true);
    world.run(0.1);
    EXPECT_TRUE(hidden.get<Body>()->isKinematic());
}

TEST_F(Boards, AButtonReportsOnePressUntilItHasRisenToHalfOfItsThreshold) {
    auto& button = world.create("Button").add<PressableButton>();
    int presses = 0;
    button.AfterPress.add([&](int, int) { ++presses; });
    vm.setGlobal("button", Value(&button));
    vm.run("button:ResetButton(0, 0.015, 0.01, nil, { limit = 0.01 }, { spring = 40 })", "test");
    // Without this the button's spring would move it away from the depths that the test sets.
    button.SetRigidbodyToKinematic();
    auto moveTo = [&](float depth) { // metres
        button.object().setLocalPosition({0, depth, 0});
        world.frames(2);
        return presses;
    };
    // A press is reported between 7.9 and 8.1 mm, so the threshold is 8 mm. Rising to 7.5 mm and
    // sinking again is still the same press. At 3.9 mm the button is above half the threshold, 4
    // mm, and the next descent counts as the second press.
    for (auto [depth, expected] :
         {std::pair{0.0f, 0}, {0.0079f, 0}, {0.0081f, 1}, {0.0075f, 1}, {0.0085f, 1}, {0.0039f, 1}, {0.0085f, 2}})
        EXPECT_EQ(moveTo(depth), expected) << depth;
}

TEST_F(Boards, AFingertipClicksAPanelButtonOnce) {
    SceneObject& panel = world.create("Panel");
    int clicks = 0;
    panel.add<Button>().onClick.add([&] { ++clicks; });
    auto& box = panel.add<BoxCollider>();
    box.setTrigger(true);
    box.setSize(Vector3(0.05f));
    panel.add<ButtonHelper>();
    Fingertip first(world), second(world, "Bip001 R Finger22");
    // Both fingers begin a metre away, so that none of them touches the panel when it starts.
    for (auto* finger : {&first, &second}) finger->object.setPosition({0, 0, 1});
    world.run(0.1);
    first.object.setPosition(Vector3(0));
    world.run(0.7);
    second.object.setPosition(Vector3(0));
    world.run(0.7);
    // The second finger leaves and returns while the first one rests on the panel. The pauses of
    // 0.7 seconds show that it is the resting finger, and not a short delay between clicks, that
    // prevents another click.
    second.object.setPosition({0, 0, 1});
    world.run(0.7);
    second.object.setPosition(Vector3(0));
    world.run(0.1);
    EXPECT_EQ(clicks, 1) << "the first finger has stayed on the button";
    // Now no finger is left on the panel, so the next touch is a new click.
    for (auto* finger : {&first, &second}) finger->object.setPosition({0, 0, 1});
    world.run(0.1);
    first.object.setPosition(Vector3(0));
    world.run(0.1);
    EXPECT_EQ(clicks, 2);
}
