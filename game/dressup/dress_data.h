#pragma once

#include "engine/graphics/lod_group.h"
#include "game/dressup/generated_material.h"
#include "game/dressup/virtual_point_group.h"

namespace Vestiary {

class SkinnedMeshCombiner;
enum class DressToggleButtonNames { DressSlot, MakeupSlot };
struct DynamicTab {
    std::string tabName, value;
};

// An avatar's outfit: the tables that scripts fill, for four levels of detail, and the renderers and materials built
// from them. The same object needs a SkinnedMeshCombiner, which builds them, and a VirtualPointGroup.
class DressData : public engine::Component {
public:
    using Renderers = std::vector<engine::Ref<engine::SkinnedMeshRenderer>>;
    using RendererAssets = std::vector<engine::Keep<DressRendererAsset>>;
    using SlotDataList = std::vector<engine::Keep<DressSlotData>>;
    using Tables = std::vector<SlotDataAssetTable>;
    using MakeupTables = std::vector<MakeupOverlayTable>;

    DressData();
    ~DressData() override;

    std::string globalBoneName; // name of the skeleton's root below `dressRoot`; empty: "Bip001"
    engine::Keep<DressSkeleton> skeleton;
    float atlasResolutionScale = 1;
    engine::Ref<engine::SceneObject> dressRoot; // null: this object
    bool usePrefab = false;
    std::vector<engine::Ref<engine::SceneObject>> blackBones;
    engine::Ref<VirtualPointGroup> virtualPointGroup;
    MaterialOrder materialOrder = MaterialOrder::Material;
    engine::Keep<DressRendererAsset> defaultRendererAsset;
    bool showGeneratedMaterials = false; // unused; kept for existing content
    float ObjectSize = 1;                // unused; kept for existing content
    // Fraction of the screen's height below which the avatar is shown at the next level of detail.
    float Lod0Transition = 0.5f, Lod1Transition = 0.25f, Lod2Transition = 0.1f;
    engine::Color skinColor{1, 1, 1, 1}, eyeLashColor{1, 1, 1, 1}, eyeColor{1, 1, 1, 1};
    engine::Color eyeBrowColor{1, 1, 1, 1}; // unused; kept for existing content
    engine::Color hairColor{0, 0, 0, 0};    // transparent: the hair keeps its original colour
    std::function<void()> OnApplyColorsToSubMeshesFinished;
    engine::Keep<OverlayDataAsset> tattooOverlayDataAsset; // unused; kept for existing content

    // --- data of one level of detail, 0 (the finest) to 3; other numbers have no data
    int rendererCount() const { return GetRendererCount(0); }
    int GetRendererCount(int lodLevel) const;
    std::optional<Renderers> GetRenderers(int lodLevel) const;
    void SetRenderers(const std::optional<Renderers>& renderers, int lodLevel);
    engine::SkinnedMeshRenderer* GetRenderer(int index, int lodLevel) const;
    engine::SkinnedMeshRenderer* GetRendererByName(const std::string& name, int lodLevel) const;
    int GetRendererIndex(engine::SkinnedMeshRenderer* renderer) const;
    void EnsureRenderers(int lodLevel);
    DressRendererAsset* GetRendererAsset(int idx, int lodLevel) const;
    RendererAssets GetRendererAssets(int lodLevel) const;
    void SetRendererAssets(const RendererAssets& assets, int lodLevel);
    GeneratedMaterials* GetGeneratedMaterials(int lodLevel) const;
    GeneratedMaterials* GetValidGeneratedMaterials(int lodLevel) const;
    void SetGeneratedMaterials(GeneratedMaterials* generatedMaterials, int lodLevel);
    std::optional<SlotDataList> GetSlotDataList(int lodLevel) const;
    void SetSlotDataList(const std::optional<SlotDataList>& slotDataList, int lodLevel);
    Tables* GetSlotDataAssetTableList(int lodLevel);
    MakeupTables* GetMakeupOverlayTableList(int lodLevel);
    void SetMaterialOrder(MaterialOrder order) { materialOrder = order; }

