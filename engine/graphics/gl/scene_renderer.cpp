/*
 * Draws a frame: groups of cameras into off-screen colour targets, then their finished pictures
 * onto the screen or a texture, then the panels. drawFrame sorts and groups the cameras; for each
 * group, draw gathers the items, draws the shadow maps and runs drawEye per eye, and finish grades
 * the result and places it. Render passes plug into drawEye by their PassPoint and reach the scene
 * through Pass. The steps share members such as the call lists, the main light and drawnTargets,
 * and the single Painter with its target, view and frame values, so their order matters.
 * Off-screen textures come from scratch, which reuses them until they stay unused for long.
 */
#include "engine/graphics/gl/scene_renderer.h"

#include "engine/core/log.h"
#include "engine/graphics/volume.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <cmath>

namespace engine::gl {

// --- the context for render passes

class Pass final : public PassContext {
public:
    // Copies the view and projection that the painter holds at this moment, so drawEye must call
    // setView before it creates a Pass.
    Pass(SceneRenderer& scene, Camera& drawn, Eye seenBy, RenderTexture& color) : scene(scene), color(color) {
        camera = &drawn, eye = seenBy, colorTarget = &color, drawing = &Painter::get();
        view = Painter::get().view, projection = Painter::get().projection;
    }

    // Sets the view again, because an earlier pass may have changed it. The list is static to
    // reuse its memory between calls.
    void drawRenderers(const Filter& filter) override {
        Painter::get().setView(view, projection);
        static thread_local std::vector<const SceneRenderer::Item*> wanted;
        wanted.clear();
        for (auto* order : {&scene.opaque, &scene.transparent})
            for (uint32_t index : *order)
                if (passes(scene.items[index], filter)) wanted.push_back(&scene.items[index]);
        // Without this, opaque items come before transparent ones, in the scene's own order.
        // std::sort isn't stable, so items at the same distance are ordered by address to keep the
        // result the same from frame to frame.
        if (filter.backToFront)
            std::sort(wanted.begin(), wanted.end(),
                      [](auto* a, auto* b) { return a->away != b->away ? a->away > b->away : a < b; });
        for (const SceneRenderer::Item* item : wanted) drawOne(*item, filter);
    }
    // A pass that asks for the same name and depth again gets the same texture, with its old
    // contents. It has one sample even if the camera's target has more.
    RenderTexture& temporary(const std::string& name, bool depth) override {
        return scene.scratch(name, color.width(), color.height(), depth ? 24 : 0, 1, color.format());
    }
    // The blit changes the painter's target, so the camera's target is set again for the draws
    // that follow.
    void copyColorTo(RenderTexture& target) override {
        Painter::get().blit(&color, &target, nullptr, 0);
        setTarget(nullptr);
    }
    // Null means the camera's colour target here, whereas null given to the painter means the
    // screen. The view is restored too, so that the new target is drawn from the same camera.
    void setTarget(RenderTexture* target) override {
        Painter::get().setTarget(target ? target : &color);
        Painter::get().setView(view, projection);
    }

private:
    // Both ends of the queue range are included. The layer is a bit number: layer 3 passes a mask
    // of 8, as 8 >> 3 & 1 is 1. The test for a null shader must stay ahead of the pass lookup
    // below.
    static bool passes(const SceneRenderer::Item& item, const Filter& filter) {
        if (item.queue < filter.queueFrom || item.queue > filter.queueTo || !(filter.layers >> item.layer & 1) ||
            !(filter.renderingLayers & item.renderingLayers) || !item.material->shader())
            return false;
        // One matching pass name is enough. This also holds when the filter brings its own
        // material: the item's own shader must still have one of the named passes.
        return std::any_of(filter.passes.begin(), filter.passes.end(),
                           [&](auto& name) { return item.material->shader()->pass(name) >= 0; });
    }
    // Draws an item once with the filter's material, or else once for every named pass that its
    // shader has and its material enables. So an item can be drawn several times, or not at all if
    // its passes are disabled.
    static void drawOne(const SceneRenderer::Item& item, const Filter& filter) {
        auto draw = [&](Material& material, int pass) {
            Painter::get().draw({item.mesh, &material, item.submesh, pass, item.block, item.slotBlock, item.object, 1,
                                 item.isMirrored});
        };
        if (filter.material) return draw(*filter.material, filter.materialPass);
        for (const std::string& name : filter.passes)
            if (int pass = item.material->shader()->pass(name); pass >= 0 && item.material->isPassEnabled(name))
                draw(*item.material, pass);
    }
    SceneRenderer& scene;
    RenderTexture& color;
};

// Disposes of the features that drawEye has created. Resetting isCreated lets another renderer
// create the same feature again.
SceneRenderer::~SceneRenderer() {
    for (auto& feature : created)
        if (feature) guarded("the end of a render feature", [&] { feature->isCreated = false, feature->dispose(); });
}

// Runs the passes with from <= point < below, in list order. As the upper end is excluded, drawEye
// can use one stage's end as the next one's start without running a pass twice.
void SceneRenderer::runPasses(PassPoint from, PassPoint below, Pass& context) {
    for (size_t i = 0; i < passes.passes.size(); ++i) {
        // Holds a reference, so that the pass outlives its own draw even if the list changes
        // meanwhile.
        Keep<RenderPass> pass = passes.passes[i];
        if (!pass || pass->point < from || pass->point >= below) continue;
        if (pass->readsDepth) copyDepth(*context.colorTarget); // includes what earlier passes have drawn
        guarded("a render pass", [&] { pass->draw(context); });
        // A pass may leave another target or view behind; the next one starts from the camera's
        // again.
        context.setTarget(nullptr);
    }
}

// --- the frame

static bool isOverlay(const Camera& camera) { return camera.data.kind == CameraKind::Overlay; }

void SceneRenderer::drawFrame(bool twoEyes) {
    // While the player drags the border of the window, each frame has a new size. The temporary targets of all these
    // sizes would fill the GPU's memory.
    if (std::exchange(frameSize, screenSize()) != screenSize()) scratches.clear();
    // Reset here because drawShadows adds to shadowCalls for every camera of the frame.
    counts = {};
    Painter::get().counts = {};
    // Lists the targets that have received a picture in this frame. The first group to draw into a
    // target clears it, and later groups must not.
    drawnTargets.clear();
    cameras.clear();
    world.each<Camera>([&](Camera& camera) {
        if (!camera.isActive() || (!camera.target && camera.display != 0)) return;
        // Cameras with a target draw first, because other cameras may see the target, on a mirror or a screen.
        insertOrdered(cameras, &camera, [](Camera* a, Camera* b) {
            // Example: a camera with a target and depth 5 comes before screen cameras of depths 0
            // and 1.
            return bool(a->target) != bool(b->target) ? bool(a->target) : a->depth < b->depth;
        });
    });
    // A group is a base camera and the overlay cameras directly after it with the same target. For
    // a base, two overlays and another base on the screen, the groups have sizes 3 and 1. The
    // camera at i acts as the base whatever its kind.
    for (size_t i = 0; i < cameras.size();) {
        size_t end = i + 1;
        while (end < cameras.size() && isOverlay(*cameras[end]) && cameras[end]->target == cameras[i]->target) ++end;
        // A camera with its own target is drawn for one view even when the screen shows two eyes.
        guarded("drawing a camera", [&] { draw(&cameras[i], end - i, twoEyes && !cameras[i]->target); });
        i = end;
    }
    RenderTexture* screen = Painter::get().screen;
    // No camera has drawn to the screen, so it is cleared to black; otherwise the panels would be
    // drawn over old contents.
    if (std::find(drawnTargets.begin(), drawnTargets.end(), screen) == drawnTargets.end()) {
        Painter::get().setTarget(nullptr);
        Painter::get().clear(true, true, {0, 0, 0, 1});
    }
    guarded("drawing the panels", [&] { drawScreenItems(twoEyes); });
    // A texture last used in view 100 is kept in view 300 and dropped in view 301.
    std::erase_if(scratches, [&](auto& scratch) { return scratch.lastUsed + 200 < viewNumber; });
    const DrawCounts& drawn = Painter::get().counts;
    // The painter counts shadow calls with the others, so they are taken out of calls here.
    // Triangles and objects keep the painter's totals.
    counts.calls = drawn.calls - counts.shadowCalls, counts.triangles = drawn.triangles, counts.objects = drawn.objects;
}

// Draws one camera outside the frame's order. Emptying drawnTargets makes it count as the first in
// its target, which is therefore cleared.
void SceneRenderer::drawAlone(Camera& camera) {
    drawnTargets.clear();
    Camera* one = &camera;
    draw(&one, 1, false);
}

// Finds a texture that matches in name and in every other argument, or creates one. Two pictures
// needed at the same time must have different names, or they would share one texture. Don't keep
// the reference beyond the frame, as drawFrame may drop the texture.
RenderTexture& SceneRenderer::scratch(std::string_view name, int width, int height, int depthBits, int samples,
                                      PixelFormat format) {
    for (Scratch& known : scratches) {
        RenderTexture& texture = *known.texture;
        if (known.name != name || texture.width() != width || texture.height() != height ||
            texture.samples != samples || texture.format() != format || texture.depthBits != depthBits)
            continue;
        known.lastUsed = viewNumber;
        return texture;
    }
    auto texture = make<RenderTexture>(width, height, depthBits, format, format != PixelFormat::RGBA8);
    texture->samples = samples;
    texture->name = std::string(name);
    scratches.push_back({std::string(name), texture, viewNumber});
    return *texture;
}

// Overlay cameras draw into the base camera's colour target, so its size, samples and format come
// from the base alone.
void SceneRenderer::draw(Camera** cameras, size_t count, bool twoEyes) {
    Camera& base = *cameras[0];
    PipelineAsset& pipeline = Quality::current().pipeline();
    Painter& painter = Painter::get();
    if (!shadowMaterial) {
        shadowMaterial = make<Material>(
            Shader::parse("@pass Shadow\n@state _ColorMask 0\n@state _OffsetFactor 1.5\n@state _OffsetUnits 4\n",
                          "Shadow")
                .get());
        // The offset pushes the stored depths away from the light, so that lit surfaces don't cast
        // shadows on themselves through rounding.
        shadowMaterial->setFloat("_OffsetFactor", 1.5f), shadowMaterial->setFloat("_OffsetUnits", 4);
        shadowMaterial->setFloat("_Cull", 0);
    }

    Rect pixels = base.pixelRect();
    // Example: 1920 pixels at a renderScale of 0.75 and a factor of 1 give a width of 1440. A tiny
    // rectangle still gets one pixel, since a texture can't have size 0.
    Vector2 scale = Vector2(pipeline.renderScale) * (base.dynamicResolution ? ScalableBuffers::factor() : Vector2(1));
    int width = std::max(int(std::lround(pixels.width * scale.x)), 1),
        height = std::max(int(std::lround(pixels.height * scale.y)), 1);
    int samples = base.msaa ? pipeline.msaaSamples : 1;
    PixelFormat format = base.hdr && pipeline.hdr ? PixelFormat::RGBAHalf : PixelFormat::RGBA8;
    RenderTexture* to = base.target ? base.target.get() : painter.screen;
    if (!to) return;
    // Must be found out before this group adds its own target at the end.
    bool isFirst = std::find(drawnTargets.begin(), drawnTargets.end(), to) == drawnTargets.end();

    static constexpr Eye both[] = {Eye::Left, Eye::Right}, one[] = {Eye::None};
    const Eye* eyes = twoEyes ? both : one;
    int eyeCount = twoEyes ? 2 : 1;
    // Without a headset every camera is drawn. With one, a camera set to Both or None appears in
    // both eyes, and others in their own eye.
    auto isFor = [&](const Camera& camera, Eye eye) {
        return eye == Eye::None || camera.eye == Eye::Both || camera.eye == Eye::None || camera.eye == eye;
    };
    // Different names keep both eyes' pictures until finish has used them. A single view uses
    // "Left".
    auto colorOf = [&](Eye eye) -> RenderTexture& {
        return scratch(eye == Eye::Right ? "Right" : "Left", width, height, 24, samples, format);
    };
    // The call lists and shadow maps belong to one camera at a time, so a camera goes through all
    // the steps before the next one starts. Its shadows are drawn once and serve both eyes.
    for (size_t i = 0; i < count; ++i) {
        gatherItems(*cameras[i], pipeline, twoEyes);
        drawShadows();
        for (int e = 0; e < eyeCount; ++e)
            if (isFor(*cameras[i], eyes[e])) drawEye(*cameras[i], pipeline, eyes[e], colorOf(eyes[e]), i == 0, isFirst);
    }
    // Runs after the overlays, so the base camera's post-processing applies to them as well.
    for (int e = 0; e < eyeCount; ++e) {
        if (!isFor(base, eyes[e])) continue;
        Rect place = pixels;
        // The right eye uses the right half: in a target 3840 pixels wide, it starts 1920 pixels
        // further right.
        if (eyes[e] == Eye::Right) place.x += float(to->width()) / 2;
        // The clear in finish covers the whole target, so a second one for the right eye would
        // erase the left eye's picture.
        finish(base, eyes[e], colorOf(eyes[e]), to, place, isFirst && e == 0);
    }
    drawnTargets.push_back(to);
}

// Shaders receive times as floats, which become too coarse for smooth animations after a day. So the times start again
// at 0 after ten hours. This number of seconds is also a multiple of 2π, so that most animations don't jump.
static float shaderTime(double seconds) { return float(std::fmod(seconds, 35500)); }

// Fills the values that shaders share for one eye. The painter keeps them between calls, so those
// of a missing light or shadow must be zeroed explicitly. changeFrame comes after the last of them
// is written.
void SceneRenderer::setFrameValues(Camera& camera, Eye eye) {
    Painter& painter = Painter::get();
    FrameValues& frame = painter.frame;
    Surroundings& around = Surroundings::current();
    // Converts the colour to linear before scaling it, as light adds up in linear space. The
    // fourth component carries an unrelated number for the shader.
    auto light = [](const Color& color, float times, float w) {
        Color linear = toLinear(color);
        return Vector4(linear.r * times, linear.g * times, linear.b * times, w);
    };
    const Clock& clock = world.clock;
    float side = eye == Eye::Left ? -1.0f : eye == Eye::Right ? 1.0f : 0.0f;
    frame.cameraPosition = Vector4(camera.eyePose(eye).position, camera.orthographic);
    frame.cameraForward = Vector4(camera.object().forward(), 0);
    frame.time = {shaderTime(clock.time), clock.frameTime, shaderTime(clock.unscaledTime), 0};
    frame.sky = light(around.sky, around.ambientIntensity, around.reflectionIntensity);
    frame.horizon = light(around.horizon, around.ambientIntensity, around.reflections ? 1.0f : 0.0f);
    frame.ground = light(around.ground, around.ambientIntensity, 1);
    frame.fogColor = light(around.fogColor, 1, 1);
    // Stores the inverse of the fog's length, so that shaders can multiply: from 10 to 60 gives 1
    // / 50 = 0.02. The lower limit avoids a division by zero when both ends are equal.
    frame.fogRange = {around.fogStart, 1 / std::max(around.fogEnd - around.fogStart, 0.001f), around.fog, 0};
    Rect shown = camera.pixelRect();
    frame.eyeSide = {side, std::max(shown.width, 1.0f), std::max(shown.height, 1.0f), 0};
    frame.mainLightColor = Vector4(0);
    if (mainLight) {
        // Negated, so that it points towards the light.
        frame.mainLightDirection = Vector4(-mainLight->object().forward(), 0);
        frame.mainLightColor = light(mainLight->color, mainLight->intensity, 1);
    }
    PipelineAsset& pipeline = Quality::current().pipeline();
    frame.shadowRange = frame.closeShadowRange = Vector4(0);
    // hasShadows must imply a main light, which is used here without a test.
    if (hasShadows) {
        bool isSoft = pipeline.softShadows && mainLight->shadows == LightShadows::Soft;
        frame.shadowMatrix = shadows.matrix();
        // 1 / size is the width of one texel in texture coordinates, the step to a neighbouring
        // texel.
        frame.shadowRange = Vector4(mainLight->shadowStrength, 1 / float(shadows.size), shadows.texel, isSoft);
        if (hasCloseShadows) { // both maps have the same axes
            // Leads from the large map's coordinates to the close map's. With the same axes the
            // rotations cancel out, so one scale and an offset are enough, and shaders need no
            // second matrix. If the close map covers a quarter of the width, the scale is 4.
            Matrix fromOther = closeShadows.matrix() * inverse(shadows.matrix());
            frame.closeShadowRange = {fromOther[0].x, closeShadows.texel, 0, 0};
            frame.closeShadowPlace = fromOther[3];
        }
    }
    frame.lights = int(lights.size()), frame.lightsPerPixel = pipeline.lightsPerPixel;
    painter.changeFrame();

    static const Property reflections("_Reflections");
    // Compared first, so that unchanged reflections cause no write to the globals.
    if (Shader::globals().getTexture(reflections) != around.reflections.get())
        Shader::globals().setTexture(reflections, around.reflections);
}

void SceneRenderer::drawShadows() {
    if (!hasShadows) return;
    Painter& painter = Painter::get();
    // The difference at the end is this camera's share of the calls, which drawFrame subtracts
    // from the total.
    int before = painter.counts.calls;
    painter.setShadowMaps(0, 0); // unbound, because they are drawn into
    shadows.draw(shadowCalls, *shadowMaterial);
    if (hasCloseShadows) closeShadows.draw(closeShadowCalls, *shadowMaterial);
    // The close map's texture is passed on even without close shadows; closeShadowRange is 0 then.
    painter.setShadowMaps(shadows.texture(), closeShadows.texture());
    counts.shadowCalls += painter.counts.calls - before;
}

// Draws a box around the eye. It moves with the camera, so the sky never comes nearer. The
// position comes from the painter's frame values, so setFrameValues must have run for this eye.
void SceneRenderer::drawSky() {
    if (!skyMaterial) {
        Shader* shader = Shader::find("Sky");
        skyMaterial = make<Material>(shader ? shader : &Shader::placeholder());
        skyMesh = Mesh::box(Vector3(2));
    }
    Painter& painter = Painter::get();
    painter.drawMesh(*skyMesh, placement(Vector3(painter.frame.cameraPosition), noRotation, Vector3(1)), *skyMaterial,
                     0, 0, nullptr);
}

// Draws one camera's scene for one eye into the group's colour target. An overlay camera finds the
// picture of the cameras before it there and adds to it.
void SceneRenderer::drawEye(Camera& camera, PipelineAsset& pipeline, Eye eye, RenderTexture& color, bool isBase,
                            bool isFirst) {
    Painter& painter = Painter::get();
    painter.setTarget(&color);
    painter.setLights(lights);
    setFrameValues(camera, eye);
    painter.setView(camera.eyeViewMatrix(eye), camera.eyeProjectionMatrix(eye));
    bool keepsOthers = camera.clearFlags == ClearFlags::Depth || camera.clearFlags == ClearFlags::Nothing;
    if (isBase) {
        // A later group that keeps the others' picture starts from transparent black, so that
        // finish can let that picture show wherever this group draws nothing.
        Color back = keepsOthers && !isFirst ? Color{0, 0, 0, 0} : camera.background;
        painter.clear(true, true, color.isLinear() ? toLinear(back) : back);
    } else if (camera.clearFlags != ClearFlags::Nothing) {
        // An overlay keeps the colours but clears the depth, so that its objects aren't hidden by
        // the base camera's.
        painter.clear(false, true, {});
    }

    CameraRenderer& renderer = pipeline.rendererFor(camera);
    // The renderer and its features add their passes anew for every camera and eye.
    passes.passes.clear();
    guarded("a camera's renderer", [&] { renderer.addPasses(passes, camera); });
    for (size_t i = 0; i < renderer.features.size(); ++i) {
        Keep<RenderFeature> feature = renderer.features[i];
        if (!feature || !feature->isActive) continue;
        guarded("a render feature", [&] {
            // The flag is set and the feature recorded before create() runs. So create() isn't
            // repeated even if it throws, and the destructor still disposes of the feature.
            if (!std::exchange(feature->isCreated, true)) {
                created.push_back(feature);
                feature->create();
            }
            feature->addPasses(passes, camera);
        });
    }
    Pass context(*this, camera, eye, color);
    auto drawAll = [&](const std::vector<DrawCall>& calls) {
        for (const DrawCall& call : calls) {
            if (!renderer.override) {
                painter.draw(call);
                continue;
            }
            // Changes a copy, because the same lists are drawn again for the other eye.
            DrawCall other = call;
            other.material = renderer.override, other.pass = 0, other.hasOwnColors = false;
            painter.draw(other);
        }
    };
    // One pass that reads colours is enough to force the copy of the picture below, whatever the
    // camera's option says.
    bool isColorRead =
        std::any_of(passes.passes.begin(), passes.passes.end(), [&](auto& pass) { return pass && pass->readsColor; });
    auto wants = [](CameraOption option, bool usual) {
        return option == CameraOption::FromPipeline ? usual : option == CameraOption::On;
    };

    runPasses(PassPoint::BeforeAll, PassPoint::AfterOpaque, context);
    if (renderer.drawsScene) {
        drawAll(opaqueCalls);
        // Decals don't go through drawAll, so they keep their own materials even if the renderer
        // has an override.
        for (const DrawCall& call : decalCalls) painter.draw(call);
    }
    bool hasOcclusion =
        pipeline.ambientOcclusion > 0 && camera.data.postProcessing && renderer.drawsScene && !camera.target;
    // Copied after the opaque objects, so that occlusion and later shaders see their depths, and
    // before transparent objects are drawn.
    if (hasOcclusion || (camera.textureMode & 1) || wants(camera.data.depthTexture, pipeline.depthTexture))
        copyDepth(color);
    if (hasOcclusion) drawAmbientOcclusion(camera, eye, pipeline, color);
    runPasses(PassPoint::AfterOpaque, PassPoint::AfterSky, context);
    // An overlay draws no sky, since that would cover the base camera's picture.
    if (isBase && renderer.drawsScene && camera.clearFlags == ClearFlags::Skybox) drawSky();
    if (wants(camera.data.opaqueTexture, pipeline.opaqueTexture) || isColorRead) {
        // Holds the opaque objects and the sky, but no transparent calls yet. A copy is needed
        // because OpenGL doesn't define the result of reading a texture while drawing into it.
        RenderTexture& copy = scratch("_CameraOpaqueTexture", color.width(), color.height(), 0, 1, color.format());
        context.copyColorTo(copy);
        Shader::globals().setTexture("_CameraOpaqueTexture", &copy);
    }
    runPasses(PassPoint::AfterSky, PassPoint::AfterTransparent, context);
    if (renderer.drawsScene) drawAll(transparentCalls);
    runPasses(PassPoint::AfterTransparent, PassPoint::AfterPostProcessing, context);
}

// Copies a target's depth into a texture that shaders can read, and leaves that target set for
// drawing.
void SceneRenderer::copyDepth(RenderTexture& from) {
    Painter& painter = Painter::get();
    if (!depthCopy || depthWidth != from.width() || depthHeight != from.height()) {
        // Storage from glTexStorage2D can't be resized, so another size needs a new texture and
        // framebuffer.
        depthCopy = Name(Kind::Texture), depthFramebuffer = Name(Kind::Framebuffer);
        depthWidth = from.width(), depthHeight = from.height();
        // Must leave depthCopy bound to GL_TEXTURE_2D, because the calls below act on the bound
        // texture.
        painter.setDepthTexture(depthCopy);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_DEPTH24_STENCIL8, depthWidth, depthHeight);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST),
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        glBindFramebuffer(GL_FRAMEBUFFER, depthFramebuffer);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, depthCopy, 0);
    }
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebufferOf(from));
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, depthFramebuffer);
    // OpenGL allows depth to be blitted with GL_NEAREST only, and a source with several samples
    // needs rectangles of equal size.
    glBlitFramebuffer(0, 0, depthWidth, depthHeight, 0, 0, depthWidth, depthHeight, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
    painter.setDepthTexture(depthCopy);
    // The calls above bound other framebuffers; without this, the next draws would land in the
    // depth copy's.
    painter.setTarget(&from);
}

