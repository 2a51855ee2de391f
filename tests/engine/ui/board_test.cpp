#include "engine/graphics/gl/display.h"
#include "engine/script/vm.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

// The sample board stands one metre in front of the player.
struct BoardTest : testing::Test {
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    PanelWorld world;
    Camera& eye = world.create("MainCamera").add<Camera>();
    SceneObject& board = content().load<Template>("ui/sample_board")->instantiate(world);
    BoardTest() {
        eye.object().setTag("MainCamera");
        board.setPosition({0, 0, 1});
        world.frames(2);
    }
    template <class T> T& part(const char* path) { return *board.child(path)->get<T>(); }
    Vector3 placeOf(const char* path, Vector2 fraction = Vector2(0.5f)) {
        Rect r = part<Rectangle>(path).rect();
        return board.child(path)->toWorld({r.x + r.width * fraction.x, r.y + r.height * fraction.y, 0});
    }
};

namespace {
// A pointing device that is pressed, moved and released.
struct Pointing {
    virtual ~Pointing() = default;
    virtual void down(Vector3 at) = 0;
    virtual void move(Vector3 to) = 0;
    virtual void up() = 0;
};
struct ByMouse : Pointing {
    ByMouse(PanelWorld& world, Camera& eye) : world(world), eye(eye) {}
    void down(Vector3 at) override { move(at), world.pressMouse(); }
    void move(Vector3 to) override { world.moveMouse(screenPoint(to, &eye)); }
    void up() override { world.pressMouse(false); }
    PanelWorld& world;
    Camera& eye;
};
struct ByFinger : Pointing {
    ByFinger(PanelWorld& world, Camera& eye) : world(world), eye(eye) {}
    void down(Vector3 to) override { world.touch(7, TouchPhase::Began, at = screenPoint(to, &eye)); }
    void move(Vector3 to) override { world.touch(7, TouchPhase::Moved, at = screenPoint(to, &eye)); }
    void up() override { world.touch(7, TouchPhase::Ended, at), world.frames(2); }
    PanelWorld& world;
    Camera& eye;
    Vector2 at{0};
};
// A ray from a hand: its position on the screen is constant, and its camera turns. The click precedes the release.
struct ByHand : Pointing {
    ByHand(PanelWorld& world, SceneObject& board) : world(world), caster(world.create("Caster").add<Camera>()) {
        board.get<Canvas>()->worldCamera = caster;
        caster.fieldOfView = 5;
        caster.nearClip = 0.01f;
        caster.object().setPosition({0.2f, -0.3f, 0});
        caster.setEnabled(false);
        Rect r = caster.pixelRect();
        data->position = {r.width / 2, r.height / 2};
    }
    SceneObject* aim(Vector3 to) {
        caster.object().lookAt(to);
        EventSystem::require().RaycastAll(*data, hits);
        const PointerHit* hit = InputModule::firstHit(hits);
        data->pointerCurrentRaycast = data->pointerPressRaycast = hit ? *hit : PointerHit{};
        InputModule::handlePointerExitAndEnter(*data, data->pointerCurrentRaycast.gameObject);
        return data->pointerCurrentRaycast.gameObject;
    }
    void down(Vector3 at) override {
        data->pointerPress = handlerAbove<PointerClickHandler>(aim(at));
        sendUpwards<PointerDownHandler>(data->pointerCurrentRaycast.gameObject, *data);
        world.frames(1);
    }
    void move(Vector3 to) override {
        SceneObject* over = aim(to);
        if (!data->pointerDrag) send<BeginDragHandler>(data->pointerDrag = handlerAbove<DragHandler>(over), *data);
        send<DragHandler>(data->pointerDrag, *data);
        world.frames(1);
    }
    void up() override {
        if (!data->pointerDrag) send<PointerClickHandler>(data->pointerPress, *data);
        send<PointerUpHandler>(data->pointerPress, *data);
        send<EndDragHandler>(data->pointerDrag, *data);
        data->pointerPress = data->pointerDrag = nullptr;
        world.frames(1);
    }
    PanelWorld& world;
    Camera& caster;
    Keep<PointerEvent> data = make<PointerEvent>();
    std::vector<PointerHit> hits;
};
}

TEST_F(BoardTest, ControlsWorkWithMouseFingerAndHand) {
    int measured = 0, rows = 0;
    part<Button>("Button").onClick.add([&] { ++measured; });
    for (auto* row : part<ScrollView>("List").content->object().allInChildren<Button>())
        row->onClick.add([&] { ++rows; });
    auto& slider = part<Slider>("Slider");
    auto& list = part<ScrollView>("List");
    for (const char* device : {"mouse", "finger", "hand", "mouse after a hand"}) {
        std::unique_ptr<Pointing> pointer;
        if (*device == 'm') pointer = std::make_unique<ByMouse>(world, eye);
        else if (*device == 'f') pointer = std::make_unique<ByFinger>(world, eye);
        else pointer = std::make_unique<ByHand>(world, board);
        measured = rows = 0;
        auto tap = [&](const char* path) { pointer->down(placeOf(path)), pointer->up(); };

        tap("Button");
        EXPECT_EQ(measured, 1) << device;
        tap("Wards/Dentist");
        EXPECT_TRUE(part<Toggle>("Wards/Dentist").isOn()) << device;
        EXPECT_FALSE(part<Toggle>("Wards/Surgery").isOn()) << device;
        tap("Wards/Surgery");

        slider.setValue(40);
        pointer->down(placeOf("Slider/Area/Handle"));
        EXPECT_NEAR(slider.value(), 40, 0.01f) << device;
        pointer->move(placeOf("Slider/Area", {0.5f, 0.5f}));
        pointer->move(placeOf("Slider/Area", {0.75f, 0.9f}));
        pointer->up();
        EXPECT_NEAR(slider.value(), 75, 0.5f) << device;

        tap("List/View/Content/Row 1");
        EXPECT_EQ(rows, 1) << device;
        pointer->down(placeOf("List/View", {0.5f, 0.2f}));
        for (float y = 0.25f; y < 0.71f; y += 0.05f) pointer->move(placeOf("List/View", {0.5f, y}));
        EXPECT_GT(list.content->anchoredPosition().y, 100) << device;
        pointer->up();
        EXPECT_EQ(rows, 1) << device << ": scrolling must not click a row";
        world.run(4);
        list.setVerticalNormalizedPosition(1);
        world.frames(1);

        tap("Name");
        EXPECT_TRUE(part<InputField>("Name").isFocused()) << device;
        tap("Ward");
        EXPECT_TRUE(part<Dropdown>("Ward").IsExpanded()) << device;
        part<Dropdown>("Ward").Hide();
        world.frames(2);
    }
}

