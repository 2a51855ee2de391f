/*
 * Keeps the textures and colours of overlays, and paints vertex colours by height. An asset takes
 * its name and one texture for each channel from a dress material; OverlayData refers to an asset
 * and adds its own colours. The colour lists grow on demand, so a channel can be read or set
 * before it exists. Validate checks an overlay against the material it is meant for and prepares
 * its colours. The blocks at the end register the types and their members by name.
 */
#include "game/dressup/overlay.h"

#include "game/dressup/dress_utils.h"

using namespace engine;

namespace Vestiary {

// Type and rect go back to their defaults and the old textures are dropped. The new list has one
// entry for each channel, null if there is no engine material, so its size fits the channel check
// in Validate.
void OverlayDataAsset::UpdateOverlayDataAsset(DressMaterial* from) {
    if (!from) throw Error("an overlay needs a dress material");
    overlayName = from->name;
    material = from;
    nameHash = DressUtils::StringToHash(overlayName);
    overlayType = OverlayType::Normal;
    rect = {0, 0, 1, 1};
    textureList.clear();
    for (auto& channel : from->channels)
        textureList.push_back(from->material ? from->material->getTexture(channel.materialPropertyName) : nullptr);
}

void OverlayDataAsset::afterLoad() {
    // The hash is worked out again from the name, so a stored one that doesn't fit is replaced.
    nameHash = DressUtils::StringToHash(overlayName);
    for (size_t i = 0; material && i < textureList.size(); ++i)
        if (textureList[i] && material->usualData(i)) textureList[i]->setLinear(true);
}

// --- colours

static float* componentsOf(Color& color) { return &color.r; }

// A channel out of range counts as not default. Otherwise both masks must match: a white
// multiplier and EmptyAdditive.
bool OverlayColorData::isDefault(int channel) const {
    if (channel < 0 || channel >= channelCount()) return false;
    auto near = [](const Color& a, const Color& b) {
        return same(Vector4(a.r, a.g, a.b, a.a), Vector4(b.r, b.g, b.b, b.a));
    };
    return near(channelMask[size_t(channel)], {1, 1, 1, 1}) &&
           near(channelAdditiveMask[size_t(channel)], EmptyAdditive);
}

bool OverlayColorData::SameColor(const Color& c1, const Color& c2) {
    return nearlyEqual(c1.r, c2.r) && nearlyEqual(c1.g, c2.g) && nearlyEqual(c1.b, c2.b) && nearlyEqual(c1.a, c2.a);
}

// Only grows the lists: present colours stay, and a negative count is taken as 0.
void OverlayColorData::EnsureChannels(int channels) {
    size_t wanted = size_t(std::max(channels, 0));
    if (channelMask.size() < wanted) channelMask.resize(wanted, Color{1, 1, 1, 1});
    if (channelAdditiveMask.size() < wanted) channelAdditiveMask.resize(wanted, EmptyAdditive);
}

// Sets the exact count. EnsureChannels runs first so that the resizes below can only cut;
// otherwise they would fill new channels with plain default colours. Going from 2 to 4 adds two
// neutral channels, going from 4 to 2 drops the last two.
void OverlayColorData::SetChannels(int channels) {
    EnsureChannels(channels);
    channelMask.resize(size_t(std::max(channels, 0)));
    channelAdditiveMask.resize(size_t(std::max(channels, 0)));
}

static Keep<DressMaterialPropertyBlock> copyOf(const DressMaterialPropertyBlock& from) {
    auto copy = make<DressMaterialPropertyBlock>();
    copy->alwaysUpdate = from.alwaysUpdate;
    // Cloning keeps the copy independent of the source. Null entries are kept, so the positions
    // stay the same.
    for (auto& property : from.shaderProperties)
        copy->shaderProperties.push_back(property ? property->Clone() : nullptr);
    return copy;
}

Keep<OverlayColorData> OverlayColorData::Duplicate() const {
    auto copy = make<OverlayColorData>();
    copy->name = name;
    copy->channelMask = channelMask;
    copy->channelAdditiveMask = channelAdditiveMask;
    if (PropertyBlock) copy->PropertyBlock = copyOf(*PropertyBlock);
    return copy;
}

// Gives dest masks of the same length as these. Its property block is left alone, and so is its
// name if there is none here.
void OverlayColorData::AssignTo(OverlayColorData& dest) const {
    if (HasName()) dest.name = name;
    dest.channelMask = channelMask;
    dest.channelAdditiveMask = channelAdditiveMask;
}

// Unlike AssignTo, this keeps channels that src lacks: with 4 own channels and 2 in src, the last
// two stay. The property block is replaced in any case, by an empty one if src has none.
void OverlayColorData::AssignFrom(const OverlayColorData& src) {
    if (src.HasName()) name = src.name;
    // The copies below write into existing elements, so the lists must be long enough first.
    EnsureChannels(src.channelCount());
    std::copy(src.channelMask.begin(), src.channelMask.end(), channelMask.begin());
    std::copy(src.channelAdditiveMask.begin(), src.channelAdditiveMask.end(), channelAdditiveMask.begin());
    PropertyBlock = src.PropertyBlock ? copyOf(*src.PropertyBlock) : make<DressMaterialPropertyBlock>();
}

// Compares only the masks; names and property blocks don't count. Lists of different lengths
// differ, and null equals only null.
bool OverlayColorData::Same(OverlayColorData* a, OverlayColorData* b) {
    if (!a || !b) return a == b;
    return std::equal(a->channelMask.begin(), a->channelMask.end(), b->channelMask.begin(), b->channelMask.end(),
                      SameColor) &&
           std::equal(a->channelAdditiveMask.begin(), a->channelAdditiveMask.end(), b->channelAdditiveMask.begin(),
                      b->channelAdditiveMask.end(), SameColor);
}

// --- overlay on an item

OverlayData::OverlayData(OverlayDataAsset* from) {
    // A null asset is logged but the object is still made; Validate then returns at once.
    if (!from) logError("Overlay Data Asset is NULL!");
    asset = from;
    Validate();
}

int OverlayData::pixelCount() const {
    Texture* first = asset->textureList.empty() ? nullptr : asset->textureList[0].get();
    return first ? first->width() * first->height() : 0;
}

void OverlayData::Validate() {
    if (!asset || asset->textureList.empty()) return;
    if (!asset->material)
        return logError("Overlay '{0}' doesn't have a Dress Material assigned. {1}", asset->overlayName, "");
    // Only missing colours are created, so a second call keeps what was set.
    if (!colorData) colorData = make<OverlayColorData>(int(asset->material->channels.size()));
}

// The asset must be set. A missing texture is logged and the check goes on, so one call can report
// several.
bool OverlayData::Validate(DressMaterial* targetMaterial, bool isBaseOverlay) {
    Validate();
    if (!asset->material || !targetMaterial) return false;
    if (isEmpty()) return true;
    bool valid = asset->material->Equals(targetMaterial);
    auto& channels = targetMaterial->channels;
    if (asset->textureList.size() != channels.size()) {
        logError("Overlay '{0}' doesn't have the right number of channels", asset->overlayName);
        valid = false;
    } else if (!isProcedural()) {
        // A base overlay needs a texture in each channel except MaterialColor ones, other overlays
        // only in the first. With three texture channels and only the first filled, an overlay
        // passes on top but not as the base.
        for (size_t i = 0; i < channels.size() && (i == 0 || isBaseOverlay); ++i) {
            if (asset->textureList[i] || channels[i].channelType == DressMaterial::ChannelType::MaterialColor) continue;
            logError("Overlay '{0}' missing required texture in channel {1}", asset->overlayName, i);
            valid = false;
        }
    }
    // Also runs for an overlay that failed the checks above, so its colours cover the target's
    // channels either way.
    EnsureChannels(int(channels.size()));
    return valid;
}

// The average of all matching adjustments, weighted by their size.
float OverlayData::GetComponentAdjustmentsForChannel(float inColor, int channel, int component, bool additive) const {
    using enum ColorComponentAdjuster::AdjustmentType;
    // Deltas of 0.3 and -0.1 give total 0.4 and weighted 0.09 - 0.01 = 0.08, so the result is 0.2,
    // where a plain mean would be 0.1.
    float total = 0, weighted = 0;
    for (auto& adjuster : colorComponentAdjusters) {
        if (adjuster.channel != channel || adjuster.colorComponent != component || adjuster.Additive() != additive)
            continue;
        bool isRelative = adjuster.adjustmentType == Adjust || adjuster.adjustmentType == AdjustAdditive;
        // The other types name a goal and not a change: goal 0.8 with inColor 0.5 is a delta of
        // 0.3.
        float delta = isRelative ? adjuster.adjustment : adjuster.adjustment - inColor;
        total += std::abs(delta);
        weighted += delta * std::abs(delta);
    }
    // The total is 0 if nothing matched or no delta differs from 0; the check avoids 0 / 0.
    return total > 0 ? weighted / total : 0;
}

// Clamps to 0..1 and snaps to steps of 1/255. 0.5 gives 127.5, which rounds to the even 128 and so
// to about 0.502.
static Color rounded(Color color) {
    for (int i = 0; i < 4; ++i) componentsOf(color)[i] = float(roundEven(clamp01(componentsOf(color)[i]) * 255)) / 255;
    return color;
}

OverlayColorData& OverlayData::colors() {
    if (!colorData) colorData = make<OverlayColorData>(1);
    return *colorData;
}

// Setting channel 3 of an overlay with one channel also makes channels 1 and 2. A negative channel
// throws in at().
void OverlayData::SetColor(int channel, const Color& color) {
    EnsureChannels(channel + 1);
    colorData->channelMask.at(size_t(channel)) = rounded(color);
}

// Reading can grow the list too, which is why this method isn't const.
Color OverlayData::GetColor(int channel) {
    EnsureChannels(channel + 1);
    return rounded(colorData->channelMask.at(size_t(channel)));
}

// Negative values become 0 in rounded(), so a colour that darkens can't be stored here.
void OverlayData::SetAdditive(int channel, const Color& color) {
    EnsureChannels(channel + 1);
    colorData->channelAdditiveMask.at(size_t(channel)) = rounded(color);
}

Color OverlayData::GetAdditive(int channel) {
    EnsureChannels(channel + 1);
    return rounded(colorData->channelAdditiveMask.at(size_t(channel)));
}

void OverlayData::CopyColors(const OverlayData& overlay) {
    // Duplicating keeps the two overlays from sharing colours. A source without colours clears
    // these.
    colorData = overlay.colorData ? overlay.colorData->Duplicate() : nullptr;
}

Keep<OverlayData> OverlayData::Duplicate() const {
    // The constructor may already make neutral colours through Validate; they are replaced below
    // if this overlay has its own.
    auto copy = make<OverlayData>(asset.get());
    copy->Rotation = Rotation;
    copy->instanceTransformed = instanceTransformed;
    if (colorData) copy->colorData = colorData->Duplicate();
    return copy;
}

// Two invalid overlays are equivalent, a valid and an invalid one are not. Rotation isn't
// compared.
bool OverlayData::Equivalent(OverlayData* a, OverlayData* b) {
    if (!IsValid(a) || !IsValid(b)) return IsValid(a) == IsValid(b);
    return a->asset == b->asset && OverlayColorData::Same(a->colorData, b->colorData);
}

// Two invalid overlays don't match here, unlike in Equivalent, and colours don't matter.
bool OverlayData::EquivalentAssetAndUse(OverlayData* a, OverlayData* b) {
    return IsValid(a) && IsValid(b) && a->asset == b->asset && a->rect() == b->rect();
}

// --- grey by height

void NormalizeVertexColors::onStart() {
    if (!meshComponent) meshComponent = object().get<MeshFilter>();
    if (!skinnedRenderer) skinnedRenderer = object().get<SkinnedMeshRenderer>();
}

// The grey falls from 1 at yMin to 0 at yMax, in world space: with 0 and 2, a vertex at 0.5 gets
// 0.75. The colours go into the given mesh itself, so other users of that mesh get them too.
void NormalizeVertexColors::InnerNormalizeMeshVertexColors(Mesh& mesh, SceneObject* transform) {
    logInfo("Normalizing vertex colors for mesh: {0}", mesh.name);
    const SceneObject& at = transform ? *transform : object();
    std::vector<Color> colors;
    float height = yMax - yMin;
    for (const Vector3& vertex : mesh.vertices) {
        float above = at.toWorld(vertex).y - yMin;
        // Without a height the division is avoided and the grey is a hard step: 1 below yMin, 0
        // from there up.
        float grey = height != 0 ? clamp01(1 - above / height) : above < 0 ? 1.0f : 0.0f;
        colors.push_back({grey, grey, grey, 1});
    }
    mesh.colors = std::move(colors);
}

// The skinned renderer is used only if there is no mesh filter with a mesh.
void NormalizeVertexColors::NormalizeMeshVertexColors() {
    if (meshComponent && meshComponent->sharedMesh) {
        InnerNormalizeMeshVertexColors(*meshComponent->sharedMesh);
        logInfo("Normalized vertex colors of mesh component {0}", meshComponent->object().name());
    } else if (skinnedRenderer && skinnedRenderer->sharedMesh) {
        InnerNormalizeMeshVertexColors(*skinnedRenderer->sharedMesh);
        logInfo("Normalized vertex colors of skinned renderer {0}", skinnedRenderer->object().name());
    }
}

// Each mesh is measured with its own object's transform. If several children share a mesh, the
// last one painted wins.
void NormalizeVertexColors::NormalizeAllMeshVertexColors() {
    for (auto* filter : object().allInChildren<MeshFilter>(true))
        if (filter->sharedMesh) InnerNormalizeMeshVertexColors(*filter->sharedMesh, &filter->object());
    for (auto* skinned : object().allInChildren<SkinnedMeshRenderer>(true))
        if (skinned->sharedMesh) InnerNormalizeMeshVertexColors(*skinned->sharedMesh, &skinned->object());
}

}

