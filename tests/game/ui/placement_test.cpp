/*
 * Checks where panels stand relative to the player's head, and how a handle drags them.
 * PlacementTest builds a head and a panel root under a UIController, and its tests move the head,
 * raise the teleport event and let time run before they measure the root. HandleTest adds a canvas
 * below the root and two pointers, then feeds the handles a hand's ray, a trigger or the mouse.
 * Input takes effect when the world runs frames, so the helpers that change it also advance the
 * world.
 */
#include "engine/ui/canvas.h"
#include "game/controls/player_movement.h"
#include "game/controls/pointer_events.h"
#include "game/controls/vr_ui_system.h"
#include "game/ui/ui_controller.h"
#include "game/ui/ui_key_board_move.h"
#include "game/ui/ui_move.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;
using Mode = UIController::UIControllerType;

// A player's head at 1.6 m, and the root of the panels.
struct PlacementTest : testing::Test {
    // Must stay the first member: the references below are initialised in declaration order from
    // objects that this world creates.
    GameWorld world;
    SceneObject& head = world.create("Head");
    SceneObject& boot = world.create("Boot");
    SceneObject& root = world.create("UIRoot", &boot);
    SceneObject& offset = world.create("RootOffset", &root);
    UIController& controller = root.add<UIController>();

    PlacementTest() {
        head.add<Camera>();
        head.setTag("MainCamera");
        head.setPosition({0, 1.6f, 0});
        controller.followTarget = head;
        controller.uiControllerType = Mode::FrontCenter;
        world.frames(1);
        // Puts the root ahead of the head at once, so that each test starts from a settled
        // placement with heading 0.
        controller.ForceFrontCenter();
    }
    // The pose is set before the event is raised, so that its listeners already find the head at
    // its new place.
    void teleport(Vector3 to, Vector3 turn) {
        head.setPose(to, euler(turn));
        PlayerMovement::afterTeleport->raise();
    }
    // Expects the root 1.5 m from the head at eye height, whatever the head's pitch. With the head
    // at (0, 1.6, 0), a heading of 90 degrees means (1.5, 1.6, 0).
    void expectAhead(float heading, const char* when) {
        Vector3 ahead = euler(0, heading, 0) * forward;
        EXPECT_LT(distance(root.position(), head.position() + ahead * 1.5f), 0.01f) << when;
        EXPECT_LT(angle(root.forward(), ahead), 0.5f) << when;
    }
};

TEST_F(PlacementTest, PanelsMoveBackInFrontOfAPlayerWhoHasTurned) {
    // A turn of 25 degrees leaves the panels at heading 0, while the 31 degrees below bring them
    // along; the threshold lies between the two.
    teleport({0, 1.6f, 0}, {0, 25, 0});
    world.run(1.1);
    expectAhead(0, "a small turn");
    teleport({0, 1.6f, 0.2f}, {20, 31, 0});
    world.run(0.5);
    EXPECT_NEAR(angle(root.forward(), forward), 15.5f, 1) << "the panels have turned half way";
    world.run(0.6);
    expectAhead(31, "after a second");

    teleport({0, 1.6f, 0.2f}, {0, 90, 0});
    // The turn towards 90 degrees is still running when the placement is forced. The further
    // second gives a leftover transition time to show itself.
    world.run(0.5);
    head.setEulerAngles({0, 180, 0});
    controller.ForceFrontCenter();
    world.run(1);
    expectAhead(180, "immediately, and a running transition does not undo it");

    teleport({8, 1.6f, 3}, {0, 170, 0});
    world.run(0.4);
    // The second teleport comes 0.4 s into the first transition, so the panels must give up the
    // goal of 170 degrees and end at 165.
    teleport({-8, 1.6f, 3}, {0, 165, 0});
    world.run(1.1);
    expectAhead(165, "after two teleports");
}

