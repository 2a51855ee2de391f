#include "game/app/boot_loader.h"

#include "engine/content/content.h"
#include "engine/core/files.h"
#include "engine/scene/template.h"
#include "engine/ui/panels.h"
#include "game/app/game_launch.h"
#include "game/app/start_message.h"
#include "game/app/start_progress.h"
#include "game/arrival/asset_bundle_cache_manager.h"
#include "game/arrival/content_location_ext.h"
#include "game/arrival/uncomporess_resource.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/base/version_extends.h"

using namespace engine;
using namespace Varnholt;

static std::string defaultContentRoot() {
    std::string plain = URLSetting::address("contentHost", "http://{0}/harrowvinely/pc");
    return URLSetting::isSafeForContent(plain) ? plain
                                               : URLSetting::address("contentHost", "https://{0}/harrowvinely/pc");
}

// Sets the remote content root to this version's folder below `root`, and returns it.
static std::string setContentRoot(std::string root) {
    guarded("finishing an update", AssetBundleCacheManager::finishSaving);
    std::string resversion = VersionExtends::member(VersionExtends::GetVersionInfo(), "resversion");
    if (!root.empty()) {
        while (root.ends_with('/')) root.pop_back();
        root += "/" + resversion + "/";
    }
    ContentLocationExt::SetCustomAddress(root, resversion);
    content().catalogFolder = World::current().dataFolder / "catalogs";
    return root;
}

// The start of the content service for a content root. Successive boot loaders share it.
namespace {
struct Start {
    std::string root;
    Task<void> task;
};
}
static PerWorld<Start> sharedStart;
static Task<void> startContent(const std::string& root) {
    if (!sharedStart->task || sharedStart->root != root)
        sharedStart = Start{root, content().start(VersionExtends::isUpdated())};
    return sharedStart->task;
}

// A file that exists from the start of the game until `finishStart`.
static std::filesystem::path unfinishedStartPath() { return World::current().dataFolder / "starting"; }
static PerWorld<bool> hasLastStartFailed;

// True if the scripts have begun an update, or tried to while the server was unreachable.
static bool haveScriptsLookedForUpdates() {
    if (!UncomporessResource::Exists() || !Updater::Exists()) return false;
    return UncomporessResource::Instance().isServerUnreachable || !Updater::Instance().versionInfo.resversion.empty();
}

void BootLoader::finishStart() {
    if (*StartMessage::isBlockingStart) return;
    std::error_code none;
    if (deployment().text("versionUrl").empty() || haveScriptsLookedForUpdates())
        std::filesystem::remove(unfinishedStartPath(), none);
}

bool BootLoader::hasUpdateServer() { return !defaultContentRoot().empty() || !deployment().text("versionUrl").empty(); }

void BootLoader::chooseContent() {
    std::error_code none;
    if (hasUpdateServer()) {
        *hasLastStartFailed = std::filesystem::exists(unfinishedStartPath(), none);
        guarded("noting the start", [] { files::write(unfinishedStartPath(), std::string_view()); });
    }
    guarded("looking for content", [] { startContent(setContentRoot(defaultContentRoot())); });
}

// Returns the keys of all current catalogs that lack bundles, shaders first. Ignores updates that are still being
// downloaded.
static std::vector<std::string> missingKeys() {
    std::vector<std::string> keys;
    for (auto& catalog : content().catalogs())
        if (!content().isWhole(*catalog)) keys.insert(keys.end(), catalog->keys.begin(), catalog->keys.end());
    std::stable_partition(keys.begin(), keys.end(),
                          [](auto& key) { return key.starts_with("shaders/"); }); // nothing can be shown without them
    return keys;
}

void BootLoader::enter(const std::string& scene) {
    World& world = World::current();
    if (*hasLastStartFailed || !missingKeys().empty()) {
        world.create("BootLoader").add<BootLoader>().scene = scene;
        return;
    }
    // Throws if the panels' material is damaged, because then no panel could show an error.
    world.part<Panels>().material();
    content().load<Template>(scene)->load(world, "boot");
}

bool BootLoader::isLoadingContent(const World& world) {
    bool isLoading = false;
    world.each<BootLoader>([&](BootLoader& loader) { isLoading |= loader.isLoading; });
    return isLoading;
}

void BootLoader::onCreate() {
    if (remoteurl.empty()) remoteurl = defaultContentRoot();
}

Routine BootLoader::Boot() {
    isLoading = true;
    std::string failure;
    try {
        remoteurl = setContentRoot(remoteurl);
    } catch (const std::exception& error) {
        failure = error.what();
    }
    if (!failure.empty()) {
        giveUp(failure);
        co_return;
    }
    co_await InitAddressable();
    if (std::exchange(*hasLastStartFailed, false)) co_await InstallUpdates();
    co_await DownloadMissing();
    if (!scene.empty()) {
        try {
            enter(scene); // the scene's own boot loader continues
            object().destroy();
        } catch (const std::exception& error) {
            giveUp(error.what());
        }
        co_return;
    }
    *sharedStart = {}; // a restart of the game starts the service again
    if (!remoteurl.empty() && deployment().text("versionUrl").empty())
        start(DownloadNewer("", false)); // with a "versionUrl", `Updater` downloads newer content
    object().survivesScenes = true;
    if (SceneObject* former = world().find("Boot")) former->destroyNow();
    Keep<Loading> handle = content().begin<Template>(bootPrefabAddress);
    co_await handle->task();
    isLoading = false;
    OnBootPrefabLoaded(*handle);
}

