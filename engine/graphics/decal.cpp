/*
 * Computes a decal's box and shader values and, for a decal on a limb, the parts of the skins that
 * it covers. `coverOn` leads the second task: `attach` chooses the body and refreshes the box in
 * the body's rest pose, the patches cut that box out of their skins, and hidden triangles are
 * removed. `isOnSameBody` relies on the body found there, so `coverOn` has to run first.
 */
#include "engine/graphics/decal.h"

namespace engine {
Matrix DecalProjector::boxMatrix() const {
    // The object's scale is left out, so `size` alone decides how large the box is.
    Matrix place = placement(object().position(), object().rotation(), Vector3(1));
    return place * placement(pivot, noRotation, size);
}

const PropertyBlock& DecalProjector::values() {
    static const Property box("_DecalMatrix"), tiling("_DecalTiling"), fade("_DecalFade"), angles("_DecalAngles");
    block.setMatrix(box, glm::inverse(boxMatrix()));
    block.setVector(tiling, {uvScale, uvOffset});
    block.setFloat(fade, fadeFactor);
    // The shader gets cosines: 60 degrees becomes 0.5, and the default of 180 is cut to 90 and
    // becomes about 0.
    auto cosine = [](float degrees) { return std::cos(std::min(degrees, 90.0f) * toRadians); };
    block.setVector(angles, {cosine(startAngleFade), cosine(endAngleFade), 0, 0});
    return block;
}

SkinPatch& DecalProjector::patchOn(SkinnedMeshRenderer& skin) {
    SceneObject* holder = object().parent();
    for (SkinPatch& patch : patches)
        if (patch.matches(skin, holder)) return patch;
    // Outdated patches are dropped when a new one is needed. Erasing and adding can move the
    // others in the vector, so a reference from an earlier call mustn't be used after this.
    std::erase_if(patches, [&](const SkinPatch& patch) { return patch.isOutdated(holder); });
    return patches.emplace_back(skin, holder);
}

static bool isSame(const Matrix& a, const Matrix& b) {
    for (int i = 0; i < 4; ++i)
        for (int k = 0; k < 4; ++k)
            if (std::abs(a[i][k] - b[i][k]) > 5e-4f) return false;
    return true;
}

// Finds the decal's place on the body if the decal is new or has moved on its limb. The place stays the same when the
// body moves, changes clothes, or is shown at another level of detail.
bool DecalProjector::attach(std::span<SkinnedMeshRenderer* const> skins) {
    body = nullptr;
    // The skin with the most vertices becomes the body; among equals the first one stays.
    for (SkinnedMeshRenderer* skin : skins)
        if (patchOn(*skin).isOnSkin() &&
            (!body || skin->sharedMesh->vertices.size() > body->sharedMesh->vertices.size()))
            body = skin;
    if (!body) return false;
    SkinPatch& patch = patchOn(*body);
    const SceneObject& holder = *patch.attachedLimb();
    // Without the limb's scale, so that a decal grows with its body.
    Matrix inLimb =
        placement(holder.toLocal(object().position()), inverse(holder.rotation()) * object().rotation(), Vector3(1)) *
        placement(pivot, noRotation, size);
    if (limb != patch.attachedLimb() || !isSame(inLimb, boxInLimb)) {
        limb = patch.attachedLimb(), boxInLimb = inLimb;
        restBox = patch.toRest(boxMatrix(), object().position());
    }
    return true;
}

bool DecalProjector::isOnSameBody(const SceneObject& thing) const {
    // Climbs from the object through its parents until one is a bone of the body. Without a body
    // the answer is false.
    for (const SceneObject* part = &thing; part && body; part = part->parent())
        if (std::ranges::any_of(body->bones, [&](auto& bone) { return bone == part; })) return true;
    return false;
}

const std::vector<SkinPatch::Cutting>& DecalProjector::coverOn(std::span<SkinnedMeshRenderer* const> skins) {
    static const std::vector<SkinPatch::Cutting> none;
    static thread_local std::vector<SkinPatch::Cutting> found;
    // One entry per skin keeps the result in the order of `skins`; those that the decal isn't on
    // stay null. The list keeps its memory between calls on a thread.
    found.assign(skins.size(), nullptr);
    if (!attach(skins)) return none;
    for (size_t i = 0; i < skins.size(); ++i)
        if (SkinPatch& patch = patchOn(*skins[i]); patch.isOnSkin()) found[i] = patch.cover(restBox);
    // Hidden triangles are searched again only if a piece has changed, so a decal at rest reuses
    // its last result.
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
