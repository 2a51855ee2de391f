#pragma once

#include "engine/graphics/mesh.h"
#include "engine/scene/object.h"

#include <memory>

using Vertices = std::vector<engine::Vector3>;
using Indices = std::vector<int>;

// Two vertices at the same position. After a stroke, the second one moves to the first.
struct SeamPair {
    int x = 0, y = 0;
    bool operator==(const SeamPair&) const = default;
};

// The vertex data of a sculptable model. A model has three sets: the displayed one, which strokes change; the skin
// below the hair, which only bruises change; and the shape at rest.
class ModelData : public engine::Counted {
public:
    bool m_set = false; // true after a registration
    std::string m_name; // name of the source mesh
    Vertices m_vertices;
    std::optional<std::vector<SeamPair>> m_seams; // not set until the seams have been found
    Indices m_triangles;
    Vertices m_normals;
    std::vector<engine::Vector2> m_uvs, m_uvs2, m_uvs3;
    std::vector<engine::Color> m_colors;
    std::vector<float> m_vertColIncreases; // severity of the bruise at each vertex, 0 to 1

    engine::Keep<ModelData> Copy(const ModelData& source) const;
    void CopySeams(const std::optional<std::vector<SeamPair>>& seams) { m_seams = seams; }
};

// A model's transform. The worker uses this copy, because it can't read the object.
struct TransformModelData {
    engine::Vector3 pos{0};
    engine::Quaternion rot{1, 0, 0, 0};
    engine::Vector3 sca{0};
    static TransformModelData of(const engine::SceneObject& object);
};

struct SculptingAttributes {
    engine::Vector3 worldPoint{0};
    float radius = 0;
    engine::Vector3 transPos{0};
    engine::Quaternion transRot{1, 0, 0, 0};
    engine::Vector3 transScale{0};
    TransformModelData transformModelData;
    bool includeWholeMesh = false;
};

struct HeightmapAttributes {
    Vertices vertices;
    Indices triangles;
    engine::Vector3 transPos{0};
    engine::Quaternion transRot{1, 0, 0, 0};
    engine::Vector3 transSca{0};
    engine::Vector3 brushPos{0}, brushDir{0}, brushWorldEulerAngles{0};
    float brushSize = 0, brushIntens = 0;
    bool applySmoothing = true;
    int smoothnessLevel = 7;
};

// Conversions between a model's space and world space.
struct Transformations {
    using Vector3 = engine::Vector3;
    static Vector3 TransformPoint(const Vector3& pos, const engine::Quaternion& rot, const Vector3& scale,
                                  const Vector3& point);
    // Returns the point unchanged if the model's scale is 0.
    static Vector3 TransformPoint(const TransformModelData& m, const Vector3& point);
    static Vector3 TransformPointInverse(const Vector3& pos, const engine::Quaternion& rot, const Vector3& scale,
                                         const Vector3& point);
    static Vector3 TransformPointInverse(const TransformModelData& m, const Vector3& point);
    static Vector3 TransformDirection(const TransformModelData& m, const Vector3& direction); // includes the scale
    static Vector3 TransformDirectionInverse(const TransformModelData& m, const Vector3& direction);
    static Vector3 MirrorPoint(const Vector3& a, const Vector3& p0, const Vector3& n);
    static Vector3 MirrorVector(const Vector3& b, const Vector3& n);
};

struct Math3D {
    static double GetRandomNumber(double minimum, double maximum);
    static engine::Vector3 CustomLerp(const engine::Vector3& a, const engine::Vector3& b, float t) {
        return b * t + a * (1 - t);
    }
};

// Copies a mesh, so that a model can be deformed without changing other objects with the same mesh.
struct MeshReference {
    static engine::Keep<engine::Mesh> CreateNewMeshReference(engine::Mesh& entryMesh, bool recalculateBounds,
                                                             bool recalculateNormals, bool recalculateTangents);
    static void CreateNewMeshReference(engine::Object* component, bool recalculateBounds, bool recalculateNormals,
                                       bool recalculateTangents);
};

// Returns a colour interpolated between the pixels. Coordinates outside the picture are moved to its edge.
engine::Color BilinearSampler(const std::vector<engine::Color>& rawPixels, const engine::Vector2& uv, int textureWidth,
                              int textureHeight);
engine::Color BilinearSampler(const engine::Texture& tex, const engine::Vector2& uv);
inline float lightnessOf(const engine::Color& c) { return 0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b; }
