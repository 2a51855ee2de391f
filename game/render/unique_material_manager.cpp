/*
 * Groups the material slots of a scene by signature and lets all slots of a group use one
 * material, while the differing colours and textures move to property blocks. AnalyzeScene builds
 * the groups and a report without touching the renderers. ApplyOptimization then swaps the
 * materials and writes the blocks, and RestoreOriginalMaterials undoes this from the records in
 * the groups. The flag isOptimized guards that order: the originals must be back before the groups
 * are dropped or built again.
 */
#include "game/render/unique_material_manager.h"

#include "engine/graphics/companion.h"
#include "engine/scene/lists.h"
#include "game/render/material_monitor.h"

using namespace engine;

namespace MaterialMonitor {

// --- signature

MaterialSignature::MaterialSignature(const Material& material)
    : shaderName(material.shader() ? material.shader()->name : ""), renderQueue(material.renderQueue()),
      hasEmission(material.isKeywordOn("_EMISSION")) {
    // A missing property becomes -1, so a shader without _Cull is not merged with one whose _Cull
    // is 0.
    auto value = [&](const char* name) { return material.has(name) ? material.getFloat(name) : -1; };
    surface = value("_Surface"), cull = value("_Cull"), zWrite = value("_ZWrite");
}

// The three float values are compared with a tolerance; name, queue and emission must match
// exactly.
bool MaterialSignature::operator==(const MaterialSignature& other) const {
    return shaderName == other.shaderName && renderQueue == other.renderQueue && nearlyEqual(surface, other.surface) &&
           nearlyEqual(cull, other.cull) && nearlyEqual(zWrite, other.zWrite) && hasEmission == other.hasEmission;
}

int MaterialSignature::GetHashCode() const {
    // Unsigned arithmetic wraps around on overflow, which would be undefined for int. Multiplying
    // before the exclusive or makes the order of the values count: hash 1 and value 2 give 397 ^ 2
    // = 399. Results of std::hash can differ between library implementations, so the hash is not
    // suited for storage.
    uint32_t hash = shaderName.empty() ? 0 : uint32_t(std::hash<std::string>()(shaderName));
    for (size_t value : {size_t(renderQueue), std::hash<float>()(surface), std::hash<float>()(cull),
                         std::hash<float>()(zWrite), size_t(hasEmission)})
        hash = hash * 397 ^ uint32_t(value);
    return int(hash);
}

std::string MaterialSignature::ToString() const {
    return format("Shader:{0}, Queue:{1}, Surface:{2}, Cull:{3}, ZWrite:{4}, Emission:{5}", shaderName, renderQueue,
                  surface, cull, zWrite, hasEmission);
}

// --- values of each renderer

RendererMaterialInfo::RendererMaterialInfo(Renderer* renderer, int materialIndex, Material* material)
    : renderer(renderer), materialIndex(materialIndex), originalMaterial(material) {
    // Without a material the colours stay all zero and the textures null, which writeValues treats
    // as nothing to write.
    if (!material) return;
    const Material& m = *material;
    // Shaders name their main colour differently; _BaseColor wins if both names exist.
    if (m.has("_BaseColor")) baseColor = m.getColor("_BaseColor");
    else if (m.has("_Color")) baseColor = m.getColor("_Color");
    baseMap = m.getTexture(m.has("_BaseMap") ? "_BaseMap" : "_MainTex");
    // Keeps the all-zero default if the shader has no such property.
    emissionColor = m.has("_EmissionColor") ? m.getColor("_EmissionColor") : emissionColor;
    emissionMap = m.getTexture("_EmissionMap");
    if (m.has("_MainColor")) mainColor = m.getColor("_MainColor");
    mainTexture = m.getTexture(m.has("_MainTex") ? "_MainTex" : "_MainTexture");
    if (m.has("_Color")) mainColor = m.getColor("_Color");
}

// Writes the recorded colours and textures to a material or a property block; both offer the same
// setters, hence the template. Without shownBy every name is written. With it, names that the
// renderer has already set are left out, either in its block for all slots or in the block of this
// slot.
template <class To>
static void writeValues(const RendererMaterialInfo& info, To& to, const Renderer* shownBy = nullptr) {
    // The renderer's own values take precedence over the material's.
    auto isUnset = [&](const char* name) {
        return !shownBy || !(shownBy->block().has(name) || shownBy->block(info.materialIndex).has(name));
    };
    auto color = [&](const Color& value, std::initializer_list<const char*> names, const char* what) {
        // A colour with zero in all four channels counts as not set. Opaque black (0, 0, 0, 1) has
        // the sum 1 and is written.
        if (value.r * value.r + value.g * value.g + value.b * value.b + value.a * value.a < 1e-10f) return;
        for (const char* name : names)
            if (isUnset(name)) to.setColor(name, value);
        logInfo("Applying {0}: {1}", what, value);
    };
    auto texture = [&](const Keep<Texture>& value, std::initializer_list<const char*> names, const char* what) {
        if (!value) return;
        for (const char* name : names)
            if (isUnset(name)) to.setTexture(name, value);
        logInfo("Applying {0}: {1}", what, value->name);
    };
    // The value goes out under both names, because the target may use a shader that knows just one
    // of them.
    color(info.baseColor, {"_BaseColor", "_Color"}, "BaseColor");
    texture(info.baseMap, {"_BaseMap", "_MainTex"}, "BaseMap");
    color(info.emissionColor, {"_EmissionColor"}, "EmissionColor");
    texture(info.emissionMap, {"_EmissionMap"}, "EmissionMap");
    color(info.mainColor, {"_MainColor"}, "MainColor");
    texture(info.mainTexture, {"_MainTexture"}, "MainTexture");
}

// Passes no renderer, so values already in the block are overwritten; ApplyToRenderers instead
// passes the renderer to protect its own values.
void RendererMaterialInfo::ApplyPropertiesToBlock() { writeValues(*this, propertyBlock); }
void RendererMaterialInfo::ApplyProperttiesToMaterial(Material& material) const { writeValues(*this, material); }

// --- group

UniqueMaterialGroup::UniqueMaterialGroup(MaterialSignature signature, const Material* reference)
    : signature(std::move(signature)) {
    // A null reference leaves uniqueMaterial empty. Loading uses this, since it knows the
    // signature before it has found a material.
    if (reference) createUniqueMaterial(*reference);
}

void UniqueMaterialGroup::createUniqueMaterial(const Material& reference) {
    // Shared by all groups and not reset when groups are cleared, so that names do not repeat
    // within a run. Shader A/B with the number 26 gives Unique_A_B_0000001A.
    static int last = 0;
    uniqueMaterial = reference.copy();
    std::string shader = reference.shader() ? reference.shader()->name : "";
    std::replace(shader.begin(), shader.end(), '/', '_');
    uniqueMaterial->name = format("Unique_{0}_{1:X8}", shader, ++last);
    // Colours and textures go back to neutral values because writeValues skips what a slot does
    // not have. A slot without a texture would otherwise show the texture of the reference
    // material.
    for (const char* name : {"_BaseColor", "_Color", "_MainColor"})
        if (uniqueMaterial->has(name)) uniqueMaterial->setColor(name, {1, 1, 1, 1});
    if (uniqueMaterial->has("_EmissionColor")) uniqueMaterial->setColor("_EmissionColor", {0, 0, 0, 1});
    for (const char* name : {"_MainTexture", "_BaseMap", "_EmissionMap", "_MainTex"})
        if (uniqueMaterial->has(name)) uniqueMaterial->setTexture(name, nullptr);
}

// Records every slot but counts each material once: two slots with one material and a third slot
// with another give three records and a count of 2. A null material is recorded without being
// counted.
void UniqueMaterialGroup::AddRenderer(Renderer* renderer, int materialIndex, Material* material) {
    rendererInfos.emplace_back(renderer, materialIndex, material);
    if (!material || std::find(originalMaterials.begin(), originalMaterials.end(), material) != originalMaterials.end())
        return;
    originalMaterials.push_back(material);
    ++originalMaterialCount;
}

void UniqueMaterialGroup::ApplyToRenderers() {
    for (RendererMaterialInfo& info : rendererInfos) {
        if (!info.renderer) continue;
        // The renderer may have fewer slots now than at the time of the analysis.
        if (info.materialIndex < int(info.renderer->sharedMaterials().size()))
            info.renderer->setSharedMaterial(uniqueMaterial, info.materialIndex);
        // The block must be saved before values are added, as RestoreOriginalMaterials puts this
        // copy back. The second copy starts from the same content, so settings made by others
        // survive the merge.
        info.originalBlock = info.propertyBlock = info.renderer->block(info.materialIndex);
        writeValues(info, info.propertyBlock, info.renderer.get());
        // The block set here is also kept in the record; its version later shows whether somebody
        // has replaced it.
        info.renderer->setBlock(info.propertyBlock, info.materialIndex);
    }
}

// Slots and property blocks that others have changed since the merge stay as they are.
void UniqueMaterialGroup::RestoreOriginalMaterials() {
    for (RendererMaterialInfo& info : rendererInfos) {
        // A slot that no longer holds the unique material was changed after the merge, and its
        // block is then left alone as well.
        if (!info.renderer || info.renderer->sharedMaterial(info.materialIndex) != uniqueMaterial) continue;
        info.renderer->setSharedMaterial(info.originalMaterial, info.materialIndex);
        // Equal versions mean that the block is still the one from ApplyToRenderers.
        if (info.renderer->block(info.materialIndex).version == info.propertyBlock.version)
            info.renderer->setBlock(info.originalBlock, info.materialIndex);
    }
}

std::string UniqueMaterialGroup::GetRendererStatistics() const {
    // Counts slots, not renderers: a renderer with two slots in this group adds 2 here, but its
    // object is counted once. With five records and one lost renderer slot the result is 4 and 1.
    auto alive =
        std::count_if(rendererInfos.begin(), rendererInfos.end(), [](auto& info) { return bool(info.renderer); });
    return format("Active Renderers: {0}\nNull Renderers: {1}\nUnique Objects: {2}\nOriginal Materials: {3}", alive,
                  int64_t(rendererInfos.size()) - alive, GetUsingObjects().size(), originalMaterialCount);
}

// An object is listed once, however many of its slots belong to the group; lost renderers are left
// out.
std::vector<Ref<SceneObject>> UniqueMaterialGroup::GetUsingObjects() const {
    std::vector<Ref<SceneObject>> objects;
    for (const RendererMaterialInfo& info : rendererInfos)
        if (info.renderer) addOnce(objects, &info.renderer->object());
    return objects;
}

std::map<std::string, int> UniqueMaterialGroup::GetPropertyVariations() const {
    std::map<std::string, int> variations;
    // Collects the distinct values of one member over all slots. Red, red and blue give 2; a
    // property with a single value gets no entry, so a missing label means that the slots agree. A
    // null texture counts as a value.
    auto count = [&](const char* label, auto member) {
        std::vector<std::remove_cvref_t<decltype(rendererInfos[0].*member)>> seen;
        for (const RendererMaterialInfo& info : rendererInfos) addOnce(seen, info.*member);
        if (seen.size() > 1) variations[label] = int(seen.size());
    };
    count("BaseColor", &RendererMaterialInfo::baseColor);
    count("EmissionColor", &RendererMaterialInfo::emissionColor);
    count("MainColor", &RendererMaterialInfo::mainColor);
    count("BaseMap", &RendererMaterialInfo::baseMap);
    count("EmissionMap", &RendererMaterialInfo::emissionMap);
    count("MainTexture", &RendererMaterialInfo::mainTexture);
    return variations;
}

// --- reports

void UniqueMaterialOptimizationReport::count(const MaterialGroups& groups, int renderers) {
    // Groups with 5 and 3 original materials give 8 originals, 2 unique and 6 saved, a ratio of
    // 0.75. A group with a single material saves nothing.
    totalRenderers = renderers, originalMaterialCount = 0;
    for (auto& group : groups) originalMaterialCount += group->originalMaterialCount;
    uniqueMaterialCount = int(groups.size());
    optimizationGroups = groups;
    savedMaterialCount = originalMaterialCount - uniqueMaterialCount;
    // Without materials the ratio is 0, which avoids a division by zero.
    optimizationRatio = originalMaterialCount > 0 ? float(savedMaterialCount) / float(originalMaterialCount) : 0;
}

std::string UniqueMaterialOptimizationReport::GetSummary() const {
    return format(
        "Scene: {0}\nRenderers: {1}\nOriginal Materials: {2}\nUnique Materials: {3}\nSaved Materials: {4}\nOptimization: {5:P1}",
        sceneName, totalRenderers, originalMaterialCount, uniqueMaterialCount, savedMaterialCount, optimizationRatio);
}

// --- manager; it may have no scene object, therefore it uses the current world

UniqueMaterialManager* UniqueMaterialManager::GetOrCreateInstance() {
    // An existing manager is analysed again, unless its optimization is applied; then
    // RefreshAnalysis just warns and the old groups stay. A newly made manager has no groups until
    // an analysis is run.
    if (auto* found = World::current().first<UniqueMaterialManager>()) {
        logInfo("[UniqueMaterialManager] Found existing instance, refreshing...");
        found->RefreshAnalysis();
        return found;
    }
    auto& made = World::current().create("UniqueMaterialManager").add<UniqueMaterialManager>();
    logInfo("[UniqueMaterialManager] Created new instance in scene");
    return &made;
}

// Either branch just fills the groups and the report. The renderers stay unchanged until
// ApplyOptimization is called.
void UniqueMaterialManager::onStart() {
    if (autoOptimizeOnStart) AnalyzeCurrentScene();
    else if (enablePersistence) LoadPersistedData();
}

UniqueMaterialManager::Report UniqueMaterialManager::AnalyzeCurrentScene() {
    return AnalyzeScene(World::current().activeScene);
}

UniqueMaterialManager::Report UniqueMaterialManager::AnalyzeScene(const std::string& scene) {
    // Clear also restores the original materials if they are replaced at the moment. Otherwise the
    // unique materials would be analysed as if they were originals.
    Clear();
    auto report = make<UniqueMaterialOptimizationReport>(scene);
    for (Renderer* renderer : renderersOfScene(scene)) {
        if (isCompanion(*renderer)) continue; // outlines share their materials anyway
        // Slots of one renderer are grouped separately and may end up in different groups; empty
        // slots are skipped.
        for (int i = 0; i < int(renderer->sharedMaterials().size()); ++i)
            if (Material* material = renderer->sharedMaterial(i))
                groupFor(*material).AddRenderer(renderer, i, material);
        // Renderers without a material are listed too and count in the report.
        processedRenderers.push_back(renderer);
    }
    report->count(uniqueGroups, int(processedRenderers.size()));
    lastReport = report;
    totalGroups = int(uniqueGroups.size()), savedMaterials = report->savedMaterialCount;
    // Must follow the grouping: Clear has emptied the stored records, and this fills them from the
    // new groups.
    if (enablePersistence) SaveData();
    debug(
        "[UniqueMaterialManager] Analysis completed: {0} materials reduced to {1} unique materials. Saved: {2} ({3:P1})",
        report->originalMaterialCount, report->uniqueMaterialCount, report->savedMaterialCount,
        report->optimizationRatio);
    return report;
}

// Takes the first group with an equal signature or appends one with this material as its
// reference. The result refers to the group itself, not to the list element, so it stays valid
// when the list grows.
UniqueMaterialGroup& UniqueMaterialManager::groupFor(const Material& material) {
    MaterialSignature signature(material);
    for (auto& group : uniqueGroups)
        if (group->signature == signature) return *group;
    return *uniqueGroups.emplace_back(make<UniqueMaterialGroup>(signature, &material));
}

void UniqueMaterialManager::RefreshAnalysis() {
    // Refuses instead of restoring by itself, unlike AnalyzeScene, whose call of Clear puts the
    // originals back.
    if (isOptimized)
        return logWarning(
            "[UniqueMaterialManager] Materials are currently optimized. Please restore first before refreshing.");
    Clear();
    AnalyzeCurrentScene();
}

void UniqueMaterialManager::ApplyOptimization() {
    // A second pass would save the blocks written by the first one as the originals, and the real
    // ones could not be restored.
    if (isOptimized) return logWarning("[UniqueMaterialManager] Optimization already applied.");
    for (auto& group : uniqueGroups) group->ApplyToRenderers();
    isOptimized = true;
    totalGroups = int(uniqueGroups.size()), savedMaterials = lastReport ? lastReport->savedMaterialCount : 0;
    debug("[UniqueMaterialManager] Applied optimization to {0} unique material groups.", totalGroups);
    debug("[UniqueMaterialManager] Saved {0} materials.", savedMaterials);
    // Raised last, so that listeners see the new state and totals. The report is null if no
    // analysis was made or loaded.
    OnOptimizationCompleted.raise(lastReport);
}

// The groups and the last report are kept, so ApplyOptimization can follow again without a new
// analysis; it sets the totals anew from them.
void UniqueMaterialManager::RestoreOriginalMaterials() {
    if (!isOptimized) return logWarning("[UniqueMaterialManager] No optimization to restore.");
    for (auto& group : uniqueGroups) group->RestoreOriginalMaterials();
    isOptimized = false;
    totalGroups = savedMaterials = 0;
    debug("[UniqueMaterialManager] Restored original materials.");
}

void UniqueMaterialManager::Clear() {
    // Must come before the groups are cleared, because their records hold what is needed to
    // restore the renderers.
    if (isOptimized) RestoreOriginalMaterials();
    uniqueGroups.clear(), processedRenderers.clear();
    totalGroups = savedMaterials = 0;
    lastReport = nullptr;
    // The stored records describe the groups just dropped; with persistence switched off they are
    // left as they are.
    if (enablePersistence) CleanPersistedData();
}

std::string UniqueMaterialManager::GetStatusSummary() const {
    // Clear drops the report, so this answer also appears after a cleared analysis.
    if (!lastReport) return "No analysis available";
    return format("Groups: {0}, Saved: {1} materials, Status: {2}", totalGroups, savedMaterials,
                  isOptimized ? "Optimized" : "Not Optimized");
}

}

