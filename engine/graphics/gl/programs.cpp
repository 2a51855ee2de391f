/*
 * Turns a shader's passes into linked OpenGL programs, one for each combination of keywords,
 * optional textures and per-object colours in use, and works out the render state that goes with
 * them. A draw enters through readyMaterial, which refreshes the data cached on the material. That
 * picks a usable shader, computes the switches and asks for the matching program, which is
 * compiled on first use. Results are cached on the shader and the material and tied to the current
 * context, so a context has to be current during these calls. A shader that fails to compile is
 * marked faulty and replaced by the placeholder, so readyPlaceholder has to succeed first.
 */
#include "engine/graphics/gl/programs.h"

#include "engine/core/log.h"

#include <algorithm>

namespace engine::gl {

// The declarations at the beginning of every shader. `FrameValues`, `LightValues` and `ObjectValues` in painter.h have
// to match them.
static const char* commonText = R"(
precision highp float;
precision highp int;
precision highp sampler2D;
precision highp samplerCube;
precision highp sampler2DShadow;
precision highp usamplerBuffer;

layout(std140, binding = 0) uniform Frame {
    mat4 _ViewProjection, _View, _Projection, _ShadowMatrix;
    vec4 _CameraPosition;     // w: 1 when it is orthographic
    vec4 _CameraForward;
    vec4 _Time;               // game time, frame time, unscaled game time; seconds. The times start again at 0 after 35500 s
    vec4 _ScreenSize;         // xy: pixels; zw: 1 / pixels
    vec4 _SkyColor;           // light from above; w: how strong reflections are
    vec4 _HorizonColor;       // w: 1 if there is a cube map for reflections
    vec4 _GroundColor;
    vec4 _FogColor;
    vec4 _FogRange;           // x: start; y: 1 / length; z: 1 if there is fog
    vec4 _MainLightDirection; // towards the light
    vec4 _MainLightColor;
    vec4 _ShadowRange;        // x: strength; y, z: size of a texel, in the map and in metres; w: 1 for soft edges
    vec4 _CloseShadowRange;   // of the fine map, which contains the small items close to the camera. x: scale from the other map,
                              // 0 if there is no fine one; y: size of a texel in metres
    vec4 _CloseShadowPlace;   // xyz: offset from the other map, after scaling
    vec4 _EyeSide;            // x: -1 left, 1 right; yz: size of the final picture, pixels
    ivec4 _LightCount;        // x: number of lights; y: maximum per pixel
};
struct LightSource {
    vec4 place;     // w: 1 / range²; 0 for a directional light, with xyz towards it
    vec4 color;
    vec4 direction; // in which it shines; w: cosine of half the cone angle
    vec4 cone;      // x: 1 / width of the soft edge, as a difference of cosines
};
layout(std140, binding = 1) uniform Lights { LightSource _Lights[32]; };
// Converts a colour from sRGB to linear light.
vec3 asLight(vec3 seen) { return mix(seen / 12.92, pow((seen + 0.055) / 1.055, vec3(2.4)), step(0.04045, seen)); }
)";

// An object takes four texels of _Objects: three matrix rows, then lights, layers, flags and the
// offset to its colours. With _FirstObject 10 and instance 2 the entry starts at texel 48; an
// offset of 5 puts its colours at 48 + 5 * 4 = 68 and onwards. The cross products transform
// normals correctly under uneven scale without inverting the matrix, and `side` turns them back
// when the matrix mirrors. The resulting normal does not have unit length.
static const char* vertexText = R"(
layout(location = 0) in vec3 vertexPosition;
layout(location = 1) in vec3 vertexNormal;
layout(location = 2) in vec4 vertexTangent;
layout(location = 3) in vec4 vertexTint;
layout(location = 4) in vec2 vertexUv0;
layout(location = 5) in vec2 vertexUv1;
layout(location = 6) in vec2 vertexUv2;
layout(location = 7) in vec2 vertexUv3;
layout(location = 8) in vec2 vertexUv4;
layout(location = 9) in vec2 vertexUv5;
layout(location = 10) in vec2 vertexUv6;
layout(location = 11) in vec2 vertexUv7;
uniform usamplerBuffer _Objects;
uniform int _FirstObject;
out vec3 worldPosition;
// Without `centroid`, a triangle that covers a part of a pixel could be shaded with a normal from beyond its edge, and
// narrow bevels would sparkle.
centroid out vec3 worldNormal;
out vec4 worldTangent;
out vec4 vertexColor;
out vec2 uv;
out vec2 uv1;
flat out uvec4 objectInfo; // lights, rendering layers, flags
#ifdef OWN_COLORS
flat out vec4 objectColors[OWN_COLORS];
vec4 ownColor(int which) {
    int at = (_FirstObject + gl_InstanceID) * 4;
    return uintBitsToFloat(texelFetch(_Objects, at + int(texelFetch(_Objects, at + 3).w) * 4 + which));
}
#endif

