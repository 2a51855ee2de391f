/*
 * Checks components that rebuild objects and their meshes: common levels of detail for several
 * parts, closed seams, a scale moved to a child, and several materials combined into one atlas.
 * Each test builds a small object, runs the component directly or lets frames pass, then looks at
 * the resulting objects, vertices or colours. Where the look must not change, pictures or texture
 * samples are compared instead of internal values. Some components destroy renderers or
 * themselves, so references taken earlier have to be used with care.
 */
#include "engine/physics/collider.h"
#include "game/render/fix_non_uniform_scale.h"
#include "game/render/lod_group_recombine.h"
#include "game/render/output_sub_mesh.h"
#include "game/render/seam_synchronizer.h"
#include "tests/support/studio.h"

using namespace engine;

TEST_F(Studio, PartsShareTwoLevelsOfDetail) {
    SceneObject& whole = world.create("Whole");
    // Level l of part p is at index 4 * p + l, so 4 + c.fine is in the second part and 11 is the
    // lowest level of the third.
    std::vector<MeshRenderer*> all; // high, medium, low, lowest of each part
    for (int part = 0; part < 3; ++part) {
        SceneObject& object = world.create("Part", &whole);
        object.add<LodGroup>();
        for (int level = 0; level < 4; ++level) {
            all.push_back(&put(Mesh::quad(), unlit({1, 1, 1, 1}), {0, 0, 0}));
            all.back()->object().setParent(&object);
        }
    }
    auto& recombine = whole.add<Varnholt::GamePlay::LODGroupRecombine>();
    // The repeated first row calls Recombine on its own result, where most renderers are already
    // disabled, and must lead to the same choice. The last row goes back to a finer level, which
    // has to be enabled again.
    struct {
        int quality, fine;
    } cases[] = {{1, 1}, {1, 1}, {2, 2}, {0, 0}};
    for (auto& c : cases) {
        Quality::current().setLevel(c.quality);
        recombine.Recombine();
        for (size_t i = 0; i < all.size(); ++i)
            EXPECT_EQ(all[i]->isEnabled(), int(i % 4) == c.fine || i % 4 == 3) << i << " at " << c.quality;
        // One level holds the chosen renderers and one the lowest, each with one renderer for each
        // of the three parts.
        ASSERT_EQ(recombine.lODGroup->levels.size(), 2u);
        EXPECT_EQ(recombine.lODGroup->levels[0].renderers.size(), 3u);
        EXPECT_EQ(recombine.lODGroup->levels[0].renderers[1], all[size_t(4 + c.fine)]);
        EXPECT_EQ(recombine.lODGroup->levels[1].renderers[2], all[11]);
    }
    Quality::current().levels.resize(6, Quality::current().levels[0]);
    // Index 5 is limited to 3, the lowest level of a part, so the same renderer then serves near
    // and far.
    Quality::current().setLevel(5); // above the number of levels, the last one is used
    recombine.Recombine();
    EXPECT_EQ(recombine.lODGroup->levels[0].renderers[0], all[3]);

    // A level without a mesh keeps its index; otherwise the coarser ones after it would move up.
    SceneObject& lost = all[1]->object();
    // Only the renderer goes; its object stays and gets one without a mesh. From here on all[1]
    // must not be used any more.
    SceneObject::destroyNow(*all[1]);
    lost.add<SkinnedMeshRenderer>();
    recombine.Recombine();
    EXPECT_EQ(recombine.lODGroup->levels[1].renderers[0], all[3]);

    // A part with fewer levels is visible at every distance.
    SceneObject& handle = world.create("Part", &whole);
    handle.add<LodGroup>();
    MeshRenderer& only = put(Mesh::quad(), unlit({1, 1, 1, 1}), {0, 0, 0});
    only.object().setParent(&handle);
    // Quality 1 asks for the level that the first part has just lost, so the next coarser one,
    // all[2], has to step in.
    Quality::current().setLevel(1);
    recombine.Recombine();
    // The handle's only renderer belongs in both levels, otherwise it would vanish at one of the
    // distances.
    for (const LodLevel& level : recombine.lODGroup->levels) {
        EXPECT_EQ(level.renderers.size(), 4u);
        EXPECT_EQ(level.renderers.back(), &only);
    }
    EXPECT_EQ(recombine.lODGroup->levels[0].renderers[0], all[2]); // instead of the lost one
}

