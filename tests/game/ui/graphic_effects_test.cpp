/*
 * Checks visual helpers for controls by moving a simulated pointer over them and reading the
 * colours, texts, scales and vertices that result. The tests with a Display also compare drawn
 * pixels, where the state of the objects alone would not prove the effect. A repeated theme is the
 * panel that closes under the pointer: its controls get no exit or release event, so they must
 * return to their resting look by themselves. Colours that fade need time to pass before a check,
 * others are read right after the move.
 */
#include "engine/graphics/gl/display.h"
#include "engine/scene/template.h"
#include "game/mechanisms/grab_rings.h"
#include "game/ui/button_helpers.h"
#include "game/ui/dynamic_text.h"
#include "game/ui/event_triggers.h"
#include "game/ui/graphic_interact_extend.h"
#include "game/ui/input_field_states.h"
#include "game/ui/rect_hole.h"
#include "game/ui/ui_move.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

TEST(RectHole, EachHoleOpensItsOwnOverlay) {
    PanelWorld world;
    Display display(world, {.width = 800, .height = 600});
    int clicks = 0;
    // The green button fills the whole screen behind the overlays, so green pixels and counted
    // clicks both show where an overlay is open.
    auto& button = world.addControl<Button>("button", {400, 300}, {800, 600});
    button.object().get<Image>()->setColor({0, 1, 0, 1});
    // Without this, hovering and pressing could tint the button and disturb the test for green.
    button.transition = Selectable::Transition::None;
    button.onClick.add([&] { ++clicks; });
    RectHole2D* holes[2];
    for (int i = 0; i < 2; ++i) { // each half of the screen is dark around its hole
        holes[i] = &world.add<RectHole2D>("hole", {200 + 400 * i, 300 - 100 * i}, {100, 100});
        // The overlay is placed relative to its hole. The second hole lies 100 lower, and the
        // offset of 100 * i cancels that, so both overlays cover the full height of the screen.
        auto& dark = world.add<Image>("dark", {0, 100 * i}, {400, 600}, &holes[i]->object());
        dark.setColor({0, 0, 0, 1});
        // Padding shrinks the opening by 10 on each side. The first hole spans x from 150 to 250
        // and opens from 160 to 240, so 165 is open and 155 is dark.
        holes[i]->setPadding(Vector4(10));
        holes[i]->setCornerRadius(20);
    }
    world.frames(2);
    auto green = [&](Vector2 at) { return display.picture()->pixel(int(at.x), int(at.y)).g > 0.5f; };
    struct {
        Vector2 at;
        bool isOpen;
    } points[] = {{{200, 300}, true},  {{600, 200}, true}, {{600, 300}, false},
                  {{400, 300}, false}, {{165, 300}, true}, {{155, 300}, false}};
    for (auto& point : points) {
        EXPECT_EQ(green(point.at), point.isOpen) << point.at.x << ", " << point.at.y;
        clicks = 0;
        world.click(point.at);
        // The flag converts to 1 or 0, the expected number of clicks: an opening lets the click
        // through to the button, the dark part stops it.
        EXPECT_EQ(clicks, point.isOpen) << point.at.x << ", " << point.at.y;
    }
    // The corner's circle has its centre at (180, 280) and a radius of 20. This point is about 25
    // away from it, so it is dark although it lies inside the square opening.
    EXPECT_FALSE(green({162, 262})) << "the hole's corner is round";
    holes[0]->setEnabled(false);
    world.frames(1);
    EXPECT_FALSE(green({200, 300}));
    EXPECT_TRUE(green({600, 200}));
    // The image gives up the hole's material when the hole is disabled, so it is drawn as a plain
    // image again.
    EXPECT_FALSE(holes[0]->object().inChildren<Image>()->material());
}

struct Effects : testing::Test {
    PanelWorld world;
};

TEST_F(Effects, AnInvisibleImageStillTakesThePointer) {
    auto& button = world.add<RaycastOnly>("button", {100, 100}, {80, 30}).object().add<Button>();
    int clicks = 0;
    button.onClick.add([&] { ++clicks; });
    world.frames(1);
    world.click({100, 100});
    EXPECT_EQ(clicks, 1);
    // It draws nothing at all, yet the click above reached the button through it.
    EXPECT_TRUE(button.object().get<RaycastOnly>()->meshes().empty());
}

