/*
 * Opens the game's SDL window and connects it with the world. The constructor tries desktop OpenGL
 * through GLX if asked, falls back to OpenGL ES through EGL, and then registers two callbacks: at
 * Stage::Input, read() passes quit, focus and screen changes to the world, and at Stage::End,
 * apply() passes the cursor, screen saver and text input settings to SDL. Both work on a State
 * that the window owns, and they do nothing once it is gone.
 */
#include "engine/platform/window.h"

#include "engine/core/log.h"
#include "engine/graphics/gl/display_loss.h"
#include "engine/input/clipboard.h"
#include "engine/input/input.h"
#include "engine/platform/platform.h"
#include "engine/ui/input_field.h"
#include "engine/ui/screen_density.h"

#include <SDL.h>

namespace engine {

// Replaces a missing size by 1280x720, or more on a larger screen. The density that a screen reports is often wrong, so
// it doesn't count.
static void chooseSize(int& width, int& height) {
    if (width > 0 && height > 0) return;
    SDL_Rect screen{};
    float scale = 1;
    // The smaller ratio decides, so a wide screen of 3440x1440 gives 1.33 and a window of
    // 1706x960. If SDL can't tell the bounds, the scale stays 1.
    if (SDL_GetDisplayBounds(0, &screen) == 0)
        scale = std::max(1.0f, std::min(float(screen.w) / 1920, float(screen.h) / 1080));
    width = int(1280 * scale);
    height = int(720 * scale);
}

// Shrinks the size in proportion if it doesn't fit on the desktop, for example when it is that of a phone's screen.
static void fit(int& width, int& height) {
    SDL_Rect room{};
    constexpr int title = 40; // height of the title bar, pixels
    if (SDL_GetDisplayUsableBounds(0, &room) != 0 || room.w <= 0 || room.h <= title) return;
    // For example, 1000x2000 in a room of 1920x1040 has 1000 pixels of height left without the
    // title, so the part is 0.5 and the window becomes 500x1000. The 1.0 keeps a small window from
    // growing.
    float part = std::min({1.0f, float(room.w) / float(width), float(room.h - title) / float(height)});
    width = int(float(width) * part);
    height = int(float(height) * part);
}

// False if SDL runs without a display, which it does when none is available.
static bool hasDisplay() {
    std::string_view driver = SDL_GetCurrentVideoDriver();
    return driver != "dummy" && driver != "offscreen";
}

struct Window::State {
    explicit State(World& world) : world(world) {}
    World& world;
    SDL_Window* window = nullptr;
    bool hasVideo = false, cursorShown = true, cursorLocked = false, maySleep = true, typing = false,
         decidesFocus = true, isLost = false;

