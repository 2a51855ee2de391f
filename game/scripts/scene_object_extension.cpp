#include "game/scripts/scene_object_extension.h"

using namespace engine;

Component& SceneObjectExtension::GetOrAddComponent(SceneObject& object, const Class& type) {
    Component* present = object.get(type);
    return present ? *present : object.add(type);
}

void SceneObjectExtension::LookAt2D(SceneObject& transform, const Vector3& point) {
    Vector3 way = point - transform.position();
    way.y = 0;
    if (way != Vector3(0)) transform.setRotation(lookRotation(way));
}

static Vector3 with(Vector3 v, int axis, float value) { return v[axis] = value, v; }
static Vector3 plus(Vector3 v, int axis, float delta) { return v[axis] += delta, v; }

#define PARTS_OF(Place, get, set)                                                                             \
    void SceneObjectExtension::Set##Place##X(SceneObject& o, float value) { o.set(with(o.get(), 0, value)); } \
    void SceneObjectExtension::Set##Place##Y(SceneObject& o, float value) { o.set(with(o.get(), 1, value)); } \
    void SceneObjectExtension::Set##Place##Z(SceneObject& o, float value) { o.set(with(o.get(), 2, value)); } \
    void SceneObjectExtension::Add##Place##X(SceneObject& o, float delta) { o.set(plus(o.get(), 0, delta)); } \
    void SceneObjectExtension::Add##Place##Y(SceneObject& o, float delta) { o.set(plus(o.get(), 1, delta)); } \
    void SceneObjectExtension::Add##Place##Z(SceneObject& o, float delta) { o.set(plus(o.get(), 2, delta)); }

PARTS_OF(Position, position, setPosition)
PARTS_OF(LocalPosition, localPosition, setLocalPosition)
PARTS_OF(LocalScale, localScale, setLocalScale)

static Component& getOrAdd(SceneObject& object, const Class& type) {
    return SceneObjectExtension::GetOrAddComponent(object, type);
}

DESCRIBE(SceneObjectExtension, engine::Record) {
    method<&getOrAdd>("GetOrAddComponent");
    METHODS(InScene, SetLayerRecursively, ToVector2);
    method<&Self::ToVector3>("ToVector3").defaults(0.0f);
    METHODS(LookAt2D);
#define DESCRIBE_PARTS(Place)                       \
    method<&Self::Set##Place##X>("Set" #Place "X"); \
    method<&Self::Set##Place##Y>("Set" #Place "Y"); \
    method<&Self::Set##Place##Z>("Set" #Place "Z"); \
    method<&Self::Add##Place##X>("Add" #Place "X"); \
    method<&Self::Add##Place##Y>("Add" #Place "Y"); \
    method<&Self::Add##Place##Z>("Add" #Place "Z")
    DESCRIBE_PARTS(Position);
    DESCRIBE_PARTS(LocalPosition);
    DESCRIBE_PARTS(LocalScale);
}
