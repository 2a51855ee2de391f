// Image files. The code of the stb libraries is compiled in this file only.
#include <cstddef>
#include <cstdlib>

// Limits what stb_image allocates for a picture, because a small file can claim or unpack to gigabytes.
static thread_local size_t maxAllocation = 0; // bytes
static void* allocate(void* old, size_t size) { return size > maxAllocation ? nullptr : std::realloc(old, size); }
#define STBI_MALLOC(size) allocate(nullptr, size)
#define STBI_REALLOC(old, size) allocate(old, size)
#define STBI_FREE(old) std::free(old)

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_JPEG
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

#include "engine/content/preload.h"
#include "engine/core/cipher.h"
#include "engine/core/log.h"
#include "engine/reflect/describe.h"

#include <csetjmp>
#include <cstdio>
#include <cstring>

#include <jpeglib.h>

#include <jerror.h>

namespace engine {

constexpr int64_t maxPixels = 8192 * 8192; // limit, because even a small file can claim any size
constexpr int64_t maxSide = 16384;         // maximum for textures; longer ones would be black

static void checkSize(int64_t width, int64_t height, const std::string& name) {
    if (width <= 0 || height <= 0) throw Error("{0} is an empty picture", name);
    if (width * height > maxPixels || std::max(width, height) > maxSide)
        throw Error("{0} is too large a picture: {1} by {2}", name, width, height);
}

// --- JPEG files are decoded by libjpeg, because stb_image writes out of bounds for some malicious ones

namespace {
struct Jpeg {
    jpeg_decompress_struct reader{};
    jpeg_error_mgr errors{};
    jpeg_progress_mgr progress{};
    std::jmp_buf failed;
    char why[JMSG_LENGTH_MAX] = "";
    bool isCmyk = false;

    static void fail(j_common_ptr of) {
        auto& self = *static_cast<Jpeg*>(of->client_data);
        of->err->format_message(of, self.why);
        std::longjmp(self.failed, 1);
    }
    static void limitScans(j_common_ptr of) { // called for each scan, which decodes the whole image again
        constexpr int maxScans = 200;
        if (reinterpret_cast<j_decompress_ptr>(of)->input_scan_number <= maxScans) return;
        std::strcpy(static_cast<Jpeg*>(of->client_data)->why, "it has too many scans");
        std::longjmp(static_cast<Jpeg*>(of->client_data)->failed, 1);
    }

    Jpeg(const Bytes& file) {
        reader.err = jpeg_std_error(&errors);
        reader.client_data = this;
        errors.error_exit = fail;
        errors.emit_message = [](j_common_ptr of, int) {
            if (of->err->msg_code == JWRN_JPEG_EOF) fail(of); // other damage can be decoded
        };
        progress.progress_monitor = limitScans;
        jpeg_create_decompress(&reader);
        reader.progress = &progress;
        jpeg_mem_src(&reader, file.data(), file.size());
    }
    ~Jpeg() { jpeg_destroy_decompress(&reader); }

