#pragma once

#include "game/render/screen_fader.h"

namespace Hestan {

// Loads another scene by name. The doors and buttons of a scene call it.
class SceneLoader : public engine::Component {
public:
    enum class LoadSceneMode { Single, Additive };
    LoadSceneMode loadSceneMode = LoadSceneMode::Single;
    bool UseSceenFader = true;
    float ScreenFadeTime = 0.5f; // seconds between the fade's start and the load
    void LoadScene(std::string SceneName);

private:
    struct FadeGuard;
    void load();
    engine::Routine FadeThenLoadScene();
    engine::Ref<ScreenFader> sf;
    std::string sceneToLoad;
};

}
