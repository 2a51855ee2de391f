/*
 * Two components drive UniqueMaterialManager, which does the actual merging of materials. The
 * first reacts to keys and shows its last report on the screen; the second works by itself after a
 * delay and can use stored groups instead of a new analysis. Both follow the same order: get the
 * manager, analyze the scene, check that the result is worth applying, then apply it. The manager
 * holds the optimized state, so the components ask it whether the scene is optimized and keep no
 * flag of their own.
 */
#include "game/render/unique_material_manager.h"

#include "engine/input/input.h"
#include "engine/reflect/names.h"
#include "engine/ui/on_screen.h"

using namespace engine;

namespace MaterialMonitor::Examples {

// Merges and restores a scene's materials at the press of a key.
class MaterialOptimizationExample : public Component {
public:
    // showOptimizationReport governs both the logged summary and the panel on the screen.
    bool autoOptimizeOnStart = false, showOptimizationReport = true;
    Key optimizeKey = Key::O, restoreKey = Key::R;
    Ref<UniqueMaterialManager> materialOptimizer;
    // Null until the first analysis. It is kept after a restore, so the panel then shows the old
    // counts with the status "Not Optimized".
    UniqueMaterialManager::Report currentReport;

    void onStart() override {
        materialOptimizer = UniqueMaterialManager::GetOrCreateInstance();
        if (autoOptimizeOnStart) OptimizeMaterials();
    }

    void onFrame() override {
        auto& keys = world().part<Input>().keys;
        // If both keys go down in the same frame, the materials are merged and then restored.
        if (keys.wentDown(optimizeKey)) OptimizeMaterials();
        if (keys.wentDown(restoreKey)) RestoreMaterials();
    }

    void onDestroy() override {
        // Without this, the scene's renderers would keep the merged materials after the component
        // is gone.
        if (IsOptimized()) materialOptimizer->RestoreOriginalMaterials();
    }

    void OptimizeMaterials() {
        attempt("optimization", [&] {
            // The manager may have been destroyed since onStart, or this may be called before it.
            if (!materialOptimizer) materialOptimizer = UniqueMaterialManager::GetOrCreateInstance();
            currentReport = materialOptimizer->AnalyzeCurrentScene();
            if (showOptimizationReport)
                logInfo("[MaterialOptimization] Analysis Report:\n{0}", currentReport->GetSummary());
            // Nothing is applied when no material would be saved. The report is kept all the same,
            // so the panel shows the result of the analysis.
            if (currentReport->savedMaterialCount <= 0)
                return logInfo("[MaterialOptimization] No optimization opportunities found.");
            materialOptimizer->ApplyOptimization();
            logInfo("[MaterialOptimization] Applied! Saved {0} materials ({1:P1} reduction)",
                    currentReport->savedMaterialCount, currentReport->optimizationRatio);
        });
    }

    void RestoreMaterials() {
        // Unlike OptimizeMaterials, this does not create a manager when there is none.
        if (!materialOptimizer) return logWarning("[MaterialOptimization] No optimizer instance found.");
        attempt("restoration", [&] {
            materialOptimizer->RestoreOriginalMaterials();
            logInfo("[MaterialOptimization] Original materials restored.");
        });
    }

    std::string GetOptimizationInfo() const {
        return currentReport ? currentReport->GetSummary() : "No optimization report available.";
    }
    bool IsOptimized() const { return materialOptimizer && materialOptimizer->IsOptimized(); }

    void onGui() override {
        if (!showOptimizationReport || !currentReport) return;
        auto& screen = world().part<OnScreen>();
        screen.box({10, 10, 400, 200});
        screen.show(
            {{15, 15, 390, 190},
             format(
                 "Material Optimization Report:\nScene: {0}\nOriginal Materials: {1}\nUnique Materials: {2}\nSaved: {3} ({4:P1})\nStatus: {5}\n\nControls:\n"
                 "Press {6} to Optimize\nPress {7} to Restore",
                 currentReport->sceneName, currentReport->originalMaterialCount, currentReport->uniqueMaterialCount,
                 currentReport->savedMaterialCount, currentReport->optimizationRatio,
                 IsOptimized() ? "Optimized" : "Not Optimized", nameOf(optimizeKey), nameOf(restoreKey)),
             {1, 1, 1, 1},
             {0, 0, 0, 0},
             12,
             Alignment::UpperLeft});
    }

private:
    // Runs the work and logs a standard exception instead of passing it on, so a failure does not
    // reach the key handling or onStart. Steps after the one that threw are skipped: if the
    // analysis fails, nothing is applied and currentReport keeps its previous value.
    template <class Work> static void attempt(const char* what, const Work& work) {
        try {
            work();
        } catch (const std::exception& error) {
            logError("[MaterialOptimization] Error during {0}: {1}", what, error.what());
        }
    }
};

// Merges a scene's materials shortly after it was loaded. Uses stored data if there is any.
class RuntimeMaterialOptimizationExample : public Component {
public:
    bool autoOptimizeOnStart = true, usePersistedData = true;
    float delayBeforeOptimization = 1; // seconds
    bool enablePerformanceLogging = true;
    Ref<UniqueMaterialManager> materialManager;
    double startTime = 0;

