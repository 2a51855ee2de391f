/*
 * Draws progress as a filled ring: in each frame, a `value` that differs from the one last shown
 * goes to the image's fill amount and, above 0, moves the end mark and the icon round a circle
 * whose radius `onStart` measured.
 */
#include "game/ui/ring_progress_bar.h"

#include <cmath>

using namespace engine;

static void setActive(const Ref<SceneObject>& mark, bool active) {
    if (mark) mark->setActive(active);
}

void RingProgressBar::onStart() {
    if (EndCircle && HeadCircle) EndCircle->setLocalPosition(HeadCircle->localPosition());
    setActive(HeadCircle, false);
    setActive(EndCircle, false);
    if (HeadCircle) radius = distance(HeadCircle->localPosition(), object().localPosition());
}

void RingProgressBar::onFrame() {
    if (value == shownValue) return;
    show();
    shownValue = value;
}

void RingProgressBar::show() {
    if (auto* image = object().get<Image>()) image->setFillAmount(value);
    setActive(HeadCircle, value > 0);
    setActive(EndCircle, value > 0);
    if (value <= 0) return;
    // `ahead` is in degrees, clockwise along the arc.
    auto put = [&](const Ref<SceneObject>& mark, float ahead) {
        // Angle 0 points left and 90 up, so a `value` of 0.25 with 90 ahead gives 180, which is
        // the right side, a quarter turn clockwise from the top.
        float angle = PI * (value * 360 + ahead) / 180;
        Vector3 middle = object().localPosition();
        if (mark) mark->setLocalPosition({middle.x - radius * std::cos(angle), middle.y + radius * std::sin(angle), 0});
    };
    put(EndCircle, 90);
    put(Iocn, 105);
}

DESCRIBE(RingProgressBar, engine::Component) { FIELDS(HeadCircle, EndCircle, Iocn, value, PI); }
