#pragma once

#include "game/base/mono_singleton.h"
#include "game/base/singleton.h"

namespace GameChannel {

enum class ChannelType { Test };

// The distribution channel of this build, such as an app store. `Init`, `DownloadGame` and `InstallApk` return false if
// the device can't be called.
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
    bool DownloadGame(const std::vector<engine::Value>& arguments) override; // arguments: address and file name
    bool InstallApk() override;
    void Login() override {}
    void Logout() override {}
};

// Starts the channel's SDK, and downloads and installs new versions of the application. Supports one operation at a
// time: a new one replaces the callbacks, which are then called when either operation ends.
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

    void InitSDK(Done callback); // always calls back, even if the device can't be called
    // Always ends with `succeed` or `fail`, even if the device can't be called.
    void StartDownloadGame(const std::string& url, Done succeed, Done fail, Progress progress,
                           const std::string& saveName);
    void InstallGame(Done succeed, Done fail); // always ends with `succeed` or `fail`

    // --- callbacks of the device
    void OnInitSDKCompleted(const std::string& msg);
    void OnDownloadGameFinished(bool succeed);
    void OnDownloadGameProgressValueChange(int progress);
    void OnInstallGameFinished(bool succeed);
    void OnActionProgressValueChange(int progress);
    void OnActionFinshed(bool succeed);
    void OnLogin(const std::string& msg);    // does nothing unless a script's hot fix replaces it
    void OnLoginOut(const std::string& msg); // does nothing unless a script's hot fix replaces it
    void Dispose();                          // does nothing unless a script's hot fix replaces it
};

struct AndroidSDKHelper {
    // Calls a method of the Android activity. Returns false if that fails, or if this isn't an Android device.
    static bool FuncCall(const std::string& methodName, const std::vector<std::string>& arguments = {});
};

// Receives the answers of the Android activity, which sends them to the object with this class's name.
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
