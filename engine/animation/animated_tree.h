#pragma once

#include "engine/animation/clip.h"
#include "engine/scene/object.h"

#include <unordered_map>

namespace engine {

// What clips move below one object, and the pose that is being mixed for it. Clips that play together are added with
// their weights; `finishLayer` lays them over the layers before; `write` shows the result.
class AnimatedTree {
public:
    explicit AnimatedTree(SceneObject& root) : root(root) {}

    void add(const Clip& clip, float time, float weight);
    // Layer 0 brings what none of its clips moves back to how it was at first; others leave it.
    void finishLayer(int layer = 0, float weight = 1, const std::vector<std::string>& mask = {});
    void write();

private:
    struct Part {
        Channel::Kind kind;
        Ref<SceneObject> object;
        Ref<Object> component; // of a field or a blend shape
        const engine::Field* field = nullptr;
        int shape = -1;
        Vector4 first{0}, sum{0}, pose{0};
        float weight = 0;
    };
    struct Bound {
        Ref<Clip> clip;         // another one may lie in the same place later
        std::vector<int> parts; // of each channel; -1 when there is nothing that it could move
    };

    const Bound& bind(const Clip& clip);
    int partFor(const Channel& channel);
    SceneObject* find(const std::string& path) const;
    Vector4 read(const Part& part) const;
    void write(Part& part, std::vector<Component*>& changed);
    const std::vector<char>& allowed(int layer, const std::vector<std::string>& mask);

    Ref<SceneObject> root;
    std::vector<Part> parts;
    std::unordered_map<std::string, int> byName;
    std::unordered_map<const Clip*, Bound> bound;
    std::vector<std::vector<char>> masks; // by layer
};

// Calls the operation of each component there that has it, with the value if there is one. False: nobody has it.
bool callOperation(SceneObject& receiver, const std::string& name, const Value& value);
// Calls what the clip says at the moments from `before` up to `after`, in seconds that may run over several loops.
void callEvents(const Clip& clip, double before, double after, SceneObject& receiver);

}
