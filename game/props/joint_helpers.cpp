/*
 * Holds small independent components. The two joint helpers correct their object's local pose when
 * lockPosition is called, measured from an initial pose; between calls they leave the object
 * alone. ClothGrabbableRef lets a cloth stand in for another grabbable: it adds a trigger in the
 * cloth's present shape, an outline and a reference, and moves the object to the layer for
 * grabbables. The last component shows the speed of each hand as text.
 */
#include "game/props/joint_helpers.h"

#include "engine/graphics/renderer.h"
#include "game/base/layers.h"

using namespace engine;

void JointHelperButton::onCreate() {
    initialPosition = object().localPosition();
    initialRotation = object().localEulerAngles();
    initialScale = object().localScale();
}

void JointHelperButton::lockPosition() {
    // One locked axis is enough to limit all three. With a rest position of 0.5 and a move of
    // 0.02, an unlocked axis stays within 0.48 to 0.5: 0.47 becomes 0.48 and 0.51 becomes 0.5. A
    // locked axis at 0.49 returns to 0.5.
    if (LockXPosition || LockYPosition || LockZPosition) {
        currentPosition = object().localPosition();
        const bool locked[] = {LockXPosition, LockYPosition, LockZPosition};
        Vector3 kept = currentPosition;
        for (int axis = 0; axis < 3; ++axis) {
            float rest = initialPosition[axis], lowest = rest - move;
            if (kept[axis] < lowest) kept[axis] = lowest;
            else if (locked[axis] || kept[axis] > rest) kept[axis] = rest;
        }
        if (kept != currentPosition) object().setLocalPosition(kept);
    }
    if (LockXScale || LockYScale || LockZScale) {
        currentScale = object().localScale();
        Vector3 kept{LockXScale ? initialScale.x : currentScale.x, LockYScale ? initialScale.y : currentScale.y,
                     LockZScale ? initialScale.z : currentScale.z};
        if (kept != currentScale) object().setLocalScale(kept);
    }
    if (LockXRotation || LockYRotation || LockZRotation) {
        currentRotation = object().localEulerAngles();
        Vector3 kept{LockXRotation ? initialRotation.x : currentRotation.x,
                     LockYRotation ? initialRotation.y : currentRotation.y,
                     LockZRotation ? initialRotation.z : currentRotation.z};
        if (kept != currentRotation) object().setLocalEulerAngles(kept);
    }
}

void JointHelperSpine::lockPosition() {
    if (!LockXRotation && !LockYRotation && !LockZRotation) return;
    currentRotation = object().localEulerAngles();
    // Makes angles above 180 negative, so that 350 is compared as -10. With an initial z of 0, -10
    // is kept and 10 becomes 0. The limit holds even if LockZRotation is false, provided that
    // another lock is on.
    float roll = currentRotation.z > 180 ? currentRotation.z - 360 : currentRotation.z;
    object().setLocalEulerAngles({LockXRotation ? initialRotation.x : currentRotation.x,
                                  LockYRotation ? initialRotation.y : currentRotation.y,
                                  std::min(roll, initialRotation.z)});
}

void ClothGrabbableRef::onCreate() {
    // Has to be read before SetGrabbable changes the layer, or UpdateLayer could not restore it.
    originalLayer = object().layer();
    outline = object().getOrAdd<Outline>();
    outline->needsUpdate = true;
    outline->setEnabled(false);
    buildTrigger();
    if (TargetGrabbable) SetGrabbable(TargetGrabbable);
}

// Fits the trigger to the cloth's current shape.
void ClothGrabbableRef::buildTrigger() {
    auto* cloth = object().get<SkinnedMeshRenderer>();
    if (!cloth || !cloth->sharedMesh) return;
    Keep<Mesh> shape = make<Mesh>();
    // The shared mesh doesn't contain the deformation by the bones, so the bounds come from a
    // baked copy.
    cloth->bake(*shape);
    shape->recalculateBounds();
    boxCollider = object().getOrAdd<BoxCollider>();
    boxCollider->setCenter(shape->bounds.center);
    boxCollider->setSize(1.2f * shape->bounds.extents);
    boxCollider->setTrigger(true);
}

void ClothGrabbableRef::SetGrabbable(Hestan::Grabbable* grabbable) {
    TargetGrabbable = grabbable;
    object().getOrAdd<Hestan::GrabbableReference>().targetGrabbable = grabbable;
    object().setLayer(layers::grabbable);
}

void ClothGrabbableRef::UpdateLayer(bool toOrigin) { object().setLayer(toOrigin ? originalLayer : layers::grabbable); }
void ClothGrabbableRef::UpdateOutline(bool enable) {
    if (outline) outline->setEnabled(enable);
}

// Both would stay on the object if only this component were removed.
void ClothGrabbableRef::onDestroy() {
    if (outline) SceneObject::destroy(*outline);
    if (boxCollider) SceneObject::destroy(*boxCollider);
}

void VelocityTrackerDebug::onFrame() {
    auto show = [](auto& hand, auto& text) {
        if (hand && text) text->setText(format("{0} m/s", numberText(length(hand->GetVelocity()), 2)));
    };
    show(leftHand, leftHandSpeedText);
    show(rightHand, rightHandSpeedText);
}

DESCRIBE(JointHelperButton, Component) {
    FIELDS(move, LockXPosition, LockYPosition, LockZPosition, LockXScale, LockYScale, LockZScale, LockXRotation,
           LockYRotation, LockZRotation);
    // onCreate reads the initial pose anew, so these values aren't stored.
    field<&Self::initialPosition>("initialPosition").isStored = false;
    field<&Self::initialRotation>("initialRotation").isStored = false;
    field<&Self::initialScale>("initialScale").isStored = false;
    METHODS(lockPosition);
}
DESCRIBE(JointHelperSpine, Component) {
    FIELDS(LockXRotation, LockYRotation, LockZRotation, initialRotation);
    METHODS(lockPosition);
}
DESCRIBE(ClothGrabbableRef, Component) {
    FIELDS(TargetGrabbable);
    METHODS(SetGrabbable, UpdateLayer, UpdateOutline);
}
DESCRIBE(VelocityTrackerDebug, Component) { FIELDS(leftHand, rightHand, leftHandSpeedText, rightHandSpeedText); }
