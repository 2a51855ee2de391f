#pragma once

#include "engine/graphics/pipeline.h"

struct SDL_Window;

namespace engine {

// The player's screen. It draws the world at `Stage::Draw` in every frame, until it is destroyed.
class Display {
public:
    struct Options {
        int width = 1280, height = 720; // for one eye; a window's own size takes precedence
        SDL_Window* window = nullptr;
        bool twoEyes = false; // draws both eyes side by side, as for a headset
        bool isES = true;     // OpenGL ES instead of desktop OpenGL, if drawing off-screen
        bool verticalSync = true;
        // If false, draws only when `draw` is called: for a few pictures of a long game.
        bool everyFrame = true;
    };
    Display(World& world, const Options& options); // throws an Error if drawing is impossible
    ~Display();
    Display(const Display&) = delete;

    void resize(int width, int height);
    // Draws for a headset with two eyes of this size, while a window shows the left eye's view. A size of 0
    // returns to the desktop.
    void setHeadsetSize(int width, int height);
    RenderTexture& screen() const; // the texture into which the world is drawn
    void draw();                   // called at `Stage::Draw`
    void present();                // shows the picture in the window; called at `Stage::End`
    Keep<Texture> picture();
    void save(const std::filesystem::path& file); // PNG

    const DrawCounts& counts() const; // of the last frame

private:
    struct Inside;
    void followWindow(); // adapts the picture when the player has resized the window
    std::shared_ptr<Inside> inside;
};

}
