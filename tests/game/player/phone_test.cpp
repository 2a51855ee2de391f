/*
 * Simulates fingers, a centre ray and whole visits on phone screens, and checks what the player
 * would get from them. The stick tests feed touches through the input part and read the stick
 * after a few frames, since a reported touch takes effect only when the world runs. The ray tests
 * put two balls behind each other and let a script callback choose between the hits. The last two
 * tests play a visit until a panel exists, resize the screen, run some frames and project corners
 * of the panel through the main camera.
 */
#include "game/player/center_raycast_interaction.h"
#include "game/touch/virtual_joystick.h"

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/script/vm.h"
#include "engine/ui/event_system.h"
#include "engine/ui/image.h"
#include "game/controls/screen_centre.h"
#include "game/scripts/lua_manager.h"
#include "game/touch/mobile_input_manager.h"
#include "tests/support/visit.h"

using namespace engine;
using Palmvane::Interaction::CenterRaycastInteraction;
using Palmvane::UI::VirtualJoystick;

// A virtual stick of 200 pixels, centred at (150, 150) on a phone's screen.
struct JoystickTest : testing::Test {
    JoystickTest() {
        setScreenSize(800, 600);
        input.readsTouches = true;
        EventSystem::require();
        screen.add<Canvas>().renderMode = CanvasMode::Overlay;
        screen.add<GraphicRaycaster>();
        // With both anchors and the pivot at zero, the rectangle spans 50 to 250 on both axes, so
        // its centre is at 150 while its pivot stays at 50.
        auto& place = base.getOrAdd<engine::Rectangle>();
        place.setAnchors({0, 0}, {0, 0});
        place.setPivot({0, 0}); // the pivot must not matter
        place.setSizeDelta({200, 200});
        place.setAnchoredPosition({50, 50});
        base.add<Image>();
        // The knob lies over the base, so it must not take touches meant for the base's own image.
        world.create("Knob", &base).add<Image>().raycastTarget = false;
        stick = base.add<VirtualJoystick>();
        stick->OnJoystickReleased.add([this] { ++releases; });
        world.frames(2);
    }
    // Two frames after each report let one phase be handled before the next is reported, so
    // callers can check the stick straight away.
    void touch(int finger, TouchPhase phase, Vector2 at) {
        input.report(finger, phase, at);
        world.frames(2);
    }
    // Members are initialized in the order of their declaration: the world has to exist before the
    // references into it, and the canvas before the stick that is created under it.
    TestWorld world;
    Input& input = world.part<Input>();
    SceneObject& screen = world.create("Canvas");
    SceneObject& base = world.create("Joystick", &screen);
    Ref<VirtualJoystick> stick;
    int releases = 0;
};

TEST_F(JoystickTest, FollowsItsFirstFingerUntilThatIsLifted) {
    touch(1, TouchPhase::Began, {150, 150});
    EXPECT_TRUE(stick->IsDragging());
    EXPECT_LT(length(stick->Value()), 0.01f);
    // The handle travels at most 80 units, so 40 pixels to the right of the centre give 40 / 80 =
    // 0.5.
    touch(1, TouchPhase::Moved, {190, 150});
    EXPECT_NEAR(stick->Value().x, 0.5f, 1e-3);
    touch(1, TouchPhase::Moved, {150, 450}); // far beyond the stick's edge
    EXPECT_NEAR(stick->Value().y, 1, 1e-3);
    EXPECT_NEAR(stick->handle->anchoredPosition().y, 80, 1e-2);
    // A second finger presses, moves and lifts on the stick while the first one holds it. Neither
    // the value nor the drag may change.
    touch(2, TouchPhase::Began, {100, 150});
    touch(2, TouchPhase::Moved, {80, 150});
    touch(2, TouchPhase::Ended, {80, 150});
    // This is longer than the timeout of about five seconds in the test of missed releases: a
    // finger that rests without moving must not be taken for a lost one.
    world.run(10);
    EXPECT_TRUE(stick->IsDragging());
    EXPECT_NEAR(stick->Value().y, 1, 1e-3);
    touch(1, TouchPhase::Ended, {150, 450});
    EXPECT_FALSE(stick->IsDragging());
    EXPECT_EQ(stick->Value(), Vector2(0));
    EXPECT_EQ(releases, 1);
    // The value drops to zero at once, but the handle needs time to glide back, hence the extra
    // second and the wide tolerance.
    world.run(1);
    EXPECT_NEAR(stick->handle->anchoredPosition().y, 0, 0.2f);
}