    bool readHead() {
        if (setjmp(failed)) return false;
        jpeg_read_header(&reader, TRUE);
        isCmyk = reader.num_components == 4;
        reader.out_color_space = isCmyk ? JCS_CMYK : JCS_EXT_RGBA;
        return true;
    }
    bool readInto(uint8_t* pixels) { // bottom row first
        if (setjmp(failed)) return false;
        jpeg_start_decompress(&reader);
        size_t stride = size_t(reader.output_width) * 4;
        while (reader.output_scanline < reader.output_height) {
            uint8_t* to = pixels + (reader.output_height - 1 - reader.output_scanline) * stride;
            jpeg_read_scanlines(&reader, &to, 1);
            for (size_t i = 0; isCmyk && i < stride; i += 4) { // convert from CMYK, which is stored inverted
                for (size_t c = 0; c < 3; ++c) to[i + c] = uint8_t(to[i + c] * to[i + 3] / 255);
                to[i + 3] = 255;
            }
        }
        jpeg_finish_decompress(&reader);
        return true;
    }
};
}

namespace {
struct Picture {
    int width = 0, height = 0;
    Bytes pixels; // four bytes each, bottom row first
};
}

static Picture decodeJpeg(const Bytes& file, const std::string& name) {
    Jpeg jpeg(file);
    if (!jpeg.readHead()) throw Error("{0} is no picture that can be read: {1}", name, jpeg.why);
    Picture picture{int(jpeg.reader.image_width), int(jpeg.reader.image_height), {}};
    checkSize(picture.width, picture.height, name);
    picture.pixels.resize(size_t(picture.width) * size_t(picture.height) * 4);
    if (!jpeg.readInto(picture.pixels.data())) throw Error("{0} is no picture that can be read: {1}", name, jpeg.why);
    return picture;
}

// Checks the checksums of a PNG file, because stb_image ignores them.
static void checkPng(ByteView file, const std::string& name) {
    auto number = [&](size_t at) {
        return uint32_t(file[at]) << 24 | uint32_t(file[at + 1]) << 16 | uint32_t(file[at + 2]) << 8 | file[at + 3];
    };
    constexpr size_t signature = 8, frame = 12; // bytes; a chunk has its length, type and checksum around its data
    for (size_t at = signature, length = 0;; at += frame + length) {
        if (at + frame > file.size() || (length = number(at)) > file.size() - at - frame)
            throw Error("{0} is cut short", name);
        ByteView content = file.subspan(at + 4, 4 + length);
        if (crc32(content) != number(at + 8 + length)) throw Error("{0} is damaged: a checksum differs", name);
        if (textOf(content) == "IEND") return;
    }
}

static Picture decodeOther(const Bytes& file, const std::string& name) {
    Picture picture;
    int parts = 0;
    maxAllocation = 1 << 20;
    if (stbi_info_from_memory(file.data(), int(file.size()), &picture.width, &picture.height, &parts)) {
        checkSize(picture.width, picture.height, name);
        if (textOf(file).starts_with("\x89PNG")) checkPng(file, name);
        constexpr size_t pixelSize = 16; // bytes: up to 8, and its buffers grow by doubling
        maxAllocation += 2 * file.size() + size_t(picture.width) * size_t(picture.height) * pixelSize;
    }

    // After the file's end, stb_image reads zeros. Add them, so that its position shows whether the file is cut short.
    Bytes padded(file);
    padded.resize(file.size() + maxSide * 4); // it reads at most a row at once
    stbi__context source;
    stbi__start_mem(&source, padded.data(), int(padded.size()));
    stbi_set_flip_vertically_on_load_thread(1);
    std::unique_ptr<uint8_t, void (*)(void*)> pixels(
        stbi__load_and_postprocess_8bit(&source, &picture.width, &picture.height, &parts, 4), stbi_image_free);
    if (!pixels) throw Error("{0} is no picture that can be read: {1}", name, stbi_failure_reason());
    if (source.img_buffer > padded.data() + file.size()) throw Error("{0} is cut short", name);
    picture.pixels.assign(pixels.get(), pixels.get() + size_t(picture.width) * size_t(picture.height) * 4);
    return picture;
}

Keep<Texture> Texture::decode(const Bytes& file, const std::string& name, bool linear) {
    bool isJpeg = file.size() > 2 && file[0] == 0xff && file[1] == 0xd8;
    Picture picture = isJpeg ? decodeJpeg(file, name) : decodeOther(file, name);
    auto texture = make<Texture>(0, 0, PixelFormat::RGBA8, true, linear);
    texture->theWidth = picture.width, texture->theHeight = picture.height;
    texture->name = name;
    texture->bytes = std::move(picture.pixels);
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
        // Padding is only needed between pictures, not at the far edges.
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
                atlas.setPixel(
                    places[i].x + x, places[i].y + y,
                    whole ? from.pixel(x, y)
                          : from.sample({(float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height)}));
            }
        float s = float(side);
        regions.push_back({float(places[i].x) / s, float(places[i].y) / s, float(width) / s, float(height) / s});
    }
    return regions;
}

// For an invalid file, returns the placeholder.
static AssetReader readsPictures(classOf<Texture>, {".png", ".jpg", ".jpeg", ".tga", ".bmp"},
                                 [](const AssetFile& file) -> Keep<Asset> {
                                     try {
                                         return Texture::decode(file.bytes, file.address);
                                     } catch (const std::exception& error) {
                                         logError("{0}", error.what());
                                         return Texture::placeholder().copy();
                                     }
                                 });
static PreloadReader pictureReader({".png", ".jpg", ".jpeg", ".tga", ".bmp"}, [](const AssetFile& file) -> Keep<Asset> {
    return Texture::decode(file.bytes, file.address);
});

}
