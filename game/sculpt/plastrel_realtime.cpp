/*
 * Turns the player's input into strokes and takes strokes from other code. In each frame that
 * isn't busy, a ray from the cursor, camera or controller finds a model and fills the shared
 * stroke `sid`, which goes to Plastrel_Thread or, without multithreading, is worked off on the
 * main thread. A held stroke lasts while sid->keepRefreshing is set: Kdt_OnProcessSculpting or
 * `begin` sets it, and Kdt_RefreshBrushData(false) or FinishOperation clears it. SetupSculpting
 * has to run first, since it checks the references and sees to the worker. Further functions
 * change the locked model as a whole, and the end describes the types to the engine.
 */
#include "game/sculpt/plastrel_realtime.h"

#include "engine/ui/event_system.h"

using namespace engine;
using DebugType = Plastrel_Debug::DebugType;

// --- set-up

void Plastrel_Realtime::onCreate() {
    // Without the automatic set-up, the brush waits for a call of Kdt_Setup.
    if (!autoSetupRealtimeSculpting) return;
    instance = this;
    SetupSculpting();
}

// When the brush of a scene is destroyed, the game's own one takes over again.
void Plastrel_Realtime::onDestroy() {
    // A brush that isn't the current one leaves the current one in place.
    if (*instance && *instance != this) return;
    instance = Ref<Plastrel_Realtime>();
    for (Plastrel_Realtime* other : world().all<Plastrel_Realtime>(true))
        if (other != this && other->autoSetupRealtimeSculpting) instance = other;
}

// Starts over with fresh stroke data, so radius, intensity and brush settings return to their
// defaults. The fields are assigned before SetupSculpting, which reads them.
void Plastrel_Realtime::Kdt_Setup(Camera* camera, Transform* brush, bool multithreading, bool custom) {
    sid = make<SculptingInputData>();
    mainCamera = camera;
    targetBrush = brush;
    useMultithreading = multithreading;
    customSculpting = custom;
    setEnabled(true); // an incomplete set-up may have disabled this component
    SetupSculpting();
}

void Plastrel_Realtime::SetupSculpting() {
    // Custom strokes bring their own points and normals, so they need the worker but no brush,
    // camera or controller.
    if (customSculpting) return Kdt_CheckThread(false);
    auto fail = [this](const char* why) {
        log(why, DebugType::Error);
        setEnabled(false);
    };
    if (!targetBrush) return fail("Target brush object is missing. Please assign target brush field");
    targetBrushRenderer = targetBrush;
    // The heightmap brush sits in the centre of the target brush at half its scale.
    // Kdt_ProcessRaycast scales the target brush to twice the radius, so with a radius of 0.3 they
    // measure 0.6 and 0.3.
    if (targetHeightmapBrush) {
        targetHeightmapBrush->setParent(targetBrush, false);
        targetHeightmapBrush->setLocalPose(Vector3(0), noRotation);
        targetHeightmapBrush->setLocalScale(Vector3(0.5f));
    }
    if (targetPlatform == TargetPlatform::VR && !mainController)
        return fail("Target controller object is missing. Please assign target controller field");
    if (targetPlatform != TargetPlatform::VR && !mainCamera)
        return fail("Main camera object is missing. Please assign main camera field");
    if (lockedSculpting && !lockedModelTarget)
        return fail(
            "Model target object is missing. Please assign model target field to work with 'locked sculpting' feature");
    // Reached when no reference is missing. The worker is looked for a little later, by the
    // routine.
    start(InitialThreadCheck());
}

// With `destroy`, removes the objects of the workers found in the world. Otherwise makes sure that
// one exists and hands it this brush's threading mode.
void Plastrel_Realtime::Kdt_CheckThread(bool destroy) {
    if (destroy) {
        for (Plastrel_Thread* worker : world().all<Plastrel_Thread>(true)) worker->object().destroyNow();
        return;
    }
    if (!Plastrel_Thread::Instance()) world().create("SCULPTING_THREAD").add<Plastrel_Thread>();
    // The instance is asked for again right after the creation, so a new worker must register
    // itself as soon as it is added.
    Plastrel_Thread::Instance()->useMultithreading = useMultithreading;
    Plastrel_Thread::Instance()->Kd_CheckThread(true, 0.1f, false);
}

