#pragma once

#include "engine/scene/prebuilt_objects.h"
#include "engine/scene/template.h"

namespace engine {

// Builds an instance of each template in advance, a few objects per frame, once its content is preloaded. The next
// `Template::instantiate` without a parent returns that instance; the only difference is that this is faster. Unused
// instances from an earlier call are destroyed.
void prebuild(World& world, std::vector<std::string> templates);

// True once all that was requested in advance is loaded and built. Before another scene is entered, the screen stays
// dark until then, because that is less annoying than a frozen picture. Recordings don't wait, so that they play the
// same on every machine.
bool isReadyToEnter(World& world);
// Whether a person plays, not a recording. Accessed as `world.part<Playing>()`.
struct Playing {
    bool isLive = false;
};

// An instance that is being built in advance; used by `Template`.
class PrebuiltInstance {
public:
    PrebuiltInstance(World& world, Keep<Template> source);
    ~PrebuiltInstance();
    // Builds up to this many parts, or all remaining ones if negative. Returns whether the instance is complete.
    bool build(int parts);

    const Keep<Template> source;
    PrebuiltObjects prebuilt;
    SceneObject* made = nullptr;

private:
    struct Work;
    std::unique_ptr<Work> work;
};
// Returns null if the template was not requested or can't be built.
std::unique_ptr<PrebuiltInstance> takePrebuilt(World& world, const Template& source);

}
