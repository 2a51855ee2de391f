#include "engine/graphics/renderer.h"

#include "engine/scene/world.h"

#include <algorithm>

namespace engine {

Mesh* MeshFilter::mesh() {
    if (!sharedMesh) return nullptr;
    if (own != sharedMesh) {
        own = sharedMesh->copy();
        own->name += " Instance";
        sharedMesh = own;
    }
    return own;
}

// --- materials

void Renderer::setSharedMaterials(std::vector<Keep<Material>> materials) {
    slots = std::move(materials);
    std::erase_if(owned, [&](auto& m) {
        return std::none_of(slots.begin(), slots.end(), [&](auto& s) { return s == m.get(); });
    });
}

void Renderer::setSharedMaterial(Material* material, int slot) {
    if (slot < 0) throw Error("a renderer has no material {0}", slot);
    auto changed = slots;
    if (size_t(slot) >= changed.size()) changed.resize(size_t(slot) + 1);
    changed[size_t(slot)] = material;
    setSharedMaterials(std::move(changed));
}

Material* Renderer::material(int slot) {
    Material* current = sharedMaterial(slot);
    if (!current || std::find(owned.begin(), owned.end(), current) != owned.end()) return current;
    auto own = current->copy();
    own->name += " (Instance)";
    slots[size_t(slot)] = own;
    owned.push_back(own.get());
    return own;
}

std::vector<Keep<Material>> Renderer::materials() {
    for (size_t i = 0; i < slots.size(); ++i) material(int(i));
    return slots;
}

// --- overridden values

const PropertyBlock* Renderer::findBlock(int slot) const {
    size_t index = size_t(slot) + 1;
    return index < blocks.size() && !blocks[index].empty() ? &blocks[index] : nullptr;
}

const PropertyBlock& Renderer::block(int slot) const {
    static const PropertyBlock none;
    const PropertyBlock* found = findBlock(slot);
    return found ? *found : none;
}

PropertyBlock& Renderer::writeBlock(int slot) {
    if (slot < -1 || slot > 255) throw Error("a renderer has no material {0}", slot);
    if (blocks.size() <= size_t(slot + 1)) blocks.resize(size_t(slot + 2));
    return blocks[size_t(slot + 1)];
}

void Renderer::clearBlock(int slot) {
    if (findBlock(slot)) writeBlock(slot).clear();
}

Bounds Renderer::bounds() {
    Mesh* mesh = shownMesh();
    return mesh ? mesh->bounds.transformed(shownMatrix()) : Bounds{object().position(), Vector3(0)};
}
bool Renderer::isVisible() const { return lastSeen && lastSeen + 1 >= world().clock.frame; }

// --- plain meshes

Mesh* MeshRenderer::sharedMesh() const {
    if (!filter || &filter->object() != &object()) filter = object().get<MeshFilter>();
    return filter ? filter->sharedMesh.get() : nullptr;
}
void MeshRenderer::setSharedMesh(Mesh* mesh) { object().getOrAdd<MeshFilter>().setMesh(mesh); }
Mesh* MeshRenderer::shownMesh(const Camera*) { return sharedMesh(); }

}

using namespace engine;
static std::vector<Keep<Material>> sharedMaterials(Renderer& r) { return r.sharedMaterials(); }
static PropertyBlock getBlock(Renderer& r, int slot) { return r.block(slot); }
static void setMaterial(Renderer& r, Material* material, int slot) { r.setSharedMaterial(material, slot); }

DESCRIBE(engine::MeshFilter, engine::Component) {
    property<&Self::mesh, &Self::setMesh>("mesh");
    FIELDS(sharedMesh);
}
DESCRIBE_ENUM(engine::ShadowMode, Off, On, TwoSided, ShadowsOnly);
DESCRIBE_ENUM(engine::MotionVectors, Camera, Object, None);
DESCRIBE(engine::Renderer, engine::Component) {
    field<&Self::slots>("sharedMaterials");
    property<&Self::materials, &Self::setMaterials>("materials");
    field<&Self::shadows>("shadowCastingMode");
    FIELDS(receiveShadows);
    field<&Self::renderingLayers>("renderingLayerMask");
    FIELDS(sortingOrder);
    field<&Self::priority>("rendererPriority");
    FIELDS(motionVectors);
    field<&Self::occludedWhenDynamic>("allowOcclusionWhenDynamic");
    FIELDS(lightProbes);
    PROPERTIES(isVisible, bounds);
    method<&Self::sharedMaterial>("GetSharedMaterial").defaults(0);
    extension<setMaterial>("SetSharedMaterial").defaults(0);
    method<&Self::material>("GetMaterial").defaults(0);
    extension<sharedMaterials>("GetSharedMaterials");
    method<&Self::setSharedMaterials>("SetSharedMaterials");
    extension<getBlock>("GetPropertyBlock").defaults(-1);
    method<&Self::setBlock>("SetPropertyBlock").defaults(-1);
    method<&Self::clearBlock>("ClearPropertyBlock").defaults(-1);
}
DESCRIBE(engine::MeshRenderer, engine::Renderer) { property<&Self::sharedMesh, &Self::setSharedMesh>("sharedMesh"); }
