#pragma once

#include "engine/graphics/gl/programs.h"
#include "engine/graphics/gl/upload.h"
#include "engine/graphics/pipeline.h"

namespace engine::gl {

// As the shaders' block "Frame" has it.
struct FrameValues {
    Matrix viewProjection{1}, view{1}, projection{1}, shadowMatrix{1};
    Vector4 cameraPosition{0}, cameraForward{0, 0, 1, 0}, time{0}, screenSize{1};
    Vector4 sky{0}, horizon{0}, ground{0}, fogColor{0}, fogRange{0};
    Vector4 mainLightDirection{0, 1, 0, 0}, mainLightColor{0}, shadowRange{0}, eyeSide{0};
    int lights = 0, lightsPerPixel = 4, unused[2] = {};
};
struct LightValues {
    Vector4 place{0}, color{0}, direction{0}, cone{0};
};
struct ObjectValues {
    Vector4 rows[3];
    uint32_t lights = 0, layers = ~0u, flags = 1; // 1: receives shadows
    uint32_t colors = 0; // how far behind it in the list its own colours stand, which take the room of an object
    static ObjectValues of(const Matrix& matrix);
};

// Objects whose places shaders look up by number.
class ObjectBuffer {
public:
    int add(const ObjectValues* objects, size_t count); // the number of the first one
    void restart() { next = 0, isFresh = false; }
    GLuint texture() const { return lookup; }
    static constexpr size_t most = 16384; // what every GPU allows

private:
    Name buffer = Name::of(Kind::Buffer), lookup = Name::of(Kind::Texture);
    size_t next = 0;
    bool isFresh = false;
};

struct DrawCall {
    Mesh* mesh = nullptr;
    Material* material = nullptr;
    int submesh = 0, pass = 0;
    const PropertyBlock *block = nullptr, *slotBlock = nullptr;
    int firstObject = 0, objects = 1;
    bool isMirrored = false;
    bool hasOwnColors = false; // they come with the objects
};
bool looksSame(const DrawCall& a, const DrawCall& b); // whatever their meshes are
bool holdSame(const PropertyBlock::Entry& a, const PropertyBlock::Entry& b);

// Draws with the GPU: keeps its state, and changes only what differs.
class Painter final : public Drawing {
public:
    static Painter& get();
    void begin(RenderTexture* screen); // a display has made its context current
    void end();
    RenderTexture* screen = nullptr; // what "none" means as a target
    DrawCounts counts;

    FrameValues frame;
    void changeFrame() { isFrameOld = true; } // after writing to `frame`
    void setLights(const std::vector<LightValues>& lights);
    void setShadowMap(GLuint texture) { bindFixed(shadowUnit, texture); }
    void setDepthTexture(GLuint texture) { bindFixed(depthUnit, texture); }
    ObjectBuffer objects;
    void draw(const DrawCall& call) { draw(call, objects); }
    void draw(const DrawCall& call, const ObjectBuffer& from); // whose objects the call numbers
    void forgetState();                                        // after others have used OpenGL

    bool works() const override { return true; }
    void setTarget(RenderTexture* target) override;
    RenderTexture* target() const override { return present == screen ? nullptr : present.get(); }
    void setViewport(const Rect& pixels) override;
    void clear(bool color, bool depth, const Color& with) override;
    void setView(const Matrix& view, const Matrix& projection) override;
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
    void give(const Uniform& uniform, const DrawCall& call);
    void giveTexture(const Uniform& uniform, const Texture* texture);
    void apply(const RenderState& state, bool isMirrored);
    void uploadFrame();
    void bindFixed(int unit, GLuint texture);

    Name frameBuffer = Name::of(Kind::Buffer), lightBuffer = Name::of(Kind::Buffer);
    ObjectBuffer ownObjects;    // of immediate drawing
    Ref<RenderTexture> present; // whoever owned it may be gone by the next frame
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
