/*
 * Renders a masked panel and reads single pixels back to see what the mask lets through. The
 * fixture puts a picture larger than the screen inside a window of 200 by 100, whose edges then
 * decide where white appears. The drawing tests change settings, call render() to run a frame and
 * keep its picture, then ask shows(), which reads that kept picture and so needs a new render()
 * after each change. The last test measures the panel's corners instead.
 */
#include "engine/graphics/gl/display.h"
#include "engine/ui/screen_density.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

// Draws a white picture behind a mask and checks what remains visible.
struct MaskTest : testing::Test {
    bool hasContent = (content().addFolder(SOURCE_FOLDER "/content"), true);
    PanelWorld world;
    Display display{world, {.width = 800, .height = 600}};
    Image& window = world.add<Image>("window", {400, 300}, {200, 100});
    Image& picture = world.add<Image>("picture", {0, 0}, {1000, 1000}, &window.object());

    // Green tells white, which has 1, from the red window, which has 0.
    bool shows(Vector2 at) { return drawn->pixel(int(at.x), int(at.y)).g > 0.5f; }
    void render() {
        world.frames(1);
        drawn = display.picture();
    }
    Keep<Texture> drawn;
};

TEST_F(MaskTest, CutsToItsShapeAtAnyAngle) {
    auto& mask = window.object().add<Mask>();
    mask.showMaskGraphic = false;
    window.setColor({1, 0, 0, 1});
    render();
    EXPECT_TRUE(shows({305, 300}) && shows({495, 345}));
    EXPECT_FALSE(shows({295, 300}) || shows({400, 355}));

    window.object().setEulerAngles({0, 0, 90});
    render();
    EXPECT_TRUE(shows({400, 390}) && shows({400, 210}));
    EXPECT_FALSE(shows({460, 300}) || shows({340, 300}));
    // The long side now points to the upper right. (465, 365) is 92 from the centre along it,
    // within the half length of 100; (465, 235) is 92 along the short side, beyond its half of 50.
    window.object().setEulerAngles({0, 0, 45});
    render();
    EXPECT_TRUE(shows({465, 365}));
    EXPECT_FALSE(shows({465, 235}));
    // An invisible mask receives pointer events, too, for example between the rows of a list.
    picture.raycastTarget = false;
    auto takes = [&](Vector2 at) {
        auto data = make<PointerEvent>();
        data->position = at;
        std::vector<PointerHit> hits;
        EventSystem::require().RaycastAll(*data, hits);
        const PointerHit* hit = InputModule::firstHit(hits);
        return hit && hit->gameObject == &window.object();
    };
    EXPECT_TRUE(takes({465, 365}));
    EXPECT_FALSE(takes({465, 235}));

    // A picture whose round corners keep their size when its middle is stretched.
    auto round = make<Texture>(32, 32);
    for (int y = 0; y < 32; ++y)
        for (int x = 0; x < 32; ++x) {
            // Distance beyond the centre, per axis. Texel (0, 0) gives (15, 15), length 21.2, so
            // it is clear; (0, 15) gives (15, 0), so it is opaque.
            Vector2 beyond =
                glm::max(glm::abs(Vector2(float(x) - 15.5f, float(y) - 15.5f)) - Vector2(0.5f), Vector2(0));
            round->setPixel(x, y, {1, 1, 1, length(beyond) < 15.5f ? 1.0f : 0.0f});
        }
    auto sprite = Sprite::of(*round);
    sprite->border = Vector4(16);
    window.object().setEulerAngles({0, 0, 0});
    window.setSprite(sprite);
    window.setType(Image::Type::Sliced);
    render();
    EXPECT_FALSE(shows({302, 348}) || shows({498, 252}));
    // (320, 348) is past the 16 pixel corner, so it shows. If the whole sprite were stretched, it
    // would fall into a clear corner.
    EXPECT_TRUE(shows({312, 338}) && shows({302, 300}) && shows({320, 348}));
    window.setSprite(nullptr);
    render();
    EXPECT_TRUE(shows({302, 348}) && shows({498, 252}));
}

TEST_F(MaskTest, ScriptsCanChangeSettingsAtAnyTime) {
    auto& mask = window.object().add<Mask>();
    picture.rectangle().setSizeDelta({100, 1000});
    auto& cover = world.add<Image>("cover", {400, 300}, {20, 20});
    cover.setColor({0, 0, 0, 1});
    render();
    // The picture now spans x from 350 to 450, so white at 310 comes from the mask's own graphic.
    EXPECT_TRUE(shows({310, 300}));
    EXPECT_FALSE(shows({400, 400}) || shows({400, 300}));
    mask.showMaskGraphic = false;
    picture.maskable = false;
    render();
    EXPECT_FALSE(shows({310, 300}));
    EXPECT_TRUE(shows({400, 400}));
    auto& own = window.object().add<Canvas>();
    own.sortingOrder = 1;
    // The order of 1 counts only while overrideSorting is on; otherwise the black cover, a later
    // sibling, stays on top.
    for (bool isInFront : {false, true, false}) {
        own.overrideSorting = isInFront;
        render();
        EXPECT_EQ(shows({400, 300}), isInFront);
        EXPECT_TRUE(shows({400, 400}));
    }
}

TEST_F(MaskTest, PanelsKeepTheirPhysicalSizeOnEveryScreen) {
    world.canvas.object().add<CanvasScaler>().uiScaleMode = CanvasScaler::Mode::ConstantPhysicalSize;
    for (float density : {96.0f, 288.0f}) {
        screenDensity() = density;
        world.frames(1);
        auto corners = window.rectangle().worldCorners();
        // 200 units are 200 / 72 = 2.78 inches: 267 pixels at a density of 96, 800 at 288.
        EXPECT_NEAR((corners[2].x - corners[0].x) / density, 200 / 72.0f, 1e-3f) << "inches";
    }
}
