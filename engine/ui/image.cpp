/*
 * Reads sprites and atlases from files and turns them into the meshes of images. The readers
 * registered here produce Sprite and SpriteAtlas assets, whose size and uv tell an image which
 * part of a texture to show. The setters of an image compare, store and ask for a redraw; build
 * later picks one of four ways to fill the rectangle: a plain quad, a bordered grid, repeated
 * tiles or a partial fill. Positions and texture coordinates are cut by the same fractions, so a
 * partly filled image is cropped and not squeezed.
 */
#include "engine/ui/image.h"

#include "engine/content/content.h"
#include "engine/graphics/texture.h"
#include "engine/reflect/json.h"
#include "engine/ui/panels.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace engine {

// --- sprites

Vector2 Sprite::size() const {
    // A rect without width or height stands for the whole texture, here and in uv.
    if (rect.width > 0 && rect.height > 0) return {rect.width, rect.height};
    return texture ? Vector2(texture->width(), texture->height()) : Vector2(0);
}

Rect Sprite::uv() const {
    if (!texture || rect.width <= 0 || rect.height <= 0) return {0, 0, 1, 1};
    auto w = float(texture->width()), h = float(texture->height());
    // From pixels to fractions of the texture: {32, 0, 32, 32} in a texture of 128 by 64 gives
    // {0.25, 0, 0.25, 0.5}.
    return {rect.x / w, rect.y / h, rect.width / w, rect.height / h};
}

Keep<Sprite> Sprite::of(Texture& texture) {
    auto sprite = make<Sprite>();
    sprite->name = texture.name;
    sprite->texture = &texture;
    return sprite;
}

Sprite* SpriteAtlas::sprite(const std::string& name) const {
    // With duplicate names, the first sprite in the list wins. Empty entries are skipped.
    for (auto& sprite : sprites)
        if (sprite && sprite->name == name) return sprite;
    return nullptr;
}

// An image file is a sprite by itself. A ".sprite" file describes a part of a texture: {"texture": "ui/board", "rect":
// [0, 0, 32, 32], "border": [8, 8, 8, 8]}. An ".atlas" file lists several sprites with their names.
static Keep<Sprite> readSprite(const Json& json, const std::string& name, const Keep<Texture>& shared) {
    auto sprite = make<Sprite>();
    // An atlas passes its own address as the name, so its entries need a "name" to be told apart
    // by SpriteAtlas::sprite.
    sprite->name = json.value("name", name);
    // A sprite's own texture takes precedence over the one shared by the atlas.
    sprite->texture = json.contains("texture") ? content().load<Texture>(json["texture"].get<std::string>()) : shared;
    if (!sprite->texture) throw Error("{0}: a sprite needs a \"texture\"", name);
    // Reads an array into the given floats. A missing field leaves them as they are, while a wrong
    // number of values throws, so "border" needs exactly four.
    auto list = [&](const char* field, auto... into) {
        if (!json.contains(field)) return;
        const Json& values = json[field];
        if (!values.is_array() || values.size() != sizeof...(into))
            throw Error("{0}: {1} needs {2} numbers", name, field, sizeof...(into));
        size_t i = 0;
        ((*into = values[i++].get<float>()), ...);
    };
    list("rect", &sprite->rect.x, &sprite->rect.y, &sprite->rect.width, &sprite->rect.height);
    list("border", &sprite->border.x, &sprite->border.y, &sprite->border.z, &sprite->border.w);
    list("pivot", &sprite->pivot.x, &sprite->pivot.y);
    sprite->pixelsPerUnit = json.value("pixelsPerUnit", 100.0f);
    static const std::set<std::string_view> known = {"name",  "texture",       "rect",   "border",
                                                     "pivot", "pixelsPerUnit", "comment"};
    // Unknown keys and a rect outside the texture are only logged, and the sprite is still
    // returned.
    for (auto& [key, value] : json.items())
        if (!known.contains(key)) logError("{0}: a sprite has no \"{1}\"", name, key);
    const Rect& part = sprite->rect;
    if (part.x < 0 || part.y < 0 || part.x + part.width > float(sprite->texture->width()) ||
        part.y + part.height > float(sprite->texture->height()))
        logError("{0}: its rect exceeds the texture", name);
    return sprite;
}

