/*
 * Dresses small generated avatars and checks the result from outside: posed vertices, materials,
 * atlases, renderer counts and log messages. Most tests put items or overlays into an avatar's
 * data, combine, then read back the renderers of a level of detail. Objects that are destroyed may
 * live until the frame ends, so tests that count or look for leftovers run a frame first. Later
 * tests cover the simpler outfit component, dance clips, props and scenery, then cloth simulation
 * in world space, and at the end the fit of the real wardrobe models, tested with distances and
 * rays.
 */
#include "fitting_room.h"
#include "tests/support/studio.h"

#include "engine/graphics/skin_point.h"
#include "engine/script/vm.h"
#include "game/dressup/animator_override_controller_extensions.h"
#include "game/dressup/character_stage.h"
#include "game/dressup/dress.h"
#include "game/dressup/runtime_dress_data_manager.h"
#include "game/dressup/space_math_utility.h"
#include "game/mechanisms/grab_rings.h"

using namespace fitting;

namespace {
// Each test gets a fresh world and its own definitions, so a test may rename a material or alter
// an asset without affecting the next one. The items share these two materials, the body renderer,
// the white texture and the box, which makes it predictable which of them merge.
struct Wearing : testing::Test {
    TestWorld world;
    Keep<DressMaterial> cloth = definition("cloth"), skin = definition("skin");
    Keep<DressRendererAsset> body = rendererNamed("body");
    Keep<Texture> white = Texture::plain({1, 1, 1, 1});
    Keep<Mesh> box = Mesh::box({0.3f, 1, 0.3f});
    // By default an item is a box in the cloth material on the body renderer, so several default
    // items end up in one renderer and one submesh. Tests that need a second renderer or submesh
    // have to pass another renderer asset or material to dressItem themselves.
    Keep<DressSlotDataAsset> item(const std::string& name, SlotType slot = SlotType::Top,
                                  const std::vector<std::string>& bones = {"Pelvis", "Spine", "Head"}) {
        return dressItem(name, *box, slot, *cloth, white, *body, bones);
    }
    // The angles depend on the position in the list only: bone 2 gets (20, -25, 14). Two skeletons
    // therefore take the same pose only if their bones are listed in the same order.
    static void bend(const std::vector<SceneObject*>& bones) {
        for (size_t i = 0; i < bones.size(); ++i) bones[i]->setLocalEulerAngles({10 * float(i), -25, 7 * float(i)});
    }
};
}

TEST_F(Wearing, AnItemBendsAlikeOnAllAvatars) {
    SceneObject& figure = world.create("Figure");
    auto own = skeletonBelow(figure);
    // The argument is evaluated before the bone is appended, so Tail hangs from the last bone of
    // the skeleton and Tip from Tail. After the comma, back() is already the new bone.
    for (auto name : {"Tail", "Tip"})
        own.push_back(&world.create(name, own.back())), own.back()->setLocalPosition({0.1f, 0, -0.2f});
    SceneObject& object = world.create("Coat", &figure);
    auto source = Mesh::sphere(0.6f, 16);
    // One frame at weight 100 moves every vertex by 0.1 along z, so the weight of 40 that is set
    // below moves them by 0.04 before the bones act.
    source->addBlendShapeFrame("puffed", 100, std::vector<Vector3>(source->vertices.size(), Vector3(0, 0, 0.1f)));
    SkinnedMeshRenderer& original = skinned(object, *source, own);
    DressMeshData item;
    item.RetrieveDataFromMesh(original);
    // The skeleton has four bones, Tail and Tip make six, and the root isn't counted.
    EXPECT_EQ(item.dressBoneCount, 5) << "all bones but the root";
    EXPECT_EQ(item.validationError(), "");

    SceneObject& other = world.create("Other");
    // This skeleton has no Tail and no Tip, so applying the item has to create both below the
    // matching bone. Otherwise the vertices that depend on them would have nothing to follow.
    auto bones = skeletonBelow(other);
    DressSkeleton skeleton(*bones[0], {});
    auto& worn = world.create("Worn", &other).add<SkinnedMeshRenderer>();
    SkinnedMeshCombiner::ShallowInstanceMesh(item)->ApplyDataToMesh(&worn, skeleton);
    ASSERT_TRUE(bones[3]->child("Tail")) << "missing bones are added";
    // The new bones are appended in the order in which they stand in the first list. Only then
    // does bend give Tail and Tip equal angles on both figures.
    bones.push_back(bones[3]->child("Tail")), bones.push_back(bones[3]->descendant("Tip"));
    bend(own), bend(bones);
    original.setBlendShapeWeight(0, 40), worn.setBlendShapeWeight(0, 40);
    auto before = skinnedVertices(original), after = skinnedVertices(worn);
    ASSERT_EQ(before.size(), after.size());
    // Vertices are compared by index, so the item must also keep the order of the vertices, not
    // just their positions.
    for (size_t i = 0; i < before.size(); ++i) ASSERT_LT(distance(before[i], after[i]), 1e-4f) << i;
    EXPECT_EQ(worn.rootBone, bones[0]);
}

// The separately rendered items serve as the reference: after the same bending, each of their
// vertices must have a counterpart in the merged mesh.
TEST_F(Wearing, MergedItemsHaveTheVerticesOfSeparateOnes) {
    Avatar one(world), three(world, true); // merged, and with a renderer for each item
    auto longer = Mesh::box({0.5f, 1.4f, 0.2f});
    std::vector<Keep<DressSlotDataAsset>> items{
        item("Shirt"), dressItem("Cape", *longer, SlotType::Top, *cloth, white, *body, {"Pelvis", "Spine", "Wing"}),
        dressItem("Tie", *Mesh::sphere(0.2f, 12), SlotType::Top, *skin, white, *body, {"Pelvis"})};
    // The tie now disagrees with the other items about the bind pose of Pelvis, which all three
    // use. A merge that took one item's bind pose for the shared bone without correcting for the
    // difference would shift the tie by (0.1, 0.2, 0) in the space of that bone.
    for (Matrix& pose : items[2]->asset->meshData->bindPoses) // made for a figure with other bones
        pose = glm::translate(Matrix(1), Vector3(0.1f, 0.2f, 0)) * pose;
    for (Avatar* avatar : {&one, &three}) {
        avatar->wear(SlotType::Top, items);
        avatar->combine();
        bend(avatar->bones);
        // Wing isn't part of the avatar's skeleton. It exists only once combining has added it for
        // the cape, so the bending has to come after combine.
        avatar->bones[2]->child("Wing")->setLocalEulerAngles({40, 0, 0});
    }
    ASSERT_EQ(one.data->rendererCount(), 1);
    ASSERT_EQ(three.data->rendererCount(), 3);
    // The shirt and the cape share the cloth material and the tie has the skin material, which
    // makes two submeshes out of three items.
    EXPECT_EQ(one.data->GetRenderer(0, 0)->sharedMesh->submeshCount(), 2) << "one submesh for each material";
    std::vector<Vector3> merged = skinnedVertices(*one.data->GetRenderer(0, 0)), apart;
    for (int i = 0; i < 3; ++i)
        for (Vector3 vertex : skinnedVertices(*three.data->GetRenderer(i, 0))) apart.push_back(vertex);
    ASSERT_EQ(merged.size(), apart.size());
    for (const Vector3& vertex : apart) {
        // Merging may group vertices by material, so the test looks for the nearest merged vertex
        // instead of the one with the same index. The equal counts checked before ensure that none
        // was dropped or doubled.
        auto nearest = std::min_element(merged.begin(), merged.end(),
                                        [&](auto& a, auto& b) { return distance(a, vertex) < distance(b, vertex); });
        ASSERT_LT(distance(*nearest, vertex), 1e-4f);
    }
}