mat4 objectMatrix() {
    int at = (_FirstObject + gl_InstanceID) * 4;
    vec4 x = uintBitsToFloat(texelFetch(_Objects, at)), y = uintBitsToFloat(texelFetch(_Objects, at + 1));
    vec4 z = uintBitsToFloat(texelFetch(_Objects, at + 2));
    return mat4(x.x, y.x, z.x, 0.0, x.y, y.y, z.y, 0.0, x.z, y.z, z.z, 0.0, x.w, y.w, z.w, 1.0);
}

// Sets all outputs. Position and directions are in mesh space.
void place(vec3 position, vec3 normal, vec4 tangent) {
    mat4 matrix = objectMatrix();
    objectInfo = texelFetch(_Objects, (_FirstObject + gl_InstanceID) * 4 + 3);
    worldPosition = (matrix * vec4(position, 1.0)).xyz;
    vec3 x = matrix[0].xyz, y = matrix[1].xyz, z = matrix[2].xyz;
    float side = dot(cross(x, y), z) < 0.0 ? -1.0 : 1.0;
    worldNormal = side * (cross(y, z) * normal.x + cross(z, x) * normal.y + cross(x, y) * normal.z);
    worldTangent = vec4(mat3(matrix) * tangent.xyz, tangent.w * side);
    vertexColor = vertexTint;
    uv = vertexUv0;
    uv1 = vertexUv1;
#ifdef OWN_COLORS
    for (int i = 0; i < OWN_COLORS; ++i) objectColors[i] = ownColor(i);
#endif
    gl_Position = _ViewProjection * vec4(worldPosition, 1.0);
}
)";
// Stands in for a pass without vertex code. Passes with their own code can call place() too, with
// a changed position or normal.
static const char* plainVertexText = "void main() { place(vertexPosition, vertexNormal, vertexTangent); }\n";

// The fragment stage has no access to _Objects, so what it needs from the object arrives in flat
// inputs. In inFog, a start of 10 and a length of 40 give _FogRange.y = 0.025, so a surface 30
// away gets (30 - 10) * 0.025 = 0.5, half fog.
static const char* fragmentText = R"(
in vec3 worldPosition;
centroid in vec3 worldNormal;
in vec4 worldTangent;
in vec4 vertexColor;
in vec2 uv;
in vec2 uv1;
flat in uvec4 objectInfo;
#ifdef OWN_COLORS
flat in vec4 objectColors[OWN_COLORS];
#endif
layout(location = 0) out vec4 result;
uniform sampler2DShadow _ShadowMap, _CloseShadowMap;
uniform sampler2D _CameraDepthTexture;
// Adds the fog between the camera and this surface. `covered` is the surface's alpha if `color` is multiplied by it, otherwise 1.
vec3 inFog(vec3 color, float covered) {
    float fog = _FogRange.z * clamp((distance(worldPosition, _CameraPosition.xyz) - _FogRange.x) * _FogRange.y, 0.0, 1.0);
    return mix(color, _FogColor.rgb * covered, fog);
}
)";

// Stands in for a pass without fragment code, which is there for depth or stencil. `result` stays
// unwritten, so what reaches a colour target is undefined unless the pass masks colour out.
static const char* shapeOnlyText = "void main() {}\n";

