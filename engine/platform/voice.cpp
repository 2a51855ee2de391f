#include "engine/platform/voice.h"

#include "engine/core/cipher.h"
#include "engine/reflect/describe.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace engine {

static std::string base64Url(ByteView bytes) {
    std::string text = base64(bytes);
    text.erase(std::find(text.begin(), text.end(), '='), text.end());
    std::replace(text.begin(), text.end(), '+', '-');
    std::replace(text.begin(), text.end(), '/', '_');
    return text;
}

std::string signVoiceClaims(const std::string& claims, const std::string& key) {
    if (key.empty()) throw Error("there is no key for the voice chat");
    std::string text = base64Url(viewOf("{}")) + "." + base64Url(viewOf(claims));
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!HMAC(EVP_sha256(), key.data(), int(key.size()), viewOf(text).data(), text.size(), digest, &size))
        throw Error("the signature failed");
    return text + "." + base64Url({digest, size});
}

// --- the simulated service

ScriptedVoice::ScriptedVoice() : microphone(make<VoiceDevice>()), speaker(make<VoiceDevice>()) {
    microphone->deviceName = "Scripted microphone";
    speaker->deviceName = "Scripted speaker";
}

Task<void> ScriptedVoice::request(const std::string& words, std::function<void()> then) {
    requests.push_back(words);
    waiting.push_back({words, {}, std::move(then)});
    Task<void> task = waiting.back().source.task();
    if (answersAutomatically)
        mainThread().post([this, words, alive = std::weak_ptr(life)] {
            if (!alive.expired()) answer(words);
        });
    return task;
}

bool ScriptedVoice::answer(const std::string& words, const std::string& why) {
    auto found = std::find_if(waiting.begin(), waiting.end(), [&](const Request& r) { return r.words == words; });
    if (found == waiting.end()) return false;
    Request request = std::move(*found);
    waiting.erase(found);
    if (!why.empty()) {
        request.source.fail(why);
        return true;
    }
    if (request.then) request.then();
    request.source.succeed();
    return true;
}

Task<void> ScriptedVoice::start(VoiceAccount given, bool) {
    account = std::move(given);
    return request("start");
}
Task<void> ScriptedVoice::logIn(std::string playerId, std::string displayName, VoiceUpdates frequency) {
    updates = frequency;
    return request("log in " + playerId, [this, playerId, displayName] {
        ownId = playerId;
        ownName = displayName;
        loggedIn = true;
        onLoggedIn();
    });
}

Task<void> ScriptedVoice::logOut() {
    return request("log out", [this] {
        loggedIn = false;
        channels.clear();
        onLoggedOut();
    });
}

Task<void> ScriptedVoice::join(std::string channel, VoiceCapability, std::optional<VoiceDistance> distance,
                               VoiceChannelOptions) {
    return request((distance ? "join near " : "join ") + channel, [this, channel] {
        if (!channels.try_emplace(channel).second) return;
        onJoined(channel);
        if (channels.contains(channel)) enter(channel, ownName, ownId);
    });
}
void ScriptedVoice::drop(const std::string& channel) {
    if (channels.erase(channel)) onLeft(channel);
}
Task<void> ScriptedVoice::leave(std::string channel) {
    return request("leave " + channel, [this, channel] { drop(channel); });
}
Task<void> ScriptedVoice::leaveAll() {
    return request("leave all", [this] {
        while (!channels.empty()) drop(std::string(channels.begin()->first));
    });
}

Task<void> ScriptedVoice::sendText(std::string channel, std::string text) {
    return request("say " + channel + " " + text, [this, channel, text] { say(channel, ownName, text); });
}
void ScriptedVoice::place(const std::string& channel, const Pose& pose) {
    ownPose = pose;
    requests.push_back(format("place {0} {1} {2} {3}", channel, pose.position.x, pose.position.y, pose.position.z));
}
Task<void> ScriptedVoice::detectActivity(VoiceActivity activity) {
    return request(format("detect {0} {1} {2}", activity.hangover, activity.noiseFloor, activity.sensitivity));
}

// --- other participants

VoiceParticipant& ScriptedVoice::enter(const std::string& channel, const std::string& displayName,
                                       const std::string& playerId) {
    auto participant = make<VoiceParticipant>();
    participant->displayName = displayName;
    participant->playerId = playerId.empty() ? displayName : playerId;
    participant->channelName = channel;
    participant->isSelf = playerId == ownId && !ownId.empty();
    channels[channel].push_back(participant);
    onParticipantAdded(*participant);
    return *participant;
}
void ScriptedVoice::exit(VoiceParticipant& participant) {
    Keep<VoiceParticipant> gone(&participant);
    std::erase(channels[participant.channelName], gone);
    onParticipantRemoved(participant);
}
void ScriptedVoice::speak(VoiceParticipant& participant, double energy) {
    bool speaks = energy > 0;
    participant.audioEnergy = energy;
    participant.onAudioEnergyChanged();
    if (participant.isMuted && speaks) participant.onSpeakingWhileMuted();
    if (participant.isMuted || participant.isSpeaking == speaks) return;
    participant.isSpeaking = speaks;
    participant.onSpeakingChanged();
}

void ScriptedVoice::say(const std::string& channel, const std::string& sender, const std::string& text) {
    auto message = make<VoiceMessage>();
    message->senderDisplayName = sender;
    message->channelName = channel;
    message->messageText = text;
    message->isFromSelf = sender == ownName;
    onChannelMessage(*message);
}

}

DESCRIBE_ENUM(engine::VoiceCapability, TextOnly, AudioOnly, TextAndAudio);
DESCRIBE_ENUM(engine::VoiceUpdates, StateChange, OnePerSecond, FivePerSecond, TenPerSecond);
DESCRIBE_ENUM(engine::VoiceFade, InverseByDistance, LinearByDistance, ExponentialByDistance);
DESCRIBE(engine::VoiceParticipant, engine::Object) {
    readOnly<&Self::displayName>("displayName");
    readOnly<&Self::playerId>("playerId");
    readOnly<&Self::channelName>("channelName");
    readOnly<&Self::isSelf>("isSelf");
    readOnly<&Self::isMuted>("isMuted");
    readOnly<&Self::isMutedLocally>("isMutedLocally");
    readOnly<&Self::isSpeaking>("isSpeaking");
    readOnly<&Self::audioEnergy>("audioEnergy");
    readOnly<&Self::localVolume>("localVolume");
}
DESCRIBE(engine::VoiceMessage, engine::Object) {
    readOnly<&Self::senderDisplayName>("senderDisplayName");
    readOnly<&Self::senderPlayerId>("senderPlayerId");
    readOnly<&Self::channelName>("channelName");
    readOnly<&Self::messageText>("messageText");
    readOnly<&Self::messageId>("messageId");
    readOnly<&Self::isFromSelf>("isFromSelf");
}
DESCRIBE(engine::VoiceDevice, engine::Object) { readOnly<&Self::deviceName>("deviceName"); }
DESCRIBE(engine::VoiceChannelOptions, engine::Record) {
    constructor<>();
    FIELDS(speaksThere);
}
