#pragma once

#include <filesystem>
#include <vector>

constexpr double visitEntered = 13; // seconds from the game's start until a visit's room is entered
constexpr float visitFrame = 1 / 72.0f;

// What each frame of a visit costs: ms of the main thread's processor time, without drawing. Played in a process of its
// own: what is slow the first time is slow for every player.
std::vector<float> framesOf(const std::filesystem::path& visit);
