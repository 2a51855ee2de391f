/*
 * `MoveTo` only sets the target and clears both flags; `onStep` then moves the body until it
 * arrives. `Recover` ends a move without raising `afterMove`.
 */
#include "game/props/rigid_move_helper.h"

#include <cmath>

using namespace engine;

// Done before `onStart`, because scripts may call `Recover` before the first frame.
void RigidMoveHelper::onCreate() { initPosition = object().localPosition(); }
void RigidMoveHelper::onStart() {
    rb = object().get<Body>();
    if (rb) rb->setKinematic(true);
    initPosition = object().localPosition();
}

void RigidMoveHelper::MoveTo(float t) {
    target = t;
    initialState = finishMove = false;
}

void RigidMoveHelper::Recover() {
    initialState = true;
    object().setLocalPosition(initPosition);
}

void RigidMoveHelper::onStep() {
    if (initialState || finishMove || !rb) return;
    float left = target - object().localPosition().y;
    // With 0.1 left and a `moveStep` of 0.06, the first step is 0.06 and the second the remaining
    // 0.04, so the target isn't overshot.
    bool arrives = std::abs(left) < moveStep;
    float step = arrives ? left : std::copysign(moveStep, left);
    rb->moveTo(object().position() + object().vectorToWorld({0, step, 0}));
    if (!arrives) return;
    // Set before the event, so that a listener can start the next move with `MoveTo`.
    finishMove = true;
    afterMove.raise();
}

DESCRIBE(RigidMoveHelper, Component) {
    FIELDS(rb, target, moveStep, initialState, finishMove, initPosition);
    EVENTS(afterMove);
    METHODS(MoveTo, Recover);
}
