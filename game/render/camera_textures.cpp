/*
 * Controls which textures shaders can read, at two levels: the settings behind
 * `EnableDepthTexture` and `EnableOpaqueTexture`, which belong to no single camera, and the bit
 * mask `textureMode` of each camera. Setters, toggles and presets change one level or both. The
 * automatic configuration picks a combination from the kind of device, its graphics memory and, in
 * the smart variant, the content of the scene. An optional routine keeps adjusting the result to
 * the frame rate.
 */
#include "engine/graphics/light.h"
#include "engine/graphics/particles.h"
#include "engine/platform/platform.h"
#include "game/base/logger.h"
#include "game/render/graph_setting.h"

using namespace engine;

// The part of GraphSetting that configures which textures cameras provide for shaders.
namespace Varnholt::Framework {

// Returns null if there is neither a current main camera nor a tagged object with a camera, so
// callers have to check.
Camera* GraphSetting::GetMainCamera() {
    HOTFIX(Camera*, GetMainCamera);
    if (Camera* camera = Camera::main()) return camera;
    SceneObject* tagged = world().findByTag("MainCamera"); // the main camera may be inactive
    return tagged ? tagged->get<Camera>() : nullptr;
}

// For callers that should report a missing camera. The camera presets call `GetMainCamera` instead
// and return silently.
Camera* GraphSetting::mainCameraOrError() {
    Camera* camera = GetMainCamera();
    if (!camera) Logger::LogError("[GraphSetting] Main camera not found!");
    return camera;
}

// --- the main camera

void GraphSetting::setTextureBit(DepthTextureMode bit, bool enable, const char* what) {
    Camera* camera = mainCameraOrError();
    if (!camera) return;
    // Depth and normals also need the general depth setting, motion vectors don't. Clearing a bit
    // leaves that setting as it is.
    if (enable && bit != MotionVectors) EnableDepthTexture(true);
    // Changes this one bit: clearing Depth in Depth | DepthNormals leaves DepthNormals.
    camera->textureMode = enable ? camera->textureMode | bit : camera->textureMode & ~uint32_t(bit);
    Logger::Log("[GraphSetting] Camera {0} {1} on {2}", what, enable ? "enabled" : "disabled", camera->object().name());
}

void GraphSetting::SetCameraDepthTexture(bool enable) {
    HOTFIX(void, SetCameraDepthTexture, enable);
    setTextureBit(Depth, enable, "depth texture");
}

void GraphSetting::SetCameraDepthNormalsTexture(bool enable) {
    HOTFIX(void, SetCameraDepthNormalsTexture, enable);
    setTextureBit(DepthNormals, enable, "depth normals texture");
}

void GraphSetting::SetCameraMotionVectors(bool enable) {
    HOTFIX(void, SetCameraMotionVectors, enable);
    setTextureBit(MotionVectors, enable, "motion vectors");
}

// The result is None both for a camera without any bits and for a missing camera.
int GraphSetting::GetCameraDepthTextureMode() {
    HOTFIX(int, GetCameraDepthTextureMode);
    Camera* camera = GetMainCamera();
    return camera ? int(camera->textureMode) : None;
}

static std::string modeText(uint32_t mode) {
    std::string text;
    // Joins the names of the set bits, so Depth | MotionVectors becomes "Depth, MotionVectors".
    // Bits other than these three are left out, and a mode with no known bit reads "None".
    for (auto [bit, name] : {std::pair(GraphSetting::Depth, "Depth"),
                             {GraphSetting::DepthNormals, "DepthNormals"},
                             {GraphSetting::MotionVectors, "MotionVectors"}})
        if (mode & uint32_t(bit)) text += (text.empty() ? "" : ", ") + std::string(name);
    return text.empty() ? "None" : text;
}

void GraphSetting::CheckCameraDepthStatus() {
    HOTFIX(void, CheckCameraDepthStatus);
    Camera* camera = mainCameraOrError();
    if (!camera) return;
    // Read once, so that all lines of the report describe the same state.
    uint32_t mode = camera->textureMode;
    Logger::Log("[GraphSetting] Camera: {0}", camera->object().name());
    Logger::Log("  - Depth Texture Mode: {0}", modeText(mode));
    Logger::Log("  - Has Depth: {0}", (mode & Depth) != 0);
    Logger::Log("  - Has Depth Normals: {0}", (mode & DepthNormals) != 0);
    Logger::Log("  - Has Motion Vectors: {0}", (mode & MotionVectors) != 0);
    Logger::Log("  - Pipeline Render Type: {0}", camera->data.kind == CameraKind::Overlay ? "Overlay" : "Base");
    Logger::Log("  - Pipeline Render Post Processing: {0}", camera->data.postProcessing);
}

void GraphSetting::SetCameraPerformanceMode() {
    HOTFIX(void, SetCameraPerformanceMode);
    // Without a main camera nothing changes, not even the general settings.
    // `ConfigureCameraTextures` differs in this: it changes the settings first.
    Camera* camera = GetMainCamera();
    if (!camera) return;
    camera->textureMode = None;
    EnableDepthTexture(false);
    EnableOpaqueTexture(false);
    Logger::Log("[GraphSetting] Camera performance mode activated on {0}", camera->object().name());
}

void GraphSetting::SetCameraQualityMode() {
    HOTFIX(void, SetCameraQualityMode);
    Camera* camera = GetMainCamera();
    if (!camera) return;
    EnableDepthTexture(true);
    EnableOpaqueTexture(true);
    // Replaces the whole mask, which also clears motion vectors. Callers that want them must
    // switch them on afterwards.
    camera->textureMode = Depth | DepthNormals;
    Logger::Log("[GraphSetting] Camera quality mode activated on {0}", camera->object().name());
}

// --- switching textures on and off

void GraphSetting::ToggleDepthTexture() {
    HOTFIX(void, ToggleDepthTexture);
    // Switches the general setting and doesn't write the mask of a camera. The log reads the
    // setting again, so it shows the value after the change.
    EnableDepthTexture(!EnableDepthTexture());
    Logger::Log("[GraphSetting] Depth Texture toggled to: {0}", EnableDepthTexture());
}

void GraphSetting::ToggleOpaqueTexture() {
    HOTFIX(void, ToggleOpaqueTexture);
    EnableOpaqueTexture(!EnableOpaqueTexture());
    Logger::Log("[GraphSetting] Opaque Texture toggled to: {0}", EnableOpaqueTexture());
}

// This method and the next five only call the setter of a general setting. They don't write
// `textureMode`, so use `ConfigureCameraTextures` to change the main camera's depth bit as well.
void GraphSetting::EnableDepthTextureRuntime() {
    HOTFIX(void, EnableDepthTextureRuntime);
    EnableDepthTexture(true);
}

void GraphSetting::DisableDepthTextureRuntime() {
    HOTFIX(void, DisableDepthTextureRuntime);
    EnableDepthTexture(false);
}

void GraphSetting::EnableOpaqueTextureRuntime() {
    HOTFIX(void, EnableOpaqueTextureRuntime);
    EnableOpaqueTexture(true);
}

void GraphSetting::DisableOpaqueTextureRuntime() {
    HOTFIX(void, DisableOpaqueTextureRuntime);
    EnableOpaqueTexture(false);
}

void GraphSetting::SetDepthTexture(bool enable) {
    HOTFIX(void, SetDepthTexture, enable);
    EnableDepthTexture(enable);
}

void GraphSetting::SetOpaqueTexture(bool enable) {
    HOTFIX(void, SetOpaqueTexture, enable);
    EnableOpaqueTexture(enable);
}

void GraphSetting::ConfigureCameraTextures(bool enableDepth, bool enableOpaque) {
    HOTFIX(void, ConfigureCameraTextures, enableDepth, enableOpaque);
    EnableDepthTexture(enableDepth);
    EnableOpaqueTexture(enableOpaque);
    // Needs the main camera, so it follows the settings, which apply without one. Only the depth
    // bit changes: normals and motion vectors stay as they were.
    SetCameraDepthTexture(enableDepth);
    Logger::Log("[GraphSetting] Camera textures configured - Depth: {0}, Opaque: {1}", enableDepth, enableOpaque);
}

// Leaves the other bits of the main camera's mask alone, whereas `SetCameraPerformanceMode` clears
// them all.
void GraphSetting::SetPerformanceMode() {
    HOTFIX(void, SetPerformanceMode);
    ConfigureCameraTextures(false, false);
    Logger::Log("[GraphSetting] Performance mode activated - All camera textures disabled");
}

void GraphSetting::SetQualityMode() {
    HOTFIX(void, SetQualityMode);
    ConfigureCameraTextures(true, true);
    Logger::Log("[GraphSetting] Quality mode activated - All camera textures enabled");
}

void GraphSetting::ApplyToAllCameras(bool enableDepth, bool enableMotionVectors) {
    HOTFIX(void, ApplyToAllCameras, enableDepth, enableMotionVectors);
    // This mask replaces that of each active camera, so a camera that had DepthNormals loses it
    // here.
    uint32_t mode = (enableDepth ? Depth : None) | (enableMotionVectors ? MotionVectors : None);
    int count = 0;
    for (Camera* camera : world().all<Camera>()) {
        // Inactive cameras keep their mask and aren't configured later when they become active.
        if (!camera->isActive()) continue;
        camera->textureMode = mode;
        Logger::Log("[GraphSetting] Configured camera: {0} with mode: {1}", camera->object().name(), modeText(mode));
        ++count;
    }
    // Only switches the setting on. With `enableDepth` false the cameras lose their depth bit, but
    // the setting stays as it is.
    if (enableDepth) EnableDepthTexture(true);
    Logger::Log("[GraphSetting] Applied settings to {0} cameras", count);
}

void GraphSetting::ForceSyncDepthTexture() {
    HOTFIX(void, ForceSyncDepthTexture);
    PipelineAsset* pipeline = Quality::current().defaultPipeline;
    if (!pipeline) return;
    // Copies the stored setting into the pipeline asset of the current quality level, for when the
    // two differ. `CheckDepthTextureStatus` logs both values.
    pipeline->depthTexture = _enableDepth;
    Logger::Log("[GraphSetting] Force synced depth texture to: {0}", _enableDepth);
}

void GraphSetting::CheckDepthTextureStatus() {
    HOTFIX(void, CheckDepthTextureStatus);
    PipelineAsset* pipeline = Quality::current().defaultPipeline;
    if (!pipeline) return Logger::LogError("[GraphSetting] No Render Pipeline Asset found!");
    Logger::Log("[GraphSetting] Current Depth Texture Status - Script Setting: {0}, Pipeline Asset Setting: {1}",
                _enableDepth, pipeline->depthTexture);
}

GraphSetting::TextureStatus GraphSetting::GetCameraTextureStatus() {
    HOTFIX(TextureStatus, GetCameraTextureStatus);
    PipelineAsset* pipeline = Quality::current().defaultPipeline;
    // Reads the pipeline asset, not the stored settings. Without an asset the result is a default
    // status.
    return pipeline ? TextureStatus{pipeline->depthTexture, pipeline->opaqueTexture} : TextureStatus{};
}

// --- aliases for scripts

void GraphSetting::SetMainCameraDepthTexture(bool enable) {
    // The aliases only forward to the methods above, so a change of behaviour there reaches
    // scripts through both names.
    HOTFIX(void, SetMainCameraDepthTexture, enable);
    SetCameraDepthTexture(enable);
}

void GraphSetting::SetMainCameraDepthNormals(bool enable) {
    HOTFIX(void, SetMainCameraDepthNormals, enable);
    SetCameraDepthNormalsTexture(enable);
}

void GraphSetting::SetMainCameraMotionVectors(bool enable) {
    HOTFIX(void, SetMainCameraMotionVectors, enable);
    SetCameraMotionVectors(enable);
}

bool GraphSetting::GetDepthTextureEnabled() {
    HOTFIX(bool, GetDepthTextureEnabled);
    // Asks the setting, whereas `GetCameraTextureStatus` reads the pipeline asset.
    return EnableDepthTexture();
}

bool GraphSetting::GetOpaqueTextureEnabled() {
    HOTFIX(bool, GetOpaqueTextureEnabled);
    return EnableOpaqueTexture();
}

int GraphSetting::GetMainCameraDepthMode() {
    HOTFIX(int, GetMainCameraDepthMode);
    return GetCameraDepthTextureMode();
}

void GraphSetting::ToggleDepthTextureLua() {
    HOTFIX(void, ToggleDepthTextureLua);
    ToggleDepthTexture();
}

void GraphSetting::ToggleOpaqueTextureLua() {
    HOTFIX(void, ToggleOpaqueTextureLua);
    ToggleOpaqueTexture();
}

void GraphSetting::SetCameraPerformanceModeFromLua() {
    HOTFIX(void, SetCameraPerformanceModeFromLua);
    SetCameraPerformanceMode();
}

void GraphSetting::SetCameraQualityModeFromLua() {
    HOTFIX(void, SetCameraQualityModeFromLua);
    SetCameraQualityMode();
}

void GraphSetting::ConfigureCameraTexturesFromLua(bool enableDepth, bool enableOpaque) {
    HOTFIX(void, ConfigureCameraTexturesFromLua, enableDepth, enableOpaque);
    ConfigureCameraTextures(enableDepth, enableOpaque);
}

// --- automatic configuration

static constexpr int muchMemory = 4096; // MB
static bool isHandheld(Platform& platform) { return platform.kind == DeviceKind::Handheld; }

void GraphSetting::AutoConfigureCameraTextures() {
    HOTFIX(void, AutoConfigureCameraTextures);
    Platform& device = world().part<Platform>();
    // Tested before the memory, so a handheld device with 8192 MB still gets no textures. Other
    // devices count as high-end from exactly 4096 MB.
    if (isHandheld(device)) {
        ConfigureCameraTextures(false, false);
        Logger::Log("[GraphSetting] Auto config: Mobile device detected - Camera textures disabled for performance");
    } else if (device.graphicsMemory < muchMemory) {
        ConfigureCameraTextures(true, false);
        Logger::Log("[GraphSetting] Auto config: Mid-range device detected - Only depth texture enabled");
    } else {
        ConfigureCameraTextures(true, true);
        Logger::Log("[GraphSetting] Auto config: High-end device detected - All camera textures enabled");
    }
}

template <class T> static int countActive(World& world) {
    int count = 0;
    // Adds 1 for an active component and 0 for an inactive one.
    world.each<T>([&](T& one) { count += one.isActive(); });
    return count;
}

void GraphSetting::SmartAutoConfigureCameraTextures() {
    HOTFIX(void, SmartAutoConfigureCameraTextures);
    Platform& device = world().part<Platform>();
    int renderers = countActive<Renderer>(world()), lights = countActive<Light>(world()),
        particles = countActive<ParticleEffect>(world());
    // A weighted sum: 200 renderers, 10 lights and 20 particle effects give 100 + 20 + 30 = 150.
    float complexity = float(renderers) * 0.5f + float(lights) * 2 + float(particles) * 1.5f;
    Logger::Log("[GraphSetting] Scene analysis - Renderers: {0}, Lights: {1}, Particles: {2}, Complexity: {3:F1}",
                renderers, lights, particles, complexity);

    // Handheld devices are small whatever their memory.
    bool isSmall = isHandheld(device) || device.graphicsMemory < muchMemory;
    // The limits are 100 for handheld devices, 200 for others with little memory and 500 for the
    // rest. A complexity of 150 is therefore too much for a handheld device but simple elsewhere.
    // A value equal to the limit counts as complex.
    bool isSimple = complexity < (isHandheld(device) ? 100 : isSmall ? 200 : 500);
    if (isSmall && !isSimple) {
        SetCameraPerformanceMode();
    } else if (!isSmall && isSimple) {
        SetCameraQualityMode();
        // Has to follow the quality mode, which replaces the whole mask.
        SetCameraMotionVectors(true);
    } else {
        // Reached by small devices with a simple scene and by large ones with a complex scene.
        // This call also switches the general depth setting on.
        SetCameraDepthTexture(true);
        // Set in both cases, because an earlier configuration may have left the opaque texture on.
        EnableOpaqueTexture(!isSmall);
    }
    // Repeats the decision above for the log only, so a change to the branches needs the same
    // change here.
    const char* chosen =
        isHandheld(device) ? (isSimple ? "Mobile simple scene - Basic depth texture enabled"
                                       : "Mobile complex scene - All textures disabled")
        : isSmall  ? (isSimple ? "Mid-range device - Depth texture only" : "Mid-range complex scene - Performance mode")
        : isSimple ? "High-end device - All features enabled"
                   : "High-end complex scene - Essential features only";
    Logger::Log("[GraphSetting] {0}", chosen);
}

void GraphSetting::StartPerformanceMonitoring() {
    HOTFIX(void, StartPerformanceMonitoring);
    // Call this once: each call starts another routine, and the routine has no end of its own.
    start(monitorPerformance());
}

Routine GraphSetting::monitorPerformance() {
    // `highRate` is 72. Between 30 and 72 frames per second nothing changes, which keeps the two
    // modes from alternating at small variations.
    constexpr float interval = 5, lowRate = 30, highRate = 60 * 1.2f; // seconds; frames per second
    for (;;) {
        co_await seconds(interval);
        // Judges the single frame after the wait, not an average of the interval. Unscaled time
        // keeps slow motion from looking like a low rate. A length of 0 gives exactly `highRate`,
        // which triggers neither branch; 0.04 s gives 25 and leads to performance mode.
        float length = world().clock.unscaledFrameTime, rate = length > 0 ? 1 / length : highRate;
        if (rate < lowRate) {
            Logger::Warning("[GraphSetting] Low FPS detected: {0:F1}. Switching to performance mode.", rate);
            SetCameraPerformanceMode();
        } else if (rate > highRate && !(GetCameraDepthTextureMode() & Depth)) {
            Logger::Log("[GraphSetting] High FPS detected: {0:F1}. Enabling depth texture.", rate);
            // Brings back depth only; the opaque texture that performance mode switched off stays
            // off. The test for the depth bit avoids repeating this every five seconds.
            SetCameraDepthTexture(true);
        }
    }
}

}
