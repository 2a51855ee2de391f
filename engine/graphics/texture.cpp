/*
 * Holds the pixels of textures in main memory and converts them between Color and the bytes of
 * each format. Pixels lie row by row without gaps, and bytesPerPixel gives the step from one to
 * the next. The writing methods go through store, while pixels and sample read through pixel.
 * Writing pixels raises theVersion; changing the size or format also discards the gpu object.
 * Render textures and cube maps reuse the base class's fields, and the descriptions at the end
 * register the classes and their methods by name.
 */
#include "engine/graphics/texture.h"

#include "engine/core/error.h"
#include "engine/reflect/describe.h"

#include <glm/gtc/packing.hpp>

#include <algorithm>
#include <cmath>

namespace engine {

int bytesPerPixel(PixelFormat format) {
    // Indexed by the enum's value, so the order must match PixelFormat and a new format needs an
    // entry here.
    static constexpr int sizes[] = {4, 3, 1, 8, 16};
    return sizes[int(format)];
}

Texture::Texture(int width, int height, PixelFormat format, bool mipMaps, bool linear)
    : theWidth(width), theHeight(height), theFormat(format), mipMaps(mipMaps), linear(linear) {
    // Zero is allowed here and leaves bytes empty, which is why the methods that access pixels
    // test for that.
    if (width < 0 || height < 0 || width > 16384 || height > 16384)
        throw Error("a texture can't have {0} by {1} pixels", width, height);
    // Multiplied as size_t, because 16384 by 16384 pixels of 16 bytes make 2^32 bytes, more than a
    // 32-bit int can hold.
    bytes.resize(size_t(width) * size_t(height) * size_t(bytesPerPixel(format)));
}

Keep<Texture> Texture::plain(const Color& color, const std::string& name) {
    auto texture = make<Texture>(4, 4, PixelFormat::RGBA8, false);
    // The 16 colours match the 4 by 4 pixels; setPixels would throw if there were fewer.
    texture->setPixels(std::vector<Color>(16, color));
    texture->name = name;
    return texture;
}

Texture& Texture::white() {
    // Created at the first call and then shared by all callers, so a change to it would show
    // everywhere it is used.
    static Keep<Texture> white = plain({1, 1, 1, 1}, "white");
    return *white;
}

Texture& Texture::placeholder() {
    static Keep<Texture> squares = [] {
        auto made = make<Texture>(64, 64);
        // Makes squares of 8 by 8 pixels. Pixel (8, 0) gives (1 + 0) % 2 = 1 and is magenta; (8,
        // 8) gives 2 % 2 = 0 and is dark.
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x)
                made->setPixel(x, y, (x / 8 + y / 8) % 2 ? Color{1, 0, 1, 1} : Color{0.1f, 0.1f, 0.1f, 1});
        made->name = "placeholder";
        return made;
    }();
    return *squares;
}

Keep<Texture> Texture::copy() const {
    auto made = make<Texture>();
    made->copyFrom(*this);
    return made;
}

void Texture::copyFrom(const Texture& other) {
    name = other.name;
    theWidth = other.theWidth, theHeight = other.theHeight;
    theFormat = other.theFormat, mipMaps = other.mipMaps, linear = other.linear;
    bytes = other.bytes;
    filter = other.filter, wrapU = other.wrapU, wrapV = other.wrapV;
    anisotropy = other.anisotropy, mipBias = other.mipBias;
    gpu.reset();
    // Counts on from this texture's own version instead of taking over the other's, so the number
    // differs from the one before the copy.
    ++theVersion;
}

// The longer side decides: 256 by 64 pixels give log2(256) + 1 = 9 levels. The 1 in the maximum
// avoids the logarithm of zero for an empty texture.
int Texture::mipCount() const { return mipMaps ? int(std::log2(std::max({theWidth, theHeight, 1}))) + 1 : 1; }
void Texture::setLinear(bool data) {
    if (linear == data) return;
    linear = data;
    // The bytes stay as they are, so only the gpu object is discarded and the version doesn't
    // change.
    gpu.reset();
}

