/*
 * Converts the groups of UniqueMaterialManager to plain records and back. SaveData replaces the
 * records with the current groups and notes the scene and time. LoadPersistedData accepts them for
 * the same scene, finds the renderers again by path, drops groups without a living renderer and
 * builds a new report. Loading changes no renderer; that is left to ApplyOptimization.
 */
#include "engine/graphics/companion.h"
#include "engine/scene/lists.h"
#include "game/render/material_monitor.h"
#include "game/render/unique_material_manager.h"

using namespace engine;

// Stores the material groups with the scene, so that the next run needs no analysis.
namespace MaterialMonitor {

// A renderer that no longer exists is stored with an empty path. Textures are not copied to the
// record.
SerializableRendererMaterialInfo::SerializableRendererMaterialInfo(const RendererMaterialInfo& info)
    : rendererPath(info.renderer ? info.renderer->object().path() : ""), materialIndex(info.materialIndex),
      baseColor(info.baseColor), emissionColor(info.emissionColor), mainColor(info.mainColor) {}
SerializableUniqueMaterialGroup::SerializableUniqueMaterialGroup(const UniqueMaterialGroup& group)
    : signature(group.signature), originalMaterialCount(group.originalMaterialCount) {
    for (const RendererMaterialInfo& info : group.rendererInfos) rendererInfos.emplace_back(info);
}

void UniqueMaterialManager::SaveData() {
    if (!enablePersistence) return;
    // The old records must go first, otherwise each save would append the same groups again.
    serializedGroups.clear();
    for (auto& group : uniqueGroups) serializedGroups.emplace_back(*group);
    lastSceneName = World::current().activeScene;
    lastAnalysisTime = unixTime();
    debug("[UniqueMaterialManager] Saved {0} groups to serialized data.", serializedGroups.size());
}

void UniqueMaterialManager::ForceSaveData() {
    SaveData();
    logInfo("[UniqueMaterialManager] Forced save of current data.");
}

void UniqueMaterialManager::CleanPersistedData() {
    serializedGroups.clear();
    lastSceneName.clear();
    lastAnalysisTime = 0;
    debug("[UniqueMaterialManager] Cleaned persisted data.");
}

std::string UniqueMaterialManager::GetPersistenceInfo() const {
    if (!enablePersistence) return "Persistence disabled";
    if (serializedGroups.empty()) return "No persisted data";
    // Seconds to hours: an age of 5400 seconds gives 1.5.
    double hours = double(unixTime() - lastAnalysisTime) / 3600;
    return format("Scene: {0}\nGroups: {1}\nLast Analysis: {2:yyyy-MM-dd HH:mm:ss}\nData Age: {3:F1} hours",
                  lastSceneName, serializedGroups.size(), Word::time(lastAnalysisTime), hours);
}

void UniqueMaterialManager::LoadPersistedData() {
    if (!uniqueGroups.empty()) return; // this run's own analysis is newer, and may already be applied
    const std::string& scene = World::current().activeScene;
    // Paths have a meaning just within their scene, so records of another scene are not tried.
    if (lastSceneName != scene || serializedGroups.empty())
        return debug("[UniqueMaterialManager] No valid persisted data found for scene '{0}'.", scene);
    // Rebuilding must come first, because it also adds groups for which no slot was found; the
    // next call removes them.
    rebuildGroups();
    removeInvalidGroups();
    debug("[UniqueMaterialManager] Loaded persisted data from {0} for scene '{1}'.", Word::time(lastAnalysisTime),
          scene);
}

// Several objects may have the same path. Each slot is used only once, and only if its material fits the group.
void UniqueMaterialManager::rebuildGroups() {
    std::multimap<std::string, Renderer*> byPath;
    for (Renderer* renderer : renderersOfScene(World::current().activeScene))
        if (!isCompanion(*renderer)) byPath.emplace(renderer->object().path(), renderer);
    // The slots already given to a record. If two renderers share a path and two records name it
    // with slot 0, the first record takes one renderer and the second record the other.
    std::set<std::pair<Renderer*, int>> taken;
    for (const SerializableUniqueMaterialGroup& stored : serializedGroups) {
        // Without a reference the group has no unique material yet; the first slot that fits
        // supplies it.
        auto group = make<UniqueMaterialGroup>(stored.signature, nullptr);
        for (const SerializableRendererMaterialInfo& info : stored.rendererInfos) {
            auto [from, to] = byPath.equal_range(info.rendererPath);
            for (; from != to; ++from) {
                // The slot is claimed last, after the material has been checked. Claimed earlier,
                // a slot that does not fit this group would be lost to the group it belongs to.
                Material* material = from->second->sharedMaterial(info.materialIndex);
                if (!material || !(MaterialSignature(*material) == stored.signature) ||
                    !taken.emplace(from->second, info.materialIndex).second)
                    continue;
                // Colours and textures are read again from the material in the scene; the stored
                // colours are not used.
                group->AddRenderer(from->second, info.materialIndex, material);
                if (!group->uniqueMaterial) group->createUniqueMaterial(*material);
                break;
            }
        }
        // AddRenderer has counted the materials found now; the count from the analysis replaces
        // that number.
        group->originalMaterialCount = stored.originalMaterialCount;
        // Keeps one group for each signature: if two records have the same one, the later record
        // wins.
        std::erase_if(uniqueGroups, [&](auto& known) { return known->signature == group->signature; });
        uniqueGroups.push_back(group);
    }
    totalGroups = int(uniqueGroups.size());
    reportLoaded();
    debug("[UniqueMaterialManager] Loaded {0} groups from serialized data.", totalGroups);
}

void UniqueMaterialManager::reportLoaded() {
    processedRenderers.clear();
    int records = 0;
    for (auto& group : uniqueGroups)
        for (const RendererMaterialInfo& info : group->rendererInfos) {
            ++records;
            // A renderer with several slots occurs in several records but is listed once.
            addOnce(processedRenderers, info.renderer);
        }
    lastReport = make<UniqueMaterialOptimizationReport>(World::current().activeScene);
    lastReport->count(uniqueGroups, records);
    savedMaterials = lastReport->savedMaterialCount;
    debug(
        "[UniqueMaterialManager] Generated report from loaded data: {0} materials optimized to {1} unique materials. Saved: {2} ({3:P1})",
        lastReport->originalMaterialCount, lastReport->uniqueMaterialCount, lastReport->savedMaterialCount,
        lastReport->optimizationRatio);
}

void UniqueMaterialManager::removeInvalidGroups() {
    size_t before = uniqueGroups.size();
    std::erase_if(uniqueGroups, [&](auto& group) {
        auto& infos = group->rendererInfos;
        // One living renderer is enough to keep a group. For an empty list any_of returns false,
        // so a group without slots is removed too.
        if (std::any_of(infos.begin(), infos.end(), [](auto& info) { return bool(info.renderer); })) return false;
        if (debugMode) logWarning("[UniqueMaterialManager] Removed invalid group: {0}", group->signature.ToString());
        return true;
    });
    totalGroups = int(uniqueGroups.size());
    if (uniqueGroups.size() == before) return; // the report is still correct
    reportLoaded();
    debug("[UniqueMaterialManager] Updated report after removing {0} invalid groups.", before - uniqueGroups.size());
}

}
