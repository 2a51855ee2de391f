/*
 * Applies property and keyword changes to all hair materials under an object at once, and can put
 * the recorded values back. Collect has to run first: it fills two lists in step, one with the
 * materials and one with a snapshot of each. The setters walk the first list, Revert the second.
 * The materials are the renderers' shared ones, so a change shows on everything that uses them
 * until it is reverted.
 */
#include "game/render/hair_material.h"

using namespace engine;

const Property HairMaterial::Threshold("_Cutoff"), HairMaterial::ReceiveLights("_ReceiveLights"),
    HairMaterial::LightIntensity("_LightIntensity"), HairMaterial::BaseMap("_BaseMap"),
    HairMaterial::BaseColor("_BaseColor"), HairMaterial::BumpScale("_BumpScale"), HairMaterial::BumpMap("_BumpMap"),
    HairMaterial::MaskMap("_MaskMap"), HairMaterial::SpecularColor("_SpecularColor"),
    HairMaterial::SpecularMultiplier("_SpecularMultiplier"), HairMaterial::PrimaryShift("_PrimaryShift"),
    HairMaterial::SpecularColor2("_SpecularColor2"), HairMaterial::SpecularMultiplier2("_SpecularMultiplier2"),
    HairMaterial::SecondaryShift("_SecondaryShift"), HairMaterial::SecondaryAmount("_SecondaryAmount"),
    HairMaterial::SpecularAmount("_SpecularAmount"), HairMaterial::SpecularMode("_SpecularMode"),
    HairMaterial::VertexColorMode("_VertexColorMode");

using Hair = HairMaterial;

// A null source leaves the other fields as they were, and Revert then does nothing. Only the
// threshold is checked for presence; 0 fills in for a missing one, and Revert repeats the check so
// that this 0 is not written to a material without the property.
void HairMaterialPropertiesForRevert::Store(Material* from) {
    material = from;
    if (!from) return;
    threshold = from->has(Hair::Threshold) ? from->getFloat(Hair::Threshold) : 0;
    receiveLights = from->getFloat(Hair::ReceiveLights);
    lightIntensity = from->getFloat(Hair::LightIntensity);
    baseMap = from->getTexture(Hair::BaseMap);
    baseColor = from->getColor(Hair::BaseColor);
    bumpScale = from->getFloat(Hair::BumpScale);
    bumpMap = from->getTexture(Hair::BumpMap);
    maskMap = from->getTexture(Hair::MaskMap);
    specColor = from->getColor(Hair::SpecularColor);
    specPower = from->getFloat(Hair::SpecularMultiplier);
    specShift = from->getFloat(Hair::PrimaryShift);
    spec2Color = from->getColor(Hair::SpecularColor2);
    spec2Power = from->getFloat(Hair::SpecularMultiplier2);
    spec2Shift = from->getFloat(Hair::SecondaryShift);
    spec2Amount = from->getFloat(Hair::SecondaryAmount);
    amount = from->getFloat(Hair::SpecularAmount);
    specularMode = from->getFloat(Hair::SpecularMode);
    vertexColorMode = from->getFloat(Hair::VertexColorMode);
}

void HairMaterialPropertiesForRevert::Revert() const {
    if (!material) return;
    Material& to = *material;
    if (to.has(Hair::Threshold)) to.setFloat(Hair::Threshold, threshold);
    // The keyword switches lighting off, so it is the inverse of the float: 1 disables the
    // keyword, 0 enables it.
    to.setKeyword(Hair::Keyword_ReceiveLights, receiveLights <= 0);
    to.setFloat(Hair::ReceiveLights, receiveLights);
    to.setFloat(Hair::LightIntensity, lightIntensity);
    to.setTexture(Hair::BaseMap, baseMap);
    to.setColor(Hair::BaseColor, baseColor);
    to.setTexture(Hair::BumpMap, bumpMap);
    to.setFloat(Hair::BumpScale, bumpScale);
    to.setTexture(Hair::MaskMap, maskMap);
    to.setColor(Hair::SpecularColor, specColor);
    to.setFloat(Hair::SpecularMultiplier, specPower);
    to.setFloat(Hair::PrimaryShift, specShift);
    to.setColor(Hair::SpecularColor2, spec2Color);
    to.setFloat(Hair::SpecularMultiplier2, spec2Power);
    to.setFloat(Hair::SecondaryShift, spec2Shift);
    to.setFloat(Hair::SecondaryAmount, spec2Amount);
    to.setFloat(Hair::SpecularAmount, amount);
    to.setFloat(Hair::SpecularMode, specularMode);
    // Keywords are not part of the snapshot but are derived from the stored floats. Each one is
    // set explicitly, so that one enabled since Collect is cleared again: 2 turns on only the OFF
    // variant, and 0 leaves all three off.
    int mode = int(specularMode);
    to.setKeyword(Hair::Keyword_SpecularMode_MUL, mode == 1);
    to.setKeyword(Hair::Keyword_SpecularMode_OFF, mode == 2);
    to.setKeyword(Hair::Keyword_SpecularMode_DEBUG, mode == 3);
    to.setFloat(Hair::VertexColorMode, vertexColorMode);
    int vertices = int(vertexColorMode);
    to.setKeyword(Hair::Keyword_VertexColorOff, vertices == 1);
    to.setKeyword(Hair::Keyword_VertexColorDebug, vertices == 2);
}

