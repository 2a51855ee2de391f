/*
 * Holds the brush settings and stroke state of one sculpting component, and declares the calls
 * that make, stop, adjust and undo strokes. The inline setters write into one shared data object,
 * `sid`: size and strength directly, the kind of stroke through `sid->addParams`. They sculpt
 * nothing themselves, so a change shows only in passes made from data handed over afterwards.
 * Disabling the component ends the stroke, while restoring a shape bypasses `sid` and goes
 * straight to Plastrel_Thread.
 */
#pragma once

#include "engine/graphics/camera.h"
#include "engine/input/input.h"
#include "engine/ui/label.h"
#include "game/sculpt/plastrel_thread.h"

// Creates sculpting strokes from a ray, and applies other strokes, such as blows, shapes and stamps.
class Plastrel_Realtime : public engine::Component {
public:
    using Transform = engine::SceneObject;
    using Vector3 = engine::Vector3;
    enum class TargetPlatform { PC, Mobile, VR };
    // The latest instance that was set up automatically.
    static inline engine::PerWorld<engine::Ref<Plastrel_Realtime>> instance;

    bool inCustomSculpting = false;
    // Plastrel_Thread recognises a held stroke by the address of its data object, and gives the
    // worker copies of the contents. Changing fields here is therefore fine in the middle of a
    // stroke, but replacing the object needs Plastrel_Thread::follow, or the old stroke is no
    // longer found.
    engine::Keep<SculptingInputData> sid = engine::make<SculptingInputData>();
    TargetPlatform targetPlatform = TargetPlatform::PC;
    // `useMultithreading` here is separate from the field of the same name in Plastrel_Thread,
    // which decides there whether a worker is started and whether healing is queued.
    bool autoSetupRealtimeSculpting = true, customSculpting = false, useMultithreading = true;
    engine::Ref<engine::Label> threadOperationProgress;
    std::string threadOperationProgressMessage = "Operation in progress: ";
    bool threadOperationInProgress = false, threadWasInOperation = false;
    engine::Ref<engine::Camera> mainCamera;
    engine::Ref<Transform> mainController, targetBrush, targetBrushRenderer, targetHeightmapBrush;
    uint32_t allowedLayers = engine::allLayers;
    std::string allowedTag;
    bool ignoreUI = false;
    float rayDistance = 10; // metres, of a controller's ray
    bool raycastFromCursor = true, lockedSculpting = false;
    engine::Ref<Plastrel_Model> lockedModelTarget;
    bool tryAutoCloseSeams = true, casting = false, historyRecorded = false, alreadyGrabbing = false;

    void Kdt_Setup(engine::Camera* mainCamera, Transform* targetBrush, bool useMultithreading = true,
                   bool customSculpting = false);
    void Kdt_CheckThread(bool destroy);

    // --- a held brush
    void Kdt_OnProcessSculpting();
    void Kdt_OnStopSculpting();
    // --- strokes without a ray
    bool Kdt_OnCustomHitSculpting(Plastrel_Model* targetModel, Vector3 worldPoint, Vector3 worldNormal, bool raiseBrush,
                                  float radius, float intensity, bool recordToHistory = true);
    bool Ktd_OnCustomShapeSculpting(Plastrel_Model* targetModel, Transform* goBrush, ShapeBoundBase* shapeBound,
                                    Vector3 worldPoint, Vector3 worldNormal, bool raiseBrush, float intensity,
                                    bool recordToHistory = true);
    // The fourth argument selects the overload: a bool leads here, a Vector3 with the Euler angles
    // leads to the variant that takes a brush source.
    void Kdt_OnCustomSculpting(Plastrel_Model* targetModel, Vector3 worldPoint, Vector3 worldNormal, bool raiseBrush,
                               float radius, float intensity, bool recordToHistory = true,
                               SculptType sculptType = SculptType::VertexNormal,
                               VertextNormalType vertexNormalType = VertextNormalType::VertexOrigin);
    void Kdt_OnCustomSculpting(Plastrel_Model* targetModel, Vector3 worldPoint, Vector3 worldNormal, Vector3 worldEuler,
                               Plastrel_HeightmapBrushSrc* hbs, float yRotation, float radius, float intensity,
                               bool recordToHistory = true);
    bool Kdt_OnCustomSculpting(SculptingInputData* sidData, bool recordToHistory = true);
    // Runs at once on the calling thread and waits for a running pass first. A null model, or one
    // without working or initial data, is left alone.
    void Kdt_RestoreShapeSculpting(Plastrel_Model* targetModel) {
        Plastrel_Thread::Kd_ResetAllVerticestoOriginal(targetModel);
    }