// --- switches: the shader's keywords, then its optional textures

static bool holds(const PropertyBlock* block, Property property) { return block && block->getTexture(property); }

// Numbers the bits by position: first the keywords, then the optional slots, in the order the
// shader lists them. With keywords A and B and one optional texture, B on and the texture set give
// binary 110, which is 6. `declarations` walks the same lists to decode the bits, so the two loops
// must change together.
static uint64_t switchesFor(const Shader& shader, const Material& material, const PropertyBlock* block,
                            const PropertyBlock* slotBlock) {
    uint64_t switches = 0;
    int bit = 0;
    for (const std::string& keyword : shader.keywords) {
        // A keyword counts when either the material or the global set turns it on, so a material
        // can't switch off a global one.
        if (material.isKeywordOn(keyword) || Shader::globalKeywords().contains(keyword)) switches |= 1ull << (bit & 63);
        ++bit;
    }
    for (const Shader::Slot& slot : shader.properties) {
        if (!slot.isOptional) continue;
        // The shader's default texture doesn't count here: an optional slot is on only if the
        // material or one of the blocks really holds a texture.
        if (holds(&material.values, slot.property) || holds(block, slot.property) || holds(slotBlock, slot.property))
            switches |= 1ull << (bit & 63);
        ++bit;
    }
    return switches;
}

// Not counted from keywords or slots. readyMaterial adds it when a draw brings colours per object,
// and `declarations` turns it into OWN_COLORS.
constexpr uint64_t ownColorsSwitch = 1ull << 63;

// Writes the defines and uniforms that the pass code relies on. Both stages get the same uniforms,
// but colours per object are reached differently in each, which `inVertices` selects.
static std::string declarations(const Shader& shader, uint64_t switches, bool inVertices) {
    std::string text;
    int bit = 0;
    auto& own = sideOf(shader).ownColors;
    bool hasOwn = switches & ownColorsSwitch;
    if (hasOwn) text += format("#define OWN_COLORS {0}\n", own.size());
    for (const std::string& keyword : shader.keywords)
        if (switches >> (bit++ & 63) & 1) text += "#define " + keyword + " 1\n";
    for (const Shader::Slot& slot : shader.properties) {
        const std::string& name = slot.property.name();
        // The bit advances for optional slots only, just as in switchesFor; counting the others
        // would shift all later bits.
        if (slot.isOptional && (switches >> (bit++ & 63) & 1)) text += "#define HAS" + name + " 1\n";
        const PropertyBlock::Entry* entry = shader.defaults.find(slot.property);
        // Tested before the default's kind, so that a cube slot with a texture as its default
        // isn't declared as sampler2D.
        if (slot.isCube) {
            text += "uniform samplerCube " + name + ";\n";
        } else if (entry && entry->kind == PropertyBlock::Kind::Texture) {
            // findUniforms recognises these companions by their suffix, so a new one needs a case
            // there as well.
            text += "uniform sampler2D " + name + ";\nuniform vec4 " + name + "_ST, " + name +
                    "_TexelSize;\nuniform float " + name + "_Bias;\n";
        } else if (auto at = std::find(own.begin(), own.end(), slot.property); hasOwn && at != own.end()) {
            // The macro takes the place of the uniform, so the pass code uses the same name with
            // or without colours per object. The vertex stage reads the buffer; the fragment stage
            // reads the flat input that place() filled. The index is the position in ownColors.
            text += format(inVertices ? "#define {0} ownColor({1})\n" : "#define {0} objectColors[{1}]\n", name,
                           at - own.begin());
        } else if (entry) {
            // Anything that is neither a texture nor a float becomes a vec4. A slot that isn't a
            // cube and has no default gets no uniform at all.
            text += (entry->kind == PropertyBlock::Kind::Float ? "uniform float " : "uniform vec4 ") + name + ";\n";
        }
    }
    return text;
}