Routine Plastrel_Realtime::InitialThreadCheck() {
    co_await seconds(0.5f);
    // Looks once a second and creates a worker if there is none. The loop ends when the worker
    // holds data of a stroke in progress, after one last check of its thread.
    while (true) {
        Plastrel_Thread* worker = Plastrel_Thread::Instance();
        if (!worker) {
            Kdt_CheckThread(false);
        } else if (worker->sculptingInputData && worker->sculptingInputData->keepRefreshing) {
            worker->Kd_CheckThread(true, 0.1f, false);
            co_return;
        }
        co_await seconds(1);
    }
}

// --- each frame

void Plastrel_Realtime::onFrame() {
    // Busy means that the worker has begun an operation and not finished it. Meanwhile no ray is
    // cast, so the brush and its data stay where they were.
    bool isBusy = !Plastrel_Thread::threadDone && sculptingProgress > 0;
    if (!customSculpting && !isBusy) Kdt_ProcessRaycast();
    threadOperationInProgress = isBusy;
    if (threadOperationProgress) {
        threadOperationProgress->setEnabled(isBusy);
        if (isBusy)
            threadOperationProgress->setText(threadOperationProgressMessage +
                                             format("{0:F1}%", sculptingProgress * 100));
    }
    // Remembers a busy frame until FinishOperation resets it.
    threadWasInOperation |= isBusy;
    // A blow ends when all its passes are done.
    if (!inCustomSculpting || Plastrel_Thread::threadProcessTimes > 0) return;
    // Cleared before the routine starts, so that the next frame doesn't finish the same blow
    // again.
    inCustomSculpting = false;
    start(FinishOperation());
}

// Ends a stroke: the flags are cleared at once, and the final refresh of the mesh waits for the
// end of the frame.
Routine Plastrel_Realtime::FinishOperation() {
    threadWasInOperation = false;
    sid->keepRefreshing = historyRecorded = false;
    // Taken before the wait, because `sid` may belong to another stroke afterwards.
    Ref<Plastrel_Model> model = sid->modelInput;
    co_await frameEnd();
    if (useMultithreading || !model || !model->workingModelData) co_return; // the worker updates the mesh itself
    SculptingPause pause(world());
    model->RefreshEntireMesh(true);
}

// --- the ray

// Returns the first touch on a phone's screen, or null on other platforms.
const Touch* Plastrel_Realtime::finger() const {
    const auto& touches = world().part<Input>().allTouches();
    return targetPlatform == TargetPlatform::Mobile && !touches.empty() ? &touches[0] : nullptr;
}

Vector2 Plastrel_Realtime::cursor() const {
    return finger() ? finger()->position : world().part<Input>().mousePosition;
}

std::optional<Ray> Plastrel_Realtime::ray() const {
    // The result is empty if the controller, or outside VR the camera, is missing. The caller then
    // leaves the brush as it is.
    if (targetPlatform == TargetPlatform::VR)
        return mainController ? std::optional(Ray{mainController->position(), mainController->forward()})
                              : std::nullopt;
    if (!mainCamera) return std::nullopt;
    if (raycastFromCursor) return mainCamera->screenPointToRay(Vector3(cursor(), 0));
    return Ray{mainCamera->object().position(), mainCamera->object().forward()};
}

void Plastrel_Realtime::place(const Vector3& point, const Vector3& normal) {
    targetBrush->setPosition(point);
    // Turns the brush's negative z axis towards the normal, so that its forward direction points
    // into the surface.
    targetBrush->setRotation(fromTo({0, 0, -1}, normal));
}

bool Plastrel_Realtime::isOverUi() const {
    EventSystem* panels = EventSystem::current.get();
    // A finger is asked for by its own number. The mouse uses -1 and counts only where there is
    // one.
    if (panels && finger()) return panels->IsPointerOverGameObject(finger()->finger);
    return panels && panels->IsPointerOverGameObject(-1) && world().part<Input>().hasMouse;
}