TEST_F(Wearing, CoveredItemsAreOmittedAndMakeupCanBeRemoved) {
    Avatar avatar(world);
    auto face = dressItem("Face", *box, SlotType::Face, *skin, white, *rendererNamed("face"));
    auto suit = item("Suit", SlotType::Suit);
    // The mask names the slots that the suit covers. It contains Top, where the shirt is, but not
    // Face, so the face stays.
    suit->slotMask = SlotType(int(SlotType::Top) | int(SlotType::Bottom));
    avatar.wear(SlotType::Face, {face});
    avatar.wear(SlotType::Top, {item("Shirt")});
    // The entries start without overlays. PutOnMakeup and PutOffMakeup address them by index, 0
    // for the lipstick and 1 for the lashes.
    avatar.data->levels[0].makeup = {{MakeupType::Lipstick, {}}, {MakeupType::EyeLash, {}}};
    avatar.combine();
    // The count is 2 here for face and shirt, and 2 again below for face and suit. The shirt is
    // dropped as the suit is added.
    EXPECT_EQ(avatar.data->GetSlotDataList(0)->size(), 2u);
    avatar.wear(SlotType::Suit, {suit});
    auto lipstick = layer(*skin, white, {0.4f, 0.2f, 0.2f, 0.1f});
    avatar.data->PutOnMakeup(lipstick, 0);
    avatar.data->PutOnMakeup(lipstick, 1);
    avatar.data->SetLipstickColor({1, 0, 0, 1});
    // Combining again must not stack the make-up on what the former combine left. If it did, the
    // count would grow from 3 to 5 and 7 over the rounds.
    for (int i = 0; i < 3; ++i) {
        avatar.combine();
        auto worn = *avatar.data->GetSlotDataList(0);
        ASSERT_EQ(worn.size(), 2u) << "the suit covers the shirt";
        EXPECT_EQ(worn[0]->OverlayCount(), 3) << "skin, lipstick and lashes, each only once";
        // The item may be worn by other avatars, so make-up belongs on the worn slot data and
        // never in the asset's own list.
        EXPECT_EQ(face->overlayList.size(), 1u) << "the item itself gets no makeup";
    }
    avatar.data->PutOffMakeup(0);
    avatar.data->PutOffMakeup(1);
    avatar.combine();
    EXPECT_EQ((*avatar.data->GetSlotDataList(0))[0]->OverlayCount(), 1);

    // A script adds an overlay to the worn item, which stays below the make-up.
    avatar.data->PutOnMakeup(lipstick, 0);
    avatar.combine();
    // The overlay is added after a combine, when the lipstick is already on the face. The next
    // combine has to keep the scar and put the lipstick above it again.
    auto scar = make<OverlayData>(layer(*skin, white).get());
    (*avatar.data->GetSlotDataList(0))[0]->AddOverlay(scar);
    avatar.combine();
    EXPECT_EQ((*avatar.data->GetSlotDataList(0))[0]->OverlayCount(), 3);
    // Index 1 of three layers means that the skin is below the scar and the lipstick above it. At
    // index 2 the scar would cover the make-up.
    EXPECT_EQ((*avatar.data->GetSlotDataList(0))[0]->GetOverlay(1), scar.get());
}

TEST_F(Wearing, FilesAndScriptsDefineTheMakeup) {
    // The nesting and the spelling of the keys are part of the test: the checks below expect one
    // overlay named rosy with one shader property, which is the entry stored under propertType and
    // p11.
    auto file = Template::parse(
        R"({"components": [{"type": "Vestiary.DressData", "makeupDataList": [{"makeupType": "Lipstick", "overlayList": [{
        "asset": {"overlayName": "rosy"},
        "colorData": {"PropertyBlock": {"serializedProperties": [{"propertType": "DressFloatProperty", "p11": {"name": "_Gloss", "Value": 0.5}}]}}
    }]}]}]})",
        "painted");
    auto* data = file->instantiate(world).get<DressData>();
    // This is a reference into the list of make-up entries, so it stays valid only as long as the
    // list isn't resized. The script below changes the entry through its own view, and the
    // reference shows whether that reached the same object.
    auto& lipstick = data->levels[0].makeup.at(0);
    ASSERT_EQ(lipstick.overlayList.size(), 1u);
    EXPECT_EQ(lipstick.overlayList[0]->overlayName(), "rosy");
    EXPECT_EQ(lipstick.overlayList[0]->colorData->PropertyBlock->shaderProperties.size(), 1u);
    Vm vm;
    vm.setGlobal("data", Value(data));
    // Script lists start at 1, so this is the entry at index 0. Assigning an empty list must
    // change the avatar's data and not a copy made for the script.
    vm.run("data:GetMakeupOverlayTableList(0)[1].overlayList = {}");
    EXPECT_TRUE(lipstick.overlayList.empty());
    // Levels run from 0 to 3, so 4 is the first one out of range. Scripts get nil for it and can
    // test for that instead of having to catch an error.
    EXPECT_TRUE(vm.run("return data:GetMakeupOverlayTableList(4) == nil and data:GetRendererAssets(4) == nil").flag());
    // The script writes through nested lists: the material must land in the worn item's asset and
    // the texture in its overlay. It then keeps a view of the former overlay list in a global
    // while dropping each reference to the item that the list belongs to.
    vm.run(R"(
        local thing = Vestiary.DressSlotDataAsset()
        thing.asset, thing.overlayList = Vestiary.DressDataAsset(), { Vestiary.OverlayData(Vestiary.OverlayDataAsset()) }
        worn = Vestiary.DressSlotData(thing, 0)
        worn:GetMaterials(0)[1], worn.overlayList[1].textureArray[1] = Vestiary.DressMaterial(), engine.Texture(4, 4)
        former, thing = worn.overlayList, nil
        worn:SetOverlayList({}) -- now nothing refers to the thing
    )");
    // The collection has to free the item now, or the test of the former list would prove nothing.
    // The worn data still holds the asset, so its one material survives, while reading the list of
    // the freed item must raise a script error rather than touch freed memory.
    vm.collect();
    EXPECT_EQ(vm.run("return #worn.asset.dressMaterials").whole(), 1);
    EXPECT_THROW(vm.run("return #former"), ScriptError);
    // The same one-vertex part is given twice and counts twice, so the merged mesh has two
    // vertices. The missing third argument must be accepted as well.
    vm.run(R"(
        part, whole = Vestiary.DressMeshData(), Vestiary.DressMeshData()
        part.vertices = { engine.Vector3(0, 1, 0) }
        Vestiary.SkinnedMeshCombiner.CombineMeshes(whole, { { meshData = part }, { meshData = part } }, nil)
    )");
    EXPECT_EQ(vm.run("return whole.vertexCount").whole(), 2);
    // The target is also the first source, so its vertices and shapes have to be read before they
    // are overwritten. The deltas deliberately don't fit the meshes: whole has two vertices but
    // one delta, and part has one vertex but two deltas.
    vm.run(R"(
        whole.blendShapes = { { shapeName = "bend", frames = { { deltaVertices = { engine.Vector3(1, 0, 0) } } } } }
        part.blendShapes = { { shapeName = "bend", frames = { { deltaVertices = { engine.Vector3(2, 0, 0), engine.Vector3(3, 0, 0) } } } } }
        Vestiary.SkinnedMeshCombiner.CombineMeshes(whole, { { meshData = whole }, { meshData = part } }, nil)
        deltas = whole.blendShapes[1].frames[1].deltaVertices
    )");
    EXPECT_EQ(vm.run("return #whole.vertices").whole(), 3) << "merged with itself and another mesh";
    // The three x values are packed into one number. They are 1 for the first vertex, 0 for the
    // second, which had no delta, and 2 for the vertex of part, whose extra 3 is dropped: 1 + 0 +
    // 200 = 201. A wrong length gives false instead of a number.
    EXPECT_EQ(vm.run("return #deltas == 3 and deltas[1].x + 10 * deltas[2].x + 100 * deltas[3].x").whole(), 201)
        << "deltas without a vertex are ignored";
}

TEST_F(Wearing, LowerQualitiesHalveTheAtlasAndKeepLashes) {
    Avatar avatar(world);
    auto shirt = dressItem("Shirt", *box, SlotType::Top, *cloth,
                           painted(64,
                                   [](float, float) {
                                       return Color{1, 1, 1, 1};
                                   }),
                           *body);
    shirt->overlays = {shirt->overlayList.front()->asset};
    // Content lists only overlay assets, so both lists of overlay data are emptied and afterLoad
    // has to rebuild what is worn from the assets.
    shirt->overlayList.clear(), shirt->secondaryOverlayList.clear();
    shirt->afterLoad(); // as for an item from content
    avatar.wear(SlotType::Top, {shirt});
    auto lashes = layer(*cloth, white, {0.4f, 0.6f, 0.2f, 0.1f});
    lashes->name = "eyelash";
    avatar.data->PutOnEyeLash(lashes, 0);
    // The lashes are put on once, before the loop, so each combine has to carry them over. Two
    // overlays remain at each quality, the shirt's own and the lashes.
    for (int quality : {0, 1, 2}) {
        avatar.combiner->CombineSkinMesh(nullptr, true, quality);
        EXPECT_EQ((*avatar.data->GetSlotDataList(0))[0]->OverlayCount(), 2) << quality;
        ASSERT_EQ(avatar.data->rendererCount(), 1) << quality;
        Texture* atlas = avatar.data->GetRenderer(0, 0)->block(0).getTexture("_BaseMap");
        ASSERT_TRUE(atlas) << quality;
        // Quality 0 keeps the 64 pixels of the painted texture. Qualities 1 and 2 both give 32, so
        // the size is halved once and not once per step.
        EXPECT_EQ(atlas->width(), quality ? 32 : 64) << quality;
    }

    auto simple = layer(*skin, white);
    simple->name = "simple eyelash";
    // This overlay is made for the skin material and the lashes for the cloth material. Putting
    // the lashes on must not replace it just because its name also contains eyelash.
    shirt->secondaryOverlayList = {make<OverlayData>(simple.get())};
    avatar.data->PutOnEyeLash(lashes, 0);
    EXPECT_EQ(shirt->secondaryOverlayList.front()->asset, simple) << "made for another material";
}