static void compile(GLuint program, GLenum stage, const std::string& text, const std::string& name) {
    GLuint shader = glCreateShader(stage);
    // The version has to come before everything else in the source, so it is passed as a separate
    // first part. The null lengths below mean that both parts end with a zero.
    const char* parts[] = {isES() ? "#version 320 es\n" : "#version 430\n", text.c_str()};
    glShaderSource(shader, 2, parts, nullptr);
    glCompileShader(shader);
    GLint works = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &works);
    if (!works) {
        char why[2048] = "";
        glGetShaderInfoLog(shader, sizeof why, nullptr, why);
        glDeleteShader(shader);
        throw Error("the {0} code of the shader {1} does not compile:\n{2}",
                    stage == GL_VERTEX_SHADER ? "vertex" : "fragment", name, why);
    }
    glAttachShader(program, shader);
    // An attached shader is only marked for deletion here; OpenGL frees it once the program lets
    // go of it.
    glDeleteShader(shader);
}

// Shortens `name` only when the suffix matches, so callers can try several suffixes in a row on
// the same string.
static bool takeSuffix(std::string& name, const char* suffix) {
    if (!name.ends_with(suffix)) return false;
    name.resize(name.size() - std::char_traits<char>::length(suffix));
    return true;
}

// Sorts the uniforms of a linked program into those set once here, such as sampler units, and
// those listed in `uniforms` for setting at draw time. Uniforms that the linker removed as unused
// don't show up, so they cost neither a unit nor an entry.
static void findUniforms(Program& made) {
    GLint count = 0;
    // glUniform1i writes to the program in use, so this one must be current. It stays current
    // after the function returns.
    glUseProgram(made.program);
    glGetProgramiv(made.program, GL_ACTIVE_UNIFORMS, &count);
    int units = 0;
    for (GLuint i = 0; i < GLuint(count); ++i) {
        char text[128];
        Uniform uniform;
        glGetActiveUniform(made.program, i, sizeof text, nullptr, &uniform.size, &uniform.type, text);
        uniform.location = glGetUniformLocation(made.program, text);
        if (uniform.location < 0) continue; // in a uniform block
        std::string name = text;
        // OpenGL reports an array under the name of its first element; its length is in
        // uniform.size.
        if (name.ends_with("[0]")) name.resize(name.size() - 3);
        if (name == "_FirstObject") {
            made.firstObject = uniform.location;
            continue;
        }
        // These samplers have the same unit in every program, so their textures can stay bound
        // when the program changes. The check has to come before the general sampler case:
        // _CameraDepthTexture is an ordinary sampler2D and would otherwise take one of the
        // material's units.
        int fixed = name == "_Objects"              ? objectsUnit
                    : name == "_ShadowMap"          ? shadowUnit
                    : name == "_CloseShadowMap"     ? closeShadowUnit
                    : name == "_CameraDepthTexture" ? depthUnit
                                                    : -1;
        if (fixed >= 0) {
            glUniform1i(uniform.location, fixed);
            continue;
        }
        if (uniform.type == GL_SAMPLER_2D || uniform.type == GL_SAMPLER_CUBE) {
            uniform.unit = units++;
            glUniform1i(uniform.location, uniform.unit);
        } else if (takeSuffix(name, "_ST")) {
            uniform.source = Uniform::Source::Tiling;
        } else if (takeSuffix(name, "_TexelSize")) {
            uniform.source = Uniform::Source::TexelSize;
        } else if (takeSuffix(name, "_Bias")) {
            uniform.source = Uniform::Source::MipBias;
        }
        // Tiling is looked up under its full name, while texel size and bias are looked up under
        // the texture they belong to. "_Map_ST" keeps the property "_Map_ST", but "_Map_TexelSize"
        // becomes "_Map" with the source TexelSize.
        uniform.property = uniform.source == Uniform::Source::Tiling ? Property(name + "_ST") : Property(name);
        made.uniforms.push_back(uniform);
    }
    // Material textures use the units from 0 to shadowUnit - 1; one more would land on the shadow
    // map's unit. The error goes through `build` to `variant`, which treats it like a failed
    // compilation.
    if (units > shadowUnit) throw Error("a shader reads {0} textures, the limit is {1}", units, shadowUnit);

    // Uniform blocks get consecutive bindings from here. For storage blocks the number is replaced
    // by the one in the shader, because OpenGL ES has no call to change it after linking.
    GLuint next = firstFreeBinding;
    for (GLenum kind : {GL_UNIFORM_BLOCK, GL_SHADER_STORAGE_BLOCK}) {
        glGetProgramInterfaceiv(made.program, kind, GL_ACTIVE_RESOURCES, &count);
        for (GLuint i = 0; i < GLuint(count); ++i) {
            char name[128];
            glGetProgramResourceName(made.program, kind, i, sizeof name, nullptr, name);
            if (std::string_view(name) == "Frame" || std::string_view(name) == "Lights") continue;
            Block block{Property(name), next++, kind == GL_SHADER_STORAGE_BLOCK};
            if (block.isStorage) { // the binding is set in the shader's code
                const GLenum what = GL_BUFFER_BINDING;
                GLint binding = 0;
                glGetProgramResourceiv(made.program, kind, i, 1, &what, 1, nullptr, &binding);
                block.binding = GLuint(binding);
            } else {
                glUniformBlockBinding(made.program, i, block.binding);
            }
            made.blocks.push_back(block);
        }
    }
}

