#pragma once

#include "engine/ragdoll/cloth.h"
#include "game/dressup/dress_skeleton.h"

namespace Vestiary {

struct SubMeshTriangles {
    std::vector<uint32_t> triangles;
};

struct DressBlendFrame {
    DressBlendFrame() = default;
    DressBlendFrame(int vertexCount, bool hasNormals, bool hasTangents);
    float frameWeight = 100;
    std::vector<engine::Vector3> deltaVertices, deltaNormals, deltaTangents;
    bool HasNormals() const { return !deltaNormals.empty(); }
    bool HasTangents() const { return !deltaTangents.empty(); }
    static bool isAllZero(const std::vector<engine::Vector3>& array); // lengths of up to 0.01 count as zero
};
struct DressBlendShape {
    std::string shapeName;
    std::vector<DressBlendFrame> frames;
};

// A skinned mesh as plain lists. Its bones are identified by name, so that any avatar can wear it.
class DressMeshData : public engine::Counted {
public:
    DressMeshData() = default;
    explicit DressMeshData(engine::SkinnedMeshRenderer& renderer);

    std::vector<engine::Matrix> bindPoses;
    std::vector<engine::BoneWeight> ManagedBoneWeights; // vertex by vertex, see ManagedBonesPerVertex
    std::vector<uint8_t> ManagedBonesPerVertex;
    std::vector<engine::Vector3> vertices, normals;
    std::vector<engine::Vector4> tangents;
    std::vector<engine::Color> colors32;
    std::vector<engine::Vector2> uv, uv2, uv3, uv4;
    std::vector<DressBlendShape> blendShapes;
    std::vector<engine::ClothSkinningCoefficient> clothSkinning; // one for each distinct vertex position
    // The stored form of clothSkinning: (collision sphere distance, max distance).
    std::vector<engine::Vector2> clothSkinningSerialized;
    float clothDamping = 2, clothGravity = 9.81f; // the cloth's settings
    std::vector<SubMeshTriangles> submeshes;
    // Bones of the renderer from which the mesh was read; not stored.
    std::vector<engine::Ref<engine::SceneObject>> bones;
    engine::Ref<engine::SceneObject> rootBone;
    std::vector<DressTransform> dressBones; // the item's bones, sorted by hash
    int dressBoneCount = 0;
    int rootBoneHash = 0;
    std::vector<int> boneNameHashes; // one for each bind pose
    int subMeshCount = 0, vertexCount = 0;
    std::string rootBoneName = "Bip001";

    void RetrieveDataFromMesh(engine::SkinnedMeshRenderer& renderer);
    void RetrieveDataFromMesh(engine::Mesh& mesh);
    void RetrieveDataFromCloth(engine::Cloth& cloth);
    void UpdateBones(engine::SceneObject* root, const std::vector<engine::Ref<engine::SceneObject>>& bones);
    std::vector<uint32_t> GetSubmeshBuffer(int size, int submeshIndex) const;
    void ApplyDataToMesh(engine::SkinnedMeshRenderer* renderer, DressSkeleton& skeleton);

    // The bind poses as stored: four columns for each matrix.
    std::vector<engine::Vector4> poseColumns() const;
    void setPoseColumns(const std::vector<engine::Vector4>& columns);

    std::string validationError() const; // describes why the mesh can't be worn; empty when it is valid
    std::array<std::vector<engine::Vector2>*, 4> uvs() { return {&uv, &uv2, &uv3, &uv4}; }

private:
    engine::SceneObject* findRoot(engine::SceneObject* from) const;
    void setBoneWeights(engine::Mesh& mesh) const;
    engine::Bounds boundsFor(const engine::Mesh& mesh, const std::string& renderer) const;
};

}
