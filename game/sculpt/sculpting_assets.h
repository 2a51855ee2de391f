#pragma once

#include "engine/content/content.h"
#include "game/sculpt/geometry.h"

// Logs a message of a sculpting class, with the name of the sender.
struct Plastrel_Debug {
    enum class DebugType { Error, Warning, Information };
    static void Debug(const engine::Component* Sender, const std::string& Message, DebugType DType);
};

struct Plastrel_Preferences {
    static constexpr size_t pref_MaxHistoryRecords = 10;
    static constexpr bool pref_RecalculateNormalsAsDefault = true, pref_RecalculateNormalsOptimized = true;
};

enum class MaskChannel {
    All,
    ChannelR,
    ChannelG,
    ChannelB,
    ChannelA,
    OneMinusChannelR,
    OneMinusChannelG,
    OneMinusChannelB,
    OneMinusChannelA
};
enum class MaskArea { All, Positive, Negative };
float maskValueOf(const engine::Color& color, MaskChannel channel);

// Some of a model's vertices.
struct SubMesh {
    std::optional<Indices> vertexIndices;
    bool IsContains(int idx) const {
        return vertexIndices && std::find(vertexIndices->begin(), vertexIndices->end(), idx) != vertexIndices->end();
    }
};

// Factors for how strongly blows bruise each vertex.
class Plastrel_SculptingWeights : public engine::StoredAsset {
public:
    std::vector<float> weights;
    bool isReversed = false;
    engine::Keep<engine::Texture> maskTex;
    engine::Ref<Plastrel_Model> model;
    void ApplyMask();
};

class Plastrel_SubMesh : public engine::StoredAsset {
public:
    std::string subname = "SubMesh";
    // Selects the vertices if `subMesh` has no `vertexIndices`: 1 for the skin under a shirt, 2 for that under shorts.
    int index = 0;
    engine::Keep<engine::Texture> maskTex;
    MaskChannel channelMask = MaskChannel::All;
    MaskArea maskArea = MaskArea::All;
    SubMesh subMesh;
    engine::Ref<Plastrel_Model> model;
    void ApplyMask();
};

// New position and normal of one vertex of a model.
struct VertexData {
    int vertexIndex = 0;
    engine::Vector3 vertexPosition{0}, vertexNormal{0};
};

class Plastrel_BakeVertices : public engine::StoredAsset {
public:
    std::vector<VertexData> m_vertices;
    void SetVerticesData(Plastrel_Model* model); // stores the vertices that have been sculpted
    void SetVerticesData(const Indices& idxs, const Vertices& positions, const Vertices& normals);
    static engine::Keep<Plastrel_BakeVertices>
    Merge(const std::vector<engine::Keep<Plastrel_BakeVertices>>& bakeVerticesList);
};

class Plastrel_BakeModelNormals : public engine::StoredAsset {
public:
    Plastrel_BakeModelNormals() = default;
    explicit Plastrel_BakeModelNormals(const engine::Mesh& mesh) : m_normals(mesh.normals.list()) {}
    Vertices m_normals;
};

// A heightmap that can be pressed into a model.
class Plastrel_HeightmapBrushSrc : public engine::StoredAsset {
public:
    engine::Keep<engine::Texture> heightmapTexture, registeredHeightmap;
    bool inverseHeightmap = false, registeredInverseHeightmap = false;
    std::vector<HeightmapPixelData> pixelData;
    void HeightmapBrushSrc_CalculateHeightmapPixelData();
    void afterLoad() override {
        if (pixelData.empty() && heightmapTexture) HeightmapBrushSrc_CalculateHeightmapPixelData();
    }
};
