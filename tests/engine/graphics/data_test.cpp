/*
 * Checks the parts of graphics that can be computed on the processor: meshes, skinning, lines,
 * textures, materials, cameras, levels of detail, particles, paint and quality settings. Most
 * tests build a tiny shape or scene whose result can be worked out by hand and compare it within a
 * small tolerance. Those with components create a TestWorld first and advance its time themselves.
 * Several repeat a query after a change to its input, because a result kept from before must not
 * be returned.
 */
#include "engine/graphics/camera.h"
#include "engine/graphics/decal.h"
#include "engine/graphics/lod_group.h"
#include "engine/graphics/painting.h"
#include "engine/graphics/particles.h"
#include "engine/graphics/static_lines.h"
#include "tests/support/test_world.h"

using namespace engine;

// These tests run without a GPU.
namespace {
// A unit square in the plane z = 0, made of two triangles in separate submeshes that share the
// edge from vertex 1 to vertex 2. Both are wound to face -forward, which the tests of normals rely
// on.
struct TwoTriangles : testing::Test {
    Keep<Mesh> mesh = make<Mesh>();
    void SetUp() override {
        mesh->setSubmeshCount(2);
        mesh->setTriangles({0, 1, 2}, 0); // allowed before the vertices exist
        mesh->setTriangles({2, 1, 3}, 1);
        mesh->vertices = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}};
        mesh->recalculateBounds();
    }
};
bool near(const Vector3& a, const Vector3& b) { return distance(a, b) < 1e-4f; }
}

TEST_F(TwoTriangles, ListsCanBeSetInAnyOrderAndFaultsAreReported) {
    EXPECT_EQ(mesh->validationError(), "");
    mesh->setTriangles({0, 1, 2, 0, 2, 3}, 0); // the longer list must not overwrite the second submesh
    EXPECT_EQ(mesh->triangles(1), (std::vector<uint32_t>{2, 1, 3}));
    EXPECT_EQ(mesh->indices().size(), 9u);
    // The second submesh still uses vertex 3, of which there are now only 0 to 2. Such a fault is
    // reported when asked for, while an index of UINT32_MAX is refused at once.
    mesh->vertices.write().pop_back();
    EXPECT_EQ(mesh->validationError(), "a triangle uses vertex 3 of 3");
    EXPECT_THROW(mesh->setTriangles({0, 1, UINT32_MAX}, 0), Error);
    EXPECT_THROW(mesh->setSubmeshCount(INT32_MAX), Error);
    // Without triangles, no missing vertex is used, and the wrong number of normals is the fault
    // that is left.
    mesh->setSubmeshCount(0);
    mesh->normals = {{0, 0, 1}};
    EXPECT_EQ(mesh->validationError(), "1 normals for 3 vertices");
}

TEST_F(TwoTriangles, NormalsPointOutwards) {
    mesh->recalculateNormals();
    for (const Vector3& normal : mesh->normals) EXPECT_TRUE(near(normal, -forward));
    for (auto& shape : {Mesh::box(), Mesh::sphere(), Mesh::capsule(), Mesh::cylinder()}) {
        // The normals are computed on a copy, since those of the shape itself serve as the
        // reference.
        auto drawn = shape->copy();
        drawn->recalculateNormals();
        size_t outwards = 0, used = 0;
        for (size_t i = 0; i < drawn->vertices.size(); ++i) {
            // Vertices whose computed normal is zero are left out of the count. Of the others,
            // nine in ten must lie within about 45 degrees of the reference, as a dot product of
            // 0.7 means.
            used += !isZero(drawn->normals[i]);
            outwards += dot(drawn->normals[i], shape->normals[i]) > 0.7f;
        }
        EXPECT_GE(outwards, used * 9 / 10) << shape->name;
    }
}

TEST_F(TwoTriangles, CombiningKeepsMirroredPartsFacingOutwards) {
    auto both = make<Mesh>();
    mesh->recalculateNormals();
    // The second part is mirrored along x, which reverses the winding of its triangles. Unless
    // combine turns them back, its normals would point along +forward. Seven vertices are the
    // square's four and the three of submesh 0.
    both->combine({{mesh}, {mesh, 0, placement({5, 0, 0}, noRotation, {-1, 1, 1})}});
    EXPECT_EQ(both->submeshCount(), 1);
    EXPECT_EQ(both->vertexCount(), 7); // a single submesh adds only the vertices that it uses
    EXPECT_TRUE(near(both->bounds.max(), {5, 1, 0}));
    both->recalculateNormals();
    for (const Vector3& normal : both->normals) EXPECT_TRUE(near(normal, -forward));
}