void Plastrel_Realtime::Kdt_ProcessRaycast() {
    // During a grab the brush stays at the point where it took hold, so no new ray is cast until
    // the stroke ends.
    if (alreadyGrabbing) return grab();
    auto aim = ray();
    if (!aim || !targetBrush) return;
    // The scale is a diameter, hence twice the radius.
    targetBrush->setLocalScale(Vector3(2 * sid->radius));
    // Moving onto the interface hides the brush and ends a held stroke.
    if (!ignoreUI && isOverUi()) return Kdt_RefreshBrushData(false);
    // Only the controller's ray has a limited reach.
    Hit hit = physics().ray(aim->origin, aim->direction, targetPlatform == TargetPlatform::VR ? rayDistance : unlimited,
                            allowedLayers);
    SceneObject* struck = hit.object();
    auto* model = struck ? struck->get<Plastrel_Model>() : nullptr;
    if (!model || (!allowedTag.empty() && struck->tag() != allowedTag) ||
        (lockedSculpting && model != lockedModelTarget))
        return Kdt_RefreshBrushData(false);
    // End the stroke when the ray moves on to another model.
    if (sid->keepRefreshing && model != sid->modelInput) Kdt_RefreshBrushData(false);
    // Shows the brush again if an earlier frame without a hit had hidden it.
    Kdt_RefreshBrushData(true);
    place(hit.point, hit.normal);
    AdditionalParams& brush = *sid->addParams;
    // The hit is written after the old stroke has been ended above, because that end still hands
    // on `sid` with the previous model.
    sid->modelInput = model;
    if (brush.sculptType == SculptType::CustomObjectForwardDirection && brush.customDirObj)
        brush.customDirObjVec = brush.customDirObj->forward();
    sid->worldPoint = hit.point;
    sid->normalVector = hit.normal;
    if (targetHeightmapBrush) sid->brushWorldEuler = targetHeightmapBrush->eulerAngles();
    sid->modelTransformData = TransformModelData::of(model->object());
    if (sid->enableMirror) { // the second brush is mirrored at the model's centre
        // The mirror plane passes through the model's position and is perpendicular to its right
        // axis. For an unrotated model at the origin, a hit at x = 0.3 has its counterpart at x =
        // -0.3.
        sid->surfaceNormal = model->object().right();
        sid->mirrorWorldPoint = Transformations::MirrorPoint(hit.point, model->object().position(), sid->surfaceNormal);
        sid->mirrorNormalVector = Transformations::MirrorVector(hit.normal, sid->surfaceNormal);
    }
    grab();
}

void Plastrel_Realtime::grab() {
    AdditionalParams& brush = *sid->addParams;
    // Other brush states leave here, as does a grab that isn't held yet. Kdt_ProcessRaycast can
    // therefore call this after each hit.
    if (brush.brushState != BrushState::Grab || !sid->keepRefreshing || !sid->modelInput) return;
    alreadyGrabbing = true;
    // Keeps the brush at the point where the grab began, while the direction follows the hand or
    // cursor.
    if (targetBrush) place(sid->worldPoint, sid->normalVector);
    if (targetPlatform == TargetPlatform::VR && mainController) {
        // Follows a point one unit in front of the controller, so turning the hand pulls as well
        // as moving it. A shift of 0.1 since the start gives a length of 40, an order of size
        // closer to the cursor distances used below.
        brush.grabDirection = (mainController->position() + mainController->forward() - brush.grabOrigin) * 400.0f;
    } else if (mainCamera) {
        // The way of the cursor since the start of the stroke, in pixels, is turned into a world
        // direction in the camera's plane. From (100, 100) to (130, 100) it is 30 along the
        // camera's right axis.
        Vector2 now = cursor();
        brush.grabDirection =
            mainCamera->object().directionToWorld({now.x - brush.grabOrigin.x, now.y - brush.grabOrigin.y, 0});
    }
    Kdt_PassDataIntern();
}

// Shows or hides the brush. Hiding it also ends a held stroke, so code that loses the model needs
// no other call.
void Plastrel_Realtime::Kdt_RefreshBrushData(bool status) {
    casting = status;
    if (targetBrushRenderer && targetBrushRenderer->isActiveSelf() != status) targetBrushRenderer->setActive(status);
    if (status || !sid->keepRefreshing) return;
    // The flags are cleared before the data are passed, so that the worker learns of the end of
    // the stroke. Without the worker's thread, Kdt_PassDataIntern returns early on the same flag.
    historyRecorded = alreadyGrabbing = sid->keepRefreshing = false;
    // Time left over from this stroke must not add to or delay the passes of the next one.
    pendingTime = 0;
    Kdt_PassDataIntern();
    if (object().isActive()) start(FinishOperation());
    else if (!useMultithreading && sid->modelInput) sid->modelInput->RefreshMeshCollider(); // a routine couldn't start
}