TEST_F(Effects, AGraphicIsHighlightedUnderThePointer) {
    auto& image = world.add<Image>("image", {100, 100}, {80, 30});
    image.setColor({0.5f, 0.5f, 0.5f, 0.5f});
    SceneObject& tip = world.create("Tip", &world.canvas.object());
    tip.setActive(false);
    auto& light = image.object().add<GraphicInteractExtend>();
    light.highlightedMode = GraphicInteractExtend::HighlightedMode::Brightness;
    light.enterGameobj = tip;
    world.frames(1);
    world.moveMouse({100, 100});
    // Brightness mode raises every channel from 0.5 to 0.6, alpha included.
    EXPECT_EQ(image.color(), (Color{0.6f, 0.6f, 0.6f, 0.6f}));
    EXPECT_TRUE(tip.isActive());
    // Set while the highlight is showing, so leaving must restore this new colour and not the grey
    // from the start.
    light.SetNormalColor({1, 0, 0, 1});
    world.moveMouse({500, 500});
    EXPECT_EQ(image.color(), (Color{1, 0, 0, 1}));
    EXPECT_FALSE(tip.isActive());

    // A graphic with a selection mark takes the mark's colour and hides the mark.
    auto& chosen = world.add<Image>("chosen", {300, 100}, {80, 30});
    auto& mark = world.add<Image>("mark", {0, 0}, {10, 10}, &chosen.object());
    mark.setColor({0, 1, 0, 1});
    // The callback sets selectobj while the component is being added, so it is there when the
    // component first looks for it.
    chosen.object().add(classOf<GraphicInteractExtend>(),
                        [&](Component& c) { static_cast<GraphicInteractExtend&>(c).selectobj = mark.object(); });
    world.frames(1);
    world.moveMouse({300, 100});
    EXPECT_EQ(chosen.color(), mark.color());
    // The mark is hidden by a scale of zero and stays active, and leaving the graphic brings the
    // scale back to 1.
    EXPECT_EQ(mark.object().localScale(), Vector3(0));
    world.moveMouse({500, 500});
    EXPECT_EQ(chosen.color(), (Color{1, 1, 1, 1}));
    EXPECT_EQ(mark.object().localScale(), Vector3(1));
}

// An inactive object receives no event when the pointer leaves it.
TEST_F(Effects, APanelClosedUnderThePointerReopensWithoutHighlights) {
    auto& page = world.add<Image>("page", {400, 300}, {800, 600});
    // Positions are relative to the page's centre at (400, 300), so -200, 0 and 200 become 200,
    // 400 and 600 on the screen, at a height of 400.
    auto put = [&](float x) -> Image& { return world.add<Image>("part", {x, 100}, {80, 30}, &page.object()); };
    Image &button = put(-200), &field = put(0), &handle = put(200);
    // The tip hangs on the canvas and not on the page, so closing the page does not hide it: the
    // component has to do that.
    SceneObject& tip = world.create("Tip", &world.canvas.object());
    tip.setActive(false);
    button.setColor({0.5f, 0.5f, 0.5f, 1});
    auto& light = button.object().add<GraphicInteractExtend>();
    light.highlightedColor = {1, 0, 0, 1};
    light.enterGameobj = tip;
    auto& text = world.add<Label>("text", {0, 0}, {60, 20}, &field.object());
    auto& state = field.object().add<InputFieldSateControl>();
    state.inputField = field.object().add<InputField>();
    state.inputField->textComponent = text;
    // Starts in its resting colour, so that the colour noted before hovering is the one it must
    // return to.
    text.setColor(state.normalTextColor);
    handle.setColor({1, 1, 1, 0});
    handle.object().add<UIMove>().showbg = handle.object();
    world.frames(2);
    struct {
        Graphic& graphic;
        float x;
    } parts[] = {{button, 200}, {text, 400}, {handle, 600}};
    for (auto& part : parts) {
        Color before = part.graphic.color();
        world.moveMouse({part.x, 400});
        // Half a second lets a gradual change such as the handle's fade finish before the colours
        // are compared.
        world.run(0.5);
        EXPECT_NE(part.graphic.color(), before) << part.x;
        page.object().setActive(false);
        // The pointer moves off while the page is closed, so no exit event reaches the part and
        // nothing is under the pointer when the page opens again.
        world.moveMouse({790, 10});
        EXPECT_FALSE(tip.isActive());
        page.object().setActive(true);
        world.run(0.5);
        EXPECT_EQ(part.graphic.color(), before) << part.x;
    }
    world.moveMouse({600, 400});
    world.run(0.1); // it is still fading in
    // Disabling the component in the middle of the fade must still lead back to an alpha of 0, not
    // leave the handle half visible.
    handle.object().get<UIMove>()->setEnabled(false);
    world.run(0.5);
    EXPECT_EQ(handle.color().a, 0);
}

