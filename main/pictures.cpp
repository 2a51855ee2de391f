/*
 * Saves pictures when the game's clock passes a time in `moments` or a multiple of
 * `options.every`, and once more at the end. They are drawn by the window's display or, without a
 * window, by an own one. If `options.picture` is empty, none is saved.
 */
#include "main/pictures.h"

#include "engine/graphics/camera.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cstdio>

using namespace engine;

// `options` is kept by reference and must outlive this object, but `moments` is a copy: times
// added later have no effect.
Pictures::Pictures(World& world, const Options& options, Display* window)
    : world(world), options(options), display(window), moments(options.moments), next(options.every) {
    std::sort(moments.rbegin(), moments.rend());
    if (options.picture.empty() || display) return;
    // Drawing without a graphics card takes far longer than playing, so only saved frames are drawn.
    offScreen = std::make_unique<Display>(
        world, Display::Options{
                   .width = options.width, .height = options.height, .twoEyes = options.bothEyes, .everyFrame = false});
    display = offScreen.get();
    if (!options.bothEyes) return;
    // The field of view of a typical headset, in the picture's aspect ratio.
    float up = 1.1f * float(options.height) / float(options.width);
    // The view is 2.2 wide and 2.2 * height / width high, so nothing is stretched.
    eyeView(Eye::Left).tangents = {-1.2f, 1, -up, up};
    eyeView(Eye::Right).tangents = {-1, 1.2f, -up, up};
}

void Pictures::take(const std::filesystem::path& file) {
    if (options.picture.empty()) return;
    display->draw();
    display->save(file);
}

void Pictures::takeDue() {
    double now = world.clock.unscaledTime + 1e-6;
    bool isDue = false;
    // Times passed in the same frame share one picture: with `every` at 5, a step from 4 to 16
    // moves `next` from 5 to 20.
    for (; !moments.empty() && now >= moments.back(); isDue = true) moments.pop_back();
    for (; next > 0 && now >= next; isDue = true) next += options.every;
    if (!isDue) return;
    char time[32];
    std::snprintf(time, sizeof time, "_%05.1f", now);
    take(options.picture.parent_path() /
         (options.picture.stem().string() + time + options.picture.extension().string()));
}

void Pictures::takeLast() {
    if (!std::exchange(isDone, true)) take(options.picture);
}
