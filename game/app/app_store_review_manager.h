#pragma once

#include "engine/platform/platform.h"
#include "engine/scene/world.h"

// Sends the player to the game's page in a store, to rate it. Who calls it decides when, and how often.
class AppStoreReviewManager : public engine::Component {
public:
    std::string iOSAppID, androidPackageName;
    std::string googlePlayPackageName; // the store's own application, where it is installed

    static inline engine::PerWorld<engine::Ref<AppStoreReviewManager>> _instance;
    static AppStoreReviewManager& Instance();

    void RequestStoreReview() { OpenAndroidAppStoreSmart(); }
    void OnReviewButtonClicked() { OpenAndroidAppStoreSmart(); }
    void RequestDelayedStoreReview(float delaySeconds);
    void OpenAndroidAppStoreSmart();
    void OpenSpecificAndroidMarket(const std::string& appPackageName, const std::string& marketPackageName);
    void OpenGenericAndroidMarket(const std::string& packageName);
    bool IsAppInstalled(const std::string& packageName);
    void OpeniOSAppStore();
    void OpenWebStoreFallback(); // also where there is no Android

    void onCreate() override;

private:
    engine::Routine openAfter(float delay);
    void open(const char* what, const std::string& link);
    std::shared_ptr<engine::AndroidBridge> android() { return world().part<engine::Platform>().android; }
};
