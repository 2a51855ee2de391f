#pragma once

#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"

namespace engine {

class Camera;

// Immediate drawing: into a target, at once. The present one draws with the GPU, or leaves drawing out where there is
// none.
class Drawing {
public:
    virtual ~Drawing() = default;
    static Drawing& current();
    virtual bool works() const { return false; }

    // Where to: a render texture, or none for the screen.
    virtual void setTarget(RenderTexture*) {}
    virtual RenderTexture* target() const { return nullptr; }
    virtual void setViewport(const Rect&) {}                       // pixels
    virtual void clear(bool, bool, const Color& = {0, 0, 0, 0}) {} // colour, depth

    // The view that `drawMesh` and `drawRect` use; at first positions are what the target shows from -1 to 1.
    virtual void setView(const Matrix& to, const Matrix& shown) {
        view = to, projection = shown;
    }                                             // world to camera, projection
    void setPixelView(float width, float height); // x 0 to width, y 0 (top) to height, whatever the target's size
    void pushView();
    void popView();
    Matrix view{1}, projection{1};

    virtual void drawMesh(Mesh&, const Matrix&, Material&, int /*submesh*/ = -1, int /*pass*/ = 0,
                          const PropertyBlock* = nullptr) {}
    // A picture in a rectangle of the present view; `source` is the part of it, 0 to 1.
    virtual void drawRect(const Rect&, Texture*, Material* = nullptr, int /*pass*/ = 0,
                          const Rect& /*source*/ = {0, 0, 1, 1}) {}

    // The whole of one into the whole of another; with a material, which sees it as "_MainTex". None: the screen.
    virtual void blit(Texture*, RenderTexture*, Material* = nullptr, int /*pass*/ = 0) {}
    // Pixel by pixel, also into a texture that is no target; its own side's pixels follow when `read` asks for them.
    virtual bool copy(Texture& from, Texture& to);
    // The pixels of a target (none: the screen) into a texture on this side; false without a GPU.
    virtual bool read(RenderTexture*, Texture&) { return false; }
    virtual void drawCamera(Camera&) {} // at once, into its target
    virtual void discard(RenderTexture&) {}
    virtual void makeMipMaps(RenderTexture&) {}

    // From a pool; what is given back is lent out again.
    Keep<RenderTexture> borrow(int width, int height, int depthBits = 0, PixelFormat format = PixelFormat::RGBA8,
                               bool linear = false);
    void giveBack(const Keep<RenderTexture>& target);

protected:
    static void use(Drawing* drawing); // none: without a GPU
    std::vector<Keep<RenderTexture>> pool;

private:
    std::vector<std::pair<Matrix, Matrix>> views;
};

}
