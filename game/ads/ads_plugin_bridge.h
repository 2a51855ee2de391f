#pragma once

#include "game/ads/ads_manager.h"

#include <deque>
#include <mutex>

namespace AdsPlugin {

// For callers that hold no manager: they leave their callbacks here once, and are told as soon as there is one.
class AdsPluginBridge : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AdsPluginBridge>> Instance;

    void Initialize() { start(InitializeAdsManager()); }
    void SetInitializedCallback(BoolCallback callback);
    void SetBannerCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void SetInterstitialCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void SetRewardedVideoCallbacks(VoidCallback onLoaded, StringCallback onFailed);
    void ShowInterstitial(VoidCallback onShown, VoidCallback onClosed, StringCallback onFailed);
    void ShowRewardedVideo(BoolCallback onCompleted, VoidCallback onShown, VoidCallback onClosed,
                           StringCallback onFailed);
    bool IsInterstitialReady() const;
    bool IsRewardedVideoReady() const;
    void SetUserConsent(bool hasConsent);
    void SetAgeRestrictedUser(bool isAgeRestricted);
    void ClearAllCallbacks();
    void ShowBanner() {}
    void HideBanner() {}

    void onCreate() override;

private:
    engine::Routine RegisterEventsEx();
    engine::Routine InitializeAdsManager();
    void RegisterEvents();

    struct Callbacks {
        BoolCallback _onInitialized;
        VoidCallback _onBannerLoaded, _onInterstitialLoaded, _onRewardedLoaded;
        StringCallback _onBannerFailed, _onInterstitialFailed, _onRewardedFailed;
        VoidCallback _onInterstitialShown, _onInterstitialClosed;
        StringCallback _onInterstitialShowFailed;
        BoolCallback _onRewardedCompleted;
        VoidCallback _onRewardedShown, _onRewardedClosed;
        StringCallback _onRewardedShowFailed;
    } callbacks;
    std::optional<bool> _bInitialized; // what the manager reported; none: nothing so far
};

// Runs what other threads hand over, once a frame on the main thread.
class AdsMainThreadDispatcher : public engine::Component {
public:
    static AdsMainThreadDispatcher& Instance();
    static bool Exists() { return bool(*_instance); }
    static void CheckDispatcher() { Instance(); }
    static void Enqueue(std::function<void()> action); // any thread

    void onEnable() override;
    void onFrame() override;

private:
    static inline engine::PerWorld<engine::Ref<AdsMainThreadDispatcher>> _instance;
    static inline std::mutex lock;
    static inline std::deque<std::function<void()>> _executionQueue;
};

}
