/*
 * Keeps a sliding part at its place on a tool, for display within a frame and for its body within
 * a step.
 */
#include "game/weapons/on_tool.h"

using namespace engine;

namespace Hestan {

void showOnTool(SceneObject& part, const Pose& local) {
    Pose place = local;
    if (SceneObject* tool = part.parent()) place = {tool->toWorld(local.position), tool->rotation() * local.rotation};
    part.showAt(place.position, place.rotation);
}
void putOnTool(Body& part, Body* tool, const Pose& local, const Vector3& axis) {
    SceneObject& object = part.object();
    bool isOff = distance(object.localPosition(), local.position) > 0.0001f ||
                 angle(object.localRotation(), local.rotation) > 0.05f;
    if (isOff) object.setLocalPose(local.position, local.rotation); // else a tool on a table could never sleep
    if (!tool || part.isKinematic() || tool->isSleeping()) return;
    Vector3 along = tool->velocityAt(part.worldCenterOfMass());
    // Of the part's velocity relative to the tool, only the share along the axis remains. With a
    // tool at rest and the axis up, (1, -2, 0) becomes (0, -2, 0). A zero axis leaves just the
    // tool's velocity.
    Vector3 way = object.parent() ? object.parent()->directionToWorld(axis) : axis;
    part.setVelocity(along + way * dot(part.velocity() - along, way));
    part.setAngularVelocity(tool->angularVelocity());
}

}
