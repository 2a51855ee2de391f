/*
 * Builds a small glTF binary in memory, writes variants of it to a temporary folder, loads them
 * through the shared content store and compares the resulting objects, meshes, materials and clips
 * with values worked out by hand. A callback edits the JSON before the file is put together, while
 * the binary numbers stay the same, so several tests point accessors at other offsets in these
 * numbers. The imported scene is the file mirrored in x, which explains the negative x values and
 * swapped triangle corners. Two tests read the sample models in the source folder and are skipped
 * if there are none.
 */
#include "engine/graphics/lod_group.h"
#include "engine/graphics/renderer.h"
#include "engine/models/model.h"
#include "engine/physics/collider.h"
#include "tests/support/test_world.h"

#include <cstring>

using namespace engine;

// A glTF file with a lever: a triangle weighted to two bones, a blend shape "open", and a clip that moves the tip.
static Bytes lever(const std::function<void(Json&)>& change = {}) {
    // These 44 floats take 176 bytes. The JSON addresses them by byte offset: positions at 0, uv
    // at 36, weights at 60, blend shape at 108, times at 144 and clip positions at 152. Some tests
    // read them across these borders or as another type, so inserting or changing a number can
    // affect tests far from here.
    std::vector<float> numbers{0, 0, 0,     1, 0, 0, 0, 2, 0,          // positions
                               0, 0, 0.25f, 0, 0, 1,                   // uv
                               1, 0, 0,     0, 1, 0, 0, 0, 1, 0, 0, 0, // weights
                               0, 0, 0,     0, 0, 0, 0, 0, 1,          // blend shape
                               0, 1, 3,     0, 0, 4, 0, 0};            // clip: two times, two positions
    // Each vertex has four bone slots, of which only the first has a weight: vertex 0 follows
    // joint 0, the lever, while vertices 1 and 2 follow joint 1, the tip.
    uint8_t joints[12] = {0, 1, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0};
    // There are accessors 0 to 6 and nodes 0 to 2 here, so the first one that a test appends is
    // accessor 7 or node 3. Buffer view 0 holds the floats, and view 1 the joints after them.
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
        "buffers": [{"byteLength": 188}]})",
                          "lever");
    // Changes have to come before the dump, because the header contains the length of the final
    // text.
    if (change) change(json);
    std::string text = json.dump();
    // Chunks have to end on a multiple of four bytes, and JSON is padded with spaces: 1001
    // characters become 1004. The binary chunk has 188 bytes and needs no padding.
    text.resize((text.size() + 3) / 4 * 4, ' ');
    Bytes file;
    auto put = [&](const void* from, size_t size) {
        file.insert(file.end(), static_cast<const uint8_t*>(from), static_cast<const uint8_t*>(from) + size);
    };
    // The 28 bytes are the file header of 12 and two chunk headers of 8 each. The length of the
    // text includes its padding.
    uint32_t binary = uint32_t(numbers.size() * 4 + 12),
             head[5] = {0x46546c67, 2, uint32_t(28 + text.size() + binary), uint32_t(text.size()), 0x4e4f534a};
    uint32_t next[2] = {binary, 0x004e4942};
    // The head already ends with the header of the JSON chunk, so the text has to follow it
    // directly.
    put(head, 20), put(text.data(), text.size()), put(next, 8), put(numbers.data(), numbers.size() * 4),
        put(joints, 12);
    return file;
}

// The content store is shared by all tests of the program, so it is cleared before and after each
// test here. Otherwise a test could find the models of another one.
struct ModelTest : testing::Test {
    TestWorld world;
    std::filesystem::path folder = files::temporaryFolder("models");
    ModelTest() {
        content().clear();
        files::write(folder / "lever.glb", lever());
        // Copies the real shaders, because they stay cached for all later tests.
        std::filesystem::copy(SOURCE_FOLDER "/content/shaders", folder / "shaders",
                              std::filesystem::copy_options::recursive);
        // The tests write more files into the folder after this call and rely on the store finding
        // them.
        content().addFolder(folder);
    }
    ~ModelTest() override {
        // The store is emptied first, so that it no longer refers to the folder when that is
        // deleted.
        content().clear();
        std::filesystem::remove_all(folder);
    }
};

