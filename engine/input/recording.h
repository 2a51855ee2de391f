#pragma once

#include "engine/input/input.h"

#include <filesystem>

namespace engine {

// Plays what devices did, from a JSON file, in game time:
//
//     {"marks": [
//         {"at": 0, "headset": {"position": [0, 1.7, 0], "rotation": [0, 0, 0]}},
//         {"at": 1, "rightController": {"position": [0.2, 1.2, 0.4], "grip": 0}},
//         {"at": 1.5, "rightController": {"position": [0.2, 1.0, 0.6], "grip": 1}, "keys": ["w"]},
//         {"at": 2, "keys": [], "touches": {"0": [400, 300]}, "mouse": {"position": [10, 20], "buttons": ["left"]}},
//         {"at": 3, "rightController": null, "touches": {}}]}
//
// Values hold until a later mark changes them; poses and touches move smoothly from mark to mark. What is wrong in the
// file is an Error that names the place.
void playDevices(World& world, const std::filesystem::path& file);
void playDevices(World& world, std::string_view json, const std::string& name);

}
