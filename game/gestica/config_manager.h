#pragma once

#include "engine/scene/world.h"
#include "game/gestica/config.h"

namespace Gestica {

// Finds animation configs by the names of their assets. Contains those in the folder `configPath`, and defaultConfigs.
class FirstPersonAnimationConfigManager : public engine::Component {
public:
    using Config = engine::Keep<FirstPersonAnimationConfig>;
    static inline engine::PerWorld<engine::Ref<FirstPersonAnimationConfigManager>> Instance;

    bool autoLoadConfigs = true;
    std::string configPath = "Gestica/Configs";
    std::vector<Config> defaultConfigs; // a config in the folder takes precedence over one with the same name here

    void InitializeConfigs();
    void LoadConfigsFromResources();
    FirstPersonAnimationConfig* GetConfigByName(const std::string& configName) const;
    FirstPersonAnimationConfig* GetAnimationConfig(int index) const;
    void SetConfigByName(const std::string& configName, Config config);
    bool HasConfigByName(const std::string& configName) const { return configDict.contains(configName); }
    void RemoveConfigByName(const std::string& configName) { configDict.erase(configName); }
    void ClearAllConfigs() { configDict.clear(); }
    std::map<std::string, Config> GetAllConfigs() const { return configDict; }
    std::vector<std::string> GetAllConfigNames() const;
    std::string GetConfigStats() const;
    bool ValidateConfigs() const;
    Config CreateConfigVariant(const std::string& baseName, const std::string& variantSuffix);

    void onCreate() override;

private:
    std::map<std::string, Config> configDict;
};

}
