#pragma once

#include "game/base/mono_singleton.h"
#include "game/voice/voice_chat_participant.h"
#include "game/voice/voice_settings.h"

namespace Varnholt::VoiceChat {

enum class JoinChannelState { Joining, Joined, Failed };

// The player's voice: in one channel at a time, whatever the service answers late or not at all. What fails is logged.
class VoiceChatManager : public Framework::MonoSingleton<VoiceChatManager>, public Framework::IInitializable {
public:
    using Text = std::string;
    using Participant = engine::Keep<engine::VoiceParticipant>;
    using Device = engine::Keep<engine::VoiceDevice>;

    bool showDebug = true;
    engine::Callback<void(engine::VoiceParticipant*, bool speaking)> SpeakingCallback;

    void Startup() override;
    bool IsInitialized() override { return initState == Framework::InitState::Inited; }
    engine::Task<void> InitializeClient();
    void Dispose() override;

    void Login(const Text& playerId, const Text& displayName); // nothing while one is on its way or has come through
    void Logout();

    // Before the login it waits for that. The channel before it is left.
    void JoinChannel(const Text& channelName, engine::VoiceCapability chatCapability, bool positional,
                     const engine::VoiceChannelOptions& channelOptions);
    void LeaveChannel(const Text& channelName);
    engine::Task<void> LeaveAllChannels();

    void SendMessageToChannel(const Text& channelName, const Text& message);
    void SubmitTTSMessage(const Text& message);
    void Set3DPosition(engine::SceneObject& speaker, const Text& channelName);

    void AdjustLocalUserVolume(int volume);
    void AdjustRemoteUserVolume(int volume);
    void UpdateParticipantMuteState(const Text& channelName, const Text& displayName, bool mute);
    void UpdateAllParticipantsMuteState(const Text& channelName, const Text& displayName,
                                        bool mute); // all but this one
    void SetParticipantVolume(const Text& channelName, const Text& displayName, float volume);

    std::vector<Participant> GetParticipantsInChannel(const Text& channelName) const;
    Participant GetParticipantInChannel(const Text& channelName, const Text& displayName) const;
    Participant GetLocalParticipantInChannel(const Text& channelName) const;
    bool hears(const engine::VoiceParticipant& participant) const; // it is still in a channel with the player

    std::optional<std::vector<Text>> GetAllInputDevices();
    std::optional<std::vector<Text>> GetAllOutputDevices();
    Device GetInputDevice(const Text& name);
    Device GetOutputDevice(const Text& name);
    Device GetEffectiveInputDevice();
    Device GetEffectiveOutputDevice();

    void SubscribeToVoiceEvents();
    void UnsubscribeToVoiceEvents();
    void RegisterParticipantEvents(engine::VoiceParticipant& participant);
    void UnregisterParticipantEvents(engine::VoiceParticipant& participant);

private:
    struct Channel {
        JoinChannelState state = JoinChannelState::Joining;
        unsigned request = 0; // the newest that asked for it
        int onTheWay = 0;     // joins that the service has not answered
        bool isLeaving = false;
    };
    struct PendingJoin {
        Text channel;
        std::function<void()> run;
    };
    engine::VoiceService& service() const;
    bool isReady() const; // else it says so in the log

    engine::Routine getReady();
    engine::Routine LoginInternal(Text playerId, Text displayName);
    engine::Routine JoinChannelInternal(Text channel, engine::VoiceCapability capability,
                                        std::optional<engine::VoiceDistance> distance,
                                        engine::VoiceChannelOptions options, unsigned request);
    engine::Routine LeaveChannelAsync(Text channel);
    Channel* find(const Text& channel, unsigned request);

    void listenToDevices();
    void listenToMessages();
    void onLoggedIn();
    void onLoggedOut();
    void onJoined(const Text& channel);
    void onLeft(const Text& channel);
    void onParticipantAdded(engine::VoiceParticipant& participant);
    void onParticipantRemoved(engine::VoiceParticipant& participant);
    void release(const Text& channel);

    // Holds what it has subscribed to, for as long as it lives.
    class Subscription : public engine::Counted {
    public:
        Participant participant; // none: the service's own events
    };

    engine::Keep<VoiceSettings> _settings = engine::make<VoiceSettings>();
    std::map<Text, Channel> _channelUri;
    std::map<Text, std::vector<engine::Keep<VoiceChatParticipant>>> _channelParticipants;
    std::vector<engine::Keep<Subscription>> localParticipants;
    engine::Keep<Subscription> serviceEvents;
    PendingJoin _onLoginSuccess;
    bool waitForLogin = false, hasInitialized = false;
    Text lastChannel; // where the player wants to be
    unsigned requests = 0;
    int inputDevicesVolume = 50, outputDevicesVolume = 50;
};

}
