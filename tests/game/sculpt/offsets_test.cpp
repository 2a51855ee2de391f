/*
 * Checks how strokes, bruises, loaded offsets ("hair") and heightmaps together shape one piece of
 * clay, and how tools cut that hair. Flat supplies a world with a brush and a small plane; tests
 * load baked records or sculpt, let frames run and compare the working vertices with the initial
 * ones. Strokes and hair are separate layers over the rest shape, so one can be replaced, healed
 * or removed while the other stays. Several operations answer through callbacks in a later frame,
 * so their tests wait with runUntil or frames. The last tests cover objects that follow the
 * vertices of a face.
 */
#include "engine/script/vm.h"
#include "game/sculpt/bake_heightmap.h"
#include "game/sculpt/procedural_primitives.h"
#include "game/sculpt/shape_deformation.h"
#include "game/sculpt/texture_data.h"
#include "game/sculpt/vertex_object.h"
#include "tests/support/test_world.h"

#include <numeric>

using namespace engine;

namespace {
Keep<Texture> picture(int width, int height, const std::vector<Color>& pixels, const std::string& name = "picture") {
    // Float channels keep small heights exact; with 8 bits, 0.005 would be rounded to 1/255, about
    // 0.0039.
    auto made = make<Texture>(width, height, PixelFormat::RGBAFloat, false);
    made->name = name;
    made->setPixels(pixels);
    return made;
}
constexpr Color black{0, 0, 0, 1}, white{1, 1, 1, 1}, red{1, 0, 0, 1};

// A flat piece of clay, 1 by 1 m, by default without the worker thread.
struct Flat : TestWorld {
    // Members are initialized in this order after the world itself, so brush and clay both exist
    // when the constructor body calls Kdt_Setup.
    Plastrel_Realtime& brush = create("Brush").add<Plastrel_Realtime>();
    Plastrel_Model& clay = plane();

    explicit Flat(bool multithreading = false) {
        brush.Kdt_Setup(nullptr, nullptr, multithreading, true);
        // The clay prepares itself over several frames and may use a thread. Tests must not touch
        // it before its data exists and the search for seams has ended; the short sleep gives that
        // thread time to finish.
        EXPECT_TRUE(runUntil([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return clay.isInitialized && !clay.findsSeams();
        }));
    }
    Plastrel_Model& plane() {
        SceneObject& object = create("Clay");
        // The renderer gets its mesh before the model is added, so the model finds one from the
        // start.
        object.add<MeshRenderer>().setSharedMesh(PlastrelGeometry_Plane::GetPrimitive(9, 1, 1, "plane"));
        return object.add<Plastrel_Model>();
    }
    const Vertices& now() const { return clay.workingModelData->m_vertices; }
    const Vertices& rest() const { return clay.initialModelData->m_vertices; }
    // Records hold whole positions, not offsets. Callers therefore add the wanted offset to the
    // rest position of the vertex.
    static Keep<Plastrel_BakeVertices> baked(std::vector<VertexData> records) {
        auto asset = make<Plastrel_BakeVertices>();
        asset->m_vertices = std::move(records);
        return asset;
    }
    // Index of the vertex nearest to the origin. The plane has 9 x 9 = 81 vertices at a spacing of
    // 0.125, so one of them lies at the origin itself.
    size_t middle() const {
        return size_t(std::ranges::min_element(rest(), {}, [](const Vector3& v) { return length(v); }) -
                      rest().begin());
    }
};
}

