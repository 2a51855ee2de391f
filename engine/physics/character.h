#pragma once

#include "engine/physics/collider.h"

namespace engine {

// The capsule that a person is while walking: it slides along walls, climbs low steps and gentle slopes, and moves only
// when told. Others collide with it, and triggers notice it.
class CharacterCapsule : public Collider {
public:
    enum Touch { None = 0, Sides = 1, Above = 2, Below = 4 };

    const Vector3& center() const { return theCenter; }
    void setCenter(const Vector3& center);
    float radius() const { return theRadius; }
    void setRadius(float radius);
    float height() const { return theHeight; } // with both caps; always upright
    void setHeight(float height);
    float skinWidth = 0.001f;  // metres that it keeps off
    float stepOffset = 0.1f;   // metres that it climbs
    float slopeLimit = 45;     // degrees

    int move(const Vector3& motion); // at once; returns what it touched, as `Touch` bits
    bool isGrounded() const { return touched & Below; } // after the last move
    Vector3 velocity() const { return lastVelocity; }   // of the last move, metres a second

private:
    DESCRIBED;
    Vector3 theCenter{0};
    float theRadius = 0.5f, theHeight = 2;
    int touched = 0;
    Vector3 lastVelocity{0};
};

}
