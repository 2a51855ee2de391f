/*
 * Projects three stickers onto the same spot of a box and checks the order in which they are
 * drawn, how water fades one away and how the others close the gap. The helpers share one order,
 * and each sticker shows its place in it as a render queue of 2000 plus its index.
 */
#include "game/render/decal_projector_helper.h"
#include "tests/support/studio.h"

using namespace engine;

TEST_F(Studio, LaterStickersCoverEarlierOnesAndFillTheirGaps) {
    put(Mesh::box(Vector3(1)), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0, 0, 0});
    std::vector<Ref<DecalProjectorHelper>> stickers;
    for (Color color : {Color{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}}) {
        SceneObject& sticker = world.create("Sticker");
        auto& projector = sticker.add<DecalProjector>();
        projector.material = Material::of("Decal");
        projector.pivot = Vector3(0);
        projector.material->setColor("_BaseColor", color);
        auto& helper = sticker.add<DecalProjectorHelper>();
        helper.fadeMode = FadeMode::Linear, helper.fadeDelta = 0.1f, helper.destroyOnFadeout = true;
        // The front face of the box is at z = -0.5, so it lies 0.1 past this start and within the
        // depth of 0.3.
        helper.ProjectDecal({0, 0, -0.6f}, forward, up, {0.6f, 0.6f}, 0.3f);
        stickers.push_back(helper);
        world.frames(1);
    }
    auto queue = [&](int i) { return stickers[size_t(i)]->projector->material->renderQueue(); };
    EXPECT_EQ(DecalProjectorHelper::AllDecalCount(), 3);
    EXPECT_EQ(queue(0), 2000);
    EXPECT_EQ(queue(2), 2002);
    render();
    EXPECT_GT(colorAt({0, 0, -0.5f}).b, colorAt({0, 0, -0.5f}).r + 0.2f);

    for (int i = 0; i < 3; ++i) {
        stickers[0]->onHitByWaterGun();
        world.frames(1);
    }
    EXPECT_NEAR(stickers[0]->projector->fadeFactor, 0.4f, 1e-4f);
    world.frames(3); // the water no longer hits the sticker
    EXPECT_NEAR(stickers[0]->projector->fadeFactor, 0.4f, 1e-4f);
    // The loop tests the reference because the sticker is destroyed once it has faded out, which
    // may take fewer than three hits.
    for (int i = 0; i < 3 && stickers[0]; ++i) {
        stickers[0]->onHitByWaterGun();
        world.frames(1);
    }
    EXPECT_FALSE(stickers[0]);
    // The later stickers each move down by one: 2001 becomes 2000, and 2002 becomes 2001.
    EXPECT_EQ(queue(1), 2000);
    EXPECT_EQ(queue(2), 2001);
    EXPECT_EQ(stickers[2]->projector->material->getFloat("_DrawOrder"), 2001);
    EXPECT_EQ(stickers[2]->Priority(), 1);

    // Each call removes another mark, also within one frame.
    DecalProjectorHelper::RemoveFirstDecal();
    DecalProjectorHelper::RemoveFirstDecal();
    DecalProjectorHelper::RemoveFirstDecal();
    EXPECT_EQ(DecalProjectorHelper::AllDecalCount(), 0);
    world.frames(1); // they are destroyed at the end of the frame
    render();
    EXPECT_NEAR(colorAt({0, 0, -0.5f}).b, colorAt({0, 0, -0.5f}).r, 0.05f);
}