// Throws if a stage doesn't compile or the program doesn't link, with the driver's message in the
// text. The declarations come before the stage's fixed text because its #ifdef OWN_COLORS needs
// the define, and the pass code comes last so that it can use everything above it.
static std::unique_ptr<Program> build(const Shader& shader, const Shader::Pass& pass, uint64_t switches) {
    auto made = std::make_unique<Program>();
    made->switches = switches;
    made->program = Name(Kind::Program);
    std::string name = shader.name + " (" + pass.name + ")";
    compile(made->program, GL_VERTEX_SHADER,
            commonText + declarations(shader, switches, true) + vertexText +
                (pass.vertex.empty() ? plainVertexText : pass.vertex),
            name);
    compile(made->program, GL_FRAGMENT_SHADER,
            commonText + declarations(shader, switches, false) + fragmentText +
                (pass.fragment.empty() ? shapeOnlyText : pass.fragment),
            name);
    glLinkProgram(made->program);
    GLint works = 0;
    glGetProgramiv(made->program, GL_LINK_STATUS, &works);
    if (!works) {
        char why[2048] = "";
        glGetProgramInfoLog(made->program, sizeof why, nullptr, why);
        throw Error("the shader {0} can't be linked:\n{1}", name, why);
    }
    // Only possible after linking, which assigns the locations and decides which uniforms are
    // active.
    findUniforms(*made);
    return made;
}

// Creates the data on first use and again when the context has changed, as the programs of one
// context can't be relied on in another. Replacing it destroys the old Program objects, so
// pointers to them must not outlive a change of context. It also clears isFaulty, so a shader that
// failed to compile gets another try.
ShaderSide& sideOf(const Shader& shader) {
    auto* side = static_cast<ShaderSide*>(shader.gpu.get());
    if (!side || side->context != context()) {
        shader.gpu = std::make_unique<ShaderSide>();
        side = static_cast<ShaderSide*>(shader.gpu.get());
        side->context = context();
        side->passes.resize(shader.passes.size());
        side->isFaulty = !shader.error.empty() || shader.passes.empty();
        side->cameraPass = side->isFaulty ? 0 : shader.pass("Forward"); // 0: the placeholder's pass
        for (const Shader::Slot& slot : shader.properties) {
            auto usual = shader.defaults.find(slot.property);
            // Four is what fits: an entry of the object buffer has four texels, and each colour
            // fills one. Further colour properties remain ordinary uniforms.
            if (usual && usual->kind == PropertyBlock::Kind::Color && side->ownColors.size() < 4)
                side->ownColors.push_back(slot.property);
        }
    }
    return *side;
}