using namespace MaterialMonitor;
DESCRIBE(MaterialMonitor::MaterialSignature, Record) {
    FIELDS(shaderName, renderQueue, surface, cull, zWrite, hasEmission);
    METHODS(ToString, GetHashCode);
}

// The slot records are not listed here; their content is available through the three methods.
DESCRIBE(MaterialMonitor::UniqueMaterialGroup, Asset) {
    FIELDS(signature);
    readOnly<&Self::uniqueMaterial>("uniqueMaterial");
    readOnly<&Self::originalMaterials>("originalMaterials");
    readOnly<&Self::originalMaterialCount>("originalMaterialCount");
    METHODS(GetRendererStatistics, GetUsingObjects, GetPropertyVariations);
}

// The list of groups is exposed with the totals, so a reader can go from the sums to the single
// groups.
DESCRIBE(MaterialMonitor::UniqueMaterialOptimizationReport, Asset) {
    FIELDS(sceneName, analysisTime, totalRenderers, originalMaterialCount, uniqueMaterialCount, savedMaterialCount,
           optimizationRatio, optimizationGroups);
    METHODS(GetSummary);
}

DESCRIBE(MaterialMonitor::SerializableRendererMaterialInfo, Record) {
    FIELDS(rendererPath, materialIndex, originalMaterialGUID, baseColor, baseMapGUID, emissionColor, emissionMapGUID,
           mainColor, mainTextureGUID);
}

