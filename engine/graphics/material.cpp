/*
 * Stores shader properties by name and combines them into materials, which can be created in code
 * or read from JSON files. A `PropertyBlock` is a list of entries sorted by property id, with a
 * version that changes on each write. A `Material` puts its own block over the defaults of its
 * shader: most getters ask the block first and the shader second. The file reader uses the same
 * setters, and where a shader is missing or a file can't be read, the placeholder shader steps in.
 */
#include "engine/graphics/material.h"

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"
#include "engine/reflect/json.h"

#include <algorithm>

namespace engine {

// --- values

static bool before(const PropertyBlock::Entry& entry, Property property) { return entry.property.id < property.id; }

// The counter is shared by all blocks, so two separate writes don't get the same number even in
// different blocks, until it wraps around. Being atomic, it can be used from several threads.
uint32_t PropertyBlock::nextVersion() {
    static std::atomic<uint32_t> last{1};
    return ++last;
}

// Finds or creates the entry and sets its kind; the caller then fills in the value. The reference
// holds only until the next insertion, which may move the entries.
PropertyBlock::Entry& PropertyBlock::set(Property property, Kind kind) {
    version = nextVersion();
    auto at = std::lower_bound(entries.begin(), entries.end(), property, before);
    // Inserting at the lower bound keeps the order that both binary searches need: among ids 2, 5
    // and 9, a new 7 goes before the 9.
    if (at == entries.end() || at->property != property) at = entries.insert(at, Entry{property});
    at->kind = kind;
    return *at;
}

const PropertyBlock::Entry* PropertyBlock::find(Property property) const {
    auto at = std::lower_bound(entries.begin(), entries.end(), property, before);
    return at == entries.end() || at->property != property ? nullptr : &*at;
}

Color PropertyBlock::getColor(Property property) const {
    Vector4 v = getVector(property);
    return {v.x, v.y, v.z, v.w};
}

Texture* PropertyBlock::getTexture(Property property) const {
    const Entry* entry = find(property);
    // The kind must be checked before the cast, because an entry can be given another kind by a
    // later `set`.
    return entry && entry->kind == Kind::Texture ? static_cast<Texture*>(entry->asset.get()) : nullptr;
}

// Reads the values as one run of floats, so `T` must consist of floats without padding. Two
// `Vector4` become 8 numbers; an empty list leaves `into` empty.
template <class T> static void flatten(std::vector<float>& into, const T* values, size_t count) {
    auto* numbers = reinterpret_cast<const float*>(values);
    into.assign(numbers, numbers + count * sizeof(T) / sizeof(float));
}

void PropertyBlock::setMatrix(Property property, const Matrix& value) {
    flatten(set(property, Kind::Matrix).values, &value, 1);
}
void PropertyBlock::setVectors(Property property, const std::vector<Vector4>& values) {
    flatten(set(property, Kind::Vectors).values, values.data(), values.size());
}
void PropertyBlock::setMatrices(Property property, const std::vector<Matrix>& values) {
    flatten(set(property, Kind::Matrices).values, values.data(), values.size());
}

// --- materials

Material::Material() : Material(&Shader::lit()) {}
Material::Material(Shader* shader) : theShader(shader) {}

// Doesn't return null: an unknown shader is logged and replaced by the placeholder. The material
// is named after the requested shader either way.
Keep<Material> Material::of(const std::string& name) {
    Shader* shader = Shader::find(name);
    if (!shader) logError("There is no shader {0}", name);
    auto material = make<Material>(shader ? shader : &Shader::placeholder());
    material->name = name;
    return material;
}

Keep<Material> Material::plain(const Color& color, float metallic, float smoothness) {
    auto material = make<Material>();
    material->setColor("_BaseColor", color);
    material->setFloat("_Metallic", metallic);
    material->setFloat("_Smoothness", smoothness);
    return material;
}

// One shared grey material, so changing it affects everything that uses it. It is made anew when
// `Shader::lit()` returns a different shader than the one it has.
Material& Material::standard() {
    // The holder is allocated and not deleted, so it isn't destroyed while the program exits.
    static auto& grey = *new Keep<Material>;
    if (!grey || grey->shader() != &Shader::lit()) {
        grey = plain({0.8f, 0.8f, 0.8f, 1});
        grey->name = "Default-Material";
    }
    return *grey;
}

Material& Material::sprite() {
    static auto& tinted = *new Keep<Material>;
    // Looked up on each call, so that a material made with the placeholder is replaced once the
    // shader can be found. If the shader can't be found later, the existing material stays.
    Shader* shader = Shader::find("Sprites/Default");
    if (!tinted || (shader && tinted->shader() != shader)) {
        tinted = make<Material>(shader ? shader : &Shader::placeholder());
        tinted->name = "Sprites-Default";
    }
    return *tinted;
}

Keep<Material> Material::copy() const {
    auto made = make<Material>(theShader.get());
    made->copyFrom(*this);
    made->name = name;
    return made;
}

// Takes over everything but the name, which `copy` sets itself.
void Material::copyFrom(const Material& other) {
    theShader = other.theShader;
    values = other.values;
    switches = other.switches, passesOff = other.passesOff;
    queue = other.queue, instancing = other.instancing;
    // Counts up its own version instead of adopting that of `other`, so whoever compares versions
    // notices the change.
    ++version;
}

void Material::setShader(Shader* shader) {
    // Null selects the placeholder, so a material doesn't lose its shader here.
    theShader = shader ? shader : &Shader::placeholder();
    ++version;
}

// The queue implied by the material's settings. Transparency is tested first and therefore wins if
// clipping is on as well; the shader's own queue applies only if neither is set.
int Material::defaultQueue() const {
    static const Property surface("_Surface"), clip("_AlphaClip");
    if (getFloat(surface) > 0.5f) return int(RenderQueue::Transparent);
    if (getFloat(clip) > 0.5f) return int(RenderQueue::AlphaTest);
    return theShader ? theShader->renderQueue : int(RenderQueue::Geometry);
}

bool Material::has(Property property) const {
    return values.has(property) || (theShader && theShader->defaults.has(property));
}

float Material::getFloat(Property property) const { // called for each object in each frame
    auto found = values.find(property);
    // Falls back to the shader's default, then to 0. For an entry with several components, the
    // result is the first one.
    if (!found && theShader) found = theShader->defaults.find(property);
    return found ? found->value.x : 0;
}

Color Material::getColor(Property property) const {
    // The material's own block also answers if there is no shader, and then supplies its result
    // for a missing property.
    return values.has(property) || !theShader ? values.getColor(property) : theShader->defaults.getColor(property);
}
Vector4 Material::getVector(Property property) const {
    return values.has(property) || !theShader ? values.getVector(property) : theShader->defaults.getVector(property);
}
// Null if only the shader's default texture applies.
Texture* Material::getTexture(Property property) const { return values.getTexture(property); }

// For "_BaseMap" this is "_BaseMap_ST", a vector with the scale in x and y and the offset in z and
// w.
static Property tilingOf(Property texture) { return texture.name() + "_ST"; }
static Vector4 tiling(const Material& material, Property texture) {
    auto entry = material.values.find(tilingOf(texture));
    // Only the material's own values count here, not the shader's defaults. Without an entry the
    // texture is neither scaled nor shifted.
    return entry ? entry->value : Vector4(1, 1, 0, 0);
}
Vector2 Material::textureScale(Property texture) const { return Vector2(tiling(*this, texture)); }
Vector2 Material::textureOffset(Property texture) const {
    Vector4 st = tiling(*this, texture);
    return {st.z, st.w};
}

void Material::setTextureScale(Property texture, const Vector2& scale) {
    // Scale and offset share one vector, so the other half is read and written back unchanged. The
    // same holds for the offset below.
    setVector(tilingOf(texture), {scale, textureOffset(texture)});
}
void Material::setTextureOffset(Property texture, const Vector2& offset) {
    setVector(tilingOf(texture), {textureScale(texture), offset});
}

static Property oneOf(const Material& material, const char* usual, const char* other) {
    // The other name is chosen only if it exists and the usual one doesn't. If both or neither
    // exist, the usual one applies.
    return !material.has(usual) && material.has(other) ? other : usual;
}
Property Material::colorProperty() const { return oneOf(*this, "_BaseColor", "_Color"); }
Property Material::textureProperty() const { return oneOf(*this, "_BaseMap", "_MainTex"); }

void Material::setKeyword(const std::string& keyword, bool on) {
    // `insert` and `erase` tell whether the set really changed, so switching on a keyword that is
    // already on keeps the version.
    if (on ? switches.insert(keyword).second : switches.erase(keyword) > 0) ++version;
}

void Material::setKeywords(std::set<std::string> keywords) {
    switches = std::move(keywords);
    ++version;
}

void Material::setPassEnabled(const std::string& pass, bool on) {
    // The set lists the passes that are off, so a pass that was never mentioned counts as on.
    if (on) passesOff.erase(pass);
    else passesOff.insert(pass);
}

// --- files
//
//     {"shader": "Lit", "renderQueue": 3000, "keywords": ["_DETAIL"],
//      "properties": {"_BaseColor": [1, 1, 1, 1], "_Smoothness": 0.4, "_BaseMap": {"asset": "pictures/wood"}}}

static void readProperty(Material& material, const std::string& name, const Json& json, const std::string& file) {
    if (json.is_number()) return material.setFloat(name, json.get<float>());
    if (json.is_array() && json.size() >= 2 && json.size() <= 4) {
        // Missing components come from here: [1, 0.5] becomes (1, 0.5, 0, 1), and a colour with
        // three numbers is opaque.
        Vector4 vector(0, 0, 0, 1);
        for (size_t i = 0; i < json.size(); ++i) vector[int(i)] = json[i].get<float>();
        // A list in the file may be a colour or a plain vector. The kind of the shader's default
        // decides; a name unknown to the shader becomes a vector. The material must therefore have
        // its shader before properties are read.
        auto known = material.shader()->defaults.find(name);
        if (known && known->kind == PropertyBlock::Kind::Color)
            return material.setColor(name, {vector.x, vector.y, vector.z, vector.w});
        return material.setVector(name, vector);
    }
    if (json.is_object() && json.contains("asset")) {
        std::string address = json["asset"].get<std::string>();
        try {
            auto texture = content().load<Texture>(address);
            auto usual = material.shader()->defaults.getTexture(name);
            // The shader's default texture tells which kind of content is expected. The setting is
            // made on the loaded texture itself, not on this material.
            if (usual && usual->isLinear()) texture->setLinear(true); // the texture holds data, not colours
            return material.setTexture(name, texture);
        } catch (const std::exception& error) {
            // A texture that fails to load costs only this property, which gets the placeholder;
            // the rest of the material is still read.
            logError("{0}: the texture for {1} can't be loaded: {2}", file, name, error.what());
            return material.setTexture(name, &Texture::placeholder());
        }
    }
    // Ends up in the handler of the reader below, which gives up the whole material.
    throw Error("{0} wants a number, a list of up to four, or {\"asset\": …}", name);
}

// Reads a material file in two steps: first the shader, then the other keys in whatever order they
// come. An unknown shader is only logged and the remaining keys still apply, whereas an unknown
// key or a value of the wrong type rejects the file.
static AssetReader readsMaterials(classOf<Material>, {".material"}, [](const AssetFile& file) -> Keep<Asset> {
    try {
        Json json = parseJson(file.text(), file.address);
        // A file without "shader" uses "Lit".
        std::string shader = json.value("shader", "Lit");
        auto* found = Shader::find(shader);
        if (!found) logError("{0}, shader: there is no content at shaders/{1}", file.address, shader);
        auto material = make<Material>(found ? found : &Shader::placeholder());
        for (auto& [key, value] : json.items()) {
            if (key == "renderQueue") material->setRenderQueue(value.get<int>());
            else if (key == "keywords") material->setKeywords(value.get<std::set<std::string>>());
            else if (key == "properties")
                for (auto& [name, property] : value.items()) readProperty(*material, name, property, file.address);
            else if (key != "shader") throw Error("a material has no \"{0}\"", key);
        }
        return material;
    } catch (const std::exception& error) {
        logError("The material {0} is damaged: {1}", file.address, reasonOf(error));
        // A fresh material is returned, so nothing of the partly read one remains and the loader
        // still receives an asset.
        return make<Material>(&Shader::placeholder());
    }
});

}