// Copying has to duplicate what an avatar may change later, such as overlays, atlases and
// renderers. Anything shared would let one avatar alter the look of the other.
TEST_F(Wearing, ACopiedAvatarIsDressedIndependently) {
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {item("Shirt")});
    avatar.combine();
    SceneObject& curls = world.create("Curls");
    curls.add<MeshRenderer>().setSharedMaterial(Material::plain({1, 1, 1, 1}));
    Ref<SceneObject> hair;
    avatar.data->PutOn(Template::of(curls), "tofa_virtual", hair);
    avatar.data->SetHairColor({1, 0, 0, 1});
    // Both the copy and the original are read through this, so the checks compare the same overlay
    // of the same entry in each.
    auto lipstick = [](DressData& of) { return of.levels[0].makeup.at(0).overlayList.at(0)->GetColor(0); };
    avatar.data->levels[0].makeup = {{MakeupType::Lipstick, {}}};
    avatar.data->PutOnMakeup(layer(*skin, white), 0);
    avatar.data->SetLipstickColor({1, 0, 0, 1});
    SceneObject& copy = Template::of(avatar.object)->instantiate(world);
    auto& data = *copy.get<DressData>();
    EXPECT_EQ(lipstick(data), (Color{1, 0, 0, 1}));
    // The copy starts with the red lipstick and then turns blue. If the overlay were shared, the
    // original would turn blue along with it.
    data.SetLipstickColor({0, 0, 1, 1});
    EXPECT_EQ(lipstick(*avatar.data), (Color{1, 0, 0, 1}));
    auto atlasOf = [](DressData& of) { return of.GetRenderer(0, 0)->block(0).getTexture("_BaseMap"); };
    world.frames(1);
    EXPECT_EQ(copy.descendant("Curls(Clone)")->get<MeshRenderer>()->block(0).getColor("_BaseColor"),
              (Color{1, 0, 0, 1}));
    ASSERT_EQ(data.rendererCount(), 1);
    ASSERT_TRUE(atlasOf(data));
    // Each avatar replaces its atlas when its clothes change, so a shared one could vanish from or
    // change on the other avatar.
    EXPECT_NE(atlasOf(data), atlasOf(*avatar.data));
    // The cape uses a renderer named cape, so the copy's old body renderer can't be reused and has
    // to go. It must be the copy's own one: the original still has its body renderer afterwards.
    data.levels[0].tables = {
        {SlotType::Top, {dressItem("Cape", *box, SlotType::Top, *cloth, white, *rendererNamed("cape"))}, {}, false}};
    data.object().get<SkinnedMeshCombiner>()->CombineSkinMesh(nullptr, true, 0);
    EXPECT_EQ(copy.allInChildren<SkinnedMeshRenderer>(true).size(), 1u) << "the copy no longer wears the shirt";
    EXPECT_EQ(avatar.data->GetRenderer(0, 0)->object().name(), "body");
}

TEST_F(Wearing, ARejectedItemLeavesTheAvatarUnchanged) {
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {item("Shirt")});
    avatar.combine();
    // The state before any bad item is kept here. Holding the mesh, material and atlas lets the
    // checks compare identities even if the avatar has let go of them.
    SkinnedMeshRenderer* renderer = avatar.data->GetRenderer(0, 0);
    Keep<Mesh> mesh = renderer->sharedMesh;
    Keep<Material> material = renderer->sharedMaterial();
    Keep<Texture> atlas = renderer->block(0).getTexture("_BaseMap");
    ASSERT_TRUE(atlas);
    // The renderer is compared with the current one before it is used. An ASSERT inside a lambda
    // leaves only the lambda, so the remaining cases still run after a failure.
    auto expectUnchanged = [&](const char* why) {
        ASSERT_EQ(avatar.data->GetRenderer(0, 0), renderer) << why;
        EXPECT_EQ(renderer->sharedMesh, mesh) << why;
        EXPECT_EQ(renderer->sharedMaterial(), material) << why;
        EXPECT_EQ(renderer->block(0).getTexture("_BaseMap"), atlas.get()) << why;
        EXPECT_TRUE(renderer->isEnabled() && atlas) << why;
    };
    // Each case pairs the reason expected in the log with a change that makes an otherwise good
    // hat unusable for exactly that reason.
    struct Case {
        const char* says;
        std::function<void(DressSlotDataAsset&)> spoil;
    };
    const Case cases[] = {
        {"it has no mesh", [](auto& item) { item.asset->meshData = nullptr; }},
        {"it refers to a bone that it doesn't have",
         [](auto& item) { item.asset->meshData->ManagedBoneWeights[5].bone = 99; }},
        {"a triangle refers to a vertex that doesn't exist",
         [](auto& item) { item.asset->meshData->submeshes[0].triangles[0] = 5000; }},
        {"none of its materials has an overlay", [](auto& item) { item.overlayList.clear(); }},
    };
    // Counted while only the shirt is worn. At the end the hat is worn too, but it merges into the
    // same renderer, so the number must be the same unless a failed attempt left something behind.
    size_t objects = world.objectCount();
    for (const Case& one : cases) {
        // A new hat for each case keeps the defects apart, so each message appears exactly once.
        // The shirt stays in its table, and the rejected hat must not take it off or rebuild it.
        auto hat = item("Hat", SlotType::HeadWear);
        one.spoil(*hat);
        avatar.wear(SlotType::HeadWear, {hat});
        avatar.combine();
        EXPECT_EQ(world.logged(std::string("Avatar can't wear Hat_asset_data: ") + one.says), 1u);
        expectUnchanged(one.says);
    }
    // A failure while combining is undone, too.
    avatar.wear(SlotType::HeadWear, {item("Hat", SlotType::HeadWear)});
    avatar.combiner->lod0Generator->textureMerge = make<TextureMerge>();
    // The hat itself is valid now, so it passes the checks of items and the combine fails midway
    // at the empty pass. What was already built has to be discarded and the former renderer state
    // kept.
    avatar.combiner->lod0Generator->textureMerge->diffusePostProcesses = {nullptr};
    avatar.combine();
    expectUnchanged("a pass is missing");
    avatar.combiner->lod0Generator->textureMerge = nullptr;
    avatar.combine();
    // With the pass removed, the same hat is accepted without being put on again. More vertices
    // than in the kept mesh show that it was really merged in.
    EXPECT_GT(avatar.data->GetRenderer(0, 0)->sharedMesh->vertexCount(), mesh->vertexCount());
    world.frames(1);
    EXPECT_EQ(world.objectCount(), objects);
}

// The destroyed renderers still exist until the end of the frame.
TEST_F(Wearing, CanBeDressedAgainInTheFrameInWhichItsRenderersAreDestroyed) {
    Avatar avatar(world);
    avatar.wear(SlotType::Top, {item("Shirt")});
    avatar.combine();
    // CleanMesh dooms the renderers, but they can still be found when combine runs. If combine
    // reused one of them, the frame that follows would destroy it and the avatar would have no
    // renderer.
    avatar.data->CleanMesh(true, 0);
    avatar.combine();
    world.frames(1);
    SkinnedMeshRenderer* renderer = avatar.data->GetRenderer(0, 0);
    EXPECT_TRUE(renderer && renderer->sharedMesh);
}

