#pragma once

#include "engine/graphics/gl/device.h"
#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"

namespace engine::gl {

// Each `ready…` brings an asset up to date on the GPU and gives its name there.

struct TextureSide : GpuSide {
    Name texture = Name::of(Kind::Texture);
    uint32_t version = 0;
    int width = 0, height = 0;
    FilterMode filter = FilterMode(-1);
    WrapMode wrapU = WrapMode(-1), wrapV = WrapMode(-1);
    int anisotropy = -1;
};
struct TargetSide : TextureSide {
    Name framebuffer = Name::of(Kind::Framebuffer), depth = Name::of(Kind::Renderbuffer);
    Name colorSamples = Name::of(Kind::Renderbuffer), resolved = Name::of(Kind::Framebuffer);
    int samples = 1, depthBits = 0;
    bool needsResolve = false;
};
struct MeshSide : GpuSide {
    Name arrays = Name::of(Kind::VertexArray), indices = Name::of(Kind::Buffer);
    Name lists[12]; // as attributes are numbered
    uint32_t versions[12] = {}, indexVersion = 0, checked = 0;
    GLenum indexType = GL_UNSIGNED_SHORT;
    bool isFaulty = false;
};

GLuint readyTexture(const Texture& texture); // resolved and with its filters, ready to be read by a shader
TargetSide& readyTarget(const RenderTexture& target);
GLuint framebufferOf(const RenderTexture& target); // to draw into; what was drawn is resolved when it is read
void resolve(TargetSide& side);
void useArrays(GLuint arrays);
const MeshSide* readyMesh(const Mesh& mesh); // none when it is damaged; the log says why, once
GLuint readyBuffer(const GpuBuffer& buffer);

struct PixelLayout {
    GLenum stored, format, type;
};
PixelLayout layoutOf(PixelFormat format, bool linear);

}
