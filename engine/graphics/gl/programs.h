#pragma once

#include "engine/graphics/gl/device.h"
#include "engine/graphics/material.h"

namespace engine::gl {

// One value that a shader wants, and where it comes from.
struct Uniform {
    enum class Source : uint8_t { Value, Tiling, TexelSize, MipBias };
    Property property;
    GLint location = -1;
    GLenum type = GL_FLOAT;
    GLint size = 1;
    int unit = -1; // of a texture
    Source source = Source::Value;
};
struct Block {
    Property property;
    GLuint binding = 0;
    bool isStorage = false;
};

// A pass of a shader, compiled for a set of switches.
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
    int cameraPass = 0;              // the one that cameras draw: "Forward", or -1
    std::vector<Property> ownColors; // up to four colours in which objects that are drawn together may differ
};
ShaderSide& sideOf(const Shader& shader);

// What has to be looked up for a material only when it changes.
struct RenderState {
    int cull = 2, depthTest = 4, colorMask = 15;
    bool depthWrite = true, blend = false;
    int blendSource = 1, blendTarget = 0, blendOperation = 0;
    int stencil = 0, stencilTest = 8, stencilPass = 0, stencilFail = 0, stencilDepthFail = 0, stencilRead = 255,
        stencilWrite = 255;
    float offsetFactor = 0, offsetUnits = 0;
    bool operator==(const RenderState&) const = default;
};
struct MaterialSide : GpuSide {
    struct Pass {
        Program* program = nullptr;
        RenderState state;
    };
    std::vector<Pass> passes;
    const Shader* shader = nullptr;
    uint32_t version = 0, valuesVersion = 0, switchesVersion = 0;
    int context = 0;
    uint64_t number = 0; // sorts draws
};

// The program and the state for a pass; a damaged shader gives the placeholder's. `block` may bring textures that the
// material lacks.
const MaterialSide::Pass& readyMaterial(const Material& material, int pass, const PropertyBlock* block = nullptr,
                                        const PropertyBlock* slotBlock = nullptr, bool hasOwnColors = false);
uint64_t numberOf(const Material& material); // the same for the same look
void readyPlaceholder(); // once in each context; throws an Error where the driver compiles no shader at all

constexpr int shadowUnit = 13, depthUnit = 14, objectsUnit = 15; // of textures that every shader sees
constexpr GLuint frameBinding = 0, lightsBinding = 1, firstFreeBinding = 2;

}