TEST_F(BoardTest, ScriptsCanUseTheControls) {
    Vm vm;
    vm.setGlobal("board", Value(board));
    EXPECT_TRUE(vm.run(R"(
        local heard = {}
        local slider = board:Find("Slider"):GetComponent("engine.Slider")
        slider.onValueChanged:add(function(value) heard[#heard + 1] = value end)
        slider.value = 80
        slider:SetValueWithoutNotify(10)
        board:Find("Button"):GetComponent(engine.Button).onClick:add(function() heard[#heard + 1] = "measured" end)
        board:Find("Button"):GetComponent("engine.Button"):Press()
        local title = board:Find("Title"):GetComponent("engine.Label")
        title.text = "<b>安</b>"
        title.alignment = engine.Alignment.UpperRight
        board:Find("Background"):GetComponent("engine.Image").color = engine.Color(1, 0, 0, 1)
        return #heard == 2 and heard[1] == 80 and heard[2] == "measured" and title.characterCount == 1
    )")
                    .flag());
}

TEST_F(BoardTest, SettingATextToNilIsLogged) {
    Vm vm;
    vm.setGlobal("title", Value(board.child("Title")->get<Label>()));
    vm.run("local best = {score = 1}\ntitle.text = best.socre", "rooms/fair");
    EXPECT_EQ(world.logged("rooms/fair:2: a label's text becomes nil"), 1u);
    vm.run("title.text = '' title.text = 5", "rooms/fair");
    EXPECT_EQ(world.logged("a label's text"), 1u);
}

TEST_F(BoardTest, TextIsReadable) {
    Display display(world, {.width = 800, .height = 600});
    eye.clearFlags = ClearFlags::Color;
    eye.background = {0, 0, 0, 1};
    eye.data.postProcessing = false;
    eye.fieldOfView = 40;
    world.frames(2);
    Keep<Texture> picture = display.picture();
    auto seen = [&](Vector3 at) {
        Vector2 pixel = screenPoint(at, &eye);
        return picture->pixel(int(pixel.x), int(pixel.y));
    };
    // Each letter must have pixels that differ clearly from the background.
    for (const char* path : {"Title", "Notes", "Hint", "Button/Text", "List/View/Content/Row 1/Text"}) {
        auto& label = part<Label>(path);
        Color paper = seen(label.object().toWorld({label.lines()[0].left - 3, label.lines()[0].baseline, 0}));
        int unread = 0, letters = 0;
        for (auto& c : label.characters()) {
            if (!c.isVisible) continue;
            ++letters;
            float most = 0;
            for (float y = 0; y <= 1; y += 0.05f)
                for (float x = 0; x <= 1; x += 0.1f) {
                    Color p = seen(label.object().toWorld({lerp(c.left, c.right, x), lerp(c.bottom, c.top, y), 0}));
                    most = std::max(most, std::abs(p.r - paper.r) + std::abs(p.g - paper.g) + std::abs(p.b - paper.b));
                }
            unread += most < 0.4f;
        }
        EXPECT_GT(letters, 3) << path;
        EXPECT_EQ(unread, 0) << path << ", of " << letters;
    }
    EXPECT_LT(display.counts().calls, 15);
}

TEST(Text, SmallDarkLettersAreNotMuchFainterThanLightOnes) {
    const Color black{0, 0, 0, 1}, white{1, 1, 1, 1};
    content().addFolder(SOURCE_FOLDER "/content");
    for (CanvasMode mode : {CanvasMode::Overlay, CanvasMode::Camera}) {
        PanelWorld world;
        Camera& eye = world.create("MainCamera").add<Camera>();
        eye.object().setTag("MainCamera");
        Display display(world, {.width = 800, .height = 600});
        world.canvas.worldCamera = eye;
        world.canvas.renderMode = mode;
        float ink[2] = {}; // mean difference from the panel's colour
        for (int isLight : {0, 1}) {
            Vector2 place(200 + 400 * isLight, 300);
            auto& panel = world.add<Image>("panel", place, {400, 600});
            panel.setColor(isLight ? black : white);
            auto& label = world.add<Label>("label", {0, 0}, {300, 40}, &panel.object());
            label.setText("Reputation");
            label.setFontSize(11);
            label.setColor(isLight ? white : black);
            label.setAlignment(Alignment::MiddleCenter);
        }
        world.frames(2);
        Keep<Texture> picture = display.picture();
        for (int isLight : {0, 1})
            for (int y = 280; y < 320; ++y)
                for (int x = 400 * isLight + 100; x < 400 * isLight + 300; ++x)
                    ink[isLight] += std::abs(picture->pixel(x, y).g - picture->pixel(x, 200).g) / 8000;
        EXPECT_GT(ink[0], 0.6f * ink[1]);
        EXPECT_LT(ink[0], 1.2f * ink[1]);
    }
}
