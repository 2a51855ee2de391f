#pragma once

#include "engine/input/input.h"

#include <filesystem>

namespace engine {

// A place relative to a named object, so that a recording still fits when the object has moved: {"at": "tray/oximeter",
// "offset": [0, 0.1, 0]}. Offsets are in metres along the world's axes.
struct NamedPlace {
    std::string at; // the object to which a hand moves, or to which the head and the mouse turn
    // The object that is brought to `at`, such as a held tool. Empty: the hand, or the centre of the view.
    std::string with;
    Vector3 offset{0};
    std::optional<Vector3> from;        // for heads: position of the eyes relative to the object
    std::optional<Quaternion> rotation; // for hands: rotation of the object that is brought to `at`
};

// Finds named places in the world while a recording plays. The results are null while the object doesn't exist.
class Guide {
public:
    virtual ~Guide() = default;
    // The pose in the tracking space, as the device would report it. `now` is its current pose.
    virtual std::optional<Pose> pose(uint32_t device, const NamedPlace& place, const Pose& now) = 0;
    virtual std::optional<Vector2> mouse(const NamedPlace& place, Vector2 now) = 0;
    virtual std::optional<Vector2> finger(const NamedPlace& place, Vector2 now) = 0; // on the screen, in pixels
};

// Plays device input from a JSON file:
//
//     {"marks": [
//         {"at": 0, "headset": {"position": [0, 1.7, 0], "rotation": [0, 0, 0]}},
//         {"at": 1, "rightController": {"position": [0.2, 1.2, 0.4], "grip": 0}},
//         {"at": 1.5, "rightController": {"at": "oximeter", "grip": 1}, "keys": ["w"]},
//         {"at": 2, "keys": [], "touches": {"0": [400, 300]}, "mouse": {"position": [10, 20], "buttons": ["left"]}},
//         {"at": 3, "rightController": null, "touches": {}}]}
//
// Values stay until a later mark changes them; poses, mouse and touches are interpolated between marks. A mark may
// omit a device's pose; the device then doesn't move before that mark. A mistake in the file throws an Error that names
// its place. Call the result to end the recording and release all that it holds.
using EndPlaying = std::function<void()>;
EndPlaying playDevices(World& world, const std::filesystem::path& file, std::shared_ptr<Guide> guide = {});
EndPlaying playDevices(World& world, std::string_view json, const std::string& name, std::shared_ptr<Guide> guide = {});

}
