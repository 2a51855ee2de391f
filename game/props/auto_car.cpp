/*
 * Moves a car at constant speed towards one point after another, turning it on each arrival and
 * wrapping from the last point to the first.
 */
#include "game/props/auto_car.h"

using namespace engine;

void AutoCar::onFrame() {
    if (points.empty()) return;
    if (!std::exchange(isDriving, true))
        targetPoint = points[size_t(currentPointIndex) % points.size()]; // scripts may set the points late
    Vector3 offset = targetPoint - object().position();
    float step = speed * world().clock.frameTime, left = length(offset);
    // Prevents overshoot and a division by zero: at speed 5 a 0.02 s frame moves 0.1 m, so with
    // 0.05 m left the car lands exactly on the point.
    object().setPosition(left <= step ? targetPoint : object().position() + offset * (step / left));
    if (distance(object().position(), targetPoint) >= 0.1f) return;
    currentPointIndex = int(size_t(currentPointIndex + 1) % points.size());
    targetPoint = points[size_t(currentPointIndex)];
    if (Vector3 ahead = targetPoint - object().position(); !isZero(ahead))
        object().setRotation(lookRotation(ahead) * euler({0, 180, 0})); // the car's model faces backward
}

DESCRIBE(AutoCar, Component) {
    FIELDS(points, speed, currentPointIndex);
    field<&Self::targetPoint>("targetPoint").isStored = false;
}
