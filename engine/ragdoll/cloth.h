#pragma once

#include "engine/graphics/drape.h"
#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

#include <limits>

namespace engine {

// How free one place of a cloth is.
struct ClothSkinningCoefficient {
    float maxDistance = 0;                                             // metres that it may leave its place on the skin
    float collisionSphereDistance = std::numeric_limits<float>::max(); // metres that it may sink inwards
};

// Lets a SkinnedMeshRenderer's mesh swing and hang, and keeps it outside of what it would fall through.
class Cloth : public Component, public Drape {
public:
    // One for each distinct place of the mesh, in the order in which its vertices first name them.
    std::vector<ClothSkinningCoefficient> coefficients;
    // Without coefficients the mesh says it: the x of each vertex's second uv, times this many metres.
    float reach = 0;
    std::vector<Ref<Collider>> colliders; // spheres and capsules; others don't count
    float damping = 2;                    // of its speed, lost in a second
    float gravity = 9.81f;                // metres a second squared

    const std::vector<ClothSkinningCoefficient>& measured(); // the coefficients, read from the mesh if need be
    void hang(Mesh& shown) override;
    void onEnable() override;
    void onDisable() override;

private:
    struct Particle {
        Vector3 position{0}, previous{0}, skin{0}, inwards{0};
        float maxDistance = 0, maxDepth = 0;
    };
    struct Edge { // between two places that a triangle joins
        uint32_t a, b;
        float length, weightA; // metres; of what brings them together again
    };
    struct Capsule { // or, with two ends, a capsule
        Vector3 a, direction,
            axis; // from one end to the other; times a place's way from there it tells its share of that
        float radius;
    };
    void build(const Mesh& mesh);
    float readSkin(const Mesh& shown); // the square of the longest way since the last time
    void settle();
    void carryAlong(const Quaternion& turned);
    void simulate(float seconds);
    void restoreSkin();
    std::vector<Capsule> reachableColliders() const;

    Ref<SkinnedMeshRenderer> renderer;
    Ref<Mesh> sourceMesh;                                // what the places were made of
    size_t vertexCount = 0;                              // of that
    std::vector<std::pair<uint32_t, uint32_t>> vertices; // those that swing or hold what does, and each one's place
    std::vector<Particle> particles;
    size_t movingCount = 0; // the first of them swing
    std::vector<Edge> edges;
    std::vector<Vector3> offsets; // metres from the skin, of each of the vertices
    Ref<Mesh> drapedMesh;         // the shown mesh that has those in it,
    uint32_t drapedVersion = 0;   // while its vertices are these
    uint64_t drapedFrame = 0;     // the frame
    double drapedTime = 0;        // game time
    Quaternion drapedRotation{1, 0, 0, 0};
    bool isFresh = true;
};

// Each vertex's number among the distinct places, counted by first appearance.
std::vector<uint32_t> distinctPlaces(const std::vector<Vector3>& vertices, size_t& count);

}
