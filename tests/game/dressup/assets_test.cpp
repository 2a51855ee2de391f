/*
 * Checks the data behind dressing: hashes of names, material properties stored as text, mesh data
 * read from JSON, colour adjustments of overlays, and the packing of rectangles into an atlas.
 * Packing is tested twice, first with the bare packer and then through a generator that packs the
 * textures of worn items. One helper judges both by the same rule, that used rectangles lie within
 * the bin and don't overlap. Random input comes from fixed seeds, so a failure can be repeated.
 */
#include "engine/reflect/json.h"
#include "fitting_room.h"
#include "game/dressup/rect_packer.h"
#include "tests/support/studio.h"

using namespace fitting;

TEST(DressUtils, HashesOfNamesNeverChange) { // stored items contain them
    // The hash is a signed int, so constants with the top bit set, such as 0xe7e6d7d8, are
    // negative after the cast.
    EXPECT_EQ(DressUtils::StringToHash("Bip001"), int(0x03313357u));
    EXPECT_EQ(DressUtils::StringToHash("Bip001 Pelvis"), int(0xe7e6d7d8u));
    EXPECT_EQ(DressUtils::StringToHash("Bip001 Head"), int(0x8a1d75b3u));
    EXPECT_EQ(DressUtils::TranslatedSRPTextureName("_MainTex"), "_BaseMap");
    EXPECT_EQ(DressUtils::TranslatedSRPTextureName("_BaseColor"), "_BaseColor");
}

TEST(DressProperty, AllClassesAreStoredAndReadBack) {
    auto block = make<DressMaterialPropertyBlock>();
    for (const Class* type : DressMaterialPropertyBlock::availableTypes())
        block->AddProperty(*type, "_" + std::string(type->shortName()));
    // The cast relies on DressFloatProperty being the first of the available types; the name and
    // text checked below depend on that, too.
    static_cast<DressFloatProperty&>(*block->shaderProperties[0]).Value = 0.5f;
    block->shaderProperties.push_back(nullptr);
    block->OnBeforeSerialize();
    ASSERT_EQ(block->serializedProperties.size(), 11u); // the null property is skipped
    // An entry of an unknown class must come back as a null in its own place, giving 11 + 1 = 12
    // properties, rather than be dropped or stop the others from being read.
    block->serializedProperties.push_back({});
    block->serializedProperties.back().propertType = "DressUnknownProperty";
    block->OnAfterDeserialize();
    ASSERT_EQ(block->shaderProperties.size(), 12u);
    EXPECT_FALSE(block->shaderProperties[11]);
    for (size_t i = 0; i < 11; ++i)
        EXPECT_EQ(block->shaderProperties[i]->name,
                  "_" + std::string(DressMaterialPropertyBlock::availableTypes()[i]->shortName()));

    auto material = make<Material>();
    // The clones are applied instead of the originals, so a Clone() that loses the name or the
    // value shows up in the material.
    for (auto& property : block->shaderProperties)
        if (property) property->Clone()->Apply(*material);
    EXPECT_EQ(material->getFloat("_DressFloatProperty"), 0.5f);
    EXPECT_EQ(block->shaderProperties[0]->ToString(), "Float;0.5000;_DressFloatProperty");
    auto vector = make<DressVectorProperty>();
    vector->name = "_At", vector->Value = {1, -2.5f, 0, 1000};
    auto again = DressProperty::FromString(vector->ToString());
    EXPECT_EQ(static_cast<DressVectorProperty&>(*again).Value, vector->Value);
    EXPECT_THROW(DressProperty::FromString("Int;3000000000;_Rows"), Error) << "the value exceeds the range of int";
    auto color = make<DressColorProperty>();
    color->name = "_Tint", color->Value = {1, 0.5f, 0, 1};
    // A component of 0.5 is 127.5 of 255 and is rounded up to 128, which is 80 in hexadecimal.
    EXPECT_EQ(color->ToString(), "Color;#FF8000FF;_Tint");
}

