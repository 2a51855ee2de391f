#pragma once

#include <string>
#include <utility>
#include <vector>

// The order in which classes are updated within each phase of a frame: lower ranks first, 0 for classes that aren't
// listed. Derived classes inherit their base's rank. Passed to `World::setRanks`.
inline const std::vector<std::pair<std::string, int>>& gameRanks() {
    static const std::vector<std::pair<std::string, int>> ranks = {
        // devices
        {"Hestan.XRTrackedPoseDriver", -1000},
        {"Hestan.TrackedDevice", -1000},
        // input, then gestures recognised from it
        {"Hestan.InputBridge", -900},
        {"Palmvane.MobileInputManager", -890},
        {"Palmvane.GestureRecognizer", -880},
        {"Hestan.VREmulator", -870},
        // the player's rig, after the platforms that move it
        {"MoveToWaypoint", -820},
        {"MovingPlatform", -815},
        {"Hestan.PlayerMovingPlatformSupport", -810},
        {"Hestan.HestanPlayerController", -800},
        {"Hestan.LocomotionManager", -795},
        {"Hestan.SmoothLocomotion", -790},
        {"Hestan.PlayerRotation", -780},
        // search for items in reach
        {"Hestan.VelocityTracker", -710},
        {"Hestan.GrabbablesInTrigger", -700},
        // grabbers, items, snap zones
        {"Hestan.Grabber", -600},
        {"SpringController", -550},
        {"RigidGrab", -540},
        {"Hestan.Grabbable", -500},
        {"Hestan.SnapZone", -400},
        // hands, then finger poses: later classes overwrite the bones of earlier ones
        {"Hestan.HandPhysics", -300},
        {"Hestan.HandController", -200},
        {"Hestan.HandPoser", -190},
        {"Hestan.HandPoseBlender", -180},
        {"Hestan.AutoPoser", -170},
        // pointers, which need the hands' current poses, then the lines that show them
        {"engine.EventSystem", -100},
        {"Hestan.UIPointer", -90},
        // after classes that aren't listed: the player's body, the patient's bones, then objects that follow these
        // bones
        {"Hestan.PlayerGravity", 100},
        {"Hestan.PlayerClimbing", 110},
        {"Hestan.PlayerTeleport", 120},
        {"StethoscopeController", 130}, // after the player has moved, because its tube follows them
        {"Hestan.HestanIKPlayerScale", 150},
        {"engine.HeadTurn", 190}, // turns the patient's head before the ragdoll follows the animation
        {"engine.RagdollController", 200},
        {"engine.EyeModule", 210},
        {"FixJoint", 300},
        {"TweezerPullableController", 310}, // keeps tweezers on the item that they hold
        {"Clampable", 310},
        {"engine.FullBodyIk", 400},
        {"MeshVertexBaker", 460}, // after all bones have moved, because rashes follow the skin
    };
    return ranks;
}
