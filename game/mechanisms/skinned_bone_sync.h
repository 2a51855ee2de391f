#pragma once

#include "engine/animation/animator.h"
#include "engine/animation/human_bones.h"
#include "game/grab/grabbable.h"

namespace Hestan::Framework {

// Knows the bones of a human figure, also by name.
class HumanBodyBonesReference : public engine::Component {
public:
    engine::Ref<engine::Animator> animator;
    engine::HumanBones bones;
    std::map<std::string, engine::Ref<engine::SceneObject>> BoneDictionary;
    void InitBoneDictionary();
    engine::SceneObject* GetBone(const std::string& boneName);
    void BindHumandBones(); // finds them below its animator
    void onCreate() override { InitBoneDictionary(); }

private:
    bool _animatorNotExit = false;
};

struct BonePair {
    engine::Ref<engine::SceneObject> sourceBone, targetBone; // followed, following
    bool syncLocalPosition = true, syncLocalRotation = true, syncLocalScale = false;
    float positionSyncSpeed = 10, rotationSyncSpeed = 10; // of the way, a second
    float scaleSyncTime = 0.5f;                           // seconds
};

// A figure that one can pick up, and whose bones follow those of another one. It comes back to its own pose, goes to
// another parent, and lets itself be held by another bone.
class SkinnedBoneSync : public engine::Component {
public:
    using Transform = engine::SceneObject;
    engine::Ref<HumanBodyBonesReference> sourceHumanBodyBonesReference, targetHumanBodyBonesReference;
    engine::Ref<Transform> sourceRoot, targetRoot;
    std::vector<BonePair> bonePairs;
    bool overrideSyncSettings = false; // the following ones count instead of each pair's
    bool globalSyncLocalPosition = true, globalSyncLocalRotation = true, globalSyncLocalScale = false;
    float globalPositionSpeed = 10, globalRotationSpeed = 10, globalScaleSyncTime = 0.5f;
    bool resetTargetBones = false; // on the way back to its own pose
    bool globalEnableSync = true;
    bool showDebugGizmos = true;
    engine::Vector3 globalScale{0.5f}; // in the hand, once it is held anew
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
    void grip();
    void holdAsItIs();
    void onRelease();
    void settle();
    void syncSkeleton();
    void syncPair(const BonePair& pair);
    void finishRevert();

    std::vector<Rest> originalLocalPositions;
    engine::Ref<Grabbable> _grabbable;
    engine::Ref<Transform> _lockTarget;    // on the bone that it is held by
    std::optional<GrabType> usualMechanic; // while a hand has it by that
    double startRevertTime = 0, _lastLockTime = 0;
    bool _updateGrabPoint = false, _updateRoot = false, _stayOnOrigin = false;
    engine::Pose _original; // below the parent that it got last
};

}
