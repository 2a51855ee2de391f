#pragma once

#include "engine/platform/platform.h"
#include "engine/scene/world.h"

// Opens the game's store page, so that the player can rate the game. Callers decide when and how often.
class AppStoreReviewManager : public engine::Component {
public:
    std::string iOSAppID, androidPackageName;
    std::string googlePlayPackageName; // package of the store's app, which shows the page if it is installed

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
    void OpenWebStoreFallback(); // used on devices without Android

    void onCreate() override;

private:
    engine::Routine openAfter(float delay);
    void open(const char* what, const std::string& link);
    std::shared_ptr<engine::AndroidBridge> android() { return world().part<engine::Platform>().android; }
};
