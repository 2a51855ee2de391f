#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class Grabber;
class HandPhysics;

// Moves the held item to the hand when the hand jumps, for example because a script moved the player. `offset`: the
// displacement that the hand itself has yet to make.
void moveHeldItem(const Grabber* grabber, const engine::Vector3& offset);

// Moves a hand that is behind a wall, for example after a teleport or a turn, back to the player's side, together with
// the held item.
void moveOutOfWall(HandPhysics& hand);

// Moves a hand that is stuck, for example behind a cabinet or a patient, to its controller, together with the held
// item. Returns false and does nothing if an obstacle is at the controller or hides it from the player.
bool returnToController(HandPhysics& hand);
// A hand is stuck when it has been this far from its controller (metres) for this long (seconds).
inline constexpr float stuckDistance = 0.25f, stuckTime = 0.5f;
// Metres at which it is moved back at once, for example when the player falls past a floor that the hand lies on.
inline constexpr float lostDistance = 0.5f;

// Displays the held item at the pose of its collider copies.
void showItemAtColliders(HandPhysics& hand);

}
