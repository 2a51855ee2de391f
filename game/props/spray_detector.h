#pragma once

#include "engine/reflect/own_list.h"
#include "game/props/cone_tool.h"

// A spray can: reports the props in its cloud to the scripts, and reddens eyes.
class SprayDetector : public ConeTool {
public:
    enum class TriggerTransformType { Rotation, MoveXDirection, MoveYDirection, MoveZDirection };

    float plantFovDist = 0.1f;   // metres; nearer objects in front of the nozzle are detected even outside the cone
    float tinyDist = 0.1f;       // metres; nearer objects are detected on every side of the nozzle
    engine::Vector3 maxAngle{0}; // rotation of the fully pulled trigger, degrees
    // Called with the props in the cloud; the list changes each frame.
    engine::Callback<void(engine::OwnList<Props>)> ondetectionItems;

    SprayDetector() : ConeTool("event:/gameplay/spray") {}
    void InitCallBack(engine::Callback<void(engine::OwnList<Props>)> ondetectionItems) {
        this->ondetectionItems = std::move(ondetectionItems);
    }
    void RemoveCallBack() { ondetectionItems = {}; }
    void StartSpray() { spray(true); }
    void StopSpray() { spray(false); }

    void onStart() override;

protected:
    void detect() override;
    void affect() override;
    void moveTrigger(float value) override;

private:
    DESCRIBED;
    bool isInside(const engine::Vector3& point) const;

    TriggerTransformType triggerTransformType = TriggerTransformType::Rotation;
    float maxMoveRange = 0.1f;                      // movement of the fully pulled trigger, metres
    engine::Pose atRest;                            // local pose of the released trigger
    std::vector<engine::Ref<Transform>> otherItems; // objects in the cone that are not props
};
