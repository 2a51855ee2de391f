#pragma once

#include "engine/animation/clip.h"
#include "engine/graphics/material.h"
#include "engine/graphics/mesh.h"
#include "engine/models/gltf.h"
#include "engine/scene/template.h"

namespace engine {

struct SkinMap;

// A glTF 2.0 file, converted to the engine's axes. Its parts have addresses that use the names in the file:
//
//     "models/clinic.glb"         as a Template the whole file; as a Mesh or a Clip the first one
//     "models/clinic.glb#Couch"   as a Template the node with its children; as any other type the part of that name
//     "models/clinic.glb#:3"      the fourth part of its type, for parts without a name
//     "models/clinic.glb#:3:1"    as a Mesh the fourth one, with the bind poses of the second skin
//
// A node "x_collider" becomes a collider instead of a visible mesh. "x", "x_LOD1", "x_LOD2" are the levels of detail of
// one object.
class Model : public Asset {
public:
    Model(const Bytes& file, std::string name) : file(file, std::move(name)) {}

    Keep<Template> tree(const std::string& part) const;
    Keep<Mesh> mesh(const std::string& part) const;
    Keep<Material> material(const std::string& part) const;
    Keep<Texture> texture(const std::string& part) const;
    Keep<Clip> clip(const std::string& part) const;
    void makeParts(); // creates all parts in advance, for the next requests

private:
    size_t find(const char* kind, const std::string& part) const;
    struct Tree;
    Gltf file;
    struct Made { // by index in the file; each part is handed out once, except trees, which are never modified
        std::vector<Keep<Mesh>> meshes;
        // Search indices of the meshes with bones, so that their first `nearestSkinPoint` is fast; null for the others.
        std::vector<std::shared_ptr<SkinMap>> skins;
        std::vector<Keep<Texture>> textures;
        std::vector<Keep<Clip>> clips;
        std::map<size_t, Keep<Template>> trees; // of the root nodes
        Keep<Template> whole;
    };
    mutable Made made;
};

}
