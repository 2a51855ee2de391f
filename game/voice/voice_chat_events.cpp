/*
 * Connects the voice service to the manager's records of channels and participants, and passes
 * changes on to scripts as numbered events through the Observer. One Subscription owns the
 * handlers for the service, and another owns those for each registered participant, so dropping a
 * Subscription is what ends its handlers. Records of channels and participants are updated before
 * the matching event is reported, so a script that reacts to it sees the new state. Device and
 * connection events are only logged.
 */
#include "game/scripts/observer.h"
#include "game/voice/voice_chat_manager.h"

using namespace engine;

// Handles the events of the voice service, and reports them to scripts.
namespace Varnholt::VoiceChat {

static void report(int64_t event, const std::vector<Value>& values = {}) {
    Observer::Instance().Dispatch(event, values);
}

// Returns early if a Subscription exists, because InitializeClient can run again from a login, and
// a second set of handlers would report every event twice.
void VoiceChatManager::SubscribeToVoiceEvents() {
    if (serviceEvents) return;
    serviceEvents = make<Subscription>();
    const Object& owner = *serviceEvents;
    VoiceService& voice = service();
    listenToDevices();
    voice.onLoggedIn.add(owner, [this] { onLoggedIn(); });
    voice.onLoggedOut.add(owner, [this] { onLoggedOut(); });
    voice.onJoined.add(owner, [this](const Text& channel) { onJoined(channel); });
    voice.onLeft.add(owner, [this](const Text& channel) { onLeft(channel); });
    voice.onParticipantAdded.add(owner, [this](VoiceParticipant& participant) { onParticipantAdded(participant); });
    voice.onParticipantRemoved.add(owner, [this](VoiceParticipant& participant) { onParticipantRemoved(participant); });
    listenToMessages();
}

void VoiceChatManager::UnsubscribeToVoiceEvents() { serviceEvents = nullptr; }

// The handlers go first, so that no event can fill the lists again. Emptying `channels` also ends
// a LeaveChannelAsync that is still waiting, since its next find() returns null.
void VoiceChatManager::Dispose() {
    UnsubscribeToVoiceEvents();
    channels.clear();
    channelParticipants.clear();
    localParticipants.clear();
    ServiceBase::Dispose();
}

void VoiceChatManager::listenToDevices() {
    // The handlers belong to `serviceEvents`, which must therefore exist before this runs. They
    // keep a pointer to the setting's member rather than its value, so they follow `settings` when
    // the loaded ones replace the defaults.
    auto log = [this](Event<>& event, bool VoiceSettings::*logSetting, const char* text) {
        event.add(*serviceEvents, [this, logSetting, text] {
            if (settings->*logSetting) logInfo("{0}", text);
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
    auto forward = [this](Event<VoiceMessage&>& event, bool VoiceSettings::*logSetting, const char* text, int64_t id) {
        event.add(*serviceEvents, [this, logSetting, text, id](VoiceMessage& message) {
            if (settings->*logSetting) logInfo("{0}: {1} - {2}", text, message.senderDisplayName, message.messageText);
            // The log setting affects only the log; scripts get the message either way.
            report(id, {message});
        });
    };
    VoiceService& voice = service();
    forward(voice.onChannelMessage, &VoiceSettings::LogChannelMessages, "Channel Message Received", 8201);
    forward(voice.onChannelMessageEdited, &VoiceSettings::LogChannelMessages, "Channel Message Edited", 8202);
    forward(voice.onChannelMessageDeleted, &VoiceSettings::LogChannelMessages, "Channel Message Deleted", 8203);
    forward(voice.onDirectMessage, &VoiceSettings::LogDirectMessages, "Directed Message Received", 8204);
    forward(voice.onDirectMessageEdited, &VoiceSettings::LogDirectMessages, "Directed Message Edited", 8205);
    forward(voice.onDirectMessageDeleted, &VoiceSettings::LogDirectMessages, "Directed Message Deleted", 8206);
}

void VoiceChatManager::onLoggedIn() {
    if (settings->LogLoginMessages) logInfo("User Logged In");
    report(8001);
    service().setInputVolume(inputDevicesVolume);
}

void VoiceChatManager::onLoggedOut() {
    if (settings->LogLoginMessages) logInfo("User Logged Out");
    // Allows the next Login. The rest forgets what belonged to the old session, including a join
    // that was waiting, so that the next login doesn't enter a channel requested before the
    // logout.
    waitForLogin = false;
    lastChannel.clear();
    pendingJoin = {};
    channels.clear();
    channelParticipants.clear();
    localParticipants.clear();
    report(8002);
}

void VoiceChatManager::onJoined(const Text& name) {
    if (settings->LogChannelMessages) logInfo("Channel Joined: {0}", name);
    // Creates the entry if a late answer arrives after it was erased, because LeaveChannelAsync
    // below does nothing for a channel without one. For requests A, B, A in quick succession,
    // `pendingJoins` of A can be 2 at the first answer: the state then stays Joining until the
    // second one.
    Channel& channel = channels[name];
    bool hasNewerJoin = channel.pendingJoins > 1; // this event answers an earlier request
    if (!hasNewerJoin) channel.state = JoinChannelState::Joined;
    // The player has asked for another channel, or for none, since this join was sent, so it is
    // left at once.
    if (!hasNewerJoin && name != lastChannel) start(LeaveChannelAsync(name));
    report(8101, {name});
    // Login sets the input volume from the settings, so the volume last chosen through
    // AdjustLocalUserVolume has to be applied again here.
    service().setInputVolume(inputDevicesVolume);
    service().setOutputVolume(outputDevicesVolume);
    service().setChannelVolume(name, settings->ChannelVolume);
}

void VoiceChatManager::onLeft(const Text& name) {
    if (settings->LogChannelMessages) logInfo("Channel Left: {0}", name);
    // If the player is already joining the channel again, only the previous stay has ended.
    auto found = channels.find(name);
    bool isRejoining = found != channels.end() && found->second.state == JoinChannelState::Joining;
    if (!isRejoining) {
        channels.erase(name);
        if (name == lastChannel) lastChannel.clear();
    }
    // Runs for a rejoin too, because these participants belong to the stay that has ended.
    release(name);
    report(8102, {name});
}

// Dropping the wrappers and Subscriptions also removes their event handlers, so nothing has to be
// unsubscribed by hand.
void VoiceChatManager::release(const Text& channel) {
    channelParticipants.erase(channel);
    std::erase_if(localParticipants, [&](auto& local) { return local->participant->channelName == channel; });
}

void VoiceChatManager::onParticipantAdded(VoiceParticipant& participant) {
    if (settings->LogParticipantProperties) logInfo("Participant Added: {0}", participant.displayName);
    // Everyone gets a wrapper that reports speech, but only the player's own participant gets the
    // handlers for muting and audio energy.
    if (participant.isSelf) RegisterParticipantEvents(participant);
    channelParticipants[participant.channelName].push_back(make<VoiceChatParticipant>(participant));
    report(8309, {participant});
}

void VoiceChatManager::onParticipantRemoved(VoiceParticipant& participant) {
    if (settings->LogParticipantProperties) logInfo("Participant Removed: {0}", participant.displayName);
    // Finds nothing for other players, unless a script has registered them.
    UnregisterParticipantEvents(participant);
    // If the player has left the channel before, its list no longer exists.
    if (auto found = channelParticipants.find(participant.channelName); found != channelParticipants.end())
        std::erase_if(found->second, [&](auto& wrapper) { return wrapper->participant == &participant; });
    report(8310, {participant});
}

// Reports when the player's own microphone is muted, unmuted, or picks up speech.
void VoiceChatManager::RegisterParticipantEvents(VoiceParticipant& participant) {
    // Makes a repeated registration replace the old one instead of reporting everything twice.
    UnregisterParticipantEvents(participant);
    auto subscription = make<Subscription>();
    subscription->participant = &participant;
    localParticipants.push_back(subscription);
    VoiceParticipant* self = &participant; // valid, because the participant raises these events itself
    participant.onMuteChanged.add(*subscription, [this, self] {
        if (settings->LogParticipantProperties) logInfo("Participant Mute State Changed");
        report(self->isMuted ? 8301 : 8302, {self});
    });
    participant.onSpeakingChanged.add(*subscription, [this, self] {
        if (settings->LogParticipantProperties) logInfo("Participant Speech Detected {0}", self->isSpeaking);
        report(self->isSpeaking ? 8304 : 8303, {self});
    });
    // Uses the same number as normal speech; the extra `true` tells scripts that the microphone is
    // muted.
    participant.onSpeakingWhileMuted.add(*subscription, [self] { report(8304, {self, true}); });
    participant.onAudioEnergyChanged.add(*subscription, [this, self] {
        if (settings->LogParticipantProperties) logInfo("Participant Audio Energy Changed {0}", self->audioEnergy);
        report(8311, {self, self->audioEnergy});
    });
}

void VoiceChatManager::UnregisterParticipantEvents(VoiceParticipant& participant) {
    std::erase_if(localParticipants, [&](auto& local) { return local->participant == &participant; });
}

}
