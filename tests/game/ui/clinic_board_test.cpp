/*
 * Fills the content's clinic board from scripts and reads it back as the player would see it:
 * label texts, list rows, needle angle and panel height. The fixture registers the illnesses by
 * number first, and later scripts update, remove or clear them by those numbers. After a script
 * that changes the list, two frames run before the rows are read. The last tests leave the direct
 * calls behind and work the same board through input: a pointer in a hand, then a key and the
 * mouse on a desktop.
 */
#include "engine/input/input.h"
#include "engine/script/vm.h"
#include "engine/ui/controls.h"
#include "game/states/object_state_manager.h"
#include "game/ui/clinc_info_manager.h"
#include "game/ui/ui_controller.h"
#include "tests/support/player.h"
#include "tests/support/script_bus.h"

using namespace engine;

// The content's clinic board, filled by a script.
struct ClinicBoardTest : testing::Test {
    // Members are initialised in the order of their declaration, so the content folder is known
    // before the board below is loaded from it. The comma gives true whatever addFolder returns.
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    GameWorld world;
    Vm vm;
    SceneObject& board = content().load<Template>("ui/clinic_board")->instantiate(world);
    ClinicBoardTest() {
        // The scripts in these tests reach the board through this global, so it has to be set
        // before the first one runs.
        vm.setGlobal("board", Value(board.get<ClincInfoManager>()));
        // Illness 5 is registered twice on purpose: the rows below show "Wound", so the first name
        // stays. Registering adds no row and no count, as the totals start at "0 0 0".
        vm.run(R"(board:AddIllness(2, "Fever", "ui/illness_fever.sprite")
                  board:AddIllness(3, "发烧", "ui/illness_breath.sprite")
                  board:AddIllness(5, "Wound", "ui/illness_wound.sprite")
                  board:AddIllness(5, "Another", "ui/illness_fever.sprite"))");
        world.frames(2);
    }
    std::string text(const char* path) { return board.child(path)->get<Label>()->text(); }
    // Joins untreated count, coins and reputation in that order, so "2 150 7" reads as 2
    // untreated, 150 coins and 7 reputation.
    std::string totals() { return text("Untreated/Text") + " " + text("Coins/Text") + " " + text("Reputation/Text"); }
    // Each name is followed by a space, or by a star and a space when its Best label is enabled.
    // An empty list therefore gives "", and a row without a name gives a single space. Row returns
    // null where there is no row, and nine indexes are more than these tests fill.
    std::string rows() { // from the top
        std::string names;
        auto& list = *board.child("Info/List")->get<ListView>();
        for (int i = 0; i < 9; ++i)
            if (SceneObject* row = list.Row(i)) {
                names += row->child("Name")->get<Label>()->text();
                names += row->child("Best")->get<Label>()->isEnabled() ? "* " : " ";
            }
        return names;
    }
};

TEST_F(ClinicBoardTest, ShowsThePatientsIllnesses) {
    EXPECT_EQ(totals(), "0 0 0");
    board.get<ClincInfoManager>()->OnUnfoldButtonClick(); // room for four rows
    struct Step {
        const char* script;
        const char* rows;
        const char* totals;
    };
    // Each step starts from the state the one before left. Coins and reputation are sums over the
    // listed illnesses: 100 + 20 + 30 = 150 and 4 + 1 + 2 = 7 after the second step. Rows are
    // sorted by state, New first and 3 last; states below 2 count as untreated, and 3 brings the
    // star. Removing 2 takes its 20 coins off 155, while the unknown 77 changes nothing.
    const Step steps[] = {
        {"board:UpdateIllness(5, 1, 100, 4)", "Wound ", "1 100 4"},
        {"board:UpdateIllness(2, 2, 20, 1) board:UpdateIllness(3, IllnessState.New, 30, 2)", "发烧 Wound Fever ",
         "2 150 7"},
        {"board:UpdateIllness(3, 3, 35, 3)", "Wound Fever 发烧* ", "1 155 8"},
        {"board:RemoveIllness(2) board:RemoveIllness(77)", "Wound 发烧* ", "1 135 7"},
        {"board:UpdateIllness(8, 0, 1, 1)", " Wound 发烧* ", "2 136 8"}, // an illness without a name
        {"board:ClearIllnessList()", "", "0 0 0"},
    };
    for (auto& step : steps) {
        vm.run(step.script);
        world.frames(2);
        EXPECT_EQ(rows(), step.rows) << step.script;
        EXPECT_EQ(totals(), step.totals) << step.script;
    }
    // Clearing removed the rows but not what AddIllness registered, so illness 5 can come back
    // with its picture.
    vm.run("board:UpdateIllness(5, 1, 100, 4)");
    world.frames(2);
    SceneObject* row = board.child("Info/List")->get<ListView>()->Row(0);
    EXPECT_EQ(row->child("Illness")->get<Image>()->sprite(), board.get<ClincInfoManager>()->GetIllnessIcon(5));
    // Two null sprites would also be equal above, so this rules them out.
    EXPECT_TRUE(row->child("Illness")->get<Image>()->sprite());

    // An empty address is reported by illness number, while a wrong one is passed on to loading
    // and reported there. Each must be logged once, not again in the second frame.
    vm.run(R"(board:AddIllness(9, "No picture", "") board:AddIllness(10, "Lost picture", "ui/nowhere"))");
    world.frames(2);
    EXPECT_EQ(world.logged("illness 9 icon is empty"), 1u);
    EXPECT_EQ(world.logged("Asset 加载失败: ui/nowhere"), 1u);
}

