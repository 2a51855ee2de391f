/*
 * Runs the voice chat manager against a scripted service and compares what the service was asked
 * with what the Lua scripts heard. Talk connects the two: the manager's requests pile up in the
 * service as strings such as "join A", and its events arrive in Lua as a number with values,
 * joined into one text. The service answers by itself until a test turns that off and answers
 * single requests in an order of its choice. Events need frames to arrive, so the tests let time
 * pass before they call heard(), which also empties the text for the next expectation.
 */
#include "engine/core/settings.h"
#include "engine/platform/permissions.h"
#include "game/scripts/lua_manager.h"
#include "game/scripts/observer.h"
#include "game/voice/lip_sync_voice_bridge.h"
#include "game/voice/voice_chat_manager.h"
#include "game/voice/voice_chat_utilities.h"
#include "tests/support/test_world.h"

using namespace engine;
using namespace Varnholt::VoiceChat;

namespace {
// A player whose scripts record all events, and a service whose answers the test can control.
struct Talk : TestWorld {
    VoiceChatManager& voice = VoiceChatManager::Instance();
    // The cast is unchecked, so the world must have a ScriptedVoice as its voice service.
    ScriptedVoice& service = static_cast<ScriptedVoice&>(*part<Voice>().service);
    // Does not own the Vm; the LuaManager does, and replacing its luaEnv leaves this pointer
    // dangling.
    Vm* vm = nullptr;

