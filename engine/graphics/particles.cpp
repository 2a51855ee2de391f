/*
 * Simulates particles and turns them into quads that face the camera. Each frame, `onFrame`
 * records the nozzle's movement and calls `advance`, which works in short steps: move the
 * particles, drop the expired ones, emit new ones and report hits. Playback calls mostly switch
 * the flags `playing`, `emitting` and `paused`, while `simulate` and prewarming run `advance`
 * directly without collisions. The clock, the emission remainder and the random generator carry
 * over between steps, so the order of random draws decides the picture. `shownMesh` rebuilds the
 * quads for the camera that asks.
 */
#include "engine/graphics/particles.h"

#include "engine/graphics/camera.h"
#include "engine/scene/lists.h"
#include "engine/scene/obstacle.h"
#include "engine/scene/world.h"

namespace engine {

static constexpr float particleStep = 1 / 50.0f; // seconds; constant, so that the same time shows the same picture
static constexpr float maxNozzleSpeed = 15;      // metres per second; a faster nozzle was teleported
static constexpr float maxNozzleTurn = 40;       // degrees per frame; a larger rotation was a snap turn

// The callbacks must work on the effect they are given and not on `this`, as one call can reach a
// whole hierarchy.
template <class Call> void ParticleEffect::forEachEffect(bool withChildren, const Call& call) {
    if (!withChildren) return call(*this);
    for (ParticleEffect* effect : object().allInChildren<ParticleEffect>(true)) call(*effect);
}

void ParticleEffect::play(bool withChildren) {
    forEachEffect(withChildren, [](ParticleEffect& e) {
        // A paused or emitting effect goes on where it was; otherwise its clock starts again.
        bool continues = e.paused || e.emitting;
        e.playing = e.emitting = true, e.paused = false;
        if (continues) return;
        e.clock = e.emissionDue = 0;
        if (!e.particles.empty()) return; // they keep flying while the effect starts again
        e.random.setSeed(e.seed);
        // Runs one whole duration at once, so that a looping effect is already in full swing when
        // it first appears.
        if (e.prewarm && e.looping) e.advance(e.duration, true);
    });
}

void ParticleEffect::pause(bool withChildren) {
    forEachEffect(withChildren, [](ParticleEffect& e) {
        if (e.playing) e.paused = true;
    });
}

void ParticleEffect::stop(bool withChildren, bool clear) {
    forEachEffect(withChildren, [&](ParticleEffect& e) {
        // `playing` stays set, so `onFrame` keeps moving the remaining particles and raises
        // `onStopped` once they are gone.
        e.emitting = e.paused = false;
        if (clear) e.particles.clear();
    });
}

void ParticleEffect::clear(bool withChildren) {
    forEachEffect(withChildren, [](ParticleEffect& e) { e.particles.clear(); });
}

void ParticleEffect::emit(int count) {
    for (count = std::min(count, limit()); count > 0; --count) spawn(0);
    // `onFrame` needs this to move the new particles. `emitting` is left alone, so an effect that
    // wasn't emitting ends when they expire.
    if (!particles.empty()) playing = true;
}

void ParticleEffect::sendEvent(const std::string& name) {
    if (name == "OnPlay") play();
    else if (name == "OnStop") stop();
    onEvent.raise(name);
}
bool ParticleEffect::isLive() const { return emitting || !particles.empty(); }

// The same seed and steps always lead to the same particles at a time, whatever was shown before.
void ParticleEffect::simulate(float time, bool withChildren, bool restart) {
    forEachEffect(withChildren, [&](ParticleEffect& e) {
        if (restart) {
            e.particles.clear();
            e.random.setSeed(e.seed);
            e.clock = e.emissionDue = 0;
        }
        // Paused, so that `onFrame` leaves the picture as it is; a later `play` continues from
        // here.
        e.emitting = e.playing = e.paused = true;
        e.advance(std::max(time, 0.0f), true);
    });
}

// `age` is the time since the particle's birth within the current step; the particle is moved
// ahead by it before it is added.
void ParticleEffect::spawn(float age) {
    if (int(particles.size()) >= limit()) return;
    Vector3 position(0), direction = forward;
    if (shape == ParticleShape::Sphere) {
        direction = random.onSphere();
        position = direction * shapeRadius * random.value();
    } else if (shape == ParticleShape::Box) {
        position = Vector3(random.range(-0.5f, 0.5f), random.range(-0.5f, 0.5f), random.range(-0.5f, 0.5f)) * shapeBox;
    } else if (shape == ParticleShape::Cone) {
        // The root spreads particles evenly over the disc: a quarter of them belong within half
        // the radius, and 0.25 gives 0.5.
        float around = random.range(0.0f, 2 * pi), out = std::sqrt(random.value());
        Vector3 side(std::cos(around), std::sin(around), 0);
        position = side * (shapeRadius * out);
        // The tilt grows from the middle to the rim: with a `shapeAngle` of 30 degrees, a particle
        // halfway out leans by 15.
        float tilt = shapeAngle * toRadians * out;
        direction = forward * std::cos(tilt) + side * std::sin(tilt);
    }
    // A surface with vertices replaces the place found above, and its normals, where present,
    // replace the direction.
    Mesh* skin = surface ? surface->shownMesh() : nullptr;
    if (skin && !skin->vertices.empty()) {
        size_t vertex = size_t(random.range(0, int(skin->vertices.size())));
        position = object().toLocal(skin->vertices[vertex]);
        if (vertex < skin->normals.size()) direction = normalized(object().directionToLocal(skin->normals[vertex]));
    }
    // Values in braces are evaluated from left to right, so the random numbers are drawn in a
    // fixed order. Reordering them changes the picture for a given seed.
    Particle p{position,
               direction * random.range(speedMin, speedMax),
               0,
               random.range(lifetimeMin, lifetimeMax),
               random.range(sizeMin, sizeMax),
               spin ? random.range(0.0f, 360.0f) : 0.0f,
               startColor};
    if (useWorldSpace) {
        p.position = object().toWorld(p.position);
        p.velocity = object().directionToWorld(p.velocity);
        if (motion.length > 0) startAlongPath(p, age);
    }
    Vector3 from = p.position;
    // With a barrel, the test for obstacles starts behind the nozzle. A nozzle that has been
    // pushed into an obstacle then doesn't emit on its far side.
    if (barrel > 0) from = useWorldSpace ? object().position() - object().forward() * barrel : Vector3(0, 0, -barrel);
    move(p, age);
    // A particle that is blocked at once isn't added, but its hit is recorded. Lifetimes must be
    // above zero because `build` divides by them.
    if (p.lifetime > 0 && moveIsFree(p, from)) particles.push_back(p);
}

void ParticleEffect::move(Particle& p, float seconds) const {
    p.age += seconds;
    // Uses the velocity from before the step, so it must come before the next line. For constant
    // acceleration this is exact: a fall from rest at 9.81 covers 4.905 metres in a second, in one
    // step or in fifty.
    p.position += p.velocity * seconds + acceleration * (seconds * seconds / 2);
    p.velocity += acceleration * seconds;
    p.angle += spin * seconds;
}

// Records the nozzle's movement in this frame. New particles start all along its path; otherwise the jet from a
// swinging hand would have gaps.
void ParticleEffect::followNozzle(float seconds) {
    motion = {};
    Pose now = object().pose();
    // Without a last pose there is no path, as in the first frame after a pause. For 0.02 seconds,
    // a movement of 0.3 metres or more is ignored.
    if (lastPose && seconds > 0 && distance(lastPose->position, now.position) < maxNozzleSpeed * seconds &&
        angle(lastPose->rotation, now.rotation) < maxNozzleTurn)
        motion = {seconds, 0, now.position - lastPose->position, lastPose->rotation * inverse(now.rotation)};
    lastPose = now;
}

void ParticleEffect::startAlongPath(Particle& p, float age) const {
    // 0 is the pose now and 1 the pose one frame ago. In a frame of 0.04 seconds, a particle aged
    // 0.01 with 0.02 remaining starts 0.75 of the way back.
    float part = std::min((age + motion.remaining) / motion.length, 1.0f);
    Quaternion rotation = slerp(noRotation, motion.rotation, part);
    Vector3 nozzle = object().position();
    p.position = nozzle + rotation * (p.position - nozzle) - motion.offset * part;
    Vector3 own =
        clampLength(motion.offset / motion.length, length(p.velocity)); // limited, so that a waved flame trails behind
    p.velocity = rotation * p.velocity + own * inheritVelocity;
}

bool ParticleEffect::moveIsFree(Particle& particle, const Vector3& from) {
    if (!collides || ignoresCollisions) return true;
    // Obstacles are tested in world space, so local positions are converted first.
    auto inWorld = [&](const Vector3& at) { return useWorldSpace ? at : object().toWorld(at); };
    Obstacle obstacle = Obstacle::between(inWorld(from), inWorld(particle.position), colliderForce, collisionLayers,
                                          barrel > 0 ? &object() : nullptr);
    if (!obstacle) return true;
    addOnce(hitObjects, obstacle.object);
    return false;
}

void ParticleEffect::reportHits() {
    // Empties the list before raising events, so that hits caused by a handler go into a new list
    // and not into the one being read.
    for (const Ref<SceneObject>& object : std::exchange(hitObjects, {}))
        if (object) onHit.raise(object);
}

// Caps the number from content or scripts, so that a frame can't hang.
int ParticleEffect::limit() const { return std::min(maxParticles, 100000); }

void ParticleEffect::advance(float seconds, bool withoutCollisions) {
    // Limits one call to about 30000 steps.
    seconds = std::min(seconds, 600.0f);
    ignoresCollisions = withoutCollisions;
    acceleration = Vector3(0, -9.81f * gravity, 0);
    // Gravity points down in the world, so particles in local space need it turned into the
    // object's space.
    if (!useWorldSpace && gravity) acceleration = object().directionToLocal(acceleration);
    // 0.05 seconds become steps of 0.02, 0.02 and 0.01. The small limit keeps a rounding remainder
    // from adding another step.
    for (; seconds > 1e-6f; seconds -= particleStep) {
        float step = std::min(seconds, particleStep), before = clock;
        clock += step;
        motion.remaining = seconds - step;
        for (Particle& p : particles) {
            Vector3 from = p.position;
            move(p, step);
            // Only marks the particle as expired; erasing it here would disturb the loop.
            if (!moveIsFree(p, from)) p.age = p.lifetime;
        }
        std::erase_if(particles, [](const Particle& p) { return p.age >= p.lifetime; });
        // Comes after the movement, because `spawn` already moves a new particle by its own age.
        if (emitting) emitNext(before, step);
        // Comes after the loops over the particles, because a handler may clear them or emit more.
        if (!hitObjects.empty()) reportHits();
    }
}

void ParticleEffect::emitNext(float before, float step) {
    // The minimum keeps `fmod` from dividing by zero.
    float end = std::max(duration, 0.001f);
    if (!looping && before >= end) {
        emitting = false;
        return;
    }
    float from = looping ? std::fmod(before, end) : before, to = from + step;
    for (const ParticleBurst& burst : bursts)
        if ((burst.time >= from && burst.time < to) || (looping && burst.time + end >= from && burst.time + end < to))
            for (int i = std::min(burst.count, limit()); i > 0; --i) spawn(0);
    // Carries the fraction over: a rate of 30 adds 0.6 per step of 0.02 seconds, so the second
    // step reaches 1.2, emits one and keeps 0.2.
    for (emissionDue = std::min(emissionDue + rate * step, float(limit())); emissionDue >= 1; emissionDue -= 1)
        spawn(random.value() * step);
}

void ParticleEffect::onEnable() {
    random.setSeed(seed);
    lastPose.reset();
    if (playOnAwake) play(false);
}

void ParticleEffect::onDisable() {
    // If only the component is disabled while its object stays active, the particles are kept.
    if (object().isActive()) return;
    particles.clear();
    playing = emitting = paused = false;
}

void ParticleEffect::onFrame() {
    // Forgets the pose, so that movement during a pause doesn't count as the nozzle's path.
    if (!playing || paused) return lastPose.reset();
    float passed = world().clock.frameTime * simulationSpeed;
    followNozzle(passed);
    advance(passed, false);
    // Particles from an `emit` between frames then start at the current pose.
    motion = {};
    if (isLive()) return;
    // Cleared before the event, so that a `play` in a handler isn't undone here.
    playing = false;
    onStopped.raise();
    if (stopAction == ParticleStop::Destroy) object().destroy();
    else if (stopAction == ParticleStop::Disable) object().setActive(false);
}

void ParticleEffect::build(Mesh& into, const Vector3& right, const Vector3& up) const {
    auto &vertices = into.vertices.write(), &normals = into.normals.write();
    auto& colors = into.colors.write();
    auto& uv = into.uv[0].write();
    vertices.clear(), normals.clear(), colors.clear(), uv.clear();
    const Matrix& matrix = object().matrix();
    // Points against the view: right (1, 0, 0) and up (0, 1, 0) give (0, 0, -1).
    Vector3 facing = cross(up, right);
    std::optional<Vector3> eye;
    if (const Camera* main = stretch > 0 ? Camera::main() : nullptr) eye = main->object().position();
    for (const Particle& p : particles) {
        float part = p.age / p.lifetime,
              half = p.size / 2 * (sizeOverLife.keys.empty() ? 1 : sizeOverLife.evaluate(part));
        Color color = p.color;
        if (!colorOverLife.keys.empty()) {
            Color now = colorOverLife.evaluate(part);
            color = {color.r * now.r, color.g * now.g, color.b * now.b, color.a * now.a};
        }
        Vector3 middle = useWorldSpace ? p.position : transformPoint(matrix, p.position);
        float c = std::cos(p.angle * toRadians), s = std::sin(p.angle * toRadians);
        Vector3 x = (right * c + up * s) * half, y = (up * c - right * s) * half;
        if (stretch > 0) {
            // Half the length of the trail: 10 metres per second with a `stretch` of 0.1 give 0.5.
            // Limiting it by age keeps the trail from reaching back beyond the particle's
            // birthplace.
            Vector3 offset =
                (useWorldSpace ? p.velocity : object().directionToWorld(p.velocity)) * (std::min(stretch, p.age) / 2);
            Vector3 side = normalized(cross(offset, eye ? *eye - middle : facing));
            middle -= offset;
            // If `side` is zero, the particle flies straight towards the camera.
            if (side != Vector3(0)) x = side * half, y = offset + normalized(offset) * half;
        }
        // The order of corners must match the texture coordinates and the triangles below: lower
        // left, lower right, upper left, upper right.
        vertices.insert(vertices.end(), {middle - x - y, middle + x - y, middle - x + y, middle + x + y});
        normals.insert(normals.end(), 4, facing);
        colors.insert(colors.end(), 4, color);
        uv.insert(uv.end(), {{0, 0}, {1, 0}, {0, 1}, {1, 1}});
    }
    // The list of triangles depends only on the number of particles.
    size_t quads = into.indices().size() / 6;
    // Two triangles per quad make six indices, so the list is replaced only when the number of
    // quads differs.
    if (quads != particles.size()) {
        std::vector<uint32_t> triangles;
        for (uint32_t a = 0; a < particles.size() * 4; a += 4)
            triangles.insert(triangles.end(), {a, a + 2, a + 1, a + 1, a + 2, a + 3});
        into.setTriangles(triangles);
    }
    into.recalculateBounds();
}

Mesh* ParticleEffect::shownMesh(const Camera* seenBy) {
    if (particles.empty()) return nullptr;
    // The same mesh is reused and overwritten by each call, so its content suits the camera of the
    // last call.
    if (!shown) {
        shown = make<Mesh>();
        shown->isDynamic = true;
    }
    if (!seenBy) seenBy = Camera::main();
    if (seenBy) build(*shown, seenBy->object().right(), seenBy->object().up());
    else build(*shown, right, up);
    return shown;
}

Bounds ParticleEffect::bounds() {
    if (particles.empty()) return {object().position(), Vector3(0)};
    Bounds whole{particles[0].position, Vector3(0)};
    for (const Particle& p : particles) whole.include(p.position);
    if (!useWorldSpace) whole = whole.transformed(object().matrix());
    // A corner of a turned square lies about 0.71 of its size from the middle, so half the size
    // wouldn't be enough.
    whole.extents += Vector3(sizeMax);
    return whole;
}

}