TEST_F(ClinicBoardTest, CanBeFilledBeforeItIsShown) {
    SceneObject& hidden = world.create("Hidden");
    hidden.setActive(false);
    // Under an inactive parent the copy is inactive as well, so the update and the unfolding below
    // reach it before it has been active.
    SceneObject& other = content().load<Template>("ui/clinic_board")->instantiate(world, &hidden);
    other.get<ClincInfoManager>()->UpdateIllness(2, int(IllnessState::New), 10, 5);
    auto& area = *other.child("Info")->get<Rectangle>();
    area.setSize(1, 0); // folded, it shows nothing
    other.get<ClincInfoManager>()->OnUnfoldButtonClick();
    hidden.setActive(true);
    world.frames(2);
    EXPECT_TRUE(other.child("Info/List")->get<ListView>()->Row(0));
    // Unfolding adds 2 * 62 = 124 to the height the area has at that moment, here 0, and folding
    // takes the same amount off again.
    EXPECT_FLOAT_EQ(area.size().y, 2 * 62);
    other.get<ClincInfoManager>()->OnUnfoldButtonClick();
    EXPECT_FLOAT_EQ(area.size().y, 0);
}

TEST_F(ClinicBoardTest, ShowsTheRiskAndUnfolds) {
    // deltaAngle brings the angle into the range around zero, so a needle stored at 270 degrees is
    // compared as -90.
    auto pointed = [&] { return deltaAngle(0, board.child("Risk/Needle")->localEulerAngles().z); };
    auto tip = [&] { return board.child("Risk/Needle")->up().x; };
    EXPECT_NEAR(tip(), -1, 0.01f) << "the needle points to the left";
    // The needle turns 200 degrees for a risk of 1, starting from -90: 0.45 * 200 - 90 = 0 is
    // upright, and 0.9 * 200 - 90 = 90 points to the right.
    vm.run("board:UpdateDeath(0.45)");
    EXPECT_NEAR(pointed(), 0, 0.01f);
    vm.run("board:UpdateDeath(0.9)");
    EXPECT_NEAR(pointed(), 90, 0.01f);
    EXPECT_NEAR(tip(), 1, 0.01f);
    // Clearing the list also resets the risk, so the needle returns to its start.
    vm.run("board:ClearIllnessList()");
    EXPECT_NEAR(pointed(), -90, 0.01f);

    auto& fold = *board.child("Info/Arrow/Fold")->get<Button>();
    float height = board.child("Info")->get<Rectangle>()->size().y;
    fold.Press();
    EXPECT_FLOAT_EQ(board.child("Info")->get<Rectangle>()->size().y, height + 2 * 62);
    // The lower edge is given in each object's own space, so it is converted to world space before
    // the two are compared.
    auto bottom = [](SceneObject& o) { return o.toWorld({0, o.get<Rectangle>()->rect().y, 0}).y; };
    EXPECT_GE(bottom(*board.child("Info")), bottom(board)) << "the list is inside the board";
    EXPECT_NEAR(board.child("Info/Arrow")->localEulerAngles().z, 180, 0.01f);
    fold.Press();
    EXPECT_FLOAT_EQ(board.child("Info")->get<Rectangle>()->size().y, height);
}

TEST_F(ClinicBoardTest, ReceivesAchievementsUntilItIsDestroyed) {
    ScriptBus bus(vm); // the scripts start later than the board
    world.frames(2);
    EXPECT_EQ(bus.listeners(), 3);
    Ref<SceneObject> tag = board.child("NewAchievement");
    using Heard = std::pair<int, bool>;
    // Order matters here: 94007 hides the tag and also blocks it, so the next 94005 has no effect.
    // 94008 lifts the block without showing the tag, and the last 94005 shows it again.
    for (auto [eventId, shows] :
         {Heard(94005, true), Heard(94007, false), Heard(94005, false), Heard(94008, false), Heard(94005, true)}) {
        bus.raise(eventId);
        EXPECT_EQ(tag->isActive(), shows) << eventId;
    }
    board.destroy();
    world.frames(2);
    EXPECT_EQ(bus.listeners(), 0);
    // No check follows: the event must simply pass without reaching the destroyed board.
    bus.raise(94005);
}

