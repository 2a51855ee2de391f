#pragma once

struct SDL_Window;

// Handles an X server or Wayland compositor that ends before the game, at a logout or after a crash. Otherwise Xlib
// would end the program in the middle of its work, and SDL or Mesa's software renderer could hang when it shows a
// picture.
namespace engine::gl {

// Call before SDL initialises its video. Later calls that need a lost display then throw an Error, so that the game can
// save.
void surviveDisplayLoss();
bool isDisplayLost(SDL_Window* window); // if true, don't use the window any more, not even to close it

}