using namespace Vestiary;
DESCRIBE_ENUM(Vestiary::OverlayDataAsset::OverlayType, Normal, Cutout);
DESCRIBE(Vestiary::OverlayDataAsset, StoredAsset) {
    FIELDS(overlayName, nameHash, overlayType, rect, alphaMask, textureList, tags, material, materialName,
           autoGeneratedLOD, lastActionTime, doSave, additionalFoldout, textureFoldout);
    PROPERTIES(textureCount);
    METHODS(GetAlphaMask, UpdateOverlayDataAsset);
}

DESCRIBE(Vestiary::OverlayColorData, Object) {
    FIELDS(instance, name, channelMask, channelAdditiveMask, PropertyBlock);
    constant("UNSHARED", Value("-"));
    property<&Self::color, &Self::setColor>("color");
    PROPERTIES(channelCount, IsASharedColor, HasName, HasColors, HasPropertyBlock, HasProperties, isOnlyColors, isValid,
               isOnlyProperties);
    METHODS(isDefault, SameColor, DifferentColor, SetChannels, EnsureChannels, Duplicate, AssignTo, AssignFrom, Equals);
}

DESCRIBE_ENUM(Vestiary::OverlayData::ColorComponentAdjuster::AdjustmentType, Absolute, Adjust, AbsoluteAdditive,
              AdjustAdditive, BlendFactor);
