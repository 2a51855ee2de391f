/*
 * Picks the player's comfort and vibration levels out of lists that content fills in, and clears
 * single settings. `Init` has to run before the volume methods, because `Startup` fetches the
 * audio manager that they use.
 */
#include "game/app/set_manager.h"

using namespace engine;

void SetManager::Init() {
    MonoSingleton::Init();
    Startup();
}

void SetManager::Startup() {
    audioManager = AudioManager::Instance();
    // Set last, so that `IsInitialized` is true only once the audio manager has been fetched.
    initState = Varnholt::Framework::InitState::Inited;
}

// With three levels, 0 to 2 are valid; -1 and 3 throw, and the caller's previous level stays in
// force.
template <class T> static const T& levelOf(const std::vector<T>& levels, int index, const char* what) {
    if (index < 0 || size_t(index) >= levels.size())
        throw Error("there is no {0} level {1}; there are {2} of them", what, index, levels.size());
    return levels[size_t(index)];
}

void SetManager::SetMaskDizziness(int index) {
    float weight = levelOf(weights, index, "comfort");
    if (speechFader) speechFader->SetIndensity(weight);
}

void SetManager::SetImpulse(int index) { impulse = levelOf(Impulses, index, "vibration"); }

// The key isn't removed: it stays in the settings with the value 0.
void SetManager::forget(const std::string& setting) {
    world().settings->set(setting, int64_t(0));
    world().settings->save();
}

static void muteByFlag(SetManager& manager, const std::string& path, bool on) { manager.SetMuteByBus(path, on); }

DESCRIBE(Impulse, Record) { FIELDS(duration, time); }

DESCRIBE(SetManager, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    FIELDS(speechFader, weights, Impulses);
    // Both are set while the game runs, by `SetImpulse` and `Startup`, so they are not stored.
    field<&Self::impulse>("impulse").isStored = false;
    field<&Self::audioManager>("audioManager").isStored = false;
    FIELDS(show_effect);
    METHODS(Startup, SetMaskDizziness, SetImpulse, SetVolumeByVCA, SetVolumeByBus, SetMuteByBus);
    extension<muteByFlag>("SetMuteByBus");
    METHODS(ClearLoginCache, ClearIpadShake, ClearScoringCache);
}
