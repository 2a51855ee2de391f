// The picture formats. The library's code lives in this file only.
#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_GIF
#define STBI_NO_PIC
#define STBI_NO_PNM
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#define STB_RECT_PACK_IMPLEMENTATION
#define STBRP_STATIC
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>
#include <stb/stb_rect_pack.h>

#include "engine/graphics/texture.h"

#include "engine/content/content.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"

#include <numeric>

namespace engine {

// The library writes past its tables where a JPEG has one of more than 256 codes.
static bool hasSoundTables(const Bytes& file) {
    if (file.empty() || file[0] != 0xff) return true; // no JPEG
    for (size_t at = 0; at + 4 <= file.size();) {
        uint8_t mark = file[at + 1];
        if (file[at] != 0xff || mark == 0 || mark == 0xff || (mark >= 0xd0 && mark <= 0xd9)) {
            ++at;
            continue;
        }
        size_t end = at + 2 + (size_t(file[at + 2]) << 8 | file[at + 3]);
        for (size_t table = at + 4; mark == 0xc4 && table < end && table < file.size();) {
            auto from = file.begin() + ptrdiff_t(table); // it may be cut short
            int codes = std::accumulate(from + 1, from + ptrdiff_t(std::min<size_t>(17, file.size() - table)), 0);
            if (codes > 256) return false;
            table += 17 + size_t(codes);
        }
        at = end;
    }
    return true;
}

Keep<Texture> Texture::decode(const Bytes& file, const std::string& name, bool linear) {
    int width = 0, height = 0, parts = 0;
    constexpr int64_t most = 8192 * 8192; // pixels; a small file may claim any number
    if (!hasSoundTables(file)) throw Error("{0} is a damaged picture", name);
    if (stbi_info_from_memory(file.data(), int(file.size()), &width, &height, &parts) && int64_t(width) * height > most)
        throw Error("{0} is too large a picture: {1} by {2}", name, width, height);
    stbi_set_flip_vertically_on_load_thread(1);
    std::unique_ptr<uint8_t, void (*)(void*)> pixels(
        stbi_load_from_memory(file.data(), int(file.size()), &width, &height, &parts, 4), stbi_image_free);
    if (!pixels) throw Error("{0} is no picture that can be read: {1}", name, stbi_failure_reason());
    auto texture = make<Texture>(width, height, PixelFormat::RGBA8, true, linear);
    texture->name = name;
    texture->bytes.assign(pixels.get(), pixels.get() + size_t(width) * size_t(height) * 4);
    return texture;
}

Bytes Texture::toPng() const {
    const Texture* from = this;
    Keep<Texture> plain;
    if (theFormat != PixelFormat::RGBA8 && theFormat != PixelFormat::RGB8) {
        plain = make<Texture>(theWidth, theHeight);
        plain->setPixels(pixels());
        from = plain.get();
    }
    if (from->bytes.empty()) throw Error("{0} has no pixels to write", name.empty() ? "this texture" : name);
    int parts = bytesPerPixel(from->theFormat), stride = theWidth * parts;
    Bytes file;
    auto write = [](void* to, void* data, int size) {
        auto* bytes = static_cast<uint8_t*>(data);
        static_cast<Bytes*>(to)->insert(static_cast<Bytes*>(to)->end(), bytes, bytes + size);
    };
    const uint8_t* topRow = from->bytes.data() + size_t(theHeight - 1) * size_t(stride);
    stbi_write_png_to_func(write, &file, theWidth, theHeight, parts, topRow, -stride);
    return file;
}

std::vector<Rect> packAtlas(Texture& atlas, const std::vector<Keep<Texture>>& pictures, int padding, int largestSide) {
    std::vector<stbrp_rect> places(pictures.size());
    std::vector<stbrp_node> nodes(static_cast<size_t>(largestSide));
    auto fits = [&](int side, float shrink) {
        for (size_t i = 0; i < pictures.size(); ++i) {
            auto length = [&](int whole) { return std::max(1, int(float(whole) * shrink)) + padding; };
            places[i] = {int(i), length(pictures[i]->width()), length(pictures[i]->height()), 0, 0, 0};
        }
        stbrp_context context;
        // Padding lies between pictures, not at the far edges.
        stbrp_init_target(&context, side + padding, side + padding, nodes.data(), int(nodes.size()));
        return stbrp_pack_rects(&context, places.data(), int(places.size())) != 0;
    };
    int side = 16;
    float shrink = 1;
    while (!fits(side, shrink)) {
        if (side < largestSide) side = std::min(side * 2, largestSide);
        else if (shrink > 0.01f) shrink *= 0.9f;
        else throw Error("{0} pictures do not fit into {1} by {1} pixels", pictures.size(), largestSide);
    }
    atlas.resize(side, side);
    std::vector<Rect> regions;
    for (size_t i = 0; i < pictures.size(); ++i) {
        const Texture& from = *pictures[i];
        int width = places[i].w - padding, height = places[i].h - padding;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                bool whole = width == from.width() && height == from.height();
                atlas.setPixel(places[i].x + x, places[i].y + y,
                               whole ? from.pixel(x, y) : from.sample({(float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height)}));
            }
        float s = float(side);
        regions.push_back({float(places[i].x) / s, float(places[i].y) / s, float(width) / s, float(height) / s});
    }
    return regions;
}

// A damaged file is shown as what it is: the placeholder.
static AssetReader readsPictures(classOf<Texture>, {".png", ".jpg", ".jpeg", ".tga", ".bmp"}, [](const AssetFile& file) -> Keep<Asset> {
    try {
        return Texture::decode(file.bytes, file.address);
    } catch (const std::exception& error) {
        logError("{0}", error.what());
        return Texture::placeholder().copy();
    }
});

}