// Records the shape before a held stroke, once for each stroke and model.
void Plastrel_Realtime::recordOnce(Plastrel_Model& model) {
    // The exchange sets the flag and returns its old value. The stroke is skipped only if it was
    // already recorded for this same model, so moving to a second model while the flag is set
    // makes another record.
    if (std::exchange(historyRecorded, true) && recordedModel == model) return;
    recordedModel = model;
    record(model);
}

// Also adds the model to the history of all models, so that an undo takes back the latest stroke.
void Plastrel_Realtime::record(Plastrel_Model& model) {
    // A plain record, which holds the vertices alone.
    model.RecordHistory(false, false);
    if (Plastrel_Thread* worker = Plastrel_Thread::Instance()) worker->Kd_RecordGlobalHistory(&model);
}

// Without the worker, a held brush makes the same number of passes per second, whatever the frame rate.
void Plastrel_Realtime::Kdt_PassDataIntern() {
    Plastrel_Thread* worker = Plastrel_Thread::Instance();
    if (!worker) return;
    // The worker makes the passes itself; handing over the data is enough.
    if (useMultithreading) return worker->Kd_PassData(sid);
    if (!sid->modelInput || !sid->keepRefreshing) return;
    sid->isLimited = Plastrel_Thread::Kd_EnableLimit(*sid);
    SculptingPause pause(world());
    // If a pass stood for 0.02 s, a frame of 0.05 s would make passes at 0.05, 0.03 and 0.01 and
    // leave -0.01, which shortens the next frame's share. The rest has to be kept between frames,
    // or the rate would depend on their length.
    for (pendingTime += world().clock.frameTime; pendingTime > 0; pendingTime -= Plastrel_Thread::passTime)
        Plastrel_Thread::Kd_ProcessVertices(sid);
    // The mesh is shown once after the passes, not after each of them.
    Plastrel_Thread::show(*sid->modelInput, sid->isCustomHit);
}

// --- a held brush

void Plastrel_Realtime::Kdt_OnProcessSculpting() {
    // Meant for each frame in which the brush is held. Without multithreading a call adds the
    // whole frame time, so a second call in the same frame would make the brush work faster.
    if (!sid->modelInput) return;
    // The ray has left the model, so the stroke ends, except for a grab, which goes on without a
    // hit.
    if (!casting && !alreadyGrabbing) return Kdt_OnStopSculpting();
    if (!Plastrel_Thread::Instance()) return log("Plastrel_Thread is missing!", DebugType::Error);
    // The first call of a stroke records the shape before any pass changes it, and notes where a
    // grab starts. The origin must have the units that `grab` compares with: a world position in
    // VR, otherwise pixels.
    if (!historyRecorded) {
        recordOnce(*sid->modelInput);
        sid->addParams->grabOrigin = targetPlatform == TargetPlatform::VR && mainController
                                         ? mainController->position() + mainController->forward()
                                         : Vector3(cursor(), 0);
    }
    sid->keepRefreshing = true;
    sid->autoCloseSeams = tryAutoCloseSeams;
    if (!alreadyGrabbing) Kdt_PassDataIntern(); // while grabbing, `grab` passes the data
}

void Plastrel_Realtime::Kdt_OnStopSculpting() {
    // Without a shown brush or a grab there is nothing to end.
    if (casting || alreadyGrabbing) Kdt_RefreshBrushData(false);
}

// --- strokes from others

bool Plastrel_Realtime::hasWorker() {
    if (Plastrel_Thread::Instance()) return true;
    log("Plastrel_Thread doesn't exist in the current scene!", DebugType::Error);
    return false;
}

// Fills in what the strokes from other code have in common. What isn't set here or by the caller
// keeps the defaults of SculptingInputData.
Keep<SculptingInputData> Plastrel_Realtime::newStroke(Plastrel_Model& model, const Vector3& worldPoint,
                                                      const Vector3& worldNormal) const {
    auto stroke = make<SculptingInputData>();
    stroke->modelInput = model;
    stroke->worldPoint = worldPoint;
    stroke->normalVector = worldNormal;
    stroke->autoCloseSeams = tryAutoCloseSeams;
    stroke->modelTransformData = TransformModelData::of(model.object());
    return stroke;
}

