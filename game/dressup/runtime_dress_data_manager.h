/*
 * Declares the cache that supplies dress assets made at run time from templates and materials.
 * Callers reach it through Instance, and its GetOrCreate methods look in the private containers
 * before they create anything. What they return is shared, so a change to a returned asset shows
 * for everyone who holds it.
 */
#pragma once

#include "engine/scene/singleton_component.h"
#include "game/dressup/dress_item.h"

namespace Vestiary {

struct TextureChannel {
    engine::Keep<engine::Texture> texture;
    std::string channelName;
    bool operator==(const TextureChannel&) const = default;
};
struct OverlayGeneratorKey {
    engine::Keep<DressMaterial> dressMaterial;
    // Order counts: two keys are equal only if their channels agree one by one.
    std::vector<TextureChannel> textureChannels;
    bool operator==(const OverlayGeneratorKey&) const = default;
};

// Creates dress assets from plain templates, once for each template, with the textures of its materials.
class RuntimeDressDataManager : public engine::Component {
public:
    static RuntimeDressDataManager& Instance();
    engine::Keep<DressSlotDataAsset> GetOrCreateDressSlotDataAsset(engine::Template& go,
                                                                   const std::string& rootName = "root",
                                                                   SlotType slotType = SlotType::Face);
    engine::Keep<DressDataAsset> GetOrCreateDressDataAsset(engine::Template& go, const std::string& rootBoneName);
    engine::Keep<DressMaterial> GetOrCreateDressMaterial(engine::Material* material);
    // Writes the renderer's settings to the asset of this slot type even if that asset exists
    // already.
    engine::Keep<DressRendererAsset> GetOrCreateDressRendererAsset(SlotType slotType, engine::SkinnedMeshRenderer& smr);
    std::vector<TextureChannel> GetTextureChannels(DressMaterial& dressMaterial) const;
    engine::Keep<OverlayDataAsset> GetOrCreateOverlayDataAsset(DressMaterial* dressMaterial,
                                                               const std::vector<TextureChannel>& textureChannels);
    void onEnable() override;

private:
    // The assets that were created from a template's first skinned renderer.
    struct Item {
        engine::Keep<engine::Template> go;
        engine::Keep<DressDataAsset> data;
        engine::Keep<DressRendererAsset> settings;
        // Null until a slot asset is requested; GetOrCreateDressDataAsset alone leaves it so.
        engine::Keep<DressSlotDataAsset> slot;
    };
    Item& itemOf(engine::Template& go, const std::string& rootBoneName);
    engine::Keep<DressRendererAsset> rendererAssetOf(SlotType slotType, const DressRendererAsset& settings);
    engine::Keep<OverlayDataAsset> overlayOf(DressMaterial* material);

    static inline engine::SingletonComponent<RuntimeDressDataManager> instance;
    std::vector<Item> items;
    std::vector<std::pair<engine::Keep<engine::Material>, engine::Keep<DressMaterial>>> materials;
    std::map<SlotType, engine::Keep<DressRendererAsset>> rendererAssets;
    // A list rather than a map, since the key offers equality but no order or hash.
    std::vector<std::pair<OverlayGeneratorKey, engine::Keep<OverlayDataAsset>>> overlays;
};

}
