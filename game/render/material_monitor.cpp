/*
 * Scans the renderers of a scene and reports for each material how often it is used, roughly how
 * much memory its textures take and which issues it has. The manager starts scans, on request or
 * at an interval, and keeps the latest reports. The scene monitor makes one usage object per
 * material, counts its uses, and then has the issues judged again, because some depend on the
 * count. The report and the monitor share these usage objects.
 */
#include "game/render/material_monitor.h"

#include "engine/scene/lists.h"
#include "game/render/unique_material_manager.h"

using namespace engine;

namespace MaterialMonitor {

// --- one material

MaterialUsageData::MaterialUsageData(Material* material) : material(material) {
    materialName = material ? material->name : "Missing Material";
    shaderName = material && material->shader() ? material->shader()->name : "Missing Shader";
    analyze();
}

// Looks for an assigned texture, while hasAny below only asks whether the material has the
// property at all.
static bool hasPicture(const Material& material, std::initializer_list<const char*> names) {
    return std::any_of(names.begin(), names.end(), [&](const char* name) { return material.getTexture(name); });
}
static bool hasAny(const Material& material, const char* first, const char* second) {
    return material.has(first) || material.has(second);
}

// Reads the material's state once, at construction; later changes to the material are not seen.
// Textures must be counted before AnalyzeIssues, which tests their number and size. A null
// material skips the reading and only gets its issue recorded.
void MaterialUsageData::analyze() {
    if (!material) return AnalyzeIssues();
    const Material& m = *material;
    auto readIfPresent = [&](const char* name, float& into) {
        if (m.has(name)) into = m.getFloat(name);
    };
    renderQueue = m.renderQueue();
    readIfPresent("_Surface", surfaceType);
    readIfPresent("_Cull", cullMode);
    readIfPresent("_ZWrite", zWrite);
    Color emission = m.getColor("_EmissionColor");
    // One sign is enough: the keyword, a color whose brightest channel exceeds 0.01, or an
    // emission texture. A color of (0.005, 0, 0) alone does not count.
    hasEmission = m.isKeywordOn("_EMISSION") ||
                  (m.has("_EmissionColor") && std::max({emission.r, emission.g, emission.b}) > 0.01f) ||
                  m.getTexture("_EmissionMap");
    hasNormalMap = hasPicture(m, {"_BumpMap", "_NormalMap", "_DetailNormalMap"}) || m.isKeywordOn("_NORMALMAP");
    hasAlphaClip = m.isKeywordOn("_ALPHATEST_ON");
    // An explicit workflow property wins. Otherwise metallic properties give 0, specular ones 1,
    // and neither -1; a material with both kinds gets 0, because metallic is tested first.
    workflowMode = m.has("_WorkflowMode")                        ? int(m.getFloat("_WorkflowMode"))
                   : hasAny(m, "_Metallic", "_MetallicGlossMap") ? 0
                   : hasAny(m, "_SpecColor", "_SpecGlossMap")    ? 1
                                                                 : -1;
    // A value of -2 marks smoothness that comes from a texture; GetSmoothnessText shows it as
    // "Map". It is set only if neither float property exists.
    if (m.has("_Smoothness")) smoothness = m.getFloat("_Smoothness");
    else if (m.has("_Glossiness")) smoothness = m.getFloat("_Glossiness");
    else if (hasPicture(m, {"_MetallicGlossMap", "_SpecGlossMap"})) smoothness = -2;
    hasTransparency = renderQueue >= 3000 || (m.has("_Mode") && m.getFloat("_Mode") > 0);
    countTextures();
    isInstanced = m.instancing;
    logInfo("Material:{0}, Queue: {1}, Surface: {2}, Cull: {3}, ZWrite: {4}", materialName, renderQueue,
            GetSurfaceTypeText(), GetCullModeText(), GetZWriteText());
    AnalyzeIssues();
}

// A rough estimate: formats other than R8 and RGB8 count as 4 bytes per pixel, and mip levels add
// a third, for flat textures only. A 1024 x 1024 texture of 4 bytes takes 4,194,304 bytes, or
// 5,578,424 with mips. Widening the first factor to 64 bits keeps the product from overflowing an
// int.
static int64_t memoryOf(const Texture& texture) {
    int64_t pixel = texture.format() == PixelFormat::R8 ? 1 : texture.format() == PixelFormat::RGB8 ? 3 : 4;
    switch (texture.kind()) {
    case Texture::Kind::Cube: return int64_t(texture.width()) * texture.width() * pixel * 6;
    case Texture::Kind::Flat: {
        int64_t size = int64_t(texture.width()) * texture.height() * pixel;
        return texture.mipCount() > 1 ? int64_t(double(size) * 1.33) : size;
    }
    default: return 0;
    }
}

// Counts slots rather than distinct textures: one texture in two slots adds its memory twice.
// Kinds that memoryOf does not measure add to the count but not to the memory.
void MaterialUsageData::countTextures() {
    textureCount = 0, estimatedMemoryUsage = 0;
    if (!material->shader()) return;
    for (const Shader::Slot& slot : material->shader()->properties)
        if (const Texture* texture = material->getTexture(slot.property)) {
            ++textureCount;
            estimatedMemoryUsage += memoryOf(*texture);
        }
}

// Starts afresh, as it runs once at construction and again after a scan has counted the uses.
// Descriptions accumulate, while the type is that of the last test that holds. A material with 20
// MB of textures and 60 uses without instancing gets both texts and the type Optimization.
void MaterialUsageData::AnalyzeIssues() {
    issueType = MaterialIssueType::None;
    issueDescription.clear();
    auto addIssueIf = [&](bool holds, MaterialIssueType type, const std::string& text) {
        if (!holds) return;
        issueType = type;
        issueDescription += (issueDescription.empty() ? "" : "; ") + text;
    };
    addIssueIf(!material, MaterialIssueType::Critical, "Material is missing or null");
    if (!material) return;
    addIssueIf(!material->shader(), MaterialIssueType::Critical, "Shader is missing");
    // Without a shader the remaining tests are skipped, so this issue stands alone.
    if (!material->shader()) return;
    // 16,777,216 bytes, which is exactly one 2048 x 2048 texture of 4 bytes per pixel. That
    // texture passes without mips and is reported with them.
    constexpr int64_t muchMemory = 16 << 20;
    addIssueIf(estimatedMemoryUsage > muchMemory, MaterialIssueType::Warning,
               "High memory usage: " + FormatBytes(estimatedMemoryUsage));
    addIssueIf(textureCount > 8, MaterialIssueType::Warning, format("Too many textures: {0}", textureCount));
    addIssueIf(hasTransparency && usageCount > 100, MaterialIssueType::Performance,
               "High usage transparent material may cause overdraw");
    addIssueIf(!isInstanced && usageCount > 50, MaterialIssueType::Optimization,
               "Consider enabling GPU Instancing for high usage materials");
}

std::string MaterialUsageData::GetSurfaceTypeText() const {
    return surfaceType < 0 ? "Unknown" : surfaceType == 0 ? "Opaque" : "Transparent";
}

std::string MaterialUsageData::GetCullModeText() const {
    if (!(cullMode >= 0)) return "Unknown"; // also when it is NaN
    static constexpr const char* names[] = {"Off", "Front", "Back"};
    // The fraction is cut off, so 2.5 gives "Back"; the test against 3 keeps the index inside the
    // table.
    return cullMode < 3 ? names[int(cullMode)] : format("Custom({0})", cullMode);
}

std::string MaterialUsageData::GetZWriteText() const { return zWrite < 0 ? "Unknown" : zWrite > 0 ? "On" : "Off"; }

// Each limit belongs to the upper range: 2499 is "Geometry(2499)", 2500 is "AlphaTest(2500)".
std::string MaterialUsageData::GetRenderQueueText() const {
    const char* name = renderQueue < 2000   ? "Background"
                       : renderQueue < 2500 ? "Geometry"
                       : renderQueue < 3000 ? "AlphaTest"
                       : renderQueue < 4000 ? "Transparent"
                                            : "Overlay";
    return format("{0}({1})", name, renderQueue);
}

std::string MaterialUsageData::GetSmoothnessText() const {
    return smoothness == -2 ? "Map" : smoothness < 0 ? "--" : format("{0:F2}", smoothness);
}

// Each round moves up one unit while the size is 1024 or more. 1536 bytes give "1.50 KB";
// 5,242,880 become 5120 KB and then "5.00 MB". Gigabytes are the last unit, however large the
// number.
std::string MaterialUsageData::FormatBytes(int64_t bytes) {
    if (bytes < 1024) return format("{0} B", bytes);
    double size = double(bytes) / 1024;
    for (const char* unit : {"{0:F2} KB", "{0:F2} MB"}) {
        if (size < 1024) return format(unit, size);
        size /= 1024;
    }
    return format("{0:F2} GB", size);
}

// --- reports

void MaterialMonitorReport::CalculateStatistics() {
    statistics.Reset();
    for (auto& usage : materialUsages) {
        ++statistics.totalMaterials;
        statistics.totalMemoryUsage += usage->estimatedMemoryUsage;
        statistics.totalTextureCount += usage->textureCount;
        statistics.transparentMaterials += usage->hasTransparency;
        statistics.instancedMaterials += usage->isInstanced;
        // Indexed by the issue type's value, so the order here must follow the enumeration. None
        // maps to null and is not counted.
        int* kinds[] = {nullptr, &statistics.optimizationSuggestions, &statistics.performanceIssues,
                        &statistics.warnings, &statistics.criticalIssues};
        if (int* kind = kinds[int(usage->issueType)]) ++*kind;
    }
    totalMemoryUsage = statistics.totalMemoryUsage;
    // Each material adds at most 1, under its final type, even if its description lists several
    // issues.
    issueCount = statistics.criticalIssues + statistics.warnings + statistics.performanceIssues +
                 statistics.optimizationSuggestions;
}

// Only root objects are compared with the scene name; their children follow them. An unknown name
// gives an empty list.
std::vector<Renderer*> renderersOfScene(const std::string& scene) {
    std::vector<Renderer*> found;
    for (SceneObject* root : World::current().roots()) {
        if (root->sceneName != scene) continue;
        auto below = root->allInChildren<Renderer>(true);
        found.insert(found.end(), below.begin(), below.end());
    }
    return found;
}

Keep<MaterialMonitorReport> SceneMaterialMonitor::ScanCurrentScene() {
    const std::string& scene = World::current().activeScene;
    logInfo("[MaterialMonitor] Scanning scene: {0}", scene);
    return ScanScene(scene);
}

Keep<MaterialMonitorReport> SceneMaterialMonitor::ScanScene(const std::string& scene) {
    Clear();
    auto report = make<MaterialMonitorReport>(scene);
    for (Renderer* renderer : renderersOfScene(scene)) sceneRenderers.push_back(renderer);
    logInfo("[MaterialMonitor] Found {0} renderers in scene '{1}'", sceneRenderers.size(), scene);
    for (auto& renderer : sceneRenderers) {
        if (!renderer) {
            logWarning("Found a null renderer in the scene. Skipping.");
            continue;
        }
        for (auto& material : renderer->sharedMaterials()) { // `materials()` would create copies for each renderer
            if (material) add(*material, *renderer);
            else logWarning("Renderer '{0}' has a null material. Skipping.", renderer->object().name());
        }
    }
    // The constructor judged the materials before their uses were counted, so the limits on usage
    // can only apply now. This has to precede CalculateStatistics, which sorts materials by issue
    // type.
    for (auto& usage : materialUsageMap) usage->AnalyzeIssues();
    report->materialUsages = materialUsageMap;
    report->totalMaterials = int(materialUsageMap.size()), report->totalRenderers = int(sceneRenderers.size());
    report->CalculateStatistics();
    // Reorders only the report's list; the monitor keeps the order of discovery, which also
    // decides between equal counts here.
    std::stable_sort(report->materialUsages.begin(), report->materialUsages.end(),
                     [](auto& a, auto& b) { return a->usageCount > b->usageCount; });
    logInfo("[MaterialMonitor] Scan completed: {0} materials, {1} renderers, {2} issues found", report->totalMaterials,
            report->totalRenderers, report->issueCount);
    return report;
}

// Uses are counted per material slot: a renderer with the same material in two slots adds 2.
void SceneMaterialMonitor::add(Material& material, Renderer& renderer) {
    Keep<MaterialUsageData> usage = GetMaterialUsage(&material);
    if (!usage) materialUsageMap.push_back(usage = make<MaterialUsageData>(&material));
    ++usage->usageCount;
    addOnce(usage->usingRenderers, &renderer);
    addOnce(usage->usingObjects, &renderer.object());
}

// Returns null for a material that the scan did not meet, which is how add recognizes a new one.
// The search is linear, so a scan's cost grows with slots times distinct materials.
Keep<MaterialUsageData> SceneMaterialMonitor::GetMaterialUsage(Material* material) const {
    auto found = std::find_if(materialUsageMap.begin(), materialUsageMap.end(),
                              [&](auto& usage) { return usage->material == material; });
    return found == materialUsageMap.end() ? nullptr : *found;
}

// Copies the references, not the usage data, so changes to a result's entries show in the monitor
// too.
template <class Condition> static Usages filtered(const Usages& all, const Condition& condition) {
    Usages some;
    std::copy_if(all.begin(), all.end(), std::back_inserter(some), [&](auto& usage) { return condition(*usage); });
    return some;
}

Usages SceneMaterialMonitor::GetProblematicMaterials() const {
    return filtered(materialUsageMap, [](auto& usage) { return usage.issueType != MaterialIssueType::None; });
}
// The threshold is inclusive, unlike the limits in AnalyzeIssues: 50 uses meet a threshold of 50,
// but the instancing hint needs 51.
Usages SceneMaterialMonitor::GetHighUsageMaterials(int threshold) const {
    return filtered(materialUsageMap, [=](auto& usage) { return usage.usageCount >= threshold; });
}
Usages SceneMaterialMonitor::GetTransparentMaterials() const {
    return filtered(materialUsageMap, [](auto& usage) { return usage.hasTransparency; });
}
Usages SceneMaterialMonitor::GetNonInstancedHighUsageMaterials(int threshold) const {
    return filtered(materialUsageMap, [=](auto& usage) { return !usage.isInstanced && usage.usageCount >= threshold; });
}
// Each call makes a new manager that belongs to the caller and receives nothing from this scan.
std::unique_ptr<UniqueMaterialManager> SceneMaterialMonitor::GetMaterialOptimizer() const {
    return std::make_unique<UniqueMaterialManager>();
}

// --- manager

MaterialMonitorManager* MaterialMonitorManager::Instance() {
    // Creates the manager on first use. It is onCreate that sets `current`, so the value returned
    // here depends on that having run.
    if (!*current) {
        SceneObject& object = World::current().create("MaterialMonitorManager");
        object.survivesScenes = true;
        object.add<MaterialMonitorManager>();
    }
    return *current;
}

// A second manager destroys its whole object, with any other components on it, and leaves
// `current` pointing to the first.
void MaterialMonitorManager::onCreate() {
    if (*current && *current != this) return object().destroy();
    current = Ref<MaterialMonitorManager>(this);
    monitor = make<SceneMaterialMonitor>();
}

// With an interval of 5 and a last scan at 10, nothing happens before 15. The interval runs from
// the last automatic scan; calling ScanCurrentScene directly does not postpone the next one.
void MaterialMonitorManager::onFrame() {
    double now = world().clock.time;
    if (!enableAutoMonitoring || now - lastScanTime < monitoringInterval) return;
    ScanCurrentScene();
    lastScanTime = now;
}

Keep<MaterialMonitorReport> MaterialMonitorManager::ScanCurrentScene() {
    if (!monitor) monitor = make<SceneMaterialMonitor>();
    Keep<MaterialMonitorReport> report = monitor->ScanCurrentScene();
    reports.push_back(report);
    // Keeps ten reports: the eleventh pushes out the oldest. This happens before the event, so
    // listeners find the list already trimmed and the new report at its end.
    if (reports.size() > 10) reports.erase(reports.begin());
    OnReportGenerated.raise(report);
    return report;
}

}

