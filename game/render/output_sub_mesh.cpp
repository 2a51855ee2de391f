/*
 * Turns a mesh with several submeshes into one new object with a single mesh and material when the
 * component is enabled. The mesh is first split into one child per submesh; then the children's
 * textures and colours are baked into an albedo and an emission atlas. Texture coordinates are
 * squeezed into each child's region before the geometry is merged. The list of parts ties these
 * steps together, because its order decides which picture and region belong to which mesh. Merged
 * children are switched off, not destroyed.
 */
#include "game/render/output_sub_mesh.h"

#include "engine/graphics/companion.h"
#include "engine/scene/world.h"

using namespace engine;

void OutputSubMesh::onEnable() {
    if (!meshFilter) return;
    SeparateMesh(meshFilter);
    // Taken before the filter is destroyed, because CombineMesh needs the object afterwards. The
    // children must exist by then, since the target's own geometry is left out of the merge.
    Ref<SceneObject> target = meshFilter->object();
    if (auto* renderer = target->get<MeshRenderer>()) SceneObject::destroy(*renderer); // at the end of the frame
    SceneObject::destroy(*meshFilter);
    CombineMesh(target);
}

// --- separating

void OutputSubMesh::SeparateMesh(MeshFilter* filter) {
    auto* renderer = filter ? filter->object().get<MeshRenderer>() : nullptr;
    if (!renderer || !filter->sharedMesh) return;
    Keep<Mesh> mesh = filter->sharedMesh;
    for (int i = 0; i < mesh->submeshCount(); ++i) {
        SceneObject& part =
            world().create(filter->object().name() + " subMesh_" + std::to_string(i), &filter->object());
        part.setLocalPose(Vector3(0), noRotation);
        part.setLocalScale(Vector3(1));
        part.add<MeshFilter>().sharedMesh = GetSubMeshVerex(mesh->submesh(i), *mesh, i);
        part.add<MeshRenderer>().setSharedMaterial(renderer->sharedMaterial(i));
    }
}

// Copies only the submesh's own run of vertices and renumbers its indices to start at 0. With
// firstVertex 100 and vertexCount 50, vertices 100 to 149 are copied and index 120 becomes 20. The
// indices must lie within this run, because a smaller one would wrap around to a huge unsigned
// number.
Keep<Mesh> OutputSubMesh::GetSubMeshVerex(const Submesh& part, const Mesh& mesh, int index) {
    auto made = make<Mesh>();
    made->name = mesh.name + "_subMesh" + std::to_string(index);
    auto range = [&](const auto& list) {
        // Both ends are limited to the list's size, so a mesh without normals or texture
        // coordinates gives an empty list instead of a read past the end.
        size_t from = std::min<size_t>(part.firstVertex, list.size()),
               to = std::min<size_t>(from + part.vertexCount, list.size());
        return std::vector(list.begin() + ptrdiff_t(from), list.begin() + ptrdiff_t(to));
    };
    made->vertices = range(mesh.vertices), made->normals = range(mesh.normals), made->uv[0] = range(mesh.uv[0]);
    std::vector<uint32_t> triangles(mesh.indices().begin() + part.firstIndex,
                                    mesh.indices().begin() + part.firstIndex + part.indexCount);
    for (uint32_t& vertex : triangles) vertex -= part.firstVertex;
    made->setTriangles(triangles);
    made->recalculateNormals();
    return made;
}

// --- combining

Keep<Texture> OutputSubMesh::OnePixel(const Color& color) {
    auto pixel = make<Texture>(1, 1, PixelFormat::RGBA8, false);
    pixel->setPixel(0, 0, color);
    return pixel;
}

static Color times(const Color& a, const Color& b) { return {a.r * b.r, a.g * b.g, a.b * b.b, a.a * b.a}; }

