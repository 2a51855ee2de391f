/*
 * Gives a renderer's material its own texture and draws discs, lines and strokes on skin into the
 * bytes of it. Painting, counting and cleaning share `own`, which `picture` creates on first need,
 * either as a copy of the material's texture or filled with one colour. `paint` and
 * `paintTriangle` mix colour into texels and pass the touched box to `markPainted`; `clean` later
 * restores just those tiles. Texels are addressed as four bytes each, so `pictureToCopy` accepts
 * no other format.
 */
#include "engine/graphics/painting.h"

#include <algorithm>

namespace engine {

// `onStart` and `picture` both choose through this function, so they agree on what gets copied.
// Null means that nothing is suitable, which includes a width of exactly 8, and `picture` then
// makes a plain texture.
static Texture* pictureToCopy(const Material* material, Property property) {
    Texture* given = material ? material->getTexture(property) : nullptr;
    bool fits =
        given && given->kind() == Texture::Kind::Flat && given->format() == PixelFormat::RGBA8 && given->width() > 8;
    return fits ? given : nullptr;
}

void Paintable::onStart() {
    auto* renderer = object().get<Renderer>();
    const Texture* given =
        renderer && !own ? pictureToCopy(renderer->sharedMaterial(slot), Property(property)) : nullptr;
    if (!given) return;
    // The job captures the width and height by value, so it needs neither this component nor the
    // given texture while it runs.
    sheet = inPool([width = given->width(), height = given->height()] { return make<Texture>(width, height); });
}

Texture* Paintable::picture() {
    auto* renderer = object().get<Renderer>();
    // Once created, the copy is returned even if the renderer is gone.
    if (own || !renderer) return own;
    Material* material = renderer->material(slot);
    if (!material) {
        renderer->setSharedMaterial(Material::of("Lit"), slot);
        material = renderer->material(slot);
    }
    if (Texture* given = pictureToCopy(material, Property(property))) {
        // Doesn't wait for the pool: if the sheet isn't ready, a texture is made here and the task
        // is let go.
        own = sheet.isDone() ? sheet.result() : make<Texture>();
        sheet = {};
        own->copyFrom(*given);
        // `clean` copies from this texture, so it must be kept as long as `own` is used. Null
        // stands for a plain ground.
        unpainted = given;
    } else {
        own = make<Texture>(size, size);
        own->setPixels(std::vector<Color>(size_t(size) * size_t(size), ground));
    }
    material->setTexture(Property(property), own);
    return own;
}

// Mixes a colour into a texel with four bytes.
static void mix(uint8_t* texel, const Color& color, float share) {
    const float wanted[] = {color.r * 255, color.g * 255, color.b * 255, color.a * 255};
    // A share of 0 leaves the texel as it is. Adding 0.5 makes the cast round: halfway from 255 to
    // 0 is 127.5, which becomes 128. The clamp keeps 255.5 from overflowing the byte.
    for (int part = 0; part < 4 && share > 0; ++part)
        texel[part] = uint8_t(std::clamp(lerp(float(texel[part]), wanted[part], share) + 0.5f, 0.0f, 255.0f));
}

void Paintable::markPainted(int left, int low, int right, int high) {
    // Rounds up, so 100 texels give (100 + 63) / 64 = 2 columns. `clean` must count the columns in
    // the same way.
    size_t columns = size_t((own->width() + tile - 1) / tile);
    paintedTiles.resize(columns * size_t((own->height() + tile - 1) / tile));
    // `high` is exclusive: low 60 and high 70 mark rows 0 and 1, because 64 is below 70 and 128
    // isn't.
    for (int row = low / tile; row * tile < high; ++row)
        for (int column = left / tile; column * tile < right; ++column)
            paintedTiles[size_t(row) * columns + size_t(column)] = true;
}

void Paintable::paint(const Vector2& uv, float radius, const Color& color) {
    Texture* target = picture();
    if (!target) return;
    int width = target->width(), height = target->height();
    Vector2 middle(uv.x * float(width), uv.y * float(height));
    // The width scales the radius in both directions, so the disc stays round in texels on an
    // oblong texture. The minimum keeps a tiny radius visible.
    float reach = std::max(radius * float(width), 0.75f);
    int left = std::max(int(middle.x - reach), 0), right = std::min(int(middle.x + reach) + 1, width);
    int low = std::max(int(middle.y - reach), 0), high = std::min(int(middle.y + reach) + 1, height);
    // Coordinates outside the texture aren't wrapped around. A disc wholly beyond an edge gives an
    // empty box here.
    if (left >= right || low >= high) return;
    Bytes& bytes = target->writeData(); // four per texel, as created by `picture`
    for (int y = low; y < high; ++y) {
        uint8_t* texel = &bytes[(size_t(y) * size_t(width) + size_t(left)) * 4];
        for (int x = left; x < right; ++x, texel += 4) {
            float away = length(Vector2(float(x) + 0.5f, float(y) + 0.5f) - middle);
            // With a reach of 5, the share is 1 up to a distance of 4.5, 0.5 at 5 and 0 from 5.5
            // on: a soft edge one texel wide.
            mix(texel, color, clamp01(reach - away + 0.5f));
        }
    }
    markPainted(left, low, right, high);
}

// Restores only the painted tiles, because a skin's texture is large and the drawing on it small.
void Paintable::clean() {
    if (!own) return;
    int width = own->width(), height = own->height(), columns = (width + tile - 1) / tile;
    for (size_t i = 0; i < paintedTiles.size(); ++i) {
        if (!paintedTiles[i]) continue;
        // For a width of 100 there are 2 columns, so tile 3 starts at texel 64, 64 and is only 36
        // texels wide.
        int left = int(i) % columns * tile, low = int(i) / columns * tile, across = std::min(tile, width - left),
            high = std::min(low + tile, height);
        if (!unpainted)
            own->setPixels(left, low, across, high - low,
                           std::vector<Color>(size_t(across) * size_t(high - low), ground));
        for (int y = low; unpainted && y < high; ++y) {
            size_t at = (size_t(y) * size_t(width) + size_t(left)) * 4;
            std::copy_n(unpainted->data().begin() + ptrdiff_t(at), size_t(across) * 4,
                        own->writeData().begin() + ptrdiff_t(at));
        }
    }
    paintedTiles.clear();
}

void Paintable::paintLine(const Vector2& from, const Vector2& to, float radius, const Color& color) {
    // Discs lie about half a radius apart: a length of 1 with radius 0.25 gives 8 steps. Equal
    // ends still give one disc.
    int steps = std::clamp(int(length(to - from) / std::max(radius / 2, 1e-4f)), 1, 1000);
    // Starts at 1, so `from` gets no disc of its own and joined lines don't mix the colour in
    // twice there.
    for (int i = 1; i <= steps; ++i) paint(from + (to - from) * (float(i) / float(steps)), radius, color);
}

// Relies on the checks in `paintOnSkin`: the skin, its mesh, one texture coordinate per vertex and
// `own` must exist.
void Paintable::paintTriangle(const Stroke& stroke, const SkinTriangle& triangle) {
    const auto& [index, corners] = triangle;
    const Mesh& mesh = *object().get<SkinnedMeshRenderer>()->sharedMesh;
    Vector3 face = cross(corners[1] - corners[0], corners[2] - corners[0]);
    if (dot(face, stroke.normal) <= 0) return; // the inner side of cloth, or another limb
    Bounds box{corners[0], Vector3(0)}, line{stroke.from, Vector3(0)};
    box.include(corners[1]), box.include(corners[2]), line.include(stroke.to);
    line.extents += Vector3(2 * stroke.radius);
    if (!line.intersects(box)) return;
    int width = own->width(), height = own->height();
    Vector2 at[3], low(1e30f), high(-1e30f); // in texels
    for (size_t i = 0; i < 3; ++i) {
        at[i] = mesh.uv[0][mesh.triangles()[index * 3 + i]] * Vector2(float(width), float(height));
        low = glm::min(low, at[i]), high = glm::max(high, at[i]);
    }
    auto crossed = [](const Vector2& a, const Vector2& b) { return a.x * b.y - a.y * b.x; };
    float area = crossed(at[1] - at[0], at[2] - at[0]);
    if (std::abs(area) < 1e-4f) return; // has no texture of its own
    // Both cross products are twice an area, so the factor cancels out: 0.0004 square metres over
    // 400 square texels is 0.001 metres per texel.
    float texel = std::sqrt(length(face) / std::abs(area)), reach = std::max(stroke.radius, 0.75f * texel); // metres
    constexpr float border = 1.5f; // texels around the triangle that also show at its edge
    int left = std::max(int(low.x - border), 0), right = std::min(int(high.x + border) + 1, width);
    int bottom = std::max(int(low.y - border), 0), top = std::min(int(high.y + border) + 1, height);
    Vector3 way = stroke.to - stroke.from;
    uint8_t* bytes = own->writeData().data();
    for (int y = bottom; y < top; ++y)
        for (int x = left; x < right; ++x) {
            Vector2 middle(float(x) + 0.5f, float(y) + 0.5f);
            // Each share is the area opposite a corner. Dividing by the signed `area` makes them
            // positive inside, also where the texture is mirrored. Outside, at least one is
            // negative.
            Vector3 shares(crossed(at[1] - middle, at[2] - middle), crossed(at[2] - middle, at[0] - middle), 0);
            shares /= area, shares.z = 1 - shares.x - shares.y;
            // Pulls the shares back into the triangle to measure how far outside the texel is. The
            // shares add up to 1, so the sum of the positive ones can't be zero.
            Vector3 inside = glm::max(shares, Vector3(0));
            inside /= inside.x + inside.y + inside.z;
            if (distance(at[0] * inside.x + at[1] * inside.y + at[2] * inside.z, middle) > border) continue;
            // In the triangle's plane, also beside the triangle; otherwise the line would get barbs there.
            Vector3 point = corners[0] * shares.x + corners[1] * shares.y + corners[2] * shares.z;
            // Clamping gives the stroke round ends, and the minimum avoids dividing by zero when
            // both ends are equal.
            float along = clamp01(dot(point - stroke.from, way) / std::max(dot(way, way), 1e-12f));
            float away = distance(point, stroke.from + way * along);
            mix(bytes + (size_t(y) * size_t(width) + size_t(x)) * 4, stroke.color,
                clamp01((reach - away) / texel + 0.5f));
        }
    // Marks the whole box, even if few texels changed; restoring an unpainted tile does no harm.
    markPainted(left, bottom, right, top);
}

void Paintable::paintOnSkin(const SkinPoint& from, const SkinPoint& to, float radius, const Color& color) {
    constexpr float longest = 0.005f; // metres: longer lines are split to follow the skin's shape
    constexpr float above = 0.003f;   // metres above the skin, so that the outer side of cloth is the nearest
    constexpr int maxPieces = 200;
    auto* skin = object().get<SkinnedMeshRenderer>();
    if (!skin || !skin->sharedMesh || to.triangle < 0 || !picture()) return;
    const Mesh& mesh = *skin->sharedMesh;
    if (mesh.uv[0].size() != mesh.vertices.size() || slot < 0 || slot >= mesh.submeshCount()) return;
    const Submesh& part = mesh.submesh(slot);

    SkinPoint end = currentPlace(*skin, to), last = currentPlace(*skin, from);
    if (end.triangle < 0) return;
    // Without a usable start, only a dot at the end is painted.
    if (last.triangle < 0) last = end;
    // 0.012 metres give 3 pieces. Beyond 1 metre the limit applies and the pieces get longer.
    int pieces = std::clamp(int(std::ceil(distance(last.point, end.point) / longest)), 1, maxPieces);
    for (; pieces > 0; --pieces) {
        SkinPoint next = end;
        if (pieces > 1) {
            // Aims anew from the last place in each round: a third of the way, then half of the
            // rest, then exactly `end`. Deviations along the skin therefore don't add up.
            Vector3 ahead = last.point + (end.point - last.point) / float(pieces) + last.normal * above;
            next = nearestSkinPoint(*skin, object(), object().toLocal(ahead));
        }
        bool isConnected = distance(last.point, next.point) < 3 * longest; // false between two limbs
        // `last` stays as it is, so the next round takes a larger part of the same way. If the
        // final piece isn't connected either, it becomes a dot at `end`.
        if (!isConnected && pieces > 1) continue;
        Stroke stroke{isConnected ? last.point : next.point, next.point, next.normal, radius, color};
        float reach = distance(stroke.from, stroke.to) / 2 + std::max(radius, longest);
        for (const SkinTriangle& triangle : trianglesNear(*skin, (stroke.from + stroke.to) * 0.5f, reach))
            if (triangle.triangle * 3 - part.firstIndex < part.indexCount) paintTriangle(stroke, triangle);
        last = next;
    }
}

int Paintable::count(int channel) {
    Texture* target = picture();
    if (!target || channel < 0 || channel > 3) return 0;
    // Counts all channels at once and keeps the result until the texture's version changes, so
    // repeated calls are cheap.
    if (countedVersion != target->version()) {
        countedVersion = target->version();
        std::fill(std::begin(counted), std::end(counted), 0);
        const Bytes& bytes = target->data(); // four per texel, as created by `picture`
        for (size_t i = 0; i + 3 < bytes.size(); i += 4)
            for (size_t part = 0; part < 4; ++part) counted[part] += bytes[i + part] >= 128;
    }
    return counted[channel];
}

// Tests each triangle of the shown mesh, so the cost grows with the mesh. The result is also (0,
// 0) if there is no mesh or it lacks texture coordinates.
Vector2 Paintable::uvAt(const Vector3& point) {
    auto* renderer = object().get<Renderer>();
    Mesh* mesh = renderer ? renderer->shownMesh() : nullptr;
    if (!mesh || mesh->uv[0].size() != mesh->vertices.size()) return Vector2(0);
    Vector3 at = transformPoint(glm::inverse(renderer->shownMatrix()), point);
    auto triangles = mesh->triangles();
    Vector2 found(0);
    float nearest = 1e30f;
    for (size_t t = 0; t + 2 < triangles.size(); t += 3) {
        const Vector3 &a = mesh->vertices[triangles[t]], &b = mesh->vertices[triangles[t + 1]],
                      &c = mesh->vertices[triangles[t + 2]];
        Vector3 shares = nearestShares(at, a, b, c);
        float away = distance(a * shares.x + b * shares.y + c * shares.z, at);
        // Of equally near triangles the first one wins, which matters at seams, where neighbours
        // can have different texture coordinates.
        if (away >= nearest) continue;
        nearest = away;
        found = mesh->uv[0][triangles[t]] * shares.x + mesh->uv[0][triangles[t + 1]] * shares.y +
                mesh->uv[0][triangles[t + 2]] * shares.z;
    }
    return found;
}

}

using namespace engine;
DESCRIBE(engine::Paintable, engine::Component) {
    FIELDS(slot, property, size, ground);
    PROPERTIES(picture);
    method<&Self::paint>("Paint");
    method<&Self::paintLine>("PaintLine");
    method<&Self::paintOnSkin>("PaintOnSkin");
    method<&Self::clean>("Clean");
    method<&Self::count>("Count");
    method<&Self::uvAt>("UvAt");
}
