/*
 * Holds the parts of drawing that work without a GPU: the installed instance, the stack of views,
 * copies between plain pixels and a pool of temporary targets.
 */
#include "engine/graphics/drawing.h"

namespace engine {

static Drawing* installed = nullptr;
Drawing& Drawing::current() {
    // Allocated and not deleted, so that it can still be used while other static objects are
    // destroyed at exit.
    static auto& none = *new Drawing;
    return installed ? *installed : none;
}
void Drawing::use(Drawing* drawing) { installed = drawing; }

void Drawing::setPixelView(float width, float height) {
    // For a width of 200, x = 0 maps to -1 and x = 200 to 1. The y axis is flipped, so 0 lands at
    // 1, the top.
    Matrix pixels(1);
    pixels[0][0] = 2 / width, pixels[3][0] = -1;
    pixels[1][1] = -2 / height, pixels[3][1] = 1;
    setView(Matrix(1), pixels);
}
void Drawing::pushView() { views.emplace_back(view, projection); }
void Drawing::popView() {
    if (views.empty()) throw Error("popView was called without pushView");
    auto [formerView, formerProjection] = views.back();
    views.pop_back();
    // Goes through the virtual `setView`, so that a derived class also learns of the restored
    // view.
    setView(formerView, formerProjection);
}

bool Drawing::copy(Texture& from, Texture& to) {
    if (from.kind() != Texture::Kind::Flat || to.kind() != Texture::Kind::Flat) return false;
    if (from.width() != to.width() || from.height() != to.height()) return false;
    // Equal formats allow a copy of the raw data; others are converted by way of pixel values.
    if (from.format() == to.format()) to.writeData() = from.data();
    else to.setPixels(from.pixels());
    return true;
}

Keep<RenderTexture> Drawing::borrow(int width, int height, int depthBits, PixelFormat format, bool linear) {
    for (size_t i = 0; i < pool.size(); ++i) {
        RenderTexture& free = *pool[i];
        if (free.width() != width || free.height() != height || free.depthBits != depthBits ||
            free.format() != format || free.isLinear() != linear)
            continue;
        // The target leaves the pool, so nobody else can borrow it meanwhile. Its old contents
        // aren't cleared.
        Keep<RenderTexture> found = pool[i];
        pool.erase(pool.begin() + ptrdiff_t(i));
        return found;
    }
    return make<RenderTexture>(width, height, depthBits, format, linear);
}

void Drawing::releaseTemporary(const Keep<RenderTexture>& target) {
    constexpr size_t maxFree = 16;
    if (!target) return;
    // New entries go to the end, so the first is the one that has been free longest.
    if (pool.size() >= maxFree) pool.erase(pool.begin());
    pool.push_back(target);
}

}
