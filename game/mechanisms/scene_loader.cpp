#include "game/mechanisms/scene_loader.h"

#include "engine/scene/prebuild.h"
#include "game/scripts/asset_load_extension.h"

using namespace engine;

namespace Hestan {

void SceneLoader::LoadScene(std::string SceneName) {
    if (!content().has("scenes/" + SceneName))
        return logError("There is no scene \"{0}\" to load.", SceneName); // before the screen fades
    sceneToLoad = std::move(SceneName);
    if (UseSceenFader) start(FadeThenLoadScene());
    else load();
}

void SceneLoader::load() {
    std::string scene = std::exchange(sceneToLoad, {});
    if (scene.empty()) return; // already loaded, because the player chose twice during the fade
    Ref<ScreenFader> cover = UseSceenFader ? sf : nullptr;
    bool isLoaded = AssetLoadExtension::LoadSceneSync("scenes/" + scene, int(loadSceneMode)); // may destroy this object
    if (cover && (!isLoaded || !cover->FadeOnSceneLoaded)) cover->DoFadeOut(); // otherwise the screen clears by itself
}

// Restores the view if the loader is deactivated or destroyed during the fade, because it then loads no scene.
struct SceneLoader::FadeGuard {
    explicit FadeGuard(SceneLoader& loader) : loader(loader) {}
    FadeGuard(const FadeGuard&) = delete;
    ~FadeGuard() {
        if (loader && !std::exchange(loader->sceneToLoad, {}).empty() && loader->sf) loader->sf->DoFadeOut();
    }
    Ref<SceneLoader> loader;
};

Routine SceneLoader::FadeThenLoadScene() {
    if (!sf) sf = world().first<ScreenFader>();
    FadeGuard guard(*this);
    if (sf) sf->DoFadeIn();
    AssetLoadExtension::prepare("scenes/" + sceneToLoad);
    if (ScreenFadeTime > 0) {
        co_await seconds(ScreenFadeTime);
        co_await until([this] { return isReadyToEnter(world()); });
    }
    // The guard must not clear the name any more, because the new scene may already request another one.
    guard.loader = nullptr;
    load();
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::SceneLoader::LoadSceneMode, Single, Additive);
DESCRIBE(Hestan::SceneLoader, Component) {
    FIELDS(loadSceneMode, UseSceenFader, ScreenFadeTime);
    METHODS(LoadScene);
}
