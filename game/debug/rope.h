#pragma once

#include "engine/physics/joint.h"

// An invisible rope of small linked bodies that hangs from its object. It can be let out and pulled in. To hang an item
// on it, connect a joint of the item to the last of its `links`; to draw it, move the points of an
// `engine.LineRenderer`.
class Rope : public engine::Component {
public:
    std::vector<engine::Vector3> path{engine::Vector3(0), engine::Vector3(0, -1, 0)}; // in the object's space
    bool isLoop = false;
    float linkLength = 0.1f, linkRadius = 0.01f; // metres
    float linkMass = 0.05f;                      // kilograms

    bool canResize = false;
    int minLinks = 1, maxLinks = 100;
    float resizeSpeed = 0;  // metres per second; negative values pull the rope in
    float acceleration = 1; // metres per second squared, towards `resizeSpeed`
    float damping = 1;      // 1/s; stops the rope when `resizeSpeed` is 0

    std::vector<engine::Ref<engine::Body>> links; // in order, starting at the object
    void generate();
    float length() const; // metres between its ends when it is taut

    void onCreate() override { generate(); }
    void onStep() override;
    void onDestroy() override;

private:
    engine::Body& addLink(const engine::Vector3& position);
    void tie(engine::Body& link, engine::Body* to, float distance);
    void tieFirst();
    engine::Vector3 pointAt(float distance) const;
    float pathLength() const;
    float letOut = 0; // metres between the object and the first link
    float speed = 0;
};
