/*
 * Brings textures, render targets, meshes and buffers to the GPU when they are needed, and again
 * after they change. Each asset keeps its OpenGL objects in `gpu`, next to the versions, sizes and
 * settings that were last applied, and the `ready…` functions compare these to skip needless work.
 * Render targets are rebuilt rather than updated. `framebufferOf` marks a multisampled target as
 * drawn, and `readyTexture` resolves it before it is read. The helpers work on whatever is bound,
 * so textures, framebuffers and vertex arrays must be bound before their settings are changed.
 */
#include "engine/graphics/gl/upload.h"

#include "engine/core/log.h"

#include <algorithm>

#ifndef GL_TEXTURE_MAX_ANISOTROPY_EXT
#define GL_TEXTURE_MAX_ANISOTROPY_EXT 0x84FE
#endif

namespace engine::gl {

// An asset's type determines that of its GPU data.
template <class Side, class Held> static Side& sideOf(const Held& asset) {
    // The cast below isn't checked, so an asset must be asked for the same type each time. That is
    // why `readyTexture` passes render textures on to `readyTarget` before it asks for a
    // `TextureSide`.
    if (!asset.gpu) asset.gpu = std::make_unique<Side>();
    return static_cast<Side&>(*asset.gpu);
}

// --- textures

PixelLayout layoutOf(PixelFormat format, bool linear) {
    switch (format) {
    case PixelFormat::R8: return {GL_R8, GL_RED, GL_UNSIGNED_BYTE};
    case PixelFormat::RGBAHalf: return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT};
    case PixelFormat::RGBAFloat: return {GL_RGBA32F, GL_RGBA, GL_FLOAT};
    // RGB8 ends up here too, since `withAlpha` widens it to four bytes. The sRGB format makes the
    // GPU convert colours to linear values when a shader reads them.
    default: return {GLenum(linear ? GL_RGBA8 : GL_SRGB8_ALPHA8), GL_RGBA, GL_UNSIGNED_BYTE};
    }
}

static void applySampling(const Texture& texture, TextureSide& side, GLenum kind) {
    // OpenGL stores these settings in the texture itself, so they need to be set only after a
    // change. The initial values of -1 make the first call go through.
    if (side.filter == texture.filter && side.wrapU == texture.wrapU && side.wrapV == texture.wrapV &&
        side.anisotropy == texture.anisotropy)
        return;
    side.filter = texture.filter;
    side.wrapU = texture.wrapU;
    side.wrapV = texture.wrapV;
    side.anisotropy = texture.anisotropy;
    bool smooth = texture.filter != FilterMode::Point;
    // Without the extension, a 32-bit float texture with linear filtering is incomplete and can't
    // be sampled.
    if (texture.format() == PixelFormat::RGBAFloat && !has("GL_OES_texture_float_linear")) smooth = false;
    bool mips = texture.mipCount() > 1;
    // A filter that uses mip maps would make a texture without them incomplete. Bilinear textures
    // with an anisotropy above 1 blend between levels as well, like trilinear ones.
    GLenum shrunk = !smooth ? (mips ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST)
                    : !mips ? GL_LINEAR
                    : texture.filter == FilterMode::Trilinear || texture.anisotropy > 1 ? GL_LINEAR_MIPMAP_LINEAR
                                                                                        : GL_LINEAR_MIPMAP_NEAREST;
    // Indexed by the value of `WrapMode`, so the order has to match the enum.
    static constexpr GLenum wraps[] = {GL_REPEAT, GL_CLAMP_TO_EDGE, GL_MIRRORED_REPEAT};
    glTexParameteri(kind, GL_TEXTURE_MIN_FILTER, GLint(shrunk));
    glTexParameteri(kind, GL_TEXTURE_MAG_FILTER, smooth ? GL_LINEAR : GL_NEAREST);
    glTexParameteri(kind, GL_TEXTURE_WRAP_S, GLint(wraps[int(texture.wrapU)]));
    glTexParameteri(kind, GL_TEXTURE_WRAP_T, GLint(wraps[int(texture.wrapV)]));
    if (has("GL_EXT_texture_filter_anisotropic"))
        glTexParameterf(kind, GL_TEXTURE_MAX_ANISOTROPY_EXT, float(std::clamp(texture.anisotropy, 1, 16)));
}

