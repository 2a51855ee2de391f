#include "game/scripts/scene_object_extension.h"

using namespace engine;

Component& SceneObjectExtension::GetOrAddComponent(SceneObject& object, const Class& type) {
    Component* present = object.get(type);
    return present ? *present : object.add(type);
}

void SceneObjectExtension::LookAt2D(SceneObject& transform, const Vector3& point) {
    Vector3 direction = point - transform.position();
    direction.y = 0;
    if (direction != Vector3(0)) transform.setRotation(lookRotation(direction));
}

static Vector3 with(Vector3 v, int axis, float value) { return v[axis] = value, v; }
static Vector3 plus(Vector3 v, int axis, float delta) { return v[axis] += delta, v; }

#define DEFINE_COORDINATE_FUNCTIONS(Place, get, set)                                                          \
    void SceneObjectExtension::Set##Place##X(SceneObject& o, float value) { o.set(with(o.get(), 0, value)); } \
    void SceneObjectExtension::Set##Place##Y(SceneObject& o, float value) { o.set(with(o.get(), 1, value)); } \
    void SceneObjectExtension::Set##Place##Z(SceneObject& o, float value) { o.set(with(o.get(), 2, value)); } \
    void SceneObjectExtension::Add##Place##X(SceneObject& o, float delta) { o.set(plus(o.get(), 0, delta)); } \
    void SceneObjectExtension::Add##Place##Y(SceneObject& o, float delta) { o.set(plus(o.get(), 1, delta)); } \
    void SceneObjectExtension::Add##Place##Z(SceneObject& o, float delta) { o.set(plus(o.get(), 2, delta)); }

DEFINE_COORDINATE_FUNCTIONS(Position, position, setPosition)
DEFINE_COORDINATE_FUNCTIONS(LocalPosition, localPosition, setLocalPosition)
DEFINE_COORDINATE_FUNCTIONS(LocalScale, localScale, setLocalScale)

static Component& getOrAdd(SceneObject& object, const Class& type) {
    return SceneObjectExtension::GetOrAddComponent(object, type);
}

DESCRIBE(SceneObjectExtension, engine::Record) {
    method<&getOrAdd>("GetOrAddComponent");
    METHODS(InScene, SetLayerRecursively, ToVector2);
    method<&Self::ToVector3>("ToVector3").defaults(0.0f);
    METHODS(LookAt2D);
#define DESCRIBE_COORDINATE_FUNCTIONS(Place)        \
    method<&Self::Set##Place##X>("Set" #Place "X"); \
    method<&Self::Set##Place##Y>("Set" #Place "Y"); \
    method<&Self::Set##Place##Z>("Set" #Place "Z"); \
    method<&Self::Add##Place##X>("Add" #Place "X"); \
    method<&Self::Add##Place##Y>("Add" #Place "Y"); \
    method<&Self::Add##Place##Z>("Add" #Place "Z")
    DESCRIBE_COORDINATE_FUNCTIONS(Position);
    DESCRIBE_COORDINATE_FUNCTIONS(LocalPosition);
    DESCRIBE_COORDINATE_FUNCTIONS(LocalScale);
}