TEST(SeamSynchronizer, ClosesSmallGapsOnly) {
    TestWorld world;
    SceneObject& skin = world.create("Skin");
    auto& renderer = skin.add<SkinnedMeshRenderer>();
    renderer.sharedMesh = make<Mesh>();
    // Three vertices share the first place and two the second. That makes 3 pairs and 1 pair, the
    // 4 seams of the logged message.
    renderer.sharedMesh->vertices = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1, 0, 0}};
    auto& seams = skin.add<SeamSynchronizer>();
    seams.InitModelVertices();
    seams.RegisterSeams();
    renderer.sharedMesh->vertices = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1.005f, 0, 0}};
    // Only the positions are read again. The seams stay those registered while the vertices still
    // coincided, since afterwards the two at the end no longer do.
    seams.InitModelVertices();
    // The component closes the seams by itself while the world runs, and the single message below
    // shows that it did so once in this time.
    world.run(1.1);
    // Both vertices move to the middle of 1 and 1.005, instead of one jumping to the other.
    EXPECT_FLOAT_EQ(renderer.sharedMesh->vertices[4].x, 1.0025f);
    EXPECT_FLOAT_EQ(renderer.sharedMesh->vertices[3].x, 1.0025f);
    EXPECT_EQ(world.logged("Processed 4 seams."), 1u);
    // A gap of 0.02 is too wide to close, so the vertices must stay apart.
    renderer.sharedMesh->vertices = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {1, 0, 0}, {1.02f, 0, 0}};
    seams.InitModelVertices();
    seams.TryCloseSeams();
    EXPECT_FLOAT_EQ(renderer.sharedMesh->vertices[4].x, 1.02f);
    // Each component is divided like an int, towards zero: 7 becomes 3 and -7 becomes -3.
    EXPECT_EQ(SeamInfo(7, -7) / 2, SeamInfo(3, -3));
    // Division by zero gives a pair of zeros instead of stopping the program.
    EXPECT_EQ(SeamInfo(7, 1) / 0, SeamInfo(0, 0));
}

TEST_F(Studio, ANonUniformScaleMovesToTheRenderer) {
    SceneObject& plank = put(Mesh::box(), unlit({1, 1, 1, 1}), {0, 0, 0}).object();
    plank.setLocalScale({2, 1, 0.5f});
    auto& box = plank.add<BoxCollider>();
    box.setCenter({0.1f, 0, 0});
    render();
    Keep<Texture> before = picture->copy();
    plank.add<FixNonUniformScale>().Run();
    render();
    EXPECT_EQ(plank.localScale(), Vector3(1));
    EXPECT_EQ(plank.child("Renderer")->localScale(), Vector3(2, 1, 0.5f));
    // The object's scale is 1 now, so the collider has to contain the old one: its size becomes
    // the scale, and its centre moves from 0.1 to 0.1 * 2.
    EXPECT_EQ(box.size(), Vector3(2, 1, 0.5f));
    EXPECT_FLOAT_EQ(box.center().x, 0.2f);
    // The pictures must be equal to the last bit, not just similar.
    EXPECT_EQ(picture->data(), before->data());
    EXPECT_FALSE(plank.get<FixNonUniformScale>());
}

TEST_F(Studio, AMeshWithTwoMaterialsKeepsBothColours) {
    auto two = make<Mesh>();
    // Without merging, each quad stays a submesh of its own and so keeps its own material.
    two->combine({{Mesh::quad(), -1, placement({-0.5f, 0, 0}, noRotation, Vector3(0.8f))},
                  {Mesh::quad(), -1, placement({0.5f, 0, 0}, noRotation, Vector3(0.8f))}},
                 false);
    SceneObject& shelf = world.create("Shelf");
    MeshRenderer& ball = put(two, unlit({1, 0, 0, 1}), {0, 0.5f, 0});
    ball.setSharedMaterials({unlit({1, 0, 0, 1}), unlit({0, 1, 0, 1})});
    ball.object().setParent(&shelf);
    world.create("Output").add<OutputSubMesh>().CombineMesh(&shelf);
    SceneObject* whole = world.find("_Combine_Shelf");
    ASSERT_TRUE(whole);
    Mesh& mesh = *whole->get<MeshFilter>()->sharedMesh;
    ASSERT_EQ(mesh.vertexCount(), 8);
    Texture& atlas = *whole->get<MeshRenderer>()->sharedMaterial()->getTexture("_BaseMap");
    // Each quad has four vertices, so 0 and 4 are the first vertices of the red and of the green
    // one.
    for (int first : {0, 4}) {
        // Vertices 0 and 3 are opposite corners. Halfway between them is the middle of the quad's
        // area in the atlas, far from its neighbour's colour.
        Color color = atlas.sample((mesh.uv[0][size_t(first)] + mesh.uv[0][size_t(first + 3)]) * 0.5f);
        EXPECT_NEAR(first ? color.g : color.r, 1, 0.02f);
        EXPECT_NEAR(first ? color.r : color.g, 0, 0.02f);
    }
}

