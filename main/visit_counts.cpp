/*
 * Takes a snapshot of how much is alive in the current world and on the heap, after a short wait,
 * so that two snapshots can be compared.
 */
#include "main/visit.h"

#include "engine/audio/audio.h"
#include "engine/physics/collider.h"
#include "engine/physics/physics.h"

#include <chrono>
#include <thread>

#include <malloc.h>

using namespace engine;

std::map<std::string, double> Visit::Counts() {
    World& world = World::current();
    std::this_thread::sleep_for(std::chrono::milliseconds(300)); // other threads may still be freeing the last scene
    // Large blocks are mapped separately and counted in hblkhd, not in uordblks, so both are
    // added.
    auto heap = mallinfo2();
    return {{"objects", double(world.objectCount())},
            {"components", double(world.all<Component>(true).size())},
            {"colliders", double(world.all<Collider>(true).size())},
            {"bodies", double(physics().bodyCount())},
            {"sounds", double(world.part<Audio>().playingCount())},
            {"heap KB", double(heap.uordblks + heap.hblkhd) / 1024}};
}
