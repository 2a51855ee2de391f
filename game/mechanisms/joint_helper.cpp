/*
 * Records the local pose and scale at start, then writes the locked axes back after each frame and
 * in each physics step. Running in both places corrects changes made by frame updates as well as
 * by physics.
 */
#include "game/mechanisms/joint_helper.h"

using namespace engine;

namespace Hestan {

void JointHelper::onStart() {
    initialPosition = object().localPosition();
    initialRotation = object().localEulerAngles();
    initialScale = object().localScale();
}

void JointHelper::lock() {
    // Mixes two vectors by axis: with only x locked, now (4, 5, 6) and first (1, 2, 3) give (1, 5,
    // 6).
    auto locked = [](Vector3 now, const Vector3& first, bool x, bool y, bool z) {
        return Vector3(x ? first.x : now.x, y ? first.y : now.y, z ? first.z : now.z);
    };
    Vector3 position = locked(object().localPosition(), initialPosition, LockXPosition, LockYPosition, LockZPosition);
    if (position != object().localPosition()) object().setLocalPosition(position);
    Vector3 scale = locked(object().localScale(), initialScale, LockXScale, LockYScale, LockZScale);
    if (scale != object().localScale()) object().setLocalScale(scale);
    if (!LockXRotation && !LockYRotation && !LockZRotation) return;
    Vector3 turn = locked(object().localEulerAngles(), initialRotation, LockXRotation, LockYRotation, LockZRotation);
    // The tolerance keeps tiny rounding differences in the angles from rewriting the rotation each
    // time.
    if (distance(turn, object().localEulerAngles()) > 0.001f) object().setLocalEulerAngles(turn);
}

}

DESCRIBE(Hestan::JointHelper, Component) {
    FIELDS(LockXPosition, LockYPosition, LockZPosition, LockXScale, LockYScale, LockZScale, LockXRotation,
           LockYRotation, LockZRotation);
}