TEST_F(PlacementTest, LookingStraightUpKeepsTheHeading) {
    head.setEulerAngles({0, 40, 0});
    controller.ForceFrontCenter();
    // A head that looks straight up has a forward vector without a horizontal part, so no heading
    // can be read from it. The last one, 40 degrees, has to be kept.
    teleport(head.position(), {-90, 0, 0});
    controller.ForceFrontCenter();
    expectAhead(40, "forced while the player looks up");
    teleport(head.position(), {0, 80, 0});
    // With no duration, two frames must be enough to bring the panels to the heading of the
    // teleport just raised.
    controller.transitionDuration = 0;
    world.frames(2);
    expectAhead(80, "without a transition");

    // This controller runs a frame in front-centre mode while it has no followTarget yet. Once it
    // gets the same head, it must end up where the first root stands.
    auto& late = world.create("Late").add<UIController>();
    late.SetFrontCenterFlag(true);
    world.frames(1);
    late.followTarget = head;
    late.OnAfterMove();
    world.run(1.1);
    EXPECT_LT(distance(late.object().position(), root.position()), 0.01f)
        << "the panels follow a head that is set later";
}

TEST_F(PlacementTest, PanelsCanFollowTheHeadOrAnObject) {
    // A pitch of -30 looks upwards. Here the root has to take over the tilt, which the
    // front-centre placement leaves out.
    head.setEulerAngles({-30, 90, 0});
    controller.SetHUDFlag(true);
    controller.OnAfterMove();
    EXPECT_LT(angle(root.forward(), head.forward()), 0.5f) << "the panels tilt with the head";
    SceneObject& belt = world.create("Belt");
    belt.setPose({3, 1, 0}, euler(0, 90, 0));
    // The offset is applied in the target's own axes: the belt at (3, 1, 0) is turned by 90
    // degrees, so one unit forward becomes +x and the root belongs at (4, 1, 0).
    controller.offset = {0, 0, 1};
    controller.SetFloowTransform(&belt);
    controller.SetFloowFlag(true);
    controller.OnAfterMove();
    EXPECT_LT(distance(root.position(), {4, 1, 0}), 0.001f);
    // Clearing the HUD flag leaves the mode at None, although following was switched on after it.
    controller.SetHUDFlag(false);
    EXPECT_EQ(controller.uiControllerType, Mode::None);

    head.setPose({0, 1.6f, 0}, noRotation);
    SceneObject& sign = world.create("Sign");
    // The sign hangs 0.9 m above the eyes, but its expected forward has no vertical part. It
    // points from the player to the sign.
    sign.setPosition({3, 2.5f, 3});
    sign.add<UILookCamer>();
    SceneObject& trailer = world.create("Trailer");
    trailer.setPosition({6, 1, 2});
    trailer.add<UIMovement>().m_Camera = head;
    // Two frames leave 5/6 of the distance each: x goes from 6 to 5 and then to about 4.17. The
    // height stays 1 although the camera is at 1.6.
    world.frames(2, 1 / 60.0f);
    EXPECT_LT(angle(sign.forward(), Vector3(1, 0, 1)), 0.1f) << "the sign stays upright and faces the player";
    EXPECT_NEAR(trailer.position().x, 6 * 25 / 36.0f, 0.02f)
        << "the panel moves by a sixth of the remaining distance in each frame";
    EXPECT_FLOAT_EQ(trailer.position().y, 1);
}

// --- moving panels by a handle with a hand's pointer

struct HandleTest : PlacementTest {
    // The board hangs below RootOffset, and that object's position is what the tests of UIMove
    // measure.
    Canvas& canvas = world.create("Board", &offset).add<Canvas>();
    SceneObject& hand = world.create("RightPointer");
    // The image of the handle created last; null until handle() has been called.
    Image* glow = nullptr;

