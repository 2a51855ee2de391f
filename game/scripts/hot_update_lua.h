#pragma once

#include "game/scripts/lua_manager.h"

namespace Varnholt {

// Loads every script text of a label before the Lua host starts; they stay enciphered until a module is required.
class HotUpdateLua : public Framework::MonoSingleton<HotUpdateLua>, public Framework::IInitializable {
public:
    static std::shared_ptr<LuaManager::Texts>& frameTextContents(); // shared with the host
    std::vector<std::string> _updateKeys;                           // for the scripts' hot-fix layer, like the next
    engine::Callback<void()> DownloadComplete;

    HotUpdateLua() { isRequired = true; }
    void Startup() override { start(preload()); }
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
    engine::Routine UpdateLua(std::string label);
    static LuaManager::Texts& GetKeyValuePairs() { return *frameTextContents(); }

private:
    engine::Routine preload();
};

}