    // --- settings
    void Kdt_OnEnableDisableSculpting(bool v);
    void Kdt_ChangeRadius(float v) { sid->radius = v; }
    void Kdt_ChangeRadius_Add(float addVal) { sid->radius += addVal; }
    // Stops at zero: a radius of 0.25 less 0.5 gives 0, not -0.25.
    void Kdt_ChangeRadius_Sub(float subVal) { sid->radius = std::max(0.0f, sid->radius - subVal); }
    void Kdt_ChangeIntensity(float v) { sid->intensity = v; }
    void Kdt_ChangeIntensity_Add(float addVal) { sid->intensity += addVal; }
    void Kdt_ChangeIntensity_Sub(float subVal) { sid->intensity = std::max(0.0f, sid->intensity - subVal); }
    void Kdt_ChangeBrushState(int v);
    // The number is cast without a check, so the caller must pass a value that SculptType defines.
    // The same holds for the other setters that cast an int to an enum.
    void Kdt_ChangeSculptingType(int v) { sid->addParams->sculptType = SculptType(v); }
    void Kdt_ChangeNoiseDirection(int v) { sid->addParams->noiseDirections = NoiseDirections(v); }
    void Kdt_ChangeSmoothingType(int v) { sid->addParams->smoothingType = SmoothingType(v); }
    void Kdt_ChangeRadiusType(int v) { sid->addParams->radiusType = RadiusType(v); }
    void Kdt_EnableDisableDistanceLimit(bool v) { sid->addParams->distanceLimit = v; }
    void Kdt_ChangeDistanceLimit(float v) { sid->addParams->distanceLimitUnits = v; }
    void Kdt_ChangeSetHeightYValue(float v) { sid->addParams->targetHeight = v; }
    void Kdt_ChangeHeightmapBrush(Plastrel_HeightmapBrushSrc* hbs);
    void Kdt_ChangeHeightmapBrushRotationOffset(float v);
    // Changes the component's own field, not `sid->autoCloseSeams`, so the value doesn't travel
    // with a copied stroke by itself.
    void Kdt_TryAutoCloseSeamsTarget(bool v) { tryAutoCloseSeams = v; }

    // --- the locked model as a whole
    void Kdt_OnUndo();
    void Kdt_OnRestoreTarget();
    void Kdt_SubdivideTarget();
    void Kdt_SmoothTarget();
    void Kdt_FlipTarget();
    void Kdt_TryCloseSeamsTarget(float v);

    void onCreate() override;
    void onFrame() override;
    void onDisable() override { Kdt_OnStopSculpting(); } // a disabled brush isn't notified when the input ends
    void onDestroy() override;

private:
    void SetupSculpting();
    engine::Routine InitialThreadCheck();
    engine::Routine FinishOperation();
    void Kdt_ProcessRaycast();
    void Kdt_RefreshBrushData(bool status);
    void Kdt_PassDataIntern();
    void grab();
    const engine::Touch* finger() const;
    engine::Vector2 cursor() const;
    bool isOverUi() const;
    std::optional<engine::Ray> ray() const;
    void place(const Vector3& point, const Vector3& normal);
    // Builds separate data for a single stroke and, being const, leaves the fields of this
    // component as they are.
    engine::Keep<SculptingInputData> newStroke(Plastrel_Model& model, const Vector3& worldPoint,
                                               const Vector3& worldNormal) const;
    void begin(SculptingInputData& stroke, bool recordToHistory);
    void recordOnce(Plastrel_Model& model);
    void record(Plastrel_Model& model);
    bool hasWorker();
    void log(const std::string& message, Plastrel_Debug::DebugType type) { Plastrel_Debug::Debug(this, message, type); }
    Plastrel_Model* lockedFor(const char* errorIfMissing, bool withSeams = true);

    engine::Ref<Plastrel_Model> recordedModel; // model whose shape before this stroke was recorded
    double pendingTime = 0; // seconds of game time for which the held brush hasn't made its passes yet
};