// Matches the text anywhere in the shader's name, not just at its start. A null material or one
// without a shader is not hair.
bool HairMaterial::IsHairShader(Material* material) {
    return material && material->shader() && material->shader()->name.find("Pipeline/Hair/") != std::string::npos;
}

// Clearing comes before the null check, so a null object leaves nothing collected. Collecting
// again drops the earlier snapshots: call Revert first, or changed values become the ones to
// restore. A material listed twice is harmless to Revert, as both snapshots are taken before this
// object's materials can be changed through the setters.
void HairMaterial::Collect(SceneObject* object) {
    hairMaterials.clear(), materialOriProperties.clear();
    if (!object) return;
    for (Renderer* renderer : object->allInChildren<Renderer>())
        for (auto& material : renderer->sharedMaterials()) {
            if (!IsHairShader(material)) continue;
            hairMaterials.push_back(material);
            materialOriProperties.emplace_back(material.get());
        }
}

// The snapshots are kept, so this can be called repeatedly. A keyword that the snapshots do not
// derive stays as EnableKeyword or DisableKeyword left it.
void HairMaterial::Revert() {
    for (auto& stored : materialOriProperties) stored.Revert();
}

void HairMaterial::EnableKeyword(const std::string& keyword) {
    for (auto& material : hairMaterials) material->setKeyword(keyword, true);
}
void HairMaterial::DisableKeyword(const std::string& keyword) {
    for (auto& material : hairMaterials) material->setKeyword(keyword, false);
}

Material& HairMaterial::first() const {
    if (hairMaterials.empty()) throw Error("no hair materials were collected");
    return *hairMaterials.front();
}

// With an optional property, materials that lack it are passed over: if the first lacks it and the
// second holds 0.5, the result is 0.5. A result of 0 can also mean that no material has it. A
// mandatory read throws when nothing was collected.
float HairMaterial::GetFloat(Property nameId, bool propertyIsMandatory) const {
    if (propertyIsMandatory) return first().getFloat(nameId);
    for (auto& material : hairMaterials)
        if (material->has(nameId)) return material->getFloat(nameId);
    return 0;
}

void HairMaterial::SetFloat(Property nameId, float value, bool propertyIsMandatory) {
    for (auto& material : hairMaterials)
        if (propertyIsMandatory || material->has(nameId)) material->setFloat(nameId, value);
}

// These two getters throw when the list is empty, whereas the setters below then do nothing.
Color HairMaterial::GetColor(Property nameId) const { return first().getColor(nameId); }
Texture* HairMaterial::GetTexture(Property nameId) const { return first().getTexture(nameId); }
void HairMaterial::SetColor(Property nameId, const Color& color) {
    for (auto& material : hairMaterials) material->setColor(nameId, color);
}
void HairMaterial::SetTexture(Property nameId, Texture* texture) {
    for (auto& material : hairMaterials) material->setTexture(nameId, texture);
}

DESCRIBE(HairMaterial, Asset) {
    constructor<>();
    readOnly<&Self::hairMaterials>("hairMaterials");
    METHODS(IsHairShader, Collect, HasMaterials, EnableKeyword, DisableKeyword, GetFloat, SetFloat, GetColor, SetColor,
            GetTexture, SetTexture, Revert);
}
