#include "engine/graphics/material.h"

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"
#include "engine/scene/world.h"

#include <deque>
#include <mutex>
#include <unordered_map>

namespace engine {

// --- names

struct PropertyNames {
    std::mutex mutex;
    std::unordered_map<std::string_view, int> numbers;
    std::deque<std::string> names{""};
};
static PropertyNames& propertyNames() {
    static auto& names = *new PropertyNames; // never destroyed, because static shaders may outlive it
    return names;
}

Property::Property(std::string_view name) {
    auto& all = propertyNames();
    std::lock_guard lock(all.mutex);
    auto known = all.numbers.find(name);
    if (known != all.numbers.end()) {
        id = known->second;
        return;
    }
    id = int(all.names.size());
    all.numbers.emplace(all.names.emplace_back(name), id);
}

Property Property::byId(int id) {
    auto& all = propertyNames();
    std::lock_guard lock(all.mutex);
    if (id < 0 || size_t(id) >= all.names.size()) throw Error("no property has the number {0}", id);
    Property property;
    property.id = id;
    return property;
}

const std::string& Property::name() const {
    auto& all = propertyNames();
    std::lock_guard lock(all.mutex);
    return all.names[size_t(id)];
}

Property TypeOf<Property>::from(const Value& v) {
    if (v.kind() == Value::Kind::Text) return Property(v.text());
    if (v.isNumber()) return Property::byId(int(wholeWithin(v, 0, INT32_MAX)));
    wants("the name of a shader's property", v);
}

const Type& TypeOf<Property>::type() {
    static const Type type{Type::Kind::Any,
                           sizeof(Property),
                           &typeid(Property),
                           [](void* at) { return Value(static_cast<Property*>(at)->name()); },
                           [](void* at, const Value& v) { *static_cast<Property*>(at) = from(v); },
                           fits,
                           makeOne<Property>};
    return type;
}

// --- files

// Reads the lines that begin with '@'; all others are GLSL.
class ShaderText {
public:
    ShaderText(std::string_view text, Shader& shader) : text(text), shader(shader) {}

    void read() {
        readLines();
        if (shader.passes.empty()) fail("it has no pass");
    }

private:
    void readLines() {
        for (std::string_view line; nextLine(line);) {
            size_t start = line.find_first_not_of(" \t");
            if (start != line.npos && line[start] == '@') directive(line.substr(start + 1));
            else if (code) (*code += line) += '\n';
            else if (start != line.npos && line.substr(start, 2) != "//")
                fail("there is code before @vertex or @fragment");
        }
    }
    bool nextLine(std::string_view& line) {
        if (at >= text.size()) return false;
        size_t end = std::min(text.find('\n', at), text.size());
        line = text.substr(at, end - at);
        if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
        at = end + 1;
        ++number;
        return true;
    }
    [[noreturn]] void fail(std::string_view why) const { throw Error("{0}, line {1}: {2}", shader.name, number, why); }

    float numberAt(size_t index, float otherwise = 0) const {
        double value = otherwise;
        if (index < words.size() && !parseNumber(words[index], value))
            fail(format("\"{0}\" is not a number", words[index]));
        return float(value);
    }
    void directive(std::string_view line) {
        words.clear();
        for (auto& word : split(line.substr(0, line.find("//")), ' '))
            if (!trimmed(word).empty()) words.push_back(trimmed(word));
        if (words.empty()) fail("a word is missing after '@'");
        const std::string& what = words[0];
        if (what == "property" && words.size() >= 3) property();
        else if (what == "keyword" && words.size() == 2) shader.keywords.push_back(words[1]);
        else if (what == "queue") shader.renderQueue = int(numberAt(1, 2000));
        else if (what == "lod") shader.levelOfDetail = int(numberAt(1));
        else if (what == "pass") beginPass(words.size() > 1 ? words[1] : "Forward");
        else if (what == "state" && words.size() == 3) pass().state.setFloat(words[1], numberAt(2));
        else if (what == "vertex") beginCode(pass().vertex);
        else if (what == "fragment") beginCode(pass().fragment);
        else if (what == "include" && words.size() == 2) include(words[1]);
        else fail(format("@{0} is not understood here", what));
    }
    void property() {
        Property name(words[1]);
        const std::string& kind = words[2];
        shader.properties.push_back({name, false, kind == "cube"});
        if (kind == "float" || kind == "int") {
            shader.defaults.setFloat(name, numberAt(3));
        } else if (kind == "color") {
            shader.defaults.setColor(name, {numberAt(3, 1), numberAt(4, 1), numberAt(5, 1), numberAt(6, 1)});
        } else if (kind == "vector") {
            shader.defaults.setVector(name, {numberAt(3), numberAt(4), numberAt(5), numberAt(6)});
        } else if (kind == "texture" || kind == "cube") {
            shader.properties.back().isOptional = words.back() == "optional";
            std::string plain = words.size() > 3 ? words[3] : "white";
            if (kind == "texture") shader.defaults.setTexture(name, &plainTexture(plain));
        } else {
            fail(format("a property can't be a {0}", kind));
        }
    }
    Texture& plainTexture(const std::string& which) const {
        static auto& plain =
            *new std::map<std::string, Keep<Texture>>{{"white", &Texture::white()},
                                                      {"optional", &Texture::white()},
                                                      {"black", Texture::plain({0, 0, 0, 1}, "black")},
                                                      {"clear", Texture::plain({0, 0, 0, 0}, "clear")},
                                                      {"grey", Texture::plain({0.5f, 0.5f, 0.5f, 1}, "grey")},
                                                      {"normal", Texture::plain({0.5f, 0.5f, 1, 1}, "normal")},
                                                      {"data", Texture::plain({1, 1, 1, 1}, "data")}};
        auto found = plain.find(which);
        if (found == plain.end()) fail(format("there is no plain texture \"{0}\"", which));
        if (which == "normal" || which == "data") found->second->setLinear(true);
        return *found->second;
    }
    Shader::Pass& pass() {
        if (shader.passes.empty()) beginPass("Forward");
        return shader.passes.back();
    }
    void beginPass(const std::string& name) {
        shader.passes.emplace_back().name = name;
        code = nullptr;
    }
    void beginCode(std::string& part) {
        code = &part;
        markLine();
    }
    // Lets the compiler's errors name the line of the file, as "0:12", also after included code, whose lines are
    // "1:12".
    void markLine() { *code += format("#line {0} 0\n", number + 1); }
    void include(const std::string& file) {
        if (!content().has("shaders/" + file)) fail(format("there is no shaders/{0}", file));
        Bytes bytes = content().bytes("shaders/" + file);
        std::string all(bytes.begin(), bytes.end());
        if (code) {
            *code += "#line 1\n" + all + "\n";
            return markLine();
        }
        if (depth == 20) fail(format("shaders/{0} includes itself", file));
        ShaderText included(all, shader);
        included.depth = depth + 1;
        included.readLines();
    }

