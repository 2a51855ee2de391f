#pragma once

#include "engine/animation/clip.h"
#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"
#include "engine/models/gltf.h"
#include "engine/scene/template.h"

namespace engine {

struct SkinMap;

// A glTF 2.0 file in the engine's axes. Its parts have addresses, by their names in the file:
//
//     "models/clinic.glb"          as a Template all of it, as a Clip or a Mesh the first one
//     "models/clinic.glb#Couch"    as a Template the node with all below it; as a Mesh, Material, Texture or Clip that
//     one "models/clinic.glb#:3"       the fourth of its kind, for what has no name of its own "models/clinic.glb#:3:1"
//     as a Mesh the fourth one as it hangs on the second skin
//
// A node "x_collider" is no picture but a collider; "x", "x_LOD1", "x_LOD2" are levels of detail of one thing.
class Model : public Asset {
public:
    Model(const Bytes& file, std::string name) : file(file, std::move(name)) {}

    Keep<Template> tree(const std::string& part) const;
    Keep<Mesh> mesh(const std::string& part) const;
    Keep<Material> material(const std::string& part) const;
    Keep<Texture> texture(const std::string& part) const;
    Keep<Clip> clip(const std::string& part) const;
    void makeParts(); // at once, for whoever asks next for one of them

private:
    size_t find(const char* kind, const std::string& part) const;
    struct Tree;
    Gltf file;
    struct Made { // by their numbers in the file; each is given away once, but for trees, which nobody changes
        std::vector<Keep<Mesh>> meshes;
        std::vector<std::shared_ptr<SkinMap>> skins; // of meshes with bones: the first touch wants them
        std::vector<Keep<Texture>> textures;
        std::vector<Keep<Clip>> clips;
        std::map<size_t, Keep<Template>> trees; // of the uppermost nodes
        Keep<Template> whole;
    };
    mutable Made made;
};

}
