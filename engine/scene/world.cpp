#include "engine/scene/world.h"

#include "engine/core/memory.h"
#include "engine/scene/lists.h"
#include "engine/scene/prebuild.h"

#include <algorithm>
#include <cmath>

namespace engine {

static World* currentWorld = nullptr;

World& World::current() {
    if (!currentWorld) throw Error("there is no world yet");
    return *currentWorld;
}
bool World::exists() { return currentWorld; }

size_t newPerWorldNumber() {
    static size_t last = 0;
    return last++;
}

World::World() : previous(std::exchange(currentWorld, this)) {
    auto start = std::chrono::steady_clock::now();
    realTime = [start] { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(); };
}

World::~World() {
    closing = true;
    prebuild(*this, {});
    while (!theRoots.empty()) destroy(*theRoots.back());
    for (auto& routine : routines)
        if (routine) routine->stop();
    purge();
    routines.clear();
    delayedCalls.clear();
    perWorld.clear();
    while (!partOrder.empty()) { // newest first, because newer parts use older ones
        auto part = parts.extract(partOrder.back());
        partOrder.pop_back();
    }
    currentWorld = previous;
}

// --- the frame

static bool before(int rankA, uint64_t serialA, int rankB, uint64_t serialB) {
    return rankA != rankB ? rankA < rankB : serialA < serialB;
}

void PhaseList::merge() {
    auto order = [](Component* a, Component* b) { return before(a->rank, a->serial, b->rank, b->serial); };
    std::sort(added.begin(), added.end(), order);
    size_t old = items.size();
    items.insert(items.end(), added.begin(), added.end());
    std::inplace_merge(items.begin(), items.begin() + ptrdiff_t(old), items.end(), order);
    added.clear();
}

template <void (Component::*callback)()> void PhaseList::run(const char* during) {
    if (!added.empty()) merge();
    for (size_t i = 0; i < items.size(); ++i) {
        // Components are scattered in memory: prefetch a later one while this one works.
        if (i + 8 < items.size()) __builtin_prefetch(items[i + 8]);
        Component* c = items[i];
        if (!c->running) continue;
        try {
            (c->*callback)();
        } catch (...) {
            logException(format("{0} of {1}", during, classOf(*c).name));
        }
    }
}

// Components that were created after this frame's callbacks are drawn in this frame too. Run their before-render
// callback now, unless they still have to start.
static void prepareNewComponents(const std::vector<Ref<Component>>& all) {
    for (size_t i = 0; i < all.size(); ++i) {
        Ref<Component> one = all[i];
        if (one && one->isActive() && one->overrides(Callbacks::BeforeRender) && !one->overrides(Callbacks::Start))
            guarded("the first before-render callback of " + classOf(*one).name, [&] { one->onBeforeRender(); });
    }
}
void PhaseList::compact() {
    auto stopped = [](Component* c) { return !c->running || c->dead; };
    std::erase_if(items, stopped);
    std::erase_if(added, stopped);
}

void World::frame(float passed) {
    float real = std::isfinite(passed) && passed > 0 ? passed : 0;
    clock.unscaledFrameTime = real;
    clock.unscaledTime += real;
    clock.frameTime = std::min(real, maxFrameTime) * clock.scale;
    clock.time += clock.frameTime;
    ++clock.frame;

    runStage(Stage::Input);
    mainThread().drain();

    if (simulatesByItself) {
        timeToSimulate += clock.frameTime;
        for (startWaiting(); timeToSimulate >= clock.step - 1e-6 && simulatesByItself; timeToSimulate -= clock.step)
            step();
        clock.blend = std::clamp(timeToSimulate / clock.step, 0.0, 1.0);
    }
    runStage(Stage::StepsDone);

    startWaiting();
    frames.run<&Component::onFrame>("a frame callback");

    runDelayedCalls();
    runRoutines(RunningRoutine::Wait::Frame);
    runStage(Stage::Tweens);
    runStage(Stage::Animate);

    runStage(Stage::AfterFrame);
    afterFrames.run<&Component::onAfterFrame>("an after-frame callback");
    runStage(Stage::Layout);
    beforeRenders.run<&Component::onBeforeRender>("a before-render callback");
    prepareNewComponents(toStart);
    runStage(Stage::Draw);
    guis.run<&Component::onGui>("an on-screen panel");
    runStage(Stage::Sound);

    runRoutines(RunningRoutine::Wait::FrameEnd);
    endFrame();
}

void World::step() {
    clock.inStep = true;
    runStage(Stage::StepBegin);
    steps.run<&Component::onStep>("a physics-step callback");
    runStage(Stage::StepStart);
    runStage(Stage::Simulate);
    runRoutines(RunningRoutine::Wait::Step);
    clock.inStep = false;
}

void World::simulate(float length) {
    float usual = std::exchange(clock.step, length);
    startWaiting();
    step();
    clock.step = usual;
}

void World::at(Stage stage, std::function<void()> work, int order) {
    auto& list = stages[int(stage)];
    auto place = std::upper_bound(list.begin(), list.end(), order, [](int o, const Work& w) { return o < w.order; });
    list.insert(place, {order, std::move(work)});
}
void World::runStage(Stage stage) {
    auto& list = stages[int(stage)];
    for (size_t i = 0; i < list.size(); ++i) guarded("a stage of the frame", list[i].call);
}

void World::startWaiting() {
    if (toStart.empty()) return;
    auto waiting = std::move(toStart);
    toStart.clear();
    for (auto& ref : waiting) {
        Component* c = ref.get();
        if (!c || !c->running || c->started) continue;
        c->started = true;
        if (c->overrides(Callbacks::Start)) guarded("the start of a " + classOf(*c).name, [&] { c->onStart(); });
        if (ref && c->running && !c->listed) addToPhases(*c);
    }
}

// Adds a component to the phases whose callbacks it overrides.
void World::addToPhases(Component& c) {
    c.listed = true;
    if (c.overrides(Callbacks::Step)) steps.add(c);
    if (c.overrides(Callbacks::Frame)) frames.add(c);
    if (c.overrides(Callbacks::AfterFrame)) afterFrames.add(c);
    if (c.overrides(Callbacks::BeforeRender)) beforeRenders.add(c);
    if (c.overrides(Callbacks::Gui)) guis.add(c);
}
void World::disable(Component& c) {
    if (!c.running) return;
    c.running = false;
    anyStopped = true;
    guarded("switching off a " + classOf(c).name, [&] { c.onDisable(); });
}

void World::setRanks(const std::vector<std::pair<std::string, int>>& list) {
    for (auto& [name, rank] : list) ranks[name] = rank;
    rankCache.clear();
}
int World::rankOf(const Class& type) const {
    auto [found, fresh] = rankCache.emplace(&type, 0);
    if (fresh)
        for (const Class* c = &type; c; c = c->base)
            if (auto known = ranks.find(c->name); known != ranks.end()) {
                found->second = known->second;
                break;
            }
    return found->second;
}

// --- routines and delayed calls

void World::runRoutines(RunningRoutine::Wait phase) {
    size_t present = routines.size();
    ++pass;
    for (size_t i = 0; i < present; ++i) {
        RoutineHandle routine = routines[i]; // a copy, because the list may grow
        if (routine && routine->isRunning() && routine->isDue(phase)) routine->resume();
    }
    std::erase_if(routines, [](const RoutineHandle& r) { return !r || !r->isRunning(); });
}

void World::stopRoutinesOf(Component& c) {
    if (!c.hasRoutines) return;
    for (size_t i = 0; i < routines.size(); ++i) {
        RoutineHandle r = routines[i];
        if (r && (r->runner == &c || r->owner == &c)) r->stop();
    }
}

void World::runDelayedCalls() {
    for (size_t i = 0; i < delayedCalls.size(); ++i) {
        auto call = delayedCalls[i];
        while (!call->gone && call->owner && call->due <= clock.time + 1e-6) {
            if (call->every > 0) call->due += call->every;
            else call->gone = true;
            guarded("a delayed call", call->call);
        }
    }
    std::erase_if(delayedCalls, [](auto& call) { return call->gone || !call->owner; });
    for (size_t i = 0; i < endingLater.size(); ++i)
        if (endingLater[i].first <= clock.time && endingLater[i].second) endingLater[i].second->destroy();
    std::erase_if(endingLater, [this](auto& e) { return e.first <= clock.time || !e.second; });
}

// --- destruction

void World::endFrame() {
    runStage(Stage::End);
    // A destroyed object may destroy others; they are appended to these lists and handled by the same loop.
    for (size_t i = 0; i < endingComponents.size(); ++i)
        if (Component* c = endingComponents[i]) destroy(*c);
    for (size_t i = 0; i < endingObjects.size(); ++i)
        if (SceneObject* o = endingObjects[i]) destroy(*o);
    endingComponents.clear();
    endingObjects.clear();
    purge();
    mapNewMemory();
}

void World::destroy(Component& c) {
    if (c.dead) return;
    c.dead = c.ending = true; // so that a second call returns early
    // Remove it first, because a callback may destroy the whole object immediately.
    std::erase(c.owner->theComponents, &c);
    stopRoutinesOf(c);
    disable(c);
    if (c.created) guarded("the end of a " + classOf(c).name, [&] { c.onDestroy(); });
    stopRoutinesOf(c); // started by its last callbacks
    for (const Class* type : classOf(c).lineage) changedClasses.push_back(type);
    c.die();
    deadComponents.push_back(&c);
    anyStopped = true;
}

void World::destroy(SceneObject& object) {
    if (!object.isAlive()) return;
    object.ending = true;
    // Parents are notified before their children.
    auto components = object.theComponents;
    for (Component* c : components)
        if (!c->dead) stopRoutinesOf(*c), disable(*c);
    for (Component* c : components)
        if (!c->dead) destroy(*c);
    while (!object.theComponents.empty() || !object.theChildren.empty()) { // callbacks of a child may add more
        if (!object.theComponents.empty()) destroy(*object.theComponents.back());
        else destroy(*object.theChildren.back());
    }
    if (!object.isAlive()) return; // destroyed by one of its callbacks
    object.watchTransform(false);
    if (object.theParent) object.theParent->forgetChild(object);
    else eraseFromBack(theRoots, &object);
    object.theParent = nullptr;
    index(object, false);
    object.die();
    deadObjects.push_back(&object);
    --count;
}

void World::purge() {
    if (anyStopped) {
        for (PhaseList* list : {&steps, &frames, &afterFrames, &beforeRenders, &guis}) list->compact();
        anyStopped = false;
        for (auto& [type, list] : byClass)
            for (Component* c : list)
                if (!c->running) c->listed = false;
    }
    if (deadObjects.empty() && deadComponents.empty()) return;
    std::sort(changedClasses.begin(), changedClasses.end());
    changedClasses.erase(std::unique(changedClasses.begin(), changedClasses.end()), changedClasses.end());
    for (const Class* type : changedClasses) std::erase_if(byClass[type], [](Component* c) { return c->dead; });
    changedClasses.clear();
    std::erase_if(moved, [](SceneObject* o) { return !o->isAlive(); });
    auto components = std::move(deadComponents);
    auto objects = std::move(deadObjects);
    deadComponents.clear();
    deadObjects.clear();
    for (Component* c : components) delete c;
    for (SceneObject* o : objects) delete o;
}

// --- objects

// Stops runaway scripts, which would use up all time and memory.
static constexpr size_t maxObjects = 200000;

SceneObject& World::create(std::string name, SceneObject* parent) {
    if (count >= maxObjects) throw Error("{0} cannot be made: there are {1} objects already", name, maxObjects);
    auto* object = new SceneObject(*this, std::move(name));
    ++count;
    if (!PrebuiltObjects::current) theRoots.push_back(object);
    index(*object, true);
    object->sceneName = activeScene;
    if (parent) object->setParent(parent, false);
    return *object;
}

void World::index(SceneObject& object, bool add) {
    if (!object.isAlive()) return; // searches must not find a destroyed object
    if (PrebuiltObjects* prebuilt = PrebuiltObjects::current) {
        if (add) prebuilt->objects.push_back(&object);
        else eraseFromBack(prebuilt->objects, &object);
        return;
    }
    auto change = [&](auto& map, const std::string& key) {
        auto& list = map[key];
        if (add) list.push_back(&object);
        else eraseFromBack(list, &object);
        if (list.empty()) map.erase(key);
    };
    change(byName, object.theName);
    change(byTag, object.theTag);
}

SceneObject* World::find(std::string_view path) const {
    bool fromRoot = path.starts_with('/');
    if (fromRoot) path.remove_prefix(1);
    size_t slash = path.find('/');
    auto found = byName.find(std::string(path.substr(0, slash)));
    if (found == byName.end()) return nullptr;
    for (SceneObject* first : found->second) {
        if (fromRoot && first->theParent) continue;
        SceneObject* object = slash == std::string_view::npos ? first : first->child(path.substr(slash + 1));
        if (object && object->isActive()) return object;
    }
    return nullptr;
}

SceneObject* World::findByTag(std::string_view tag) const {
    auto found = byTag.find(std::string(tag));
    if (found != byTag.end())
        for (SceneObject* object : found->second)
            if (object->isActive()) return object;
    return nullptr;
}

std::vector<SceneObject*> World::allByTag(std::string_view tag) const {
    auto found = byTag.find(std::string(tag));
    std::vector<SceneObject*> list;
    if (found != byTag.end())
        for (SceneObject* object : found->second)
            if (object->isActive()) list.push_back(object);
    return list;
}

const std::vector<Component*>* World::listOf(const Class& type) const {
    auto found = byClass.find(&type);
    return found == byClass.end() ? nullptr : &found->second;
}
Component* World::first(const Class& type, bool inactiveToo) const {
    if (auto list = listOf(type))
        for (Component* c : *list)
            if (!c->dead && (inactiveToo || c->object().isActive())) return c;
    return nullptr;
}
std::vector<Component*> World::all(const Class& type, bool inactiveToo) const {
    std::vector<Component*> found;
    if (auto list = listOf(type))
        for (Component* c : *list)
            if (!c->dead && (inactiveToo || c->object().isActive())) found.push_back(c);
    return found;
}

void World::removeScene(const std::string& name) {
    auto present = theRoots;
    for (SceneObject* root : present)
        if (root->isAlive() && root->sceneName == name && !root->survivesScenes) root->destroyNow();
}

void World::takeChangedObjects(std::vector<SceneObject*>& into) {
    into.clear();
    into.swap(moved);
    for (SceneObject* object : into) object->listedAsMoved = false;
}

// --- the end of the program, and its window's focus

int World::addQuitQuery(std::function<bool()> query) {
    quitQueries[++lastQuery] = std::move(query);
    return lastQuery;
}
void World::quit() {
    if (over) return;
    bool may = true;
    auto queries = quitQueries;
    for (auto& [number, query] : queries) guarded("a quit query", [&] { may &= query(); });
    if (!may) return;
    closing = true;
    for (Component* c : all(classOf<Component>()))
        if (c->overrides(Callbacks::Quit)) guarded("a quit callback", [&] { c->onQuit(); });
    onQuitting.raise(); // last, because its listeners write what the quit callbacks have saved
    over = true;
}

void World::setFocus(bool focused) {
    if (isFocused == focused) return;
    isFocused = focused;
    for (Component* c : all(classOf<Component>()))
        if (c->overrides(Callbacks::Focus)) guarded("a focus callback", [&] { c->onFocus(focused); });
    if (!focused) settings->save(); // headsets and phones may end a program in the background
}

// --- layers

static std::array<std::string, 32>& layerNames() {
    static std::array<std::string, 32> names{"Default", "", "Ignore Raycast", "", "", "UI"};
    return names;
}
int Layers::number(std::string_view name) {
    auto& names = layerNames();
    for (int i = 0; i < 32; ++i)
        if (!name.empty() && names[size_t(i)] == name) return i;
    return -1;
}
const std::string& Layers::name(int layer) { return layerNames().at(size_t(layer)); }
void Layers::setName(int layer, std::string name) { layerNames().at(size_t(layer)) = std::move(name); }

}
