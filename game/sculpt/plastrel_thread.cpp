/*
 * Runs strokes on a worker thread and brings their results back to the main thread. The main
 * thread puts copies of stroke data into `held` or `queued`; the worker picks one, changes the
 * vertices in a pass, and posts the changed look back for display. `lock` guards these lists and
 * `pass` guards the vertices; code that needs both takes `pass` first. A held stroke gains passes
 * with game time and moves to the queue when it ends, so that its remaining passes and its report
 * still follow. Undo, reset and removal of a model must first drop its strokes or pause the
 * passes.
 */
#include "game/sculpt/plastrel_thread.h"

#include "game/sculpt/main_thread_dispatcher.h"

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

SculptingPause::SculptingPause(World&) {
    // `pass` is recursive, so pauses may be nested on one thread, as when
    // Kd_ResetAllVerticestoOriginal calls show(). Each pause unlocks once.
    while (!Plastrel_Thread::pass.try_lock()) {
        // A plain lock() could deadlock here, because the running pass may itself be waiting for
        // an action that this thread has to run.
        Plastrel_MainThreadDispatcher::drain();
        std::this_thread::yield();
    }
}

// Copies the input of a stroke but not its results, such as `processedVertexCount` and
// `avgDeformation`, which finishFirst() reports separately. A new input field must be added here
// by hand, or assigned strokes keep the old value.
SculptingInputData& SculptingInputData::operator=(const SculptingInputData& other) {
    if (this == &other) return *this;
    keepRefreshing = other.keepRefreshing;
    autoCloseSeams = other.autoCloseSeams;
    radius = other.radius;
    intensity = other.intensity;
    worldPoint = other.worldPoint;
    normalVector = other.normalVector;
    brushWorldEuler = other.brushWorldEuler;
    mirrorWorldPoint = other.mirrorWorldPoint;
    mirrorNormalVector = other.mirrorNormalVector;
    mirrorBrushWorldEuler = other.mirrorBrushWorldEuler;
    modelInput = other.modelInput;
    modelTransformData = other.modelTransformData;
    // Gives the target its own parameters, because the brush setters write through `addParams` and
    // would otherwise alter both strokes. The source must have parameters, as they are
    // dereferenced unchecked.
    addParams = make<AdditionalParams>(*other.addParams);
    shapeBrushEnabled = other.shapeBrushEnabled;
    shapeBrush = other.shapeBrush;
    shapeBound = other.shapeBound;
    boundShape = other.boundShape;
    enableMirror = other.enableMirror;
    surfaceNormal = other.surfaceNormal;
    surfaceOffset = other.surfaceOffset;
    isCustomHit = other.isCustomHit;
    storedDeformationLimit = other.storedDeformationLimit;
    totalStopwatch = other.totalStopwatch;
    timeToKdtOnCustomHitSculpting = other.timeToKdtOnCustomHitSculpting;
    timeToKdPassData = other.timeToKdPassData;
    timeInKdPassData = other.timeInKdPassData;
    isLimited = other.isLimited;
    isHealing = other.isHealing;
    pose = other.pose;
    isPosed = other.isPosed;
    return *this;
}

// Stores a new pose object instead of changing the old one, so strokes that already share the
// former pose keep it. If a condition fails, `pose` stays as it was.
void SculptingInputData::takePose() {
    if (modelInput && modelInput->useBakeVertices && modelInput->skinnedMeshRenderer &&
        modelInput->skinnedMeshRenderer->sharedMesh)
        pose = std::make_shared<engine::SkinPose>(engine::currentPose(*modelInput->skinnedMeshRenderer));
}

// --- the component

void Plastrel_Thread::onCreate() {
    // A second instance must leave before the lines below, because `threadDone` and
    // `threadProcessTimes` are static and belong to the instance that is already working.
    if (*instance && *instance != this) {
        Plastrel_Debug::Debug(this, "Object has been destroyed due to multiple singleton classes",
                              DebugType::Information);
        return object().destroy();
    }
    instance = this;
    object().setName("SCULPTING_THREAD");
    object().survivesScenes = true;
    threadDone = true;
    threadProcessTimes = 0; // the passes of a previous worker are gone
}

void Plastrel_Thread::onEnable() {
    if (*instance && *instance != this) return;
    instance = this;
    Kd_CheckThread(true, 0.1f, false);
}