TEST_F(ModelTest, IsInstantiatedWithItsBones) {
    auto& made = content().load<Template>("lever")->instantiate(world);
    SceneObject* tip = made.child("tip");
    ASSERT_TRUE(tip);
    // The file has (3, 0, 1).
    EXPECT_TRUE(same(tip->localPosition(), Vector3(-3, 0, 1)));
    EXPECT_TRUE(same(tip->localRotation() * forward, Vector3(-1, 0, 0))); // mirrored: +x becomes -x
    auto* shown = made.inChildren<SkinnedMeshRenderer>();
    ASSERT_TRUE(shown);
    ASSERT_EQ(shown->bones.size(), 2u);
    // The skin's joints are nodes 0 and 1. Node 0 is the root of the scene and therefore the
    // instantiated object itself.
    EXPECT_EQ(shown->bones[0], &made);
    EXPECT_EQ(shown->bones[1], tip);
    const Mesh& mesh = *shown->sharedMesh;
    EXPECT_EQ(mesh.validationError(), "");
    EXPECT_TRUE(same(mesh.vertices[1], Vector3(-1, 0, 0)));
    // The file has (0.25, 0): v is counted from the other end, so it becomes 1 - 0.
    EXPECT_TRUE(same(mesh.uv[0][1], Vector2(0.25f, 1)));
    // The file lists 0, 1, 2. Mirroring alone would turn the triangle's face away, so two corners
    // are swapped as well.
    EXPECT_EQ(mesh.triangles(0), (std::vector<uint32_t>{0, 2, 1}));
    EXPECT_TRUE(same(mesh.normals[0], Vector3(0, 0, 1))); // the triangle still faces the same way
    EXPECT_EQ(mesh.blendShape("open"), 0);
    // Smoothness is 1 - roughness, here 1 - 0.25.
    EXPECT_NEAR(shown->sharedMaterial()->getFloat("_Smoothness"), 0.75f, 1e-5f);

    auto pull = content().load<Clip>("lever.glb#pull");
    EXPECT_EQ(pull->length, 1);
    pull->sample(made, 0.5f);
    // Halfway between the keys (3, 0, 0) and (4, 0, 0). A key replaces the whole position, so z
    // goes from the node's 1 to 0.
    EXPECT_TRUE(same(tip->localPosition(), Vector3(-3.5f, 0, 0)));
    EXPECT_EQ(content().load<Template>("lever.glb#tip")->instantiate(world).name(), "tip(Clone)");
    EXPECT_THROW(content().load<Template>("lever.glb#none"), Error);
}

TEST_F(ModelTest, ErrorsNameThePartsThatTheModelHas) {
    auto errorOf = [](const char* address, const Class& type) -> std::string {
        try {
            content().load(address, type);
        } catch (const Error& error) {
            return error.what();
        }
        return "";
    };
    // Names are case-sensitive. The message lists parts of the requested type: nodes for a
    // template, meshes for a mesh.
    EXPECT_EQ(errorOf("lever.glb#Tip", classOf<Template>()), "lever.glb: there is no Tip among its nodes, but tip");
    EXPECT_EQ(errorOf("lever.glb#rod", classOf<Mesh>()), "lever.glb: there is no rod among its meshes, but skin");
}

TEST_F(ModelTest, NumberedCopiesOfCollidersAreColliders) {
    files::write(folder / "tent.glb", lever([](Json& json) {
                     json["nodes"] = Json::parse(R"([{"name": "tent", "mesh": 0, "children": [1, 2]},
                         {"name": "tent_collider", "mesh": 0}, {"name": "tent_collider.001", "mesh": 0}])");
                     // The skin and the clip refer to nodes by index, and these indices now belong
                     // to other nodes.
                     json.erase("skins"), json.erase("animations");
                 }));
    auto& tent = content().load<Template>("tent")->instantiate(world);
    // Both the plain name and the one ending in .001 become boxes without a renderer, so only the
    // tent itself is drawn.
    EXPECT_EQ(tent.allInChildren<BoxCollider>().size(), 2u);
    EXPECT_EQ(tent.allInChildren<Renderer>().size(), 1u);
}