// Each combine makes new meshes, materials and atlases, so the old ones have to be released. The
// number of live ones is compared at changes where equivalent clothes are worn.
TEST_F(Wearing, TwoHundredChangesLeakNoObjects) {
    for (bool independent : {false, true}) {
        Avatar avatar(world, independent);
        std::vector<Keep<DressSlotDataAsset>> tops{item("Shirt"), item("Vest"), item("Coat")},
            hats{item("Cap", SlotType::HeadWear), item("Crown", SlotType::HeadWear)};
        // These references don't keep their objects alive: they become empty when the object is
        // destroyed, which is how the test sees what has been released.
        std::vector<Ref<Object>> seen;
        size_t first = 0, objects = 0;
        for (int i = 0; i < 206; ++i) {
            avatar.wear(SlotType::Top, {tops[size_t(i % 3)]});
            // Even changes wear no hat, and odd ones alternate: Cap at 1, Crown at 3, Cap at 5.
            // Change 5 and every sixth one after it has the Coat and one of the two hats, so the
            // counts can be compared.
            if (i % 2) avatar.wear(SlotType::HeadWear, {hats[size_t(i / 2 % 2)]});
            else avatar.wear(SlotType::HeadWear, {});
            avatar.combine();
            // Replaced objects disappear at the end of the frame, so counting before it would
            // include those of the previous change.
            world.frames(1);
            for (int r = 0; r < avatar.data->rendererCount(); ++r) {
                SkinnedMeshRenderer* renderer = avatar.data->GetRenderer(r, 0);
                seen.push_back(renderer->sharedMesh.get());
                seen.push_back(renderer->sharedMaterial());
                seen.push_back(renderer->block(0).getTexture("_BaseMap"));
            }
            size_t alive = 0;
            std::erase_if(seen, [](auto& one) { return !one; });
            std::vector<Object*> distinct;
            for (auto& one : seen) distinct.push_back(one.get());
            // An object that was kept over several changes is in the list many times. Sorting puts
            // equal pointers side by side, as std::unique needs, so each is counted once.
            std::sort(distinct.begin(), distinct.end());
            alive = size_t(std::unique(distinct.begin(), distinct.end()) - distinct.begin());
            // The baseline is taken after all five items have been worn, so anything that is
            // created once per item is already included. The first comparison follows at change 11
            // and the last at 203.
            if (i == 5) first = alive, objects = world.objectCount();
            if (i > 5 && i % 6 == 5) {
                ASSERT_EQ(alive, first) << "change " << i;
                ASSERT_EQ(world.objectCount(), objects) << "change " << i;
            }
        }
        // The avatar is removed at once, so none of its objects are left when the second round
        // takes its own baseline.
        avatar.object.destroyNow();
    }
}

TEST_F(Wearing, ReplacingAHatKeepsTheGrabRing) {
    Avatar avatar(world);
    SceneObject* point = avatar.data->FindVirtualPoint("hat_virtual");
    ASSERT_TRUE(point);
    SceneObject& ring = world.create("Ring", point);
    // The ring sits at the same point as the hat. The helper component tells it apart from worn
    // objects, which are removed when something else is put on.
    ring.add<NearRingHelper>();
    SceneObject& original = world.create("Hat");
    original.add<MeshRenderer>().setSharedMesh(box);
    original.get<MeshRenderer>()->setSharedMaterial(Material::plain({1, 1, 1, 1}));
    original.add<LodGroup>().levels = {{0.5f, {original.get<MeshRenderer>()}}};
    auto hat = Template::of(original);
    Ref<SceneObject> worn, next;
    avatar.data->PutOn(hat, "hat_virtual", worn);
    avatar.data->PutOn(hat, "hat_virtual", next);
    EXPECT_FALSE(worn) << "a new hat replaces the previous one";
    ASSERT_TRUE(next);
    // The two children are the ring and the second hat. Three would mean that the first hat
    // stayed, one that the ring was removed along with it.
    EXPECT_EQ(point->childCount(), 2);
    avatar.combiner->useLOD = true;
    avatar.data->PutOff("hat_virtual");
    // PutOff itself has to take the hat's renderers out of the group. If that waited for a later
    // frame, the group would refer to destroyed renderers in between.
    for (auto& level : avatar.object.get<LodGroup>()->levels)
        for (auto& renderer : level.renderers)
            EXPECT_NE(&renderer->object(), next.get()) << "the LOD group still contains the hat";
    world.frames(1);
    EXPECT_FALSE(next);
    EXPECT_TRUE(ring.isAlive());

    avatar.data->PutOn(hat, "tofa_virtual", worn);
    // The hair colour goes to whatever is worn at tofa_virtual, here the hat, which makes the
    // effect easy to read back.
    avatar.data->SetHairColor({0, 1, 0, 1});
    EXPECT_EQ(worn->get<MeshRenderer>()->block(0).getColor("_BaseColor"), (Color{0, 1, 0, 1}));
    avatar.data->PutOn(hat, "no_virtual", worn);
    EXPECT_EQ(world.logged("root is null, rootBone: no_virtual"), 1u);
}

TEST_F(Wearing, ItemsFromTemplatesKeepTheirTextureAndCloth) {
    SceneObject& figure = world.create("Vest");
    auto texture = Texture::plain({0, 0, 1, 1});
    auto material = Material::of("Lit");
    material->name = "blue";
    material->setTexture("_BaseMap", texture);
    SceneObject& object = world.create("vest_mesh", &figure);
    skinned(object, *box, skeletonBelow(figure)).setSharedMaterial(material);
    Cloth& heavy = object.add<Cloth>();
    // A box has eight distinct corners and the cloth needs one coefficient for each, however many
    // vertices share a corner.
    heavy.coefficients.assign(8, {0.1f});
    heavy.damping = 7, heavy.gravity = 3;
    auto vest = Template::of(figure);
    Avatar avatar(world);
    auto& table = avatar.wear(SlotType::Top, {});
    table.slotObjects = {vest};
    // With this flag the table takes its clothes from slotObjects, so the item data has to be
    // derived from the template during the combine.
    table.usePrefab = true;
    avatar.combine();
    // The second combine finds the cloth component of the first one. It has to replace it, or the
    // renderer would end up with two.
    avatar.combine();
    SkinnedMeshRenderer* renderer = avatar.data->GetRenderer(0, 0);
    ASSERT_TRUE(renderer && renderer->sharedMesh);
    EXPECT_EQ(renderer->sharedMaterial()->getTexture("_BaseMap"), texture.get());
    // The texture is used directly. If it had been packed into an atlas, the coordinates would no
    // longer equal those of the box.
    EXPECT_EQ(renderer->sharedMesh->uv[0].list(), box->uv[0].list());
    auto* cloth = renderer->object().get<Cloth>();
    ASSERT_TRUE(cloth);
    EXPECT_EQ(cloth->damping, 7);
    EXPECT_EQ(cloth->gravity, 3);
    EXPECT_EQ(renderer->object().all<Cloth>().size(), 1u) << "the one from before is replaced";
    // The manager returns the asset that the combine derived from this template, although another
    // slot is given here. A template is thus converted only once.
    EXPECT_EQ(RuntimeDressDataManager::Instance().GetOrCreateDressSlotDataAsset(*vest, "Bip001", SlotType::Hair),
              table.slotDataAssets[0]);
}

// The shirt's shape has two frames, the collar's only one, and the skirt's corners swing to different distances.
TEST_F(Wearing, MergedItemsKeepTheirShapesClothAndRootBone) {
    auto shirtMesh = box->copy(), collarMesh = Mesh::box({0.2f, 0.1f, 0.2f}), skirtMesh = Mesh::box({0.4f, 0.6f, 0.4f});
    auto addFrame = [](Mesh& mesh, float weight, const Vector3& moved) {
        mesh.addBlendShapeFrame("breath", weight, std::vector<Vector3>(mesh.vertices.size(), moved));
    };
    // Between the frames the movement blends from one offset to the other, not along a line from
    // zero, so the expected values below depend on both frames.
    addFrame(*shirtMesh, 40, {0.1f, 0, 0}), addFrame(*shirtMesh, 100, {0, 0.2f, 0});
    // The collar has one frame where the shirt has two. Its deltas can't be matched, so they are
    // left out with one message, and the collar stays still when the shape is used.
    addFrame(*collarMesh, 100, {0, 0, 1});
    std::vector<Keep<DressSlotDataAsset>> items;
    for (auto& mesh : {shirtMesh, collarMesh, skirtMesh})
        items.push_back(dressItem("Item" + std::to_string(items.size()), *mesh, SlotType::Top, *cloth, white, *body));
    // Eight entries, one for each corner of the skirt, give the distances 0.01 to 0.08. They all
    // differ, so a mix-up of corners can't go unnoticed.
    for (int corner = 1; corner <= 8; ++corner) // the second number is the distance in metres
        items[2]->asset->meshData->clothSkinningSerialized.push_back({1, 0.01f * float(corner)});
    // Only the last item asks for another root bone. The merged renderer can have just one and
    // takes that of the first item.
    items[2]->asset->meshData->rootBoneHash = DressUtils::StringToHash("Spine");
    Avatar avatar(world);
    avatar.wear(SlotType::Top, items);
    avatar.combine();
    EXPECT_EQ(world.logged("SkinnedMeshCombiner: mesh blendShape frame counts don't match!"), 1u) << "of the collar";
    SkinnedMeshRenderer& renderer = *avatar.data->GetRenderer(0, 0);
    EXPECT_EQ(renderer.rootBone, avatar.bones[0]) << "of the first item";

    // The merged mesh holds the items in their order, so vertices below shirtCount are the
    // shirt's, those up to skirt the collar's, and the rest the skirt's.
    size_t count = 0, shirtCount = shirtMesh->vertices.size(), skirt = shirtCount + collarMesh->vertices.size();
    // Cloth coefficients belong to distinct positions, so each vertex is mapped to the number of
    // its position. The second call overwrites count, which afterwards is that of the whole merged
    // mesh.
    auto corners = distinctPositions(skirtMesh->vertices, count),
         all = distinctPositions(renderer.sharedMesh->vertices, count);
    const auto& coefficients = renderer.object().get<Cloth>()->coefficients;
    ASSERT_EQ(coefficients.size(), count);
    // Items without cloth data must not swing, so their distance is 0. For the skirt, position
    // number 0 has 0.01 and number 7 has 0.08, hence the + 1.
    for (size_t v = 0; v < all.size(); ++v)
        EXPECT_EQ(coefficients[all[v]].maxDistance, v < skirt ? 0 : 0.01f * float(corners[v - skirt] + 1)) << v;

    auto rest = skinnedVertices(renderer);
    // Weight 20 is half way to the first frame, so x is 0.05. Weight 70 is half way from 40 to
    // 100, which gives half of each offset: 0.05 in x and 0.1 in y. At 100 only the second frame
    // counts.
    for (auto [weight, moved] :
         {std::pair{20.0f, Vector3(0.05f, 0, 0)}, {40, {0.1f, 0, 0}}, {70, {0.05f, 0.1f, 0}}, {100, {0, 0.2f, 0}}}) {
        renderer.setBlendShapeWeight(0, weight);
        auto shown = skinnedVertices(renderer);
        for (size_t v = 0; v < skirt; ++v)
            EXPECT_LT(distance(shown[v], rest[v] + (v < shirtCount ? moved : Vector3(0))), 1e-5f) << weight << " " << v;
    }
}

