#pragma once

#include "engine/animation/clip.h"
#include "engine/scene/object.h"

#include <deque>
#include <unordered_map>

namespace engine {

// Blends clips for the objects below a root. `add` adds a clip with a weight, `finishLayer` blends the sum over the
// previous layers, and `write` applies the result.
class AnimatedTree {
public:
    explicit AnimatedTree(SceneObject& root) : root(root) {}

    void add(const Clip& clip, float time, float weight);
    // On layer 0, parts that no clip moves return to their initial values. Other layers leave them as they are.
    void finishLayer(int layer = 0, float weight = 1, const std::vector<std::string>& mask = {});
    void write();

private:
    struct Part {
        Channel::Kind kind;
        Ref<SceneObject> object;
        Ref<Object> component; // for fields and blend shapes
        const engine::Field* field = nullptr;
        int shape = -1;
        Vector4 initial{0}, sum{0}, pose{0};
        float weight = 0;
    };
    struct Bound {
        Ref<Clip> clip;         // null once destroyed; another clip may then have the same address
        std::vector<int> parts; // for each channel; -1 if its target doesn't exist
    };

    const Bound& bind(const Clip& clip);
    int partFor(const Channel& channel);
    SceneObject* find(const std::string& path) const;
    Vector4 read(const Part& part) const;
    void write(Part& part, std::vector<Component*>& changed);
    const std::vector<char>& allowed(int layer, const std::vector<std::string>& mask);

    Ref<SceneObject> root;
    std::deque<Part> parts; // keeps its addresses when an animated field plays another clip, which may add some
    std::unordered_map<std::string, int> byName;
    std::unordered_map<const Clip*, Bound> bound;
    std::vector<std::vector<char>> masks; // for each layer, whether it may move each of `parts`
};

// Calls an operation on each component of the receiver that has it. `value` is the argument, unless it is None. Returns
// false if no component has the operation.
bool callOperation(SceneObject& receiver, const std::string& name, const Value& value);
// Calls the clip's events from `before` up to `after`, in seconds, which may span several loops.
void callEvents(const Clip& clip, double before, double after, SceneObject& receiver);

}
