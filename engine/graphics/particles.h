#pragma once

#include "engine/graphics/renderer.h"

#include <optional>

namespace engine {

enum class ParticleShape { Point, Sphere, Cone, Box };
enum class ParticleStop { None, Disable, Destroy, Callback };

struct ParticleBurst {
    float time = 0;
    int count = 10;
};

// Flying sprites: drops, sparks, dust. The state at any time depends only on the seed, so that an effect can also jump
// to a time or run backwards.
class ParticleEffect : public Renderer {
public:
    float duration = 5;
    bool looping = true, playOnAwake = true, prewarm = false;
    float rate = 10; // particles per second
    std::vector<ParticleBurst> bursts;
    float lifetimeMin = 2, lifetimeMax = 2;
    float speedMin = 1, speedMax = 1;
    float sizeMin = 0.05f, sizeMax = 0.05f;
    Color startColor{1, 1, 1, 1};
    Gradient colorOverLife;
    Curve sizeOverLife;
    float gravity = 0; // times 9.81 m/s²
    float spin = 0;    // degrees per second
    ParticleShape shape = ParticleShape::Cone;
    float shapeAngle = 25, shapeRadius = 0.1f;
    Vector3 shapeBox{1};
    bool useWorldSpace = false;
    int maxParticles = 1000;
    uint32_t seed = 1;
    float simulationSpeed = 1;
    ParticleStop stopAction = ParticleStop::None;
    bool collides = false;                 // particles disappear when they hit something solid
    uint32_t collisionLayers = ~(1u << 2); // bit mask; by default, all layers but "Ignore Raycast"
    float colliderForce = 0;               // newtons with which each particle pushes what it hits
    // Metres behind the nozzle from which new particles are tested for collisions, so that none gets through a wall
    // that the nozzle is pressed into.
    float barrel = 0;
    // Length of a particle as seconds of its flight, for the drops of a jet; 0: as long as wide.
    float stretch = 0;
    // Fraction of the nozzle's own velocity that particles take along; only with `useWorldSpace`.
    float inheritVelocity = 0;
    std::map<std::string, float> values; // named numbers for scripts
    Ref<SkinnedMeshRenderer> surface;    // particles start on its vertices instead of in the shape

    void play(bool withChildren = true);
    void pause(bool withChildren = true);
    void stop(bool withChildren = true, bool clear = false);
    void clear(bool withChildren = true);
    void emit(int count);
    void simulate(float time, bool withChildren = true, bool restart = true);
    // "OnPlay" and "OnStop" play and stop the effect. Every event raises `onEvent`.
    void sendEvent(const std::string& name);
    bool isPlaying() const { return playing; }
    bool isPaused() const { return paused; }
    bool isLive() const; // still emitting, or some particles are left
    int particleCount() const { return int(particles.size()); }
    float time() const { return clock; }
    void setTime(float time) { simulate(time, false, true); }

    // Raised once per object and simulation step, however many particles hit the object.
    Event<Ref<SceneObject>> onHit;
    Event<> onStopped;
    Event<const std::string&> onEvent;

    struct Particle {
        Vector3 position, velocity;
        float age, lifetime, size, angle;
        Color color;
    };
    const std::vector<Particle>& living() const { return particles; }
    void build(Mesh& into, const Vector3& right, const Vector3& up) const;
    Mesh* shownMesh(const Camera* = nullptr) override;
    Matrix shownMatrix() override { return Matrix(1); }
    Bounds bounds() override;
    Material& defaultMaterial() const override { return Material::sprite(); }

    void onEnable() override;
    void onDisable() override; // removes the particles, unless only the component is disabled
    void onFrame() override;

private:
    int limit() const;
    void advance(float seconds, bool withoutCollisions);
    void emitNext(float before, float step);
    void spawn(float age);
    bool moveIsFree(Particle& particle, const Vector3& from); // false if it hits something on the way
    void move(Particle& particle, float seconds) const;
    void followNozzle(float seconds);
    void startAlongPath(Particle& particle, float age) const;
    void reportHits();
    template <class Call> void forEachEffect(bool withChildren, const Call& call);
    std::vector<Particle> particles;
    std::vector<Ref<SceneObject>> hitObjects; // hit in this step
    bool ignoresCollisions = false;           // while simulating up to a requested time
    Random random;
    bool playing = false, paused = false, emitting = false;
    float clock = 0, emissionDue = 0;
    Vector3 acceleration{0}; // m/s²

    std::optional<Pose> lastPose; // of the nozzle in the previous frame
    struct Motion {
        float length = 0, remaining = 0; // seconds of this frame, and those still to be simulated
        Vector3 offset{0};
        Quaternion rotation = noRotation; // back to the previous frame
    } motion;
    Keep<Mesh> shown;
};

}