    // --- creating the worn items from the tables
    void InitTab1() { copyTables(1); }
    void InitTab2() { copyTables(2); }
    void InitTab3() { copyTables(3); }
    void UpdateSlotDataTableList();
    void UpdateSlotDataListTable(int lodLevel);
    void InitLODSlotDataList(bool force, int lodLevel);
    void InitSlotDataList(bool force);
    void SetupSkeleton();
    engine::SceneObject* GetGlobalTransform(int lodLevel) const;
    bool AreRenderersEqual(const RendererAssets& rendererList, int lodLevel) const;
    void ResetRendererSettings(int idx, int lodLevel);

    // --- cleaning up
    void DestroyLODRenderer(int lod);
    void CleanMesh(bool destroyRenderer, int lodLevel);
    void CleanTextures(int lodLevel);
    std::vector<engine::Keep<engine::Texture>> backUpTextures(int lodLevel);
    engine::RenderTexture* GetFirstRenderTexture(int lodLevel) const;

    // --- loose items at attachment points of the skeleton
    void InitLODGroup();
    void FreshLODGroup();
    void RestLODGroup(); // disables the LodGroup if only one level is left
    engine::SceneObject* FindVirtualPoint(const std::string& pointName) const;
    void PutOn(engine::Template* asset, const std::string& rootBone, engine::Ref<engine::SceneObject>& go);
    void PutOff(const std::string& rootBone);
    void RefreshClothColliders(engine::SceneObject& obj); // lets cloth in `obj` collide with the avatar

    // --- colours and make-up; changes to the tables show after the next combine
    void SetSkinColor(const engine::Color& color);
    void SetLODSkinColor(int lod, const engine::Color& color);
    void SetEyeLashColor(const engine::Color& color);
    void SetEyeColor(const engine::Color& color, const std::string& colorName);
    void SetContacsColor(const engine::Color& color) { SetEyeColor(color, "_Color"); }
    void SetHairColor(const engine::Color& color);
    void SetEyeBrowColor(const engine::Color& color) { paint(MakeupType::EyeBrown, color); }
    void SetFacailPaintColor(const engine::Color& color) { paint(MakeupType::FacialPaint, color); }
    void SetBlushColor(const engine::Color& color) { paint(MakeupType::Blush, color); }
    void SetLipstickColor(const engine::Color& color) { paint(MakeupType::Lipstick, color); }
    void SetMustacheColor(const engine::Color& color) { paint(MakeupType::Mustache, color); }
    void SetLODMustacheColor(int lod, const engine::Color& color) { paintLevel(lod, MakeupType::Mustache, color); }
    void SetEyeShadowColor(const engine::Color& color) { paint(MakeupType::Eyeshadow, color); }
    void SetTattooColor(const engine::Color& color) { paint(MakeupType::Tattoo, color); }
    void SetNailColor(const engine::Color&) {}

    bool IsEyeRendererValid() const { return GetRendererByName("eye", 0); }
    void SetEyeMap(engine::Texture* texture, const std::string& textureName);
    void SetIrisSize(float size) { setEyes("_IrisSize", size); }
    void SetEyePupilSize(float size) { setEyes("_PupilSize", size); }
    void SetScleraBrightness(float brightness) { setEyes("_ScleraPower", brightness); }
    void PutOnContacts(OverlayDataAsset* overlayDataAsset, int typeIndex);
    void ResetContacts();

    void PutOnMakeup(OverlayDataAsset* overlayDataAsset, int typeIndex);
    void PutOnLODMakeup(int lod, OverlayDataAsset* overlayDataAsset, int typeIndex);
    void PutOffMakeup(int typeIndex) { PutOffFacialPaint(typeIndex, -1); }
    void PutOffLODMakeup(int lod, int typeIndex) { PutOffLODFacialPaint(lod, typeIndex, -1); }
    void PutOffFacialPaint(int typeIndex, int overlayIndex);
    void PutOffLODFacialPaint(int lod, int typeIndex, int overlayIndex);
    void PutOnEyeLash(OverlayDataAsset* overlayDataAsset, int typeIndex);
    void PutOnLODEyeLash(int lod, OverlayDataAsset* overlayDataAsset, int typeIndex);
    void PutOnTattoo(OverlayDataAsset* overlayDataAsset, int typeIndex);
    void PutOffTattoo(int typeIndex);