static AssetReader readsSprites(classOf<Sprite>, {".png", ".jpg", ".jpeg", ".tga", ".bmp", ".sprite"},
                                [](const AssetFile& file) -> Keep<Asset> {
                                    // The first byte decides and not the extension, so a
                                    // description has to begin with its brace. Anything else is
                                    // decoded as a picture.
                                    if (!file.bytes.empty() && file.bytes[0] == '{')
                                        return readSprite(parseJson(file.text(), file.address), file.address, {});
                                    return Sprite::of(*Texture::decode(file.bytes, file.address));
                                });
static AssetReader readsAtlases(classOf<SpriteAtlas>, {".atlas"}, [](const AssetFile& file) -> Keep<Asset> {
    Json json = parseJson(file.text(), file.address);
    auto atlas = make<SpriteAtlas>();
    atlas->name = file.address;
    // Loaded once for all entries. Without it, each entry has to name a texture or readSprite
    // throws.
    Keep<Texture> shared =
        json.contains("texture") ? content().load<Texture>(json["texture"].get<std::string>()) : Keep<Texture>();
    for (const Json& entry : json.at("sprites")) atlas->sprites.push_back(readSprite(entry, file.address, shared));
    return atlas;
});

// --- images

template <class T> static void change(Graphic& graphic, T& value, const T& now) {
    // An equal value costs no rebuild. Callers adjust the value first: a fill amount of 1.5
    // becomes 1 and changes nothing on a full image.
    if (value == now) return;
    value = now;
    graphic.redraw();
}

void Image::setSprite(Sprite* sprite) {
    if (theSprite == sprite) return;
    theSprite = sprite;
    redraw();
    // layoutSize measures this sprite, so the layout has to be told as well as the drawing.
    Panels::remeasure(*this);
}

void Image::setOverrideSprite(Sprite* sprite) {
    if (swapped == sprite) return;
    swapped = sprite;
    redraw();
}

void Image::setType(Type type) { change(*this, theType, type); }
void Image::setFillAmount(float amount) { change(*this, theFill, clamp01(amount)); }
void Image::setFillMethod(FillMethod method) { change(*this, theMethod, method); }
void Image::setFillOrigin(int origin) { change(*this, theOrigin, origin); }
void Image::setFillClockwise(bool now) { change(*this, clockwise, now); }
void Image::setPreserveAspect(bool keep) { change(*this, keepsAspect, keep); }

float Image::unitsPerPixel() const {
    Canvas* canvas = this->canvas();
    Sprite* sprite = overrideSprite();
    float reference = canvas ? canvas->referencePixelsPerUnit : 100;
    // With a reference of 100, a sprite of 50 pixels per unit gets 2 units for each pixel. Without
    // a sprite or a positive density, the factor is 1.
    return sprite && sprite->pixelsPerUnit > 0 ? reference / sprite->pixelsPerUnit : 1;
}

void Image::setNativeSize() {
    if (theSprite) rectangle().setSize(theSprite->size() * unitsPerPixel());
}

LayoutSize Image::layoutSize(int axis) {
    if (!theSprite) return {0, 0, -1};
    const Vector4& border = theSprite->border;
    bool stretches = theType == Type::Sliced || theType == Type::Tiled;
    // Sliced and tiled images ask only for room for their two borders on the axis, since the rest
    // can take any length. Borders of 8 and 8 count as 16 pixels, however large the sprite is.
    float pixels = !stretches ? theSprite->size()[axis] : axis == 0 ? border.x + border.z : border.y + border.w;
    return {0, pixels * unitsPerPixel(), -1};
}

