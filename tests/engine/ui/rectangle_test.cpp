#include "tests/engine/ui/panel_world.h"

using namespace engine;

class SizeListener : public Component {
public:
    int changes = 0;
    void onSizeChange() override { ++changes; }
};
DESCRIBE(SizeListener, Component) {}

struct RectangleTest : testing::Test {
    TestWorld world;
    Rectangle& board = world.create("Board").add<Rectangle>();
    Rectangle& note = world.create("Note", &board.object()).add<Rectangle>();
    RectangleTest() { board.setSizeDelta({200, 100}); }
    void expectPlace(Vector2 low, Vector2 high, const char* what) {
        auto corners = note.worldCorners();
        EXPECT_LT(distance(Vector2(corners[0]), low), 1e-3f) << what << ": " << corners[0].x << ", " << corners[0].y;
        EXPECT_LT(distance(Vector2(corners[2]), high), 1e-3f) << what << ": " << corners[2].x << ", " << corners[2].y;
    }
};

TEST_F(RectangleTest, FollowsItsAnchors) {
    struct {
        const char* what;
        Vector2 anchorMin, anchorMax, pivot, size, position, low, high, lowInWider,
            highInWider; // the last two are for a board that is 400 wide instead of 200
    } cases[] = {
        {"in the middle", {.5f, .5f}, {.5f, .5f}, {.5f, .5f}, {20, 10}, {0, 0}, {-10, -5}, {10, 5}, {-10, -5}, {10, 5}},
        {"upper right corner", {1, 1}, {1, 1}, {1, 1}, {20, 10}, {-5, -5}, {75, 35}, {95, 45}, {175, 35}, {195, 45}},
        {"fills all but a border",
         {0, 0},
         {1, 1},
         {.5f, .5f},
         {-20, -10},
         {0, 0},
         {-90, -45},
         {90, 45},
         {-190, -45},
         {190, 45}},
        {"a bar along the top", {0, 1}, {1, 1}, {0, 1}, {0, 10}, {0, 0}, {-100, 40}, {100, 50}, {-200, 40}, {200, 50}},
    };
    for (auto& c : cases) {
        board.setSizeDelta({200, 100});
        note.setAnchors(c.anchorMin, c.anchorMax);
        note.setPivot(c.pivot);
        note.setSizeDelta(c.size);
        note.setAnchoredPosition(c.position);
        expectPlace(c.low, c.high, c.what);
        board.setSizeDelta({400, 100});
        expectPlace(c.lowInWider, c.highInWider, c.what);
        EXPECT_EQ(note.anchoredPosition(), c.position) << c.what;
    }
}

TEST_F(RectangleTest, FollowsMovesOfItsObject) {
    note.setAnchors({0, 0}, {0, 0});
    note.setAnchoredPosition({10, 10});
    note.object().setLocalPosition({0, 0, 3});
    EXPECT_EQ(note.anchoredPosition(), Vector2(100, 50));
    EXPECT_EQ(note.anchoredPosition3D().z, 3);
    board.setSizeDelta({400, 100}); // the note keeps its distance from the board's corner
    EXPECT_EQ(note.anchoredPosition(), Vector2(100, 50));
    EXPECT_EQ(note.object().localPosition(), Vector3(-100, 0, 3));
    note.setInset(1, true, 5, 20);
    EXPECT_EQ(note.offsetMax().y, -5);

    auto& other = world.create("Other").add<Rectangle>();
    other.object().setPosition({1000, 0, 0});
    note.object().setParent(&other.object()); // the note keeps its world position
    EXPECT_LT(std::abs(note.object().position().x + 100), 1e-3f);
}

TEST_F(RectangleTest, FlipsToTheMirrorImageOfItsPlace) {
    note.setAnchors({0.1f, 0}, {0.3f, 0.5f});
    note.setPivot({0.2f, 0.7f});
    note.setSizeDelta({10, 6});
    note.setAnchoredPosition({8, 3});
    note.setSize(0, 70); // whatever the anchors span
    EXPECT_NEAR(note.size().x, 70, 1e-4f);
    auto before = note.worldCorners();
    note.flipAlong(0, false, false);
    expectPlace({-before[2].x, before[0].y}, {-before[0].x, before[2].y}, "left and right");
    note.flipAlong(1, false, false);
    expectPlace({-before[2].x, -before[2].y}, {-before[0].x, -before[0].y}, "top and bottom");
    note.setInset(1, true, 5, 20), note.setInset(0, false, 30, 40); // from the upper left corner
    expectPlace({-70, 25}, {-30, 45}, "inset");
}

TEST_F(RectangleTest, ScreenPanelsMayHaveAParentThatIsScaledToZero) {
    SceneObject& root = world.create("UIRoot");
    auto& panel = world.create("Panel", &root).add<Canvas>();
    panel.renderMode = CanvasMode::Overlay;
    for (float scale : {1.0f, 0.0f, 2.0f}) {
        root.setLocalScale(Vector3(scale));
        world.frames(2);
        EXPECT_NEAR(panel.object().worldScale().x, scale > 0 ? 1 : 0, 1e-3f);
    }
    EXPECT_TRUE(world.lines.empty());
}

TEST_F(RectangleTest, ReportsOnlyRealChangesOfSize) {
    auto& listener = note.object().add<SizeListener>();
    note.fillParent();
    int before = listener.changes;
    board.object().setPosition({5, 5, 5});
    board.setSizeDelta({200, 100});
    EXPECT_EQ(listener.changes, before);
    board.setSizeDelta({300, 100});
    EXPECT_EQ(listener.changes, before + 1);
    EXPECT_EQ(note.size(), Vector2(300, 100));
}

TEST_F(RectangleTest, ContentAndCopiesKeepTheirPositions) {
    auto made = Template::parse(
        R"({"name": "Menu", "position": [7, 8, 9], "components": [{"type": "engine.Rectangle", "sizeDelta": [100, 60]}],
        "children": [{"name": "Close", "components": [{"type": "engine.Rectangle", "anchorMin": [1, 1], "anchorMax": [1, 1],
                      "anchoredPosition": [-10, -10], "sizeDelta": [20, 20]}]},
                     {"name": "Placed", "position": [3, 4, 0], "components": [{"type": "engine.Rectangle", "anchorMin": [0, 0], "anchorMax": [0, 0]}]}]})",
        "menu");
    SceneObject& menu = made->instantiate(world);
    SceneObject& copy = Template::of(menu)->instantiate(world);
    for (SceneObject* one : {&menu, &copy}) {
        EXPECT_EQ(one->localPosition(), Vector3(7, 8, 9));
        EXPECT_EQ(one->child("Close")->localPosition(), Vector3(40, 20, 0));
        EXPECT_EQ(one->child("Placed")->localPosition(), Vector3(3, 4, 0));
        EXPECT_EQ(one->child("Placed")->get<Rectangle>()->anchoredPosition(), Vector2(53, 34));
    }
}
