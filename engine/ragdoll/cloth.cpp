/*
 * Lets parts of a skinned mesh hang and swing like cloth. build() merges vertices at equal
 * positions into particles and turns the sides of triangles into edges. deform() then takes the
 * skinned vertices as the pose, moves the particles with simulate(), settle() or carryAlong(), and
 * adds their offsets to the mesh. The offsets stay stored, because restoreSkin() must take them
 * off again before the next pose is read. Particles that may move come first in the list, and
 * movingCount separates them from the fixed ones, which follow the skin.
 */
#include "engine/ragdoll/cloth.h"

#include "engine/scene/world.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace engine {

// Numbers the positions in the order of their first appearance: A, B, A, C gives 0, 1, 0, 2 and a
// count of 3. The coefficients are indexed by these numbers, so changing the order would assign
// them to other places.
std::vector<uint32_t> distinctPositions(const std::vector<Vector3>& vertices, size_t& count) {
    // An open hash table: clothes are built while they are put on, and std::unordered_map takes ten times as long.
    constexpr uint32_t none = ~0u;
    struct Slot {
        uint32_t vertex = none, number = 0;
    };
    // The size is a power of two, so that a mask can replace the modulo, and more than twice the
    // number of vertices, so that the search below meets an empty slot. 1000 vertices get 2048
    // slots.
    std::vector<Slot> table(std::bit_ceil(vertices.size() * 2 + 1));
    auto begin = [&](const Vector3& v) {
        uint32_t bits[3];
        Vector3 plain = v + Vector3(0); // turns -0 into 0
        std::memcpy(bits, &plain, sizeof bits);
        uint64_t mixed =
            (bits[0] * 73856093ull ^ bits[1] * 19349663ull ^ bits[2] * 83492791ull) * 0x9e3779b97f4a7c15ull;
        return size_t(mixed >> 32) & (table.size() - 1);
    };
    std::vector<uint32_t> numbers(vertices.size());
    count = 0;
    for (size_t v = 0; v < vertices.size(); ++v) {
        size_t at = begin(vertices[v]);
        while (table[at].vertex != none && vertices[table[at].vertex] != vertices[v])
            at = (at + 1) & (table.size() - 1);
        if (table[at].vertex == none) table[at] = {uint32_t(v), uint32_t(count++)};
        numbers[v] = table[at].number;
    }
    return numbers;
}

const std::vector<ClothSkinningCoefficient>& Cloth::measured() {
    auto* shown = object().get<SkinnedMeshRenderer>();
    Mesh* mesh = shown ? shown->sharedMesh.get() : nullptr;
    // Existing coefficients are kept, whether they were set or computed here earlier, so a later
    // change of the reach has no effect on them.
    if (!coefficients.empty() || reach <= 0 || !mesh || mesh->uv[1].size() != mesh->vertices.size())
        return coefficients;
    size_t count = 0;
    auto numbers = distinctPositions(mesh->vertices, count);
    coefficients.resize(count);
    // Where vertices share a position, the last one decides. With a reach of 0.2, a value of 0.5
    // allows a distance of 0.1.
    for (size_t v = 0; v < numbers.size(); ++v) coefficients[numbers[v]].maxDistance = mesh->uv[1][v].x * reach;
    return coefficients;
}