TEST_F(Wearing, AllLevelsOfDetailShareOneAtlas) {
    Avatar avatar(world);
    avatar.combiner->useLOD = true;
    avatar.wear(SlotType::Top, {item("Shirt"), item("Tie")});
    avatar.data->InitTab1(), avatar.data->InitTab2(), avatar.data->InitTab3();
    // The levels have to use the item data here, so that all of them are built from the same two
    // boxes.
    for (auto& level : avatar.data->levels)
        for (auto& table : level.tables) table.usePrefab = false;
    avatar.combine();
    avatar.data->FreshLODGroup();
    auto& levels = avatar.object.get<LodGroup>()->levels;
    ASSERT_EQ(levels.size(), 4u);
    // The last level reaches down to a height of zero, so the avatar isn't culled however small it
    // gets on the screen.
    EXPECT_EQ(levels[3].screenHeight, 0);
    // The atlas of the first level is the reference. Equal textures on all levels mean that it was
    // painted once and not four times.
    Texture* atlas = avatar.data->GetRenderer(0, 0)->block(0).getTexture("_BaseMap");
    ASSERT_TRUE(atlas);
    for (int l = 0; l < 4; ++l) {
        ASSERT_EQ(avatar.data->GetRendererCount(l), 1) << l;
        EXPECT_EQ(avatar.data->GetRenderer(0, l)->sharedMesh->vertexCount(), 2 * box->vertexCount()) << l;
        EXPECT_EQ(avatar.data->GetRenderer(0, l)->block(0).getTexture("_BaseMap"), atlas) << l;
    }
    // Switching the levels off has to clean up as well: the renderers of levels 1 to 3 must go and
    // the group must stop deciding what is visible.
    avatar.combiner->useLOD = false;
    avatar.combine();
    EXPECT_FALSE(avatar.object.get<LodGroup>()->isEnabled()) << "the group would hide the only level";
    EXPECT_EQ(avatar.object.allInChildren<SkinnedMeshRenderer>(true).size(), 1u)
        << "the other levels would show the former clothes";
}

TEST_F(Wearing, DistantAvatarsWithOneLevelOfDetailAreVisible) {
    Avatar avatar(world);
    avatar.combiner->useLOD = true;
    // Levels 1 to 3 are limited to a quality that isn't in use, so only level 0 is built. That
    // level then has to cover all distances, even when the avatar takes up just a hundredth of the
    // screen.
    for (int l = 1; l < 4; ++l) avatar.combiner->GetGenerator(l)->qualityLevelMask = QualityLevelMask::Low;
    avatar.wear(SlotType::Top, {item("Shirt")});
    avatar.combine();
    avatar.data->FreshLODGroup();
    auto& group = *avatar.object.get<LodGroup>();
    ASSERT_EQ(group.levels.size(), 1u);
    EXPECT_EQ(group.levelAt(0.01f), 0);
}

TEST_F(Wearing, AllPartsOfTheBodyHaveTheSkinColour) {
    skin->material->name = "body";
    for (bool independent : {false, true}) {
        Avatar avatar(world, independent);
        avatar.wear(SlotType::Bra, {dressItem("Torso", *box, SlotType::Bra, *skin, white, *body)});
        avatar.wear(SlotType::LegWear, {dressItem("Legs", *box, SlotType::LegWear, *skin, white, *body)});
        // The colour is set before there is any renderer, so it has to be remembered and applied
        // to what combine creates, be it one merged renderer or two separate ones.
        avatar.data->SetSkinColor({0.5f, 0.4f, 0.3f, 1});
        avatar.combine();
        ASSERT_EQ(avatar.data->rendererCount(), independent ? 2 : 1);
        for (int i = 0; i < avatar.data->rendererCount(); ++i)
            EXPECT_EQ(avatar.data->GetRenderer(i, 0)->block(0).getColor("_BaseColor"), (Color{0.5f, 0.4f, 0.3f, 1}));
    }
}

TEST_F(Wearing, TattoosAndLashesStayWhenClothesChange) {
    skin->material->name = "body";
    auto lash = definition("eyelash");
    Avatar avatar(world);
    avatar.wear(SlotType::Bra, {dressItem("Torso", *box, SlotType::Bra, *skin, white, *body)});
    avatar.wear(SlotType::Face, {dressItem("Face", *box, SlotType::Face, *lash, white, *rendererNamed("face"))});
    avatar.combine();
    // The tattoo goes into the detail map of the body material, and its rectangle arrives
    // unchanged as the scale and offset vector of that map.
    avatar.data->PutOnTattoo(layer(*skin, white, {2, 3, 0.1f, 0.2f}), 0);
    avatar.data->SetEyeLashColor({1, 0, 0, 1});
    // The material is looked up anew for each check, because combining may give the renderer
    // another one and an old pointer would then show the former state.
    auto material = [&](const char* name) { return avatar.data->GetRendererByName(name, 0)->sharedMaterial(); };
    // The first round checks the values right after they were set, the second one after a combine
    // that rebuilt the renderers.
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(material("body")->getTexture("_DetailBaseMap"), white.get()) << round;
        EXPECT_EQ(material("body")->getVector("_DetailBaseMap_ST"), Vector4(2, 3, 0.1f, 0.2f)) << round;
        EXPECT_EQ(material("face")->getColor("_BaseColor"), (Color{1, 0, 0, 1})) << round;
        avatar.combine(); // to change other clothes
    }
    avatar.data->PutOffTattoo(0);
    avatar.combine();
    // Taking the tattoo off has to last too: the combine before this check must not bring the map
    // back from remembered data.
    EXPECT_EQ(material("body")->getTexture("_DetailBaseMap"), nullptr);
}

TEST_F(Wearing, EachAvatarHasItsOwnContactLenses) {
    Avatar one(world), other(world);
    auto iris = definition("eye");
    // Both avatars wear the very same asset and so start from the same material. A change for one
    // has to go to its own instance.
    auto eye = dressItem("Eye", *box, SlotType::Eye, *iris, white, *rendererNamed("eye"));
    for (Avatar* avatar : {&one, &other}) {
        avatar->wear(SlotType::Eye, {eye});
        avatar->combine();
    }
    one.data->SetEyeColor({0, 1, 0, 1}, "_EyeColor");
    one.data->SetContacsColor({1, 0, 0, 1});
    one.data->SetIrisSize(0.7f);
    one.data->SetEyeMap(white, "_IrisMap");
    one.combine(); // to change other clothes
    auto colorOf = [](Avatar& avatar, const char* property) {
        // The lens colour is stored in _Color and the iris colour in _EyeColor, so the two can be
        // set independently.
        return avatar.data->GetRendererByName("eye", 0)->sharedMaterial()->getColor(property);
    };
    EXPECT_EQ(colorOf(one, "_Color"), (Color{1, 0, 0, 1}));
    EXPECT_EQ(colorOf(one, "_EyeColor"), (Color{0, 1, 0, 1})) << "the lens does not tint the iris";
    EXPECT_NE(colorOf(other, "_Color"), (Color{1, 0, 0, 1}));
    Material& eyes = *one.data->GetRendererByName("eye", 0)->sharedMaterial();
    EXPECT_EQ(eyes.getFloat("_IrisSize"), 0.7f);
    EXPECT_EQ(eyes.getTexture("_IrisMap"), white.get());
}

