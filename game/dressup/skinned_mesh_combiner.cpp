/*
 * Dresses an avatar: it turns the worn items of a DressData into renderers with meshes and
 * generated materials, for one or more levels of detail. CombineSkinMesh and CombineLODSkinMesh do
 * their work inside changeOutfit, which takes a snapshot first and puts it back when the change
 * fails. For a level, combineLevel prepares the renderers, lets the generator process the
 * textures, and then builds either one mesh for each renderer asset or one renderer for each item.
 * The lists combineMeshInstances and combinedMaterialList are scratch space for the merged build
 * and are emptied after each change.
 */
#include "game/dressup/skinned_mesh_combiner.h"

#include "engine/graphics/pipeline.h"
#include "engine/scene/lists.h"
#include "game/base/layers.h"
#include "game/dressup/dress_utils.h"

using namespace engine;

namespace Vestiary {

SkinnedMeshCombiner::SkinnedMeshCombiner()
    : lod0Generator(make<DressGenerator>(0, 4096)), lod1Generator(make<DressGenerator>(1, 4096)),
      lod2Generator(make<DressGenerator>(2, 4096)), lod3Generator(make<DressGenerator>(3, 4096)) {}
SkinnedMeshCombiner::~SkinnedMeshCombiner() = default;

// --- levels of detail

static int wantedQuality() {
    return Quality::current().level() < 2 ? int(QualityLevelMask::Medium) : int(QualityLevelMask::Low);
}

DressGenerator* SkinnedMeshCombiner::GetGenerator(int lodLevel) const {
    const Keep<DressGenerator>* all[] = {&lod0Generator, &lod1Generator, &lod2Generator, &lod3Generator};
    // Null for a level outside 0 to 3, and also for a generator that is not set, so callers need
    // only one test for both.
    return lodLevel >= 0 && lodLevel < 4 ? all[lodLevel]->get() : nullptr;
}

int SkinnedMeshCombiner::GetDefaultLOD(int wanted) const {
    // -1 asks for a choice: the first level whose generator covers the current quality, or 0 if
    // there is none. Other values pass unchecked.
    if (wanted != -1) return wanted;
    for (int l = 0; l < 4; ++l)
        if (DressGenerator* generator = GetGenerator(l);
            generator && int(generator->qualityLevelMask) & wantedQuality())
            return l;
    return 0;
}

DressGenerator* SkinnedMeshCombiner::GetValidGenerator(int lodLevel) const {
    DressGenerator* own = GetGenerator(lodLevel);
    // A level other than 0 borrows the generator of level 0 when levels of detail are in use and
    // both generators have their sharing flag set, so it can use the same generated materials
    // instead of its own.
    bool shares =
        lodLevel != 0 && useLOD && lod0Generator && lod0Generator->sharedMaterials && own && own->useSharedMaterials;
    return shares ? lod0Generator.get() : own;
}

// --- the previous outfit, restored when a change fails

namespace {
// Holds what a change of outfit can alter on one renderer. The renderer is held by Ref and tested
// before the restoration, since it can be gone by then.
struct RendererState {
    Ref<SkinnedMeshRenderer> renderer;
    Keep<Mesh> mesh;
    std::vector<Ref<SceneObject>> bones;
    Ref<SceneObject> rootBone;
    std::vector<Keep<Material>> materials;
    std::vector<PropertyBlock> blocks; // one for each material
    std::vector<ClothSkinningCoefficient> cloth;
    float damping = 0, gravity = 0; // settings of the cloth
    DressRendererAsset settings;
    bool isEnabled;

    explicit RendererState(SkinnedMeshRenderer& from)
        : renderer(from), mesh(from.sharedMesh), bones(from.bones), rootBone(from.rootBone),
          materials(from.sharedMaterials()), settings(from), isEnabled(from.isEnabled()) {
        for (size_t i = 0; i < materials.size(); ++i) blocks.push_back(from.block(int(i)));
        if (auto* own = from.object().get<Cloth>())
            cloth = own->coefficients, damping = own->damping, gravity = own->gravity;
    }

