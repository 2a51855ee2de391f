/*
 * Forwards physics queries and settings from scripts to the object that physics() returns. The
 * DESCRIBE block registers the functions of the struct under their script names, and its default
 * values let a script leave out trailing arguments. Queries with several results hand the physics
 * a vector of fixed size and then cut it to the number found.
 */
#include "engine/physics/physics.h"
#include "engine/physics/teleport.h"

#include <algorithm>

// Physics queries for scripts, as in engine.Space.Ray(origin, direction).
namespace engine {

struct Space {
    static Hit Ray(const Vector3& origin, const Vector3& direction, float length, uint32_t layers, Triggers triggers) {
        return physics().ray(origin, direction, length, layers, triggers);
    }
    static std::vector<Hit> RayAll(const Vector3& origin, const Vector3& direction, float length, uint32_t layers,
                                   Triggers triggers) {
        // The 64 elements are room for the results. The resize below cuts the vector to the
        // returned count, so that no blank hits reach the script.
        std::vector<Hit> hits(64);
        hits.resize(physics().rayAll(origin, direction, hits, length, layers, triggers));
        // Nearest first. Hits at equal distances come in no particular order, because std::sort is
        // not stable.
        std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) { return a.distance < b.distance; });
        return hits;
    }
    static Hit SphereCast(const Vector3& origin, float radius, const Vector3& direction, float length, uint32_t layers,
                          Triggers triggers) {
        return physics().sphereCast(origin, radius, direction, length, layers, triggers);
    }
    static std::vector<Ref<Collider>> OverlapSphere(const Vector3& center, float radius, uint32_t layers,
                                                    Triggers triggers) {
        // Room for 256 colliders, cut to the returned count. Unlike the hits of RayAll, they are
        // not sorted.
        std::vector<Ref<Collider>> found(256);
        found.resize(physics().overlapSphere(center, radius, found, layers, triggers));
        return found;
    }
    // `a` and `b` are the centres of the two end spheres.
    static std::vector<Ref<Collider>> OverlapCapsule(const Vector3& a, const Vector3& b, float radius, uint32_t layers,
                                                     Triggers triggers) {
        std::vector<Ref<Collider>> found(256);
        found.resize(physics().overlapCapsule(a, b, radius, found, layers, triggers));
        return found;
    }
    static void IgnoreLayers(int a, int b, bool ignore) { physics().ignoreLayers(a, b, ignore); }
    static void Jumped(SceneObject& object) { markTeleported(object); }
    static Vector3 gravity() { return physics().gravity; }
    static void setGravity(const Vector3& gravity) {
        // Checked before the assignment, so that the old gravity stays in force when this throws.
        if (!isFinite(gravity)) throw Error("gravity must be finite");
        physics().gravity = gravity;
    }
};

}

using namespace engine;
DESCRIBE(engine::Space, engine::Record) {
    // The defaults fill the last parameters: Ray(origin, direction) has unlimited length, the
    // default layers and default trigger handling.
    method<&Self::Ray>("Ray").defaults(unlimited, defaultLayers, Triggers::Default);
    method<&Self::RayAll>("RayAll").defaults(unlimited, defaultLayers, Triggers::Default);
    method<&Self::SphereCast>("SphereCast").defaults(unlimited, defaultLayers, Triggers::Default);
    // Overlap queries have no length, so their defaults start at the layers, and they search all
    // layers where the rays use the default ones.
    method<&Self::OverlapSphere>("OverlapSphere").defaults(allLayers, Triggers::Default);
    method<&Self::OverlapCapsule>("OverlapCapsule").defaults(allLayers, Triggers::Default);
    // IgnoreLayers(a, b) alone turns ignoring on; a script passes false to undo it.
    method<&Self::IgnoreLayers>("IgnoreLayers").defaults(true);
    METHODS(Jumped);
    property<&Self::gravity, &Self::setGravity>("gravity");
}
