#include "engine/graphics/decal.h"

namespace engine {
Matrix DecalProjector::boxMatrix() const {
    Matrix place = placement(object().position(), object().rotation(), Vector3(1));
    return place * placement(pivot, noRotation, size);
}

const PropertyBlock& DecalProjector::values() {
    static const Property box("_DecalMatrix"), tiling("_DecalTiling"), fade("_DecalFade"), angles("_DecalAngles");
    block.setMatrix(box, glm::inverse(boxMatrix()));
    block.setVector(tiling, {uvScale, uvOffset});
    block.setFloat(fade, fadeFactor);
    block.setVector(angles, {std::cos(startAngleFade * toRadians / 2), std::cos(endAngleFade * toRadians / 2), 0, 0});
    return block;
}

SkinPatch& DecalProjector::patchOn(SkinnedMeshRenderer& skin) {
    SceneObject* holder = object().parent();
    for (SkinPatch& patch : patches)
        if (patch.matches(skin, holder)) return patch;
    std::erase_if(patches, [&](const SkinPatch& patch) { return patch.isOutdated(holder); });
    return patches.emplace_back(skin, holder);
}

const std::vector<SkinPatch::Cutting>& DecalProjector::coverOn(std::span<SkinnedMeshRenderer* const> skins) {
    static const std::vector<SkinPatch::Cutting> none;
    static thread_local std::vector<SkinPatch::Cutting> found;
    found.assign(skins.size(), nullptr);
    bool isOnSkin = false;
    Matrix box = boxMatrix();
    for (size_t i = 0; i < skins.size(); ++i) {
        SkinPatch& patch = patchOn(*skins[i]);
        if (!patch.isOnSkin()) continue;
        isOnSkin = true;
        found[i] = patch.cover(box, object().position());
    }
    if (!isOnSkin) return none;
    if (found != pieces) pieces = found, visiblePieces = removeHidden(pieces, size.z);
    return visiblePieces;
}
}

using namespace engine;
DESCRIBE(engine::DecalProjector, engine::Component) {
    FIELDS(material, size, pivot, fadeFactor, drawDistance, startAngleFade, endAngleFade);
    field<&Self::renderingLayers>("renderingLayerMask");
    FIELDS(uvScale);
    field<&Self::uvOffset>("uvBias");
}
