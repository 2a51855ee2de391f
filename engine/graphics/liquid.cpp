#include "engine/graphics/liquid.h"

#include "engine/reflect/describe.h"
#include "engine/scene/world.h"

namespace engine {

void Slosh::advance(const SceneObject& container, float seconds) {
    if (seconds <= 0) return;
    Vector3 position = container.position(), angles = container.eulerAngles();
    if (!std::exchange(knowsContainer, true)) lastPosition = position, lastAngles = angles;
    time += seconds;
    amplitude *= 1 - clamp01(seconds * recovery);
    lean = amplitude * std::sin(2 * pi * speed * time);
    Vector3 velocity = (lastPosition - position) / seconds, turned = angles - lastAngles;
    amplitude.x += clamp((velocity.x + 0.2f * turned.z) * maxWobble, -maxWobble, maxWobble);
    amplitude.y += clamp((velocity.z + 0.2f * turned.x) * maxWobble, -maxWobble, maxWobble);
    lastPosition = position, lastAngles = angles;
}

void Liquid::onEnable() { renderer = object().get<MeshRenderer>(); }

bool Liquid::measure() {
    Mesh* mesh = renderer->sharedMesh();
    if (measured == mesh && transformVersion == object().transformVersion()) return false;
    measured = mesh, transformVersion = object().transformVersion();
    const Matrix& m = object().matrix();
    lowest = 1e9f, highest = -1e9f;
    for (const Vector3& v : mesh->vertices) {
        float y = m[0].y * v.x + m[1].y * v.y + m[2].y * v.z;
        lowest = std::min(lowest, y), highest = std::max(highest, y);
    }
    return true;
}

void Liquid::onBeforeRender() {
    static const Property place("transformPosition"), height("_HeightFactor"), x("_WobbleX"), z("_WobbleZ");
    if (!renderer || !renderer->sharedMesh()) return;
    if (!measure() && slosh.isCalm() && std::exchange(shownLevel, level) == level) return;
    slosh.advance(object(), world().clock.frameTime);
    PropertyBlock& block = renderer->writeBlock();
    block.setVector(place, Vector4(object().position(), 0));
    // An empty container shows no liquid, even while it is moved.
    block.setFloat(height, level <= 0 ? -1000 : lowest + (highest - lowest) * clamp01(level) - 0.001f);
    block.setFloat(x, slosh.lean.x);
    block.setFloat(z, slosh.lean.y);
}

}

using namespace engine;
DESCRIBE(engine::Slosh, engine::Record) {
    field<&Self::maxWobble>("maxWobble");
    field<&Self::speed>("wobbleSpeed");
    FIELDS(recovery);
}
DESCRIBE(engine::Liquid, engine::Component) { FIELDS(level, slosh); }
