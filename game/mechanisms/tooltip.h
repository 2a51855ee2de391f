#pragma once

#include "game/mechanisms/followers.h"

namespace Hestan {

// A label beside an object, with a line to it. Its z axis points to the camera, so a text on a child object must be
// rotated by 180 degrees to be readable.
class Tooltip : public engine::Component {
public:
    engine::Vector3 TipOffset{1.5f, 0.2f, 0}; // metres, in the object's local space
    bool UseWorldYAxis = true;                // the offset's height is measured along the world's y axis
    float MaxViewDistance = 10;               // metres; hidden from farther away
    Ref<SceneObject> DrawLineTo;

    virtual void UpdateTooltipPosition();

    void onStart() override;
    void onFrame() override { UpdateTooltipPosition(); }

private:
    Ref<SceneObject> childTransform, lookAt; // the label's content, and the camera
    Ref<LineToTransform> lineTo;
};

}
