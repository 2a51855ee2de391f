#pragma once

#include "game/base/mono_singleton.h"
#include "game/voice/voice_chat_participant.h"
#include "game/voice/voice_settings.h"

namespace Varnholt::VoiceChat {

enum class JoinChannelState { Joining, Joined, Failed };

// The player's voice chat, in one channel at a time, even if the service answers late or never. Failures are logged.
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

    void Login(const Text& playerId, const Text& displayName); // does nothing while a login is running or has succeeded
    void Logout();

    // Leaves the previous channel. Before the player is logged in, the join waits for the login.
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
    // Changes all participants except the one with this name.
    void UpdateAllParticipantsMuteState(const Text& channelName, const Text& displayName, bool mute);
    void SetParticipantVolume(const Text& channelName, const Text& displayName, float volume);

    std::vector<Participant> GetParticipantsInChannel(const Text& channelName) const;
    Participant GetParticipantInChannel(const Text& channelName, const Text& displayName) const;
    Participant GetLocalParticipantInChannel(const Text& channelName) const;
    // True while the participant is in a channel with the player.
    bool hears(const engine::VoiceParticipant& participant) const;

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
        unsigned request = 0; // number of the newest request to join
        int pendingJoins = 0; // joins that the service hasn't answered
        bool isLeaving = false;
    };
    struct PendingJoin {
        Text channel;
        std::function<void()> run;
    };
    engine::VoiceService& service() const;
    bool isReady() const; // logs an error if not

    engine::Routine initialize();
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

    // Keeps event subscriptions alive until it is destroyed.
    class Subscription : public engine::Counted {
    public:
        Participant participant; // null for the events of the service
    };

    engine::Keep<VoiceSettings> settings = engine::make<VoiceSettings>();
    std::map<Text, Channel> channels;
    std::map<Text, std::vector<engine::Keep<VoiceChatParticipant>>> channelParticipants;
    std::vector<engine::Keep<Subscription>> localParticipants;
    engine::Keep<Subscription> serviceEvents;
    PendingJoin pendingJoin;
    bool waitForLogin = false, hasInitialized = false;
    Text lastChannel; // the channel that the player wants to be in
    unsigned requests = 0;
    int inputDevicesVolume = 50, outputDevicesVolume = 50;
};

}