// Loaded offsets are added to the strokes and replace those that were loaded before.
TEST(Offsets, AreAddedToTheStrokes) {
    Flat scene;
    size_t middle = scene.middle();
    scene.brush.Kdt_OnCustomSculpting(&scene.clay, {0, 0, 0}, {0, 1, 0}, true, 0.3f, 1, false,
                                      SculptType::SurfaceNormal);
    // A copy, because now() refers to the live vertices, which the following loads change.
    Vertices stroke = scene.now();
    ASSERT_GT(stroke[middle].y, 0);
    // The first asset moves two vertices and the second only one of them. After the second load
    // vertex 0 must be back at its stroke position, which shows that a load replaces the former
    // offsets as a whole.
    auto a = Flat::baked(
        {{int(middle), scene.rest()[middle] + Vector3(0, 0.5f, 0)}, {0, scene.rest()[0] + Vector3(1, 0, 0)}});
    auto b = Flat::baked({{int(middle), scene.rest()[middle] + Vector3(0, 0.2f, 0)}});
    auto isStrokePlusB = [&] {
        for (size_t i = 0; i < stroke.size(); ++i)
            if (distance(scene.now()[i], stroke[i] + Vector3(0, i == middle ? 0.2f : 0, 0)) > 1e-5f) return false;
        return true;
    };
    scene.clay.LoadBakeVertices(a);
    EXPECT_NEAR(scene.now()[0].x, stroke[0].x + 1, 1e-5f);
    scene.clay.LoadBakeVertices(b);
    EXPECT_TRUE(isStrokePlusB());
    // Loading the same asset twice must not add 0.2 a second time.
    scene.clay.LoadBakeVertices(b);
    EXPECT_TRUE(isStrokePlusB());
    // Index 81 is one past the end. The asset is refused as a whole: its valid record for vertex 0
    // has no effect either, and the message names the bad index and the number of records.
    scene.clay.LoadBakeVertices(Flat::baked({{0, {5, 5, 5}}, {int(stroke.size()), {5, 5, 5}}}));
    EXPECT_EQ(scene.logged("index: " + std::to_string(stroke.size()) + ", vertexs length: 2"), 1u);
    EXPECT_TRUE(isStrokePlusB());
    // Applying the hair again must start from the strokes, not from the current vertices, or the
    // offset would be added once more.
    scene.clay.ApplyHairOnly();
    EXPECT_TRUE(isStrokePlusB());

    Plastrel_Thread::Kd_ResetAllVerticestoOriginal(&scene.clay); // removes the strokes and restores the hair
    EXPECT_NEAR(scene.now()[middle].y, 0.2f, 1e-5f);
}

TEST(Offsets, HairChangesIndependentlyOfTheBruise) {
    Flat scene;
    size_t middle = scene.middle();
    for (int i = 0; i < 20; ++i)
        scene.brush.Kdt_OnCustomHitSculpting(&scene.clay, {0, 0, 0}, {0, 1, 0}, true, 0.3f, 10, false);
    Vertices bruised = scene.now();
    ASSERT_GT(bruised[middle].y, 0.05f);
    Vm vm;
    vm.setGlobal("clay", Value(scene.clay));
    // Script lists start at 1, so these are entries 0 and 1 in C++.
    vm.run("clay.hairModelData[1], clay.hairModelData[2] = engine.Vector3(0.01, 0.03, 0), engine.Vector3(0, -0.05, 0)");
    scene.clay.ApplyDeformationAndHair();
    // The new length replaces the offset (0.01, 0.03, 0) by (0, 0.02, 0), without its sideways
    // part. The entry that points down, (0, -0.05, 0), becomes zero instead of growing.
    scene.clay.FreshFiredHairLength(0.02f);
    EXPECT_EQ(scene.clay.hairModelData[0], Vector3(0, 0.02f, 0));
    EXPECT_EQ(scene.clay.hairModelData[1], Vector3(0));
    EXPECT_EQ(scene.logged("applied hair length 0.02 to " + std::to_string(bruised.size()) + " vertices"), 1u);
    scene.clay.ClearHairKeepDeformation();
    EXPECT_EQ(scene.clay.hairModelData[0], Vector3(0));
}

TEST(Offsets, TellWhetherASubmeshIsBruised) {
    Flat scene;
    auto part = make<Plastrel_SubMesh>();
    // The 81 zeros are overwritten by iota with 0 to 80, so the submesh covers the whole plane.
    part->subMesh.vertexIndices = Indices(81);
    std::iota(part->subMesh.vertexIndices->begin(), part->subMesh.vertexIndices->end(), 0);
    scene.clay.subMeshList = {part};
    auto& bruises = scene.clay.workingModelData->m_vertColIncreases;
    // The fill below writes without a bounds check, so the test must stop here if the list is
    // shorter.
    ASSERT_GE(bruises.size(), 81u);
    std::fill_n(bruises.begin(), 79, 0.2f);
    bruises[79] = 0.15f;
    // A value of 0.15 does not count and is set to 0, which leaves 79 of 81 vertices, about 97.5
    // percent: not enough. With 0.16 it counts, and 80 of 81, about 98.8 percent, is enough. The
    // reference shows the clearing directly.
    EXPECT_FALSE(scene.clay.IsSubMeshHasDeformation(0));
    EXPECT_EQ(scene.logged("Submesh 0 has 79/81 vertices"), 1u);
    EXPECT_EQ(bruises[79], 0); // too faint to count
    bruises[79] = 0.16f;
    EXPECT_TRUE(scene.clay.IsSubMeshHasDeformation(0));
    EXPECT_FALSE(scene.clay.IsSubMeshHasDeformation(1));
    EXPECT_EQ(scene.logged("Submesh index out of range: 1"), 1u);
}