    ~State() { close(); }
    bool open(const std::string& title, int width, int height, bool withGlx) {
        gl::surviveDisplayLoss();
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, withGlx ? "0" : "1"); // an environment variable takes precedence
        SDL_SetHint(SDL_HINT_OPENGL_ES_DRIVER, withGlx ? "0" : "1");
        if (withGlx && SDL_GetHintBoolean(SDL_HINT_VIDEO_X11_FORCE_EGL, SDL_FALSE))
            return false; // EGL is forced; don't start SDL yet, because restarting it for EGL would show no window
        if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) return false;
        // Set before the checks that can fail, so that close() balances the successful start in
        // those cases too.
        hasVideo = true;
        // SDL_SetError returns -1, so this stores the message for the constructor's exception and
        // returns false.
        if (!hasDisplay()) return SDL_SetError("there is no display") == 0;
        if (withGlx && std::string_view(SDL_GetCurrentVideoDriver()) != "x11") return false;
        // SDL needs these attributes before it creates the window, because they influence the
        // window's pixel format.
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK,
                            withGlx ? SDL_GL_CONTEXT_PROFILE_CORE : SDL_GL_CONTEXT_PROFILE_ES);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, withGlx ? 4 : 3);
        SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, withGlx ? 3 : 2);
        SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
        chooseSize(width, height);
        fit(width, height);
        window = SDL_CreateWindow(title.c_str(), SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                                  SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
        if (!window || !withGlx) return window;
        SDL_GLContext trial = SDL_GL_CreateContext(window); // an older graphics card may not support this version
        if (trial) SDL_GL_DeleteContext(trial);
        return trial;
    }

    void close() {
        if (gl::isDisplayLost(window)) return;
        guarded("closing the window", [this] {
            // std::exchange clears each member as it is released, so close() can run more than
            // once: after a failed attempt and again in the destructor.
            if (window) SDL_DestroyWindow(std::exchange(window, nullptr));
            if (std::exchange(hasVideo, false)) SDL_QuitSubSystem(SDL_INIT_VIDEO);
        });
    }

    void read() {
        if (gl::isDisplayLost(window)) {
            if (std::exchange(isLost, true)) return;
            logWarning("The display is no longer available, so the game ends.");
            return world.quit();
        }
        SDL_PumpEvents();
        SDL_Event event; // input devices read their own events
        // Takes just the events from SDL_QUIT to SDL_SYSWMEVENT out of the queue. Keyboard, mouse
        // and controller events have higher numbers and stay there.
        while (SDL_PeepEvents(&event, 1, SDL_GETEVENT, SDL_QUIT, SDL_SYSWMEVENT) > 0) {
            if (event.type == SDL_QUIT) world.quit();
            if (event.type != SDL_WINDOWEVENT) continue;
            if (event.window.event == SDL_WINDOWEVENT_DISPLAY_CHANGED) readScreen();
            if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED && decidesFocus) world.setFocus(true);
            if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) {
                // The key releases will go to another window, so without this a held key would
                // stay pressed. It happens even while the window's focus doesn't count as the
                // game's.
                world.part<Input>().releaseAll();
                if (decidesFocus) world.setFocus(false);
            }
        }
    }

    // Reads the properties of the screen that the window is on.
    void readScreen() {
        int screen = SDL_GetWindowDisplayIndex(window);
        SDL_DisplayMode mode{};
        if (decidesFocus && SDL_GetCurrentDisplayMode(screen, &mode) == 0 && mode.refresh_rate > 0)
            world.part<Platform>().refreshRate = float(mode.refresh_rate);
        float density = 0;
        if (SDL_GetDisplayDPI(screen, &density, nullptr, nullptr) == 0 && density > 0) screenDensity() = density;
    }

    void apply(const Input& input, const Platform& platform) {
        if (gl::isDisplayLost(window)) return;
        // Each std::exchange here stores the wanted setting and compares it with the previous one,
        // so SDL is called only on a change.
        if (std::exchange(cursorShown, input.showsCursor) != input.showsCursor)
            SDL_ShowCursor(input.showsCursor ? SDL_ENABLE : SDL_DISABLE);
        if (std::exchange(cursorLocked, input.locksCursor) != input.locksCursor) {
            SDL_SetRelativeMouseMode(input.locksCursor ? SDL_TRUE : SDL_FALSE);
            // A locked cursor points at the centre of the window, so let it reappear there.
            if (!input.locksCursor && SDL_GetKeyboardFocus() == window) {
                int width = 0, height = 0;
                SDL_GetWindowSize(window, &width, &height);
                SDL_WarpMouseInWindow(window, width / 2, height / 2);
            }
        }
        if (std::exchange(maySleep, platform.screenMaySleep) != platform.screenMaySleep)
            platform.screenMaySleep ? SDL_EnableScreenSaver() : SDL_DisableScreenSaver();
        // Text input runs while the typist is an InputField. With another kind of typist, or with
        // none, the cast gives null and it stops.
        if (bool types = dynamic_cast<InputField*>(input.typist.get()); std::exchange(typing, types) != types)
            types ? SDL_StartTextInput() : SDL_StopTextInput();
    }
};

bool Window::isPossible() {
    gl::surviveDisplayLoss();
    // SDL counts the starts of a subsystem, so the quit below doesn't end the video of a window
    // that is already open.
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) return false;
    bool isThere = hasDisplay();
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    return isThere;
}

void Window::showMessage(const std::string& title, const std::string& text) {
    if (isPossible()) SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_ERROR, title.c_str(), text.c_str(), nullptr);
}

Window::Window(World& world, const std::string& title, int width, int height, bool withGlx)
    : state(std::make_shared<State>(world)) {
    bool isOpen = withGlx && state->open(title, width, height, true);
    // The hints take effect when the video subsystem starts, so the GLX attempt must be shut down
    // completely before the one with EGL.
    if (!isOpen) state->close();
    if (!isOpen && !state->open(title, width, height, false))
        throw Error("no window can be opened: {0}", SDL_GetError());
    SDL_StopTextInput(); // otherwise an input method, for example for Chinese, intercepts the keys for walking

    auto& clipboard = world.part<Clipboard>();
    clipboard.read = [] {
        std::unique_ptr<char, void (*)(void*)> text(SDL_GetClipboardText(), SDL_free);
        return std::string(text ? text.get() : "");
    };
    clipboard.write = [](const std::string& text) { SDL_SetClipboardText(text.c_str()); };
    Input& input = world.part<Input>();
    Platform& platform = world.part<Platform>();
    state->readScreen();
    // The callbacks hold weak pointers, so they don't keep the window open after its owner has
    // destroyed it.
    world.at(
        Stage::Input,
        [state = std::weak_ptr(state)] {
            if (auto open = state.lock()) open->read();
        },
        -3);
    world.at(Stage::End, [&input, &platform, state = std::weak_ptr(state)] {
        if (auto open = state.lock()) open->apply(input, platform);
    });
}
Window::~Window() = default;

Vector2 Window::size() const {
    int width = 0, height = 0;
    SDL_GetWindowSizeInPixels(state->window, &width, &height);
    return {width, height};
}
SDL_Window* Window::handle() const { return state->window; }
void Window::decideFocus(bool decides) {
    // When the window takes over again, read() has skipped the focus events of the meantime, so
    // the world gets the current state. Giving up the decision leaves the world's focus as it is.
    if (std::exchange(state->decidesFocus, decides) == decides || !decides) return;
    state->world.setFocus(SDL_GetWindowFlags(state->window) & SDL_WINDOW_INPUT_FOCUS);
}

}
