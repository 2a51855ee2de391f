/*
 * Tries out the tools that merge, inspect and change materials, and checks that the picture and
 * the materials on the objects stay or become right again. The Crowd tests share 400 renderers
 * below one room: UniqueMaterialManager gets its groups from AnalyzeCurrentScene or from its
 * stored copy, ApplyOptimization puts one shared material on the renderers, and
 * RestoreOriginalMaterials takes it back. The monitor must only read, and HairMaterial has to
 * return to the values it found at its last Collect.
 */
#include "game/render/hair_material.h"
#include "game/render/hair_render_feature.h"
#include "game/render/material_monitor.h"
#include "game/render/outline.h"
#include "game/render/unique_material_manager.h"
#include "tests/support/studio.h"

using namespace engine;
using namespace MaterialMonitor;

namespace {
// 400 objects with 300 materials that differ only in their colour; some also emit light or have a texture.
struct Crowd : Studio {
    Crowd() : Studio(320, 240) {
        sun({50, 30, 0});
        eye.setPosition({0, 0, -9});
        // Three meshes in turn, so neighbours differ in shape and the merged material has to serve
        // each shape.
        std::vector<Keep<Mesh>> shapes{Mesh::box(Vector3(0.3f)), Mesh::sphere(0.2f, 12),
                                       Mesh::cylinder(0.15f, 0.4f, 12)};
        auto stripes = make<Texture>(2, 2, PixelFormat::RGBA8, false);
        stripes->setPixels({{1, 1, 1, 1}, {0.3f, 0.3f, 0.3f, 1}, {0.3f, 0.3f, 0.3f, 1}, {1, 1, 1, 1}});
        // With a fixed seed the colours are the same in each run. The braces below also fix the
        // order in which the three values are drawn.
        chance().setSeed(5);
        for (int i = 0; i < 300; ++i) {
            materials.push_back(Material::plain({chance().value(), chance().value(), chance().value(), 1}));
            // Emission goes to 30 materials and the texture to 12; multiples of 50 get both, so
            // the merger also meets the combination.
            if (i % 10 == 0) materials.back()->setColor("_EmissionColor", {0, 0.3f, 0, 1});
            if (i % 25 == 0) materials.back()->setTexture("_BaseMap", stripes);
        }
        room = &world.create("Room");
        for (int i = 0; i < 400; ++i) {
            // The objects form 20 columns and 20 rows. Those from 300 on use the first 100
            // materials a second time, and child i of the room is object i, on which the tests
            // rely when they pick children by index.
            MeshRenderer& renderer = put(shapes[size_t(i % 3)], materials[size_t(i % 300)],
                                         {float(i % 20) * 0.5f - 4.75f, float(i / 20) * 0.45f - 4.3f, 0});
            renderer.object().setParent(room);
        }
    }
    std::vector<Keep<Material>> materialsOf(SceneObject& of) {
        std::vector<Keep<Material>> all;
        // The order is that of the renderers below the object, so two lists can be compared entry
        // by entry as long as no renderer is added or removed. Keep also holds materials that no
        // renderer uses any more.
        for (Renderer* renderer : of.allInChildren<Renderer>()) all.push_back(renderer->sharedMaterial());
        return all;
    }
    std::vector<Keep<Material>> materials;
    SceneObject* room;
};
}

