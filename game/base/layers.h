#pragma once

// The game's layers, beside the engine's own. Scenes know them by their names, stored masks by their numbers.
namespace layers {
constexpr int player = 8;      // what a stage's camera leaves out
constexpr int interaction = 9; // zones that notice each other
constexpr int grabbable = 10;  // things that are found from afar
constexpr int marks = 12;      // only water looks for them
constexpr int surface = 17;    // floors, walls and furniture: what meets them knocks
constexpr int tiny = 26;       // what the ray between tweezers' tips looks for
constexpr int ragdoll = 27;    // the patient's parts
}
