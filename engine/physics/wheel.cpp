#include "engine/physics/wheel.h"

#include "engine/physics/inside.h"
#include "engine/physics/selective_queries.h"

#include <algorithm>
#include <cmath>
#include <utility>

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

// Returns the mass in kilograms that a force at this point has to move. It is smaller than the body's mass, because the
// body also rotates.
static float movedMass(const Body& body, const Vector3& point, const Vector3& direction) {
    btVector3 torque = bt(cross(point - body.worldCenterOfMass(), direction)); // of 1 newton
    const btRigidBody& rigid = body.inside().rigid;
    return 1 / (1 / body.mass() + float(torque.dot(rigid.getInvInertiaTensorWorld() * torque)));
}

// Returns the mean velocity of a point of the ground. Objects that are moved in frames move unevenly from step to step.
static Vector3 groundVelocity(const Hit& ground) {
    if (!ground.body()) return Vector3(0);
    const BodyState& state = ground.body()->inside();
    Velocity velocity = state.surfaceVelocity();
    return of(velocity.linear + velocity.angular.cross(bt(ground.point) - state.rigid.getWorldTransform().getOrigin()));
}

void WheelCollider::onStep() {
    Body* body = object().inParents<Body>();
    float step = world().clock.delta();
    if (!body || body->isKinematic() || !(step > 0) || !(radius > 0) || !(mass > 0)) return;
    Vector3 top = object().toWorld(center), down = -object().up();
    // The nearest ground that doesn't belong to the vehicle.
    Hit ground = nearestHit(top, down, suspensionDistance + radius, defaultLayers,
                            [&](Collider& c) { return c.body() != body; });

    grounded = bool(ground);
    if (!std::exchange(placed, true)) share = 1 / float(body->object().allInChildren<WheelCollider>().size());
    extension = grounded ? std::clamp(ground.distance - radius, 0.0f, suspensionDistance) : suspensionDistance;

    float inertia = mass * radius * radius / 2, driveForce = 0, resistance = 0; // kg m², newtons, newton metres
    if (grounded) {
        Vector3 normal = ground.normal,
                heading =
                    normalized(projectOnPlane(object().rotation() * (angleAxis(steerAngle, up) * forward), normal));
        Vector3 sideways = cross(normal, heading), speed = body->velocityAt(ground.point) - groundVelocity(ground);
        // The suspension carries nothing at full extension, and more the further it is compressed. Springs and dampers
        // are limited to what the vehicle can follow within a step; otherwise it would keep shaking.
        float liftedMass = share * movedMass(*body, ground.point, object().up()),
              spring = std::min(suspensionSpring, liftedMass / (step * step)),
              damper = std::min(suspensionDamper + spring * step, liftedMass / step);
        float load = std::max(0.0f, spring * (suspensionDistance - extension) - damper * dot(speed, object().up()));
        // Friction that would stop the tyre's slip within this step, limited by the load.
        float drivenMass = share * movedMass(*body, ground.point, heading),
              heldMass = share * movedMass(*body, ground.point, sideways);
        bool isLocked = spin == 0 && brakeTorque > 0; // a braked wheel doesn't roll
        Vector3 returnVelocity =
            creepOffset(ground, speed, isLocked ? Vector3(0) : heading) * (-0.3f / step); // metres per second
        float slip = spin * radius - dot(speed, heading) + dot(returnVelocity, heading);
        float stoppingForce = slip / (step * (1 / drivenMass + (isLocked ? 0 : radius * radius / inertia)));
        driveForce = std::clamp(stoppingForce, -forwardGrip * load, forwardGrip * load);
        float holdingForce = (dot(returnVelocity, sideways) - dot(speed, sideways)) * heldMass / step,
              sideForce = std::clamp(holdingForce, -sidewaysGrip * load, sidewaysGrip * load);
        if ((isLocked && driveForce != stoppingForce) || sideForce != holdingForce) groundObject = nullptr; // sliding
        Vector3 force = normal * load + heading * driveForce + sideways * sideForce;
        body->addForceAt(force, ground.point);
        // The object below carries the vehicle. Light ones get less; otherwise a ball would shoot away from the tyre.
        constexpr float maxAcceleration = 50; // metres per second squared
        if (Body* carrier = ground.body())
            carrier->addForceAt(clampLength(-force, maxAcceleration * carrier->mass()), ground.point);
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
