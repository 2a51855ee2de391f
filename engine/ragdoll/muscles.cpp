#include "engine/ragdoll/ragdoll.h"

#include <algorithm>
#include <cmath>

namespace engine {

// --- targets: the animation changes once per frame or less often, but physics steps at other times

// Compares two poses with a tolerance for the rounding errors of a figure that moves as a whole.
static bool isSame(const Pose& a, const Pose& b) {
    Quaternion other = glm::dot(a.rotation, b.rotation) < 0 ? -b.rotation : b.rotation;
    return distance(a.position, b.position) < 2e-5f && glm::length(a.rotation - other) < 5e-6f;
}

void PoseTrack::add(const Pose& pose, double now, float frame) {
    float elapsed = float(now - lastTime);
    if (isSame(pose, last)) {
        if (interval > 0 && elapsed > interval * 1.5f)
            previous = last, interval = 0; // the pose hasn't changed for a while, so the motion has ended
        return;
    }
    constexpr float longest = 0.15f; // seconds; a longer pause begins a new motion
    previous = std::exchange(last, pose);
    interval = elapsed < longest ? elapsed : frame;
    lastTime = now;
}

Pose PoseTrack::at(double time) const {
    if (interval <= 0) return last;
    float fraction = clamp(float(time - lastTime) / interval, -5, 1);
    return {last.position + (last.position - previous.position) * fraction,
            slerpUnclamped(previous.rotation, last.rotation, 1 + fraction)};
}

// The character moves evenly, but its limbs don't: a foot that lands would overshoot, and slide back over the floor.
void RagdollController::updateAims(double time, float step) {
    Pose now = character.at(time), before = character.at(time - double(step));
    for (auto& muscle : muscles) {
        muscle->aim = now * muscle->track.delayedAt(time) * muscle->offset;
        muscle->previousAim = before * muscle->track.delayedAt(time - double(step)) * muscle->offset;
    }
}

// --- steps

// Converts a correction per 20 ms, as a fraction of the error, to this step length.
static float forStepLength(float fraction, float step) { return 1 - std::pow(1 - fraction, step / 0.02f); }

// The smaller of the two weights, because the muscles of a held body are weak already. With their product, a hit or a
// release would let the body collapse.
static float pinStrength(const Muscle& muscle) {
    return clamp01(std::min(muscle.maxPinWeight, muscle.pinWeightMultiplier));
}

void RagdollController::onStep() {
    float step = world().clock.step;
    updateIndices();
    followRoot();
    if (std::exchange(mustResetJoints, false)) resetJoints();
    simulatedTime += double(step);
    if (theMode == Mode::Disabled) return;
    updateAims(simulatedTime, step);
    const Muscle* carried = state == State::Alive && thePosture == Posture::Sitting ? hips() : nullptr;
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        bool follows = state != State::Frozen && (theMode == Mode::Kinematic || muscle == carried);
        bool still = follows || state == State::Frozen;
        if (muscle->body->isKinematic() != still) muscle->body->setKinematic(still);
        if (follows) {
            muscle->body->moveTo(muscle->aim.position);
            muscle->body->turnTo(muscle->aim.rotation);
        } else if (!still) {
            drive(*muscle, step);
        }
        muscle->isInitialised = true;
    }
    if (lastState != State::Alive && state == State::Alive) resurrect();
    lastState = state;
    switchingMode = false;
    auto holds = [](auto& muscle) { return !muscle->exists() || muscle->pinWeightMultiplier > 0.99f; };
    if (switchingToAlive && std::ranges::all_of(muscles, holds)) switchingToAlive = false;
    if (std::exchange(initialised, true)) return;
    onInitialised.raise();
}

// Returns the axis of the shortest turn, scaled by its angle in radians.
static Vector3 turnBetween(const Quaternion& from, const Quaternion& to) {
    float degrees;
    Vector3 axis;
    toAngleAxis(to * inverse(from), degrees, axis);
    return axis * (deltaAngle(0, degrees) * toRadians);
}