    HandleTest() {
        VRUISystem& ui = VRUISystem::Instance();
        ui.LeftPointerTransform = world.create("LeftPointer");
        ui.RightPointerTransform = hand;
        canvas.object().setLocalPose(Vector3(0), noRotation);
        // One canvas unit becomes a millimetre, so a handle of 200 by 40 units is 20 cm wide and 4
        // cm high.
        canvas.object().setLocalScale(Vector3(0.001f));
        canvas.object().add<GraphicRaycaster>();
        canvas.worldCamera = *ui.CameraCaster();
        hand.setPosition({0.2f, 1.4f, 0});
    }
    // Builds a handle on the canvas. Its image and pointer components exist before T is added, and
    // showbg is set by the callback that is passed to add().
    template <class T> T& handle(const char* name, Vector2 position) {
        SceneObject& object = world.create(name, &canvas.object());
        object.setLocalScale(Vector3(1));
        object.add<Rectangle>().setSizeDelta({200, 40});
        object.setLocalPose(Vector3(position, 0), noRotation);
        glow = &object.add<Image>();
        object.add<PointerEvents>();
        object.add<LongPointerPress>();
        return static_cast<T&>(object.add(classOf<T>(), [&](Component& c) { static_cast<T&>(c).showbg = object; }));
    }
    void aimAt(Vector3 position, int frames = 1) {
        hand.lookAt(position);
        world.frames(frames);
    }
    void pullTrigger(bool held) {
        world.input->RightTrigger = held ? 1 : 0;
        world.frames(1);
    }
    // Drags the panel to this direction from the head; degrees, with positive pitch above the horizon.
    void dragTo(float pitch, float heading = 0) {
        // Pitch is negated because a positive pitch turns downwards in euler(). The goal lies 2 m
        // from the head, and the hand's own position is subtracted since the ray starts there.
        Vector3 from = hand.forward(),
                to = head.position() + euler(-pitch, heading, 0) * forward * 2.0f - hand.position();
        for (int i = 1; i <= 40; ++i) aimAt(hand.position() + slerp(from, normalized(to), float(i) / 30));
    }
    float pitch() { return pitchOf(offset.position() - head.position()); }
};

TEST_F(HandleTest, DragsThePanelAroundThePlayerWithinItsPitchLimits) {
    auto& bar = handle<UIMove>("Bar", {0, 0});
    auto& other = handle<UIMove>("Other", {0, -200});
    // This offset is set before the first frame of the handles, and five idle frames must not
    // replace it with a computed position.
    offset.setLocalPosition({0.3f, 0, 0});
    world.frames(5);
    EXPECT_LT(distance(offset.localPosition(), {0.3f, 0, 0}), 0.001f)
        << "the panel stays where the scene has placed it";

    // The ray rests on the bar for two frames before the trigger is pulled, so the press begins on
    // a handle that is already pointed at.
    aimAt(bar.object().position(), 2);
    pullTrigger(true);
    dragTo(20, 10);
    EXPECT_NEAR(pitch(), 20, 3);
    float withinLimits = pitch();
    dragTo(28, 10);
    EXPECT_GT(pitch(), withinLimits);
    // The ray goes to 60 degrees, but the panel has to stop below 31. The trigger stays held, so
    // the same drag must resume when the ray comes back down to 5.
    dragTo(60, 10);
    EXPECT_LT(pitch(), 31) << "the panel stops at its limit";
    dragTo(5, 20);
    EXPECT_NEAR(pitch(), 5, 3) << "the panel follows the ray again";
    EXPECT_LT(angle(offset.forward(), offset.position() - head.position()), 1) << "the panel faces the player";
    // The hand advances 5 m in total, while the panel may not get further than 4 m from the head.
    for (int i = 0; i < 50; ++i) {
        hand.setPosition(hand.position() + hand.forward() * 0.1f); // pushes it away
        world.frames(1);
        EXPECT_LT(distance(offset.position(), head.position()), 4.01f);
    }
    EXPECT_GT(distance(offset.position(), head.position()), 3);
    pullTrigger(false);
    world.frames(10);

    head.setEulerAngles({0, 90, 0});
    // Brings the panel back to 1 m from the head in its new heading, +x. Three looks, 0.2 s apart,
    // show that it stays there.
    controller.SetCurDir();
    for (int i = 0; i < 3; ++i) {
        world.run(0.2);
        Vector3 toPanel = offset.position() - head.position();
        EXPECT_NEAR(length(toPanel), 1, 0.01f);
        EXPECT_LT(angle(flattened(toPanel), Vector3(1, 0, 0)), 1);
    }
    (void)other;
}

