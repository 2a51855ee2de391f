/*
 * Fills a map from names to animation configs, first from a resource folder and then from a list
 * of defaults, and answers lookups by name from it. Access by index goes to the list of defaults
 * instead. One component per world does this: the first one created stays and survives scene
 * changes. Configs can be added, replaced or removed while the game runs, until the next
 * initialization rebuilds the map.
 */
#include "game/gestica/config_manager.h"

#include "engine/content/content.h"

using namespace engine;

namespace Gestica {

void FirstPersonAnimationConfigManager::onCreate() {
    // A second component destroys itself before it loads anything, so the first one and its map
    // stay in use.
    if (Instance.get()) return object().destroy();
    Instance = this;
    object().root().survivesScenes = true;
    InitializeConfigs();
}

void FirstPersonAnimationConfigManager::InitializeConfigs() {
    // Drops configs added at run time too, such as those from CreateConfigVariant.
    configDict.clear();
    if (autoLoadConfigs) LoadConfigsFromResources();
    // `emplace` leaves an existing entry alone, so the first of two defaults with the same name
    // wins.
    for (auto& config : defaultConfigs)
        if (config) configDict.emplace(config->name, config);
    if (!defaultConfigs.empty()) logInfo("已加载 {0} 个默认配置。", defaultConfigs.size());
}

void FirstPersonAnimationConfigManager::LoadConfigsFromResources() {
    for (auto& address : content().list("resources/" + configPath))
        guarded("loading an animation config", [&] {
            auto config = content().load<FirstPersonAnimationConfig>(address);
            configDict[config->name] = config;
        });
}

FirstPersonAnimationConfig* FirstPersonAnimationConfigManager::GetConfigByName(const std::string& name) const {
    auto found = configDict.find(name);
    if (found != configDict.end()) return found->second;
    logWarning("No config found with name: {0}.", name);
    return nullptr;
}

// Null if out of range. The sign is tested before the cast, which would turn -1 into a huge index.
FirstPersonAnimationConfig* FirstPersonAnimationConfigManager::GetAnimationConfig(int index) const {
    return index >= 0 && size_t(index) < defaultConfigs.size() ? defaultConfigs[size_t(index)].get() : nullptr;
}

// Renames the config itself, not just its key. A null config is stored too, and ValidateConfigs
// reports it.
void FirstPersonAnimationConfigManager::SetConfigByName(const std::string& name, Config config) {
    if (config) config->name = name;
    configDict[name] = config;
}

std::vector<std::string> FirstPersonAnimationConfigManager::GetAllConfigNames() const {
    std::vector<std::string> names;
    for (auto& [name, config] : configDict) names.push_back(name);
    return names;
}

std::string FirstPersonAnimationConfigManager::GetConfigStats() const {
    std::string names;
    for (auto& name : GetAllConfigNames()) names += (names.empty() ? "" : ", ") + name;
    return format("已加载配置数量: {0}\n可用配置名称: {1}", configDict.size(), names);
}

// Only a null entry makes the result false; a bad duration or priority just logs a warning.
bool FirstPersonAnimationConfigManager::ValidateConfigs() const {
    for (auto& [name, config] : configDict) {
        if (!config) {
            logError("Config for {0} is null!", name);
            return false;
        }
        if (config->DefaultDuration <= 0)
            logWarning("Config for {0} has invalid duration: {1}", name, config->DefaultDuration);
        if (config->Priority < 0) logWarning("Config for {0} has invalid priority: {1}", name, config->Priority);
    }
    return true;
}

// "Punch_Default" with the suffix "Fast" becomes "Punch_Default_Fast" and replaces an entry of
// that name. Null if the base is unknown.
FirstPersonAnimationConfigManager::Config
FirstPersonAnimationConfigManager::CreateConfigVariant(const std::string& baseName, const std::string& suffix) {
    FirstPersonAnimationConfig* base = GetConfigByName(baseName);
    if (!base) return nullptr;
    Config variant = base->DuplicateConfig();
    SetConfigByName(baseName + "_" + suffix, variant);
    return variant;
}

}

DESCRIBE(Gestica::FirstPersonAnimationConfigManager, Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(autoLoadConfigs, configPath, defaultConfigs);
    METHODS(InitializeConfigs);
    method<&Self::InitializeConfigs>("ReloadConfigs");
    METHODS(GetConfigByName);
    method<&Self::GetConfigByName>("GetConfig");
    METHODS(GetAnimationConfig, SetConfigByName, HasConfigByName, RemoveConfigByName);
    method<&Self::RemoveConfigByName>("RemoveConfig");
    METHODS(ClearAllConfigs, GetAllConfigs, GetAllConfigNames, GetConfigStats, ValidateConfigs, CreateConfigVariant);
}