void Cloth::build(const Mesh& mesh) {
    // Stored before the mesh is checked, so that deform() doesn't try to build an invalid mesh
    // again in each frame. Without edges, it then leaves the shown mesh alone.
    sourceMesh = const_cast<Mesh*>(&mesh);
    vertexCount = mesh.vertices.size();
    mustSettle = true;
    vertices.clear(), particles.clear(), edges.clear();
    if (!mesh.validationError().empty()) return; // the renderer reports it
    size_t count = 0;
    auto numbers = distinctPositions(mesh.vertices, count);
    std::vector<Particle> all(count);
    const auto& coefficients = measured();
    for (size_t i = 0; i < std::min(count, coefficients.size()); ++i) {
        all[i].maxDistance = std::max(coefficients[i].maxDistance, 0.0f);
        all[i].maxDepth = coefficients[i].collisionSphereDistance;
    }
    std::vector<std::pair<uint32_t, uint32_t>> pairs;
    const auto& indices = mesh.indices();
    for (size_t i = 0; i + 2 < indices.size(); i += 3)
        for (size_t k = 0; k < 3; ++k) {
            uint32_t a = numbers[indices[i + k]], b = numbers[indices[i + (k + 1) % 3]];
            if (a != b && (all[a].maxDistance > 0 || all[b].maxDistance > 0)) pairs.push_back(std::minmax(a, b));
        }
    // Neighbouring triangles share a side. minmax has put the smaller number first, so 5-2 and 2-5
    // are both 2-5 here, and one of them is removed.
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    if (pairs.empty()) return;

    // A skirt is only a part of the worn mesh, so this skips fixed vertices without a moving neighbour.
    std::vector<bool> holds(count);
    for (auto [a, b] : pairs) holds[a] = holds[b] = true;
    constexpr uint32_t none = ~0u;
    std::vector<uint32_t> placeOf(count, none);
    auto take = [&](auto isWanted) {
        for (size_t i = 0; i < count; ++i)
            if (isWanted(i)) placeOf[i] = uint32_t(particles.size()), particles.push_back(all[i]);
    };
    take([&](size_t i) { return all[i].maxDistance > 0; });
    movingCount = particles.size();
    take([&](size_t i) { return all[i].maxDistance <= 0 && holds[i]; });
    std::vector<Vector3> rest(particles.size());
    for (size_t v = 0; v < numbers.size(); ++v)
        if (uint32_t place = placeOf[numbers[v]]; place != none) {
            vertices.emplace_back(uint32_t(v), place);
            rest[place] = mesh.vertices[v];
        }
    for (auto [a, b] : pairs) {
        uint32_t one = placeOf[a], other = placeOf[b];
        // The last value is the share of a correction that the first end takes. A fixed end takes
        // nothing and its moving partner everything; two moving ends take half each.
        edges.push_back({one, other, distance(rest[one], rest[other]),
                         all[a].maxDistance <= 0   ? 0.0f
                         : all[b].maxDistance <= 0 ? 1.0f
                                                   : 0.5f});
    }
}

// Returns the colliders that the cloth can reach.
std::vector<Cloth::Capsule> Cloth::reachableColliders() const {
    Vector3 low(1e30f), high(-1e30f);
    for (const Particle& particle : std::span(particles.data(), movingCount)) {
        low = glm::min(low, particle.skin - particle.maxDistance);
        high = glm::max(high, particle.skin + particle.maxDistance);
    }
    Bounds room = Bounds::between(low, high);
    std::vector<Capsule> list;
    auto add = [&](const Vector3& from, const Vector3& to, float radius) {
        Bounds box = Bounds::between(glm::min(from, to) - Vector3(radius), glm::max(from, to) + Vector3(radius));
        if (!box.intersects(room)) return;
        Vector3 direction = to - from;
        float long2 = glm::dot(direction, direction);
        // The axis is divided by the squared length, so a dot product with it gives the place
        // along the capsule from 0 to 1: for a direction of (0, 2, 0), a point 1 above the start
        // gives 0.5. For a sphere both vectors are 0, and the nearest point is its centre.
        list.push_back({from, direction, long2 > 0 ? direction / long2 : direction, radius});
    };
    for (const Ref<Collider>& collider : colliders) {
        if (!collider || !collider->isActive()) continue;
        const SceneObject& at = collider->object();
        Vector3 scale = at.worldScale();
        float widest = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
        if (auto* sphere = dynamic_cast<SphereCollider*>(collider.get())) {
            Vector3 middle = at.toWorld(sphere->center());
            add(middle, middle, sphere->radius() * widest);
        } else if (auto* capsule = dynamic_cast<CapsuleCollider*>(collider.get())) {
            Vector3 along(0);
            along[capsule->direction()] = std::max(capsule->height() / 2 - capsule->radius(), 0.0f);
            add(at.toWorld(capsule->center() - along), at.toWorld(capsule->center() + along),
                capsule->radius() * widest);
        }
    }
    return list;
}

