/*
 * Places a sliding part on its tool: frames set only the displayed pose, while physics steps set
 * the body's pose and velocities.
 */
#include "game/weapons/sliding_part.h"

using namespace engine;

namespace Hestan {

void showOnTool(SceneObject& part, const Pose& local) {
    Pose pose = local;
    if (SceneObject* tool = part.parent()) pose = {tool->toWorld(local.position), tool->rotation() * local.rotation};
    part.showAt(pose.position, pose.rotation);
}

void putOnTool(Body& part, Body* tool, const Pose& local, const Vector3& axis) {
    SceneObject& object = part.object();
    bool isOff = distance(object.localPosition(), local.position) > 0.0001f ||
                 angle(object.localRotation(), local.rotation) > 0.05f;
    // Written only when necessary, so that a tool on a table can sleep.
    if (isOff) object.setLocalPose(local.position, local.rotation);
    if (!tool || part.isKinematic() || tool->isSleeping()) return;
    Vector3 toolVelocity = tool->velocityAt(part.worldCenterOfMass());
    Vector3 freeAxis = object.parent() ? object.parent()->directionToWorld(axis) : axis;
    // Keeps the part's speed relative to the tool only along the axis. With the tool at (1, 0, 0),
    // the part at (1, 2, 3) and z as the axis, the result is (1, 0, 3). A zero axis leaves just
    // the tool's velocity.
    part.setVelocity(toolVelocity + freeAxis * dot(part.velocity() - toolVelocity, freeAxis));
    part.setAngularVelocity(tool->angularVelocity());
}

}