TEST(DressMeshData, IsReadFromAFile) {
    TestWorld world;
    files::write(world.dataFolder / "rag.json", std::string_view(R"({"type": "Vestiary.DressDataAsset", "meshData": {
        "vertices": [[0, 0, 0], [1, 0, 0], [0, 1, 0]], "vertexCount": 3, "submeshes": [{"triangles": [0, 1, 2]}], "subMeshCount": 1,
        "ManagedBonesPerVertex": [1, 1, 1], "ManagedBoneWeights": [{"weight": 1}, {"weight": 1}, {"weight": 1}],
        "boneNameHashes": [54604631], "bindPoses": [[1, 0, 0, 0], [0, 1, 0, 0], [0, 0, 1, 0], [0, -2, 0, 1]]}})"));
    content().addFolder(world.dataFolder);
    auto rag = content().load<DressDataAsset>("rag");
    EXPECT_EQ(rag->meshData->validationError(), "");
    // Each bind pose is written as four groups of four numbers, and the last group, index 3, holds
    // the translation.
    EXPECT_EQ(Vector3(rag->meshData->bindPoses.at(0)[3]), Vector3(0, -2, 0));
    // Each copy breaks one rule. With three vertices the highest valid index is 2, so 3 is out of
    // range; with a single bone only index 0 exists, so 1 is.
    DressMeshData corner = *rag->meshData, bone = *rag->meshData;
    corner.submeshes[0].triangles[1] = 3;
    bone.ManagedBoneWeights[2].bone = 1;
    EXPECT_EQ(corner.validationError(), "a triangle refers to a vertex that doesn't exist");
    EXPECT_EQ(bone.validationError(), "it refers to a bone that it doesn't have");
}

TEST(Overlay, LargerAdjustmentsHaveMoreWeight) {
    TestWorld world;
    using Adjuster = OverlayData::ColorComponentAdjuster;
    using enum Adjuster::AdjustmentType;
    struct Case {
        std::vector<Adjuster> adjusters;
        bool additive;
        float change;
    };
    // The tested value is 0.5. Adjust by 0.2 changes it by 0.2, and Absolute 0.2 changes it by 0.2
    // - 0.5 = -0.3. Weighted by their own sizes they give (0.2 * 0.2 - 0.3 * 0.3) / (0.2 + 0.3) =
    // -0.1. In the additive case only the AbsoluteAdditive adjuster counts, with 0.9 - 0.5 = 0.4.
    const Case cases[] = {
        {{}, false, 0},
        {{{0, 1, 0.2f, Adjust}}, false, 0.2f},
        {{{0, 1, 0.2f, Adjust}, {0, 1, 0.2f, Absolute}}, false, -0.1f},
        // Only the first adjuster is for the tested channel and component.
        {{{0, 1, 0.2f, Adjust}, {1, 1, 0.9f, Adjust}, {0, 2, 0.9f, Adjust}}, false, 0.2f},
        {{{0, 1, 0.2f, Adjust}, {0, 1, 0.9f, AbsoluteAdditive}}, true, 0.4f},
    };
    for (const Case& one : cases) {
        OverlayData overlay;
        overlay.colorComponentAdjusters = one.adjusters;
        EXPECT_NEAR(overlay.GetComponentAdjustmentsForChannel(0.5f, 0, 1, one.additive), one.change, 1e-5f);
    }
    OverlayData plain;
    EXPECT_EQ(plain.GetColor(3), (Color{1, 1, 1, 1})) << "missing channels are added";
    plain.colorData->channelMask[0] = {0.5f, 0.5f, 0.5f, 1};
    // Colours are kept in steps of 1/255, so 0.5 comes back as 128/255 and can be compared
    // exactly.
    EXPECT_EQ(plain.GetColor(0).r, 128 / 255.0f);
    EXPECT_TRUE(OverlayData::Equivalent(&plain, nullptr)) << "neither has an asset";
}

// --- packing

static bool isInside(const RectPacker& packer) {
    // Compares each pair once. The comparisons are strict, so rectangles may share an edge: one
    // from x 0 to 20 and one from 20 to 40 don't overlap. A packer without rectangles passes.
    auto& used = packer.usedRectangles;
    for (size_t i = 0; i < used.size(); ++i) {
        const Rect& a = used[i];
        if (a.x < 0 || a.y < 0 || a.x + a.width > float(packer.binWidth) || a.y + a.height > float(packer.binHeight))
            return false;
        for (size_t k = i + 1; k < used.size(); ++k) {
            const Rect& b = used[k];
            if (a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height)
                return false;
        }
    }
    return true;
}

TEST(RectPacker, RotatesARectangleOnlyIfItMay) {
    for (bool mayRotate : {false, true}) {
        // Upright, a height of 80 exceeds the bin's 30; turned, 80 by 20 fits into 100 by 30. A
        // failed insertion returns a rectangle without width or height.
        Rect placed = RectPacker(100, 30, mayRotate).Insert(20, 80, RectPacker::RectFitRule::RectBestAreaFit);
        EXPECT_EQ(std::pair(placed.width, placed.height), mayRotate ? std::pair(80.0f, 20.0f) : std::pair(0.0f, 0.0f));
    }
}

