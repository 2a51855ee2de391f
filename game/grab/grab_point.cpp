/*
 * Tells which hands a grab point accepts, and withdraws a grabbable's collider from the triggers
 * it had joined when its reference is destroyed.
 */
#include "game/grab/grab_point.h"

#include "engine/physics/collider.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabbables_in_trigger.h"

using namespace engine;

namespace Hestan {

bool GrabPoint::isFor(ControllerHand hand) const {
    // A hand that is neither right nor left is refused.
    return hand == ControllerHand::Right ? RightHandIsValid : hand == ControllerHand::Left && LeftHandIsValid;
}

void GrabbableReference::onDestroy() {
    Collider* collider = object().get<Collider>();
    if (!collider || !targetGrabbable) return;
    // Taking the list out first keeps the loop valid even if a removal changes the member.
    for (auto& reach : std::exchange(JoinGrabbablesInTrigger, {}))
        if (reach) reach->RemoveNearbyGrabbable(collider, targetGrabbable);
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabPoint, Component) {
    FIELDS(IsDynamic, handPoseType, SelectedHandPose, HandPose, LeftHandIsValid, RightHandIsValid, HandPosition,
           MaxDegreeDifferenceAllowed, IndexBlendMin, IndexBlendMax, ThumbBlendMin, ThumbBlendMax,
           previewModelOffsetLeft, previewModelOffsetRight, ShowAngleGizmo);
}
DESCRIBE(Hestan::GrabbableChild, Component) { field<&Self::ParentGrabbable>("ParentGrabbable"); }
DESCRIBE(Hestan::GrabbableReference, Component) {
    FIELDS(targetGrabbable);
    // Holds the triggers joined at run time, so it isn't stored.
    field<&Self::JoinGrabbablesInTrigger>("JoinGrabbablesInTrigger").isStored = false;
}
