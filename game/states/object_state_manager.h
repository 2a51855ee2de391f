#pragma once

#include "engine/scene/world.h"

// Named states of an object, such as a pressed key or a panel in full screen. Scenes define them, and code switches
// between them.
namespace Varnholt::ObjectStateManager {

// One change that a state makes. Each kind of target has its own class.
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
    std::vector<engine::Keep<BaseObjectState>> states;                // entered in this order
    std::vector<engine::Ref<ObjectStateManager>> objectStateManagers; // managers of other objects that change, too
    std::vector<std::string> objectStateDefaultNames;                 // the state that each of them enters
    bool isExpanded = true;                                           // only for scene editors
    int selectedStateIndex = 0;                                       // only for scene editors

    void EnterState();
    void AddState(BaseObjectState& state) { states.push_back(&state); }
};

class ObjectStateManager : public engine::Component {
public:
    bool hasInit = false;
    std::string defaultStateGroup; // entered at creation
    std::string currentState;      // the last one requested
    std::vector<engine::Keep<StateGroup>> stateGroups;
    std::string name = "Default"; // distinguishes the managers of an object

    // All existing managers, by object and name.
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
    int GetStateIndex(const std::string& stateGroupName) const; // 0 if there is none

    void onCreate() override;
    void onDestroy() override;

private:
    friend class StateGroup;
    void fillDict();
    std::map<std::string, engine::Keep<StateGroup>> stateGroupDict; // by name; the last group of each name
    std::string key;                                                // name of this manager in the registry
    int entering = 0;
};

}
