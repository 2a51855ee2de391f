#pragma once

#include "engine/reflect/own_list.h"
#include "game/props/cone_tool.h"

// A spray can: tells the scripts which props its cloud reaches, and reddens eyes.
class SprayDetector : public ConeTool {
public:
    enum class TriggerTransformType { Rotation, MoveXDirection, MoveYDirection, MoveZDirection };

    float plantFovDist = 0.1f;   // metres: nearer things count wherever they are in front
    float tinyDist = 0.1f;       // metres: nearer things count on every side
    engine::Vector3 maxAngle{0}; // degrees of the trigger at a full pull
    engine::Callback<void(engine::OwnList<Props>)> ondetectionItems; // the list is renewed each frame

    SprayDetector() : ConeTool("event:/gameplay/spray") {}
    void InitCallBack(engine::Callback<void(engine::OwnList<Props>)> ondetectionItems) {
        this->ondetectionItems = std::move(ondetectionItems);
    }
    void RemoveCallBack() { ondetectionItems = {}; }
    void StartSpray() { spray(true); }
    void StopSpray() { spray(false); }

    void onStart() override;

protected:
    void look() override;
    void reach() override;
    void moveTrigger(float value) override;

private:
    DESCRIBED;
    bool isInside(const engine::Vector3& point) const;

    TriggerTransformType triggerTransformType = TriggerTransformType::Rotation;
    float maxMoveRange = 0.1f;                      // metres at a full pull
    engine::Pose atRest;                            // the trigger's, local
    std::vector<engine::Ref<Transform>> otherItems; // in the cone, and no props
};
