#include "game/dressup/dress_material.h"

using namespace engine;

namespace Vestiary {

DressMaterial::DressMaterial() = default;
DressMaterial::~DressMaterial() = default;

Color DressMaterial::GetBackgroundColor(ChannelType channelType) {
    return channelType == ChannelType::NormalMap ? Color{0.5f, 0.5f, 0.5f, 1} : Color{0, 0, 0, 0};
}

void DressMaterial::UpdateMaterial(Material* from) {
    if (!from) throw Error("a dress material needs a material");
    name = from->name;
    material = from;
    std::erase_if(channels, [&](auto& channel) {
        return channel.materialPropertyName.empty() || !from->has(channel.materialPropertyName);
    });
}

void DressPostProcess::Process(RenderTexture& source, RenderTexture& destination) {
    if (!shader) return logError("DressPostProcess: {0} has no shader assigned!", name);
    Drawing& drawing = Drawing::current();
    RenderTexture* previous = drawing.target();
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
    field<&Self::channelType>("channelType");
    field<&Self::textureFormat>("textureFormat");
    field<&Self::materialPropertyName>("materialPropertyName");
    field<&Self::sourceTextureName>("sourceTextureName");
    field<&Self::Compression>("Compression");
    field<&Self::DownSample>("DownSample");
    field<&Self::ConvertToTexture>("ConvertToTexture");
    field<&Self::NonShaderTexture>("NonShaderTexture");
}

DESCRIBE(Vestiary::DressMaterial::ShaderParms, Record) {
    field<&Self::ParameterName>("ParameterName");
    field<&Self::ColorName>("ColorName");
}

DESCRIBE(Vestiary::DressMaterial, StoredAsset) {
    field<&Self::translateSRP>("translateSRP");
    field<&Self::material>("material");
    field<&Self::materialType>("materialType");
    field<&Self::channels>("channels");
    field<&Self::MipMapBias>("MipMapBias");
    field<&Self::AnisoLevel>("AnisoLevel");
    field<&Self::MatFilterMode>("MatFilterMode");
    field<&Self::Compression>("Compression");
    field<&Self::shaderParms>("shaderParms");
    field<&Self::MaskWithCurrentColor>("MaskWithCurrentColor");
    field<&Self::maskMultiplier>("maskMultiplier");
    property<&Self::IsEmpty>("IsEmpty");
    method<&Self::IsProcedural>("IsProcedural");
    method<&Self::Equals>("Equals");
    method<&Self::GetBackgroundColor>("GetBackgroundColor");
    method<&Self::UpdateMaterial>("UpdateMaterial");
}

DESCRIBE(Vestiary::DressPostProcess, StoredAsset) {
    field<&Self::shader>("shader");
    method<&Self::Process>("Process");
}
