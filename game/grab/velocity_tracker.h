#pragma once

#include "game/controls/controller_bindings.h"

#include "engine/scene/world.h"

namespace Hestan {

enum class VelocityTrackingType { Device, PerFrame };

// Measures the velocity and angular velocity of its object, and averages them over a short time for throwing.
class VelocityTracker : public engine::Component {
public:
    VelocityTrackingType trackingType = VelocityTrackingType::Device;
    ControllerHand controllerHand = ControllerHand::None;
    int AverageVelocityCount = 3; // 1 to 3

    virtual void UpdateVelocities();
    virtual void UpdateVelocity();
    virtual void UpdateAngularVelocity();
    virtual engine::Vector3 GetVelocity();
    virtual engine::Vector3 GetAveragedVelocity() { return linear.mean(); }
    virtual engine::Vector3 GetWeightedVelocity() { return linear.weighted; }
    virtual engine::Vector3 GetAngularVelocity() { return turning.latest; } // radians per second
    virtual float GetSpeedValue() { return engine::length(linear.latest); }
    virtual engine::Vector3 GetAveragedAngularVelocity() { return turning.mean(); }
    virtual engine::Vector3 GetWeightedAngularVelocity() { return turning.weighted; }

    // The part of the weighted velocity that comes from the player, who walks, turns, falls or rides an elevator.
    engine::Vector3 carriedVelocity() const { return carried.weighted; }

    // Call after placing the object, so that the jump doesn't count as movement.
    void ignoreJump();
    // Calls `move`, whose displacement of the trackers' objects doesn't count as movement.
    template <class Move> static void ignoring(engine::World& world, Move&& move) {
        world.each<VelocityTracker>([](VelocityTracker& t) { t.last.position -= t.object().position(); });
        move();
        world.each<VelocityTracker>([](VelocityTracker& t) { t.last.position += t.object().position(); });
    }

    void onStart() override;
    void onEnable() override { ignoreJump(); }
    void onFrame() override;

private:
    DESCRIBED;
    // The latest sample, the mean of the last few, and a recent average that is weighted towards newer samples.
    struct History {
        engine::Vector3 latest{0}, weighted{0}, ring[3]{};
        int next = 0, filled = 0;
        std::vector<std::pair<engine::Vector3, double>> samples; // velocities, each with its time
        void add(const engine::Vector3& sample, double now, float window, int count);
        engine::Vector3 mean() const;
    };
    History linear, turning, carried;
    float timeWindow = 0.2f; // seconds
    engine::Pose last, current;
    engine::Pose lastPlaySpace;
    engine::Ref<engine::SceneObject> playSpace;
};

}