// Heightmaps raise the clay: immediately, over several frames, with a mask, and several at a time.
TEST(Offsets, AreReadFromHeightmaps) {
    Flat scene;
    size_t middle = scene.middle();
    auto half = picture(1, 1, {{0.5f, 0.5f, 0.5f, 1}});
    auto lifted = scene.clay.ExchangeHightMap2BakeVertices(half, 0.4f);
    ASSERT_EQ(lifted->m_vertices.size(), scene.rest().size());
    // Offset is brightness times power: 0.5 x 0.4 = 0.2. Black pixels yield no records at all, as
    // the next check shows.
    EXPECT_NEAR(lifted->m_vertices[middle].vertexPosition.y, 0.2f, 1e-5f);
    EXPECT_EQ(scene.clay.ExchangeHightMap2BakeVertices(picture(1, 1, {black}), 1)->m_vertices.size(), 0u);

    int answers = 0;
    // The missing texture is left out of the answer, so two assets arrive for three entries.
    scene.clay.ExchangeHightMaps2BakeVerticesListAsync({half, nullptr, half}, 1,
                                                       [&](auto list) { answers += int(list.size()); });
    EXPECT_TRUE(scene.runUntil([&] { return answers == 2; }));

    struct Case {
        float height, mask, wanted;
    };
    // Where the mask is above zero, an offset ends at 0.01 at most: 0.5 becomes 0.01 even under a
    // faint mask of 0.2, but 0.005 is already lower and stays. A mask of 0 leaves the full 0.5.
    for (Case one : {Case{0.5f, 0.2f, 0.01f}, {0.5f, 0, 0.5f}, {0.005f, 1, 0.005f}}) {
        auto data =
            Plastrel_TextureDataUtility::CreateTextureData(picture(1, 1, {{one.height, one.height, one.height, 1}}));
        auto mask = Plastrel_TextureDataUtility::CreateTextureData(picture(1, 1, {{one.mask, one.mask, one.mask, 1}}));
        // The value -1 means that no answer has come yet, since the wanted heights are positive.
        // The callback refers to variables of this round, so the round waits for it before it
        // ends.
        float height = -1;
        scene.clay.ExchangeTextureData2BakeVerticesListWithMaskAsync(
            {data}, mask, {1}, [&](auto list) { height = list[0]->m_vertices[middle].vertexPosition.y; });
        EXPECT_TRUE(scene.runUntil([&] { return height >= 0; }));
        EXPECT_NEAR(height, one.wanted, 1e-5f);
        EXPECT_EQ(scene.clay.TextureDataToPower[data].size(), scene.rest().size());
    }
    bool called = false;
    // One texture without a power for it, and a model without a heightmap: neither request may
    // call back. Both share one flag, and five frames give a late answer time to show up.
    scene.clay.ExchangeTextureData2BakeVerticesListAsync({Plastrel_TextureDataUtility::CreateTextureData(half)}, {},
                                                         [&](auto) { called = true; });
    scene.clay.ApplyHigMapAsync(1, [&] { called = true; }); // there is no heightmap
    scene.frames(5);
    EXPECT_FALSE(called);
    EXPECT_EQ(scene.logged("High map texture is not assigned."), 1u);

    scene.clay.highMap = half;
    // ApplyHighMap only returns the raised vertices, 0.5 x 2 = 1, and leaves the clay at 0. The
    // asynchronous call below changes the clay itself before it calls back.
    EXPECT_NEAR(scene.clay.ApplyHighMap(2)[middle].y, 1, 1e-5f);
    EXPECT_EQ(scene.now()[middle].y, 0);
    scene.clay.ApplyHigMapAsync(2, [&] { called = true; });
    EXPECT_TRUE(scene.runUntil([&] { return called; }));
    EXPECT_NEAR(scene.now()[middle].y, 1, 1e-5f);
}

