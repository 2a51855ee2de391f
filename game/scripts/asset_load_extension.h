#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"
#include "game/render/screen_fader.h"

// What compiled code and scripts load content with, by address. Whoever asks owns the handle, reads in it how the load
// went, and releases it.
class AssetLoadExtension {
public:
    using Handle = engine::Keep<engine::Loading>;
    using Load = Handle(const std::string& address);
    using Loaded = engine::Callback<void(engine::Object*)>; // with none when it failed
    using Action = engine::Callback<void()>;

    static Load LoadAOCAssetAsync, LoadAssetAsync, LoadAnimationClipAsync, LoadSpriteAsync, LoadTexture2DAsync,
        LoadGameObjectAsync, LoadMaterialAsync, LoadDressSlotDataAssetAsync, LoadHandPoseDataAssetAsync,
        LoadOverlayDataAssetAsync, LoadBakeVerticesAsync, LoadPlastrelTextureDataAsync, LoadBehaviourTreeAsync,
        LoadBlackboardAsync, LoadAnimatorControllerAsync, LoadRichFontAssetAsync;
    static Load LoadSpriteAtlasAsync; // the result lists its sprites
    static Handle LoadAsset(const std::string& address, Loaded callback);
    static engine::Keep<engine::Asset>
    LoadByResource(const std::string& path);                  // a font that came with the program, or none
    static void Release(engine::Ref<engine::Loading> handle); // nothing when that was done before

    // Scenes; mode 0 takes the place of those that are loaded, 1 comes beside them.
    static bool LoadSceneSync(const std::string& address, int mode);
    static void LoadSceneAsync(const std::string& address, int mode, Action action, bool throughAB);
    // Covers the view first. Not through bundles: the scene of that name among those of the build, always in place of
    // others.
    static engine::Routine FadeThenLoadScene(std::string address, int mode, Action action, bool throughAB);

    static inline engine::PerWorld<bool> UseSceenFader;                  // the cover fades in; else it is there at once
    static inline engine::PerWorld<engine::Ref<Hestan::ScreenFader>> sf; // the first one found
    static inline engine::PerWorld<float> ScreenFadeTime{0.5f}; // seconds between the fade's start and the load's

    // Whoever covers the view before a scene is loaded has its content read meanwhile.
    static void prepare(const std::string& address);
    // Puts a loaded scene into the world; answers what went wrong.
    static std::string enter(engine::Loading& scene, const std::string& name, int mode);
};

// Puts an object from content into the scene, at its own creation.
class AssetObjectLoader : public engine::Component {
public:
    std::string addressableObjectName, instantiateName;
    void onCreate() override;
};

// Its object survives changes of scene, unless one of its parents has the same task.
class DontDestroyObject : public engine::Component {
public:
    void onCreate() override;
};

// Loads the scenes of the build, by name.
class SceneLoader : public engine::Component {
public:
    using Action = engine::Callback<void()>;
    static inline engine::PerWorld<engine::Ref<SceneLoader>> Instance; // the youngest one

    void onCreate() override { Instance = engine::Ref<SceneLoader>(this); }
    void LoadScene(const std::string& sceneName, int loadSceneMode, Action onLoaded);
    engine::Routine LoadSceneAsync(const std::string& sceneName, int loadSceneMode, Action onLoaded);

private:
    engine::Routine load(std::string sceneName, int loadSceneMode, Action onLoaded);
};