void Image::build(std::vector<UiMesh>& meshes) {
    UiMesh& mesh = meshes.emplace_back();
    Sprite* sprite = overrideSprite();
    Rect place = rectangle().rect();
    Rect uv = sprite ? sprite->uv() : Rect{0, 0, 1, 1};
    if (sprite) mesh.texture = sprite->texture;
    bool hasBorder = sprite && sprite->border != Vector4(0);
    // A sliced image without borders and a tiled one without a sprite fall through to the quad at
    // the end.
    if (theType == Type::Sliced && hasBorder) return buildSliced(mesh, place, uv);
    if (theType == Type::Tiled && sprite) return buildTiled(mesh, place, uv);
    if (keepsAspect && sprite) {
        Vector2 size = sprite->size();
        if (size.x > 0 && size.y > 0) {
            // The smaller scale makes the whole sprite fit, and the pivot shares out the space
            // left over. A sprite of 64 by 64 in 200 by 100 is scaled to 100 by 100, and a pivot
            // of 0.5 moves it 50 to the right.
            float scale = std::min(place.width / size.x, place.height / size.y);
            Vector2 fitted = size * scale, pivot = rectangle().pivot();
            place = {place.x + (place.width - fitted.x) * pivot.x, place.y + (place.height - fitted.y) * pivot.y,
                     fitted.x, fitted.y};
        }
    }
    // A full image needs no cutting, so it takes the plain quad.
    if (theType == Type::Filled && theFill < 1) return buildFilled(mesh, place, uv);
    mesh.addQuad(place, uv, theColor);
}

// Calculates the positions and texture coordinates of the four edges of a sprite with borders, along one axis.
static void edges(float start, float length, float low, float high, float uvStart, float uvLength, float pixels,
                  float units, float (&at)[4], float (&uvs)[4]) {
    // Borders are in pixels: units scales them for positions, perPixel for texture coordinates.
    // With borders of 8, 2 units per pixel and a length of 100, the positions from 0 are 0, 16, 84
    // and 100. In a sprite 32 pixels wide with coordinates from 0 to 1, they belong to 0, 0.25,
    // 0.75 and 1.
    at[0] = start;
    at[1] = start + low * units;
    at[2] = start + length - high * units;
    at[3] = start + length;
    float perPixel = pixels > 0 ? uvLength / pixels : 0;
    uvs[0] = uvStart;
    uvs[1] = uvStart + low * perPixel;
    uvs[2] = uvStart + uvLength - high * perPixel;
    uvs[3] = uvStart + uvLength;
}

void Image::buildSliced(UiMesh& mesh, const Rect& place, const Rect& uv) {
    const Vector4& border = overrideSprite()->border;
    Vector2 pixels = overrideSprite()->size();
    // The lower limit keeps a multiplier of zero from dividing by zero.
    float units = unitsPerPixel() / std::max(pixelsPerUnitMultiplier, 0.01f), x[4], y[4], u[4], v[4];
    // In a small rectangle the whole border shrinks evenly, so that round corners stay round.
    if (border.x + border.z > 0) units = std::min(units, place.width / (border.x + border.z));
    // Both axes share one factor, so the tighter one decides. Borders of 8 and 8 in a height of 12
    // allow at most 0.75, which puts both inner edges at 6 and leaves no middle.
    if (border.y + border.w > 0) units = std::min(units, place.height / (border.y + border.w));
    edges(place.x, place.width, border.x, border.z, uv.x, uv.width, pixels.x, units, x, u);
    edges(place.y, place.height, border.y, border.w, uv.y, uv.height, pixels.y, units, y, v);
    // i counts columns and k rows. Cells without area, such as those of a missing border or a
    // middle squeezed to nothing, are left out, and the centre depends on fillCenter.
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 3; ++k)
            if ((i != 1 || k != 1 || fillCenter) && x[i + 1] > x[i] && y[k + 1] > y[k])
                mesh.addQuad({x[i], y[k], x[i + 1] - x[i], y[k + 1] - y[k]},
                             {u[i], v[k], u[i + 1] - u[i], v[k + 1] - v[k]}, theColor);
}

