/*
 * Gathers the options of the registered containers and the latest log lines, and shows one of the
 * two in a panel that is built in code. `ShowPanel` picks the tab, activates the panel and calls
 * `fill`, which destroys the old rows and makes new ones. The rows are therefore a snapshot: a new
 * log line or a value changed elsewhere appears at the next fill. Edits go straight to the option
 * through its `run` or `set`. The log tab stays empty until `Init` has subscribed to the log,
 * while the options work without it.
 */
#include "game/debug/debug_console.h"

#include "engine/ui/button.h"
#include "engine/ui/image.h"
#include "engine/ui/input_field.h"
#include "engine/ui/label.h"
#include "engine/ui/scroll_view.h"
#include "engine/ui/toggle.h"
#include "game/controls/vr_ui_system.h"

#include <algorithm>

using namespace engine;

static constexpr size_t maxLines = 60;
static constexpr float rowHeight = 36;

DebugConsole::~DebugConsole() {
    // The callback captures this console, so the subscription must end first.
    if (logSubscription) theLog().untap(logSubscription);
}

void DebugConsole::Init() {
    // A second subscription would record each line twice and lose the number of the first.
    if (logSubscription) return;
    logSubscription = theLog().tap([this](const LogLine& line) {
        lines.push_back(textPart(line.text, 0, 300));
        // The 61st entry pushes out the oldest one.
        if (lines.size() > maxLines) lines.erase(lines.begin());
    });
}

void DebugConsole::AddOptionContainer(DebugOptionContainer& container) {
    // The container is kept, not copied: options added to it later are found at the next fill.
    // Adding it twice lists its options twice.
    containers.push_back(&container);
    refresh();
}
void DebugConsole::RemoveOptionContainer(DebugOptionContainer& container) {
    std::erase(containers, &container);
    refresh();
}
void DebugConsole::refresh() {
    // A hidden panel can wait, because `ShowPanel` fills it anyway.
    if (panelRoot && panelRoot->isActiveSelf()) fill(); // its parent may be hidden
}

std::vector<Keep<DebugOption>> DebugConsole::options() const {
    std::vector<Keep<DebugOption>> all;
    for (auto& container : containers) all.insert(all.end(), container->options.begin(), container->options.end());
    // The category is compared first, so priority 100 in one category can precede priority 1 in
    // the next. The stable sort leaves equal priorities in the order in which they were added.
    std::stable_sort(all.begin(), all.end(), [](auto& a, auto& b) {
        return std::tie(a->category, a->sortPriority) < std::tie(b->category, b->sortPriority);
    });
    return all;
}

// If options share a label, the first in sorted order wins. The pointer is valid while a container
// or another owner keeps the option.
DebugOption* DebugConsole::find(std::string_view label) const {
    for (auto& option : options())
        if (option->label == label) return option;
    return nullptr;
}

// --- the panel

static SceneObject& addChild(SceneObject& parent, const char* name, Vector2 anchorMin = Vector2(0),
                             Vector2 anchorMax = Vector2(1)) {
    SceneObject& made = parent.world().create(name, &parent);
    // Passes the root's layer 5 down to the whole panel; `VRUISystem::enterUi` depends on that
    // layer.
    made.setLayer(parent.layer());
    made.setLocalPose(Vector3(0), noRotation);
    auto& rectangle = made.add<Rectangle>();
    // Anchors are fractions of the parent's area. With zero offsets the edges lie exactly on them,
    // so the child resizes with its parent.
    rectangle.setAnchors(anchorMin, anchorMax);
    rectangle.setOffsetMin(Vector2(0));
    rectangle.setOffsetMax(Vector2(0));
    return made;
}

static Label& addLabel(SceneObject& object, const std::string& text) {
    auto& label = object.add<Label>();
    label.setRichText(false); // shows tags in log lines as plain text
    label.setFontSize(20);
    label.setAlignment(Alignment::MiddleLeft);
    // Lets the pointer through to the button, field or scroll view behind the text.
    label.raycastTarget = false;
    label.setText(text);
    return label;
}

static Image& addImage(SceneObject& object, const Color& color) {
    auto& image = object.add<Image>();
    image.setColor(color);
    return image;
}

static void addButton(SceneObject& object, const std::string& text, std::function<void()> press) {
    addImage(object, {0.25f, 0.4f, 0.6f, 1});
    object.add<Button>().onClick.add(std::move(press));
    addLabel(addChild(object, "Text"), " " + text);
}

