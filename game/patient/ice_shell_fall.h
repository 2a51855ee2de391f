#pragma once

#include "engine/animation/spline.h"
#include "engine/animation/tween.h"
#include "engine/graph/graph.h"

// A step of the patient's behaviour: it hops along a path, in an ice shell that lets it do nothing else.
class IceShellFall : public engine::GraphTask {
public:
    enum class MoveState { Start, Move, End }; // turns to the first hop; hops; turns to where it shall face

    engine::Ref<engine::SplineContainer> splineContainer;
    float jumpStepSize = 0.5f; // metres, about
    int resolution = 10;       // points on the way, both ends counted
    float moveSpeed = 5;       // metres a second
    float rotationSpeed = 180; // degrees a second
    engine::Ease easeType = engine::Ease::Linear;
    bool isLoop = false;
    engine::Vector3 targetForward{0, 0, 1}, destinationDirection{0, 0, 1};
    float taskProgressOutput = 0; // 0 to 1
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
    bool turnTowards(const engine::Vector3& direction); // true once it faces there

    engine::Keep<engine::Sequence> moveSequence;
    engine::Vector3 startDirection{0, 0, 1};
    bool isSequencePaused = false, hasArrived = false;
};
