/*
 * Declares the components for authoring hand poses: a marker with its drawing settings, a
 * visualizer that can clear the markers below its own object, and a binding that turns an input
 * into a saved pose.
 */
#pragma once

#include "engine/input/action.h"
#include "game/hands/hand_poser.h"

// Tools for recording poses.
namespace Hestan {

// Marks a joint for authoring tools.
class EditorHandle : public engine::Component {
public:
    bool ShowTransformName = false;
    float Radius = 0.000875f;
    engine::Color BaseColor{1, 1, 1, 0.1f};
};
void destroyEditorHandles(engine::SceneObject& below);

class SkeletonVisualizer : public engine::Component {
public:
    bool ShowGizmos = true;
    float JointRadius = 0.00875f, BoneThickness = 3;
    engine::Color GizmoColor{1, 1, 1, 0.5f};
    bool ShowTransformNames = false, isQuiting = false;

    // Virtual, so a skeleton with another hierarchy can use its own rule.
    virtual bool IsTipOfBone(engine::SceneObject& fingerJoint) const;
    void ResetEditorHandles() { destroyEditorHandles(object()); }
    void onQuit() override { isQuiting = true; }
};

// Saves the hand's pose when `SaveInput` is triggered.
class SavePoseBinding : public engine::Component {
public:
    // May be null: then nothing is saved and no hint is shown.
    engine::Keep<engine::InputAction> SaveInput;
    std::string SaveNamePrefix = "HandPose";
    bool ShowKeybindingToolTip = true;
    // Found by onStart on the same object; without it the input has no effect.
    engine::Ref<HandPoser> handPoser;
    void onStart() override;
    void onFrame() override;
    void onGui() override;
};

}
