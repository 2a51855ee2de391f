#pragma once

#include "engine/audio/source.h"
#include "engine/scene/template.h"
#include "game/base/mono_singleton.h"

enum class AudioPlayMode {
    Single, // released when it ends
    Loop,   // restarted whenever it ends
};

// A clip that plays without a sound event.
struct SoundInfo {
    engine::Keep<engine::AudioClip> sound;
    engine::Keep<engine::SoundChannel> channel;
    engine::Keep<engine::SoundGroup> group;
};

// The sound that plays under a name.
struct EventInstanceCache {
    bool isProgrammerSound = false; // true: a clip; false: a sound event
    engine::Keep<engine::SoundInstance> instance;
    SoundInfo soundInfo;
    AudioPlayMode mode = AudioPlayMode::Single;
    float speed = 1;
    void Release() { Stop(engine::StopMode::Immediate); }
    void Stop(engine::StopMode mode);
};

// User data of each sound event that the manager starts.
struct DialogInfo : engine::Counted {
    std::vector<int> types;
    std::string key;
};

// Plays the game's sounds by event path, one instance per path, from sound banks in content.
class AudioManager : public Varnholt::Framework::MonoSingleton<AudioManager>,
                     public Varnholt::Framework::IInitializable {
public:
    using PlayMode = AudioPlayMode;
    using Done = engine::Callback<void()>;

    // 3D sounds without a source play at this listener's position.
    static inline engine::PerWorld<engine::Ref<engine::AudioListener>> AudioListener;
    std::string EventName;
    std::vector<std::string> bankAddressablePaths; // loaded at the start, in this order
    float musicVolume = 1;                         // volume of all clips
    bool musicMute = false;

    void Init() override { eventInstances.clear(); }
    void Startup() override { StartupTask(); }
    void StartupTask();
    bool IsInitialized() override { return initState == Varnholt::Framework::InitState::Inited; }
    void Dispose() override;
    void onFrame() override;
    void SetAudioListener(engine::AudioListener* listener) { *AudioListener = listener; }

    // --- banks, by the address of their file
    bool isBankLoaded(const std::string& bankName) const;
    void LoadBank(const std::string& bankName, Done callback = nullptr);
    void LoadBanksync(const std::string& bankName, Done callback = nullptr);
    // Calls back after the last bank, even if some can't be loaded, but never for an empty list.
    void LoadAllBank(const std::vector<std::string>& bankAddressablePaths, Done callback = nullptr);
    // The callback receives the map, or null if `timingMap` is empty.
    void LoadTimingMapAndBack(const std::string& bankName, const std::string& timingMap,
                              engine::Callback<void(engine::Keep<engine::Asset>)> callback = nullptr);
    // For temporary use: a bank is unloaded when its last holder releases it, unless it was also loaded without a
    // holder.
    void holdBanks(const std::vector<std::string>& addresses, Done callback);
    void releaseBanks(const std::vector<std::string>& addresses);
    void reloadBanks(); // after an update has replaced their files; stops all their sounds

    // --- playing
    void Play(const std::string& eventName, engine::SceneObject* source = nullptr, PlayMode playMode = PlayMode::Loop);
    void SetTimelinePositionAndPlay(const std::string& eventName, int position, engine::SceneObject* source = nullptr,
                                    PlayMode playMode = PlayMode::Loop);
    void PlayAtPosition(const std::string& eventName, const engine::Vector3& position,
                        PlayMode playMode = PlayMode::Loop);
    void PlayAudioClip(engine::AudioClip* audioClip, const std::string& eventName,
                       engine::SceneObject* source = nullptr, PlayMode playMode = PlayMode::Loop);
    float GetMusicLength(const std::string& eventName); // seconds

    // --- sounds that are playing; other names have no effect
    void Stop(const std::string& eventName, int stopMode = 1); // a `stopMode` of 0 lets it fade out
    void StopAllEvents();
    void Pause(const std::string& eventName);
    void Resume(const std::string& eventName);
    // Changes the speed but not the pitch. For a clip, this affects all clips.
    void SetPitch(const std::string& eventName, float speed);
    void SetVolume(const std::string& eventName, float volume);
    void SetParameter(const std::string& eventName, const std::string& parameterName, float parameterValue);
    void SetPlayerMode(const std::string& eventName, PlayMode mode);
    void SetSoundRange(const std::string& eventName, float min, float max);
    void SetTimelinePosition(const std::string& eventName, int position); // milliseconds
    int GetPlayingTime(const std::string& eventName);                     // milliseconds, or -1 if it isn't playing
    EventInstanceCache GetEventInstanceCache(const std::string& eventName);
    void Set3DAttributes(const std::string& eventName, engine::SceneObject& source);
    void Set3DAttributes(const std::string& eventName, const engine::Vector3& position);
    void Set3DAttributes(const std::string& eventName, engine::SceneObject& source, const engine::Vector3& velocity);
    void Set3DAttributes(const std::string& eventName, engine::SceneObject& source, engine::Component& rigidbody);

    // --- buses and volume groups; "Music" also affects clips
    void SetVolumeByBus(const std::string& path, float volume);
    void SetVolumeByVCA(const std::string& path, float volume);
    void SetMuteByBus(const std::string& path, int on);
    void SetBusVolume(const std::string& busName, float volume);

    // --- markers at the positions of sounds
    bool showVisualizer = false;
    engine::Keep<engine::Template> audioVisualizer;
    int visualizerCount = 10;
    void ShowPosition(engine::SceneObject& source) { showMarker(source, source.position()); }
    void ShowPosition(const engine::Vector3& position) { showMarker(nullptr, position); }

private:
    DESCRIBED;
    struct Bank {
        int holders = 0;
        bool stays = false; // loaded without a holder, and therefore never unloaded
    };
    engine::Audio& audio() { return world().part<engine::Audio>(); }
    engine::SoundEvents& events() { return world().part<engine::SoundEvents>(); }
    EventInstanceCache* find(const std::string& eventName);
    engine::Routine loadStartupBanks();
    bool createBank(const std::string& address); // false if it can't be loaded; logs the reason
    void later(std::function<void(AudioManager&)> work);
    void loadAll(const std::vector<std::string>& addresses, Done callback);
    void place(const std::string& eventName, const engine::SoundPlace& place);
    void setSpeed(engine::SoundGroup& group, float speed);
    engine::Routine setSpeedLater(std::string eventName, engine::Ref<engine::SoundInstance> instance);
    void showMarker(engine::Ref<engine::SceneObject> source, const engine::Vector3& position);
    engine::Routine growMarker(engine::Ref<engine::SceneObject> marker, engine::Ref<engine::SceneObject> source);

    std::map<std::string, EventInstanceCache> eventInstances;
    std::vector<std::string> loadedBankNames;
    std::map<std::string, Bank> banks;
    engine::Keep<engine::SoundGroup> musicChannelGroup;
    engine::RoutineHandle startup;
    std::vector<engine::Ref<engine::SceneObject>> visualizerPool;
    int visualizerIndex = 0;
};