// Works in three steps: pass 0 fills one texture, pass 1 turns it into a second, and pass 2
// applies that to the picture. It relies on the depth copy that drawEye makes just before.
void SceneRenderer::drawAmbientOcclusion(Camera& camera, Eye eye, PipelineAsset& pipeline, RenderTexture& color) {
    static const Property projection("_SceneProjection"), found("_Occlusion"), amount("_Amount");
    if (!occlusionMaterial) occlusionMaterial = Material::of("Occlusion");
    Painter& painter = Painter::get();
    // Half the width and height means a quarter of the pixels to compute.
    int width = std::max(color.width() / 2, 1), height = std::max(color.height() / 2, 1);
    RenderTexture& sampled = scratch("Occlusion", width, height, 0, 1, PixelFormat::RGBAHalf);
    RenderTexture& averaged = scratch("Gathered", width, height, 0, 1, PixelFormat::RGBAHalf);
    occlusionMaterial->setMatrix(projection, camera.eyeProjectionMatrix(eye));
    occlusionMaterial->setFloat(amount, pipeline.ambientOcclusion);
    painter.blit(nullptr, &sampled, occlusionMaterial, 0);
    // The input is switched between the steps, so that no step reads the texture it draws into.
    occlusionMaterial->setTexture(found, &sampled);
    painter.blit(nullptr, &averaged, occlusionMaterial, 1);
    occlusionMaterial->setTexture(found, &averaged);
    painter.blit(nullptr, &color, occlusionMaterial, 2);
    painter.setTarget(&color);
}

