#pragma once

#include "engine/graphics/gl/device.h"
#include "engine/graphics/material.h"

#include <array>

namespace engine::gl {

// A uniform of a shader, and the source of its value.
struct Uniform {
    enum class Source : uint8_t { Value, Tiling, TexelSize, MipBias };
    Property property;
    GLint location = -1;
    GLenum type = GL_FLOAT;
    GLint size = 1;
    int unit = -1; // texture unit; -1: no texture
    Source source = Source::Value;
};
struct Block {
    Property property;
    GLuint binding = 0;
    bool isStorage = false;
};

// A shader pass, compiled for one set of switches: keywords and optional textures.
struct Program {
    uint64_t switches = 0;
    Name program;
    std::vector<Uniform> uniforms;
    std::vector<Block> blocks;
    GLint firstObject = -1;
};

struct ShaderSide : GpuSide {
    std::vector<std::vector<std::unique_ptr<Program>>> passes; // each with its variants
    int context = 0;
    bool isFaulty = false;
    int cameraPass = 0;              // index of the pass "Forward", which cameras draw; -1: none
    std::vector<Property> ownColors; // up to four colours that may differ between the objects of one draw call
};
ShaderSide& sideOf(const Shader& shader);

// The OpenGL state for a material; cached until the material changes.
struct RenderState {
    int cull = 2, depthTest = 4, colorMask = 15;
    bool depthWrite = true, blend = false;
    int blendSource = 1, blendTarget = 0, blendOperation = 0;
    int stencil = 0, stencilTest = 8, stencilPass = 0, stencilFail = 0, stencilDepthFail = 0, stencilRead = 255,
        stencilWrite = 255;
    float offsetFactor = 0, offsetUnits = 0;
    bool operator==(const RenderState&) const = default;
};
const std::array<Property, 15>& renderStateProperties(); // the properties of materials that set this state

struct MaterialSide : GpuSide {
    struct Pass {
        Program* program = nullptr;
        RenderState state;
    };
    std::vector<Pass> passes;
    const Shader* shader = nullptr;
    uint32_t version = 0, valuesVersion = 0, switchesVersion = 0;
    int context = 0;
    uint64_t number = 0; // groups the draw calls of a material
};

// Returns the program and state for a pass, or those of the placeholder if the shader is faulty. The blocks may hold
// textures that the material lacks.
const MaterialSide::Pass& readyMaterial(const Material& material, int pass, const PropertyBlock* block = nullptr,
                                        const PropertyBlock* slotBlock = nullptr, bool hasOwnColors = false);
uint64_t numberOf(const Material& material); // for sorting: differs for each material
void readyPlaceholder(); // call once per context; throws an Error if the driver compiles no shader at all

// Texture units that every shader uses. Each stage can read 16 textures, and the last one is read by vertex shaders.
constexpr int shadowUnit = 13, closeShadowUnit = 14, depthUnit = 15, objectsUnit = 16;
constexpr GLuint frameBinding = 0, lightsBinding = 1, firstFreeBinding = 2;

}
