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

// The socket to the X server or the Wayland compositor, or -1 if there is none.
static int connectionOf(SDL_Window* window) {
    SDL_SysWMinfo info;
    SDL_VERSION(&info.version);
    if (!SDL_GetWindowWMInfo(window, &info)) return -1;
    if (info.subsystem == SDL_SYSWM_X11) return ConnectionNumber(info.info.x11.display);
    if (info.subsystem != SDL_SYSWM_WAYLAND) return -1;
    static auto socketOf = reinterpret_cast<int (*)(wl_display*)>(
        SDL_LoadFunction(SDL_LoadObject("libwayland-client.so.0"), "wl_display_get_fd")); // SDL uses this library, too
    return socketOf ? socketOf(info.info.wl.display) : -1;
}

bool isDisplayLost(SDL_Window* window) {
    if (isGone || !window) return isGone;
    pollfd line{connectionOf(window), POLLRDHUP, 0};
    return isGone = poll(&line, 1, 0) > 0;
}

}
