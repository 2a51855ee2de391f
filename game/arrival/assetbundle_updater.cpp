#include "game/arrival/assetbundle_updater.h"

#include "engine/platform/platform.h"
#include "engine/reflect/json.h"
#include "engine/scene/scripted_routine.h"
#include "game/arrival/channel_manager.h"
#include "game/arrival/simple_http.h"
#include "game/base/build_utils.h"
#include "game/base/data_utils.h"
#include "game/base/logger.h"
#include "game/base/url_setting.h"
#include "game/scripts/game_utility.h"

using namespace engine;
using GameChannel::ChannelManager;
using Varnholt::Logger;
using Varnholt::URLSetting;

// --- the panel

void AssetbundleUpdater::onCreate() {
    if (SceneObject* text = object().child("ContentRoot/LoadingDesc")) statusText = Ref<Label>(text->get<Label>());
    if (SceneObject* bar = object().child("ContentRoot/SliderBar")) slider = Ref<Slider>(bar->get<Slider>());
    if (slider) slider->object().setActive(false);
}

void AssetbundleUpdater::onStart() { showStatus("正在检测资源更新..."); }
void AssetbundleUpdater::showStatus(const std::string& status) {
    if (statusText) statusText->setText(status);
}

void AssetbundleUpdater::showProgress(float progress) {
    if (!slider) return;
    slider->setNormalizedValue(progress);
    slider->object().setActive(true);
}

// --- the check

void AssetbundleUpdater::StartCheckUpdate() {
    HOTFIX(void, StartCheckUpdate);
    start(CheckUpdateOrDownloadGame());
}

void AssetbundleUpdater::TestHotfix() {
    HOTFIX(void, TestHotfix);
    Logger::Log("AssetbundleUpdater.TestHotfix: the compiled one");
}

Routine AssetbundleUpdater::timed(const char* step, Routine routine) {
    double begun = world().realTime();
    co_await std::move(routine);
    Logger::Log("{0} use {1}ms", step, int64_t((world().realTime() - begun) * 1000));
}

Routine AssetbundleUpdater::CheckUpdateOrDownloadGame() {
    HOTFIX(ScriptedRoutine, CheckUpdateOrDownloadGame);
    return checkAll();
}

Routine AssetbundleUpdater::checkAll() {
    co_await timed("InitLocalVersion", InitLocalVersion());
    co_await timed("InitSDK", InitSDK());
    bool isInternalVersion = ChannelManager::instance().IsInternalVersion();
    serverAppVersion = clientAppVersion;
    serverResVersion = clientResVersion;
    co_await GetUrlListAndCheckUpdate(isInternalVersion);
}

Routine AssetbundleUpdater::InitLocalVersion() {
    HOTFIX(ScriptedRoutine, InitLocalVersion);
    clientAppVersion = ChannelManager::instance().appVersion;
    return nothing();
}

Routine AssetbundleUpdater::InitSDK() {
    HOTFIX(ScriptedRoutine, InitSDK);
    return askChannel();
}

Routine AssetbundleUpdater::askChannel() {
    auto isDone = std::make_shared<bool>(false);
    ChannelManager::instance().InitSDK([isDone] { *isDone = true; });
    std::function<bool()> hasAnswered = [isDone] { return *isDone; };
    co_await until(hasAnswered);
}

Routine AssetbundleUpdater::GetUrlListAndCheckUpdate(bool isInternalVersion) {
    HOTFIX(ScriptedRoutine, GetUrlListAndCheckUpdate, isInternalVersion);
    return compareVersions(isInternalVersion);
}

Routine AssetbundleUpdater::compareVersions(bool isInternalVersion) {
    if (isInternalVersion) co_await InternalGetUrlList();
    else co_await OutnetGetUrlList();
    if (isInternalVersion && ChannelManager::instance().IsGooglePlay()) {
        needDownloadGame = false;
        Logger::LogError("No support for local server download game for GooglePlay now !!!");
    } else {
        needDownloadGame = BuildUtils::CheckIsNewVersion(clientAppVersion, serverAppVersion);
    }
    needUpdateGame = isInternalVersion || BuildUtils::CheckIsNewVersion(clientResVersion, serverResVersion);
}

