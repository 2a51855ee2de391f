#pragma once

#include "engine/graphics/texture.h"
#include "engine/reflect/types.h"

#include <map>
#include <set>

namespace engine {

// The name of a shader's property: as quick to compare as a number. Scripts pass a text or `engine.Material.id(name)`.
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

// Plain bytes for shaders that read more than uniforms hold: a uniform block or a storage block of that name.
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

// Values for a shader by property name: what a material holds, and what a renderer lays over it.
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

    // The default when it is not set.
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
    uint32_t version = 1; // equal ones hold the same, also in copies

private:
    static uint32_t nextVersion();
    Entry& set(Property property, Kind kind);
    std::vector<Entry> entries; // by id
};

// A file of content/shaders: its properties with their defaults, keywords, passes and code. See
// content/shaders/README.md.
class Shader : public Asset {
public:
    struct Pass {
        std::string name = "Forward"; // "Forward", "Shadow", "Depth", or whatever a feature asks for
        PropertyBlock state;          // "_Cull", "_ZWrite", … where the material says nothing
        std::string vertex, fragment;
    };

    static Shader*
    find(const std::string& name); // "Lit" is content/shaders/Lit.shader; none when there is no such file
    static Keep<Shader> parse(std::string_view text, const std::string& name); // throws an Error that names the line
    static Shader& lit();
    static Shader& unlit();
    static Shader& placeholder(); // loud, shown in place of what can't be drawn

    PropertyBlock defaults;
    struct Slot {
        Property property;
        bool isOptional = false; // a texture whose code is only there when a material has it: HAS_BumpMap
        bool isCube = false;
    };
    std::vector<Slot> properties; // in the order of the file
    std::vector<std::string> keywords;
    std::vector<Pass> passes;
    int renderQueue = 2000;
    int levelOfDetail = 0;
    std::string fault;                     // why it can't be drawn with: the placeholder is shown instead
    int pass(std::string_view name) const; // -1 when it has none

    // Values and switches that all shaders see.
    static PropertyBlock& globals();
    static void setGlobalKeyword(const std::string& keyword, bool on);
    static const std::set<std::string>& globalKeywords();
    static uint32_t globalKeywordsVersion();
    static inline int mostLevelOfDetail = 0; // shaders above it are drawn with their fallback; 0: no limit

    mutable std::unique_ptr<GpuSide> gpu;
};

enum class RenderQueue { Background = 1000, Geometry = 2000, AlphaTest = 2450, Transparent = 3000, Overlay = 4000 };

// How a surface looks: a shader with values. Its render state comes from properties too: "_Cull" (0 off, 1 front, 2
// back),
// "_ZWrite", "_ZTest" (4 less-equal, 5 greater, 8 always), "_Surface" (1: transparent), "_SrcBlend", "_DstBlend",
// "_ColorMask", "_Stencil", "_StencilComp", "_StencilOp", "_StencilReadMask", "_StencilWriteMask".
class Material : public Asset {
public:
    Material();
    explicit Material(Shader* shader);
    static Keep<Material> of(const std::string& shader); // by the shader's name; an unknown one shows the placeholder
    static Keep<Material> plain(const Color& color, float metallic = 0, float smoothness = 0.3f);
    static Material& standard(); // lit, light grey
    static Material& sprite();   // of lines and particles: shows its vertices' colours
    Keep<Material> copy() const;
    void copyFrom(const Material& other);

    Shader* shader() const { return theShader; }
    void setShader(Shader* shader); // values stay
    int renderQueue() const { return queue >= 0 ? queue : defaultQueue(); }
    void setRenderQueue(int queue) { this->queue = queue; } // -1: the shader's

    bool has(Property property) const; // its shader has it, or it was set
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
    // Tiling and offset of a texture live in "_BaseMap_ST": x, y scale, z, w offset.
    Vector2 textureScale(Property texture) const;
    Vector2 textureOffset(Property texture) const;
    void setTextureScale(Property texture, const Vector2& scale);
    void setTextureOffset(Property texture, const Vector2& offset);

    // "_BaseColor" and "_BaseMap", or "_Color" and "_MainTex" where the shader has those.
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
    bool instancing = true; // objects with the same mesh may be drawn together

    PropertyBlock values;
    static int id(const std::string& property) { return Property(property).id; }
    mutable std::unique_ptr<GpuSide> gpu;
    uint32_t version = 1; // of shader and keywords

private:
    int defaultQueue() const;
    Property colorProperty() const;
    Property textureProperty() const;
    Keep<Shader> theShader;
    std::set<std::string> switches, passesOff;
    int queue = -1;
};

}
