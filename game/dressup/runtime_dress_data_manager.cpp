/*
 * Turns plain templates and materials into dress assets at run time and remembers them, so that
 * equal requests share one asset. A slot request runs through itemOf, which reads the template's
 * renderer once, then through overlayOf for each dress material, and finally ties the result to
 * the renderer asset that its slot type shares. The item, material and overlay caches are lists
 * searched from the front, and nothing here removes an entry, so they grow with each new template,
 * material or texture set.
 */
#include "game/dressup/runtime_dress_data_manager.h"

using namespace engine;

namespace Vestiary {

RuntimeDressDataManager& RuntimeDressDataManager::Instance() {
    Ref<RuntimeDressDataManager>& one = instance.look();
    if (!one) one = World::current().create("DressDataManager").add<RuntimeDressDataManager>();
    return *one;
}

// The caches belong to this component, so they would be lost with the scene if its root object did
// not survive.
void RuntimeDressDataManager::onEnable() { object().root().survivesScenes = true; }

// The template alone is the key, so rootBoneName counts only in the first call for it. The
// reference points into the items vector, and the next new template can invalidate it.
RuntimeDressDataManager::Item& RuntimeDressDataManager::itemOf(Template& go, const std::string& rootBoneName) {
    for (Item& item : items)
        if (item.go == &go) return item;
    Item item{&go, make<DressDataAsset>(), make<DressRendererAsset>(), nullptr};
    DressDataAsset::inspectRenderer(go, [&](SkinnedMeshRenderer& renderer) {
        item.data->UpdateMeshData(renderer, rootBoneName);
        item.data->meshData->bones.clear(); // they belong to the temporary instance
        item.settings->UpdateRendererAsset(renderer);
        auto& shown = renderer.sharedMaterials();
        if (shown.empty()) throw Error("{0} has no material", go.name);
        // With fewer materials than dress materials the last one is repeated: two materials for
        // three parts give 0, 1, 1.
        for (size_t i = 0; i < item.data->dressMaterials.size(); ++i)
            item.data->dressMaterials[i] = GetOrCreateDressMaterial(shown[std::min(i, shown.size() - 1)]);
        item.data->secondaryMaterials = item.data->dressMaterials;
    });
    // Added only now, so an exception above leaves no half-built item in the cache.
    return items.emplace_back(std::move(item));
}

Keep<DressDataAsset> RuntimeDressDataManager::GetOrCreateDressDataAsset(Template& go, const std::string& rootBoneName) {
    return itemOf(go, rootBoneName).data;
}

Keep<DressSlotDataAsset>
RuntimeDressDataManager::GetOrCreateDressSlotDataAsset(Template& go, const std::string& rootName, SlotType slotType) {
    Item& item = itemOf(go, rootName);
    if (item.slot) {
        // The renderer asset may hold another item's settings by now, so this item's are written
        // again, under the slot type of its first request.
        rendererAssetOf(item.data->slotType, *item.settings);
        return item.slot;
    }
    item.data->slotType = slotType;
    Overlays lists[2];
    for (auto& material : item.data->dressMaterials)
        if (auto overlay = overlayOf(material)) lists[0].push_back(make<OverlayData>(overlay.get()));
    for (auto& material : item.data->secondaryMaterials)
        if (auto overlay = overlayOf(material)) lists[1].push_back(make<OverlayData>(overlay.get()));
    item.slot = make<DressSlotDataAsset>();
    item.slot->name = go.name;
    item.slot->UpdateSlotData(item.data, rendererAssetOf(slotType, *item.settings), lists[0], lists[1]);
    return item.slot;
}

// All items of a slot type share one renderer asset; the last one determines its settings.
Keep<DressRendererAsset> RuntimeDressDataManager::rendererAssetOf(SlotType slotType,
                                                                  const DressRendererAsset& settings) {
    // The shared object is overwritten in place, so slots that already refer to it get the new
    // settings too.
    Keep<DressRendererAsset>& asset = rendererAssets[slotType];
    if (!asset) asset = make<DressRendererAsset>();
    *asset = settings;
    return asset;
}

Keep<DressRendererAsset> RuntimeDressDataManager::GetOrCreateDressRendererAsset(SlotType slotType,
                                                                                SkinnedMeshRenderer& smr) {
    return rendererAssetOf(slotType, DressRendererAsset(smr));
}

Keep<DressMaterial> RuntimeDressDataManager::GetOrCreateDressMaterial(Material* material) {
    for (auto& [known, made] : materials)
        if (known == material) return made;
    auto made = make<DressMaterial>();
    made->UpdateMaterial(material);
    materials.emplace_back(material, made);
    return made;
}

std::vector<TextureChannel> RuntimeDressDataManager::GetTextureChannels(DressMaterial& dressMaterial) const {
    std::vector<TextureChannel> list;
    for (auto& channel : dressMaterial.channels) {
        Texture* texture =
            dressMaterial.material ? dressMaterial.material->getTexture(channel.materialPropertyName) : nullptr;
        // Unsuitable or absent textures still give an entry, with a null texture, so the list
        // keeps one entry for each channel and two lists can be compared by position.
        list.push_back(
            {texture && texture->kind() == Texture::Kind::Flat ? texture : nullptr, channel.materialPropertyName});
    }
    return list;
}

Keep<OverlayDataAsset>
RuntimeDressDataManager::GetOrCreateOverlayDataAsset(DressMaterial* dressMaterial,
                                                     const std::vector<TextureChannel>& textureChannels) {
    if (!dressMaterial) {
        logError("DressMaterial is null");
        return nullptr;
    }
    // The channels serve only as part of the key: a material whose texture was exchanged gets a
    // new overlay, and the one made before stays in the list.
    OverlayGeneratorKey key{dressMaterial, textureChannels};
    for (auto& [known, made] : overlays)
        if (known == key) return made;
    auto made = make<OverlayDataAsset>();
    made->UpdateOverlayDataAsset(dressMaterial);
    overlays.emplace_back(std::move(key), made);
    return made;
}

Keep<OverlayDataAsset> RuntimeDressDataManager::overlayOf(DressMaterial* material) {
    return GetOrCreateOverlayDataAsset(material,
                                       material ? GetTextureChannels(*material) : std::vector<TextureChannel>());
}

}

using namespace Vestiary;
DESCRIBE(Vestiary::TextureChannel, Record) { FIELDS(texture, channelName); }

DESCRIBE(Vestiary::RuntimeDressDataManager, Component) {
    PROPERTIES(Instance);
    // Repeats the declaration's default arguments, because a method pointer does not carry them;
    // both places have to agree.
    method<&Self::GetOrCreateDressSlotDataAsset>("GetOrCreateDressSlotDataAsset").defaults("root", SlotType::Face);
    METHODS(GetOrCreateDressDataAsset, GetOrCreateDressMaterial, GetOrCreateDressRendererAsset, GetTextureChannels,
            GetOrCreateOverlayDataAsset);
}
