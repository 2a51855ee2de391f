/*
 * Loads assets by address and changes scenes, for scripts and for components. The loading
 * functions differ mainly in the class they ask for, and return a handle at once. The scene
 * functions load a template first and then pass it to `enter`, which adds it to the world, leaves
 * it to the scripts' app or loads it directly. `enter` reports failure as text, and an empty text
 * means success. `LoadSceneAsync` adds a fade and lets a newer request replace an older one that
 * is still fading.
 */
#include "game/scripts/asset_load_extension.h"

#include "engine/animation/clip.h"
#include "engine/animation/controller.h"
#include "engine/content/preload.h"
#include "engine/graph/blackboard.h"
#include "engine/graph/graph.h"
#include "engine/graphics/material.h"
#include "engine/scene/prebuild.h"
#include "engine/scene/scripted_routine.h"
#include "engine/ui/font.h"
#include "engine/ui/image.h"
#include "game/base/logger.h"
#include "game/scripts/lua_manager.h"

using namespace engine;
using Varnholt::Logger;

// --- assets

using Handle = AssetLoadExtension::Handle;

// Loads an asset of a class that this code may not include, because it belongs to a higher layer.
static Handle beginNamed(const std::string& address, std::string_view name) {
    // The name must be the one the class is registered under. If it isn't found, the address is
    // loaded as a plain `Asset`, so the caller still gets a handle.
    const Class* type = Class::find(name);
    return content().begin(address, type ? *type : classOf<Asset>());
}

Handle AssetLoadExtension::LoadAOCAssetAsync(const std::string& address) {
    return content().begin<OverrideController>(address);
}
Handle AssetLoadExtension::LoadAssetAsync(const std::string& address) { return content().begin<Asset>(address); }
Handle AssetLoadExtension::LoadAnimationClipAsync(const std::string& address) { return content().begin<Clip>(address); }
Handle AssetLoadExtension::LoadSpriteAsync(const std::string& address) { return content().begin<Sprite>(address); }
Handle AssetLoadExtension::LoadSpriteAtlasAsync(const std::string& address) {
    return content().begin<SpriteAtlas>(address);
}
Handle AssetLoadExtension::LoadTexture2DAsync(const std::string& address) { return content().begin<Texture>(address); }
Handle AssetLoadExtension::LoadGameObjectAsync(const std::string& address) {
    return content().begin<Template>(address);
}
Handle AssetLoadExtension::LoadMaterialAsync(const std::string& address) { return content().begin<Material>(address); }
Handle AssetLoadExtension::LoadDressSlotDataAssetAsync(const std::string& address) {
    return beginNamed(address, "DressSlotDataAsset");
}
Handle AssetLoadExtension::LoadHandPoseDataAssetAsync(const std::string& address) {
    return beginNamed(address, "Hestan.HandPose");
}
Handle AssetLoadExtension::LoadOverlayDataAssetAsync(const std::string& address) {
    return beginNamed(address, "OverlayDataAsset");
}
Handle AssetLoadExtension::LoadBakeVerticesAsync(const std::string& address) {
    return beginNamed(address, "Plastrel_BakeVertices");
}
Handle AssetLoadExtension::LoadPlastrelTextureDataAsync(const std::string& address) {
    return beginNamed(address, "Plastrel_TextureData");
}
Handle AssetLoadExtension::LoadBehaviourTreeAsync(const std::string& address) {
    return content().begin<BehaviourGraph>(address);
}
Handle AssetLoadExtension::LoadBlackboardAsync(const std::string& address) {
    return content().begin<BlackboardAsset>(address);
}
Handle AssetLoadExtension::LoadAnimatorControllerAsync(const std::string& address) {
    return content().begin<AnimatorController>(address);
}
Handle AssetLoadExtension::LoadRichFontAssetAsync(const std::string& address) { return content().begin<Font>(address); }

Handle AssetLoadExtension::LoadAsset(const std::string& address, Loaded callback) {
    Handle handle = LoadAssetAsync(address);
    // The callback is copied, because loading may end after this method has returned. The handler
    // also runs after a failure.
    handle->onDone.add([callback](Loading* done) {
        if (callback && done->status == LoadStatus::Failed) Logger::LogError("Failed to load asset: " + done->failure);
        callback(done->result());
    });
    return handle;
}

Keep<Asset> AssetLoadExtension::LoadByResource(const std::string& path) { return content().resource<Font>(path); }
void AssetLoadExtension::Release(Ref<Loading> handle) {
    // A null handle or one that is no longer valid is ignored, so releasing twice does no harm.
    if (handle && handle->isValid()) handle->release();
}

// --- scenes

