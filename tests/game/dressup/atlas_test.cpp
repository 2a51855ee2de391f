/*
 * Draws dressed avatars and camera pictures, then reads pixels back to check where textures end up
 * and whether their colours survive. The usual path is to paint textures from a function of x and
 * y, make items of them, let an avatar wear and combine them, and sample the resulting atlas
 * inside the region of an item's fragment. What is read back is a copy, so it must be fetched
 * again after another combine. One test compares whole pictures and draw calls instead, and the
 * last one follows a target through two other cameras.
 */
#include "fitting_room.h"
#include "tests/support/studio.h"

#include "game/dressup/preview_cameras.h"

using namespace fitting;

namespace {
struct Atlas : Studio {
    Atlas() : Studio(240, 180) {}
    Keep<DressRendererAsset> body = rendererNamed("body");
    // Needs a combined avatar, since it takes the texture from the property block of its first
    // renderer. If the property holds no render texture it throws, so that no test goes on to
    // compare an empty picture. The copy starts with one pixel and gets its real size when it is
    // read.
    Keep<Texture> atlasOf(Avatar& avatar, const char* property = "_BaseMap") {
        auto copy = make<Texture>(1, 1, PixelFormat::RGBA8, false);
        auto* drawn = dynamic_cast<RenderTexture*>(avatar.data->GetRenderer(0, 0)->block(0).getTexture(property));
        if (!drawn || !Drawing::current().read(drawn, *copy)) throw Error("there is no atlas");
        return copy;
    }
    // Ignores alpha, which has to be checked separately. The tolerance of 0.02 is about five steps
    // of 1/255.
    static bool isNear(const Color& a, const Color& b, float tolerance = 0.02f) {
        return std::abs(a.r - b.r) < tolerance && std::abs(a.g - b.g) < tolerance && std::abs(a.b - b.b) < tolerance;
    }
};
}

TEST_F(Atlas, LayersHaveTheirPositionRotationAndColour) {
    auto cloth = definition("cloth");
    // Each quarter has a different colour, so a picture that is mirrored or turned gives a wrong
    // colour in at least one corner.
    auto corners = painted(64, [](float x, float y) {
        return Color{x > 0.5f ? 0.8f : 0.2f, y > 0.5f ? 0.8f : 0.2f, 0.4f, 1};
    });
    // Opaque in its upper half.
    auto bar = painted(16, [](float, float y) { return Color{1, 1, 1, y > 0.5f ? 1.0f : 0.0f}; });
    auto box = Mesh::box(Vector3(0.3f));
    auto shirt = dressItem("Shirt", *box, SlotType::Top, *cloth, corners, *body);
    auto plain = dressItem("Trousers", *box, SlotType::Bottom, *cloth, corners, *body);
    plain->overlayList[0]->SetColor(0, {1, 0.5f, 1, 1});
    auto stripe = make<OverlayData>(layer(*cloth, bar, {0.25f, 0.25f, 0.5f, 0.5f}).get());
    stripe->SetColor(0, {1, 0, 0, 1});
    // The layer covers 0.25 to 0.75 of the shirt in both directions. Turned by 180 degrees, its
    // opaque half lies at y 0.25 to 0.5, so the sample at 0.35 is red and the one at 0.65 shows
    // the shirt.
    stripe->instanceTransformed = true, stripe->Rotation = 180;
    shirt->overlayList.push_back(stripe);
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {shirt});
    avatar.wear(SlotType::Bottom, {plain});
    avatar.combine();

    auto atlas = atlasOf(avatar);
    // Asks for the fragments at each use, because combining again may replace them.
    auto fragments = [&] { return avatar.data->GetGeneratedMaterials(0)->materials.at(0)->materialFragments; };
    ASSERT_EQ(fragments().size(), 2u);
    auto at = [&](size_t fragment, float x, float y) {
        // Regions are in pixels of the atlas, whose side the avatar sets to 1024. The middle of a
        // fragment that starts at 256 and is 512 wide is sampled at (256 + 0.5 * 512) / 1024 =
        // 0.5.
        Rect r = fragments()[fragment]->atlasRegion;
        return atlas->sample({(r.x + x * r.width) / 1024, (r.y + y * r.height) / 1024});
    };
    // The order of the two fragments isn't fixed, so the shirt is found by its asset and the
    // trousers are the other one, 1 - first. The index is kept for the later combines, which wear
    // the same two items.
    size_t first = fragments()[0]->dressDataAsset == shirt->asset ? 0 : 1;
    EXPECT_TRUE(isNear(at(first, 0.1f, 0.1f), {0.2f, 0.2f, 0.4f, 1})) << "lower left";
    EXPECT_TRUE(isNear(at(first, 0.9f, 0.1f), {0.8f, 0.2f, 0.4f, 1})) << "lower right";
    EXPECT_TRUE(isNear(at(first, 0.1f, 0.9f), {0.2f, 0.8f, 0.4f, 1})) << "upper left";
    EXPECT_TRUE(isNear(at(first, 0.4f, 0.35f), {1, 0, 0, 1})) << "the layer's opaque half, rotated to the bottom";
    EXPECT_TRUE(isNear(at(first, 0.4f, 0.65f), {0.2f, 0.8f, 0.4f, 1})) << "the layer's transparent half";
    // The tint is multiplied in linear space: green 0.8 and its tint 0.5 are converted, multiplied
    // and converted back. Red and blue have a tint of 1 and stay as painted.
    Color tinted = toGamma({toLinear({0.8f, 0, 0, 1}).r, toLinear({0, 0.8f, 0, 1}).g * toLinear({0, 0.5f, 0, 1}).g,
                            toLinear({0, 0, 0.4f, 1}).b, 1});
    EXPECT_TRUE(isNear(at(1 - first, 0.9f, 0.9f), tinted)) << "the other item has its own colour";

    shirt->overlayList.pop_back();
    avatar.combine();
    atlas = atlasOf(avatar);
    EXPECT_TRUE(isNear(at(first, 0.4f, 0.35f), {0.2f, 0.2f, 0.4f, 1})) << "the removed layer is still there";

    // The shirt's texture has 64 pixels, so 16 and 32 mean 0.25 and 0.5, the same place as before.
    // The samples are relative to the fragment and therefore hold for any size that overlayScale
    // gives it.
    stripe->asset->rect = {16, 16, 32, 32};
    shirt->overlayList.push_back(stripe);
    shirt->overlayScale = 0.5f;
    avatar.combine();
    atlas = atlasOf(avatar);
    EXPECT_TRUE(isNear(at(first, 0.4f, 0.35f), {1, 0, 0, 1})) << "given in pixels of the texture";
    EXPECT_TRUE(isNear(at(first, 0.9f, 0.9f), {0.8f, 0.8f, 0.4f, 1})) << "outside of the layer";
}

