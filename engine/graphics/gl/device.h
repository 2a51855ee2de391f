#pragma once

#include <GLES3/gl32.h>

#include <string>
#include <utility>

struct SDL_Window;

namespace engine::gl {

enum class Kind { Buffer, Texture, VertexArray, Framebuffer, Renderbuffer, Program };

// Owns one object on the GPU. It may end on any thread and at any time: the next frame clears up. One that was made
// for a former context reads as none.
class Name {
public:
    Name() = default;
    explicit Name(Kind kind); // a new one; a program
    Name(Name&& other) noexcept { *this = std::move(other); }
    Name& operator=(Name&& other) noexcept {
        std::swap(id, other.id), std::swap(kind, other.kind), std::swap(context, other.context);
        return *this;
    }
    ~Name();
    operator GLuint() const;
    GLuint made() { return *this ? GLuint(*this) : GLuint(*this = Name(kind)); } // made at first use
    static Name of(Kind kind) {
        Name none;
        none.kind = kind;
        return none;
    }

private:
    GLuint id = 0;
    Kind kind = Kind::Buffer;
    int context = 0;
};

// Makes a context current: of the window, or one for drawing off-screen that all displays without a window share. Both
// OpenGL ES 3.2 and the OpenGL of desktops will do; SDL's attributes tell which one a window has.
void openWindow(SDL_Window* window, bool verticalSync);
void openOffscreen(bool isES = true);
void closeWindow();              // the one that `openWindow` made
int context();                   // changes whenever another one becomes current; 0: none
void sweep();                    // deletes what ended since the last time
bool has(const char* extension); // by its name in OpenGL ES
bool isES();
void encode(bool on); // colours as sRGB, where the target wants them so; a window never does

}
