/*
 * Starts the voice client, logs the player in, keeps them in the one channel they want, and gives
 * access to participants, volumes and devices. Startup loads the settings and starts the client;
 * Login then runs a join that was waiting for it. JoinChannel notes the wanted channel in
 * `lastChannel` and gives its entry in `channels` a new request number. The routines look their
 * entry up by that number after a wait, so a late answer can't change the state of a newer
 * request. The entries are also updated by the handlers of the service's events.
 */
#include "game/voice/voice_chat_manager.h"

#include "engine/reflect/awaitable.h"
#include "engine/reflect/describe.h"
#include "game/voice/voice_chat_utilities.h"

using namespace engine;

namespace Varnholt::VoiceChat {

VoiceService& VoiceChatManager::service() const { return *world().part<Voice>().service; }
bool VoiceChatManager::isReady() const {
    if (!hasInitialized) logError("Voice chat has not been initialized");
    return hasInitialized;
}

// --- start and login

void VoiceChatManager::Startup() {
    // Only the first call starts anything, even if that start fails later.
    if (initState != Framework::InitState::None) return;
    initState = Framework::InitState::Initializing;
    start(initialize());
}

Routine VoiceChatManager::initialize() {
    Keep<Loading> loading = content().begin<VoiceSettings>(VoiceSettings::address);
    Task<void> loaded = loading->task();
    co_await loaded;
    // If loading fails, the default settings made with the manager stay in use, so `settings`
    // isn't null below.
    if (loading->result()) settings = static_cast<VoiceSettings*>(loading->result());
    else logError("Voice Initialization Error: {0}", loading->failure);
    inputDevicesVolume = settings->InputVolume;
    outputDevicesVolume = settings->ChannelVolume;
    try {
        Task<void> initialized = InitializeClient();
        co_await initialized;
    } catch (const std::exception& failure) {
        logError("Voice Initialization Error: {0}", failure.what());
    }
    // Reached after a failure too: IsInitialized() tells that the attempt is over, while
    // `hasInitialized` tells whether the client has started.
    initState = Framework::InitState::Inited;
}

// Parameters by value live in the coroutine's own frame, so the task and the function survive the
// wait. If the start throws, `then` isn't called.
static Task<void> afterStart(Task<void> started, std::function<void()> then) {
    co_await started;
    then();
}

Task<void> VoiceChatManager::InitializeClient() {
    return afterStart(service().start(settings->account(), false), [self = Ref<VoiceChatManager>(this)] {
        // The manager may have been destroyed while the service was starting.
        if (!self) return;
        // Subscribed before `hasInitialized` is set, so that nothing that checks isReady() can use
        // the service while its events are still unheard.
        self->SubscribeToVoiceEvents();
        self->hasInitialized = true;
    });
}

void VoiceChatManager::Login(const Text& playerId, const Text& displayName) {
    if (waitForLogin) return;
    // Stays true after a success, until onLoggedOut clears it.
    waitForLogin = true;
    start(LoginInternal(playerId, displayName));
}

// Takes copies of the names, because the caller's strings may be gone after the first wait.
Routine VoiceChatManager::LoginInternal(Text playerId, Text displayName) {
    // The destructor does the reset because an exception from any wait below, and the destruction
    // of a suspended routine, both pass through it.
    struct Attempt { // a login that fails or is cancelled can be repeated
        bool& isPending;
        bool hasSucceeded = false;
        ~Attempt() {
            if (!hasSucceeded) isPending = false;
        }
    } attempt{waitForLogin};
    // The first start has failed or isn't finished, so the login starts the client itself. An
    // exception here ends the login.
    if (!isReady()) {
        Task<void> initialized = InitializeClient();
        co_await initialized;
    }
    if (!service().isLoggedIn()) {
        Task<void> loggedIn = service().logIn(playerId, displayName, settings->ParticipantUpdateFrequency);
        co_await loggedIn;
    }
    // The player's answer isn't checked; the login goes on without the permission.
    Utilities::VoiceChatUtilities::RequestAndroidMicPermission();
    Task<void> detects =
        service().detectActivity({settings->hangoverTime, settings->noiseFloor, settings->sensitivity});
    co_await detects;
    service().setInputVolume(settings->InputVolume);
    service().setTextVoice(settings->TTSVoiceDropdown);
    // Set before the waiting join runs, so that a failure there doesn't count as a failed login.
    attempt.hasSucceeded = true;
    // Emptied before it runs, so that the join runs once and LeaveChannel no longer takes it for a
    // waiting one.
    PendingJoin pending = std::exchange(pendingJoin, {});
    if (pending.run) pending.run();
}

void VoiceChatManager::Logout() {
    if (isReady()) service().logOut();
}

// --- channels

VoiceChatManager::Channel* VoiceChatManager::find(const Text& channel, unsigned request) {
    // Returns null if the entry is gone or has a newer request: once a channel goes from request 3
    // to 5, a routine holding 3 gets null. Call it again after every wait, because a pointer from
    // before may belong to an erased entry.
    auto found = channels.find(channel);
    return found != channels.end() && found->second.request == request ? &found->second : nullptr;
}

void VoiceChatManager::JoinChannel(const Text& channelName, VoiceCapability chatCapability, bool positional,
                                   const VoiceChannelOptions& channelOptions) {
    if (!isReady() || channelName.empty() || channelName == lastChannel) return;
    // Set before the service answers, because onJoined compares against it to decide whether the
    // channel is still wanted.
    lastChannel = channelName;
    // The replaced join never reached the service, so no event would remove its entry.
    if (pendingJoin.run) channels.erase(pendingJoin.channel);
    // An existing entry is reused, which keeps its count of unanswered joins for onJoined.
    Channel& channel = channels[channelName];
    channel.state = JoinChannelState::Joining;
    channel.request = ++requests;
    channel.isLeaving = false;
    std::optional<VoiceDistance> distance;
    if (positional) distance = settings->distance();
    // Captures copies, because the join may run only after the login, long after this call has
    // returned.
    auto join = [this, channelName, chatCapability, distance, channelOptions, request = requests] {
        start(JoinChannelInternal(channelName, chatCapability, distance, channelOptions, request));
    };
    pendingJoin = {};
    if (service().isLoggedIn()) join();
    else pendingJoin = {channelName, join};
}

Routine VoiceChatManager::JoinChannelInternal(Text channel, VoiceCapability capability,
                                              std::optional<VoiceDistance> distance, VoiceChannelOptions options,
                                              unsigned request) {
    if (!isReady()) co_return;
    // Keeps the player in one channel at a time.
    service().leaveAll();
    ++channels[channel].pendingJoins;
    std::string error;
    try {
        Task<void> joined = service().join(channel, capability, distance, options);
        co_await joined;
    } catch (const std::exception& failure) {
        // Only stored here, because the count below must go down after a failure as well.
        error = failure.what();
    }
    // The entry may have been erased meanwhile, or erased and created again with a count of 0,
    // which this older answer must not turn into -1.
    if (auto found = channels.find(channel); found != channels.end())
        found->second.pendingJoins = std::max(0, found->second.pendingJoins - 1);
    Channel* requested = find(channel, request);
    if (!error.empty()) {
        logError("the voice channel {0} cannot be joined: {1}", channel, error);
        // Failed also ends the wait in LeaveChannelAsync, which then erases the entry without
        // asking the service. If a newer request has taken over, `requested` is null and the
        // failure is only logged.
        if (requested) requested->state = JoinChannelState::Failed;
        if (requested && lastChannel == channel) lastChannel.clear(); // so that the channel can be requested again
    }
}

void VoiceChatManager::LeaveChannel(const Text& channelName) {
    if (lastChannel == channelName) lastChannel.clear();
    if (pendingJoin.run && pendingJoin.channel == channelName) { // the join was waiting for the login
        pendingJoin = {};
        channels.erase(channelName);
    }
    start(LeaveChannelAsync(channelName));
}

// Leaves the channel, unless a newer join has requested it again.
Routine VoiceChatManager::LeaveChannelAsync(Text channel) {
    auto found = channels.find(channel);
    // Leaving is already under way, or there is nothing to leave, as after a waiting join was
    // dropped.
    if (found == channels.end() || found->second.isLeaving) co_return;
    unsigned request = found->second.request;
    Channel* requested = &found->second;
    // A join can't be left before it is answered, so this looks again every 0.1 seconds: an answer
    // after 0.25 seconds is seen at about 0.3. A newer request or an erased entry ends the loop
    // with null.
    for (; requested && requested->state == JoinChannelState::Joining; requested = find(channel, request))
        co_await realSeconds(0.1);
    // LeaveChannel and onJoined can both have a routine here for one channel; the first to
    // continue sets `isLeaving`, and the other stops.
    if (!requested || requested->isLeaving) co_return;
    if (requested->state == JoinChannelState::Joined) {
        requested->isLeaving = true;
        try {
            Task<void> left = service().leave(channel);
            co_await left;
        } catch (...) {
            if (Channel* still = find(channel, request)) still->isLeaving = false; // so that leaving can be tried again
            throw;
        }
    }
    // onLeft may have erased the entry already, or a newer join may own it by now.
    if (find(channel, request)) channels.erase(channel);
}

Task<void> VoiceChatManager::LeaveAllChannels() {
    if (isReady()) {
        // Lets the same channel be requested again, and makes onJoined leave a channel whose join
        // is answered later.
        lastChannel.clear();
        service().leaveAll();
    }
    // Already finished, so awaiting it doesn't wait until the service has left.
    return Task<void>::finished();
}

// --- speaking

void VoiceChatManager::SendMessageToChannel(const Text& channelName, const Text& message) {
    if (isReady() && !message.empty()) service().sendText(channelName, message);
}

void VoiceChatManager::SubmitTTSMessage(const Text& message) {
    if (isReady() && !message.empty()) service().speakText(message);
}

void VoiceChatManager::Set3DPosition(SceneObject& speaker, const Text& channelName) {
    // Positions are ignored until the first participant of the channel has been added.
    if (channelParticipants.contains(channelName)) service().place(channelName, speaker.pose());
}

void VoiceChatManager::AdjustLocalUserVolume(int volume) {
    // Kept even if the client isn't ready; onJoined applies it.
    inputDevicesVolume = volume;
    if (isReady()) service().setInputVolume(volume);
}

void VoiceChatManager::AdjustRemoteUserVolume(int volume) {
    outputDevicesVolume = volume;
    if (isReady()) service().setOutputVolume(volume);
}

void VoiceChatManager::UpdateParticipantMuteState(const Text& channelName, const Text& displayName, bool mute) {
    if (Participant one = GetParticipantInChannel(channelName, displayName)) service().muteLocally(*one, mute);
}

void VoiceChatManager::UpdateAllParticipantsMuteState(const Text& channelName, const Text& displayName, bool mute) {
    for (auto& one : GetParticipantsInChannel(channelName))
        if (one->displayName != displayName) service().muteLocally(*one, mute);
}

void VoiceChatManager::SetParticipantVolume(const Text& channelName, const Text& displayName, float volume) {
    if (Participant one = GetParticipantInChannel(channelName, displayName))
        service().setLocalVolume(*one, int(volume));
}

std::vector<VoiceChatManager::Participant> VoiceChatManager::GetParticipantsInChannel(const Text& channelName) const {
    // The copy holds its own references, so a caller can go through it while events change the
    // channel's list. An unknown channel gives an empty one.
    std::vector<Participant> all;
    if (auto found = channelParticipants.find(channelName); found != channelParticipants.end())
        for (auto& wrapper : found->second) all.push_back(wrapper->participant);
    return all;
}

// Returns null if nobody matches. If two participants share a display name, the first in the list
// is taken.
template <class Condition> static VoiceChatManager::Participant
firstOf(const std::vector<VoiceChatManager::Participant>& all, Condition condition) {
    auto found = std::find_if(all.begin(), all.end(), condition);
    return found == all.end() ? nullptr : *found;
}

VoiceChatManager::Participant VoiceChatManager::GetParticipantInChannel(const Text& channelName,
                                                                        const Text& displayName) const {
    return firstOf(GetParticipantsInChannel(channelName), [&](auto& one) { return one->displayName == displayName; });
}

VoiceChatManager::Participant VoiceChatManager::GetLocalParticipantInChannel(const Text& channelName) const {
    return firstOf(GetParticipantsInChannel(channelName), [](auto& one) { return one->isSelf; });
}

// Compares the object, not the name, so one kept from an earlier stay in the channel doesn't
// count.
bool VoiceChatManager::hears(const VoiceParticipant& participant) const {
    return bool(
        firstOf(GetParticipantsInChannel(participant.channelName), [&](auto& one) { return one == &participant; }));
}

// --- devices

static std::vector<std::string> namesOf(const std::vector<Keep<VoiceDevice>>& devices) {
    std::vector<std::string> names;
    for (auto& device : devices) names.push_back(device->deviceName);
    return names;
}

static Keep<VoiceDevice> named(const std::vector<Keep<VoiceDevice>>& devices, const std::string& name) {
    for (auto& device : devices)
        if (device->deviceName == name) return device;
    logError("there is no audio device {0}", name);
    return nullptr;
}

std::optional<std::vector<std::string>> VoiceChatManager::GetAllInputDevices() {
    // No value means that the client isn't ready, which differs from an empty list of devices.
    return isReady() ? std::optional(namesOf(service().inputDevices())) : std::nullopt;
}

std::optional<std::vector<std::string>> VoiceChatManager::GetAllOutputDevices() {
    return isReady() ? std::optional(namesOf(service().outputDevices())) : std::nullopt;
}

VoiceChatManager::Device VoiceChatManager::GetInputDevice(const Text& name) {
    return isReady() ? named(service().inputDevices(), name) : nullptr;
}

VoiceChatManager::Device VoiceChatManager::GetOutputDevice(const Text& name) {
    return isReady() ? named(service().outputDevices(), name) : nullptr;
}

VoiceChatManager::Device VoiceChatManager::GetEffectiveInputDevice() {
    return isReady() ? service().inputDevice() : nullptr;
}

VoiceChatManager::Device VoiceChatManager::GetEffectiveOutputDevice() {
    return isReady() ? service().outputDevice() : nullptr;
}

}