TEST_F(Wearing, AStoredOutfitHasItsContactLensesFromTheFirstCombineOn) {
    auto iris = definition("eye");
    auto yellow = Texture::plain({1, 1, 0, 1}), blue = Texture::plain({0, 0, 1, 1});
    for (bool hasLaterLenses : {false, true}) {
        Avatar avatar(world);
        avatar.wear(SlotType::Face, {item("Face", SlotType::Face)});
        avatar.wear(SlotType::Eye, {dressItem("Eye", *box, SlotType::Eye, *iris, white, *rendererNamed("eye"))});
        // The lenses are part of the stored make-up and nobody calls PutOnContacts for them, so
        // completing the combine has to put them on.
        avatar.data->levels[0].makeup = {{MakeupType::Contacts, {make<OverlayData>(layer(*iris, yellow).get())}}};
        avatar.combiner->CombineSkinMesh(nullptr, true, 0);
        // Combining and completing are called separately so that other lenses can be put on in
        // between. Completing must then keep the later ones and not return to the stored yellow
        // ones.
        if (hasLaterLenses) avatar.data->PutOnContacts(layer(*iris, blue), 0);
        avatar.data->ComebineMeshComplete(0);
        EXPECT_EQ(avatar.data->GetRendererByName("eye", 0)->sharedMaterial()->getTexture("_BaseMap"),
                  (hasLaterLenses ? blue : yellow).get());
    }
}

// The avatar takes its lenses out, puts other clothes on, and later gets other eyes.
TEST_F(Wearing, EyesShowTheirOwnMapsAfterContactLenses) {
    Avatar avatar(world);
    avatar.data->levels[0].tables.resize(18); // scripts expect the eyes in the next table
    auto renderer = rendererNamed("eye");
    Keep<DressMaterial> iris;
    // The first map belongs to the item's overlay, the second to the material itself. With brown
    // and null, the eyes must show the overlay's map although the material has none.
    auto wearEyes = [&](Texture* map, Texture* mapOfMaterial) {
        // The variable outlives the call because the lenses have to be made for the definition
        // that is worn at the moment.
        iris = definition("eye");
        iris->channels[0].NonShaderTexture = true; // the material's own map is shown until a script changes it
        iris->material->setTexture("_BaseMap", mapOfMaterial);
        avatar.wear(SlotType::Eye, {dressItem("Eye", *box, SlotType::Eye, *iris, map, *renderer)});
        avatar.combine();
    };
    auto plain = [](const Color& color) { return painted(8, [=](float, float) { return color; }); };
    auto brown = plain({0.4f, 0.2f, 0, 1}), blue = plain({0, 0.2f, 0.6f, 1});
    wearEyes(brown, nullptr);
    auto shown = [&] { return avatar.data->GetRendererByName("eye", 0)->sharedMaterial()->getTexture("_BaseMap"); };
    avatar.data->PutOnContacts(layer(*iris, white), 0);
    EXPECT_EQ(shown(), white.get());
    // Taking the lenses out has to restore the brown map that was shown before them, and each
    // later combine must keep it instead of showing the white lenses or the empty material map.
    avatar.data->ResetContacts();
    for (int change = 0; change < 3; ++change) {
        EXPECT_EQ(shown(), brown.get()) << change;
        avatar.combine(); // to change other clothes
    }
    // The new eyes have another material and map. A map remembered from the time of the lenses
    // must not be put on them, or they would stay brown.
    wearEyes(blue, blue);
    EXPECT_EQ(shown(), blue.get());
}

TEST_F(Wearing, ColoursAreAppliedOverSeveralFrames) {
    Avatar avatar(world);
    auto sphere = Mesh::sphere(0.5f, 40);
    sphere->colors = std::vector<Color>(sphere->vertices.size(), Color{1, 1, 1, 1});
    auto& renderer = world.create("Skirt").add<SkinnedMeshRenderer>();
    renderer.sharedMesh = sphere;
    bool done = false;
    // The callback is set before the work starts, as it is the only sign by which the test can
    // tell that the last vertices are done.
    avatar.data->InitApplyColorsCallBack([&] { done = true; });
    // This stands in for a script table and returns red for any key, so the colour doesn't depend
    // on how submeshes are looked up.
    struct Colors : Table {
        Value get(const Value&) override { return Value(Color{1, 0, 0, 1}); }
        void set(const Value&, const Value&) override {}
        size_t length() override { return 1; }
        std::vector<std::pair<Value, Value>> pairs() override { return {}; }
    };
    auto colors = make<Colors>();
    avatar.data->ApplyColorsToSubMeshes(&renderer, colors);
    EXPECT_FALSE(done);
    // The work is spread over frames and has to go on while the avatar is hidden.
    avatar.object.setActive(false);
    int frames = 0;
    while (!done && ++frames < 100) world.frames(1);
    // About 500 vertices are handled at a time, the first of them in the call itself. A mesh of
    // 1700 vertices would thus need 3 more frames. The limit of 100 in the loop keeps a job that
    // never finishes from hanging the test.
    EXPECT_EQ(frames, int(sphere->vertices.size() / 500));
    EXPECT_EQ(renderer.sharedMesh->colors[7], (Color{1, 0, 0, 1}));
    EXPECT_EQ(sphere->colors[7], (Color{1, 1, 1, 1})) << "the shared mesh is unchanged";
}

// --- simple outfits

TEST_F(Wearing, ChangedPartsAreMergedIntoOneRenderer) {
    SceneObject& avatar = world.create("Male");
    auto bones = skeletonBelow(avatar);
    auto scheme = make<DressScheme>();
    // The parts differ only in width, so the width of the merged mesh tells which ones are worn.
    // The middle part has a bone that the avatar lacks, to test the fallback to the root bone.
    auto table = [&](float width) {
        auto made = make<AvatarTable>();
        for (int i = 0; i < 3; ++i) {
            SceneObject& part = world.create("Part");
            auto shape = Mesh::box({width * float(i + 1), 0.2f, 0.2f});
            skinned(world.create("mesh", &part), *shape, skeletonBelow(part, {"Pelvis", i == 1 ? "Unknown" : "Spine"}))
                .setSharedMaterial(Material::plain({1, 0, 0, 1}));
            made->resList.push_back({Template::of(part), ""});
        }
        return made;
    };
    scheme->topsTable = table(0.1f), scheme->pantsTable = table(0.5f);
    auto& dress = avatar.add<Dress>();
    dress.maleSkeleton = avatar, dress.maleAvatarTable = scheme;
    world.frames(2);
    // All changes are made within one frame and the merged mesh is looked at after it. The tops in
    // between must leave no renderer behind.
    dress.ChangeIndex(EquipPart::Top, 1);
    dress.ChangeIndex(EquipPart::Top, 2);
    dress.ChangeIndex(EquipPart::Pant, 1);
    dress.ChangeIndex(EquipPart::Neck, 1);
    dress.ChangeIndex(EquipPart::Hand, 1);
    world.frames(1);
    ASSERT_EQ(avatar.all<SkinnedMeshRenderer>().size(), 1u);
    SkinnedMeshRenderer& renderer = *avatar.get<SkinnedMeshRenderer>();
    EXPECT_EQ(renderer.bones.size(), renderer.sharedMesh->bindPoses.size()) << "also for a bone that the avatar lacks";
    EXPECT_EQ(renderer.sharedMaterials().size(), 2u);
    renderer.sharedMesh->recalculateBounds();
    // Trousers 1 are the widest part with 0.5 * 2 = 1, and the extent is half of that. The chosen
    // top is only 0.3 wide.
    EXPECT_NEAR(renderer.sharedMesh->bounds.extents.x, 0.5f, 1e-3f);
    // The scheme has no table for either part. The neck stays at index 0, while the index of the
    // hand is kept as given.
    EXPECT_EQ(world.first<Dress>()->index<EquipPart::Neck>(), 0);
    EXPECT_EQ(world.first<Dress>()->index<EquipPart::Hand>(), 1);
    EXPECT_EQ(std::ranges::count_if(renderer.bones, [&](auto& bone) { return bone == &avatar; }), 0)
        << "parts without their bone follow the root bone";
    // The clip plane is switched on before the trousers change, so the keyword must also reach the
    // material of the mesh that is merged afterwards.
    dress.OnMirrorChange(true);
    dress.ChangeIndex(EquipPart::Pant, 2);
    world.frames(2);
    EXPECT_TRUE(avatar.get<SkinnedMeshRenderer>()->sharedMaterial()->isKeywordOn("_CLIP_PLANE_ON"));

    // A panel changes the clothes and hides the avatar at once, or changes them while the avatar is hidden.
    for (bool isHiddenFirst : {false, true}) {
        if (isHiddenFirst) avatar.setActive(false);
        // The flag serves as the index, 0 or 1, so the trousers are 0.5 or 1 wide and the extents
        // 0.25 or 0.5. Both differ from the 0.75 of the trousers worn before.
        dress.ChangeIndex(EquipPart::Pant, isHiddenFirst);
        avatar.setActive(false);
        // These frames pass while the avatar is hidden. The pending change must not get lost in
        // them and has to be visible after the avatar is shown again.
        world.frames(2);
        avatar.setActive(true);
        world.frames(2);
        Mesh& mesh = *avatar.get<SkinnedMeshRenderer>()->sharedMesh;
        mesh.recalculateBounds();
        EXPECT_NEAR(mesh.bounds.extents.x, isHiddenFirst ? 0.5f : 0.25f, 1e-3f) << isHiddenFirst;
    }
}

