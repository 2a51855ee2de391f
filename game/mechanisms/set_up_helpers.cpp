/*
 * Prepares objects when they start: switches off collisions between colliders, merges meshes,
 * adjusts a material or removes the object. Two components go on working after that.
 * `JointBreaker` measures in each frame how far its object has moved from its start, and
 * `JointHelper` puts locked axes back after each frame and in each physics step. Both compare with
 * local values recorded in `onStart`, so the object must be in its intended place by then.
 */
#include "game/mechanisms/set_up_helpers.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void IgnoreColliders::onStart() {
    auto* own = object().get<Collider>();
    // Empty entries and colliders that are disabled at this moment are skipped.
    for (auto& other : CollidersToIgnore)
        if (own && other && other->isEnabled()) own->ignore(*other);
}

void JointBreaker::onStart() {
    startPos = object().localPosition();
    theJoint = object().get<Joint>();
}
void JointBreaker::onFrame() {
    JointDistance = distance(object().localPosition(), startPos);
    if (!brokeJoint && JointDistance > BreakDistance) BreakJoint();
}

void JointBreaker::BreakJoint() {
    // The joint goes even if no hand holds the object; only the event waits for one.
    if (DestroyJointOnBreak && theJoint) SceneObject::destroy(*theJoint);
    auto* item = object().get<Grabbable>();
    Grabber* hand = item ? item->GetPrimaryGrabber() : nullptr;
    if (!hand) return; // try again in the next frame, because the event needs a hand
    brokeJoint = true;
    OnBreakEvent.raise(hand);
}

void JointHelper::onStart() {
    initialPosition = object().localPosition();
    initialRotation = object().localEulerAngles();
    initialScale = object().localScale();
}

void JointHelper::lock() {
    // Takes the first value on locked axes and the current one elsewhere: with only y locked, (1,
    // 2, 3) and an initial (0, 5, 0) give (1, 5, 3).
    auto locked = [](Vector3 now, const Vector3& first, bool x, bool y, bool z) {
        return Vector3(x ? first.x : now.x, y ? first.y : now.y, z ? first.z : now.z);
    };
    Vector3 position = locked(object().localPosition(), initialPosition, LockXPosition, LockYPosition, LockZPosition);
    // Writes only on a difference, so an object that keeps its place is not moved anew each time.
    if (position != object().localPosition()) object().setLocalPosition(position);
    Vector3 scale = locked(object().localScale(), initialScale, LockXScale, LockYScale, LockZScale);
    if (scale != object().localScale()) object().setLocalScale(scale);
    if (!LockXRotation && !LockYRotation && !LockZRotation) return;
    Vector3 turn = locked(object().localEulerAngles(), initialRotation, LockXRotation, LockYRotation, LockZRotation);
    // Compares with a tolerance in degrees, because angles read back from a rotation can differ by
    // rounding.
    if (distance(turn, object().localEulerAngles()) > 0.001f) object().setLocalEulerAngles(turn);
}

void RagdollHelper::onStart() {
    SceneObject* player = world().findByTag("Player");
    if (!player) return logWarning("No Player found in scene. RagdollHelper will not work without a Player object");
    auto* playerCol = player->inChildren<Collider>();
    if (!playerCol) return;
    for (Collider* own : object().allInChildren<Collider>()) own->ignore(*playerCol);
}

void StaticBatch::onStart() {
    if (!CombineMaterial) return logInfo("No material specified for mesh combine. Was it left out in the scene?");
    // A renderer that is already there keeps its own material.
    if (!object().get<MeshRenderer>()) object().add<MeshRenderer>().setSharedMaterial(CombineMaterial);
    std::vector<MeshFilter*> filters = object().allInChildren<MeshFilter>();
    std::vector<Mesh::Part> parts;
    // Takes parts from world space into this object's space: with the object at x = 5 and a part
    // at x = 7, both unrotated and unscaled, the part lands at x = 2.
    Matrix toHere = object().inverseMatrix();
    // Skips the first filter, which is normally on this object; otherwise that child remains a separate mesh.
    for (size_t i = 1; i < filters.size(); ++i) {
        SceneObject& part = filters[i]->object();
        if (filters[i]->sharedMesh) parts.push_back({filters[i]->sharedMesh, -1, toHere * part.matrix()});
        // Turns off the whole child, including its other components, because the merged mesh now
        // shows it.
        part.setActive(false);
    }
    auto merged = make<Mesh>();
    merged->combine(parts);
    // A filter added here comes after the search above, so it cannot be among the parts.
    object().getOrAdd<MeshFilter>().setMesh(merged);
    object().setActive(true);
}

void ScaleMaterialHelper::onStart() {
    auto* renderer = object().get<Renderer>();
    Material* material = renderer ? renderer->material() : nullptr;
    if (!material) return;
    const char* texture = material->has("_BaseMap") ? "_BaseMap" : "_MainTex";
    material->setTextureScale(texture, Tiling);
    material->setTextureOffset(texture, Offset);
}

void DestroyIfPlayMode::onStart() {
    logInfo("Should not exist while the game runs. Destroying object");
    object().destroy();
}

}

using namespace Hestan;
DESCRIBE(Hestan::IgnoreColliders, Component) { field<&Self::CollidersToIgnore>("CollidersToIgnore"); }
DESCRIBE(Hestan::JointBreaker, Component) {
    FIELDS(BreakDistance, DestroyJointOnBreak);
    EVENTS(OnBreakEvent);
}
DESCRIBE(Hestan::JointHelper, Component) {
    FIELDS(LockXPosition, LockYPosition, LockZPosition, LockXScale, LockYScale, LockZScale, LockXRotation,
           LockYRotation, LockZRotation);
}
DESCRIBE(Hestan::RagdollHelper, Component) {}
DESCRIBE(Hestan::StaticBatch, Component) { field<&Self::CombineMaterial>("CombineMaterial"); }
DESCRIBE(Hestan::ScaleMaterialHelper, Component) { FIELDS(Tiling, Offset); }
DESCRIBE(Hestan::DestroyIfPlayMode, Component) {}