    void ComebineMeshComplete(int lodNUm);
    void ApplyColorsToSubMeshes(engine::SkinnedMeshRenderer* renderer, engine::Table* luaTargetColors);
    void InitApplyColorsCallBack(std::function<void()> callback) {
        OnApplyColorsToSubMeshesFinished = std::move(callback);
    }
    void PrepareMaterials(engine::SceneObject& goObj);

    void onCreate() override;
    void onStart() override;
    void onDestroy() override;

    // Data of one level of detail. Content and scripts access it under a separate name for each level.
    struct Level {
        std::optional<Renderers> renderers;
        std::map<std::string, engine::Ref<engine::SkinnedMeshRenderer>> byName;
        RendererAssets rendererAssets;
        engine::Keep<GeneratedMaterials> generatedMaterials;
        std::optional<SlotDataList> slotDataList;
        Tables tables;
        MakeupTables makeup;
        DressToggleButtonNames toggle = DressToggleButtonNames::DressSlot;
        engine::Keep<engine::Material> eyes, originalEyes; // the eye material that was found last, and its original
    };
    Level levels[4];
    template <int l> Tables& tables() { return levels[l].tables; }
    template <int l> void setTables(const Tables& tables) { levels[l].tables = Tables(tables); }
    template <int l> MakeupTables& makeup() { return levels[l].makeup; }
    template <int l> void setMakeup(const MakeupTables& tables) { levels[l].makeup = MakeupTables(tables); }
    template <int l> GeneratedMaterials* generated() { return levels[l].generatedMaterials; }
    template <int l> void setGenerated(GeneratedMaterials* record) { levels[l].generatedMaterials = record; }
    template <int l> SlotDataList slots() { return levels[l].slotDataList.value_or(SlotDataList()); }
    template <int l> void setSlots(const SlotDataList& list) { levels[l].slotDataList = SlotDataList(list); }
    template <int l> DressToggleButtonNames toggle() { return levels[l].toggle; }
    template <int l> void setToggle(DressToggleButtonNames name) { levels[l].toggle = name; }

private:
    DESCRIBED;
    Level* level(int lodLevel) { return lodLevel >= 0 && lodLevel < 4 ? &levels[lodLevel] : nullptr; }
    const Level* level(int lodLevel) const { return lodLevel >= 0 && lodLevel < 4 ? &levels[lodLevel] : nullptr; }
    int levelCount() const; // levels that have renderers
    std::string rootName() const { return globalBoneName.empty() ? "Bip001" : globalBoneName; }
    SkinnedMeshCombiner& combiner() const;
    void copyTables(int lodLevel);
    void putOnMakeup(Level& level, DressSlotData* face, DressSlotData* body);
    void paint(MakeupType type, const engine::Color& color);
    void paintLevel(int lod, MakeupType type, const engine::Color& color);
    template <class Call> void eachEye(Call&& call);
    void setEyes(const std::string& property, float value);
    void putOnLenses(OverlayDataAsset& lenses);
    template <class Call> void eachBody(int lod, Call&& call);
    template <class Call> void eachBodyMaterial(int lod, Call&& call);
    engine::SceneObject* wornAt(engine::SceneObject& point) const;
    engine::Routine ColorSubMeshes(engine::Keep<engine::Mesh> mesh, std::vector<engine::Color> colors,
                                   std::function<void()> finished);

    engine::Keep<OverlayDataAsset> wornTattoo;
    engine::Keep<OverlayDataAsset> firstLenses;     // contact lenses for eyes that don't exist until the first combine
    std::map<std::string, engine::Color> eyeColors; // by shader property
    std::string eyeColorName = "_EyeColor";         // shader property of `eyeColor`
    engine::Ref<engine::LodGroup> lodGroup;
    bool ownsLodGroup = false;
};

}