TEST_F(JoystickTest, FollowsAFingerOnAPanelInTheRoom) {
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    auto& camera = eye.add<Camera>();
    SceneObject& hand = world.create("Hand"); // its pointer camera looks at the floor
    hand.setEulerAngles({90, 0, 0});
    auto& caster = hand.add<Camera>();
    caster.setEnabled(false);
    screen.get<Canvas>()->renderMode = CanvasMode::World;
    // The canvas names a camera that is pitched by 90 degrees, while the touches below are
    // computed with the main camera. Converting them with the canvas's camera would give a wrong
    // value.
    screen.get<Canvas>()->worldCamera = caster;
    screen.setPosition({0, 0, 2});
    screen.setLocalScale(Vector3(0.002f));
    world.frames(2);
    // The base's origin is its lower left corner, so (100, 100) is its centre and x is an offset
    // in the panel's own units. An offset of 40 therefore gives 0.5 again, whatever the panel's
    // scale and distance.
    auto seen = [&](float x) { return Vector2(camera.worldToScreenPoint(base.toWorld({100 + x, 100, 0}))); };
    touch(1, TouchPhase::Began, seen(0));
    EXPECT_TRUE(stick->IsDragging());
    touch(1, TouchPhase::Moved, seen(40));
    EXPECT_LT(distance(stick->Value(), {0.5f, 0}), 0.01f);
}

TEST_F(JoystickTest, StopsWhenTheReleaseIsMissedOrTheStickIsHidden) {
    auto press = make<PointerEvent>(); // a press whose release never comes
    press->pointerId = 7;
    press->position = {200, 150};
    // The handler is called directly, so the input part knows no finger 7 and no later event can
    // end the drag.
    stick->OnPointerDown(*press);
    world.run(4.9);
    EXPECT_TRUE(stick->IsDragging());
    world.run(0.3);
    EXPECT_FALSE(stick->IsDragging());
    EXPECT_EQ(releases, 1);
    EXPECT_EQ(world.logged("Pointer 7 timeout, forcing release."), 1u);
    stick->OnPointerDown(*press);
    // The press is 50 pixels right of the centre: 50 / 80 = 0.625.
    EXPECT_GT(stick->Value().x, 0.5f);
    // Hiding the stick has to reset it and report the release immediately; no frame runs before
    // the checks.
    base.setActive(false);
    EXPECT_EQ(stick->Value(), Vector2(0));
    EXPECT_EQ(releases, 2);
}

struct CenterRaycastTest : testing::Test {
    CenterRaycastTest() {
        setScreenSize(800, 600);
        eye.setTag("MainCamera");
        eye.add<Camera>();
        auto& ball = far.add<SphereCollider>();
        ball.setRadius(0.2f);
        near.add<SphereCollider>().setRadius(0.2f);
        far.setPosition({0, 0, 5});
        near.setPosition({0, 0, 3});
        far.setLayer(8);
        near.setLayer(8);
        // These two are bit masks, so layer 8 becomes 1 << 8 = 256.
        center.interactLayerMask = center.ragdollLayerMask = 1u << 8;
        center.OnCenterHit.add([this](SceneObject* o, const Hit&) { events += "+" + o->name(); });
        // A miss is written as "-" only if the old target is still readable during the callback,
        // else as "?". This fixes the order: report the miss first, then change the target.
        center.OnCenterMiss.add(
            [this](SceneObject* o) { events += (center.LastHitObject() == o ? "-" : "?") + o->name(); });
    }
    TestWorld world;
    SceneObject& eye = world.create("Eye");
    SceneObject& far = world.create("far");
    SceneObject& near = world.create("near");
    CenterRaycastInteraction& center = world.create("Center").add<CenterRaycastInteraction>();
    std::string events;
};

TEST_F(CenterRaycastTest, ScriptsChooseTheTargetAmongTheHits) {
    Vm vm;
    world.frames(2);
    EXPECT_FALSE(center.LastHitObject()); // no script has chosen a target
    // The script has to set both the hit and its flag. It reads the global name at each call, so
    // the test can change its choice later without adding a second listener.
    vm.run(R"(
        wanted = "far"
        local center = Palmvane.Interaction.CenterRaycastInteraction.Instance
        center.OnCheckRaycast:add(function(hits)
            for _, hit in ipairs(hits) do
                if hit.collider and hit.collider.object.name == wanted then
                    center.LastHit = hit
                    center.lastHasHit = true
                end
            end
        end)
    )",
           "test");
    world.frames(1);
    EXPECT_EQ(center.LastHitObject(), &far);
    EXPECT_EQ(*Hestan::ScreenCentre::lastHitObject, &far); // the target of remote grabs
    // Both balls are on the ragdoll layer, and these hits don't depend on the script's choice.
    EXPECT_EQ(center.RagdollHitObject.size(), 2u);
    vm.run("wanted = 'near'", "test");
    world.frames(2);
    EXPECT_EQ(events, "+far-far+near");
    // This method takes the number of a layer, unlike the masks set in the fixture. The hit lies
    // on the ball's front: 3 - 0.2 = 2.8.
    center.SetAssistantLayerMask(8);
    world.frames(1);
    EXPECT_NEAR(center.GetAssistantHitPoint(&near)->z, 2.8f, 1e-3);
    // With both balls out of the ray, the script sets nothing, and the previous target has to be
    // dropped instead of kept.
    near.setPosition({5, 0, 3});
    far.setPosition({5, 0, 5});
    world.frames(1);
    EXPECT_FALSE(center.GetAssistantHitPoint(&near));
    EXPECT_FALSE(center.LastHitObject());
    EXPECT_EQ(events, "+far-far+near-near");
    for (auto& hit : center.raycastHits) EXPECT_FALSE(hit); // scripts must not see stale hits
}