bool Texture::resize(int width, int height) { return resize(width, height, theFormat, mipMaps); }
bool Texture::resize(int width, int height, PixelFormat format, bool withMipMaps) {
    // Unlike the constructor, this refuses a size of zero, and it returns false instead of
    // throwing. The texture is then unchanged.
    if (width <= 0 || height <= 0 || width > 16384 || height > 16384) return false;
    theWidth = width, theHeight = height, theFormat = format, mipMaps = withMipMaps;
    // The old pixels are not scaled or kept: all bytes become zero. A render target's bytes are
    // left alone.
    if (kind() != Kind::Target) bytes.assign(size_t(width) * size_t(height) * size_t(bytesPerPixel(format)), 0);
    gpu.reset();
    ++theVersion;
    return true;
}

static float fromByte(uint8_t value) { return float(value) / 255; }
// Called for each painted texel, so it has to be fast. The sum is a double, because a float sum could round up.
static uint8_t toByte(float value) {
    // The comparison is false for NaN, so NaN becomes 0 like negative values do. Adding a half
    // below rounds to the nearest byte: 0.5 gives 127.5 + 0.5 = 128.
    float inside = value > 0 ? std::min(value, 1.0f) : 0;
    return uint8_t(double(inside * 255) + 0.5);
}

Color Texture::pixel(int x, int y) const {
    if (bytes.empty()) return {};
    // Coordinates outside the texture read the nearest edge pixel, whereas setPixel ignores them
    // and pixels throws.
    x = std::clamp(x, 0, theWidth - 1), y = std::clamp(y, 0, theHeight - 1);
    // In an RGBA8 texture 10 pixels wide, pixel (3, 2) starts at byte (2 * 10 + 3) * 4 = 92.
    const uint8_t* at = bytes.data() + (size_t(y) * size_t(theWidth) + size_t(x)) * size_t(bytesPerPixel(theFormat));
    switch (theFormat) {
    case PixelFormat::RGBA8: return {fromByte(at[0]), fromByte(at[1]), fromByte(at[2]), fromByte(at[3])};
    case PixelFormat::RGB8: return {fromByte(at[0]), fromByte(at[1]), fromByte(at[2]), 1};
    case PixelFormat::R8: return {fromByte(at[0]), 0, 0, 1};
    case PixelFormat::RGBAHalf: {
        uint16_t half[4];
        // Copied with memcpy, because reading the bytes through a pointer to another type would
        // break the aliasing rules.
        std::memcpy(half, at, sizeof half);
        return {glm::unpackHalf1x16(half[0]), glm::unpackHalf1x16(half[1]), glm::unpackHalf1x16(half[2]),
                glm::unpackHalf1x16(half[3])};
    }
    case PixelFormat::RGBAFloat: {
        Color color;
        std::memcpy(&color, at, sizeof color);
        return color;
    }
    }
    return {};
}

static void store(uint8_t* at, PixelFormat format, const Color& c) {
    switch (format) {
    // The cases run from four channels down to one and fall through on purpose, each adding the
    // bytes that the next lacks. Reordering them would write the wrong channels. Only these byte
    // formats limit values to the range from 0 to 1.
    case PixelFormat::RGBA8: at[3] = toByte(c.a); [[fallthrough]];
    case PixelFormat::RGB8: at[2] = toByte(c.b), at[1] = toByte(c.g); [[fallthrough]];
    case PixelFormat::R8: at[0] = toByte(c.r); break;
    case PixelFormat::RGBAHalf: {
        uint16_t half[4] = {glm::packHalf1x16(c.r), glm::packHalf1x16(c.g), glm::packHalf1x16(c.b),
                            glm::packHalf1x16(c.a)};
        std::memcpy(at, half, sizeof half);
        break;
    }
    case PixelFormat::RGBAFloat: std::memcpy(at, &c, sizeof c); break;
    }
}

void Texture::setPixel(int x, int y, const Color& color) {
    // Without this test, a pixel outside would be written into another row or beyond the buffer.
    if (x < 0 || y < 0 || x >= theWidth || y >= theHeight || bytes.empty()) return;
    store(bytes.data() + (size_t(y) * size_t(theWidth) + size_t(x)) * size_t(bytesPerPixel(theFormat)), theFormat,
          color);
    ++theVersion;
}

