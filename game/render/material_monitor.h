#pragma once

#include "engine/graphics/renderer.h"
#include "engine/scene/world.h"

// Reports on the materials of a scene: memory, use and possible problems.
namespace MaterialMonitor {

class UniqueMaterialManager;

enum class MaterialIssueType { None, Optimization, Performance, Warning, Critical };

class MaterialUsageData : public engine::Asset {
public:
    MaterialUsageData() = default;
    explicit MaterialUsageData(engine::Material* material);

    engine::Keep<engine::Material> material;
    std::string materialName, shaderName;
    int usageCount = 0; // material slots that use it
    std::vector<engine::Ref<engine::SceneObject>> usingObjects;
    std::vector<engine::Ref<engine::Renderer>> usingRenderers;
    int textureCount = 0;
    int64_t estimatedMemoryUsage = 0; // bytes
    bool hasTransparency = false, isInstanced = false;
    MaterialIssueType issueType = MaterialIssueType::None;
    std::string issueDescription;
    int renderQueue = 0;
    float surfaceType = -1, cullMode = -1, zWrite = -1; // -1: not a property of the shader
    bool hasEmission = false, hasNormalMap = false, hasAlphaClip = false;
    int workflowMode = -1; // 0 metallic, 1 specular
    float smoothness = -1; // -1: unknown, -2: from a texture

    void AnalyzeIssues(); // to be called again when usageCount has changed
    std::string GetSurfaceTypeText() const;
    std::string GetCullModeText() const;
    std::string GetZWriteText() const;
    std::string GetRenderQueueText() const;
    int GetRenderQueueValue() const { return renderQueue; }
    std::string GetEmissionText() const { return hasEmission ? "On" : "Off"; }
    std::string GetNormalMapText() const { return hasNormalMap ? "✓" : "✗"; }
    std::string GetAlphaClipText() const { return hasAlphaClip ? "✓" : "✗"; }
    std::string GetWorkflowModeText() const {
        return workflowMode == 0 ? "Metallic" : workflowMode == 1 ? "Specular" : "Unknown";
    }
    std::string GetSmoothnessText() const;
    static std::string FormatBytes(int64_t bytes);

private:
    void analyze();
    void countTextures();
};

struct MaterialStatistics {
    int totalMaterials = 0, transparentMaterials = 0, instancedMaterials = 0, totalTextureCount = 0;
    int64_t totalMemoryUsage = 0;
    int criticalIssues = 0, warnings = 0, performanceIssues = 0, optimizationSuggestions = 0;
    void Reset() { *this = {}; }
};

using Usages = std::vector<engine::Keep<MaterialUsageData>>;

class MaterialMonitorReport : public engine::Asset {
public:
    explicit MaterialMonitorReport(std::string sceneName = {}) : sceneName(std::move(sceneName)) {}
    std::string sceneName;
    int64_t scanTime = engine::unixTime();
    Usages materialUsages; // the most used first
    int totalMaterials = 0, totalRenderers = 0;
    int64_t totalMemoryUsage = 0;
    int issueCount = 0;
    MaterialStatistics statistics;
    void CalculateStatistics();
};

// Returns all renderers of a scene in the order of the hierarchy, including inactive ones.
std::vector<engine::Renderer*> renderersOfScene(const std::string& scene);

class SceneMaterialMonitor : public engine::Asset {
public:
    engine::Keep<MaterialMonitorReport> ScanCurrentScene();
    engine::Keep<MaterialMonitorReport> ScanScene(const std::string& scene);
    engine::Keep<MaterialUsageData> GetMaterialUsage(engine::Material* material) const;
    Usages GetAllMaterialUsages() const { return materialUsageMap; }
    Usages GetProblematicMaterials() const;
    Usages GetHighUsageMaterials(int threshold) const;
    Usages GetTransparentMaterials() const;
    Usages GetNonInstancedHighUsageMaterials(int threshold) const;
    // Returns a manager without a scene object, which does nothing by itself.
    std::unique_ptr<UniqueMaterialManager> GetMaterialOptimizer() const;
    void Clear() { materialUsageMap.clear(), sceneRenderers.clear(); }

private:
    void add(engine::Material& material, engine::Renderer& renderer);
    Usages materialUsageMap; // in the order in which they were found
    std::vector<engine::Ref<engine::Renderer>> sceneRenderers;
};

// Keeps the last ten reports. With enableAutoMonitoring it scans the scene at regular intervals.
class MaterialMonitorManager : public engine::Component {
public:
    bool enableAutoMonitoring = false;
    float monitoringInterval = 30;                            // seconds
    std::vector<engine::Keep<MaterialMonitorReport>> reports; // the oldest first
    engine::Keep<SceneMaterialMonitor> monitor;
    double lastScanTime = 0;
    engine::Event<engine::Keep<MaterialMonitorReport>> OnReportGenerated;

    static MaterialMonitorManager* Instance();
    engine::Keep<MaterialMonitorReport> ScanCurrentScene();
    engine::Keep<MaterialMonitorReport> GetLatestReport() const { return reports.empty() ? nullptr : reports.back(); }
    std::vector<engine::Keep<MaterialMonitorReport>> GetAllReports() const { return reports; }
    void ClearReports() { reports.clear(); }
    void SetAutoMonitoring(bool enabled, float interval) {
        enableAutoMonitoring = enabled, monitoringInterval = interval;
    }

    void onCreate() override;
    void onFrame() override;

private:
    static inline engine::PerWorld<engine::Ref<MaterialMonitorManager>> current;
};

}
