#include "engine/graphics/renderer.h"
#include "engine/models/model.h"
#include "tests/support/test_world.h"

#include <cstring>

using namespace engine;

// A lever of two bones: one triangle that hangs on both, with a shape to open and a clip that moves the tip.
static Bytes lever() {
    std::vector<float> numbers{0, 0, 0, 1, 0, 0, 0, 2, 0,     // places
                               0, 0, 0.25f, 0, 0, 1,          // uv
                               1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, // weights
                               0, 0, 0, 0, 0, 0, 0, 0, 1,     // shape
                               0, 1, 3, 0, 0, 4, 0, 0};       // clip: two times, two places
    uint8_t joints[12] = {0, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
    Json json = parseJson(R"({"asset": {"version": "2.0"}, "scene": 0, "scenes": [{"nodes": [0]}],
        "nodes": [{"name": "lever", "children": [1, 2]}, {"name": "tip", "translation": [3, 0, 1], "rotation": [0, 0.7071068, 0, 0.7071068]},
                  {"name": "skin", "mesh": 0, "skin": 0}],
        "skins": [{"joints": [0, 1]}],
        "materials": [{"name": "steel", "pbrMetallicRoughness": {"roughnessFactor": 0.25}, "doubleSided": true}],
        "meshes": [{"name": "skin", "extras": {"targetNames": ["open"]}, "primitives": [{"material": 0, "targets": [{"POSITION": 4}],
                    "attributes": {"POSITION": 0, "TEXCOORD_0": 1, "WEIGHTS_0": 2, "JOINTS_0": 3}}]}],
        "animations": [{"name": "pull", "samplers": [{"input": 5, "output": 6}], "channels": [{"sampler": 0, "target": {"node": 1, "path": "translation"}}]}],
        "accessors": [{"bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3"},
                      {"bufferView": 0, "byteOffset": 36, "componentType": 5126, "count": 3, "type": "VEC2"},
                      {"bufferView": 0, "byteOffset": 60, "componentType": 5126, "count": 3, "type": "VEC4"},
                      {"bufferView": 1, "componentType": 5121, "count": 3, "type": "VEC4"},
                      {"bufferView": 0, "byteOffset": 108, "componentType": 5126, "count": 3, "type": "VEC3"},
                      {"bufferView": 0, "byteOffset": 144, "componentType": 5126, "count": 2, "type": "SCALAR"},
                      {"bufferView": 0, "byteOffset": 152, "componentType": 5126, "count": 2, "type": "VEC3"}],
        "bufferViews": [{"buffer": 0, "byteLength": 176}, {"buffer": 0, "byteOffset": 176, "byteLength": 12}],
        "buffers": [{"byteLength": 188}]})", "lever");
    std::string text = json.dump();
    text.resize((text.size() + 3) / 4 * 4, ' ');
    Bytes file;
    auto put = [&](const void* from, size_t size) { file.insert(file.end(), static_cast<const uint8_t*>(from), static_cast<const uint8_t*>(from) + size); };
    uint32_t binary = uint32_t(numbers.size() * 4 + 12), head[5] = {0x46546c67, 2, uint32_t(28 + text.size() + binary), uint32_t(text.size()), 0x4e4f534a};
    uint32_t next[2] = {binary, 0x004e4942};
    put(head, 20), put(text.data(), text.size()), put(next, 8), put(numbers.data(), numbers.size() * 4), put(joints, 12);
    return file;
}

struct ModelTest : testing::Test {
    TestWorld world;
    std::filesystem::path folder = files::temporaryFolder("models");
    ModelTest() {
        content().clear();
        files::write(folder / "lever.glb", lever());
        files::write(folder / "shaders/Lit.shader", files::readText(SOURCE_FOLDER "/content/shaders/Lit.shader"));
        content().addFolder(folder);
    }
    ~ModelTest() override {
        content().clear();
        std::filesystem::remove_all(folder);
    }
};

TEST_F(ModelTest, StandsInTheWorldWithItsBones) {
    auto& made = content().load<Template>("lever")->instantiate(world);
    SceneObject* tip = made.child("tip");
    ASSERT_TRUE(tip);
    EXPECT_TRUE(same(tip->localPosition(), Vector3(-3, 0, 1)));
    EXPECT_TRUE(same(tip->localRotation() * forward, Vector3(-1, 0, 0))); // mirrored: what looked along +x looks along -x
    auto* shown = made.inChildren<SkinnedMeshRenderer>();
    ASSERT_TRUE(shown);
    ASSERT_EQ(shown->bones.size(), 2u);
    EXPECT_EQ(shown->bones[0], &made);
    EXPECT_EQ(shown->bones[1], tip);
    const Mesh& mesh = *shown->sharedMesh;
    EXPECT_EQ(mesh.fault(), "");
    EXPECT_TRUE(same(mesh.vertices[1], Vector3(-1, 0, 0)));
    EXPECT_TRUE(same(mesh.uv[0][1], Vector2(0.25f, 1)));
    EXPECT_EQ(mesh.triangles(0), (std::vector<uint32_t>{0, 2, 1}));
    EXPECT_TRUE(same(mesh.normals[0], Vector3(0, 0, 1))); // still faces where it faced
    EXPECT_EQ(mesh.blendShape("open"), 0);
    EXPECT_NEAR(shown->sharedMaterial()->getFloat("_Smoothness"), 0.75f, 1e-5f);

    auto pull = content().load<Clip>("lever.glb#pull");
    EXPECT_EQ(pull->length, 1);
    pull->sample(made, 0.5f);
    EXPECT_TRUE(same(tip->localPosition(), Vector3(-3.5f, 0, 0)));
    EXPECT_EQ(content().load<Template>("lever.glb#tip")->instantiate(world).name(), "tip(Clone)");
    EXPECT_THROW(content().load<Template>("lever.glb#none"), Error);
}

TEST_F(ModelTest, DamagedFilesAreRefused) {
    const Bytes good = lever();
    chance().setSeed(3);
    for (int i = 0; i < 3000; ++i) {
        Bytes bad = good;
        if (i % 10 == 0) bad.resize(size_t(chance().range(0, int(good.size()))));
        for (int k = 0; k < 3 && !bad.empty(); ++k) { // digits are the claims about counts and places
            size_t at = size_t(chance().range(0, int(bad.size())));
            bad[at] = std::isdigit(bad[at]) ? uint8_t('0' + chance().range(0, 10)) : i % 2 ? uint8_t(chance().range(0, 256)) : bad[at];
        }
        try {
            Model model(bad, "bad");
            model.tree("");
            model.clip("");
            auto mesh = model.mesh("");
            EXPECT_EQ(mesh->fault(), "");
        } catch (const std::exception&) {}
    }
}

TEST_F(ModelTest, EverySampleModelCanBeMade) {
    auto models = files::list(SOURCE_FOLDER "/content/models", ".glb");
    if (models.empty()) GTEST_SKIP() << "there are no models here";
    content().addFolder(SOURCE_FOLDER "/content");
    for (auto& path : models) {
        auto& made = content().load<Template>("models/" + path.filename().string())->instantiate(world);
        made.visit([&](SceneObject& object) {
            auto* shown = object.get<Renderer>();
            if (Mesh* mesh = shown ? shown->shownMesh() : nullptr) {
                EXPECT_EQ(mesh->fault(), "") << object.name();
            }
        });
    }
}
