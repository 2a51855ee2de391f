/*
 * Presses a picture into a mesh. CalculateHeightmapPixelData turns a readable, square texture into
 * pixels, each with a lightness and a place in a flat unit square. StampHeightmap brings the
 * vertices within the brush's reach into that square, looks up the nearest pixel and moves each
 * vertex by its lightness. The pixels are listed column by column, and the quick lookup in
 * nearestPixel depends on this order. ApplyHighMapJob samples a picture at texture coordinates
 * instead and moves vertices along their normals.
 */
#include "game/sculpt/geometry.h"
#include "game/sculpt/plastrel_model.h"

using namespace engine;

static void fail(const std::string& why) { Plastrel_Debug::Debug(nullptr, why, Plastrel_Debug::DebugType::Error); }

// Logs an error and returns false unless the texture is readable and square.
static bool isUsable(const Texture* tex, const std::string& who, const std::string& what, const char* hint) {
    if (!tex) fail(who + " - the 2D " + what + " is null");
    else if (!tex->isReadable)
        fail(who + " - the 2D " + what + " '" + tex->name +
             "' is not set to read/write. Select the texture and enable the read/write field");
    else if (tex->width() != tex->height())
        fail(who + " - the 2D " + what + " '" + tex->name + "' is not in the 1:1 ratio. Please provide a " + hint);
    else return true;
    return false;
}

// With a side of 4 the centres lie at -0.375, -0.125, 0.125 and 0.375.
static Vector3 pixelCentre(int x, int y, int side) {
    float half = 0.5f / float(side);
    return {half + 2 * half * float(x) - 0.5f, 0, half + 2 * half * float(y) - 0.5f};
}

std::optional<std::vector<HeightmapPixelData>> GeometryModification::CalculateHeightmapPixelData(const Texture* tex,
                                                                                                 bool inverse) {
    if (!isUsable(tex, "Plastrel heightmap pixel data", "heightmap texture",
                  "heightmap texture with equal dimensions (128x128 recommended)"))
        return std::nullopt;
    int side = tex->height();
    std::vector<Color> colors = tex->pixels();
    std::vector<HeightmapPixelData> pixels;
    pixels.reserve(colors.size());
    float highest = 0;
    for (int x = 0; x < side; ++x)
        for (int y = 0; y < side; ++y) {
            // The texture is read as rows, but the result lists columns: pixel (x, y) lands at x *
            // side + y.
            float lightness = lightnessOf(colors[size_t(y * side + x)]);
            pixels.push_back({lightness, pixelCentre(x, y, side)});
            highest = std::max(highest, lightness);
        }
    // Subtracts from the lightest value in this picture, not from 1, so lightnesses of 0.2 and 0.8
    // become 0.6 and 0. That value is known only after the first loop.
    if (inverse)
        for (auto& pixel : pixels) pixel.lightness = highest - pixel.lightness;
    return pixels;
}

std::optional<std::vector<std::vector<TexPixelData>>> GeometryModification::CalculateTexPixelData(const Texture* tex) {
    if (!isUsable(tex, "Plastrel texture pixel data", "texture", "texture with equal dimensions")) return std::nullopt;
    std::vector<std::vector<TexPixelData>> columns(size_t(tex->width()));
    for (int x = 0; x < tex->width(); ++x)
        for (int y = 0; y < tex->height(); ++y) columns[size_t(x)].push_back({tex->pixel(x, y), x, y});
    return columns;
}

// Returns the pixel nearest to a point in the brush's square. `side` is the side length in pixels, or 0 for an
// incomplete picture, which has to be searched.
static const HeightmapPixelData& nearestPixel(const std::vector<HeightmapPixelData>& pixels, int side,
                                              const Vector3& point) {
    if (side) {
        // With a side of 4, 0.3 gives ceil(3.2) - 1 = 3. A point between two pixels belongs to the
        // lower one, as in the search below, which keeps the first of equals. The clamp catches
        // -0.5, which would give -1.
        auto cell = [&](float v) { return std::clamp(int(std::ceil((v + 0.5f) * float(side))) - 1, 0, side - 1); };
        return pixels[size_t(cell(point.x) * side + cell(point.z))];
    }
    return *std::min_element(pixels.begin(), pixels.end(), [&](auto& a, auto& b) {
        Vector3 p = a.pos - point, q = b.pos - point;
        return dot(p, p) < dot(q, q);
    });
}

