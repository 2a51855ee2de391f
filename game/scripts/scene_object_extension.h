#pragma once

#include "engine/scene/object.h"

// What scene code often does to an object. Points of the plane (a, b) stand for (a, any height, b).
struct SceneObjectExtension {
    using SceneObject = engine::SceneObject;
    using Vector2 = engine::Vector2;
    using Vector3 = engine::Vector3;

    template <class T> static T& GetOrAddComponent(SceneObject& object) { return object.getOrAdd<T>(); }
    static engine::Component* GetOrAddComponent(SceneObject& object, const engine::Class& type);
    static bool InScene(SceneObject& object) { return !object.root().sceneName.empty(); }
    static void SetLayerRecursively(SceneObject& object, int layer) { object.setLayerOfTree(layer); }

    static Vector2 ToVector2(const Vector3& point) { return {point.x, point.z}; }
    static Vector3 ToVector3(const Vector2& point, float y) { return {point.x, y, point.y}; }

    static void SetPositionX(SceneObject& object, float value);
    static void SetPositionY(SceneObject& object, float value);
    static void SetPositionZ(SceneObject& object, float value);
    static void AddPositionX(SceneObject& object, float delta);
    static void AddPositionY(SceneObject& object, float delta);
    static void AddPositionZ(SceneObject& object, float delta);
    static void SetLocalPositionX(SceneObject& object, float value);
    static void SetLocalPositionY(SceneObject& object, float value);
    static void SetLocalPositionZ(SceneObject& object, float value);
    static void AddLocalPositionX(SceneObject& object, float delta);
    static void AddLocalPositionY(SceneObject& object, float delta);
    static void AddLocalPositionZ(SceneObject& object, float delta);
    static void SetLocalScaleX(SceneObject& object, float value);
    static void SetLocalScaleY(SceneObject& object, float value);
    static void SetLocalScaleZ(SceneObject& object, float value);
    static void AddLocalScaleX(SceneObject& object, float delta);
    static void AddLocalScaleY(SceneObject& object, float delta);
    static void AddLocalScaleZ(SceneObject& object, float delta);
    static void LookAt2D(SceneObject& object, const Vector3& point); // turns about the vertical
};
