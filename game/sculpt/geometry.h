#pragma once

#include "game/sculpt/model_data.h"

#include <atomic>
#include <span>
#include <unordered_set>

class Plastrel_Model;
class Plastrel_HeightmapBrushSrc;

// Who is whose neighbour, found once for a mesh. Vertices of one place (copies along a texture's seam) are one group.
class Neighbours {
public:
    Neighbours(const Vertices& vertices, const Indices& triangles);
    std::span<const int> ofVertex(size_t vertex) const {
        return part(byVertex, vertexEnds, vertex);
    } // along edges, by index
    std::span<const int> ofGroup(size_t group) const { return part(byGroup, groupEnds, group); } // other groups
    int groupOf(size_t vertex) const { return groups[vertex]; }
    size_t groupCount() const { return groupEnds.size() - 1; }

private:
    static std::span<const int> part(const std::vector<int>& list, const std::vector<int>& ends, size_t index) {
        return {list.data() + ends[index], size_t(ends[index + 1] - ends[index])};
    }
    std::vector<int> groups, byVertex, vertexEnds, byGroup, groupEnds;
};
// A number for each place: vertices that lie there have the same one.
std::vector<int> placesOf(const Vertices& vertices);
// How far each vertex can go along its normal before faces fold there, as lips and eyelids soon do. It changes gently
// from vertex to vertex.
std::vector<float> roomOf(const Vertices& vertices, const Vertices& normals, const Indices& triangles,
                          const Neighbours& neighbours);

// Each vertex goes a little towards the mean of its neighbours.
struct LaplacianFilterSmoothing {
    static Vertices LaplacianFilter(const Vertices& vertices, const Indices& triangles, float intensity);
    static Vertices LaplacianFilter(const Vertices& vertices, const Indices& triangles, float intensity,
                                    const SculptingAttributes& atr);
    static Vertices LaplacianFilter(const Vertices& vertices, const Neighbours& neighbours, float intensity,
                                    const SculptingAttributes& atr);
};
// The same for places instead of vertices, and then back against the shrinking; `intensity` is how far back.
struct HCFilterSmoothing {
    static Vertices HCFilter(const Vertices& inVerts, const Indices& inTris, float intensity);
    static Vertices HCFilter(const Vertices& inVerts, const Indices& inTris, const SculptingAttributes& atr,
                             float intensity);
    static Vertices HCFilter(const Vertices& inVerts, const Neighbours& neighbours, const SculptingAttributes& atr,
                             float intensity);
};

// Four triangles out of each.
struct VertexSubdivision {
    static void Subdivide(engine::Mesh& mesh, bool isSkinnedMesh);
};

// Normals that are smooth over faces of one place which meet at less than an angle, and hard at sharper edges.
struct NormalData {
    const Vertices& vertices;
    const Indices& triangles;
};
struct AlternativeNormals {
    static void RecalculateNormals(engine::Mesh& mesh, float angle);
    static Vertices RecalculateNormals(const NormalData& nd, float angle);
};

// How a surface was modelled to be shaded, turned as it has turned since. Vertices of one place are shaded alike.
class Shading {
public:
    Shading(const Vertices& rest, const Vertices& normals, const Indices& triangles);
    Vertices normalsOf(const Vertices& vertices) const;
    size_t vertexCount() const { return places.size(); }

private:
    Vertices smooth(const Vertices& vertices) const; // one for each place
    Indices triangles, places;
    size_t placeCount = 0;
    Vertices apart; // what the model's own normals have beyond the smooth ones
};

struct HeightmapPixelData {
    float lightness = 0;
    engine::Vector3 pos{0}; // in a unit square around the origin, flat
};
struct TexPixelData {
    engine::Color color;
    int x = 0, y = 0;
};

struct GeometryModification {
    static Indices FlipMesh(const Indices& tris); // inside out
    static Vertices TryCloseSeams(const Vertices& vertices, float lookingDistance, bool viaThread = false);
    static bool CombineChildren(engine::Object* entry,
                                Plastrel_Model* model); // the children's meshes become part of its own

    static std::optional<std::vector<HeightmapPixelData>>
    CalculateHeightmapPixelData(const engine::Texture* heightmapTexture, bool inverseHeightmap);
    static std::optional<std::vector<std::vector<TexPixelData>>>
    CalculateTexPixelData(const engine::Texture* tex); // column by column
    // Presses a picture's relief into the model.
    static std::optional<Vertices> StampHeightmap(const HeightmapAttributes* ha,
                                                  const std::vector<HeightmapPixelData>* hpd,
                                                  const Plastrel_Model* inputModel);
};

// Lifts each vertex along its normal by a picture's lightness at its place in the texture. Batches run side by side.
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
Indices trianglesOf(const engine::Mesh& mesh);                     // of all submeshes, one after another
void setTrianglesOf(engine::Mesh& mesh, const Indices& triangles); // each submesh keeps its share
inline std::atomic<float> sculptingProgress{0};                    // of the running pass; a display reads it