// Picks the shader that is really drawn with. A limit of 0 or less turns the check for detail off.
// The replacement goes through the same test for faults, so a faulty unlit shader also ends at the
// placeholder.
static const Shader& usable(const Shader* shader) {
    bool isTooFine = shader && Shader::mostLevelOfDetail > 0 && shader->levelOfDetail > Shader::mostLevelOfDetail;
    if (isTooFine) shader = &Shader::unlit();
    return shader && !sideOf(*shader).isFaulty ? *shader : Shader::placeholder();
}

// Here a failure is thrown on rather than logged, since there is no further shader to fall back
// to. Calling it again in the same context does nothing.
void readyPlaceholder() {
    const Shader& shader = Shader::placeholder();
    ShaderSide& side = sideOf(shader);
    if (!side.passes[0].empty()) return;
    try {
        side.passes[0].push_back(build(shader, shader.passes[0], 0)); // the placeholder has no switches
    } catch (const std::exception& error) {
        throw Error("nothing can be drawn: {0}", error.what());
    }
}

// Returns null if the program can't be built. The fault is then recorded for the whole shader, so
// `usable` passes over it from the next lookup on and the same error isn't logged at each draw.
// The returned pointer stays valid while more variants are added, because the list holds owning
// pointers and not the programs themselves.
static Program* variant(const Shader& shader, int pass, uint64_t switches) {
    ShaderSide& side = sideOf(shader);
    auto& variants = side.passes[size_t(pass)];
    for (auto& known : variants)
        if (known->switches == switches) return known.get();
    try {
        return variants.emplace_back(build(shader, shader.passes[size_t(pass)], switches)).get();
    } catch (const std::exception& error) {
        logError("{0}", error.what());
        side.isFaulty = true;
        return nullptr;
    }
}

// --- state

const std::array<Property, 15>& renderStateProperties() {
    // stateOf unpacks this array by position, so the order and the number of names must match its
    // list of variables.
    static const std::array<Property, 15> properties = {
        "_Surface",          "_Cull",         "_ZTest",      "_ZWrite",      "_ColorMask", "_SrcBlend",
        "_DstBlend",         "_BlendOp",      "_Stencil",    "_StencilComp", "_StencilOp", "_StencilReadMask",
        "_StencilWriteMask", "_OffsetFactor", "_OffsetUnits"};
    return properties;
}

// Settings read with `value` come from the material first, then the pass, then the shader's
// defaults; those read with `fixed` let the pass win. The last argument applies only if none of
// them has the property. With _Surface 1 and nothing else set, depthWrite is off and the blend
// factors are 5 and 10, so `blend` is on; with _Surface 0 they are 1 and 0, and it is off.
static RenderState stateOf(const Material& material, const Shader& shader, const Shader::Pass& pass) {
    const auto& [surface, cull, zTest, zWrite, colorMask, srcBlend, dstBlend, blendOp, stencil, stencilComp, stencilOp,
                 stencilReadMask, stencilWriteMask, offsetFactor, offsetUnits] = renderStateProperties();
    auto value = [&](Property property, float otherwise) {
        for (const PropertyBlock* from : {&material.values, &pass.state, &shader.defaults})
            if (auto found = from->find(property)) return found->value.x;
        return otherwise;
    };
    auto fixed = [&](Property property, float otherwise) { // the pass has priority over the material
        auto found = pass.state.find(property);
        return found ? found->value.x : value(property, otherwise);
    };
    RenderState state;
    bool isTransparent = value(surface, 0) > 0.5f;
    state.cull = int(value(cull, 2));
    state.depthTest = int(fixed(zTest, 4));
    state.depthWrite = fixed(zWrite, isTransparent ? 0 : 1) > 0.5f;
    state.colorMask = int(fixed(colorMask, 15));
    state.blendSource = int(fixed(srcBlend, isTransparent ? 5 : 1));
    state.blendTarget = int(fixed(dstBlend, isTransparent ? 10 : 0));
    state.blendOperation = int(fixed(blendOp, 0));
    state.blend = state.blendSource != 1 || state.blendTarget != 0;
    state.stencil = int(value(stencil, 0));
    state.stencilTest = int(value(stencilComp, 8));
    state.stencilPass = int(value(stencilOp, 0));
    state.stencilRead = int(value(stencilReadMask, 255));
    state.stencilWrite = int(value(stencilWriteMask, 255));
    state.offsetFactor = value(offsetFactor, 0);
    state.offsetUnits = value(offsetUnits, 0);
    return state;
}

