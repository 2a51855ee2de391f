/*
 * Renders small scenes and reads colours back to check objects that dissolve down to a height and
 * a world that dissolves beyond a distance, and steps through shadow poses without rendering. The
 * object controller works on copies of the materials and must put the originals back when it is
 * destroyed. The world tests add a render feature that is disabled in its settings, and a
 * controller in the scene brings its effect on.
 */
#include "game/render/game_object_dissolve_controller.h"
#include "game/render/shadows_animation_play.h"
#include "game/render/world_space_dissolve.h"
#include "tests/support/studio.h"

using namespace engine;

TEST_F(Studio, ObjectsDissolveFromTheTopAndReappear) {
    auto two = make<Mesh>();
    two->combine({{Mesh::box(Vector3(0.5f)), -1, placement({-0.3f, 0, 0}, noRotation, Vector3(1))},
                  {Mesh::box(Vector3(0.5f)), -1, placement({0.3f, 0, 0}, noRotation, Vector3(1))}},
                 false);
    auto red = Material::plain({0.9f, 0.1f, 0.1f, 1}), green = Material::plain({0.1f, 0.9f, 0.1f, 1});
    MeshRenderer& chair = put(two, red, {0, 0, 0});
    // Each box is a part of the mesh with a material slot of its own.
    chair.setSharedMaterials({red, green});
    auto& dissolve = chair.object().add<GameObjectDissolveController>();
    dissolve.createMaterial = true;
    dissolve.dissolveLerpDistance = 0.02f;
    dissolve.CollectMaterials();
    // This takes the brighter of two samples and bottom takes the darker one. So !top() means that
    // both upper samples are gone, and bottom() that both lower ones are still there.
    auto top = [&] {
        return std::max(brightness(colorAt({-0.3f, 0.15f, -0.25f})), brightness(colorAt({0.3f, 0.15f, -0.25f}))) >
               0.15f;
    };
    auto bottom = [&] {
        return std::min(brightness(colorAt({-0.3f, -0.15f, -0.25f})), brightness(colorAt({0.3f, -0.15f, -0.25f}))) >
               0.15f;
    };
    render();
    EXPECT_TRUE(top() && bottom());

    int first = 0, second = 0;
    dissolve.ShowSelf(-500, 1, [&] { ++first; });
    world.frames(1);
    float begun = dissolve.currentHeight;
    EXPECT_LT(begun, 1000);
    // The first argument is a change, not a target: begun - begun = 0. The call replaces the
    // running one, whose callback is never called. At height 0 the samples at 0.15 vanish and
    // those at -0.15 stay.
    dissolve.ShowSelf(-begun, 1, [&] { ++second; }); // continues from the current height
    world.run(1.1);
    render();
    EXPECT_EQ(first, 0);
    EXPECT_EQ(second, 1);
    EXPECT_NEAR(dissolve.currentHeight, 0, 0.01f);
    EXPECT_TRUE(!top() && bottom());
    // Each material slot keeps its own colour.
    EXPECT_GT(colorAt({-0.3f, -0.15f, -0.25f}).r, colorAt({0.3f, -0.15f, -0.25f}).r + 0.2f);
    EXPECT_NE(chair.sharedMaterial(0), red.get());

    dissolve.ShowSelfNow(-10);
    render();
    EXPECT_FALSE(top() || bottom());
    dissolve.setEnabled(false);
    render();
    EXPECT_TRUE(top() && bottom());

    Material* copy = chair.sharedMaterial(0);
    // The last round has i = 999 and leaves the controller disabled, so the shared list must be
    // empty afterwards. The same copy has to serve each round, or new materials would pile up.
    for (int i = 0; i < 1000; ++i) dissolve.setEnabled(i % 2 == 0);
    EXPECT_EQ(chair.sharedMaterial(0), copy);
    EXPECT_EQ(GameObjectDissolveController::allControllers->size(), 0u);
    SceneObject::destroyNow(dissolve);
    world.frames(1);
    // The original materials are restored.
    EXPECT_EQ(chair.sharedMaterials(), (std::vector<Keep<Material>>{red, green}));

    // An object that is dissolved by its material stays visible after a controller has shown it.
    for (auto& material : {red, green}) {
        material->setFloat("_UseDissolve", 1), material->setFloat("_DissolveHeight", -1000);
        for (auto keyword : {"_USEDISSOLVE_ON", "REQUIRES_WORLD_SPACE_POS_INTERPOLATOR"})
            material->setKeyword(keyword, true);
    }
    render();
    EXPECT_FALSE(top() || bottom());
    // The controller exists only for a moment, but the object must stay visible after it, although
    // a height of -1000 had hidden it.
    SceneObject::destroyNow(chair.object().add<GameObjectDissolveController>());
    render();
    EXPECT_TRUE(top() && bottom());
}

