#pragma once

#include "game/sculpt/model_data.h"

#include <atomic>
#include <span>
#include <unordered_set>

class Plastrel_Model;
class Plastrel_HeightmapBrushSrc;

// The neighbours of each vertex in a mesh. Vertices at the same position, such as copies along a texture's seam, form a
// group.
class Neighbours {
public:
    Neighbours(const Vertices& vertices, const Indices& triangles);
    // Returns the vertices that share an edge with `vertex`.
    std::span<const int> ofVertex(size_t vertex) const { return part(byVertex, vertexEnds, vertex); }
    std::span<const int> ofGroup(size_t group) const { return part(byGroup, groupEnds, group); } // neighbouring groups
    int groupOf(size_t vertex) const { return groups[vertex]; }
    size_t groupCount() const { return groupEnds.size() - 1; }

private:
    static std::span<const int> part(const std::vector<int>& list, const std::vector<int>& ends, size_t index) {
        return {list.data() + ends[index], size_t(ends[index + 1] - ends[index])};
    }
    std::vector<int> groups, byVertex, vertexEnds, byGroup, groupEnds;
};

// Returns an id for each vertex. Vertices at the same position have the same id.
std::vector<int> positionIds(const Vertices& vertices);
// Returns how far each vertex can move along its normal before faces fold, which happens soon at lips and eyelids. The
// distance changes smoothly from vertex to vertex.
std::vector<float> foldLimits(const Vertices& vertices, const Vertices& normals, const Indices& triangles,
                              const Neighbours& neighbours);

// Moves each vertex a little towards the mean of its neighbours.
struct LaplacianFilterSmoothing {
    static Vertices LaplacianFilter(const Vertices& vertices, const Indices& triangles, float intensity);
    static Vertices LaplacianFilter(const Vertices& vertices, const Indices& triangles, float intensity,
                                    const SculptingAttributes& atr);
    static Vertices LaplacianFilter(const Vertices& vertices, const Neighbours& neighbours, float intensity,
                                    const SculptingAttributes& atr);
};

// Moves vertices at the same position together towards the mean of their neighbours, then partly back, so that the mesh
// doesn't shrink. `intensity` is the strength of the second move, 0 to 1.
struct HCFilterSmoothing {
    static Vertices HCFilter(const Vertices& inVerts, const Indices& inTris, float intensity);
    static Vertices HCFilter(const Vertices& inVerts, const Indices& inTris, const SculptingAttributes& atr,
                             float intensity);
    static Vertices HCFilter(const Vertices& inVerts, const Neighbours& neighbours, const SculptingAttributes& atr,
                             float intensity);
};

// Splits each triangle into four.
struct VertexSubdivision {
    static void Subdivide(engine::Mesh& mesh, bool isSkinnedMesh);
};

// The mesh whose normals `AlternativeNormals` calculates.
struct NormalData {
    const Vertices& vertices;
    const Indices& triangles;
};

// Calculates normals that are smooth where faces meet at less than `angle` degrees, and hard at sharper edges.
struct AlternativeNormals {
    static void RecalculateNormals(engine::Mesh& mesh, float angle);
    static Vertices RecalculateNormals(const NormalData& nd, float angle);
};

// Calculates normals of a deformed surface that keep the shading of the original model. Vertices at the same position
// are shaded alike.
class Shading {
public:
    Shading(const Vertices& rest, const Vertices& normals, const Indices& triangles);
    Vertices normalsOf(const Vertices& vertices) const;
    size_t vertexCount() const { return positionOf.size(); }

private:
    Vertices smooth(const Vertices& vertices) const; // one normal for each position
    Indices triangles, positionOf;
    size_t positionCount = 0;
    Vertices normalOffsets; // difference between the model's own normals and the smooth ones
};

struct HeightmapPixelData {
    float lightness = 0;
    engine::Vector3 pos{0}; // position in a flat unit square around the origin
};

struct TexPixelData {
    engine::Color color;
    int x = 0, y = 0;
};

struct GeometryModification {
    static Indices FlipMesh(const Indices& tris); // turns the mesh inside out
    static Vertices TryCloseSeams(const Vertices& vertices, float lookingDistance, bool viaThread = false);
    // Merges the meshes of the children into the object's own mesh.
    static bool CombineChildren(engine::Object* entry, Plastrel_Model* model);

    static std::optional<std::vector<HeightmapPixelData>>
    CalculateHeightmapPixelData(const engine::Texture* heightmapTexture, bool inverseHeightmap);
    // Returns the pixels column by column.
    static std::optional<std::vector<std::vector<TexPixelData>>> CalculateTexPixelData(const engine::Texture* tex);
    // Presses a heightmap into the model.
    static std::optional<Vertices> StampHeightmap(const HeightmapAttributes* ha,
                                                  const std::vector<HeightmapPixelData>* hpd,
                                                  const Plastrel_Model* inputModel);
};

// Moves a vertex along its normal by the heightmap's lightness at its texture coordinates. Can run for several vertices
// in parallel.
struct ApplyHighMapJob {
    const Vertices& initialVertices;
    const std::vector<engine::Vector2>& uvs;
    const Vertices& normals;
    const std::vector<engine::Color>& highMapData;
    int highMapWidth = 0, highMapHeight = 0;
    float scale = 1;
    Vertices& finalVertices;
    void Execute(int index) const;
};

std::vector<uint32_t> unsignedOf(const Indices& triangles);
Indices trianglesOf(const engine::Mesh& mesh);                     // triangles of all submeshes, concatenated
void setTrianglesOf(engine::Mesh& mesh, const Indices& triangles); // divided among the submeshes as before
inline std::atomic<float> sculptingProgress{0};                    // progress of the running pass, 0 to 1
