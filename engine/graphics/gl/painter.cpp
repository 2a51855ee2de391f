/*
 * Turns draw calls into OpenGL commands for the screen, other render textures and the window. A
 * call passes through `draw`, which readies mesh and material, sets uniforms in `use`, changes
 * fixed state in `apply`, uploads the view in `uploadFrame` and then draws instances whose
 * matrices lie in an `ObjectBuffer`. The painter remembers what it last set and skips what hasn't
 * changed. Code that changes OpenGL state behind its back must therefore reset that memory, with
 * `forgetState` or by setting `program` to null once textures were rebound. `begin` has to run
 * before anything is drawn.
 */
#include "engine/graphics/gl/painter.h"

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/graphics/gl/scene_renderer.h"

#include <algorithm>

namespace engine::gl {

ObjectValues ObjectValues::of(const Matrix& m) {
    ObjectValues values;
    // The matrix is stored by columns, the shader's values by rows. A move by 5 along x sits in
    // m[3][0] and ends up as the last number of row 0. The fourth row is left out, as it is 0, 0,
    // 0, 1 for any placement in space.
    for (int row = 0; row < 3; ++row) values.rows[row] = {m[0][row], m[1][row], m[2][row], m[3][row]};
    return values;
}

// Appends the objects and returns the index of the first, which the draw call passes on as
// `firstObject`. With `next` at 10, adding 3 returns 10 and leaves `next` at 13. The objects of
// one call always lie together, so more than `capacity` can't be split and throw.
int ObjectBuffer::add(const ObjectValues* objects, size_t count) {
    if (count > capacity) throw Error("{0} objects can't be drawn at once, the limit is {1}", count, capacity);
    // Must be asked before `made` creates the buffer. It is also true after a change of context,
    // when the old name reads as 0.
    bool isNew = !buffer;
    glBindBuffer(GL_TEXTURE_BUFFER, buffer.made());
    if (isNew || !isCurrent || next + count > capacity) { // new memory, because the GPU may still read the old one
        glBufferData(GL_TEXTURE_BUFFER, GLsizeiptr(capacity * sizeof(ObjectValues)), nullptr, GL_STREAM_DRAW);
        next = 0, isCurrent = true;
    }
    if (isNew) {
        // The texture refers to the buffer object and not to its memory, so this link survives
        // each later glBufferData and is made only once.
        glActiveTexture(GL_TEXTURE0);
        glBindTexture(GL_TEXTURE_BUFFER, lookup.made());
        glTexBuffer(GL_TEXTURE_BUFFER, GL_RGBA32UI, buffer);
    }
    if (count) {
        // Mapping without synchronisation is possible because `next` only moves forward within one
        // piece of memory: the range written here hasn't been given to an earlier draw call.
        void* to = glMapBufferRange(GL_TEXTURE_BUFFER, GLintptr(next * sizeof(ObjectValues)),
                                    GLsizeiptr(count * sizeof(ObjectValues)),
                                    GL_MAP_WRITE_BIT | GL_MAP_INVALIDATE_RANGE_BIT | GL_MAP_UNSYNCHRONIZED_BIT);
        if (to) std::memcpy(to, objects, count * sizeof(ObjectValues));
        glUnmapBuffer(GL_TEXTURE_BUFFER);
    }
    return int(std::exchange(next, next + count));
}

Painter& Painter::get() {
    // Never destroyed: at exit, its destructor might need static objects that are gone.
    static auto& painter = *new Painter;
    return painter;
}

void Painter::begin(RenderTexture* own) {
    screen = own;
    // Together with `forgetState`, this drops all that was remembered, since the context may be a
    // different one now.
    currentTarget = nullptr;
    forgetState();
    // A mesh that has no array for one of these attributes reads the constant instead. They are
    // part of the context's state, so they are set at each `begin`.
    glVertexAttrib4f(1, 0, 1, 0, 0);
    glVertexAttrib4f(2, 1, 0, 0, 1);
    glVertexAttrib4f(3, 1, 1, 1, 1);
    for (GLuint uv = 4; uv < 12; ++uv) glVertexAttrib4f(uv, 0, 0, 0, 1);
    // Made once and kept through later calls. The copy shader passes each depth test, writes no
    // depth and culls nothing, so a rectangle covers its pixels whatever was drawn before and
    // whichever way it winds.
    if (!quad) {
        quad = Mesh::quad();
        quad->name = "picture";
        copyMaterial = make<Material>(Shader::parse(R"(
@property _MainTex texture white
@pass Copy
@state _ZTest 8
@state _ZWrite 0
@state _Cull 0
@fragment
void main() { result = texture(_MainTex, uv); }
)",
                                                    "Copy")
                                          .get());
    }
    Drawing::use(this);
}