std::vector<Color> Texture::pixels() const { return pixels(0, 0, theWidth, theHeight); }
std::vector<Color> Texture::pixels(int x, int y, int width, int height) const {
    // Also throws for a texture without bytes, even if the requested area is empty.
    if (!isReadable || bytes.empty())
        throw Error("the pixels of {0} can't be read", name.empty() ? "this texture" : name);
    if (x < 0 || y < 0 || width < 0 || height < 0 || x + width > theWidth || y + height > theHeight)
        throw Error("{0} has {1} by {2} pixels", name, theWidth, theHeight);
    std::vector<Color> colors;
    colors.reserve(size_t(width) * size_t(height));
    // The colours come out row by row, in the order in which setPixels expects them.
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) colors.push_back(pixel(x + column, y + row));
    return colors;
}
void Texture::setPixels(const std::vector<Color>& colors) { setPixels(0, 0, theWidth, theHeight, colors); }
void Texture::setPixels(int x, int y, int width, int height, const std::vector<Color>& colors) {
    if (x < 0 || y < 0 || width < 0 || height < 0 || x + width > theWidth || y + height > theHeight || bytes.empty())
        throw Error("{0} has {1} by {2} pixels", name.empty() ? "this texture" : name, theWidth, theHeight);
    // Both checks come before the first write, so a failed call changes nothing. Surplus colours
    // are ignored.
    if (colors.size() < size_t(width) * size_t(height))
        throw Error("{0} by {1} pixels need as many colours, not {2}", width, height, colors.size());
    size_t size = size_t(bytesPerPixel(theFormat));
    // The rows of the list are as wide as the area, not the texture. For an area 2 wide at (5, 1),
    // colour 3 is row 1, column 1 and goes to pixel (6, 2).
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column)
            store(bytes.data() + (size_t(y + row) * size_t(theWidth) + size_t(x + column)) * size, theFormat,
                  colors[size_t(row) * size_t(width) + size_t(column)]);
    ++theVersion;
}

// Maps any pixel index into the range from 0 to size - 1. The size must be positive, or the
// remainder would divide by zero.
static int wrapped(int at, int size, WrapMode wrap) {
    if (wrap == WrapMode::Clamp) return std::clamp(at, 0, size - 1);
    int turn = wrap == WrapMode::Mirror ? 2 * size : size;
    // The remainder of a negative number is negative or zero in C++, so a turn is added. With size
    // 4 and Repeat, -1 becomes 3.
    at = (at % turn + turn) % turn;
    // Only Mirror gets past the size here. With size 4 a turn is 8, so 5 becomes 8 - 1 - 5 = 2,
    // and -1 becomes 7 and then 0.
    return at < size ? at : turn - 1 - at;
}

Color Texture::sample(Vector2 uv) const {
    if (bytes.empty() || !std::isfinite(uv.x) || !std::isfinite(uv.y)) return {};
    // Keeps distant coordinates within the first repetitions, so that they fit into an integer.
    auto near = [](float at, WrapMode wrap) {
        // Two repetitions are a full period of Mirror and a multiple of Repeat's, so the remainder
        // doesn't change the result. It keeps its sign, which wrapped handles.
        return wrap == WrapMode::Clamp ? std::clamp(at, -1.0f, 2.0f) : std::fmod(at, 2.0f);
    };
    // Pixel centres lie at half coordinates, hence the shift. With a width of 4, u = 0.5 gives x =
    // 1.5, halfway between pixels 1 and 2.
    float x = near(uv.x, wrapU) * float(theWidth) - 0.5f, y = near(uv.y, wrapV) * float(theHeight) - 0.5f;
    // Adding the half back selects the pixel that contains the coordinate: x = 1.5 gives pixel 2.
    if (filter == FilterMode::Point)
        return pixel(wrapped(int(std::floor(x + 0.5f)), theWidth, wrapU),
                     wrapped(int(std::floor(y + 0.5f)), theHeight, wrapV));
    // Bilinear and Trilinear both end up here and blend the same four pixels, because no mip
    // levels are read. Rounding down, not towards zero, keeps the weights from 0 to 1 for negative
    // positions too.
    int left = int(std::floor(x)), bottom = int(std::floor(y));
    auto at = [&](int dx, int dy) {
        return pixel(wrapped(left + dx, theWidth, wrapU), wrapped(bottom + dy, theHeight, wrapV));
    };
    float across = x - float(left), above = y - float(bottom);
    return lerp(lerp(at(0, 0), at(1, 0), across), lerp(at(0, 1), at(1, 1), across), above);
}

