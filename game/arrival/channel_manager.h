#pragma once

#include "game/base/mono_singleton.h"
#include "game/base/singleton.h"

// The shop or site through which this build reached the player, and what it does for the game: start its own code,
// fetch and install a whole new version.
namespace GameChannel {

enum class ChannelType { Test };

// Those that ask the device for something answer whether it could be asked.
class BaseChannel : public engine::Counted {
public:
    virtual bool Init() = 0;
    virtual void DataTrackInit() {}
    virtual std::string GetCompanyName();
    virtual std::string GetBundleID() = 0;
    virtual std::string GetProductName() = 0;
    virtual bool IsInternalChannel() { return false; }
    virtual bool IsGooglePlay() { return false; }
    virtual bool DownloadGame(const std::vector<engine::Value>& arguments) = 0;
    virtual bool InstallApk() = 0;
    virtual void Login() = 0;
    virtual void Logout() = 0;
};

class TestChannel : public BaseChannel {
public:
    bool Init() override;
    std::string GetBundleID() override;
    std::string GetProductName() override;
    bool IsInternalChannel() override { return true; }
    bool DownloadGame(const std::vector<engine::Value>& arguments) override; // address, file name
    bool InstallApk() override;
    void Login() override {}
    void Logout() override {}
};

// One operation at a time: a new one takes the place of that under way, whose end then reaches the new callbacks.
class ChannelManager : public Singleton<ChannelManager> {
public:
    using Done = engine::Callback<void()>;
    using Progress = engine::Callback<void(int)>;

    engine::Keep<BaseChannel> channel;
    Done onInitCompleted, onActionSucceed, onActionFailed;
    Progress onActionProgressValueChange;
    std::string channelName, noticeVersion, resVersion, appVersion, svnVersion;

    using Singleton::Init;
    void Init(const std::string& channelName);
    engine::Keep<BaseChannel> CreateChannel(const std::string& channelName);
    bool IsInternalVersion();
    bool IsGooglePlay();
    std::string GetProductName();

    // Each ends with one callback, also where the device can't be asked.
    void InitSDK(Done callback);
    void StartDownloadGame(const std::string& url, Done succeed, Done fail, Progress progress,
                           const std::string& saveName);
    void InstallGame(Done succeed, Done fail);

    // --- the device's answers
    void OnInitSDKCompleted(const std::string& msg);
    void OnDownloadGameFinished(bool succeed);
    void OnDownloadGameProgressValueChange(int progress);
    void OnInstallGameFinished(bool succeed);
    void OnActionProgressValueChange(int progress);
    void OnActionFinshed(bool succeed);
    // For scripts to fill:
    void OnLogin(const std::string& msg);
    void OnLoginOut(const std::string& msg);
    void Dispose();
};

struct AndroidSDKHelper {
    // An operation of the Android activity; false, and a line in the log, when it could not be called.
    static bool FuncCall(const std::string& methodName, const std::vector<std::string>& arguments = {});
};

// The Android side sends its answers to the object of this name.
class AndroidSDKListener : public Varnholt::Framework::MonoSingleton<AndroidSDKListener>,
                           public Varnholt::Framework::IInitializable {
public:
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override { initState = Varnholt::Framework::InitState::Inited; }

    void InitCallback(const std::string& msg);
    void DownloadGameCallback(const std::string& msg);
    void DownloadGameProgressValueChangeCallback(const std::string& msg);
    void InstallApkCallback(const std::string& msg);
    void LoginCallback(const std::string& msg);
    void LogoutCallback(const std::string& msg);
};

}