using namespace engine;
static Keep<Material> copied(const Material& original) { return original.copy(); }
// Gives an empty name if there is no shader, instead of following a null pointer.
static std::string shaderName(Material& m) { return m.shader() ? m.shader()->name : ""; }
// Together with the next function, this splits `setKeyword` into two functions without a flag, as
// they are registered below.
static void enableKeyword(Material& m, const std::string& keyword) { m.setKeyword(keyword, true); }
static void disableKeyword(Material& m, const std::string& keyword) { m.setKeyword(keyword, false); }

DESCRIBE(engine::GpuBuffer, engine::Asset) {}
// Matrices and lists of vectors have setters in C++ but aren't registered here.
DESCRIBE(engine::PropertyBlock, engine::Record) {
    method<&Self::setFloat>("SetFloat");
    method<&Self::setInt>("SetInt");
    method<&Self::setColor>("SetColor");
    method<&Self::setVector>("SetVector");
    method<&Self::setTexture>("SetTexture");
    method<&Self::getFloat>("GetFloat");
    method<&Self::getInt>("GetInt");
    method<&Self::getColor>("GetColor");
    method<&Self::getVector>("GetVector");
    method<&Self::getTexture>("GetTexture");
    method<&Self::has>("HasProperty");
    method<&Self::clear>("Clear");
}
DESCRIBE(engine::Material, engine::Asset) {
    constructor<Shader*>();
    method<&Self::of>("Of");
    method<&copied>("CopyOf");
    method<&Self::copy>("Copy");
    method<&Self::copyFrom>("CopyPropertiesFrom");
    method<&Self::id>("Id");
    property<&Self::shader, &Self::setShader>("shader");
    extension<shaderName>("GetShaderName");
    property<&Self::renderQueue, &Self::setRenderQueue>("renderQueue");
    // `setColor` is overloaded: the cast picks the version without a property name, while
    // "SetColor" further down picks the one with it.
    property<Args<>::of(&Self::color), static_cast<void (Self::*)(const Color&)>(&Self::setColor)>("color");
    property<&Self::mainTexture, &Self::setMainTexture>("mainTexture");
    field<&Self::instancing>("enableInstancing");
    method<&Self::has>("HasProperty");
    method<&Self::getFloat>("GetFloat");
    method<&Self::getInt>("GetInt");
    method<&Self::getColor>("GetColor");
    method<&Self::getVector>("GetVector");
    method<&Self::getTexture>("GetTexture");
    method<&Self::setFloat>("SetFloat");
    method<&Self::setInt>("SetInt");
    method<Args<Property, const Color&>::of(&Self::setColor)>("SetColor");
    method<&Self::setVector>("SetVector");
    method<&Self::setTexture>("SetTexture");
    method<&Self::textureScale>("GetTextureScale");
    method<&Self::textureOffset>("GetTextureOffset");
    method<&Self::setTextureScale>("SetTextureScale");
    method<&Self::setTextureOffset>("SetTextureOffset");
    method<&Self::isKeywordOn>("IsKeywordEnabled");
    extension<enableKeyword>("EnableKeyword");
    extension<disableKeyword>("DisableKeyword");
    method<&Self::setPassEnabled>("SetPassEnabled");
}
