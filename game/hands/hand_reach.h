#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class Grabber;
class HandPhysics;

// Moves the held item to the hand when the hand jumps, for example because a script moved the player. `offset`: the
// part of the jump that the hand itself has yet to make.
void moveHeldItem(const Grabber* grabber, const engine::Vector3& offset);

// After a teleport or a turn next to a wall, the hand may be behind it. Moves the hand and the held item back to the
// player's side.
void moveOutOfWall(HandPhysics& hand);

// Moves a hand that is stuck, for example behind a cabinet or a patient, to its controller, together with the held
// item. Returns false and does nothing if an obstacle is at the controller or hides it from the player.
bool returnToController(HandPhysics& hand);
// A hand is stuck when it has been this far from its controller (metres) for this long (seconds).
inline constexpr float stuckDistance = 0.25f, stuckTime = 1;

// Displays the held item at the pose of its collider copies.
void showItemAtColliders(HandPhysics& hand);

}
