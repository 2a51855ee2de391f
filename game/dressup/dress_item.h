#pragma once

#include "engine/scene/template.h"
#include "game/dressup/dress_mesh_data.h"
#include "game/dressup/overlay.h"

namespace Vestiary {

// Flags: the slots in which an item is worn, or those that it covers.
enum class SlotType {
    Face = 2,
    Hair = 4,
    Suit = 8,
    Top = 16,
    Bottom = 32,
    ShoesL = 64,
    ShoesR = 128,
    GlovesL = 256,
    GlovesR = 512,
    Socks = 1024,
    HeadWear = 2048,
    HairWear = 4096,
    FaceWear = 8192,
    Earring = 16384,
    Necklace = 32768,
    Bracelet = 65536,
    Ring = 131072,
    LegWear = 262144,
    TailWear = 524288,
    Backbling = 1048576,
    FingerNail = 2097152,
    Eye = 4194304,
    Underwear = 8388608,
    Bra = 16777216,
    All = -1
};
enum class MakeupType {
    Skin = 2,
    Tattoo = 4,
    Socks = 8,
    FacialPaint = 16,
    Blush = 32,
    Lipstick = 64,
    Eyeshadow = 128,
    EyeBrown = 256,
    EyeLash = 512,
    Contacts = 1024,
    Mustache = 2048,
    All = -1
};
enum class QualityLevelMask { High = 1, Medium = 2, Low = 4, All = 7 };
enum class MaterialOrder { Material, SecondaryMaterial }; // selects one of an item's two sets of materials

class INameProvider {
public:
    virtual ~INameProvider() = default;
    virtual std::string GetAssetName() const = 0;
    virtual int GetNameHash() const = 0;
};

// Settings for one of an avatar's renderers.
class DressRendererAsset : public engine::StoredAsset {
public:
    DressRendererAsset() = default;
    explicit DressRendererAsset(engine::SkinnedMeshRenderer& renderer) { UpdateRendererAsset(renderer); }

    const std::string& RendererName() const { return _RendererName; }
    void setRendererName(const std::string& name) { _RendererName = name; }
    int Layer() const { return _Layer; }
    bool UpdateWhenOffscreen() const { return _UpdateWhenOffscreen; }
    engine::MotionVectors MotionVectors() const { return _MotionVectors; }
    engine::ShadowMode CastShadows() const { return _CastShadows; }
    bool ReceiveShadows() const { return _ReceiveShadows; }
    int LightProbes() const { return _LightProbes; }
    engine::SceneObject* AnchorOverride() const { return _AnchorOverride; }
    bool SkinnedMotionVectors() const { return _SkinnedMotionVectors; }
    bool DynamicOccluded() const { return _DynamicOccluded; }
    uint32_t RendererLayerMask() const { return _RendererLayerMask; }
    int RendererPriority() const { return _RendererPriority; }

    void UpdateRendererAsset(engine::SkinnedMeshRenderer& renderer);
    void ApplySettingsToRenderer(engine::SkinnedMeshRenderer& renderer) const;
    static void ResetRenderer(engine::SkinnedMeshRenderer& renderer);

private:
    DESCRIBED;
    std::string _RendererName;
    int _Layer = 0;
    bool _UpdateWhenOffscreen = false;
    engine::MotionVectors _MotionVectors = engine::MotionVectors::Object;
    engine::ShadowMode _CastShadows = engine::ShadowMode::On;
    bool _ReceiveShadows = true;
    int _LightProbes = 1; // 0: off
    engine::Ref<engine::SceneObject> _AnchorOverride;
    bool _SkinnedMotionVectors = true, _DynamicOccluded = true;
    uint32_t _RendererLayerMask = 0;
    int _RendererPriority = 0;
};

// A wearable item: its mesh and the materials of its submeshes.
class DressDataAsset : public engine::StoredAsset, public INameProvider {
public:
    std::string slotName;
    std::string rootBoneName = "Bip001";
    float overlayScale = 1;
    SlotType slotType = SlotType::Face;
    SlotType slotMask{}; // items in these slots are hidden while it is worn
    int nameHash = 0;
    engine::Keep<DressMeshData> meshData;
    std::vector<engine::Keep<DressMaterial>> dressMaterials, secondaryMaterials; // one for each submesh
    // Template from which the mesh is taken when content is loaded, such as "models/shirt.glb#Shirt".
    engine::Keep<engine::Template> model;