// Adds alpha to pixels of three bytes, because the GPU can't create mip maps for those.
static const uint8_t* withAlpha(const Texture& texture) {
    if (texture.format() != PixelFormat::RGB8) return texture.data().data();
    // Reused by the next call in this thread, so the returned pointer must be consumed before
    // that. `glTexImage2D` and `glTexSubImage2D` copy the pixels before they return.
    static thread_local Bytes wide;
    const Bytes& from = texture.data();
    wide.resize(from.size() / 3 * 4);
    // Stops before an incomplete last pixel, which `wide` has no room for either.
    for (size_t i = 0, o = 0; i + 2 < from.size(); i += 3, o += 4)
        wide[o] = from[i], wide[o + 1] = from[i + 1], wide[o + 2] = from[i + 2], wide[o + 3] = 255;
    return wide.data();
}

static void upload(GLenum face, const Texture& texture, bool fresh, bool linear) {
    PixelLayout layout = layoutOf(texture.format(), linear);
    // By default, OpenGL expects each row to start at a multiple of 4 bytes. Rows of an R8 texture
    // that is 5 pixels wide take 5 bytes, not 8.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const uint8_t* pixels = withAlpha(texture);
    // Only `glTexImage2D` allocates storage; the other call overwrites the pixels of a texture
    // that keeps its size.
    if (fresh)
        glTexImage2D(face, 0, GLint(layout.stored), texture.width(), texture.height(), 0, layout.format, layout.type,
                     pixels);
    else glTexSubImage2D(face, 0, 0, 0, texture.width(), texture.height(), layout.format, layout.type, pixels);
}

// Leaves the texture bound to the active unit, so the caller selects the unit first.
GLuint readyTexture(const Texture& texture) {
    if (texture.kind() == Texture::Kind::Target) {
        TargetSide& side = readyTarget(static_cast<const RenderTexture&>(texture));
        // Has to come before sampling, because multisampled drawing goes to a renderbuffer and not
        // to the texture.
        resolve(side);
        glBindTexture(GL_TEXTURE_2D, side.texture);
        applySampling(texture, side, GL_TEXTURE_2D);
        return side.texture;
    }
    bool cube = texture.kind() == Texture::Kind::Cube;
    GLenum kind = cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D;
    TextureSide& side = sideOf<TextureSide>(texture);
    bool fresh = !side.texture;
    // A new OpenGL texture has default settings, so remembered ones must not count as applied.
    if (fresh) side.filter = FilterMode(-1);
    glBindTexture(kind, side.texture.made());
    if (fresh || side.version != texture.version()) {
        // A changed size needs new storage, just like a new texture.
        fresh |= side.width != texture.width() || side.height != texture.height();
        side.version = texture.version(), side.width = texture.width(), side.height = texture.height();
        if (cube) {
            // OpenGL numbers the faces +x, -x, +y, -y, +z, -z. Faces that aren't set are skipped.
            for (int i = 0; i < 6; ++i)
                if (const Texture* face = static_cast<const CubeMap&>(texture).face(i))
                    upload(GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(i), *face, fresh, texture.isLinear());
        } else if (!texture.data().empty()) {
            upload(kind, texture, fresh, texture.isLinear());
        }
        // An upload replaces only the largest level, so the smaller ones have to be derived from
        // it again.
        if (texture.mipCount() > 1) glGenerateMipmap(kind);
    }
    applySampling(texture, side, kind);
    return side.texture;
}

// Limits the samples to what the GPU supports.
static int samplesOf(const RenderTexture& target) {
    if (target.samples <= 1) return 1;
    static std::map<GLenum, GLint> supported;
    GLenum stored = layoutOf(target.format(), target.isLinear()).stored;
    auto [known, isNew] = supported.try_emplace(stored, 1);
    // OpenGL lists the sample counts in descending order, so the first is the highest. If there
    // are none, the value stays 1, which turns multisampling off. A target that wants 8 samples
    // gets 4 if the GPU stops there.
    if (isNew) glGetInternalformativ(GL_RENDERBUFFER, stored, GL_SAMPLES, 1, &known->second);
    return std::min(target.samples, known->second);
}

