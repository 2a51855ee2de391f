#pragma once

#include "engine/reflect/json_name.h"
#include "engine/scene/world.h"

namespace engine {

// A tree of objects that can be made again and again, from JSON or from an object that lives:
//
//     {"name": "Tray", "position": [0, 0.9, 0], "components": [{"type": "Hestan.SnapZone", "radius": 0.1}],
//      "children": [{"template": "props/oximeter", "name": "Oximeter"}]}
//
// References inside the tree point into the copy. Creation callbacks run when all fields are set, parents first.
class Template : public Asset {
public:
    static Keep<Template> parse(std::string_view json, std::string name);
    static Keep<Template> of(SceneObject& original);
    static Keep<Template> of(Json json, std::string name);

    // Named template + "(Clone)". With a pose it stands there in the world; else its own placement is local.
    SceneObject& instantiate(World& world, SceneObject* parent = nullptr, const Pose* pose = nullptr);
    template <class T> T& instantiate(World& world, SceneObject* parent = nullptr, const Pose* pose = nullptr) {
        T* found = instantiate(world, parent, pose).template inChildren<T>(true);
        if (!found) throw Error("{0} has no {1}", name, classOf<T>().name);
        return *found;
    }
    bool isScene() const { return hasRoots; } // else it is one tree
    // The roots of a scene keep their names. In place of others it ends all objects that do not survive scenes, once it
    // is sure that this one can be made.
    std::vector<Ref<SceneObject>> load(World& world, const std::string& sceneName, bool inPlaceOfOthers = false);

private:
    friend class TemplateReader;
    const Json& tree() const; // null when it was made from an object
    std::shared_ptr<const Json> json;
    Ref<SceneObject> original;
    bool hasRoots = false;
    std::map<std::string, Keep<Asset>> uses; // what its instances are made of stays loaded
};

// A call that content wired to an event: `call` of a component (or of the object itself) with a fixed value or with
// what the event gives.
class WiredCall : public Function {
public:
    Ref<Object> target;
    std::string operation;
    Value constant;
    bool hasConstant = false;
    size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) override;
};

}
