#pragma once

#include "game/player/speech_fader.h"
#include "game/sound/audio_manager.h"

// How long a controller shakes, as a player chooses it.
struct Impulse {
    float duration = 0, time = 0; // seconds
};

// What scripts set for the player: comfort, shaking, loudness, and what the game shall forget.
class SetManager : public Varnholt::Framework::MonoSingleton<SetManager>, public Varnholt::Framework::IInitializable {
public:
    engine::Ref<Hestan::SpeechFader> speechFader;
    std::vector<float> weights;    // how narrow the view gets while walking, one a level
    std::vector<Impulse> Impulses; // one a level
    Impulse impulse;               // the chosen one
    engine::Ref<AudioManager> audioManager;
    bool show_effect = true; // for scripts

    void SetMaskDizziness(int index);
    void SetImpulse(int index);
    void SetVolumeByVCA(const std::string& path, float volume) { audioManager->SetVolumeByVCA(path, volume); }
    void SetVolumeByBus(const std::string& path, float volume) { audioManager->SetVolumeByBus(path, volume); }
    void SetMuteByBus(const std::string& path, int on) { audioManager->SetMuteByBus(path, on); }
    void ClearLoginCache() { forget("CacheLogin"); }
    void ClearIpadShake() { forget("IpadShake"); }
    void ClearScoringCache() { forget("Scoring"); }

    void Init() override;
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Startup() override;

private:
    void forget(const std::string& setting);
};
