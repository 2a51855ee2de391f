#pragma once

#include "engine/core/settings.h"
#include "engine/scene/object.h"
#include "engine/scene/routine.h"

#include <typeindex>

namespace engine {

struct Clock {
    double time = 0; // game time, scaled, constant within a frame
    double unscaledTime = 0;
    float frameTime = 0; // seconds since the last frame, scaled; may be 0
    float unscaledFrameTime = 0;
    float scale = 1;
    float step = 0.02f; // seconds between two physics steps
    uint64_t frame = 0;
    double blend = 1; // position of this frame between the last two physics steps, 0 to 1
    bool inStep = false;
    // The length of the current step or frame, for code that runs in both.
    float delta() const { return inStep ? step : frameTime; }
};

// The stages of a frame, in this order. Physics, animation, rendering and sound add their work to them; the components'
// callbacks run in between.
enum class Stage {
    Input,     // devices are read
    StepBegin, // objects are set to their bodies' simulated poses; the step callbacks follow
    StepStart, // written transforms are applied to the bodies
    Simulate,  // one physics step, then new poses and contact reports
    StepsDone, // objects are displayed between their bodies' last two poses
    Tweens,
    Animate,    // animation state machines and IK
    AfterFrame, // before the components' after-frame callbacks
    Layout,
    Draw,
    Sound,
    End,
    Count
};

struct PhaseList {
    void add(Component& component) { added.push_back(&component); }
    template <void (Component::*callback)()> void run(const char* during);
    void compact(); // removes components that have stopped

private:
    void merge();
    std::vector<Component*> items, added;
};

class Template;

// Owns the scene objects and the clocks, and runs the frames. There can be several, for example one after another in
// tests.
class World {
public:
    World();
    ~World();
    World(const World&) = delete;
    static World& current(); // the most recently created one
    static bool exists();

    Clock clock;
    std::function<double()> realTime; // returns seconds since the start; tests replace it
    std::unique_ptr<StoredSettings> settings = std::make_unique<StoredSettings>();
    std::filesystem::path dataFolder;     // stored data, kept between runs
    std::filesystem::path packagedFolder; // files that came with the program; read-only

    // Runs a frame that lasts this many real seconds.
    void frame(float seconds);
    // Runs one physics step outside a frame, for code that turns `simulatesByItself` off.
    void simulate(float step);
    bool simulatesByItself = true;
    float maxFrameTime = 0.1f; // seconds; in longer frames game time slows down, so that physics steps don't pile up

    // --- stages; `order` sorts the work within a stage
    void at(Stage stage, std::function<void()> work, int order = 0);
    // Ranks by class name. Within a phase, components with a lower rank run first. A class inherits its base's rank.
    void setRanks(const std::vector<std::pair<std::string, int>>& ranks);
    int rankOf(const Class& type) const;

    // --- objects
    SceneObject& create(std::string name = "Object", SceneObject* parent = nullptr);
    const std::vector<SceneObject*>& roots() const { return theRoots; }
    // Finds an active object by name, or by a path that may start at any level; "/Boot/UIRoot" starts at a root.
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
    // Calls a function for each component of a class, also inactive ones, without copying the list. The function must
    // not add or destroy components.
    template <class T, class Call> void each(Call&& call) const {
        if (const auto* list = listOf(classOf<T>()))
            for (Component* c : *list)
                if (!c->dead) call(*static_cast<T*>(c));
    }
    void removeScene(const std::string& name); // destroys its roots, except those with `survivesScenes`
    std::string activeScene;
    size_t objectCount() const { return count; }

    // Returns the watched objects whose transform or layer was written since the last call. Some may have been
    // destroyed since then.
    void takeChangedObjects(std::vector<SceneObject*>& into);
    bool hasMoved() const { return !moved.empty(); }
    uint64_t componentsSoFar() const { return lastSerial; } // total number of components ever added

    // --- quitting
    // A query that returns false prevents quitting. Returns a number for `removeQuitQuery`.
    int addQuitQuery(std::function<bool()> query);
    void removeQuitQuery(int number) { quitQueries.erase(number); }
    void quit(); // `isOver` is true afterwards, unless a query prevents it
    bool isOver() const { return over; }
    bool isQuitting() const { return over || closing; }
    void setFocus(bool focused);
    bool isFocused = true;
    bool runsInBackground = false; // otherwise time stops while another window has the focus

    Event<> onQuitting;
    Event<SceneObject&> onSceneLoaded; // raised for each root

    // Returns this world's only T, created at first use, for example its `Physics` or `Input`.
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
    void addToPhases(Component& component);
    void disable(Component& component);
    void destroy(SceneObject& object);
    void destroy(Component& component);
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
    double timeToSimulate = 0;
    std::vector<const Class*> changedClasses;
    uint64_t lastSerial = 0, pass = 0;
    size_t count = 0;
    bool over = false, closing = false, anyStopped = false;
    World* previous = nullptr;
};

size_t newPerWorldNumber();

// Static state that is created and destroyed with its world: static PerWorld<Ref<GameLaunch>> Instance;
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
    static int number(std::string_view name); // -1 if no layer has this name
    static const std::string& name(int layer);
    static void setName(int layer, std::string name);
};

}
