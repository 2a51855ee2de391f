/*
 * Registers the mesh and its bone weights for reflection. Small wrapper functions turn the mesh's
 * versioned lists into plain vectors and back, and the other entries bind members directly. A
 * script that edits a list it has fetched must pass it to the matching setter before the mesh
 * changes.
 */
#include "engine/graphics/mesh.h"
#include "engine/reflect/describe.h"

// The mesh functions for scripts. Lists are read as copies and written back.
using namespace engine;

// The list is a template argument, so one function serves vertices, normals, tangents and colours.
// The plain `auto` return type makes the copy.
template <auto list> static auto get(Mesh& mesh) { return (mesh.*list).list(); }
template <auto list, class T> static void set(Mesh& mesh, const std::vector<T>& items) { mesh.*list = items; }
// `at` checks the range. A negative channel turns into a huge `size_t` and is rejected as well.
static std::vector<Vector2> getUvs(Mesh& mesh, int channel) { return mesh.uv.at(size_t(channel)).list(); }
static void setUvs(Mesh& mesh, int channel, const std::vector<Vector2>& items) { mesh.uv.at(size_t(channel)) = items; }
static std::vector<uint32_t> allTriangles(Mesh& mesh) { return mesh.indices().list(); }

DESCRIBE(engine::BoneWeight, engine::Record) { FIELDS(bone, weight); }
DESCRIBE(engine::Mesh, engine::Surface) {
    FIELDS(bounds, wideIndices);
    PROPERTIES(vertexCount);
    property<&Self::submeshCount, &Self::setSubmeshCount>("subMeshCount");
    PROPERTIES(blendShapeCount);
    extension<get<&Mesh::vertices>>("GetVertices");
    // The element type is named because `set` is passed on without a call from which it could be
    // deduced.
    extension<set<&Mesh::vertices, Vector3>>("SetVertices");
    extension<get<&Mesh::normals>>("GetNormals");
    extension<set<&Mesh::normals, Vector3>>("SetNormals");
    extension<get<&Mesh::tangents>>("GetTangents");
    extension<set<&Mesh::tangents, Vector4>>("SetTangents");
    extension<get<&Mesh::colors>>("GetColors");
    extension<set<&Mesh::colors, Color>>("SetColors");
    extension<getUvs>("GetUVs");
    extension<setUvs>("SetUVs");
    // Two functions share this name: with a number it returns the triangles of that submesh, and
    // without one the indices of the whole mesh.
    method<Args<int>::of(&Mesh::triangles)>("GetTriangles");
    extension<allTriangles>("GetTriangles");
    // Without a second argument the triangles go to submesh 0.
    method<&Self::setTriangles>("SetTriangles").defaults(0);
    method<&Self::recalculateNormals>("RecalculateNormals");
    method<&Self::recalculateTangents>("RecalculateTangents");
    method<&Self::recalculateBounds>("RecalculateBounds");
    method<&Self::markDynamic>("MarkDynamic");
    method<&Self::blendShapeName>("GetBlendShapeName");
    method<&Self::blendShape>("GetBlendShapeIndex");
    method<&Self::clear>("Clear");
    method<&Self::copy>("Copy");
    method<&Self::box>("Box").defaults(Vector3(1));
    method<&Self::sphere>("Sphere").defaults(0.5f, 24);
    method<&Self::capsule>("Capsule").defaults(0.5f, 2.0f, 24);
    method<&Self::cylinder>("Cylinder").defaults(0.5f, 2.0f, 24);
    method<&Self::plane>("Plane").defaults(10.0f);
    method<&Self::quad>("Quad");
}
