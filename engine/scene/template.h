#pragma once

#include "engine/reflect/json_name.h"
#include "engine/scene/world.h"

namespace engine {

// A tree of objects that can be instantiated any number of times, from JSON or from an existing object:
//
//     {"name": "Tray", "position": [0, 0.9, 0], "components": [{"type": "Hestan.SnapZone", "radius": 0.1}],
//      "children": [{"template": "props/oximeter", "name": "Oximeter"}]}
//
// References between a template's objects become references within the new instance. Creation callbacks run after all
// fields are set, parents first.
class Template : public Asset {
public:
    static Keep<Template> parse(std::string_view json, std::string name);
    static Keep<Template> of(SceneObject& original);
    static Keep<Template> of(Json json, std::string name);

    // Creates an instance whose name ends in "(Clone)". `pose` is its pose in the world; without it, the template's own
    // transform applies, relative to the parent.
    SceneObject& instantiate(World& world, SceneObject* parent = nullptr, const Pose* pose = nullptr);
    template <class T> T& instantiate(World& world, SceneObject* parent = nullptr, const Pose* pose = nullptr) {
        T* found = instantiate(world, parent, pose).template inChildren<T>(true);
        if (!found) throw Error("{0} has no {1}", name, classOf<T>().name);
        return *found;
    }
    bool isScene() const { return hasRoots; } // scenes have a list of roots; other templates are a single tree
    // Creates the roots of a scene, which keep their names. `inPlaceOfOthers` destroys all other objects, except those
    // with `survivesScenes`, once the new scene has been built without an error.
    std::vector<Ref<SceneObject>> load(World& world, const std::string& sceneName, bool inPlaceOfOthers = false);

private:
    friend class TemplateReader;
    const Json& tree() const; // null if made from an object
    std::shared_ptr<const Json> json;
    Ref<SceneObject> original;
    bool hasRoots = false;
    std::map<std::string, Keep<Asset>> uses; // keeps the assets of its instances loaded
};

// An event listener that content defines. It calls an operation of a component or object, or sets a field, with a fixed
// value or with the event's arguments.
class WiredCall : public Function {
public:
    Ref<Object> target;
    std::string operation;
    Value constant;
    bool hasConstant = false;
    size_t invoke(const Value* arguments, size_t count, Value* results, size_t wanted) override;
};

}
