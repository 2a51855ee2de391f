/*
 * Makes one skeleton follow another, bone by bone, and moves the whole figure into a hand or under
 * a new parent. `onAfterFrame` drives three steps in order: pulling a held figure to its grab
 * point, settling an unheld one at its parent, then blending the bone pairs towards their source
 * or back to rest. `SetupGrabPoint`, `SetupParent` and `StartRevert` only set the state for these
 * steps, and each step calls its completion callback when it ends. The rest poses come from
 * `onStart`, so the target bones must be in their rest pose by then.
 */
#include "game/mechanisms/skinned_bone_sync.h"

#include "game/grab/grabber.h"
#include "game/hands/hand_physics.h"

using namespace engine;

namespace Hestan::Framework {

// --- bones by name

void HumanBodyBonesReference::InitBoneDictionary() {
    // Drops names of bones that are no longer in the list. If two bones share a name, the later
    // one wins.
    BoneDictionary.clear();
    for (auto& bone : bones.list())
        if (bone && !bone->name().empty()) BoneDictionary[bone->name()] = bone;
}

SceneObject* HumanBodyBonesReference::GetBone(const std::string& boneName) {
    // Builds the dictionary on first use, so callers need not do it.
    if (BoneDictionary.empty()) InitBoneDictionary();
    auto found = BoneDictionary.find(boneName);
    // An entry whose bone is gone counts as not found.
    if (found != BoneDictionary.end() && found->second) return found->second;
    logWarning("Bone '{0}' not found in the dictionary.", boneName);
    return nullptr;
}

void HumanBodyBonesReference::BindHumandBones() {
    if (!animator) animator = object().inChildren<Animator>();
    if (!animator) return;
    bones = HumanBones::detect(animator->object());
    // Names must be looked up among the newly detected bones, not the earlier ones.
    InitBoneDictionary();
}

// --- bone pairs

void SkinnedBoneSync::onStart() {
    targetHumanBodyBonesReference = object().get<HumanBodyBonesReference>();
    targetRoot = object();
    grabbable = object().get<Grabbable>();
    if (grabbable) {
        globalScale = grabbable->initialScale;
        // Undoes the change of grab mechanic that `holdPrecisely` makes.
        grabbable->OnReleaseEvent.add(*this, &SkinnedBoneSync::onRelease);
    }
    restPoses.clear();
    if (!targetHumanBodyBonesReference) return;
    for (auto& bone : targetHumanBodyBonesReference->bones.list())
        if (bone) restPoses.push_back({bone, {bone->localPosition(), bone->localRotation()}, bone->localScale()});
}

const SkinnedBoneSync::Rest* SkinnedBoneSync::restOf(const Transform* bone) const {
    for (const Rest& rest : restPoses)
        if (rest.bone == bone) return &rest;
    // Bones that were not in the target's list at start have no rest pose; a revert leaves them as
    // they are.
    return nullptr;
}

void SkinnedBoneSync::SetupHumanBodyBonesReference(HumanBodyBonesReference* source, HumanBodyBonesReference* target) {
    if (!source || !target) return;
    // The existing pairs stay as they are; `RebuildBonePairs` must follow to pair the new
    // skeletons.
    sourceHumanBodyBonesReference = source;
    targetHumanBodyBonesReference = target;
    sourceRoot = source->object();
    targetRoot = target->object();
}

void SkinnedBoneSync::RebuildBonePairs() {
    bonePairs.clear();
    if (!sourceHumanBodyBonesReference || !targetHumanBodyBonesReference) return;
    auto from = sourceHumanBodyBonesReference->bones.list(), to = targetHumanBodyBonesReference->bones.list();
    // Pairs bones by their index in both lists and stops at the shorter one: lists of 5 and 4 give
    // at most the pairs 1 to 3, less those with an empty side.
    for (size_t i = 1; i < std::min(from.size(), to.size()); ++i) AddBonePair(from[i], to[i]); // without the root
}

void SkinnedBoneSync::AddBonePair(Transform* source, Transform* target) {
    if (source && target) bonePairs.push_back({source, target});
}
SceneObject* SkinnedBoneSync::FindChildRecursive(Transform* parent, const std::string& childName) {
    // The parent itself is checked before its descendants.
    return !parent ? nullptr : parent->name() == childName ? parent : parent->descendant(childName);
}

void SkinnedBoneSync::onAfterFrame() {
    if (updatesGrabPoint && grabbable && grabbable->BeingHeld) moveIntoHand();
    // A callback in the step before may have destroyed this component, hence the check before
    // going on. A held figure is not moved to its parent, because the hand decides where it is.
    if (isAlive() && updatesRoot && !(grabbable && grabbable->BeingHeld)) moveToParent();
    if (isAlive()) syncSkeleton();
}

// --- held by a certain bone

void SkinnedBoneSync::SetupGrabPoint(const std::string& boneName, const Vector3& localPosition,
                                     const Quaternion& localRotation) {
    Transform* bone = targetHumanBodyBonesReference ? targetHumanBodyBonesReference->GetBone(boneName) : nullptr;
    if (!bone) return;
    lockTarget = bone->child("LockTarget");
    // Created only once per bone; later calls move the existing target.
    if (!lockTarget) lockTarget = world().create("LockTarget", bone);
    lockTarget->setLocalPose(localPosition, localRotation);
    updatesGrabPoint = true;
    // `moveIntoHand` ends one second after this time.
    grabPointTime = world().clock.time;
    // Turns off the item's own updates while `moveIntoHand` places the figure; `ResetGrabPoint`
    // turns them on again.
    if (grabbable) grabbable->updateGrabbable = grabbable->autoCombineColliders = false;
}

void SkinnedBoneSync::ResetGrabPoint() {
    logInfo("Resetting Grab Point");
    updatesGrabPoint = false;
    if (!grabbable) return;
    grabbable->autoCombineColliders = true;
    grabbable->updateGrabbable = true;
    // If the figure was released meanwhile, its grab mechanic stays untouched.
    if (grabbable->BeingHeld) holdPrecisely();
}

// Grabs the figure precisely; with `GrabType::Snap` it would return to its usual pose in the hand.
void SkinnedBoneSync::holdPrecisely() {
    // Remembers only the first mechanic; a second call during the same hold would otherwise record
    // `Precise` as the original.
    if (!originalMechanic) originalMechanic = grabbable->GrabMechanic;
    grabbable->GrabMechanic = GrabType::Precise;
    // Makes the figure's present pose the grab pose.
    grabbable->grabTransform().setPose(object().pose());
}

void SkinnedBoneSync::onRelease() {
    if (originalMechanic && grabbable) grabbable->GrabMechanic = *originalMechanic;
    // Lets the next hold record its mechanic afresh.
    originalMechanic = std::nullopt;
}

void SkinnedBoneSync::moveIntoHand() {
    Ref<Grabber> hand = grabbable->GetPrimaryGrabber();
    if (!hand || !lockTarget) return;
    float passed = world().clock.frameTime;
    // Covers a share of the remaining way: a frame of 0.02 s closes a tenth of the difference.
    object().setLocalScale(lerp(object().localScale(), globalScale, passed / 0.2f));
    // In the hand's space, move the figure so that the lock target reaches the hand's origin and rotation.
    Pose inHand = hand->object().pose().inverse(), lock = inHand * lockTarget->pose(), body = inHand * object().pose();
    body.rotation = slerp(body.rotation, inverse(lock.rotation) * body.rotation, passed * 10);
    // With the lock at z = 0.3 and the body at 0.5, the goal is 0.2; a frame of 0.02 s covers a
    // fifth of the way, to 0.44.
    body.position = lerp(body.position, body.position - lock.position, passed * 10);
    object().setPose(hand->object().pose() * body);
    if (world().clock.time - grabPointTime <= 1) return;
    // Blending only approaches the scale, so the last frame sets it exactly.
    object().setLocalScale(globalScale);
    // Must come after the pose is set, because the precise hold takes over the pose reached here.
    ResetGrabPoint();
    if (auto* physical = dynamic_cast<HandPhysics*>(hand->handPhysics.get()))
        physical->CombineGrabbableColliders(grabbable);
    UpdateGrabPointComplete();
}

// --- moving to another parent

void SkinnedBoneSync::SetupParent(Transform* parent, bool forceUpdate, bool stayOnOrigin) {
    object().setParent(parent);
    updatesRoot = forceUpdate;
    staysOnOrigin = stayOnOrigin;
    // Read after the change of parent, so that it is relative to the new one.
    originalPose = {object().localPosition(), object().localRotation()};
}

void SkinnedBoneSync::moveToParent() {
    float passed = world().clock.frameTime;
    // Either the pose held when the parent was set, or the parent's origin.
    Pose goal = staysOnOrigin ? originalPose : Pose{};
    if (staysOnOrigin) {
        // Sets the goal at once, so the check below is normally met in the same frame.
        object().setLocalPose(goal.position, goal.rotation);
    } else {
        object().setLocalPose(lerp(object().localPosition(), goal.position, passed * 10),
                              slerp(object().localRotation(), goal.rotation, passed * 10));
        object().setLocalScale(lerp(object().localScale(), Vector3(1), passed / 0.2f));
    }
    // The blend gets ever closer without quite arriving, so a small remainder counts as there.
    bool isThere = distance(object().localPosition(), goal.position) <= 0.001f &&
                   angle(object().localRotation(), goal.rotation) <= 0.01f;
    if (!isThere) return;
    object().setLocalScale(Vector3(1));
    // Cleared before the callback, so that a `SetupParent` called from there keeps its settings.
    updatesRoot = staysOnOrigin = false;
    UpdateRootTransformComplete();
}

// --- following and reverting

void SkinnedBoneSync::StartRevert(float revertTime) {
    resetTargetBones = true;
    // With a time of 0, the next sync sets the rest poses at once.
    revertEndTime = world().clock.time + revertTime;
}

void SkinnedBoneSync::syncSkeleton() {
    if (bonePairs.empty() || !globalEnableSync) return;
    // Checked before blending, so that the last frame sets exact rest poses.
    if (resetTargetBones && world().clock.time >= revertEndTime) return finishRevert();
    for (const BonePair& pair : bonePairs)
        if (pair.sourceBone && pair.targetBone) syncPair(pair);
}

void SkinnedBoneSync::finishRevert() {
    resetTargetBones = false;
    for (const BonePair& pair : bonePairs) {
        const Rest* rest = pair.targetBone ? restOf(pair.targetBone) : nullptr;
        if (!rest) continue;
        pair.targetBone->setLocalPose(rest->pose.position, rest->pose.rotation);
        pair.targetBone->setLocalScale(rest->scale);
    }
    // Otherwise the bones would follow their source again in the next frame. Following resumes
    // only once this is set again.
    globalEnableSync = false;
    ResetSkeletonComplete();
}

void SkinnedBoneSync::syncPair(const BonePair& pair) {
    Transform &from = *pair.sourceBone, &bone = *pair.targetBone;
    const Rest* rest = resetTargetBones ? restOf(&bone) : nullptr;
    if (resetTargetBones && !rest) return;
    // A revert uses the same blend as following, with the rest pose in place of the source bone's
    // pose.
    Pose goal = rest ? rest->pose : Pose{from.localPosition(), from.localRotation()};
    Vector3 scale = rest ? rest->scale : from.localScale();
    // Chooses between the shared settings and the pair's own, for switches and speeds alike.
    bool all = overrideSyncSettings;
    float passed = world().clock.frameTime;
    // At a speed of 10 and a frame of 0.02 s, the bone covers a fifth of the remaining way.
    if (all ? globalSyncLocalPosition : pair.syncLocalPosition)
        bone.setLocalPosition(
            lerp(bone.localPosition(), goal.position, passed * (all ? globalPositionSpeed : pair.positionSyncSpeed)));
    if (all ? globalSyncLocalRotation : pair.syncLocalRotation)
        bone.setLocalRotation(
            slerp(bone.localRotation(), goal.rotation, passed * (all ? globalRotationSpeed : pair.rotationSyncSpeed)));
    float time = all ? globalScaleSyncTime : pair.scaleSyncTime;
    // A time of 0 copies the scale at once and avoids a division by zero; 0.2 s with a frame of
    // 0.02 s covers a tenth.
    if (all ? globalSyncLocalScale : pair.syncLocalScale)
        bone.setLocalScale(lerp(bone.localScale(), scale, time > 0 ? passed / time : 1));
}

}

