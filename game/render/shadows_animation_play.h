#pragma once

#include "engine/scene/world.h"

// Shows the objects of a list one after the other. Each has a different pose.
class ShadowsAnimationPlay : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> shadowGOs;
    bool randomPose = false; // starts with a random pose
    float timeStep = 0.2f;   // seconds per pose
    int startPosIndex = 0;

    void onEnable() override;
    void onFrame() override;

private:
    DESCRIBED;
    void showPose();
    int m_currentPoseIndex = -1;
};
