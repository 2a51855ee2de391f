#include "game/grab/grab_point.h"

#include "engine/physics/collider.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabbables_in_trigger.h"

using namespace engine;

namespace Hestan {

bool GrabPoint::isFor(ControllerHand hand) const {
    return hand == ControllerHand::Right ? RightHandIsValid : hand == ControllerHand::Left && LeftHandIsValid;
}

void GrabbableReference::onDestroy() {
    Collider* collider = object().get<Collider>();
    if (!collider || !targetGrabbable) return;
    for (auto& reach : std::exchange(JoinGrabbablesInTrigger, {}))
        if (reach) reach->RemoveNearbyGrabbable(collider, targetGrabbable);
}

}

using namespace Hestan;
DESCRIBE(Hestan::GrabPoint, Component) {
    field<&Self::IsDynamic>("IsDynamic");
    field<&Self::handPoseType>("handPoseType");
    field<&Self::SelectedHandPose>("SelectedHandPose");
    field<&Self::HandPose>("HandPose");
    field<&Self::LeftHandIsValid>("LeftHandIsValid");
    field<&Self::RightHandIsValid>("RightHandIsValid");
    field<&Self::HandPosition>("HandPosition");
    field<&Self::MaxDegreeDifferenceAllowed>("MaxDegreeDifferenceAllowed");
    field<&Self::IndexBlendMin>("IndexBlendMin");
    field<&Self::IndexBlendMax>("IndexBlendMax");
    field<&Self::ThumbBlendMin>("ThumbBlendMin");
    field<&Self::ThumbBlendMax>("ThumbBlendMax");
    field<&Self::previewModelOffsetLeft>("previewModelOffsetLeft");
    field<&Self::previewModelOffsetRight>("previewModelOffsetRight");
    field<&Self::ShowAngleGizmo>("ShowAngleGizmo");
}
DESCRIBE(Hestan::GrabbableChild, Component) { field<&Self::ParentGrabbable>("ParentGrabbable"); }
DESCRIBE(Hestan::GrabbableReference, Component) {
    field<&Self::targetGrabbable>("targetGrabbable");
    field<&Self::JoinGrabbablesInTrigger>("JoinGrabbablesInTrigger").isStored = false;
}