// Multiplies the tint into every pixel, so the colour survives when the parts share one material.
// A missing or non-flat texture counts as one white pixel, which makes the result a single pixel
// of the tint itself.
Keep<Texture> OutputSubMesh::tinted(const Material* material, const std::string& map, const Color& tint) const {
    Keep<Texture> from = material ? material->getTexture(map) : nullptr;
    if (!from || from->kind() != Texture::Kind::Flat) from = OnePixel({1, 1, 1, 1});
    auto made = make<Texture>(from->width(), from->height(), PixelFormat::RGBA8, false);
    std::vector<Color> pixels = from->pixels();
    for (Color& pixel : pixels) pixel = times(pixel, tint);
    made->setPixels(pixels);
    return made;
}

// Extends the colours at a region's edge into the gap around it; otherwise filtering would blend in the gap's colour.
static void widen(Texture& atlas, const Rect& region) {
    constexpr int by = 4;
    int x = int(region.x * float(atlas.width())), y = int(region.y * float(atlas.height()));
    int width = std::max(int(std::lround(region.width * float(atlas.width()))), 1),
        height = std::max(int(std::lround(region.height * float(atlas.height()))), 1);
    // The clamped source lies inside the region, so no widened pixel is read again. For a region
    // from column 0 with a width of 100, columns 100 to 103 repeat column 99.
    for (int row = std::max(y - by, 0); row < std::min(y + height + by, atlas.height()); ++row)
        for (int column = std::max(x - by, 0); column < std::min(x + width + by, atlas.width()); ++column)
            if (row < y || row >= y + height || column < x || column >= x + width)
                atlas.setPixel(column, row,
                               atlas.pixel(std::clamp(column, x, x + width - 1), std::clamp(row, y, y + height - 1)));
}

// Creates the atlas of the emission maps, with the same regions as the albedo atlas.
Keep<Texture> OutputSubMesh::packEmission(const Texture& atlas, const std::vector<Part>& parts,
                                          float maxEmission) const {
    Keep<Texture> emissionAtlas = atlas.copy();
    for (const Part& part : parts) {
        // Dividing by the largest component of all parts brings the colours into the range 0 to 1
        // that eight bits per channel can hold; CombineMesh stores the divisor as the intensity.
        // With a maximum of 4, the emission (4, 2, 0) becomes (1, 0.5, 0). A maximum of 0 gives
        // black without a division by zero.
        Color tint = maxEmission > 0 ? Color{part.emission.r / maxEmission, part.emission.g / maxEmission,
                                             part.emission.b / maxEmission, 1}
                                     : Color{0, 0, 0, 1};
        Keep<Texture> own = tinted(part.material, emissionMapName, tint);
        int x = int(part.region.x * float(atlas.width())), y = int(part.region.y * float(atlas.height()));
        int width = std::max(int(std::lround(part.region.width * float(atlas.width()))), 1);
        int height = std::max(int(std::lround(part.region.height * float(atlas.height()))), 1);
        own->setWrap(WrapMode::Clamp);
        std::vector<Color> pixels;
        // The region can differ in size from the picture, so it is resampled at pixel centres: a
        // width of 4 reads at 0.125, 0.375, 0.625 and 0.875.
        for (int row = 0; row < height; ++row)
            for (int column = 0; column < width; ++column)
                pixels.push_back(
                    own->sample({(float(column) + 0.5f) / float(width), (float(row) + 0.5f) / float(height)}));
        emissionAtlas->setPixels(x, y, width, height, pixels);
        widen(*emissionAtlas, part.region);
    }
    return emissionAtlas;
}