TEST_F(Atlas, ACutoutLayerMakesAHole) {
    auto cloth = definition("cloth");
    // A circle with a radius of 0.4 in a layer half as wide as the shirt makes a hole with a
    // radius of 0.2 around the middle. The sample at x = 0.1 is outside of the layer.
    auto hole = layer(*cloth,
                      painted(16,
                              [](float x, float y) {
                                  return Color{1, 1, 1, std::hypot(x - 0.5f, y - 0.5f) < 0.4f ? 1.0f : 0.0f};
                              }),
                      {0.25f, 0.25f, 0.5f, 0.5f});
    hole->overlayType = OverlayDataAsset::OverlayType::Cutout;
    auto shirt = dressItem("Shirt", *Mesh::box(Vector3(0.3f)), SlotType::Top, *cloth,
                           Texture::plain({0.5f, 0.6f, 0.7f, 1}), *body);
    // With 64 pixels the hole is about 26 pixels wide, whatever size the plain texture has.
    shirt->overlayList[0]->asset->textureList[0] = painted(64, [](float, float) { return Color{0.5f, 0.6f, 0.7f, 1}; });
    shirt->overlayList.push_back(make<OverlayData>(hole.get()));
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {shirt});
    avatar.combine();
    // The shirt is the only item and fills the atlas, so it is sampled without a fragment's
    // region.
    auto atlas = atlasOf(avatar);
    EXPECT_LT(atlas->sample({0.5f, 0.5f}).a, 0.05f);
    EXPECT_GT(atlas->sample({0.1f, 0.5f}).a, 0.95f);
    EXPECT_TRUE(isNear(atlas->sample({0.5f, 0.5f}), {0.5f, 0.6f, 0.7f, 1}))
        << "the hole keeps its colour, otherwise its edge would look dark";
}