    void restore() {
        if (!renderer) return;
        renderer->sharedMesh = mesh;
        renderer->bones = bones;
        renderer->rootBone = rootBone;
        renderer->setSharedMaterials(materials);
        for (size_t i = 0; i < blocks.size(); ++i) renderer->setBlock(blocks[i], int(i));
        settings.ApplySettingsToRenderer(*renderer);
        // The cloth that the failed change left goes first, so the object does not end up with
        // two. If the snapshot has no coefficients, none is added.
        for (Cloth* now : renderer->object().all<Cloth>()) SceneObject::destroyNow(*now);
        if (!cloth.empty()) {
            Cloth& own = renderer->object().add<Cloth>();
            own.coefficients = cloth, own.damping = damping, own.gravity = gravity;
        }
        renderer->setEnabled(isEnabled);
    }
};

struct Outfit {
    struct Atlas {
        Keep<GeneratedMaterial> material;
        std::vector<Keep<Texture>> textures;
    };
    // A Level only refers to its GeneratedMaterials, which a change can refill in place. The lists
    // inside are therefore copied, or putting back the reference would bring back the new
    // contents.
    struct Materials {
        Keep<GeneratedMaterials> generated;
        std::vector<Keep<GeneratedMaterial>> list;
        DressData::RendererAssets rendererAssets;
    };
    DressData& data;
    DressData::Level levels[4];
    Materials materials[4];
    std::vector<RendererState> worn;
    std::vector<Atlas> atlases;

    explicit Outfit(DressData& data) : data(data) {
        for (int l = 0; l < 4; ++l) {
            levels[l] = data.levels[l];
            for (auto& renderer : levels[l].renderers.value_or(DressData::Renderers()))
                if (renderer) worn.emplace_back(*renderer);
            Keep<GeneratedMaterials> generated = levels[l].generatedMaterials;
            if (!generated) continue;
            materials[l] = {generated, generated->materials, generated->rendererAssets};
            for (auto& material : generated->materials)
                if (material) atlases.push_back({material, material->resultingAtlasList});
        }
    }

    // Tells a dressed avatar from a new one, whose renderers are absent or have empty meshes. Only
    // a dressed one has an outfit worth keeping when items are refused.
    bool hasMesh() const {
        return std::any_of(worn.begin(), worn.end(), [](auto& one) { return one.mesh && one.mesh->vertexCount(); });
    }

