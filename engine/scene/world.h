#pragma once

#include "engine/core/settings.h"
#include "engine/scene/object.h"
#include "engine/scene/routine.h"

#include <typeindex>

namespace engine {

struct Clock {
    double time = 0; // game time, scaled, constant within a frame
    double unscaledTime = 0;
    float frameTime = 0; // of this frame, scaled; may be 0
    float unscaledFrameTime = 0;
    float scale = 1;
    float step = 0.02f; // between two physics steps
    uint64_t frame = 0;
    double blend = 1; // how far this frame stands between the last two steps, 0 to 1
    bool inStep = false;
    float delta() const { return inStep ? step : frameTime; } // what the present callback should use
};

// The places in a frame where the upper rooms do their part, in this order. What a component does stands between.
enum class Stage {
    Input,     // devices are read
    StepBegin, // objects stand where the simulation has their bodies; then come the step callbacks
    StepStart, // bodies take the transforms that were written
    Simulate,  // one physics step, poses, contact reports
    StepsDone, // bodies are shown between their last two steps
    Tweens,
    Animate,    // state machines, IK pass
    AfterFrame, // ahead of the components' after-frame callbacks
    Layout,
    Draw,
    Sound,
    End,
    Count
};

struct PhaseList {
    void add(Component& component) { added.push_back(&component); }
    template <void (Component::*callback)()> void run(const char* during);
    void compact(); // without those that stopped

private:
    void merge();
    std::vector<Component*> items, added;
};

class Template;

// Everything that is played: objects, clocks, the order of a frame. Several may live one after the other, as in tests.
class World {
public:
    World();
    ~World();
    World(const World&) = delete;
    static World& current(); // the youngest one
    static bool exists();

    Clock clock;
    std::function<double()> realTime; // seconds since the start; a test sets its own
    std::unique_ptr<StoredSettings> settings = std::make_unique<StoredSettings>();
    std::filesystem::path dataFolder;     // the persistent one
    std::filesystem::path packagedFolder; // what came with the program; only read

    // One whole frame of so many real seconds.
    void frame(float seconds);
    // Steps without frames, for code that simulates by explicit calls.
    void simulate(float step);
    bool simulatesByItself = true;
    float mostFrameTime = 0.1f; // a longer frame loses game time instead of piling up steps

    // --- stages; `order` sorts those of one stage
    void at(Stage stage, std::function<void()> work, int order = 0);
    // Ranks order the components within a phase: lower ones first. By class name; a class has its base's rank.
    void setRanks(const std::vector<std::pair<std::string, int>>& ranks);
    int rankOf(const Class& type) const;

    // --- objects
    SceneObject& create(std::string name = "Object", SceneObject* parent = nullptr);
    const std::vector<SceneObject*>& roots() const { return theRoots; }
    // Active ones: by name, or by a path that may start at any level; "/Boot/UIRoot" starts at a root.
    SceneObject* find(std::string_view nameOrPath) const;
    SceneObject* findByTag(std::string_view tag) const;
    std::vector<SceneObject*> allByTag(std::string_view tag) const;
    template <class T> T* first(bool inactiveToo = false) const {
        return static_cast<T*>(first(classOf<T>(), inactiveToo));
    }
    Component* first(const Class& type, bool inactiveToo = false) const;
    template <class T> std::vector<T*> all(bool inactiveToo = false) const {
        return SceneObject::cast<T>(all(classOf<T>(), inactiveToo));
    }
    std::vector<Component*> all(const Class& type, bool inactiveToo = false) const;
    // Each living one of a class, without a copy of the list. The call may not add or destroy components.
    template <class T, class Call> void each(Call&& call) const {
        if (const auto* list = listOf(classOf<T>()))
            for (Component* c : *list)
                if (!c->dead) call(*static_cast<T*>(c));
    }
    void removeScene(const std::string& name); // its roots, but for those that survive
    std::string activeScene;
    size_t objectCount() const { return count; }

    // Watched objects whose place or layer was written since the last call; some may have been destroyed meanwhile.
    void takeMoved(std::vector<SceneObject*>& into);
    bool hasMoved() const { return !moved.empty(); }
    uint64_t componentsSoFar() const { return lastSerial; } // grows with each that is added

