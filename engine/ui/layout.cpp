#include "engine/ui/layout.h"

#include "engine/ui/panels.h"

#include <algorithm>

namespace engine {

static Panels* measuring = nullptr; // set while measuring; `layoutSize` then records the requested sizes in it

LayoutSize layoutSize(const SceneObject& object, int axis) {
    LayoutSize best;
    int priorities[3] = {INT32_MIN, INT32_MIN, INT32_MIN};
    for (Component* c : object.components()) {
        if (typeid(*c) == typeid(Rectangle)) continue; // every object has one; skip the slow cast
        auto* source = dynamic_cast<LayoutSource*>(c);
        if (!source || !c->isActive()) continue;
        LayoutSize request = source->layoutSize(axis);
        int priority = source->layoutPriority(), part = 0;
        for (float LayoutSize::*value : {&LayoutSize::min, &LayoutSize::preferred, &LayoutSize::flexible}) {
            int& known = priorities[part++];
            if (request.*value < 0 || priority < known) continue;
            best.*value = priority == known ? std::max(best.*value, request.*value) : request.*value;
            known = priority;
        }
    }
    best.min = std::max(best.min, 0.0f);
    best.preferred = std::max(best.preferred, best.min);
    best.flexible = std::max(best.flexible, 0.0f);
    if (measuring)
        measuring->requestedSizes[Ref<SceneObject>(const_cast<SceneObject*>(&object))][size_t(axis)] = {
            best.min, best.preferred, best.flexible};
    return best;
}

template <class T> static T* activeOn(const SceneObject& object) {
    T* found = object.get<T>();
    return found && found->isActive() ? found : nullptr;
}

void relayout(SceneObject& object) {
    Panels& panels = object.world().part<Panels>();
    if (panels.layingOut && object.isBelow(*panels.layingOut)) return; // caused by the running layout itself
    SceneObject* top = &object;
    while (top->parent() && activeOn<LayoutGroup>(*top->parent())) top = top->parent();
    if (panels.waitingSet.insert(top).second) panels.waiting.push_back(top);
}

// True if the object requests other sizes than in its last layout.
static bool hasNewSizeRequest(SceneObject& object) {
    auto& requestedSizes = object.world().part<Panels>().requestedSizes;
    auto before = requestedSizes.find(Ref<SceneObject>(object));
    if (before == requestedSizes.end()) return true;
    for (int axis : {0, 1}) {
        LayoutSize now = layoutSize(object, axis);
        if (before->second[size_t(axis)] != Vector3(now.min, now.preferred, now.flexible)) return true;
    }
    return false;
}

void Panels::measureChanged() {
    if (requestedSizes.size() > 2 * knownSizes + 100) { // remove destroyed objects
        std::erase_if(requestedSizes, [](auto& one) { return !one.first; });
        knownSizes = requestedSizes.size();
    }
    for (auto& graphic : std::exchange(toMeasure, {}))
        if (graphic && graphic->isActive() && hasNewSizeRequest(graphic->object())) relayout(graphic->object());
}

void Panels::remeasure(Graphic& graphic) {
    auto& waiting = graphic.world().part<Panels>().toMeasure;
    if (graphic.isActive() && (waiting.empty() || waiting.back() != &graphic)) waiting.push_back(&graphic);
}

// --- the four passes

static void measure(SceneObject& object, int axis) {
    if (!object.isActive()) return;
    for (size_t i = 0; i < object.children().size(); ++i) measure(*object.children()[i], axis);
    if (auto* group = activeOn<LayoutGroup>(object)) {
        if (axis == 0) group->collectChildren();
        group->measure(axis);
    }
}

static void arrange(SceneObject& object, int axis) {
    if (!object.isActive()) return;
    if (auto* fitter = activeOn<SizeFitter>(object)) fitter->fit(axis);
    if (auto* fitter = activeOn<AspectFitter>(object); fitter && axis == 1) fitter->fit();
    if (auto* group = activeOn<LayoutGroup>(object)) {
        Panels* outer = std::exchange(measuring, nullptr); // don't record sizes again; `measure` has done it
        group->arrange(axis);
        measuring = outer;
    }
    for (size_t i = 0; i < object.children().size(); ++i) arrange(*object.children()[i], axis);
}

void relayoutNow(SceneObject& object) {
    Panels& panels = object.world().part<Panels>();
    SceneObject* outer = std::exchange(panels.layingOut, &object);
    guarded("the layout of a panel", [&] {
        for (int axis : {0, 1}) {
            measuring = &panels;
            measure(object, axis);
            arrange(object, axis);
        }
    });
    measuring = outer ? &panels : nullptr;
    panels.layingOut = outer;
}

void relayoutChanged(World& world) {
    auto look = [](auto& component) {
        if (component.isActive() && component.haveChanged()) relayout(component.object());
    };
    world.each<LayoutElement>(look);
    world.each<LayoutGroup>(look);
    world.each<SizeFitter>(look);
    world.each<AspectFitter>(look);
}

// --- elements

LayoutSize LayoutElement::layoutSize(int axis) {
    return axis == 0 ? LayoutSize{minWidth, preferredWidth, flexibleWidth}
                     : LayoutSize{minHeight, preferredHeight, flexibleHeight};
}

LayoutElement::Settings LayoutElement::settings() const {
    return {float(ignoreLayout), minWidth,      minHeight,      preferredWidth,
            preferredHeight,     flexibleWidth, flexibleHeight, float(priority)};
}

void LayoutElement::onEnable() { relayout(object()); }
void LayoutElement::onDisable() { relayout(object()); }

// --- groups

LayoutGroup::Settings LayoutGroup::settings() const {
    return {padding.left, padding.right, padding.top, padding.bottom, float(childAlignment)};
}

LineLayout::Settings LineLayout::settings() const {
    Settings all = LayoutGroup::settings();
    all[5] = spacing;
    int i = 6;
    for (bool setting : {childControlWidth, childControlHeight, childForceExpandWidth, childForceExpandHeight,
                         childScaleWidth, childScaleHeight, reverseArrangement})
        all[size_t(i++)] = setting;
    return all;
}

GridLayout::Settings GridLayout::settings() const {
    Settings all = LayoutGroup::settings();
    int i = 5;
    for (float value : {cellSize.x, cellSize.y, spacing.x, spacing.y, float(startCorner), float(startAxis),
                        float(constraint), float(constraintCount)})
        all[size_t(i++)] = value;
    return all;
}

void LayoutGroup::collectChildren() {
    list.clear();
    for (SceneObject* child : object().children()) {
        auto* rectangle = child->get<Rectangle>();
        if (!rectangle || !child->isActive() || child->isBeingDestroyed()) continue;
        auto* element = activeOn<LayoutElement>(*child);
        if (!element || !element->ignoreLayout) list.push_back(rectangle);
    }
}

void LayoutGroup::place(Rectangle& child, int axis, float position, float size) {
    child.driven |= Rectangle::Anchors | Rectangle::Position | (axis == 0 ? Rectangle::Width : Rectangle::Height);
    child.setInset(axis, axis == 1, position, size);
}

void LayoutGroup::place(Rectangle& child, int axis, float position) {
    child.driven |= Rectangle::Anchors | Rectangle::Position;
    child.setInset(axis, axis == 1, position, child.size()[axis]);
}

static float alignmentOn(Alignment alignment, int axis) {
    Vector2 f = fractions(alignment);
    return axis == 0 ? f.x : 1 - f.y;
}

float LayoutGroup::alignedStart(int axis, float used) const {
    float free = object().getOrAdd<Rectangle>().size()[axis] - padding.along(axis) - used;
    return padding.before(axis) + free * alignmentOn(childAlignment, axis);
}

void LayoutGroup::onEnable() {
    object().getOrAdd<Rectangle>();
    relayout(object());
}

void LayoutGroup::onDisable() { relayout(object()); }
void LayoutGroup::onSizeChange() {
    if (isActive()) relayout(object());
}
void LayoutGroup::onTreeChange() {
    if (isActive()) relayout(object());
}

LineLayout::Request LineLayout::requestOf(Rectangle& child, int axis) const {
    Request request{};
    if (axis == 0 ? childControlWidth : childControlHeight) {
        LayoutSize requested = engine::layoutSize(child.object(), axis);
        request = {requested.min, requested.preferred, requested.flexible};
    } else {
        request.min = request.preferred = child.size()[axis];
    }
    if (axis == 0 ? childForceExpandWidth : childForceExpandHeight) request.flexible = std::max(request.flexible, 1.0f);
    if (axis == 0 ? childScaleWidth : childScaleHeight) {
        float scale = child.object().localScale()[axis];
        request = {request.min * scale, request.preferred * scale, request.flexible * scale};
    }
    return request;
}

void LineLayout::measure(int axis) {
    Request sum{};
    for (Rectangle* child : list) {
        Request request = requestOf(*child, axis);
        if (axis == along) {
            sum = {sum.min + request.min + spacing, sum.preferred + request.preferred + spacing,
                   sum.flexible + request.flexible};
        } else {
            sum = {std::max(sum.min, request.min), std::max(sum.preferred, request.preferred),
                   std::max(sum.flexible, request.flexible)};
        }
    }
    if (axis == along && !list.empty()) sum.min -= spacing, sum.preferred -= spacing;
    float edges = padding.along(axis);
    requested[axis] = {sum.min + edges, std::max(sum.min, sum.preferred) + edges, sum.flexible};
}

void LineLayout::arrange(int axis) {
    bool sets = axis == 0 ? childControlWidth : childControlHeight;
    float room = object().getOrAdd<Rectangle>().size()[axis] - padding.along(axis);
    float alignment = alignmentOn(childAlignment, axis);
    auto put = [&](Rectangle& child, float position, float size) {
        float scale = (axis == 0 ? childScaleWidth : childScaleHeight) ? child.object().localScale()[axis] : 1;
        float own = !sets ? child.size()[axis] : scale ? size / scale : size; // without its scale
        if (!sets) position += (size - own * scale) * alignment;
        position += own * (scale - 1) * (axis == 0 ? child.pivot().x : 1 - child.pivot().y); // scaled about its pivot
        if (sets) place(child, axis, position, own);
        else place(child, axis, position);
    };
    if (axis != along) {
        for (Rectangle* child : list) {
            Request request = requestOf(*child, axis);
            float size =
                clamp(room, request.min, request.flexible > 0 ? std::max(room, request.min) : request.preferred);
            put(*child, alignedStart(axis, size), size);
        }
        return;
    }
    float edges = padding.along(axis), position = padding.before(axis);
    float minimum = requested[axis].min - edges, preferred = requested[axis].preferred - edges,
          flexible = requested[axis].flexible;
    float share = 0, free = room - preferred;
    if (free > 0 && flexible > 0) share = free / flexible;
    else if (free > 0) position = alignedStart(axis, preferred);
    float grown = preferred > minimum ? clamp01((room - minimum) / (preferred - minimum)) : 0;
    for (size_t i = 0; i < list.size(); ++i) {
        Rectangle& child = *list[reverseArrangement ? list.size() - 1 - i : i];
        Request request = requestOf(child, axis);
        float size = lerp(request.min, request.preferred, grown) + request.flexible * share;
        put(child, position, size);
        position += size + spacing;
    }
}

// Rounds up, and doesn't overflow for a huge `inLine`.
static int linesOf(int count, int inLine) { return count / inLine + (count % inLine > 0); }

void GridLayout::measure(int axis) {
    int count = int(list.size()), minimum, preferred;
    if (constraint == Constraint::Flexible) {
        minimum = 1;
        preferred = int(std::ceil(std::sqrt(float(count))));
        if (axis == 1) { // the width determines the number of rows
            float width = object().getOrAdd<Rectangle>().size().x - padding.along(0) + spacing.x + 0.001f;
            int columns = std::max(1, int(width / std::max(cellSize.x + spacing.x, 0.001f)));
            minimum = preferred = linesOf(count, columns);
        }
    } else {
        int fixed = std::max(1, constraintCount);
        bool isFixed = (constraint == Constraint::FixedColumnCount) == (axis == 0);
        minimum = preferred = isFixed ? fixed : linesOf(count, fixed);
    }
    auto length = [&](int cells) {
        return padding.along(axis) + std::max(0.0f, float(cells) * (cellSize[axis] + spacing[axis]) - spacing[axis]);
    };
    requested[axis] = {length(minimum), length(preferred), -1};
}

void GridLayout::arrange(int axis) {
    if (axis == 0) { // set only the sizes, because the rows depend on the final width
        for (Rectangle* child : list) child->setSize(cellSize);
        return;
    }
    Vector2 room = object().getOrAdd<Rectangle>().size();
    int count = int(list.size()), fixed = std::max(1, constraintCount), cells[2];
    for (int i : {0, 1}) {
        float step = cellSize[i] + spacing[i];
        cells[i] = step > 0 ? std::max(1, int((room[i] - padding.along(i) + spacing[i] + 0.001f) / step)) : INT32_MAX;
    }
    if (constraint == Constraint::FixedColumnCount) cells[0] = fixed, cells[1] = linesOf(count, fixed);
    if (constraint == Constraint::FixedRowCount) cells[1] = fixed, cells[0] = linesOf(count, fixed);
    int along = startAxis == Axis::Horizontal ? 0 : 1, across = 1 - along;
    int inLine = std::max(1, cells[along]);
    int used[2];
    used[along] = std::clamp(count, 1, inLine);
    used[across] =
        std::max(1, constraint == Constraint::Flexible ? linesOf(count, inLine) : std::min(cells[across], count));
    float start[2];
    for (int i : {0, 1}) start[i] = alignedStart(i, float(used[i]) * (cellSize[i] + spacing[i]) - spacing[i]);
    for (int i = 0; i < count; ++i) {
        int cell[2];
        cell[along] = i % inLine;
        cell[across] = i / inLine;
        if (int(startCorner) % 2) cell[0] = used[0] - 1 - cell[0];
        if (int(startCorner) / 2) cell[1] = used[1] - 1 - cell[1];
        for (int a : {0, 1})
            place(*list[size_t(i)], a, start[a] + float(cell[a]) * (cellSize[a] + spacing[a]), cellSize[a]);
    }
}

// --- fitters

void SizeFitter::fit(int axis) {
    Fit wanted = axis == 0 ? horizontalFit : verticalFit;
    if (wanted == Fit::Unconstrained) return;
    LayoutSize size = engine::layoutSize(object(), axis);
    auto& rectangle = object().getOrAdd<Rectangle>();
    rectangle.driven |= axis == 0 ? Rectangle::Width : Rectangle::Height;
    rectangle.setSize(axis, wanted == Fit::MinSize ? size.min : size.preferred);
}

void SizeFitter::onEnable() { relayout(object()); }
void SizeFitter::onDisable() { relayout(object()); }
void SizeFitter::onSizeChange() {
    if (isActive()) relayout(object());
}

void AspectFitter::fit() {
    auto& rectangle = object().getOrAdd<Rectangle>();
    if (aspectMode == Mode::None || aspectRatio <= 0) return;
    if (aspectMode == Mode::WidthControlsHeight) return rectangle.setSize(1, rectangle.size().x / aspectRatio);
    if (aspectMode == Mode::HeightControlsWidth) return rectangle.setSize(0, rectangle.size().y * aspectRatio);
    Rectangle* parent = rectangle.parent();
    if (!parent) return;
    Vector2 room = parent->size();
    bool byHeight = (room.y * aspectRatio < room.x) == (aspectMode == Mode::FitInParent);
    rectangle.fillParent();
    if (byHeight) rectangle.setSize(0, room.y * aspectRatio);
    else rectangle.setSize(1, room.x / aspectRatio);
}

void AspectFitter::onEnable() { relayout(object()); }
void AspectFitter::onSizeChange() {
    if (isActive()) relayout(object());
}

}