TEST_F(Studio, ManyMaterialsBecomeOneAtlas) {
    auto two = make<Mesh>();
    two->combine({{Mesh::quad(), -1, placement({-0.5f, 0, 0}, noRotation, Vector3(0.8f))},
                  {Mesh::quad(), -1, placement({0.5f, 0, 0}, noRotation, Vector3(0.8f))}},
                 false);
    auto red = unlit({1, 0, 0, 1}), green = unlit({0, 1, 0, 1});
    for (auto& material : {red, green}) material->setShader(&Shader::lit());
    // The brightest emission is 2, which the atlas stores as 1 with an intensity of 2. Red's (2,
    // 1) thus becomes (1, 0.5) and green's 0.5 becomes 0.25.
    red->setColor("_EmissionColor", {2, 1, 0, 1}), green->setColor("_EmissionColor", {0.5f, 0, 0, 1});
    MeshRenderer& crate = put(two, red, {0, 0.5f, 0});
    crate.setSharedMaterials({red, green});
    crate.object().setName("Crate");
    crate.object().setEulerAngles({0, 0, 90});
    SceneObject& object = crate.object(); // the renderer gets destroyed
    auto& output = world.create("Output").add<OutputSubMesh>();
    output.meshFilter = crate.object().get<MeshFilter>();
    // The component was added before it had a mesh filter; enabling it again lets it begin with
    // one.
    output.setEnabled(false), output.setEnabled(true);
    world.frames(1);
    EXPECT_TRUE(object.child("Crate subMesh_1"));
    SceneObject* whole = world.find("_Combine_Crate");
    ASSERT_TRUE(whole);
    Mesh& mesh = *whole->get<MeshFilter>()->sharedMesh;
    Material& material = *whole->get<MeshRenderer>()->sharedMaterial();
    EXPECT_EQ(mesh.submeshCount(), 1);
    ASSERT_EQ(mesh.vertexCount(), 8);
    for (int i = 0; i < 8; ++i) {
        // Goes a tenth of the way inwards, since a sample right at a corner could mix in the
        // neighbouring area. The opposite corner of vertex 1 is 2, that of 5 is 6.
        Vector2 inside = (mesh.uv[0][size_t(i)] * 0.9f +
                          mesh.uv[0][size_t(i < 4 ? 3 - i : 11 - i)] * 0.1f); // towards the opposite corner
        Color color = material.getTexture("_BaseMap")->sample(inside),
              glow = material.getTexture("_EmissionMap")->sample(inside);
        EXPECT_NEAR(i < 4 ? color.r : color.g, 1, 0.02f) << i;
        EXPECT_NEAR(i < 4 ? color.g : color.r, 0, 0.02f) << i;
        EXPECT_NEAR(glow.r, i < 4 ? 1 : 0.25f, 0.02f) << i;
        EXPECT_NEAR(glow.g, i < 4 ? 0.5f : 0, 0.02f) << i;
    }
    EXPECT_FLOAT_EQ(material.getFloat("_EmissionIntensity"), 2);
    Vector3 middle = whole->toWorld(mesh.bounds.center); // at the crate's position, with its rotation
    EXPECT_NEAR(distance(middle, {0, 0.5f, 0}), 0, 1e-4f);
    // The two quads reach 0.9 to each side along x, and the turn by 90 degrees brings this to y.
    // Without the rotation it would be only 0.4.
    EXPECT_GT(mesh.bounds.transformed(whole->matrix()).extents.y, 0.8f);
}
