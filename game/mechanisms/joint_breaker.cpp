/*
 * Measures in each frame how far the object is from its starting local position, and breaks once
 * the limit is exceeded. The break event is raised once, with the primary hand.
 */
#include "game/mechanisms/joint_breaker.h"

#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void JointBreaker::onStart() {
    startPos = object().localPosition();
    theJoint = object().get<Joint>();
}
void JointBreaker::onFrame() {
    JointDistance = distance(object().localPosition(), startPos);
    if (!brokeJoint && JointDistance > BreakDistance) BreakJoint();
}

void JointBreaker::BreakJoint() {
    // Comes before the check for a hand, so the joint goes even if nobody holds the object; only
    // the event waits.
    if (DestroyJointOnBreak && theJoint) SceneObject::destroy(*theJoint);
    auto* item = object().get<Grabbable>();
    Grabber* hand = item ? item->GetPrimaryGrabber() : nullptr;
    if (!hand) return; // try again in the next frame, because the event needs a hand
    brokeJoint = true;
    OnBreakEvent.raise(hand);
}

}

DESCRIBE(Hestan::JointBreaker, Component) {
    FIELDS(BreakDistance, DestroyJointOnBreak);
    EVENTS(OnBreakEvent);
}