TEST(TextureData, RestoresItsTexture) {
    TestWorld world;
    auto data = Plastrel_TextureDataUtility::CreateTextureData(picture(2, 2, {red, white, red, red}, "ears"));
    // Colours are listed in order of first appearance, and each pixel stores an index into that
    // list.
    EXPECT_EQ(data->uniqueColors, (std::vector<Color>{red, white}));
    EXPECT_EQ(data->pixelIndices, (Indices{0, 1, 0, 0}));
    // Five colours are asked for but only two exist. Red covers three of four pixels, 75 percent.
    auto frequent = data->GetMostFrequentColors(5);
    ASSERT_EQ(frequent.size(), 2u);
    EXPECT_EQ(std::tuple(frequent[0].count, frequent[0].percentage, frequent[1].count), std::tuple(3, 75.0f, 1));
    EXPECT_EQ(data->CreateTexture()->pixels(), (std::vector<Color>{red, white, red, red}));
    EXPECT_EQ(data->GetPixelUV(1, 1), (Color{0, 0, 0, 0})); // just outside the texture
    EXPECT_EQ(data->BilinearSample(1, 1), red);
    // The centre weighs the four pixels equally. Only the white one has green, so the result is 1
    // / 4.
    EXPECT_NEAR(data->BilinearSample(0.5f, 0.5f).g, 0.25f, 1e-6f);
    auto unreadable = picture(3, 1, {red, red, red});
    unreadable->isReadable = false;
    // A texture that can't be read is reported, and the data object stays valid.
    data->SetTextureData(unreadable);
    EXPECT_EQ(world.logged("Failed to get pixel data from texture: "), 1u);
    EXPECT_TRUE(data->IsDataValid());
    // With one index missing, the list no longer fits the size of the picture. Reading then gives
    // a transparent colour instead of reaching past the end.
    data->pixelIndices.pop_back();
    EXPECT_EQ(data->GetPixel(1, 1), (Color{0, 0, 0, 0}));
    EXPECT_EQ(data->GetMemoryInfo(), "Invalid data");

    auto one = Plastrel_TextureDataUtility::CreateTextureData(picture(1, 1, {white}));
    // Three textures need a grid of 2 x 2 cells, each 2 x 2 pixels here. Pixel (1, 3) falls into
    // the first column of the second row, which is the third texture; (3, 3) falls into the empty
    // fourth cell.
    auto grid = Plastrel_TextureDataUtility::MergeTextureData({one, one, one}, 4, 4);
    EXPECT_EQ(grid->GetPixel(1, 3), white);
    EXPECT_EQ(grid->GetPixel(3, 3), (Color{0, 0, 0, 0})); // there is no fourth texture
    EXPECT_EQ(Plastrel_TextureDataUtility::ConvertToChannelMask(one, MaskChannel::OneMinusChannelR)->GetPixel(0, 0),
              black);
}