    std::string_view text;
    Shader& shader;
    std::vector<std::string> words;
    std::string* code = nullptr;
    size_t at = 0;
    int number = 0, depth = 0; // current line; depth of nested includes
};

Keep<Shader> Shader::parse(std::string_view text, const std::string& name) {
    auto shader = make<Shader>();
    shader->name = name;
    ShaderText(text, *shader).read();
    return shader;
}

// An invalid file still returns a shader, for which the placeholder is drawn.
static AssetReader readsShaders(classOf<Shader>, {".shader"}, [](const AssetFile& file) -> Keep<Asset> {
    std::string name = file.address;
    if (name.starts_with("shaders/")) name = name.substr(8);
    if (name.ends_with(".shader")) name.resize(name.size() - 7);
    try {
        return Shader::parse(file.text(), name);
    } catch (const std::exception& error) {
        logError("The shader {0} is damaged: {1}", file.address, error.what());
        auto shader = make<Shader>();
        shader->name = name;
        shader->error = error.what();
        return shader;
    }
});

Shader* Shader::find(const std::string& name) {
    static auto& known = *new std::map<std::string, Keep<Shader>>;
    Keep<Shader>& shader = known[name];
    std::string address = "shaders/" + name;
    if (!shader && !name.empty() && content().has(address)) shader = content().load<Shader>(address);
    return shader;
}

static Shader& findOrPlaceholder(const char* name) {
    Shader* found = Shader::find(name);
    return found ? *found : Shader::placeholder();
}
Shader& Shader::lit() { return findOrPlaceholder("Lit"); }
Shader& Shader::unlit() { return findOrPlaceholder("Unlit"); }
Shader& Shader::placeholder() {
    static auto& shader = *new Keep<Shader>(parse(R"(
@property _BaseColor color 1 1 1 1
@property _BaseMap texture white
@pass Forward
@fragment
void main() { result = vec4(1.0, 0.0, 1.0, 1.0) * (0.3 + 0.7 * step(0.5, fract((gl_FragCoord.x + gl_FragCoord.y) / 16.0))); }
)",
                                                  "placeholder"));
    return *shader;
}

int Shader::pass(std::string_view wanted) const {
    for (size_t i = 0; i < passes.size(); ++i)
        if (passes[i].name == wanted) return int(i);
    return -1;
}

// --- values and keywords for all shaders

static PerWorld<PropertyBlock> globalValues;
struct GlobalSwitches {
    std::set<std::string> on;
    uint32_t version = 0;
};
static PerWorld<GlobalSwitches> globalSwitches;
PropertyBlock& Shader::globals() { return *globalValues; }
void Shader::setGlobalKeyword(const std::string& keyword, bool on) {
    static uint32_t changes = 0; // shared by all worlds, so that no two have the same version
    if (on ? globalSwitches->on.insert(keyword).second : globalSwitches->on.erase(keyword) > 0)
        globalSwitches->version = ++changes;
}
const std::set<std::string>& Shader::globalKeywords() { return globalSwitches->on; }
uint32_t Shader::globalKeywordsVersion() { return globalSwitches->version; }

}

using namespace engine;
static void setGlobalFloat(Property p, float v) { Shader::globals().setFloat(p, v); }
static void setGlobalColor(Property p, const Color& v) { Shader::globals().setColor(p, v); }
static void setGlobalVector(Property p, const Vector4& v) { Shader::globals().setVector(p, v); }
static void setGlobalTexture(Property p, Texture* v) { Shader::globals().setTexture(p, v); }
static Vector4 getGlobalVector(Property p) { return Shader::globals().getVector(p); }
static float getGlobalFloat(Property p) { return Shader::globals().getFloat(p); }
DESCRIBE(engine::Shader, engine::Asset) {
    FIELDS(renderQueue, mostLevelOfDetail);
    method<&Self::find>("Find");
    method<&Self::setGlobalKeyword>("SetGlobalKeyword");
    method<&setGlobalFloat>("SetGlobalFloat");
    method<&setGlobalColor>("SetGlobalColor");
    method<&setGlobalVector>("SetGlobalVector");
    method<&setGlobalTexture>("SetGlobalTexture");
    method<&getGlobalVector>("GetGlobalVector");
    method<&getGlobalFloat>("GetGlobalFloat");
}
