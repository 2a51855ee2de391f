/*
 * Resets an object's scale to 1 and passes the old scale to a new child that takes over the mesh;
 * a box collider stays and is resized instead.
 */
#include "game/render/fix_non_uniform_scale.h"

#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

using namespace engine;

void FixNonUniformScale::Run() {
    // The method is registered as a gizmo callback, which can come repeatedly; the flag lets only
    // the first call through.
    if (std::exchange(running, true)) return;
    MakeUniform();
    SceneObject::destroyNow(*this);
}

void FixNonUniformScale::MakeUniform() {
    Vector3 scale = object().localScale();
    if (isZero(scale - Vector3(1))) return;
    object().setLocalScale(Vector3(1));
    if (auto* renderer = object().get<MeshRenderer>()) {
        SceneObject& shown = world().create("Renderer");
        if (auto* filter = object().get<MeshFilter>()) {
            shown.add<MeshFilter>().sharedMesh = filter->sharedMesh;
            SceneObject::destroyNow(*filter);
        }
        shown.add<MeshRenderer>().setSharedMaterial(renderer->sharedMaterial());
        shown.setParent(&object(), false);
        shown.setLocalPose(Vector3(0), noRotation);
        shown.setLocalScale(scale);
        SceneObject::destroyNow(*renderer);
    }
    // A box 1 wide under an x scale of 2 becomes 2 wide and so covers the same space.
    if (auto* box = object().get<BoxCollider>())
        box->setCenter(box->center() * scale), box->setSize(box->size() * scale);
}

DESCRIBE(FixNonUniformScale, Component) {
    readOnly<&Self::running>("running");
    method<&Self::Run>("OnDrawGizmosSelected");
    METHODS(MakeUniform);
}