    DressRendererAsset* RendererAsset() const { return _rendererAsset; }
    std::string GetAssetName() const override { return slotName; }
    int GetNameHash() const override { return nameHash; }
    DressMaterial* GetMaterial(int index, MaterialOrder materialOrder) const;
    void UpdateMeshData(engine::SkinnedMeshRenderer& meshRenderer, const std::string& rootBoneName);
    void afterLoad() override;
    // Creates a temporary inactive instance of the item, and calls `inspect` with its first skinned renderer.
    static void inspectRenderer(engine::Template& item,
                                const std::function<void(engine::SkinnedMeshRenderer&)>& inspect);

private:
    DESCRIBED;
    engine::Keep<DressRendererAsset> _rendererAsset;
};

class DressSlotData;
// A choice for a slot: an item and the overlays painted on it.
class DressSlotDataAsset : public engine::StoredAsset {
public:
    engine::Keep<DressDataAsset> asset;
    float overlayScale = 1;             // scale of the textures in the atlas
    float overlayScaleSecondary = 0.5f; // the same for avatars that wear the secondary materials
    SlotType slotMask{};
    engine::Keep<DressRendererAsset> rendererAsset;
    Overlays overlayList, secondaryOverlayList;
    // Overlay assets as listed in content. Loading turns each into an overlay in the lists above.
    std::vector<engine::Keep<OverlayDataAsset>> overlays, secondaryOverlays;

    void CopyFromDressSlotData(DressSlotData& slotData);
    void UpdateSlotData(DressDataAsset* dressDataAsset, DressRendererAsset* rendererAsset, const Overlays& overlayList,
                        const Overlays& secondaryOverlayList);
    void afterLoad() override;
};

// An item that an avatar is wearing.
class DressSlotData : public engine::Counted {
public:
    DressSlotData() = default;
    DressSlotData(DressSlotDataAsset* from, MaterialOrder materialOrder);

    engine::Keep<DressDataAsset> asset;
    float overlayScale = 1, overlayScaleSecondary = 0.5f;
    engine::Keep<DressRendererAsset> rendererAsset;

    // This avatar's own list if it has one, otherwise the slot asset's list, which all avatars with this item share.
    Overlays& overlayList() {
        return !shared ? ownList : isSecondary ? shared->secondaryOverlayList : shared->overlayList;
    }
    const Overlays& overlayList() const { return const_cast<DressSlotData*>(this)->overlayList(); }
    void SetOverlayList(const Overlays& list);
    // Returns the owner of the overlay list.
    engine::Object& holder() { return shared ? static_cast<engine::Object&>(*shared) : *this; }
    // Returns this avatar's own copy of the list, for make-up. Overlays that scripts add are still added to the slot
    // asset, too, because each combine starts from its list.
    Overlays& listForMakeup();

    int MaterialCount(MaterialOrder materialOrder) const;
    const std::vector<engine::Keep<DressMaterial>>& GetMaterials(MaterialOrder materialOrder) const;
    DressMaterial* GetMaterial(int index, MaterialOrder materialOrder = MaterialOrder::Material) const;
    DressMaterial* GetSecondaryMaterial(int index) const {
        return GetMaterial(index, MaterialOrder::SecondaryMaterial);
    }
    int OverlayCount() const { return int(overlayList().size()); }
    const Overlays& GetOverlayList() const { return overlayList(); }
    OverlayData* GetOverlay(int index) const {
        return index >= 0 && index < OverlayCount() ? overlayList()[size_t(index)].get() : nullptr;
    }
    void SetOverlay(int index, OverlayData* overlay);
    void UpdateOverlayList(const Overlays& list);
    void AddOverlay(OverlayData* overlay);
    void AddOverlayList(const Overlays& list);
    Overlays GetOverlays(DressMaterial* material) const;
    OverlayData* GetEquivalentOverlay(OverlayData* overlay) const;
    OverlayData* GetEquivalentUsedOverlay(OverlayData* overlay) const;
    bool Equals(DressSlotData* other) { return this == other; }
    // Entries of the inspector's toolbar.
    std::vector<std::string> OverlayListDrawer() const;
    int overlayIndex = 0; // selected entry of the inspector's toolbar

private:
    template <class Change> void changeOverlays(Change&& change);
    engine::Keep<DressSlotDataAsset> shared;   // asset whose list is used
    engine::Keep<DressSlotDataAsset> original; // asset whose list was copied for make-up
    bool isSecondary = false;
    Overlays ownList;
};

// The items that an avatar wears in one slot.
struct SlotDataAssetTable {
    SlotType slotType{};
    std::vector<engine::Keep<DressSlotDataAsset>> slotDataAssets;
    std::vector<engine::Keep<engine::Template>> slotObjects; // templates that have no slot assets yet
    bool usePrefab = true; // UpdateSlotDataAssets replaces slotDataAssets by assets made from slotObjects
    static SlotDataAssetTable Copy(const SlotDataAssetTable& table);
    void UpdateSlotDataAssets(const std::string& rootName = "root");
};
struct MakeupOverlayTable {
    MakeupType makeupType{};
    Overlays overlayList;
    static MakeupOverlayTable Copy(const MakeupOverlayTable& table); // the copied overlays have default colours
};

}
