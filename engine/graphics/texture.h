#pragma once

#include "engine/core/files.h"
#include "engine/core/maths.h"
#include "engine/core/object.h"

#include <memory>
#include <string_view>

namespace engine {

// What the drawing room keeps beside an asset; it goes with it.
struct GpuSide {
    virtual ~GpuSide() = default;
};

enum class PixelFormat { RGBA8, RGB8, R8, RGBAHalf, RGBAFloat };
enum class FilterMode { Point, Bilinear, Trilinear };
enum class WrapMode { Repeat, Clamp, Mirror };

// A picture. Its pixels stay readable on this side; row 0 is the bottom row.
class Texture : public Asset {
public:
    enum class Kind { Flat, Target, Cube };

    Texture() = default;
    Texture(int width, int height, PixelFormat format = PixelFormat::RGBA8, bool mipMaps = true, bool linear = false);
    static Keep<Texture> decode(const Bytes& file, const std::string& name, bool linear = false); // PNG, JPEG, TGA, BMP
    static Keep<Texture> plain(const Color& color, const std::string& name = "plain");
    static Texture& white();
    static Texture& placeholder(); // loud squares, shown in place of what could not be read
    Keep<Texture> copy() const;

    virtual Kind kind() const { return Kind::Flat; }
    int width() const { return theWidth; }
    int height() const { return theHeight; }
    PixelFormat format() const { return theFormat; }
    int mipCount() const;                    // 1 without mip maps
    bool isLinear() const { return linear; } // holds data instead of colours
    void setLinear(bool data);               // a normal map that was loaded as a picture
    bool isReadable = true;

    FilterMode filter = FilterMode::Bilinear;
    WrapMode wrapU = WrapMode::Repeat, wrapV = WrapMode::Repeat;
    void setWrap(WrapMode wrap) { wrapU = wrapV = wrap; }
    WrapMode wrap() const { return wrapU; }
    int anisotropy = 1;
    float mipBias = 0;

    // Values as stored, 0 to 1 for 8-bit formats. Places past the edge give the edge.
    Color pixel(int x, int y) const;
    void setPixel(int x, int y, const Color& color);
    std::vector<Color> pixels() const;
    std::vector<Color> pixels(int x, int y, int width, int height) const;
    void setPixels(const std::vector<Color>& colors);
    void setPixels(int x, int y, int width, int height, const std::vector<Color>& colors);
    Color sample(Vector2 uv) const;             // bilinear, with the texture's wrapping
    const Bytes& data() const { return bytes; } // level 0 as stored
    Bytes& writeData() { return ++theVersion, bytes; }
    void apply() { ++theVersion; } // what was written is shown from now on; writing marks it by itself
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

// A picture that cameras, copies and immediate drawing draw into. Its pixels are on the GPU: `Drawing::read` fetches
// them.
class RenderTexture : public Texture {
public:
    RenderTexture() = default;
    RenderTexture(int width, int height, int depthBits = 24, PixelFormat format = PixelFormat::RGBA8,
                  bool linear = false, bool mipMaps = false);
    Kind kind() const override { return Kind::Target; }
    int depthBits = 24;             // 0: none
    int samples = 1;                // of each pixel, resolved when drawing into it ends
    void release() { gpu.reset(); } // the GPU's memory; it is made again when needed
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

// Packs pictures into one; regions are 0 to 1, in the order given. Pictures shrink when they would not fit.
std::vector<Rect> packAtlas(Texture& atlas, const std::vector<Keep<Texture>>& pictures, int padding = 10,
                            int largestSide = 2048);

}
