#pragma once

#include "engine/core/surface.h"
#include "engine/graphics/texture.h"

#include <array>

namespace engine {

// A list of a mesh. It reads like a vector; assigning it, or changing it in place through `write`, marks it for upload
// to the GPU.
template <class T> class MeshList {
public:
    MeshList() = default;
    MeshList(std::vector<T> items) : items(std::move(items)) {}
    MeshList(std::initializer_list<T> items) : items(items) {}
    MeshList(const MeshList&) = default;
    MeshList(MeshList&&) = default;
    MeshList& operator=(const MeshList& other) { return *this = other.items; }
    MeshList& operator=(std::vector<T> other) {
        items = std::move(other);
        ++version;
        return *this;
    }
    MeshList& operator=(std::initializer_list<T> other) { return *this = std::vector<T>(other); }

    const std::vector<T>& list() const { return items; }
    operator const std::vector<T>&() const { return items; }
    std::vector<T>& write() { return ++version, items; }
    size_t size() const { return items.size(); }
    bool empty() const { return items.empty(); }
    const T& operator[](size_t index) const { return items[index]; }
    auto begin() const { return items.begin(); }
    auto end() const { return items.end(); }
    const T* data() const { return items.data(); }
    bool operator==(const std::vector<T>& other) const { return items == other; }

    uint32_t version = 1;

private:
    std::vector<T> items;
};

enum class Topology { Triangles, Lines, Points };

struct BoneWeight {
    int bone = 0;
    float weight = 0;
    bool operator==(const BoneWeight&) const = default;
};
struct FourBones { // the four largest weights, scaled to a sum of 1
    int bones[4] = {0, 0, 0, 0};
    float weights[4] = {0, 0, 0, 0};
};

struct BlendShapeFrame {
    float weight = 100;                                // the shape's weight at which this frame applies fully
    std::vector<Vector3> positions, normals, tangents; // offsets; normals and tangents may be empty
};
struct BlendShape {
    std::string name;
    std::vector<BlendShapeFrame> frames; // sorted by weight
};

struct Submesh { // a range of the mesh's indices
    uint32_t firstIndex = 0, indexCount = 0;
    Topology topology = Topology::Triangles;
    uint32_t firstVertex = 0, vertexCount = 0; // range that contains all vertices in use
};

// Triangles with vertex data, for renderers and colliders. Lists of absent vertex data are empty. The lists may be set
// in any order; they are checked for consistency only when the mesh is used.
class Mesh : public Surface {
public:
    MeshList<Vector3> vertices, normals;
    MeshList<Vector4> tangents; // w: sign of the bitangent, 1 or -1
    MeshList<Color> colors;
    std::array<MeshList<Vector2>, 8> uv;

    // The number of bones of each vertex, and the weights of all vertices in one list.
    MeshList<uint8_t> bonesPerVertex;
    MeshList<BoneWeight> boneWeights;
    MeshList<Matrix> bindPoses; // from mesh to bone space
    void setFourBones(const std::vector<FourBones>& weights);
    std::vector<FourBones> fourBones() const;

    std::vector<BlendShape> blendShapes;
    void addBlendShapeFrame(const std::string& name, float weight, std::vector<Vector3> positions,
                            std::vector<Vector3> normals = {}, std::vector<Vector3> tangents = {});
    int blendShape(std::string_view name) const; // index, or -1
    int blendShapeCount() const { return int(blendShapes.size()); }
    std::string blendShapeName(int index) const { return blendShapes.at(size_t(index)).name; }

    int vertexCount() const { return int(vertices.size()); }
    int submeshCount() const { return int(submeshes.size()); }
    void setSubmeshCount(int count);
    const Submesh& submesh(int index) const { return submeshes.at(size_t(index)); }
    std::vector<uint32_t> triangles(int submesh) const;
    // The vertices and all triangles, as colliders read them.
    std::span<const Vector3> points() const override { return vertices.list(); }
    std::span<const uint32_t> triangles() const override;
    void setTriangles(const std::vector<uint32_t>& triangles, int submesh = 0) {
        setIndices(triangles, Topology::Triangles, submesh);
    }
    // Also recalculates the bounds if there are vertices.
    void setIndices(const std::vector<uint32_t>& indices, Topology topology, int submesh = 0);
    const MeshList<uint32_t>& indices() const { return theIndices; } // of all submeshes in order
    void takeIndices(const Mesh& from) { theIndices = from.theIndices, submeshes = from.submeshes; }
    // For scripts: whether the mesh asks for 32-bit indices. The GPU's format depends only on the number of vertices.
    bool wideIndices = false;

    Bounds bounds; // in mesh space; used for culling
    void recalculateBounds();
    // Smooths only vertices that triangles share by index; others at the same position keep their own normals.
    void recalculateNormals();
    void recalculateTangents();
    void markDynamic() { isDynamic = true; }
    bool isDynamic = false; // changes often, a hint for the GPU
    bool isReadable = true;

    Keep<Mesh> copy() const;
    void clear();
    // Describes what is wrong with the mesh (an index past the end, a list of the wrong length); empty if it is valid.
    std::string validationError() const;

    struct Part {
        Keep<Mesh> mesh;
        int submesh = -1; // -1: all
        Matrix matrix{1};
    };
    // Replaces this mesh with the combined parts: in one submesh if `merged`, otherwise in one for each part. Without
    // matrices, vertices keep their positions. Bones are appended part by part.
    void combine(const std::vector<Part>& parts, bool merged = true, bool useMatrices = true);

    static Keep<Mesh> box(const Vector3& size = Vector3(1));
    static Keep<Mesh> sphere(float radius = 0.5f, int segments = 24);
    static Keep<Mesh> capsule(float radius = 0.5f, float height = 2, int segments = 24); // along y
    static Keep<Mesh> cylinder(float radius = 0.5f, float height = 2, int segments = 24);
    static Keep<Mesh> plane(float size = 10); // faces up
    static Keep<Mesh> quad();                 // 1 by 1, faces backwards (-z), towards a camera that looks along z
    static Mesh& placeholder();

    uint32_t version() const; // changes with each list
    mutable std::unique_ptr<GpuSide> gpu;

private:
    MeshList<uint32_t> theIndices;
    std::vector<Submesh> submeshes{1};
    mutable std::vector<uint32_t> solid; // result of `triangles` if there are also lines or points
};

}