// A ball is pushed into hair: the tips end on its surface, and the callback reports the change.
TEST(Hair, IsCutToAShape) {
    Flat scene;
    size_t middle = scene.middle();
    std::vector<VertexData> tips;
    // Each vertex gets hair of 0.3 m straight up, so the ball meets tips wherever it reaches down.
    for (size_t i = 0; i < scene.rest().size(); ++i) tips.push_back({int(i), scene.rest()[i] + Vector3(0, 0.3f, 0)});
    scene.clay.LoadBakeVertices(Flat::baked(tips));
    ASSERT_NEAR(scene.now()[middle].y, 0.3f, 1e-5f);

    SceneObject& ball = scene.create("Ball");
    ball.setLayer(7);
    // The lowest point of the ball is at 0.35 - 0.2 = 0.15, where the hair in the middle must end.
    ball.setPosition({0, 0.35f, 0});
    ball.add<SphereCollider>().setRadius(0.2f);
    auto& shears = ball.add<Plastrel_ShapeDeformation>();
    shears.plastrel_Realtime = scene.brush;
    shears.plastrel_Model = scene.clay;
    shears.boundShape = BoundShape::Sphere;
    shears._sphereBound = make<SphereBound>(Vector3(0), 0.2f);
    std::vector<bool> heard;
    shears.InitCallBack([&](bool changes) { heard.push_back(changes); });
    // The comb works on the same clay but stands 3 m away. Its callback must stay silent while the
    // shears cut.
    SceneObject& table = scene.create("Table");
    table.setPosition({3, 0, 0});
    auto& comb = table.add<Plastrel_ShapeDeformation>();
    comb.plastrel_Model = scene.clay;
    comb.InitCallBack([](bool) { ADD_FAILURE() << "a tool reports what another one cuts"; });
    scene.frames(4);
    EXPECT_NEAR(scene.now()[middle].y, 0.15f, 0.01f);
    for (const Vector3& v : scene.now()) EXPECT_GT(distance(v, ball.position()), 0.19f);
    ASSERT_FALSE(heard.empty());
    EXPECT_TRUE(heard[0]);
    // Automatic cutting is switched off, or the ball, which still touches the hair, would add
    // reports of its own. The list is cleared after two quiet frames so that it holds just the
    // start and end of the scripted stroke.
    shears.autoTrigger = false;
    shears.RestoreHairLength();
    scene.frames(2);
    heard.clear();
    shears.DeformHairLength(1, false); // a stroke by a script ends although the tool stays there
    scene.frames(2);
    EXPECT_EQ(heard, (std::vector{true, false}));
    shears.autoTrigger = true;
    // A cut ends when the tool is switched off or leaves the hair. Switching off comes first, as
    // the second round can activate the ball again in place; after moving away it would no longer
    // touch anything. The ball ends up active at a height of 5.
    for (bool isMovedAway : {false, true}) {
        shears.RestoreHairLength();
        ball.setActive(true);
        scene.frames(2);
        EXPECT_TRUE(heard.back());
        if (isMovedAway) ball.setPosition({0, 5, 0});
        else ball.setActive(false);
        scene.frames(3);
        EXPECT_FALSE(heard.back()) << isMovedAway;
    }
    // Restoring brings back the hair as it was loaded, 0.3 m, and not the bare plane.
    shears.RestoreHairLength();
    EXPECT_NEAR(scene.now()[middle].y, 0.3f, 1e-5f);

    // The shears still refer to the destroyed brush and have to find the next one by themselves.
    // From here on, scene.brush must not be used.
    scene.brush.object().destroy(); // as when the shears are carried into another room
    scene.frames(1);
    scene.create("Next brush").add<Plastrel_Realtime>().Kdt_Setup(nullptr, nullptr, false, true);
    ball.setPosition({0, 0.35f, 0});
    scene.frames(4);
    EXPECT_NEAR(scene.now()[middle].y, 0.15f, 0.01f);
}

// Both hands hold shears near the hair, but only one of them touches it.
TEST(Hair, IsCutWithEitherHand) {
    for (bool multithreading : {false, true})
        for (int cutter : {0, 1}) {
            // The number tells the failing combination: 11 means with the thread and with the
            // second hand.
            SCOPED_TRACE(cutter + 10 * multithreading);
            Flat scene(multithreading);
            size_t middle = scene.middle();
            scene.clay.LoadBakeVertices(Flat::baked({{int(middle), scene.rest()[middle] + Vector3(0, 0.3f, 0)}}));
            bool isReported = false;
            for (int hand : {0, 1}) {
                SceneObject& ball = scene.create("Ball");
                ball.setLayer(7);
                // The cutting ball reaches down to 0.15 and touches the tip at 0.3. The other one
                // is below the plane and reaches up to -0.15 only, so an idle tool must not cancel
                // the work of the other.
                ball.setPosition({0, hand == cutter ? 0.35f : -0.35f, 0});
                ball.add<SphereCollider>().setRadius(0.2f);
                auto& shears = ball.add<Plastrel_ShapeDeformation>();
                shears.plastrel_Model = scene.clay;
                shears.boundShape = BoundShape::Sphere;
                shears._sphereBound = make<SphereBound>(Vector3(0), 0.2f);
                // Reports are collected with |=, because a later "no change" must not erase an
                // earlier hit. Only the cutting hand is listened to.
                if (hand == cutter) shears.InitCallBack([&](bool changes) { isReported |= changes; });
            }
            EXPECT_TRUE(scene.runUntil([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
                return isReported && scene.now()[middle].y < 0.16f;
            }));
        }
}

