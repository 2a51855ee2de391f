/*
 * Checks how the engine deals with the system around it: answers from Android, links, the device's
 * id and language, and real windows with their input. Android is replaced by a scripted object,
 * and links go to a function that records them. The window tests use the real SDL and are skipped
 * without a display. Since a window system reacts with a delay, several of them repeat short waits
 * until a condition holds or the tries run out.
 */
#include "engine/graphics/gl/display.h"
#include "engine/input/input.h"
#include "engine/input/sdl_devices.h"
#include "engine/platform/platform.h"
#include "engine/platform/window.h"
#include "tests/support/test_world.h"

#include <SDL.h>

using namespace engine;

class CallbackReceiver : public Component {
public:
    std::string heard;
    void InitCallback(const std::string& text) { heard = text; }
};
// Android's answers name their target method as text, so it has to be registered under this name.
DESCRIBE(CallbackReceiver, engine::Component) { method<&Self::InitCallback>("InitCallback"); }

TEST(Platform, AndroidAnswersReachTheNamedObjectOnTheMainThread) {
    TestWorld world;
    auto& listener = world.create("Listener").add<CallbackReceiver>();
    auto android = std::make_shared<ScriptedAndroid>();
    android->answer = [](const ScriptedAndroid::Call& call) {
        // The temporary thread is joined at the end of this statement, so the message has been
        // delivered from another thread by the time the answer returns. The empty text checked
        // below therefore shows that the message waits for a frame, not that the thread was slow.
        std::jthread([call] { AndroidBridge::deliver("Listener", "InitCallback", call.method + " " + call.texts[0]); });
    };
    world.part<Platform>().android = android;
    android->call("Init", {"now"});
    EXPECT_EQ(listener.heard, "");
    world.frames(1);
    EXPECT_EQ(listener.heard, "Init now");
    // A message without a receiver is logged once and does not stop the frame.
    AndroidBridge::deliver("Nobody", "InitCallback", "");
    world.frames(1);
    EXPECT_EQ(world.logged("there is no object Nobody that receives the message InitCallback"), 1u);
}

TEST(Platform, OpensLinksButNeitherFilesNorPrograms) {
    Platform platform;
    std::vector<std::string> opened;
    platform.opener = [&](const std::string& link) { opened.push_back(link); };
    platform.openLink("market://details?id=a.b");
    // Besides other schemes, the list has one in capitals, texts without a scheme, an empty scheme
    // and an empty text.
    for (const char* link : {"file:///etc/passwd", "FILE:///etc/passwd", "/bin/sh", "--help", "://x", "",
                             "ssh://host/run", "javascript://x", "intent://x", "smb://host/x"})
        EXPECT_THROW(platform.openLink(link), Error) << link;
    // Compares the whole list, so a refused link that reached the opener before the error would
    // show up here.
    EXPECT_EQ(opened, std::vector<std::string>{"market://details?id=a.b"});
}

TEST(Platform, KnowsTheDeviceIdAndTheLanguage) {
    Platform platform, again;
    platform.useThisMachine();
    again.useThisMachine();
    EXPECT_EQ(platform.deviceId.size(), 32u);
    EXPECT_EQ(platform.deviceId, again.deviceId);
    // The id must not be the machine's own id in plain form. If the file cannot be read, the
    // search runs in an empty text and also finds nothing.
    EXPECT_EQ(files::tryReadText("/etc/machine-id").value_or("").find(platform.deviceId), std::string::npos);
    // The region decides between the two kinds of Chinese, the encoding after the dot is optional,
    // and languages without a translation fall back to English.
    for (auto [locale, language] : {std::pair("de_DE.UTF-8", "German"),
                                    {"zh_TW.UTF-8", "ChineseTraditional"},
                                    {"zh_CN", "ChineseSimplified"},
                                    {"fil_PH", "English"}, // Filipino, not Finnish
                                    {"C", "English"}})
        EXPECT_EQ(languageOf(locale), language);
}

