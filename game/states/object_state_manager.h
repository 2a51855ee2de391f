#pragma once

#include "engine/scene/world.h"

// Named looks of an object that scenes author and code switches between: a key that is pressed, a panel in full screen.
namespace Varnholt::ObjectStateManager {

// One thing that a state sets. There is a class for each kind of target.
class BaseObjectState : public engine::Counted {
public:
    virtual void EnterState() {}
};

class ObjectStateManager;

class StateGroup : public engine::Counted {
public:
    StateGroup() = default;
    explicit StateGroup(std::string name) : name(std::move(name)) {}

    std::string name;
    std::vector<engine::Keep<BaseObjectState>> states; // entered in this order
    // Managers of other objects, and the state that each of them gets with this one.
    std::vector<engine::Ref<ObjectStateManager>> objectStateManagers;
    std::vector<std::string> objectStateDefaultNames;
    // For those who edit the scene:
    bool isExpanded = true;
    int selectedStateIndex = 0;

    void EnterState();
    void AddState(BaseObjectState& state) { states.push_back(&state); }
};

class ObjectStateManager : public engine::Component {
public:
    bool hasInit = false;
    std::string defaultStateGroup; // entered at creation
    std::string currentState;      // the last one that somebody asked for
    std::vector<engine::Keep<StateGroup>> stateGroups;
    std::string name = "Default"; // an object may have several

    // All living ones, by their object and name.
    using Registry =
        std::unordered_map<engine::Ref<engine::SceneObject>, std::map<std::string, engine::Ref<ObjectStateManager>>,
                           engine::SameObject<engine::SceneObject>, engine::SameObject<engine::SceneObject>>;
    static inline engine::PerWorld<Registry> objectStateManagerDic;
    static ObjectStateManager* GetObjectStateManager(engine::Ref<engine::SceneObject> gameObject,
                                                     const std::string& name);
    static std::vector<engine::Ref<ObjectStateManager>>
    GetObjectStateManagers(engine::Ref<engine::SceneObject> gameObject);

    void InitGroups();
    void EnterState(const std::string& stateGroupName);
    std::vector<std::string> GetAllStateGroupNames() const;
    int GetStateIndex(const std::string& stateGroupName) const; // 0 when there is none

    void onCreate() override;
    void onDestroy() override;

private:
    friend class StateGroup;
    void fillDict();
    std::map<std::string, engine::Keep<StateGroup>> stateGroupDict; // of equal names the last one
    std::string key;                                                // in the registry
    int entering = 0;
};

}
