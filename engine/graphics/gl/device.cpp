/*
 * Opens and closes OpenGL contexts through EGL or SDL and tracks which OpenGL objects belong to
 * which context. Everything works on one shared `State`: opening a context gives it a number, and
 * each `Name` remembers the number that was current when it was made. A `Name` of another context
 * reads as 0, so that `made` creates its object again. Destroying a `Name` only queues the object
 * in `ended`; `sweep` deletes the queue and has to run where the context is current. A context
 * must therefore be open before objects are made.
 */
#include "engine/graphics/gl/device.h"

#include "engine/core/error.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <SDL.h>

#include <cstring>
#include <mutex>
#include <vector>

namespace engine::gl {

struct Offscreen {
    // 0 until the context has been opened once. Afterwards `openOffscreen` makes the same context
    // current again instead of creating another.
    int number = 0;
    EGLContext context = EGL_NO_CONTEXT;
    EGLSurface surface = EGL_NO_SURFACE;
};
struct State {
    // `last` only grows, so a number isn't used twice and a `Name` from a closed window can't
    // match a later context.
    int current = 0, last = 0;
    EGLDisplay display = EGL_NO_DISPLAY;
    Offscreen offscreen[2]; // desktop OpenGL, OpenGL ES
    SDL_GLContext windowContext = nullptr;
    std::string name, extensions;
    bool isES = true;
    std::mutex mutex;
    // Filled by `~Name` on whatever thread that runs, so it is touched only while `mutex` is held.
    std::vector<std::pair<Kind, GLuint>> ended;
};
static State& state() {
    static auto& state = *new State; // never destroyed, because static assets may outlive it
    return state;
}

int context() { return state().current; }
bool has(const char* extension) { return state().extensions.find(extension) != std::string::npos; }
bool isES() { return state().isES; }

void convertToSrgb(bool on) {
    constexpr GLenum framebufferSrgb = 0x8DB9;
    if (isES()) return; // OpenGL ES always converts to sRGB
    on ? glEnable(framebufferSrgb) : glDisable(framebufferSrgb);
}

// Enables features that are always on in OpenGL ES, and lists ES extensions that are built into desktop OpenGL.
static void matchES() {
    constexpr GLenum seamlessCubes = 0x884F, pointSizes = 0x8642;
    glEnable(seamlessCubes), glEnable(pointSizes);
    convertToSrgb(true);
    state().extensions += "GL_OES_texture_float_linear GL_EXT_disjoint_timer_query ";
}

// The context must already be current, because the queries below ask the current one.
static void begin(int number) {
    State& s = state();
    if (s.current != number) {
        std::lock_guard lock(s.mutex);
        s.ended.clear(); // these OpenGL objects belong to the former context
    }
    s.current = number;
    auto text = [](GLenum what) {
        auto* found = reinterpret_cast<const char*>(glGetString(what));
        return std::string(found ? found : "");
    };
    s.name = text(GL_RENDERER);
    s.isES = text(GL_VERSION).starts_with("OpenGL ES");
    GLint major = 0, minor = 0, extensions = 0;
    glGetIntegerv(GL_MAJOR_VERSION, &major), glGetIntegerv(GL_MINOR_VERSION, &minor);
    // Version 3.1 gives 31 and is refused, 3.2 gives 32 and passes. Desktop OpenGL isn't checked
    // here.
    if (s.isES && major * 10 + minor < 32)
        throw Error("{0} draws with OpenGL ES {1}.{2}; 3.2 is needed", s.name, major, minor);
    glGetIntegerv(GL_NUM_EXTENSIONS, &extensions);
    s.extensions.clear();
    for (GLuint i = 0; i < GLuint(extensions); ++i)
        (s.extensions += reinterpret_cast<const char*>(glGetStringi(GL_EXTENSIONS, i))) += ' ';
    if (!s.isES) matchES();
}

void openOffscreen(bool isES) {
    State& s = state();
    Offscreen& own = s.offscreen[isES];
    auto fail = [](const char* what) {
        throw Error("nothing can be drawn: {0} failed with {1}", what, int(eglGetError()));
    };
    // EGL creates contexts for the API that is bound, so this comes before everything else, also
    // before the early return.
    if (!eglBindAPI(isES ? EGL_OPENGL_ES_API : EGL_OPENGL_API)) fail("eglBindAPI");
    if (own.number) {
        eglMakeCurrent(s.display, own.surface, own.surface, own.context);
        return begin(own.number);
    }
    const char* client = eglQueryString(EGL_NO_DISPLAY, EGL_EXTENSIONS);
    // The surfaceless platform needs no display server, and its context becomes current without a
    // surface. Elsewhere a tiny pbuffer stands in, whose size doesn't matter because the world is
    // drawn into textures.
    bool surfaceless = client && std::strstr(client, "EGL_MESA_platform_surfaceless");
    s.display = surfaceless ? eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr)
                            : eglGetDisplay(EGL_DEFAULT_DISPLAY);
    if (!eglInitialize(s.display, nullptr, nullptr)) fail("eglInitialize");
    const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE,
                             isES ? EGL_OPENGL_ES3_BIT : EGL_OPENGL_BIT, EGL_NONE};
    EGLConfig config;
    EGLint count = 0;
    if (!eglChooseConfig(s.display, wanted, &config, 1, &count) || !count) fail("eglChooseConfig");
    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, isES ? 3 : 4, EGL_CONTEXT_MINOR_VERSION, isES ? 2 : 3,
                              EGL_NONE};
    own.context = eglCreateContext(s.display, config, EGL_NO_CONTEXT, version);
    if (own.context == EGL_NO_CONTEXT) fail("eglCreateContext");
    if (!surfaceless) {
        const EGLint size[] = {EGL_WIDTH, 16, EGL_HEIGHT, 16, EGL_NONE};
        own.surface = eglCreatePbufferSurface(s.display, config, size);
    }
    if (!eglMakeCurrent(s.display, own.surface, own.surface, own.context)) fail("eglMakeCurrent");
    // The number is given only after all steps have succeeded. After a failure it stays 0, and the
    // next call tries from the start.
    own.number = ++s.last;
    begin(own.number);
}

