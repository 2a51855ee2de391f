#pragma once

#include "engine/graphics/gl/display.h"
#include "main/options.h"

// Saves what the player sees: at the end as "visit.png", and on the way, at 12.5 seconds, as "visit_012.5.png".
class Pictures {
public:
    Pictures(engine::World& world, const Options& options, engine::Display* window);
    void takeDue();  // after each frame
    void takeLast(); // only the first call does

private:
    void take(const std::filesystem::path& file);

    engine::World& world;
    const Options& options;
    std::unique_ptr<engine::Display> offScreen; // where there is no window
    engine::Display* display;
    std::vector<double> moments; // the next one last
    double next;
    bool isDone = false;
};
