#pragma once

#include "engine/graphics/gl/programs.h"
#include "engine/graphics/gl/upload.h"
#include "engine/graphics/pipeline.h"

namespace engine::gl {

// Layout of the uniform block "Frame" in the shaders.
struct FrameValues {
    Matrix viewProjection{1}, view{1}, projection{1}, shadowMatrix{1};
    Vector4 cameraPosition{0}, cameraForward{0, 0, 1, 0}, time{0}, screenSize{1};
    Vector4 sky{0}, horizon{0}, ground{0}, fogColor{0}, fogRange{0};
    Vector4 mainLightDirection{0, 1, 0, 0}, mainLightColor{0}, shadowRange{0}, closeShadowRange{0}, closeShadowPlace{0},
        eyeSide{0};
    int lights = 0, lightsPerPixel = 4, unused[2] = {};
};
struct LightValues {
    Vector4 place{0}, color{0}, direction{0}, cone{0};
};
struct ObjectValues {
    Vector4 rows[3];
    uint32_t lights = 0, layers = ~0u, flags = 1; // 1: receives shadows
    uint32_t colors = 0; // offset from this entry to the one that holds the object's own colours
    static ObjectValues of(const Matrix& matrix);
};

// A buffer of object transforms that shaders read by index.
class ObjectBuffer {
public:
    int add(const ObjectValues* objects, size_t count); // returns the index of the first one
    void restart() { next = 0, isCurrent = false; }
    GLuint texture() const { return lookup; }
    static constexpr size_t capacity = 16384; // supported by every GPU

private:
    Name buffer = Name::of(Kind::Buffer), lookup = Name::of(Kind::Texture);
    size_t next = 0;
    bool isCurrent = false; // the buffer was allocated since `restart`
};

struct DrawCall {
    Mesh* mesh = nullptr;
    Material* material = nullptr;
    int submesh = 0, pass = 0;
    const PropertyBlock *block = nullptr, *slotBlock = nullptr;
    int firstObject = 0, objects = 1;
    bool isMirrored = false;
    bool hasOwnColors = false; // the colours are in the object buffer
};
bool looksSame(const DrawCall& a, const DrawCall& b); // ignores the meshes
bool holdSame(const PropertyBlock::Entry& a, const PropertyBlock::Entry& b);

// Draws with OpenGL. Tracks the render state, and changes only what differs.
class Painter final : public Drawing {
public:
    static Painter& get();
    void begin(RenderTexture* screen); // call after making the display's context current
    void end();
    RenderTexture* screen = nullptr; // the target that null stands for
    DrawCounts counts;

    FrameValues frame;
    void changeFrame() { isFrameOld = true; } // call after writing to `frame`
    void setLights(const std::vector<LightValues>& lights);
    void setShadowMaps(GLuint texture, GLuint close) {
        bindFixed(shadowUnit, texture), bindFixed(closeShadowUnit, close);
    }
    void setDepthTexture(GLuint texture) { bindFixed(depthUnit, texture); }
    ObjectBuffer objects;
    void draw(const DrawCall& call) { draw(call, objects); }
    void draw(const DrawCall& call, const ObjectBuffer& from); // `from` holds the objects of the call
    void forgetState();                                        // call after other code has used OpenGL

    bool works() const override { return true; }
    void setTarget(RenderTexture* target) override;
    RenderTexture* target() const override { return currentTarget == screen ? nullptr : currentTarget.get(); }
    void setViewport(const Rect& pixels) override;
    void clear(bool color, bool depth, const Color& with) override;
    void setView(const Matrix& view, const Matrix& projection) override;
    void prepare(const Material& material) override { readyMaterial(material, 0, nullptr, nullptr, true); }
    void prepareShaders() override;
    void drawMesh(Mesh& mesh, const Matrix& matrix, Material& material, int submesh, int pass,
                  const PropertyBlock* block) override;
    void drawRect(const Rect& place, Texture* texture, Material* material, int pass, const Rect& source) override;
    void blit(Texture* from, RenderTexture* to, Material* material, int pass) override;
    bool copy(Texture& from, Texture& to) override;
    bool read(RenderTexture* from, Texture& into) override;
    void drawCamera(Camera& camera) override;
    void discard(RenderTexture& target) override;
    void makeMipMaps(RenderTexture& target) override;

private:
    void use(const Program& program, const DrawCall& call);
    void setUniform(const Uniform& uniform, const DrawCall& call);
    void setTexture(const Uniform& uniform, const Texture* texture);
    void apply(const RenderState& state, bool isMirrored);
    void uploadFrame();
    void bindFixed(int unit, GLuint texture);

    Name frameBuffer = Name::of(Kind::Buffer), lightBuffer = Name::of(Kind::Buffer);
    ObjectBuffer ownObjects;          // for immediate drawing
    Ref<RenderTexture> currentTarget; // may be destroyed before the next frame
    RenderState state;
    bool isStateKnown = false, isFrameOld = true, isMirrored = false;
    const Program* program = nullptr;
    const Material* material = nullptr;
    uint32_t valuesVersion = 0, globalsVersion = 0;
    bool hadBlock = false;
    GLuint objectsBound = 0;
    Keep<Mesh> quad;
    Keep<Material> copyMaterial;
    PropertyBlock pictureBlock;
};

}