void Cloth::simulate(float seconds) {
    constexpr float longest = 1 / 90.0f; // seconds; in longer steps the edges would stretch
    // A frame of 1/60 s gets 2 steps. The small subtraction keeps a rounding error from adding a
    // step. Beyond 9 steps, the steps become longer instead: 0.15 s is split into 9 steps of 1/60
    // s.
    int steps = std::clamp(int(std::ceil(seconds / longest - 1e-3f)), 1, 9);
    float step = seconds / float(steps), decay = std::exp(-damping * step);
    auto solid = reachableColliders();
    std::span loose(particles.data(), movingCount);
    // Uses glm's inline functions, because this loop takes most of the time.
    for (int i = 0; i < steps; ++i) {
        Vector3 fall(0, -gravity * step * step, 0);
        for (Particle& particle : loose) {
            // The speed isn't stored: it is the distance moved in the last step, so making both
            // positions equal stops a particle.
            Vector3 speed = (particle.position - particle.previous) * decay;
            particle.previous = particle.position;
            particle.position += speed + fall;
        }
        for (int round = 0; round < 4; ++round)
            for (const Edge& edge : edges) {
                Vector3 &a = particles[edge.a].position, &b = particles[edge.b].position, stretch = b - a;
                float length2 = glm::dot(stretch, stretch), rest2 = edge.length * edge.length;
                if (length2 <= rest2) continue; // the edge may be slack
                Vector3 correction = stretch * ((length2 - rest2) /
                                                (length2 + rest2)); // approximates the square root for small stretches
                a += correction * edge.weightA;
                b -= correction * (1 - edge.weightA);
            }
        for (Particle& particle : loose) {
            Vector3 offset = particle.position - particle.skin;
            if (float far2 = glm::dot(offset, offset); far2 > particle.maxDistance * particle.maxDistance)
                offset *= particle.maxDistance / std::sqrt(far2);
            // Limits how deep the particle sinks against the skin's normal: at a depth of 0.05
            // with a limit of 0.02, it moves back by 0.03.
            if (float excess = glm::dot(offset, particle.inwards) - particle.maxDepth; excess > 0)
                offset -= particle.inwards * excess;
            particle.position = particle.skin + offset;
            // Colliders come last in a step, so they win over the limits above and may push a
            // particle beyond its maxDistance.
            for (const Capsule& capsule : solid) {
                float along = glm::clamp(glm::dot(particle.position - capsule.a, capsule.axis), 0.0f, 1.0f);
                Vector3 nearest = capsule.a + capsule.direction * along, out = particle.position - nearest;
                float away2 = glm::dot(out, out);
                if (away2 < capsule.radius * capsule.radius && away2 > 1e-12f)
                    particle.position = nearest + out * (capsule.radius / std::sqrt(away2));
            }
        }
    }
}

// Removes the cloth's offsets from the mesh, because the mesh is only skinned again when its bones move.
void Cloth::restoreSkin() {
    // Another version means that the mesh has been written since, so the offsets are no longer in
    // it and subtracting them would distort it.
    if (drapedMesh && drapedMesh->vertices.version == drapedVersion && offsets.size() == vertices.size()) {
        auto& shown = drapedMesh->vertices.write();
        for (size_t i = 0; i < vertices.size(); ++i) shown[vertices[i].first] -= offsets[i];
    }
    drapedMesh = nullptr;
}

float Cloth::readSkin(const Mesh& shown) {
    bool hasNormals = shown.normals.size() == vertexCount;
    float moved = 0;
    for (auto [v, number] : vertices) {
        Particle& particle = particles[number];
        Vector3 movement = shown.vertices[v] - particle.skin;
        moved = std::max(moved, glm::dot(movement, movement));
        particle.skin = shown.vertices[v];
        if (hasNormals) particle.inwards = -shown.normals[v];
    }
    // Fixed particles follow the body exactly and pull the moving ones along through the edges.
    for (size_t i = movingCount; i < particles.size(); ++i)
        particles[i].position = particles[i].previous = particles[i].skin;
    return moved;
}

