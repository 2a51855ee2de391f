/*
 * Keeps an avatar's bones findable by the hash of their names and, in a second class, by the names
 * themselves. DressSkeleton fills its list by walking the scene below a root. BeginSkeletonUpdate
 * raises a frame number, and lookups compare a bone's accessedFrame with it to tell whether the
 * bone was already requested in this update. Bones created for items start at -1 and stay
 * unattached until EnsureBoneHierarchy runs. AlloSkeleton records a pose in InitAlloSkeleton and
 * puts it back in ResetSkeleton.
 */
#include "game/dressup/dress_skeleton.h"

#include "game/dressup/dress_utils.h"

#include <climits>

using namespace engine;

namespace Vestiary {

// Both hashes come from the caller and are not checked against the names. They must be made with
// StringToHash, or later lookups by hash miss the bone.
DressTransform::DressTransform(const SceneObject& bone, int hash, int parentHash)
    : name(bone.name()), parent(parentHash), position(bone.localPosition()), rotation(bone.localRotation()),
      scale(bone.localScale()), hash(hash) {}

DressSkeleton::DressSkeleton(SceneObject& rootBone, std::vector<Ref<SceneObject>> blackList)
    : blackBones(std::move(blackList)) {
    rootBoneHash = DressUtils::StringToHash(rootBone.name());
    // Must come before the walk, so that the new bones are stamped with the raised number: frame
    // goes from 0 to 1, and AddBone stores 1.
    BeginSkeletonUpdate();
    addBelow(rootBone);
    EndSkeletonUpdate();
}

void DressSkeleton::addBelow(SceneObject& bone) {
    if (std::find(blackBones.begin(), blackBones.end(), &bone) != blackBones.end()) return;
    // A bone at the top of the scene gets parent hash 0, the value that TryGetBoneTransform also
    // gives for an unknown bone.
    int hash = DressUtils::StringToHash(bone.name()),
        parent = bone.parent() ? DressUtils::StringToHash(bone.parent()->name()) : 0;
    // Checked here because AddBone would log an error for the second bone. The children of a
    // skipped bone are still visited.
    if (!HasBone(hash)) AddBone(parent, hash, bone); // keep the first bone of each name
    for (SceneObject* child : bone.children()) addBelow(*child);
}

void DressSkeleton::BeginSkeletonUpdate() {
    updating = true;
    // Starts again at 0 after INT_MAX. Signed overflow is undefined, and negative numbers must not
    // occur because -1 marks an unattached bone.
    frame = frame == INT_MAX ? 0 : frame + 1;
}

void DressSkeleton::EndSkeletonUpdate() {
    for (BoneData& bone : bones) {
        // A bone without a scene object keeps the pose of an earlier update.
        if (!bone.boneTransform) continue;
        bone.rotation = bone.boneTransform->localRotation();
        bone.position = bone.boneTransform->localPosition();
        bone.scale = bone.boneTransform->localScale();
    }
    updating = false;
}

// The pointer leads into the vector, so adding or removing a bone can invalidate it. Don't hold it
// across AddBone, EnsureBone or RemoveBone.
DressSkeleton::BoneData* DressSkeleton::find(int nameHash) {
    auto found = indices.find(nameHash);
    return found == indices.end() ? nullptr : &bones[found->second];
}

// Logs a miss, so code that expects misses should use HasBone or TryGetBoneTransform. It does not
// mark the bone as accessed.
DressSkeleton::BoneData* DressSkeleton::GetBone(int nameHash) {
    BoneData* found = find(nameHash);
    if (!found) logError("GetBone: {0} not found in the dictionary!", nameHash);
    return found;
}

// Stricter than HasBone, which is also true for an entry whose scene object is gone.
bool DressSkeleton::BoneExists(int nameHash) const {
    auto found = indices.find(nameHash);
    return found != indices.end() && bones[found->second].boneTransform;
}

void DressSkeleton::add(BoneData bone) {
    // Must run before the push, while size() is still the new bone's position: with five bones
    // stored, the sixth gets index 5. An existing hash would keep its old index, so callers check
    // HasBone first.
    indices.emplace(bone.boneNameHash, bones.size());
    bones.push_back(std::move(bone));
}

static void logDuplicate(const std::string& name) {
    logError("AddBone: {0} already exists in the dictionary! Rename one of the two bones.", "`" + name + "`");
}

void DressSkeleton::AddBone(int parentHash, int hash, SceneObject& bone) {
    if (HasBone(hash)) return logDuplicate(bone.name());
    add({hash, parentHash, bone, DressTransform(bone, hash, parentHash), bone.localRotation(), bone.localPosition(),
         bone.localScale(), frame});
}

void DressSkeleton::AddBone(const DressTransform& transform) {
    if (HasBone(transform.hash)) return logDuplicate(transform.name);
    // The new object gets its parent and pose later, in EnsureBoneHierarchy, which looks for the
    // -1 below. Run that before TryGetBoneTransform or GetBoneTransform asks for the bone, because
    // both overwrite the mark and the bone would then be passed over.
    SceneObject& bone = World::current().create(transform.name);
    add({transform.hash, transform.parent, bone, transform, transform.rotation, transform.position, transform.scale,
         -1});
}

void DressSkeleton::RemoveBone(int nameHash) {
    if (!GetBone(nameHash)) return;
    // Erasing moves the later bones down one place, so the index is rebuilt: without bone 1 of 0
    // to 3, bones 2 and 3 become 1 and 2. The scene object is not destroyed here.
    bones.erase(bones.begin() + ptrdiff_t(indices[nameHash]));
    indices.clear();
    for (size_t i = 0; i < bones.size(); ++i) indices.emplace(bones[i].boneNameHash, i);
}

bool DressSkeleton::TryGetBoneTransform(int nameHash, Ref<SceneObject>& boneTransform, bool& transformDirty,
                                        int& parentBoneNameHash) {
    BoneData* bone = find(nameHash);
    boneTransform = bone ? bone->boneTransform : nullptr;
    // Compared before the stamp below, so the first request in an update gives true and later ones
    // false: with frame 7 and accessedFrame 6, true and then false. It doesn't tell whether the
    // pose has really changed.
    transformDirty = bone && bone->accessedFrame != frame;
    parentBoneNameHash = bone ? bone->parentBoneNameHash : 0;
    if (bone) bone->accessedFrame = frame;
    return bone;
}

SceneObject* DressSkeleton::GetBoneTransform(int nameHash) {
    BoneData* bone = find(nameHash);
    if (!bone) return nullptr;
    // Counts as a request, so a later TryGetBoneTransform in the same update reports the bone as
    // not dirty.
    bone->accessedFrame = frame;
    return bone->boneTransform;
}

std::vector<int> DressSkeleton::GetBoneHashes() const {
    std::vector<int> hashes;
    for (const BoneData& bone : bones) hashes.push_back(bone.boneNameHash);
    return hashes;
}

std::vector<std::string> DressSkeleton::GetBoneNames() const {
    std::vector<std::string> names;
    // Names are read from the scene objects, so every bone must still have one.
    for (const BoneData& bone : bones) names.push_back(bone.boneTransform->name());
    return names;
}

void DressSkeleton::EnsureBone(const DressTransform& transform) {
    // Several items may ask for the same bone without an error; the first one's transform stays.
    if (!HasBone(transform.hash)) AddBone(transform);
}

void DressSkeleton::EnsureBoneHierarchy() {
    for (BoneData& bone : bones) {
        if (bone.accessedFrame != -1 || !bone.boneTransform) continue;
        BoneData* parent = find(bone.dressTransform.parent);
        if (!parent || !parent->boneTransform) {
            logError("EnsureBoneHierarchy: {0} parent not found in dictionary!", bone.dressTransform.name);
            // The bone keeps its -1, so a later call tries again once the parent has been added.
            continue;
        }
        SceneObject& object = *bone.boneTransform;
        object.setParent(parent->boneTransform, false);
        object.setLayer(parent->boneTransform->layer());
        // The stored pose is relative to the parent, so it is set after the bone has been
        // attached.
        object.setLocalPose(bone.dressTransform.position, bone.dressTransform.rotation);
        object.setLocalScale(bone.dressTransform.scale);
        // Without this stamp, the next call would put the bone back into its stored pose.
        bone.accessedFrame = frame;
    }
}

std::vector<Ref<SceneObject>> DressSkeleton::HashesToTransforms(const std::vector<int>& boneNameHashes) {
    std::vector<Ref<SceneObject>> found;
    found.reserve(boneNameHashes.size());
    for (int hash : boneNameHashes) {
        BoneData* bone = find(hash);
        if (!bone) {
            logError("HashesToTransforms: {0} not found in the dictionary, the root takes its place", hash);
            bone = find(rootBoneHash);
        }
        // One entry is added for each hash, null if even the root is unknown, so positions in the
        // result match those in the input.
        found.push_back(bone ? bone->boneTransform : nullptr);
    }
    return found;
}

}

