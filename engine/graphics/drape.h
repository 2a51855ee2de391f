#pragma once

#include <unordered_map>

namespace engine {

class Mesh;
class SceneObject;

// Moves a skin on from where its bones have it, as cloth does. It is asked when the skin is drawn, so who is not seen
// costs nothing.
struct Drape {
    virtual ~Drape() = default;
    virtual void hang(Mesh& shown) = 0;
};
// Those of a world, by the object whose skin they move.
struct Drapes {
    std::unordered_map<const SceneObject*, Drape*> list;
};

}
