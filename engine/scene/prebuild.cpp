#include "engine/scene/prebuild.h"

#include "engine/content/preload.h"
#include "engine/core/memory.h"

#include <algorithm>

namespace engine {

namespace {
struct Prebuilder {
    explicit Prebuilder(World& world) : world(world) {
        world.at(Stage::End, [this] { build(); });
    }
    void build() {
        if (requested.empty() || isPreloadingContent()) return;
        // A part is an object, or the fields of a component. Slow frames build more, otherwise the view would stay dark
        // for longer.
        float frames = world.clock.unscaledFrameTime * 72;
        int parts = int(60 * std::clamp(frames, 1.0f, 4.0f));
        try {
            if (!unfinished)
                unfinished = std::make_unique<PrebuiltInstance>(world, content().load<Template>(requested.back()));
            if (!unfinished->build(parts)) return;
            built.push_back(std::move(unfinished));
        } catch (const std::exception&) { // `Template::instantiate` will report the error
        }
        unfinished = nullptr;
        requested.pop_back();
    }

    std::unique_ptr<PrebuiltInstance> take(const Template& source) {
        if (unfinished && unfinished->source == &source) {
            auto rest = std::move(unfinished);
            requested.pop_back();
            rest->build(-1);
            return rest;
        }
        auto found = std::find_if(built.begin(), built.end(), [&](auto& one) { return one->source == &source; });
        if (found == built.end()) return nullptr;
        auto whole = std::move(*found);
        built.erase(found);
        return whole;
    }

    World& world;
    std::vector<std::string> requested;           // in reverse order: the next one is last
    std::unique_ptr<PrebuiltInstance> unfinished; // instance of the last template in `requested`
    std::vector<std::unique_ptr<PrebuiltInstance>> built;
};
}

void prebuild(World& world, std::vector<std::string> templates) {
    Prebuilder* prebuilder = templates.empty() ? world.findPart<Prebuilder>() : &world.part<Prebuilder>();
    if (!prebuilder) return;
    if (!templates.empty()) growMemory();
    prebuilder->unfinished = nullptr;
    prebuilder->built.clear();
    std::reverse(templates.begin(), templates.end());
    prebuilder->requested = std::move(templates);
}

bool isReadyToEnter(World& world) {
    Prebuilder* prebuilder = world.findPart<Prebuilder>();
    return !world.part<Playing>().isLive || !(isPreloadingContent() || (prebuilder && !prebuilder->requested.empty()));
}

std::unique_ptr<PrebuiltInstance> takePrebuilt(World& world, const Template& source) {
    Prebuilder* prebuilder = world.findPart<Prebuilder>();
    try {
        return prebuilder ? prebuilder->take(source) : nullptr;
    } catch (const std::exception&) {
        return nullptr;
    }
}

}
