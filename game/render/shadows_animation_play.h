#pragma once

#include "engine/scene/world.h"

// Flips through a list of poses, one object each.
class ShadowsAnimationPlay : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> shadowGOs;
    bool randomPose = false; // where it begins
    float timeStep = 0.2f;   // seconds a pose
    int startPosIndex = 0;

    void onEnable() override;
    void onFrame() override;

private:
    DESCRIBED;
    void showPose();
    int m_currentPoseIndex = -1;
};