// Builds the panel at the first call and reuses it afterwards. `fill` and `EnableWorldSpace` find
// their objects by the names given here, so rename them together.
SceneObject& DebugConsole::panel() {
    if (panelRoot && panelRoot->child("Board/View/List")) return *panelRoot;
    if (panelRoot) panelRoot->destroy(); // a script has removed parts of it
    SceneObject& root = world.create("DebugConsolePanel");
    root.survivesScenes = true;
    root.setLayer(5);
    root.add<Rectangle>().setSize(Vector2(1024, 475));
    SceneObject& board = addChild(root, "Board", Vector2(0.5f), Vector2(0.5f)); // the canvas fills the screen
    board.add<Canvas>().renderMode = CanvasMode::Overlay;
    board.get<Canvas>()->sortingOrder = 1000;
    board.add<GraphicRaycaster>();
    addImage(addChild(board, "Background"), {0.1f, 0.1f, 0.12f, 0.95f});
    addButton(addChild(board, "Options", {0, 0.9f}, {0.3f, 1}), "Options", [this] { ShowPanel(true); });
    addButton(addChild(board, "Log", {0.31f, 0.9f}, {0.6f, 1}), "Log", [this] { ShowPanel(); });
    addButton(addChild(board, "Close", {0.85f, 0.9f}, {1, 1}), "Close", [this] { HidePanel(); });
    SceneObject& view = addChild(board, "View", {0, 0}, {1, 0.88f});
    addImage(view, {0, 0, 0, 0.01f}); // nearly invisible, but receives the pointer for scrolling
    view.add<RectMask>();
    auto& scroll = view.add<ScrollView>();
    scroll.horizontal = false;
    scroll.scrollSensitivity = rowHeight;
    // Anchored and pivoted at the top edge of the view, so the list grows downwards while the size
    // fitter adapts its height to the rows.
    SceneObject& list = addChild(view, "List", {0, 1}, {1, 1});
    list.get<Rectangle>()->setPivot({0.5f, 1});
    auto& column = list.add<VerticalLayout>();
    column.childForceExpandHeight = false;
    column.spacing = 4;
    list.add<SizeFitter>().verticalFit = SizeFitter::Fit::PreferredSize;
    scroll.content = list.get<Rectangle>();
    panelRoot = root;
    return root;
}

// The callbacks hold the option themselves, so a row still works if its container is removed
// before the next fill.
void DebugConsole::addRow(SceneObject& list, const Keep<DebugOption>& option) {
    SceneObject& row = addChild(list, option->label.c_str());
    row.add<LayoutElement>().preferredHeight = rowHeight;
    if (option->kind == DebugOption::Kind::Action) return addButton(row, option->label, option->run);
    addLabel(addChild(row, "Text", {0, 0}, {0.6f, 1}), " " + option->label);
    SceneObject& control = addChild(row, "Value", {0.6f, 0}, {option->kind == DebugOption::Kind::Bool ? 0.65f : 1, 1});
    addImage(control, {0.3f, 0.3f, 0.35f, 1});
    if (option->kind == DebugOption::Kind::Bool) {
        auto& toggle = control.add<Toggle>();
        toggle.graphic = addImage(addChild(control, "Tick", {0.2f, 0.2f}, {0.8f, 0.8f}), {0.4f, 0.9f, 0.5f, 1});
        // Filling the panel must not call the option's `set`, which may have side effects.
        toggle.SetIsOnWithoutNotify(option->get().flag());
        toggle.setEnabled(false);
        toggle.setEnabled(true); // updates the tick
        toggle.onValueChanged.add([option](bool on) { option->set(on); });
        return;
    }
    auto& field = control.add<InputField>();
    field.textComponent = addLabel(addChild(control, "Text"), "");
    if (option->kind == DebugOption::Kind::Int) field.contentType = InputField::ContentType::IntegerNumber;
    if (option->kind == DebugOption::Kind::Float) field.contentType = InputField::ContentType::DecimalNumber;
    // Reads the value back through `get`. Capturing the field by reference works because the
    // callback is stored in that same field.
    auto show = [option, &field] { field.SetTextWithoutNotify(TypeOf<std::string>::from(option->get())); };
    show();
    // Text that isn't a number leaves a numeric option unchanged, and the old value returns. An
    // option may also correct the input: 1000000 for the coins in `GMCustomOptions` comes back as
    // 999999.
    field.onEndEdit.add([option, show](std::string text) {
        double number = 0;
        if (option->kind == DebugOption::Kind::String) option->set(text);
        else if (parseNumber(text, number)) option->set(number);
        show(); // displays the accepted value
    });
}

void DebugConsole::fill() {
    SceneObject* found = panelRoot ? panelRoot->child("Board/View/List") : nullptr;
    if (!found) return;
    SceneObject& list = *found;
    // Iterates over a copy, since destroying a child may change the list of children.
    for (SceneObject* old : std::vector(list.children())) old->destroy();
    if (!showsOptions) {
        std::string text;
        for (auto& line : lines) text += line + "\n";
        addLabel(addChild(list, "Lines"), text).setAlignment(Alignment::UpperLeft);
        return;
    }
    // Sorting has put equal categories next to each other, so each gets one title. Options with an
    // empty category come first and get none.
    std::string category;
    for (auto& option : options()) {
        if (option->category != category) {
            SceneObject& title = addChild(list, "Category");
            title.add<LayoutElement>().preferredHeight = rowHeight;
            addLabel(title, category = option->category).setColor({1, 0.8f, 0.4f, 1});
        }
        addRow(list, option);
    }
}

void DebugConsole::ShowPanel(bool optionsTab) {
    // Remembered, so that `refresh` fills the same tab again.
    showsOptions = optionsTab;
    panel().setActive(true);
    fill();
}

void DebugConsole::HidePanel() {
    if (panelRoot) panelRoot->setActive(false);
}

// The board is scaled for a panel with a scale of 3, as `ShowFPS` sets it: 1000 units are then a metre.
SceneObject& DebugConsole::EnableWorldSpace() {
    // The board exists at this point, because `panel` rebuilds a panel that lacks any part of the
    // path to the list.
    SceneObject& board = *panel().child("Board");
    board.getOrAdd<Canvas>().renderMode = CanvasMode::World;
    board.setLocalPose(Vector3(0), noRotation);
    board.setLocalScale(Vector3(1 / 3000.0f));
    board.getOrAdd<Rectangle>().fillParent();
    board.getOrAdd<Hestan::VRCanvas>(); // makes it visible to the hands' pointer
    return panel();
}
