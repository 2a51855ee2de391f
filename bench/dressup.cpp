#include "engine/content/content.h"
#include "engine/graphics/gl/display.h"
#include "tests/game/dressup/fitting_room.h"

#include <benchmark/benchmark.h>

// Time to dress characters, and the frame time of a dressed crowd compared with plain skinned meshes of as many
// triangles.
using namespace fitting;

namespace {
// Twelve garments in three materials.
struct Clothes {
    Keep<DressMaterial> cloths[3] = {definition("cotton"), definition("wool"), definition("silk")};
    Keep<DressRendererAsset> body = rendererNamed("body");
    std::vector<Keep<DressSlotDataAsset>> garments;
    // With 77 segments, each garment has 3,000 vertices.
    explicit Clothes(int segments) {
        std::vector<std::string> bones;
        for (int i = 0; i < 40; ++i) bones.push_back("Bone" + std::to_string(i));
        auto shape = Mesh::sphere(0.4f, segments);
        auto texture = make<Texture>(128, 128, PixelFormat::RGBA8, false);
        for (int i = 0; i < 12; ++i)
            garments.push_back(dressItem("Thing" + std::to_string(i), *shape, SlotType(2 << i), *cloths[i % 3], texture,
                                         *body, bones));
    }
    void putOn(Avatar& avatar) {
        for (auto& item : garments) avatar.wear(item->asset->slotType, {item});
        avatar.combine();
    }
};
struct Quiet : LogHandler {
    void write(const LogLine&) override {}
};
}

// Without a GPU, so the texture atlas isn't drawn.
static void combineTwelveGarments(benchmark::State& state) {
    theLog().setHandler(std::make_shared<Quiet>());
    content().addFolder(BENCH_CONTENT);
    World world;
    Clothes clothes(77);
    Avatar avatar(world);
    clothes.putOn(avatar);
    for (auto _ : state) avatar.combiner->CombineSkinMesh(nullptr, true, 0);
    state.counters["vertices"] = double(avatar.data->GetRenderer(0, 0)->sharedMesh->vertexCount());
}
BENCHMARK(combineTwelveGarments)->Unit(benchmark::kMillisecond);

// Frame time of 20 moving figures. Argument 1: dressed; 0: each with a single plain mesh.
static void crowd(benchmark::State& state) {
    theLog().setHandler(std::make_shared<Quiet>());
    content().addFolder(BENCH_CONTENT);
    World world;
    Display display(world, {.width = 160, .height = 90});
    SceneObject& eye = world.create("Camera");
    eye.setPosition({0, 1, -6});
    eye.setTag("MainCamera");
    eye.add<Camera>();
    Clothes clothes(30); // 11,000 triangles for each avatar
    Avatar model(world);
    clothes.putOn(model);
    Keep<Mesh> whole = model.data->GetRenderer(0, 0)->sharedMesh->copy();
    auto triangles = whole->indices().list();
    whole->setSubmeshCount(0);
    whole->setSubmeshCount(1);
    whole->setTriangles(triangles);
    model.object.setActive(false);
    std::vector<SceneObject*> figures;
    for (int i = 0; i < 20; ++i) {
        Avatar one(world);
        one.object.setPosition({float(i % 5) - 2, 0, float(i / 5)});
        clothes.putOn(one);
        if (!state.range(0)) {
            SkinnedMeshRenderer& renderer = *one.data->GetRenderer(0, 0);
            renderer.sharedMesh = whole;
            renderer.clearBlock(1), renderer.clearBlock(2); // block 0 stays, so each figure has its own texture
            renderer.setSharedMaterials({renderer.sharedMaterial()});
        }
        figures.push_back(one.bones[1]);
    }
    float turn = 0;
    for (int i = 0; i < 3; ++i) world.frame(0.01f);
    for (auto _ : state) {
        for (SceneObject* figure : figures) figure->setLocalEulerAngles({0, turn += 0.1f, 0});
        world.frame(0.01f);
    }
    state.counters["calls"] = display.counts().calls;
    state.counters["triangles"] = display.counts().triangles;
}
BENCHMARK(crowd)->Arg(0)->Arg(1)->MinTime(1)->Unit(benchmark::kMillisecond);

// Twenty walking figures in skirts with four levels of detail each. The camera sees none of them, or one level of each.
static void skirts(benchmark::State& state) {
    theLog().setHandler(std::make_shared<Quiet>());
    content().addFolder(BENCH_CONTENT);
    World world;
    Camera& eye = world.create("Camera").add<Camera>();
    auto skirt = content().load<Template>("wardrobe/trousers/skirt_cloth.json");
    std::vector<SceneObject*> figures;
    std::vector<Renderer*> seen;
    for (int i = 0; i < 20; ++i) {
        figures.push_back(&world.create("Figure"));
        for (int level = 0; level < 4; ++level) {
            SceneObject& worn = skirt->instantiate(world, figures.back());
            if (level == 0 && state.range(0)) seen.push_back(worn.inChildren<SkinnedMeshRenderer>());
        }
    }
    auto frame = [&] {
        for (SceneObject* figure : figures) figure->move({0, 0, 0.01f}), figure->turn({0, 1, 0});
        world.frame(1 / 72.0f);
        for (Renderer* one : seen) one->shownMesh(&eye);
    };
    for (int i = 0; i < 10; ++i) frame();
    for (auto _ : state) frame();
}
BENCHMARK(skirts)->ArgName("seen")->Arg(0)->Arg(1)->MinTime(1)->Unit(benchmark::kMicrosecond);