TEST(Hair, StaysWhenABruiseBelowItHeals) {
    Flat scene;
    size_t middle = scene.middle();
    scene.clay.LoadBakeVertices(Flat::baked({{int(middle), scene.rest()[middle] + up * 0.3f}}));
    // The healing input covers the whole plane, whose corners are about 0.71 from the middle, with
    // a radius of 1.
    SculptingInputData healing;
    healing.modelInput = scene.clay;
    healing.radius = 1;
    healing.modelTransformData = TransformModelData::of(scene.clay.object());
    scene.brush.Kdt_OnCustomHitSculpting(&scene.clay, {0, 0.3f, 0}, up, true, 0.3f, 20, false);
    EXPECT_GT(scene.now()[middle].y, 0.305f);
    // Repeated healing must settle at the hair tip, 0.3, and not at the rest height 0: it takes
    // back the bruise, while the loaded offset remains.
    for (int i = 0; i < 20; ++i) Plastrel_Thread::Kd_FullRestoreVertices(&healing);
    EXPECT_NEAR(scene.now()[middle].y, 0.3f, 1e-4f);
}

// With leftover offsets, the next hair would grow into the head, and blows would bring the former hair back.
TEST(Hair, IsGoneAfterARestore) {
    Flat scene;
    size_t middle = scene.middle();
    auto grow = [&] { scene.clay.LoadBakeVertices(Flat::baked({{int(middle), scene.rest()[middle] + up * 0.3f}})); };
    grow();
    scene.clay.RestoreOriginalMesh();
    scene.brush.Kdt_OnCustomHitSculpting(&scene.clay, {0, 0, 0}, up, true, 0.3f, 1, false);
    // A blow computes the vertices anew. If the old offset were still stored, the middle would
    // jump back to about 0.3 here.
    EXPECT_LT(scene.now()[middle].y, 0.1f);
    scene.clay.RestoreOriginalMesh();
    grow();
    EXPECT_NEAR(scene.now()[middle].y, 0.3f, 1e-5f);
}

// The shears reach further than their surface, but hair below it doesn't grow up to it.
TEST(Hair, IsCutOnlyWhereItIsTooLongAndOnTheChosenSideOfTheMask) {
    for (MaskArea side : {MaskArea::All, MaskArea::Positive, MaskArea::Negative}) {
        SCOPED_TRACE(int(side));
        Flat scene;
        // Long hair of 0.3 m on one half and short hair of 0.05 m on the other; the mask below
        // divides the plane along the other axis, so each combination occurs.
        auto lengthOf = [](const Vector3& root) { return root.z > 0.01f ? 0.3f : 0.05f; };
        std::vector<VertexData> tips;
        SubMesh masked;
        // The index list is optional and must be created before anything is pushed into it.
        masked.vertexIndices.emplace();
        for (size_t i = 0; i < scene.rest().size(); ++i) {
            const Vector3& root = scene.rest()[i];
            tips.push_back({int(i), root + Vector3(0, lengthOf(root), 0)});
            if (root.x > 0.01f) masked.vertexIndices->push_back(int(i));
        }
        scene.clay.LoadBakeVertices(Flat::baked(tips));
        scene.clay.subMeshes = {masked};
        scene.clay.maskArea = side;

        SceneObject& shears = scene.create("Shears");
        shears.setLayer(7);
        shears.setPosition({0, 0.35f, 0});
        shears.add<BoxCollider>().setSize({3, 0.4f, 3}); // its lower side is at 0.15 m
        // This bound reaches 1.5 m from its centre in each direction and so encloses the whole
        // plane with its hair, including the short hair that the collider does not touch.
        auto reach = make<BoxBound>(Vector3(0), Vector3(3));
        scene.brush.Ktd_OnCustomShapeSculpting(&scene.clay, &shears, reach, shears.position(), {0, -1, 0}, false, 1,
                                               false);
        scene.frames(2);
        for (size_t i = 0; i < scene.rest().size(); ++i) {
            const Vector3& root = scene.rest()[i];
            // Positive means the vertices in the mask, negative the rest, to which the column at x
            // = 0 belongs. At x = z = 0.125 the hair is 0.15 for Positive but stays at 0.3 for
            // Negative. Short hair stays at 0.05 in each case, since min never lengthens it.
            bool isCut = side == MaskArea::All || (root.x > 0.01f) == (side == MaskArea::Positive);
            EXPECT_NEAR(scene.now()[i].y, isCut ? std::min(lengthOf(root), 0.15f) : lengthOf(root), 1e-4f)
                << root.x << " " << root.z;
        }
        auto& comb = scene.create("Comb").add<Plastrel_ShapeDeformation>();
        comb.plastrel_Model = scene.clay;
        scene.frames(5);
        EXPECT_FALSE(comb.is_sculpting) << "the shears have ended, and the comb cuts nothing";
    }
}

