#pragma once

#include "engine/physics/physics.h"
#include "game/sculpt/plastrel_model.h"
#include "game/sculpt/stroke.h"

#include <condition_variable>
#include <deque>

// The sculpting worker: one thread that applies the present stroke again and again while the brush is held, so that the
// main thread only shows what came of it. Passes are counted in game time: the clay gives way alike on each machine.
// Blows wait in a line, each for its two passes, and none is lost.
class Plastrel_Thread : public engine::Component {
public:
    // As scripts call them: Plastrel_Thread.BoundShape.Sphere
    using BrushState = ::BrushState;
    using BoundShape = ::BoundShape;
    using SculptType = ::SculptType;
    using VertextNormalType = ::VertextNormalType;
    using RadiusType = ::RadiusType;
    using SmoothingType = ::SmoothingType;
    using NoiseDirections = ::NoiseDirections;

    static inline engine::PerWorld<engine::Ref<Plastrel_Thread>> instance;
    static Plastrel_Thread* Instance() { return instance->get(); }

    engine::Keep<SculptingInputData> sculptingInputData;     // as its owner knows it
    std::vector<engine::Ref<Plastrel_Model>> historyRecords; // sculpted last, the oldest first
    bool useMultithreading = true;
    std::vector<std::function<void()>> actionList;
    bool threadCheckRunning = false; // a start or an end is coming

    static constexpr double passTime = 0.02; // seconds of a held brush for each pass
    static constexpr int passesOfBlow = 2;
    static inline std::atomic<bool> threadDone{true};     // no pass is running
    static inline std::atomic<int> threadProcessTimes{0}; // passes that are owed to blows

    // --- main thread
    void Kd_CheckThread(bool createSculptThread = true, float delay = 0.1f, bool immediately = false);
    void Kd_ThreadChecking(bool createSculptThread);
    engine::Routine Kd_ThreadCheckingRltm(bool createSculptThread, float delay);
    void Kd_KillThread();
    void Kd_AddAction(std::function<void()> action) { actionList.push_back(std::move(action)); }
    void Kd_PassData(SculptingInputData* sid);     // hands a held stroke over; each pass shows by itself what it did
    void owe(SculptingInputData& sid, int passes); // a stroke that ends by itself
    bool owes(const Plastrel_Model& model);
    static void heal(SculptingInputData& sid);                              // once
    void follow(const SculptingInputData& former, SculptingInputData& sid); // the same hand goes on with another record
    void Kd_RecordGlobalHistory(Plastrel_Model* model);
    void Kd_UndoGlobalHistory();
    static void Kd_ResetAllVerticestoOriginal(Plastrel_Model* model);
    static bool Kd_FullRestoreVertices(SculptingInputData* sid); // heals a little
    static void forget(Plastrel_Model& model);                   // it goes: nobody works on it any more
    static void takeBack(const Plastrel_Model& model); // its last stroke is undone: what that still owes is dropped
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
    static std::optional<Vertices> Kd_ProcessShape(const SculptingInputData& sid);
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
        engine::Keep<SculptingInputData> stroke; // a copy of its own
        engine::Keep<SculptingInputData> origin; // whose owner wants to know what came of it; main thread only
        int passes = 0;                          // still owed
        double time = 0;                         // of a held one: seconds that no pass stands for yet
    };
    void Kd_ThreadWorker(std::stop_token stop);
    bool isWanted(std::stop_token stop);
    Work* next();
    void makePass();
    SculptedLook takeNews(SculptedLook look);
    void showSoon(SculptedLook look);
    void tellEnd(Work work);
    void letGo(const SculptingInputData& sid);
    void drop(const Plastrel_Model& model, bool withBlows); // with the lock
    std::vector<Work>::iterator heldBy(const SculptingInputData& sid);

    std::mutex lock; // of these
    std::condition_variable_any changed;
    std::vector<Work>
        held; // one for each hand: it owes a pass for each 20 ms of game time, as long as its brush is down
    std::deque<Work> owed;
    std::vector<SculptedLook> looks; // that the main thread has not taken yet
    std::vector<SculptedLook> known; // how models looked last; the worker's own
    std::jthread workingThread;
    static inline std::recursive_mutex pass; // whoever reads or writes a model's vertices has it
    static inline thread_local std::stop_token stopping;
};

// While one lives, no pass works on any model. Whoever asks for it does meanwhile what the running pass waits for.
class SculptingPause {
public:
    explicit SculptingPause(engine::World& world);
    ~SculptingPause() { Plastrel_Thread::pass.unlock(); }
    SculptingPause(const SculptingPause&) = delete;
};

struct RaycastJobSystem {
    static std::vector<engine::Hit> PerformRaycasts(const Plastrel_Thread::Rays& rays, uint32_t mask); // main thread
};