// Bumps look right if normal, tangent and bitangent follow the surface and its texture.
TEST_F(TwoTriangles, CombiningKeepsTheDirectionsOfTextures) {
    mesh->vertices = {{0, 0, 0}, {0, 1, 1}, {1, 0, 0}, {1, 1, 1}}; // a slope
    for (float side : {1.0f, -1.0f}) {                             // the texture is mirrored the second time
        mesh->uv[0] = {{0, 0}, {0, 1}, {side, 0}, {side, 1}};
        mesh->recalculateNormals(), mesh->recalculateTangents();
        // The scales stretch and mirror the slope. A normal that was scaled like a position would
        // no longer be perpendicular to it, and a mirrored part needs the other sign in the
        // tangent's w.
        for (Vector3 scale : {Vector3(1), Vector3(1, 3, 1), Vector3(-1, 2, 1)}) {
            auto made = make<Mesh>();
            made->combine({{mesh, -1, placement(Vector3(0), euler(0, 0, 90), scale)}});
            for (size_t i = 0; i < 4; ++i) {
                // The expected directions come from the finished vertices: from 0 to 2 the
                // texture's u changes, from 0 to 1 its v. With side = -1, u grows the other way,
                // so the direction is negated.
                Vector3 u = normalized(made->vertices[2] - made->vertices[0]) * side,
                        v = normalized(made->vertices[1] - made->vertices[0]), tangent(made->tangents[i]);
                EXPECT_LT(std::abs(dot(made->normals[i], v)), 1e-4f);
                EXPECT_TRUE(near(tangent, u));
                EXPECT_TRUE(near(cross(made->normals[i], tangent) * made->tangents[i].w, v)) << side << " " << scale.x;
            }
        }
    }
}

TEST_F(TwoTriangles, CombiningPartsAppendsTheirBones) {
    mesh->bindPoses = {Matrix(1), Matrix(1)};
    mesh->setFourBones({{{0}, {1}}, {{1}, {1}}, {{0, 1}, {0.5f, 0.5f}}, {{1}, {1}}});
    auto both = make<Mesh>();
    // Submesh 1 comes first and adds its three vertices, so the second part begins at index 3.
    // Each part brings two bind poses, which makes four.
    both->combine({{mesh, 1}, {mesh, 0}}, false, false);
    EXPECT_EQ(both->submeshCount(), 2);
    EXPECT_EQ(both->bindPoses.size(), 4u);
    EXPECT_EQ(both->validationError(), "");
    EXPECT_EQ(both->fourBones()[3].bones[0], 2); // vertex 0 of the second part, whose bones begin at 2

    // Of five bones, the four with the largest weights remain, and their weights add up to 1.
    mesh->bonesPerVertex = {5, 0, 0, 0};
    // Bone 0 has the smallest weight and is dropped. The others add up to 0.9, so bone 2 gets 0.3
    // / 0.9, about 0.333. The result is ordered from the largest weight to the smallest.
    mesh->boneWeights = {{0, 0.1f}, {1, 0.2f}, {2, 0.3f}, {3, 0.15f}, {4, 0.25f}};
    FourBones first = mesh->fourBones()[0];
    std::pair<int, float> expected[] = {{2, 0.3f}, {4, 0.25f}, {1, 0.2f}, {3, 0.15f}};
    for (size_t i = 0; i < 4; ++i) {
        EXPECT_EQ(first.bones[i], expected[i].first);
        EXPECT_NEAR(first.weights[i], expected[i].second / 0.9f, 1e-5f);
    }
}

