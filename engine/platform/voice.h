#pragma once

#include "engine/core/event.h"
#include "engine/core/maths.h"
#include "engine/core/task.h"

#include <map>
#include <optional>

namespace engine {

enum class VoiceCapability { TextOnly, AudioOnly, TextAndAudio }; // what a player may do in a channel
// How often the participants' state is updated.
enum class VoiceUpdates { StateChange, OnePerSecond, FivePerSecond, TenPerSecond };
enum class VoiceFade { InverseByDistance, LinearByDistance, ExponentialByDistance };

// A participant in a voice channel.
class VoiceParticipant : public Counted {
public:
    std::string displayName, playerId, channelName;
    bool isSelf = false;
    bool isMuted = false;        // muted for everybody, by the participant
    bool isMutedLocally = false; // muted only for this player
    bool isSpeaking = false;
    double audioEnergy = 0; // 0 to 1
    int localVolume = 50;

    Event<> onMuteChanged, onSpeakingChanged, onSpeakingWhileMuted, onAudioEnergyChanged;
};
class VoiceMessage : public Counted {
public:
    std::string senderDisplayName, senderPlayerId, channelName, messageText, messageId;
    bool isFromSelf = false;
};
class VoiceDevice : public Counted {
public:
    std::string deviceName;
};
struct VoiceChannelOptions {
    bool speaksThere = true; // the player's voice is sent to this channel
};

// How a voice fades with the distance between two players, in metres.
struct VoiceDistance {
    int audible = 32, conversational = 1;
    float fadeIntensity = 1;
    VoiceFade fade = VoiceFade::InverseByDistance;
};
struct VoiceActivity {
    int hangover = 2000; // ms
    int noiseFloor = 1000, sensitivity = 43;
};

struct VoiceAccount {
    std::string endpoint, domain, issuer;
    // Signs claims for the service with a key that is never sent to it. Throws if there is no key.
    std::function<std::string(const std::string& claims)> sign;
};
// Returns a token for voice services: header, claims and HMAC-SHA256 signature.
std::string signVoiceClaims(const std::string& claims, const std::string& key);

// The interface to a voice chat service. Use it only on the main thread. Slow operations return a task.
class VoiceService {
public:
    virtual ~VoiceService() = default;

    virtual Task<void> start(VoiceAccount account, bool avoidsRecordingConflicts) = 0;
    virtual Task<void> logIn(std::string playerId, std::string displayName, VoiceUpdates updates) = 0;
    virtual Task<void> logOut() = 0;
    virtual bool isLoggedIn() const = 0;

    // Without a distance, all participants hear each other equally loud.
    virtual Task<void> join(std::string channel, VoiceCapability capability, std::optional<VoiceDistance> distance,
                            VoiceChannelOptions options) = 0;
    virtual Task<void> leave(std::string channel) = 0;
    virtual Task<void> leaveAll() = 0;
    virtual Task<void> sendText(std::string channel, std::string text) = 0;
    virtual void speakText(std::string text) = 0; // speech synthesis, in the channel and on this device
    // Sets the pose of this player's head. Its rotation decides from which side the others are heard.
    virtual void place(const std::string& channel, const Pose& pose) = 0;
    virtual Task<void> setChannelVolume(std::string channel, int volume) = 0;

    virtual Task<void> detectActivity(VoiceActivity activity) = 0; // replaces the service's own speech detection
    virtual void setTextVoice(const std::string& name) = 0;
    virtual void setInputVolume(int volume) = 0;
    virtual void setOutputVolume(int volume) = 0;
    virtual void muteLocally(VoiceParticipant& participant, bool mute) = 0;
    virtual void setLocalVolume(VoiceParticipant& participant, int volume) = 0;

    virtual std::vector<Keep<VoiceDevice>> inputDevices() const = 0;
    virtual std::vector<Keep<VoiceDevice>> outputDevices() const = 0;
    virtual Keep<VoiceDevice> inputDevice() const = 0; // the device in use
    virtual Keep<VoiceDevice> outputDevice() const = 0;