using namespace MaterialMonitor;
DESCRIBE_ENUM(MaterialMonitor::MaterialIssueType, None, Optimization, Performance, Warning, Critical);
// A usage object constructed by a script is analyzed at once, but its uses are counted only by a
// scan.
DESCRIBE(MaterialMonitor::MaterialUsageData, Asset) {
    constructor<Material*>();
    FIELDS(material, materialName, shaderName, usageCount, usingObjects, usingRenderers, textureCount,
           estimatedMemoryUsage, hasTransparency, isInstanced, issueType, issueDescription, renderQueue, surfaceType,
           cullMode, zWrite, hasEmission, hasNormalMap, hasAlphaClip, workflowMode, smoothness);
    METHODS(GetSurfaceTypeText, GetCullModeText, GetZWriteText, GetRenderQueueText, GetRenderQueueValue,
            GetEmissionText, GetNormalMapText, GetAlphaClipText, GetWorkflowModeText, GetSmoothnessText, FormatBytes);
}

DESCRIBE(MaterialMonitor::MaterialStatistics, Record) {
    FIELDS(totalMaterials, transparentMaterials, instancedMaterials, totalTextureCount, totalMemoryUsage,
           criticalIssues, warnings, performanceIssues, optimizationSuggestions);
    METHODS(Reset);
}

DESCRIBE(MaterialMonitor::MaterialMonitorReport, Asset) {
    FIELDS(sceneName, scanTime, materialUsages, totalMaterials, totalRenderers, totalMemoryUsage, issueCount,
           statistics);
    METHODS(CalculateStatistics);
}

DESCRIBE(MaterialMonitor::SceneMaterialMonitor, Asset) {
    constructor<>();
    METHODS(ScanCurrentScene, ScanScene, GetMaterialUsage, GetAllMaterialUsages, GetProblematicMaterials,
            GetHighUsageMaterials, GetTransparentMaterials, GetNonInstancedHighUsageMaterials, Clear);
}

DESCRIBE(MaterialMonitor::MaterialMonitorManager, Component) {
    FIELDS(enableAutoMonitoring, monitoringInterval, reports);
    readOnly<&Self::monitor>("monitor");
    readOnly<&Self::lastScanTime>("lastScanTime");
    EVENTS(OnReportGenerated);
    PROPERTIES(Instance);
    METHODS(ScanCurrentScene, GetLatestReport, GetAllReports, ClearReports, SetAutoMonitoring);
}
