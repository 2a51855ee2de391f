#pragma once

// The game's layers, in addition to the engine's. Scenes refer to them by name, stored masks by number.
namespace layers {
constexpr int player = 8;      // objects that a `CameraStage` doesn't show, such as the player's hands
constexpr int interaction = 9; // zones that detect each other
constexpr int grabbable = 10;  // items whose blows the patient reacts to, and worn items that can be grabbed
constexpr int marks = 12;      // decals such as plasters, which water washes off
constexpr int surface = 17;    // floors, walls and furniture, on which impacts make a sound
constexpr int tiny = 26;       // small items, which tweezers detect between their tips
constexpr int ragdoll = 27;    // the patient's body parts
}