    // The Lua table is in place before the observer and the voice service start, so no event of a
    // start or login goes unrecorded. Without a login, the constructor stops after the start, and
    // a test can watch the login itself.
    explicit Talk(bool isLoggedIn = true) {
        auto& scripts = Varnholt::LuaManager::Instance();
        scripts.luaEnv = std::make_unique<Vm>();
        vm = scripts.luaEnv.get();
        // Lua objects can't be printed directly, so a message (ids 8200 to 8299) is recorded by
        // its text and other objects by their display name. Event 8201 with the message hello
        // becomes "8201 hello, ".
        vm->run(R"(heard = ''
            app = {observer = {cs_dispatch = function(_, id, values)
                local words = {id}
                for _, value in ipairs(values) do
                    words[#words + 1] = type(value) == 'userdata' and (id // 100 == 82 and value.messageText or value.displayName) or tostring(value)
                end
                heard = heard .. table.concat(words, ' ') .. ', '
            end}})");
        Observer::Instance().OnInit();
        voice.Startup();
        runUntil([&] { return voice.IsInitialized(); });
        if (!isLoggedIn) return;
        voice.Login("p1", "Ann");
        frames(5);
        // Throws away the events of the login, so that a test begins with an empty text.
        heard();
    }
    std::string heard() { // since the last call
        std::string words = vm->global("heard").text();
        vm->run("heard = ''");
        return words;
    }
    // With near, the service receives "join near early" instead of "join early", and requestCount
    // tells the two apart.
    void join(const std::string& channel, bool near = false) {
        voice.JoinChannel(channel, VoiceCapability::TextAndAudio, near, {});
    }
    LipSync& mouthOf(const char* player) { // of a new avatar that follows the player's voice
        SceneObject& avatar = create("Avatar");
        LipSync& mouth = avatar.add<LipSync>();
        avatar.add<LipSyncVoiceBridge>().PlayerID = player;
        return mouth;
    }
    // Completes a waiting request, as a failure if there is a reason, and gives the manager 0.3
    // seconds to react. A failed ASSERT leaves just this helper, so the test itself continues.
    void answer(const std::string& words, const std::string& why = {}) {
        ASSERT_TRUE(service.answer(words, why)) << "there was no request to " << words;
        run(0.3);
    }
    // Counts exact matches among all requests since the service was created, including those that
    // were answered long ago.
    size_t requestCount(const std::string& words) const {
        return size_t(std::count(service.requests.begin(), service.requests.end(), words));
    }
};
}

TEST(VoiceChat, APlayerTalksInAChannel) {
    Talk talk(false);
    talk.join("early", true); // waits for the login
    EXPECT_EQ(talk.requestCount("join near early"), 0u);
    talk.voice.Login("p1", "Ann");
    // A second login during the first one is ignored: the service gets no "log in p2".
    talk.voice.Login("p2", "Bob");
    talk.frames(10);
    EXPECT_EQ(talk.heard(), "8001, 8101 early, 8309 Ann, ");
    EXPECT_EQ(talk.requestCount("join near early"), 1u);
    EXPECT_EQ(talk.requestCount("log in p2"), 0u);
    EXPECT_EQ(talk.requestCount("detect 2000 1000 43"), 1u);
    EXPECT_EQ(talk.requestCount("volume early 50"), 1u);
    EXPECT_EQ(talk.requestCount("voice en_US female"), 1u); // as set in the content
    // The channel is already joined, so this sends nothing, although it asks for the channel
    // without near.
    talk.join("early");
    EXPECT_EQ(talk.requestCount("join early"), 0u);

    talk.voice.SendMessageToChannel("early", "hello");
    // Empty messages are dropped, which is why the script hears a single 8201.
    talk.voice.SendMessageToChannel("early", "");
    talk.frames(3);
    EXPECT_EQ(talk.heard(), "8201 hello, ");
    VoiceParticipant& self = *talk.voice.GetLocalParticipantInChannel("early");
    talk.service.speak(self, 0.25);
    // The player's own voice gives its level first and then 8304 twice.
    EXPECT_EQ(talk.heard(), "8311 Ann 0.25, 8304 Ann, 8304 Ann, ");
    talk.service.speak(self, 0);
    self.isMuted = true;
    self.onMuteChanged();
    talk.service.speak(self, 0.5);
    // Silence gives the level 0.0 and 8303 twice, and muting gives 8301. Speaking while muted
    // still reports the level, but then a single 8304 with an additional true.
    EXPECT_EQ(talk.heard(), "8311 Ann 0.0, 8303 Ann, 8303 Ann, 8301 Ann, 8311 Ann 0.5, 8304 Ann true, ");

    // When one of two participants with the same name leaves, the other one stays.
    VoiceParticipant& first = talk.service.enter("early", "Guest", "g1");
    // Keep holds on to the participant after the exit below, because the test lets it speak once
    // more.
    Keep<VoiceParticipant> second(&talk.service.enter("early", "Guest", "g2"));
    // Mutes everybody in the channel except the named player.
    talk.voice.UpdateAllParticipantsMuteState("early", "Ann", true);
    // The volume is cut to a whole number, not rounded: 70.9 becomes 70.
    talk.voice.SetParticipantVolume("early", "Guest", 70.9f);
    EXPECT_TRUE(first.isMutedLocally && second->isMutedLocally && !self.isMutedLocally);
    EXPECT_EQ(first.localVolume, 70);
    talk.heard();
    talk.service.exit(*second);
    EXPECT_EQ(talk.voice.GetParticipantInChannel("early", "Guest"), &first);
    talk.service.speak(first, 0.1);
    talk.service.speak(*second, 0.1); // has left, so there is no event
    // For other players the level event is 8310 without a number, followed by one 8304.
    EXPECT_EQ(talk.heard(), "8310 Guest, 8304 Guest, ");

    talk.voice.LeaveChannel("early");
    talk.join("early"); // rejoins immediately; this and its events happen once
    talk.frames(10);
    EXPECT_EQ(talk.heard(), "8102 early, 8101 early, 8309 Ann, ");
    // If the handlers of the first visit were still attached, each of these events would come
    // twice.
    talk.service.speak(*talk.voice.GetLocalParticipantInChannel("early"), 0.5);
    EXPECT_EQ(talk.heard(), "8311 Ann 0.5, 8304 Ann, 8304 Ann, ");
    talk.voice.Logout();
    talk.frames(3);
    // A logout is a single event; the channel that ends with it is not reported by an 8102.
    EXPECT_EQ(talk.heard(), "8002, ");
    talk.voice.Login("p2", "Bob");
    talk.join("early");
    talk.frames(10);
    EXPECT_EQ(talk.heard(), "8001, 8101 early, 8309 Bob, ");
}

// A player joins and leaves channels faster than the service answers.
TEST(VoiceChat, TheLastRequestCounts) {
    {
        Talk talk;
        // Switched off after the constructor, whose start and login depend on automatic answers.
        talk.service.answersAutomatically = false;
        talk.join("A");
        talk.join("B"); // before A has been joined
        talk.answer("join A");
        EXPECT_EQ(talk.heard(), "8101 A, 8309 Ann, ");
        // The join of A could not be called back, so the manager lets it finish, leaves A and then
        // joins B. The waiting "leave A" proves that the manager asked for it by itself.
        talk.answer("leave A"); // A was joined too late
        talk.answer("join B");
        EXPECT_EQ(talk.heard(), "8102 A, 8101 B, 8309 Ann, ");
        EXPECT_EQ(talk.service.channels.size(), 1u);
        EXPECT_TRUE(talk.service.channels.contains("B"));
        EXPECT_EQ(talk.requestCount("leave B"), 0u);
    }
    {
        Talk talk;
        talk.service.answersAutomatically = false;
        talk.join("A");
        talk.voice.LeaveChannel("A"); // waits for the join, which fails
        talk.answer("join A", "the ward is full");
        EXPECT_EQ(talk.requestCount("leave A"), 0u);
        talk.join("A"); // must not count as already joined
        talk.answer("join A");
        talk.run(1);
        // The failed join has no event; the single 8101 belongs to the second attempt.
        EXPECT_EQ(talk.heard(), "8101 A, 8309 Ann, ");
        EXPECT_EQ(talk.requestCount("leave A"), 0u);
    }
    {
        Talk talk;
        talk.service.answersAutomatically = false;
        talk.join("A");
        talk.voice.LeaveChannel("A");
        talk.join("A"); // and back, all before the first answer
        talk.answer("join A");
        // This way back goes through "leave all", not "leave A". A counts as joined, then as left,
        // and then as joined again, which gives the five events below.
        talk.answer("leave all");
        talk.answer("leave all");
        talk.answer("join A");
        talk.run(1);
        EXPECT_EQ(talk.heard(), "8101 A, 8309 Ann, 8102 A, 8101 A, 8309 Ann, ");
        EXPECT_TRUE(talk.service.channels.contains("A"));
        EXPECT_EQ(talk.requestCount("leave A"), 0u);
        // A normal leave must still work afterwards, with nothing left over from the earlier
        // requests.
        talk.voice.LeaveChannel("A");
        talk.answer("leave A");
        EXPECT_EQ(talk.heard(), "8102 A, ");
    }
}

// Uses a plain TestWorld because Talk would already complete the start and the login.
TEST(VoiceChat, AFailedStartOrLoginCanBeRepeated) {
    TestWorld world;
    auto& service = static_cast<ScriptedVoice&>(*world.part<Voice>().service);
    service.answersAutomatically = false;
    VoiceChatManager& voice = VoiceChatManager::Instance();
    voice.JoinChannel("A", VoiceCapability::TextAndAudio, false, {});
    EXPECT_EQ(world.logged("Voice chat has not been initialized"), 1u);
    voice.Startup();
    // The request appears some time after Startup, so this tries to answer it in frame after frame
    // until it exists.
    ASSERT_TRUE(world.runUntil([&] { return service.answer("start", "no network"); }));
    // IsInitialized also becomes true after a failed start, so it says that the attempt is over,
    // not that it worked.
    ASSERT_TRUE(world.runUntil([&] { return voice.IsInitialized(); }));
    EXPECT_EQ(world.logged("Voice Initialization Error: no network"), 1u);
    // The first login fails with a reason and the second succeeds, because an empty reason means
    // success.
    for (const char* why : {"wrong name", ""}) {
        voice.Login("p1", "Ann");
        world.frames(3);
        // Unlike the login, this answer isn't asserted, so a pass without a new start request goes
        // on.
        service.answer("start");
        world.frames(3);
        ASSERT_TRUE(service.answer("log in p1", why));
        world.frames(3);
    }
    EXPECT_TRUE(service.isLoggedIn());
    // The signing key is part of the deployment and never logged.
    deployment().set("voiceSecretKey", "secret");
    // The expected text depends on the payload and on the key set above; changing either means
    // calculating it again.
    EXPECT_EQ(service.account.sign("{\"sub\":\"p1\"}"),
              "e30.eyJzdWIiOiJwMSJ9.0WvdJLbhYLx5PyM-omyh8tncyKocvMaCjuAUD5Y9C_A");
    EXPECT_EQ(world.logged("secret"), 0u);
    deployment().set("voiceSecretKey", "");
    EXPECT_THROW(service.account.sign("{}"), Error);
}

TEST(VoiceChat, AnAvatarsMouthFollowsItsPlayersVoice) {
    Talk talk;
    talk.join("A");
    talk.frames(5);
    LipSync& mouth = talk.mouthOf("Bob");
    auto& bridge = *mouth.object().get<LipSyncVoiceBridge>();
    Keep<VoiceParticipant> bob(&talk.service.enter("A", "Bob"));
    VoiceParticipant& eve = talk.service.enter("A", "Eve");
    talk.service.speak(eve, 0.9);
    // Until the player with the bridge's PlayerID speaks, the mouth has no analysis function at
    // all, however loud others are.
    EXPECT_FALSE(mouth.analysis);
    talk.service.speak(*bob, 0.05);
    // The bridge multiplies the level by 10: 0.05 opens the mouth to 0.5, and 0.08 to 0.8.
    EXPECT_FLOAT_EQ(mouth.analysis(), 0.5f);
    talk.run(0.5);
    EXPECT_NEAR(mouth.openness(), 0.5f, 0.01f);
    talk.service.speak(*bob, 0);
    EXPECT_EQ(mouth.analysis(), 0);
    talk.service.speak(*bob, 0.08);
    EXPECT_FLOAT_EQ(bridge.ExternalAnalysis(), 0.8f);
    EXPECT_EQ(talk.logged("audioLevel"), 0u);

    talk.service.exit(*bob); // in the middle of a word
    // Nobody reports silence for a player who has left, so the bridge must close the mouth itself.
    EXPECT_EQ(mouth.analysis(), 0);
    // This is a new participant object with the old name, and the bridge must follow it as well.
    bob = &talk.service.enter("A", "Bob");
    talk.service.speak(*bob, 0.02);
    EXPECT_FLOAT_EQ(mouth.analysis(), 0.2f);

    // The bridge has to remove its callback here, or the next words would reach a destroyed
    // object.
    mouth.object().destroyNow();
    talk.service.speak(*bob, 0);
    talk.service.speak(*bob, 0.1);
    talk.frames(2);
    EXPECT_EQ(talk.voice.SpeakingCallback.size(), 0u);
}

TEST(VoiceChat, AnAvatarsMouthClosesSoonAfterTheLastWord) {
    Talk talk;
    talk.join("A");
    talk.frames(5);
    LipSync& mouth = talk.mouthOf("Bob");
    VoiceParticipant& bob = talk.service.enter("A", "Bob");
    talk.service.speak(bob, 0.1);
    talk.run(0.3);
    EXPECT_GT(mouth.openness(), 0.9f);
    // The voice ends right after an update, so the service reports it with the next one.
    const double intervals[] = {10, 1, 0.2, 0.1}; // seconds; with `StateChange` there would be no regular updates
    // The longest delay before the service reports the silence, looked up by the update setting
    // that the manager chose.
    double interval = intervals[size_t(talk.service.updates)];
    double ended = talk.clock.time;
    talk.run(interval);
    talk.service.speak(bob, 0);
    talk.runUntil([&] { return mouth.openness() == 0; });
    // The limit includes the wait for the report: with an interval of 0.1 seconds, 0.11 remain for
    // closing the mouth, and with 0.2 just 0.01.
    EXPECT_LT(talk.clock.time - ended, 0.21);
}

TEST(VoiceChat, ChecksNamesAndPermissions) {
    using Utilities::VoiceChatUtilities;
    TestWorld world;
    EXPECT_TRUE(VoiceChatUtilities::IsValidChannelOrUserName("Ward-7(a)!+.=_~"));
    EXPECT_TRUE(VoiceChatUtilities::IsValidChannelOrUserName(""));
    EXPECT_FALSE(VoiceChatUtilities::IsValidChannelOrUserName("ward 7"));
    EXPECT_FALSE(VoiceChatUtilities::IsValidChannelOrUserName("病房"));
    EXPECT_EQ(world.logged("Can't join channel, Channel name has space in it ' '"), 1u);
    // The message quotes the entire character, although it takes several bytes in UTF-8.
    EXPECT_EQ(world.logged("Can't join channel, Channel name has invalid character '病'"), 1u);

    // Without an Android permission object, the microphone counts as permitted and there is no
    // Bluetooth permission to ask for.
    EXPECT_TRUE(VoiceChatUtilities::IsMicPermissionGranted());
    EXPECT_EQ(VoiceChatUtilities::GetBluetoothConnectPermissionCode(), "");
    auto android = std::make_shared<ScriptedPermissions>();
    world.part<DevicePermissions>().android = android;
    VoiceChatUtilities::RequestAndroidMicPermission();
    EXPECT_EQ(android->requests, std::vector<std::string>{"android.permission.RECORD_AUDIO"});
    android->granted = {"android.permission.RECORD_AUDIO"};
    // The permission is granted by now, so the number of requests stays at one.
    VoiceChatUtilities::RequestAndroidMicPermission();
    EXPECT_EQ(android->requests.size(), 1u);
    EXPECT_EQ(VoiceChatUtilities::GetBluetoothConnectPermissionCode(), "android.permission.BLUETOOTH_CONNECT");
    // Android 12 has API level 31, so 30 is the highest level that must be refused.
    android->constants["android.os.Build$VERSION.SDK_INT"] = "30";
    EXPECT_FALSE(VoiceChatUtilities::IsAndroid12AndUp());
}

TEST(VoiceChat, AFailedLeaveCanBeRepeated) {
    Talk talk;
    talk.join("a");
    talk.frames(10);
    talk.service.answersAutomatically = false;
    talk.voice.LeaveChannel("a");
    talk.frames(3);
    talk.answer("leave a", "busy");
    talk.service.answersAutomatically = true;
    talk.voice.LeaveChannel("a");
    talk.frames(10);
    // One request is the leave that failed, the other its repetition.
    EXPECT_EQ(talk.requestCount("leave a"), 2u);
}
TEST(VoiceChat, AChannelCanBeLeftDuringASpeakingEvent) {
    Talk talk;
    talk.join("a");
    talk.frames(10);
    VoiceParticipant& guest = talk.service.enter("a", "Guest", "g1");
    talk.heard();
    // The channel is gone before the manager has finished with the event. So 8102 comes before
    // 8304, and the guest's usual 8310 is absent.
    talk.voice.SpeakingCallback.add([&](VoiceParticipant*, bool) { talk.service.onLeft("a"); });
    talk.service.speak(guest, 0.5);
    EXPECT_EQ(talk.heard(), "8102 a, 8304 Guest, ");
}

// Otherwise a player who turns around would still hear the others from their previous side.
TEST(VoiceChat, TheServiceKnowsWhereThePlayerIsAndLooks) {
    Talk talk;
    talk.join("a", true);
    talk.frames(10);
    SceneObject& head = talk.create("Head");
    // A turn of 90 degrees about the vertical axis makes forward point right, so a rotation that
    // isn't passed on would show.
    head.setPose({2, 1.6f, 3}, angleAxis(90, up));
    talk.voice.Set3DPosition(head, "a");
    EXPECT_LT(distance(talk.service.ownPose.position, {2, 1.6f, 3}), 1e-4f);
    EXPECT_LT(distance(talk.service.ownPose.rotation * forward, right), 1e-4f);
}

TEST(VoiceChat, NoPositionIsSentToAChannelThatWasLeft) {
    Talk talk;
    talk.join("a");
    talk.frames(10);
    Keep<VoiceParticipant> guest(&talk.service.enter("a", "Guest", "g1"));
    SceneObject& speaker = talk.create("Speaker");
    talk.voice.Set3DPosition(speaker, "a");
    talk.voice.LeaveChannel("a");
    talk.frames(10);
    // The removal refers to a channel that has already been left. It must do no harm, and Keep
    // makes sure that the guest still exists.
    talk.service.onParticipantRemoved(*guest); // arrives late
    talk.voice.Set3DPosition(speaker, "a");
    // The one request comes from before the leave; the second call must not add another.
    EXPECT_EQ(talk.requestCount("place a 0 0 0"), 1u);
}
