#pragma once

#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <memory>
#include <string_view>

namespace engine {

// The GPU data of an asset; destroyed with the asset.
struct GpuSide {
    virtual ~GpuSide() = default;
};

enum class PixelFormat { RGBA8, RGB8, R8, RGBAHalf, RGBAFloat };
enum class FilterMode { Point, Bilinear, Trilinear };
enum class WrapMode { Repeat, Clamp, Mirror };

// An image. Its pixels stay readable in main memory; row 0 is the bottom row.
class Texture : public Asset {
public:
    enum class Kind { Flat, Target, Cube };

    Texture() = default;
    Texture(int width, int height, PixelFormat format = PixelFormat::RGBA8, bool mipMaps = true, bool linear = false);
    static Keep<Texture> decode(const Bytes& file, const std::string& name, bool linear = false); // PNG, JPEG, TGA, BMP
    static Keep<Texture> plain(const Color& color, const std::string& name = "plain");
    static Texture& white();
    static Texture& placeholder(); // magenta squares, shown in place of an unreadable file
    Keep<Texture> copy() const;
    void copyFrom(const Texture& other);

    virtual Kind kind() const { return Kind::Flat; }
    int width() const { return theWidth; }
    int height() const { return theHeight; }
    PixelFormat format() const { return theFormat; }
    int mipCount() const;                    // 1 without mip maps
    bool isLinear() const { return linear; } // holds data instead of colours
    void setLinear(bool data);               // for data, such as a normal map, that was loaded as colours
    bool isReadable = true;

    FilterMode filter = FilterMode::Bilinear;
    WrapMode wrapU = WrapMode::Repeat, wrapV = WrapMode::Repeat;
    void setWrap(WrapMode wrap) { wrapU = wrapV = wrap; }
    WrapMode wrap() const { return wrapU; }
    int anisotropy = 1;
    float mipBias = 0;

    // Returns the stored value, 0 to 1 for 8-bit formats. Outside the texture, returns the pixel at its edge.
    Color pixel(int x, int y) const;
    void setPixel(int x, int y, const Color& color);
    std::vector<Color> pixels() const;
    std::vector<Color> pixels(int x, int y, int width, int height) const;
    void setPixels(const std::vector<Color>& colors);
    void setPixels(int x, int y, int width, int height, const std::vector<Color>& colors);
    Color sample(Vector2 uv) const;             // bilinear, with the texture's wrapping
    const Bytes& data() const { return bytes; } // level 0 as stored
    Bytes& writeData() { return ++theVersion, bytes; }
    void apply() { ++theVersion; } // marks the texture for upload, as each write does by itself
    bool resize(int width, int height);
    bool resize(int width, int height, PixelFormat format, bool mipMaps);

    Bytes toPng() const;

    uint32_t version() const { return theVersion; }
    mutable std::unique_ptr<GpuSide> gpu;

protected:
    int theWidth = 0, theHeight = 0;
    PixelFormat theFormat = PixelFormat::RGBA8;
    bool mipMaps = false, linear = false;
    Bytes bytes;
    uint32_t theVersion = 1;
};
int bytesPerPixel(PixelFormat format);

// A texture that cameras, copies and immediate drawing draw into. Its pixels are on the GPU; `Drawing::read` fetches
// them.
class RenderTexture : public Texture {
public:
    RenderTexture() = default;
    RenderTexture(int width, int height, int depthBits = 24, PixelFormat format = PixelFormat::RGBA8,
                  bool linear = false, bool mipMaps = false);
    Kind kind() const override { return Kind::Target; }
    int depthBits = 24;             // 0: no depth buffer
    int samples = 1;                // per pixel; resolved when the texture is read
    void release() { gpu.reset(); } // frees the GPU's memory, which is allocated again when needed
};

// Six square faces: right, left, up, down, forward, back.
class CubeMap : public Texture {
public:
    CubeMap() = default;
    explicit CubeMap(int size, PixelFormat format = PixelFormat::RGBA8, bool mipMaps = true);
    Kind kind() const override { return Kind::Cube; }
    void setFace(int face, const Texture& from);
    const Texture* face(int face) const { return faces[face]; }

private:
    Keep<Texture> faces[6];
};

// Packs textures into one and returns their regions in it, 0 to 1, in the given order. Textures that don't fit are
// scaled down.
std::vector<Rect> packAtlas(Texture& atlas, const std::vector<Keep<Texture>>& pictures, int padding = 10,
                            int largestSide = 2048);

}
