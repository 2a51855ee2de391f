/*
 * Passes graphics options on to the main camera, the render pipelines, the quality levels and the
 * log, and keeps the requested quality level in the settings. Init sends the four stored switches
 * through their own setters, so that values from content take effect. Those setters store the
 * value first and then apply it to whatever camera or pipeline exists, so the getters report what
 * was requested rather than what was applied. Startup and Dispose form a pair around the screen's
 * permission to sleep.
 */
#include "game/render/graph_setting.h"

#include "engine/core/settings.h"
#include "engine/graphics/material.h"
#include "engine/platform/platform.h"
#include "engine/reflect/names.h"
#include "game/base/logger.h"

#include <atomic>

using namespace engine;

namespace Varnholt::Framework {

// Fetched anew on each call, because the pipeline in use can change with the quality level.
static PipelineAsset& activePipeline() { return Quality::current().pipeline(); }
// A pointer, unlike the active pipeline, because there may be no default; callers test it first.
static PipelineAsset* defaultPipeline() { return Quality::current().defaultPipeline; }
static CameraOption option(bool on) { return on ? CameraOption::On : CameraOption::Off; }

void GraphSetting::Init() {
    HOTFIX(void, Init);
    MonoSingleton::Init();
    EnableDepthTexture(_enableDepth);
    EnableOpaqueTexture(_enableOpaque);
    EnableDynamicBatching(_enableDynamicBatching);
    EnableScriptableRenderPipelineBatching(_enableScriptableRenderPipelineBatching);
    // Startup sets the same state, so IsInitialized is true after either of the two.
    initState = InitState::Inited;
}

void GraphSetting::Startup() {
    HOTFIX(void, Startup);
    initState = InitState::Inited;
    Log& log = theLog();
    // Atomic, because other threads write into the log at the same time.
    auto set = [](auto& setting, auto to) { std::atomic_ref{setting}.store(to); };
    set(log.enabled, !_closeLog);
    // A closed log keeps its previous filter; an open one lets through errors and worse.
    if (!_closeLog) set(log.filter, LogLevel::Error);
    // Stack traces for the lower levels are off in both cases, while those for errors and
    // exceptions follow the log switch.
    for (LogLevel level : {LogLevel::Info, LogLevel::Warning}) set(log.traces[int(level)], false);
    for (LogLevel level : {LogLevel::Error, LogLevel::Exception}) set(log.traces[int(level)], !_closeLog);
    Quality::current().debugPanel = false;
    world().part<Platform>().screenMaySleep = false;
    // Goes through the method so that the starting scale is also logged.
    ApplyResolutionScale(0.7f);
}

bool GraphSetting::IsInitialized() {
    HOTFIX(bool, get_IsInitialized);
    return initState == InitState::Inited;
}

void GraphSetting::Dispose() {
    HOTFIX(void, Dispose);
    MonoSingleton::Dispose();
    // Takes back what Startup set, so the device may turn its screen off again.
    world().part<Platform>().screenMaySleep = true;
}

Camera* GraphSetting::CameraData() {
    HOTFIX(Camera*, get_CameraData);
    // The search is repeated as long as no main camera is found. Callers must expect null and skip
    // their camera part.
    if (!mainCamera) mainCamera = Camera::main();
    return mainCamera;
}

bool GraphSetting::EnableDepthTexture() {
    HOTFIX(bool, get_EnableDepthTexture);
    return _enableDepth;
}

void GraphSetting::EnableDepthTexture(bool on) {
    HOTFIX(void, set_EnableDepthTexture, on);
    _enableDepth = on;
    // Without a camera only the field changes, and the setting reaches one when this setter is
    // called again.
    if (Camera* camera = CameraData()) camera->data.depthTexture = option(on);
}

bool GraphSetting::EnableOpaqueTexture() {
    HOTFIX(bool, get_EnableOpaqueTexture);
    return _enableOpaque;
}

void GraphSetting::EnableOpaqueTexture(bool on) {
    HOTFIX(void, set_EnableOpaqueTexture, on);
    _enableOpaque = on;
    if (Camera* camera = CameraData()) camera->data.opaqueTexture = option(on);
    // The opaque texture is set in two places, on the camera and on the default pipeline, and
    // either may be absent.
    if (defaultPipeline()) defaultPipeline()->opaqueTexture = on;
}

bool GraphSetting::EnableScriptableRenderPipelineBatching() {
    HOTFIX(bool, get_EnableScriptableRenderPipelineBatching);
    return _enableScriptableRenderPipelineBatching;
}

void GraphSetting::EnableScriptableRenderPipelineBatching(bool on) {
    HOTFIX(void, set_EnableScriptableRenderPipelineBatching, on);
    _enableScriptableRenderPipelineBatching = on;
    // Each level can have a pipeline of its own, so setting just the active one would let batching
    // change with the quality level. Levels without a pipeline are skipped.
    for (auto& level : Quality::current().levels) // applies to all quality levels
        if (level.pipeline) level.pipeline->batcher = on;
    // The default pipeline need not belong to a level and is therefore set separately.
    if (defaultPipeline()) defaultPipeline()->batcher = on;
}

bool GraphSetting::EnableDynamicBatching() {
    HOTFIX(bool, get_EnableDynamicBatching);
    return _enableDynamicBatching;
}

void GraphSetting::EnableDynamicBatching(bool on) {
    HOTFIX(void, set_EnableDynamicBatching, on);
    _enableDynamicBatching = on;
    // Reaches the default pipeline only; the pipelines of the quality levels keep their own value.
    if (defaultPipeline()) defaultPipeline()->dynamicBatching = on;
}

// The level the engine is using now. It can differ from GetQualityLevel, which returns the saved
// request: after SetQualityLevel(0) the saved value is 0, but the level asked of the engine is 1
// or lower.
int GraphSetting::qualityLevel() {
    HOTFIX(int, get_qualityLevel);
    return Quality::current().level();
}

void GraphSetting::ApplyResolutionScale(float scale) {
    HOTFIX(void, ApplyResolutionScale, scale);
    activePipeline().renderScale = scale;
    Logger::Log("Pipeline renderScale 已设置为: {0}", scale);
}

int GraphSetting::GetQualityLevel() {
    HOTFIX(int, GetQualityLevel);
    // A result of -1 means that no level has been saved yet.
    return int(world().settings->whole(qualityLevelKey, -1));
}

// Writes the setting without changing the active level, and returns its argument.
int GraphSetting::SaveQualityLevel(int level) {
    HOTFIX(int, SaveQualityLevel, level);
    world().settings->set(qualityLevelKey, int64_t(level));
    return level;
}

// Requests below 2 select level 1 and all others level 2, limited to the last level that exists.
// With three levels, a request of 5 selects 2; with two levels, it selects 1.
void GraphSetting::SetQualityLevel(int level) {
    HOTFIX(void, SetQualityLevel, level);
    Logger::Log("===graphic SetQualityLevel: {0}", level);
    Quality& quality = Quality::current();
    // Content may define fewer levels.
    quality.setLevel(std::min(level < 2 ? 1 : 2, int(quality.levels.size()) - 1), false);
    // Saves the level as requested, not the one selected, so the limit imposed by the present
    // content is not written into the settings.
    SaveQualityLevel(level);
    // Has to follow the change of level, because it reads the sample count from the pipeline that
    // is active by then.
    SynchroAA();
}

void GraphSetting::SynchroAA() {
    HOTFIX(void, SynchroAA);
    Quality::current().antiAliasing = activePipeline().msaaSamples;
}

// Changes the active pipeline alone. The anti-aliasing value in the quality settings follows at
// the next SynchroAA.
void GraphSetting::SetMsaaSampleCount(int count) {
    HOTFIX(void, SetMsaaSampleCount, count);
    activePipeline().msaaSamples = count;
    Logger::Log("[GraphSetting] MSAA Sample Count set to {0}", count);
}

void GraphSetting::SetShaderLODLevel(int level) {
    HOTFIX(void, SetShaderLODLevel, level);
    // The limit is a static member of Shader, so it is not tied to this object or its camera.
    Shader::mostLevelOfDetail = level;
}

void GraphSetting::SetDynamicResolution(float scale) {
    HOTFIX(void, SetDynamicResolution, scale);
    // The argument is a factor from 0 to 1, not a render scale: 0 gives buffers of half size and 1
    // full size. If automatic scaling is enabled, its next resize replaces this one.
    if (dynamicResolution) dynamicResolution->SetNewScale(scale);
}

std::string GraphSetting::GetDeviceModel() {
    HOTFIX(std::string, GetDeviceModel);
    return world().part<Platform>().deviceModel;
}

std::string GraphSetting::GetDeviceName() {
    HOTFIX(std::string, GetDeviceName);
    return world().part<Platform>().deviceName;
}

std::string GraphSetting::GetDeviceType() {
    HOTFIX(std::string, GetDeviceType);
    // Returns the name of the enum value as text, so callers need not know its number.
    return nameOf(world().part<Platform>().kind);
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::GraphSetting::TextureStatus, engine::Record) { FIELDS(depth, opaque); }

DESCRIBE(Varnholt::Framework::GraphSetting, Varnholt::Framework::ServiceBase) {
    FIELDS(_enableDepth, _enableOpaque, _enableScriptableRenderPipelineBatching, _enableDynamicBatching, _closeLog,
           hignRenderPipelineAsset, midRenderPipelineAsset, lowRenderPipelineAsset, dynamicResolution, qualityLevelKey);
    PROPERTIES(Instance, CameraData, IsInitialized);
    // Getter and setter share one name, so the casts are needed to pick the right overload for
    // each role.
    property<static_cast<bool (Self::*)()>(&Self::EnableDepthTexture),
             static_cast<void (Self::*)(bool)>(&Self::EnableDepthTexture)>("EnableDepthTexture");
    property<static_cast<bool (Self::*)()>(&Self::EnableOpaqueTexture),
             static_cast<void (Self::*)(bool)>(&Self::EnableOpaqueTexture)>("EnableOpaqueTexture");
    property<static_cast<bool (Self::*)()>(&Self::EnableScriptableRenderPipelineBatching),
             static_cast<void (Self::*)(bool)>(&Self::EnableScriptableRenderPipelineBatching)>(
        "EnableScriptableRenderPipelineBatching");
    property<static_cast<bool (Self::*)()>(&Self::EnableDynamicBatching),
             static_cast<void (Self::*)(bool)>(&Self::EnableDynamicBatching)>("EnableDynamicBatching");
    PROPERTIES(qualityLevel);
    METHODS(Startup, GetQualityLevel, SaveQualityLevel, SetQualityLevel, SynchroAA, SetMsaaSampleCount,
            SetShaderLODLevel, SetDynamicResolution, GetDeviceModel, GetDeviceName, GetDeviceType,
            SetCameraDepthTexture, SetCameraDepthNormalsTexture, SetCameraMotionVectors, GetCameraDepthTextureMode,
            CheckCameraDepthStatus, SetCameraPerformanceMode, SetCameraQualityMode, ToggleDepthTexture,
            ToggleOpaqueTexture, EnableDepthTextureRuntime, DisableDepthTextureRuntime, EnableOpaqueTextureRuntime,
            DisableOpaqueTextureRuntime, SetDepthTexture, SetOpaqueTexture, ConfigureCameraTextures, SetPerformanceMode,
            SetQualityMode, ApplyToAllCameras, ForceSyncDepthTexture, CheckDepthTextureStatus, GetCameraTextureStatus,
            SetMainCameraDepthTexture, SetMainCameraDepthNormals, SetMainCameraMotionVectors, GetDepthTextureEnabled,
            GetOpaqueTextureEnabled, GetMainCameraDepthMode, ToggleDepthTextureLua, ToggleOpaqueTextureLua,
            SetCameraPerformanceModeFromLua, SetCameraQualityModeFromLua, ConfigureCameraTexturesFromLua,
            AutoConfigureCameraTextures, SmartAutoConfigureCameraTextures, StartPerformanceMonitoring);
}
