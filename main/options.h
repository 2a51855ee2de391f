#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// What the program was asked to do on its command line.
struct Options {
    std::filesystem::path content, data, visit, devices, picture;
    bool window = true;
    bool fast = false;           // does not wait for the clock
    double rate = 72;            // frames a second of such a game
    double seconds = 0;          // until an orderly quit, slowed and paused time included; 0: until the player quits
    double every = 0;            // a picture each so many seconds
    std::vector<double> moments; // a picture at each of these seconds
    std::optional<std::string> describe; // a class to tell of in place of playing; empty: all
    int width = 1280, height = 720;      // of the window, or of pictures without one
    bool bothEyes = false;               // beside each other in such a picture, each of that size: what a headset shows

    static Options read(int count, char** words); // throws an Error that says what is wrong
    static std::string help();
};