TEST(Skin, FollowsAnyNumberOfBonesAndShapes) {
    TestWorld world;
    SceneObject& body = world.create("Body");
    body.setPosition({0, 1, 0});
    auto& skin = body.add<SkinnedMeshRenderer>();
    auto mesh = make<Mesh>();
    mesh->vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    mesh->setTriangles({0, 2, 1});
    for (int i = 0; i < 6; ++i) {
        SceneObject& bone = world.create("Bone", &body);
        skin.bones.push_back(bone);
        mesh->bindPoses.write().push_back(Matrix(1));
        // The weights form one flat list: six entries for vertex 0, then one each for vertices 1
        // and 2. bonesPerVertex says how many belong to each vertex, so both must be filled in the
        // same order.
        mesh->boneWeights.write().push_back({i, 1 / 6.0f}); // one vertex is weighted to six bones
    }
    mesh->boneWeights.write().push_back({0, 1}), mesh->boneWeights.write().push_back({1, 1});
    mesh->bonesPerVertex = {6, 1, 1};
    mesh->addBlendShapeFrame("smile", 100, {{0, 0, 1}, {0, 0, 0}, {0, 0, 0}});
    skin.sharedMesh = mesh;
    // For vertex 0 this adds 6 / 6 = 1 along z, and the next line adds 3 / 6 = 0.5 along x. The
    // smile at weight 50 adds another 0.5 along z.
    skin.bones[5]->setLocalPosition({0, 0, 6});
    skin.bones[1]->setLocalPosition({3, 0, 0});
    skin.setBlendShapeWeight(0, 50);

    Mesh baked;
    skin.bake(baked);
    EXPECT_TRUE(near(baked.vertices[0], {0.5f, 0, 1.5f})); // a sixth of each bone's offset, and half of the smile's
    // Vertex 1 hangs on bone 0, which has not moved. Vertex 2 hangs on bone 1 and moves by 3. The
    // baked mesh leaves out the position of the body.
    EXPECT_TRUE(near(baked.vertices[1], {1, 0, 0}));
    EXPECT_TRUE(near(baked.vertices[2], {3, 1, 0}));
    EXPECT_TRUE(near(skin.shownMesh()->vertices[1], {1, 1, 0})); // the drawn mesh is in world space
    EXPECT_TRUE(skin.bounds().contains(skin.shownMesh()->vertices[2]));

    // The mesh is changed after it has been shown, with the same renderer and the same bones. The
    // skin must notice this and build its drawn mesh again.
    mesh->vertices.write()[1] = {2, 0, 0}; // like a stroke of a sculpting brush
    EXPECT_TRUE(near(skin.shownMesh()->vertices[1], {2, 1, 0}));
}

// A shape of two frames moves a vertex first to the side and then up.
TEST(Skin, ShapesPassThroughTheirFrames) {
    TestWorld world;
    auto& skin = world.create("Body").add<SkinnedMeshRenderer>();
    auto mesh = make<Mesh>();
    mesh->vertices = {{0, 0, 0}, {0, 0, 1}, {0, 1, 1}};
    mesh->setTriangles({0, 2, 1});
    mesh->addBlendShapeFrame("blink", 40, {{1, 0, 0}, {0, 0, 0}, {0, 0, 0}});
    mesh->addBlendShapeFrame("blink", 100, {{1, 2, 0}, {0, 0, 0}, {0, 0, 0}});
    skin.sharedMesh = mesh;
    skin.object().setLocalScale(Vector3(2));
    // Weight 20 is half of the way to the first frame at 40, and 70 is halfway between 40 and 100.
    // Beyond the last frame the movement goes on: 130 is 90 / 60 = 1.5 times the last stretch, so
    // y is 3.
    for (auto [weight, place] : {std::pair(20.0f, Vector3(0.5f, 0, 0)),
                                 {40, {1, 0, 0}},
                                 {70, {1, 1, 0}},
                                 {100, {1, 2, 0}},
                                 {130, {1, 3, 0}}}) {
        skin.setBlendShapeWeight(0, weight);
        Mesh baked;
        // With true, the result is free of the object's scale of 2.
        skin.bake(baked, true);
        EXPECT_TRUE(near(baked.vertices[0], place)) << weight;
        skin.bake(baked, false); // includes the object's scale
        EXPECT_TRUE(near(baked.vertices[0], place * 2.0f)) << weight;
    }
    mesh->bindPoses = {Matrix(1)}; // a bone that isn't there: the vertices stay with the object
    mesh->setFourBones({{{0}, {1}}, {{0}, {1}}, {{0}, {1}}});
    skin.object().setPosition({0, 0, 7});
    skin.setBlendShapeWeight(0, 0);
    // The vertex (0, 1, 1) is doubled by the object's scale and moved by 7 along z.
    EXPECT_TRUE(near(skin.shownMesh()->vertices[2], {0, 2, 9}));
}

TEST(Skin, NormalsStayPerpendicularWhenScaledOrMirrored) {
    TestWorld world;
    SceneObject &body = world.create("Body"), &bone = world.create("Bone", &body);
    auto& skin = body.add<SkinnedMeshRenderer>();
    auto mesh = Mesh::sphere(0.5f, 32);
    // Each vertex hangs on the one bone with its full weight, so the bone's scale alone shapes the
    // sphere.
    mesh->setFourBones(std::vector<FourBones>(size_t(mesh->vertexCount()), {{0, 0, 0, 0}, {1, 0, 0, 0}}));
    mesh->bindPoses = {Matrix(1)};
    skin.bones = {bone};
    skin.sharedMesh = mesh;
    for (Vector3 scale : {Vector3(1), Vector3(1, 0.2f, 1), Vector3(-1, 0.5f, 2), Vector3(-1, 1, 1)}) {
        bone.setLocalScale(scale);
        Mesh baked;
        skin.bake(baked);
        // The normals must be those of an ellipsoid.
        for (size_t i = 0; i < baked.vertices.size(); ++i) {
            // On an ellipsoid the normal is the gradient, position divided by the squared half
            // axes. Squaring also removes the sign of a mirrored axis, so the expected normal
            // points outwards there too.
            Vector3 expected = normalized(baked.vertices[i] / (scale * scale));
            ASSERT_GT(dot(normalized(baked.normals[i]), expected), 0.99f) << scale.x << " " << scale.y << " " << i;
        }
    }
}

