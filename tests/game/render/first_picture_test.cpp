/*
 * Adds an effect to an object late in a frame and checks pixels of that same frame, so an effect
 * that only becomes right one frame later fails here. A test builds its scene, then lookAfter
 * stores a change and renders; a callback at the AfterFrame stage carries the change out, and the
 * picture is read afterwards. Plain render calls before lookAfter draw what must already exist
 * when the change comes.
 */
#include "engine/graphics/liquid.h"
#include "game/render/decal_projector_helper.h"
#include "game/render/game_object_dissolve_controller.h"
#include "game/render/outline.h"
#include "game/render/world_space_dissolve.h"
#include "tests/support/studio.h"

using namespace engine;

namespace {
// Objects that are created late in a frame are drawn in the same frame, before their first frame callback.
struct FirstPictures : Studio {
    void lookAfter(const std::function<void()>& change) {
        late = change;
        render();
    }
    FirstPictures() {
        world.at(Stage::AfterFrame, [this] {
            // Emptying late before the call makes each change run once; frames without a stored
            // change pass through here untouched.
            if (auto now = std::exchange(late, nullptr)) now();
        });
    }
    std::function<void()> late;
};
}

TEST_F(FirstPictures, ShowOnlyTheVisiblePartOfAnOutline) {
    MeshRenderer& ball = put(Mesh::sphere(0.4f), unlit({1, 1, 1, 1}), {0, 0, 0});
    put(Mesh::quad(), unlit({0, 0.3f, 0, 1}), {0.5f, 0, -0.6f});
    MeshRenderer& other = put(Mesh::sphere(0.1f), unlit({1, 1, 1, 1}), {0, 5, 0});
    other.object().add<Outline>(); // shows through everything, and is the first one to use the shared materials
    render();
    lookAfter([&] {
        auto& outline = ball.object().add<Outline>();
        outline.OutlineMode(Outline::Mode::OutlineVisible);
        outline.OutlineColor({1, 0, 0, 1});
        outline.OutlineWidth(6);
    });
    auto beside = [&](float x, int sideways) {
        // The ball's radius is 0.4, so x = -0.4 and x = 0.4 are its sides, and the four pixels
        // outwards lead from there into the outline.
        Vector3 on = camera.worldToScreenPoint({x, 0, 0});
        return isRed(picture->pixel(int(on.x) + sideways, int(on.y)));
    };
    // The left side is free, but the quad at z = -0.6 stands in front of the right one, where this
    // mode must draw nothing.
    EXPECT_TRUE(beside(-0.4f, -4));
    EXPECT_FALSE(beside(0.4f, 4));
}

TEST_F(FirstPictures, ShowTheLevelOfALiquid) {
    auto water = Material::of("Liquid");
    water->setColor("_BaseColor", {1, 1, 1, 1});
    MeshRenderer& bottle = put(Mesh::box(Vector3(0.8f)), water, {0, 0, 0});
    sun({20, 0, 0});
    lookAfter([&] { bottle.object().add<Liquid>().level = 0.5f; });
    // Both points are on the box's front face, one below the surface of the half-full liquid and
    // one above it.
    EXPECT_GT(brightness(colorAt({0, -0.2f, -0.4f})), 0.2f);
    EXPECT_LT(brightness(colorAt({0, 0.3f, -0.4f})), 0.02f);
}

TEST_F(FirstPictures, HideObjectsThatStartDissolved) {
    MeshRenderer& chair = put(Mesh::box(Vector3(0.8f)), Material::plain({1, 1, 1, 1}), {0, 0, 0});
    // The box reaches down only to y = -0.4, so at a height of -10 nothing of it is left to see.
    lookAfter([&] { chair.object().add<GameObjectDissolveController>().currentHeight = -10; });
    EXPECT_LT(brightness(colorAt({0, 0, -0.4f})), 0.02f);
}

TEST_F(FirstPictures, ShowANewStickerOnTop) {
    put(Mesh::box(Vector3(1)), Material::plain({0.8f, 0.8f, 0.8f, 1}), {0, 0, 0});
    auto stick = [&](const Color& color) {
        SceneObject& sticker = world.create("Sticker");
        auto& projector = sticker.add<DecalProjector>();
        projector.material = Material::of("Decal");
        projector.material->setColor("_BaseColor", color);
        projector.pivot = Vector3(0);
        sticker.add<DecalProjectorHelper>().ProjectDecal({0, 0, -0.6f}, forward, up, {0.6f, 0.6f}, 0.3f);
    };
    // These two are drawn once before the third comes, which then has to cover stickers that are
    // already in place.
    stick({1, 0, 0, 1}), stick({0, 1, 0, 1});
    render();
    lookAfter([&] { stick({0, 0, 1, 1}); });
    EXPECT_GT(colorAt({0, 0, -0.5f}).b, colorAt({0, 0, -0.5f}).g + 0.2f);
}

TEST_F(FirstPictures, ShowTheDissolvedWorld) {
    auto feature = make<WorldSpaceDissolveRenderFeature>();
    // The feature starts switched off, so blue can only appear if a controller switches it on.
    feature->settings.enable = false;
    feature->settings.worldDissolveShader = Shader::find("Pipeline/Effect/WorldDissolve");
    feature->settings.backgroundColor = {0, 0, 1, 1};
    feature->settings.noiseIntensity = 0;
    auto renderer = make<CameraRenderer>();
    renderer->features.push_back(feature);
    PipelineAsset& pipeline = Quality::current().pipeline();
    pipeline.renderers = {renderer};
    put(Mesh::box(Vector3(4)), unlit({0, 1, 0, 1}), {0, 0, 8});
    std::vector<Ref<WorldSpaceDissolveController>> edges;
    auto begin = [&] {
        edges.push_back(world.create("Edge").add<WorldSpaceDissolveController>());
        edges.back()->dissolveDistance = 4, edges.back()->dissolveLerp = 0.5f;
    };
    lookAfter(begin); // in the very first picture
    EXPECT_GT(colorAt({0, 0, 6}).b, 0.6f);
    // The new edge begins before the old one ends, so the end of the old one must not switch the
    // effect off.
    lookAfter([&] { begin(), edges[0]->object().destroyNow(); }); // as when the next scene has its own edge
    EXPECT_GT(colorAt({0, 0, 6}).b, 0.6f);
    edges[1]->object().destroyNow();
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, 6})));
    EXPECT_FALSE(pipeline.depthTexture);
}