TEST_F(ModelTest, PropsCanHaveTheNameOfTheirModel) {
    files::write(folder / "lever.json",
                 std::string_view(R"({"template": "lever.glb", "children": [{"name": "Knob"}]})"));
    // The bare name now fits both lever.json and lever.glb, and the JSON file wins. It names its
    // template with the extension, so it reaches the model and not itself.
    EXPECT_TRUE(content().load<Template>("lever")->instantiate(world).child("Knob"));
    EXPECT_EQ(content().load<Template>("lever#tip")->instantiate(world).name(),
              "tip(Clone)"); // only the model has a tip
}

// Levels of detail depend on how large the object appears, wherever its mesh lies relative to the node.
TEST_F(ModelTest, ObjectsWithLevelsOfDetailKnowTheirSize) {
    files::write(folder / "jar.glb", lever([](Json& json) {
                     json["nodes"] = Json::parse(R"([{"name": "jar", "mesh": 0}, {"name": "jar_LOD1", "mesh": 0}])");
                     // The scene lists only node 0 by default, so the second level has to be added
                     // as another root.
                     json["scenes"][0]["nodes"] = {0, 1};
                     json.erase("skins"), json.erase("animations");
                 }));
    auto* group = content().load<Template>("jar")->instantiate(world).inChildren<LodGroup>();
    ASSERT_TRUE(group);
    ASSERT_EQ(group->levels.size(), 2u);
    // These are copies, because the recalculation below overwrites both fields of the group.
    float size = group->size;
    Vector3 center = group->center;
    group->recalculateBounds(); // measures the actual meshes
    EXPECT_NEAR(size, group->size, 1e-4f);
    EXPECT_TRUE(same(center, group->center));
    // The triangle is 1 wide, 2 high and flat, so its largest extent is 2.
    EXPECT_NEAR(size, 2, 1e-4f);
}

TEST_F(ModelTest, FilesOfOtherToolsAreReadCorrectly) {
    // The counter gives each variant a file of its own: other1.glb, other2.glb and so on.
    auto load = [&, count = 0](const std::function<void(Json&)>& change) mutable {
        std::string name = "other" + std::to_string(++count) + ".glb";
        files::write(folder / name, lever(change));
        return name;
    };
    std::string packed = load([](Json& json) { json["extensionsRequired"] = {"KHR_draco_mesh_compression"}; });
    EXPECT_THROW(content().load<Template>(packed), Error); // unsupported compression

    // Two siblings have the same name, and the second one is the skin's second bone.
    std::string twins = load([](Json& json) {
        json["nodes"].push_back({{"name", "tip"}});
        json["nodes"][0]["children"] = {1, 3, 2};
        json["skins"][0]["joints"] = {0, 3};
    });
    auto& made = content().load<Template>(twins)->instantiate(world);
    // Child 1 is node 3. A search for the bone by its name would end at node 1, the first sibling
    // called tip.
    EXPECT_EQ(made.inChildren<SkinnedMeshRenderer>()->bones[1], made.childAt(1));

    // Of eight bones per vertex, the four with the largest weights are kept, and their weights add up to 1.
    std::string heavy = load([](Json& json) {
        Json& attributes = json["meshes"][0]["primitives"][0]["attributes"];
        // Each vertex now has the weight 1 twice, for the same bone. The sum of 2 has to be scaled
        // back to 1.
        attributes["JOINTS_1"] = attributes["JOINTS_0"], attributes["WEIGHTS_1"] = attributes["WEIGHTS_0"];
    });
    for (auto& four : content().load<Mesh>(heavy)->fourBones())
        EXPECT_NEAR(four.weights[0] + four.weights[1] + four.weights[2] + four.weights[3], 1, 1e-5f);
    auto weighted = content().load<Mesh>(heavy);
    float sum = 0;
    for (const BoneWeight& weight : weighted->boneWeights) sum += weight.weight;
    EXPECT_NEAR(sum, 3, 1e-5f); // of three vertices

    // A mesh with two skins follows the bones of each.
    std::string shared = load([](Json& json) {
        json["nodes"].push_back({{"name", "second"}, {"mesh", 0}, {"skin", 1}});
        json["nodes"][0]["children"] = {1, 2, 3};
        // Vertex 1 uses joint index 1, which is the tip in the first skin {0, 1} but the lever in
        // {1, 0, 2}. The third joint makes the numbers of bind poses differ.
        json["skins"].push_back({{"joints", {1, 0, 2}}});
    });
    auto& pair = content().load<Template>(shared)->instantiate(world);
    auto *one = pair.child("skin")->get<SkinnedMeshRenderer>(),
         *other = pair.child("second")->get<SkinnedMeshRenderer>();
    // Bind poses belong to the skin, so the two renderers cannot share one mesh although the file
    // has only one.
    EXPECT_EQ(one->sharedMesh->bindPoses.size(), 2u);
    EXPECT_EQ(other->sharedMesh->bindPoses.size(), 3u);
    Mesh first, second;
    one->bake(first), other->bake(second);
    EXPECT_FALSE(same(first.vertices[1], second.vertices[1])); // follows the tip in one skin and the lever in the other

    // Only the second primitive has normals, so those of the first one are computed.
    std::string half = load([](Json& json) {
        // This is accessor 7. It reads the weights from byte 60 on as vectors of three: (1, 0, 0),
        // (0, 1, 0), (0, 0, 1).
        json["accessors"].push_back(
            {{"bufferView", 0}, {"byteOffset", 60}, {"componentType", 5126}, {"count", 3}, {"type", "VEC3"}});
        json["meshes"][0]["primitives"].push_back({{"attributes", {{"POSITION", 0}, {"NORMAL", 7}}}});
    });
    auto normals = content().load<Mesh>(half)->normals;
    // Both primitives end up in one mesh with three vertices each, so index 4 below is the second
    // vertex of the second primitive.
    ASSERT_EQ(normals.size(), 6u);
    EXPECT_TRUE(same(normals[0], Vector3(0, 0, 1)));
    EXPECT_TRUE(same(normals[4], Vector3(0, 1, 0)));

    // Files can set a blend shape to 50 %, and disable looping for a clip that ends as it began.
    std::string smiling = load([](Json& json) {
        json["nodes"][2]["weights"] = {0.5f};
        // The clip's two positions are now the first two offsets of the blend shape, both (0, 0,
        // 0), so it ends as it began.
        json["accessors"][6]["byteOffset"] = 108;
        json["animations"][0]["extras"]["loops"] = false;
    });
    auto* face = content().load<Template>(smiling)->instantiate(world).inChildren<SkinnedMeshRenderer>();
    // The file counts weights from 0 to 1, the renderer from 0 to 100.
    EXPECT_EQ(face->blendShapeWeight(0), 50);
    EXPECT_FALSE(content().load<Clip>(smiling + "#pull")->loops);
}