// Two characters have the same face, and one of them is sculpted.
TEST(VertexObject, ChangesOnlyItsOwnFace) {
    TestWorld world;
    auto shape = PlastrelGeometry_Sphere::GetPrimitive(16, 16, 1, 360, 180, "face");
    std::vector<SkinnedMeshRenderer*> faces;
    for (int i = 0; i < 2; ++i) {
        SceneObject& object = world.create("Face");
        faces.push_back(&object.add<SkinnedMeshRenderer>());
        // Both renderers point to the same mesh object. Writing into it directly would change the
        // other face too, so an update has to give its own face a separate mesh.
        faces[size_t(i)]->sharedMesh = shape;
        auto& follower = object.add<VertexObject>();
        follower.face = object;
        follower.originMesh = shape;
        // With this flag set, the component counts its objects as already created; this test needs
        // only the vertex updates.
        follower.created = true;
        follower.SetDictionary();
    }
    Vertices sculpted(shape->vertices.size(), Vector3(0, 2, 0));
    faces[0]->object().get<VertexObject>()->UpdateVertices(sculpted);
    EXPECT_EQ(faces[0]->sharedMesh->vertices[0], Vector3(0, 2, 0));
    // Vertex 0 is the top of the unit sphere, so (0, 1, 0) shows that the second face kept its
    // shape.
    EXPECT_EQ(faces[1]->sharedMesh->vertices[0], Vector3(0, 1, 0));
    faces[1]->object().add<Plastrel_Model>(); // this face is sculpted itself, so its mesh is its own
    faces[1]->object().get<VertexObject>()->UpdateVertices(sculpted);
    // The pointer is compared: a face with its own Plastrel_Model must keep its mesh and not get a
    // copy.
    EXPECT_EQ(faces[1]->sharedMesh, shape);
}

// A script puts splinters into a face. They follow the face, and are not created again once all are removed.
TEST(Splinters, StayInTheFaceUntilTheyAreTakenOut) {
    TestWorld world;
    Vm vm;
    SceneObject& face = world.create("Face");
    auto& skin = face.add<SkinnedMeshRenderer>();
    skin.sharedMesh = PlastrelGeometry_Sphere::GetPrimitive(16, 16, 1, 360, 180, "face");
    // The template has to be registered before the script can load it by name.
    content().put("splinter", Template::parse(R"({"name": "splinter"})", "splinter"));
    vm.setGlobal("face", Value(face));
    vm.run(R"(skin = face:AddComponent("VertexObject")
        skin.face, skin.vertexIDs, skin.numrange = face, {40, 60, 80}, engine.Vector2(2, 5))");
    // A failed attempt without a template must not count as created, or the next call would return
    // nothing.
    EXPECT_TRUE(vm.run("return skin:CreatObjects() == nil").flag()); // there is no template yet
    vm.run(R"(skin.vertexObject = engine.Load("splinter", engine.Template)
        splinters = skin:CreatObjects())");
    // Up to 5 splinters are asked for, but only three vertices are listed, so two or three appear.
    // A second call returns the same objects instead of adding more.
    EXPECT_TRUE(vm.run("return #splinters >= 2 and #splinters <= 3 and skin:CreatObjects()[1] == splinters[1]").flag());
    face.setPosition({0, 5, 0});
    world.frames(1);
    SceneObject& splinter = *TypeOf<SceneObject*>::from(vm.run("return splinters[1]"));
    // The face has moved to a height of 5, and a vertex of the unit sphere is 1 away from its
    // centre. The splinter must have followed and must point outwards.
    EXPECT_NEAR(distance(splinter.position(), face.position()), 1, 0.01f);
    EXPECT_GT(dot(splinter.forward(), splinter.position() - face.position()), 0.9f);
    vm.run("for _, splinter in ipairs(splinters) do splinter:Destroy() end");
    // The frames let the destruction take effect before the component is asked again. Only
    // resetting the created flag allows new splinters.
    world.frames(2);
    EXPECT_TRUE(vm.run("return skin:CreatObjects() == nil").flag());
    EXPECT_TRUE(vm.run("skin.created = false return #skin:CreatObjects() > 0").flag());
}
