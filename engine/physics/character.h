#pragma once

#include "engine/physics/collider.h"

namespace engine {

// The capsule of a walking person: it slides along walls, climbs low steps and gentle slopes, kicks light items along,
// and only moves through `move`. Triggers report it, and other objects collide with it, except small, light items.
class CharacterCapsule : public Collider {
public:
    enum Touch { None = 0, Sides = 1, Above = 2, Below = 4 };

    struct Form {
        Vector3 center{0};
        float radius = 0.5f, height = 2;
        bool operator==(const Form&) const = default;
    };
    // The current size. After a request to grow, the next move lifts the capsule so that its feet stay on the ground;
    // below a low ceiling it only grows downwards.
    const Form& form() const { return current; }

    const Vector3& center() const { return requested.center; }
    void setCenter(const Vector3& center);
    float radius() const { return requested.radius; }
    void setRadius(float radius);
    float height() const { return requested.height; } // including both end caps; the capsule is always upright
    void setHeight(float height);
    // True if the requested size fits at this offset from the current position.
    bool hasRoomAt(const Vector3& offset) const { return hasRoom(requested, offset); }
    float skinWidth = 0.001f; // metres; distance that it keeps from obstacles
    float stepOffset = 0.1f;  // metres; height of a step that it can climb
    float slopeLimit = 45;    // degrees
    uint32_t wallLayers = 0;  // layers that it never steps onto, however low, such as other people's feet

    int move(const Vector3& motion);                    // moves immediately; returns touched sides as `Touch` bits
    bool isGrounded() const { return touched & Below; } // after the last move
    Vector3 velocity() const { return lastVelocity; }   // of the last move, metres per second

private:
    DESCRIBED;
    void resize(const Form& form);
    bool hasRoom(const Form& form, const Vector3& offset = Vector3(0)) const;
    void makeRoom();
    Form requested, current;
    int touched = 0;
    Vector3 lastVelocity{0};
};

}
