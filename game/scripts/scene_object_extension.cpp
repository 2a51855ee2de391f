#include "game/scripts/scene_object_extension.h"

using namespace engine;

Component* SceneObjectExtension::GetOrAddComponent(SceneObject& object, const Class& type) {
    Component* found = object.get(type);
    return found ? found : &object.add(type);
}

template <int axis, auto get, auto set> static void put(SceneObject& object, float value, bool adds) {
    Vector3 whole = (object.*get)();
    whole[axis] = adds ? whole[axis] + value : value;
    (object.*set)(whole);
}
#define AXIS(Letter, axis)                                                                                                   \
    void SceneObjectExtension::SetPosition##Letter(SceneObject& o, float v) { put<axis, &SceneObject::position, &SceneObject::setPosition>(o, v, false); } \
    void SceneObjectExtension::AddPosition##Letter(SceneObject& o, float v) { put<axis, &SceneObject::position, &SceneObject::setPosition>(o, v, true); } \
    void SceneObjectExtension::SetLocalPosition##Letter(SceneObject& o, float v) { put<axis, &SceneObject::localPosition, &SceneObject::setLocalPosition>(o, v, false); } \
    void SceneObjectExtension::AddLocalPosition##Letter(SceneObject& o, float v) { put<axis, &SceneObject::localPosition, &SceneObject::setLocalPosition>(o, v, true); } \
    void SceneObjectExtension::SetLocalScale##Letter(SceneObject& o, float v) { put<axis, &SceneObject::localScale, &SceneObject::setLocalScale>(o, v, false); } \
    void SceneObjectExtension::AddLocalScale##Letter(SceneObject& o, float v) { put<axis, &SceneObject::localScale, &SceneObject::setLocalScale>(o, v, true); }
AXIS(X, 0)
AXIS(Y, 1)
AXIS(Z, 2)
#undef AXIS

void SceneObjectExtension::LookAt2D(SceneObject& object, const Vector3& point) {
    Vector3 way = point - object.position();
    way.y = 0;
    if (way != Vector3(0)) object.setRotation(lookRotation(normalized(way)));
}

DESCRIBE(SceneObjectExtension, Record) {
    method<static_cast<Component* (*)(SceneObject&, const Class&)>(&Self::GetOrAddComponent)>("GetOrAddComponent");
    method<&Self::InScene>("InScene");
    method<&Self::SetLayerRecursively>("SetLayerRecursively");
    method<&Self::ToVector2>("ToVector2");
    method<&Self::ToVector3>("ToVector3").defaults(0.0f);
#define AXIS(Letter)                                                 \
    method<&Self::SetPosition##Letter>("SetPosition" #Letter);       \
    method<&Self::AddPosition##Letter>("AddPosition" #Letter);       \
    method<&Self::SetLocalPosition##Letter>("SetLocalPosition" #Letter); \
    method<&Self::AddLocalPosition##Letter>("AddLocalPosition" #Letter); \
    method<&Self::SetLocalScale##Letter>("SetLocalScale" #Letter);   \
    method<&Self::AddLocalScale##Letter>("AddLocalScale" #Letter);
    AXIS(X)
    AXIS(Y)
    AXIS(Z)
#undef AXIS
}
