/*
 * Turns loaded content into what an avatar wears: item meshes with their materials, the overlays
 * painted on them and the renderer settings. After loading, an item takes its mesh data from a
 * model template, and a slot choice fills its gaps from the item and builds its overlays. A worn
 * item starts from such a choice and reads the choice's overlay list until it gets a list of its
 * own, so until then a change shows on other avatars that share the choice. The tables group
 * choices and make-up for a slot, and the descriptions at the end expose the types to scripts.
 */
#include "game/dressup/dress_item.h"

#include "game/dressup/dress_utils.h"
#include "game/dressup/runtime_dress_data_manager.h"

using namespace engine;

namespace Vestiary {

// --- renderer settings

void DressRendererAsset::UpdateRendererAsset(SkinnedMeshRenderer& renderer) {
    _RendererName = renderer.object().name();
    _Layer = renderer.object().layer();
    _LightProbes = renderer.lightProbes;
    _RendererLayerMask = renderer.renderingLayers;
    _RendererPriority = renderer.priority;
    _UpdateWhenOffscreen = renderer.updateWhenOffscreen;
    _SkinnedMotionVectors = renderer.skinnedMotionVectors;
    _MotionVectors = renderer.motionVectors;
    _DynamicOccluded = renderer.occludedWhenDynamic;
    _CastShadows = renderer.shadows;
    _ReceiveShadows = renderer.receiveShadows;
}

// An asset without a name leaves the object's name as it is. The other settings are written even
// if they still hold their initial values.
void DressRendererAsset::ApplySettingsToRenderer(SkinnedMeshRenderer& renderer) const {
    if (!_RendererName.empty()) renderer.object().setName(_RendererName);
    renderer.object().setLayer(_Layer);
    renderer.lightProbes = _LightProbes;
    renderer.renderingLayers = _RendererLayerMask;
    renderer.priority = _RendererPriority;
    renderer.updateWhenOffscreen = _UpdateWhenOffscreen;
    renderer.skinnedMotionVectors = _SkinnedMotionVectors;
    renderer.motionVectors = _MotionVectors;
    renderer.occludedWhenDynamic = _DynamicOccluded;
    renderer.shadows = _CastShadows;
    renderer.receiveShadows = _ReceiveShadows;
}

// Needs no asset. The values equal the initial fields of a new asset, except for the rendering
// layers, which are 1 here and 0 there.
void DressRendererAsset::ResetRenderer(SkinnedMeshRenderer& renderer) {
    renderer.object().setLayer(0);
    renderer.renderingLayers = 1;
    renderer.priority = 0;
    renderer.updateWhenOffscreen = false;
    renderer.skinnedMotionVectors = true;
    renderer.motionVectors = engine::MotionVectors::Object;
    renderer.occludedWhenDynamic = true;
    renderer.shadows = ShadowMode::On;
    renderer.receiveShadows = true;
}

// --- item

DressMaterial* DressDataAsset::GetMaterial(int index, MaterialOrder materialOrder) const {
    // `at` throws for an index out of range, and a negative one becomes a huge `size_t` and throws
    // too. DressSlotData::GetMaterial returns null instead.
    if (materialOrder == MaterialOrder::Material) return dressMaterials.at(size_t(index));
    return materialOrder == MaterialOrder::SecondaryMaterial ? secondaryMaterials.at(size_t(index)).get() : nullptr;
}

// Replaces the mesh data with that of the renderer. An object "Shirt" gives the slot name
// "Shirt_asset_data", and the hash is taken from that full name, so it must follow the naming.
// `root` goes into the mesh data only; the item's own `rootBoneName` stays unchanged.
void DressDataAsset::UpdateMeshData(SkinnedMeshRenderer& meshRenderer, const std::string& root) {
    slotName = meshRenderer.object().name() + "_asset_data";
    meshData = make<DressMeshData>();
    meshData->rootBoneName = root;
    meshData->RetrieveDataFromMesh(meshRenderer);
    if (auto* cloth = meshRenderer.object().get<Cloth>()) meshData->RetrieveDataFromCloth(*cloth);
    nameHash = DressUtils::StringToHash(slotName);
    size_t parts = size_t(meshData->subMeshCount);
    // Keeps one entry for each submesh. A list of the right length survives, but any other is
    // replaced by nulls as a whole: two materials for three submeshes become three nulls.
    if (dressMaterials.size() != parts) dressMaterials.assign(parts, nullptr);
    if (secondaryMaterials.size() != parts) secondaryMaterials.assign(parts, nullptr);
}

// The renderer lives only until this function returns, so `inspect` must not keep references to it
// or its bones.
void DressDataAsset::inspectRenderer(Template& item, const std::function<void(SkinnedMeshRenderer&)>& inspect) {
    struct Temporary {
        // The destructor removes the instance on every way out, including the error below and an
        // exception from `inspect`.
        SceneObject& root = World::current().create("Aside");
        ~Temporary() { root.destroyNow(); }
    } temporary;
    // Comes before the instance is created, so that the instance starts under an inactive parent.
    temporary.root.setActive(false);
    SceneObject& instance = item.instantiate(World::current(), &temporary.root);
    auto* renderer = instance.inChildren<SkinnedMeshRenderer>(true);
    if (!renderer || !renderer->sharedMesh) throw Error("{0} has no skinned mesh to wear", item.name);
    inspect(*renderer);
}

// Does nothing for an item that has no model or already has mesh data, so existing data is not
// overwritten.
void DressDataAsset::afterLoad() {
    if (!model || meshData) return;
    inspectRenderer(*model, [this](SkinnedMeshRenderer& renderer) { UpdateMeshData(renderer, rootBoneName); });
    meshData->bones.clear(); // they belonged to the temporary instance
    // Also true for an empty list. As UpdateMeshData may just have replaced a list of the wrong
    // length by nulls, this check has to come after it.
    if (std::none_of(secondaryMaterials.begin(), secondaryMaterials.end(), [](auto& one) { return bool(one); }))
        secondaryMaterials = dressMaterials;
    model = nullptr;
}

// --- choice for a slot

void DressSlotDataAsset::CopyFromDressSlotData(DressSlotData& slotData) {
    asset = slotData.asset;
    overlayScale = slotData.overlayScale;
    overlayScaleSecondary = slotData.overlayScaleSecondary;
    rendererAsset = slotData.rendererAsset;
    overlayList = Overlays(slotData.overlayList());
}

void DressSlotDataAsset::UpdateSlotData(DressDataAsset* dressDataAsset, DressRendererAsset* renderer,
                                        const Overlays& list, const Overlays& secondary) {
    asset = dressDataAsset;
    overlayScale = overlayScaleSecondary = 1;
    slotMask = dressDataAsset ? dressDataAsset->slotMask : SlotType{};
    rendererAsset = renderer;
    overlayList = list;
    secondaryOverlayList = secondary;
}

// A mask or renderer set on the choice itself wins; the item's values only fill what is missing.
void DressSlotDataAsset::afterLoad() {
    if (asset) {
        if (slotMask == SlotType{}) slotMask = asset->slotMask;
        if (!rendererAsset) rendererAsset = asset->RendererAsset();
    }
    // Appends to overlays that are already in the list. Clearing the source keeps a second call
    // from adding the same overlays again.
    auto fill = [](auto& from, Overlays& to) {
        for (auto& layer : from) to.push_back(make<OverlayData>(layer.get()));
        from.clear();
    };
    fill(overlays, overlayList);
    fill(secondaryOverlays, secondaryOverlayList);
    // Has to follow both fills, since before them a list given only as assets would still look
    // empty.
    if (secondaryOverlayList.empty())
        secondaryOverlayList = overlayList; // the secondary materials then show the same overlays and colours
}

// --- worn item

DressSlotData::DressSlotData(DressSlotDataAsset* from, MaterialOrder materialOrder) {
    if (!from) throw Error("there is no slot asset to wear");
    asset = from->asset;
    overlayScale = from->overlayScale;
    overlayScaleSecondary = from->overlayScaleSecondary;
    rendererAsset = from->rendererAsset;
    shared = from;
    isSecondary = materialOrder != MaterialOrder::Material;
}

// Cuts the tie to the slot asset: later changes reach only this avatar's list. The copy also has
// to come first because releasing `shared` may free the asset that holds `list`.
void DressSlotData::SetOverlayList(const Overlays& list) {
    Overlays copy = list; // `list` may refer to the current list
    shared = original = nullptr;
    ownList = std::move(copy);
}

// Only the first call on a shared list copies it; later calls return the same own list. The copy
// is made while `shared` is still set, because overlayList() reads through it. `original` then
// remembers the asset for changeOverlays.
Overlays& DressSlotData::listForMakeup() {
    if (shared) {
        ownList = Overlays(overlayList());
        original = std::exchange(shared, nullptr);
    }
    return ownList;
}

// Changes the list in use and, after listForMakeup, also the asset list from which it was copied.
// `change` may therefore run twice, on lists of different lengths, and must not move from what it
// captures.
template <class Change> void DressSlotData::changeOverlays(Change&& change) {
    change(overlayList());
    if (original) change(isSecondary ? original->secondaryOverlayList : original->overlayList);
}

const std::vector<Keep<DressMaterial>>& DressSlotData::GetMaterials(MaterialOrder materialOrder) const {
    // Gives the function something to return by reference when there is no item or the order is
    // unknown.
    static const std::vector<Keep<DressMaterial>> none;
    if (!asset) return none;
    return materialOrder == MaterialOrder::Material            ? asset->dressMaterials
           : materialOrder == MaterialOrder::SecondaryMaterial ? asset->secondaryMaterials
                                                               : none;
}

int DressSlotData::MaterialCount(MaterialOrder materialOrder) const { return int(GetMaterials(materialOrder).size()); }

DressMaterial* DressSlotData::GetMaterial(int index, MaterialOrder materialOrder) const {
    return index >= 0 && index < MaterialCount(materialOrder) ? GetMaterials(materialOrder)[size_t(index)].get()
                                                              : nullptr;
}

void DressSlotData::SetOverlay(int index, OverlayData* overlay) {
    if (index < 0) throw Error("there is no overlay {0}", index);
    // Grows each list as needed: with two overlays, index 4 makes five entries, of which 2 and 3
    // are null. Readers of the list must expect such gaps.
    changeOverlays([&](Overlays& list) {
        if (size_t(index) >= list.size()) list.resize(size_t(index) + 1);
        list[size_t(index)] = overlay;
    });
}

// A different number of overlays gives the avatar its own list through SetOverlayList. With an
// equal number the entries are replaced in place, so a shared list changes for the other avatars
// too.
void DressSlotData::UpdateOverlayList(const Overlays& list) {
    if (list.size() != overlayList().size()) return SetOverlayList(list);
    Overlays copy = list;
    // The asset's list may be shorter than the make-up copy: with five own overlays and three in
    // the asset, the asset takes the first three.
    changeOverlays([&](Overlays& to) { std::copy_n(copy.begin(), std::min(copy.size(), to.size()), to.begin()); });
}

void DressSlotData::AddOverlay(OverlayData* overlay) {
    if (OverlayData::IsValid(overlay)) changeOverlays([&](Overlays& list) { list.push_back(overlay); });
}

void DressSlotData::AddOverlayList(const Overlays& list) {
    // `list` may be the very list that grows, and inserting a vector's own range into itself is
    // not allowed. Unlike AddOverlay, this does not filter out invalid overlays.
    Overlays more = list;
    changeOverlays([&](Overlays& to) { to.insert(to.end(), more.begin(), more.end()); });
}

// Matches materials by identity, not by content, and keeps the order of the list. The validity
// check comes first because null gaps have no asset to look at.
Overlays DressSlotData::GetOverlays(DressMaterial* material) const {
    Overlays found;
    for (auto& overlay : overlayList())
        if (OverlayData::IsValid(overlay) && overlay->asset->material == material) found.push_back(overlay);
    return found;
}

OverlayData* DressSlotData::GetEquivalentOverlay(OverlayData* overlay) const {
    for (auto& entry : overlayList())
        if (OverlayData::Equivalent(overlay, entry)) return entry;
    return nullptr;
}

OverlayData* DressSlotData::GetEquivalentUsedOverlay(OverlayData* overlay) const {
    for (auto& entry : overlayList())
        if (OverlayData::EquivalentAssetAndUse(overlay, entry)) return entry;
    return nullptr;
}

// Entry 0 stands for no material, so entry i belongs to material i - 1: two materials give
// "NonMaterial", "Material1" and "Material2".
std::vector<std::string> DressSlotData::OverlayListDrawer() const {
    std::vector<std::string> entries{"NonMaterial"};
    for (int i = 1; i <= MaterialCount(MaterialOrder::Material); ++i) entries.push_back("Material" + std::to_string(i));
    return entries;
}

// --- tables

SlotDataAssetTable SlotDataAssetTable::Copy(const SlotDataAssetTable& table) {
    // The copy has `usePrefab` set whatever the source had, so its next UpdateSlotDataAssets
    // rebuilds the assets from `slotObjects` and drops the copied ones. The values follow the
    // declaration order of the fields.
    return {table.slotType, table.slotDataAssets, table.slotObjects, true};
}

void SlotDataAssetTable::UpdateSlotDataAssets(const std::string& rootName) {
    // Without this flag, assets that were assigned directly are kept.
    if (!usePrefab) return;
    slotDataAssets.clear();
    for (auto& object : slotObjects)
        slotDataAssets.push_back(
            RuntimeDressDataManager::Instance().GetOrCreateDressSlotDataAsset(*object, rootName, slotType));
}

MakeupOverlayTable MakeupOverlayTable::Copy(const MakeupOverlayTable& table) {
    MakeupOverlayTable copy{table.makeupType, {}};
    // A null entry becomes an overlay without an asset, so positions and count match the source.
    for (auto& overlay : table.overlayList)
        copy.overlayList.push_back(make<OverlayData>(overlay ? overlay->asset.get() : nullptr));
    return copy;
}

}

