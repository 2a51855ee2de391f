#pragma once

#include "engine/graphics/renderer.h"
#include "engine/input/input.h"
#include "engine/physics/joint.h"
#include "engine/ui/label.h"
#include "game/controls/controller_bindings.h"

// Small things that developers place in scenes.

// Where head and hands are, in letters.
class DebugPanelInfo : public engine::Component {
public:
    engine::Ref<engine::Label> headPosition, headRotation, leftHandPosition, leftHandRotation, rightHandPosition,
        rightHandRotation;
    engine::Ref<engine::SceneObject> root;
    void onFrame() override;
};

// Paints its renderer red.
class CheckDebugBuild : public engine::Component {
public:
    engine::Ref<engine::Renderer> checkRenderer;
    void onEnable() override;
};

// Shows the old mirror, the new one, or none; by buttons and keys.
class MirrorManager : public engine::Component {
public:
    engine::Ref<engine::SceneObject> oldMirror, newMirror;
    engine::Key keycode0 = engine::Key::Digit8, keycode1 = engine::Key::Digit4, keycode2 = engine::Key::Digit2;
    Hestan::ControllerBinding ButtonInput0 = Hestan::ControllerBinding::AButton,
                              ButtonInput1 = Hestan::ControllerBinding::BButton,
                              ButtonInput2 = Hestan::ControllerBinding::YButton;
    void onFrame() override;

private:
    bool isAsked(Hestan::ControllerBinding button, engine::Key key);
    void show(bool old, bool fresh);
};

// Lets a rope's links be tuned while it hangs.
class RopeDebugger : public engine::Component {
public:
    std::vector<engine::Ref<engine::ConfigurableJoint>> ropeJoints; // in order
    float angularDamper = 2, angularDrag = 0.05f;
    float verticalSpring = 5000, verticalDamper = 500;
    float mass = 1; // kilograms, of the first; each further one has 20 g more
    void onFrame() override;
};

// Draws where its object looks, for those who edit scenes.
class ShowForwardDir : public engine::Component {
public:
    void onFrame() override;
};

class SceneDebug : public engine::Component {};
