/*
 * Keeps what an avatar wears at four levels of detail and turns it into lists that can be
 * combined. Each level holds its renderers, tables of items and make-up, and generated materials.
 * InitLODSlotDataList makes a level's worn items from the tables and adds the make-up, the
 * combiner draws them, and ComebineMeshComplete then applies the colours. A copied avatar runs
 * through these steps by itself in onStart. Loose items such as hair hang at virtual points
 * instead, and FreshLODGroup joins their renderers to the avatar's own levels of detail.
 */
#include "game/dressup/dress_data.h"

#include "game/dressup/dress_utils.h"
#include "game/dressup/skinned_mesh_combiner.h"
#include "game/grab/near_ring.h"
#include "game/grab/snap_zone.h"

using namespace engine;

namespace Vestiary {

DressData::DressData() {
    for (int l = 0; l < 4; ++l) levels[l].generatedMaterials = make<GeneratedMaterials>(l);
}
DressData::~DressData() = default;

void DressData::onCreate() {
    virtualPointGroup = object().get<VirtualPointGroup>();
    for (int l = 0; l < 4; ++l)
        if (SceneObject* holder = object().child("LOD" + std::to_string(l))) {
            Renderers copied;
            for (auto* renderer : holder->allInChildren<SkinnedMeshRenderer>(true)) copied.push_back(renderer);
            // A level without renderers stays unset rather than empty, because onStart takes a set
            // list as the sign of a copy.
            if (!copied.empty()) SetRenderers(copied, l);
        }
    if (levelCount() > 1) lodGroup = object().get<LodGroup>();
}

// Builds the atlases of a copied avatar, because a copy contains only the renderers of the original.
void DressData::onStart() {
    // Materials that already exist mean that a combine has run, so nothing needs to be built.
    auto isDrawn = [](const Level& at) { return at.generatedMaterials && !at.generatedMaterials->materials.empty(); };
    bool isCopy = std::any_of(levels, levels + 4, [](const Level& at) { return bool(at.renderers); });
    if (!isCopy || std::any_of(levels, levels + 4, isDrawn)) return;
    // The worn items must exist before the combiner runs, and the colours come last because they
    // need the new renderers.
    InitSlotDataList(false);
    for (int l = 0; l < 4; ++l)
        if (levels[l].renderers) combiner().CombineLODSkinMesh(this, l);
    ComebineMeshComplete(0);
    // PutOn sets the alpha to 0 for new hair, which stands for no chosen colour; the hair then
    // keeps its own.
    if (hairColor.a > 0) SetHairColor(hairColor);
}

void DressData::onDestroy() {
    for (int l = 0; l < 4; ++l) CleanTextures(l);
}

SkinnedMeshCombiner& DressData::combiner() const {
    auto* combiner = object().get<SkinnedMeshCombiner>();
    if (!combiner) throw Error("{0} has no Vestiary.SkinnedMeshCombiner", object().name());
    return *combiner;
}

// --- data of each level

int DressData::levelCount() const {
    // Counts filled levels, not the highest one: with only levels 0 and 2 filled the result is 2.
    return int(std::ranges::count_if(levels, [](const Level& at) { return at.renderers && !at.renderers->empty(); }));
}

int DressData::GetRendererCount(int lodLevel) const {
    const Level* at = level(lodLevel);
    // An unknown level and an unset list both count as 0, so loops over the indices need no check
    // of their own.
    return at && at->renderers ? int(at->renderers->size()) : 0;
}

// An unset list differs from an empty one: it says that the level was never given renderers or has
// lost them.
std::optional<DressData::Renderers> DressData::GetRenderers(int lodLevel) const {
    return level(lodLevel) ? level(lodLevel)->renderers : std::nullopt;
}

void DressData::SetRenderers(const std::optional<Renderers>& renderers, int lodLevel) {
    Level* at = level(lodLevel);
    if (!at) return;
    // Copied first, since the argument may be this level's own list. Each change of the list has
    // to come through here, or byName would go on finding renderers that are no longer in it.
    std::optional<Renderers> copy = renderers;
    at->renderers = std::move(copy);
    at->byName.clear();
    if (!at->renderers) return;
    for (auto& renderer : *at->renderers)
        if (renderer) at->byName.emplace(renderer->object().name(), renderer); // keeps the first one of each name
}

SkinnedMeshRenderer* DressData::GetRenderer(int index, int lodLevel) const {
    return index >= 0 && index < GetRendererCount(lodLevel) ? (*level(lodLevel)->renderers)[size_t(index)].get()
                                                            : nullptr;
}

SkinnedMeshRenderer* DressData::GetRendererByName(const std::string& name, int lodLevel) const {
    const Level* at = level(lodLevel);
    // The default iterator only fills the place when there is no level; the test of `at` comes
    // first, so it is never compared.
    auto found = at ? at->byName.find(name) : decltype(at->byName.begin())();
    return at && found != at->byName.end() ? found->second.get() : nullptr;
}

int DressData::GetRendererIndex(SkinnedMeshRenderer* renderer) const {
    // Looks in level 0 only; a renderer that isn't there gives -1, but a list that was never set
    // is an error.
    if (!levels[0].renderers) throw Error("{0} has no renderers yet", object().name());
    auto& list = *levels[0].renderers;
    auto found = std::find(list.begin(), list.end(), renderer);
    return found == list.end() ? -1 : int(found - list.begin());
}

void DressData::EnsureRenderers(int lodLevel) {
    auto present = GetRenderers(lodLevel);
    if (!present) return;
    // Removing entries moves the later ones down, so indices from before this call may point to
    // other renderers.
    std::erase_if(*present, [](auto& renderer) { return !renderer || renderer->isBeingDestroyed(); });
    SetRenderers(present, lodLevel);
}

DressRendererAsset* DressData::GetRendererAsset(int idx, int lodLevel) const {
    if (!level(lodLevel)) return nullptr;
    auto& assets = level(lodLevel)->rendererAssets;
    // A wrong level is answered with null, but a wrong index within a level throws.
    if (idx < 0 || size_t(idx) >= assets.size())
        throw Error("level {0} has {1} renderer assets, but no renderer asset {2}", lodLevel, assets.size(), idx);
    return assets[size_t(idx)];
}

DressData::RendererAssets DressData::GetRendererAssets(int lodLevel) const {
    return level(lodLevel) ? level(lodLevel)->rendererAssets : RendererAssets();
}
void DressData::SetRendererAssets(const RendererAssets& assets, int lodLevel) {
    if (Level* at = level(lodLevel)) at->rendererAssets = RendererAssets(assets);
}
GeneratedMaterials* DressData::GetGeneratedMaterials(int lodLevel) const {
    return level(lodLevel) ? level(lodLevel)->generatedMaterials.get() : nullptr;
}

GeneratedMaterials* DressData::GetValidGeneratedMaterials(int lodLevel) const {
    if (!level(lodLevel)) throw Error("there is no level {0}", lodLevel);
    GeneratedMaterials* own = levels[lodLevel].generatedMaterials;
    // A level from 1 to 3 can borrow: if its useSharedMaterials is set, level 0's materials are
    // returned. An unset pointer is passed on as null.
    return lodLevel == 0 || !own || !own->useSharedMaterials ? own : levels[0].generatedMaterials.get();
}

void DressData::SetGeneratedMaterials(GeneratedMaterials* generatedMaterials, int lodLevel) {
    if (Level* at = level(lodLevel)) at->generatedMaterials = generatedMaterials;
}
std::optional<DressData::SlotDataList> DressData::GetSlotDataList(int lodLevel) const {
    return level(lodLevel) ? level(lodLevel)->slotDataList : std::nullopt;
}
void DressData::SetSlotDataList(const std::optional<SlotDataList>& slotDataList, int lodLevel) {
    if (Level* at = level(lodLevel)) at->slotDataList = std::optional<SlotDataList>(slotDataList);
}
// Points into the level itself, so changes by the caller are changes of the avatar.
DressData::Tables* DressData::GetSlotDataAssetTableList(int lodLevel) {
    return level(lodLevel) ? &level(lodLevel)->tables : nullptr;
}
DressData::MakeupTables* DressData::GetMakeupOverlayTableList(int lodLevel) {
    return level(lodLevel) ? &level(lodLevel)->makeup : nullptr;
}

// --- creating the worn items from the tables

void DressData::copyTables(int lodLevel) {
    Level& to = levels[lodLevel];
    // The target is emptied before level 0 is read, so lodLevel must be 1 to 3: 0 would erase its
    // own source, and the number isn't checked.
    to.tables.clear(), to.makeup.clear();
    for (auto& table : levels[0].tables) to.tables.push_back(SlotDataAssetTable::Copy(table));
    for (auto& table : levels[0].makeup) to.makeup.push_back(MakeupOverlayTable::Copy(table));
}

void DressData::UpdateSlotDataTableList() {
    for (Level& at : levels)
        for (auto& table : at.tables) table.usePrefab = usePrefab;
}

void DressData::UpdateSlotDataListTable(int lodLevel) {
    Level* at = level(lodLevel);
    if (!at) return;
    for (auto& table : at->tables) table.UpdateSlotDataAssets(rootName());
}

static bool has(SlotType type, SlotType mask) { return int(type) & int(mask); }

void DressData::InitLODSlotDataList(bool, int lodLevel) {
    UpdateSlotDataListTable(lodLevel);
    Level* at = level(lodLevel);
    if (!at) return;
    // Collects the mask bits of all items in the level before the first is put on, so that the
    // order of the tables doesn't matter.
    int covered = 0;
    for (auto& table : at->tables)
        for (auto& item : table.slotDataAssets)
            if (item) covered |= int(item->slotMask);
    SlotDataList worn;
    std::map<SlotType, DressSlotData*> first;
    for (auto& table : at->tables) {
        // A table is left out if no bit of its type remains uncovered. With covered = 6, a table
        // of type 4 is skipped, as 4 & ~6 is 0, but one of type 5 stays because 1 remains.
        if (table.slotDataAssets.empty() || !has(table.slotType, SlotType(~covered))) continue;
        for (auto& item : table.slotDataAssets) {
            if (!item) continue;
            if (!item->rendererAsset) {
                logError("{0} can't wear {1}: it has no rendererAsset", object().name(),
                         item->asset ? item->asset->slotName : "an item");
                continue;
            }
            worn.push_back(make<DressSlotData>(item.get(), materialOrder));
            // emplace keeps the first item of each type; that is the one that can take the
            // make-up.
            first.emplace(table.slotType, worn.back());
        }
    }
    auto find = [&](SlotType type) { return first.contains(type) ? first[type] : nullptr; };
    DressSlotData* suit = find(SlotType::Suit);
    putOnMakeup(*at, find(SlotType::Face), suit ? suit : find(SlotType::Top));
    // Replaces the old list only when the new one is complete. The plain pointers used for the
    // make-up are valid until then, because `worn` holds the items.
    at->slotDataList = std::move(worn);
}

// Make-up is added to this avatar's own overlay lists, not to the shared slot assets.
void DressData::putOnMakeup(Level& at, DressSlotData* face, DressSlotData* body) {
    for (auto& table : at.makeup) {
        if (table.overlayList.empty()) continue;
        using enum MakeupType;
        bool isOnBody = table.makeupType == Skin || table.makeupType == Tattoo || table.makeupType == Socks;
        DressSlotData* target = isOnBody ? body : face;
        // With no item to carry it the make-up is skipped, contacts included, as they count with
        // the face.
        if (!target) continue;
        if (table.makeupType == Contacts) {
            if (auto& lenses = table.overlayList.front(); OverlayData::IsValid(lenses)) {
                putOnLenses(*lenses->asset);
                // Stored after putOnLenses, because SetEyeMap clears firstLenses;
                // ComebineMeshComplete puts them on after the combine.
                if (!IsEyeRendererValid()) firstLenses = lenses->asset;
            }
            continue;
        }
        Overlays& layers = target->listForMakeup();
        if (table.makeupType == EyeLash) {
            // Lashes have the fixed place 2. A list with 1 layer grows to 3, with an empty place
            // 1, while a longer list keeps its length.
            layers.resize(std::max(layers.size(), size_t(3)));
            layers[2] = table.overlayList.front();
        } else if (isOnBody || table.makeupType == FacialPaint || table.makeupType == Blush ||
                   table.makeupType == Lipstick || table.makeupType == Eyeshadow || table.makeupType == EyeBrown ||
                   table.makeupType == Mustache) {
            // Added behind what is there, so the order of the tables decides the order of these
            // layers.
            std::ranges::copy_if(table.overlayList, std::back_inserter(layers), OverlayData::IsValid);
        }
    }
}

void DressData::InitSlotDataList(bool) {
    for (int l = 0; l < 4; ++l) InitLODSlotDataList(false, l);
}

void DressData::SetupSkeleton() {
    if (!dressRoot) dressRoot = object();
    SceneObject* root = dressRoot->child(rootName());
    // Created if missing, so the skeleton has a root even for an avatar that starts empty.
    if (!root) root = &world().create(rootName(), dressRoot);
    skeleton = make<DressSkeleton>(*root, blackBones);
}

SceneObject* DressData::GetGlobalTransform(int lodLevel) const {
    // The root bone of the first renderer takes precedence; the named child serves while there is
    // none.
    if (SkinnedMeshRenderer* first = GetRenderer(0, lodLevel); first && first->rootBone) return first->rootBone;
    return dressRoot ? dressRoot->child(rootName()) : nullptr;
}

bool DressData::AreRenderersEqual(const RendererAssets& rendererList, int lodLevel) const {
    const Level* at = level(lodLevel);
    if (!at || !at->renderers || rendererList.size() != at->renderers->size()) return false;
    // std::equal reads as many entries of rendererList as there are stored assets, so the size
    // test must come first.
    return at->rendererAssets.size() <= rendererList.size() &&
           std::equal(at->rendererAssets.begin(), at->rendererAssets.end(), rendererList.begin());
}

void DressData::ResetRendererSettings(int idx, int lodLevel) {
    if (SkinnedMeshRenderer* renderer = GetRenderer(idx, lodLevel)) DressRendererAsset::ResetRenderer(*renderer);
}

// --- cleaning up

void DressData::DestroyLODRenderer(int lod) {
    if (GetRendererCount(lod) == 0) return;
    // All renderers of a level are expected below one holder, the parent of the first; destroying
    // it removes everything in it.
    if (SkinnedMeshRenderer* first = GetRenderer(0, lod); first && first->object().parent()) {
        SceneObject& holder = *first->object().parent();
        logInfo("DestroyLODRenderer: {0}", holder.name());
        holder.destroyNow();
    }
    SetRenderers(std::nullopt, lod);
}

void DressData::CleanMesh(bool destroyRenderer, int lodLevel) {
    for (int i = 0; i < GetRendererCount(lodLevel); ++i) {
        SkinnedMeshRenderer* renderer = GetRenderer(i, lodLevel);
        if (!renderer) continue;
        // The materials are released in both modes; with destroyRenderer false the mesh and
        // renderer stay for further use.
        renderer->setSharedMaterials({});
        if (!destroyRenderer) continue;
        DressUtils::DestroySceneObject(renderer->object().get<Cloth>());
        renderer->sharedMesh = nullptr;
        DressUtils::DestroySceneObject(renderer);
    }
}

// The callback gets the texture by reference, so it can take it out of the list.
template <class Call> static void eachAtlas(GeneratedMaterials* generated, Call&& call) {
    if (!generated) return;
    for (auto& material : generated->materials)
        if (material)
            for (auto& texture : material->resultingAtlasList)
                if (texture) call(material, texture);
}

// Levels that share the materials of level 0 have no atlases of their own.
void DressData::CleanTextures(int lodLevel) {
    if (!level(lodLevel)) throw Error("there is no level {0}", lodLevel);
    GeneratedMaterials* materials = GetGeneratedMaterials(lodLevel);
    if (lodLevel > 0 && materials && materials->useSharedMaterials) return;
    // Emptying the place along with destroying the texture keeps a second call from destroying it
    // twice.
    eachAtlas(materials,
              [](auto&, Keep<Texture>& texture) { DressUtils::DestroySceneObject(std::exchange(texture, nullptr)); });
}

std::vector<Keep<Texture>> DressData::backUpTextures(int lodLevel) {
    if (!level(lodLevel)) throw Error("there is no level {0}", lodLevel);
    std::vector<Keep<Texture>> list;
    // The textures leave the level without being destroyed; the returned list now keeps them, and
    // a following CleanTextures finds nothing to destroy.
    eachAtlas(GetGeneratedMaterials(lodLevel),
              [&](auto&, Keep<Texture>& texture) { list.push_back(std::exchange(texture, nullptr)); });
    return list;
}

RenderTexture* DressData::GetFirstRenderTexture(int lodLevel) const {
    if (!level(lodLevel)) throw Error("there is no level {0}", lodLevel);
    RenderTexture* first = nullptr;
    eachAtlas(GetGeneratedMaterials(lodLevel), [&](auto&, Keep<Texture>& texture) {
        // The cast gives null for other textures, so the search goes on until one is a render
        // texture.
        if (!first) first = dynamic_cast<RenderTexture*>(texture.get());
    });
    return first;
}

// --- loose items

static constexpr std::string_view hairPoint = "tofa_virtual";

void DressData::InitLODGroup() {
    lodGroup = object().get<LodGroup>();
    if (!lodGroup) {
        lodGroup = object().add<LodGroup>();
        // Only a group added here has its size recalculated in FreshLODGroup; one that came with
        // the avatar keeps its own.
        ownsLodGroup = true;
    }
    lodGroup->setEnabled(true);
}

void DressData::RestLODGroup() {
    if (lodGroup && levelCount() < 2) lodGroup->setEnabled(false);
}

void DressData::FreshLODGroup() {
    SkinnedMeshCombiner& meshes = combiner();
    std::vector<LodGroup*> groups = object().allInChildren<LodGroup>();
    auto partsOf = [](LodGroup& group) { return group.object().allInChildren<Renderer>(true); };
    if (!meshes.useLOD) {
        RestLODGroup();
        for (LodGroup* group : groups) {
            if (&group->object() == &object()) continue;
            auto parts = partsOf(*group);
            // Part i stands for level i: with defaultLOD 1 and three parts, only parts[1] stays
            // visible.
            for (size_t i = 0; i < parts.size(); ++i) parts[i]->object().setActive(int(i) == meshes.defaultLOD);
            group->setEnabled(false);
        }
        return;
    }
    // Must come first, because it sets lodGroup, which the loop below leaves out by comparison.
    InitLODGroup();
    std::vector<Ref<Renderer>> lists[4];
    for (int l = 0; l < 4; ++l)
        for (auto& renderer : levels[l].renderers.value_or(Renderers()))
            if (renderer) lists[l].push_back(renderer.get());
    for (LodGroup* group : groups) {
        if (group == lodGroup || group->object().name() == object().name()) continue;
        auto parts = partsOf(*group);
        for (size_t i = 0; i < parts.size(); ++i) { // the item's renderers join the avatar's levels of detail
            // The i-th renderer of an item, counted from 0, serves level i; it is hidden if the
            // avatar shows nothing at that level, and a fifth one always is.
            bool isShown = i < 4 && !lists[i].empty() && levels[i].renderers;
            parts[i]->object().setActive(isShown);
            if (isShown) lists[i].push_back(parts[i]);
        }
        logInfo("[2]Disable LODGroup: {0}", group->object().name());
        // Left on, the item's group would switch the same renderers as the avatar's.
        group->setEnabled(false);
    }
    const float heights[] = {Lod0Transition, Lod1Transition, Lod2Transition, 0};
    std::vector<LodLevel> shown;
    // Unfilled levels leave no gap: if only 0 and 2 are filled, 2 gets Lod1Transition, because the
    // height is taken by position in `shown`.
    for (auto& list : lists)
        if (!list.empty()) shown.push_back({heights[shown.size()], list});
    lodGroup->setLevels(std::move(shown));
    lodGroup->hidesWhenSmall = false;                // distant avatars stay visible, even with fewer than four levels
    if (ownsLodGroup) lodGroup->recalculateBounds(); // the default size of one metre is too small
}

SceneObject* DressData::FindVirtualPoint(const std::string& pointName) const {
    if (virtualPointGroup) return virtualPointGroup->FindVirtualPoint(pointName);
    logError("VirtualPointGroup is null, cannot find point: {0}", pointName);
    return nullptr;
}

// The ring that marks an attachment point is not an item.
static bool isWorn(const SceneObject& child) { return !child.isBeingDestroyed() && !child.get<NearRing>(); }

SceneObject* DressData::wornAt(SceneObject& point) const {
    for (SceneObject* child : point.children())
        if (isWorn(*child)) return child;
    return nullptr;
}

void DressData::PutOn(Template* asset, const std::string& rootBone, Ref<SceneObject>& go) {
    // Cleared at once, so the caller never keeps the previous item when the call fails.
    go = nullptr;
    if (!asset) return logError("asset is null, rootBone: {0}", rootBone);
    SceneObject* point = FindVirtualPoint(rootBone);
    if (!point) return logError("root is null, rootBone: {0}", rootBone);
    if (rootBone == hairPoint) hairColor = {0, 0, 0, 0};
    SceneObject& item = asset->instantiate(world(), point); // may throw; the previous item is then still worn
    // A list of its own, because destroying children changes what hangs at the point while the
    // loop runs.
    std::vector<SceneObject*> previous = point->children();
    for (SceneObject* child : previous)
        if (child != &item && isWorn(*child)) child->destroyNow();
    go = item;
    // An item can bring its own placement; without one it sits exactly on the point.
    if (auto* offset = item.get<Hestan::SnapZoneOffset>()) offset->Replace();
    else item.setLocalPose(Vector3(0), noRotation);
    if (auto* scale = item.get<Hestan::SnapZoneScale>()) item.setLocalScale(Vector3(scale->Scale));
    RefreshClothColliders(item);
}

void DressData::PutOff(const std::string& rootBone) {
    SceneObject* point = virtualPointGroup ? virtualPointGroup->FindVirtualPoint(rootBone) : nullptr;
    if (!point) return logError("root is null, rootBone: {0}", rootBone);
    if (SceneObject* item = wornAt(*point)) {
        item->setActive(false);
        item->setParent(nullptr); // searches below the avatar no longer find it
        DressUtils::DestroySceneObject(item);
    }
    // Runs after the item has left the avatar, so its renderers drop out of the levels.
    FreshLODGroup();
}

void DressData::RefreshClothColliders(SceneObject& obj) {
    auto cloths = obj.allInChildren<Cloth>();
    if (cloths.empty()) return;
    std::vector<Ref<Collider>> solid;
    // Looks through the whole avatar, not just the item, so cloth meets the body too; other shapes
    // than spheres and capsules are left out.
    for (Collider* collider : object().allInChildren<Collider>())
        if (dynamic_cast<SphereCollider*>(collider) || dynamic_cast<CapsuleCollider*>(collider))
            solid.push_back(collider);
    for (Cloth* cloth : cloths) cloth->colliders = solid;
}

}

