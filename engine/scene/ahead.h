#pragma once

#include "engine/scene/template.h"
#include "engine/scene/unborn.h"

namespace engine {

// Makes an instance of each of these ahead of its time, some of its things a frame, once their content has been read
// ahead. The next `Template::instantiate` without a parent takes it, and nobody notices but by the time that takes.
// What was wanted before and nobody took is given back.
void buildAhead(World& world, std::vector<std::string> templates);

// Whoever covers the view before the player goes to another scene waits until this is true: a person rather stays in
// the dark for some frames more than in a picture that stands still. A recording has to play the same on every machine,
// so it does not wait.
bool isReadyToEnter(World& world);
struct Playing { // world.part<Playing>()
    bool isLive = false;
};

// For `Template`: an instance on its way.
class Ahead {
public:
    Ahead(World& world, Keep<Template> source);
    ~Ahead();
    bool goOn(int things); // whether it is whole now; below 0: until then

    const Keep<Template> source;
    Unborn unborn;
    SceneObject* made = nullptr;

private:
    struct Work;
    std::unique_ptr<Work> work;
};
std::unique_ptr<Ahead> takeBuilt(World& world, const Template& source); // none: it was not wanted, or cannot be built

}
