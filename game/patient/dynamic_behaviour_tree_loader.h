#pragma once

#include "engine/graph/graph.h"
#include "engine/scene/world.h"

// Gives its object a behaviour graph that content has under an address.
class DynamicBehaviourTreeLoader : public engine::Component {
public:
    std::string behaviourTreeAssetPath = "patient/behaviour.json", blackboardAssetPath = "patient/blackboard.json";
    engine::Event<> OnBehaviourTreeLoaded;

    void LoadBehaviourTree() { start(load()); }

private:
    engine::Routine load();
};
