#pragma once

#include "engine/scene/component.h"

#include <memory>
#include <vector>

namespace engine {

// An object in the world's tree, with a name, a transform, components and children. The world owns it.
class SceneObject final : public Object {
public:
    World& world() const { return theWorld; }

    // --- identity
    const std::string& name() const { return theName; }
    void setName(std::string name);
    const std::string& tag() const { return theTag; }
    void setTag(std::string tag); // "Untagged" by default
    int layer() const { return theLayer; }
    void setLayer(int layer); // 0 to 31
    void setLayerOfTree(int layer);
    uint32_t layerBit() const { return 1u << theLayer; }
    bool isStatic = false;
    bool isHidden = false;       // not listed by editors, nor copied with its parent; it stays visible in the game
    std::string sceneName;       // for roots: the scene that they were loaded with
    bool survivesScenes = false; // for roots: stays when another scene replaces its own

    // --- the tree
    SceneObject* parent() const { return theParent; }
    SceneObject& root();
    const std::vector<SceneObject*>& children() const { return theChildren; }
    // The first direct child with this name, or with a path such as "a/b/c".
    SceneObject* child(std::string_view nameOrPath) const;
    SceneObject* descendant(std::string_view name) const; // first object with this name below this one, depth first
    SceneObject* childAt(int index) const {
        return index >= 0 && size_t(index) < theChildren.size() ? theChildren[size_t(index)] : nullptr;
    }
    int childCount() const; // number of children, without those that are about to be destroyed
    void setParent(SceneObject* parent, bool keepWorldPose = true);
    int siblingIndex() const;
    void setSiblingIndex(int index);
    bool isBelow(const SceneObject& other) const; // true if `other` is the object itself or one of its parents
    std::string path() const;
    // Calls a function for this object and all below it, depth first, also inactive ones.
    template <class Call> void visit(const Call& call) {
        call(*this);
        for (size_t i = 0; i < theChildren.size(); ++i) theChildren[i]->visit(call);
    }

    bool isActiveSelf() const { return activeSelf; }
    bool isActive() const { return activeInTree; }
    void setActive(bool active);

    void destroy();                   // at the end of the frame
    void destroyAfter(float seconds); // of game time
    void destroyNow();
    bool isBeingDestroyed() const;
    bool isBuilding() const { return building; } // while it is loaded or copied

    // --- components
    template <class T> T& add() { return static_cast<T&>(add(classOf<T>())); }
    Component& add(const Class& type) { return add(type, nullptr); }
    // `configure` can set fields before `onCreate` runs.
    Component& add(const Class& type, const std::function<void(Component&)>& configure);
    template <class T> T* get() const { return static_cast<T*>(get(classOf<T>())); }
    Component* get(const Class& type) const;
    template <class T> T& getOrAdd() {
        T* found = get<T>();
        return found ? *found : add<T>();
    }
    // Searches this object, then all below it, depth first.
    template <class T> T* inChildren(bool inactiveToo = false) const {
        return static_cast<T*>(inChildren(classOf<T>(), inactiveToo));
    }
    Component* inChildren(const Class& type, bool inactiveToo = false) const;
    // Searches this object, then its parents.
    template <class T> T* inParents() const { return static_cast<T*>(inParents(classOf<T>())); }
    Component* inParents(const Class& type) const;
    template <class T> std::vector<T*> all() const { return cast<T>(all(classOf<T>())); }
    std::vector<Component*> all(const Class& type) const;
    template <class T> std::vector<T*> allInChildren(bool inactiveToo = false) const {
        return cast<T>(allInChildren(classOf<T>(), inactiveToo));
    }
    std::vector<Component*> allInChildren(const Class& type, bool inactiveToo = false) const;
    const std::vector<Component*>& components() const { return theComponents; }
    static void destroy(Component& component); // at the end of the frame
    static void destroyNow(Component& component);

