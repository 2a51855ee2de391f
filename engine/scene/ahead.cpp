#include "engine/scene/ahead.h"

#include "engine/content/prepare.h"
#include "engine/core/memory.h"

#include <algorithm>

namespace engine {

namespace {
struct Nursery {
    explicit Nursery(World& world) : world(world) {
        world.at(Stage::End, [this] { goOn(); });
    }
    void goOn() {
        constexpr int things = 60; // a frame: objects, and components whose fields are filled
        if (wanted.empty() || isPreparingContent()) return;
        try {
            if (!growing) growing = std::make_unique<Ahead>(world, content().load<Template>(wanted.back()));
            if (!growing->goOn(things)) return;
            built.push_back(std::move(growing));
        } catch (const std::exception&) { // whoever makes it then hears of it
        }
        growing = nullptr;
        wanted.pop_back();
    }
    std::unique_ptr<Ahead> take(const Template& source) {
        if (growing && growing->source == &source) {
            auto rest = std::move(growing);
            wanted.pop_back();
            rest->goOn(-1);
            return rest;
        }
        auto found = std::find_if(built.begin(), built.end(), [&](auto& one) { return one->source == &source; });
        if (found == built.end()) return nullptr;
        auto whole = std::move(*found);
        built.erase(found);
        return whole;
    }

    World& world;
    std::vector<std::string> wanted; // the next one last
    std::unique_ptr<Ahead> growing;  // of the last one
    std::vector<std::unique_ptr<Ahead>> built;
};
}

void buildAhead(World& world, std::vector<std::string> templates) {
    Nursery* nursery = templates.empty() ? world.findPart<Nursery>() : &world.part<Nursery>();
    if (!nursery) return;
    if (!templates.empty()) growMemory();
    nursery->growing = nullptr;
    nursery->built.clear();
    std::reverse(templates.begin(), templates.end());
    nursery->wanted = std::move(templates);
}

bool isReadyToEnter(World& world) {
    Nursery* nursery = world.findPart<Nursery>();
    return !world.part<Playing>().isLive || !(isPreparingContent() || (nursery && !nursery->wanted.empty()));
}

std::unique_ptr<Ahead> takeBuilt(World& world, const Template& source) {
    Nursery* nursery = world.findPart<Nursery>();
    try {
        return nursery ? nursery->take(source) : nullptr;
    } catch (const std::exception&) {
        return nullptr;
    }
}

}
