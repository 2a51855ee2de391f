#include "engine/physics/wheel.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE(engine::WheelCollider, engine::Component) {
    FIELDS(center, radius, suspensionDistance, suspensionSpring, suspensionDamper, sidewaysGrip, forwardGrip,
           motorTorque, brakeTorque, steerAngle, mass, damping, rollingResistance);
    PROPERTIES(isGrounded, rpm);
}

namespace engine {

Pose WheelCollider::pose(float extension) const {
    Vector3 at = object().toWorld(center) - object().up() * extension;
    return {at, object().rotation() * angleAxis(steerAngle, up) * angleAxis(angle * toDegrees, right)};
}
Pose WheelCollider::worldPose() const { return pose(placed ? extension : suspensionDistance / 2); }

// Returns the offset by which the tyre has crept from the point where it came to rest. Friction alone doesn't bring it
// back, because it only stops motion. Movement along `rolls`, the direction in which the wheel rolls, doesn't count.
Vector3 WheelCollider::creepOffset(const Hit& ground, const Vector3& speed, const Vector3& rolls) {
    constexpr float standing = 0.5f; // metres per second
    SceneObject& on = *ground.object();
    if (groundObject != &on || length(speed) > standing) groundPoint = on.toLocal(ground.point);
    groundObject = on;
    Vector3 off = projectOnPlane(ground.point - on.toWorld(groundPoint), ground.normal);
    if (isZero(rolls)) return off;
    off -= rolls * dot(off, rolls);
    groundPoint = on.toLocal(ground.point - off);
    return off;
}

void WheelCollider::onStep() {
    Body* body = object().inParents<Body>();
    float step = world().clock.delta();
    if (!body || body->isKinematic() || !(step > 0) || !(radius > 0) || !(mass > 0)) return;
    Vector3 top = object().toWorld(center), down = -object().up();
    // The nearest ground that doesn't belong to the vehicle.
    Hit hits[16], ground;
    size_t count =
        world().part<Physics>().rayAll(top, down, hits, suspensionDistance + radius, defaultLayers, Triggers::Ignore);
    for (size_t i = 0; i < count; ++i)
        if (hits[i].body() != body && (!ground || hits[i].distance < ground.distance)) ground = hits[i];

    grounded = bool(ground);
    placed = true;
    extension = grounded ? std::clamp(ground.distance - radius, 0.0f, suspensionDistance) : suspensionDistance;

    float inertia = mass * radius * radius / 2, driveForce = 0, resistance = 0; // kg m², newtons, newton metres
    if (grounded) {
        Vector3 normal = ground.normal,
                heading =
                    normalized(projectOnPlane(object().rotation() * (angleAxis(steerAngle, up) * forward), normal));
        Vector3 sideways = cross(normal, heading), speed = body->velocityAt(ground.point);
        if (ground.body()) speed -= ground.body()->velocityAt(ground.point);
        // The suspension carries nothing at full extension, and more the further it is compressed. Stiff springs are
        // softened as far as the length of the step requires.
        float compression = suspensionDistance - extension - dot(speed, object().up()) * step;
        float softening = (suspensionSpring * step + suspensionDamper) * step / std::max(body->mass() / 4, 0.001f);
        float load = std::max(0.0f, (suspensionSpring * compression - suspensionDamper * dot(speed, object().up())) /
                                        (1 + softening));
        // Friction that would stop the tyre's slip within this step, limited by the load. It acts low on the vehicle,
        // which tilts more easily than it slides, so only a third of the mass has to be stopped.
        float supportedMass = 0.3f * load / std::max(engine::length(world().part<Physics>().gravity), 0.1f);
        bool isLocked = spin == 0 && brakeTorque > 0; // a braked wheel doesn't roll
        Vector3 returnVelocity =
            creepOffset(ground, speed, isLocked ? Vector3(0) : heading) * (-0.3f / step); // metres per second
        float slip = spin * radius - dot(speed, heading) + dot(returnVelocity, heading);
        float stoppingForce =
            slip / (step * (1 / std::max(supportedMass, 0.001f) + (isLocked ? 0 : radius * radius / inertia)));
        driveForce = std::clamp(stoppingForce, -forwardGrip * load, forwardGrip * load);
        float holdingForce = (dot(returnVelocity, sideways) - dot(speed, sideways)) * supportedMass / step,
              sideForce = std::clamp(holdingForce, -sidewaysGrip * load, sidewaysGrip * load);
        if ((isLocked && driveForce != stoppingForce) || sideForce != holdingForce) groundObject = nullptr; // sliding
        body->addForceAt(normal * load + heading * driveForce + sideways * sideForce, ground.point);
        resistance = rollingResistance * load * radius;
    }
    spin += (motorTorque - driveForce * radius) / inertia * step;
    spin /= 1 + damping * step;
    float brake = (brakeTorque + resistance) / inertia * step;
    spin = std::abs(spin) <= brake ? 0 : spin - std::copysign(brake, spin);
    angle = std::remainder(angle + spin * step, 2 * pi);
}

}