// Other clothes replace the mesh of a skin, often by one with the same version numbers.
TEST(Skin, BoundsAndMarksBelongToItsCurrentMesh) {
    TestWorld world;
    SceneObject& bone = world.create("Bone");
    auto& skin = world.create("Body").add<SkinnedMeshRenderer>();
    auto& sticker = world.create("Sticker", &bone).add<DecalProjector>();
    sticker.object().setPosition({0, 0, -0.6f});
    SkinnedMeshRenderer* skins[] = {&skin};
    skin.bones = {bone};
    // The second, smaller box must replace what was kept for the first: extents of 0.2, not 0.5,
    // for both the bounds and the marks of the sticker.
    for (float size : {1.0f, 0.4f}) {
        auto mesh = Mesh::box(Vector3(size));
        mesh->setFourBones(std::vector<FourBones>(size_t(mesh->vertexCount()), {{0, 0, 0, 0}, {1, 0, 0, 0}}));
        mesh->bindPoses = {Matrix(1)};
        skin.sharedMesh = mesh;
        EXPECT_FLOAT_EQ(skin.bounds().extents.x, size / 2);
        auto& marks = sticker.coverOn(skins);
        ASSERT_TRUE(marks.size() == 1 && marks[0]);
        EXPECT_FLOAT_EQ(marks[0]->bounds.extents.x, size / 2);
    }
}

TEST(LineRenderer, StaticLineDisappearsWhenItIsCleared) {
    TestWorld world;
    auto& camera = world.create("Camera").add<Camera>();
    auto& line = world.create("Stroke").add<LineRenderer>();
    line.alignment = LineAlignment::LocalZ;
    DrawList list;
    // Shows and draws the line as often as asked, with an emptied list each time, and returns the
    // number of items from the last turn.
    auto draw = [&](int times) {
        for (; times > 0; --times) {
            list.items.clear();
            line.shownMesh(&camera);
            world.part<StaticLines>().draw(camera, list);
        }
        return list.items.size();
    };
    // After fifty turns without a change there must be one item, neither none nor two. Once the
    // positions are cleared, a single turn must be enough to remove it.
    EXPECT_EQ(draw(50), 1u);
    line.positions.clear();
    EXPECT_EQ(draw(1), 0u);
}

TEST(LineRenderer, IsAsWideAsItSaysAlsoAtItsCorners) {
    TestWorld world;
    auto& line = world.create("Stroke").add<LineRenderer>();
    line.object().setPosition({0, 0, 5});
    line.useWorldSpace = false;
    line.alignment = LineAlignment::LocalZ;
    line.positions = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}};
    line.startWidth = 0.1f, line.endWidth = 0.3f;
    Mesh ribbon;
    line.build(ribbon, Vector3(0));
    ASSERT_EQ(ribbon.vertexCount(), 6);
    // The width at the middle point is the mean, 0.2. The ribbon has two vertices per point, and
    // at the corner their distance grows by the square root of 2, to about 0.283.
    float widths[] = {0.1f, 0.2f * std::sqrt(2.0f), 0.3f}; // at a right angle, the edges meet on the diagonal
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(distance(ribbon.vertices[i * 2], ribbon.vertices[i * 2 + 1]), widths[i], 1e-4f) << i;
    // The bounds must take in the width and the outer corner, which lie outside the box around the
    // bare points.
    for (const Vector3& vertex : ribbon.vertices) EXPECT_TRUE(line.bounds().contains(vertex));
}