void Painter::end() {
    screen = nullptr;
    pool.clear();
    Drawing::use(nullptr);
}

void Painter::forgetState() {
    // Each of these makes a later comparison fail, so that the next draw call sets program,
    // uniforms, state, frame values and object texture anew.
    isStateKnown = false, isFrameOld = true, program = nullptr, material = nullptr, objectsBound = 0;
    useArrays(0);
    convertToSrgb(true);
}

// --- values that all shaders see

void Painter::uploadFrame() {
    // `setView` and `setViewport` only mark the values as old, so several changes before a draw
    // call cost a single upload.
    if (!isFrameOld) return;
    isFrameOld = false;
    glBindBuffer(GL_UNIFORM_BUFFER, frameBuffer.made());
    glBufferData(GL_UNIFORM_BUFFER, sizeof frame, &frame, GL_STREAM_DRAW);
    glBindBufferBase(GL_UNIFORM_BUFFER, frameBinding, frameBuffer);
    // Shaders may read the lights before anybody has set some. An empty list gives the binding a
    // buffer of full size.
    if (!lightBuffer) setLights({});
    glBindBufferBase(GL_UNIFORM_BUFFER, lightsBinding, lightBuffer);
}

void Painter::setLights(const std::vector<LightValues>& lights) {
    constexpr size_t capacity = 32;
    LightValues values[capacity];
    // Lights beyond the capacity are dropped: of 40, the first 32 are used. The whole array is
    // uploaded even for fewer, so the buffer's size stays the same.
    std::copy_n(lights.begin(), std::min(lights.size(), capacity), values);
    glBindBuffer(GL_UNIFORM_BUFFER, lightBuffer.made());
    glBufferData(GL_UNIFORM_BUFFER, sizeof values, values, GL_STREAM_DRAW);
}

void Painter::bindFixed(int unit, GLuint texture) {
    glActiveTexture(GL_TEXTURE0 + GLenum(unit));
    glBindTexture(GL_TEXTURE_2D, texture);
}

void Painter::setView(const Matrix& newView, const Matrix& newProjection) {
    Drawing::setView(newView, newProjection);
    // The product applies the view first and then the projection. It is computed here once instead
    // of for each vertex.
    frame.view = newView, frame.projection = newProjection, frame.viewProjection = newProjection * newView;
    isFrameOld = true;
}

// --- materials

static const PropertyBlock::Entry* find(Property property, const DrawCall& call) {
    // The first place that has the property wins: the block for this material slot, the block for
    // the whole object, the material, the global values and at last the shader's defaults. The
    // result is null if none has it.
    for (const PropertyBlock* from :
         {call.slotBlock, call.block, static_cast<const PropertyBlock*>(&call.material->values)})
        if (from)
            if (auto found = from->find(property)) return found;
    if (auto found = Shader::globals().find(property)) return found;
    return call.material->shader() ? call.material->shader()->defaults.find(property) : nullptr;
}

bool holdSame(const PropertyBlock::Entry& a, const PropertyBlock::Entry& b) {
    return a.property == b.property && a.kind == b.kind && a.value == b.value && a.asset == b.asset &&
           a.values == b.values;
}

// Tells whether two calls would set the same program, state and values, whatever their meshes and
// objects. Only properties that the program reads are compared, so materials that differ in an
// unused one still look the same.
bool looksSame(const DrawCall& a, const DrawCall& b) {
    if (a.material->shader() != b.material->shader() || a.pass != b.pass) return false;
    // Held as copies, so that preparing the second material can't alter the result for the first.
    MaterialSide::Pass x = readyMaterial(*a.material, a.pass, a.block, a.slotBlock),
                       y = readyMaterial(*b.material, b.pass, b.block, b.slotBlock);
    auto isSame = [&](Property property) {
        auto one = find(property, a), other = find(property, b);
        // The same entry, or none on both sides, is equal without a look at its contents. If only
        // one side has an entry, they differ.
        return one == other || (one && other && holdSame(*one, *other));
    };
    return x.program == y.program && x.state == y.state &&
           std::ranges::all_of(x.program->uniforms, isSame, &Uniform::property) &&
           std::ranges::all_of(x.program->blocks, isSame, &Block::property);
}