// --- post-processing

void SceneRenderer::adjustPicture(Camera& camera, Eye eye) {
    // Blends the settings of the active volumes and stores them in finalMaterial, which finish
    // must have created. The starting values are neutral and remain if post-processing is off.
    Color filter{1, 1, 1, 1}, vignette{0, 0, 0, 1};
    // `grade`: saturation, contrast, exposure, on; `corners`: intensity, smoothness, centre.
    Vector4 grade(1, 1, 1, 0), corners(0, 0.2f, 0, 0);
    float stops = 0;
    bool isOn = camera.data.postProcessing;
    static thread_local std::vector<Volume*> volumes;
    volumes.clear();
    if (isOn)
        world.each<Volume>([&](Volume& volume) {
            if (volume.isActive() && volume.profile && volume.weight > 0 &&
                (volume.object().layerBit() & camera.data.volumeMask))
                insertOrdered(volumes, &volume, [](Volume* a, Volume* b) { return a->priority < b->priority; });
        });
    // Volumes come in rising priority, and each blends from the result so far, so the highest has
    // the last word. Exposure 1 at weight 1, then 3 at weight 0.5, gives stops of 1 and then 2.
    for (Volume* volume : volumes) {
        if (auto* v = volume->profile->find<Vignette>(); v && v->active) {
            // The vignette's centre: each eye of a headset sees further to its own side.
            Vector4 ahead = camera.eyeProjectionMatrix(eye)[2];
            // The intensity is blended by weight, while smoothness, centre and colour are replaced
            // outright. A symmetrical projection gives 0 for both centre values.
            corners = {lerp(corners.x, v->intensity, volume->weight), v->smoothness, ahead.x / 2, ahead.y / 2};
            vignette = v->color;
        }
        if (auto* a = volume->profile->find<ColorAdjustments>(); a && a->active) {
            stops = lerp(stops, a->exposure, volume->weight);
            // A saturation of -50 at full weight turns 1 into 0.5, and at half weight into 0.75.
            grade.x = lerp(grade.x, 1 + a->saturation / 100, volume->weight);
            grade.y = lerp(grade.y, 1 + a->contrast / 100, volume->weight);
            filter = lerp(filter, a->filter, volume->weight);
        }
    }
    // Each stop doubles the brightness: 2 stops multiply it by 4. Without post-processing the
    // factor is 1, and the surroundings' exposure is ignored too.
    grade.z = isOn ? Surroundings::current().exposure * std::exp2(stops) : 1, grade.w = isOn;
    static const Property gradeName("_Grade"), vignetteName("_Vignette"), vignetteColor("_VignetteColor"),
        filterName("_Filter");
    finalMaterial->setVector(gradeName, grade);
    finalMaterial->setVector(vignetteName, corners);
    finalMaterial->setColor(vignetteColor, vignette);
    finalMaterial->setColor(filterName, filter);
}