    void restore() {
        for (int l = 0; l < 4; ++l) {
            DressData::Level& now = data.levels[l];
            now.renderers = levels[l].renderers;
            now.byName = levels[l].byName;
            now.rendererAssets = levels[l].rendererAssets;
            now.generatedMaterials = levels[l].generatedMaterials;
            now.slotDataList = levels[l].slotDataList;
            if (Materials& previous = materials[l]; previous.generated) {
                previous.generated->materials = previous.list;
                previous.generated->rendererAssets = previous.rendererAssets;
            }
        }
        for (Atlas& atlas : atlases) atlas.material->resultingAtlasList = atlas.textures;
        for (RendererState& state : worn) state.restore();
    }
};
}

// Runs the call as a transaction. It succeeds only if the call returns true; false or an exception
// puts the snapshot back, and the exception ends here, so callers learn of it only from the log.
template <class Call> void SkinnedMeshCombiner::changeOutfit(DressData& data, Call&& call) {
    Outfit before(data);
    // Collects the renderers that retire hands over during the call. They are destroyed only on
    // success, because the snapshot still needs them otherwise.
    DelayedDestruction oldOutfit;
    int previousDefault = defaultLOD, previousFirst = firstLOD;
    newRenderers.clear();
    bool isDone = false;
    try {
        isDone = call(before.hasMesh());
    } catch (...) {
        logException("changing the outfit of " + object().name() + ", who keeps the old one");
    }
    // Emptied on both ways out, so the scratch lists keep no meshes or materials.
    combineMeshInstances.clear();
    combinedMaterialList.clear();
    if (isDone) {
        newRenderers.clear();
        return oldOutfit.destroyAll();
    }
    before.restore();
    // Destroys the renderers that MakeRenderer created in the failed attempt; exchange empties the
    // member before the first one goes.
    for (auto& renderer : std::exchange(newRenderers, {}))
        if (renderer) renderer->destroyNow();
    // The generators may have stopped halfway, so they are marked for a fresh start at the next
    // change.
    for (int l = 0; l < 4; ++l)
        if (DressGenerator* generator = GetGenerator(l)) generator->hasInit = false, generator->backUpTexture.clear();
    defaultLOD = previousDefault, firstLOD = previousFirst;
}

// Describes why the item can't be worn; empty when it can.
static std::string problemOf(const DressSlotData& slot, MaterialOrder order) {
    // The order matters: each check may use the pointers that the ones before it have found to be
    // set.
    if (!slot.asset) return "it has no item asset";
    if (!slot.asset->meshData) return "it has no mesh";
    if (std::string fault = slot.asset->meshData->validationError(); !fault.empty()) return fault;
    auto& materials = slot.GetMaterials(order);
    if (materials.size() < size_t(slot.asset->meshData->subMeshCount)) return "a submesh has no material";
    for (auto& material : materials)
        if (material && !slot.GetOverlays(material).empty()) return "";
    return "none of its materials has an overlay";
}

// Removes items that can't be worn. Returns false if there were any; an avatar that is already dressed then keeps its
// outfit.
bool SkinnedMeshCombiner::removeUnwearable(DressData& data, int lodLevel) {
    auto& worn = data.levels[lodLevel].slotDataList;
    if (!worn) return true;
    // Every refused item is logged by name, and the others stay in the list, so a new avatar can
    // still be dressed with them.
    size_t refused = std::erase_if(*worn, [&](auto& slot) {
        std::string problem = problemOf(*slot, materialOrder);
        if (!problem.empty())
            logError("{0} can't wear {1}: {2}", data.object().name(), slot->asset ? slot->asset->slotName : "an item",
                     problem);
        return !problem.empty();
    });
    return refused == 0;
}

static void retire(SceneObject& renderer) {
    // Holds a Ref, since the object may be destroyed by other means before the deferred call runs.
    auto destroy = [renderer = Ref<SceneObject>(renderer)] {
        if (renderer) renderer->destroyNow();
    };
    if (!DelayedDestruction::add(destroy)) destroy();
}

static void retireLevel(DressData& data, int lodLevel) {
    for (auto& renderer : data.GetRenderers(lodLevel).value_or(DressData::Renderers()))
        if (renderer) retire(renderer->object());
    data.SetRenderers(std::nullopt, lodLevel);
}

void SkinnedMeshCombiner::CombineSkinMesh(DressData* wanted, bool updateAtlas, int useDefault, bool) {
    if (!wanted) wanted = object().get<DressData>();
    if (!wanted) throw Error("{0} has no Vestiary.DressData", object().name());
    DressData& data = *wanted;
    dressData = data;
    changeOutfit(data, [&](bool hasOutfit) {
        firstLOD = -1;
        defaultLOD = GetDefaultLOD(useDefault);
        // Default level 0 draws with the primary materials, any other default level with the
        // secondary ones; the choice holds for all levels built in this call.
        materialOrder = defaultLOD ? MaterialOrder::SecondaryMaterial : MaterialOrder::Material;
        data.materialOrder = materialOrder;
        data.InitSlotDataList(false);
        for (int l = 0; l < 4; ++l)
            if (DressGenerator* generator = GetGenerator(l)) generator->hasInit = false;
        // An explicit level is turned into its bit, so 2 gives the mask 4; & 31 keeps the shift
        // within an int's width.
        int quality = useDefault != -1 ? 1 << (useDefault & 31) : wantedQuality();
        for (int l = 0; l < 4; ++l) {
            DressGenerator* generator = GetGenerator(l);
            if (!generator || !(int(generator->qualityLevelMask) & quality)) continue;
            // A dressed avatar gives up here and gets its outfit back. One that had no mesh goes
            // on with the remaining items.
            if (!removeUnwearable(data, l) && hasOutfit) return false;
            if (firstLOD == -1) firstLOD = l;
            // Without levels of detail the first matching level is the only one built, so it
            // becomes the default.
            if (!useLOD) defaultLOD = l;
            combineLevel(data, l, updateAtlas);
            if (!useLOD) break;
        }
        // With levels of detail the other renderers stay in use, and if no generator matched,
        // nothing was built that could replace them.
        if (useLOD || firstLOD == -1) return true;
        for (int l = 0; l < 4; ++l)
            if (l != firstLOD) retireLevel(data, l); // its renderers still show the former clothes
        data.RestLODGroup();
        return true;
    });
}

// Rebuilds one level and keeps firstLOD, defaultLOD and materialOrder as the last full combination
// left them.
void SkinnedMeshCombiner::CombineLODSkinMesh(DressData* wanted, int lodLevel, bool updateAtlas) {
    if (!wanted) wanted = object().get<DressData>();
    if (!wanted) throw Error("{0} has no Vestiary.DressData", object().name());
    dressData = wanted;
    changeOutfit(*wanted, [&](bool hasOutfit) {
        // The range test guards the array of levels. A level outside 0 to 3 goes on to
        // combineLevel, which logs that it has no generator.
        if (lodLevel >= 0 && lodLevel < 4 && !removeUnwearable(*wanted, lodLevel) && hasOutfit) return false;
        combineLevel(*wanted, lodLevel, updateAtlas);
        return true;
    });
}

// The order counts: the renderers have to exist before the meshes are built, since
// BuildMergedRenderers skips an asset without a renderer, and the atlas size is read after the
// textures are processed.
void SkinnedMeshCombiner::combineLevel(DressData& data, int lodLevel, bool updateAtlas) {
    DressGenerator* generator = GetValidGenerator(lodLevel);
    if (!generator) return logError("No generator found for lod level {0}", lodLevel);
    generator->Initialize(data, lodLevel);
    EnsureDressDataSetup(data, lodLevel);
    generator->ProcessTexture(data, true, 1, lodLevel);
    atlasResolution = generator->atlasResolution;
    // The materials are looked up under the level that the generator drew for, which can differ
    // from lodLevel when level 0 lends its generator.
    Keep<GeneratedMaterials> generated = data.GetGeneratedMaterials(generator->drawnFor);
    if (generated && useIndependentRenderers) BuildIndependentRenderers(data, *generated, lodLevel, updateAtlas);
    else if (generated) BuildMergedRenderers(data, *generated, lodLevel, updateAtlas);
    generator->hasInit = true;
}

// --- renderers

void SkinnedMeshCombiner::EnsureDressDataSetup(DressData& data, int lodLevel) {
    if (!data.skeleton) data.SetupSkeleton();
    if (!data.dressRoot) return;
    data.CleanMesh(false, lodLevel);
    data.EnsureRenderers(lodLevel);
    auto assets = data.GetRendererAssets(lodLevel);
    auto old = data.GetRenderers(lodLevel).value_or(DressData::Renderers());
    // Renderers are matched by object name, which BuildMergedRenderers sets to the asset's
    // RendererName.
    auto isOf = [](SkinnedMeshRenderer* renderer, DressRendererAsset* asset) {
        return renderer && asset && renderer->object().name() == asset->RendererName();
    };
    if (!old.empty() && data.AreRenderersEqual(assets, lodLevel) &&
        std::equal(old.begin(), old.end(), assets.begin(),
                   [&](auto& renderer, auto& asset) { return isOf(renderer, asset); }))
        return;
    SceneObject* root = data.GetGlobalTransform(lodLevel);
    DressData::Renderers now;
    std::vector<bool> isUsed(old.size());
    // Each asset takes the first unused renderer of its name, or gets a new one. With old
    // renderers Top and Shoes and assets Shoes and Hat, Shoes is reused, Hat is made and Top is
    // retired below.
    for (size_t i = 0; i < assets.size(); ++i) {
        size_t j = 0;
        while (j < old.size() && (isUsed[j] || !isOf(old[j], assets[i]))) ++j;
        if (j < old.size()) {
            isUsed[j] = true;
            assets[i]->ApplySettingsToRenderer(*old[j]);
            now.push_back(old[j]);
        } else {
            now.push_back(
                MakeRenderer(int(i), root, assets[i] ? assets[i].get() : data.defaultRendererAsset.get(), lodLevel));
        }
    }
    for (size_t j = 0; j < old.size(); ++j)
        if (old[j] && !isUsed[j]) retire(old[j]->object());
    data.SetRenderers(now, lodLevel);
}

SkinnedMeshRenderer& SkinnedMeshCombiner::MakeRenderer(int i, SceneObject* root, DressRendererAsset* rendererAsset,
                                                       int lodLevel) {
    // Callers have to set dressData first, as both Combine methods do.
    SceneObject& avatar = dressData->object();
    // Index 0 gets no number: at level 1 the indices 0 and 2 give DressRenderer and DressRenderer
    // 2 under LOD1.
    std::string levelName = "LOD" + std::to_string(lodLevel), number = i ? " " + std::to_string(i) : "";
    SceneObject* level = avatar.child(levelName);
    if (!level) level = &world().create(levelName, &avatar);
    SceneObject& holder = world().create("DressRenderer" + number, level);
    // Noted before anything else is done to it, so a failure in the steps below still finds it for
    // removal.
    newRenderers.push_back(holder);
    holder.setLayer(avatar.layer());
    auto& renderer = holder.add<SkinnedMeshRenderer>();
    renderer.setEnabled(false); // enabled when it gets its mesh
    renderer.sharedMesh = make<Mesh>();
    renderer.sharedMesh->name = "DressMesh" + number;
    renderer.rootBone = root;
    if (rendererAsset) rendererAsset->ApplySettingsToRenderer(renderer);
    return renderer;
}

// Keeps blend shape weights by name, because their indices differ on the new mesh.
void SkinnedMeshCombiner::show(DressData& data, DressMeshData& mesh, SkinnedMeshRenderer& renderer) {
    std::map<std::string, float> shapes;
    for (int i = 0; renderer.sharedMesh && i < renderer.sharedMesh->blendShapeCount(); ++i) {
        if (float weight = renderer.blendShapeWeight(i)) shapes[renderer.sharedMesh->blendShapeName(i)] = weight;
        // Reset on the old mesh, because the same index can mean another shape on the new one.
        renderer.setBlendShapeWeight(i, 0);
    }
    mesh.ApplyDataToMesh(&renderer, *data.skeleton);
    // A shape at index 3 may return at index 1; shapes that the new mesh lacks are dropped.
    for (auto& [name, weight] : shapes)
        if (int i = renderer.sharedMesh->blendShape(name); i >= 0) renderer.setBlendShapeWeight(i, weight);
    data.RefreshClothColliders(renderer.object());
}

static void setMaterials(SkinnedMeshRenderer& renderer, std::vector<Keep<Material>> materials,
                         const std::vector<const PropertyBlock*>& blocks) {
    // Must run before the materials are replaced, because their old number limits the loop. Going
    // from four materials to two clears the blocks 2 and 3.
    for (int i = int(blocks.size()); renderer.findBlock(i) || i < int(renderer.sharedMaterials().size()); ++i)
        renderer.clearBlock(i);
    renderer.setSharedMaterials(std::move(materials));
    for (size_t i = 0; i < blocks.size(); ++i)
        if (blocks[i]) renderer.setBlock(*blocks[i], int(i));
        else renderer.clearBlock(int(i));
}

// Returns the fragment of a generated material for this item and this dress material, or null.
static MaterialFragment* fragmentOf(GeneratedMaterial& material, DressDataAsset* asset, DressMaterial* definition) {
    // Both have to match, since an item can have a fragment for each of its dress materials.
    for (auto& fragment : material.materialFragments)
        if (fragment && fragment->dressDataAsset == asset && fragment->dressMaterial == definition) return fragment;
    return nullptr;
}

static DressMaterial* definitionOf(const DressDataAsset& asset, int part, MaterialOrder order) {
    auto& list = order == MaterialOrder::Material ? asset.dressMaterials : asset.secondaryMaterials;
    return size_t(part) < list.size() ? list[size_t(part)].get() : nullptr;
}

static Rect regionOf(const GeneratedMaterial& material, const MaterialFragment& fragment) {
    // Only atlas materials give a region; the others return the empty rectangle.
    return material.dressMaterial->materialType == DressMaterial::MaterialType::Atlas ? fragment.atlasRegion : Rect{};
}

// --- one mesh for all items of a renderer asset

void SkinnedMeshCombiner::BuildCombineInstances(const GeneratedMaterials& materials, DressRendererAsset* rendererAsset,
                                                const PaintedColors& painted) {
    combineMeshInstances.clear();
    combinedMaterialList.clear();
    for (size_t k = 0; k < materials.materials.size(); ++k) {
        auto& one = materials.materials[k];
        if (one->rendererAsset != rendererAsset) continue;
        // Refers to the whole generated list, whereas the position in combinedMaterialList becomes
        // the submesh index of the merged mesh.
        one->materialIndex = int(k);
        combinedMaterialList.push_back(one);
    }
    for (size_t c = 0; c < combinedMaterialList.size(); ++c)
        for (auto& fragment : combinedMaterialList[c]->materialFragments) {
            DressDataAsset& asset = *fragment->dressDataAsset;
            auto isIn = [&](auto& instance) { return instance.meshData == asset.meshData; };
            if (!asset.meshData || std::any_of(combineMeshInstances.begin(), combineMeshInstances.end(), isIn))
                continue; // already added by another fragment
            CombineInstance& instance = combineMeshInstances.emplace_back();
            instance.meshData = asset.meshData;
            if (auto colors = painted.find(asset.meshData.get()); colors != painted.end())
                instance.colors32 = colors->second;
            for (int part = 0; part < asset.meshData->subMeshCount; ++part) {
                DressMaterial* definition = definitionOf(asset, part, materialOrder);
                size_t x = 0;
                MaterialFragment* own = nullptr;
                while (x < combinedMaterialList.size() &&
                       !(own = fragmentOf(*combinedMaterialList[x], &asset, definition)))
                    ++x;
                // Without a match the submesh goes to material c, whose fragment brought the mesh
                // in. An item whose two submeshes are drawn by materials 0 and 2 gets the targets
                // {0, 2}.
                instance.targetSubmeshIndices.push_back(int(own ? x : c));
                instance.regions.push_back(own ? regionOf(*combinedMaterialList[x], *own) : Rect{});
            }
        }
}

void SkinnedMeshCombiner::BuildMergedRenderers(DressData& data, GeneratedMaterials& generated, int lodLevel,
                                               bool updateAtlas) {
    auto renderers = data.GetRenderers(lodLevel).value_or(DressData::Renderers());
    for (size_t r = 0; r < generated.rendererAssets.size(); ++r) {
        currentRendererIndex = int(r);
        DressRendererAsset* asset = generated.rendererAssets[r];
        // Assets and renderers are paired by index; an asset beyond the end of the renderer list
        // or with a null renderer is skipped.
        SkinnedMeshRenderer* renderer = r < renderers.size() ? renderers[r].get() : nullptr;
        if (!renderer) continue;
        BuildCombineInstances(generated, asset, SyncCurrentMeshColorsToMeshData(&generated, asset, int(r)));
        Keep<DressMeshData> mesh;
        // A single mesh without painted colours needs no merging, so an instance of it is enough.
        if (combineMeshInstances.size() == 1 && combineMeshInstances[0].colors32.empty()) {
            mesh = ShallowInstanceMesh(*combineMeshInstances[0].meshData);
            // Regroups the triangles to one submesh for each material: the targets {0, 1, 0} put
            // parts 0 and 2 together into submesh 0. Otherwise submeshes and materials would no
            // longer match by index.
            std::vector<SubMeshTriangles> parts(combinedMaterialList.size()); // one for each material
            for (size_t part = 0; part < mesh->submeshes.size(); ++part) {
                auto& from = mesh->submeshes[part].triangles;
                auto& to = parts[size_t(combineMeshInstances[0].targetSubmeshIndices[part])].triangles;
                to.insert(to.end(), from.begin(), from.end());
            }
            mesh->submeshes = std::move(parts);
            mesh->subMeshCount = int(mesh->submeshes.size());
        } else {
            mesh = make<DressMeshData>();
            CombineMeshes(*mesh, combineMeshInstances, blendShapeSettings);
        }
        if (updateAtlas && !mesh->uv.empty()) RecalculateUV(*mesh);
        show(data, *mesh, *renderer);
        std::vector<Keep<Material>> materials;
        std::vector<const PropertyBlock*> blocks;
        for (auto& one : combinedMaterialList) {
            materials.push_back(one->material);
            blocks.push_back(&one->propertyBlock);
            one->skinnedRenderer = renderer;
        }
        setMaterials(*renderer, std::move(materials), blocks);
        renderer->object().setLayer(layers::grabbable);
        // EnsureDressDataSetup looks for this name at the next change in order to reuse the
        // renderer.
        if (asset && !asset->RendererName().empty()) renderer->object().setName(asset->RendererName());
    }
    data.SetRenderers(renderers, lodLevel); // updates the lookup by name
}

// --- one renderer for each item

void SkinnedMeshCombiner::BuildIndependentRenderers(DressData& data, GeneratedMaterials& generated, int lodLevel,
                                                    bool updateAtlas) {
    // The items in the order of their appearance, with the materials that draw them.
    std::vector<std::pair<Keep<MaterialFragment>, std::vector<Keep<GeneratedMaterial>>>> items;
    // An item whose submeshes use several materials appears under each of them; it gets one entry
    // here, with all these materials.
    for (auto& one : generated.materials)
        for (auto& fragment : one->materialFragments) {
            auto known = std::find_if(items.begin(), items.end(), [&](auto& item) {
                return item.first->dressDataAsset == fragment->dressDataAsset;
            });
            if (known == items.end()) known = items.insert(items.end(), {fragment, {}});
            addOnce(known->second, one);
        }
    auto free = data.GetRenderers(lodLevel).value_or(DressData::Renderers());
    auto assets = data.GetRendererAssets(lodLevel);
    SceneObject* root = data.GetGlobalTransform(lodLevel);
    DressData::Renderers now;
    for (size_t k = 0; k < items.size(); ++k) {
        auto& [first, materials] = items[k];
        DressDataAsset& asset = *first->dressDataAsset;
        if (!asset.meshData) continue;
        auto mesh = ShallowInstanceMesh(*asset.meshData);
        std::vector<Rect> regions;
        std::vector<Keep<Material>> shown;
        std::vector<const PropertyBlock*> blocks;
        std::vector<Keep<GeneratedMaterial>> painters;
        for (int part = 0; part < asset.meshData->subMeshCount; ++part) {
            DressMaterial* definition = definitionOf(asset, part, materialOrder);
            MaterialFragment* own = nullptr;
            // The search sets own as it goes, so own is null exactly when no material matched.
            auto found = std::find_if(materials.begin(), materials.end(),
                                      [&](auto& one) { return (own = fragmentOf(*one, &asset, definition)); });
            regions.push_back(own ? regionOf(**found, *own) : Rect{});
            // A submesh without a generated material falls back to the plain material of its
            // definition, if it has one.
            shown.push_back(own ? (*found)->material : definition ? definition->material : nullptr);
            blocks.push_back(own ? &(*found)->propertyBlock : nullptr);
            if (own) painters.push_back(*found);
        }
        if (updateAtlas && !mesh->uv.empty()) MoveToRegions(*mesh, 0, *asset.meshData, regions, float(atlasResolution));

        // The first item of a renderer asset reuses that asset's renderer.
        DressRendererAsset* wanted = first->slotData ? first->slotData->rendererAsset.get() : nullptr;
        size_t index = size_t(std::find(assets.begin(), assets.end(), wanted) - assets.begin());
        // Taking the renderer leaves null in its place, so a second item of the same asset gets a
        // new one.
        Ref<SkinnedMeshRenderer> renderer =
            index < free.size() ? std::exchange(free[index], nullptr) : Ref<SkinnedMeshRenderer>();
        if (!renderer)
            renderer = MakeRenderer(int(k), root, wanted ? wanted : data.defaultRendererAsset.get(), lodLevel);
        show(data, *mesh, *renderer);
        setMaterials(*renderer, std::move(shown), blocks);
        for (auto& one : painters) one->skinnedRenderer = renderer;
        now.push_back(renderer);
    }
    for (auto& left : free)
        if (left) retire(left->object());
    // The list now has one renderer for each item with a mesh, so it need not run parallel to the
    // renderer assets any more.
    data.SetRenderers(now, lodLevel);
}

}

