#pragma once

#include <unordered_map>

namespace engine {

class Mesh;
class SceneObject;

// Changes a skin after its bones have deformed it, as cloth does. Called when the skin is drawn, so that invisible
// skins cost nothing.
struct Drape {
    virtual ~Drape() = default;
    virtual void deform(Mesh& shown) = 0;
};
// The drapes of a world, by the object with the skin that they change.
struct Drapes {
    std::unordered_map<const SceneObject*, Drape*> list;
};

}
