#include "engine/ui/list_view.h"

#include "engine/scene/template.h"

#include <algorithm>
#include <cmath>

namespace engine {

ScrollView& ListView::view() const {
    ScrollView* found = scroll ? scroll.get() : object().get<ScrollView>();
    if (!found || !found->content) throw Error("the list {0} has no scroll view with a content", object().name());
    return *found;
}

void ListView::onCreate() {
    for (auto& row : templates)
        if (row) row->setActive(false);
}

void ListView::Init(int number, Provider rowProvider) {
    provider = std::move(rowProvider);
    SetCount(number);
}

void ListView::SetCount(int number, bool toStart) {
    count = std::max(0, number);
    if (rowHeight <= 0 && !templates.empty() && templates[0])
        if (auto* rectangle = templates[0]->get<Rectangle>()) rowHeight = rectangle->size().y;
    Rectangle& content = *view().content;
    content.setSize(1, padding.top + padding.bottom + std::max(0.0f, step() * float(count) - spacing));
    if (toStart) {
        view().StopMovement();
        view().setVerticalNormalizedPosition(1);
    }
    Refresh();
}

void ListView::Refresh() {
    for (Shown& row : std::exchange(rows, {})) recycle(row);
    showVisibleRows();
}

void ListView::RefreshRow(int index) {
    auto found = std::find_if(rows.begin(), rows.end(), [&](Shown& row) { return row.index == index; });
    if (found == rows.end()) return;
    Shown former = std::move(*found);
    rows.erase(found);
    recycle(former);
    show(index);
}

void ListView::ScrollTo(int index) {
    float hidden = view().content->size().y -
                   (view().viewport ? *view().viewport : view().object().getOrAdd<Rectangle>()).size().y;
    view().StopMovement();
    if (hidden > 0) view().setVerticalNormalizedPosition(1 - clamp01((padding.top + step() * float(index)) / hidden));
    showVisibleRows();
}

SceneObject* ListView::NewItem(const std::string& templateName) {
    SceneObject* row = nullptr;
    for (auto& waiting = idle[templateName]; !row && !waiting.empty(); waiting.pop_back()) row = waiting.back().get();
    for (auto& original : templates)
        if (!row && original && original->name() == templateName)
            row = &Template::of(*original)->instantiate(world(), &view().content->object());
    if (!row) throw Error("the list {0} has no row template {1}", object().name(), templateName);
    row->setActive(true);
    newItem = {0, row, templateName};
    return row;
}

SceneObject* ListView::Row(int index) const {
    for (const Shown& row : rows)
        if (row.index == index) return row.object;
    return nullptr;
}

bool ListView::isShown(int index) const {
    return std::any_of(rows.begin(), rows.end(), [&](const Shown& row) { return row.index == index; });
}

// Listeners that this calls may change `rows`, for example those of a text field in the row.
void ListView::recycle(Shown& row) {
    if (!row.object) return;
    row.object->setActive(false);
    idle[row.kind].push_back(row.object);
}

void ListView::show(int index) {
    if (isShown(index) || index >= count) return;
    Shown outer = std::exchange(newItem, {});
    SceneObject* row = nullptr;
    guarded("a row of the list " + object().name(), [&] { row = provider(this, index); });
    Shown made = std::exchange(newItem, outer);
    if (!row) recycle(made); // the provider has failed after it took a row
    made.index = index, made.object = row;
    // The provider may have changed the list, which then shows this row already.
    if (isShown(index) || index >= count) return recycle(made);
    if (row) row->getOrAdd<Rectangle>().setInset(1, true, padding.top + step() * float(index), rowHeight);
    rows.push_back(made); // also without an object; otherwise each frame would request it again
}

void ListView::showVisibleRows() {
    if (step() <= 0 || provider.empty()) return;
    ScrollView& scrolled = view();
    Rectangle& seen = scrolled.viewport ? *scrolled.viewport : scrolled.object().getOrAdd<Rectangle>();
    Rectangle& content = *scrolled.content;
    // Distances of the view's edges from the content's upper edge.
    Rect r = seen.rect(), all = content.rect();
    Matrix toContent = content.object().inverseMatrix() * seen.object().matrix();
    float top = all.y + all.height - transformPoint(toContent, {0, r.y + r.height, 0}).y;
    float bottom = all.y + all.height - transformPoint(toContent, {0, r.y, 0}).y;
    int first = std::clamp(int(std::floor((top - padding.top) / step())), 0, count);
    int end = std::clamp(int(std::ceil((bottom - padding.top) / step())), first, count);
    auto hidden = std::partition(rows.begin(), rows.end(),
                                 [&](const Shown& row) { return row.index >= first && row.index < end; });
    std::vector<Shown> gone(hidden, rows.end());
    rows.erase(hidden, rows.end());
    for (Shown& row : gone) recycle(row);
    for (int i = first; i < end; ++i) show(i);
}

void ListView::onAfterFrame() {
    if (count > 0) showVisibleRows();
}

}

DESCRIBE(engine::ListView, engine::Component) {
    FIELDS(scroll, templates, padding, spacing);
    property<&Self::Count>("count");
    METHODS(Init);
    method<&Self::SetCount>("SetCount").defaults(true);
    METHODS(Refresh, RefreshRow, ScrollTo, NewItem);
    method<&Self::Row>("GetRow");
}