// Returns the side length in pixels, or 0 if the picture is incomplete.
static int sideOf(const std::vector<HeightmapPixelData>& pixels) {
    // For 15 pixels the side rounds to 4, but 4 * 4 isn't 15, so the result is 0. The corners show
    // whether a full picture is in the expected order. Testing isGrid first keeps their indices
    // inside the list.
    int side = int(std::lround(std::sqrt(double(pixels.size()))));
    bool isGrid = side > 0 && size_t(side) * size_t(side) == pixels.size();
    for (int corner : {0, side - 1})
        isGrid = isGrid && distance(pixels[size_t(corner * side)].pos, pixelCentre(corner, 0, side)) < 1e-5f &&
                 distance(pixels[size_t(corner * side + side - 1)].pos, pixelCentre(corner, side - 1, side)) < 1e-5f;
    return isGrid ? side : 0;
}

std::optional<Vertices> GeometryModification::StampHeightmap(const HeightmapAttributes* ha,
                                                             const std::vector<HeightmapPixelData>* hpd,
                                                             const Plastrel_Model* model) {
    if (!ha) {
        fail("Plastrel stamp heightmap - the heightmap attributes are null");
        return std::nullopt;
    }
    if (!hpd || hpd->empty()) {
        fail(hpd ? "Plastrel stamp heightmap - the heightmap pixel data list is empty"
                 : "Plastrel stamp heightmap - the heightmap pixel data list is null");
        return ha->vertices;
    }
    Vertices result = ha->vertices;
    TransformModelData place{ha->transPos, ha->transRot, ha->transSca};
    std::vector<uint8_t> listed;
    bool isMasked = model && model->maskTex && model->maskArea != MaskArea::All;
    if (isMasked) {
        listed.assign(result.size(), 0);
        if (!model->subMeshes.empty() && model->subMeshes[0].vertexIndices)
            for (int i : *model->subMeshes[0].vertexIndices)
                if (i >= 0 && size_t(i) < listed.size()) listed[size_t(i)] = 1;
    }
    // The picture lies in the brush's x-y plane, but its pixels in the x-z plane.
    Quaternion back = glm::conjugate(euler(ha->brushWorldEulerAngles) * euler(-90, 0, 0));
    int side = sideOf(*hpd);
    for (size_t i = 0; i < result.size(); ++i) {
        if ((i & 1023) == 0) sculptingProgress = float(i) / float(result.size());
        // In the Positive area only vertices listed in the first submesh are stamped, in another
        // masked area only the rest.
        if (isMasked && bool(listed[i]) != (model->maskArea == MaskArea::Positive)) continue;
        Vector3 world = Transformations::TransformPoint(ha->transPos, ha->transRot, ha->transSca, result[i]);
        // The reach is a sphere, so the corners of the picture never touch the model. A brush size
        // of 0 also ends here, before the division by it.
        if (distance(world, ha->brushPos) >= ha->brushSize * 0.5f) continue;
        float lightness = nearestPixel(*hpd, side, back * (world - ha->brushPos) / ha->brushSize).lightness;
        // The vertices are in model space, so the direction is converted too. They move against
        // brushDir: a lightness of 0.5 and an intensity of 0.2 give 0.1 of it.
        result[i] -= Transformations::TransformDirectionInverse(place, ha->brushDir) * (lightness * ha->brushIntens);
    }
    sculptingProgress = 0;
    return result;
}

// Writes only the entry at its own index, which lets different indices run at the same time. The
// size of finalVertices isn't checked, so the caller has to make it as long as initialVertices
// beforehand.
void ApplyHighMapJob::Execute(int index) const {
    size_t i = size_t(index);
    if (index < 0 || i >= initialVertices.size() || i >= uvs.size() || i >= normals.size()) return;
    finalVertices[i] =
        initialVertices[i] +
        normals[i] * (lightnessOf(BilinearSampler(highMapData, uvs[i], highMapWidth, highMapHeight)) * scale);
}