// Returns the existing objects if size, samples and depth are unchanged. Otherwise it starts anew,
// and the former picture is lost.
TargetSide& readyTarget(const RenderTexture& target) {
    TargetSide& side = sideOf<TargetSide>(target);
    int samples = samplesOf(target);
    if (side.texture && side.width == target.width() && side.height == target.height() && side.samples == samples &&
        side.depthBits == target.depthBits)
        return side;
    GLint formerTexture = 0; // of the active texture unit
    glGetIntegerv(GL_TEXTURE_BINDING_2D, &formerTexture);
    // Also resets the remembered filter and wrap modes, so that `applySampling` sets them on the
    // new texture.
    side = TargetSide();
    side.width = target.width();
    side.height = target.height();
    side.samples = samples;
    side.depthBits = target.depthBits;
    GLint formerRead = 0, formerDraw = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &formerRead), glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &formerDraw);
    PixelLayout layout = layoutOf(target.format(), target.isLinear());
    glBindTexture(GL_TEXTURE_2D, side.texture.made());
    glTexStorage2D(GL_TEXTURE_2D, target.mipCount(), layout.stored, side.width, side.height);
    // Examines the framebuffer that is bound at the moment, so it must run before another one is
    // bound.
    auto check = [&] {
        if (GLenum found = glCheckFramebufferStatus(GL_FRAMEBUFFER); found != GL_FRAMEBUFFER_COMPLETE)
            throw Error("the GPU can't draw into {0} of {1} by {2} pixels ({3})", target.name, side.width, side.height,
                        int(found));
    };
    // With multisampling there are two framebuffers: `framebuffer` holds the samples that are
    // drawn, and `resolved` holds the texture that `resolve` fills from them.
    if (samples > 1) {
        glBindFramebuffer(GL_FRAMEBUFFER, side.resolved.made());
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, side.texture, 0);
        check();
    }
    glBindFramebuffer(GL_FRAMEBUFFER, side.framebuffer.made());
    if (samples > 1) {
        glBindRenderbuffer(GL_RENDERBUFFER, side.colorSamples.made());
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, layout.stored, side.width, side.height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, side.colorSamples);
    } else {
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, side.texture, 0);
    }
    // Any value other than 0 gives the same 24 bits of depth and 8 of stencil.
    if (target.depthBits) {
        glBindRenderbuffer(GL_RENDERBUFFER, side.depth.made());
        // Colour and depth need the same number of samples, or the framebuffer is incomplete.
        if (samples > 1)
            glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH24_STENCIL8, side.width, side.height);
        else glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, side.width, side.height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, side.depth);
    }
    check();
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(formerRead)),
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(formerDraw));
    glBindTexture(GL_TEXTURE_2D, GLuint(formerTexture));
    return side;
}

GLuint framebufferOf(const RenderTexture& target) {
    TargetSide& side = readyTarget(target);
    // Set on each call, so ask for the framebuffer again before each round of drawing. With an ID
    // kept from earlier, `resolve` would see nothing to do after the first read.
    side.needsResolve = side.samples > 1;
    return side.framebuffer;
}

void resolve(TargetSide& side) {
    if (!side.needsResolve) return;
    side.needsResolve = false;
    GLint formerRead = 0, formerDraw = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &formerRead), glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &formerDraw);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, side.framebuffer);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, side.resolved);
    // The scissor test would clip the copy. It stays off afterwards, so callers that need it must
    // enable it again.
    glDisable(GL_SCISSOR_TEST);
    // Copies colour only. Resolving samples requires rectangles of equal size.
    glBlitFramebuffer(0, 0, side.width, side.height, 0, 0, side.width, side.height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(formerRead)),
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(formerDraw));
}

// --- meshes

static GLuint arraysInUse = 0;
// Vertex arrays must be bound through this function alone, or `arraysInUse` no longer matches the
// real binding and a needed change is skipped.
void useArrays(GLuint arrays) {
    if (arrays != arraysInUse) glBindVertexArray(arraysInUse = arrays);
}