TEST_F(Effects, AMenuThatItsButtonClosesReopensWithoutItsPressAndSelection) {
    auto& menu = world.add<Image>("menu", {400, 300}, {800, 600});
    auto& button = world.addControl<Button>("button", {0, 0}, {80, 30}, &menu.object());
    auto& light = world.add<Image>("light", {0, 50}, {10, 10}, &menu.object());
    auto& colors = button.object().add<ButtonNormal>();
    colors.graphicList = {light};
    colors.selectColor = {1, 0, 0, 1};
    auto& other = world.create("other", &menu.object()).add<ButtonNormal>();
    // Both controls colour the same image. Hiding the one that is not selected must leave the
    // selected one's colour alone.
    other.graphicList = {light};
    button.object().add<ButtonShowState>();
    int releases = 0;
    button.object().add<Orvane::EventTrigger::PointerUpEvent>().OnAction = [&](PointerEvent*) { ++releases; };
    world.run(1);
    world.moveMouse({400, 300});
    world.pressMouse();
    other.object().setActive(false);
    EXPECT_EQ(light.color(), colors.selectColor) << "only the other control was hidden";
    menu.object().setActive(false);
    // The release happens while the menu is closed, so the button does not receive it. When the
    // menu opens again, the old press and the selection must both be forgotten.
    world.pressMouse(false);
    menu.object().setActive(true);
    world.frames(2);
    EXPECT_EQ(light.color(), colors.normalColor);
    for (Vector2 place : {Vector2(10, 10), {400, 300}, {10, 10}}) { // the pointer crosses the button without a press
        world.moveMouse(place);
        world.frames(2);
    }
    // A press remembered from before the closing would show up here as a release when the pointer
    // crosses the button.
    EXPECT_EQ(releases, 0);
    world.moveMouse({400, 300});
    // Here the menu closes before the press, so the new press is a valid one and must be reported
    // once, when the mouse is let go.
    menu.object().setActive(false), menu.object().setActive(true); // shows the menu anew under the pointer
    world.pressMouse();
    world.frames(2);
    EXPECT_EQ(releases, 0) << "the button is still held";
    world.pressMouse(false);
    EXPECT_EQ(releases, 1);
}

TEST_F(Effects, AColourPulsates) {
    auto& image = world.add<Image>("image", {100, 100}, {80, 30});
    image.object().add(classOf<GraphicInteractExtend>(),
                       [&](Component& c) { static_cast<GraphicInteractExtend&>(c).targetImage = image; });
    // Red falls from 1 to 0 in two seconds and climbs back in the next two, so samples at 2, 4 and
    // 6 s meet the turning points.
    for (float wanted : {0.0f, 1.0f, 0.0f}) {
        world.run(2);
        EXPECT_NEAR(image.color().r, wanted, 0.05f);
    }
}

TEST_F(Effects, LettersJumpOneAfterTheOther) {
    auto& label = world.add<Label>("label", {400, 300}, {400, 60});
    label.setText("abc");
    auto& text = label.object().add<dynamictext>();
    text.label = label;
    // Measures a letter's first vertex from its baseline, so the label's own position has no
    // influence.
    auto height = [&](int letter) {
        const auto& c = label.characters()[size_t(letter)];
        auto raised = label.meshes()[0].vertices[size_t(c.vertexIndex)].position.y;
        return raised - c.baseline;
    };
    float rest = height(2);
    world.frames(15); // 0.3 s
    // Each letter starts 0.1 s after the one before and rises by 40 in 0.5 s. After 0.3 s the
    // first is at 0.3 / 0.5 * 40 = 24 and the third, 0.2 s behind, at 8, which leaves a difference
    // of 16.
    EXPECT_NEAR(height(0) - height(2), 0.2f / 0.5f * 40, 1);
    EXPECT_NEAR(height(2) - rest, 0.1f / 0.5f * 40, 1);
    world.run(0.55);
    // 0.3 + 0.55 = 0.85 s have passed, so the timer has wrapped at 0.8 and stands near 0.05.
    EXPECT_LT(text.timer, 0.1f) << "starts again after 0.8 s";
    text.label = nullptr;
    world.frames(5);
    // Five frames without a label must give one message, not one per frame.
    EXPECT_EQ(world.logged("no label assigned"), 1u);
}

