/*
 * Compares the object's local y angle with the last one in each frame and raises events only for
 * changes. The raw angle is reported first, then the nearest step if snapping is on. Snapping
 * affects the graphic, the label and the feedback, but doesn't turn the object itself.
 */
#include "game/mechanisms/hinge_helper.h"

#include "game/base/vr_utils.h"
#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void HingeHelper::onStart() { rigid = object().get<Body>(); }

void HingeHelper::onFrame() {
    // Rounding can reach a full turn, which is the same as 0: with steps of 5, 358 degrees rounds
    // to 360 and becomes 0.
    auto onCircle = [](float degrees) { return degrees >= 360 ? 0 : degrees; };
    float degrees = onCircle(object().localEulerAngles().y);
    // The new angle is stored before the event is raised. Since the stored value begins at 0, an
    // object that starts at another angle reports it in its first frame.
    if (std::exchange(lastDegrees, degrees) != degrees) OnHingeChange(degrees);
    // A listener may have destroyed this component, so its members must not be used before this
    // check.
    if (!isAlive()) return;
    float snapped = SnapDegrees > 0 ? onCircle(SnapDegrees * float(roundEven(degrees / SnapDegrees))) : degrees;
    if (SnapToDegrees && std::exchange(lastSnapDegrees, snapped) != snapped) OnSnapChange(snapped);
    if (isAlive() && LabelToUpdate) LabelToUpdate->setText(format("{0:n0}", SnapToDegrees ? snapped : degrees));
}

void HingeHelper::OnSnapChange(float yAngle) {
    if (SnapGraphics) {
        Vector3 turned = SnapGraphics->localEulerAngles();
        SnapGraphics->setLocalEulerAngles({turned.x, yAngle, turned.z});
    }
    if (SnapSound) VRUtils::Instance().PlaySpatialClipAt(SnapSound, object().position(), 1, 1, RandomizePitch);
    if (grab && grab->BeingHeld && SnapHaptics > 0 && input)
        input->VibrateController(SnapHaptics, SnapHaptics, 0.01f, grab->GetControllerHand(grab->GetPrimaryGrabber()));
    onHingeSnapChange.raise(yAngle);
}

void HingeHelper::OnRelease() {
    if (rigid) {
        rigid->setVelocity(Vector3(0));
        rigid->setAngularVelocity(Vector3(0));
    }
    GrabbableEvents::OnRelease();
}

}

using namespace Hestan;
DESCRIBE(Hestan::HingeHelper, Hestan::GrabbableEvents) {
    FIELDS(SnapToDegrees, SnapDegrees, SnapGraphics, SnapSound, RandomizePitch, SnapHaptics, LabelToUpdate);
    EVENTS(onHingeChange, onHingeSnapChange);
}
