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

// Previews of the hands at this point, where a scene holds them.
static constexpr const char* previews[] = {"LeftHandModelsEditorPreview", "RightHandModelsEditorPreview"};

void GrabPoint::UpdatePreviewTransforms() {
    Vector3* offsets[] = {&previewModelOffsetLeft, &previewModelOffsetRight};
    for (int side = 0; side < 2; ++side) {
        if (!offsetFound)
            if (SceneObject* grabber = world().find(side ? "RightController/Grabber" : "LeftController/Grabber"))
                *offsets[side] = -grabber->localPosition();
        if (SceneObject* preview = object().child(previews[side])) preview->setLocalPose(*offsets[side], noRotation);
    }
}
// The posers stand on a later floor of this folder and are known by name.
static Component* poserUnder(SceneObject* preview, const char* type) {
    const Class* known = Class::find(type);
    return preview && known ? preview->inChildren(*known, true) : nullptr;
}
void GrabPoint::UpdateHandPosePreview() {
    if (handPoseType != HandPoseType::HandPose) return;
    for (const char* preview : previews)
        if (Component* poser = poserUnder(object().child(preview), "Hestan.HandPoser")) writeMember(*poser, "CurrentPose", SelectedHandPose);
}
void GrabPoint::UpdateAutoPoserPreview() {
    bool automatic = handPoseType == HandPoseType::AutoPoseOnce || handPoseType == HandPoseType::AutoPoseContinuous;
    for (const char* preview : previews)
        if (Component* poser = poserUnder(object().child(preview), "Hestan.AutoPoser"))
            writeMember(*poser, "UpdateContinuously", automatic);
}
void GrabPoint::UpdateChildAnimators() {
    const Class* type = Class::find("engine.Animator");
    if (!type) return;
    for (Component* animator : object().allInChildren(*type, true)) {
        if (handPoseType == HandPoseType::AnimatorID) {
            animator->setEnabled(true);
            if (animator->isActive()) {
                Value time(world().clock.frameTime);
                callMember(*animator, "Update", {&time, 1});
            }
        } else if (handPoseType == HandPoseType::HandPose ? bool(SelectedHandPose) : handPoseType != HandPoseType::None) {
            animator->setEnabled(false);
        }
    }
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
    method<&Self::UpdatePreviewTransforms>("UpdatePreviewTransforms");
    method<&Self::UpdateHandPosePreview>("UpdateHandPosePreview");
    method<&Self::UpdateAutoPoserPreview>("UpdateAutoPoserPreview");
    method<&Self::UpdateChildAnimators>("UpdateChildAnimators");
}
DESCRIBE(Hestan::GrabbableChild, Component) { field<&Self::ParentGrabbable>("ParentGrabbable"); }
DESCRIBE(Hestan::GrabbableReference, Component) {
    field<&Self::targetGrabbable>("targetGrabbable");
    field<&Self::JoinGrabbablesInTrigger>("JoinGrabbablesInTrigger").isStored = false;
}