// Uses the content's event system, root of panels, and a pointer in each hand.
TEST_F(ClinicBoardTest, CanBeUnfoldedAndMovedByHand) {
    auto add = [&](const char* address, SceneObject* parent) -> SceneObject& {
        SceneObject& made = content().load<Template>(address)->instantiate(world, parent);
        std::string name = made.name();
        // Cuts a suffix in brackets off the instance's name, because objects are looked up by
        // name. Without a bracket, find returns npos and the whole name is kept.
        made.setName(name.substr(0, name.find('(')));
        return made;
    };
    SceneObject& boot = world.create("Boot");
    SceneObject& head = world.create("Head", &boot);
    head.add<Camera>();
    head.setTag("MainCamera");
    head.setPosition({0, 1.6f, 0});
    add("ui/event_system", &boot);
    auto& controller = *add("ui/root", &boot).get<UIController>();
    controller.followTarget = head;
    SceneObject& panels = *controller.object().child("RootOffset");
    board.setParent(&panels, false);
    world.create("Left", &boot);
    SceneObject& hand = world.create("Right", &boot);
    hand.setPosition({0.2f, 1.3f, 0.2f});
    add("ui/pointer_left", boot.child("Left"));
    add("ui/pointer_right", &hand);
    world.frames(2);
    controller.ForceFrontCenter();
    world.frames(2);

    // Direction and trigger are both set before the frame runs, so one frame sees them together. A
    // click is a series of calls with the trigger at 0, 1 and 0.
    auto aim = [&](Vector3 target, float trigger) {
        hand.lookAt(target);
        world.input->RightTrigger = trigger;
        world.frames(1);
    };
    SceneObject& fold = *board.child("Info/Arrow/Fold");
    float height = board.child("Info")->get<Rectangle>()->size().y;
    for (float trigger : {0, 1, 0}) aim(fold.position(), trigger);
    EXPECT_GT(board.child("Info")->get<Rectangle>()->size().y, height);

    SceneObject& handle = *board.child("Handle");
    // Copied before the drag, because the handle moves along with the panels. Aiming relative to
    // its current position would push the target ahead of itself.
    Vector3 start = handle.position();
    aim(start, 0);
    // The first pass presses on the handle itself, and the next thirty pull it 2 cm each, 0.6 in
    // all, with the trigger held.
    for (int i = 0; i <= 30; ++i) aim(start + Vector3(0.02f, 0, 0) * float(i), 1);
    aim(start + Vector3(0.6f, 0, 0), 1);
    auto& states = *controller.object().get<Varnholt::ObjectStateManager::ObjectStateManager>();
    EXPECT_EQ(states.currentState, "OnDrag");
    aim(start + Vector3(0.6f, 0, 0), 0);
    EXPECT_EQ(states.currentState, "Normal");
    world.frames(6);
    EXPECT_NEAR(handle.position().x, 0.55f, 0.15f);
    // The panels' forward points away from the player, so it has to match the line from the head
    // to the panels within one degree.
    EXPECT_LT(angle(panels.forward(), panels.position() - head.position()), 1) << "the panels still face the player";
}

// On a desktop, F is the right trigger of the emulated headset, and the mouse clicks directly.
TEST_F(ClinicBoardTest, ADesktopPlayerClicksOnceByKeyOrMouse) {
    setScreenSize(800, 600);
    Input& devices = world.part<Input>();
    devices.hasMouse = true;
    content().load<Template>("ui/event_system")->instantiate(world);
    SceneObject& player = content().load<Template>("player/rig")->instantiate(world);
    world.box("Floor", {0, -0.5f, 0}, {20, 1, 20});
    world.run(0.5);
    SceneObject* hand = player.descendant("RightPointer");
    ASSERT_TRUE(hand);
    SceneObject& fold = *board.child("Info/Arrow/Fold");
    board.setRotation(hand->rotation());
    // Shifts the whole board so that the fold button lies one unit in front of the hand. The
    // rotation must be set first, since turning the board moves the button.
    board.setPosition(board.position() + hand->position() + hand->forward() - fold.position());
    int clicks = 0;
    fold.get<Button>()->onClick.add([&] { ++clicks; });
    for (bool down : {true, false}) {
        devices.report(Key::F, down);
        world.frames(3);
    }
    // The key must give one click in total for press and release, though the pointer stays on the
    // button for all six frames.
    EXPECT_EQ(clicks, 1);
    devices.moveMouse(screenPoint(fold.position(), Camera::main()));
    for (bool down : {true, false}) {
        devices.report(MouseButton::Left, down);
        world.frames(3);
    }
    // The counter was not reset, so 2 means that the mouse added exactly one click.
    EXPECT_EQ(clicks, 2);
}
