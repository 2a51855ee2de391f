/*
 * Keeps the hand models that preview a grab point in step with its settings. Each function handles
 * one aspect (placement, fixed pose, automatic pose or animators) and reads the pose type or
 * offsets from the `GrabPoint` itself, so they can be called separately.
 */
#include "engine/animation/animator.h"
#include "engine/reflect/extend.h"
#include "game/grab/grab_point.h"
#include "game/hands/auto_poser.h"

using namespace engine;
using namespace Hestan;

// Names of hand models below a grab point that preview its pose. Scripts can update them with the functions below.
static constexpr const char* previewNames[] = {"LeftHandModelsEditorPreview", "RightHandModelsEditorPreview"};

static void UpdatePreviewTransforms(GrabPoint& point) {
    Vector3* offsets[] = {&point.previewModelOffsetLeft, &point.previewModelOffsetRight};
    for (int side = 0; side < 2; ++side) {
        // The offset cancels the grabber's own position on its controller: (0.01, 0, -0.02) gives
        // (-0.01, 0, 0.02). If no grabber is found, the stored offset stays and is still applied.
        if (SceneObject* grabber = point.world().find(side ? "RightController/Grabber" : "LeftController/Grabber"))
            *offsets[side] = -grabber->localPosition();
        if (SceneObject* preview = point.object().child(previewNames[side]))
            preview->setLocalPose(*offsets[side], noRotation);
    }
}

// Returns at most one poser per preview, and an empty list when there are no previews.
template <class Poser> static std::vector<Poser*> posersAt(GrabPoint& point) {
    std::vector<Poser*> found;
    for (const char* name : previewNames)
        if (SceneObject* preview = point.object().child(name))
            if (auto* poser = preview->inChildren<Poser>(true)) found.push_back(poser);
    return found;
}

static void UpdateHandPosePreview(GrabPoint& point) {
    if (point.handPoseType != HandPoseType::HandPose) return;
    for (HandPoser* poser : posersAt<HandPoser>(point)) poser->CurrentPose = point.SelectedHandPose;
}

static void UpdateAutoPoserPreview(GrabPoint& point) {
    bool automatic =
        point.handPoseType == HandPoseType::AutoPoseOnce || point.handPoseType == HandPoseType::AutoPoseContinuous;
    // Also writes false, so that changing to another pose type stops the continuous update.
    for (AutoPoser* poser : posersAt<AutoPoser>(point)) poser->UpdateContinuously = automatic;
}

static void UpdateChildAnimators(GrabPoint& point) {
    for (Animator* animator : point.object().allInChildren<Animator>(true)) {
        if (point.handPoseType == HandPoseType::AnimatorID) {
            animator->setEnabled(true);
            // Advances the animation by one frame's time per call, so calling this twice in a
            // frame plays it at double speed.
            if (animator->isActive()) animator->advance(point.world().clock.frameTime);
        } else if (point.handPoseType == HandPoseType::HandPose ? bool(point.SelectedHandPose)
                                                                : point.handPoseType != HandPoseType::None) {
            // Reached for a fixed pose only once one is selected, and for the remaining types
            // except `None`. In the other cases the animator keeps its state.
            animator->setEnabled(false);
        }
    }
}

// Scripts find the functions by these strings, so changing one breaks its callers.
EXTEND(Hestan::GrabPoint, Component) {
    extension<UpdatePreviewTransforms>("UpdatePreviewTransforms");
    extension<UpdateHandPosePreview>("UpdateHandPosePreview");
    extension<UpdateAutoPoserPreview>("UpdateAutoPoserPreview");
    extension<UpdateChildAnimators>("UpdateChildAnimators");
}
