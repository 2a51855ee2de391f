#include "engine/input/typing.h"

namespace engine {

namespace {
struct ReleasingKeys : Object { // receives the keys until all are released
    explicit ReleasingKeys(World& world) {
        world.at(Stage::Input, [this, &input = world.part<Input>()] {
            if (input.typist == this && !input.keys.any()) input.typist = nullptr;
        });
    }
};
}

void captureKeys(World& world, Object& typist) { world.part<Input>().typist = typist; }
void releaseKeys(World& world, const Object& typist) {
    Input& input = world.part<Input>();
    if (input.typist == &typist) input.typist = input.keys.any() ? &world.part<ReleasingKeys>() : nullptr;
}

}
