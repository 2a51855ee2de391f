#include "engine/ui/dropdown.h"

#include "engine/input/typing.h"
#include "engine/scene/template.h"
#include "engine/ui/button.h"
#include "engine/ui/scroll_view.h"
#include "engine/ui/toggle.h"

#include <algorithm>

namespace engine {

void Dropdown::set(int now, bool tell) {
    now = std::clamp(now, options.empty() ? 0 : -1, std::max(0, int(options.size()) - 1)); // -1: nothing chosen
    if (!reportsChanges()) now = std::max(now, 0); // while loading, the value may be set before the options
    if (chosen == now) return;
    chosen = now;
    RefreshShownValue();
    if (tell && reportsChanges()) onValueChanged.raise(chosen);
}

void Dropdown::RefreshShownValue() {
    const Option none, &option = chosen >= 0 && size_t(chosen) < options.size() ? options[size_t(chosen)] : none;
    if (captionText) captionText->setText(option.text);
    if (!captionImage) return;
    captionImage->setSprite(option.image);
    captionImage->setEnabled(bool(option.image));
}

void Dropdown::AddOptions(const std::vector<std::string>& texts) {
    for (auto& text : texts) options.push_back({text, {}});
    RefreshShownValue();
}

void Dropdown::ClearOptions() {
    options.clear();
    chosen = 0;
    RefreshShownValue();
}

// --- the list

// Returns the object in a copy that corresponds to `inner` in the original.
static SceneObject* counterpart(SceneObject& original, SceneObject& copy, SceneObject* inner) {
    std::vector<int> path;
    for (; inner && inner != &original; inner = inner->parent()) path.push_back(inner->siblingIndex());
    SceneObject* at = inner ? &copy : nullptr;
    for (; at && !path.empty(); path.pop_back()) at = at->childAt(path.back());
    return at;
}

void Dropdown::Show() {
    Canvas* canvas = Canvas::above(object());
    auto* line = listTemplate ? listTemplate->object().inChildren<Toggle>(true) : nullptr;
    if (list || !isActive() || !IsInteractable() || !canvas || !line) return;
    SceneObject& original = listTemplate->object();
    SceneObject& shown = Template::of(original)->instantiate(world(), original.parent());
    shown.setName("Dropdown List");
    list = shown;
    SceneObject& first = *counterpart(original, shown, &line->object());
    shown.setActive(true);
    auto& own = shown.getOrAdd<Canvas>(); // a canvas of its own is drawn in front of the rest of the panel
    own.overrideSorting = true;
    own.sortingOrder = canvas->root().sortingOrder + 2;
    shown.getOrAdd<GraphicRaycaster>();

    auto& content = first.parent()->getOrAdd<Rectangle>();
    float height = first.getOrAdd<Rectangle>().size().y, margin = std::max(0.0f, content.size().y - height);
    for (int i = 0; i < int(options.size()); ++i) addLine(line->object(), first, i, margin / 2 + height * float(i));
    first.setActive(false);
    float wanted = height * float(options.size()) + margin;
    content.setSize(1, wanted);
    auto& frame = shown.getOrAdd<Rectangle>();
    frame.setSize(1, std::min(frame.size().y, wanted));
    auto& panel = canvas->root().rectangle();
    // Open upwards if there is no room below.
    if (panel.object().toLocal(frame.worldCorners()[0]).y < panel.rect().y) frame.flipAlong(1, false, false);
    // Scroll to the chosen line.
    if (auto* view = shown.inChildren<ScrollView>(); view && view->content && wanted > 0) {
        float seen = (view->viewport ? *view->viewport : frame).size().y, hidden = wanted - seen;
        float before = margin / 2 + height * (float(std::max(chosen, 0)) + 0.5f) - seen / 2;
        if (hidden > 0) view->setVerticalNormalizedPosition(1 - clamp01(before / hidden));
    }
    addBlocker(canvas->root());
    captureKeys(world(), *this);
}

void Dropdown::addLine(SceneObject& original, SceneObject& first, int index, float top) {
    const Option& option = options[size_t(index)];
    SceneObject& line = Template::of(first)->instantiate(world(), first.parent());
    line.setName(format("Item {0}: {1}", index, option.text));
    auto& place = line.getOrAdd<Rectangle>();
    place.setInset(1, true, top, place.size().y);
    if (SceneObject* text = itemText ? counterpart(original, line, &itemText->object()) : nullptr)
        text->get<Label>()->setText(option.text);
    if (SceneObject* picture = itemImage ? counterpart(original, line, &itemImage->object()) : nullptr) {
        picture->get<Image>()->setSprite(option.image);
        picture->get<Image>()->setEnabled(bool(option.image));
    }
    auto* toggle = line.get<Toggle>();
    toggle->SetIsOnWithoutNotify(index == chosen);
    toggle->onValueChanged.add(*this, [this, index](bool) { // clicking the chosen line closes the list, too
        Hide();                                             // first, because a listener may select another control
        setValue(index);
    });
    if (index == chosen) toggle->Select();
}

// Adds an invisible button behind the list, because a click beside the list closes it.
void Dropdown::addBlocker(Canvas& canvas) {
    SceneObject& cover = world().create("Blocker", &canvas.object());
    blocker = cover;
    cover.setLayer(object().layer());
    cover.add<Rectangle>().fillParent();
    auto& own = cover.add<Canvas>();
    own.overrideSorting = true;
    own.sortingOrder = canvas.sortingOrder + 1;
    cover.add<GraphicRaycaster>();
    cover.add<Image>().setColor({0, 0, 0, 0});
    auto& button = cover.add<Button>();
    button.transition = Transition::None;
    button.onClick.add(*this, &Dropdown::Hide);
}

void Dropdown::Hide() {
    if (!list && !blocker) return;
    if (list) list->destroy();
    if (blocker) blocker->destroy();
    list = blocker = nullptr;
    releaseKeys(world(), *this);
    if (isActive()) Select();
}

void Dropdown::OnPointerClick(PointerEvent& data) {
    if (mayBePressed(data)) Show();
}
void Dropdown::onFrame() { // closes the list on Escape, even when the event system ignores keys
    if (list && world().part<Input>().keys.wentDown(Key::Escape)) Hide();
}

void Dropdown::onCreate() {
    Selectable::onCreate();
    if (listTemplate) listTemplate->object().setActive(false);
}

void Dropdown::onEnable() {
    Selectable::onEnable();
    RefreshShownValue();
}

void Dropdown::onDisable() {
    Hide();
    Selectable::onDisable();
}

}

DESCRIBE(engine::Dropdown::Option, engine::Record) { FIELDS(text, image); }

DESCRIBE(engine::Dropdown, engine::Selectable) {
    EVENTS(onValueChanged);
    FIELDS(options);
    field<&Self::listTemplate>("template");
    FIELDS(captionText, itemText, captionImage, itemImage);
    property<&Self::value, &Self::setValue>("value").isStored = true;
    property<&Self::IsExpanded>("isExpanded");
    METHODS(SetValueWithoutNotify, RefreshShownValue, AddOptions, ClearOptions, Show, Hide);
}