// The file's coordinates are those of a mirror image in x.
TEST_F(ModelTest, GeometryIsMirroredAsAWhole) {
    auto load = [&, count = 0](const std::function<void(Json&)>& change) mutable {
        std::string name = "mirrored" + std::to_string(++count) + ".glb";
        files::write(folder / name, lever(change));
        return name;
    };
    // A node whose matrix turns, stretches and mirrors: (1, 2, 3) is at (12, 2, 3).
    std::string bent = load([](Json& json) {
        // The matrix is listed by columns: x goes to (0, 0, 2), y to (0, 1, 0), z to (3, 0, 0),
        // and the origin to (3, 0, 1). So (1, 2, 3) arrives at x = 3 * 3 + 3 = 12, y = 2 and z = 2
        // + 1 = 3. The determinant is -6, which a rotation with positive scales cannot reproduce.
        json["nodes"][1] = {{"name", "tip"}, {"matrix", {0, 0, 2, 0, 0, 1, 0, 0, 3, 0, 0, 0, 3, 0, 1, 1}}};
    });
    SceneObject& tip = *content().load<Template>(bent)->instantiate(world).child("tip");
    EXPECT_LT(distance(tip.toWorld({-1, 2, 3}), {-12, 2, 3}), 1e-4f);

    // Strips and fans of four vertices. Each second triangle of a strip is listed the other way round.
    for (auto [mode, expected] : {std::pair(5, std::vector<uint32_t>{0, 2, 1, 2, 3, 1}), {6, {0, 2, 1, 0, 3, 2}}}) {
        std::string strip = load([mode = mode](Json& json) {
            // The fourth position is read from the uv numbers that follow the first three. Only
            // the indices matter here.
            json["accessors"][0]["count"] = 4;
            Json& primitive = json["meshes"][0]["primitives"][0];
            // The whole primitive is replaced, because the other attributes have just three
            // entries for what are now four vertices.
            primitive = {{"mode", mode}, {"attributes", {{"POSITION", 0}}}};
        });
        // In the file, the strip stands for 0 1 2 and 2 1 3, the fan for 0 1 2 and 0 2 3. Swapping
        // the last two corners of each triangle gives the expected lists.
        EXPECT_EQ(content().load<Mesh>(strip)->triangles(0), expected) << mode;
    }

    // Bind poses are D M D, where D mirrors x. Their numbers are those at the beginning of the file.
    std::string posed = load([](Json& json) {
        json["skins"][0]["inverseBindMatrices"] = 7;
        json["accessors"].push_back({{"bufferView", 0}, {"componentType", 5126}, {"count", 2}, {"type", "MAT4"}});
        // This is accessor 8. The first tangent starts at byte 128, near the end of the blend
        // shape, and is (0, 0, 0, 1).
        json["accessors"].push_back(
            {{"bufferView", 0}, {"byteOffset", 128}, {"componentType", 5126}, {"count", 3}, {"type", "VEC4"}});
        json["meshes"][0]["primitives"][0]["attributes"]["TANGENT"] = 8;
    });
    auto mesh = content().load<Mesh>(posed);
    const float numbers[16] = {0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 0.25f, 0, 0, 1, 1};
    Matrix file(1), mirror = placement(Vector3(0), noRotation, {-1, 1, 1});
    // glTF stores matrices column by column, so each four numbers fill one column.
    for (int i = 0; i < 16; ++i) file[i / 4][i % 4] = numbers[i];
    // Multiplying by the mirror on both sides negates the entries for which either the row or the
    // column is x, but not both. The 1 at the end of the first column becomes -1.
    EXPECT_EQ(mesh->bindPoses[0], mirror * file * mirror);
    // The sign in w tells to which side the bitangent points, and mirroring reverses it.
    EXPECT_EQ(mesh->tangents[0].w, -1); // 1 in the file
}

