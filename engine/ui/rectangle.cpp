#include "engine/ui/rectangle.h"

#include "engine/ui/layout.h"

namespace engine {

Vector2 fractions(Alignment alignment) { return {float(int(alignment) % 3) / 2, 1 - float(int(alignment) / 3) / 2}; }

Rectangle* Rectangle::parent() const {
    SceneObject* above = object().parent();
    return above ? above->get<Rectangle>() : nullptr;
}

Vector2 Rectangle::size() const {
    Vector2 span = anchorHigh - anchorLow;
    if (span == Vector2(0)) return delta;
    Rectangle* above = parent();
    return above ? above->size() * span + delta : delta;
}

Rect Rectangle::rect() const {
    Vector2 size = this->size();
    return {-thePivot.x * size.x, -thePivot.y * size.y, size.x, size.y};
}

Vector2 Rectangle::anchorPoint() const {
    Rectangle* above = parent();
    if (!above) return Vector2(0);
    return above->size() * (anchorLow + (anchorHigh - anchorLow) * thePivot - above->thePivot);
}

// --- updates of position and size

// Other children of a layout group move when this rectangle appears, disappears or changes its size, even if it has no
// graphic.
void Rectangle::relayoutGroup(SceneObject* above) {
    auto* places = above ? above->get<LayoutGroup>() : nullptr;
    if (above == object().parent()) group = places ? above : nullptr;
    if (places && places->isActive()) relayout(*above);
}

void Rectangle::refresh() {
    if (!isPlaced && objectPosition() != Vector2(0)) authored = objectPosition();
    else if (authored) *authored += objectPosition() - placedAt;
    anchored = authored ? *authored - anchorPoint() : anchoredPosition();
    Vector2 place = anchorPoint() + anchored;
    if (place != objectPosition()) object().setLocalPosition({place, object().localPosition().z});
    placedAt = objectPosition();
    isPlaced = true;

    Vector2 now = size();
    if (isReported && now == reportedSize && thePivot == reportedPivot) return;
    bool resized = !isReported || now != reportedSize;
    isReported = true;
    reportedSize = now;
    reportedPivot = thePivot;
    if (resized) {
        object().notifySizeChange();
        relayoutGroup(object().parent());
    }
    for (size_t i = 0; i < object().children().size(); ++i)
        if (auto* below = object().children()[i]->get<Rectangle>()) below->refresh();
}

void Rectangle::onCreate() {
    refresh();
    authored.reset();
}

void Rectangle::onEnable() { relayoutGroup(object().parent()); }
void Rectangle::onDisable() { relayoutGroup(object().parent()); }

void Rectangle::onTreeChange() {
    if (group && group != object().parent()) relayoutGroup(group); // the former group closes the gap
    relayoutGroup(object().parent());
    // When the parent changes, the object keeps its world position and gets a new local one.
    if (isPlaced && objectPosition() != placedAt) {
        anchored = objectPosition() - anchorPoint();
        placedAt = objectPosition();
    }
    refresh();
}

Vector2 Rectangle::anchoredPosition() const { return isPlaced ? anchored + (objectPosition() - placedAt) : anchored; }

void Rectangle::setAnchoredPosition(Vector2 position) {
    authored.reset();
    anchored = position;
    placedAt = objectPosition();
    isPlaced = true;
    refresh();
}

void Rectangle::setAnchoredPosition3D(Vector3 position) {
    setAnchoredPosition(Vector2(position));
    Vector3 place = object().localPosition();
    object().setLocalPosition({place.x, place.y, position.z});
}

void Rectangle::setAnchors(Vector2 min, Vector2 max) {
    anchorLow = min;
    anchorHigh = max;
    refresh();
}

void Rectangle::setPivot(Vector2 pivot) {
    thePivot = pivot;
    refresh();
}

void Rectangle::setSizeDelta(Vector2 size) {
    delta = size;
    refresh();
}

void Rectangle::setOffsetMin(Vector2 offset) {
    Vector2 high = offsetMax();
    delta = high - offset;
    setAnchoredPosition(offset + delta * thePivot);
}

void Rectangle::setOffsetMax(Vector2 offset) {
    Vector2 low = offsetMin();
    delta = offset - low;
    setAnchoredPosition(low + delta * thePivot);
}

static void checkAxis(int axis) {
    if (axis != 0 && axis != 1) throw Error("there is no axis {0}: 0 is horizontal, 1 vertical", axis);
}

void Rectangle::setSize(int axis, float size) {
    checkAxis(axis);
    Vector2 now = delta;
    now[axis] += size - this->size()[axis];
    setSizeDelta(now);
}

void Rectangle::fillParent() {
    anchorLow = Vector2(0);
    anchorHigh = Vector2(1);
    delta = Vector2(0);
    setAnchoredPosition(Vector2(0));
}

void Rectangle::setInset(int axis, bool atEnd, float inset, float size) {
    checkAxis(axis);
    Vector2 position = anchoredPosition();
    anchorLow[axis] = anchorHigh[axis] = atEnd ? 1 : 0;
    delta[axis] = size;
    position[axis] = atEnd ? -inset - size * (1 - thePivot[axis]) : inset + size * thePivot[axis];
    setAnchoredPosition(position);
}

void Rectangle::flipAxes(bool keepPlace, bool withChildren) {
    if (withChildren)
        for (SceneObject* child : object().children())
            if (auto* below = child->get<Rectangle>()) below->flipAxes(false, true);
    auto turned = [](Vector2 v) { return Vector2(v.y, v.x); };
    Vector2 position = turned(anchoredPosition());
    thePivot = turned(thePivot);
    delta = turned(delta);
    if (!keepPlace) {
        anchorLow = turned(anchorLow);
        anchorHigh = turned(anchorHigh);
        setAnchoredPosition(position);
    } else {
        refresh();
    }
}

void Rectangle::flipAlong(int axis, bool keepPlace, bool withChildren) {
    if (withChildren)
        for (SceneObject* child : object().children())
            if (auto* below = child->get<Rectangle>()) below->flipAlong(axis, false, true);
    Vector2 position = anchoredPosition();
    thePivot[axis] = 1 - thePivot[axis];
    if (!keepPlace) {
        position[axis] = -position[axis];
        float low = anchorLow[axis];
        anchorLow[axis] = 1 - anchorHigh[axis];
        anchorHigh[axis] = 1 - low;
        setAnchoredPosition(position);
    } else {
        refresh();
    }
}

std::array<Vector3, 4> Rectangle::worldCorners() const {
    Rect r = rect();
    const Matrix& m = object().matrix();
    auto corner = [&](float x, float y) { return transformPoint(m, {x, y, 0}); };
    return {corner(r.x, r.y), corner(r.x, r.y + r.height), corner(r.x + r.width, r.y + r.height),
            corner(r.x + r.width, r.y)};
}

}