// Grades a group's picture and draws it into its place in the target, stretched there if it was
// rendered at another scale.
void SceneRenderer::finish(Camera& camera, Eye eye, RenderTexture& color, RenderTexture* to, const Rect& pixels,
                           bool isFirst) {
    Painter& painter = Painter::get();
    if (!finalMaterial) {
        finalMaterial = Material::of("Final");
        smoothMaterial = Material::of("Smooth");
    }
    adjustPicture(camera, eye);
    // True if the picture replaces what the target holds. Otherwise it is blended over earlier
    // groups, which show through where it is transparent.
    bool covers = isFirst || camera.clearFlags == ClearFlags::Skybox || camera.clearFlags == ClearFlags::Color;
    static const Property blend("_DstBlend");
    finalMaterial->setFloat(blend, covers ? 0 : 10);
    Texture* shown = &color;
    Material* last = finalMaterial;
    // Smoothing works on the graded picture, so grading goes to a texture first. A picture that
    // must blend with others skips this and is drawn directly.
    if (camera.data.antiAliasing != AntiAliasing::None && covers) {
        RenderTexture& graded = scratch("Graded", color.width(), color.height(), 0, 1, PixelFormat::RGBA8);
        painter.blit(&color, &graded, finalMaterial, 0);
        smoothMaterial->setFloat("_Strength", camera.data.antiAliasing == AntiAliasing::Smooth ? 1.0f : 0.75f);
        shown = &graded, last = smoothMaterial;
    }
    painter.setTarget(to == painter.screen ? nullptr : to);
    // Comes before the viewport is set and fills the whole target, including parts outside this
    // camera's rectangle. A camera's own target starts transparent, the screen opaque.
    if (isFirst) painter.clear(true, true, {0, 0, 0, camera.target ? 0.0f : 1.0f});
    painter.setViewport(pixels);
    // With identity matrices, the rectangle from -1 to 1 fills the viewport exactly.
    painter.setView(Matrix(1), Matrix(1));
    painter.drawRect({-1, -1, 2, 2}, shown, last, 0, {0, 0, 1, 1});
}