void Image::buildTiled(UiMesh& mesh, const Rect& place, const Rect& uv) {
    Vector2 tile = overrideSprite()->size() * unitsPerPixel() / std::max(pixelsPerUnitMultiplier, 0.01f);
    // Without this exit, a sprite of no size would be repeated at the smallest tile size allowed
    // below.
    if (tile.x <= 0 || tile.y <= 0) return;
    tile = glm::max(tile, Vector2(place.width, place.height) / 100.0f); // never more than 10,000 tiles
    // The small tolerance keeps rounding errors from adding a sliver of a tile at the end.
    for (float y = 0; y < place.height - 1e-4f; y += tile.y)
        for (float x = 0; x < place.width - 1e-4f; x += tile.x) {
            // The last tile in a row or column is cut together with its texture coordinates. Tiles
            // of 40 in a width of 100 start at 0, 40 and 80, and the third is 20 wide and shows
            // half of the sprite.
            Vector2 size = glm::min(tile, Vector2(place.width - x, place.height - y));
            mesh.addQuad({place.x + x, place.y + y, size.x, size.y},
                         {uv.x, uv.y, uv.width * size.x / tile.x, uv.height * size.y / tile.y}, theColor);
        }
}

// A radially filled image is the part of the quad between two angles.
void Image::buildFilled(UiMesh& mesh, const Rect& place, const Rect& uv) {
    // The mesh stays in the list, but empty.
    if (theFill <= 0) return;
    // Takes fractions of the quad and cuts place and uv alike. A horizontal fill of 0.25 from
    // origin 1 covers x from 0.75 to 1 and shows that same quarter of the picture.
    auto part = [&](float x, float y, float width, float height) {
        mesh.addQuad(
            {place.x + x * place.width, place.y + y * place.height, width * place.width, height * place.height},
            {uv.x + x * uv.width, uv.y + y * uv.height, width * uv.width, height * uv.height}, theColor);
    };
    if (theMethod == FillMethod::Horizontal) return part(theOrigin == 1 ? 1 - theFill : 0, 0, theFill, 1);
    if (theMethod == FillMethod::Vertical) return part(0, theOrigin == 1 ? 1 - theFill : 0, 1, theFill);

    // The centre of the rotation in the quad (0 to 1), its start and its range in degrees, clockwise from up.
    Vector2 center{0.5f};
    float start, range;
    if (theMethod == FillMethod::Radial360) { // from the middle; origin: bottom, right, top, left
        static constexpr float starts[] = {180, 90, 0, 270};
        // The mask keeps the index between 0 and 3 for any origin, here and in the tables below: 5
        // counts as 1.
        start = starts[theOrigin & 3], range = 360;
    } else if (theMethod == FillMethod::Radial180) { // from the middle of an edge: bottom, left, top, right
        static constexpr Vector2 centers[] = {{0.5f, 0}, {0, 0.5f}, {0.5f, 1}, {1, 0.5f}};
        static constexpr float starts[] = {270, 0, 90, 180};
        center = centers[theOrigin & 3], start = starts[theOrigin & 3], range = 180;
    } else { // from a corner: lower left, upper left, upper right, lower right
        static constexpr Vector2 centers[] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};
        center = centers[theOrigin & 3], start = 90.0f * float(theOrigin & 3), range = 90;
    }
    // The filled part lies at the start of the range when clockwise and at its end otherwise. A
    // quarter of a full turn from 180 goes from 180 to 270, or from 450 to 540 counterclockwise.
    float from = start, to = start + range * theFill;
    if (!clockwise) from = start + range * (1 - theFill), to = start + range;

    // Angles are measured in the unit square, so that half of the range covers half of the image.
    auto edge = [&](float degrees) {
        float a = degrees * toRadians;
        Vector2 d{std::sin(a), std::cos(a)};
        // Finds where a ray from the centre leaves the square by taking the nearest side ahead of
        // it. 10 is longer than any way through the square. From the middle at 90 degrees, the
        // reach is 0.5 and the point is {1, 0.5}.
        float reach = 10;
        for (int i : {0, 1}) {
            // Directions almost parallel to a side are skipped. For a centre on the bottom side, a
            // tiny negative cosine at 90 degrees would otherwise give a reach of 0 and pull the
            // point back to the centre.
            if (d[i] > 1e-6f) reach = std::min(reach, (1 - center[i]) / d[i]);
            if (d[i] < -1e-6f) reach = std::min(reach, -center[i] / d[i]);
        }
        return center + d * reach;
    };
    // Corners inside the angle need a vertex of their own, or the outline would cut straight
    // across them. From the middle, 180 to 270 degrees passes the lower left corner at 225, which
    // gives three turns and two triangles.
    std::vector<float> turns{from};
    for (Vector2 corner : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)}) {
        Vector2 d = corner - center;
        // A corner that is itself the centre has no direction.
        if (d == Vector2(0)) continue;
        float angle = std::atan2(d.x, d.y) * toDegrees;
        // Moves the angle to its first occurrence from the start on, as atan2 gives -135 for the
        // corner at 225. Corners that coincide with an end are dropped, since that end is added
        // anyway.
        for (angle = from + repeat(angle - from, 360); angle < to - 1e-4f; angle += 360)
            if (angle > from + 1e-4f) turns.push_back(angle);
    }
    turns.push_back(to);
    // The corners were found in the order of the quad, but the fan needs them by angle.
    std::sort(turns.begin(), turns.end());
    auto add = [&](Vector2 at) {
        mesh.vertices.push_back({{place.x + at.x * place.width, place.y + at.y * place.height, 0},
                                 theColor,
                                 {uv.x + at.x * uv.width, uv.y + at.y * uv.height}});
    };
    // The fan uses vertex 0 as its centre and counts all vertices, so the mesh has to be empty on
    // entry, as the one from build is.
    add(center);
    for (float turn : turns) add(edge(turn));
    for (uint32_t i = 1; i + 1 < mesh.vertices.size(); ++i)
        for (uint32_t index : {0u, i, i + 1}) mesh.indices.push_back(index);
}