TEST(Platform, FollowsTheUsersListOfLanguages) {
    struct Variable { // of the environment; restored after the test
        const char* name;
        const char* now = std::getenv(name);
        // Copied, because setenv may invalidate the pointer that getenv returned. The members are
        // initialised in the order of their declaration, so `name` must stay first.
        std::optional<std::string> before = now ? std::optional<std::string>(now) : std::nullopt;
        // A variable that did not exist before is removed again, not set to an empty text.
        ~Variable() { before ? setenv(name, before->c_str(), 1) : unsetenv(name); }
    } all{"LC_ALL"}, messages{"LC_MESSAGES"}, locale{"LANG"}, list{"LANGUAGE"};
    // Both take precedence over LANG and would hide the values set below.
    unsetenv("LC_ALL"), unsetenv("LC_MESSAGES");
    // The first entry of LANGUAGE wins over LANG, an empty list leaves the choice to LANG, and
    // with the C locale the list is ignored.
    for (auto [lang, languages, expected] : {std::tuple("en_US.UTF-8", "zh_CN:en", "ChineseSimplified"),
                                             {"zh_CN.UTF-8", "en_US:en", "English"},
                                             {"zh_TW.UTF-8", "", "ChineseTraditional"},
                                             {"C.UTF-8", "zh_CN", "English"}}) {
        setenv("LANG", lang, 1), setenv("LANGUAGE", languages, 1);
        Platform platform;
        platform.useThisMachine();
        EXPECT_EQ(platform.language, expected) << lang << ", " << languages;
    }
}

// Needs a display. On a machine without a display, run the test with `xvfb-run`.
TEST(Platform, WindowFollowsTheGame) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    for (bool withGlx : {false, true}) { // most headsets need GLX
        TestWorld world;
        Window window(world, "varnholt", 320, 200, withGlx);
        EXPECT_EQ(window.size(), Vector2(320, 200));
        // Uses the window's handle, so it is declared after the window and thus destroyed before
        // it.
        Display display(world, {.window = window.handle()});
        world.part<Input>().locksCursor = true;
        world.part<Platform>().screenMaySleep = false;
        world.frames(2);
        EXPECT_FALSE(world.isOver());
    }
}

// Players with a dense screen would otherwise start with a tiny window.
TEST(Platform, NewWindowIsLargeOnAnyScreen) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    TestWorld world;
    Window window(world, "varnholt");
    SDL_Rect screen{};
    ASSERT_EQ(SDL_GetDisplayBounds(0, &screen), 0);
    // The larger of the two shares counts, because a window that keeps its shape can fill only one
    // direction of a wide or tall screen.
    float part = std::max(window.size().x / float(screen.w), window.size().y / float(screen.h));
    EXPECT_GT(part, 0.65f);
    EXPECT_LE(part, 1);
}

// A player holds an item with the mouse, switches to another window, releases the button there and returns.
TEST(Platform, MouseButtonWorksAfterItsReleaseInAnotherWindow) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    if (std::system("command -v xdotool > /dev/null")) GTEST_SKIP() << "xdotool is not installed";
    TestWorld world;
    Window window(world, "varnholt mouse test", 320, 200);
    SdlDevices devices(world);
    const Input& input = world.part<Input>();
    // Runs a frame after each pause of 5 milliseconds, so it gives up after 1000 tries or a little
    // over five seconds. The condition is evaluated once more at the end, so it should have no
    // side effects.
    auto happens = [&](auto&& condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            world.frames(1);
        }
        return condition();
    };
    // Finds the window by its exact title, which must match the one given above; %1 in the actions
    // stands for the window that was found. A failed ASSERT leaves only this lambda, and the test
    // goes on.
    auto run = [](const std::string& actions) {
        ASSERT_EQ(std::system(("xdotool search --sync --name '^varnholt mouse test$' " + actions).c_str()), 0);
    };
    auto isHeld = [&] { return input.mouse.isHeld(MouseButton::Left); };
    world.frames(2);
    run("windowraise windowfocus mousemove --window %1 50 50");
    // xdotool counts y from the top and the engine from the bottom: 200 - 50 = 150.
    ASSERT_TRUE(happens([&] { return input.mousePosition == Vector2(50, 150); }));
    run("mousedown 1");
    ASSERT_TRUE(happens(isHeld));
    run("windowunmap");
    // The button is still down here, so losing the focus alone must release it.
    ASSERT_TRUE(happens([&] { return !world.isFocused && !isHeld(); }));
    run("mouseup 1");
    world.frames(2);
    run("windowmap --sync windowfocus");
    ASSERT_TRUE(happens([&] { return world.isFocused; }));
    world.frames(2);
    // Returning to the window must not bring the old press back.
    EXPECT_FALSE(isHeld());
    run("mousemove --window %1 60 50 mousedown 1");
    EXPECT_TRUE(happens(isHeld)) << "the next press counts";
    run("mouseup 1");
    EXPECT_TRUE(happens([&] { return !isHeld(); }));
}