// --- panels in front of everything

// In a headset, the panels appear on a screen in front of the player, as large as in the camera's own view. Returns the
// transform from pixels of that screen to world space.
static Matrix screenAhead(const Camera& head, Vector2 size) {
    constexpr float away = 1.5f; // metres; a comfortable distance for reading
    // The height of the camera's view at that distance: 60 degrees give 2 * 1.5 * tan(30°), about
    // 1.73 metres. With 1080 pixels, one is about 1.6 millimetres.
    float height = 2 * away * std::tan(head.fieldOfView * toRadians / 2), pixel = height / size.y;
    // Moves from the centre to the lower left corner, where pixel (0, 0) lies.
    const Pose place = head.object().pose() * Pose{{-size.x * pixel / 2, -height / 2, away}};
    return placement(place.position, place.rotation, {pixel, pixel, 0}); // flat, so that depth has no effect
}

// Collects the panels from the draw sources once and draws them for each eye. It sets the screen
// as the target itself, so it doesn't depend on what the last camera left.
void SceneRenderer::drawScreenItems(bool twoEyes) {
    auto* sources = world.findPart<DrawSources>();
    Painter& painter = Painter::get();
    if (!sources || !painter.screen) return;
    others.items.clear();
    Vector2 size = screenSize();
    for (DrawSource* source : sources->list) source->drawScreen(others, size);
    if (others.items.empty()) return;
    // Maps pixels to the range from -1 to 1: at a width of 1920, x = 960 becomes 960 * 2 / 1920 -
    // 1 = 0.
    const Matrix flat = placement({-1, -1, 0}, noRotation, {2 / size.x, 2 / size.y, 0});
    painter.setTarget(nullptr);
    // Null without a main camera; both eyes then get the flat view.
    const Camera* head = twoEyes ? Camera::main() : nullptr;
    for (int i = 0; i < (twoEyes ? 2 : 1); ++i) {
        Eye eye = i ? Eye::Right : Eye::Left;
        // The size is that of one eye's view, so the right eye starts one width further right.
        painter.setViewport({float(i) * size.x, 0, size.x, size.y});
        if (head) painter.setView(head->eyeViewMatrix(eye) * screenAhead(*head, size), head->eyeProjectionMatrix(eye));
        else painter.setView(Matrix(1), flat);
        // Items without a mesh are skipped, those without a material get the standard one, and an
        // item's slotBlock takes precedence over its block.
        for (const DrawItem& item : others.items)
            if (item.mesh)
                painter.drawMesh(*item.mesh, item.matrix, item.material ? *item.material : Material::standard(),
                                 item.submesh, 0, item.slotBlock ? item.slotBlock : item.block);
    }
}

}