void RawImage::setTexture(Texture* texture) {
    if (theTexture == texture) return;
    theTexture = texture;
    redraw();
}

void RawImage::setUvRect(const Rect& uv) { change(*this, theUv, uv); }

void RawImage::setNativeSize() {
    // Only the part shown counts: a texture 256 wide with a uv width of 0.5 makes the rectangle
    // 128 wide. Unlike for an Image, the canvas's pixels per unit play no role.
    if (theTexture)
        rectangle().setSize(
            Vector2(float(theTexture->width()) * theUv.width, float(theTexture->height()) * theUv.height));
}

void RawImage::build(std::vector<UiMesh>& meshes) {
    meshes.emplace_back().addQuad(rectangle().rect(), theUv, theColor);
    meshes.back().texture = theTexture;
}

}

DESCRIBE(engine::Sprite, engine::Asset) {
    FIELDS(texture, rect, border, pivot, pixelsPerUnit);
    PROPERTIES(size);
    method<&Self::of>("Create");
}

DESCRIBE(engine::SpriteAtlas, engine::Asset) {
    FIELDS(sprites);
    method<&Self::sprite>("GetSprite");
}

DESCRIBE_ENUM(engine::Image::Type, Simple, Sliced, Tiled, Filled);
DESCRIBE_ENUM(engine::Image::FillMethod, Horizontal, Vertical, Radial90, Radial180, Radial360);
DESCRIBE(engine::Image, engine::Graphic) {
    property<&Self::sprite, &Self::setSprite>("sprite").isStored = true;
    // Not marked as stored, unlike the sprite that it covers.
    property<&Self::overrideSprite, &Self::setOverrideSprite>("overrideSprite");
    property<&Self::type, &Self::setType>("type");
    property<&Self::type, &Self::setType>("imageType").isStored = true; // in content, "type" is the name of the class
    property<&Self::fillAmount, &Self::setFillAmount>("fillAmount").isStored = true;
    property<&Self::fillMethod, &Self::setFillMethod>("fillMethod").isStored = true;
    property<&Self::fillOrigin, &Self::setFillOrigin>("fillOrigin").isStored = true;
    property<&Self::fillClockwise, &Self::setFillClockwise>("fillClockwise").isStored = true;
    property<&Self::preserveAspect, &Self::setPreserveAspect>("preserveAspect").isStored = true;
    // These have no setter here that redraws, so a new value shows only when the meshes are next
    // built.
    FIELDS(fillCenter, pixelsPerUnitMultiplier);
    method<&Self::setNativeSize>("SetNativeSize");
}

DESCRIBE(engine::RawImage, engine::Graphic) {
    property<&Self::texture, &Self::setTexture>("texture").isStored = true;
    property<&Self::uvRect, &Self::setUvRect>("uvRect").isStored = true;
    method<&Self::setNativeSize>("SetNativeSize");
}
