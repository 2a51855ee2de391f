#pragma once

#include "engine/scene/world.h"

namespace engine {

// Whether a camera saw something of the tree in the last frame; what has nothing to show counts as seen.
bool isSeen(SceneObject& object);

// Moves all players of a kind on, once a frame: `world.part<Players<Animator>>()` starts it.
template <class T> class Players {
public:
    explicit Players(World& world) {
        world.at(Stage::Animate, [&world] { run(world, false); });
        world.at(
            Stage::StepStart, [&world] { run(world, true); }, -1); // bodies take the poses
    }

private:
    static void run(World& world, bool inStep) {
        for (T* player : world.all<T>())
            if (player->isActive() && !player->isEnding()) guarded("an animation", [&] { player->onAnimate(inStep); });
    }
};

}