using namespace Vestiary;
DESCRIBE(Vestiary::CombineInstance, Record) {
    FIELDS(meshData, targetSubmeshIndices, triangleMasks, colors32, regions);
}

DESCRIBE(Vestiary::BlendShapeData, Record) { FIELDS(value, isBaked); }

DESCRIBE(Vestiary::BlendShapeSettings, Record) { FIELDS(ignoreBlendShapes, loadAllBlendShapes, blendShapes); }

static Vector2 convertCoefficient(const ClothSkinningCoefficient& from) {
    Vector2 pair{0};
    DressUtils::ConvertData(from, pair);
    return pair;
}

static ClothSkinningCoefficient convertPair(const Vector2& from) {
    ClothSkinningCoefficient made;
    DressUtils::ConvertData(from, made);
    return made;
}

// Takes the sources by value, so exchanging a mesh here leaves the caller's list alone. The
// exchange is needed because the merge would otherwise read the target while writing it.
static void combineMeshes(DressMeshData& target, std::vector<CombineInstance> sources,
                          std::optional<BlendShapeSettings> settings) {
    for (CombineInstance& source : sources) // the target can be merged with other meshes
        if (source.meshData == &target) source.meshData = make<DressMeshData>(target);
    SkinnedMeshCombiner::CombineMeshes(target, sources, settings.value_or(BlendShapeSettings()));
}

DESCRIBE(Vestiary::SkinnedMeshCombiner, Component) {
    FIELDS(lod0Generator, lod1Generator, lod2Generator, lod3Generator, useLOD, defaultLOD, firstLOD, materialOrder,
           useIndependentRenderers, rootBone, blendShapeSettings);
    method<&Self::CombineSkinMesh>("CombineSkinMesh").defaults(static_cast<DressData*>(nullptr), true, -1, false);
    // Covers the last two parameters only; the DressData has to be passed, though null selects the
    // one on this object.
    method<&Self::CombineLODSkinMesh>("CombineLODSkinMesh").defaults(0, true);
    method<&Self::GetDefaultLOD>("GetDefaultLOD").defaults(-1);
    METHODS(GetGenerator, GetValidGenerator, ShallowInstanceMesh);
    method<combineMeshes>("CombineMeshes").defaults(std::optional<BlendShapeSettings>());
    // Both conversions are registered under one name and differ in the type of their argument.
    method<convertPair>("ConvertData");
    method<convertCoefficient>("ConvertData");
}
