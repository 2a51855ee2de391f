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
    if (initState != Framework::InitState::None) return;
    initState = Framework::InitState::Initializing;
    start(getReady());
}
Routine VoiceChatManager::getReady() {
    Keep<Loading> loading = content().begin<VoiceSettings>(VoiceSettings::address);
    Task<void> loaded = loading->task();
    co_await loaded;
    if (loading->result()) _settings = static_cast<VoiceSettings*>(loading->result());
    else logError("Voice Initialization Error: {0}", loading->failure);
    inputDevicesVolume = _settings->InputVolume;
    outputDevicesVolume = _settings->ChannelVolume;
    try {
        Task<void> initialized = InitializeClient();
        co_await initialized;
    } catch (const std::exception& failure) {
        logError("Voice Initialization Error: {0}", failure.what());
    }
    initState = Framework::InitState::Inited;
}

static Task<void> afterStart(Task<void> started, std::function<void()> then) {
    co_await started;
    then();
}
Task<void> VoiceChatManager::InitializeClient() {
    return afterStart(service().start(_settings->account(), false), [self = Ref<VoiceChatManager>(this)] {
        if (!self) return;
        self->SubscribeToVoiceEvents();
        self->hasInitialized = true;
    });
}

void VoiceChatManager::Login(const Text& playerId, const Text& displayName) {
    if (waitForLogin) return;
    waitForLogin = true;
    start(LoginInternal(playerId, displayName));
}
Routine VoiceChatManager::LoginInternal(Text playerId, Text displayName) {
    struct Attempt { // one that fails or is broken off may be repeated
        bool& isOnItsWay;
        bool hasSucceeded = false;
        ~Attempt() {
            if (!hasSucceeded) isOnItsWay = false;
        }
    } attempt{waitForLogin};
    if (!isReady()) {
        Task<void> initialized = InitializeClient();
        co_await initialized;
    }
    if (!service().isLoggedIn()) {
        Task<void> loggedIn = service().logIn(playerId, displayName, _settings->ParticipantUpdateFrequency);
        co_await loggedIn;
    }
    Utilities::VoiceChatUtilities::RequestAndroidMicPermission();
    Task<void> detects =
        service().detectActivity({_settings->hangoverTime, _settings->noiseFloor, _settings->sensitivity});
    co_await detects;
    service().setInputVolume(_settings->InputVolume);
    service().setTextVoice(_settings->TTSVoiceDropdown);
    attempt.hasSucceeded = true;
    PendingJoin pending = std::exchange(_onLoginSuccess, {});
    if (pending.run) pending.run();
}
void VoiceChatManager::Logout() {
    if (isReady()) service().logOut();
}

// --- channels

VoiceChatManager::Channel* VoiceChatManager::find(const Text& channel, unsigned request) {
    auto found = _channelUri.find(channel);
    return found != _channelUri.end() && found->second.request == request ? &found->second : nullptr;
}

void VoiceChatManager::JoinChannel(const Text& channelName, VoiceCapability chatCapability, bool positional,
                                   const VoiceChannelOptions& channelOptions) {
    if (!isReady() || channelName.empty() || channelName == lastChannel) return;
    lastChannel = channelName;
    if (_onLoginSuccess.run) _channelUri.erase(_onLoginSuccess.channel);
    Channel& channel = _channelUri[channelName];
    channel.state = JoinChannelState::Joining;
    channel.request = ++requests;
    channel.isLeaving = false;
    std::optional<VoiceDistance> distance;
    if (positional) distance = _settings->distance();
    auto join = [this, channelName, chatCapability, distance, channelOptions, request = requests] {
        start(JoinChannelInternal(channelName, chatCapability, distance, channelOptions, request));
    };
    _onLoginSuccess = {};
    if (service().isLoggedIn()) join();
    else _onLoginSuccess = {channelName, join};
}

Routine VoiceChatManager::JoinChannelInternal(Text channel, VoiceCapability capability,
                                              std::optional<VoiceDistance> distance, VoiceChannelOptions options,
                                              unsigned request) {
    if (!isReady()) co_return;
    service().leaveAll();
    ++_channelUri[channel].onTheWay;
    std::string why;
    try {
        Task<void> joined = service().join(channel, capability, distance, options);
        co_await joined;
    } catch (const std::exception& failure) {
        why = failure.what();
    }
    if (auto found = _channelUri.find(channel); found != _channelUri.end())
        found->second.onTheWay = std::max(0, found->second.onTheWay - 1);
    Channel* asked = find(channel, request);
    if (!why.empty()) {
        logError("the voice channel {0} cannot be joined: {1}", channel, why);
        if (asked) asked->state = JoinChannelState::Failed;
        if (asked && lastChannel == channel) lastChannel.clear(); // it may be asked for again
    }
}

