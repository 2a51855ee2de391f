/*
 * Moves a body to a height in fixed steps, and offers the splines below an object by name or
 * index. `MoveTo` only sets the goal and clears the flags; `onStep` does the moving and raises
 * `afterMove` on arrival, while `Recover` cancels a movement without raising it.
 */
#include "game/props/movers.h"

#include <cmath>

using namespace engine;

void RigidMoveHelper::onCreate() {
    initPosition = object().localPosition();
} // scripts may recover it before its first frame
void RigidMoveHelper::onStart() {
    rb = object().get<Body>();
    if (rb) rb->setKinematic(true);
    // Taken again, so that a position set between creation and start is the one `Recover` returns
    // to.
    initPosition = object().localPosition();
}
void RigidMoveHelper::MoveTo(float t) {
    target = t;
    // Clearing both flags also restarts a finished movement. If the body is already at the target,
    // the next step still raises `afterMove`.
    initialState = finishMove = false;
}
void RigidMoveHelper::Recover() {
    initialState = true;
    object().setLocalPosition(initPosition);
}
void RigidMoveHelper::onStep() {
    if (initialState || finishMove || !rb) return;
    float left = target - object().localPosition().y;
    // With a step of 0.06, a way of 0.15 is covered as 0.06, 0.06 and a last 0.03, so the body
    // never overshoots.
    bool arrives = std::abs(left) < moveStep;
    float way = arrives ? left : std::copysign(moveStep, left);
    rb->moveTo(object().position() + object().vectorToWorld({0, way, 0}));
    if (!arrives) return;
    // Set before the event, so that a listener can call `MoveTo` to start the next movement
    // without having it cancelled here.
    finishMove = true;
    afterMove.raise();
}

void SplineContainerHelper::InitSplineContainer() {
    auto found = object().allInChildren<SplineContainer>(true);
    splineContainers.assign(found.begin(), found.end());
    splineContainerDict.clear();
    for (SplineContainer* path : found) splineContainerDict.emplace(path->object().name(), path); // the first of a name
}
SplineContainer* SplineContainerHelper::GetSplineContainer(const std::string& name) const {
    auto found = splineContainerDict.find(name);
    return found == splineContainerDict.end() ? nullptr : found->second.get();
}
SplineContainer* SplineContainerHelper::GetSplineContainer(int index) const {
    return index >= 0 && size_t(index) < splineContainers.size() ? splineContainers[size_t(index)].get() : nullptr;
}
void SplineContainerHelper::RenormalizeSplineContainer() {
    // All knots first: a path may hang below another one.
    for (auto& path : splineContainers) {
        if (!path) continue;
        SceneObject& at = path->object();
        for (int i = 0; i < path->spline.count(); ++i) {
            SplineKnot knot = path->spline.knots[size_t(i)];
            // Positions take the whole transform, tangents no translation. Under an unrotated
            // object at (0, 2, 0) with scale 2, a knot at (1, 0, 0) becomes (2, 2, 0) and stays
            // there once the transform is reset.
            knot.position = at.toWorld(knot.position);
            knot.tangentIn = at.vectorToWorld(knot.tangentIn);
            knot.tangentOut = at.vectorToWorld(knot.tangentOut);
            knot.rotation = at.rotation() * knot.rotation;
            path->spline.setKnot(i, knot, Tangent::Out);
        }
    }
    auto clear = [](SceneObject& at) {
        at.setPose(Vector3(0), noRotation);
        at.setLocalScale(Vector3(1)); // the knots have grown by it
    };
    clear(object());
    for (auto& path : splineContainers)
        if (path) clear(path->object());
}

DESCRIBE(RigidMoveHelper, Component) {
    field<&Self::rb>("rb");
    field<&Self::target>("target");
    field<&Self::moveStep>("moveStep");
    field<&Self::initialState>("initialState");
    field<&Self::finishMove>("finishMove");
    field<&Self::initPosition>("initPosition");
    event<&Self::afterMove>("afterMove");
    method<&Self::MoveTo>("MoveTo");
    method<&Self::Recover>("Recover");
}
DESCRIBE(TriggerEvent, Component) {
    event<&Self::onTriggerEnterCallback>("onTriggerEnter");
    event<&Self::onTriggerExitCallback>("onTriggerExit");
}
DESCRIBE(SplineContainerHelper, Component) {
    field<&Self::splineContainers>("splineContainers");
    method<&Self::InitSplineContainer>("InitSplineContainer");
    // The method is overloaded, so `Args` selects each version by its parameter type.
    method<Args<const std::string&>::of(&Self::GetSplineContainer)>("GetSplineContainer");
    method<Args<int>::of(&Self::GetSplineContainer)>("GetSplineContainer");
    method<&Self::RenormalizeSplineContainer>("RenormalizeSplineContainer");
}
