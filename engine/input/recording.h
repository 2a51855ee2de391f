#pragma once

#include "engine/input/input.h"

#include <filesystem>

namespace engine {

// What a recording names in place of numbers, so that it still fits when the thing lies elsewhere:
// {"at": "tray/oximeter", "offset": [0, 0.1, 0]}. Offsets are metres, and all axes are the room's.
struct NamedPlace {
    std::string at;   // the thing that a hand goes to, and that head and mouse turn to
    std::string with; // what comes there, by default the hand itself and the middle of the view
    Vector3 offset{0};
    std::optional<Vector3> from;        // of heads: where the eyes come to, seen from the thing
    std::optional<Quaternion> rotation; // of hands: how that which comes there is turned
};

// Finds such places in the world at the moment of playing. None while the thing is not there.
class Guide {
public:
    virtual ~Guide() = default;
    // In the tracking space, as the device would report it. `now` is what it reports at present.
    virtual std::optional<Pose> pose(uint32_t device, const NamedPlace& place, const Pose& now) = 0;
    virtual std::optional<Vector2> mouse(const NamedPlace& place, Vector2 now) = 0;
    virtual std::optional<Vector2> finger(const NamedPlace& place, Vector2 now) = 0; // on the screen, in pixels
};

// Plays what devices did, from a JSON file, in game time:
//
//     {"marks": [
//         {"at": 0, "headset": {"position": [0, 1.7, 0], "rotation": [0, 0, 0]}},
//         {"at": 1, "rightController": {"position": [0.2, 1.2, 0.4], "grip": 0}},
//         {"at": 1.5, "rightController": {"at": "oximeter", "grip": 1}, "keys": ["w"]},
//         {"at": 2, "keys": [], "touches": {"0": [400, 300]}, "mouse": {"position": [10, 20], "buttons": ["left"]}},
//         {"at": 3, "rightController": null, "touches": {}}]}
//
// Values hold until a later mark changes them; poses, mouse and touches move smoothly from mark to mark. A device whose
// mark names no place stays where it is until then. What is wrong in the file is an Error that names the place. Calling
// the result ends it, and lets go of all that it held.
using EndPlaying = std::function<void()>;
EndPlaying playDevices(World& world, const std::filesystem::path& file, std::shared_ptr<Guide> guide = {});
EndPlaying playDevices(World& world, std::string_view json, const std::string& name, std::shared_ptr<Guide> guide = {});

}
