#include "game/scripts/hot_update_lua.h"

#include "engine/scene/lists.h"
#include "game/base/logger.h"

using namespace engine;

namespace Varnholt {

std::shared_ptr<LuaManager::Texts>& HotUpdateLua::frameTextContents() {
    static PerWorld<std::shared_ptr<LuaManager::Texts>> texts;
    if (!*texts) texts = std::make_shared<LuaManager::Texts>();
    return *texts;
}

Routine HotUpdateLua::preload() {
    try {
        co_await UpdateLua("luascripts");
        initState = Framework::InitState::Inited;
    } catch (const std::exception& failure) {
        logException("preloading the scripts");
        startupFailure = failure.what();
    }
}

Routine HotUpdateLua::UpdateLua(std::string label) {
    auto locations = content().locations({label});
    std::vector<std::string> names;
    for (auto& location : locations) addOnce(names, location->key);
    if (names.empty()) co_return;
    Keep<Loading> loading = content().beginAll(names, classOf<TextAsset>());
    co_await loading->task();
    // If one text is missing, all fail, because the results would no longer match the names.
    if (loading->status != LoadStatus::Succeeded) throw Error("{0}", loading->failure);
    if (locations.size() != loading->results.size()) Logger::LogError("检查是否有重复key值的lua资源");
    for (size_t i = 0; i < std::min(names.size(), loading->results.size()); ++i)
        GetKeyValuePairs().emplace(names[i], Keep<TextAsset>(static_cast<TextAsset*>(loading->results[i].get())));
}

}

using namespace Varnholt;
DESCRIBE(Varnholt::HotUpdateLua, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    FIELDS(_updateKeys, DownloadComplete);
    METHODS(Startup);
}
