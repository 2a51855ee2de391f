#pragma once

#include "engine/scene/world.h"

struct SDL_Window;

namespace engine {

// The game's window; a Display draws into it. It tells the world when it gets or loses the focus and when the player
// closes it, and follows what `Input` wants of the cursor and `Platform` of the screen's sleep.
class Window {
public:
    // Smaller, in the same shape, where the desktop has no room for it. `withGlx`: its context shall be one of GLX,
    // with the OpenGL of desktops, where the system has it. Else it is one of EGL, with OpenGL ES.
    Window(World& world, const std::string& title, int width = 1280, int height = 720, bool withGlx = false);
    ~Window();
    Window(const Window&) = delete;
    static bool isPossible(); // there is a display to open it on
    static void tell(const std::string& title,
                     const std::string& text); // in a box of the desktop's own, where no game can say it

    Vector2 size() const; // in pixels
    SDL_Window* handle() const;
    void decideFocus(bool decides); // it does, unless the player looks into a headset

private:
    struct State;
    std::shared_ptr<State> state;
};

}