void Plastrel_Thread::onDisable() {
    Kd_KillThread();
    // If this stayed true, Kd_CheckThread would ignore each later delayed request, and enabling
    // the component again would start no worker.
    threadCheckRunning = false; // the routine that resets it may have stopped with the object
    if (*instance == this) instance = Ref<Plastrel_Thread>();
}

// Restarts the worker, or only ends it if `createSculptThread` is false. While a delayed check is
// waiting, further delayed requests are dropped, but an immediate one still runs.
void Plastrel_Thread::Kd_CheckThread(bool createSculptThread, float delay, bool immediately) {
    if (!useMultithreading || (threadCheckRunning && !immediately)) return;
    Plastrel_MainThreadDispatcher::CheckDispatcher();
    if (!sculptingInputData) sculptingInputData = make<SculptingInputData>();
    if (immediately) Kd_ThreadChecking(createSculptThread);
    else if (isActive()) start(Kd_ThreadCheckingRltm(createSculptThread, delay));
}

Routine Plastrel_Thread::Kd_ThreadCheckingRltm(bool createSculptThread, float delay) {
    threadCheckRunning = true;
    co_await seconds(delay);
    Kd_ThreadChecking(createSculptThread);
    threadCheckRunning = false;
}

// Ending the old thread first keeps the number of workers at one or none. The lists of strokes
// aren't cleared, so a new worker continues with what is left.
void Plastrel_Thread::Kd_ThreadChecking(bool createSculptThread) {
    Kd_KillThread();
    if (createSculptThread) workingThread = std::jthread([this](std::stop_token stop) { Kd_ThreadWorker(stop); });
}

void Plastrel_Thread::Kd_KillThread() {
    // The pause lasts until the thread has ended, so no new pass can begin meanwhile. This can't
    // hang, since makePass() polls for the stop request while it waits for `pass`.
    SculptingPause pause(world()); // completes the running pass
    workingThread = {};            // requests a stop, and waits
    threadDone = true;
}

// --- the worker

void Plastrel_Thread::Kd_ThreadWorker(std::stop_token stop) {
    nameThisThread("sculpting");
    stopping = stop;
    while (waitForStroke(stop)) makePass();
}

bool Plastrel_Thread::waitForStroke(std::stop_token stop) {
    std::unique_lock guard(lock);
    // The wait also returns true if a stop is requested while strokes are due. Without the second
    // test, the worker would loop between here and makePass() while Kd_KillThread holds `pass`,
    // and the join would never return.
    return changed.wait(guard, stop, [&] { return next() != nullptr; }) && !stop.stop_requested();
}

// Returns the next stroke: queued strokes first, then the held stroke with the most passes due.
Plastrel_Thread::Work* Plastrel_Thread::next() {
    if (!queued.empty()) return &queued.front();
    // Two held brushes take turns: with 2 and 2 passes due the first is chosen, then at 1 and 2
    // the second. The returned pointer is valid only while `lock` is held.
    auto busiest =
        std::max_element(held.begin(), held.end(), [](const Work& a, const Work& b) { return a.passes < b.passes; });
    return busiest != held.end() && busiest->passes > 0 ? &*busiest : nullptr;
}

