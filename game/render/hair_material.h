#pragma once

#include "engine/graphics/renderer.h"

// The properties of a hair material when it was collected.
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

// Changes all hair materials of an object together, and restores them.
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

    // One entry for each use, so a material may be listed several times.
    std::vector<engine::Keep<engine::Material>> hairMaterials;
    std::vector<HairMaterialPropertiesForRevert> materialOriProperties;

    static bool IsHairShader(engine::Material* material);
    void Collect(engine::SceneObject* object);
    bool HasMaterials() const { return !hairMaterials.empty(); }
    void EnableKeyword(const std::string& keyword);
    void DisableKeyword(const std::string& keyword);
    // Returns the value of the first material; if the property is not mandatory, of the first material that has it.
    float GetFloat(engine::Property nameId, bool propertyIsMandatory) const;
    void SetFloat(engine::Property nameId, float value, bool propertyIsMandatory);
    engine::Color GetColor(engine::Property nameId) const; // the value of the first material
    void SetColor(engine::Property nameId, const engine::Color& color);
    engine::Texture* GetTexture(engine::Property nameId) const; // the value of the first material
    void SetTexture(engine::Property nameId, engine::Texture* texture);
    void Revert();

private:
    engine::Material& first() const; // throws if there is none
};
