#pragma once

#include "engine/scene/world.h"
#include "engine/ui/canvas.h"

// Something that developers and game masters do or change while the game runs.
struct DebugOption : engine::Counted {
    enum class Kind { Action, Bool, Int, Float, String };
    std::string label, category;
    int sortPriority = 0;
    Kind kind = Kind::Action;
    std::function<void()> run;          // of an action
    std::function<engine::Value()> get; // of the others
    std::function<void(const engine::Value&)> set;
};

class DebugOptionContainer : public engine::Counted {
public:
    void AddOption(DebugOption& option) { options.push_back(&option); }
    std::vector<engine::Keep<DebugOption>> options;
};

// Their console: a panel on the screen, or in the world, with a tab for the options and one for the log.
class DebugConsole {
public:
    explicit DebugConsole(engine::World& world) : world(world) {}
    ~DebugConsole();
    static DebugConsole& Instance() { return engine::World::current().part<DebugConsole>(); }

    bool IsInitialized() const { return tap; }
    void Init(); // listens to the log from now on
    void AddOptionContainer(DebugOptionContainer& container);
    void RemoveOptionContainer(DebugOptionContainer& container);
    std::vector<engine::Keep<DebugOption>> options() const; // by category, then by priority
    DebugOption* find(std::string_view label) const;

    void ShowPanel(bool optionsTab = false);
    void HidePanel();
    void refresh();                          // what the panel shows, where a container has got further options
    engine::SceneObject& EnableWorldSpace(); // the panel itself, to be placed

private:
    engine::SceneObject& panel();
    void fill();
    void addRow(engine::SceneObject& list, const engine::Keep<DebugOption>& option);

    engine::World& world;
    std::vector<engine::Keep<DebugOptionContainer>> containers;
    engine::Ref<engine::SceneObject> thePanel;
    std::vector<std::string> lines; // the newest ones of the log
    bool showsOptions = true;
    int tap = 0;
};
