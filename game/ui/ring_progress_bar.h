#pragma once

#include "engine/ui/image.h"

// A ring-shaped progress bar with marks at both ends of its arc and an icon ahead of it.
class RingProgressBar : public engine::Component {
public:
    engine::Ref<engine::SceneObject> HeadCircle, EndCircle, Iocn;
    float value = 0; // 0 to 1
    float PI = 3.14f;

    void onStart() override;
    void onFrame() override;

private:
    void show();
    float shownValue = 0;
    float radius = 0;
};