DESCRIBE_ENUM(engine::Alignment, UpperLeft, UpperCenter, UpperRight, MiddleLeft, MiddleCenter, MiddleRight, LowerLeft,
              LowerCenter, LowerRight);

DESCRIBE(engine::Rectangle, engine::Component) {
    property<&Self::anchorMin, &Self::setAnchorMin>("anchorMin").isStored = true;
    property<&Self::anchorMax, &Self::setAnchorMax>("anchorMax").isStored = true;
    property<&Self::pivot, &Self::setPivot>("pivot").isStored = true;
    property<&Self::sizeDelta, &Self::setSizeDelta>("sizeDelta").isStored = true;
    property<&Self::anchoredPosition, &Self::setAnchoredPosition>("anchoredPosition").isStored = true;
    property<&Self::anchoredPosition3D, &Self::setAnchoredPosition3D>("anchoredPosition3D");
    property<&Self::offsetMin, &Self::setOffsetMin>("offsetMin");
    property<&Self::offsetMax, &Self::setOffsetMax>("offsetMax");
    PROPERTIES(size, rect);
    method<Args<int, float>::of(&Self::setSize)>("SetSizeWithCurrentAnchors");
    method<&Self::setInset>("SetInset");
    method<&Self::fillParent>("FillParent");
    method<&Self::refresh>("ForceUpdateRectTransforms");
}
