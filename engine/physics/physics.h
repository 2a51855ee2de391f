#pragma once

#include "engine/physics/contact.h"
#include "engine/scene/world.h"

#include <limits>
#include <span>

namespace engine {

enum class Triggers { Default, Ignore, Include }; // Default: as `Physics::queriesHitTriggers` says

inline constexpr uint32_t allLayers = ~0u, defaultLayers = ~(1u << 2); // all but "Ignore Raycast"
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

// The simulation of one world: `world.part<Physics>()`, or `physics()` for the present one.
// Queries see front faces only, and not the colliders that they start in. None of them allocates.
class Physics {
public:
    explicit Physics(World& world);
    ~Physics();
    Physics(const Physics&) = delete;

    Vector3 gravity{0, -9.81f, 0};
    bool queriesHitTriggers = true;

    void ignoreLayers(int a, int b, bool ignore = true);

    // --- the nearest hit; none is one without a collider
    Hit ray(const Vector3& origin, const Vector3& direction, float length = unlimited, uint32_t layers = defaultLayers,
            Triggers triggers = Triggers::Default);
    Hit line(const Vector3& from, const Vector3& to, uint32_t layers = defaultLayers,
             Triggers triggers = Triggers::Default);
    Hit sphereCast(const Vector3& origin, float radius, const Vector3& direction, float length = unlimited,
                   uint32_t layers = defaultLayers, Triggers triggers = Triggers::Default);
    // `a` and `b` are the middles of the two caps.
    Hit capsuleCast(const Vector3& a, const Vector3& b, float radius, const Vector3& direction,
                    float length = unlimited, uint32_t layers = defaultLayers, Triggers triggers = Triggers::Default);
    // One nearest hit for each ray.
    void rays(std::span<const RayQuery> queries, std::span<Hit> hits, uint32_t layers = defaultLayers,
              Triggers triggers = Triggers::Default);

    // --- all hits, into the caller's buffer; returns how many there are in it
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

    // Written transforms reach their bodies; queries do it by themselves.
    void takeTransforms();
    size_t bodyCount() const, awakeCount() const;

    struct Inside; // the library's side
    Inside& inside() { return *state; }

private:
    World& world;
    std::array<uint32_t, 32> layerTable;
    std::unique_ptr<Inside> state;
};

inline Physics& physics() { return World::current().part<Physics>(); }

}
