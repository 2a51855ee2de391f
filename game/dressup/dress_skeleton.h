#pragma once

#include "engine/scene/object.h"

#include <unordered_map>

namespace Vestiary {

// The name, parent and local transform of a bone, as stored with an item.
struct DressTransform {
    DressTransform() = default;
    DressTransform(const engine::SceneObject& bone, int hash, int parentHash);
    std::string name;
    int parent = 0; // hash of the parent's name
    engine::Vector3 position{0};
    engine::Quaternion rotation{1, 0, 0, 0};
    engine::Vector3 scale{1};
    int hash = 0;
    DressTransform Duplicate() const { return *this; }
    void Assign(const DressTransform& other) { *this = other; }
};
struct DressTransformComparer {
    int Compare(const DressTransform& a, const DressTransform& b) const {
        return a.hash < b.hash ? -1 : a.hash > b.hash;
    }

    bool operator()(const DressTransform& a, const DressTransform& b) const { return a.hash < b.hash; }
};

// An avatar's bones by the hash of their names. Items such as tails and capes add their own bones.
class DressSkeleton : public engine::Counted {
public:
    struct BoneData {
        int boneNameHash = 0, parentBoneNameHash = 0;
        engine::Ref<engine::SceneObject> boneTransform;
        DressTransform dressTransform;
        // The local transform at the last update.
        engine::Quaternion rotation{1, 0, 0, 0};
        engine::Vector3 position{0}, scale{1};
        int accessedFrame = 0; // -1: created for an item, and not yet attached to its parent
    };

    DressSkeleton() = default;
    DressSkeleton(engine::SceneObject& rootBone, std::vector<engine::Ref<engine::SceneObject>> blackList);

    std::vector<engine::Ref<engine::SceneObject>> blackBones; // ignored together with their children
    bool updating = false;
    int frame = 0;
    int rootBoneHash = 0;

    int boneCount() const { return int(bones.size()); }
    bool isUpdating() const { return updating; }
    void BeginSkeletonUpdate();
    void EndSkeletonUpdate();

    BoneData* GetBone(int nameHash);
    bool HasBone(int nameHash) const { return indices.contains(nameHash); }
    bool BoneExists(int nameHash) const;
    void AddBone(int parentHash, int hash, engine::SceneObject& bone);
    void AddBone(const DressTransform& transform);
    void RemoveBone(int nameHash);
    bool TryGetBoneTransform(int nameHash, engine::Ref<engine::SceneObject>& boneTransform, bool& transformDirty,
                             int& parentBoneNameHash);
    engine::SceneObject* GetBoneTransform(int nameHash);
    engine::SceneObject* GetBoneObject(int nameHash) { return GetBoneTransform(nameHash); }
    std::vector<int> GetBoneHashes() const;
    std::vector<std::string> GetBoneNames() const;

    void EnsureBone(const DressTransform& transform);
    void EnsureBoneHierarchy(); // attaches newly created bones to their parents
    // Returns the root for an unknown hash, and logs an error.
    std::vector<engine::Ref<engine::SceneObject>> HashesToTransforms(const std::vector<int>& boneNameHashes);

    const std::vector<BoneData>& boneHashData() const { return bones; } // in the order in which they were added

private:
    void addBelow(engine::SceneObject& bone);
    void add(BoneData bone);
    BoneData* find(int nameHash);
    std::vector<BoneData> bones;
    std::unordered_map<int, size_t> indices; // by name hash
};

}

namespace Varnholt {

// Bones by name, and their initial pose.
class AlloSkeleton : public engine::Component {
public:
    std::map<std::string, engine::Ref<engine::SceneObject>> bones;
    std::map<std::string, engine::Vector3> bonePositions, boneRotations, boneScales; // local; rotations in degrees
    engine::Ref<engine::SceneObject> rootBone;

    void InitAlloSkeleton();
    void AllocateSkeleton(engine::SceneObject& root);
    void ResetSkeleton(); // restores the initial pose
    engine::SceneObject* GetBone(const std::string& name);
    engine::Vector3 GetBonePosition(const std::string& name) { return initial(bonePositions, name); }
    engine::Vector3 GetBoneRotation(const std::string& name) { return initial(boneRotations, name); }
    engine::Vector3 GetBoneScale(const std::string& name) { return initial(boneScales, name); }

private:
    engine::Vector3 initial(const std::map<std::string, engine::Vector3>& from, const std::string& name);
    bool hasInit = false;
};

}
