#pragma once

#include <GLES3/gl32.h>

#include <string>
#include <utility>

struct SDL_Window;

namespace engine::gl {

enum class Kind { Buffer, Texture, VertexArray, Framebuffer, Renderbuffer, Program };

// Owns one OpenGL object. It may be destroyed on any thread and at any time; the next frame frees the OpenGL object.
// Reads as 0 after a change of the context.
class Name {
public:
    Name() = default;
    explicit Name(Kind kind); // creates the object
    Name(Name&& other) noexcept { *this = std::move(other); }
    Name& operator=(Name&& other) noexcept {
        std::swap(id, other.id), std::swap(kind, other.kind), std::swap(context, other.context);
        return *this;
    }
    ~Name();
    operator GLuint() const;
    GLuint made() { return *this ? GLuint(*this) : GLuint(*this = Name(kind)); } // creates it at first use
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

// These functions make a context current: that of a window, or an off-screen one that all displays without a window
// share. OpenGL ES 3.2 and desktop OpenGL both work; SDL's attributes decide which one a window has.
void openWindow(SDL_Window* window, bool verticalSync);
void openOffscreen(bool isES = true);
void closeWindow();              // deletes the context that `openWindow` created
int context();                   // number of the current context; 0: none
void sweep();                    // frees the OpenGL objects of destroyed `Name`s
bool has(const char* extension); // by its name in OpenGL ES
bool isES();
void convertToSrgb(bool on); // for colours written to sRGB targets; off while drawing to a window

}
