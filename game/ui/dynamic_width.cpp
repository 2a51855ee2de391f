/*
 * Fits a panel around its children along one axis or both. Each public method passes `fit` a
 * function that resizes one child, then sets the panel to the measured span plus padding. Nested
 * panels run the same method on themselves first, so sizes settle from the innermost panel
 * outwards.
 */
#include "game/ui/dynamic_width.h"

#include "engine/ui/layout.h"

#include <algorithm>

using namespace engine;

void DynamicWidth::onCreate() { rectTransform = object().getOrAdd<Rectangle>(); }

// Calls `fitOne` for each child. Returns the size of the area that covers all children when their pivots are at the
// same point.
template <class Call> std::array<float, 2> DynamicWidth::fit(Call&& fitOne) {
    Vector2 low(0), high(0);
    bool isFirst = true;
    auto children = object().children();
    for (SceneObject* child : children) {
        auto* rectangle = child->get<Rectangle>();
        if (!rectangle || !child->isActive() || child->isBeingDestroyed()) continue;
        if (std::find(blackList.begin(), blackList.end(), child) != blackList.end()) continue;
        // The child must be resized before its rectangle is read, or the old size would be
        // measured.
        fitOne(*rectangle, child->get<DynamicWidth>());
        Rect r = rectangle->rect();
        Vector2 start(r.x, r.y), end(r.x + r.width, r.y + r.height);
        // The first child replaces the zeros, which would otherwise count as a point to cover.
        // Children from -50 to 50 and from 0 to 80 give a span of 130, and with a padding of 10 a
        // panel of 140.
        low = isFirst ? start : glm::min(low, start);
        high = isFirst ? end : glm::max(high, end);
        isFirst = false;
    }
    // Without a counted child this is zero, and the panel shrinks to its padding.
    return {high.x - low.x, high.y - low.y};
}

static float preferredSize(const Rectangle& child, int axis) {
    return engine::layoutSize(child.object(), axis).preferred;
}

void DynamicWidth::UpdateWidth() {
    auto span = fit([this](Rectangle& child, DynamicWidth* nested) {
        if (nested) return nested->UpdateWidth();
        float width = preferredSize(child, 0);
        // The minimum width applies to plain children and in this method only.
        child.setSize(0, width < minWidth ? minWidth : width);
    });
    rectTransform->setSize(0, span[0] + padding);
}

void DynamicWidth::UpdateHeight() {
    auto span = fit([](Rectangle& child, DynamicWidth* nested) {
        nested ? nested->UpdateHeight() : child.setSize(1, preferredSize(child, 1));
    });
    rectTransform->setSize(1, span[1] + padding);
}

void DynamicWidth::UpdateSize() {
    auto span = fit([](Rectangle& child, DynamicWidth* nested) {
        if (nested) return nested->UpdateSize();
        // The width comes first, so that the preferred height is asked for at the new width.
        child.setSize(0, preferredSize(child, 0));
        child.setSize(1, preferredSize(child, 1));
    });
    rectTransform->setSize({span[0] + padding, span[1] + padding});
}

DESCRIBE(DynamicWidth, engine::Component) {
    FIELDS(padding, maxWidth, minWidth, blackList);
    METHODS(UpdateWidth, UpdateHeight, UpdateSize);
}
