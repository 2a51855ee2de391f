#pragma once

#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

#include <limits>

namespace engine {

// How free one place of a cloth is.
struct ClothSkinningCoefficient {
    float maxDistance = 0; // metres that it may leave its place on the skin
    float collisionSphereDistance = std::numeric_limits<float>::max(); // metres that it may sink inwards
};

// Lets a SkinnedMeshRenderer's mesh swing and hang, and keeps it outside of what it would fall through.
class Cloth : public Component {
public:
    // One for each distinct place of the mesh, in the order in which its vertices first name them.
    std::vector<ClothSkinningCoefficient> coefficients;
    // Without coefficients the mesh says it: the x of each vertex's second uv, times this many metres.
    float reach = 0;
    std::vector<Ref<Collider>> colliders; // spheres and capsules; others don't count
    float damping = 2;                    // of its speed, lost in a second
    float gravity = 9.81f;                // metres a second squared

    const std::vector<ClothSkinningCoefficient>& measured(); // the coefficients, read from the mesh if need be
    void onAfterFrame() override;
    void onDisable() override;

private:
    struct Place {
        Vector3 now{0}, before{0}, skin{0}, inwards{0};
        float free = 0, deep = 0;
    };
    struct Thread { // between two places that a triangle joins
        uint32_t a, b;
        float length;
    };
    struct Ball { // or, with two ends, a capsule
        Vector3 a, b;
        float radius;
    };
    void weave(const Mesh& mesh);
    void swing(float seconds);
    void layBack(Mesh* shown);
    std::vector<Ball> balls() const;

    Ref<SkinnedMeshRenderer> renderer;
    Ref<Mesh> woven; // what the places were made of
    std::vector<uint32_t> placeOf; // each vertex
    std::vector<Place> places;
    std::vector<Thread> threads;
    std::vector<Vector3> leaves; // metres from the skin, each vertex
    uint32_t shownVersion = 0;   // of the shown vertices, while they have those in them
    bool isFresh = true;
};

// Each vertex's number among the distinct places, counted by first appearance.
std::vector<uint32_t> distinctPlaces(const std::vector<Vector3>& vertices, size_t& count);

}