static Keep<WorldSpaceDissolveRenderFeature> addWorldDissolve() {
    auto feature = make<WorldSpaceDissolveRenderFeature>();
    feature->settings.enable = false;
    feature->settings.worldDissolveShader = Shader::find("Pipeline/Effect/WorldDissolve");
    // Dissolved pixels turn blue, which sets them apart from the red and green objects. Without
    // noise, the edge lies where the distance puts it.
    feature->settings.backgroundColor = {0, 0, 1, 1};
    feature->settings.noiseIntensity = 0;
    auto renderer = make<CameraRenderer>();
    renderer->features.push_back(feature);
    Quality::current().pipeline().renderers = {renderer};
    return feature;
}

TEST_F(Studio, TheWorldDissolvesWithItsTransparentObjects) {
    addWorldDissolve()->settings.passEvent = PassPoint::BeforeTransparent;
    put(Mesh::quad(), unlit({1, 0, 0, 0.9f}), {-0.6f, 0, 0});
    put(Mesh::box(Vector3(2)), unlit({0, 1, 0, 0.9f}), {3, 0, 8});
    auto& edge = world.create("Edge").add<WorldSpaceDissolveController>();
    edge.dissolveCenter = eye.position(), edge.dissolveDistance = 4, edge.dissolveLerp = 0.5f;
    render();
    EXPECT_GT(colorAt({-0.6f, 0, 0}).r, 0.6f);
    EXPECT_LT(colorAt({2.5f, 0, 7}).g, 0.3f);
    edge.setEnabled(false);
    render();
    EXPECT_GT(colorAt({2.5f, 0, 7}).g, 0.6f);
}

TEST_F(Studio, TheWorldDissolvesEvenWhenTheDepthTextureIsOff) {
    auto feature = addWorldDissolve();
    PipelineAsset& pipeline = Quality::current().pipeline();
    camera.data.depthTexture = CameraOption::Off; // as with the game's settings
    put(Mesh::quad(), unlit({1, 0, 0, 1}), {-0.6f, 0, 0});
    put(Mesh::box(Vector3(4)), unlit({0, 1, 0, 1}), {3, 0, 8});
    Vector3 near(-0.6f, 0, 0), far(1.5f, 0, 6);
    render();
    EXPECT_TRUE(isRed(colorAt(near)) && isGreen(colorAt(far)));

    auto& edge = world.create("Edge").add<WorldSpaceDissolveController>();
    edge.dissolveCenter = eye.position(), edge.dissolveDistance = 4, edge.dissolveLerp = 0.5f;
    render();
    EXPECT_TRUE(isRed(colorAt(near)));
    EXPECT_GT(colorAt(far).b, 0.6f);
    EXPECT_LT(colorAt(far).g, 0.3f);
    // The pipeline's depth texture is on only while the controller is active, although the camera
    // itself has it off.
    EXPECT_TRUE(pipeline.depthTexture);
    edge.setEnabled(false);
    render();
    EXPECT_TRUE(isRed(colorAt(near)) && isGreen(colorAt(far)));
    EXPECT_FALSE(pipeline.depthTexture);
}

TEST(ShadowsAnimationPlay, ShowsOnePoseAfterTheOther) {
    TestWorld world;
    auto& play = world.create("Shadows").add<ShadowsAnimationPlay>();
    for (int i = 0; i < 3; ++i) play.shadowGOs.push_back(world.create("Pose"));
    play.timeStep = 0;
    std::string shown;
    // With a step of 0 the pose changes in each frame. Six frames hold two whole cycles, so 012
    // appears whichever pose comes first: a start at 1 gives 120120.
    for (int i = 0; i < 6; ++i) {
        world.frame(0.02f);
        for (int pose = 0; pose < 3; ++pose)
            if (play.shadowGOs[size_t(pose)]->isActive()) shown += std::to_string(pose);
    }
    EXPECT_EQ(shown.size(), 6u);
    EXPECT_NE(shown.find("012"), std::string::npos);
}