namespace Varnholt {

void AlloSkeleton::InitAlloSkeleton() {
    if (!rootBone) return;
    // A repeated call drops the old pose and takes the current one as initial, so call this while
    // the bones are at rest.
    bones.clear(), bonePositions.clear(), boneRotations.clear(), boneScales.clear();
    AllocateSkeleton(*rootBone);
    for (auto& [name, bone] : bones) {
        bonePositions[name] = bone->localPosition();
        boneRotations[name] = bone->localEulerAngles();
        boneScales[name] = bone->localScale();
    }
    hasInit = true;
}

void AlloSkeleton::AllocateSkeleton(SceneObject& root) {
    // A name that is already known is an error for the root alone. Below it, the first bone of a
    // name stays and inactive objects are left out.
    if (!bones.emplace(root.name(), Ref<SceneObject>(root)).second)
        throw Error("there is already a bone {0}", root.name());
    root.visit([&](SceneObject& object) {
        if (object.isActive()) bones.emplace(object.name(), Ref<SceneObject>(object));
    });
}

void AlloSkeleton::ResetSkeleton() {
    // Collected first, because erasing the current entry would invalidate the loop's iterator.
    std::vector<std::string> gone;
    for (auto& [name, bone] : bones) {
        if (!bone) {
            gone.push_back(name);
            continue;
        }
        auto position = bonePositions.find(name);
        // Happens after a direct AllocateSkeleton call, which adds bones without a pose. Bones
        // earlier in name order have been reset by then.
        if (position == bonePositions.end()) throw Error("{0} was added after the initial pose was stored", name);
        bone->setLocalPosition(position->second);
        bone->setLocalEulerAngles(boneRotations[name]);
        bone->setLocalScale(boneScales[name]);
    }
    for (auto& name : gone)
        bones.erase(name), bonePositions.erase(name), boneRotations.erase(name), boneScales.erase(name);
}

SceneObject* AlloSkeleton::GetBone(const std::string& name) {
    if (!hasInit) {
        logError("AlloSkeleton not init, call InitAlloSkeleton first");
        InitAlloSkeleton();
    }
    // Initialisation does nothing without a rootBone. Bones that were filled in another way can
    // still be searched.
    if (!hasInit && bones.empty()) {
        logError("AlloSkeleton bones is null");
        return nullptr;
    }
    auto found = bones.find(name);
    if (found != bones.end()) return found->second;
    logError("AlloSkeleton bones not contains key: {0}", name);
    return nullptr;
}

Vector3 AlloSkeleton::initial(const std::map<std::string, Vector3>& from, const std::string& name) {
    // The reference leads to one of the member maps, so the search below sees what this call fills
    // in. An unknown name gives zeros, even for a scale.
    if (!hasInit) InitAlloSkeleton();
    auto found = from.find(name);
    return found == from.end() ? Vector3(0) : found->second;
}

}