// Chooses the stroke only after `pass` is locked; otherwise a stroke that is dropped during the wait could still start.
void Plastrel_Thread::makePass() {
    Keep<SculptingInputData> stroke;
    std::optional<SculptedLook> look;
    bool isQueuedStroke;
    {
        std::unique_lock alone(pass, std::defer_lock);
        // The main thread holds `pass` while it ends this thread.
        while (!alone.try_lock()) {
            if (stopping.stop_requested()) return;
            std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
        {
            std::lock_guard guard(lock);
            Work* work = next();
            if (!work) return;
            isQueuedStroke = !queued.empty();
            // An ended stroke can arrive here with no passes left. It then only needs its report.
            if (isQueuedStroke && work->passes == 0) return finishFirst();
            // A held pass is subtracted before it runs, because Kd_PassData may add more
            // meanwhile. A queued one is subtracted afterwards, so that the stroke stays first in
            // the queue, and visible to isQueued(), until it is really done.
            if (!isQueuedStroke) --work->passes;
            stroke = work->stroke;
            // Set under `lock` together with the subtraction; otherwise isBusy() could see neither
            // a due pass nor a running one.
            threadDone = false;
        }
        bool isDone = stroke->isHealing ? Kd_FullRestoreVertices(stroke) : Kd_ProcessVertices(stroke);
        if (isDone) look = stroke->modelInput->look();
    }
    if (look) {
        // Done after `pass` is released, so that a SculptingPause on the main thread doesn't have
        // to wait for the shading.
        look->shade();
        SculptedLook news = changesIn(std::move(*look));
        news.isHit = stroke->isCustomHit || stroke->isHealing;
        displayLater(std::move(news));
    }
    std::lock_guard guard(lock);
    // If the model was removed during the pass, its stroke is no longer the first in the queue.
    if (isQueuedStroke && !queued.empty() && queued.front().stroke.get() == stroke.get()) {
        // Only for a stroke that is still in the queue: drop() has already subtracted the passes
        // of a removed one, and they would be counted twice.
        --threadProcessTimes;
        if (--queued.front().passes == 0) finishFirst();
    }
    // Destroys the stroke on the main thread if this is the last reference.
    mainThread().post([stroke = std::move(stroke)] {});
    threadDone = true;
}

// Returns only the vertices that have changed since the previous result. A bruise changes only a few hundred of many
// thousand vertices.
SculptedLook Plastrel_Thread::changesIn(SculptedLook look) {
    constexpr size_t maxModels = 4;
    auto former = std::ranges::find_if(
        known, [&](auto& one) { return one.model.identityOrNull() == look.model.identityOrNull(); });
    SculptedLook news = former == known.end() ? look : look.since(*former);
    if (former != known.end()) known.erase(former);
    // Since each result is appended, the first entry is the model that was sculpted longest ago.
    // With A, B, C, D known, a pass on A gives B, C, D, A, and a pass on E then removes B. The
    // next result of B is sent whole.
    if (known.size() >= maxModels) known.erase(known.begin());
    known.push_back(std::move(look));
    return news;
}

// Makes the main thread display the result. Until it does, later results of the same model are merged.
void Plastrel_Thread::displayLater(SculptedLook look) {
    std::lock_guard guard(lock);
    auto former = std::find_if(looks.begin(), looks.end(),
                               [&](auto& one) { return one.model.identityOrNull() == look.model.identityOrNull(); });
    if (former != looks.end()) {
        former->add(std::move(look));
        return;
    }
    looks.push_back(std::move(look));
    // A second entry means that a task is already posted and hasn't emptied the list, and it will
    // take this result too.
    if (looks.size() > 1) return;
    mainThread().post([self = Ref(this)] {
        if (!self) return;
        std::vector<SculptedLook> ready;
        {
            std::lock_guard guard(self->lock);
            // Emptying the list under `lock` makes the next result post a new task. The models are
            // updated after unlocking, so the worker isn't held up.
            ready.swap(self->looks);
        }
        for (SculptedLook& one : ready)
            if (Plastrel_Model* model = one.model) model->take(std::move(one));
    });
}

// Removes the first queued stroke, which has ended, and reports its results. The main thread does this, and also
// destroys the stroke.
void Plastrel_Thread::finishFirst() {
    mainThread().post([work = std::move(queued.front())] {
        if (work.origin) {
            SculptingInputData &to = *work.origin, &from = *work.stroke;
            to.timeThreadProcessing = from.timeThreadProcessing;
            to.processedVertexCount = from.processedVertexCount;
            to.affectedVertexCount = from.affectedVertexCount;
            to.maxColorIncrease = from.maxColorIncrease;
            to.avgDeformation = from.avgDeformation;
        }
        Plastrel_Model* model = work.stroke->modelInput;
        if (!model || !model->workingModelData) return;
        // For models with more normals than a pass may handle, the normals are recalculated here,
        // once for each stroke.
        bool isLate = model->alternativeNormalsRecalculation &&
                      model->workingModelData->m_normals.size() > Plastrel_Model::maxNormalsInPass;
        if (isLate) model->RecalculateNormals(true);
        model->RefreshMeshCollider();
    });
    queued.pop_front();
}

void Plastrel_Thread::show(Plastrel_Model& model, bool isHit) {
    SculptingPause pause(model.world());
    model.RefreshVertices();
    model.RecalculateBounds();
    model.RecalculateNormals(false);
    if (!isHit) model.BakeDeformation();
}

void Plastrel_Thread::Kd_PassData(SculptingInputData* sid) {
    if (!sid || !sid->modelInput) return logInfo("model input is null");
    if (!sid->keepRefreshing) {
        logInfo("Keep Refreshing is false");
        return endHeldStroke(*sid);
    }
    sculptingInputData = sid;
    sid->isLimited = Kd_EnableLimit(*sid);
    {
        std::lock_guard guard(lock);
        // The caller must pass the same object on each call, because another address counts as a
        // new stroke.
        auto work = findHeld(*sid);
        // One pass is due at once, so that a short touch leaves a mark.
        if (work == held.end()) work = held.insert(work, Work{nullptr, sid, 0, passTime});
        work->time += sid->modelInput->world().clock.frameTime;
        // The remainder is carried over, so no game time is lost. A new stroke with frames of
        // 0.016 s has 0.02 + 0.016 = 0.036 s, which makes one pass and leaves 0.016 s; the next
        // frame has 0.032 s, which makes one pass and leaves 0.012 s.
        int due = int(work->time / passTime);
        work->time -= due * passTime;
        // Limits the backlog to 50 passes, or one second of game time: 48 due and 5 new give 50.
        // Otherwise a slow worker would go on sculpting long after the brush was released.
        work->passes = std::min(work->passes + due, 50);
        // A new copy for each call gives later passes the latest brush position, while a running
        // pass keeps the copy it began with.
        work->stroke = make<SculptingInputData>(*sid);
    }
    changed.notify_all();
}

std::vector<Plastrel_Thread::Work>::iterator Plastrel_Thread::findHeld(const SculptingInputData& sid) {
    return std::find_if(held.begin(), held.end(), [&](const Work& work) { return work.origin.get() == &sid; });
}

void Plastrel_Thread::follow(const SculptingInputData& former, SculptingInputData& sid) {
    std::lock_guard guard(lock);
    if (auto work = findHeld(former); work != held.end()) work->origin = &sid;
}

// The worker finishes the stroke, even if no pass is left, because its last pass may still be running.
void Plastrel_Thread::endHeldStroke(const SculptingInputData& sid) {
    std::lock_guard guard(lock);
    auto work = findHeld(sid);
    if (work == held.end()) return;
    // `threadProcessTimes` counts queued strokes only, so the passes of a held stroke are added
    // when it joins the queue.
    threadProcessTimes += work->passes;
    queued.push_back(std::move(*work));
    held.erase(work);
    changed.notify_all();
}

void Plastrel_Thread::enqueue(SculptingInputData& sid, int passes) {
    double begun = sid.modelInput->world().realTime();
    // `totalStopwatch` must hold the real time in seconds at which the stroke began: 12.75 - 12.5
    // gives 250 ms.
    sid.timeToKdPassData = int64_t((begun - sid.totalStopwatch) * 1000);
    sculptingInputData = &sid;
    sid.isLimited = Kd_EnableLimit(sid);
    // Puts earlier passes with the same data before the new stroke. It must stay outside the block
    // below, because it takes `lock` itself and a std::mutex can't be locked twice by one thread.
    endHeldStroke(sid);
    {
        std::lock_guard guard(lock);
        queued.push_back({make<SculptingInputData>(sid), &sid, passes});
        threadProcessTimes += passes;
    }
    changed.notify_all();
    sid.timeInKdPassData = int64_t((sid.modelInput->world().realTime() - begun) * 1000);
}

void Plastrel_Thread::enqueueHealing(SculptingInputData& sid) {
    sid.isHealing = true;
    if (Instance() && Instance()->useMultithreading) return Instance()->enqueue(sid, 1);
    // Without multithreading, the healing pass runs and is displayed here, before the call
    // returns.
    if (Kd_FullRestoreVertices(&sid)) show(*sid.modelInput, true);
}

bool Plastrel_Thread::isQueued(const SceneObject& brush) {
    std::lock_guard guard(lock);
    return std::ranges::any_of(
        queued, [&](const Work& work) { return work.stroke->addParams->goBrush.identityOrNull() == brush.life(); });
}

bool Plastrel_Thread::isBusy() {
    std::lock_guard guard(lock);
    // Without a thread, strokes that are left over don't count as busy, since nobody would work on
    // them and a caller that waits would wait forever.
    return workingThread.joinable() && (next() || !threadDone);
}

void Plastrel_Thread::forget(Plastrel_Model& model) {
    if (Plastrel_Thread* worker = Instance()) {
        std::lock_guard guard(worker->lock);
        std::erase_if(worker->held,
                      [&](const Work& work) { return work.stroke->modelInput.identityOrNull() == model.life(); });
        worker->drop(model, true);
    }
    // The strokes are dropped first, so that no further pass on the model can start after this
    // wait. `lock` must be free by now: a pass needs it while holding `pass`, and both threads
    // would block.
    SculptingPause pause(model.world()); // waits for the running pass
}

void Plastrel_Thread::takeBack(const Plastrel_Model& model) {
    Plastrel_Thread* worker = Instance();
    if (!worker) return;
    std::lock_guard guard(worker->lock);
    // Held strokes stay in the list with no passes due, so a brush that is still down goes on
    // sculpting with the next Kd_PassData.
    for (Work& work : worker->held)
        if (work.stroke->modelInput.identityOrNull() == model.life()) work.passes = 0;
    worker->drop(model, false);
}

void Plastrel_Thread::drop(const Plastrel_Model& model, bool withBlows) {
    std::erase_if(queued, [&](const Work& work) {
        bool isBlow = work.stroke->isCustomHit || work.stroke->isHealing || work.stroke->shapeBrushEnabled;
        if (work.stroke->modelInput.identityOrNull() != model.life() || (isBlow && !withBlows)) return false;
        // Keeps the counter equal to the passes left in the queue. Changing it inside the
        // condition works because std::erase_if tests each element exactly once.
        threadProcessTimes -= work.passes;
        return true;
    });
}

// --- the history of all models

void Plastrel_Thread::Kd_RecordGlobalHistory(Plastrel_Model* model) {
    historyRecords.push_back(model);
    if (historyRecords.size() > Plastrel_Preferences::pref_MaxHistoryRecords)
        historyRecords.erase(historyRecords.begin());
}

void Plastrel_Thread::Kd_UndoGlobalHistory() {
    // Models that no longer exist are removed first, so that the undo reaches the latest stroke of
    // a model that is still there.
    std::erase_if(historyRecords, [](auto& model) { return !model; });
    if (historyRecords.empty()) return;
    Ref<Plastrel_Model> last = historyRecords.back();
    // While the model's seams are searched, the undo is refused; the record stays, so that it can be repeated.
    if (!last->findsSeams()) historyRecords.pop_back();
    last->UndoHistory();
}

void Plastrel_Thread::Kd_ResetAllVerticestoOriginal(Plastrel_Model* model) {
    if (!model || !model->workingModelData || !model->initialModelData) return;
    logInfo("开始重置雕塑数据到初始状态, 模型: {0}", model->object().name());
    SculptingPause pause(model->world());
    ModelData &working = *model->workingModelData, &initial = model->atRest();
    working.m_vertices = initial.m_vertices;
    std::fill(working.m_vertColIncreases.begin(), working.m_vertColIncreases.end(), 0.0f);
    working.m_colors = initial.m_colors;
    if (model->storedModelData && !model->storedModelData->m_vertices.empty())
        model->storedModelData->m_vertices = initial.m_vertices;
    // The hair offsets are used only if there is one for each vertex. A vertex at height 1.0 with
    // an offset of 0.25 ends at 1.25.
    if (!model->hairModelData.empty() && model->backupHairModelData.size() == working.m_vertices.size()) {
        model->hairModelData = model->backupHairModelData; // hair is an offset from the shape at rest
        for (size_t i = 0; i < working.m_vertices.size(); ++i) working.m_vertices[i] += model->hairModelData[i];
    }
    show(*model, false);
    model->RefreshMeshCollider(); // otherwise the next brush would touch the old shape
}

DESCRIBE(Plastrel_Thread, Component) {
    FIELDS(useMultithreading, sculptingInputData);
    METHODS(Kd_UndoGlobalHistory);
}