DESCRIBE(Vestiary::OverlayData::ColorComponentAdjuster, Record) {
    FIELDS(channel, colorComponent, adjustment, adjustmentType);
    PROPERTIES(Additive);
}

DESCRIBE(Vestiary::OverlayData, Object) {
    constructor<>();
    constructor<OverlayDataAsset*>();
    FIELDS(asset, colorComponentAdjusters, colorData, instanceTransformed, Rotation);
    PROPERTIES(material, rect, overlayName, overlayType);
    property<&Self::textureArray>("textureArray").get = [](void* self) { // the asset's list, not a copy
        OverlayDataAsset& asset = *static_cast<Self*>(self)->asset;
        return toValue(asset.textureList, &asset);
    };
    PROPERTIES(isEmpty, alphaMask, isProcedural, pixelCount);
    // The argument lists tell the two overloads apart, as both are registered under one name.
    method<Args<>::of(&Self::Validate)>("Validate");
    method<Args<DressMaterial*, bool>::of(&Self::Validate)>("Validate");
    method<&Self::GetComponentAdjustmentsForChannel>("GetComponentAdjustmentsForChannel").defaults(false);
    METHODS(SetColor, GetColor, SetAdditive, GetAdditive, EnsureChannels, CopyColors, Duplicate, Equivalent,
            EquivalentAssetAndUse, Equals);
}

DESCRIBE(Vestiary::NormalizeVertexColors, Component) {
    FIELDS(meshComponent, skinnedRenderer, yMin, yMax);
    METHODS(NormalizeMeshVertexColors, NormalizeAllMeshVertexColors);
    // The cast gives the default the parameter's type. With null, heights are measured on the
    // component's own object.
    method<&Self::InnerNormalizeMeshVertexColors>("InnerNormalizeMeshVertexColors")
        .defaults(static_cast<SceneObject*>(nullptr));
}