// --- the list of servers

Routine AssetbundleUpdater::OutnetGetUrlList() {
    HOTFIX(ScriptedRoutine, OutnetGetUrlList);
    return askForServers();
}

Routine AssetbundleUpdater::askForServers() {
    for (double pause = 1;; pause = std::min(pause * 2, 30.0)) {
        auto& channel = ChannelManager::instance();
        std::string args = format("package={0}&app_version={1}&res_version={2}&notice_version={3}", channel.channelName,
                                  channel.appVersion, clientResVersion, channel.noticeVersion);
        struct Answer {
            bool isHere = false;
            std::string text, failure = "www null";
        };
        auto answer = std::make_shared<Answer>();
        SimpleHttp::HttpPost(
            URLSetting::START_UP_URL(), {}, DataUtils::StringToBytes(args),
            [answer](const HttpResponse* www) {
                answer->isHere = true;
                if (!www) return;
                answer->failure = !www->error.empty() ? www->error : www->body.empty() ? "bytes length 0" : "";
                answer->text = DataUtils::BytesToString(www->body);
            },
            10);
        std::function<bool()> isHere = [answer] { return answer->isHere; };
        co_await until(isHere);
        try {
            if (answer->failure.empty()) takeServers(answer->text);
        } catch (const std::exception&) {
            answer->failure = "Deserialize url list null!";
        }
        if (answer->failure.empty()) co_return;
        Logger::LogError("Get url list for args {0} with err : {1}", args, answer->failure);
        co_await realSeconds(pause);
    }
}

// Accepts only letters, digits, dots and hyphens, because the version becomes part of a file's name.
static bool isVersion(const std::string& text) {
    return std::all_of(text.begin(), text.end(),
                       [](char c) { return std::isalnum(uint8_t(c)) || c == '.' || c == '-'; });
}

void AssetbundleUpdater::takeServers(const std::string& answer) {
    Json list = parseJson(answer, "the list of servers");
    if (!list.is_object()) throw Error("the answer is not a list of servers");
    auto text = [&](const char* name) -> std::optional<std::string> {
        auto found = list.find(name);
        if (found == list.end() || found->is_null()) return {};
        return found->is_string() ? found->get<std::string>() : found->dump();
    };
    auto assign = [&](const char* name, std::string& into, bool allowEmpty = false) {
        auto found = text(name);
        bool isValid = found && (allowEmpty || !found->empty());
        if (isValid) into = *found;
        return isValid;
    };
    assign("serverlist", *URLSetting::SERVER_LIST_URL, true);
    assign("verifying", *URLSetting::LOGIN_URL, true);
    assign("logserver", *URLSetting::REPORT_ERROR_URL, true);
    std::string version;
    if (assign("app_version", version)) {
        if (isVersion(version)) serverAppVersion = version;
        else Logger::LogError("The server's \"app_version\" is invalid: {0}", version);
    }
    assign("res_version", serverResVersion);
    auto& channel = ChannelManager::instance();
    if (assign("notice_version", channel.noticeVersion))
        GameUtility::SafeWriteAllText(noticeVersionPath, channel.noticeVersion);
    assign("notice_url", *URLSetting::NOTICE_URL);
    if (!assign("app", *URLSetting::APP_DOWNLOAD_URL)) assign("res", *URLSetting::SERVER_RESOURCE_URL);
}

// --- the update

Routine AssetbundleUpdater::CheckGameUpdate(bool isInternal) {
    HOTFIX(ScriptedRoutine, CheckGameUpdate, isInternal);
    return update(isInternal);
}

Routine AssetbundleUpdater::update(bool isInternal) {
    Logger::Log("Resource download url : " + *URLSetting::SERVER_RESOURCE_URL);
    co_await timed("CheckIfNeededUpdate", CheckIfNeededUpdate(isInternal));
    showStatus("正在更新资源...");
    showProgress(0);
    co_await timed("Update", StartUpdate());
    showProgress(1);
    co_await timed("UpdateFinish", UpdateFinish());
}

