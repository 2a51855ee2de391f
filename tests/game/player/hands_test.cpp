/*
 * Each test builds a small scene, changes its inputs and reads the outcome from the scene's
 * objects. The scene tests need frames to pass between a change and its check, because touches,
 * hand offsets and panel rows are looked at only after the world has run. The dead zone test calls
 * a plain function and needs no world. Controller names reach the scene through a bridge whose
 * name is shared by its whole class, so it outlives each test world.
 */
#include "engine/graphics/camera.h"
#include "engine/physics/physics.h"
#include "engine/ui/on_screen.h"
#include "game/controls/input_bridge.h"
#include "game/hands/controller_offset_helper.h"
#include "game/player/gesture_interaction.h"
#include "game/player/tracked_pose.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Hestan;

// A player with a palm that reports touches of other players.
struct Palm {
    // The palm is a child of the player's body and carries a kinematic trigger sphere of radius
    // 0.1, so two palms overlap once their centres are less than 0.2 apart. The id and the local
    // flag are filled in before the gesture receives the info.
    Palm(World& world, int id, bool isLocal, const Vector3& at, int layer)
        : body(world.create("Player")), palm(world.create("Palm", &body)) {
        auto& info = body.add<PlayerInfo>();
        info.SetPlayerid(id);
        info.master = isLocal;
        palm.setPosition(at);
        palm.setLayer(layer);
        palm.add<Body>().setKinematic(true);
        auto& zone = palm.add<SphereCollider>();
        zone.setRadius(0.1f);
        zone.setTrigger(true);
        gesture = palm.add<GestureInteractionMono>();
        gesture->playerInfo = info;
    }
    SceneObject &body, &palm;
    Ref<GestureInteractionMono> gesture;
};

TEST(Hands, PalmsReportWhichPlayerTheyTouch) {
    TestWorld world;
    int layer = Layers::number("Interaction");
    // Against the palm at z 0, the player's other hand and the stranger's palm are 0.05 away and
    // overlap it from the start. The first has the same player id, the second lies on layer 0. The
    // friend starts 2 away, out of reach.
    Palm mine(world, 1, true, {0, 1, 0}, layer), myOther(world, 1, true, {0, 1, 0.05f}, layer);
    Palm friends(world, 2, false, {0, 1, 2}, layer), stranger(world, 3, false, {0, 1, 0.05f}, 0);
    friends.gesture->gestureInteractionType = GestureInteractionType::LeftHandBack;
    std::string events;
    // The label is captured by value because the parameter is gone once recordAs returns; the
    // events string is shared by reference, so it keeps the order across callbacks.
    auto recordAs = [&](const char* what) {
        return [&events, what](int type, PlayerInfo* who) {
            events += format("{0} {1} of {2};", what, type, who->playerId);
        };
    };
    mine.gesture->InitCallBack(recordAs("touch"), recordAs("leave"));
    // Player 2 isn't local, so its palm has to stay silent even while it is touched. A call would
    // add "never" to the text compared below.
    friends.gesture->InitCallBack(recordAs("never"), recordAs("never"));
    world.run(0.2);
    EXPECT_EQ(events, ""); // ignores the player's other hand and palms on other layers
    friends.palm.setPosition({0, 1, 0.1f});
    world.run(0.1);
    friends.palm.setPosition({0, 1, 2});
    world.run(0.1);
    EXPECT_EQ(events, "touch 4 of 2;leave 4 of 2;");
    mine.gesture->ReleaseCallBack();
    EXPECT_FALSE(mine.gesture->isEnabled());
}

// An input bridge whose controller name is set by the test.
class NamedController : public InputBridge {
public:
    // Static, so a test can set the name before the bridge exists and change it without reaching
    // into the component.
    static inline std::string controller;
    std::string GetControllerName() const override { return controller; }
};
DESCRIBE(NamedController, Hestan::InputBridge) {}

TEST(Hands, IgnoreSmallTurnsAroundEachAxis) {
    // The limits differ so that mixed-up axes show. For the second axis, -1.1 * 2 = -2.2 is passed
    // on unchanged, while 0.9 * 2 = 1.8 becomes zero.
    const Vector3 limits(1, 2, 3);
    for (int axis = 0; axis < 3; ++axis)
        for (float turn : {-1.1f, 0.9f}) { // of the axis' limit
            Vector3 change(0);
            change[axis] = turn * limits[axis];
            EXPECT_EQ(TrackedDevice::ApplyDeadZones(change, limits.x, limits.y, limits.z),
                      turn < -1 ? change : Vector3(0))
                << axis;
        }
}