// Makes the given stroke the current one. The caller has checked that it has a model.
void Plastrel_Realtime::begin(SculptingInputData& stroke, bool recordToHistory) {
    if (sid->keepRefreshing && sid->modelInput != stroke.modelInput) Kdt_RefreshBrushData(false);
    // Needs both the old and the new data, so it comes before `sid` is replaced.
    if (Plastrel_Thread* worker = Plastrel_Thread::Instance()) worker->follow(*sid, stroke);
    sid = &stroke;
    casting = true;
    inCustomSculpting = false; // otherwise the end of an earlier blow would end this stroke
    if (recordToHistory) recordOnce(*stroke.modelInput);
    sid->keepRefreshing = true;
}

// A single blow against a model, limited by its radius. Returns false if there is no model or if
// the blow couldn't be passed on or carried out.
bool Plastrel_Realtime::Kdt_OnCustomHitSculpting(Plastrel_Model* model, Vector3 worldPoint, Vector3 worldNormal,
                                                 bool raiseBrush, float radius, float intensity, bool recordToHistory) {
    if (!model) return false;
    double begun = world().realTime();
    auto stroke = newStroke(*model, worldPoint, worldNormal);
    stroke->totalStopwatch = begun;
    stroke->addParams->brushState = raiseBrush ? BrushState::Raise : BrushState::Lower;
    stroke->addParams->sculptType = SculptType::VertexNormal;
    stroke->addParams->vertexNormalType = VertextNormalType::VertexOrigin;
    stroke->isCustomHit = stroke->storedDeformationLimit = true;
    stroke->radius = radius;
    // Each model scales blows by its own factor: with a colliderIntensity of 0.5, an intensity of
    // 2 acts as 1.
    stroke->intensity = model->colliderIntensity * intensity;
    stroke->takePose();
    // The time spent on preparing the blow, in whole milliseconds: 0.0035 s becomes 3.
    stroke->timeToKdtOnCustomHitSculpting = int64_t((world().realTime() - begun) * 1000);
    return Kdt_OnCustomSculpting(stroke, recordToHistory);
}

// Works like a hit, but the stroke is given a shape and a brush object instead of a radius.
bool Plastrel_Realtime::Ktd_OnCustomShapeSculpting(Plastrel_Model* model, Transform* goBrush,
                                                   ShapeBoundBase* shapeBound, Vector3 worldPoint, Vector3 worldNormal,
                                                   bool raiseBrush, float intensity, bool recordToHistory) {
    if (!model) return false;
    auto stroke = newStroke(*model, worldPoint, worldNormal);
    stroke->takePose();
    stroke->shapeBrushEnabled = true;
    stroke->addParams->goBrush = goBrush;
    stroke->shapeBound = shapeBound;
    stroke->addParams->brushState = raiseBrush ? BrushState::Raise : BrushState::Lower;
    stroke->addParams->sculptType = SculptType::VertexNormal;
    stroke->addParams->vertexNormalType = VertextNormalType::VertexOrigin;
    stroke->intensity = model->colliderIntensity * intensity;
    return Kdt_OnCustomSculpting(stroke, recordToHistory);
}

// Begins or continues a lasting stroke, and each call passes the data on once. Unlike the blow
// overload it has no fixed number of passes: keepRefreshing stays set until the stroke is ended,
// for example by Kdt_OnStopSculpting.
void Plastrel_Realtime::Kdt_OnCustomSculpting(Plastrel_Model* model, Vector3 worldPoint, Vector3 worldNormal,
                                              bool raiseBrush, float radius, float intensity, bool recordToHistory,
                                              SculptType sculptType, VertextNormalType vertexNormalType) {
    if (!hasWorker() || !model) return;
    auto stroke = newStroke(*model, worldPoint, worldNormal);
    stroke->addParams->brushState = raiseBrush ? BrushState::Raise : BrushState::Lower;
    stroke->addParams->sculptType = sculptType;
    stroke->addParams->vertexNormalType = vertexNormalType;
    stroke->radius = radius;
    stroke->intensity = intensity;
    begin(*stroke, recordToHistory);
    Kdt_PassDataIntern();
}

// The same kind of lasting stroke with a heightmap brush, which also needs the brush's orientation
// in the world.
void Plastrel_Realtime::Kdt_OnCustomSculpting(Plastrel_Model* model, Vector3 worldPoint, Vector3 worldNormal,
                                              Vector3 worldEuler, Plastrel_HeightmapBrushSrc* hbs, float yRotation,
                                              float radius, float intensity, bool recordToHistory) {
    if (!hasWorker() || !model) return;
    auto stroke = newStroke(*model, worldPoint, worldNormal);
    stroke->addParams->brushState = BrushState::Heightmap;
    stroke->addParams->heightmapBrush = hbs;
    stroke->addParams->heightmapYRotationOffset = yRotation;
    // A rotation of exactly 0 selects the horizontal brush.
    stroke->addParams->heightmapHorizontalBrush = yRotation == 0;
    stroke->brushWorldEuler = worldEuler;
    stroke->radius = radius;
    stroke->intensity = intensity;
    begin(*stroke, recordToHistory);
    Kdt_PassDataIntern();
}