void Cloth::deform(Mesh& shown) {
    const Clock& clock = world().clock;
    if (drapedMesh == &shown && shown.vertices.version == drapedVersion && drapedFrame == clock.frame)
        return; // another camera has already drawn the cloth in this frame
    if (!renderer) renderer = object().get<SkinnedMeshRenderer>();
    if (!renderer || !renderer->sharedMesh) return;
    // Must come before build(), which replaces the vertex list that the offsets belong to, and
    // before readSkin(), which would otherwise take the last drape for the pose.
    restoreSkin();
    if (sourceMesh != renderer->sharedMesh.get()) build(*renderer->sharedMesh);
    if (edges.empty() || shown.vertices.size() != vertexCount) return;
    float moved = readSkin(shown), elapsed = float(clock.time - drapedTime);
    Quaternion turn = renderer->rootBone ? renderer->rootBone->rotation() : object().rotation();
    constexpr float longest = 0.15f; // seconds; after longer pauses the motion isn't simulated
    // `moved` is a squared distance, so 0.25 stands for a jump of 0.5. If no time has passed, the
    // particles stay where they are.
    if (mustSettle) settle();
    else if (moved > 0.25f || elapsed > longest) carryAlong(turn * inverse(drapedRotation));
    else if (elapsed > 0) simulate(elapsed);
    mustSettle = false;
    drapedFrame = clock.frame, drapedTime = clock.time, drapedRotation = turn;

    offsets.resize(vertices.size());
    auto& seen = shown.vertices.write();
    for (size_t i = 0; i < vertices.size(); ++i) {
        const Particle& particle = particles[vertices[i].second];
        offsets[i] = particle.position - particle.skin;
        seen[vertices[i].first] += offsets[i];
    }
    drapedMesh = &shown, drapedVersion = shown.vertices.version;
}

void Cloth::settle() {
    for (Particle& particle : particles) particle.position = particle.previous = particle.skin;
    // Ten calls with 9 steps each let the cloth fall into place for one simulated second.
    for (int i = 0; i < 10; ++i) simulate(0.1f);
}

// After a pause or a teleport the cloth keeps its shape relative to the body, instead of trailing behind.
void Cloth::carryAlong(const Quaternion& turned) {
    // The dot product falls below 0.9 at a tilt of about 26 degrees. A turn about the vertical
    // axis leaves it at 1, so the cloth then turns with the body.
    if (dot(turned * up, up) < 0.9f) return settle(); // after lying down or getting up, the cloth hangs differently
    // The offsets are still those of the last drape, because deform() replaces them afterwards.
    // Equal positions leave the particles without speed.
    for (size_t i = 0; i < vertices.size(); ++i)
        if (Particle& particle = particles[vertices[i].second]; particle.maxDistance > 0)
            particle.position = particle.previous = particle.skin + turned * offsets[i];
    if (float elapsed = world().clock.frameTime; elapsed > 0) simulate(elapsed);
}

void Cloth::onEnable() { world().part<Drapes>().list[&object()] = this; }
void Cloth::onDisable() {
    restoreSkin();
    world().part<Drapes>().list.erase(&object());
    // The body may have moved by the time the cloth is enabled again, so the next drape starts
    // from the skin instead of the old positions.
    mustSettle = true;
}

}

using namespace engine;
DESCRIBE(engine::ClothSkinningCoefficient, engine::Record) { FIELDS(maxDistance, collisionSphereDistance); }
// Particles, edges and offsets aren't listed, because build() and deform() derive them from the
// mesh.
DESCRIBE(engine::Cloth, engine::Component) { FIELDS(coefficients, reach, colliders, damping, gravity); }