// The keys of a cubic spline have an incoming and an outgoing tangent: x begins at 0 and ends at 3 with a slope of 1.
TEST_F(ModelTest, ClipsFollowTheirSplines) {
    files::write(folder / "spline.glb", lever([](Json& json) {
                     json["animations"][0]["samplers"][0]["interpolation"] = "CUBICSPLINE";
                     // Six vectors from byte 104 on make two keys of incoming tangent, value and
                     // outgoing tangent. The first key is all zeros; the second has (1, 0, 1), (3,
                     // 0, 0) and (4, 0, 0).
                     json["accessors"][6]["byteOffset"] = 104, json["accessors"][6]["count"] = 6;
                 }));
    auto& made = content().load<Template>("spline.glb")->instantiate(world);
    content().load<Clip>("spline.glb#pull")->sample(made, 0.5f);
    // Halfway, a cubic Hermite curve takes 1/2 of both values, 1/8 of the first key's outgoing
    // tangent and -1/8 of the second key's incoming one. That is x = 3 / 2 - 1 / 8 = 1.375,
    // mirrored to -1.375, and z = -1 / 8.
    EXPECT_LT(distance(made.child("tip")->localPosition(), {-(0.5f * 3 - 0.125f), 0, -0.125f}), 1e-4f);
}