RenderTexture::RenderTexture(int width, int height, int depthBits, PixelFormat format, bool linear, bool withMipMaps)
    : depthBits(depthBits) {
    if (width <= 0 || height <= 0 || width > 16384 || height > 16384)
        throw Error("a render texture can't have {0} by {1} pixels", width, height);
    // These fields belong to the base class, so they can't stand in the initializer list.
    theWidth = width, theHeight = height, theFormat = format, this->linear = linear, mipMaps = withMipMaps;
    wrapU = wrapV = WrapMode::Clamp;
}

CubeMap::CubeMap(int size, PixelFormat format, bool withMipMaps) {
    theWidth = theHeight = size, theFormat = format, mipMaps = withMipMaps;
    wrapU = wrapV = WrapMode::Clamp;
}

void CubeMap::setFace(int face, const Texture& from) {
    if (face < 0 || face > 5) throw Error("a cube has no face {0}", face);
    if (from.width() != theWidth || from.height() != theHeight)
        throw Error("a face of this cube needs {0} by {0} pixels", theWidth);
    // The face takes its format and linear setting from the cube, not from the source. The pixels
    // pass through Color, so the source may have another format.
    faces[face] = make<Texture>(theWidth, theWidth, theFormat, false, linear);
    faces[face]->setPixels(from.pixels());
    ++theVersion;
}

}

using namespace engine;
// These functions each pick one overload of pixels, so that both can be described under the same
// name.
static std::vector<Color> allPixels(Texture& t) { return t.pixels(); }
static std::vector<Color> somePixels(Texture& t, int x, int y, int width, int height) {
    return t.pixels(x, y, width, height);
}

DESCRIBE_ENUM(engine::PixelFormat, RGBA8, RGB8, R8, RGBAHalf, RGBAFloat);
DESCRIBE_ENUM(engine::FilterMode, Point, Bilinear, Trilinear);
DESCRIBE_ENUM(engine::WrapMode, Repeat, Clamp, Mirror);
DESCRIBE(engine::Texture, engine::Asset) {
    // The defaults belong to the last three parameters; the width and height have to be given.
    constructor<int, int, PixelFormat, bool, bool>().defaults(PixelFormat::RGBA8, true, false);
    PROPERTIES(width, height, format, mipCount);
    property<&Self::isLinear, &Self::setLinear>("isLinear");
    FIELDS(isReadable, filter, wrapU, wrapV);
    property<&Self::wrap, &Self::setWrap>("wrap");
    FIELDS(anisotropy, mipBias);
    method<&Self::pixel>("GetPixel");
    method<&Self::setPixel>("SetPixel");
    extension<allPixels>("GetPixels");
    extension<somePixels>("GetPixels");
    method<Args<const std::vector<Color>&>::of(&Self::setPixels)>("SetPixels");
    method<Args<int, int, int, int, const std::vector<Color>&>::of(&Self::setPixels)>("SetPixels");
    method<&Self::sample>("Sample");
    method<&Self::apply>("Apply");
    // This form keeps the format and the mipmap setting.
    method<Args<int, int>::of(&Self::resize)>("Resize");
    method<&Self::copy>("Copy");
    method<&Self::white>("White");
}
DESCRIBE(engine::RenderTexture, engine::Texture) {
    // The order of the last two differs from Texture's constructor: linear comes before the
    // mipmaps here.
    constructor<int, int, int, PixelFormat, bool, bool>().defaults(24, PixelFormat::RGBA8, false, false);
    FIELDS(depthBits, samples);
    method<&Self::release>("Release");
}
DESCRIBE(engine::CubeMap, engine::Texture) {
    constructor<int, PixelFormat, bool>().defaults(PixelFormat::RGBA8, true);
    method<&Self::setFace>("SetFace");
}
