/*
 * Feeds live state into debugging aids: text labels, a red material, mirrors, rope joints and a
 * drawn ray. Apart from the material, which is set on enabling, the work is repeated in every
 * frame. The components share no state. Labels, mirrors, the renderer and joints may be missing,
 * and are then skipped.
 */
#include "game/player/debug_components.h"

#include "engine/graphics/line.h"
#include "game/controls/input_bridge.h"

using namespace engine;
using Hestan::ControllerHand;
using Hestan::InputBridge;

void DebugPanelInfo::onFrame() {
    auto show = [](Label* label, const Vector3& place) {
        if (label) label->setText(format("({0:F2}, {1:F2}, {2:F2})", place.x, place.y, place.z));
    };
    InputBridge& input = InputBridge::Instance();
    show(headPosition, input.GetHMDLocalPosition());
    show(leftHandPosition, input.GetControllerLocalPosition(ControllerHand::Left));
    show(rightHandPosition, input.GetControllerLocalPosition(ControllerHand::Right));
}

void CheckDebugBuild::onEnable() {
    if (Material* material = checkRenderer ? checkRenderer->sharedMaterial() : nullptr)
        material->setColor("_BaseColor", {1, 0, 0, 1});
}

// A controller button counts in each frame while it is held, but a key only in the frame in which
// it goes down. Repeated calls make no difference, because `show` sets fixed states instead of
// toggling.
bool MirrorManager::isPressed(Hestan::ControllerBinding button, Key key) {
    bool isHeld =
        button != Hestan::ControllerBinding::None && InputBridge::Instance().GetControllerBindingValue(button);
    return isHeld || world().part<Input>().keys.wentDown(key);
}

void MirrorManager::show(bool old, bool fresh) {
    if (oldMirror) oldMirror->setActive(old);
    if (newMirror) newMirror->setActive(fresh);
}

// The last pressed input in this order wins: with the first and the third in one frame, both
// mirrors end up off.
void MirrorManager::onFrame() {
    if (isPressed(ButtonInput0, keycode0)) show(true, false);
    if (isPressed(ButtonInput1, keycode1)) show(false, true);
    if (isPressed(ButtonInput2, keycode2)) show(false, false);
}

void RopeDebugger::onFrame() {
    for (size_t i = 0; i < ropeJoints.size(); ++i) {
        ConfigurableJoint* joint = ropeJoints[i];
        if (!joint) continue;
        joint->angularXDrive.damper = angularDamper;
        // Copies the whole drive, so the X axis also determines the spring of Y and Z, not just
        // the damper.
        joint->angularYZDrive = joint->angularXDrive;
        joint->linearLimitSpring = {verticalSpring, verticalDamper};
        if (Body* body = joint->body()) {
            body->setAngularDamping(angularDrag);
            // `i` also counts missing joints, so a gap doesn't shift the masses: with `mass` 1,
            // index 5 gets 1.1 kg.
            body->setMass(mass + 0.02f * float(i));
        }
    }
}

void ShowForwardDir::onFrame() { debugRay(object().position(), object().forward() * 2.0f, {0, 0, 1, 1}); }

DESCRIBE(DebugPanelInfo, Component) {
    FIELDS(headPosition, headRotation, leftHandPosition, leftHandRotation, rightHandPosition, rightHandRotation, root);
}
DESCRIBE(CheckDebugBuild, Component) { field<&Self::checkRenderer>("checkRenderer"); }
DESCRIBE(MirrorManager, Component) {
    FIELDS(oldMirror, newMirror, keycode0, keycode1, keycode2, ButtonInput0, ButtonInput1, ButtonInput2);
}
DESCRIBE(RopeDebugger, Component) {
    FIELDS(ropeJoints, angularDamper, angularDrag, verticalSpring, verticalDamper, mass);
}
DESCRIBE(ShowForwardDir, Component) {}
DESCRIBE(SceneDebug, Component) {}