TEST_F(Crowd, IsDrawnWithOneMaterialAndLooksTheSame) {
    Renderer& tinted = *room->inChildren<Renderer>();
    // The first object has values for slot 0 and the tenth one has them for the whole renderer.
    // Both kinds have to show in the merged picture.
    tinted.writeBlock(0).setFloat("_Smoothness", 0.2f); // set by other code
    tinted.writeBlock(0).setColor("_BaseColor", {0, 1, 0, 1});
    room->children()[9]->get<Renderer>()->writeBlock().setColor("_BaseColor", {0, 0, 0, 1});
    render();
    // The next render draws into the same picture, so the comparison needs a copy.
    Keep<Texture> before = picture->copy();
    int calls = display.counts().calls;
    auto original = materialsOf(*room);

    auto& merger = world.create("Merger").add<UniqueMaterialManager>();
    auto report = merger.AnalyzeCurrentScene();
    EXPECT_EQ(report->totalRenderers, 400);
    EXPECT_EQ(report->originalMaterialCount, 300);
    EXPECT_EQ(report->uniqueMaterialCount, 1);
    merger.ApplyOptimization();
    merger.ApplyOptimization(); // refused
    EXPECT_EQ(world.logged("Optimization already applied."), 1u);
    render();
    auto now = materialsOf(*room);
    std::set<Material*> different(now.begin(), now.end());
    EXPECT_EQ(different.size(), 1u);
    // Merging must never cost draw calls, and fewer than 60 for 400 objects is only possible if
    // many objects share a call.
    EXPECT_LE(display.counts().calls, calls);
    EXPECT_LT(display.counts().calls, 60);
    float largest = 0;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            Color a = before->pixel(x, y), b = picture->pixel(x, y);
            largest = std::max({largest, std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
        }
    // Allows two steps of an 8-bit channel; the extra 0.01 absorbs rounding in the division.
    EXPECT_LE(largest, 2.01f / 255);

    // While the materials are merged, two objects get another colour, one of them through a new material.
    Renderer &painted = *room->children()[1]->get<Renderer>(), &changed = *room->children()[2]->get<Renderer>();
    painted.writeBlock(0).setColor("_BaseColor", {1, 0, 0, 1});
    // The new material is also entered in the expected list, so the comparison after restoring
    // demands that it stays and the old one doesn't come back.
    changed.setSharedMaterial(original[2] = Material::plain({0, 0, 1, 1}));
    merger.RestoreOriginalMaterials();
    EXPECT_EQ(materialsOf(*room), original);
    // Values that other code set before or during the merge must survive, without the merger's own
    // values beside them.
    EXPECT_FLOAT_EQ(tinted.block(0).getFloat("_Smoothness"), 0.2f);
    EXPECT_EQ(tinted.block(0).getColor("_BaseColor"), (Color{0, 1, 0, 1}));
    EXPECT_EQ(painted.block(0).getColor("_BaseColor"), (Color{1, 0, 0, 1}));
    // Nobody but the merger ever wrote to this object's block, so nothing may be left in it.
    EXPECT_TRUE(room->children()[3]->get<Renderer>()->block(0).empty());
}

TEST_F(Crowd, StoredGroupsWorkInTheReloadedScene) {
    SceneObject& manager = world.create("Merger");
    auto& merger = manager.add<UniqueMaterialManager>();
    merger.AnalyzeCurrentScene();
    Keep<Template> scene = Template::of(*room), stored = Template::of(manager);
    SceneObject& again = scene->instantiate(world);
    SceneObject& loaded = stored->instantiate(world);
    // Room and manager are stored separately, and the old objects are destroyed below. The stored
    // groups therefore have to find their renderers in this copy, which gets the old room's name.
    again.setName("Room");
    room->destroyNow(), manager.destroyNow();
    auto original = materialsOf(again);
    again.children()[7]->add<Outline>(); // renderers of outlines are ignored
    world.frames(2);

    auto& restored = *loaded.get<UniqueMaterialManager>();
    ASSERT_EQ(restored.TotalGroups(), 1);
    EXPECT_EQ(restored.GetOptimizationGroups()[0]->rendererInfos.size(), 400u);
    restored.ApplyOptimization();
    render();
    // At least the 400 objects of the room are drawn; the outline may add some.
    EXPECT_GT(display.counts().objects, 399);
    restored.RestoreOriginalMaterials();
    // The outline's renderers are below the room, too, and would lengthen the list that is
    // compared next. They are gone after the following frame.
    again.children()[7]->get<Outline>()->DestroyOutlineRenderer(true);
    world.frames(1);
    EXPECT_EQ(materialsOf(again), original);
    EXPECT_NE(restored.GetPersistenceInfo().find("Groups: 1"), std::string::npos);
}

TEST(UniqueMaterialManager, StartsUnmergedWhenItsSceneWasStoredMerged) {
    TestWorld world;
    auto scene = Template::parse(
        R"({"components": [{"type": "MaterialMonitor.UniqueMaterialManager", "isOptimized": true, "totalGroups": 3, "savedMaterials": 2}]})",
        "merged");
    // The stored text claims to be merged but holds no groups, so there would be nothing to
    // restore from. The manager has to drop the flag and the count of 3.
    auto& merger = *scene->instantiate(world).get<UniqueMaterialManager>();
    EXPECT_FALSE(merger.IsOptimized());
    EXPECT_EQ(merger.TotalGroups(), 0);
}

TEST_F(Studio, TheMaterialMonitorReportsWasteAndChangesNothing) {
    auto glass = Material::plain({0.5f, 0.5f, 1, 0.3f});
    glass->name = "glass";
    glass->setFloat("_Surface", 1);
    glass->setTexture("_BumpMap", make<Texture>(16, 16));
    for (int i = 0; i < 101; ++i) put(Mesh::quad(), glass, {0, 0, 0});
    auto& manager = *MaterialMonitorManager::Instance();
    int heard = 0;
    manager.OnReportGenerated.add(manager, [&](auto) { ++heard; });
    // Eleven scans go one beyond the ten reports that are kept, while the event is still raised
    // for each scan.
    for (int i = 0; i < 11; ++i) manager.ScanCurrentScene();
    auto report = manager.GetLatestReport();
    EXPECT_EQ(heard, 11);
    EXPECT_EQ(manager.GetAllReports().size(), 10u);
    // The 101 renderers share one material and so make one entry, not 101.
    ASSERT_EQ(report->materialUsages.size(), 1u);
    MaterialUsageData& usage = *report->materialUsages[0];
    EXPECT_EQ(usage.usageCount, 101);
    EXPECT_EQ(usage.usingObjects.size(), 101u);
    EXPECT_EQ(usage.issueType, MaterialIssueType::Performance);
    EXPECT_EQ(usage.issueDescription, "High usage transparent material may cause overdraw");
    EXPECT_EQ(usage.textureCount, 1);
    // 16 * 16 * 4 is 1024 bytes, times 1.33 gives 1361.92, and the conversion cuts this to 1361.
    EXPECT_EQ(usage.estimatedMemoryUsage, int64_t(16 * 16 * 4 * 1.33));
    EXPECT_EQ(usage.GetCullModeText(), "Back");
    EXPECT_EQ(usage.GetRenderQueueText(), "Transparent(3000)");
    EXPECT_EQ(report->issueCount, 1);
    // Compares the material objects themselves, so a copy with equal values would fail.
    for (Renderer* renderer : world.all<Renderer>()) EXPECT_EQ(renderer->sharedMaterial(), glass.get());
    EXPECT_EQ(MaterialUsageData::FormatBytes(1023), "1023 B");
    EXPECT_EQ(MaterialUsageData::FormatBytes(1024), "1.00 KB");
    EXPECT_EQ(MaterialUsageData::FormatBytes(1 << 20), "1.00 MB");
}

TEST_F(Studio, HairIsDrawnByItsFeatureAndItsChangesCanBeReverted) {
    auto feature = make<HairRenderFeature>();
    auto renderer = make<CameraRenderer>();
    Quality::current().pipeline().renderers = {renderer};
    auto hair = Material::of("Pipeline/Hair/Strands");
    hair->setFloat("_Surface", 0);
    MeshRenderer& wig = put(Mesh::sphere(0.5f), hair, {0, 0, 0});
    sun({40, 0, 0});
    render();
    EXPECT_LT(brightness(colorAt({0, 0, -0.5f})), 0.02f); // the camera's standard passes draw no hair
    // Counted without the feature, so that the difference afterwards is what the feature alone
    // adds.
    int calls = display.counts().calls;
    renderer->features.push_back(feature);
    render();
    EXPECT_GT(brightness(colorAt({0, 0, -0.5f})), 0.1f);
    EXPECT_EQ(display.counts().calls, calls + 2); // one for the dense parts, one for the ends

    HairMaterial all;
    all.Collect(&wig.object());
    ASSERT_TRUE(all.HasMaterials());
    hair->setFloat("_SpecularMode", 2), hair->setKeyword("_SPECULAR_OFF", true);
    // Collected again after the change, so Revert must lead back to these values and not to those
    // of the first Collect.
    all.Collect(&wig.object());
    // Covers each property the shader has, not only those changed below, to notice side effects as
    // well. Textures aren't part of it and are checked separately at the end.
    auto state = [&] {
        std::vector<Vector4> values;
        for (auto& slot : hair->shader()->properties) values.push_back(hair->getVector(slot.property));
        return std::pair(values, hair->keywords());
    };
    auto before = state();
    for (auto property : {HairMaterial::Threshold, HairMaterial::BumpScale, HairMaterial::SecondaryShift,
                          HairMaterial::SpecularMode, HairMaterial::VertexColorMode})
        all.SetFloat(property, 3, false);
    all.SetColor(HairMaterial::BaseColor, {1, 0, 1, 1});
    all.SetTexture(HairMaterial::BaseMap, &Texture::placeholder());
    // Keywords are changed in both directions, because Revert has to switch off what was enabled
    // and switch on what was disabled.
    all.EnableKeyword(HairMaterial::Keyword_VertexColorDebug);
    all.EnableKeyword(HairMaterial::Keyword_SpecularMode_MUL);
    all.DisableKeyword(HairMaterial::Keyword_SpecularMode_OFF);
    all.Revert();
    EXPECT_EQ(state().first, before.first);
    EXPECT_EQ(state().second, before.second);
    EXPECT_EQ(hair->getTexture("_BaseMap"), nullptr);
}