TEST(RectPacker, FitsAllRectangles) {
    constexpr int side = 1024;
    for (uint64_t seed = 1; seed <= 60; ++seed) {
        Random random(seed);
        std::vector<Vector2> squares{{side, side}}, pictures;
        for (int cuts = 0; cuts < 40; ++cuts) { // quarters random squares, which together always fill the area
            size_t i = size_t(random.range(0, int(squares.size())));
            float half = squares[i].x / 2;
            // Sides stay powers of two and never fall below 8, so they convert to int without
            // loss. A cut replaces one square by four, which makes 1 + 3 * 40 = 121 squares at
            // most.
            if (half < 8) continue;
            squares[i] = {half, half};
            squares.insert(squares.end(), 3, {half, half});
        }
        // Collects pictures with sides from 32 to 256 until the next one would exceed 80 % of the
        // bin's area. The rest is slack, as arbitrary sizes can't be packed without gaps.
        for (float left = side * side * 0.8f;;) {
            Vector2 size(random.range(32, 257), random.range(32, 257));
            if (size.x * size.y > left) break;
            left -= size.x * size.y;
            pictures.push_back(size);
        }
        for (auto* list : {&squares, &pictures}) {
            // Large rectangles go first, since small ones placed early would break up the space
            // that the large ones need.
            std::stable_sort(list->begin(), list->end(), [](auto& a, auto& b) { return a.x * a.y > b.x * b.y; });
            RectPacker packer(side, side);
            for (Vector2 size : *list)
                ASSERT_GT(packer.Insert(int(size.x), int(size.y), RectPacker::RectFitRule::RectBestLongSideFit).width,
                          0)
                    << "seed " << seed;
            ASSERT_TRUE(isInside(packer)) << "seed " << seed;
            if (list == &squares) {
                ASSERT_EQ(packer.Occupancy(), 1) << "gaps remain, seed " << seed;
            }
        }
        RectPacker packer(side, side, true);
        // Each rule starts with a newly initialized packer and a full copy of the pictures. From
        // seed 4 on, only rule 0 is run.
        for (int rule = 0; rule < 5; ++rule) {
            packer.Init(side, side, true);
            std::vector<Vector2> rest = pictures;
            packer.Insert(rest, RectPacker::RectFitRule(rule));
            ASSERT_TRUE(isInside(packer)) << "rule " << rule;
            if (seed > 3) break; // slow and not used by the game, so the first seeds suffice
        }
    }
}

TEST(DressGenerator, ShrinksItemsOrGrowsTheAtlasUntilAllFit) {
    TestWorld world;
    auto cloth = definition("cloth");
    auto shown = rendererNamed("body");
    for (auto method : {DressGenerator::FitMethod::DecreaseResolution, DressGenerator::FitMethod::BestFitSquare})
        for (float decrease : {0.5f, 1.0f}) {
            // The generator is seeded again for each of the four combinations, so all of them get
            // the same textures. Fourteen textures with an average side of about 110 cover roughly
            // 169000 pixels, while the atlas has 256 * 256 = 65536.
            Random random(7);
            Avatar avatar(world);
            avatar.combiner->lod0Generator->atlasResolution = 256;
            avatar.combiner->lod0Generator->AtlasOverflowFitMethod = method;
            avatar.combiner->lod0Generator->FitPercentageDecrease = decrease; // 1 must not loop indefinitely
            std::vector<Keep<DressSlotDataAsset>> items;
            auto box = Mesh::box(Vector3(0.1f));
            for (int i = 0; i < 14; ++i) {
                auto texture = make<Texture>(random.range(20, 200), random.range(20, 200), PixelFormat::RGBA8, false);
                items.push_back(dressItem("Item" + std::to_string(i), *box, SlotType::Top, *cloth, texture, *shown));
            }
            avatar.wear(SlotType::Top, items);
            avatar.combine();
            auto& made = *avatar.data->GetGeneratedMaterials(0)->materials.at(0);
            ASSERT_EQ(made.materialFragments.size(), 14u);
            RectPacker check(256, 256);
            for (auto& fragment : made.materialFragments) {
                EXPECT_TRUE(fragment->hasRegion());
                Rect r = fragment->atlasRegion; // relative to the cropped atlas
                // Undoes the cropping: if the atlas was cropped to a width of 128, the scale is
                // 0.5 and halves x and width.
                Vector2 scale = made.cropResolution / 256.0f;
                check.usedRectangles.push_back({r.x * scale.x, r.y * scale.y, r.width * scale.x, r.height * scale.y});
            }
            EXPECT_TRUE(isInside(check));
            // The world is shared by all combinations, so the avatar has to go before the next one
            // is made.
            avatar.object.destroyNow();
        }
}