DESCRIBE(MaterialMonitor::SerializableUniqueMaterialGroup, Record) {
    FIELDS(signature, uniqueMaterialGUID, rendererInfos, originalMaterialGUIDs, originalMaterialCount);
}

DESCRIBE(MaterialMonitor::UniqueMaterialManager, Component) {
    FIELDS(autoOptimizeOnStart, debugMode, enablePersistence);
    property<&Self::IsOptimized, &Self::ignoreFlag>("isOptimized");
    property<&Self::TotalGroups, &Self::ignoreCount>("totalGroups");
    property<&Self::SavedMaterials, &Self::ignoreCount>("savedMaterials");
    // These three belong together: LoadPersistedData uses the groups just when lastSceneName
    // matches the active scene, and GetPersistenceInfo derives their age from the time.
    FIELDS(serializedGroups, lastSceneName, lastAnalysisTime);
    EVENTS(OnOptimizationCompleted);
    PROPERTIES(IsOptimized, TotalGroups, SavedMaterials, LastReport);
    METHODS(GetOrCreateInstance, AnalyzeCurrentScene, AnalyzeScene, RefreshAnalysis, ApplyOptimization,
            RestoreOriginalMaterials, Clear, GetOptimizationGroups, GetStatusSummary, GetPersistenceInfo,
            CleanPersistedData, ForceSaveData);
    method<&Self::AnalyzeCurrentScene>("AnalyzeFromContextMenu"); // aliases for the editor
    method<&Self::ApplyOptimization>("ApplyOptimizationFromContextMenu");
    method<&Self::RestoreOriginalMaterials>("RestoreFromContextMenu");
    // Runs the same code as Clear, so it also restores replaced materials and empties the stored
    // records.
    method<&Self::Clear>("ClearFromContextMenu");
}