// Carries out one blow with a fixed number of passes. With the worker, true means that the blow is
// queued, not that the mesh has changed; without it, the passes are done on return.
bool Plastrel_Realtime::Kdt_OnCustomSculpting(SculptingInputData* stroke, bool recordToHistory) {
    Plastrel_Thread* worker = Plastrel_Thread::Instance();
    if (!worker) {
        logWarning(
            "Plastrel_Thread doesn't exist in the current scene! Please ensure Plastrel_Thread is present in the scene.");
        return false;
    }
    // A model has no working data until it is registered, and blows that come earlier are turned
    // down.
    if (!stroke || !stroke->modelInput || !stroke->modelInput->workingModelData) return false;
    if (customSculpting) {
        begin(*stroke, recordToHistory);
        // Set after `begin`, which clears it. onFrame then ends the stroke once no passes are
        // left.
        inCustomSculpting = true;
    } else if (recordToHistory) { // a stroke from elsewhere doesn't replace the player's brush
        record(*stroke->modelInput);
    }
    if (useMultithreading) {
        worker->enqueue(*stroke, Plastrel_Thread::passesOfBlow);
        return true;
    }
    // Done here because the blow doesn't go through the worker's queue or Kdt_PassDataIntern.
    stroke->isLimited = Plastrel_Thread::Kd_EnableLimit(*stroke);
    // Held over the whole loop, so nothing else changes the model between two passes. A failing
    // pass ends the blow without showing the mesh.
    SculptingPause pause(world());
    for (int i = 0; i < Plastrel_Thread::passesOfBlow; ++i) // the same number of passes as with the worker
        if (!Plastrel_Thread::Kd_ProcessVertices(stroke)) return false;
    Plastrel_Thread::show(*stroke->modelInput, stroke->isCustomHit);
    return true;
}

// --- settings

void Plastrel_Realtime::Kdt_OnEnableDisableSculpting(bool v) {
    if (targetBrushRenderer) targetBrushRenderer->setActive(v);
    setEnabled(v);
}

void Plastrel_Realtime::Kdt_ChangeBrushState(int v) {
    sid->addParams->brushState = BrushState(v);
    // The preview of the heightmap is visible in the Heightmap state alone.
    if (targetHeightmapBrush) targetHeightmapBrush->setActive(BrushState(v) == BrushState::Heightmap);
}

void Plastrel_Realtime::Kdt_ChangeHeightmapBrush(Plastrel_HeightmapBrushSrc* hbs) {
    sid->addParams->heightmapBrush = hbs;
    auto* shown = targetHeightmapBrush ? targetHeightmapBrush->inChildren<MeshRenderer>(true) : nullptr;
    // Changes the preview only. The stroke itself uses the brush stored above, even without a
    // preview.
    if (shown && shown->material() && hbs) shown->material()->setMainTexture(hbs->heightmapTexture);
}

void Plastrel_Realtime::Kdt_ChangeHeightmapBrushRotationOffset(float v) {
    sid->addParams->heightmapYRotationOffset = v;
    if (!targetHeightmapBrush) return;
    Vector3 angles = targetHeightmapBrush->localEulerAngles();
    // Turns the preview about its own z axis and keeps its other two angles.
    targetHeightmapBrush->setLocalEulerAngles({angles.x, angles.y, v});
}

// --- the locked model as a whole

Plastrel_Model* Plastrel_Realtime::lockedFor(const char* errorIfMissing, bool withSeams) {
    // Returns null in three cases: no locked model, which is an error; a model without data,
    // passed over silently; and a running seam search, unless the caller says that it does without
    // seams.
    if (!lockedModelTarget) {
        log(errorIfMissing, DebugType::Error);
        return nullptr;
    }
    if (!lockedModelTarget->workingModelData) return nullptr; // not initialized yet
    if (!withSeams || !lockedModelTarget->findsSeams()) return lockedModelTarget;
    log("You can't process this action. Seams generation is in progress...", DebugType::Information);
    return nullptr;
}