    Event<> onInputDevices, onOutputDevices, onInputDevice, onOutputDevice;
    Event<> onRecovered, onRecovering, onNotRecovered; // state of the connection
    Event<> onLoggedIn, onLoggedOut;
    Event<const std::string&> onJoined, onLeft; // name of the channel
    Event<VoiceParticipant&> onParticipantAdded, onParticipantRemoved;
    Event<VoiceMessage&> onChannelMessage, onChannelMessageEdited, onChannelMessageDeleted;
    Event<VoiceMessage&> onDirectMessage, onDirectMessageEdited, onDirectMessageDeleted;
};

// A simulated service, for tests and for systems without one: the player is alone in each channel.
class ScriptedVoice : public VoiceService {
public:
    ScriptedVoice();

    std::vector<std::string> requests; // in order, for example "join ward"
    bool answersAutomatically = true;  // requests succeed a moment later; false: they wait for `answer`
    // Answers the oldest waiting request that is equal to `words`. With an error message in `why`, the request fails.
    bool answer(const std::string& words, const std::string& why = {});

    VoiceAccount account;
    VoiceUpdates updates = VoiceUpdates::StateChange; // as requested by the login
    std::map<std::string, std::vector<Keep<VoiceParticipant>>> channels;
    VoiceParticipant& enter(const std::string& channel, const std::string& displayName,
                            const std::string& playerId = {}); // adds another participant
    void exit(VoiceParticipant& participant);
    void speak(VoiceParticipant& participant, double energy); // 0: stops speaking
    void say(const std::string& channel, const std::string& sender, const std::string& text);
    int inputVolume = 50, outputVolume = 50;
    Pose ownPose; // the last one that the game has set

    Task<void> start(VoiceAccount account, bool avoidsRecordingConflicts) override;
    Task<void> logIn(std::string playerId, std::string displayName, VoiceUpdates updates) override;
    Task<void> logOut() override;
    bool isLoggedIn() const override { return loggedIn; }
    Task<void> join(std::string channel, VoiceCapability, std::optional<VoiceDistance> distance,
                    VoiceChannelOptions) override;
    Task<void> leave(std::string channel) override;
    Task<void> leaveAll() override;
    Task<void> sendText(std::string channel, std::string text) override;
    void speakText(std::string text) override { requests.push_back("speak " + text); }
    void place(const std::string& channel, const Pose& pose) override;
    Task<void> setChannelVolume(std::string channel, int volume) override {
        return request(format("volume {0} {1}", channel, volume));
    }
    Task<void> detectActivity(VoiceActivity activity) override;
    void setTextVoice(const std::string& name) override { requests.push_back("voice " + name); }
    void setInputVolume(int volume) override { inputVolume = volume; }
    void setOutputVolume(int volume) override { outputVolume = volume; }
    void muteLocally(VoiceParticipant& participant, bool mute) override { participant.isMutedLocally = mute; }
    void setLocalVolume(VoiceParticipant& participant, int volume) override { participant.localVolume = volume; }
    std::vector<Keep<VoiceDevice>> inputDevices() const override { return {microphone}; }
    std::vector<Keep<VoiceDevice>> outputDevices() const override { return {speaker}; }
    Keep<VoiceDevice> inputDevice() const override { return microphone; }
    Keep<VoiceDevice> outputDevice() const override { return speaker; }

private:
    Task<void> request(const std::string& words, std::function<void()> then = {});
    void drop(const std::string& channel);
    struct Request {
        std::string words;
        Task<void>::Source source;
        std::function<void()> then;
    };
    std::vector<Request> waiting;
    std::shared_ptr<int> life = std::make_shared<int>(); // expires with this object
    bool loggedIn = false;
    std::string ownId, ownName;
    Keep<VoiceDevice> microphone, speaker;
};

// The voice chat of this machine: world.part<Voice>().service
struct Voice {
    std::shared_ptr<VoiceService> service = std::make_shared<ScriptedVoice>();
};

}
