#include "engine/graphics/gl/display.h"
#include "engine/input/input.h"
#include "engine/platform/platform.h"
#include "engine/platform/window.h"
#include "tests/support/test_world.h"

using namespace engine;

class CallbackReceiver : public Component {
public:
    std::string heard;
    void InitCallback(const std::string& text) { heard = text; }
};
DESCRIBE(CallbackReceiver, engine::Component) { method<&Self::InitCallback>("InitCallback"); }

TEST(Platform, AndroidAnswersReachTheNamedObjectOnTheMainThread) {
    TestWorld world;
    auto& listener = world.create("Listener").add<CallbackReceiver>();
    auto android = std::make_shared<ScriptedAndroid>();
    android->answer = [](const ScriptedAndroid::Call& call) {
        std::jthread([call] { AndroidBridge::deliver("Listener", "InitCallback", call.method + " " + call.texts[0]); });
    };
    world.part<Platform>().android = android;
    android->call("Init", {"now"});
    EXPECT_EQ(listener.heard, "");
    world.frames(1);
    EXPECT_EQ(listener.heard, "Init now");
    AndroidBridge::deliver("Nobody", "InitCallback", "");
    world.frames(1);
    EXPECT_EQ(world.logged("there is no object Nobody that receives the message InitCallback"), 1u);
}

TEST(Platform, OpensLinksButNeitherFilesNorPrograms) {
    Platform platform;
    std::vector<std::string> opened;
    platform.opener = [&](const std::string& link) { opened.push_back(link); };
    platform.openLink("market://details?id=a.b");
    for (const char* link : {"file:///etc/passwd", "FILE:///etc/passwd", "/bin/sh", "--help", "://x", "",
                             "ssh://host/run", "javascript://x", "intent://x", "smb://host/x"})
        EXPECT_THROW(platform.openLink(link), Error) << link;
    EXPECT_EQ(opened, std::vector<std::string>{"market://details?id=a.b"});
}

TEST(Platform, KnowsTheDeviceIdAndTheLanguage) {
    Platform platform, again;
    platform.useThisMachine();
    again.useThisMachine();
    EXPECT_EQ(platform.deviceId.size(), 32u);
    EXPECT_EQ(platform.deviceId, again.deviceId);
    EXPECT_EQ(files::tryReadText("/etc/machine-id").value_or("").find(platform.deviceId), std::string::npos);
    for (auto [locale, language] : {std::pair("de_DE.UTF-8", "German"),
                                    {"zh_TW.UTF-8", "ChineseTraditional"},
                                    {"zh_CN", "ChineseSimplified"},
                                    {"fil_PH", "English"}, // Filipino, not Finnish
                                    {"C", "English"}})
        EXPECT_EQ(languageOf(locale), language);
}

// Needs a display. On a machine without a display, run the test with `xvfb-run`.
TEST(Platform, WindowFollowsTheGame) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    for (bool withGlx : {false, true}) { // most headsets need GLX
        TestWorld world;
        Window window(world, "varnholt", 320, 200, withGlx);
        EXPECT_EQ(window.size(), Vector2(320, 200));
        Display display(world, {.window = window.handle()});
        world.part<Input>().locksCursor = true;
        world.part<Platform>().screenMaySleep = false;
        world.frames(2);
        EXPECT_FALSE(world.isOver());
    }
}