void Plastrel_Realtime::Kdt_OnUndo() {
    if (!Plastrel_Thread::Instance()) return;
    historyRecorded = false; // a brush that is still held starts a new stroke
    // Without locking, the worker's common history decides which model gets its latest stroke
    // taken back. With it, only the locked model's own history is used.
    if (!lockedSculpting) Plastrel_Thread::Instance()->Kd_UndoGlobalHistory();
    else if (lockedModelTarget) lockedModelTarget->UndoHistory();
}

void Plastrel_Realtime::Kdt_OnRestoreTarget() {
    if (lockedSculpting && lockedModelTarget) lockedModelTarget->RestoreOriginalMesh();
}

void Plastrel_Realtime::Kdt_SubdivideTarget() {
    Plastrel_Model* model = lockedFor("Locked model target is missing. Subdivision will be terminated");
    if (!model || !model->mesh()) return;
    // A deep record, taken before the change, so that undo can bring back the old triangles along
    // with the vertices.
    model->RecordHistory(true);
    {
        SculptingPause pause(world());
        model->RefreshVertices(); // the mesh may not show the latest pass yet
        // Subdivides the displayed mesh, not the working data, which is why the model has to be
        // registered again below.
        VertexSubdivision::Subdivide(*model->mesh(), !model->meshFilter);
    }
    // Leaves the initial data out, so that Kdt_OnRestoreTarget still returns to the mesh before
    // the subdivision.
    model->RegisterModel(false);
    model->RefreshEntireMesh(true);
}

void Plastrel_Realtime::Kdt_SmoothTarget() {
    Plastrel_Model* model = lockedFor("Locked model target is missing. Smooth function will be terminated");
    if (!model) return;
    model->RecordHistory(true);
    SculptingPause pause(world());
    // Kd_CloseSeams finds the model through `sid`, which may still name another one.
    sid->modelInput = model;
    ModelData& data = *model->workingModelData;
    // The filter depends on the size: 2000 vertices still use the HC filter and 2001 the Laplacian
    // one.
    data.m_vertices = data.m_vertices.size() > 2000
                          ? LaplacianFilterSmoothing::LaplacianFilter(data.m_vertices, data.m_triangles, 1.5f)
                          : HCFilterSmoothing::HCFilter(data.m_vertices, data.m_triangles, 0.5f);
    // Vertices on both sides of a seam have different neighbours, so smoothing can pull them
    // apart.
    if (Plastrel_Thread::Instance()) Plastrel_Thread::Kd_CloseSeams(*sid);
    model->RefreshEntireMesh(true);
}

void Plastrel_Realtime::Kdt_FlipTarget() {
    Plastrel_Model* model = lockedFor("Locked model target is missing. Flip function will be terminated");
    if (!model || !model->mesh()) return;
    model->RecordHistory(true);
    SculptingPause pause(world());
    // Starts from the triangles of the displayed mesh and stores the flipped ones in the working
    // data. The refresh below brings them back to the mesh.
    model->workingModelData->m_triangles = GeometryModification::FlipMesh(trianglesOf(*model->mesh()));
    // Needed whenever m_triangles is replaced, as after an undo, so that nothing kept from the old
    // list is used.
    model->forgetTriangles();
    model->RefreshEntireMesh(true);
}

void Plastrel_Realtime::Kdt_TryCloseSeamsTarget(float v) {
    Plastrel_Model* model =
        lockedFor("Locked model target is missing. TryCloseSeams function will be terminated", false);
    if (!model || !model->mesh()) return;
    model->RecordHistory(true);
    SculptingPause pause(world());
    model->workingModelData->m_vertices = GeometryModification::TryCloseSeams(model->workingModelData->m_vertices, v);
    model->RefreshEntireMesh(true);
}

DESCRIBE_ENUM(Plastrel_Thread::BrushState, None, Raise, Lower, Revert, Grab, Noise, Smooth, Stylize, SetHeight,
              Heightmap, Collider);
DESCRIBE_ENUM(Plastrel_Thread::BoundShape, Sphere, Box, Capsule);
DESCRIBE_ENUM(Plastrel_Thread::SculptType, VertexNormal, VertexDirection, SurfaceNormal, CustomDirection,
              CustomObjectForwardDirection);
