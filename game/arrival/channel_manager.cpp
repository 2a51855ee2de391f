#include "game/arrival/channel_manager.h"

#include "engine/platform/platform.h"
#include "game/base/logger.h"

using namespace engine;
using Varnholt::Logger;

namespace GameChannel {

static std::string productName() { return deployment().text("productName", "Varnholt"); }

std::string BaseChannel::GetCompanyName() { return deployment().text("companyName", "Varnholt"); }
bool TestChannel::Init() { return AndroidSDKHelper::FuncCall("TestChannelInit"); }
std::string TestChannel::GetBundleID() { return deployment().text("bundleId", "com.varnholt.test"); }
std::string TestChannel::GetProductName() { return productName(); }

bool TestChannel::DownloadGame(const std::vector<Value>& arguments) {
    auto text = [&](size_t i) { return i < arguments.size() ? arguments[i].text() : std::string(); };
    return AndroidSDKHelper::FuncCall("DownloadGame", {text(0), text(1)});
}

bool TestChannel::InstallApk() { return AndroidSDKHelper::FuncCall("InstallApk"); }

// --- the manager

void ChannelManager::Init(const std::string& channelName) {
    HOTFIX(void, Init, channelName);
    this->channelName = channelName;
    channel = CreateChannel(channelName);
    AndroidSDKListener::Instance().Startup();
}

Keep<BaseChannel> ChannelManager::CreateChannel(const std::string& channelName) {
    HOTFIX(Keep<BaseChannel>, CreateChannel, channelName);
    double number = 0;
    bool isNumber = parseNumber(channelName, number);
    TypeOf<ChannelType>::from(isNumber ? Value(number) : Value(channelName)); // throws for an unknown channel
    return make<TestChannel>();
}

bool ChannelManager::IsInternalVersion() {
    HOTFIX(bool, IsInternalVersion);
    return !channel || channel->IsInternalChannel();
}

bool ChannelManager::IsGooglePlay() {
    HOTFIX(bool, IsGooglePlay);
    return channel && channel->IsGooglePlay();
}

std::string ChannelManager::GetProductName() {
    HOTFIX(std::string, GetProductName);
    return channel ? channel->GetProductName() : productName();
}

void ChannelManager::InitSDK(Done callback) {
    HOTFIX(void, InitSDK, callback);
    onInitCompleted = std::move(callback);
    bool isAsked = channel && channel->Init();
    if (channel) channel->DataTrackInit();
    if (!isAsked) OnInitSDKCompleted("");
}

void ChannelManager::StartDownloadGame(const std::string& url, Done succeed, Done fail, Progress progress,
                                       const std::string& saveName) {
    HOTFIX(void, StartDownloadGame, url, succeed, fail, progress, saveName);
    onActionSucceed = std::move(succeed);
    onActionFailed = std::move(fail);
    onActionProgressValueChange = std::move(progress);
    if (!channel || !channel->DownloadGame({url, saveName})) OnDownloadGameFinished(false);
}

void ChannelManager::InstallGame(Done succeed, Done fail) {
    HOTFIX(void, InstallGame, succeed, fail);
    onActionSucceed = std::move(succeed);
    onActionFailed = std::move(fail);
    if (!channel || !channel->InstallApk()) OnInstallGameFinished(false);
}

void ChannelManager::OnInitSDKCompleted(const std::string& msg) {
    HOTFIX(void, OnInitSDKCompleted, msg);
    Logger::Log("OnInitSDKCompleted : " + msg);
    Logger::platChannel = channelName;
    std::exchange(onInitCompleted, nullptr)();
}

void ChannelManager::OnDownloadGameFinished(bool succeed) {
    HOTFIX(void, OnDownloadGameFinished, succeed);
    OnActionFinshed(succeed);
}

void ChannelManager::OnInstallGameFinished(bool succeed) {
    HOTFIX(void, OnInstallGameFinished, succeed);
    OnActionFinshed(succeed);
}

void ChannelManager::OnDownloadGameProgressValueChange(int progress) {
    HOTFIX(void, OnDownloadGameProgressValueChange, progress);
    OnActionProgressValueChange(progress);
}

void ChannelManager::OnActionProgressValueChange(int progress) {
    HOTFIX(void, OnActionProgressValueChange, progress);
    onActionProgressValueChange(progress);
}

void ChannelManager::OnActionFinshed(bool succeed) {
    HOTFIX(void, OnActionFinshed, succeed);
    Done done = succeed ? onActionSucceed : onActionFailed;
    onActionSucceed = onActionFailed = nullptr;
    onActionProgressValueChange = nullptr;
    done(); // may begin the next operation, such as the installation after a download
}

void ChannelManager::OnLogin(const std::string& msg) { HOTFIX(void, OnLogin, msg); }
void ChannelManager::OnLoginOut(const std::string& msg) { HOTFIX(void, OnLoginOut, msg); }
void ChannelManager::Dispose() { HOTFIX(void, Dispose); }

// --- the Android side

bool AndroidSDKHelper::FuncCall(const std::string& methodName, const std::vector<std::string>& arguments) {
    try {
        auto android = World::current().part<Platform>().android;
        if (android) android->call(methodName, arguments);
        return bool(android);
    } catch (const std::exception& failure) {
        Logger::Log("call sdk get exception methodName:" + methodName + " message: " + failure.what());
        return false;
    }
}

static int numberIn(const std::string& msg, int otherwise) {
    double number = 0;
    return parseNumber(msg, number) && std::abs(number) < 1e9 && number == int(number) ? int(number) : otherwise;
}

void AndroidSDKListener::InitCallback(const std::string& msg) {
    Logger::Log("InitSDKComplete with msg : " + msg);
    ChannelManager::instance().OnInitSDKCompleted(msg);
}

void AndroidSDKListener::DownloadGameCallback(const std::string& msg) {
    Logger::Log("Download game with msg: " + msg);
    ChannelManager::instance().OnDownloadGameFinished(numberIn(msg, -1) == 0);
}

void AndroidSDKListener::DownloadGameProgressValueChangeCallback(const std::string& msg) {
    Logger::Log("Download game progress : " + msg);
    ChannelManager::instance().OnDownloadGameProgressValueChange(numberIn(msg, 0));
}

void AndroidSDKListener::InstallApkCallback(const std::string& msg) {
    Logger::Log("Install apk with msg: " + msg);
    ChannelManager::instance().OnInstallGameFinished(numberIn(msg, -1) == 0);
}

void AndroidSDKListener::LoginCallback(const std::string& msg) {
    Logger::Log(std::string("Login with msg")); // without the message, which may contain the account's token
    ChannelManager::instance().OnLogin(msg);
}

void AndroidSDKListener::LogoutCallback(const std::string& msg) {
    Logger::Log("Logout with msg : " + msg);
    ChannelManager::instance().OnLoginOut(msg);
}

}