using namespace engine;
static void setValue(ParticleEffect& e, const std::string& name, float value) { e.values[name] = value; }
static void setSurface(ParticleEffect& e, const std::string&, SkinnedMeshRenderer* body) { e.surface = body; }
static float getValue(ParticleEffect& e, const std::string& name) {
    // Looks first, because the brackets alone would add a missing name to `values`.
    return e.values.contains(name) ? e.values[name] : 0;
}

DESCRIBE_ENUM(engine::ParticleShape, Point, Sphere, Cone, Box);
DESCRIBE_ENUM(engine::ParticleStop, None, Disable, Destroy, Callback);
DESCRIBE(engine::ParticleBurst, engine::Record) { FIELDS(time, count); }
DESCRIBE(engine::ParticleEffect, engine::Renderer) {
    FIELDS(duration);
    // The quoted names differ from the members' names, so renaming a member leaves them unchanged.
    field<&Self::looping>("loop");
    FIELDS(playOnAwake, prewarm, rate, bursts, lifetimeMin, lifetimeMax, speedMin, speedMax, sizeMin, sizeMax,
           startColor);
    field<&Self::colorOverLife>("colorOverLifetime");
    field<&Self::sizeOverLife>("sizeOverLifetime");
    field<&Self::gravity>("gravityModifier");
    FIELDS(spin, shape, shapeAngle, shapeRadius, shapeBox, useWorldSpace);
    field<&Self::maxParticles>("maxParticles");
    field<&Self::seed>("randomSeed");
    FIELDS(simulationSpeed, stopAction);
    field<&Self::collides>("collision");
    FIELDS(collisionLayers, colliderForce, barrel, stretch, inheritVelocity, values, surface);
    PROPERTIES(isPlaying, isPaused);
    property<&Self::isLive>("isAlive");
    PROPERTIES(particleCount);
    property<&Self::time, &Self::setTime>("time");
    EVENTS(onHit, onStopped, onEvent);
    method<&Self::play>("Play").defaults(true);
    method<&Self::pause>("Pause").defaults(true);
    method<&Self::stop>("Stop").defaults(true, false);
    method<&Self::clear>("Clear").defaults(true);
    method<&Self::emit>("Emit");
    method<&Self::simulate>("Simulate").defaults(true, true);
    method<&Self::sendEvent>("SendEvent");
    extension<setSurface>("SetSkinnedMeshRenderer");
    extension<setValue>("SetFloat");
    extension<getValue>("GetFloat");
}