void RagdollController::drive(Muscle& muscle, float step) {
    constexpr float limpStrength = 0.3f; // part of the muscles' strength that remains after a fall
    float strength = state != State::Alive ? 0 : thePosture == Posture::Fallen ? limpStrength : 1;
    if (thePosture == Posture::Rising)
        strength *= std::lerp(limpStrength, 1.0f, clamp01(muscle.pinWeightMultiplier)); // returns with the pin weight
    Muscle* above = muscle.parent >= 0 ? muscles[size_t(muscle.parent)].get() : nullptr;
    if (muscle.joint && above && above->exists()) {
        // The joint expects the rotation relative to the one that it began with, in its own axes.
        auto target = [&](const Pose& parent, const Pose& own) {
            return muscle.joint->inFrame(inverse(parent.rotation) * own.rotation * inverse(muscle.restPose.rotation));
        };
        muscle.joint->targetAngularVelocity = Vector3(0);
        if (strength > 0) { // a limp joint gets no new target, because that would wake the bodies
            muscle.joint->targetRotation = target(above->aim, muscle.aim);
            // The damper slows down deviations from the animated motion, not the motion itself.
            muscle.joint->targetAngularVelocity =
                turnBetween(target(above->previousAim, muscle.previousAim), muscle.joint->targetRotation) / step;
        }
        muscle.joint->slerpDrive = {muscleSpring * std::max(muscle.muscleWeight, 0.0f) * strength,
                                    muscleDamper * std::max(muscle.muscleDamper, 0.0f), muscle.maxForce};
    }
    if (muscle.accumulatedForce != Vector3(0))
        muscle.body->addForce(std::exchange(muscle.accumulatedForce, Vector3(0)));
    // Held muscles are pinned in all states.
    bool stands = state == State::Alive && thePosture != Posture::Fallen;
    float weight = muscle.customTarget ? pinStrength(muscle) : stands ? pinStrength(muscle) * clamp01(pinWeight) : 0;
    if (weight > 0) pin(muscle, forStepLength(weight, step), step);
    if (!muscle.customTarget) muscle.pull = Vector3(0);
}

// The rest of a limp body doesn't follow a held limb by itself, so the parent muscles are pulled along.
void RagdollController::pullAlong(const Muscle& held, Vector3 change) {
    if (!isDown() && thePosture != Posture::Rising) return;
    for (int above = held.parent; above >= 0; above = muscles[size_t(above)]->parent, change /= 2) {
        Muscle& muscle = *muscles[size_t(above)];
        float limp = isDown() ? 1 : 1 - pinStrength(muscle);
        if (muscle.exists()) muscle.body->addForce(change * limp, ForceMode::VelocityChange);
    }
}

// Returns the target pose of a held muscle. A standing character keeps its feet on the floor, so it only follows the
// hand as far as it can bend.
Pose RagdollController::holdPose(const Muscle& muscle) const {
    Pose wanted = muscle.customTarget->pose();
    if (isDown() || thePosture == Posture::Rising) return wanted;
    constexpr float bend = 0.25f; // metres that the hips can follow the hand
    Vector3 hips = muscles[0]->aim.position;
    return {hips + clampLength(wanted.position - hips, muscle.length + bend), wanted.rotation};
}

void RagdollController::pin(Muscle& muscle, float weight, float step) {
    Body& body = *muscle.body;
    Pose aim = muscle.aim, former = muscle.previousAim, now = body.simulatedPose();
    if (muscle.customTarget) aim = former = holdPose(muscle);
    float correction = forStepLength(0.35f, step); // part of the error that is corrected in this step
    // Pinning the centre of mass doesn't rotate the limb. A limb that hangs in a hand is pinned at its end instead, so
    // that it swings.
    Vector3 point = muscle.customTarget && !muscle.angularPinning ? Vector3(0) : body.centerOfMass();
    auto at = [&](const Pose& pose) { return pose.position + pose.rotation * point; };
    // Metres per second; slow while getting up, so that no limb jerks.
    float maxCatchUpSpeed = thePosture == Posture::Rising && !muscle.customTarget ? 1.5f : 5;
    Vector3 targetVelocity =
        (at(aim) - at(former)) / step + clampLength((at(aim) - at(now)) * (correction / step), maxCatchUpSpeed);
    Vector3 change = targetVelocity - body.velocityAt(at(now));
    if (body.usesGravity()) change -= world().part<Physics>().gravity * step;
    body.addForce(change * weight, ForceMode::VelocityChange);
    if (muscle.customTarget) {
        muscle.pull = lerp(muscle.pull, change * (weight * body.mass() * 0.02f / step), forStepLength(0.2f, step));
        pullAlong(muscle, change * (weight / 2));
    }
    if (!muscle.angularPinning) return;
    Vector3 turning = turnBetween(now.rotation, aim.rotation) * (correction / step);
    body.addTorque((turning - body.angularVelocity()) * weight, ForceMode::VelocityChange);
}

}
