#pragma once

#include "engine/graph/graph.h"
#include "engine/scene/world.h"

// Loads a behaviour graph and its blackboard from content, and runs them on its object.
class DynamicBehaviourTreeLoader : public engine::Component {
public:
    std::string behaviourTreeAssetPath = "patient/behaviour.json", blackboardAssetPath = "patient/blackboard.json";
    engine::Event<> OnBehaviourTreeLoaded;

    void LoadBehaviourTree() { start(load()); }

private:
    engine::Routine load();
};
