#pragma once

#include "engine/graphics/renderer.h"

namespace engine {

enum class ParticleShape { Point, Sphere, Cone, Box };
enum class ParticleStop { None, Disable, Destroy, Callback };

struct ParticleBurst {
    float time = 0;
    int count = 10;
};

// Small pictures that fly: drops, sparks, dust. What it does at a time depends only on its seed, so that it can be
// shown at any time, also backwards.
class ParticleEffect : public Renderer {
public:
    float duration = 5;
    bool looping = true, playOnAwake = true, prewarm = false;
    float rate = 10;     // a second
    std::vector<ParticleBurst> bursts;
    float lifetimeMin = 2, lifetimeMax = 2;
    float speedMin = 1, speedMax = 1;
    float sizeMin = 0.05f, sizeMax = 0.05f;
    Color startColor{1, 1, 1, 1};
    Gradient colorOverLife;
    Curve sizeOverLife;
    float gravity = 0; // times 9.81 m/s²
    float spin = 0;    // degrees a second
    ParticleShape shape = ParticleShape::Cone;
    float shapeAngle = 25, shapeRadius = 0.1f;
    Vector3 shapeBox{1};
    bool useWorldSpace = false;
    int mostParticles = 1000;
    uint32_t seed = 1;
    float simulationSpeed = 1;
    ParticleStop stopAction = ParticleStop::None;
    bool collides = false;        // with colliders: `collide` is asked
    float colliderForce = 0;      // how hard particles push what they hit
    std::map<std::string, float> values; // named numbers for whoever reads them
    Ref<SkinnedMeshRenderer> surface;    // they start on its skin instead of in the shape

    void play(bool withChildren = true);
    void pause(bool withChildren = true);
    void stop(bool withChildren = true, bool clear = false);
    void clear(bool withChildren = true);
    void emit(int count);
    void simulate(float time, bool withChildren = true, bool restart = true);
    void sendEvent(const std::string& name); // "OnPlay" and "OnStop" play and stop; each reaches `onEvent`
    bool isPlaying() const { return playing; }
    bool isPaused() const { return paused; }
    bool isLive() const; // playing, or some still fly
    int particleCount() const { return int(particles.size()); }
    float time() const { return clock; }
    void setTime(float time) { simulate(time, false, true); }

    Event<Ref<SceneObject>> onHit;
    Event<> onStopped;
    Event<const std::string&> onEvent;
    // The physics room answers: what stands between two points, and where.
    static inline std::function<SceneObject*(const Vector3& from, const Vector3& to, float force, Vector3& hit, Vector3& normal)> collide;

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
    Material& usualMaterial() const override { return Material::sprite(); }

    void onEnable() override;
    void onFrame() override;

private:
    int most() const;
    void advance(float seconds, bool quietly);
    void spawn(float age);
    template <class Call> void below(bool withChildren, const Call& call);
    std::vector<Particle> particles;
    Random random;
    bool playing = false, paused = false, emitting = false;
    float clock = 0, due = 0;
    Keep<Mesh> shown;
};

}