    void onStart() override {
        // The routine waits before it does anything, so onStart returns at once.
        if (autoOptimizeOnStart) start(optimize());
    }

    void ForceReoptimize() {
        if (!materialManager) materialManager = UniqueMaterialManager::GetOrCreateInstance();
        // The originals are put back first, so that the new analysis counts them and not the
        // merged materials. Stored data is not consulted on this path.
        if (materialManager->IsOptimized()) materialManager->RestoreOriginalMaterials();
        start(analyzeAndApply());
    }

    void RestoreOriginals() {
        if (!materialManager) return;
        materialManager->RestoreOriginalMaterials();
        logInfo("[RuntimeMaterialOptimization] Restored original materials.");
    }

    void ShowOptimizationStatus() {
        if (!materialManager) return logInfo("No material manager found.");
        logInfo("=== Current Optimization Status ===");
        logInfo("{0}", materialManager->GetStatusSummary());
        logInfo("=== Persistence Info ===");
        logInfo("{0}", materialManager->GetPersistenceInfo());
        logInfo("===================================");
    }

private:
    Routine optimize() {
        co_await seconds(delayBeforeOptimization);
        // Taken after the delay, so that the total time logged for this routine does not include
        // the wait.
        startTime = world().realTime();
        materialManager = UniqueMaterialManager::GetOrCreateInstance();
        if (!materialManager) {
            logError("[RuntimeMaterialOptimization] Failed to get material manager.");
            co_return;
        }
        if (usePersistedData && materialManager->hasPersistedData()) {
            logInfo("[RuntimeMaterialOptimization] Using persisted optimization data.");
            applyPersisted();
            co_return;
        }
        logInfo("[RuntimeMaterialOptimization] Analyzing scene and creating new optimization data.");
        RoutineHandle work = start(analyzeAndApply());
        // Keeps this routine running until the analysis and the application are done.
        co_await work;
    }

    // Applies the stored groups without an analysis. Stored data can exist and still hold no
    // groups; then the scene is analyzed as if there were none.
    void applyPersisted() {
        size_t groups = materialManager->GetOptimizationGroups().size();
        if (groups == 0) {
            logWarning("[RuntimeMaterialOptimization] No valid persisted groups found, falling back to analysis.");
            // This is a plain function and cannot await, so the routine is started and runs on by
            // itself.
            start(analyzeAndApply());
            return;
        }
        materialManager->ApplyOptimization();
        // An analysis time of 0 is the mark by which logPerformance reports that stored data was
        // used.
        logPerformance(0);
        if (enablePerformanceLogging)
            logInfo("[RuntimeMaterialOptimization] Applied persisted optimization with {0} groups.", groups);
    }

    // Spreads the work over two frames, the analysis in the first and the application in the next,
    // so that their costs do not add up in one frame. materialManager must be set before this is
    // started.
    Routine analyzeAndApply() {
        double before = world().realTime();
        UniqueMaterialManager::Report report = materialManager->AnalyzeCurrentScene();
        // Measured before the wait, which would otherwise add a frame to the analysis time.
        double analysisTime = world().realTime() - before;
        co_await nextFrame();
        // The manager can be destroyed during the wait, for example with its scene.
        if (!materialManager) co_return;
        if (report->optimizationGroups.empty()) {
            logWarning("[RuntimeMaterialOptimization] No optimization groups found.");
            co_return;
        }
        materialManager->ApplyOptimization();
        logPerformance(analysisTime);
    }

    void logPerformance(double analysisTime) {
        if (!enablePerformanceLogging) return;
        logInfo("=== Material Optimization Performance ===");
        logInfo("Groups optimized: {0}", materialManager->TotalGroups());
        logInfo("Analysis time: {0:F3}s", analysisTime);
        logInfo("Total time: {0:F3}s", world().realTime() - startTime);
        // True for the 0 passed by applyPersisted, false for a measured time such as 0.02.
        logInfo("Used persisted data: {0}", analysisTime == 0);
        // The manager may have no report, so the lines that depend on one are optional.
        if (auto report = materialManager->LastReport()) {
            logInfo("Materials saved: {0} ({1:P1})", report->savedMaterialCount, report->optimizationRatio);
            logInfo("Renderers processed: {0}", report->totalRenderers);
        }
        logInfo("========================================");
    }
};

}

using namespace MaterialMonitor::Examples;
DESCRIBE(MaterialMonitor::Examples::MaterialOptimizationExample, Component) {
    FIELDS(autoOptimizeOnStart, showOptimizationReport, optimizeKey, restoreKey, materialOptimizer);
    METHODS(OptimizeMaterials, RestoreMaterials, GetOptimizationInfo, IsOptimized);
}

DESCRIBE(MaterialMonitor::Examples::RuntimeMaterialOptimizationExample, Component) {
    FIELDS(autoOptimizeOnStart, usePersistedData, delayBeforeOptimization, enablePerformanceLogging, materialManager);
    METHODS(ForceReoptimize, RestoreOriginals, ShowOptimizationStatus);
}
