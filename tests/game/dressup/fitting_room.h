/*
 * Builds avatars and items in code, so that tests can dress and combine them without content
 * files. Each item is skinned to a temporary figure in the current world, which must exist by
 * then, and keeps only the mesh data when that figure is destroyed. Avatar and figure use the same
 * default bone names, which lets an item made for one fit the other. Wearing only fills tables;
 * nothing changes on the avatar until it is combined, so that has to follow each change.
 */
#pragma once

#include "engine/scene/template.h"
#include "game/dressup/dress_utils.h"
#include "game/dressup/skinned_mesh_combiner.h"

// Avatars with a few bones, and simple items for them.
namespace fitting {
using namespace engine;
using namespace Vestiary;

// Creates "Bip001" with a chain of bones below it, 0.5 m apart.
inline std::vector<SceneObject*> skeletonBelow(SceneObject& parent,
                                               const std::vector<std::string>& names = {"Pelvis", "Spine", "Head"}) {
    // The list runs from the root to the tip, each bone a child of the one before it. With the
    // default names the bones are 0, 0.5, 1 and 1.5 above the root, and skinned() relies on this
    // order.
    std::vector<SceneObject*> bones{&parent.world().create("Bip001", &parent)};
    for (auto& name : names) {
        SceneObject& bone = parent.world().create(name, bones.back());
        bone.setLocalPosition({0, 0.5f, 0});
        bones.push_back(&bone);
    }
    return bones;
}
// Binds a mesh to these bones in their current pose. Lower vertices follow earlier bones.
inline SkinnedMeshRenderer& skinned(SceneObject& object, Mesh& shape, const std::vector<SceneObject*>& bones) {
    // Works on a copy, so several items can be made from one shape. There must be at least one
    // bone.
    auto mesh = shape.copy();
    std::vector<FourBones> weights;
    // The bounds must match the vertices, so recalculate them after moving any; otherwise the bone
    // indices below may leave the list.
    float low = mesh->bounds.min().y, high = mesh->bounds.max().y;
    for (const Vector3& v : mesh->vertices) {
        // With four bones a vertex at half the height gets 0.5 * 3 = 1.5 and follows bones 1 and 2
        // equally. The topmost gets 3, where both indices are limited to 3 and the weights are 1
        // and 0. A flat mesh follows the first bone.
        float at = high > low ? (v.y - low) / (high - low) * float(bones.size() - 1) : 0;
        int below = std::min(int(at), int(bones.size()) - 1), above = std::min(below + 1, int(bones.size()) - 1);
        weights.push_back({{below, above}, {1 - (at - float(below)), at - float(below)}});
    }
    mesh->setFourBones(weights);
    auto& renderer = object.add<SkinnedMeshRenderer>();
    std::vector<Matrix> poses;
    for (SceneObject* bone : bones) {
        // Leads from the object's space to that of the bone in the current pose, so the mesh keeps
        // its shape until a bone moves. Poses and bones are added together, because the weights
        // refer to both by index.
        poses.push_back(bone->inverseMatrix() * object.matrix());
        renderer.bones.push_back(*bone);
    }
    mesh->bindPoses = poses;
    renderer.sharedMesh = mesh;
    renderer.rootBone = *bones.front();
    return renderer;
}

inline Keep<DressMaterial> definition(const std::string& name,
                                      DressMaterial::MaterialType type = DressMaterial::MaterialType::Atlas) {
    auto made = make<DressMaterial>();
    made->name = name;
    made->material = Material::of("Unlit");
    made->material->name = name;
    made->materialType = type;
    DressMaterial::MaterialChannel channel;
    channel.channelType = DressMaterial::ChannelType::DiffuseTexture;
    channel.materialPropertyName = "_BaseMap";
    made->channels.push_back(channel);
    return made;
}
inline Keep<Texture> painted(int size, const std::function<Color(float, float)>& at) {
    auto made = make<Texture>(size, size, PixelFormat::RGBA8, false);
    // Passes the centres of the pixels. With an even size none lies exactly at 0.5, so a test such
    // as x > 0.5 splits the picture into equal halves.
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            made->setPixel(x, y, at((float(x) + 0.5f) / float(size), (float(y) + 0.5f) / float(size)));
    return made;
}
inline Keep<OverlayDataAsset> layer(DressMaterial& material, Texture* texture, Rect rect = {0, 0, 1, 1}) {
    auto made = make<OverlayDataAsset>();
    made->overlayName = "layer";
    made->material = &material;
    made->rect = rect;
    // A single texture serves the one channel that definition() makes; further channels need more
    // textures in the same order.
    made->textureList = {texture};
    return made;
}
// An item that was made for another figure with the same bones.
inline Keep<DressSlotDataAsset> dressItem(const std::string& name, Mesh& shape, SlotType slot, DressMaterial& material,
                                          Texture* texture, DressRendererAsset& renderer,
                                          const std::vector<std::string>& bones = {"Pelvis", "Spine", "Head"}) {
    SceneObject& figure = World::current().create("Figure");
    SceneObject& object = World::current().create(name, &figure);
    auto made = make<DressSlotDataAsset>();
    made->asset = make<DressDataAsset>();
    made->asset->slotType = slot;
    made->asset->UpdateMeshData(skinned(object, shape, skeletonBelow(figure, bones)), "Bip001");
    // The bones belong to the figure that is destroyed below, so the item must not keep them.
    made->asset->meshData->bones.clear();
    // Each submesh needs a material of its own, even if it is the same one.
    made->asset->dressMaterials.assign(size_t(made->asset->meshData->subMeshCount), &material);
    made->asset->secondaryMaterials = made->asset->dressMaterials;
    made->rendererAsset = &renderer;
    made->overlayList = {make<OverlayData>(layer(material, texture).get())};
    // Both lists share the same overlay, so a colour set through one applies to the other, but an
    // overlay added later is only in the list it was added to.
    made->secondaryOverlayList = made->overlayList;
    figure.destroyNow();
    return made;
}
inline Keep<DressRendererAsset> rendererNamed(const std::string& name) {
    auto made = make<DressRendererAsset>();
    made->setRendererName(name);
    return made;
}

struct Avatar {
    explicit Avatar(World& world, bool independent = false)
        : object(world.create("Avatar")), bones(skeletonBelow(object)) {
        for (auto point : {"hat_virtual", "tofa_virtual"}) world.create(point, bones.back());
        object.add(classOf<VirtualPointGroup>(),
                   [](Component& made) { static_cast<VirtualPointGroup&>(made).RemapOnStart = true; });
        data = object.add<DressData>();
        combiner = object.add<SkinnedMeshCombiner>();
        combiner->useIndependentRenderers = independent;
        combiner->lod0Generator->atlasResolution = 1024;
        combiner->lod0Generator->fitAtlas = true;
    }
    SlotDataAssetTable& wear(SlotType slot, std::vector<Keep<DressSlotDataAsset>> items) {
        auto& tables = data->levels[0].tables;
        // Each slot has one table. Wearing again replaces its items, and an empty list takes them
        // off. The returned reference may become invalid when another slot gets its first table.
        auto found = std::find_if(tables.begin(), tables.end(), [&](auto& table) { return table.slotType == slot; });
        if (found == tables.end()) found = tables.insert(tables.end(), SlotDataAssetTable{slot, {}, {}, false});
        found->slotDataAssets = std::move(items);
        return *found;
    }
    void combine() {
        // The order matters: level 0 is combined first and then reported as complete.
        combiner->CombineSkinMesh(nullptr, true, 0);
        data->ComebineMeshComplete(0);
    }
    // Must stay declared before bones, which are created from it during construction.
    SceneObject& object;
    std::vector<SceneObject*> bones;
    Ref<DressData> data;
    Ref<SkinnedMeshCombiner> combiner;
};

// The vertices of a renderer after skinning.
inline std::vector<Vector3> skinnedVertices(SkinnedMeshRenderer& renderer) { return renderer.shownMesh()->vertices; }

}
