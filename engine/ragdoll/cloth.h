#pragma once

#include "engine/graphics/drape.h"
#include "engine/graphics/renderer.h"
#include "engine/physics/collider.h"

#include <limits>

namespace engine {

// How far one particle of a cloth may move. Vertices at the same position are one particle.
struct ClothSkinningCoefficient {
    float maxDistance = 0;                                             // metres from its position on the skinned mesh
    float collisionSphereDistance = std::numeric_limits<float>::max(); // metres inwards from the skinned mesh
};

// Lets the mesh of a SkinnedMeshRenderer swing and hang, and keeps it outside of the listed colliders.
class Cloth : public Component, public Drape {
public:
    // One entry for each particle, in the order of the particles' first vertices.
    std::vector<ClothSkinningCoefficient> coefficients;
    // Metres; used when there are no coefficients. Each vertex may move by this distance times the x of its second uv.
    float reach = 0;
    std::vector<Ref<Collider>> colliders; // spheres and capsules; other shapes are ignored
    float damping = 2;                    // per second; speed decays as exp(-damping * t)
    float gravity = 9.81f;                // metres per second squared

    // The coefficients; if there are none, they are read from the mesh.
    const std::vector<ClothSkinningCoefficient>& measured();
    void deform(Mesh& shown) override;
    void onEnable() override;
    void onDisable() override;

private:
    struct Particle {
        Vector3 position{0}, previous{0}, skin{0}, inwards{0};
        float maxDistance = 0, maxDepth = 0;
    };
    struct Edge { // an edge of a triangle; it can't stretch
        uint32_t a, b;
        float length, weightA; // metres; `weightA` is the part of a correction that moves `a`
    };
    struct Capsule {          // a collider; a sphere has no length
        Vector3 a, direction; // one end, and the vector to the other one
        Vector3 axis;         // `direction` divided by its squared length
        float radius;
    };
    void build(const Mesh& mesh);
    // Returns the square of the largest movement since the last call, in square metres.
    float readSkin(const Mesh& shown);
    void settle();
    void carryAlong(const Quaternion& turned);
    void simulate(float seconds);
    void restoreSkin();
    std::vector<Capsule> reachableColliders() const;

    Ref<SkinnedMeshRenderer> renderer;
    Ref<Mesh> sourceMesh;   // the mesh of the particles
    size_t vertexCount = 0; // of `sourceMesh`
    // Vertices that belong to a particle, with the particle's index.
    std::vector<std::pair<uint32_t, uint32_t>> vertices;
    std::vector<Particle> particles;
    size_t movingCount = 0; // number of particles that can move; they come before the fixed ones
    std::vector<Edge> edges;
    std::vector<Vector3> offsets; // metres from the skinned mesh, for each of `vertices`
    Ref<Mesh> drapedMesh;         // the displayed mesh that contains the offsets
    uint32_t drapedVersion = 0;   // version of its vertices after the offsets were added
    uint64_t drapedFrame = 0;     // frame of the last simulation
    double drapedTime = 0;        // game time of the last simulation, seconds
    Quaternion drapedRotation{1, 0, 0, 0};
    bool mustSettle = true; // the cloth must come to rest before it is drawn
};

// Returns for each vertex the index of its position among the distinct positions, in order of first appearance.
std::vector<uint32_t> distinctPositions(const std::vector<Vector3>& vertices, size_t& count);

}
