#pragma once

#include "engine/scene/world.h"

// Places the children of its object on a horizontal circle.
class CircularArranger : public engine::Component {
public:
    using Fill = engine::Callback<void(engine::SceneObject*, int)>; // receives a child and its index, from 0
    enum class OrientationMode { FaceCenter, FixedDirection };

    engine::Ref<engine::SceneObject> itemTemplate;
    float radius = 5;
    float angleInterval = 30, startAngle = 0; // degrees
    bool clockwise = true;
    OrientationMode orientationMode = OrientationMode::FaceCenter;
    engine::Vector3 fixedEulerAngles{0};
    Fill arrangeDelegate; // called once for each child, in the next arrangement

    void ArrangeChildren();
    void AddChildren(int count, Fill callback); // adds or removes children until there are `count`
    void SetArrangeParams(float radius, float angleInterval, bool clockwise, float startAngle);
    void SetOrientationParams(OrientationMode mode, engine::Vector3 fixedEulerAngles);

private:
    std::vector<engine::Ref<engine::SceneObject>> items() const;
};