TEST_F(ModelTest, TexturesUseTheSettingsInTheFile) {
    Bytes png = Texture::plain({0.5f, 0.5f, 0.5f, 1})->toPng();
    files::write(folder / "100% grey.png", png);
    files::write(folder / "painted.glb", lever([](Json& json) {
                     // The address is percent-encoded: %25 stands for the percent sign and %20 for
                     // the space in the file's name.
                     json["images"] = {{{"uri", "100%25%20grey.png"}}};
                     // These are glTF's codes for clamping, mirrored repetition and the nearest
                     // texel.
                     json["samplers"] = {{{"wrapS", 33071}, {"wrapT", 33648}, {"magFilter", 9728}}};
                     json["textures"] = {{{"source", 0}, {"sampler", 0}}};
                     Json& material = json["materials"][0];
                     material["pbrMetallicRoughness"]["baseColorTexture"] = {
                         {"index", 0},
                         {"extensions", {{"KHR_texture_transform", {{"scale", {2, 4}}, {"offset", {0.5f, 0.25f}}}}}}};
                     material["occlusionTexture"] = {{"index", 0}, {"texCoord", 1}, {"strength", 0.5f}};
                     material["alphaMode"] = "MASK", material["alphaCutoff"] = 0.3f;
                 }));
    auto steel = content().load<Material>("painted.glb");
    Texture *color = steel->getTexture("_BaseMap"), *shade = steel->getTexture("_OcclusionMap");
    ASSERT_TRUE(color && shade);
    EXPECT_FALSE(color->isLinear()); // the same picture is loaded twice: as colours and as linear data
    EXPECT_TRUE(shade->isLinear());
    EXPECT_EQ(color->wrapU, WrapMode::Clamp);
    EXPECT_EQ(color->wrapV, WrapMode::Mirror);
    EXPECT_EQ(color->filter, FilterMode::Point);
    // The file's v runs the other way. With v = 1 - V, its 4 v + 0.25 becomes V' = 1 - 4 (1 - V) -
    // 0.25 = 4 V - 3.25, so the offset depends on the scale too.
    EXPECT_EQ(steel->getVector("_BaseMap_ST"), Vector4(2, 4, 0.5f, 1 - 4 - 0.25f));
    EXPECT_EQ(steel->getFloat("_OcclusionMapUv"), 1);
    EXPECT_EQ(steel->getFloat("_BaseMapUv"), 0);
    EXPECT_EQ(steel->getFloat("_OcclusionStrength"), 0.5f);
    EXPECT_EQ(steel->getFloat("_AlphaClip"), 1);
    EXPECT_EQ(steel->getFloat("_Cutoff"), 0.3f);
    EXPECT_EQ(steel->getFloat("_Cull"), 0) << "both sides are visible";

    files::write(
        folder / "lamp.glb", lever([](Json& json) {
            json["materials"][0]["emissiveFactor"] = {0.5f, 0, 0};
            // The strength multiplies the factor: 0.5 * 8 = 4, so the red checked below exceeds 1.
            json["materials"][0]["extensions"]["KHR_materials_emissive_strength"]["emissiveStrength"] = 8;
            json["materials"].push_back({{"name", "sign"}, {"extensions", {{"KHR_materials_unlit", Json::object()}}}});
        }));
    files::write(folder / "window.glb", lever([](Json& json) {
                     json["materials"][0]["extensions"]["KHR_materials_transmission"]["transmissionFactor"] = 1;
                 }));
    auto glass = content().load<Material>("window.glb");
    EXPECT_EQ(glass->getFloat("_Surface"), 1);
    // The file sets no base colour, whose alpha is 1 by default. The low alpha therefore comes
    // from the transmission.
    EXPECT_LT(glass->getColor("_BaseColor").a, 0.3f);
    EXPECT_GT(content().load<Material>("lamp.glb")->getColor("_EmissionColor").r, 1);
    EXPECT_EQ(content().load<Material>("lamp.glb#sign")->shader(), Material::of("Unlit")->shader());
}

TEST_F(ModelTest, DamagedFilesAreRefused) {
    const Bytes good = lever();
    // A fixed seed repeats the same damage in every run, so a failure can be reproduced.
    chance().setSeed(3);
    for (int i = 0; i < 3000; ++i) {
        Bytes bad = good;
        // Every tenth copy is cut off at a random length, which may be 0. The loop below checks
        // for that before it picks a byte.
        if (i % 10 == 0) bad.resize(size_t(chance().range(0, int(good.size()))));
        for (int k = 0; k < 3 && !bad.empty(); ++k) { // changed digits corrupt counts and offsets
            size_t at = size_t(chance().range(0, int(bad.size())));
            // A digit is replaced by a digit, which mostly leaves the JSON readable, so that the
            // damage gets past the parser. Other bytes change only in odd rounds, to any value.
            bad[at] = std::isdigit(bad[at]) ? uint8_t('0' + chance().range(0, 10))
                      : i % 2               ? uint8_t(chance().range(0, 256))
                                            : bad[at];
        }
        try {
            Model model(bad, "bad");
            model.tree("");
            model.clip("");
            auto mesh = model.mesh("");
            // Both outcomes are fine, an exception or a mesh, but a mesh that was loaded has to be
            // valid.
            EXPECT_EQ(mesh->validationError(), "");
        } catch (const std::exception&) {}
    }
}