void OutputSubMesh::CombineMesh(SceneObject* target) {
    if (!target) return;
    std::vector<Part> parts; // each has a mesh and a renderer on the same object
    for (MeshRenderer* renderer : target->allInChildren<MeshRenderer>())
        if (auto* filter = renderer->object().get<MeshFilter>(); filter && !isCompanion(*renderer)) {
            Keep<Mesh> mesh = filter->sharedMesh;
            // Submeshes and material slots are paired, so the smaller number counts: 3 submeshes
            // with 2 materials give two parts. The target itself gets 0, and so one part that
            // supplies its material but no geometry.
            int materials = mesh && &filter->object() != target
                                ? std::min(mesh->submeshCount(), int(renderer->sharedMaterials().size()))
                                : 0;
            for (int i = 0; i < std::max(materials, 1); ++i) {
                Material* material = renderer->sharedMaterial(i);
                parts.push_back({filter,
                                 materials > 1 ? GetSubMeshVerex(mesh->submesh(i), *mesh, i) : mesh,
                                 material,
                                 material ? material->getColor(emissionColorName) : Color{0, 0, 0, 0},
                                 {}});
            }
        }
    if (parts.empty()) return;

    SceneObject& whole = world().create("_Combine_" + target->name());
    whole.setPose(target->pose());
    std::vector<Keep<Texture>> pictures;
    float maxEmission = 0;
    for (const Part& part : parts) {
        pictures.push_back(tinted(part.material, albedoMapName,
                                  part.material ? part.material->getColor(colorName) : Color{1, 1, 1, 1}));
        maxEmission = std::max({maxEmission, part.emission.r, part.emission.g, part.emission.b});
    }
    int side = std::max(packTextureSize, 1);
    auto atlas = make<Texture>(side, side);
    atlas->setWrap(WrapMode::Clamp); // filtering must not blend opposite edges
    std::vector<Rect> regions = packAtlas(*atlas, pictures, 10, side);
    for (size_t i = 0; i < parts.size(); ++i) widen(*atlas, parts[i].region = regions[i]);

    // The first part decides all settings that are not overwritten below; the copy leaves its own
    // material unchanged.
    Keep<Material> material = parts[0].material ? parts[0].material->copy() : make<Material>();
    material->setTexture(albedoMapName, atlas);
    // White, because each part's colour is already in the atlas and would otherwise apply twice.
    material->setColor(colorName, {1, 1, 1, 1});
    material->setTexture(emissionMapName, packEmission(*atlas, parts, maxEmission));
    material->setColor(emissionColorName, {1, 1, 1, 1});
    material->setFloat(emissionIntensity, maxEmission);

    std::vector<Mesh::Part> meshes;
    for (const Part& part : parts) {
        if (&part.filter->object() == target || !part.mesh) continue;
        const Mesh& from = *part.mesh;
        auto mesh = make<Mesh>();
        mesh->vertices = from.vertices, mesh->normals = from.normals;
        std::vector<Vector2> places =
            from.uv[0].empty() ? std::vector<Vector2>(from.vertices.size(), Vector2(0.5f)) : from.uv[0].list();
        // In a region with x 0.5 and width 0.25, a u of 0.4 becomes 0.6. This supposes coordinates
        // between 0 and 1, since larger ones leave the region.
        for (Vector2& place : places)
            place = Vector2(part.region.x, part.region.y) + Vector2(part.region.width, part.region.height) * place;
        mesh->uv[0] = std::move(places);
        mesh->takeIndices(from);
        mesh->recalculateNormals();
        // Moves the vertices from the part's space into that of the new object, so they keep their
        // place in the world.
        meshes.push_back({mesh, -1, whole.inverseMatrix() * part.filter->object().matrix()});
        part.filter->object().setActive(false);
    }
    auto merged = make<Mesh>();
    merged->name = whole.name();
    merged->combine(meshes);
    whole.add<MeshFilter>().sharedMesh = merged;
    whole.add<MeshRenderer>().setSharedMaterial(material);
}

// Does nothing; kept because existing scenes contain it.
class OutputHDRTexture : public Component {};

DESCRIBE(OutputSubMesh, Component) {
    FIELDS(meshFilter, albedoMapName, colorName, emissionMapName, emissionColorName, emissionIntensity, supportHDR,
           packTextureSize);
    METHODS(SeparateMesh, CombineMesh, OnePixel);
}
DESCRIBE(OutputHDRTexture, Component) {}