// Corrects the version record if the game plays the installed version because the downloaded one has damaged files.
// Otherwise the record would prevent the update that repairs them.
static void correctVersionRecord() {
    const World& world = World::current();
    for (auto& catalog : content().catalogs())
        if (files::tryReadText(content().catalogFolder / (catalog->id + ".hash")) == catalog->hash) return;
    auto recorded = files::tryReadText(world.dataFolder / "version.bytes"),
         installed = files::tryReadText(world.packagedFolder / "version.bytes");
    if (!recorded || !installed) return;
    if (VersionExtends::member(*recorded, "resversion") != VersionExtends::member(*installed, "resversion"))
        files::write(world.dataFolder / "version.bytes", *installed);
}

Routine BootLoader::InitAddressable() {
    try {
        Task<void> starting = startContent(remoteurl);
        co_await starting;
        VersionExtends::noteApplication();
        auto cache = AssetBundleCacheManager::Instance();
        cache->switchToNewest();
        cache->takeNewFiles();
        correctVersionRecord();
    } catch (const std::exception&) {
        logException("the content service's start"); // not fatal, because the content on this device may suffice
    }
}

static StartProgress& shownProgress(World& world) {
    auto* shown = world.first<StartProgress>();
    return shown ? *shown : world.create("StartProgress").add<StartProgress>();
}

static void showLookingForUpdates(World& world) { shownProgress(world).text = "Looking for updates.\n正在检查更新"; }

// Downloads all missing bundles, for example after an installation without them, and shows the progress. A download
// during the game would freeze the picture.
Routine BootLoader::DownloadMissing() {
    for (auto keys = missingKeys(); !keys.empty(); keys = missingKeys()) {
        double bytes = double(content().downloadSize(keys));
        Keep<Loading> loading = content().download(keys);
        co_await ShowDownload(loading, bytes);
        if (loading->status == LoadStatus::Succeeded) co_return;
        Logger::LogError("the game's content could not be downloaded: {0}", loading->failure);
        retryRequested = isLoading = false;
        StartMessage::show(
            world(),
            "The game could not be downloaded.\nCheck the network, the free space and the date.\n游戏下载失败，请检查网络、存储空间和日期。",
            "Try again 重试", [self = Ref<BootLoader>(this)] {
                if (self) self->retryRequested = self->isLoading = true;
            });
        co_await until([this] { return retryRequested; });
        showLookingForUpdates(world()); // the server's content may have changed
        *sharedStart = {};
        co_await InitAddressable();
        shownProgress(world()).object().destroyNow();
    }
}

// Shows the download's progress until it ends.
Routine BootLoader::ShowDownload(Keep<Loading> loading, double bytes) {
    constexpr double megabyte = 1 << 20;
    double size = bytes / megabyte;
    StartProgress& shown = shownProgress(world());
    while (!loading->isDone()) {
        shown.progress = loading->progress();
        shown.text =
            format("The game is being downloaded.\n正在下载游戏内容\n{0:F1} / {1:F1} MB", size * shown.progress, size);
        co_await nextFrame();
    }
    shown.object().destroyNow();
}

// Installs updates before the game uses any content. Without any, or without the server, the game continues with its
// present content.
Routine BootLoader::InstallUpdates() {
    logWarning("the last start of the game failed, so updates are installed first");
    showLookingForUpdates(world());
    try {
        std::string version;
        if (!deployment().text("versionUrl").empty()) {
            auto& package = UncomporessResource::Instance();
            co_await package.CheckVersionInfo();
            if (package.isServerUnreachable) throw Error("the server's current version is unknown");
            package.versionInfo.useRoot();
            version = VersionExtends::text(package.versionInfo.appversion, package.versionInfo.resversion);
        }
        co_await DownloadNewer(version, true);
    } catch (const std::exception& error) {
        logWarning("no updates are installed: {0}", error.what());
    }
    shownProgress(world()).object().destroyNow();
}

// Downloads newer content. It takes effect once it is complete.
Routine BootLoader::DownloadNewer(std::string version, bool isShown) {
    try {
        Task<std::vector<std::string>> looking = content().findUpdates();
        std::vector<std::string> changed = co_await looking, keys;
        Task<void> updating = content().update(changed);
        co_await updating;
        for (auto& catalog : content().newest()) keys.insert(keys.end(), catalog->keys.begin(), catalog->keys.end());
        double bytes = double(content().downloadSize(keys));
        Keep<Loading> download = content().download(keys);
        if (isShown) co_await ShowDownload(download, bytes);
        else co_await download->task();
        if (download->status != LoadStatus::Succeeded) throw Error("{0}", download->failure);
        AssetBundleCacheManager::Instance()->switchToNewest(version);
    } catch (const std::exception& error) {
        logWarning("newer content could not be downloaded: {0}", error.what());
    }
}

void BootLoader::OnBootPrefabLoaded(Loading& handle) {
    if (handle.status != LoadStatus::Succeeded) return giveUp(handle.failure);
    SceneObject* made = nullptr;
    try {
        made = &static_cast<Template&>(*handle.result()).instantiate(world());
    } catch (const std::exception& error) { // the prefab's assets are loaded only now, and may be damaged
        return giveUp(error.what());
    }
    made->setName("Boot");
    made->survivesScenes = true;
    if (GameLaunch* launcher = made->inChildren<GameLaunch>()) {
        launcher->InitGameLauncher();
        launcher->StartGame();
    }
}

void BootLoader::giveUp(const std::string& why) {
    isLoading = false;
    Logger::LogError("the boot {0} could not be loaded: {1}",
                     scene.empty() ? "object " + bootPrefabAddress : "scene " + scene, why);
    StartMessage::giveUp(world(), "The game's content could not be loaded.\n游戏内容加载失败。");
}

DESCRIBE(BootLoader, Component) { FIELDS(bootPrefabAddress, remoteurl); }
