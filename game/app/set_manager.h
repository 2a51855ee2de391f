#pragma once

#include "game/player/speech_fader.h"
#include "game/sound/audio_manager.h"

// A level of controller vibration. Content sets the values, and scripts read them.
struct Impulse {
    float duration = 0, time = 0;
};

// Applies the player's settings for scripts: comfort, vibration and volume. Also clears cached data.
class SetManager : public Varnholt::Framework::MonoSingleton<SetManager>, public Varnholt::Framework::IInitializable {
public:
    engine::Ref<Hestan::SpeechFader> speechFader;
    std::vector<float> weights;    // strength of the vignette while the player moves, for each comfort level
    std::vector<Impulse> Impulses; // vibration for each level
    Impulse impulse;               // the selected vibration
    engine::Ref<AudioManager> audioManager;
    bool show_effect = true; // no effect; stored for scripts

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
