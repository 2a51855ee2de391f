#include "engine/physics/wheel.h"

#include "engine/physics/inside.h"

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

// Returns the mass, in kilograms, that each of four wheels has to move along `direction` when they lift the vehicle or
// tilt it about one of its axes, whichever is easiest.
static float tiltedMass(const Body& body, const Vector3& wheel, const Vector3& direction) {
    btVector3 torque = bt(cross(wheel - body.worldCenterOfMass(), direction)); // of 1 newton
    const btRigidBody& rigid = body.inside().rigid;
    torque = torque * rigid.getWorldTransform().getBasis(); // about the vehicle's own axes
    btVector3 mobility = torque * torque * rigid.getInvInertiaDiagLocal();
    return 0.25f / std::max({1 / body.mass(), mobility.x(), mobility.y(), mobility.z()});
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
        // softened as far as the length of the step requires. Strong dampers may only take a part of the vehicle's
        // tilting speed in this step, because friction slows it, too; otherwise a narrow vehicle would keep shaking.
        float damper = suspensionSpring * step + suspensionDamper;
        float softening = damper * step / std::max(body->mass() / 4, 0.001f);
        damper = std::min(damper / (1 + softening), 0.7f * tiltedMass(*body, ground.point, object().up()) / step);
        float spring = suspensionSpring / (1 + softening);
        float load = std::max(0.0f, spring * (suspensionDistance - extension) - damper * dot(speed, object().up()));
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
    if (!isFinite(spin)) spin = 0; // otherwise one infinite torque would disable the wheel permanently
    angle = std::remainder(angle + spin * step, 2 * pi);
}

}
