/*
 * Fits a clothing definition to a material and runs shader passes over finished textures.
 * UpdateMaterial reduces the channel list to what the material has, and usualData then asks the
 * material's shader for a channel's default texture. DressPostProcess is independent of both and
 * draws with its own shader. The descriptions at the end register members by name.
 */
#include "game/dressup/dress_material.h"

using namespace engine;

namespace Vestiary {

DressMaterial::DressMaterial() = default;
DressMaterial::~DressMaterial() = default;

Color DressMaterial::GetBackgroundColor(ChannelType channelType) {
    return channelType == ChannelType::NormalMap ? Color{0.5f, 0.5f, 0.5f, 1} : Color{0, 0, 0, 0};
}

Texture* DressMaterial::usualData(size_t channel) const {
    // A missing material, a channel index past the end or a missing shader ends in a null result
    // instead of an error.
    Shader* shader = material && channel < channels.size() ? material->shader() : nullptr;
    Texture* usual = shader ? shader->defaults.getTexture(channels[channel].materialPropertyName) : nullptr;
    return usual && usual->isLinear() ? usual : nullptr;
}

void DressMaterial::UpdateMaterial(Material* from) {
    // Checked before any change, so that a null material leaves the definition as it was.
    if (!from) throw Error("a dress material needs a material");
    name = from->name;
    material = from;
    // The channels behind a removed one move up: if the second of three goes, the third gets index
    // 1. Overlay textures are matched by that index.
    std::erase_if(channels, [&](auto& channel) {
        return channel.materialPropertyName.empty() || !from->has(channel.materialPropertyName);
    });
}

void DressPostProcess::Process(RenderTexture& source, RenderTexture& destination) {
    if (!shader) return logError("DressPostProcess: {0} has no shader assigned!", name);
    Drawing& drawing = Drawing::current();
    // Remembered because the blit draws into another target; the caller gets its own target back
    // at the end.
    RenderTexture* previous = drawing.target();
    // Made on the first pass and reused by later ones.
    if (!material) material = make<Material>(shader.get());
    drawing.discard(destination);
    drawing.blit(&source, &destination, material);
    drawing.setTarget(previous);
}

}

using Vestiary::DressMaterial;
DESCRIBE_ENUM(Vestiary::DressMaterial::MaterialType, Atlas, NoAtlas, UseExistingTexture);
DESCRIBE_ENUM(Vestiary::DressMaterial::ChannelType, Texture, NormalMap, MaterialColor, TintedTexture, DiffuseTexture,
              DetailNormalMap);
DESCRIBE_ENUM(Vestiary::DressMaterial::CompressionSettings, None, Fast, HighQuality);
DESCRIBE(Vestiary::DressMaterial::MaterialChannel, Record) {
    FIELDS(channelType, textureFormat, materialPropertyName, sourceTextureName, Compression, DownSample,
           ConvertToTexture, NonShaderTexture);
}

DESCRIBE(Vestiary::DressMaterial::ShaderParms, Record) { FIELDS(ParameterName, ColorName); }

DESCRIBE(Vestiary::DressMaterial, StoredAsset) {
    FIELDS(translateSRP, material, materialType, channels, MipMapBias, AnisoLevel, MatFilterMode, Compression,
           shaderParms, MaskWithCurrentColor, maskMultiplier);
    PROPERTIES(IsEmpty);
    METHODS(IsProcedural, Equals, GetBackgroundColor, UpdateMaterial);
}

DESCRIBE(Vestiary::DressPostProcess, StoredAsset) {
    FIELDS(shader);
    METHODS(Process);
}
