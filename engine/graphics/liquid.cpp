/*
 * Simulates a decaying sway and shows the cross-section of a container's mesh as the surface of a
 * liquid. Before rendering, `Liquid` measures the mesh's height range, advances its `Slosh`,
 * writes level and tilt into the renderer's property block and cuts the mesh along a plane with
 * that level and tilt. `draw` then submits the cut with the renderer's own material and blocks. It
 * is reached through `DrawSources`, where the component is registered while enabled.
 */
#include "engine/graphics/liquid.h"

#include "engine/reflect/describe.h"
#include "engine/scene/world.h"

#include <numeric>

namespace engine {

void Slosh::advance(const SceneObject& container, float seconds) {
    if (seconds <= 0) return;
    Vector3 position = container.position(), angles = container.eulerAngles();
    // The first call takes the current pose as the previous one; otherwise the distance from the
    // world's origin would count as a sudden movement.
    if (!std::exchange(knowsContainer, true)) lastPosition = position, lastAngles = angles;
    time += seconds;
    // With `recovery` 1, a step of 0.1 s removes a tenth of the amplitude. The clamp keeps a long
    // step from reversing its sign.
    amplitude *= 1 - clamp01(seconds * recovery);
    lean = amplitude * std::sin(2 * pi * speed * time);
    Vector3 velocity = (lastPosition - position) / seconds, turned = angles - lastAngles;
    // The velocity points against the movement, so the liquid lags behind. Each call adds at most
    // `maxWobble`: at 2 m/s and 0.03, the product 0.06 is cut to 0.03. The sum over several calls
    // may be larger.
    amplitude.x += clamp((velocity.x + 0.2f * turned.z) * maxWobble, -maxWobble, maxWobble);
    amplitude.y += clamp((velocity.z + 0.2f * turned.x) * maxWobble, -maxWobble, maxWobble);
    lastPosition = position, lastAngles = angles;
}

void Liquid::onEnable() {
    renderer = object().get<MeshRenderer>();
    world().part<DrawSources>().add(*this);
}
void Liquid::onDisable() {
    if (auto* sources = world().findPart<DrawSources>()) sources->remove(*this);
}

bool Liquid::measure() {
    Mesh* mesh = renderer->sharedMesh();
    if (measured == mesh && transformVersion == object().transformVersion()) return false;
    measured = mesh, transformVersion = object().transformVersion();
    const Matrix& m = object().matrix();
    lowest = 1e9f, highest = -1e9f;
    for (const Vector3& v : mesh->vertices) {
        // Only the world's vertical component is needed. The translation is left out, so the
        // heights are relative to the object's origin.
        float y = m[0].y * v.x + m[1].y * v.y + m[2].y * v.z;
        lowest = std::min(lowest, y), highest = std::max(highest, y);
    }
    return true;
}

void Liquid::onBeforeRender() {
    static const Property place("transformPosition"), height("_HeightFactor"), x("_WobbleX"), z("_WobbleZ");
    if (!renderer || !renderer->sharedMesh()) return;
    // `measure` comes first because it must refresh the heights whenever mesh or transform change.
    // The level is compared only if nothing else requires an update.
    if (!measure() && slosh.isCalm() && std::exchange(shownLevel, level) == level) return;
    slosh.advance(object(), world().clock.frameTime);
    PropertyBlock& block = renderer->writeBlock();
    block.setVector(place, Vector4(object().position(), 0));
    // An empty container shows no liquid, even while it is moved.
    float top = level <= 0 ? -1000 : lowest + (highest - lowest) * clamp01(level) - 0.001f;
    block.setFloat(height, top);
    block.setFloat(x, slosh.lean.x);
    block.setFloat(z, slosh.lean.y);
    cutSurface(top);
}

// Cuts the mesh at its level. The triangles between the cut's edges and their middle are the surface.
void Liquid::cutSurface(float height) {
    static thread_local std::vector<Vector3> edges, corners;
    static thread_local std::vector<uint32_t> indices;
    edges.clear(), corners.clear();
    // Keeps the slope below 1 however large the lean is: a lean of length 1 becomes 0.5, one of 3
    // becomes 0.75.
    const Vector2 tilt = slosh.lean / (1 + glm::length(slosh.lean));
    const Vector3 position = object().position();
    const Matrix& matrix = object().matrix();
    auto above = [&](const Vector3& p) {
        return p.y - position.y - height - dot(tilt, Vector2(p.x - position.x, p.z - position.z));
    };
    const Mesh& body = *renderer->sharedMesh();
    for (const Vector3& vertex : body.vertices) corners.push_back(transformPoint(matrix, vertex));
    auto triangles = body.triangles();
    for (size_t i = 0; i + 2 < triangles.size(); i += 3)
        for (size_t k = 0; k < 3; ++k) {
            const Vector3 &from = corners[triangles[i + k]], &to = corners[triangles[i + (k + 1) % 3]];
            float start = above(from), end = above(to);
            // A corner exactly on the plane counts as below, so a triangle yields either no
            // crossing or two. The list therefore consists of pairs. The signs differ, so the
            // divisor isn't zero; heights 1 and -3 cross at 0.25.
            if ((start > 0) != (end > 0)) edges.push_back(lerp(from, to, start / (start - end)));
        }
    Vector3 middle(0);
    // Without crossings the loop doesn't run, so nothing is divided by zero, and the surface ends
    // up empty.
    for (const Vector3& end : edges) middle += end / float(edges.size());
    if (!surface) {
        surface = make<Mesh>();
        surface->isDynamic = true;
    }
    auto& vertices = surface->vertices.write();
    vertices.clear();
    for (size_t i = 0; i + 1 < edges.size(); i += 2) vertices.insert(vertices.end(), {middle, edges[i], edges[i + 1]});
    surface->uv[1].write().assign(vertices.size(), Vector2(1)); // the shader's mark for the surface
    indices.resize(vertices.size());
    std::iota(indices.begin(), indices.end(), 0u);
    surface->setTriangles(indices);
}

void Liquid::draw(Camera&, DrawList& list) {
    if (!surface || surface->vertices.empty() || !renderer || !renderer->isActive()) return;
    DrawItem item;
    item.mesh = surface;
    item.material = renderer->sharedMaterial();
    item.block = renderer->findBlock(-1), item.slotBlock = renderer->findBlock(0);
    item.layer = uint8_t(object().layer());
    item.renderingLayers = renderer->renderingLayers;
    item.receiveShadows = renderer->receiveShadows;
    list.add(item);
}

}

using namespace engine;
// Only the settings are registered; `lean`, `amplitude` and `time` are left out as running state.
DESCRIBE(engine::Slosh, engine::Record) {
    field<&Self::maxWobble>("maxWobble");
    field<&Self::speed>("wobbleSpeed");
    FIELDS(recovery);
}
DESCRIBE(engine::Liquid, engine::Component) { FIELDS(level, slosh); }
