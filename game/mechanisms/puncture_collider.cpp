/*
 * Lets a sharp object stick in what it hits hard enough, slide along its own y axis and come out
 * again. A contact leads to `DoPuncture`, which puts a helper body between the two: a fixed joint
 * ties it to the struck object, and a joint limited along y ties it to this one. `onStep` then
 * measures the depth, shifts the anchor and releases the puncture if it is too deep or a partner
 * is gone. `HasPunctured` guards all of this and allows one puncture at a time.
 */
#include "game/mechanisms/puncture_collider.h"

#include "engine/physics/collider.h"

using namespace engine;

namespace Hestan {

void PunctureCollider::onStart() {
    col = object().get<Collider>();
    rigid = col ? col->body() : object().get<Body>();
    for (Collider* own : object().allInChildren<Collider>()) ownColliders.emplace_back(own);
    thisGrabbable = object().get<Grabbable>();
}

void PunctureCollider::onContactBegin(const Contact& contact) {
    if (HasPunctured || !isActive() || contact.points.empty() || !contact.collider) return;
    // Impulse over time gives the mean force: 3 in a step of 0.02 s makes 150. The negated
    // comparison below also rejects a result that is not a number.
    float force = length(contact.impulse) / world().clock.step;
    if (!(force > FRequiredPenetrationForce) || !CanPunctureObject(contact.object)) return;
    DoPuncture(contact.collider, contact.points[0].position);
    // `DoPuncture` does nothing if the collider has no body, so its success is tested here.
    Body* struck = HasPunctured ? contact.collider->body() : nullptr;
    if (!struck || !rigid || rigid->isKinematic()) return;
    // Remove the rebound; otherwise a heavy skewer would carry a rubber ball up to the ceiling.
    Vector3 back = normalized(contact.impulse);
    float speed = dot(rigid->velocity() - struck->velocity(), back);
    // If this body moves back at 2 m/s and the struck one at -1, `speed` is 3 and this body gets
    // -1, so they no longer part.
    if (speed > 0) rigid->setVelocity(rigid->velocity() - back * speed);
}

bool PunctureCollider::CanPunctureObject(SceneObject* go) {
    if (!go || go->isStatic) return false;
    auto* body = go->get<Body>();
    // An object without a body of its own passes, because its collider may belong to a body
    // elsewhere; `DoPuncture` tests that.
    return !body || !body->isKinematic();
}

// --- joining

void PunctureCollider::DoPuncture(Collider* colliderHit, const Vector3&) {
    Body* struck = colliderHit ? colliderHit->body() : nullptr;
    if (!struck || HasPunctured) return;
    PuncturedObject = struck->object();
    passing = {ownColliders, {colliderHit}};
    if (!jointHelper) makeHelper(struck->object());
    fj = struck->object().add<FixedJoint>();
    fj->setConnectedBody(jointHelper->get<Body>());
    HasPunctured = true;
}

void PunctureCollider::makeHelper(SceneObject& struck) {
    jointHelper = world().create("JointHelper");
    // The helper takes this object's rotation, so that the joint's free y axis runs along the
    // skewer.
    jointHelper->setPose(struck.position(), object().rotation());
    jointHelper->add<Body>();
    jointHelperJoint = jointHelper->add<ConfigurableJoint>();
    jointHelperJoint->setMotions(JointMotion::Locked, JointMotion::Locked);
    jointHelperJoint->yMotion = JointMotion::Limited;
    jointHelperJoint->setConnectedBody(rigid);
    // Must be read before `SetPenetration` moves the anchor, because all depths count from this
    // height.
    yPuncture = jointHelperJoint->connectedAnchor().y;
    yPunctureMin = yPuncture - MinPenetration;
    // Deeper means lower: from 0, depths of 0.01 and 0.2 give -0.01 and -0.2. So `yPunctureMax` is
    // the lower bound in `moveAnchor`.
    yPunctureMax = yPuncture - MaxPenetration;
    SetPenetration(MinPenetration);
}

void PunctureCollider::setAnchorHeight(float height) {
    jointHelperJoint->setAutomaticAnchor(false);
    Vector3 anchor = jointHelperJoint->connectedAnchor();
    jointHelperJoint->setConnectedAnchor({anchor.x, height, anchor.z});
}

void PunctureCollider::SetPenetration(float penetrationAmount) {
    if (jointHelperJoint) setAnchorHeight(yPuncture - clamp(penetrationAmount, MinPenetration, MaxPenetration));
}

void PunctureCollider::ReleasePuncture() {
    if (HasPunctured) {
        passing.end();
        // The joint may already be gone along with the struck object.
        if (fj) SceneObject::destroyNow(*fj);
        if (jointHelper) jointHelper->destroyNow();
    }
    PuncturedObject = nullptr;
    HasPunctured = false;
}

// --- each step

void PunctureCollider::onStep() {
    // The depth comes first, because the steps after it use it.
    UpdatePunctureValue();
    CheckBreakDistance();
    CheckPunctureRelease();
    AdjustJointMass();
    ApplyResistanceForce();
    if (jointHelperJoint) TargetDistance = distance(jointHelperJoint->targetPosition, jointHelper->position());
}

void PunctureCollider::UpdatePunctureValue() {
    if (!HasPunctured) PunctureValue = 0;
    if (!HasPunctured || !PuncturedObject || !jointHelper) return;
    float above = object().directionToLocal(jointHelper->position() - PuncturedObject->position()).y;
    // The joints hardly give way, so a hand that holds the punctured object pulls it by the hand's own distance.
    if (auto* item = PuncturedObject->get<Grabbable>(); item && item->BeingHeld)
        above -= object().directionToLocal(item->GetGrabbersAveragedPosition() - item->object().position()).y;
    // Below 0.0001 the offset counts as noise; up to 0.001 it is reported but doesn't move the
    // anchor.
    PunctureValue = std::abs(above) < 0.0001f ? 0 : -above;
    if (above < -0.001f) MovePunctureUp();
    else if (above > 0.001f) MovePunctureDown();
}

void PunctureCollider::moveAnchor(float direction) {
    if (jointHelperJoint)
        setAnchorHeight(
            clamp(jointHelperJoint->connectedAnchor().y + direction * world().clock.step, yPunctureMax, yPunctureMin));
}

void PunctureCollider::CheckBreakDistance() {
    // A `BreakDistance` of 0 means that the puncture never breaks by depth.
    if (BreakDistance != 0 && HasPunctured && PunctureValue > BreakDistance) ReleasePuncture();
}
void PunctureCollider::CheckPunctureRelease() {
    if (HasPunctured && (!PuncturedObject || !jointHelper)) ReleasePuncture();
}

void PunctureCollider::AdjustJointMass() {
    if (!thisGrabbable || !jointHelperJoint) return;
    jointHelperJoint->massScale = 1;
    // Prevents a heavy object from dragging the hand along.
    jointHelperJoint->connectedMassScale = HasPunctured && isHeld() ? 0.0001f : 1;
}

void PunctureCollider::ApplyResistanceForce() {
    float change = previousPunctureValue - PunctureValue;
    if (HasPunctured && isHeld() && rigid && std::abs(change) > 0.0001f)
        rigid->addRelativeForce(rigid->object().up() * change, ForceMode::VelocityChange);
    // Starting from 0 after a release keeps the old depth out of the next puncture's first change.
    previousPunctureValue = HasPunctured ? PunctureValue : 0;
}

}

using namespace Hestan;
DESCRIBE(Hestan::PunctureCollider, Component) {
    FIELDS(FRequiredPenetrationForce, MinPenetration, MaxPenetration, BreakDistance);
}