// The mesh's vertex array has to be in use, because it records the pointer and whether the slot is
// enabled.
template <class T> static void attribute(MeshSide& side, GLuint slot, const MeshList<T>& list, GLenum usage) {
    // Equal versions aren't enough: a list that has data but no buffer yet still has to be
    // uploaded.
    if (side.versions[slot] == list.version && (side.lists[slot] || list.empty())) return;
    side.versions[slot] = list.version;
    if (list.empty()) {
        glDisableVertexAttribArray(slot); // the default from `Painter::begin` applies
        return;
    }
    if (!side.lists[slot]) side.lists[slot] = Name(Kind::Buffer);
    glBindBuffer(GL_ARRAY_BUFFER, side.lists[slot]);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(list.size() * sizeof(T)), list.data(), usage);
    // The number of components follows from the type, such as 12 / 4 = 3 for three floats. The
    // call also records the buffer bound above as the slot's source.
    glVertexAttribPointer(slot, sizeof(T) / sizeof(float), GL_FLOAT, GL_FALSE, 0, nullptr);
    glEnableVertexAttribArray(slot);
}

static void uploadIndices(const Mesh& mesh, MeshSide& side, GLenum usage) {
    const auto& indices = mesh.indices();
    side.indexVersion = indices.version;
    // This binding belongs to the vertex array in use, which must therefore be the mesh's own.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, side.indices.made());
    // With 65536 vertices the highest index is 65535, which still fits into 16 bits.
    if (mesh.vertices.size() > 65536) {
        side.indexType = GL_UNSIGNED_INT;
        glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(indices.size() * 4), indices.data(), usage);
        return;
    }
    static thread_local std::vector<uint16_t> narrow;
    narrow.assign(indices.begin(), indices.end());
    side.indexType = GL_UNSIGNED_SHORT;
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(narrow.size() * 2), narrow.data(), usage);
}

const MeshSide* readyMesh(const Mesh& mesh) {
    MeshSide& side = sideOf<MeshSide>(mesh);
    bool fresh = !side.arrays;
    uint32_t version = mesh.version();
    if (!fresh && side.checked == version) return side.isFaulty ? nullptr : &side;
    side.checked = version;
    std::string error = mesh.validationError();
    // `isFaulty` still has its former value here, so a mesh that stays damaged is logged once, and
    // again only if it was intact in between.
    if (!error.empty() && !side.isFaulty) logError("The mesh {0} is damaged: {1}", mesh.name, error);
    side.isFaulty = !error.empty();
    if (side.isFaulty) return nullptr;
    // A new vertex array has no attributes or indices, so versions remembered from before must not
    // suppress the uploads.
    if (fresh) {
        std::fill(std::begin(side.versions), std::end(side.versions), 0);
        side.indexVersion = 0;
    }
    GLenum usage = mesh.isDynamic ? GL_DYNAMIC_DRAW : GL_STATIC_DRAW;
    useArrays(side.arrays.made());
    attribute(side, 0, mesh.vertices, usage);
    attribute(side, 1, mesh.normals, usage);
    attribute(side, 2, mesh.tangents, usage);
    attribute(side, 3, mesh.colors, usage);
    for (GLuint i = 0; i < 8; ++i) attribute(side, 4 + i, mesh.uv[i], usage);
    // The index type depends on the number of vertices. If that grows from 65536 to 65537, even
    // unchanged indices are uploaded again, now with 32 bits.
    bool isNarrow = side.indexType == GL_UNSIGNED_SHORT;
    if (side.indexVersion != mesh.indices().version || isNarrow != (mesh.vertices.size() <= 65536))
        uploadIndices(mesh, side, usage);
    return &side;
}

// --- buffers

struct BufferSide : GpuSide {
    Name buffer = Name::of(Kind::Buffer);
    uint32_t version = 0;
};
GLuint readyBuffer(const GpuBuffer& buffer) {
    BufferSide& side = sideOf<BufferSide>(buffer);
    // Version 0 is also the initial value, so the buffer itself has to exist too.
    if (side.buffer && side.version == buffer.version) return side.buffer;
    side.version = buffer.version;
    // This target isn't part of a vertex array, so the upload leaves the meshes' bindings alone.
    glBindBuffer(GL_COPY_WRITE_BUFFER, side.buffer.made());
    glBufferData(GL_COPY_WRITE_BUFFER, GLsizeiptr(buffer.data().size()), buffer.data().data(), GL_DYNAMIC_DRAW);
    return side.buffer;
}

}
