#pragma once

#include "engine/scene/world.h"

struct SDL_Window;

namespace engine {

// The game's window, in which a Display draws. It notifies the world when it gains or loses the focus or is closed, and
// applies the cursor settings of `Input` and the screen saver setting of `Platform`.
class Window {
public:
    // If the desktop is too small, the window shrinks in proportion. Without a size, it is two thirds as large as the
    // screen. `withGlx`: uses GLX and desktop OpenGL if the system supports them; otherwise the window uses EGL and
    // OpenGL ES.
    Window(World& world, const std::string& title, int width = 0, int height = 0, bool withGlx = false);
    ~Window();
    Window(const Window&) = delete;
    static bool isPossible(); // true if there is a display
    // Shows a message box of the desktop, for errors that the game itself can't display.
    static void showMessage(const std::string& title, const std::string& text);

    Vector2 size() const; // in pixels
    SDL_Window* handle() const;
    void decideFocus(bool decides); // whether the window's focus counts as the game's; false while a headset is worn

private:
    struct State;
    std::shared_ptr<State> state;
};

}
