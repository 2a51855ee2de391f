/*
 * Draws a world into a screen texture and shows that texture in a window, if there is one. The
 * constructor opens the context, creates the texture and hooks three steps into the world's
 * stages: following the window's size at input, drawing and timing the scene, and presenting it at
 * the end. Off-screen, `present` does nothing, and the texture is read with `picture` or `save`.
 * While a headset is worn, the options describe its two eyes, and `desktopOptions` keeps the
 * former ones. The painter is shared between displays, so `draw` takes it back when another one
 * has used it.
 */
#include "engine/graphics/gl/display.h"

#include "engine/graphics/gl/display_loss.h"
#include "engine/graphics/gl/scene_renderer.h"

#include <EGL/egl.h>
#include <SDL.h>

#include <chrono>

namespace engine {

// Measures how long the GPU works on a frame. The result is read a few frames later, so that nothing waits for it.
class GpuTimer {
public:
    // Needs a current context, because extensions and function addresses are looked up there. If
    // either is missing, `read` stays null and the other methods do nothing.
    void find() {
        if (!gl::has("GL_EXT_disjoint_timer_query")) return;
        read = reinterpret_cast<Read>(
            eglGetProcAddress(gl::isES() ? "glGetQueryObjectui64vEXT" : "glGetQueryObjectui64v"));
        if (read) glGenQueries(4, queries);
    }
    void begin() {
        if (!read) return;
        // Four queries take turns: frame 5 uses query 1 again, which measured frame 1. Its result
        // is fetched before glBeginQuery discards it. If the GPU still hasn't finished,
        // `milliseconds` keeps its older value instead of waiting.
        GLuint& query = queries[frame % 4];
        if (frame >= 4) {
            GLuint done = 0;
            glGetQueryObjectuiv(query, GL_QUERY_RESULT_AVAILABLE, &done);
            uint64_t nanoseconds = 0;
            if (done) read(query, GL_QUERY_RESULT, &nanoseconds), milliseconds = double(nanoseconds) / 1e6;
        }
        glBeginQuery(timeElapsed, query);
    }
    void end() {
        // The frame number advances here and not in `begin`, so that both work on the same query.
        if (read) glEndQuery(timeElapsed), ++frame;
    }
    bool works() const { return read; }
    double milliseconds = 0;

private:
    static constexpr GLenum timeElapsed = 0x88BF;
    using Read = void (*)(GLuint, GLenum, uint64_t*);
    Read read = nullptr;
    GLuint queries[4] = {};
    uint64_t frame = 0;
};

struct Display::Inside {
    World& world;
    Options options;
    Keep<RenderTexture> screen;
    Keep<Material> windowMaterial;
    FrameTiming& timing = world.part<FrameTiming>();
    DrawCounts counts;
    GpuTimer timer;
    // Also tells whether a headset is worn: it has a value only during that time.
    std::optional<Options> desktopOptions; // to restore when the headset is taken off

