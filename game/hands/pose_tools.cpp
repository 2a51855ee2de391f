/*
 * Removes joint markers, recognises fingertips and saves the current hand pose on a key press.
 * SavePoseBinding enables its input at the start, then polls it in onFrame and shows the key in
 * onGui.
 */
#include "game/hands/pose_tools.h"

#include "engine/ui/on_screen.h"

using namespace engine;

namespace Hestan {

void destroyEditorHandles(SceneObject& below) {
    for (auto* handle : below.allInChildren<EditorHandle>(true)) SceneObject::destroyNow(*handle);
}
// A joint without children counts, unless it is this object or directly below it: in hand > index
// > end, `end` is a tip, but a childless palm directly below the hand is not.
bool SkeletonVisualizer::IsTipOfBone(SceneObject& fingerJoint) const {
    return fingerJoint.children().empty() && &fingerJoint != &object() && fingerJoint.parent() != &object();
}

void SavePoseBinding::onStart() {
    // Replaces a stored reference, even with null if this object has no poser.
    handPoser = object().get<HandPoser>();
    if (SaveInput) SaveInput->enable();
}

void SavePoseBinding::onFrame() {
    if (!SaveInput || !SaveInput->wasPerformed() || !handPoser) return;
    handPoser->CreateUniquePose(SaveNamePrefix);
    logInfo("Created Hand Pose with prefix {0}", SaveNamePrefix);
}

void SavePoseBinding::onGui() {
    if (ShowKeybindingToolTip && SaveInput)
        world().part<OnScreen>().box({20, 20, 480, 24},
                                     format("Press '<b>{0}</b>' to save the current hand pose", SaveInput->path()));
}

}

using namespace Hestan;
DESCRIBE(Hestan::EditorHandle, Component) { FIELDS(ShowTransformName, Radius, BaseColor); }
DESCRIBE(Hestan::SkeletonVisualizer, Component) {
    FIELDS(ShowGizmos, JointRadius, BoneThickness, GizmoColor, ShowTransformNames);
}
DESCRIBE(Hestan::SavePoseBinding, Component) { FIELDS(SaveInput, SaveNamePrefix, ShowKeybindingToolTip, handPoser); }
