#pragma once

#include "engine/animation/spline.h"

// Provides the splines below its object, by name or index.
class SplineContainerHelper : public engine::Component {
public:
    std::vector<engine::Ref<engine::SplineContainer>> splineContainers;
    std::map<std::string, engine::Ref<engine::SplineContainer>> splineContainerDict;

    void InitSplineContainer();
    engine::SplineContainer* GetSplineContainer(const std::string& name) const;
    engine::SplineContainer* GetSplineContainer(int index) const;
    void RenormalizeSplineContainer(); // resets the transforms of the splines without moving their paths

    void onCreate() override { InitSplineContainer(); }
};
