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
        if (patch.isOf(skin, holder)) return patch;
    std::erase_if(patches, [&](const SkinPatch& patch) { return patch.isOld(holder); });
    return patches.emplace_back(skin, holder);
}
}

using namespace engine;
DESCRIBE(engine::DecalProjector, engine::Component) {
    field<&Self::material>("material");
    field<&Self::size>("size");
    field<&Self::pivot>("pivot");
    field<&Self::fadeFactor>("fadeFactor");
    field<&Self::drawDistance>("drawDistance");
    field<&Self::startAngleFade>("startAngleFade");
    field<&Self::endAngleFade>("endAngleFade");
    field<&Self::renderingLayers>("renderingLayerMask");
    field<&Self::uvScale>("uvScale");
    field<&Self::uvOffset>("uvBias");
}