TEST_F(HandleTest, FollowsTheMouse) {
    auto isDragged = [this](SceneObject& bar, Vector2 movement) {
        setScreenSize(1280, 720);
        world.frames(2);
        // The ray is turned aside, so that the mouse alone can move the bar.
        hand.lookAt({-5, 1, 0}); // the hand's ray must not matter
        Input& input = world.part<Input>();
        auto shown = [&] { return Vector2(head.get<Camera>()->worldToScreenPoint(bar.position())); };
        Vector2 from = shown(), to = from + movement;
        // The bar is gripped 10 pixels right of its centre, and the mouse keeps that offset all
        // the way, so the centre is expected at the goal.
        input.moveMouse(from + Vector2(10, 0));
        world.frames(1);
        input.report(MouseButton::Left, true);
        for (int i = 1; i <= 30; ++i) {
            input.moveMouse(lerp(from, to, float(i) / 30) + Vector2(10, 0));
            world.frames(1);
        }
        world.run(0.2);
        EXPECT_LT(distance(shown(), to), 12) << bar.name(); // pixels; the panel also turns towards the player
        input.report(MouseButton::Left, false);
        world.frames(2);
        // The mouse returns to its start after the release; a bar that were still held would go
        // back with it.
        input.moveMouse(from);
        world.run(0.2);
        EXPECT_LT(distance(shown(), to), 12) << bar.name() << " after its release";
    };
    isDragged(handle<UIMove>("Bar", {0, 0}).object(), {200, -80});
    isDragged(handle<UIKeyBoardMove>("Keys", {0, 200}).object(), {-200, 80});
}

// The image's alpha tells the state: 0 when idle, 0.5 under the ray, 1 while pressed. Each change
// must be complete after 0.3 s, as the values are compared without a margin.
TEST_F(HandleTest, IsHighlightedUnderThePointer) {
    auto& bar = handle<UIMove>("Bar", {0, 0});
    glow->setColor({1, 1, 1, 0});
    aimAt(bar.object().position());
    world.run(0.3);
    EXPECT_FLOAT_EQ(glow->color().a, 0.5f);
    pullTrigger(true);
    world.run(0.3);
    EXPECT_FLOAT_EQ(glow->color().a, 1);
    pullTrigger(false);
    aimAt({5, 5, 5});
    world.run(0.3);
    EXPECT_FLOAT_EQ(glow->color().a, 0);
}

TEST_F(HandleTest, StaysHighlightedUntilItsRelease) {
    auto expectLight = [this](SceneObject& bar) {
        aimAt(bar.position(), 2);
        pullTrigger(true);
        // The handle reaches 2 cm above its centre, so 2.5 cm puts the ray just past its edge.
        aimAt(bar.position() + Vector3(0, 0.025f, 0)); // slips off, but not far enough to drag the handle
        world.run(0.6);
        EXPECT_GT(glow->color().a, 0.9f) << bar.name();
        pullTrigger(false);
        world.run(0.6);
        EXPECT_LT(glow->color().a, 0.1f) << bar.name();
    };
    expectLight(handle<UIMove>("Bar", {0, 0}).object());
    expectLight(handle<UIKeyBoardMove>("Keys", {0, 200}).object());
}

TEST_F(HandleTest, TheKeyboardMovesWithTheRay) {
    auto& keys = handle<UIKeyBoardMove>("Keys", {0, 0});
    // The cursor dot is a child of the hand and is found under this name in the scene; follow()
    // keeps it 1.5 m along the ray, so the hand must be turned first.
    SceneObject& dot = world.create("UICursor(Clone)", &hand);
    auto follow = [&](Vector3 to) {
        hand.lookAt(to);
        dot.setPosition(hand.position() + hand.forward() * 1.5f);
        world.frames(1);
    };
    follow(keys.object().position());
    pullTrigger(true);
    for (float x = 0; x < 0.61f; x += 0.05f) follow({x, 1.6f, 1.5f});
    EXPECT_NEAR(keys.object().position().x, 0.6f, 0.1f);
    EXPECT_LT(angle(keys.object().forward(), keys.object().position() - head.position()), 3);
    // The ray climbs to 4.55 m, about 61 degrees above the horizon, but the keyboard has to stay
    // below 33. Aiming at 1.8 m afterwards must bring it down again.
    for (int i = 0; i < 60; ++i) follow({0.6f, 1.6f + 0.05f * float(i), 1.5f});
    float highest = pitchOf(keys.object().position() - head.position());
    EXPECT_LT(highest, 33);
    for (int i = 0; i < 30; ++i) follow({0.6f, 1.8f, 1.5f});
    EXPECT_LT(pitchOf(keys.object().position() - head.position()), 30);
    pullTrigger(false);
    follow({-5, 1, 1});
    world.run(0.6);
    EXPECT_FLOAT_EQ(glow->color().a, 0) << "the highlight ends";
}
