#pragma once

#include "engine/graphics/gl/device.h"
#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"

namespace engine::gl {

// Each `ready…` function uploads what has changed in an asset, and returns the asset's OpenGL object.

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
    Name lists[12]; // by attribute index
    uint32_t versions[12] = {}, indexVersion = 0, checked = 0;
    GLenum indexType = GL_UNSIGNED_SHORT;
    bool isFaulty = false;
};

GLuint readyTexture(const Texture& texture); // resolved and with its filters set, ready for a shader
TargetSide& readyTarget(const RenderTexture& target);
GLuint framebufferOf(const RenderTexture& target); // to draw into; multisampling is resolved when the texture is read
void resolve(TargetSide& side);
void useArrays(GLuint arrays);
const MeshSide* readyMesh(const Mesh& mesh); // null if the mesh is faulty; the log says why, once
GLuint readyBuffer(const GpuBuffer& buffer);

struct PixelLayout {
    GLenum stored, format, type;
};
PixelLayout layoutOf(PixelFormat format, bool linear);

}