DESCRIBE_ENUM(Plastrel_Thread::VertextNormalType, VertexNormal, VertexOrigin, VertexBake);
DESCRIBE_ENUM(Plastrel_Thread::RadiusType, Expontential, Linear);
DESCRIBE_ENUM(Plastrel_Thread::SmoothingType, LaplacianFilter, HCFilter);
DESCRIBE_ENUM(Plastrel_Thread::NoiseDirections, XYZ, XZ, XY, YZ, Z, Y, X, Centrical, VertexNormal);
DESCRIBE(AdditionalParams, Object) {
    FIELDS(brushState, sculptType, vertexNormalType, customDirObj, customDir, radiusType, targetHeight, noiseDirections,
           smoothingType, heightmapBrush, distanceLimit, distanceLimitUnits);
}
DESCRIBE(SculptingInputData, Object) {
    // Marks a stroke in progress, which has no meaning in stored data.
    field<&Self::keepRefreshing>("KeepRefreshing").isStored = false;
    FIELDS(autoCloseSeams, radius, intensity, worldPoint, normalVector, modelInput, addParams, enableMirror,
           processedVertexCount, affectedVertexCount, maxColorIncrease, avgDeformation);
}
DESCRIBE_ENUM(Plastrel_Realtime::TargetPlatform, PC, Mobile, VR);
DESCRIBE(Plastrel_Realtime, Component) {
    FIELDS(instance, sid, targetPlatform, autoSetupRealtimeSculpting, customSculpting, useMultithreading,
           threadOperationProgress, threadOperationProgressMessage, mainCamera, mainController, targetBrush,
           targetHeightmapBrush, allowedLayers, allowedTag, ignoreUI, rayDistance, raycastFromCursor, lockedSculpting,
           lockedModelTarget, tryAutoCloseSeams);
    // Other code may ask whether the brush is on a model, but not change it.
    readOnly<&Self::casting>("casting");
    // The defaults belong to the last parameters: multithreading is on and custom sculpting off.
    method<&Self::Kdt_Setup>("Kdt_Setup").defaults(true, false);
    METHODS(Kdt_CheckThread, Kdt_OnProcessSculpting, Kdt_OnStopSculpting);
    // The default is for recordToHistory, so blows can be undone unless the caller declines.
    method<&Self::Kdt_OnCustomHitSculpting>("Kdt_OnCustomHitSculpting").defaults(true);
    method<&Self::Ktd_OnCustomShapeSculpting>("Ktd_OnCustomShapeSculpting").defaults(true);
    // Three functions share this name. The list of parameter types picks the overload to describe,
    // so it must match the declaration exactly.
    method<Args<Plastrel_Model*, Vector3, Vector3, bool, float, float, bool, SculptType, VertextNormalType>::of(
        &Self::Kdt_OnCustomSculpting)>("Kdt_OnCustomSculpting")
        .defaults(true, SculptType::VertexNormal, VertextNormalType::VertexOrigin);
    method<Args<Plastrel_Model*, Vector3, Vector3, Vector3, Plastrel_HeightmapBrushSrc*, float, float, float, bool>::of(
        &Self::Kdt_OnCustomSculpting)>("Kdt_OnCustomSculpting")
        .defaults(true);
    method<Args<SculptingInputData*, bool>::of(&Self::Kdt_OnCustomSculpting)>("Kdt_OnCustomSculpting").defaults(true);
    METHODS(Kdt_RestoreShapeSculpting, Kdt_OnEnableDisableSculpting, Kdt_ChangeRadius, Kdt_ChangeRadius_Add,
            Kdt_ChangeRadius_Sub, Kdt_ChangeIntensity, Kdt_ChangeIntensity_Add, Kdt_ChangeIntensity_Sub,
            Kdt_ChangeBrushState, Kdt_ChangeSculptingType, Kdt_ChangeNoiseDirection, Kdt_ChangeSmoothingType,
            Kdt_ChangeRadiusType, Kdt_EnableDisableDistanceLimit, Kdt_ChangeDistanceLimit, Kdt_ChangeSetHeightYValue,
            Kdt_ChangeHeightmapBrush, Kdt_ChangeHeightmapBrushRotationOffset, Kdt_OnUndo, Kdt_OnRestoreTarget,
            Kdt_SubdivideTarget, Kdt_SmoothTarget, Kdt_FlipTarget, Kdt_TryCloseSeamsTarget,
            Kdt_TryAutoCloseSeamsTarget);
}