// --- dances and props

TEST(OverrideClips, EachDanceReplacesTheClipThatIsNotPlaying) {
    using Varnholt::Framework::AnimatorOverrideControllerExtensions;
    TestWorld world;
    auto clip = [](const char* name) {
        auto made = make<Clip>();
        made->name = name, made->length = 2, made->loops = true;
        return made;
    };
    auto machine = make<AnimatorController>();
    // The flag bfirst starts as true and marks the first dance, which is the only one that may
    // start a state. Later dances just exchange clips.
    machine->parameters = {{"common_1", ParameterKind::Bool, 0}, {"bfirst", ParameterKind::Bool, 1}};
    machine->layers.emplace_back();
    for (auto name : {"dance_standby", "common", "common_1"}) {
        AnimatorState state;
        state.name = name, state.clip = clip(name);
        machine->layers[0].states.push_back(state);
    }
    SceneObject& dancer = world.create("Dancer");
    auto& animator = dancer.add<Animator>();
    animator.controller = machine;
    // The clips of two states are replaced in turn: dance_standby for the first and third dance,
    // common for the second. The clip that was set last is thus left alone while the next one is
    // prepared.
    const char* replaced[] = {"dance_standby", "common", "dance_standby"};
    for (int i = 0; i < 3; ++i) {
        auto dance = clip("dance");
        AnimatorOverrideControllerExtensions::SetDancer90OverrideClip(dancer, dance, true, 0, "");
        // The cast relies on the first call having wrapped the animator's controller in an
        // override controller. The pairs map each original clip to its replacement.
        for (auto& pair : static_cast<OverrideController&>(*animator.controller).pairs())
            if (pair.base->name == replaced[i]) {
                EXPECT_EQ(pair.replacement, dance) << i;
            }
        EXPECT_EQ(animator.currentState().name, "common_1") << "only the first dance starts a state";
    }
    // The start is given in seconds and the clips last 2, so the normalized times are 0.25, 0.5
    // and 0.75. With a state name given, the animator goes to that state directly.
    for (float start : {0.5f, 1.0f, 1.5f}) {
        AnimatorOverrideControllerExtensions::SetDancer90OverrideClip(dancer, clip("dance"), true, start, "common");
        EXPECT_EQ(animator.currentState().name, "common");
        EXPECT_NEAR(animator.currentState().normalizedTime, start / 2, 1e-4f);
    }
    using Varnholt::Framework::SpaceMathUtility;
    // The mirror plane is horizontal at height 1. The point is 1 above it and ends up 1 below, at
    // height 0, with x and z unchanged.
    EXPECT_EQ(SpaceMathUtility::GetSymmetricPoint({1, 2, 3}, {0, 1, 0}, {0, 1, 0}), Vector3(1, 0, 3));
}

TEST_F(Wearing, APropMovesFromOneBoneToTheNext) {
    SceneObject& figure = world.create("Figure");
    auto bones = skeletonBelow(figure);
    SceneObject& cup = world.create("Cup");
    cup.add<SphereCollider>();
    auto data = make<VhTools::BodyObjectData>();
    data->_object = Template::of(cup);
    data->type = VhTools::BodyObjectType::Prop;
    data->objectPositions.resize(2);
    data->objectPositions[0].name = "Spine", data->objectPositions[0].position = {0, 0.1f, 0};
    data->objectPositions[1].name = "Head", data->objectPositions[1].rotation = {0, 90, 0};
    auto& holder = figure.add<VhTools::BodyObjectPosition>();
    holder.bodyObjectData = data;
    // The holder's positions are filled from the data during this frame, so they can't be used
    // before it.
    world.frames(1);
    holder.objectPositions[0].SetPosition();
    Ref<SceneObject> placed = holder._bodyObject;
    ASSERT_TRUE(placed);
    EXPECT_EQ(placed->parent(), bones[2]);
    // The template has an active collider, which must be switched off as soon as the prop is
    // attached to the body.
    EXPECT_FALSE(placed->get<SphereCollider>()->isEnabled());
    holder.objectPositions[1].SetPosition();
    // The second position has to move the existing cup to the other bone. A new cup would leave
    // the first one in the hand-over.
    EXPECT_EQ(holder._bodyObject, placed);
    EXPECT_EQ(placed->parent(), bones[3]);
    EXPECT_NEAR(placed->localEulerAngles().y, 90, 1e-3f);
}

TEST_F(Wearing, SceneryThatIsHiddenAtTheStartOfAStageCanBeShownAgain) {
    SceneObject& tree = world.create("Tree", &world.create("scene001"));
    auto& stage = world.create("Stage").add<VhTools::CameraStage>();
    // Hiding comes first on purpose. In the second round the scenery is inactive and a frame has
    // passed, so a search that skips inactive objects would no longer find it.
    for (bool shows : {false, true}) {
        stage.showScene = shows;
        stage.ShowScene();
        EXPECT_EQ(tree.isActive(), shows);
        world.frames(1);
    }
}

// --- cloth

