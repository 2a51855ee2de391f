#pragma once

#include "engine/physics/contact.h"
#include "engine/scene/world.h"

#include <limits>
#include <span>

namespace engine {

enum class Triggers { Default, Ignore, Include }; // Default: follows `Physics::queriesHitTriggers`

inline constexpr uint32_t allLayers = ~0u, defaultLayers = ~(1u << 2); // all except "Ignore Raycast"
inline constexpr float unlimited = std::numeric_limits<float>::infinity();

struct Hit {
    Ref<Collider> collider;
    Vector3 point{0}, normal{0};
    float distance = 0;
    explicit operator bool() const { return bool(collider); }
    SceneObject* object() const { return collider ? &collider->object() : nullptr; }
    Body* body() const { return collider ? collider->body() : nullptr; }
};

struct RayQuery {
    Vector3 origin{0}, direction{0, 0, 1};
    float length = unlimited;
};

// The simulation of one world: `world.part<Physics>()`, or `physics()` for the current one. Rays and casts only hit
// front faces, and ignore colliders that contain their start. Queries don't allocate memory.
class Physics {
public:
    explicit Physics(World& world);
    ~Physics();
    Physics(const Physics&) = delete;

    Vector3 gravity{0, -9.81f, 0};
    bool queriesHitTriggers = true;

    void ignoreLayers(int a, int b, bool ignore = true);

    // --- the nearest hit; without a collider if there is none
    Hit ray(const Vector3& origin, const Vector3& direction, float length = unlimited, uint32_t layers = defaultLayers,
            Triggers triggers = Triggers::Default);
    Hit line(const Vector3& from, const Vector3& to, uint32_t layers = defaultLayers,
             Triggers triggers = Triggers::Default);
    Hit sphereCast(const Vector3& origin, float radius, const Vector3& direction, float length = unlimited,
                   uint32_t layers = defaultLayers, Triggers triggers = Triggers::Default);
    // `a` and `b` are the centres of the two end spheres.
    Hit capsuleCast(const Vector3& a, const Vector3& b, float radius, const Vector3& direction,
                    float length = unlimited, uint32_t layers = defaultLayers, Triggers triggers = Triggers::Default);
    // The nearest hit of each ray.
    void rays(std::span<const RayQuery> queries, std::span<Hit> hits, uint32_t layers = defaultLayers,
              Triggers triggers = Triggers::Default);

    // --- all hits, written to the caller's buffer; returns their number
    size_t rayAll(const Vector3& origin, const Vector3& direction, std::span<Hit> hits, float length = unlimited,
                  uint32_t layers = defaultLayers, Triggers triggers = Triggers::Default); // unsorted
    size_t overlapSphere(const Vector3& center, float radius, std::span<Ref<Collider>> found,
                         uint32_t layers = allLayers, Triggers triggers = Triggers::Default);
    size_t overlapBox(const Vector3& center, const Vector3& halfSize, const Quaternion& rotation,
                      std::span<Ref<Collider>> found, uint32_t layers = allLayers,
                      Triggers triggers = Triggers::Default);
    size_t overlapCapsule(const Vector3& a, const Vector3& b, float radius, std::span<Ref<Collider>> found,
                          uint32_t layers = allLayers, Triggers triggers = Triggers::Default);
    bool checkSphere(const Vector3& center, float radius, uint32_t layers = allLayers,
                     Triggers triggers = Triggers::Default);

    // Passes written transforms on to the bodies. Queries do this themselves.
    void takeTransforms();
    size_t bodyCount() const, awakeCount() const;

    struct Inside; // internals, for the sources of this folder
    Inside& inside() { return *state; }

private:
    World& world;
    std::array<uint32_t, 32> layerTable;
    std::unique_ptr<Inside> state;
};

inline Physics& physics() { return World::current().part<Physics>(); }

}