using namespace Vestiary;
DESCRIBE_ENUM(Vestiary::SlotType, Face, Hair, Suit, Top, Bottom, ShoesL, ShoesR, GlovesL, GlovesR, Socks, HeadWear,
              HairWear, FaceWear, Earring, Necklace, Bracelet, Ring, LegWear, TailWear, Backbling, FingerNail, Eye,
              Underwear, Bra, All);
DESCRIBE_ENUM(Vestiary::MakeupType, Skin, Tattoo, Socks, FacialPaint, Blush, Lipstick, Eyeshadow, EyeBrown, EyeLash,
              Contacts, Mustache, All);
DESCRIBE_ENUM(Vestiary::QualityLevelMask, High, Medium, Low, All);
DESCRIBE_ENUM(Vestiary::MaterialOrder, Material, SecondaryMaterial);

DESCRIBE(Vestiary::DressRendererAsset, StoredAsset) {
    FIELDS(_RendererName, _Layer, _UpdateWhenOffscreen, _MotionVectors, _CastShadows, _ReceiveShadows, _LightProbes,
           _AnchorOverride, _SkinnedMotionVectors, _DynamicOccluded, _RendererLayerMask, _RendererPriority);
    // Pairs the getter with its setter; the other properties have only getters in the class.
    property<&Self::RendererName, &Self::setRendererName>("RendererName");
    PROPERTIES(Layer, UpdateWhenOffscreen, MotionVectors, CastShadows, ReceiveShadows, LightProbes, AnchorOverride,
               SkinnedMotionVectors, DynamicOccluded, RendererLayerMask, RendererPriority);
    METHODS(UpdateRendererAsset, ApplySettingsToRenderer, ResetRenderer);
}