TEST(Hands, OffsetAndModelDependOnTheControllersName) {
    // The model is the index of the one child that should be active, or -1 for none. The names
    // contain extra words, so they have to be recognised by a part of them.
    struct {
        const char* name;
        Vector3 leftOffset;
        float pitch;
        int model;
    } cases[] = {
        {"Index Controller OpenXR, left", {0.002f, -0.02f, 0.04f}, 60, -1},
        {"Some Quest Controller OpenXR", {0.002f, -0.02f, 0.04f}, 60, 1},
        {"OpenVR Controller(quest 2)", {0.0075f, -0.005f, -0.0525f}, 40, 0},
        {"A rift in time", Vector3(0), 0, 2},
    };
    for (auto& c : cases) {
        TestWorld world;
        NamedController::controller = "";
        auto& bridge = world.create("Rig").add<NamedController>();
        SceneObject& hand = world.create("Hand");
        hand.add<ControllerOffsetHelper>().ControllerHand = ControllerHand::Left;
        SceneObject& models = world.create("Models");
        for (int i = 0; i < 3; ++i) world.create("Model", &models).setActive(false);
        models.add<ControllerModelSelector>();
        world.frames(3);
        EXPECT_EQ(hand.localPosition(), Vector3(0));
        hand.setActive(false); // as when the controller is switched off
        hand.setActive(true);
        NamedController::controller = c.name;
        bridge.setDeviceProperties();
        world.frames(2);
        EXPECT_LT(distance(hand.localPosition(), c.leftOffset), 1e-6f) << c.name;
        EXPECT_NEAR(hand.localEulerAngles().x, c.pitch, 1e-3) << c.name;
        for (int i = 0; i < 3; ++i) EXPECT_EQ(models.childAt(i)->isActive(), i == c.model) << c.name;
        if (c.model < 0) continue;
        NamedController::controller = c.model == 2 ? "quest 2" : "rift"; // another one is connected later
        // No frame runs before the next check, so the models must switch within this call. The new
        // name always asks for another model than before: 2 changes to 0, while 0 and 1 change to
        // 2.
        bridge.setDeviceProperties();
        for (int i = 0; i < 3; ++i) EXPECT_EQ(models.childAt(i)->isActive(), i == (c.model == 2 ? 0 : 2)) << c.name;
    }
}

TEST(Hands, DebugPanelShowsTrackedHands) {
    TestWorld world;
    setScreenSize(800, 600);
    auto& hands = world.create("Hands").add<HandVisualizer>();
    hands.HandGestureSet = make<HandPoseSet>();
    hands.HandGestureSet->leftHandGestures = {make<StaticHandGesture>()};
    hands.setHand(true, true, {{0, 1, 0}});
    OnScreen& screen = world.part<OnScreen>();
    // Finds a row by its exact place. A missing row gives an empty text, which fails the
    // comparisons below.
    auto row = [&](float y) -> std::string {
        for (auto& item : screen.items())
            if (item.rect.x == 200 && item.rect.y == y) return item.text;
        return {};
    };
    world.frames(2);
    EXPECT_EQ(row(0), "Toggle Debug");
    EXPECT_EQ(screen.items().size(), 1u);
    Input& input = world.part<Input>();
    // Mouse y counts up from the bottom and the rows count down from the top, so 590 of 600 is 10
    // below the upper edge, inside the row at 0.
    input.moveMouse({400, 590}); // the button of the panel
    input.report(MouseButton::Left, true);
    world.frames(1);
    input.report(MouseButton::Left, false);
    world.frames(2);
    EXPECT_EQ(row(20), "Left Hand Tracking: True");
    EXPECT_EQ(row(40), "Right Hand Tracking: False");
    EXPECT_EQ(row(80), "Left Hand Position: (0.00, 1.00, 0.00)");
    EXPECT_EQ(row(100), "Left Hand Pose:");
    EXPECT_EQ(row(120), "    : False");
}