DESCRIBE(Vestiary::DressTransform, Record) { FIELDS(name, parent, position, rotation, scale, hash); }

DESCRIBE(Vestiary::DressSkeleton::BoneData, Record) {
    FIELDS(boneNameHash, parentBoneNameHash, boneTransform, dressTransform, rotation, position, scale, accessedFrame);
}

// Returns a copy, so changes to it don't reach the skeleton.
static std::optional<Vestiary::DressSkeleton::BoneData> boneOf(Vestiary::DressSkeleton& skeleton, int nameHash) {
    auto* bone = skeleton.GetBone(nameHash);
    return bone ? std::optional(*bone) : std::nullopt;
}

DESCRIBE(Vestiary::DressSkeleton, Object) {
    constructor<>();
    FIELDS(blackBones, frame, rootBoneHash);
    PROPERTIES(boneCount, isUpdating);
    property<&Self::GetBoneHashes>("BoneHashes");
    property<&Self::GetBoneNames>("BoneNames");
    METHODS(BeginSkeletonUpdate, EndSkeletonUpdate);
    extension<boneOf>("GetBone");
    METHODS(HasBone, BoneExists);
    method<Args<int, int, SceneObject&>::of(&Self::AddBone)>("AddBone");
    method<Args<const Vestiary::DressTransform&>::of(&Self::AddBone)>("AddBone");
    METHODS(RemoveBone, TryGetBoneTransform, GetBoneTransform, GetBoneObject, GetBoneHashes, GetBoneNames, EnsureBone,
            EnsureBoneHierarchy, HashesToTransforms);
}

DESCRIBE(Varnholt::AlloSkeleton, Component) {
    FIELDS(bones, bonePositions, boneRotations, boneScales, rootBone);
    METHODS(InitAlloSkeleton, AllocateSkeleton, ResetSkeleton, GetBone, GetBonePosition, GetBoneRotation, GetBoneScale);
}