Routine AssetbundleUpdater::UpdateFinish() {
    HOTFIX(ScriptedRoutine, UpdateFinish);
    showStatus("正在准备资源...");
    return nothing();
}

Routine AssetbundleUpdater::StartGame() {
    HOTFIX(ScriptedRoutine, StartGame);
    showStatus("正在准备资源...");
    return nothing();
}

Routine AssetbundleUpdater::DownloadGame() {
    HOTFIX(ScriptedRoutine, DownloadGame);
    DownloadGameForAndroid();
    return nothing();
}

void AssetbundleUpdater::DownloadGameForAndroid() {
    HOTFIX(void, DownloadGameForAndroid);
    showProgress(0);
    showStatus("正在下载游戏...");
    auto& channel = ChannelManager::instance();
    std::string fileName = format(APK_FILE_PATH, channel.channelName, serverAppVersion);
    Logger::Log("Download game : {0}", fileName);
    Ref<AssetbundleUpdater> self(this);
    auto tell = [self](void (AssetbundleUpdater::*operation)()) {
        return [self, operation] {
            if (self) (self.get()->*operation)();
        };
    };
    channel.StartDownloadGame(
        *URLSetting::APP_DOWNLOAD_URL, tell(&AssetbundleUpdater::DownloadGameSuccess),
        tell(&AssetbundleUpdater::DownloadGameFail),
        [self](int percent) {
            if (self) self->showProgress(float(percent) / 100);
        },
        fileName);
}

bool AssetbundleUpdater::ShowUpdatePrompt(int downloadSize) {
    HOTFIX(bool, ShowUpdatePrompt, downloadSize);
    if (UPDATE_SIZE_LIMIT <= 0 && world().part<Platform>().reachability() == Reachability::Local) return false;
    return downloadSize >= UPDATE_SIZE_LIMIT;
}

std::string AssetbundleUpdater::KBSizeToString(int kbSize) {
    HOTFIX(std::string, KBSizeToString, kbSize);
    return kbSize < 1024 ? std::to_string(kbSize) + "K" : format("{0:0.0}M", float(kbSize) / 1024);
}

// --- steps that only hot fixes implement

Routine AssetbundleUpdater::InternalGetUrlList() {
    HOTFIX(ScriptedRoutine, InternalGetUrlList);
    return nothing();
}

Routine AssetbundleUpdater::CheckIfNeededUpdate(bool isInternal) {
    HOTFIX(ScriptedRoutine, CheckIfNeededUpdate, isInternal);
    return nothing();
}

Routine AssetbundleUpdater::StartUpdate() {
    HOTFIX(ScriptedRoutine, StartUpdate);
    return nothing();
}

Routine AssetbundleUpdater::DownloadLocalServerAppVersion() {
    HOTFIX(ScriptedRoutine, DownloadLocalServerAppVersion);
    return nothing();
}

Routine AssetbundleUpdater::DownloadLocalServerResVersion() {
    HOTFIX(ScriptedRoutine, DownloadLocalServerResVersion);
    return nothing();
}

Routine AssetbundleUpdater::DownloadHostManifest(const std::string& downloadManifestUrl, bool isInternal) {
    HOTFIX(ScriptedRoutine, DownloadHostManifest, downloadManifestUrl, isInternal);
    return nothing();
}

Routine AssetbundleUpdater::GetDownloadAssetBundlesSize() {
    HOTFIX(ScriptedRoutine, GetDownloadAssetBundlesSize);
    return nothing();
}

void AssetbundleUpdater::Update() { HOTFIX(void, Update); }
void AssetbundleUpdater::DownloadGameSuccess() { HOTFIX(void, DownloadGameSuccess); }
void AssetbundleUpdater::DownloadGameFail() { HOTFIX(void, DownloadGameFail); }

DESCRIBE(AssetbundleUpdater, Component) {
    FIELDS(resVersionPath, noticeVersionPath, clientAppVersion, serverAppVersion, clientResVersion, serverResVersion,
           needDownloadGame, needUpdateGame, statusText, slider);
    METHODS(StartCheckUpdate, TestHotfix);
}
