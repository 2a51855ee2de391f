#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// The program's command line.
struct Options {
    std::filesystem::path content, data, visit, devices, picture;
    bool window = true;
    bool fast = false; // runs as fast as possible instead of in real time
    // Frames per second; used with `fast`, or if the quality settings have no frame rate. 0: the visit's, or 72.
    double rate = 0;
    double seconds = 0;                  // unscaled time until the game quits; 0: runs until the player quits
    double every = 0;                    // seconds between pictures; 0: none
    std::vector<double> moments;         // seconds at which pictures are taken
    std::optional<std::string> describe; // describe this class instead of playing; empty: all classes
    int width = 1280, height = 720;      // pixels of the window, or of pictures when there is no window
    bool isSizeGiven = false;            // otherwise the window's size depends on the screen
    bool bothEyes = false;               // pictures without a window show both eyes side by side, each in this size

    static Options read(int count, char** words); // throws an Error for invalid options
    static std::string help();
};
