/*
 * Does the calculations around a model's vertex data: copying it, converting points and directions
 * between model and world space, giving an object its own mesh, and reading interpolated pixels.
 * The conversions work on plain values, which TransformModelData::of takes from an object
 * beforehand, so they need no access to the scene. Forward and inverse versions undo each other,
 * apart from rounding, if no component of the scale is 0 and the rotation is a unit quaternion.
 */
#include "game/sculpt/model_data.h"

#include "engine/graphics/renderer.h"
#include "game/sculpt/geometry.h"
#include "game/sculpt/sculpting_assets.h"
#include "game/sculpt/synchronized_list.h"

using namespace engine;

Keep<ModelData> ModelData::Copy(const ModelData& source) const {
    // Copies the argument, not this object. Missing UVs are only reported; the copy is returned
    // all the same.
    auto copy = make<ModelData>(source);
    if (source.m_uvs.empty())
        Plastrel_Debug::Debug(nullptr, "UVs could not be initialized, because the mesh doesn't have any!",
                              Plastrel_Debug::DebugType::Information);
    return copy;
}

TransformModelData TransformModelData::of(const SceneObject& object) {
    return {object.position(), object.rotation(), object.worldScale()};
}

// Compares the squared length, so a scale shorter than about 0.00001 counts as none. This includes
// the zero scale of a TransformModelData that was never filled.
static bool hasNoScale(const Vector3& scale) { return dot(scale, scale) < 9.99999944e-11f; }

Vector3 Transformations::TransformPoint(const Vector3& pos, const Quaternion& rot, const Vector3& scale,
                                        const Vector3& point) {
    // Scales first, then rotates, then moves: with scale 2, no rotation and position (1, 0, 0),
    // the point (1, 0, 0) becomes (3, 0, 0).
    return pos + rot * (scale * point);
}

Vector3 Transformations::TransformPoint(const TransformModelData& m, const Vector3& point) {
    return hasNoScale(m.sca) ? point : TransformPoint(m.pos, m.rot, m.sca, point);
}

Vector3 Transformations::TransformPointInverse(const Vector3& pos, const Quaternion& rot, const Vector3& scale,
                                               const Vector3& point) {
    return hasNoScale(scale) ? point : glm::conjugate(rot) * (point - pos) / scale;
}

Vector3 Transformations::TransformPointInverse(const TransformModelData& m, const Vector3& point) {
    return TransformPointInverse(m.pos, m.rot, m.sca, point);
}

Vector3 Transformations::TransformDirection(const TransformModelData& m, const Vector3& direction) {
    return m.rot * (m.sca * direction);
}

Vector3 Transformations::TransformDirectionInverse(const TransformModelData& m, const Vector3& direction) {
    return hasNoScale(m.sca) ? direction : glm::conjugate(m.rot) * direction / m.sca;
}

Vector3 Transformations::MirrorPoint(const Vector3& a, const Vector3& p0, const Vector3& n) {
    // Dividing by dot(n, n) allows a normal of any length except 0. With a = (0, 3, 0), p0 = (0,
    // 1, 0) and n = (0, 2, 0), the factor is 2 and the result (0, -1, 0).
    return a - n * (2 * dot(a - p0, n) / dot(n, n));
}

Vector3 Transformations::MirrorVector(const Vector3& b, const Vector3& n) {
    return b - n * (2 * dot(b, n) / dot(n, n));
}

double Math3D::GetRandomNumber(double minimum, double maximum) {
    static Random interRand; // not shared with the game, because the worker uses it
    return (maximum - minimum) * interRand.fraction() + minimum;
}

Keep<Mesh> MeshReference::CreateNewMeshReference(Mesh& entryMesh, bool recalculateBounds, bool recalculateNormals,
                                                 bool recalculateTangents) {
    Keep<Mesh> mesh = entryMesh.copy();
    mesh->markDynamic();
    if (recalculateTangents) mesh->recalculateTangents();
    if (recalculateNormals) AlternativeNormals::RecalculateNormals(*mesh, 90);
    if (recalculateBounds) mesh->recalculateBounds();
    return mesh;
}

void MeshReference::CreateNewMeshReference(Object* component, bool bounds, bool normals, bool tangents) {
    // Casting a null pointer gives null, so an empty entry and an object of another type end in
    // the same message.
    auto* skinned = dynamic_cast<SkinnedMeshRenderer*>(component);
    auto* filter = dynamic_cast<MeshFilter*>(component);
    std::string what = skinned ? "skinned mesh" : "mesh";
    auto tell = [&](const std::string& why) {
        Plastrel_Debug::Debug(nullptr, why, Plastrel_Debug::DebugType::Information);
    };
    if (!skinned && !filter) return tell("Creating a new mesh reference was unsuccessful. The object entry is empty!");
    // This is a reference, so that the assignment at the end replaces the mesh in the component
    // itself.
    Keep<Mesh>& mesh = skinned ? skinned->sharedMesh : filter->sharedMesh;
    if (!mesh)
        return tell("Creating a new " + what + " reference of object " +
                    static_cast<Component*>(component)->object().name() +
                    " was unsuccessful. The shared mesh is empty!");
    mesh = CreateNewMeshReference(*mesh, bounds, normals, tangents);
}

Color BilinearSampler(const std::vector<Color>& pixels, const Vector2& uv, int width, int height) {
    if (width <= 0 || height <= 0 || pixels.size() < size_t(width) * size_t(height)) return {};
    // 0 and 1 fall on the first and last pixel. With a width of 5, 0.6 becomes 2.4, which mixes
    // 60% of column 2 with 40% of column 3.
    float u = clamp(uv.x, 0, 1) * float(width - 1), v = clamp(uv.y, 0, 1) * float(height - 1);
    // At the far edge the second pixel would lie outside, so it becomes the same as the first.
    int x0 = int(u), y0 = int(v), x1 = std::min(x0 + 1, width - 1), y1 = std::min(y0 + 1, height - 1);
    auto at = [&](int x, int y) -> const Color& { return pixels[size_t(y) * size_t(width) + size_t(x)]; };
    float fx = u - float(x0), fy = v - float(y0);
    return lerp(lerp(at(x0, y0), at(x1, y0), fx), lerp(at(x0, y1), at(x1, y1), fx), fy);
}

Color BilinearSampler(const Texture& tex, const Vector2& uv) {
    return BilinearSampler(tex.pixels(), uv, tex.width(), tex.height());
}

DESCRIBE(SeamPair, Record) { FIELDS(x, y); }
DESCRIBE(ModelData, Object) {
    FIELDS(m_set, m_name);
    field<&Self::m_vertices>("m_vertices").type = &synchronizedList<Vertices>();
    FIELDS(m_seams, m_triangles);
    field<&Self::m_normals>("m_normals").type = &synchronizedList<Vertices>();
    FIELDS(m_uvs, m_uvs2, m_uvs3);
    field<&Self::m_colors>("m_colors").type = &synchronizedList<std::vector<Color>>();
    field<&Self::m_vertColIncreases>("m_vertColIncreases").type = &synchronizedList<std::vector<float>>();
    METHODS(Copy);
}
DESCRIBE(TransformModelData, Record) { FIELDS(pos, rot, sca); }
