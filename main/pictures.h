#pragma once

#include "engine/graphics/gl/display.h"
#include "main/options.h"

// Saves pictures of the game: the last one as "visit.png", and earlier ones with their time, as "visit_012.5.png".
class Pictures {
public:
    Pictures(engine::World& world, const Options& options, engine::Display* window);
    void takeDue();  // call it after each frame
    void takeLast(); // only the first call takes a picture

private:
    void take(const std::filesystem::path& file);

    engine::World& world;
    const Options& options;
    std::unique_ptr<engine::Display> offScreen; // null when there is a window
    engine::Display* display;
    std::vector<double> moments; // in descending order
    double next;
    bool isDone = false;
};
