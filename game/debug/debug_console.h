#pragma once

#include "engine/scene/world.h"
#include "engine/ui/canvas.h"

// An action or setting in the debug console, for developers and game masters.
struct DebugOption : engine::Counted {
    enum class Kind { Action, Bool, Int, Float, String };
    std::string label, category;
    int sortPriority = 0;
    Kind kind = Kind::Action;
    std::function<void()> run;          // for actions
    std::function<engine::Value()> get; // for settings
    std::function<void(const engine::Value&)> set;
};

class DebugOptionContainer : public engine::Counted {
public:
    void AddOption(DebugOption& option) { options.push_back(&option); }
    std::vector<engine::Keep<DebugOption>> options;
};

// The debug console: a panel on the screen or in the world, with one tab for the options and one for the log.
class DebugConsole {
public:
    explicit DebugConsole(engine::World& world) : world(world) {}
    ~DebugConsole();
    static DebugConsole& Instance() { return engine::World::current().part<DebugConsole>(); }

    bool IsInitialized() const { return logSubscription; }
    void Init(); // starts to record the log
    void AddOptionContainer(DebugOptionContainer& container);
    void RemoveOptionContainer(DebugOptionContainer& container);
    std::vector<engine::Keep<DebugOption>> options() const; // sorted by category, then by priority
    DebugOption* find(std::string_view label) const;

    void ShowPanel(bool optionsTab = false);
    void HidePanel();
    void refresh();                          // updates the panel after options were added to a container
    engine::SceneObject& EnableWorldSpace(); // shows the panel in the world; returns it, so that callers can place it

private:
    engine::SceneObject& panel();
    void fill();
    void addRow(engine::SceneObject& list, const engine::Keep<DebugOption>& option);

    engine::World& world;
    std::vector<engine::Keep<DebugOptionContainer>> containers;
    engine::Ref<engine::SceneObject> panelRoot;
    std::vector<std::string> lines; // the latest lines of the log
    bool showsOptions = true;
    int logSubscription = 0; // 0: not initialized
};