DESCRIBE(engine::LayoutElement, engine::Component) {
    FIELDS(ignoreLayout, minWidth, minHeight, preferredWidth, preferredHeight, flexibleWidth, flexibleHeight);
    field<&Self::priority>("layoutPriority");
}

DESCRIBE(engine::Padding, engine::Record) { FIELDS(left, right, top, bottom); }

template <class T> static void rebuild(T& group) {
    engine::relayout(group.object()); // the groups above it follow in this frame's layout stage
    engine::relayoutNow(group.object());
}

DESCRIBE(engine::LayoutGroup, engine::Component) {
    FIELDS(padding, childAlignment);
    extension<rebuild<Self>>("RebuildNow");
}

DESCRIBE(engine::LineLayout, engine::LayoutGroup) {
    FIELDS(spacing, childControlWidth, childControlHeight, childForceExpandWidth, childForceExpandHeight,
           childScaleWidth, childScaleHeight, reverseArrangement);
}

DESCRIBE(engine::HorizontalLayout, engine::LineLayout) {}
DESCRIBE(engine::VerticalLayout, engine::LineLayout) {}
DESCRIBE_ENUM(engine::GridLayout::Corner, UpperLeft, UpperRight, LowerLeft, LowerRight);
DESCRIBE_ENUM(engine::GridLayout::Axis, Horizontal, Vertical);
DESCRIBE_ENUM(engine::GridLayout::Constraint, Flexible, FixedColumnCount, FixedRowCount);
DESCRIBE(engine::GridLayout, engine::LayoutGroup) {
    FIELDS(cellSize, spacing, startCorner, startAxis, constraint, constraintCount);
}

DESCRIBE_ENUM(engine::SizeFitter::Fit, Unconstrained, MinSize, PreferredSize);
DESCRIBE(engine::SizeFitter, engine::Component) {
    FIELDS(horizontalFit, verticalFit);
    extension<rebuild<Self>>("RebuildNow");
}

DESCRIBE_ENUM(engine::AspectFitter::Mode, None, WidthControlsHeight, HeightControlsWidth, FitInParent, EnvelopeParent);
DESCRIBE(engine::AspectFitter, engine::Component) { FIELDS(aspectMode, aspectRatio); }
