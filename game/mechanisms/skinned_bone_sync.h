#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/human_bones.h"
#include "game/grab/grabbable.h"

namespace Hestan::Framework {

// Provides the bones of a human figure, also by name.
class HumanBodyBonesReference : public engine::Component {
public:
    engine::Ref<engine::Animator> animator;
    engine::HumanBones bones;
    std::map<std::string, engine::Ref<engine::SceneObject>> BoneDictionary;
    void InitBoneDictionary();
    engine::SceneObject* GetBone(const std::string& boneName);
    void BindHumandBones(); // finds the bones below the animator
    void onCreate() override { InitBoneDictionary(); }
};

struct BonePair {
    engine::Ref<engine::SceneObject> sourceBone; // the bone that is followed
    engine::Ref<engine::SceneObject> targetBone; // the bone that follows it
    bool syncLocalPosition = true, syncLocalRotation = true, syncLocalScale = false;
    float positionSyncSpeed = 10, rotationSyncSpeed = 10; // smoothing rate, per second
    float scaleSyncTime = 0.5f;                           // seconds
};

// Makes the bones of a figure follow those of another one. It can also restore the figure's own pose, move the figure
// to another parent, and let a hand hold it by a certain bone.
class SkinnedBoneSync : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<HumanBodyBonesReference> sourceHumanBodyBonesReference, targetHumanBodyBonesReference;
    engine::Ref<Transform> sourceRoot, targetRoot;
    std::vector<BonePair> bonePairs;
    bool overrideSyncSettings = false; // true: the next six settings replace those of the pairs
    bool globalSyncLocalPosition = true, globalSyncLocalRotation = true, globalSyncLocalScale = false;
    float globalPositionSpeed = 10, globalRotationSpeed = 10, globalScaleSyncTime = 0.5f;
    bool resetTargetBones = false; // true while the figure returns to its own pose
    bool globalEnableSync = true;
    bool showDebugGizmos = true;       // unused, kept for existing content
    engine::Vector3 globalScale{0.5f}; // scale of the figure in the hand, after `SetupGrabPoint`
    engine::Callback<void()> UpdateGrabPointComplete, UpdateRootTransformComplete, ResetSkeletonComplete;

    void SetupHumanBodyBonesReference(HumanBodyBonesReference* source, HumanBodyBonesReference* target);
    void RebuildBonePairs();
    void AddBonePair(Transform* source, Transform* target);
    void ClearAllBonePairs() { bonePairs.clear(); }
    void StartRevert(float revertTime);
    void SetupParent(Transform* parent, bool forceUpdate, bool stayOnOrigin);
    void SetupGrabPoint(const std::string& boneName, const engine::Vector3& localPosition,
                        const engine::Quaternion& localRotation);
    void ResetGrabPoint();
    Transform* FindChildRecursive(Transform* parent, const std::string& childName);

    void onStart() override;
    void onAfterFrame() override;

private:
    struct Rest {
        engine::Ref<Transform> bone;
        engine::Pose pose;
        engine::Vector3 scale;
    };
    const Rest* restOf(const Transform* bone) const;
    void moveIntoHand();
    void holdPrecisely();
    void onRelease();
    void moveToParent();
    void syncSkeleton();
    void syncPair(const BonePair& pair);
    void finishRevert();

    std::vector<Rest> restPoses; // the bones' own poses, which `StartRevert` restores
    engine::Ref<Grabbable> grabbable;
    engine::Ref<Transform> lockTarget;        // the point on the bone at which a hand holds the figure
    std::optional<GrabType> originalMechanic; // the original grab mechanic while another one replaces it
    double revertEndTime = 0;                 // game time
    double grabPointTime = 0;                 // game time of the last `SetupGrabPoint`
    bool updatesGrabPoint = false, updatesRoot = false, staysOnOrigin = false;
    engine::Pose originalPose; // local pose when the figure got its current parent
};

}