    int pictureWidth() const { return options.width * (options.twoEyes ? 2 : 1); }
    Vector2 windowSize() const { // for one eye
        int width = 0, height = 0;
        SDL_GL_GetDrawableSize(options.window, &width, &height);
        // With two eyes side by side on the desktop, a window 2000 pixels wide gives 1000 for each
        // eye. While a headset is worn, the window shows one eye only, so its full width counts.
        return {width / (options.twoEyes && !desktopOptions ? 2 : 1), height};
    }
    bool isHidden() const { // minimised, while no headset shows the picture either
        return options.window && !desktopOptions && !gl::isDisplayLost(options.window) &&
               SDL_GetWindowFlags(options.window) & (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED);
    }
    // The centre of the left eye's picture, cropped to the proportions of the window.
    Rect leftEye(Vector2 window) const {
        // `wide` compares the window's proportions with those of one eye. A 1600 x 900 window and
        // an eye of 1000 x 1000 give 1.78, so the part is 1 wide and 0.5625 high. The left eye
        // fills the left half of the texture, hence the result {0, 0.21875, 0.5, 0.5625}.
        float wide = window.x / std::max(window.y, 1.0f) * float(options.height) / float(options.width);
        Vector2 part(std::min(wide, 1.0f), std::min(1 / std::max(wide, 1e-3f), 1.0f));
        return {(1 - part.x) / 4, (1 - part.y) / 2, part.x / 2, part.y};
    }
};

Display::Display(World& world, const Options& options) : inside(std::make_shared<Inside>(Inside{world, options})) {
    if (options.window) gl::openWindow(options.window, options.verticalSync);
    else gl::openOffscreen(options.isES);
    // All that follows creates OpenGL objects, so it must stay behind the opening of the context.
    gl::readyPlaceholder();
    Vector2 size(options.width, options.height);
    if (options.window) size = inside->windowSize();
    resize(int(size.x), int(size.y));
    gl::Painter::get().begin(inside->screen);
    // Fills in `timing` before the first frame, because components check at their start whether frames can be measured.
    inside->timer.find();
    inside->timing.cpuFrequency = 1000000000;
    // A frequency of 0 says that GPU times can't be measured.
    inside->timing.gpuFrequency = inside->timer.works() ? 1000000000 : 0;
    // The steps below hold only a weak pointer. Once the display is destroyed, a step that still
    // runs returns before it uses `this`.
    std::weak_ptr<Inside> alive = inside;
    world.at(
        Stage::Input,
        [this, alive] {
            if (!alive.expired()) followWindow();
        },
        -2); // after the window has read its events
    world.at(Stage::Draw, [this, alive] {
        if (alive.expired()) return;
        if (inside->options.everyFrame && !inside->isHidden()) draw();
        else gl::sweep(); // drawing into textures also leaves objects to free
    });
    world.at(Stage::End, [this, alive] {
        if (!alive.expired()) present();
    });
}

Display::~Display() {
    // Another display may have taken over the painter since; then it must keep its screen.
    if (gl::Painter::get().screen == inside->screen.get()) gl::Painter::get().end();
    if (inside->options.window && !gl::isDisplayLost(inside->options.window))
        guarded("the end of the drawing", gl::closeWindow);
}

void Display::resize(int width, int height) {
    // At least one pixel each way, because a texture can't be empty.
    inside->options.width = std::max(width, 1), inside->options.height = std::max(height, 1);
    setScreenSize(inside->options.width, inside->options.height);
    if (!inside->screen) {
        inside->screen = make<RenderTexture>(inside->pictureWidth(), inside->options.height, 24);
        inside->screen->name = "screen";
    } else {
        inside->screen->resize(inside->pictureWidth(), inside->options.height);
    }
}

void Display::setHeadsetSize(int width, int height) {
    bool isWorn = width > 0;
    // Only putting on or taking off the headset matters here. A call that doesn't change this
    // returns at once.
    if (isWorn == bool(inside->desktopOptions)) return;
    Options& options = inside->options;
    if (isWorn) {
        inside->desktopOptions = options;
        options.twoEyes = true;
    } else {
        // The parameters are reused for the desktop's size, so that both cases end in the same
        // `resize`.
        options = *std::exchange(inside->desktopOptions, std::nullopt);
        width = options.width, height = options.height;
    }
    if (options.window) SDL_GL_SetSwapInterval(options.verticalSync && !isWorn); // a worn headset sets the pace
    resize(width, height);
}
void Display::followWindow() {
    SDL_Window* window = inside->options.window;
    if (!window || inside->desktopOptions || gl::isDisplayLost(window)) return;
    Vector2 size = inside->windowSize();
    // An empty size is ignored, so the texture keeps its last usable one.
    if (size.x > 0 && size.y > 0 && size != screenSize()) resize(int(size.x), int(size.y));
}
RenderTexture& Display::screen() const { return *inside->screen; }

void Display::draw() {
    auto start = std::chrono::steady_clock::now();
    // Deletes objects queued since the last frame, now that the context is surely in use.
    gl::sweep();
    if (gl::Painter::get().screen != inside->screen.get())
        gl::Painter::get().begin(inside->screen); // another display has used the painter
    gl::Painter::get().objects.restart();
    gl::SceneRenderer& scene = inside->world.part<gl::SceneRenderer>();
    inside->timer.begin();
    scene.drawFrame(inside->options.twoEyes);
    inside->timer.end();
    inside->counts = scene.counts;
    auto stamp = std::chrono::steady_clock::now();
    inside->timing.cpuTime = std::chrono::duration<double, std::milli>(stamp - start).count();
    // Without a window these stamps stand. Otherwise `present` replaces them with its own.
    inside->timing.presentCalled = inside->timing.frameComplete = uint64_t(stamp.time_since_epoch().count());
    // This time belongs to an earlier frame, at least four back, while `cpuTime` is that of this
    // one.
    inside->timing.gpuTime = inside->timer.milliseconds;
}

void Display::present() {
    SDL_Window* window = inside->options.window;
    if (!window || gl::isDisplayLost(window) || inside->isHidden()) return;
    SDL_PumpEvents(); // updates the size, which the player may have changed since the frame began
    Vector2 size = inside->windowSize();
    gl::Painter& painter = gl::Painter::get();
    if (!inside->windowMaterial) inside->windowMaterial = Material::of("Window");
    // The window's buffer doesn't convert colours to sRGB, so the shader does.
    painter.screen = nullptr;
    // As `screen` is null now, a null target means framebuffer 0, which is the window. Otherwise
    // `setTarget` would fall back to the texture.
    painter.setTarget(nullptr);
    gl::convertToSrgb(false);
    bool isWorn = inside->desktopOptions.has_value();
    // `windowSize` is for one eye, so two eyes on the desktop need twice that width to fill the
    // window.
    painter.setViewport({0, 0, size.x * (inside->options.twoEyes && !isWorn ? 2.0f : 1.0f), size.y});
    painter.setView(Matrix(1), Matrix(1));
    painter.drawRect({-1, -1, 2, 2}, inside->screen, inside->windowMaterial, 0,
                     isWorn ? inside->leftEye(size) : Rect{0, 0, 1, 1});
    // Given back for later calls: `picture` reads from it, and `draw` compares it to see whether
    // the painter is still its own.
    painter.screen = inside->screen;
    gl::convertToSrgb(true);
    inside->timing.presentCalled = uint64_t(std::chrono::steady_clock::now().time_since_epoch().count());
    if (gl::isDisplayLost(window)) return; // the display may have been lost since the first check
    SDL_GL_SwapWindow(window);
    inside->timing.frameComplete = uint64_t(std::chrono::steady_clock::now().time_since_epoch().count());
}

Keep<Texture> Display::picture() {
    auto picture = make<Texture>(inside->screen->width(), inside->screen->height(), PixelFormat::RGBA8, false);
    gl::Painter::get().read(nullptr, *picture);
    return picture;
}

void Display::save(const std::filesystem::path& file) {
    auto shot = picture();
    Bytes& pixels = shot->writeData();
    // Alpha holds the coverage left by blending, which would make parts of the PNG transparent. It
    // is the last of four bytes per pixel: 3, 7, 11 and so on.
    for (size_t i = 3; i < pixels.size(); i += 4) pixels[i] = 255;
    files::write(file, shot->toPng());
}

const DrawCounts& Display::counts() const { return inside->counts; }

}
