#include "engine/graphics/gl/display_loss.h"

#include "engine/core/log.h"

#include <SDL.h>
#include <SDL_syswm.h> // after all others, because its macros redefine names such as None

#include <poll.h>

namespace engine::gl {

static bool isGone = false;

void surviveDisplayLoss() {
    // Called when another program has destroyed the window, for example.
    XSetErrorHandler([](::Display* display, XErrorEvent* error) {
        char why[128] = "";
        XGetErrorText(display, error->error_code, why, sizeof why);
        logWarning("The window can't be used any more: {0}", why);
        isGone = true;
        return 0;
    });
    XSetIOErrorHandler([](::Display*) -> int {
        isGone = true;
        throw Error("the display has gone"); // if this handler returned, Xlib would end the program
    });
}

bool isDisplayLost(SDL_Window* window) {
    if (isGone || !window) return isGone;
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11)
        return false; // on Wayland, SDL sends a quit event instead
    pollfd line{ConnectionNumber(info.info.x11.display), POLLRDHUP, 0};
    return isGone = poll(&line, 1, 0) > 0;
}

}
