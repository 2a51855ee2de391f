#pragma once

#include "engine/content/content.h"
#include "engine/graphics/drawing.h"
#include "game/dressup/dress_property.h"

namespace Vestiary {

// How a kind of cloth, skin or hair is drawn, and which pictures it wants: items of one definition share their
// pictures.
class DressMaterial : public engine::StoredAsset {
public:
    enum class MaterialType { Atlas = 1, NoAtlas = 2, UseExistingTexture = 4 };
    enum class ChannelType { Texture, NormalMap, MaterialColor, TintedTexture, DiffuseTexture, DetailNormalMap };
    enum class CompressionSettings { None, Fast, HighQuality };
    struct MaterialChannel;
    struct ShaderParms {
        std::string ParameterName, ColorName;
    };

    bool translateSRP = false; // property names are translated for the present pipeline
    engine::Keep<engine::Material> material;
    MaterialType materialType = MaterialType::Atlas;
    std::vector<MaterialChannel> channels; // picture i of each overlay goes to channel i
    float MipMapBias = 0;
    int AnisoLevel = 1;
    engine::FilterMode MatFilterMode = engine::FilterMode::Bilinear;
    CompressionSettings Compression = CompressionSettings::None;
    std::vector<ShaderParms> shaderParms;
    bool MaskWithCurrentColor = false; // empty places take the last item's colour, times the next line
    engine::Color maskMultiplier{1, 1, 1, 1};

    DressMaterial();
    ~DressMaterial() override;
    bool IsEmpty() const { return channels.empty(); }
    bool IsProcedural() const { return false; }
    static engine::Color GetBackgroundColor(ChannelType channelType);
    bool Equals(DressMaterial* other) const { return other && (other == this || other->name == name); }
    void UpdateMaterial(engine::Material* material); // takes over its name, and the channels that it has
};

struct DressMaterial::MaterialChannel {
    ChannelType channelType = ChannelType::Texture;
    engine::PixelFormat textureFormat = engine::PixelFormat::RGBA8;
    std::string materialPropertyName, sourceTextureName;
    CompressionSettings Compression = CompressionSettings::None;
    int DownSample = 1; // 1 to 128: each side gets so many times smaller
    bool ConvertToTexture = false;
    bool NonShaderTexture = false; // drawn and kept, but not shown
};

// A pass over a finished picture.
class DressPostProcess : public engine::StoredAsset {
public:
    engine::Keep<engine::Shader> shader;
    void Process(engine::RenderTexture& source, engine::RenderTexture& destination);

private:
    engine::Keep<engine::Material> material;
};

}