TEST(Texture, PixelsSurviveEncodingAndDecoding) {
    Texture picture(3, 2);
    // The alpha of 0.2 is 51 / 255, which eight bits can hold, so an exact comparison is possible
    // after decoding.
    picture.setPixels({{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}, {0, 0, 0, 1}, {0, 0, 0, 0.2f}, {1, 1, 1, 1}});
    auto again = Texture::decode(picture.toPng(), "again");
    EXPECT_EQ(again->pixels(), picture.pixels());
    EXPECT_EQ(again->pixel(0, 0), (Color{1, 0, 0, 1})); // the first row is the bottom one
    again->filter = FilterMode::Point;
    // The texture repeats, so 1.1 is read as 0.1: the first column, in the upper row. When
    // clamped, 7 is read as the last column.
    EXPECT_EQ(again->sample({1.1f, 0.9f}), (Color{0, 0, 0, 1}));
    again->setWrap(WrapMode::Clamp);
    EXPECT_EQ(again->sample({7, 0.9f}), (Color{1, 1, 1, 1}));
    again->filter = FilterMode::Bilinear;
    // One third is the border between the red and the green pixel, and 0.25 is the middle of the
    // lower row, so the two mix in equal parts.
    EXPECT_NEAR(again->sample({1 / 3.0f, 0.25f}).g, 0.5f, 0.01f);
    // Two columns from column 2 on would need a width of 4, but there are 3.
    EXPECT_THROW(picture.setPixels(2, 0, 2, 1, {{}, {}}), Error);
}

TEST(Texture, FilesOfCamerasAreRead) { // they end in capital letters
    TestWorld world;
    std::filesystem::path folder = files::temporaryFolder("camera");
    files::write(folder / "IMG_1.PNG", Texture::plain({1, 0, 0, 1})->toPng());
    content().addFolder(folder);
    EXPECT_EQ(content().load<Texture>("IMG_1.PNG")->pixel(0, 0), (Color{1, 0, 0, 1}));
    std::filesystem::remove_all(folder);
}

TEST(Texture, AtlasPacksWithoutOverlap) {
    std::vector<Keep<Texture>> pictures;
    for (int i = 0; i < 5; ++i) {
        pictures.push_back(make<Texture>(20 + i * 10, 30));
        // The red value tells the pictures apart in the atlas. Their widths add up to 200, more
        // than the limit of 128, so a single row cannot hold them.
        pictures.back()->setPixels(std::vector<Color>(size_t(20 + i * 10) * 30, Color{float(i) / 5, 0, 0, 1}));
    }
    Texture atlas(1, 1);
    auto regions = packAtlas(atlas, pictures, 10, 128);
    for (size_t i = 0; i < 5; ++i)
        for (float corner : {0.02f, 0.98f}) {
            // Regions are fractions of the atlas. The samples lie just inside opposite corners,
            // where an overlapping neighbour would show its own red.
            int x = int((regions[i].x + regions[i].width * corner) * float(atlas.width())),
                y = int((regions[i].y + regions[i].height * corner) * float(atlas.height()));
            EXPECT_NEAR(atlas.pixel(x, y).r, float(i) / 5, 0.01f);
        }
    EXPECT_LE(atlas.width(), 128);
}

TEST(Material, RenderersShareMaterialsUntilTheyNeedACopy) {
    TestWorld world;
    auto red = Material::of("Lit");
    red->setColor("_BaseColor", {1, 0, 0, 1});
    auto& first = world.create().add<MeshRenderer>();
    auto& second = world.create().add<MeshRenderer>();
    first.setSharedMaterial(red), second.setSharedMaterial(red);
    // Asking for material() gives the first renderer its own copy, so the second stays red. From
    // then on the shared material of the first is that copy.
    first.material()->setColor("_BaseColor", {0, 1, 0, 1});
    EXPECT_EQ(second.sharedMaterial()->getColor("_BaseColor"), (Color{1, 0, 0, 1}));
    EXPECT_EQ(first.material(), first.sharedMaterial()); // the material isn't copied again
    first.writeBlock(0).setFloat("_Smoothness", 1);
    // The block of one material slot is separate from the block at -1.
    EXPECT_TRUE(first.block(-1).empty());
    EXPECT_EQ(first.block(0).getFloat("_Smoothness"), 1);
    red->setTextureOffset("_BaseMap", {0.5f, 0.25f});
    // The vector holds the scale in x and y and the offset in z and w. Setting the offset leaves
    // the scale at 1.
    EXPECT_EQ(red->getVector("_BaseMap_ST"), Vector4(1, 1, 0.5f, 0.25f));
}

TEST(MeshRenderer, LoadsItsMeshFromContent) {
    TestWorld world;
    auto mesh = Mesh::box();
    content().put("meshes/box", mesh);
    auto tray = Template::parse(
        R"({"name": "Tray", "components": [{"type": "engine.MeshRenderer", "sharedMesh": {"asset": "meshes/box"}, "sortingOrder": 3}]})",
        "tray");
    auto& made = tray->instantiate<MeshRenderer>(world);
    EXPECT_EQ(made.shownMesh(), mesh.get());
    // The template is now taken from the living object, so the reference to the mesh must survive
    // being written and read again, without a second MeshFilter.
    auto& copied = Template::of(made.object())->instantiate<MeshRenderer>(world);
    EXPECT_EQ(copied.shownMesh(), mesh.get());
    EXPECT_EQ(copied.object().all<MeshFilter>().size(), 1u);
    EXPECT_EQ(copied.sortingOrder, 3);
}

