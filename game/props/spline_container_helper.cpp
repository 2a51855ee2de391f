/*
 * Collects the splines below this object for lookup by name or index, and can move their
 * transforms into their knots. The list and the map are filled by the same search and aren't
 * updated afterwards, so `InitSplineContainer` must run again when splines are added or renamed.
 */
#include "game/props/spline_container_helper.h"

using namespace engine;

void SplineContainerHelper::InitSplineContainer() {
    auto found = object().allInChildren<SplineContainer>(true);
    splineContainers.assign(found.begin(), found.end());
    // `emplace` keeps existing entries, so without this a repeated search would leave old splines
    // under their names.
    splineContainerDict.clear();
    // If several splines have the same name, the first one is used.
    for (SplineContainer* path : found) splineContainerDict.emplace(path->object().name(), path);
}

SplineContainer* SplineContainerHelper::GetSplineContainer(const std::string& name) const {
    auto found = splineContainerDict.find(name);
    return found == splineContainerDict.end() ? nullptr : found->second.get();
}

SplineContainer* SplineContainerHelper::GetSplineContainer(int index) const {
    // The sign is tested before the cast, which would turn -1 into a huge index.
    return index >= 0 && size_t(index) < splineContainers.size() ? splineContainers[size_t(index)].get() : nullptr;
}

void SplineContainerHelper::RenormalizeSplineContainer() {
    // Convert all knots before resetting any transform, because a spline can be a child of another one.
    for (auto& path : splineContainers) {
        if (!path) continue;
        SceneObject& at = path->object();
        for (int i = 0; i < path->spline.count(); ++i) {
            SplineKnot knot = path->spline.knots[size_t(i)];
            // For an unrotated object at x = 1 with scale 2, a knot at x = 1 moves to 1 + 2 * 1 =
            // 3.
            knot.position = at.toWorld(knot.position);
            knot.tangentIn = at.vectorToWorld(knot.tangentIn);
            knot.tangentOut = at.vectorToWorld(knot.tangentOut);
            knot.rotation = at.rotation() * knot.rotation;
            path->spline.setKnot(i, knot, Tangent::Out);
        }
    }
    auto clear = [](SceneObject& at) {
        at.setPose(Vector3(0), noRotation);
        at.setLocalScale(Vector3(1)); // the knots include the scale now
    };
    // This object goes first, because resetting it later would move the splines below it again.
    clear(object());
    for (auto& path : splineContainers)
        if (path) clear(path->object());
}
DESCRIBE(SplineContainerHelper, Component) {
    FIELDS(splineContainers);
    METHODS(InitSplineContainer);
    // Both overloads share one name, so the argument types select which one is meant.
    method<Args<const std::string&>::of(&Self::GetSplineContainer)>("GetSplineContainer");
    method<Args<int>::of(&Self::GetSplineContainer)>("GetSplineContainer");
    METHODS(RenormalizeSplineContainer);
}
