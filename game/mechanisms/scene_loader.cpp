#include "game/mechanisms/scene_loader.h"

#include "engine/scene/ahead.h"
#include "game/scripts/asset_load_extension.h"

using namespace engine;

namespace Hestan {

void SceneLoader::LoadScene(std::string SceneName) {
    if (!content().has("scenes/" + SceneName))
        return logError("There is no scene \"{0}\" to load.", SceneName); // before it gets dark
    _loadSceneName = std::move(SceneName);
    if (UseSceenFader) start(FadeThenLoadScene());
    else load();
}
void SceneLoader::load() {
    std::string scene = std::exchange(_loadSceneName, {});
    if (scene.empty()) return; // the player chose twice while it got dark, and is there
    Ref<ScreenFader> cover = UseSceenFader ? sf : nullptr;
    bool isThere = AssetLoadExtension::LoadSceneSync("scenes/" + scene, int(loadSceneMode)); // may end this object
    if (cover && (!isThere || !cover->FadeOnSceneLoaded)) cover->DoFadeOut();                // else it clears by itself
}

// Who is switched off or destroyed while it gets dark takes nobody anywhere: then the view comes back.
struct SceneLoader::Leaving {
    explicit Leaving(SceneLoader& loader) : loader(loader) {}
    Leaving(const Leaving&) = delete;
    ~Leaving() {
        if (loader && !std::exchange(loader->_loadSceneName, {}).empty() && loader->sf) loader->sf->DoFadeOut();
    }
    Ref<SceneLoader> loader;
};

Routine SceneLoader::FadeThenLoadScene() {
    if (!sf) sf = world().first<ScreenFader>();
    Leaving leaving(*this);
    if (sf) sf->DoFadeIn();
    AssetLoadExtension::prepare("scenes/" + _loadSceneName);
    if (ScreenFadeTime > 0) {
        co_await seconds(ScreenFadeTime);
        co_await until([this] { return isReadyToEnter(world()); });
    }
    leaving.loader = nullptr; // he is on his way, and the next room may send him on
    load();
}

}

using namespace Hestan;
DESCRIBE_ENUM(Hestan::SceneLoader::LoadSceneMode, Single, Additive);
DESCRIBE(Hestan::SceneLoader, Component) {
    field<&Self::loadSceneMode>("loadSceneMode");
    field<&Self::UseSceenFader>("UseSceenFader");
    field<&Self::ScreenFadeTime>("ScreenFadeTime");
    method<&Self::LoadScene>("LoadScene");
}