using namespace GameChannel;
DESCRIBE_ENUM(GameChannel::ChannelType, Test);
DESCRIBE(GameChannel::BaseChannel, Object) {
    METHODS(GetCompanyName, GetBundleID, GetProductName, IsInternalChannel, IsGooglePlay);
}

DESCRIBE(GameChannel::TestChannel, BaseChannel) {}

DESCRIBE(GameChannel::ChannelManager, Object) {
    constructor<>();
    PROPERTIES(instance);
    METHODS(Release);
    FIELDS(noticeVersion, resVersion, appVersion, svnVersion);
    readOnly<&Self::channelName>("channelName");
    method<Args<const std::string&>::of(&Self::Init)>("Init");
    METHODS(CreateChannel, IsInternalVersion, GetProductName, IsGooglePlay, InitSDK, OnInitSDKCompleted,
            StartDownloadGame, OnDownloadGameProgressValueChange, OnDownloadGameFinished, InstallGame,
            OnInstallGameFinished, OnLogin, OnLoginOut, Dispose);
}

DESCRIBE(GameChannel::AndroidSDKListener, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    METHODS(Startup, InitCallback, DownloadGameCallback, DownloadGameProgressValueChangeCallback, InstallApkCallback,
            LoginCallback, LogoutCallback);
}
