#pragma once

#include "engine/content/content.h"
#include "engine/graphics/drawing.h"
#include "game/dressup/dress_property.h"

namespace Vestiary {

// Defines how a kind of cloth, skin or hair is drawn and which textures it needs. Items with the same definition share
// an atlas.
class DressMaterial : public engine::StoredAsset {
public:
    enum class MaterialType { Atlas = 1, NoAtlas = 2, UseExistingTexture = 4 };
    enum class ChannelType { Texture, NormalMap, MaterialColor, TintedTexture, DiffuseTexture, DetailNormalMap };
    enum class CompressionSettings { None, Fast, HighQuality };
    struct MaterialChannel;
    struct ShaderParms {
        std::string ParameterName, ColorName;
    };

    bool translateSRP = false; // translates property names for the current pipeline
    engine::Keep<engine::Material> material;
    // Other types than `Atlas` keep the texture coordinates, so that a texture can repeat.
    MaterialType materialType = MaterialType::Atlas;
    std::vector<MaterialChannel> channels; // texture i of each overlay belongs to channel i
    float MipMapBias = 0;
    int AnisoLevel = 1;
    engine::FilterMode MatFilterMode = engine::FilterMode::Bilinear;
    CompressionSettings Compression = CompressionSettings::None;
    std::vector<ShaderParms> shaderParms; // unused; kept for existing content
    bool MaskWithCurrentColor = false;    // fills empty areas with the last item's colour, times maskMultiplier
    engine::Color maskMultiplier{1, 1, 1, 1};

    DressMaterial();
    ~DressMaterial() override;
    bool IsEmpty() const { return channels.empty(); }
    bool IsProcedural() const { return false; }
    static engine::Color GetBackgroundColor(ChannelType channelType);
    // Returns the shader's default texture for a channel with data, such as normals; null for a channel with colours.
    engine::Texture* usualData(size_t channel) const;
    bool Equals(DressMaterial* other) const { return other && (other == this || other->name == name); }
    void UpdateMaterial(engine::Material* material); // also copies its name, and removes channels that its shader lacks
};

struct DressMaterial::MaterialChannel {
    ChannelType channelType = ChannelType::Texture;
    engine::PixelFormat textureFormat = engine::PixelFormat::RGBA8;
    std::string materialPropertyName, sourceTextureName;
    CompressionSettings Compression = CompressionSettings::None;
    int DownSample = 1; // 1 to 128: divides width and height
    bool ConvertToTexture = false;
    bool NonShaderTexture = false; // drawn and kept, but not assigned to the material
};

// A post-processing pass over a finished atlas.
class DressPostProcess : public engine::StoredAsset {
public:
    engine::Keep<engine::Shader> shader;
    void Process(engine::RenderTexture& source, engine::RenderTexture& destination);

private:
    engine::Keep<engine::Material> material;
};

}