using namespace Vestiary;
DESCRIBE_ENUM(Vestiary::DressToggleButtonNames, DressSlot, MakeupSlot);
DESCRIBE(Vestiary::DynamicTab, Record) { FIELDS(tabName, value); }

// Returns the list by reference, so that scripts can change it.
static Value tablesOf(DressData& data, int level) {
    auto* list = data.GetSlotDataAssetTableList(level);
    return list ? toValue(*list, &data) : Value();
}

static Value makeupOf(DressData& data, int level) {
    auto* list = data.GetMakeupOverlayTableList(level);
    return list ? toValue(*list, &data) : Value();
}

static Value rendererAssetsOf(DressData& data, int level) {
    // Reads the array directly, so the bounds are tested here.
    return level >= 0 && level < 4 ? toValue(data.levels[level].rendererAssets, &data) : Value();
}

DESCRIBE(Vestiary::DressData, Component) {
    FIELDS(globalBoneName);
    field<&Self::skeleton>("skeleton").isStored = false;
    FIELDS(atlasResolutionScale, dressRoot, usePrefab, blackBones, virtualPointGroup, materialOrder,
           defaultRendererAsset, showGeneratedMaterials, ObjectSize, Lod0Transition, Lod1Transition, Lod2Transition,
           skinColor, eyeBrowColor, eyeLashColor, eyeColor, hairColor, OnApplyColorsToSubMeshesFinished,
           tattooOverlayDataAsset);
// Registers five properties for a level. The suffix is separate because the make-up of level 0 has
// no number: LEVEL(0, "") gives makeupDataList and slotDataAssetTableList0, LEVEL(2, "2") gives
// makeupDataList2 and slotDataLOD2List.
#define LEVEL(l, suffix)                                                                          \
    property<&Self::tables<l>, &Self::setTables<l>>("slotDataAssetTableList" #l).isStored = true; \
    property<&Self::makeup<l>, &Self::setMakeup<l>>("makeupDataList" suffix).isStored = true;     \
    property<&Self::toggle<l>, &Self::setToggle<l>>("toggleButtonNames" #l);                      \
    property<&Self::slots<l>, &Self::setSlots<l>>("slotDataLOD" #l "List");                       \
    property<&Self::generated<l>, &Self::setGenerated<l>>("generatedMaterialsLod" #l);
    LEVEL(0, "")
    LEVEL(1, "1")
    LEVEL(2, "2")
    LEVEL(3, "3")
#undef LEVEL
    PROPERTIES(rendererCount);
    METHODS(GetRendererCount, GetRenderers, SetRenderers, GetRenderer, GetRendererByName, GetRendererIndex,
            EnsureRenderers, GetRendererAsset);
    extension<rendererAssetsOf>("GetRendererAssets");
    METHODS(SetRendererAssets, GetGeneratedMaterials, GetValidGeneratedMaterials, SetGeneratedMaterials,
            GetSlotDataList, SetSlotDataList);
    extension<tablesOf>("GetSlotDataAssetTableList");
    extension<makeupOf>("GetMakeupOverlayTableList");
    METHODS(SetMaterialOrder, InitTab1, InitTab2, InitTab3, UpdateSlotDataTableList, UpdateSlotDataListTable,
            InitLODSlotDataList, InitSlotDataList, SetupSkeleton, GetGlobalTransform, AreRenderersEqual,
            ResetRendererSettings, DestroyLODRenderer, CleanMesh, CleanTextures, backUpTextures, GetFirstRenderTexture,
            InitLODGroup, FreshLODGroup, FindVirtualPoint, PutOn, PutOff);

    METHODS(SetSkinColor, SetLODSkinColor, SetEyeLashColor, SetEyeColor, SetContacsColor, SetHairColor, SetEyeBrowColor,
            SetFacailPaintColor, SetBlushColor, SetLipstickColor, SetMustacheColor, SetLODMustacheColor,
            SetEyeShadowColor, SetTattooColor, SetNailColor, IsEyeRendererValid, SetEyeMap, SetIrisSize,
            SetEyePupilSize, SetScleraBrightness, PutOnContacts, ResetContacts);
    // One method serves all these names; only the table index passed by the script tells the kinds
    // apart.
    for (auto name : {"PutOnEyeShadow", "PutOnBlush", "PutOnEyeBrow", "PutOnFacialPaint", "PutOnLip", "PutOnMustache",
                      "PutOnSocks"})
        method<&Self::PutOnMakeup>(name);
    for (auto name : {"PutOffEyeShadow", "PutOffBlush", "PutOffLip", "PutOffMustache", "PutOffSocks"})
        method<&Self::PutOffMakeup>(name);
    METHODS(PutOffFacialPaint, PutOffLODFacialPaint);
    method<&Self::PutOnLODMakeup>("PutOnLODMustache");
    method<&Self::PutOffLODMakeup>("PutOffLODMustache");
    METHODS(PutOnEyeLash, PutOnLODEyeLash, PutOnTattoo, PutOffTattoo, ComebineMeshComplete, ApplyColorsToSubMeshes,
            InitApplyColorsCallBack, PrepareMaterials);
}