    // --- the end
    int addQuitQuery(std::function<bool()> query); // each may refuse; returns a number to take it off by
    void removeQuitQuery(int number) { quitQueries.erase(number); }
    void quit(); // asks them; `isOver` then tells the loop
    bool isOver() const { return over; }
    bool isQuitting() const { return over || closing; }
    void setFocus(bool focused);
    bool isFocused = true;
    bool runsInBackground = false; // else it stands still while another window has the focus

    Event<> onQuitting;
    Event<SceneObject&> onSceneLoaded; // for each root

    // One object of a kind for this world, made at first use: the physics, the sound, the content.
    template <class T> T& part() {
        std::shared_ptr<void>& held = parts[typeid(T)];
        if (!held) {
            if constexpr (std::is_constructible_v<T, World&>) held = std::make_shared<T>(*this);
            else held = std::make_shared<T>();
            partOrder.push_back(typeid(T));
        }
        return *static_cast<T*>(held.get());
    }
    template <class T> T* findPart() {
        auto found = parts.find(typeid(T));
        return found == parts.end() ? nullptr : static_cast<T*>(found->second.get());
    }

private:
    friend class SceneObject;
    friend class Component;
    friend class RunningRoutine;
    friend class Template;
    template <class T> friend class PerWorld;

    void runStage(Stage stage);
    void startWaiting();
    void runRoutines(RunningRoutine::Wait phase);
    void runDelayedCalls();
    void step();
    void endFrame();
    void awaken(Component& component);
    void sleep(Component& component);
    void bury(SceneObject& object);
    void bury(Component& component);
    void stopRoutinesOf(Component& component);
    void purge();
    void finishBuilding(SceneObject& root);
    const std::vector<Component*>* listOf(const Class& type) const;
    void index(SceneObject& object, bool add);

    struct Work {
        int order;
        std::function<void()> call;
    };
    struct DelayedCall {
        Ref<Component> owner;
        std::string name;
        double due, every;
        std::function<void()> call;
        bool gone = false;
    };

    std::map<int, std::function<bool()>> quitQueries;
    int lastQuery = 0;
    std::vector<Work> stages[int(Stage::Count)];
    PhaseList steps, frames, afterFrames, beforeRenders, guis;
    std::vector<Ref<Component>> toStart;
    std::vector<RoutineHandle> routines;
    std::vector<std::shared_ptr<DelayedCall>> delayedCalls;
    std::vector<SceneObject*> theRoots, moved;
    std::vector<Ref<SceneObject>> endingObjects;
    std::vector<Ref<Component>> endingComponents;
    std::vector<std::pair<double, Ref<SceneObject>>> endingLater;
    std::vector<SceneObject*> deadObjects;
    std::vector<Component*> deadComponents;
    mutable std::unordered_map<const Class*, std::vector<Component*>> byClass;
    std::unordered_map<std::string, std::vector<SceneObject*>> byName, byTag;
    std::map<std::string, int, std::less<>> ranks;
    mutable std::unordered_map<const Class*, int> rankCache;
    std::unordered_map<std::type_index, std::shared_ptr<void>> parts;
    std::vector<std::type_index> partOrder;
    std::vector<std::shared_ptr<void>> perWorld;
    double stepDebt = 0;
    std::vector<const Class*> touchedClasses;
    uint64_t lastSerial = 0, pass = 0;
    size_t count = 0;
    bool over = false, closing = false, anyStopped = false;
    World* former = nullptr;
};

size_t newPerWorldNumber();

// Class-wide state that begins and ends with its world: static PerWorld<Ref<GameLaunch>> Instance;
template <class T> class PerWorld {
public:
    PerWorld() = default;
    explicit PerWorld(T first) : first(std::move(first)) {}
    T& operator*() const {
        auto& slots = World::current().perWorld;
        if (slots.size() <= number) slots.resize(number + 1);
        if (!slots[number]) slots[number] = std::make_shared<T>(first);
        return *static_cast<T*>(slots[number].get());
    }
    T* operator->() const { return &**this; }
    T& get() const { return **this; }
    PerWorld& operator=(T value) {
        **this = std::move(value);
        return *this;
    }

private:
    T first{};
    size_t number = newPerWorldNumber();
};

// Layers have numbers 0 to 31 and names.
class Layers {
public:
    static int number(std::string_view name); // -1 when there is none
    static const std::string& name(int layer);
    static void setName(int layer, std::string name);
};

}