// Returns the material's cached programs and states, rebuilding them if the shader, the material,
// its values, the global keywords or the context have changed. `number` is given once, when the
// data is created, and survives rebuilds.
static MaterialSide& upToDate(const Material& material) {
    auto* side = static_cast<MaterialSide*>(material.gpu.get());
    if (!side) {
        material.gpu = std::make_unique<MaterialSide>();
        side = static_cast<MaterialSide*>(material.gpu.get());
        static uint64_t last = 0;
        side->number = ++last;
    }
    // Looked up on every call, because a shader that has become faulty must give a different
    // address here and so cause a rebuild with the placeholder.
    const Shader& shader = usable(material.shader());
    uint32_t switches = Shader::globalKeywordsVersion();
    if (side->shader == &shader && side->version == material.version &&
        side->valuesVersion == material.values.version && side->switchesVersion == switches &&
        side->context == context())
        return *side;
    side->shader = &shader, side->version = material.version, side->valuesVersion = material.values.version;
    side->switchesVersion = switches, side->context = context();
    // The blocks are left out because they differ between draws while this result is shared by
    // them; readyMaterial adds their switches.
    uint64_t wanted = switchesFor(shader, material, nullptr, nullptr);
    side->passes.clear();
    // Prepares every pass, not just the one about to be drawn, so the first use of a material can
    // compile several programs. An entry's program is null if it failed.
    for (size_t i = 0; i < shader.passes.size(); ++i)
        side->passes.push_back({variant(shader, int(i), wanted), stateOf(material, shader, shader.passes[i])});
    return *side;
}

// Finds the program and state for one draw. A pass out of range becomes pass 0. The result may
// point into the material's cache or to a slot shared by later calls, so use it before calling
// this again. Painter::prepare asks with hasOwnColors set, which builds that variant before the
// first draw needs it.
const MaterialSide::Pass& readyMaterial(const Material& material, int pass, const PropertyBlock* block,
                                        const PropertyBlock* slotBlock, bool hasOwnColors) {
    MaterialSide& side = upToDate(material);
    if (pass < 0 || size_t(pass) >= side.passes.size()) pass = 0;
    const Shader& shader = *side.shader;
    if (!side.passes[size_t(pass)].program) { // the shader has just failed to compile
        // Forgetting the shader forces a rebuild, in which `usable` now returns the placeholder.
        // The blocks are dropped for this draw. The recursion ends because the placeholder has no
        // switches and finds the program that readyPlaceholder built.
        side.shader = nullptr;
        return readyMaterial(material, pass);
    }
    if (!block && !slotBlock && !hasOwnColors) return side.passes[size_t(pass)];
    // The switch for colours is added only if the shader has colour properties to replace, so
    // OWN_COLORS is never 0.
    uint64_t wanted = switchesFor(shader, material, block, slotBlock) |
                      (hasOwnColors && !sideOf(shader).ownColors.empty() ? ownColorsSwitch : 0);
    if (wanted == side.passes[size_t(pass)].program->switches) return side.passes[size_t(pass)];
    // One slot per thread: the next call that needs a different variant overwrites it. The state
    // is copied from the material's pass, so blocks can change the program but not the render
    // state.
    static thread_local MaterialSide::Pass other;
    other.state = side.passes[size_t(pass)].state;
    other.program = variant(shader, pass, wanted);
    // If the special variant fails, this draw still uses the material's own program; later lookups
    // get the placeholder, since the shader is now marked faulty.
    return other.program ? other : side.passes[size_t(pass)];
}

// Can compile programs, because the number is created together with the rest of the material's
// data.
uint64_t numberOf(const Material& material) {
    MaterialSide& side = upToDate(material);
    return side.number;
}

}