TEST(Content, DamagedFilesAreLoggedAndReplacedByPlaceholders) {
    TestWorld world;
    files::write(world.dataFolder / "torn.png", "no picture at all");
    files::write(world.dataFolder / "broken.material", "{\"shader\": \"Lit\", \"properties\": {\"_BaseMap\": true}}");
    files::write(world.dataFolder / "shaders/Broken.shader", "@pass Forward\n@wobble 3\n");
    files::write(world.dataFolder / "shaders/Round.shader", "@include Round.shader\n");
    // This material is sound, but its texture is the torn picture. Only the texture is replaced,
    // and the other properties keep their values.
    files::write(world.dataFolder / "wood.material", R"({"shader": "Lit", "renderQueue": 2100, "keywords": ["_DETAIL"],
        "properties": {"_Smoothness": 0.25, "_BaseColor": [1, 0.5, 0, 1], "_BaseMap": {"asset": "torn"}}})");
    content().addFolder(SOURCE_FOLDER "/content");
    content().addFolder(world.dataFolder);

    auto wood = content().load<Material>("wood");
    EXPECT_EQ(wood->getFloat("_Smoothness"), 0.25f);
    EXPECT_EQ(wood->renderQueue(), 2100);
    EXPECT_TRUE(wood->isKeywordOn("_DETAIL"));
    EXPECT_EQ(wood->getTexture("_BaseMap")->pixels(), Texture::placeholder().pixels());
    EXPECT_EQ(world.logged("torn is no picture that can be read"), 1u);
    // A wrong property value damages the whole material, which then shows the placeholder shader.
    EXPECT_EQ(content().load<Material>("broken")->shader(), &Shader::placeholder());
    EXPECT_EQ(world.logged("The material broken is damaged: _BaseMap wants a number"), 1u);
    EXPECT_FALSE(Shader::find("Broken")->error.empty());
    EXPECT_EQ(world.logged("The shader shaders/Broken is damaged: Broken, line 2: @wobble is not understood here"), 1u);
    // An include that leads back to its own file must end in an error with its line, not in
    // endless reading.
    EXPECT_EQ(Shader::find("Round")->error, "Round, line 1: shaders/Round.shader includes itself");
}

TEST(Camera, PointsAndRaysAgree) {
    TestWorld world;
    setScreenSize(800, 400);
    SceneObject& object = world.create();
    object.setPosition({1, 2, 3});
    object.setEulerAngles({20, 130, 5});
    auto& camera = object.add<Camera>();
    camera.setEnabled(false); // a disabled camera still converts coordinates
    camera.viewport = {0.5f, 0.25f, 0.5f, 0.5f};
    for (bool orthographic : {false, true}) {
        camera.orthographic = orthographic;
        // The viewport covers x from 400 to 800 and y from 100 to 300, so a point straight ahead
        // lands in its middle, at (600, 200), with its distance as z.
        EXPECT_TRUE(near(camera.worldToScreenPoint(object.toWorld({0, 0, 5})), {600, 200, 5}));
        // The height of 320 is above the viewport, which ends at 300. Coordinates outside it must
        // be converted too, without being clamped.
        Vector3 screen(650, 320, 7), point = camera.screenToWorldPoint(screen);
        EXPECT_LT(distance(camera.worldToScreenPoint(point), screen), 1e-3f); // pixels
        Ray ray = camera.screenPointToRay(screen);
        // The cross product vanishes if the point lies on the line of the ray, and the dot product
        // shows that it lies ahead of the origin and not behind.
        EXPECT_LT(length(cross(point - ray.origin, ray.direction)), 1e-3f);
        EXPECT_GT(dot(point - ray.origin, ray.direction), 0);
    }
}

TEST(Camera, TheMainOneIsActive) {
    TestWorld world;
    Camera* cameras[2];
    for (Camera*& camera : cameras) {
        camera = &world.create().add<Camera>();
        camera->object().setTag("MainCamera");
    }
    for (int i : {0, 1}) {
        // Both cameras carry the tag, so only being enabled decides. The change is made in both
        // directions, so neither the first nor the last created can win by its order.
        cameras[i]->setEnabled(false), cameras[1 - i]->setEnabled(true);
        EXPECT_EQ(Camera::main(), cameras[1 - i]);
    }
}