void VoiceChatManager::LeaveChannel(const Text& channelName) {
    if (lastChannel == channelName) lastChannel.clear();
    if (_onLoginSuccess.run && _onLoginSuccess.channel == channelName) { // the service has not heard of it yet
        _onLoginSuccess = {};
        _channelUri.erase(channelName);
    }
    start(LeaveChannelAsync(channelName));
}
// A join that came after it is another matter, and stays.
Routine VoiceChatManager::LeaveChannelAsync(Text channel) {
    auto found = _channelUri.find(channel);
    if (found == _channelUri.end() || found->second.isLeaving) co_return;
    unsigned request = found->second.request;
    Channel* asked = &found->second;
    for (; asked && asked->state == JoinChannelState::Joining; asked = find(channel, request))
        co_await realSeconds(0.1);
    if (!asked || asked->isLeaving) co_return;
    if (asked->state == JoinChannelState::Joined) {
        asked->isLeaving = true;
        try {
            Task<void> left = service().leave(channel);
            co_await left;
        } catch (...) {
            if (Channel* still = find(channel, request)) still->isLeaving = false; // it may be asked for again
            throw;
        }
    }
    if (find(channel, request)) _channelUri.erase(channel);
}
Task<void> VoiceChatManager::LeaveAllChannels() {
    if (isReady()) {
        lastChannel.clear();
        service().leaveAll();
    }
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
    if (_channelParticipants.contains(channelName)) service().place(channelName, speaker.position());
}

void VoiceChatManager::AdjustLocalUserVolume(int volume) {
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
    std::vector<Participant> all;
    if (auto found = _channelParticipants.find(channelName); found != _channelParticipants.end())
        for (auto& wrapper : found->second) all.push_back(wrapper->participant);
    return all;
}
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
    property<&Self::Instance>("Instance");
    property<&Self::IsInitialized>("IsInitialized");
    field<&Self::showDebug>("showDebug");
    field<&Self::SpeakingCallback>("SpeakingCallback");
    method<&Self::Startup>("Startup");
    method<&Self::InitializeClient>("InitializeClient");
    method<&Self::Dispose>("Dispose");
    method<&Self::Login>("Login");
    method<&Self::Logout>("Logout");
    method<&Self::JoinChannel>("JoinChannel").defaults(VoiceChannelOptions());
    method<&Self::LeaveChannel>("LeaveChannel");
    method<&Self::LeaveAllChannels>("LeaveAllChannels");
    method<&Self::SendMessageToChannel>("SendMessageToChannel");
    method<&Self::SubmitTTSMessage>("SubmitTTSMessage");
    method<&Self::Set3DPosition>("Set3DPosition");
    method<&Self::AdjustLocalUserVolume>("AdjustLocalUserVolume");
    method<&Self::AdjustRemoteUserVolume>("AdjustRemoteUserVolume");
    method<&Self::UpdateParticipantMuteState>("UpdateParticipantMuteState");
    method<&Self::UpdateAllParticipantsMuteState>("UpdateAllParticipantsMuteState");
    method<&Self::SetParticipantVolume>("SetParticipantVolume");
    method<&Self::GetParticipantsInChannel>("GetParticipantsInChannel");
    method<&Self::GetParticipantInChannel>("GetParticipantInChannel");
    method<&Self::GetLocalParticipantInChannel>("GetLocalParticipantInChannel");
    method<&Self::GetAllInputDevices>("GetAllInputDevices");
    method<&Self::GetAllOutputDevices>("GetAllOutputDevices");
    method<&Self::GetInputDevice>("GetInputDevice");
    method<&Self::GetOutputDevice>("GetOutputDevice");
    method<&Self::GetEffectiveInputDevice>("GetEffectiveInputDevice");
    method<&Self::GetEffectiveOutputDevice>("GetEffectiveOutputDevice");
    method<&Self::SubscribeToVoiceEvents>("SubscribeToVoiceEvents");
    method<&Self::UnsubscribeToVoiceEvents>("UnsubscribeToVoiceEvents");
    method<&Self::RegisterParticipantEvents>("RegisterParticipantEvents");
    method<&Self::UnregisterParticipantEvents>("UnregisterParticipantEvents");
}