TEST_F(ModelTest, AllSampleModelsCanBeInstantiated) {
    auto models = files::list(SOURCE_FOLDER "/content/models", ".glb");
    if (models.empty()) GTEST_SKIP() << "there are no models here";
    content().addFolder(SOURCE_FOLDER "/content");
    for (auto& path : models) {
        auto& made = content().load<Template>("models/" + path.filename().string())->instantiate(world);
        made.visit([&](SceneObject& object) {
            auto* shown = object.get<Renderer>();
            // Objects without a renderer and renderers without a mesh are passed over.
            if (Mesh* mesh = shown ? shown->shownMesh() : nullptr) {
                EXPECT_EQ(mesh->validationError(), "") << object.name();
            }
        });
    }
}

// Returns the volume of each closed part of a mesh; it is negative if the triangles face inwards.
static std::vector<float> closedVolumes(const Mesh& mesh) {
    std::map<std::array<long, 3>, size_t> points; // by position, because texture seams duplicate vertices
    std::vector<size_t> corners, parts;
    for (uint32_t index : mesh.triangles()) {
        // Positions are rounded to 1/100000 of a unit, so that corners with tiny differences count
        // as one point.
        Vector3 at = mesh.vertices[index] * 1e5f;
        // The next free number is the size of the map before insertion. A known position keeps the
        // number it already has.
        size_t point = points.try_emplace({lround(at.x), lround(at.y), lround(at.z)}, points.size()).first->second;
        // Only a new point has a number equal to the size of this list. It starts as a part of its
        // own.
        if (point == parts.size()) parts.push_back(point);
        corners.push_back(point);
    }
    // Follows the links to the point that represents the whole part, and shortens the path on the
    // way.
    auto part = [&](size_t point) {
        while (parts[point] != point) point = parts[point] = parts[parts[point]];
        return point;
    };
    std::map<std::pair<size_t, size_t>, int> edges; // triangles on the left minus triangles on the right
    for (size_t i = 0; i < corners.size(); ++i) {
        size_t from = corners[i], to = corners[i % 3 == 2 ? i - 2 : i + 1];
        // The three corners of a triangle belong together, so triangles that share a point end up
        // in the same part.
        parts[part(from)] = part(to);
        // An edge is stored with its smaller point first. Two neighbours with the same facing run
        // along it in opposite directions, so their +1 and -1 cancel. Edges of collapsed
        // triangles, with equal ends, do not count.
        if (from < to) ++edges[{from, to}];
        if (from > to) --edges[{to, from}];
    }
    std::map<size_t, float> volumes;
    // This needs a second pass, because the representative of a part can change until all
    // triangles are joined.
    for (size_t i = 0; i < corners.size(); i += 3) {
        auto corner = [&](size_t k) { return mesh.vertices[mesh.triangles()[i + k]]; };
        // This is the signed volume of the tetrahedron between the triangle and the origin. For
        // (1, 0, 0), (0, 1, 0), (0, 0, 1) it is 1/6. Over a closed surface the parts outside
        // cancel, wherever the origin lies.
        volumes[part(corners[i])] += dot(corner(0), cross(corner(1), corner(2))) / 6;
    }
    for (auto& [edge, balance] : edges)
        if (balance) volumes.erase(part(edge.first)); // has a rim
    std::vector<float> result;
    for (auto& [_, volume] : volumes) result.push_back(volume);
    return result;
}

TEST_F(ModelTest, ClosedPartsOfTheSampleModelsFaceOutwards) {
    auto models = files::list(SOURCE_FOLDER "/content/models", ".glb");
    if (models.empty()) GTEST_SKIP() << "there are no models here";
    int count = 0;
    for (auto& path : models) {
        Bytes file = files::readBytes(path);
        // The file is also parsed directly, to learn how many meshes there are and what they are
        // called. The model below then gets them by index.
        Gltf list(file, path.filename().string());
        Model model(file, list.name);
        for (size_t i = 0; i < list.count("meshes"); ++i) {
            for (float volume : closedVolumes(*model.mesh(":" + std::to_string(i)))) {
                // The small tolerance allows for rounding in parts without thickness, whose volume
                // is 0.
                EXPECT_GT(volume, -1e-9f) << list.name << " " << list.item("meshes", i)["name"].dump();
                ++count;
            }
        }
    }
    // Ensures that the loops really found closed parts, since the test would otherwise pass
    // without checking anything.
    EXPECT_GT(count, 500);
}
