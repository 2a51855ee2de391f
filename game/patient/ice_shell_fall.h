#pragma once

#include "engine/animation/spline.h"
#include "engine/animation/tween.h"
#include "engine/graph/graph.h"

// A task of the patient's behaviour graph: hops along a path, enclosed in an ice shell.
class IceShellFall : public engine::GraphTask {
public:
    // Start turns towards the first hop, Move hops along the path, End turns to the final direction.
    enum class MoveState { Start, Move, End };

    engine::Ref<engine::SplineContainer> splineContainer;
    float jumpStepSize = 0.5f; // metres, approximately
    int resolution = 10;       // number of points on the path, including both ends; calculated at the start
    float moveSpeed = 5;       // metres per second
    float rotationSpeed = 180; // degrees per second
    engine::Ease easeType = engine::Ease::Linear;
    bool isLoop = false;
    engine::Vector3 targetForward{0, 0, 1};        // unused, kept for existing content
    engine::Vector3 destinationDirection{0, 0, 1}; // direction that the patient faces at the end
    float taskProgressOutput = 0;                  // 0 to 1
    MoveState moveState = MoveState::Start;

    float TaskProgress() const;

protected:
    void onTaskStart() override;
    void onTaskUpdate() override;
    void onStop() override;
    void onPause() override;

private:
    void fail(const std::string& why);
    void hopAlong(const std::vector<engine::Vector3>& points);
    bool turnTowards(const engine::Vector3& direction); // returns true once the patient faces it

    engine::Keep<engine::Sequence> moveSequence;
    engine::Vector3 startDirection{0, 0, 1};
    bool isSequencePaused = false, hasArrived = false;
};
