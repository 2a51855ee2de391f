#pragma once

#include "engine/graphics/texture.h"
#include "engine/reflect/types.h"

#include <map>
#include <set>

namespace engine {

// The name of a shader's property, held as a number for fast comparison. Scripts pass the name, or the number that
// `engine.Material.Id(name)` returns.
class Property {
public:
    Property() = default;
    Property(const char* name) : Property(std::string_view(name)) {}
    Property(const std::string& name) : Property(std::string_view(name)) {}
    Property(std::string_view name);
    static Property byId(int id);
    const std::string& name() const;
    int id = 0;
    bool operator==(const Property&) const = default;
};
template <> struct TypeOf<Property> {
    static Property from(const Value& v);
    static int fits(const Value& v) { return v.kind() == Value::Kind::Text || v.isNumber() ? 1 : 0; }
    static const Type& type();
};

// Raw data for a shader's uniform block or storage block with the name of the property.
class GpuBuffer : public Asset {
public:
    GpuBuffer() = default;
    explicit GpuBuffer(size_t size) : bytes(size) {}
    const Bytes& data() const { return bytes; }
    Bytes& write() { return ++version, bytes; }
    uint32_t version = 1;
    mutable std::unique_ptr<GpuSide> gpu;

private:
    Bytes bytes;
};

// Shader values by property name. A material has a block, and a renderer can override its values with others.
class PropertyBlock {
public:
    enum class Kind : uint8_t { Float, Int, Color, Vector, Matrix, Texture, Floats, Vectors, Matrices, Buffer };
    struct Entry {
        Property property;
        Kind kind = Kind::Float;
        Vector4 value{0};
        Keep<Asset> asset;         // a texture or a buffer
        std::vector<float> values; // matrices and lists
    };

    void setFloat(Property property, float value) { set(property, Kind::Float).value.x = value; }
    void setInt(Property property, int value) { set(property, Kind::Int).value.x = float(value); }
    void setColor(Property property, const Color& c) { set(property, Kind::Color).value = {c.r, c.g, c.b, c.a}; }
    void setVector(Property property, const Vector4& value) { set(property, Kind::Vector).value = value; }
    void setMatrix(Property property, const Matrix& value);
    void setTexture(Property property, Texture* texture) { set(property, Kind::Texture).asset = texture; }
    void setBuffer(Property property, GpuBuffer* buffer) { set(property, Kind::Buffer).asset = buffer; }
    void setFloats(Property property, std::vector<float> values) {
        set(property, Kind::Floats).values = std::move(values);
    }
    void setVectors(Property property, const std::vector<Vector4>& values);
    void setMatrices(Property property, const std::vector<Matrix>& values);

    // The getters return 0 or null if the property isn't set.
    float getFloat(Property property) const { return find(property) ? find(property)->value.x : 0; }
    int getInt(Property property) const { return int(getFloat(property)); }
    Color getColor(Property property) const;
    Vector4 getVector(Property property) const { return find(property) ? find(property)->value : Vector4(0); }
    Texture* getTexture(Property property) const;

    bool has(Property property) const { return find(property); }
    const Entry* find(Property property) const;
    void clear() { entries.clear(), version = nextVersion(); }
    bool empty() const { return entries.empty(); }
    const std::vector<Entry>& all() const { return entries; }
    uint32_t version = 1; // blocks with the same version hold the same values, also copies

private:
    static uint32_t nextVersion();
    Entry& set(Property property, Kind kind);
    std::vector<Entry> entries; // sorted by property id
};

// A shader from content/shaders: its properties with their defaults, keywords, passes and code.
// content/shaders/README.md describes the format.
class Shader : public Asset {
public:
    struct Pass {
        std::string name = "Forward"; // "Forward", "Shadow", "Depth", or a name that a render feature draws
        PropertyBlock state;          // render state: "_Cull", "_ZWrite", …
        std::string vertex, fragment;
    };

    static Shader* find(const std::string& name); // "Lit" is content/shaders/Lit.shader; null if there is no such file
    static Keep<Shader> parse(std::string_view text, const std::string& name); // throws an Error that names the line
    static Shader& lit();
    static Shader& unlit();
    static Shader& placeholder(); // magenta stripes, shown in place of what can't be drawn

    PropertyBlock defaults;
    struct Slot {
        Property property;
        // For a texture that materials may lack: HAS_BumpMap, for example, is defined only if the material has one.
        bool isOptional = false;
        bool isCube = false;
    };
    std::vector<Slot> properties; // in the order of the file
    std::vector<std::string> keywords;
    std::vector<Pass> passes;
    int renderQueue = 2000;
    int levelOfDetail = 0;
    std::string error;                     // why the shader can't be used; the placeholder replaces it
    int pass(std::string_view name) const; // index, or -1

