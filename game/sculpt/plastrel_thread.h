#pragma once

#include "engine/physics/physics.h"
#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/stroke.h"

#include <condition_variable>
#include <deque>

// The sculpting worker: a thread that repeats the current stroke while the brush is held, so that the main thread only
// displays the results. The number of passes depends on game time, so that sculpting is equally fast on all machines.
// Blows are queued with two passes each, and none is lost.
class Plastrel_Thread : public engine::Component {
public:
    // The names that scripts use, for example Plastrel_Thread.BoundShape.Sphere.
    using BrushState = ::BrushState;
    using BoundShape = ::BoundShape;
    using SculptType = ::SculptType;
    using VertextNormalType = ::VertextNormalType;
    using RadiusType = ::RadiusType;
    using SmoothingType = ::SmoothingType;
    using NoiseDirections = ::NoiseDirections;

    static inline engine::PerWorld<engine::Ref<Plastrel_Thread>> instance;
    static Plastrel_Thread* Instance() { return instance->get(); }

    engine::Keep<SculptingInputData> sculptingInputData;     // the latest stroke: the original, not the worker's copy
    std::vector<engine::Ref<Plastrel_Model>> historyRecords; // models in the order of their strokes, oldest first
    bool useMultithreading = true;
    std::vector<std::function<void()>> actionList;
    bool threadCheckRunning = false; // true: the thread is about to start or stop

    static constexpr double passTime = 0.02; // seconds of game time for each pass of a held brush
    static constexpr int passesOfBlow = 2;
    static inline std::atomic<bool> threadDone{true};     // true while no pass is running
    static inline std::atomic<int> threadProcessTimes{0}; // passes of queued strokes that are still due

    // --- main thread
    void Kd_CheckThread(bool createSculptThread = true, float delay = 0.1f, bool immediately = false);
    void Kd_ThreadChecking(bool createSculptThread);
    engine::Routine Kd_ThreadCheckingRltm(bool createSculptThread, float delay);
    void Kd_KillThread();
    void Kd_AddAction(std::function<void()> action) { actionList.push_back(std::move(action)); }
    void Kd_PassData(SculptingInputData* sid);         // updates a held stroke; each pass displays its own result
    void enqueue(SculptingInputData& sid, int passes); // queues a stroke with a fixed number of passes
    bool isQueued(const engine::SceneObject& brush);
    bool isBusy();                                       // true while the worker has a pass to make
    static void enqueueHealing(SculptingInputData& sid); // queues a single healing pass
    // Continues a held stroke with another data object.
    void follow(const SculptingInputData& former, SculptingInputData& sid);
    void Kd_RecordGlobalHistory(Plastrel_Model* model);
    void Kd_UndoGlobalHistory();
    static void Kd_ResetAllVerticestoOriginal(Plastrel_Model* model);
    static bool Kd_FullRestoreVertices(SculptingInputData* sid); // one healing pass
    static void forget(Plastrel_Model& model); // drops all strokes on the model, and waits for the running pass
    // Drops the remaining passes of the latest stroke, because it is being undone.
    static void takeBack(const Plastrel_Model& model);
    static void show(Plastrel_Model& model, bool isHit);

    // --- either thread
    static bool Kd_ProcessVertices(SculptingInputData* sid);
    static void Kd_CloseSeams(const SculptingInputData& sid);
    static engine::Vector3 Kd_ProcessVertex(const SculptingInputData& sid, const engine::Vector3& v,
                                            const engine::Vector3& o, const engine::Vector3& n, int vertexIdx,
                                            bool isMirror);
    static engine::Vector3 Kd_ProcessSculptingType(const SculptingInputData& sid, const engine::Vector3& v,
                                                   int vertexIdx, bool isMirror);
    static bool Kd_EnableLimit(const SculptingInputData& sid);
    static void Kd_CalculateVerticesLimit(const SculptingInputData& sid, const Vertices& preVerts, Vertices& postVerts);
    static std::optional<Vertices> Kd_ProcessShape(SculptingInputData& sid);
    static Indices Kd_CalBoundVertices(const SculptingInputData& sid);
    using Rays = std::vector<engine::RayQuery>;
    static std::optional<Rays> Kd_CalculateRays(const SculptingInputData& sid, const Indices& verticesIdx,
                                                bool isOrigin);
    static std::optional<Rays> Kd_CalculateRays(const SculptingInputData& sid, const Vertices& starts,
                                                const Vertices& ends, bool isLocal);

    void onCreate() override;
    void onEnable() override;
    void onDisable() override;
    void onDestroy() override { Kd_KillThread(); }
    void onQuit() override { Kd_KillThread(); }
    void onFocus(bool focused) override {
        if (focused) Kd_CheckThread(true, 0.1f, false);
    }

private:
    friend class SculptingPause;
    struct Work {
        engine::Keep<SculptingInputData> stroke; // the worker's own copy
        engine::Keep<SculptingInputData> origin; // the owner's data, which receives the results; main thread only
        int passes = 0;                          // number of passes still due
        double time = 0;                         // held strokes only: seconds of game time whose passes are still due
    };
    void Kd_ThreadWorker(std::stop_token stop);
    bool waitForStroke(std::stop_token stop);
    Work* next();
    void makePass();
    SculptedLook changesIn(SculptedLook look);
    void displayLater(SculptedLook look);
    void finishFirst(); // `lock` must be held
    void endHeldStroke(const SculptingInputData& sid);
    void drop(const Plastrel_Model& model, bool withBlows); // `lock` must be held
    std::vector<Work>::iterator findHeld(const SculptingInputData& sid);

    std::mutex lock; // guards `held`, `queued` and `looks`
    std::condition_variable_any changed;
    // The held strokes, one for each hand. A pass is due for each 20 ms of game time while the brush is held.
    std::vector<Work> held;
    std::deque<Work> queued;
    std::vector<SculptedLook> looks; // results that the main thread has not displayed yet
    std::vector<SculptedLook> known; // latest result of each model; used by the worker only
    std::jthread workingThread;
    static inline std::recursive_mutex pass; // must be held to read or write the vertices of any model
    static inline thread_local std::stop_token stopping;
};

// Blocks sculpting passes on all models while it exists. While it waits for the running pass, it runs the actions that
// this pass needs from the main thread.
class SculptingPause {
public:
    explicit SculptingPause(engine::World& world);
    ~SculptingPause() { Plastrel_Thread::pass.unlock(); }
    SculptingPause(const SculptingPause&) = delete;
};

struct RaycastJobSystem {
    static std::vector<engine::Hit> PerformRaycasts(const Plastrel_Thread::Rays& rays, uint32_t mask); // main thread
};
