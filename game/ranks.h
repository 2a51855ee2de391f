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
        // rig, after what it rides on
        {"MoveToWaypoint", -820},
        {"MovingPlatform", -815},
        {"Hestan.PlayerMovingPlatformSupport", -810},
        {"Hestan.HestanPlayerController", -800},
        {"Hestan.LocomotionManager", -795},
        {"Hestan.SmoothLocomotion", -790},
        {"Hestan.PlayerRotation", -780},
        // reach
        {"Hestan.VelocityTracker", -710},
        {"Hestan.GrabbablesInTrigger", -700},
        // grabbers, items, snap zones
        {"Hestan.Grabber", -600},
        {"SpringController", -550},
        {"RigidGrab", -540},
        {"Hestan.Grabbable", -500},
        {"Hestan.SnapZone", -400},
        // hands; then poses, each on top of the former: the last writer of a bone wins
        {"Hestan.HandPhysics", -300},
        {"Hestan.HandController", -200},
        {"Hestan.HandPoser", -190},
        {"Hestan.HandPoseBlender", -180},
        {"Hestan.AutoPoser", -170},
        // pointers from where the hands are now, then the lines that show them
        {"engine.EventSystem", -100},
        {"Hestan.UIPointer", -90},
        // after the frame: the player's body, the ragdoll's bones, what is pinned to them, and who looks at them
        {"Hestan.PlayerGravity", 100},
        {"Hestan.PlayerClimbing", 110},
        {"Hestan.PlayerTeleport", 120},
        {"StethoscopeController", 130}, // its tube goes with the player
        {"Hestan.HestanIKPlayerScale", 150},
        {"engine.HeadTurn", 190}, // where the patient wants to look
        {"engine.RagdollController", 200},
        {"engine.EyeModule", 210},
        {"FixJoint", 300},
        {"TweezerPullableController", 310}, // keeps tweezers on what it is
        {"Clampable", 310},
        {"engine.FullBodyIk", 400},
        {"MeshVertexBaker", 460}, // rashes lie on the skin as it is shown
    };
    return ranks;
}
