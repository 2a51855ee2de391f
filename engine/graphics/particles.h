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

// Small pictures that fly: drops, sparks, dust. What it does at a time depends only on its seed, so that it can be
// shown at any time, also backwards.
class ParticleEffect : public Renderer {
public:
    float duration = 5;
    bool looping = true, playOnAwake = true, prewarm = false;
    float rate = 10; // a second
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
    bool collides = false;                 // ends where it hits something solid
    uint32_t collisionLayers = ~(1u << 2); // all but "Ignore Raycast"
    float colliderForce = 0;               // newtons with which each one pushes what it hits
    float barrel = 0;  // metres behind the nozzle where they come from: pressed into a wall it lets nothing through
    float stretch = 0; // seconds of its flight that one is long, like a drop in a jet
    float inheritVelocity = 0;           // part of the nozzle's own motion that they take along, in world space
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

    Event<Ref<SceneObject>> onHit; // once for an object and step, however many hit it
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
    Material& usualMaterial() const override { return Material::sprite(); }

    void onEnable() override;
    void onFrame() override;

private:
    int most() const;
    void advance(float seconds, bool quietly);
    void emitDue(float before, float step);
    void spawn(float age);
    bool flies(Particle& particle, const Vector3& from); // false: something stands in its way
    void move(Particle& particle, float seconds) const;
    void followNozzle(float seconds);
    void beginEarlier(Particle& particle, float age) const;
    void reportHits();
    template <class Call> void below(bool withChildren, const Call& call);
    std::vector<Particle> particles;
    std::vector<Ref<SceneObject>> struck; // in this step
    bool isQuiet = false;                 // shows another time, and touches nothing
    Random random;
    bool playing = false, paused = false, emitting = false;
    float clock = 0, due = 0;
    Vector3 pull{0}; // metres a second, each second

    std::optional<Pose> wasAt; // in the frame before
    struct {
        float length = 0, left = 0; // seconds of this frame, and those still to be shown
        Vector3 way{0};
        Quaternion turn = noRotation; // back to the frame before
    } motion;
    Keep<Mesh> shown;
};

}
