#pragma once

#include <filesystem>
#include <vector>

constexpr double visitEntered = 13; // seconds from the game's start until a visit's room is entered
constexpr float visitFrame = 1 / 72.0f;

// Returns the main thread's CPU time for each frame of a visit, in ms, without drawing. The visit runs in a new
// process, so that everything that is slow only the first time is included.
std::vector<float> framesOf(const std::filesystem::path& visit);
