#pragma once

#include "engine/graphics/renderer.h"

// One hair material as it was when it was gathered.
struct HairMaterialPropertiesForRevert {
    engine::Ref<engine::Material> material;
    float threshold = 0, receiveLights = 0, lightIntensity = 0;
    engine::Keep<engine::Texture> baseMap;
    engine::Color baseColor;
    float bumpScale = 0;
    engine::Keep<engine::Texture> bumpMap, maskMap;
    engine::Color specColor;
    float specPower = 0, specShift = 0;
    engine::Color spec2Color;
    float spec2Power = 0, spec2Shift = 0, spec2Amount = 0, amount = 0;
    float specularMode = 0, vertexColorMode = 0;

    HairMaterialPropertiesForRevert() = default;
    explicit HairMaterialPropertiesForRevert(engine::Material* material) { Store(material); }
    void Store(engine::Material* material);
    void Revert() const;
};

// All hair of an object, changed as one and given back as it was.
class HairMaterial : public engine::Asset {
public:
    static const engine::Property Threshold, ReceiveLights, LightIntensity, BaseMap, BaseColor, BumpScale, BumpMap,
        MaskMap, SpecularColor, SpecularMultiplier, PrimaryShift, SpecularColor2, SpecularMultiplier2, SecondaryShift,
        SecondaryAmount, SpecularAmount, SpecularMode, VertexColorMode;
    static constexpr const char *Keyword_ReceiveLights = "_RECEIVE_LIGHT_OFF",
                                *Keyword_SpecularMode_MUL = "_SPECULAR_MUL",
                                *Keyword_SpecularMode_OFF = "_SPECULAR_OFF",
                                *Keyword_SpecularMode_DEBUG = "_SPECULAR_DEBUG",
                                *Keyword_VertexColorOff = "_VERTEX_COLOR_OFF",
                                *Keyword_VertexColorDebug = "_VERTEX_COLOR_DEBUG";

    std::vector<engine::Keep<engine::Material>> hairMaterials; // as often as renderers have them
    std::vector<HairMaterialPropertiesForRevert> materialOriProperties;

    static bool IsHairShader(engine::Material* material);
    void Collect(engine::SceneObject* object);
    bool HasMaterials() const { return !hairMaterials.empty(); }
    void EnableKeyword(const std::string& keyword);
    void DisableKeyword(const std::string& keyword);
    // Reads ask the first material, or the first that has the property; they want at least one gathered.
    float GetFloat(engine::Property nameId, bool propertyIsMandatory) const;
    void SetFloat(engine::Property nameId, float value, bool propertyIsMandatory);
    engine::Color GetColor(engine::Property nameId) const;
    void SetColor(engine::Property nameId, const engine::Color& color);
    engine::Texture* GetTexture(engine::Property nameId) const;
    void SetTexture(engine::Property nameId, engine::Texture* texture);
    void Revert();

private:
    engine::Material& first() const;
};
