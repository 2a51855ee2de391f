#include "engine/ui/scroll_view.h"

#include <cmath>

namespace engine {

Rectangle& ScrollView::view() const { return viewport ? *viewport : object().getOrAdd<Rectangle>(); }

// Returns the transform from an object to one above it. World space isn't involved, because a panel may be scaled to 0
// while it opens.
static Matrix matrixTo(const SceneObject& above, const SceneObject& object) {
    Matrix matrix(1);
    for (const SceneObject* o = &object; o != &above; o = o->parent()) {
        if (!o) return above.inverseMatrix() * object.matrix(); // it isn't above
        matrix = placement(o->localPosition(), o->localRotation(), o->localScale()) * matrix;
    }
    return matrix;
}

Rect ScrollView::contentBounds() const {
    if (!content) return {};
    Matrix toView = matrixTo(view().object(), content->object());
    Rect r = content->rect();
    Vector3 low(1e30f), high(-1e30f);
    for (float x : {r.x, r.x + r.width})
        for (float y : {r.y, r.y + r.height}) {
            Vector3 p = transformPoint(toView, {x, y, 0});
            low = glm::min(low, p), high = glm::max(high, p);
        }
    // Content that is smaller than the view is treated as equally large, so that its pivot determines its position.
    Vector2 room = view().size(), pivot = content->pivot();
    for (int i : {0, 1}) {
        float missing = room[i] - (high[i] - low[i]);
        if (missing <= 0) continue;
        low[i] -= missing * pivot[i];
        high[i] += missing * (1 - pivot[i]);
    }
    return {low.x, low.y, high.x - low.x, high.y - low.y};
}

static Vector2 lowOf(const Rect& r) { return {r.x, r.y}; }
static Vector2 sizeOf(const Rect& r) { return {r.width, r.height}; }

float ScrollView::normalized(int axis) const {
    Rect all = contentBounds(), seen = view().rect();
    float hidden = sizeOf(all)[axis] - sizeOf(seen)[axis], before = lowOf(seen)[axis] - lowOf(all)[axis];
    if (hidden <= 1e-4f) return before > 0 || axis == 1 ? 1.0f : 0.0f;
    return before / hidden;
}

void ScrollView::setNormalized(int axis, float position) {
    if (!content || !std::isfinite(position)) return;
    Rect all = contentBounds(), seen = view().rect();
    float hidden = sizeOf(all)[axis] - sizeOf(seen)[axis];
    Vector2 place = content->anchoredPosition();
    place[axis] += lowOf(seen)[axis] - position * hidden - lowOf(all)[axis];
    if (std::abs(place[axis] - content->anchoredPosition()[axis]) < 0.01f) return;
    velocity[axis] = 0;
    content->setAnchoredPosition(place);
}

Vector2 ScrollView::excess(Vector2 moved) const {
    Vector2 back{0};
    if (movementType == Movement::Unrestricted) return back;
    Rect all = contentBounds(), seen = view().rect();
    for (int i : {0, 1}) {
        if (!(i == 0 ? horizontal : vertical)) continue;
        float below = lowOf(seen)[i] - (lowOf(all)[i] + moved[i]);
        float above = lowOf(seen)[i] + sizeOf(seen)[i] - (lowOf(all)[i] + sizeOf(all)[i] + moved[i]);
        if (i == 1 && above > 0.001f) back[i] = above;
        else if (below < -0.001f) back[i] = below;
        else if (above > 0.001f) back[i] = above;
    }
    return back;
}

void ScrollView::moveTo(Vector2 position) {
    Vector2 now = content->anchoredPosition();
    if (!horizontal) position.x = now.x;
    if (!vertical) position.y = now.y;
    if (position != now) content->setAnchoredPosition(position);
}

// --- pointers, projected onto the view's plane

void ScrollView::OnInitializePotentialDrag(PointerEvent& data) {
    if (data.button == PointerButton::Left) velocity = Vector2(0);
}

void ScrollView::OnBeginDrag(PointerEvent& data) {
    auto point = data.button == PointerButton::Left && content && !isDragging
                     ? pointOn(view(), data.position, data.pressEventCamera())
                     : std::nullopt;
    if (!point) return;
    startPointer = *point;
    startContent = lastPosition = content->anchoredPosition();
    dragged = Vector2(0); // the last drag may have moved in the frame in which it ended
    heldBy = data.pointerId;
    isDragging = true;
}

void ScrollView::OnDrag(PointerEvent& data) {
    auto point = isDragging && data.pointerId == heldBy && content
                     ? pointOn(view(), data.position, data.pressEventCamera())
                     : std::nullopt;
    if (!point) return;
    Vector2 before = content->anchoredPosition();
    startContent += before - lastPosition; // a script may have scrolled the content since the last event
    Vector2 place = startContent + *point - startPointer;
    Vector2 back = excess(place - content->anchoredPosition());
    place += back;
    if (movementType == Movement::Elastic) // beyond the edge, the content follows less and less
        for (int i : {0, 1}) {
            float room = std::max(view().size()[i], 1e-6f), stretched = std::abs(back[i]);
            if (back[i] != 0) place[i] -= std::copysign((1 - 1 / (stretched * 0.55f / room + 1)) * room, back[i]);
        }
    moveTo(place);
    lastPosition = content->anchoredPosition();
    dragged += lastPosition - before;
}

void ScrollView::OnEndDrag(PointerEvent& data) {
    if (data.pointerId == heldBy) isDragging = false;
}

void ScrollView::OnScroll(PointerEvent& data) {
    if (!content || !isActive()) return;
    Vector2 by{data.scrollDelta.x, -data.scrollDelta.y};
    // A hand's thumbstick scrolls in each frame, not once for each notch of a wheel. The frame rate must not matter.
    constexpr float usualRate = 72; // frames per second
    if (!data.isOnScreen) by *= usualRate * world().clock.unscaledFrameTime;
    if (vertical && !horizontal) by = {0, std::abs(by.x) > std::abs(by.y) ? by.x : by.y};
    if (horizontal && !vertical) by = {std::abs(by.y) > std::abs(by.x) ? by.y : by.x, 0};
    by.x = -by.x; // the content moves to the left to show what is on its right
    Vector2 place = content->anchoredPosition() + by * scrollSensitivity;
    if (movementType == Movement::Clamped) place += excess(place - content->anchoredPosition());
    moveTo(place);
}

// --- each frame: inertia, swinging back, and change events

void ScrollView::onAfterFrame() {
    if (!content) return;
    float passed = world().clock.unscaledFrameTime;
    Vector2 place = content->anchoredPosition(), back = excess(Vector2(0));
    if (passed > 0 && !isDragging && (back != Vector2(0) || velocity != Vector2(0))) {
        for (int i : {0, 1}) {
            if (movementType == Movement::Elastic && back[i] != 0) {
                place[i] = smoothDamp(place[i], place[i] + back[i], velocity[i], std::max(elasticity, 0.001f), passed);
                if (std::abs(velocity[i]) < 1) velocity[i] = 0, place[i] = content->anchoredPosition()[i] + back[i];
            } else if (inertia) {
                velocity[i] *= std::pow(decelerationRate, passed);
                if (std::abs(velocity[i]) < 1) velocity[i] = 0;
                place[i] += velocity[i] * passed;
            } else {
                velocity[i] = 0;
            }
        }
        if (movementType == Movement::Clamped) place += excess(place - content->anchoredPosition());
        moveTo(place);
    }
    place = content->anchoredPosition();
    if (passed > 0 && isDragging && inertia) {
        Vector2 now = std::exchange(dragged, Vector2(0)) / passed;
        velocity += (now - velocity) * clamp01(passed * 10);
    }
    Rect all = contentBounds(), seen = view().rect();
    if (place == formerPosition && all == formerContent && seen == formerView) return;
    formerPosition = place;
    formerContent = all;
    formerView = seen;
    showBars();
    Vector2 now = normalizedPosition();
    if (now == reportedPosition) return;
    reportedPosition = now;
    onValueChanged.raise(now);
}

void ScrollView::showBars() {
    listenToBars(true);
    for (int i : {0, 1}) {
        ScrollBar* bar = i == 0 ? horizontalScrollbar.get() : verticalScrollbar.get();
        if (!bar) continue;
        float all = content ? content->size()[i] : 0, seen = view().size()[i];
        bar->setSize(all > 0 ? clamp01((seen - std::abs(excess(Vector2(0))[i])) / all) : 1);
        bar->SetValueWithoutNotify(normalized(i));
        BarVisibility visibility = i == 0 ? horizontalScrollbarVisibility : verticalScrollbarVisibility;
        if (visibility == BarVisibility::Permanent) continue;
        bool isNeeded = all > seen + 0.01f;
        bar->object().setActive(isNeeded);
        if (visibility != BarVisibility::AutoHideAndExpandViewport || !viewport || &viewport->object() == &object())
            continue;
        float room = isNeeded ? bar->object().getOrAdd<Rectangle>().size()[1 - i] : 0;
        if (i == 0) viewport->setOffsetMin({viewport->offsetMin().x, room});
        else viewport->setOffsetMax({-room, viewport->offsetMax().y});
    }
}

void ScrollView::listenToBars(bool listen) {
    ScrollBar* bars[] = {listen ? horizontalScrollbar.get() : nullptr, listen ? verticalScrollbar.get() : nullptr};
    void (ScrollView::*const turns[])(float) = {&ScrollView::scrollHorizontally, &ScrollView::scrollVertically};
    for (int i : {0, 1}) {
        if (connectedBars[i] == bars[i]) continue;
        if (connectedBars[i]) connectedBars[i]->onValueChanged.remove(*this, turns[i]);
        connectedBars[i] = bars[i];
        if (connectedBars[i]) connectedBars[i]->onValueChanged.add(*this, turns[i]);
    }
}

void ScrollView::onEnable() {
    object().getOrAdd<Rectangle>();
    listenToBars(true);
    formerView = {}; // makes the first frame report the position
}

void ScrollView::onDisable() {
    listenToBars(false);
    isDragging = false;
    velocity = Vector2(0);
}

}

DESCRIBE_ENUM(engine::ScrollView::Movement, Unrestricted, Elastic, Clamped);
DESCRIBE_ENUM(engine::ScrollView::BarVisibility, Permanent, AutoHide, AutoHideAndExpandViewport);
DESCRIBE(engine::ScrollView, engine::Component) {
    EVENTS(onValueChanged);
    FIELDS(content, viewport, horizontal, vertical, movementType, elasticity, inertia, decelerationRate,
           scrollSensitivity, horizontalScrollbar, verticalScrollbar, horizontalScrollbarVisibility,
           verticalScrollbarVisibility, velocity);
    property<&Self::normalizedPosition, &Self::setNormalizedPosition>("normalizedPosition");
    property<&Self::horizontalNormalizedPosition, &Self::setHorizontalNormalizedPosition>(
        "horizontalNormalizedPosition");
    property<&Self::verticalNormalizedPosition, &Self::setVerticalNormalizedPosition>("verticalNormalizedPosition");
    METHODS(StopMovement);
}
