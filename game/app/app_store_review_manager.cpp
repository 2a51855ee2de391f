/*
 * Opens the game's store page, at once or after a delay, through the single instance that is
 * created on first use. On Android it prefers one particular store app and falls back to a general
 * market link; elsewhere it opens the web store.
 */
#include "game/app/app_store_review_manager.h"

using namespace engine;

AppStoreReviewManager& AppStoreReviewManager::Instance() {
    // Adding the component runs `onCreate`, which sets `*_instance`, so the line below can rely on
    // it.
    if (!*_instance) World::current().create("AppStoreReviewManager").add<AppStoreReviewManager>();
    return **_instance;
}

void AppStoreReviewManager::onCreate() {
    // A second component removes its own object and leaves the first as the instance.
    if (*_instance && *_instance != this) return object().destroy();
    *_instance = this;
    object().survivesScenes = true;
}

void AppStoreReviewManager::RequestDelayedStoreReview(float delaySeconds) { start(openAfter(delaySeconds)); }

Routine AppStoreReviewManager::openAfter(float delay) {
    // `delay` is a parameter by value, so the coroutine has its own copy while it waits.
    co_await seconds(delay);
    OpenAndroidAppStoreSmart();
}

void AppStoreReviewManager::OpenAndroidAppStoreSmart() {
    // `android()` is null on other platforms, so this test must come before the Android calls.
    if (!android()) OpenWebStoreFallback();
    else if (IsAppInstalled(googlePlayPackageName))
        OpenSpecificAndroidMarket(androidPackageName, googlePlayPackageName);
    else OpenGenericAndroidMarket(androidPackageName);
}

bool AppStoreReviewManager::IsAppInstalled(const std::string& packageName) {
    try {
        return android() && android()->isInstalled(packageName);
    } catch (const std::exception& failure) {
        logWarning("检查应用安装状态时出错: {0}", failure.what());
        // A failed query counts as not installed, which leads the caller to the general link.
        return false;
    }
}

void AppStoreReviewManager::OpenSpecificAndroidMarket(const std::string& appPackageName,
                                                      const std::string& marketPackageName) {
    try {
        // Thrown inside the `try`, so a missing Android takes the same way to the general link as
        // a store app that can't be opened.
        if (!android()) throw Error("this device has no Android");
        android()->view("market://details?id=" + appPackageName, marketPackageName);
        logInfo("正在跳转到指定市场: {0}", marketPackageName);
    } catch (const std::exception& failure) {
        logWarning("跳转到指定市场失败: {0}", failure.what());
        OpenGenericAndroidMarket(appPackageName);
    }
}

void AppStoreReviewManager::open(const char* what, const std::string& link) {
    guarded("opening a store page", [&] { world().part<Platform>().openLink(link); });
    logInfo("{0}: {1}", what, link);
}

void AppStoreReviewManager::OpenGenericAndroidMarket(const std::string& packageName) {
    open("正在跳转到通用应用市场", "market://details?id=" + packageName);
}
void AppStoreReviewManager::OpeniOSAppStore() {
    // The id is appended directly, so the configured text has to end just where the id belongs.
    open("正在跳转到iOS AppStore", deployment().text("iosStoreLink") + iOSAppID);
}
void AppStoreReviewManager::OpenWebStoreFallback() {
    open("正在打开网页版应用商店", deployment().text("webStoreLink") + androidPackageName);
}

DESCRIBE(AppStoreReviewManager, Component) {
    PROPERTIES(Instance);
    FIELDS(iOSAppID, androidPackageName, googlePlayPackageName);
    METHODS(RequestStoreReview, OnReviewButtonClicked, RequestDelayedStoreReview, OpeniOSAppStore,
            OpenWebStoreFallback);
}