using namespace Varnholt::VoiceChat;
DESCRIBE_ENUM(Varnholt::VoiceChat::JoinChannelState, Joining, Joined, Failed);
DESCRIBE(Varnholt::VoiceChat::VoiceChatManager, Varnholt::Framework::ServiceBase) {
    PROPERTIES(Instance, IsInitialized);
    FIELDS(showDebug, SpeakingCallback);
    METHODS(Startup, InitializeClient, Dispose, Login, Logout);
    // Scripts may leave out the channel options.
    method<&Self::JoinChannel>("JoinChannel").defaults(VoiceChannelOptions());
    METHODS(LeaveChannel, LeaveAllChannels, SendMessageToChannel, SubmitTTSMessage, Set3DPosition,
            AdjustLocalUserVolume, AdjustRemoteUserVolume, UpdateParticipantMuteState, UpdateAllParticipantsMuteState,
            SetParticipantVolume, GetParticipantsInChannel, GetParticipantInChannel, GetLocalParticipantInChannel,
            GetAllInputDevices, GetAllOutputDevices, GetInputDevice, GetOutputDevice, GetEffectiveInputDevice,
            GetEffectiveOutputDevice, SubscribeToVoiceEvents, UnsubscribeToVoiceEvents, RegisterParticipantEvents,
            UnregisterParticipantEvents);
}
