#pragma once

#include "game/scripts/lua_manager.h"

namespace Varnholt {

// Preloads all script texts before `LuaManager` starts. They stay encrypted until their module is required.
class HotUpdateLua : public Framework::MonoSingleton<HotUpdateLua>, public Framework::IInitializable {
public:
    static std::shared_ptr<LuaManager::Texts>& frameTextContents(); // shared with `LuaManager`
    std::vector<std::string> _updateKeys;                           // no effect; stored for scripts
    engine::Callback<void()> DownloadComplete;                      // no effect; stored for scripts

    HotUpdateLua() { isRequired = true; }
    void Startup() override { start(preload()); }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
    engine::Routine UpdateLua(std::string label);
    static LuaManager::Texts& GetKeyValuePairs() { return *frameTextContents(); }

private:
    engine::Routine preload();
};

}