// A phone is turned while a finger rests on it, and a window is enlarged below the mouse pointer.
TEST(Platform, NewWindowSizeEndsTouchesAndKeepsThePointerInItsPlace) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    TestWorld world;
    Window window(world, "varnholt size test", 320, 200);
    SdlDevices devices(world);
    Input& input = world.part<Input>();
    input.readsTouches = true;
    auto happens = [&](auto&& condition) {
        for (int i = 0; i < 1000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            world.frames(1);
        }
        return condition();
    };
    SDL_RaiseWindow(window.handle());
    SDL_SetWindowInputFocus(window.handle());
    SDL_WarpMouseInWindow(window.handle(), 50, 50);
    ASSERT_TRUE(happens([&] { return world.isFocused && input.mousePosition == Vector2(50, 150); }));
    SDL_Event finger{};
    // SDL_Event is a union whose members all begin with the type, so this also sets the event's
    // own type. The position is given as a share of the window, from 0 to 1.
    finger.tfinger = {.type = SDL_FINGERDOWN, .x = 0.9f, .y = 0.8f, .windowID = SDL_GetWindowID(window.handle())};
    SDL_PushEvent(&finger);
    ASSERT_TRUE(happens([&] { return input.touches().size() == 1; }));
    SDL_SetWindowSize(window.handle(), 200, 320);
    ASSERT_TRUE(happens([&] { return !input.touches().empty() && input.touches()[0].isOver(); }));
    EXPECT_EQ(input.touches()[0].phase, TouchPhase::Canceled);
    EXPECT_EQ(input.touches()[0].delta, Vector2(0));
    // The pointer stays 50 below the top edge, which is 320 - 50 = 270 from the bottom of the
    // taller window.
    EXPECT_EQ(input.mousePosition, Vector2(50, 270));
    // The change from 150 to 270 comes from the new height, so it must not count as a movement of
    // the mouse.
    EXPECT_EQ(input.mouseDelta, Vector2(0));
}

// Otherwise the window shows a distorted picture for a frame, and a click in this frame misses its target.
TEST(Platform, PictureHasTheNewWindowSizeInTheSameFrame) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    TestWorld world;
    Window window(world, "varnholt", 320, 200);
    Display display(world, {.window = window.handle()});
    Vector2 drawn{0};
    // Notes the size of the display's target while a frame is being drawn, not after it.
    world.at(Stage::Draw, [&] { drawn = {display.screen().width(), display.screen().height()}; });
    world.frames(2);
    EXPECT_EQ(drawn, Vector2(320, 200));
    SDL_SetWindowSize(window.handle(), 200, 320);
    // Only pumps events and runs no frame, so the single frame below is the first one after the
    // change and has to use the new size.
    for (int i = 0; i < 1000 && window.size() != Vector2(200, 320); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        SDL_PumpEvents();
    }
    world.frames(1);
    EXPECT_EQ(drawn, Vector2(200, 320));
}

// Otherwise a paused game in the background would keep the graphics card busy.
TEST(Platform, HiddenWindowIsNotDrawn) {
    if (!Window::isPossible()) GTEST_SKIP() << "there is no display";
    TestWorld world;
    Window window(world, "varnholt", 320, 200);
    Display display(world, {.window = window.handle()});
    const FrameTiming& timing = world.part<FrameTiming>();
    // Runs one frame and tells whether the present mark changed during it.
    auto isDrawn = [&] {
        uint64_t before = timing.presentCalled;
        world.frames(1);
        return timing.presentCalled != before;
    };
    EXPECT_TRUE(isDrawn());
    SDL_HideWindow(window.handle());
    EXPECT_FALSE(isDrawn());
    SDL_ShowWindow(window.handle());
    EXPECT_TRUE(isDrawn());
}