TEST_F(Atlas, NormalMapsKeepTheirValuesAndLeaveOtherItemsFlat) {
    auto cloth = definition("cloth");
    cloth->material = Material::of("Avatar/Avatar");
    DressMaterial::MaterialChannel bumps;
    bumps.channelType = DressMaterial::ChannelType::NormalMap;
    bumps.materialPropertyName = "_BumpMap";
    cloth->channels.push_back(bumps);
    // A flat normal, (0, 0, 1), is stored as (0.5, 0.5, 1). The tilted one would come out
    // different if its values were converted between gamma and linear like colours.
    Color tilted{0.8f, 0.5f, 0.9f, 1}, flat{0.5f, 0.5f, 1, 1};
    auto picture = painted(64, [&](float, float) { return tilted; });
    auto box = Mesh::box(Vector3(0.3f));
    auto shirt = dressItem("Shirt", *box, SlotType::Top, *cloth, picture, *body);
    OverlayDataAsset& pictures = *shirt->overlayList[0]->asset;
    // Textures belong to channels by their position, so this second one serves _BumpMap. The
    // trousers have only the first and must come out flat.
    pictures.textureList.push_back(picture->copy());
    pictures.afterLoad(); // as for an item from content
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {shirt});
    avatar.wear(SlotType::Bottom, {dressItem("Trousers", *box, SlotType::Bottom, *cloth, picture, *body)});
    avatar.combine();
    auto atlas = atlasOf(avatar, "_BumpMap");
    for (auto& item : avatar.data->GetGeneratedMaterials(0)->materials.at(0)->materialFragments) {
        Rect r = item->atlasRegion;
        EXPECT_TRUE(isNear(atlas->sample({(r.x + r.width / 2) / 1024, (r.y + r.height / 2) / 1024}),
                           item->dressDataAsset == shirt->asset ? tilted : flat));
    }
}

// Compares twelve items that an avatar wears with the same items drawn one by one, each with its own material.
TEST_F(Atlas, CombinedItemsLookLikeSeparateOnes) {
    Keep<DressMaterial> cloths[] = {definition("cotton"), definition("wool"), definition("silk")};
    Avatar avatar(world);
    avatar.combiner->lod0Generator->convertMipMaps = true;
    std::vector<SceneObject*> single;
    for (int i = 0; i < 12; ++i) {
        float turn = float(i);
        auto texture = painted(i % 2 ? 64 : 128, [=](float x, float y) {
            float wave = 0.5f + 0.3f * std::sin(x * 9 + turn) * std::cos(y * 7 - turn);
            return Color{wave, x * 0.8f + 0.1f, 1 - y * 0.7f, 1};
        });
        auto shape = Mesh::quad();
        // Arranges the items in four columns, at x from -0.93 to 0.93, and three rows, at y from
        // -0.62 to 0.62.
        for (Vector3& v : shape->vertices.write())
            v = v * 0.55f + Vector3(float(i % 4) * 0.62f - 0.93f, float(i / 4) * 0.62f - 0.62f, 0);
        // The texture extends beyond the visible part.
        for (Vector2& uv : shape->uv[0].write()) uv = uv * 0.75f + Vector2(0.125f);
        shape->recalculateBounds();
        Color tint{1, 0.6f + 0.03f * turn, 0.9f, 1};
        // 2 << i gives each item a slot of its own, from 2 to 4096; items in the same slot would
        // replace each other in wear().
        auto item = dressItem("Item" + std::to_string(i), *shape, SlotType(2 << i), *cloths[i % 3], texture, *body);
        item->overlayList[0]->SetColor(0, tint);
        avatar.wear(item->asset->slotType, {item});
        auto material = Material::of("Unlit");
        material->setTexture("_BaseMap", texture);
        // Takes the colour back from the overlay instead of using tint, as the overlay rounds it
        // to steps of 1/255.
        material->setColor("_BaseColor", item->overlayList[0]->GetColor(0));
        single.push_back(&put(shape, material, {0, 0, 0}).object());
    }
    avatar.object.setActive(false);
    render();
    // Holds on to the picture of the separate items, since picture shows something else after the
    // next render().
    auto wanted = picture;
    int separateCalls = display.counts().calls;
    for (SceneObject* one : single) one->destroyNow();
    // Rendering without any items counts the calls that the scene itself needs, which are
    // subtracted below.
    render();
    int emptyCalls = display.counts().calls;
    avatar.object.setActive(true);
    avatar.combine();
    render();
    EXPECT_EQ(separateCalls - emptyCalls, 12);
    // The twelve items use three cloths, so four items share each atlas and each cloth takes one
    // call.
    EXPECT_EQ(display.counts().calls - emptyCalls, 3);
    double difference = 0;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            Color a = picture->pixel(x, y), b = wanted->pixel(x, y);
            difference += std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b);
        }
    // Gives the mean difference of a channel in steps of 1/255. For 240 by 180 pixels the sum is
    // divided by 3 * 43200 = 129600.
    double average = difference / 3 / (width * height) * 255;
    EXPECT_LT(average, 3);
    RecordProperty("average", std::to_string(average));
}

