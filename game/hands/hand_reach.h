#pragma once

#include "engine/core/maths.h"

namespace Hestan {

class Grabber;
class HandPhysics;

// A script may put the player elsewhere without a word: what the hand holds comes along, as it does with a teleport.
// `way`: that the hand has yet to go.
void bringAlong(const Grabber* grabber, const engine::Vector3& way);

// Who arrives before a wall, or turns round at one, has his arm in it. The hand comes as far as it reaches from his
// body, with what it holds.
void comeOutOfWall(HandPhysics& hand);

// What a hand or its thing hangs behind, such as a cabinet or a patient, may be nowhere near the player's own hand,
// which he sees before him: then they come back to it. False where something hides the hand, or is in it.
bool comeRound(HandPhysics& hand);
inline constexpr float farAway = 0.25f, longAway = 1; // metres and seconds after which it is time to

// What it holds, when the hand has its colliders.
void showAtColliders(HandPhysics& hand);

}
