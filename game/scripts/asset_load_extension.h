#pragma once

#include "engine/content/content.h"
#include "engine/scene/world.h"
#include "game/render/screen_fader.h"

// Loads content by address, for the game and its scripts. The caller owns the returned handle, which has the load's
// status and result, and releases it.
class AssetLoadExtension {
public:
    using Handle = engine::Keep<engine::Loading>;
    using Load = Handle(const std::string& address);
    using Loaded = engine::Callback<void(engine::Object*)>; // called with null if the load failed
    using Action = engine::Callback<void()>;

    static Load LoadAOCAssetAsync, LoadAssetAsync, LoadAnimationClipAsync, LoadSpriteAsync, LoadTexture2DAsync,
        LoadGameObjectAsync, LoadMaterialAsync, LoadDressSlotDataAssetAsync, LoadHandPoseDataAssetAsync,
        LoadOverlayDataAssetAsync, LoadBakeVerticesAsync, LoadPlastrelTextureDataAsync, LoadBehaviourTreeAsync,
        LoadBlackboardAsync, LoadAnimatorControllerAsync, LoadRichFontAssetAsync;
    static Load LoadSpriteAtlasAsync; // the result contains the sprites
    static Handle LoadAsset(const std::string& address, Loaded callback);
    // Loads only fonts, from the program's own resources. Returns null if there is no such font.
    static engine::Keep<engine::Asset> LoadByResource(const std::string& path);
    static void Release(engine::Ref<engine::Loading> handle); // has no effect on a released handle

    // Loads a scene. Mode 0 replaces the loaded scenes, mode 1 adds to them.
    static bool LoadSceneSync(const std::string& address, int mode);
    // The next two functions cover the view before they load the scene. If `throughAB` is false, they use only the file
    // name in the address: they load "scenes/NAME", and always replace the loaded scenes. If another scene is chosen
    // while the view fades out, for example by a second press of a button, only that one is loaded.
    static void LoadSceneAsync(const std::string& address, int mode, Action action, bool throughAB);
    static engine::Routine FadeThenLoadScene(std::string address, int mode, Action action, bool throughAB);

    static inline engine::PerWorld<bool> UseSceenFader; // true: the view fades out; false: it is covered at once
    static inline engine::PerWorld<engine::Ref<Hestan::ScreenFader>> sf; // the fader in use
    static inline engine::PerWorld<float> ScreenFadeTime{0.5f};          // seconds of fading before the scene is loaded

    // Preloads the scene's content. Call it while the view is being covered, before the scene is loaded.
    static void prepare(const std::string& address);
    // Adds a loaded scene to the world. Returns the reason if that fails, otherwise an empty text.
    static std::string enter(engine::Loading& scene, const std::string& name, int mode);
};

// At its creation, instantiates an object from content.
class AssetObjectLoader : public engine::Component {
public:
    std::string addressableObjectName, instantiateName;
    void onCreate() override;
};

// Keeps its object when the scene changes. Has no effect on an object with a parent.
class DontDestroyObject : public engine::Component {
public:
    void onCreate() override { object().survivesScenes = true; }
};

// Loads scenes by name, from the content folder "scenes".
class SceneLoader : public engine::Component {
public:
    using Action = engine::Callback<void()>;
    static inline engine::PerWorld<engine::Ref<SceneLoader>> Instance; // the most recently created instance

    void onCreate() override { Instance = engine::Ref<SceneLoader>(this); }
    void LoadScene(const std::string& sceneName, int loadSceneMode, Action onLoaded);
    engine::Routine LoadSceneAsync(const std::string& sceneName, int loadSceneMode, Action onLoaded);

private:
    engine::Routine load(std::string sceneName, int loadSceneMode, Action onLoaded);
};