TEST(LodGroup, ChoosesBySizeOnTheScreen) {
    TestWorld world;
    auto& camera = world.create().add<Camera>();
    auto& group = world.create().add<LodGroup>();
    group.setLevels({{0.5f, {}}, {0.1f, {}}});
    const std::pair<float, int> cases[] = {{1, 0}, {5, 1}, {50, -1}};
    for (auto [away, level] : cases) {
        group.object().setPosition({0, 0, away});
        EXPECT_EQ(group.levelFor(camera), level) << away;
    }
    camera.orthographic = true;
    // The group is 1 metre high and the view twice the half height: 1 / 1.8 = 0.56 is above 0.5, 1
    // / 9.8 = 0.102 is just above 0.1, and 1 / 10.2 = 0.098 is below it, so nothing is shown.
    for (auto [half, level] : {std::pair(0.9f, 0), {1.1f, 1}, {4.9f, 1}, {5.1f, -1}}) { // metres
        camera.orthographicSize = half;
        EXPECT_EQ(group.levelFor(camera), level) << half;
    }
    // The last level now stays however small the group is. A forced level goes before the size.
    group.hidesWhenSmall = false;
    EXPECT_EQ(group.levelFor(camera), 1);
    group.force(0);
    EXPECT_EQ(group.levelFor(camera), 0);
}

TEST(ParticleEffect, SameTimeShowsTheSameParticles) {
    TestWorld world;
    auto& drops = world.create().add<ParticleEffect>();
    drops.gravity = 1, drops.rate = 40;
    drops.simulate(1);
    auto then = drops.living();
    ASSERT_GT(then.size(), 20u);
    // Going on to 2.5 and back to 1 must give the same positions as the direct way, so the
    // particles may not depend on the times shown before.
    drops.simulate(2.5f);
    drops.simulate(1); // back to the earlier time
    ASSERT_EQ(drops.living().size(), then.size());
    for (size_t i = 0; i < then.size(); ++i) EXPECT_EQ(drops.living()[i].position, then[i].position);
    drops.play();
    // Stopping ends the supply, but the drops in the air live on, and onStopped waits for them.
    drops.stop();
    int stopped = 0;
    drops.onStopped.add([&] { ++stopped; });
    EXPECT_TRUE(world.runUntil([&] { return stopped == 1; }, 5)); // once the last drop is gone
}

TEST(ParticleEffect, ParticlesFlyLikeThrownBallsAndGrow) {
    for (bool useWorldSpace : {false, true}) {
        TestWorld world;
        SceneObject& nozzle = world.create();
        nozzle.setPose({1, 2, 3}, euler(0, 90, 0)); // looks along x
        auto& drop = nozzle.add<ParticleEffect>();
        drop.useWorldSpace = useWorldSpace;
        drop.shape = ParticleShape::Point;
        drop.rate = 0, drop.bursts = {{0, 1}}, drop.looping = false;
        drop.speedMin = drop.speedMax = 5, drop.gravity = 1, drop.simulationSpeed = 2;
        drop.sizeMin = drop.sizeMax = 0.1f, drop.sizeOverLife = Curve::linear(0, 1, 1, 3);
        // The roll turns the nozzle's own down direction. Particles kept in local space must still
        // fall along the world's y axis.
        nozzle.setEulerAngles({0, 90, 40}); // gravity pulls down all the same
        world.run(0.3);
        ASSERT_EQ(drop.particleCount(), 1);
        float age = drop.living()[0].age;
        // 0.3 seconds at double speed give an age of 0.6, with some room for whole frames.
        EXPECT_NEAR(age, 0.6f, 0.041f);
        const auto& corners = drop.shownMesh()->vertices;
        // Corners 0 and 3 lie on a diagonal, so their mean is the particle's centre.
        Vector3 middle = (corners[0] + corners[3]) * 0.5f;
        EXPECT_LT(distance(middle, {1 + 5 * age, 2 - 9.81f / 2 * age * age, 3}), 1e-3f);
        // The size grows from 1 to 3 times over a life of 2 seconds. At an age of 0.6 that is 1.6
        // times 0.1.
        EXPECT_NEAR(distance(corners[0], corners[1]), 0.1f * (1 + 2 * age / 2), 1e-4f);
    }
}

TEST(ParticleEffect, PlaysAgainWhileItsLastParticlesFly) {
    TestWorld world;
    auto& burst = world.create("Burst").add<ParticleEffect>();
    burst.looping = false, burst.duration = 0.1f, burst.rate = 0, burst.bursts = {{0, 10}};
    world.run(0.5);
    EXPECT_EQ(burst.particleCount(), 10);
    // The burst lasted 0.1 seconds and has ended, but its 10 particles are still alive. Playing
    // again adds 10 and must not remove the first ones.
    burst.play();
    world.run(0.5);
    EXPECT_EQ(burst.particleCount(), 20);
}