TEST_F(Effects, AnInputFieldShowsItsState) {
    auto field = [&](const char* name, float y) -> InputField& {
        auto& made = world.addControl<InputField>(name, {400, y}, {300, 40});
        auto& area = world.add<Rectangle>("Text Area", {0, 0}, {300, 40}, &made.object());
        auto& hint = world.add<Label>("Placeholder", {0, 0}, {300, 40}, &area.object());
        hint.setText("your name");
        made.placeholder = hint;
        made.textComponent = world.add<Label>("Text", {0, 0}, {300, 40}, &area.object());
        return made;
    };
    InputField &name = field("name", 500), &other = field("other", 400);
    name.object().add<HidePlaceholder>();
    auto& state = name.object().add<InputFieldSateControl>();
    state.inputField = name;
    auto& key = world.addControl<Selectable>("Q", {400, 200}, {40, 40});
    // Selecting a key below this object does not count as leaving the field, whereas selecting the
    // other field does.
    SceneObject& keyboard = world.create("Keyboard(Clone)", &world.canvas.object());
    key.object().setParent(&keyboard);
    world.frames(2);
    auto& hint = static_cast<Label&>(*name.placeholder);
    world.moveMouse({400, 500});
    EXPECT_EQ(name.textComponent->color(), state.highlightTextColor);
    world.moveMouse({10, 10});
    EXPECT_EQ(hint.color(), state.normalTextColor);
    world.click({400, 500});
    world.frames(1);
    EXPECT_EQ(hint.text(), "");
    EXPECT_EQ(name.textComponent->color(), state.selectedTextColor);
    // This takes the selection away from the field, as pressing a key would. The field keeps its
    // selected colour, but the hint returns because nothing has been typed.
    key.Select();
    world.moveMouse({10, 10});
    world.frames(1);
    EXPECT_EQ(name.textComponent->color(), state.selectedTextColor) << "the player types on the keyboard in the scene";
    EXPECT_EQ(hint.text(), "your name") << "the field is still empty";
    other.Select();
    world.frames(1);
    EXPECT_EQ(name.textComponent->color(), state.normalTextColor);

    world.click({400, 500});
    world.frames(1);
    // The field must drop its selected look on closing: the hint is back without a frame in
    // between, and after the pointer has left, the text has its normal colour.
    name.object().setActive(false); // the panel is closed while the field is selected
    name.object().setActive(true);
    EXPECT_EQ(hint.text(), "your name");
    world.moveMouse({10, 10});
    EXPECT_EQ(name.textComponent->color(), state.normalTextColor);
}

TEST(RingHelper, ShowsOnWhiteAndOnDarkItems) {
    content().addFolder(SOURCE_FOLDER "/content");
    PanelWorld world;
    Display display(world, {.width = 800, .height = 600});
    Camera& eye = world.create("MainCamera").add<Camera>();
    eye.object().setTag("MainCamera");
    eye.clearFlags = ClearFlags::Color;
    // At the ring's distance of 1 this narrow view is about 0.17 units high, so the ring is drawn
    // large enough to measure.
    eye.fieldOfView = 10;
    SceneObject& ring = content().load<Template>("resources/RingHelper")->instantiate(world);
    // Switched off so that its own logic does not change the ring during the measurement.
    ring.get<Hestan::RingHelper>()->setEnabled(false);
    ring.setPosition({0, 0, 1});
    ring.setLocalScale(Vector3(0.2f));
    for (float brightness : {1.0f, 0.0f}) {
        eye.background = {brightness, brightness, brightness, 1};
        world.frames(2);
        Keep<Texture> picture = display.picture();
        // The corner pixel gives the background, and the loop finds the strongest difference from
        // it in the middle of the picture. A purely white ring would differ by 0 on white and a
        // black one by 0 on black, so the ring needs contrast with both.
        float item = picture->pixel(10, 10).g, most = 0;
        for (int y = 200; y < 400; ++y)
            for (int x = 300; x < 500; ++x) most = std::max(most, std::abs(picture->pixel(x, y).g - item));
        EXPECT_GT(most, 0.2f) << item;
    }
}
