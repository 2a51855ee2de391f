#include "engine/ragdoll/cloth.h"

#include "engine/scene/world.h"

#include <algorithm>
#include <cstring>

namespace engine {

std::vector<uint32_t> distinctPlaces(const std::vector<Vector3>& vertices, size_t& count) {
    struct Same {
        size_t operator()(const Vector3& v) const {
            uint32_t bits[3];
            Vector3 plain = v + Vector3(0); // -0 is 0
            std::memcpy(bits, &plain, sizeof bits);
            return size_t(bits[0]) * 73856093u ^ size_t(bits[1]) * 19349663u ^ size_t(bits[2]) * 83492791u;
        }
    };
    std::unordered_map<Vector3, uint32_t, Same> seen;
    seen.reserve(vertices.size());
    std::vector<uint32_t> numbers;
    numbers.reserve(vertices.size());
    for (const Vector3& vertex : vertices) numbers.push_back(seen.try_emplace(vertex, uint32_t(seen.size())).first->second);
    count = seen.size();
    return numbers;
}

const std::vector<ClothSkinningCoefficient>& Cloth::measured() {
    auto* shown = object().get<SkinnedMeshRenderer>();
    Mesh* mesh = shown ? shown->sharedMesh.get() : nullptr;
    if (!coefficients.empty() || reach <= 0 || !mesh || mesh->uv[1].size() != mesh->vertices.size()) return coefficients;
    size_t count = 0;
    auto numbers = distinctPlaces(mesh->vertices, count);
    coefficients.resize(count);
    for (size_t v = 0; v < numbers.size(); ++v) coefficients[numbers[v]].maxDistance = mesh->uv[1][v].x * reach;
    return coefficients;
}

void Cloth::weave(const Mesh& mesh) {
    woven = const_cast<Mesh*>(&mesh);
    isFresh = true;
    size_t count = 0;
    placeOf = distinctPlaces(mesh.vertices, count);
    places.assign(count, {});
    const auto& free = measured();
    for (size_t i = 0; i < std::min(count, free.size()); ++i) {
        places[i].free = std::max(free[i].maxDistance, 0.0f);
        places[i].deep = free[i].collisionSphereDistance;
    }
    std::vector<Vector3> rest(count);
    for (size_t v = 0; v < placeOf.size(); ++v) rest[placeOf[v]] = mesh.vertices[v];
    threads.clear();
    if (!mesh.fault().empty()) return; // whoever draws it says so
    std::vector<std::pair<uint32_t, uint32_t>> pairs;
    const auto& indices = mesh.indices();
    for (size_t i = 0; i + 2 < indices.size(); i += 3)
        for (size_t k = 0; k < 3; ++k) {
            uint32_t a = placeOf[indices[i + k]], b = placeOf[indices[i + (k + 1) % 3]];
            if (a != b && (places[a].free > 0 || places[b].free > 0)) pairs.push_back(std::minmax(a, b));
        }
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    for (auto [a, b] : pairs) threads.push_back({a, b, distance(rest[a], rest[b])});
}

std::vector<Cloth::Ball> Cloth::balls() const {
    std::vector<Ball> list;
    for (const Ref<Collider>& collider : colliders) {
        if (!collider || !collider->isActive()) continue;
        const SceneObject& at = collider->object();
        Vector3 scale = at.worldScale();
        float widest = std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
        if (auto* sphere = dynamic_cast<SphereCollider*>(collider.get())) {
            Vector3 middle = at.toWorld(sphere->center());
            list.push_back({middle, middle, sphere->radius() * widest});
        } else if (auto* capsule = dynamic_cast<CapsuleCollider*>(collider.get())) {
            Vector3 along(0);
            along[capsule->direction()] = std::max(capsule->height() / 2 - capsule->radius(), 0.0f);
            list.push_back({at.toWorld(capsule->center() - along), at.toWorld(capsule->center() + along), capsule->radius() * widest});
        }
    }
    return list;
}

void Cloth::swing(float seconds) {
    constexpr float longest = 1 / 90.0f; // a longer step lets threads stretch
    int steps = std::clamp(int(std::ceil(seconds / longest - 1e-3f)), 1, 9);
    float step = seconds / float(steps), keeps = std::exp(-damping * step);
    auto solid = balls();
    for (int i = 0; i < steps; ++i) {
        for (Place& place : places) {
            if (place.free <= 0) {
                place.now = place.before = place.skin;
                continue;
            }
            Vector3 speed = (place.now - place.before) * keeps;
            place.before = place.now;
            place.now += speed - Vector3(0, gravity * step * step, 0);
        }
        for (int round = 0; round < 4; ++round)
            for (const Thread& thread : threads) {
                Place &a = places[thread.a], &b = places[thread.b];
                Vector3 apart = b.now - a.now;
                float length = engine::length(apart);
                if (length <= thread.length || length < 1e-6f) continue; // it may hang slack
                float shareOfA = a.free <= 0 ? 0.0f : b.free <= 0 ? 1.0f : 0.5f;
                Vector3 back = apart * ((length - thread.length) / length);
                a.now += back * shareOfA;
                b.now -= back * (1 - shareOfA);
            }
        for (Place& place : places) {
            if (place.free <= 0) continue;
            place.now = place.skin + clampLength(place.now - place.skin, place.free);
            float sunk = dot(place.now - place.skin, place.inwards) - place.deep;
            if (sunk > 0) place.now -= place.inwards * sunk;
            for (const Ball& ball : solid) {
                Vector3 axis = ball.b - ball.a;
                float long2 = dot(axis, axis), along = long2 > 0 ? clamp01(dot(place.now - ball.a, axis) / long2) : 0;
                Vector3 nearest = ball.a + axis * along, out = place.now - nearest;
                float away = engine::length(out);
                if (away < ball.radius && away > 1e-6f) place.now = nearest + out * (ball.radius / away);
            }
        }
    }
}

// The bent mesh as the bones have it: it is bent anew only when they move.
void Cloth::layBack(Mesh* shown) {
    if (shown && shown->vertices.version == shownVersion && leaves.size() == shown->vertices.size()) {
        auto& vertices = shown->vertices.write();
        for (size_t v = 0; v < leaves.size(); ++v) vertices[v] -= leaves[v];
    }
    shownVersion = 0;
}

void Cloth::onAfterFrame() {
    if (!renderer) renderer = object().get<SkinnedMeshRenderer>();
    if (!renderer || !renderer->sharedMesh) return;
    if (woven != renderer->sharedMesh.get()) {
        weave(*renderer->sharedMesh);
        shownVersion = 0;
    }
    Mesh* shown = threads.empty() ? nullptr : renderer->shownMesh();
    if (!shown || shown->vertices.size() != placeOf.size() || shown == renderer->sharedMesh.get()) return;
    layBack(shown);
    auto& vertices = shown->vertices.write();
    bool hasNormals = shown->normals.size() == vertices.size();
    float moved = 0;
    for (size_t v = 0; v < placeOf.size(); ++v) {
        Place& place = places[placeOf[v]];
        moved = std::max(moved, lengthSquared(vertices[v] - place.skin));
        place.skin = vertices[v];
        if (hasNormals) place.inwards = -shown->normals[v];
    }
    if (isFresh || moved > 0.25f) { // it was carried elsewhere: it does not trail behind, and hangs already
        for (Place& place : places) place.now = place.before = place.skin;
        for (int i = 0; i < 10; ++i) swing(0.1f);
    }
    isFresh = false;
    if (world().clock.frameTime > 0) swing(world().clock.frameTime);
    leaves.resize(placeOf.size());
    for (size_t v = 0; v < placeOf.size(); ++v) {
        leaves[v] = places[placeOf[v]].now - places[placeOf[v]].skin;
        vertices[v] += leaves[v];
    }
    shownVersion = shown->vertices.version;
}

void Cloth::onDisable() {
    if (renderer && renderer->sharedMesh && shownVersion) layBack(renderer->shownMesh());
    isFresh = true;
}

}

using namespace engine;
DESCRIBE(engine::ClothSkinningCoefficient, engine::Record) {
    field<&Self::maxDistance>("maxDistance");
    field<&Self::collisionSphereDistance>("collisionSphereDistance");
}
DESCRIBE(engine::Cloth, engine::Component) {
    field<&Self::coefficients>("coefficients");
    field<&Self::reach>("reach");
    field<&Self::colliders>("colliders");
    field<&Self::damping>("damping");
    field<&Self::gravity>("gravity");
}
