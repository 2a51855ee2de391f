/*
 * Derives velocities from the change of the object's pose between frames. Each frame adds one
 * sample to three histories: the object's movement, its rotation, and the share caused by the
 * moving play space. The pose is then stored as the baseline for the next frame, which ignoreJump
 * also does after a teleport.
 */
#include "game/grab/velocity_tracker.h"

#include "game/controls/input_bridge.h"
#include "game/controls/player_movement.h"

using namespace engine;

namespace Hestan {

void VelocityTracker::History::add(const Vector3& sample, double now, float window, int count) {
    count = std::clamp(count, 1, 3); // a script may have reduced it since the last sample
    latest = ring[next %= count] = sample;
    // Keeps `filled` above the slot just written and within a reduced count, so mean() reads only
    // slots that hold samples.
    filled = std::clamp(filled, next + 1, count);
    next = (next + 1) % count;
    samples.emplace_back(sample, now);
    std::erase_if(samples, [&](auto& s) { return now - s.second > window + 1e-6; });
    Vector3 sum{0};
    float weights = 0;
    for (auto& [value, time] : samples) {
        // The weight falls linearly with age: in a window of 0.2 s, a sample that is 0.05 s old
        // weighs 0.75, and one at the edge weighs 0.
        float weight = std::max(0.0f, 1 - float(now - time) / window);
        sum += value * weight;
        weights += weight;
    }
    weighted = weights > 0 ? sum / weights : Vector3(0);
}

Vector3 VelocityTracker::History::mean() const {
    Vector3 sum{0};
    for (int i = 0; i < filled; ++i) sum += ring[i];
    return filled ? sum / float(filled) : sum;
}

void VelocityTracker::onStart() {
    playSpace = world().find("TrackingSpace");
    PlayerMovement::afterTeleport->add(*this, &VelocityTracker::ignoreJump);
    ignoreJump();
}

void VelocityTracker::ignoreJump() {
    last = object().pose();
    if (playSpace) lastPlaySpace = playSpace->pose();
}

void VelocityTracker::onFrame() {
    current = object().pose();
    if (world().clock.frameTime > 0) UpdateVelocities(); // the hand also moves while the game is paused
    ignoreJump();
}

void VelocityTracker::UpdateVelocities() {
    UpdateVelocity();
    UpdateAngularVelocity();
}
void VelocityTracker::UpdateVelocity() {
    const Clock& clock = world().clock;
    linear.add((current.position - last.position) / clock.frameTime, clock.time, timeWindow, AverageVelocityCount);
    // Where the hand would be if it had only been carried along by the play space since the last
    // frame. This includes the arc it describes when the player turns.
    Pose moved = playSpace ? playSpace->pose() * lastPlaySpace.inverse() * last : last;
    carried.add((moved.position - last.position) / clock.frameTime, clock.time, timeWindow, AverageVelocityCount);
}

void VelocityTracker::UpdateAngularVelocity() {
    const Clock& clock = world().clock;
    float degrees;
    Vector3 axis;
    toAngleAxis(current.rotation * inverse(last.rotation), degrees, axis);
    // A turn of 350 degrees becomes -10.
    if (degrees > 180) degrees -= 360; // the shorter direction
    turning.add(axis * (degrees * toRadians / clock.frameTime), clock.time, timeWindow, AverageVelocityCount);
}

Vector3 VelocityTracker::GetVelocity() {
    if (trackingType == VelocityTrackingType::Device) {
        Vector3 device = InputBridge::Instance().GetControllerVelocity(controllerHand);
        // A zero reading falls through to the velocity measured from the poses.
        if (!isZero(device)) return playSpace ? playSpace->rotation() * device : device;
    }
    return linear.latest;
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::VelocityTrackingType, Device, PerFrame);
DESCRIBE(Hestan::VelocityTracker, Component) {
    FIELDS(trackingType, controllerHand, AverageVelocityCount, timeWindow);
    METHODS(GetVelocity, GetAveragedVelocity, GetWeightedVelocity, GetAngularVelocity, GetSpeedValue,
            GetAveragedAngularVelocity, GetWeightedAngularVelocity);
}
