/*
 * Gathers stateless helpers for scene objects: fetching components, moving between points in space
 * and ground coordinates, and changing one coordinate of a transform. Each helper is static and
 * works on the object or point it is given, so the calls need no set-up.
 */
#pragma once

#include "engine/scene/world.h"

// Changes single coordinates of an object's transform, and converts between points in space and their ground
// coordinates: Vector2(x, z) for Vector3(x, y, z).
struct SceneObjectExtension {
    using SceneObject = engine::SceneObject;
    using Vector2 = engine::Vector2;
    using Vector3 = engine::Vector3;

    template <class T> static T& GetOrAddComponent(SceneObject& object) { return object.getOrAdd<T>(); }
    static engine::Component& GetOrAddComponent(SceneObject& object, const engine::Class& type);
    // Asks the root for the scene name, so the objects of one tree share one answer.
    static bool InScene(SceneObject& object) { return !object.root().sceneName.empty(); }
    static void SetLayerRecursively(SceneObject& object, int layer) { object.setLayerOfTree(layer); }

    // The height is dropped and z lands in the second component: (1, 5, 3) becomes (1, 3).
    static Vector2 ToVector2(const Vector3& p) { return {p.x, p.z}; }
    // The second component returns to z: (1, 3) gives (1, 0, 3). A caller that needs the height
    // lost in ToVector2 has to pass it as `y`.
    static Vector3 ToVector3(const Vector2& p, float y = 0) { return {p.x, y, p.y}; }
    static void LookAt2D(SceneObject& transform, const Vector3& point); // only turns around the vertical axis

    static void SetPositionX(SceneObject& transform, float value);
    static void SetPositionY(SceneObject& transform, float value);
    static void SetPositionZ(SceneObject& transform, float value);
    static void AddPositionX(SceneObject& transform, float delta);
    static void AddPositionY(SceneObject& transform, float delta);
    static void AddPositionZ(SceneObject& transform, float delta);
    static void SetLocalPositionX(SceneObject& transform, float value);
    static void SetLocalPositionY(SceneObject& transform, float value);
    static void SetLocalPositionZ(SceneObject& transform, float value);
    static void AddLocalPositionX(SceneObject& transform, float delta);
    static void AddLocalPositionY(SceneObject& transform, float delta);
    static void AddLocalPositionZ(SceneObject& transform, float delta);
    static void SetLocalScaleX(SceneObject& transform, float value);
    static void SetLocalScaleY(SceneObject& transform, float value);
    static void SetLocalScaleZ(SceneObject& transform, float value);
    static void AddLocalScaleX(SceneObject& transform, float delta);
    static void AddLocalScaleY(SceneObject& transform, float delta);
    static void AddLocalScaleZ(SceneObject& transform, float delta);
};
