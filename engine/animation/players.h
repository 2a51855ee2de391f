#pragma once

#include "engine/scene/world.h"

namespace engine {

// True if a camera rendered a part of the tree in the last frame, or if nothing in it can be rendered.
bool isSeen(SceneObject& object);

// Updates all components of a class each frame and physics step: `world.part<Players<Animator>>()` starts it.
template <class T> class Players {
public:
    explicit Players(World& world) {
        world.at(Stage::Animate, [&world] { run(world, false); });
        world.at(
            Stage::StepStart, [&world] { run(world, true); }, -1); // before physics reads the transforms
    }

private:
    static void run(World& world, bool inStep) {
        for (T* player : world.all<T>())
            if (player->isActive() && !player->isBeingDestroyed())
                guarded("an animation", [&] { player->onAnimate(inStep); });
    }
};

}