DESCRIBE(Vestiary::DressDataAsset, StoredAsset) {
    FIELDS(slotName, rootBoneName, overlayScale, slotType, slotMask, nameHash, meshData, dressMaterials,
           secondaryMaterials, model, _rendererAsset);
    PROPERTIES(RendererAsset);
    METHODS(GetAssetName, GetNameHash, GetMaterial, UpdateMeshData);
}

DESCRIBE(Vestiary::DressSlotDataAsset, StoredAsset) {
    FIELDS(asset, overlayScale, overlayScaleSecondary, slotMask, rendererAsset, overlayList, secondaryOverlayList,
           overlays, secondaryOverlays);
    METHODS(CopyFromDressSlotData, UpdateSlotData);
}

// Returns the list by reference, so that scripts can change it.
static Value overlayListOf(DressSlotData& slotData) { return toValue(slotData.overlayList(), &slotData.holder()); }

// Without an item, scripts get an empty value rather than the empty list that the C++ GetMaterials
// returns.
static Value materialsOf(DressSlotData& slotData, MaterialOrder order) {
    DressDataAsset* asset = slotData.asset;
    return asset ? toValue(order == MaterialOrder::Material ? asset->dressMaterials : asset->secondaryMaterials, asset)
                 : Value();
}

DESCRIBE(Vestiary::DressSlotData, Object) {
    constructor<>();
    constructor<DressSlotDataAsset*, MaterialOrder>();
    FIELDS(asset, overlayScale, overlayScaleSecondary, rendererAsset, overlayIndex);
    // The cast picks the non-const overload. Reading yields the list in use, so editing it in
    // place bypasses changeOverlays, while assigning goes through SetOverlayList and gives the
    // avatar its own list.
    property<static_cast<Overlays& (Self::*)()>(&Self::overlayList), &Self::SetOverlayList>("overlayList").get =
        [](void* self) { return overlayListOf(*static_cast<Self*>(self)); };
    PROPERTIES(OverlayCount);
    extension<overlayListOf>("GetOverlayList");
    METHODS(SetOverlayList, MaterialCount);
    extension<materialsOf>("GetMaterials");
    // A pointer to a member function carries no default arguments, so the default from the header
    // is repeated here and must be kept in step with it.
    method<&Self::GetMaterial>("GetMaterial").defaults(MaterialOrder::Material);
    METHODS(GetSecondaryMaterial, GetOverlay, SetOverlay, UpdateOverlayList, AddOverlay, AddOverlayList, GetOverlays,
            GetEquivalentOverlay, GetEquivalentUsedOverlay, OverlayListDrawer, Equals);
}

DESCRIBE(Vestiary::SlotDataAssetTable, Record) {
    FIELDS(slotType, slotDataAssets, slotObjects, usePrefab);
    METHODS(Copy);
    method<&Self::UpdateSlotDataAssets>("UpdateSlotDataAssets").defaults("root");
}

DESCRIBE(Vestiary::MakeupOverlayTable, Record) {
    FIELDS(makeupType, overlayList);
    METHODS(Copy);
}