TEST(ParticleEffect, BurstsOnceInEachLoop) {
    TestWorld world;
    auto& pulse = world.create("Pulse").add<ParticleEffect>();
    pulse.rate = 0, pulse.bursts = {{0, 1}}, pulse.duration = 0.33f; // no multiple of a frame
    // The particles outlive the test, so the count equals the number of bursts. They come at 0,
    // 0.33 and so on up to 9.9 seconds: 31 in all.
    pulse.lifetimeMin = pulse.lifetimeMax = 100;
    world.run(10);
    EXPECT_EQ(pulse.particleCount(), 31);
}

// Paint covers a disc of pi r² texels with a soft edge, also on a wide texture.
TEST(Paintable, PaintsRoundDots) {
    TestWorld world;
    auto& sheet = world.create("Sheet").add<MeshRenderer>();
    sheet.setSharedMesh(Mesh::quad());
    auto material = Material::of("Lit");
    auto black = make<Texture>(128, 64, PixelFormat::RGBA8, false);
    black->setPixels(std::vector<Color>(128 * 64, Color{0, 0, 0, 1}));
    material->setTexture("_BaseMap", black);
    sheet.setSharedMaterial(material);
    auto& paint = sheet.object().add<Paintable>();
    // The radius is a fraction of the width: 0.1 * 128 = 12.8 texels, in both directions although
    // the height is 64. The centre is at texel (32, 48).
    paint.paint({0.25f, 0.75f}, 0.1f, {1, 0.4f, 0, 1});
    float covered = 0, area = pi * 12.8f * 12.8f;
    Vector2 middle(0);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 128; ++x) {
            // The paint's red is 1 on black, so the red value is the share of the texel that is
            // covered. Weighted with it, the mean position gives the centre of the dot.
            float share = paint.picture()->pixel(x, y).r;
            covered += share;
            middle += Vector2(float(x) + 0.5f, float(y) + 0.5f) * share;
        }
    EXPECT_NEAR(covered, area, 0.01f * area);
    EXPECT_LT(distance(middle / covered, {32, 48}), 0.05f);
    EXPECT_NEAR(float(paint.count(0)), area, 0.03f * area);
    EXPECT_EQ(paint.count(1), 0) << "less than half green";
    paint.clean();
    EXPECT_EQ(paint.picture()->pixels(), black->pixels());
}

TEST(ParticleEffect, HiddenObjectKeepsNoParticles) {
    TestWorld world;
    auto& crumbs = world.create("Crumbs").add<ParticleEffect>();
    crumbs.useWorldSpace = true;
    world.run(1);
    EXPECT_GT(crumbs.particleCount(), 5);
    crumbs.setEnabled(false); // only invisible
    crumbs.setEnabled(true);
    EXPECT_GT(crumbs.particleCount(), 5);
    // Hiding the whole object, unlike disabling the component, drops its particles. With world
    // space in use, old ones would otherwise remain near x = 0 after the move to 100.
    crumbs.object().setActive(false);
    crumbs.object().setPosition({100, 0, 0});
    crumbs.object().setActive(true);
    world.run(1);
    EXPECT_GT(crumbs.particleCount(), 5);
    for (auto& crumb : crumbs.living()) EXPECT_GT(crumb.position.x, 50) << "left from the last time";
}

TEST(ParticleEffect, PrewarmedEffectStartsWithParticles) {
    TestWorld world;
    auto& smoke = world.create("Smoke").add<ParticleEffect>();
    // The effect plays from the start, so it is stopped first and prewarm is set before the next
    // play.
    smoke.stop();
    smoke.prewarm = true;
    smoke.play();
    EXPECT_GT(smoke.particleCount(), 10);
    // The remaining particles are removed too, so the count below shows just what play adds.
    smoke.stop(true, true);
    smoke.looping = false; // an explosion can't have taken place already
    smoke.play();
    EXPECT_EQ(smoke.particleCount(), 0);
}

TEST(Quality, EachLevelHasItsPipeline) {
    TestWorld world;
    Quality& quality = Quality::current();
    quality.setLevel(0);
    EXPECT_EQ(quality.pipeline().name, "High");
    // A level without a pipeline falls back to the default one.
    quality.levels[0].pipeline = nullptr;
    EXPECT_EQ(&quality.pipeline(), quality.defaultPipeline.get());
    EXPECT_THROW(quality.setLevel(7), Error);
    // The refused call must leave the level as it was.
    EXPECT_EQ(quality.level(), 0);
}
