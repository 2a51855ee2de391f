/*
 * Switches objects between named groups of states, and keeps a registry of the managers that do
 * so. A manager registers at creation under its object and a key, and leaves the registry when
 * destroyed. A request by name leads through the manager's dictionary to a group, which enters its
 * states and then makes the managers of other objects enter theirs. These calls nest, so each
 * manager counts its running requests, and groups use the count to break circles.
 */
#include "game/states/object_state_manager.h"

using namespace engine;

namespace Varnholt::ObjectStateManager {

void StateGroup::EnterState() {
    // Loops over a copy, so a state can change the list while it is entered.
    for (auto& state : std::vector(states))
        if (state) state->EnterState();
    for (size_t i = 0; i < objectStateManagers.size(); ++i) {
        Ref<ObjectStateManager> nested = objectStateManagers[i];
        if (!nested) continue;
        // Either error skips just this manager. If a group of A enters B, and B's group names A,
        // then A's count is already 1, so A is not entered again and the calls end.
        if (i >= objectStateDefaultNames.size())
            logError("StateGroup {0} names no state for {1}", name, nested->object().name());
        else if (nested->entering)
            logError("StateGroup {0} leads back to {1}, which is entering a state already", name,
                     nested->object().name());
        else nested->EnterState(objectStateDefaultNames[i]);
    }
}

// The name is the registry key, which can have a suffix, such as Default_1.
ObjectStateManager* ObjectStateManager::GetObjectStateManager(Ref<SceneObject> gameObject, const std::string& name) {
    auto managers = objectStateManagerDic->find(gameObject);
    if (managers == objectStateManagerDic->end()) return nullptr;
    auto found = managers->second.find(name);
    return found == managers->second.end() ? nullptr : found->second.get();
}

std::vector<Ref<ObjectStateManager>> ObjectStateManager::GetObjectStateManagers(Ref<SceneObject> gameObject) {
    std::vector<Ref<ObjectStateManager>> all;
    if (auto managers = objectStateManagerDic->find(gameObject); managers != objectStateManagerDic->end())
        for (auto& [name, manager] : managers->second) all.push_back(manager);
    return all;
}

void ObjectStateManager::onCreate() {
    auto& others = (*objectStateManagerDic)[object()];
    key = name;
    // Three managers named Default on one object get the keys Default, Default_1 and Default_2.
    // Looking up a free key inserts an empty entry, which ends the loop and is filled on the next
    // line.
    for (int n = 1; n <= 10 && others[key]; ++n) key = name + "_" + std::to_string(n);
    others[key] = this;
    fillDict();
    // Must come before EnterState, or InitGroups would fill the dictionary a second time.
    hasInit = true;
    if (!defaultStateGroup.empty()) EnterState(defaultStateGroup);
}

void ObjectStateManager::onDestroy() {
    auto managers = objectStateManagerDic->find(object());
    if (managers == objectStateManagerDic->end()) return;
    auto own = managers->second.find(key);
    // Another manager may have taken over the key, and its entry must stay.
    if (own != managers->second.end() && (!own->second || own->second == this)) managers->second.erase(own);
    if (managers->second.empty()) objectStateManagerDic->erase(managers);
}

void ObjectStateManager::fillDict() {
    for (auto& group : stateGroups)
        if (group) stateGroupDict[group->name] = group;
}

// After a change to stateGroups, setting hasInit to false makes the next EnterState rebuild the
// dictionary.
void ObjectStateManager::InitGroups() {
    if (hasInit) return;
    stateGroupDict.clear();
    fillDict();
    std::string names;
    for (auto& group : GetAllStateGroupNames()) names += group;
    logInfo("{0} StateGroups: {1}", object().name(), names);
    hasInit = true;
}

// The requested name is stored before the lookup, so currentState holds it even if no group is
// found.
void ObjectStateManager::EnterState(const std::string& stateGroupName) {
    logInfo("{0} EnterState: {1}, currentState: {2}", object().name(), stateGroupName, currentState);
    currentState = stateGroupName;
    InitGroups();
    auto found = stateGroupDict.find(currentState);
    if (found == stateGroupDict.end()) {
        std::string names;
        // Leaves out null groups and those replaced by a later one of the same name: Open, Closed,
        // Open is listed as Closed, Open.
        for (auto& group : stateGroups) // in the scene's order, each name once
            if (auto known = group ? stateGroupDict.find(group->name) : found; known != found && known->second == group)
                names += group->name + ", ";
        logError("{0} StateGroup not found: {1}\nAvailable StateGroups: {2}", object().name(), currentState, names);
        return;
    }
    struct Entering { // counts down even if a state throws
        explicit Entering(int& count) : count(count) { ++count; }
        ~Entering() { --count; }
        int& count;
    } during(entering);
    // Holds the group while it runs, in case a state removes it from the manager.
    Keep<StateGroup> group = found->second;
    group->EnterState();
}

// A null group gives an empty name, so that the indices match those of stateGroups.
std::vector<std::string> ObjectStateManager::GetAllStateGroupNames() const {
    std::vector<std::string> names;
    for (auto& group : stateGroups) names.push_back(group ? group->name : "");
    return names;
}

// Finds the first of several equal names, while the dictionary holds the last. A result of 0 can
// also mean the first group.
int ObjectStateManager::GetStateIndex(const std::string& stateGroupName) const {
    auto names = GetAllStateGroupNames();
    auto found = std::find(names.begin(), names.end(), stateGroupName);
    return found == names.end() ? 0 : int(found - names.begin());
}

}

using namespace Varnholt;
DESCRIBE(Varnholt::ObjectStateManager::BaseObjectState, Object) { method<&Self::EnterState>("EnterState"); }
DESCRIBE(Varnholt::ObjectStateManager::StateGroup, Object) {
    constructor<std::string>();
    FIELDS(name, isExpanded, selectedStateIndex, states, objectStateManagers, objectStateDefaultNames);
    METHODS(EnterState, AddState);
}
DESCRIBE(Varnholt::ObjectStateManager::ObjectStateManager, Component) {
    field<&Self::hasInit>("hasInit").isStored = false; // a copy has not read its groups yet
    FIELDS(defaultStateGroup, currentState, stateGroups, name, objectStateManagerDic);
    METHODS(GetObjectStateManager, GetObjectStateManagers, InitGroups, EnterState, GetAllStateGroupNames,
            GetStateIndex);
}
