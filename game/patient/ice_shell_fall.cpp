/*
 * Moves the agent along a spline in small hops, as a task of a graph. onTaskStart samples the
 * spline and builds one tween sequence from the points. onTaskUpdate then goes through three
 * states: turn to the first hop, play the sequence, turn to the final direction and end with
 * success. Invalid input ends the task with failure before a sequence is built.
 */
#include "game/patient/ice_shell_fall.h"

#include "engine/scene/world.h"

using namespace engine;

static Vector3 horizontal(const Vector3& offset) { return normalized(Vector3(offset.x, 0, offset.z)); }

void IceShellFall::fail(const std::string& why) {
    logError(why);
    end(false);
}

void IceShellFall::onTaskStart() {
    if (!splineContainer) return fail("SplineContainer is null");
    const Spline& spline = splineContainer->spline;
    if (spline.count() < 2) return fail("Spline must have at least 2 control points");
    // Written as a negation so that NaN is refused too; hopAlong divides by this speed.
    if (!(moveSpeed > 0)) return fail("moveSpeed must be greater than 0");
    // Counts points, not hops: a length of 3 and a step of 0.4 give ceil(7.5) = 8 points, so 7
    // hops. At least 2 points are needed for a start and an end, and for the division by
    // `resolution - 1`.
    resolution = jumpStepSize > 0 ? std::max(2, int(std::ceil(splineContainer->length() / jumpStepSize))) : 2;
    std::vector<Vector3> points;
    for (int i = 0; i < resolution; ++i) points.push_back(splineContainer->position(float(i) / float(resolution - 1)));
    if (auto* data = spline.find("DestinationDirection")) destinationDirection = Vector3(data->defaultValue);

    hopAlong(points);
    taskProgressOutput = 0;
    startDirection = horizontal(points[1] - points[0]);
    constexpr float tolerance = 0.1f; // degrees
    // The hops wait until the agent faces the first one; if it already does, the sequence isn't
    // held back.
    isSequencePaused = angle(agent().forward(), startDirection) > tolerance;
    if (isSequencePaused) moveSequence->pause();
    moveState = MoveState::Start;
}

void IceShellFall::hopAlong(const std::vector<Vector3>& points) {
    constexpr float height = 0.2f; // metres
    moveSequence = tweens::sequence();
    for (size_t i = 1; i < points.size(); ++i) {
        Vector3 offset = points[i] - points[i - 1], ahead = horizontal(offset);
        // Longer hops take longer, which keeps the pace even: 0.5 m at 2 m/s takes 0.25 seconds.
        // The turn shares this time, so both finish together.
        float time = length(offset) / moveSpeed;
        auto hop = tweens::jump(agent(), points[i], height, 1, time);
        hop->ease = easeType;
        moveSequence->append(hop);
        // A purely vertical hop has no heading to turn to.
        if (isZero(ahead)) continue;
        auto turn = tweens::rotation(agent(), lookRotation(ahead), time);
        turn->ease = easeType;
        moveSequence->join(turn);
    }
    moveSequence->loops = isLoop ? -1 : 1;
    hasArrived = false;
    moveSequence->onComplete.add([this] { hasArrived = true; }); // the sequence ends before this task does
}

float IceShellFall::TaskProgress() const {
    float whole = moveSequence ? moveSequence->duration() : 0;
    // Gives 0 without a sequence or with a zero or infinite duration, where the division would
    // have no useful result.
    return whole > 0 && isFinite(whole) ? moveSequence->elapsed() / whole : 0;
}

// Returns true only in a frame that begins within the tolerance, so the last step of the turn is
// followed by one more call.
bool IceShellFall::turnTowards(const Vector3& direction) {
    constexpr float tolerance = 0.1f; // degrees
    if (angle(agent().forward(), direction) <= tolerance) return true;
    agent().setRotation(
        rotateTowards(agent().rotation(), lookRotation(direction), rotationSpeed * agent().world().clock.frameTime));
    return false;
}

void IceShellFall::onTaskUpdate() {
    if (moveState == MoveState::Start) {
        if (turnTowards(startDirection)) moveState = MoveState::Move;
    } else if (moveState == MoveState::Move) {
        // The same flag serves the wait at the start and onPause, so the first update in this
        // state after either one sets the sequence going.
        if (std::exchange(isSequencePaused, false)) moveSequence->play();
        // The maximum keeps the reported progress from falling back, and arrival sets it to
        // exactly 1.
        taskProgressOutput = hasArrived ? 1 : std::max(taskProgressOutput, TaskProgress());
        if (hasArrived) moveState = MoveState::End;
    } else if (turnTowards(destinationDirection)) {
        end(true);
    }
}

void IceShellFall::onStop() {
    // The completion callback holds `this`, so the sequence mustn't outlive the task.
    if (moveSequence) moveSequence->kill();
    moveSequence = nullptr;
}

void IceShellFall::onPause() {
    if (!moveSequence) return;
    moveSequence->pause();
    isSequencePaused = true;
}

DESCRIBE_ENUM(IceShellFall::MoveState, Start, Move, End);
DESCRIBE(IceShellFall, GraphTask) {
    FIELDS(splineContainer, jumpStepSize, resolution, moveSpeed, rotationSpeed, easeType, isLoop, targetForward,
           destinationDirection, taskProgressOutput, moveState);
    PROPERTIES(TaskProgress);
}