// Compiles the basic variant of each shader. Variants with keywords or optional textures follow when a room with such a
// material is entered.
void Painter::prepareShaders() {
    prepare(*copyMaterial);
    // The material's name is the path without folder and ending: "shaders/Window.shader" has 21
    // characters, and taking off 8 and 7 leaves the 6 of "Window".
    static constexpr std::string_view folder = "shaders/", ending = ".shader";
    for (const std::string& file : content().list("shaders"))
        if (file.ends_with(ending))
            prepare(*Material::of(file.substr(folder.size(), file.size() - folder.size() - ending.size())));
}

void Painter::setTexture(const Uniform& uniform, const Texture* texture) {
    // The unit must be chosen first, because the calls below bind to whichever is active.
    glActiveTexture(GL_TEXTURE0 + GLenum(uniform.unit));
    bool wantsCube = uniform.type == GL_SAMPLER_CUBE;
    // A sampler can't read a texture of the other kind. Flat samplers get white instead, which
    // leaves a colour multiplied by it unchanged; cube samplers get no texture.
    if (!texture || !texture->isAlive() || (texture->kind() == Texture::Kind::Cube) != wantsCube) {
        if (wantsCube) return void(glBindTexture(GL_TEXTURE_CUBE_MAP, 0));
        texture = &Texture::white();
    }
    if (texture == currentTarget.get()) texture = &Texture::white(); // a target can't be read while it is drawn into
    readyTexture(*texture);
}

void Painter::setUniform(const Uniform& uniform, const DrawCall& call) {
    // Without an entry the value is zero, except for tiling, which becomes 1, 1, 0, 0 so that
    // texture coordinates stay as they are. Samplers take the texture itself; the mip bias and
    // texel size are derived from it.
    const PropertyBlock::Entry* entry = find(uniform.property, call);
    Vector4 value = entry ? entry->value : Vector4(0);
    const Texture* texture = entry && entry->kind == PropertyBlock::Kind::Texture
                                 ? static_cast<const Texture*>(entry->asset.get())
                                 : nullptr;
    if (uniform.unit >= 0) return setTexture(uniform, texture);
    if (uniform.source == Uniform::Source::MipBias) value.x = texture ? texture->mipBias : 0;
    if (uniform.source == Uniform::Source::Tiling && !entry) value = {1, 1, 0, 0};
    if (uniform.source == Uniform::Source::TexelSize) {
        Vector2 size = texture ? Vector2(texture->width(), texture->height()) : Vector2(1);
        // A texture of 256 x 128 gives 1/256, 1/128, 256, 128. Without a texture all four are 1,
        // so nothing divides by zero.
        value = {1 / size.x, 1 / size.y, size.x, size.y};
    }
    // Colours are kept in sRGB, but shaders calculate with linear light. Alpha is no light and
    // stays as it is.
    if (entry && entry->kind == PropertyBlock::Kind::Color && uniform.source == Uniform::Source::Value) {
        Color linear = toLinear({value.x, value.y, value.z, value.w});
        value = {linear.r, linear.g, linear.b, value.w};
    }
    bool isList = entry && !entry->values.empty();
    const float* numbers = isList ? entry->values.data() : &value.x;
    GLsizei given = isList ? GLsizei(entry->values.size()) : 4;
    // Neither more elements than the shader declares nor more than the list holds: 10 numbers for
    // a vec4[4] fill min(4, 10 / 4) = 2 elements. A single value always has four numbers, so
    // smaller types pass a count of 1 instead, or the spare numbers would spill into further array
    // elements.
    auto count = [&](int parts) { return std::min(uniform.size, given / parts); };
    switch (uniform.type) {
    case GL_FLOAT: glUniform1fv(uniform.location, isList ? count(1) : 1, numbers); break;
    case GL_FLOAT_VEC2: glUniform2fv(uniform.location, isList ? count(2) : 1, numbers); break;
    case GL_FLOAT_VEC3: glUniform3fv(uniform.location, isList ? count(3) : 1, numbers); break;
    case GL_FLOAT_VEC4: glUniform4fv(uniform.location, count(4), numbers); break;
    case GL_FLOAT_MAT4:
        // A matrix needs 16 numbers, which only a list can provide; reading them from the single
        // `value` would run past its end.
        if (isList) glUniformMatrix4fv(uniform.location, count(16), GL_FALSE, numbers);
        break;
    case GL_INT:
    case GL_BOOL: glUniform1i(uniform.location, GLint(value.x)); break;
    default: break;
    }
}