// Calls a function of the scripts' app with a scene's address. Returns false if the app has no such function.
static bool callApp(const char* what, const std::string& address) {
    // `Keep` holds the table and the function during the call, which may restart the scripts and
    // replace `App`. The app is also passed as the first argument, as for a Lua method.
    Keep<Table> app = Varnholt::LuaManager::LuaEnv() ? Varnholt::LuaManager::Instance().App : nullptr;
    Keep<Function> function = app ? app->get(what).function() : nullptr;
    if (!function) return false;
    function->call(app, address);
    return true;
}

void AssetLoadExtension::prepare(const std::string& address) {
    // Preparing only saves time later, so a failure here must not stop the change of scene.
    guarded("preparing " + address, [&] {
        if (!callApp("prepare", address)) preloadContent({address}); // the app also knows what else the scene needs
    });
}

// Most scenes are rooms: the scripts' app loads them and keeps the player's rig. Returns false if the app has no
// function for that.
static bool enterRoom(const std::string& address) {
    if (!callApp("enter", address)) return false;
    Table* app = Varnholt::LuaManager::Instance().App.get(); // another app if the call has restarted the scripts
    // The result is true even if the app has no scene object yet: the app has taken over, and
    // `enter` must not load the template as well.
    if (auto* room = app ? app->get("scene").as<SceneObject>() : nullptr) World::current().onSceneLoaded.raise(*room);
    return true;
}

// Mode 0 replaces what is loaded; other modes add to it. A room with mode 1 is instantiated beside
// the current one, a room with mode 0 goes to the app, or is loaded directly if the app has no
// `enter`, and a real scene is loaded directly in both modes. Expects a handle from
// `LoadGameObjectAsync`, since the result is cast to `Template` unchecked.
std::string AssetLoadExtension::enter(Loading& scene, const std::string& name, int mode) {
    if (scene.status != LoadStatus::Succeeded) return scene.failure;
    try {
        auto& wanted = static_cast<Template&>(*scene.result());
        World& world = World::current();
        if (!wanted.isScene() && mode != 0)
            world.onSceneLoaded.raise(wanted.instantiate(world)); // a room in addition to the current one
        else if (wanted.isScene() || !enterRoom(scene.address)) wanted.load(world, name, mode == 0);
        return {};
    } catch (const std::exception& failure) {
        return failure.what();
    }
}

// Drops the folders and the last extension: `rooms/Lobby.prefab` becomes `Lobby`.
static std::string sceneNameIn(const std::string& address) { return std::filesystem::path(address).stem().string(); }

bool AssetLoadExtension::LoadSceneSync(const std::string& address, int mode) {
    Handle handle = LoadGameObjectAsync(address);
    // Blocks the calling thread until loading has succeeded or failed, without a fade.
    handle->wait();
    std::string failure = enter(*handle, sceneNameIn(address), mode);
    Logger::Log("[AssetLoad] handle state:{0}", failure.empty() ? "Succeeded" : "Failed");
    if (failure.empty()) return true;
    Logger::LogError("Failed to load asset: " + failure);
    handle->release();
    return false;
}

void AssetLoadExtension::LoadSceneAsync(const std::string& address, int mode, Action action, bool throughAB) {
    // Runs on `LuaManager`, because that outlives the scene.
    Varnholt::LuaManager::Instance().start(FadeThenLoadScene(address, mode, std::move(action), throughAB));
}

namespace {
// Restores the view if the routine ends during the fade, because its object is destroyed.
struct FadeGuard {
    ~FadeGuard() {
        if (fader) fader->DoFadeOut();
    }
    Ref<Hestan::ScreenFader> fader;
};
}

