/*
 * Creates option containers, registers them with the debug console and remembers them, so that one
 * option can be added to all of them. The options themselves are made by static functions and
 * belong to no container at first.
 */
#include "game/debug/debug_console_manager.h"

using namespace engine;

Keep<DebugOptionContainer> DebugConsoleManager::CreateContainer() {
    auto container = make<DebugOptionContainer>();
    DebugConsole::Instance().AddOptionContainer(*container);
    containers.push_back(container);
    return container;
}

void DebugConsoleManager::RemoveContainer(DebugOptionContainer& container) {
    Keep<DebugOptionContainer> keepAlive = &container; // until the end of this function
    // The console refreshes a shown panel here, so the rows disappear at once.
    DebugConsole::Instance().RemoveOptionContainer(container);
    std::erase(containers, &container);
}

void DebugConsoleManager::AddOption(DebugOption& option) {
    // The containers share one option object. With two containers it is listed twice, with none
    // nothing happens. The panel isn't refreshed.
    for (auto& container : containers) AddContainerOption(*container, option);
}

DebugConsoleManager::Option DebugConsoleManager::newOption(DebugOption::Kind kind, const std::string& label,
                                                           const std::string& category, int sortPriority) {
    // Leaves `run`, `get` and `set` empty; the caller fills in those that the kind needs.
    auto option = make<DebugOption>();
    option->label = label;
    option->category = category;
    option->sortPriority = sortPriority;
    option->kind = kind;
    return option;
}

DebugConsoleManager::Option DebugConsoleManager::CreateOptionFromMethod(const std::string& label,
                                                                        const std::string& category, int sortPriority,
                                                                        std::function<void()> action) {
    Option option = newOption(DebugOption::Kind::Action, label, category, sortPriority);
    option->run = std::move(action);
    return option;
}

DESCRIBE(DebugConsoleManager, Varnholt::Framework::ServiceBase) { PROPERTIES(Instance, IsInitialized); }
