/*
 * Checks that Texture::decode reads good pictures correctly and reports bad ones with an Error.
 * The pictures are built in memory: jpeg() writes a photo, decoding it and calling toPng() gives a
 * PNG, and changed or shortened bytes make the bad files. failure() turns the outcome into text,
 * which is empty if decoding succeeded.
 */
#include "engine/graphics/texture.h"
#include "tests/support/test_world.h"

#include <cstdio>

#include <jpeglib.h>

using namespace engine;

namespace {

// A JPEG that is red above and blue below, in RGB or, if `isPrint`, in CMYK.
Bytes jpeg(int width, int height, bool isPrint = false) {
    jpeg_compress_struct writer{};
    jpeg_error_mgr errors{};
    writer.err = jpeg_std_error(&errors);
    jpeg_create_compress(&writer);
    unsigned char* memory = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&writer, &memory, &size);
    writer.image_width = JDIMENSION(width);
    writer.image_height = JDIMENSION(height);
    writer.input_components = isPrint ? 4 : 3;
    writer.in_color_space = isPrint ? JCS_CMYK : JCS_RGB;
    jpeg_set_defaults(&writer);
    writer.write_Adobe_marker = isPrint;
    jpeg_start_compress(&writer, TRUE);
    for (int y = 0; y < height; ++y) {
        Bytes row;
        for (int x = 0; x < width; ++x) {
            // The same three bytes serve both kinds. In inverted CMYK, 255, 0, 0 is no cyan but
            // full magenta and yellow, which is red too.
            row.insert(row.end(), {uint8_t(y < height / 2 ? 255 : 0), 0, uint8_t(y < height / 2 ? 0 : 255)});
            if (isPrint) row.push_back(255); // the black channel is inverted: 255 is no ink
        }
        uint8_t* at = row.data();
        jpeg_write_scanlines(&writer, &at, 1);
    }
    jpeg_finish_compress(&writer);
    // The buffer and its size are final only after jpeg_finish_compress. libjpeg leaves the buffer
    // to the caller, so it is copied and then freed here.
    Bytes file(memory, memory + size);
    jpeg_destroy_compress(&writer);
    std::free(memory);
    return file;
}

std::string failure(const Bytes& file) {
    try {
        Texture::decode(file, "the picture");
        return "";
    } catch (const Error& error) {
        return error.what();
    }
}

size_t find(const Bytes& file, uint8_t mark) { // position of a JPEG segment
    // Starts behind the two bytes that open the file. A segment's length includes its own two
    // bytes but not the marker: length 16 at position 2 leads to 20. This works only for segments
    // before the compressed data, which has no such lengths.
    for (size_t i = 2; i + 1 < file.size(); i += 2 + size_t(file[i + 2] << 8 | file[i + 3]))
        if (file[i + 1] == mark) return i;
    throw Error("there is no such segment");
}

}

TEST(Picture, PhotosAreUprightWithCorrectColours) {
    for (bool isPrint : {false, true}) {
        auto texture = Texture::decode(jpeg(16, 32, isPrint), "photo");
        ASSERT_EQ(texture->width(), 16);
        ASSERT_EQ(texture->height(), 32);
        Color below = texture->pixel(3, 2), above = texture->pixel(3, 29); // row 0 is the lowest
        EXPECT_GT(below.b, 0.9f);
        EXPECT_LT(below.r, 0.1f);
        EXPECT_GT(above.r, 0.9f);
        EXPECT_LT(above.b, 0.1f);
        EXPECT_EQ(above.a, 1);
    }
}

TEST(Picture, MaliciousFilesAreRefused) {
    Bytes good = jpeg(16, 32), large = good, codes = good;
    size_t size = find(good, 0xc0) + 5; // height, width
    // These are the high bytes of two big-endian numbers: height 0x0020 becomes 0x4020 = 16416 and
    // width 0x0010 becomes 0x4010 = 16400.
    large[size] = large[size + 2] = 0x40;
    EXPECT_EQ(failure(large), "the picture is too large a picture: 16400 by 16416")
        << "a small file must not allocate a gigabyte";
    size_t table = find(good, 0xc4) + 5;
    for (size_t i = 0; i < 16; ++i) codes[table + i] = 255; // more codes than a table has room for
    EXPECT_NE(failure(codes), "");
    Bytes png = Texture::decode(good, "photo")->toPng(), strip = png;
    // The width of a PNG is at bytes 16 to 19, so 0x10 becomes 0x4110 = 16656. The header's
    // checksum no longer fits, yet the message must be about the size.
    strip[16 + 2] = 0x41;
    EXPECT_EQ(failure(strip), "the picture is too large a picture: 16656 by 32") << "no GPU supports this size";
    png[16 + 2] = png[20 + 2] = 0x40;
    EXPECT_NE(failure(png).find("too large"), std::string::npos) << failure(png);

    chance().setSeed(5);
    for (int i = 0; i < 3000; ++i) {
        Bytes bad = good;
        for (int k = 0; k < 4; ++k) bad[size_t(chance().range(2, int(bad.size())))] = uint8_t(chance().range(0, 256));
        // The result is ignored because some changed files still decode. What counts is that
        // nothing crashes and no other exception escapes.
        failure(bad);
    }
}

// stb_image and libjpeg show zeros or the last pixels instead of what is missing.
TEST(Picture, DamagedFilesAreReported) {
    Bytes photo = jpeg(16, 32), png = Texture::decode(photo, "photo")->toPng();
    Bytes tga(18 + 16 * 32 * 3, 200); // header, pixels
    std::fill_n(tga.begin(), 18, uint8_t(0));
    tga[2] = 2, tga[12] = 16, tga[14] = 32, tga[16] = 24; // uncompressed, width, height, bits
    for (auto& [kind, good] : std::map<std::string, Bytes>{{"JPEG", photo}, {"PNG", png}, {"TGA", tga}}) {
        EXPECT_EQ(failure(good), "") << kind;
        for (size_t length = 0; length < good.size(); ++length)
            EXPECT_NE(failure(Bytes(good.begin(), good.begin() + ptrdiff_t(length))), "") << kind << " of " << length;
    }
    Bytes empty(64); // a BMP file without pixels
    // Pixels would start at 54, after headers of 14 and 40 bytes. Width and height, at 18 and 22,
    // stay 0.
    empty[0] = 'B', empty[1] = 'M', empty[10] = 54, empty[14] = 40, empty[26] = 1, empty[28] = 32;
    EXPECT_EQ(failure(empty), "the picture is an empty picture");
    for (size_t i = 0; i < png.size(); ++i) {
        Bytes bad = png;
        // Flipping a bit changes the byte whatever its value, so each round really damages the
        // file.
        bad[i] ^= 4;
        EXPECT_NE(failure(bad), "") << i;
    }
    png.resize(png.size() / 2);
    EXPECT_EQ(failure(png), "the picture is cut short");
}