// Takes its parameters by value, because the routine goes on after the caller's strings are gone.
Routine AssetLoadExtension::FadeThenLoadScene(std::string address, int mode, Action action, bool throughAB) {
    if (!*sf) sf = Ref<Hestan::ScreenFader>(World::current().first<Hestan::ScreenFader>());
    std::string name = sceneNameIn(address),
                prefix = throughAB ? "[AssetLoad][AB] LoadSceneAsync " : "[AssetLoad] LoadSceneAsync ";
    static PerWorld<unsigned> lastReplacement; // number of the newest request that replaces the loaded scenes
    // Without `throughAB` the mode is ignored and `enter` gets 0, so such a request always
    // replaces the scene.
    bool isReplacement = mode == 0 || !throughAB;
    // If request 2 arrives while request 1 fades, request 1 later finds 2 in `lastReplacement` and
    // ends without loading. Requests that add a scene get 0 and cancel nothing.
    unsigned request = isReplacement ? ++*lastReplacement : 0;
    if (*UseSceenFader) {
        if (auto& fader = *sf) fader->DoFadeIn();
        // Begins before the wait, so that the time of the fade is used for loading.
        prepare(throughAB ? address : "scenes/" + name);
        if (*ScreenFadeTime > 0) {
            FadeGuard guard{*sf};
            co_await seconds(*ScreenFadeTime);
            co_await until([] { return isReadyToEnter(World::current()); });
            // From here the handler below fades out, or the newer request does. It comes before
            // the check, because otherwise an outdated request would uncover the view during the
            // newer one's fade.
            guard.fader = nullptr;
            if (isReplacement && request != *lastReplacement) co_return; // the newer request loads its scene
        }
    } else if (auto& fader = *sf) {
        fader->SetSceneAlpha(1, false);
    }
    std::string shown = throughAB ? address : name;
    Handle handle = LoadGameObjectAsync(throughAB ? address : "scenes/" + name);
    Logger::Log(prefix + shown + " start， Time:" + timeText(unixTime()));
    // Captures copies, because the routine ends right after this and loading may take longer.
    handle->onDone.add([=](Loading* done) {
        std::string failure = enter(*done, name, throughAB ? mode : 0);
        // Read after `enter`, because the change of scene may have replaced the fader.
        auto& fader = *sf;
        if (failure.empty()) {
            Logger::Log(prefix + shown + " completed， Time:" + timeText(unixTime()));
            if (fader && !fader->FadeOnSceneLoaded) fader->DoFadeOut(); // otherwise the fader does so by itself
            action();
        } else {
            Logger::LogError("[AssetLoad] LoadSceneAsync " + shown + " failed");
            Logger::LogError(failure);
            if (fader) fader->DoFadeOut(); // the player stays in the current scene
        }
    });
}

void SceneLoader::LoadScene(const std::string& sceneName, int loadSceneMode, Action onLoaded) {
    HOTFIX(void, LoadScene, sceneName, loadSceneMode, onLoaded);
    start(LoadSceneAsync(sceneName, loadSceneMode, std::move(onLoaded)));
}

Routine SceneLoader::LoadSceneAsync(const std::string& sceneName, int loadSceneMode, Action onLoaded) {
    HOTFIX(ScriptedRoutine, LoadSceneAsync, sceneName, loadSceneMode, onLoaded);
    return load(sceneName, loadSceneMode, std::move(onLoaded));
}

// A coroutine with its own copies of the name and the action, while `LoadSceneAsync` only passes
// references on. It neither fades nor checks for newer requests.
Routine SceneLoader::load(std::string sceneName, int loadSceneMode, Action onLoaded) {
    Handle handle = AssetLoadExtension::LoadGameObjectAsync("scenes/" + sceneName);
    co_await handle->task();
    // Entering the scene may destroy this component's object.
    std::string failure = AssetLoadExtension::enter(*handle, sceneName, loadSceneMode);
    if (failure.empty()) onLoaded();
    else Logger::LogError("The scene " + sceneName + " could not be loaded: " + failure);
}

// --- components that act at creation

void AssetObjectLoader::onCreate() {
    if (addressableObjectName.empty()) return Logger::LogError("Asset Object Name is empty");
    Handle handle = AssetLoadExtension::LoadGameObjectAsync(addressableObjectName);
    if (handle->wait().status != LoadStatus::Succeeded) return Logger::LogError(handle->failure);
    SceneObject& made = static_cast<Template&>(*handle->result()).instantiate(world());
    if (!instantiateName.empty()) made.setName(instantiateName);
}

DESCRIBE(AssetLoadExtension, Record) {
    FIELDS(UseSceenFader, sf, ScreenFadeTime);
    METHODS(LoadAOCAssetAsync, LoadAssetAsync, LoadAnimationClipAsync, LoadSpriteAsync, LoadSpriteAtlasAsync,
            LoadTexture2DAsync, LoadGameObjectAsync, LoadMaterialAsync, LoadDressSlotDataAssetAsync,
            LoadHandPoseDataAssetAsync, LoadOverlayDataAssetAsync, LoadBakeVerticesAsync, LoadPlastrelTextureDataAsync,
            LoadBehaviourTreeAsync, LoadBlackboardAsync, LoadAnimatorControllerAsync, LoadRichFontAssetAsync);
    method<&Self::LoadAsset>("LoadAsset").defaults(nullptr);
    METHODS(LoadByResource, Release, LoadSceneSync, LoadSceneAsync, FadeThenLoadScene);
}

DESCRIBE(AssetObjectLoader, Component) { FIELDS(addressableObjectName, instantiateName); }

DESCRIBE(DontDestroyObject, Component) {}

// Lists only `LoadScene`; `LoadSceneAsync` and `load` are not described here.
DESCRIBE(SceneLoader, Component) {
    readOnly<&Self::Instance>("Instance");
    METHODS(LoadScene);
}