TEST_F(CenterRaycastTest, RayGoesThroughACrosshairOnTheScreen) {
    SceneObject& screen = world.create("Screen");
    screen.add<Canvas>().renderMode = CanvasMode::Overlay;
    SceneObject& crosshair = world.create("Crosshair", &screen);
    center.referenceRectTransform = crosshair.getOrAdd<engine::Rectangle>();
    center.OnCheckRaycast.add([](const auto&) {});
    world.frames(2);
    EXPECT_EQ(center.RagdollHitObject.size(), 2u);
    // The screen is 600 pixels high, so 200 pixels up sends the ray well above both balls.
    center.referenceRectTransform->setAnchoredPosition({0, 200});
    world.frames(2);
    EXPECT_TRUE(center.RagdollHitObject.empty());
}

TEST(Phone, PanelsStayInViewWhenThePhoneIsTurned) {
    // A case waits for the object named by opened, runs the script in open, and then checks the
    // objects in corners.
    struct {
        const char *visit, *opened, *open;
        std::vector<const char*> corners;
    } cases[] = {{"letter_phone", "Keyboard(Clone)/enter", "", {"1", "0", "caps", "enter"}},
                 {"phone",
                  "Phone(Clone)",
                  "require('gameplay.pause'):open()\n"
                  "engine.Find('Pause(Clone)/Quit'):GetComponent('engine.Button'):Press()",
                  {"Quit(Clone)"}}};
    for (auto& c : cases) {
        PlayedVisit visit(c.visit);
        visit.frameLength = 1 / 30.0f;
        auto turn = [&](int width, int height) {
            setScreenSize(width, height);
            for (int i = 0; i < 5; ++i) visit.frame();
        };
        ASSERT_TRUE(visit.playUntil([&] { return Visit::Find(c.opened) != nullptr; }, 15)) << c.visit;
        turn(2340, 1080);
        Varnholt::LuaManager::Instance().SafeDoString(c.open);
        // The phone starts sideways, so this covers a turn to upright and the turn back.
        for (auto [width, height] : {std::pair(1080, 2340), {2340, 1080}}) {
            turn(width, height);
            for (const char* name : c.corners) {
                SceneObject& corner = *Visit::Find(name);
                Vector2 size = corner.get<engine::Rectangle>() ? corner.get<engine::Rectangle>()->size() : Vector2(0);
                // The two factors give opposite corners: a size of 100 by 40 is checked at (-50,
                // -20) and (50, 20). An object without a rectangle has size zero, so just its
                // origin is checked.
                for (float side : {-0.5f, 0.5f}) {
                    Vector3 place = Camera::main()->worldToScreenPoint(corner.toWorld({size * side, 0}));
                    EXPECT_TRUE((Rect{0, 0, float(width), float(height)}.contains(Vector2(place))))
                        << name << " on " << width << 'x' << height;
                }
            }
        }
    }
}

TEST(Phone, HandButtonsLeaveTheButtonsOfPanelsFree) {
    struct {
        const char *visit, *panel;
    } cases[] = {{"clay_phone", "Brushes"}, {"regressions/phone_hides_a_task_without_an_end", "Panel"}};
    for (auto& c : cases) {
        PlayedVisit visit(c.visit);
        visit.frameLength = 1 / 30.0f;
        setScreenSize(1080, 2340); // the room is entered with an upright phone
        ASSERT_TRUE(visit.playUntil([&] { return Visit::Find("Phone(Clone)") != nullptr; }, 15)) << c.visit;
        for (auto [width, height] : {std::pair(1280, 720), {2160, 1080}, {2520, 1080}}) {
            setScreenSize(width, height);
            for (int i = 0; i < 5; ++i) visit.frame();
            for (SceneObject* button : Visit::Find(c.panel)->children()) {
                // Slightly less than half keeps the points inside the button: at a width of 100
                // they are 49 from the centre, so rounding at the edge can't decide the result.
                Vector2 half = button->get<engine::Rectangle>()->size() * 0.49f;
                for (Vector2 corner : {half, -half, Vector2(half.x, -half.y), Vector2(-half.x, half.y)}) {
                    Vector3 place = Camera::main()->worldToScreenPoint(button->toWorld({corner, 0}));
                    auto hits = Palmvane::MobileInputManager::GetUIElementsUnderPointer(Vector2(place));
                    // Being among the hits is not enough. The button has to come first, or a touch
                    // there would go to whatever covers it.
                    EXPECT_TRUE(!hits.empty() && hits[0] == button)
                        << button->name() << " on " << width << 'x' << height << ": "
                        << (hits.empty() ? "outside" : hits[0]->name());
                }
            }
        }
    }
}
