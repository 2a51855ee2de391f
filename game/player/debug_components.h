#pragma once

#include "engine/graphics/renderer.h"
#include "engine/input/input.h"
#include "engine/physics/joint.h"
#include "engine/ui/label.h"
#include "game/controls/controller_bindings.h"

// Small debugging components that developers place in scenes.

// Shows the positions of head and hands as text. The labels for rotations stay empty.
class DebugPanelInfo : public engine::Component {
public:
    engine::Ref<engine::Label> headPosition, headRotation, leftHandPosition, leftHandRotation, rightHandPosition,
        rightHandRotation;
    engine::Ref<engine::SceneObject> root;
    void onFrame() override;
};

// Colours `checkRenderer` red.
class CheckDebugBuild : public engine::Component {
public:
    engine::Ref<engine::Renderer> checkRenderer;
    void onEnable() override;
};

// Switches between the old mirror, the new one and none, by buttons and keys.
class MirrorManager : public engine::Component {
public:
    engine::Ref<engine::SceneObject> oldMirror, newMirror;
    engine::Key keycode0 = engine::Key::Digit8, keycode1 = engine::Key::Digit4, keycode2 = engine::Key::Digit2;
    Hestan::ControllerBinding ButtonInput0 = Hestan::ControllerBinding::AButton,
                              ButtonInput1 = Hestan::ControllerBinding::BButton,
                              ButtonInput2 = Hestan::ControllerBinding::YButton;
    void onFrame() override;

private:
    bool isPressed(Hestan::ControllerBinding button, engine::Key key);
    void show(bool old, bool fresh);
};

// Applies its settings to the joints of a rope in each frame, for tuning.
class RopeDebugger : public engine::Component {
public:
    std::vector<engine::Ref<engine::ConfigurableJoint>> ropeJoints; // in the rope's order
    float angularDamper = 2, angularDrag = 0.05f;
    float verticalSpring = 5000, verticalDamper = 500;
    float mass = 1; // kilograms of the first link; each further one weighs 20 g more
    void onFrame() override;
};

// Draws the forward direction of its object, for debugging.
class ShowForwardDir : public engine::Component {
public:
    void onFrame() override;
};

class SceneDebug : public engine::Component {};
