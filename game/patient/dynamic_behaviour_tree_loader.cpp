/*
 * Loads two assets over several frames, then fills a blackboard on the object, attaches it and the
 * graph to a graph owner, and announces the result.
 */
#include "game/patient/dynamic_behaviour_tree_loader.h"

#include "engine/content/content.h"

using namespace engine;

Routine DynamicBehaviourTreeLoader::load() {
    // Both loads begin before the wait, so neither holds up the other.
    Keep<Loading> tree = content().begin<BehaviourGraph>(behaviourTreeAssetPath);
    Keep<Loading> variables = content().begin<BlackboardAsset>(blackboardAssetPath);
    while (!tree->isDone() || !variables->isDone()) co_await nextFrame();
    if (tree->status == LoadStatus::Failed) logError("Failed to load Behaviour Tree.");
    if (variables->status == LoadStatus::Failed) logError("Failed to load Blackboard.");
    // If either is missing, the object stays as it was and no event is raised.
    if (!tree->result() || !variables->result()) co_return;

    Blackboard& board = object().getOrAdd<Blackboard>();
    board.fill(static_cast<BlackboardAsset&>(*variables->result()));
    GraphOwner& owner = object().getOrAdd<GraphOwner>();
    Keep<BehaviourGraph> former = std::exchange(owner.graph, static_cast<BehaviourGraph*>(tree->result()));
    owner.blackboard = board;
    owner.repeats = true;
    // A running owner restarts only if its graph really changed.
    if (owner.isRunning() && owner.graph != former) owner.restart();
    OnBehaviourTreeLoaded.raise();
}

DESCRIBE(DynamicBehaviourTreeLoader, Component) {
    constructor<>();
    FIELDS(behaviourTreeAssetPath, blackboardAssetPath);
    EVENTS(OnBehaviourTreeLoaded);
    METHODS(LoadBehaviourTree);
}
