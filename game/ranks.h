#pragma once

#include <string>
#include <utility>
#include <vector>

// In which order classes have their turn within a phase of the frame: lower ones first, 0 for all that is not named. A
// class has its base's rank. Given to the world at its start.
inline const std::vector<std::pair<std::string, int>>& gameRanks() {
    static const std::vector<std::pair<std::string, int>> ranks = {
        // devices
        {"Hestan.XRTrackedPoseDriver", -1000},
        {"Hestan.TrackedDevice", -1000},
        // input, then those who turn it into gestures
        {"Hestan.InputBridge", -900},
        {"Palmvane.MobileInputManager", -890},
        {"Palmvane.GestureRecognizer", -880},
        {"Hestan.VREmulator", -870},
        // rig: -800; reach: -700; grabbers: -600; items: -500; snap zones: -400; hands: -300; poses: -200
    };
    return ranks;
}
