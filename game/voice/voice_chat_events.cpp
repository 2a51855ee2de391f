#include "game/scripts/observer.h"
#include "game/voice/voice_chat_manager.h"

using namespace engine;

// What the voice service tells, and what scripts hear of it.
namespace Varnholt::VoiceChat {

static void tell(int64_t event, const std::vector<Value>& values = {}) { Observer::Instance().Dispatch(event, values); }

void VoiceChatManager::SubscribeToVoiceEvents() {
    if (serviceEvents) return;
    serviceEvents = make<Subscription>();
    const Object& by = *serviceEvents;
    VoiceService& voice = service();
    listenToDevices();
    voice.onLoggedIn.add(by, [this] { onLoggedIn(); });
    voice.onLoggedOut.add(by, [this] { onLoggedOut(); });
    voice.onJoined.add(by, [this](const Text& channel) { onJoined(channel); });
    voice.onLeft.add(by, [this](const Text& channel) { onLeft(channel); });
    voice.onParticipantAdded.add(by, [this](VoiceParticipant& participant) { onParticipantAdded(participant); });
    voice.onParticipantRemoved.add(by, [this](VoiceParticipant& participant) { onParticipantRemoved(participant); });
    listenToMessages();
}
void VoiceChatManager::UnsubscribeToVoiceEvents() { serviceEvents = nullptr; }

void VoiceChatManager::Dispose() {
    UnsubscribeToVoiceEvents();
    _channelUri.clear();
    _channelParticipants.clear();
    localParticipants.clear();
    ServiceBase::Dispose();
}

void VoiceChatManager::listenToDevices() {
    auto log = [this](Event<>& event, bool VoiceSettings::*wanted, const char* text) {
        event.add(*serviceEvents, [this, wanted, text] {
            if (_settings->*wanted) logInfo("{0}", text);
        });
    };
    VoiceService& voice = service();
    log(voice.onInputDevices, &VoiceSettings::LogAvailableDeviceMessages, "Available Input Devices Changed");
    log(voice.onOutputDevices, &VoiceSettings::LogAvailableDeviceMessages, "Available Output Devices Changed");
    log(voice.onInputDevice, &VoiceSettings::LogEffectiveDeviceMessages, "Effective Input Device Changed");
    log(voice.onOutputDevice, &VoiceSettings::LogEffectiveDeviceMessages, "Effective Output Device Changed");
    log(voice.onRecovered, &VoiceSettings::LogConnectionMessages, "Connection Recovered");
    log(voice.onRecovering, &VoiceSettings::LogConnectionMessages, "Connection Recovering");
    log(voice.onNotRecovered, &VoiceSettings::LogConnectionMessages, "Connection Failed To Recover");
}
void VoiceChatManager::listenToMessages() {
    auto pass = [this](Event<VoiceMessage&>& event, bool VoiceSettings::*wanted, const char* text, int64_t id) {
        event.add(*serviceEvents, [this, wanted, text, id](VoiceMessage& message) {
            if (_settings->*wanted) logInfo("{0}: {1} - {2}", text, message.senderDisplayName, message.messageText);
            tell(id, {message});
        });
    };
    VoiceService& voice = service();
    pass(voice.onChannelMessage, &VoiceSettings::LogChannelMessages, "Channel Message Received", 8201);
    pass(voice.onChannelMessageEdited, &VoiceSettings::LogChannelMessages, "Channel Message Edited", 8202);
    pass(voice.onChannelMessageDeleted, &VoiceSettings::LogChannelMessages, "Channel Message Deleted", 8203);
    pass(voice.onDirectMessage, &VoiceSettings::LogDirectMessages, "Directed Message Received", 8204);
    pass(voice.onDirectMessageEdited, &VoiceSettings::LogDirectMessages, "Directed Message Edited", 8205);
    pass(voice.onDirectMessageDeleted, &VoiceSettings::LogDirectMessages, "Directed Message Deleted", 8206);
}

void VoiceChatManager::onLoggedIn() {
    if (_settings->LogLoginMessages) logInfo("User Logged In");
    tell(8001);
    service().setInputVolume(inputDevicesVolume);
}
void VoiceChatManager::onLoggedOut() {
    if (_settings->LogLoginMessages) logInfo("User Logged Out");
    waitForLogin = false;
    lastChannel.clear();
    _onLoginSuccess = {};
    _channelUri.clear();
    _channelParticipants.clear();
    localParticipants.clear();
    tell(8002);
}

void VoiceChatManager::onJoined(const Text& name) {
    if (_settings->LogChannelMessages) logInfo("Channel Joined: {0}", name);
    Channel& channel = _channelUri[name];
    bool comesAnother = channel.onTheWay > 1; // this one answers an earlier wish
    if (!comesAnother) channel.state = JoinChannelState::Joined;
    if (!comesAnother && name != lastChannel) start(LeaveChannelAsync(name));
    tell(8101, {name});
    service().setInputVolume(inputDevicesVolume);
    service().setOutputVolume(outputDevicesVolume);
    service().setChannelVolume(name, _settings->ChannelVolume);
}
void VoiceChatManager::onLeft(const Text& name) {
    if (_settings->LogChannelMessages) logInfo("Channel Left: {0}", name);
    // Who is about to join it again has only left the former time.
    auto found = _channelUri.find(name);
    bool comesAgain = found != _channelUri.end() && found->second.state == JoinChannelState::Joining;
    if (!comesAgain) {
        _channelUri.erase(name);
        if (name == lastChannel) lastChannel.clear();
    }
    release(name);
    tell(8102, {name});
}
void VoiceChatManager::release(const Text& channel) {
    _channelParticipants.erase(channel);
    std::erase_if(localParticipants, [&](auto& local) { return local->participant->channelName == channel; });
}

void VoiceChatManager::onParticipantAdded(VoiceParticipant& participant) {
    if (_settings->LogParticipantProperties) logInfo("Participant Added: {0}", participant.displayName);
    if (participant.isSelf) RegisterParticipantEvents(participant);
    _channelParticipants[participant.channelName].push_back(make<VoiceChatParticipant>(participant));
    tell(8309, {participant});
}
void VoiceChatManager::onParticipantRemoved(VoiceParticipant& participant) {
    if (_settings->LogParticipantProperties) logInfo("Participant Removed: {0}", participant.displayName);
    UnregisterParticipantEvents(participant);
    // The player may have left the channel before: then nobody is in it, not even an empty list.
    if (auto found = _channelParticipants.find(participant.channelName); found != _channelParticipants.end())
        std::erase_if(found->second, [&](auto& wrapper) { return wrapper->participant == &participant; });
    tell(8310, {participant});
}

// The player itself: what its microphone does.
void VoiceChatManager::RegisterParticipantEvents(VoiceParticipant& participant) {
    UnregisterParticipantEvents(participant);
    auto by = make<Subscription>();
    by->participant = &participant;
    localParticipants.push_back(by);
    VoiceParticipant* self = &participant; // it raises these itself
    participant.onMuteChanged.add(*by, [this, self] {
        if (_settings->LogParticipantProperties) logInfo("Participant Mute State Changed");
        tell(self->isMuted ? 8301 : 8302, {self});
    });
    participant.onSpeakingChanged.add(*by, [this, self] {
        if (_settings->LogParticipantProperties) logInfo("Participant Speech Detected {0}", self->isSpeaking);
        tell(self->isSpeaking ? 8304 : 8303, {self});
    });
    participant.onSpeakingWhileMuted.add(*by, [self] { tell(8304, {self, true}); });
    participant.onAudioEnergyChanged.add(*by, [this, self] {
        if (_settings->LogParticipantProperties) logInfo("Participant Audio Energy Changed {0}", self->audioEnergy);
        tell(8311, {self, self->audioEnergy});
    });
}
void VoiceChatManager::UnregisterParticipantEvents(VoiceParticipant& participant) {
    std::erase_if(localParticipants, [&](auto& local) { return local->participant == &participant; });
}

}