void Painter::use(const Program& wanted, const DrawCall& call) {
    // Blocks have no version to compare, so a call with one always sets the uniforms. The call
    // after it must do so, too, even without a block, because the block's values are still in the
    // program.
    bool hasBlock = call.block || call.slotBlock;
    uint32_t values = call.material->values.version, globals = Shader::globals().version;
    if (program == &wanted && material == call.material && valuesVersion == values && globalsVersion == globals &&
        !hasBlock && !hadBlock)
        return;
    if (program != &wanted) glUseProgram(wanted.program);
    program = &wanted, material = call.material, valuesVersion = values, globalsVersion = globals, hadBlock = hasBlock;
    for (const Uniform& uniform : wanted.uniforms) setUniform(uniform, call);
    for (const Block& block : wanted.blocks) {
        auto entry = find(block.property, call);
        if (!entry || entry->kind != PropertyBlock::Kind::Buffer || !entry->asset) continue;
        GLuint buffer = readyBuffer(static_cast<const GpuBuffer&>(*entry->asset));
        glBindBufferBase(block.isStorage ? GL_SHADER_STORAGE_BUFFER : GL_UNIFORM_BUFFER, block.binding, buffer);
    }
}

// --- state

static GLenum comparison(int test) {
    // The index is the number in a shader's state, such as `_ZTest 8`: 4 passes at equal or
    // smaller depth, 8 always passes. Numbers out of range are clamped to the nearest end.
    static constexpr GLenum tests[] = {GL_ALWAYS,  GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                       GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
    return tests[std::clamp(test, 0, 8)];
}

static GLenum factor(int blend) {
    // Indexed like the tests above. The pair 5 and 10, for example, is ordinary transparency:
    // source alpha and one minus source alpha.
    static constexpr GLenum factors[] = {GL_ZERO,
                                         GL_ONE,
                                         GL_DST_COLOR,
                                         GL_SRC_COLOR,
                                         GL_ONE_MINUS_DST_COLOR,
                                         GL_SRC_ALPHA,
                                         GL_ONE_MINUS_SRC_COLOR,
                                         GL_DST_ALPHA,
                                         GL_ONE_MINUS_DST_ALPHA,
                                         GL_SRC_ALPHA_SATURATE,
                                         GL_ONE_MINUS_SRC_ALPHA};
    return factors[std::clamp(blend, 0, 10)];
}

static GLenum stencilChange(int operation) {
    static constexpr GLenum changes[] = {GL_KEEP, GL_ZERO,   GL_REPLACE,   GL_INCR,
                                         GL_DECR, GL_INVERT, GL_INCR_WRAP, GL_DECR_WRAP};
    return changes[std::clamp(operation, 0, 7)];
}
static void turn(GLenum what, bool on) { on ? glEnable(what) : glDisable(what); }

void Painter::apply(const RenderState& wanted, bool mirrored) {
    // Front faces wind clockwise. A mirroring matrix reverses the winding on the screen, so the
    // meaning of "front" is reversed with it; otherwise culling would remove the wrong side.
    if (!isStateKnown || isMirrored != mirrored) glFrontFace(mirrored ? GL_CCW : GL_CW);
    isMirrored = mirrored;
    if (isStateKnown && state == wanted) return;
    bool all = !isStateKnown;
    if (all || state.cull != wanted.cull) {
        turn(GL_CULL_FACE, wanted.cull != 0);
        glCullFace(wanted.cull == 1 ? GL_FRONT : GL_BACK);
    }
    if (all || state.depthTest != wanted.depthTest || state.depthWrite != wanted.depthWrite) {
        // OpenGL writes depth only while the depth test is enabled. A material that always passes
        // but writes depth therefore needs it on, with GL_ALWAYS as its function.
        turn(GL_DEPTH_TEST, wanted.depthTest != 8 || wanted.depthWrite);
        glDepthFunc(comparison(wanted.depthTest));
        glDepthMask(wanted.depthWrite);
    }
    // Red is the highest of four bits and alpha the lowest: 15 writes everything, 14 all but
    // alpha.
    if (all || state.colorMask != wanted.colorMask)
        glColorMask(wanted.colorMask >> 3 & 1, wanted.colorMask >> 2 & 1, wanted.colorMask >> 1 & 1,
                    wanted.colorMask & 1);
    if (all || state.blend != wanted.blend || state.blendSource != wanted.blendSource ||
        state.blendTarget != wanted.blendTarget || state.blendOperation != wanted.blendOperation) {
        turn(GL_BLEND, wanted.blend);
        // Alpha always accumulates the coverage, regardless of how the colours are blended.
        glBlendFuncSeparate(factor(wanted.blendSource), factor(wanted.blendTarget), GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        static constexpr GLenum operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN,
                                                GL_MAX};
        glBlendEquation(operations[std::clamp(wanted.blendOperation, 0, 4)]);
    }
    bool usesStencil = wanted.stencilTest != 8 || wanted.stencilPass != 0;
    turn(GL_STENCIL_TEST, usesStencil);
    if (usesStencil) {
        glStencilFunc(comparison(wanted.stencilTest), wanted.stencil, GLuint(wanted.stencilRead));
        glStencilOp(stencilChange(wanted.stencilFail), stencilChange(wanted.stencilDepthFail),
                    stencilChange(wanted.stencilPass));
        glStencilMask(GLuint(wanted.stencilWrite));
    }
    turn(GL_POLYGON_OFFSET_FILL, wanted.offsetFactor != 0 || wanted.offsetUnits != 0);
    glPolygonOffset(wanted.offsetFactor, wanted.offsetUnits);
    state = wanted;
    isStateKnown = true;
}

// --- drawing

void Painter::draw(const DrawCall& wanted, const ObjectBuffer& from) {
    // A copy, because the mesh and submesh may be replaced below.
    DrawCall call = wanted;
    const MeshSide* side = readyMesh(*call.mesh);
    // A mesh that can't be drawn yet is represented by the placeholder, which is drawn with the
    // same material and matrices. Its submesh is set to 0, as the wanted number may not exist
    // there.
    if (!side) {
        call.mesh = &Mesh::placeholder(), call.submesh = 0;
        side = readyMesh(*call.mesh);
    }
    const Submesh& part = call.mesh->submesh(call.submesh);
    if (!part.indexCount) return;
    const MaterialSide::Pass& pass =
        readyMaterial(*call.material, call.pass, call.block, call.slotBlock, call.hasOwnColors);
    use(*pass.program, call);
    apply(pass.state, call.isMirrored);
    uploadFrame();
    // Each `ObjectBuffer` has its own texture, so this changes only when calls switch between
    // buffers.
    if (objectsBound != from.texture()) {
        glActiveTexture(GL_TEXTURE0 + objectsUnit);
        glBindTexture(GL_TEXTURE_BUFFER, objectsBound = from.texture());
    }
    useArrays(side->arrays);
    // glDrawElementsInstanced counts instances from 0, so the shader learns from this uniform
    // where its objects begin. The location is negative in a program that doesn't use it.
    if (pass.program->firstObject >= 0) glUniform1i(pass.program->firstObject, call.firstObject);
    static constexpr GLenum shapes[] = {GL_TRIANGLES, GL_LINES, GL_POINTS};
    // OpenGL wants the start in bytes: index 300 lies at 600 with 16-bit indices and at 1200 with
    // 32-bit ones.
    size_t indexSize = side->indexType == GL_UNSIGNED_INT ? 4 : 2;
    glDrawElementsInstanced(shapes[int(part.topology)], GLsizei(part.indexCount), side->indexType,
                            reinterpret_cast<const void*>(part.firstIndex * indexSize), call.objects);
    ++counts.calls;
    counts.triangles += int(part.indexCount / 3) * call.objects;
    counts.objects += call.objects;
}

void Painter::drawMesh(Mesh& mesh, const Matrix& matrix, Material& look, int submesh, int pass,
                       const PropertyBlock* block) {
    ObjectValues object = ObjectValues::of(matrix);
    int first = ownObjects.add(&object, 1);
    // A negative determinant means that the matrix mirrors, as a scale of -1 along one axis does.
    bool mirrored = glm::determinant(glm::mat3(matrix)) < 0;
    // A negative `submesh` draws all of them. With three submeshes, -1 draws 0 to 2, 1 draws just
    // that one, and 5 draws nothing, because the loop starts behind its end. All share the one
    // object added above.
    int last = submesh < 0 ? mesh.submeshCount() - 1 : std::min(submesh, mesh.submeshCount() - 1);
    for (int i = std::max(submesh, 0); i <= last; ++i)
        draw({&mesh, &look, i, pass, block, nullptr, first, 1, mirrored}, ownObjects);
}

void Painter::drawRect(const Rect& place, Texture* texture, Material* look, int pass, const Rect& source) {
    bool isDownwards = projection[1][1] < 0; // y points down: flip the texture, so that it stays upright
    float bottom = source.y, top = source.y + source.height;
    if (isDownwards) std::swap(bottom, top);
    const Vector2 corners[] = {
        {source.x, bottom}, {source.x + source.width, bottom}, {source.x, top}, {source.x + source.width, top}};
    // The quad is shared by all rectangles. Its coordinates are written only if they differ, so
    // drawing the same part again leaves the mesh untouched.
    if (!std::equal(quad->uv[0].begin(), quad->uv[0].end(), corners))
        std::copy_n(corners, 4, quad->uv[0].write().begin());
    // The quad is centred on the origin with sides of 1, so it is moved to the rectangle's centre
    // and scaled to its size: {-1, -1, 2, 2} stays at 0, 0 and doubles.
    Matrix matrix = placement({place.x + place.width / 2, place.y + place.height / 2, 0}, noRotation,
                              {place.width, place.height, 1});
    static const Property picture("_MainTex");
    pictureBlock.setTexture(picture, texture);
    Material& used = look ? *look : *copyMaterial;
    ObjectValues object = ObjectValues::of(matrix);
    // If y points down, the winding is reversed.
    draw({quad, &used, 0, pass, texture ? &pictureBlock : nullptr, nullptr, ownObjects.add(&object, 1), 1, isDownwards},
         ownObjects);
    // Lets go of the picture, so that the block doesn't refer to it after the call.
    pictureBlock.setTexture(picture, nullptr);
}

// With both matrices at identity, the rectangle from -1 to 1 covers the whole target. Target and
// view are restored, but `setTarget` also resets the viewport to the full size of the former
// target, so a caller with a smaller one must set it again.
void Painter::blit(Texture* from, RenderTexture* to, Material* look, int pass) {
    RenderTexture* former = target();
    pushView();
    setTarget(to);
    setView(Matrix(1), Matrix(1));
    drawRect({-1, -1, 2, 2}, from, look, pass, {0, 0, 1, 1});
    popView();
    setTarget(former);
}

void Painter::setTarget(RenderTexture* to) {
    currentTarget = Ref<RenderTexture>(to ? to : screen);
    // Only without a screen does null mean the window. Its size isn't known here, so the caller
    // has to set the viewport.
    if (!currentTarget) {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        return;
    }
    glBindFramebuffer(GL_FRAMEBUFFER, framebufferOf(*currentTarget));
    setViewport({0, 0, float(currentTarget->width()), float(currentTarget->height())});
    program = nullptr; // sets all textures again, because the former target may be among them
}

void Painter::setViewport(const Rect& pixels) {
    glViewport(GLint(pixels.x), GLint(pixels.y), GLsizei(pixels.width), GLsizei(pixels.height));
    // Shaders get the size and its reciprocal. The lower limit of 1 avoids a division by zero for
    // an empty viewport.
    frame.screenSize = {pixels.width, pixels.height, 1 / std::max(pixels.width, 1.0f),
                        1 / std::max(pixels.height, 1.0f)};
    isFrameOld = true;
}

void Painter::clear(bool color, bool depth, const Color& with) {
    // glClear obeys the masks for colour and depth, so a material that had switched them off would
    // keep the target from being cleared. Going through `apply` keeps the remembered state right.
    apply({.depthTest = 4, .colorMask = 15, .depthWrite = true}, false);
    // The target converts what is written to sRGB, the clear colour included, so it is made linear
    // first. A linear target stores the colour as given.
    Color linear = currentTarget && !currentTarget->isLinear() ? toLinear(with) : with;
    glClearColor(linear.r, linear.g, linear.b, with.a);
    // The stencil's mask limits glClear, too, and `apply` leaves it alone when the stencil isn't
    // used.
    glStencilMask(255);
    glClear((color ? GL_COLOR_BUFFER_BIT : 0u) | (depth ? GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : 0u));
}

// --- pixels

bool Painter::copy(Texture& from, Texture& to) {
    // Sizes must match, as nothing is scaled. Into a render texture the picture is drawn, which
    // converts between formats. From a render texture into a flat one it is copied on the GPU if
    // both are stored alike, and otherwise read back and converted.
    if (from.width() != to.width() || from.height() != to.height()) return false;
    if (from.kind() == Texture::Kind::Flat && to.kind() == Texture::Kind::Flat) return Drawing::copy(from, to);
    if (to.kind() == Texture::Kind::Target) {
        blit(&from, static_cast<RenderTexture*>(&to), nullptr, 0);
        return true;
    }
    PixelLayout a = layoutOf(from.format(), from.isLinear()), b = layoutOf(to.format(), to.isLinear());
    if (a.stored != b.stored) return read(static_cast<RenderTexture*>(&from), to);
    glActiveTexture(GL_TEXTURE0);
    GLuint source = readyTexture(from), copy = readyTexture(to);
    // Copies the stored bits of the largest level without conversion, hence the comparison above.
    // Smaller levels are then made from the new contents.
    glCopyImageSubData(source, GL_TEXTURE_2D, 0, 0, 0, 0, copy, GL_TEXTURE_2D, 0, 0, 0, 0, from.width(), from.height(),
                       1);
    if (to.mipCount() > 1) glBindTexture(GL_TEXTURE_2D, copy), glGenerateMipmap(GL_TEXTURE_2D);
    // Unit 0 was bound to other textures, so the next draw call has to set its own again.
    program = nullptr;
    return true;
}

bool Painter::read(RenderTexture* from, Texture& into) {
    if (!from) from = screen;
    // Fails if there is neither a source nor a screen, or if the result isn't a flat texture. A
    // result of another size is resized instead.
    if (!from || into.kind() != Texture::Kind::Flat) return false;
    if (into.width() != from->width() || into.height() != from->height()) into.resize(from->width(), from->height());
    TargetSide& side = readyTarget(*from);
    resolve(side);
    GLint former = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &former);
    // glReadPixels can't read a multisampled framebuffer, so `resolve` has merged the samples into
    // a second one, which is read in that case.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, side.samples > 1 ? side.resolved : side.framebuffer);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    bool isFloat = from->format() == PixelFormat::RGBAFloat || from->format() == PixelFormat::RGBAHalf;
    // Bytes go straight into an RGBA8 texture. Float targets are read as floats to keep values
    // above 1, and other formats take a detour over a temporary RGBA8 texture; in both cases
    // `setPixels` converts to the format of `into`.
    if (!isFloat && into.format() == PixelFormat::RGBA8) {
        glReadPixels(0, 0, from->width(), from->height(), GL_RGBA, GL_UNSIGNED_BYTE, into.writeData().data());
    } else if (isFloat) {
        std::vector<Color> pixels(size_t(from->width()) * size_t(from->height()));
        glReadPixels(0, 0, from->width(), from->height(), GL_RGBA, GL_FLOAT, pixels.data());
        into.setPixels(pixels);
    } else {
        Texture plain(from->width(), from->height(), PixelFormat::RGBA8, false);
        glReadPixels(0, 0, from->width(), from->height(), GL_RGBA, GL_UNSIGNED_BYTE, plain.writeData().data());
        into.setPixels(plain.pixels());
    }
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(former));
    return true;
}

// Tells the driver that the contents aren't needed any more, which spares tile-based GPUs from
// writing them to memory. They are undefined afterwards, so the target must be cleared or fully
// drawn before it is read again.
void Painter::discard(RenderTexture& target) {
    GLuint former = GLuint(currentTarget ? framebufferOf(*currentTarget) : 0);
    glBindFramebuffer(GL_FRAMEBUFFER, framebufferOf(target));
    const GLenum parts[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_STENCIL_ATTACHMENT};
    // The depth part is named only if the target has one.
    glInvalidateFramebuffer(GL_FRAMEBUFFER, target.depthBits ? 2 : 1, parts);
    glBindFramebuffer(GL_FRAMEBUFFER, former);
}

void Painter::makeMipMaps(RenderTexture& target) {
    if (target.mipCount() < 2) return;
    glActiveTexture(GL_TEXTURE0);
    // Binds the target's texture to the unit chosen above, where glGenerateMipmap expects it. That
    // replaces a material's texture, hence the reset of `program`.
    readyTexture(target);
    glGenerateMipmap(GL_TEXTURE_2D);
    program = nullptr;
}

void Painter::drawCamera(Camera& camera) { camera.world().part<SceneRenderer>().drawAlone(camera); }

}