    // Property values and keywords that apply to all shaders.
    static PropertyBlock& globals();
    static void setGlobalKeyword(const std::string& keyword, bool on);
    static const std::set<std::string>& globalKeywords();
    static uint32_t globalKeywordsVersion();
    // Shaders with a higher `levelOfDetail` are replaced by "Unlit"; 0: no limit.
    static inline int mostLevelOfDetail = 0;

    mutable std::unique_ptr<GpuSide> gpu;
};

enum class RenderQueue { Background = 1000, Geometry = 2000, AlphaTest = 2450, Transparent = 3000, Overlay = 4000 };

// The look of a surface: a shader and values for its properties. These properties set the render state: "_Cull" (0 off,
// 1 front, 2 back), "_ZWrite", "_ZTest" (4 less-equal, 5 greater, 8 always), "_Surface" (1: transparent), "_SrcBlend",
// "_DstBlend", "_ColorMask", "_Stencil", "_StencilComp", "_StencilOp", "_StencilReadMask", "_StencilWriteMask".
class Material : public Asset {
public:
    Material();
    explicit Material(Shader* shader);
    // Creates a material with the shader of this name, or the placeholder if there is none.
    static Keep<Material> of(const std::string& shader);
    static Keep<Material> plain(const Color& color, float metallic = 0, float smoothness = 0.3f);
    static Material& standard(); // lit, light grey
    static Material& sprite();   // default of lines and particles; shows their vertex colours
    Keep<Material> copy() const;
    void copyFrom(const Material& other);

    Shader* shader() const { return theShader; }
    void setShader(Shader* shader); // keeps the property values
    int renderQueue() const { return queue >= 0 ? queue : defaultQueue(); }
    void setRenderQueue(int queue) { this->queue = queue; } // -1: the default for surface type and shader

    bool has(Property property) const; // true if the shader has the property, or it was set
    float getFloat(Property property) const;
    int getInt(Property property) const { return int(getFloat(property)); }
    Color getColor(Property property) const;
    Vector4 getVector(Property property) const;
    Texture* getTexture(Property property) const;
    void setFloat(Property property, float value) { values.setFloat(property, value); }
    void setInt(Property property, int value) { values.setInt(property, value); }
    void setColor(Property property, const Color& value) { values.setColor(property, value); }
    void setVector(Property property, const Vector4& value) { values.setVector(property, value); }
    void setMatrix(Property property, const Matrix& value) { values.setMatrix(property, value); }
    void setTexture(Property property, Texture* value) { values.setTexture(property, value); }
    void setBuffer(Property property, GpuBuffer* value) { values.setBuffer(property, value); }
    void setFloats(Property property, std::vector<float> value) { values.setFloats(property, std::move(value)); }
    void setVectors(Property property, const std::vector<Vector4>& value) { values.setVectors(property, value); }
    void setMatrices(Property property, const std::vector<Matrix>& value) { values.setMatrices(property, value); }
    // Scale and offset of a texture are stored in a property with the suffix "_ST", such as "_BaseMap_ST": x, y scale;
    // z, w offset.
    Vector2 textureScale(Property texture) const;
    Vector2 textureOffset(Property texture) const;
    void setTextureScale(Property texture, const Vector2& scale);
    void setTextureOffset(Property texture, const Vector2& offset);

    // Main colour and texture: "_BaseColor" and "_BaseMap", or "_Color" and "_MainTex" if the shader has only those.
    Color color() const { return getColor(colorProperty()); }
    void setColor(const Color& color) { setColor(colorProperty(), color); }
    Texture* mainTexture() const { return getTexture(textureProperty()); }
    void setMainTexture(Texture* texture) { setTexture(textureProperty(), texture); }

    bool isKeywordOn(const std::string& keyword) const { return switches.contains(keyword); }
    void setKeyword(const std::string& keyword, bool on);
    const std::set<std::string>& keywords() const { return switches; }
    void setKeywords(std::set<std::string> keywords);
    bool isPassEnabled(const std::string& pass) const { return !passesOff.contains(pass); }
    void setPassEnabled(const std::string& pass, bool on);
    bool instancing = true; // objects with the same mesh may share a draw call

    PropertyBlock values;
    static int id(const std::string& property) { return Property(property).id; }
    mutable std::unique_ptr<GpuSide> gpu;
    uint32_t version = 1; // changes with the shader and the keywords

private:
    int defaultQueue() const;
    Property colorProperty() const;
    Property textureProperty() const;
    Keep<Shader> theShader;
    std::set<std::string> switches, passesOff;
    int queue = -1;
};

}
