#pragma once

#include "engine/graphics/pipeline.h"

struct SDL_Window;

namespace engine {

// The player's screen. It draws the world at Stage::Draw, in every frame, until it ends.
//
//     Display display(world, {.width = 1280, .height = 720});           // off-screen
//     Display display(world, {.window = window});                       // an SDL window made with SDL_WINDOW_OPENGL
//     world.frame(1 / 60.f);
//     display.save("clinic.png");
class Display {
public:
    struct Options {
        int width = 1280, height = 720; // of what one eye sees; a window has its own
        SDL_Window* window = nullptr;
        bool twoEyes = false; // side by side, as a headset wants them
        bool isES = true;     // off-screen; a window that shares with a headset may have the OpenGL of desktops instead
        bool verticalSync = true;
        bool everyFrame = true; // else only when `draw` is called: for a few pictures of a long game
    };
    Display(World& world, const Options& options); // throws an Error where nothing can be drawn
    ~Display();
    Display(const Display&) = delete;

    void resize(int width, int height);
    // While a headset is worn it draws for two eyes of this size, and a window shows what the left one sees. 0: no
    // longer.
    void wear(int width, int height);
    RenderTexture& screen() const; // what is drawn
    void draw();                   // what Stage::Draw does
    void present();                // a window shows it; Stage::End does it
    Keep<Texture> picture();
    void save(const std::filesystem::path& file); // PNG

    const DrawCounts& counts() const; // of the last frame

private:
    struct Inside;
    std::shared_ptr<Inside> inside;
};

}
