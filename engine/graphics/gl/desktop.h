#pragma once

struct SDL_Window;

// The desktop below a window may go before the game does: at a logout, or when it crashes. Xlib would then end the
// program amid whatever it does, and Mesa's software drawing would never come back from showing a picture.
namespace engine::gl {

void outliveDesktop(); // before SDL opens its video: a call that needs the display then throws an Error, and there is
                       // time to save
bool isDesktopGone(SDL_Window* window); // nothing more must be asked of the window, not even to close

}