    // --- transform; writing it moves the bodies at and below this object before the next physics query or step
    Vector3 position() const;
    Quaternion rotation() const;
    Vector3 eulerAngles() const { return engine::eulerAngles(rotation()); }
    const Vector3& localPosition() const { return localPose.position; }
    const Quaternion& localRotation() const { return localPose.rotation; }
    const Vector3& localScale() const { return scale; }
    Vector3 localEulerAngles() const { return engine::eulerAngles(localPose.rotation); }
    Vector3 worldScale() const;
    Pose pose() const { return {position(), rotation()}; }
    void setPosition(const Vector3& position);
    void setRotation(const Quaternion& rotation);
    void setEulerAngles(const Vector3& degrees) { setRotation(euler(degrees)); }
    void setPose(const Vector3& position, const Quaternion& rotation);
    void setPose(const Pose& pose) { setPose(pose.position, pose.rotation); }
    void setLocalPosition(const Vector3& position);
    void setLocalRotation(const Quaternion& rotation);
    void setLocalEulerAngles(const Vector3& degrees) { setLocalRotation(euler(degrees)); }
    void setLocalScale(const Vector3& scale);
    void setLocalPose(const Vector3& position, const Quaternion& rotation);

    // Displays this object and all below it at another pose without moving their bodies, until the next physics step or
    // until a transform is written.
    void showAt(const Vector3& position, const Quaternion& rotation);

    Vector3 forward() const { return rotation() * engine::forward; }
    Vector3 up() const { return rotation() * engine::up; }
    Vector3 right() const { return rotation() * engine::right; }
    void setForward(const Vector3& direction);
    void lookAt(const Vector3& point, const Vector3& up = {0, 1, 0});
    void turn(const Vector3& degrees, bool inWorld = false);
    void turnAround(const Vector3& point, const Vector3& axis, float degrees);
    void move(const Vector3& by, bool inWorld = false);

    const Matrix& matrix() const; // local to world
    Matrix inverseMatrix() const;
    Vector3 toWorld(const Vector3& point) const { return transformPoint(matrix(), point); }
    Vector3 toLocal(const Vector3& point) const;
    Vector3 directionToWorld(const Vector3& direction) const { return rotation() * direction; } // without scale
    Vector3 directionToLocal(const Vector3& direction) const { return inverse(rotation()) * direction; }
    Vector3 vectorToWorld(const Vector3& vector) const { return transformDirection(matrix(), vector); }
    uint32_t transformVersion() const { return version; } // changes whenever the world transform may have changed

    void notifySizeChange(); // calls `onSizeChange` of its components

    // For physics: `World::takeChangedObjects` lists watched objects whose transform or layer was written.
    void watchTransform(bool watch);

private:
    friend class World;
    friend class Component;
    friend class Template;
    friend class TemplateReader;
    friend class Copier;
    SceneObject(World& world, std::string name);
    ~SceneObject() override;

    template <class T> static std::vector<T*> cast(std::vector<Component*> found) {
        std::vector<T*> result;
        result.reserve(found.size());
        for (Component* c : found) result.push_back(static_cast<T*>(c));
        return result;
    }
    void updateActive();
    void activate(Component& component);
    void touch(bool written);
    void listAsMoved();
    bool place(const Vector3& position, const Quaternion& rotation, bool written);
    void notifyTreeChange();
    void countWatched(int change);
    void forgetChild(SceneObject& child);

    World& theWorld;
    std::string theName, theTag = "Untagged";
    int theLayer = 0;
    SceneObject* theParent = nullptr;
    std::vector<SceneObject*> theChildren;
    std::vector<Component*> theComponents;

    Pose localPose;
    Vector3 scale{1};
    mutable Matrix worldMatrix{1};
    mutable bool dirty = true;
    bool activeSelf = true, activeInTree = true, ending = false;
    bool watched = false, listedAsMoved = false, building = false;
    int watchedBelow = 0;
    uint32_t version = 0;
};

}