using namespace Hestan::Framework;
DESCRIBE(Hestan::Framework::HumanBodyBonesReference, Component) {
    FIELDS(animator, bones);
    // Not stored, because `InitBoneDictionary` can rebuild it from `bones`.
    field<&Self::BoneDictionary>("BoneDictionary").isStored = false;
    METHODS(InitBoneDictionary, GetBone, BindHumandBones);
}
DESCRIBE(Hestan::Framework::BonePair, Record) {
    constructor<>();
    FIELDS(sourceBone, targetBone, syncLocalPosition, syncLocalRotation, syncLocalScale, positionSyncSpeed,
           rotationSyncSpeed, scaleSyncTime);
}
DESCRIBE(Hestan::Framework::SkinnedBoneSync, Component) {
    FIELDS(sourceHumanBodyBonesReference, targetHumanBodyBonesReference, sourceRoot, targetRoot, bonePairs,
           overrideSyncSettings, globalSyncLocalPosition, globalSyncLocalRotation, globalSyncLocalScale,
           globalPositionSpeed, globalRotationSpeed, globalScaleSyncTime, resetTargetBones, globalEnableSync,
           showDebugGizmos, globalScale, UpdateGrabPointComplete, UpdateRootTransformComplete, ResetSkeletonComplete);
    METHODS(SetupHumanBodyBonesReference, RebuildBonePairs, AddBonePair, ClearAllBonePairs, StartRevert, SetupParent,
            SetupGrabPoint, ResetGrabPoint, FindChildRecursive);
}
