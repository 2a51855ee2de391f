#include "engine/physics/wheel.h"

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE(engine::WheelCollider, engine::Component) {
    field<&Self::center>("center");
    field<&Self::radius>("radius");
    field<&Self::suspensionDistance>("suspensionDistance");
    field<&Self::suspensionSpring>("suspensionSpring");
    field<&Self::suspensionDamper>("suspensionDamper");
    field<&Self::sidewaysGrip>("sidewaysGrip");
    field<&Self::forwardGrip>("forwardGrip");
    field<&Self::motorTorque>("motorTorque");
    field<&Self::brakeTorque>("brakeTorque");
    field<&Self::steerAngle>("steerAngle");
    field<&Self::mass>("mass");
    field<&Self::damping>("damping");
    field<&Self::rollingResistance>("rollingResistance");
    property<&Self::isGrounded>("isGrounded");
    property<&Self::rpm>("rpm");
}

namespace engine {

Pose WheelCollider::pose(float extension) const {
    Vector3 at = object().toWorld(center) - object().up() * extension;
    return {at, object().rotation() * angleAxis(steerAngle, up) * angleAxis(turned * toDegrees, right)};
}
Pose WheelCollider::worldPose() const { return pose(placed ? extension : suspensionDistance / 2); }

// Returns how far the tyre has crept from the point where it came to stand, because friction alone only stops motion.
// It may roll along `rolls`.
Vector3 WheelCollider::offHold(const Hit& ground, const Vector3& speed, const Vector3& rolls) {
    constexpr float standing = 0.5f; // metres per second
    SceneObject& on = *ground.object();
    if (hold != &on || length(speed) > standing) holdPoint = on.toLocal(ground.point);
    hold = on;
    Vector3 off = projectOnPlane(ground.point - on.toWorld(holdPoint), ground.normal);
    if (isZero(rolls)) return off;
    off -= rolls * dot(off, rolls);
    holdPoint = on.toLocal(ground.point - off);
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

    float inertia = mass * radius * radius / 2, push = 0, resistance = 0; // newton metres
    if (grounded) {
        Vector3 onto = ground.normal,
                ahead = normalized(projectOnPlane(object().rotation() * (angleAxis(steerAngle, up) * forward), onto));
        Vector3 aside = cross(onto, ahead), speed = body->velocityAt(ground.point);
        if (ground.body()) speed -= ground.body()->velocityAt(ground.point);
        // The suspension carries nothing at full extension, and more the further it is compressed. Stiff springs are
        // softened as far as the length of the step requires.
        float pressed = suspensionDistance - extension - dot(speed, object().up()) * step;
        float stiff = (suspensionSpring * step + suspensionDamper) * step / std::max(body->mass() / 4, 0.001f);
        float load =
            std::max(0.0f, (suspensionSpring * pressed - suspensionDamper * dot(speed, object().up())) / (1 + stiff));
        // Friction that would stop the tyre's slip within this step, limited by the load. It acts low on the vehicle,
        // which tilts more easily than it slides, so only a third of the mass has to be stopped.
        float share = 0.3f * load / std::max(engine::length(world().part<Physics>().gravity), 0.1f);
        bool held = spin == 0 && brakeTorque > 0; // a braked wheel doesn't roll
        Vector3 back = offHold(ground, speed, held ? Vector3(0) : ahead) * (-0.3f / step); // metres per second
        float slip = spin * radius - dot(speed, ahead) + dot(back, ahead);
        float stop = slip / (step * (1 / std::max(share, 0.001f) + (held ? 0 : radius * radius / inertia)));
        push = std::clamp(stop, -forwardGrip * load, forwardGrip * load);
        float stay = (dot(back, aside) - dot(speed, aside)) * share / step,
              side = std::clamp(stay, -sidewaysGrip * load, sidewaysGrip * load);
        if ((held && push != stop) || side != stay) hold = nullptr; // it slides
        body->addForceAt(onto * load + ahead * push + aside * side, ground.point);
        resistance = rollingResistance * load * radius;
    }
    spin += (motorTorque - push * radius) / inertia * step;
    spin /= 1 + damping * step;
    float brake = (brakeTorque + resistance) / inertia * step;
    spin = std::abs(spin) <= brake ? 0 : spin - std::copysign(brake, spin);
    turned = std::remainder(turned + spin * step, 2 * pi);
}

}
