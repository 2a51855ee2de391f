#pragma once

#include "engine/scene/the_one.h"
#include "game/dressup/dress_item.h"

namespace Vestiary {

struct TextureChannel {
    engine::Keep<engine::Texture> texture;
    std::string channelName;
    bool operator==(const TextureChannel&) const = default;
};
struct OverlayGeneratorKey {
    engine::Keep<DressMaterial> dressMaterial;
    std::vector<TextureChannel> textureChannels;
    bool operator==(const OverlayGeneratorKey&) const = default;
};

// Makes assets of things that are only templates, each once: they are worn with the pictures that they have.
class RuntimeDressDataManager : public engine::Component {
public:
    static RuntimeDressDataManager& Instance();
    engine::Keep<DressSlotDataAsset> GetOrCreateDressSlotDataAsset(engine::Template& go,
                                                                   const std::string& rootName = "root",
                                                                   SlotType slotType = SlotType::Face);
    engine::Keep<DressDataAsset> GetOrCreateDressDataAsset(engine::Template& go, const std::string& rootBoneName);
    engine::Keep<DressMaterial> GetOrCreateDressMaterial(engine::Material* material);
    engine::Keep<DressRendererAsset> GetOrCreateDressRendererAsset(SlotType slotType, engine::SkinnedMeshRenderer& smr);
    std::vector<TextureChannel> GetTextureChannels(DressMaterial& dressMaterial) const;
    engine::Keep<OverlayDataAsset> GetOrCreateOverlayDataAsset(DressMaterial* dressMaterial,
                                                               const std::vector<TextureChannel>& textureChannels);
    void onEnable() override;

private:
    // What a template's first skinned renderer said when it was looked at.
    struct Item {
        engine::Keep<engine::Template> go;
        engine::Keep<DressDataAsset> data;
        engine::Keep<DressRendererAsset> settings;
        engine::Keep<DressSlotDataAsset> slot;
    };
    Item& itemOf(engine::Template& go, const std::string& rootBoneName);
    engine::Keep<DressRendererAsset> rendererAssetOf(SlotType slotType, const DressRendererAsset& settings);
    engine::Keep<OverlayDataAsset> overlayOf(DressMaterial* material);

    static inline engine::TheOne<RuntimeDressDataManager> _instance;
    std::vector<Item> items;
    std::vector<std::pair<engine::Keep<engine::Material>, engine::Keep<DressMaterial>>> _dressMaterialMap;
    std::map<SlotType, engine::Keep<DressRendererAsset>> _dressRendererAssetMap;
    std::vector<std::pair<OverlayGeneratorKey, engine::Keep<OverlayDataAsset>>> _dressMaterialTextureMap;
};

}
