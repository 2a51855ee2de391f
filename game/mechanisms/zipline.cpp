/*
 * Moves a trolley towards one of two ends while the input events keep arriving, with sound and
 * vibration. The trigger and the buttons all lead to `moveTowards`, which stores the time of the
 * last move. `onFrame` reads that time to decide whether the sound should run, so no event for the
 * end of a movement is needed.
 */
#include "game/mechanisms/zipline.h"

#include "game/controls/input_bridge.h"
#include "game/grab/grabbable.h"
#include "game/grab/grabber.h"

using namespace engine;

namespace Hestan {

void Zipline::onStart() {
    if (ZiplineEnd) object().lookAt(ZiplineEnd->position());
    audioSource = object().get<AudioSource>();
}
void Zipline::OnTrigger(float triggerValue) {
    if (triggerValue > 0.5f) moveTowards(ZiplineEnd, true);
    GrabbableEvents::OnTrigger(triggerValue);
}
void Zipline::OnButton1() {
    moveTowards(ZiplineStart, false);
    GrabbableEvents::OnButton1();
}
void Zipline::OnButton2() {
    moveTowards(ZiplineEnd, true);
    GrabbableEvents::OnButton2();
}

void Zipline::moveTowards(SceneObject* end, bool forwards) {
    double now = world().clock.time;
    if (!end || now == lastMoveTime) return; // the other hand has already moved the trolley in this frame
    lastMoveTime = now;
    movingForward = forwards;
    // Moving backwards, the direction is reversed, so the trolley keeps facing the far end.
    Vector3 here = object().position(), goal = end->position(), direction = forwards ? goal - here : here - goal;
    if (!isZero(direction)) object().setRotation(lookRotation(direction));
    float passed = ZiplineSpeed * world().clock.frameTime;
    // At a speed of 1 and a frame of 0.02 seconds, the linear way covers 0.02 metres, the other
    // one 2% of the remaining distance.
    object().setPosition(UseLinearMovement ? engine::moveTowards(here, goal, passed) : lerp(here, goal, passed));
    if (input && thisGrabber) input->VibrateController(0.1f, 0.1f, 0.1f, thisGrabber->HandSide);
}

void Zipline::onFrame() {
    if (!audioSource) return;
    // The 0.1 seconds bridge short gaps between moves, and a negative time means that there was no
    // move yet.
    bool isRunning = lastMoveTime >= 0 && world().clock.time - lastMoveTime < 0.1;
    if (isRunning) {
        audioSource->pitch = world().clock.scale * (movingForward ? 1 : 0.95f);
        if (!audioSource->isPlaying()) audioSource->play();
    } else if (audioSource->isPlaying()) {
        audioSource->stop();
    }
}

}

using namespace Hestan;
DESCRIBE(Hestan::Zipline, Hestan::GrabbableEvents) {
    FIELDS(ZiplineStart, ZiplineEnd, ZiplineSpeed, UseLinearMovement);
}
