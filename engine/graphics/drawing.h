#pragma once

#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"

namespace engine {

class Camera;

// Immediate drawing into a target. `current` draws with the GPU, or does nothing if there is no GPU.
class Drawing {
public:
    virtual ~Drawing() = default;
    static Drawing& current();
    virtual bool works() const { return false; }

    // Sets the target: a render texture, or null for the screen.
    virtual void setTarget(RenderTexture*) {}
    virtual RenderTexture* target() const { return nullptr; }
    virtual void setViewport(const Rect&) {}                       // pixels
    virtual void clear(bool, bool, const Color& = {0, 0, 0, 0}) {} // the flags: colour, depth

    // Sets the view for `drawMesh` and `drawRect`. Initially, positions from -1 to 1 cover the target.
    virtual void setView(const Matrix& worldToCamera, const Matrix& newProjection) {
        view = worldToCamera, projection = newProjection;
    }
    // Positions in pixels: x from 0 to `width`, y from 0 (top) to `height`, scaled to the target.
    void setPixelView(float width, float height);
    void pushView();
    void popView();
    Matrix view{1}, projection{1};

    // Compiles the material's shader, which would otherwise delay the first frame that shows the material.
    virtual void prepare(const Material&) {}
    // Compiles the content's shaders. Otherwise each would delay the first frame that shows it.
    virtual void prepareShaders() {}

    virtual void drawMesh(Mesh&, const Matrix&, Material&, int /*submesh*/ = -1, int /*pass*/ = 0,
                          const PropertyBlock* = nullptr) {}
    // Draws a texture into a rectangle of the current view; `source` is the part of the texture, 0 to 1.
    virtual void drawRect(const Rect&, Texture*, Material* = nullptr, int /*pass*/ = 0,
                          const Rect& /*source*/ = {0, 0, 1, 1}) {}

    // Copies a whole texture into a whole target (null: the screen). A material reads the texture as "_MainTex".
    virtual void blit(Texture*, RenderTexture*, Material* = nullptr, int /*pass*/ = 0) {}
    // Copies pixel by pixel, also into a plain texture. A copy from a render texture may exist only on the GPU; `read`
    // fetches the pixels.
    virtual bool copy(Texture& from, Texture& to);
    // Reads the pixels of a target (null: the screen) into a plain texture; false without a GPU.
    virtual bool read(RenderTexture*, Texture&) { return false; }
    virtual void drawCamera(Camera&) {} // immediately, into its target
    virtual void discard(RenderTexture&) {}
    virtual void makeMipMaps(RenderTexture&) {}

    // Temporary targets from a pool. Return them with `releaseTemporary`, so that they are reused.
    Keep<RenderTexture> borrow(int width, int height, int depthBits = 0, PixelFormat format = PixelFormat::RGBA8,
                               bool linear = false);
    void releaseTemporary(const Keep<RenderTexture>& target);

protected:
    static void use(Drawing* drawing); // null: no GPU
    std::vector<Keep<RenderTexture>> pool;

private:
    std::vector<std::pair<Matrix, Matrix>> views;
};

}
