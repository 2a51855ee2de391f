#include "game/app/boot_loader.h"

#include "engine/content/content.h"
#include "engine/scene/template.h"
#include "game/app/game_launch.h"
#include "game/app/start_message.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/arrival/content_location_ext.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/base/version_extends.h"

using namespace engine;
using namespace Varnholt;

void BootLoader::onCreate() {
    if (remoteurl.empty()) remoteurl = URLSetting::address("contentHost", "https://{0}/harrowvinely/pc");
}

Routine BootLoader::Boot() {
    std::string failure;
    try {
        co_await InitAddressable();
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (!failure.empty()) {
        giveUp(failure);
        co_return;
    }
    object().survivesScenes = true;
    if (SceneObject* former = world().find("Boot")) former->destroyNow();
    Keep<Loading> handle = content().begin<Template>(bootPrefabAddress);
    co_await handle->task();
    OnBootPrefabLoaded(*handle);
}

Routine BootLoader::InitAddressable() {
    guarded("the end of an update", AssetBundleCacheManager::finishSaving);
    std::string resversion = VersionExtends::member(VersionExtends::GetVersionInfo(), "resversion");
    if (!remoteurl.empty()) {
        while (remoteurl.ends_with('/')) remoteurl.pop_back();
        remoteurl += "/" + resversion + "/";
    }
    ContentLocationExt::SetCustomAddress(remoteurl, resversion);
    content().catalogFolder = world().dataFolder / "catalogs";
    try {
        co_await content().start(VersionExtends::isUpdated());
        VersionExtends::noteApplication();
        auto cache = AssetBundleCacheManager::Instance();
        cache->takeNewer();
        cache->takeNewFiles();
    } catch (const std::exception&) {
        logException("the content service's start"); // what is here already may do
    }
    if (!remoteurl.empty() && deployment().text("versionUrl").empty()) start(BringNewer()); // else the updater does it
}

// What changed on the server, and what this device lacks, arrives beside the game, and counts once it is whole.
Routine BootLoader::BringNewer() {
    try {
        Task<std::vector<std::string>> looking = content().findUpdates();
        std::vector<std::string> changed = co_await looking, keys;
        Task<void> updating = content().update(changed);
        co_await updating;
        for (auto& catalog : content().newest()) keys.insert(keys.end(), catalog->keys.begin(), catalog->keys.end());
        Keep<Loading> download = content().download(keys);
        co_await download->task();
        if (download->status != LoadStatus::Succeeded) throw Error("{0}", download->failure);
        AssetBundleCacheManager::Instance()->takeNewer();
    } catch (const std::exception& error) {
        logWarning("newer content has not arrived: {0}", error.what());
    }
}

void BootLoader::OnBootPrefabLoaded(Loading& handle) {
    if (handle.status != LoadStatus::Succeeded) return giveUp(handle.failure);
    SceneObject& boot = static_cast<Template&>(*handle.result()).instantiate(world());
    boot.setName("Boot");
    boot.survivesScenes = true;
    if (GameLaunch* launcher = boot.inChildren<GameLaunch>()) {
        launcher->InitGameLauncher();
        launcher->StartGame();
    }
}

void BootLoader::giveUp(const std::string& why) {
    Logger::LogError("the boot object {0} could not be loaded: {1}", bootPrefabAddress, why);
    StartMessage::show(world(), "The game's content could not be loaded.\n游戏内容加载失败。", "Quit 退出",
                       [] { World::current().quit(); });
}

DESCRIBE(BootLoader, Component) {
    field<&Self::bootPrefabAddress>("bootPrefabAddress");
    field<&Self::remoteurl>("remoteurl");
}