void openWindow(SDL_Window* window, bool verticalSync) {
    State& s = state();
    closeWindow();
    s.windowContext = SDL_GL_CreateContext(window);
    if (!s.windowContext) throw Error("the window can't be drawn into: {0}", SDL_GetError());
    SDL_GL_SetSwapInterval(verticalSync ? 1 : 0);
    begin(++s.last);
}

void closeWindow() {
    State& s = state();
    if (!s.windowContext) return;
    SDL_GL_DeleteContext(std::exchange(s.windowContext, nullptr));
    // From here on, each `Name` made in the window's context reads as 0.
    s.current = 0;
}

static void release(Kind kind, GLuint id) {
    switch (kind) {
    case Kind::Buffer: glDeleteBuffers(1, &id); break;
    case Kind::Texture: glDeleteTextures(1, &id); break;
    case Kind::VertexArray: glDeleteVertexArrays(1, &id); break;
    case Kind::Framebuffer: glDeleteFramebuffers(1, &id); break;
    case Kind::Renderbuffer: glDeleteRenderbuffers(1, &id); break;
    case Kind::Program: glDeleteProgram(id); break;
    }
}

void sweep() {
    State& s = state();
    std::lock_guard lock(s.mutex);
    for (auto [kind, id] : s.ended) release(kind, id);
    s.ended.clear();
}

Name::Name(Kind kind) : kind(kind), context(gl::context()) {
    switch (kind) {
    case Kind::Buffer: glGenBuffers(1, &id); break;
    case Kind::Texture: glGenTextures(1, &id); break;
    case Kind::VertexArray: glGenVertexArrays(1, &id); break;
    case Kind::Framebuffer: glGenFramebuffers(1, &id); break;
    case Kind::Renderbuffer: glGenRenderbuffers(1, &id); break;
    case Kind::Program: id = glCreateProgram(); break;
    }
}

Name::~Name() {
    // With another context current, the same id could belong to an unrelated object there, so it
    // must not be queued.
    if (!id || context != state().current) return;
    std::lock_guard lock(state().mutex);
    state().ended.emplace_back(kind, id);
}
Name::operator GLuint() const { return context == state().current ? id : 0; }

}