TEST_F(Atlas, WithoutAnAtlasEachItemRepeatsItsOwnTexture) {
    auto cloth = definition("cloth", DressMaterial::MaterialType::NoAtlas);
    Avatar avatar(world);
    for (int i : {0, 1}) {
        auto striped = painted(100, [=](float x, float) {
            return x > 0.5f ? Color{0, 0, 0, 1} : i ? Color{0, 1, 0, 1} : Color{1, 0, 0, 1};
        });
        auto shape = Mesh::quad();
        for (Vector3& v : shape->vertices.write()) v.x += float(i) - 0.5f;
        // Coordinates up to 2 show the texture twice; in an atlas they would run into the
        // neighbouring item.
        for (Vector2& uv : shape->uv[0].write()) uv *= 2;
        shape->recalculateBounds();
        SlotType slot = i ? SlotType::Bottom : SlotType::Top;
        avatar.wear(slot, {dressItem("Item", *shape, slot, *cloth, striped, *body)});
    }
    avatar.combine();
    render();
    // Each quad is 1 wide and holds two repeats of 0.5, the first half of each coloured and the
    // second black. So 0.125 and 0.625 hit the colour of either repeat, and 0.25 further is black.
    // The red item lies 1 to the left of the green one.
    for (float x : {0.125f, 0.625f}) {
        EXPECT_TRUE(isRed(colorAt({x - 1, 0, 0}))) << x;
        EXPECT_TRUE(isGreen(colorAt({x, 0, 0}))) << x;
        EXPECT_LT(brightness(colorAt({x + 0.25f, 0, 0})), 0.1f) << x;
    }
}

TEST_F(Atlas, AMirrorKeepsItsTargetCentred) {
    auto& target = put(Mesh::sphere(0.25f), unlit({1, 0, 0, 1}), {0.4f, 0.3f, 3});
    SceneObject& panel = world.create("Panel");
    panel.add<Canvas>();
    panel.setPosition({0, 0.3f, 5}); // it faces the camera, so its forward axis points away
    SceneObject& glass = world.create("Glass", &panel);
    glass.add<Rectangle>().setSizeDelta({64, 64});
    glass.add<RawImage>();
    auto& mirror = glass.add<Varnholt::CreateRTAndCamera>();
    // The mirror has its camera only after a frame.
    world.frames(1);
    ASSERT_TRUE(mirror.mirrorCamera);
    EXPECT_EQ(readMember(mirror, "MirrorCamera").object(), mirror.mirrorCamera.get()); // scripts know it by this name
    mirror.mirrorCamera->clearFlags = ClearFlags::Color;
    mirror.SwitchZoomType(true);
    mirror.LookatTarget(target.object());
    // Runs a frame so that the mirror shows the latest settings, then returns the mean position of
    // the red pixels. Without any it returns -1, which fails the check of the position.
    auto middle = [&] {
        world.frames(1);
        auto seen = make<Texture>(1, 1, PixelFormat::RGBA8, false);
        EXPECT_TRUE(Drawing::current().read(mirror.mirrorCamera->target, *seen));
        Vector2 sum(0);
        float count = 0;
        for (int y = 0; y < seen->height(); ++y)
            for (int x = 0; x < seen->width(); ++x)
                if (isRed(seen->pixel(x, y))) sum += Vector2(x, y), ++count;
        // The player's camera adjusts the colours of the panel, so the mirror must show them unchanged.
        EXPECT_NEAR(seen->pixel(31, 31).r, 1, 0.01f);
        return count ? sum / count : Vector2(-1);
    };
    auto expectMiddle = [&](const char* after) {
        // Pixels are numbered from 0 to 63, so their middle is 31.5.
        Vector2 at = middle();
        EXPECT_NEAR(at.x, 31.5f, 3) << after;
        EXPECT_NEAR(at.y, 31.5f, 3) << after;
    };
    expectMiddle("at first");
    mirror.zoomOffset = Vector3(0);
    mirror.LookatTarget(target.object());
    // The turn and the narrower view add up, and neither may move the target away from the middle.
    mirror.TurnLeft(50);
    expectMiddle("turned");
    mirror.SetFOV(30);
    expectMiddle("closer");

    auto& portrait = world.create("Portrait").add<Varnholt::DressAvatarCamera>();
    // The portrait camera aims 0.88 above its object, so placing the object that far below the
    // sphere puts the sphere in the middle.
    portrait.object().setPosition({0.4f, 0.3f - 0.88f, 3});
    portrait.layerMask = ~0u, portrait.solution = 2;
    portrait.SetSize(50, 100);
    world.frames(2);
    auto photo = portrait.GetCameraTexture();
    // A solution of 2 doubles the size of 50 by 100. The sphere covers the middle but not the left
    // edge, so it is neither missing nor filling the picture.
    ASSERT_EQ(photo->width(), 100);
    ASSERT_EQ(photo->height(), 200);
    EXPECT_TRUE(isRed(photo->pixel(50, 100)));
    EXPECT_NEAR(photo->pixel(50, 100).r, 1, 0.01f) << "the portrait is shown on a panel, too";
    EXPECT_FALSE(isRed(photo->pixel(5, 100)));
}
