#include "engine/graphics/camera.h"
#include "engine/physics/physics.h"
#include "engine/ui/event_system.h"

namespace engine {

Camera* PhysicsRaycaster::eventCamera() {
    auto* camera = object().get<Camera>();
    return camera ? camera : Camera::main();
}

void PhysicsRaycaster::raycast(PointerEvent& data, std::vector<PointerHit>& hits) {
    Camera* camera = data.cameraFor(eventCamera());
    if (!camera) return;
    Ray ray = camera->screenPointToRay({data.position, 0});
    std::array<Hit, 32> found;
    size_t count = world().part<Physics>().rayAll(ray.origin, ray.direction, found, camera->farClip,
                                                  eventMask & camera->cullingMask);
    for (size_t i = 0; i < count; ++i) {
        PointerHit hit;
        hit.gameObject = found[i].object();
        hit.module = this;
        hit.distance = found[i].distance;
        hit.worldPosition = found[i].point;
        hit.worldNormal = found[i].normal;
        hit.screenPosition = data.position;
        hits.push_back(hit);
    }
}

}

DESCRIBE(engine::PhysicsRaycaster, engine::Raycaster) { field<&Self::eventMask>("eventMask"); }