// Creates a skirt of nine rings of vertices, 0.6 m long.
static Cloth& skirtBelow(SceneObject& hips, float hem) {
    std::vector<Vector3> vertices;
    std::vector<uint32_t> triangles;
    std::vector<Vector2> free;
    for (int ring = 0; ring < 9; ++ring)
        for (int i = 0; i < 16; ++i) {
            // The value of down runs from 0 at the waist to 1 at the hem, and the radius follows
            // it from 0.15 to hem. With a hem of 0.3, ring 4 has the radius 0.225 and lies 0.3
            // below the waist.
            float a = float(i) * pi / 8, down = float(ring) / 8, radius = 0.15f + (hem - 0.15f) * down;
            vertices.push_back({radius * std::cos(a), -0.6f * down, radius * std::sin(a)});
            // The second texture coordinate says how freely a vertex may move: 0 holds the waist
            // to the hips, and 1 leaves the hem free.
            free.push_back({down, 0});
            // The last ring has no ring below it to connect to, so it adds vertices but no
            // triangles.
            if (ring == 8) continue;
            // The remainder closes the ring: vertex 15 connects to vertex 0 and not to the first
            // vertex of the next ring.
            uint32_t at = uint32_t(ring * 16 + i), next = uint32_t(ring * 16 + (i + 1) % 16);
            triangles.insert(triangles.end(), {at, at + 16, next, next, at + 16, next + 16});
        }
    auto shape = make<Mesh>();
    shape->vertices = vertices, shape->uv[1] = free;
    shape->setTriangles(triangles);
    shape->recalculateNormals();
    auto& cloth = skinned(hips.world().create("Skirt", &hips), *shape, {&hips}).object().add<Cloth>();
    cloth.reach = 0.12f;
    return cloth;
}
// The skirt is simulated only while a camera shows it.
static std::vector<Vector3> shownVertices(SkinnedMeshRenderer& skirt) {
    // The camera is created by the first call and reused later. Frames that run without a call to
    // this function leave the skirt unseen.
    Camera* eye = skirt.world().first<Camera>();
    return skirt.shownMesh(eye ? eye : &skirt.world().create("Eye").add<Camera>())->vertices;
}
TEST_F(Wearing, ASkirtHangsDownFromTheFirstFrameOn) {
    SceneObject& hips = world.create("Hips");
    auto& shown =
        *skirtBelow(hips, 0.3f).object().get<SkinnedMeshRenderer>(); // the skirt is modelled wider than it hangs
    auto look = [&] {
        world.frame(1 / 72.0f);
        return shownVertices(shown);
    };
    // The skirt runs for another 144 frames, or 2 seconds, and only the last shape is compared. If
    // it still had to settle when first seen, a vertex would move by more than 2 cm.
    auto hangsFrom = [&](const std::vector<Vector3>& first) {
        std::vector<Vector3> later;
        for (int i = 0; i < 144; ++i) later = look();
        for (size_t v = 0; v < first.size(); ++v) ASSERT_LT(distance(first[v], later[v]), 0.02f) << v;
    };
    auto first = look();
    hangsFrom(first);
    // The hem must have left its modelled place, or a skirt that isn't simulated at all would pass
    // too. The hips are still at the origin, so shown and modelled positions can be compared
    // directly.
    EXPECT_GT(distance(first.back(), shown.sharedMesh->vertices.list().back()), 0.05f);

    for (const char* turned : {"upright", "onto its back"}) { // for a second, in which no camera shows the skirt
        SCOPED_TRACE(turned);
        // Over the 72 frames the hips move by 0.288 m and turn by 72 degrees about the vertical
        // axis, or by 90 degrees onto the back. When the skirt is seen again, it must already hang
        // as it would after settling.
        for (int i = 0; i < 72; ++i) {
            hips.move({0.004f, 0, 0}, true);
            hips.turn(turned == std::string("upright") ? Vector3(0, 1, 0) : Vector3(1.25f, 0, 0));
            world.frame(1 / 72.0f);
        }
        hangsFrom(look());
    }
}
TEST_F(Wearing, ASkirtSwingsAroundTheLegs) {
    // The same two seconds of motion run at three frame rates, because the result of a simulation
    // easily depends on the length of its steps.
    for (float frame : {1 / 30.0f, 1 / 72.0f, 1 / 120.0f}) {
        SceneObject& hips = world.create("Hips");
        hips.setPosition({0, 1, 0});
        Cloth& cloth = skirtBelow(hips, 0.15f);
        auto& renderer = *cloth.object().get<SkinnedMeshRenderer>();
        const auto& vertices = renderer.sharedMesh->vertices.list();
        const auto& free = renderer.sharedMesh->uv[1].list();
        SceneObject& leg = world.create("Leg", &hips);
        leg.setLocalPosition({0, -0.5f, 0});
        auto& solid = leg.add<CapsuleCollider>();
        // The leg is a trigger, so it doesn't block other bodies, but the skirt must collide with
        // it all the same.
        solid.setRadius(0.08f), solid.setHeight(1), solid.setTrigger(true);
        cloth.colliders = {&solid};
        float largest = 0;
        for (float t = 0; t < 2; t += frame) {
            hips.setPosition({0.3f * std::sin(t * 7), 1, 0});
            hips.setEulerAngles({0, 60 * std::sin(t * 3), 0});
            // The leg swings 0.09 from the middle and is 0.08 thick, so it reaches 0.17 while the
            // skirt's radius is 0.15. It has to push the cloth out.
            leg.setLocalPosition({0, -0.5f, 0.09f * std::sin(t * 11)}); // the leg kicks
            world.frame(frame);
            auto shown = shownVertices(renderer);
            Matrix at = hips.matrix();
            for (size_t v = 0; v < shown.size(); ++v) {
                // The displacement is measured from where the vertex would be if the skirt were
                // rigidly attached to the hips, so the motion of the hips themselves doesn't
                // count.
                float displacement = distance(shown[v], transformPoint(at, vertices[v]));
                Vector3 toLeg = shown[v] - leg.position();
                largest = std::max(largest, displacement);
                ASSERT_TRUE(isFinite(shown[v]));
                ASSERT_TRUE(free[v].x > 0 || displacement < 1e-4f) << "the waist stays on the hips";
                // The freedom of ring 1 is 0.125 and that of ring 2 is 0.25, so this checks the
                // rings from 2 down. The hips turn only about the vertical axis and the leg stays
                // upright, so the horizontal distance is that from its axis. One millimetre of
                // overlap is tolerated.
                ASSERT_TRUE(free[v].x < 0.2f || length(Vector3(toLeg.x, 0, toLeg.z)) > 0.079f)
                    << "at " << 1 / frame << " frames a second";
            }
        }
        EXPECT_GT(largest, 0.02f) << "the skirt doesn't swing";
        EXPECT_LT(largest, 0.2f);
        // The skirt and leg of this frame rate are removed before the next ones are created at the
        // same place.
        hips.destroyNow();
    }
}

TEST(Wardrobe, ThePartyHatSitsOnABaldHead) {
    TestWorld world;
    SceneObject& person = content().load<Template>("models/patient.glb")->instantiate(world);
    SceneObject& hat =
        content().load<Template>("wardrobe/loose/party_hat")->instantiate(world, person.descendant("hat_virtual"));
    auto& skin = *person.descendant("body")->get<SkinnedMeshRenderer>();
    const Mesh& mesh = *hat.get<MeshRenderer>()->sharedMesh();
    for (const Vector3& point : mesh.vertices) {
        // Only vertices within a millimetre of the hat's lowest point are checked, since the crown
        // is meant to stand away from the head.
        if (point.y > mesh.bounds.min().y + 0.001f) continue; // above the rim
        // The point goes from the hat's space through the world into that of the skin. A gap of 15
        // mm or more would make the hat seem to float.
        EXPECT_LT(nearestSkinPoint(skin, skin.object(), skin.object().toLocal(hat.toWorld(point))).distance, 0.015f);
    }
}

TEST(Wardrobe, TrousersHideTheShaftsOfBoots) {
    TestWorld world;
    auto meshOf = [&](const std::string& name) {
        auto item = content().load<Template>("wardrobe/wardrobe.glb#" + name);
        return item->instantiate(world).inChildren<SkinnedMeshRenderer>(true)->sharedMesh;
    };
    // Both meshes are used in the space of their model and nothing is moved, so vertices of the
    // boots can be tested against the trousers directly.
    world.create("Trousers").add<MeshCollider>().setMesh(meshOf("trousers"));
    for (const Vector3& point : meshOf("boots")->vertices) {
        if (point.y < 0.12f) continue; // below the hem
        // The sign of x picks the leg, and its axis is taken to be 0.095 beside the middle. The
        // point at the same height makes the direction away from it horizontal.
        Vector3 shin(std::copysign(0.095f, point.x), point.y, 0), away = normalized(point - shin);
        // The ray starts 50 mm outside the boot and ends 2 mm before it. It hits only if the
        // trousers lie at least 2 mm outside the shaft, so boots that touch or pierce the cloth
        // fail.
        EXPECT_TRUE(world.part<Physics>().ray(point + away * 0.05f, -away, 0.048f)) << point.y;
    }
}

// Clothes replace the torso's skin, so the skin of the neck has to continue below the collar.
TEST(Wardrobe, ThereIsNoGapBetweenNeckAndCollar) {
    TestWorld world;
    for (std::string top : {"sweater", "tshirt"}) {
        SceneObject& worn = world.create("Worn");
        // The skin of the face and the top become colliders together, so a ray may be stopped by
        // either of them. Only a gap between the two lets it through.
        for (auto& name : {std::string("skin_face"), top}) {
            auto item = content().load<Template>("wardrobe/wardrobe.glb#" + name);
            auto mesh = item->instantiate(world).inChildren<SkinnedMeshRenderer>(true)->sharedMesh;
            world.create(name, &worn).add<MeshCollider>().setMesh(mesh);
        }
        // The steps of 2 mm cover the region of the collar. With 3 eye heights and 36 directions
        // this makes about 7500 rays for each top.
        for (float height = 1.36f; height < 1.5f; height += 0.002f)
            for (float above : {0.0f, 0.1f, 0.2f}) // metres from the middle of the neck to the eyes
                for (int degrees = 0; degrees < 360; degrees += 10) {
                    Vector3 middle(0, height, -0.018f),
                        eyes = middle + angleAxis(float(degrees), up) * Vector3(0, above, 0.4f);
                    // The ray ends in the middle of the neck, so it can't be stopped by the far
                    // side. Reaching its end without a hit means that one could look inside.
                    EXPECT_TRUE(world.part<Physics>().ray(eyes, normalized(middle - eyes), distance(middle, eyes)))
                        << top << ", " << height << " m high, " << above << " m above, " << degrees << " degrees";
                }
        // Without this, the colliders of the sweater would still close the gaps when the shirt is
        // tested.
        worn.destroyNow();
    }
}
