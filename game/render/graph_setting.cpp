#include "game/render/graph_setting.h"

#include "engine/core/settings.h"
#include "engine/graphics/material.h"
#include "engine/platform/platform.h"
#include "engine/reflect/names.h"
#include "game/base/logger.h"

#include <atomic>

using namespace engine;

namespace Varnholt::Framework {

static PipelineAsset& activePipeline() { return Quality::current().pipeline(); }
static PipelineAsset* defaultPipeline() { return Quality::current().defaultPipeline; }
static CameraOption option(bool on) { return on ? CameraOption::On : CameraOption::Off; }

void GraphSetting::Init() {
    HOTFIX(void, Init);
    MonoSingleton::Init();
    EnableDepthTexture(_enableDepth);
    EnableOpaqueTexture(_enableOpaque);
    EnableDynamicBatching(_enableDynamicBatching);
    EnableScriptableRenderPipelineBatching(_enableScriptableRenderPipelineBatching);
    initState = InitState::Inited;
}

void GraphSetting::Startup() {
    HOTFIX(void, Startup);
    initState = InitState::Inited;
    Log& log = theLog();
    // Atomic, because other threads write into the log at the same time.
    auto set = [](auto& setting, auto to) { std::atomic_ref{setting}.store(to); };
    set(log.enabled, !_closeLog);
    if (!_closeLog) set(log.filter, LogLevel::Error);
    for (LogLevel level : {LogLevel::Info, LogLevel::Warning}) set(log.traces[int(level)], false);
    for (LogLevel level : {LogLevel::Error, LogLevel::Exception}) set(log.traces[int(level)], !_closeLog);
    Quality::current().debugPanel = false;
    world().part<Platform>().screenMaySleep = false;
    ApplyResolutionScale(0.7f);
}

bool GraphSetting::IsInitialized() {
    HOTFIX(bool, get_IsInitialized);
    return initState == InitState::Inited;
}

void GraphSetting::Dispose() {
    HOTFIX(void, Dispose);
    MonoSingleton::Dispose();
    world().part<Platform>().screenMaySleep = true;
}

Camera* GraphSetting::CameraData() {
    HOTFIX(Camera*, get_CameraData);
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
    if (defaultPipeline()) defaultPipeline()->opaqueTexture = on;
}

bool GraphSetting::EnableScriptableRenderPipelineBatching() {
    HOTFIX(bool, get_EnableScriptableRenderPipelineBatching);
    return _enableScriptableRenderPipelineBatching;
}

void GraphSetting::EnableScriptableRenderPipelineBatching(bool on) {
    HOTFIX(void, set_EnableScriptableRenderPipelineBatching, on);
    _enableScriptableRenderPipelineBatching = on;
    for (auto& level : Quality::current().levels) // applies to all quality levels
        if (level.pipeline) level.pipeline->batcher = on;
    if (defaultPipeline()) defaultPipeline()->batcher = on;
}

bool GraphSetting::EnableDynamicBatching() {
    HOTFIX(bool, get_EnableDynamicBatching);
    return _enableDynamicBatching;
}

void GraphSetting::EnableDynamicBatching(bool on) {
    HOTFIX(void, set_EnableDynamicBatching, on);
    _enableDynamicBatching = on;
    if (defaultPipeline()) defaultPipeline()->dynamicBatching = on;
}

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
    return int(world().settings->whole(qualityLevelKey, -1));
}

int GraphSetting::SaveQualityLevel(int level) {
    HOTFIX(int, SaveQualityLevel, level);
    world().settings->set(qualityLevelKey, int64_t(level));
    return level;
}

void GraphSetting::SetQualityLevel(int level) {
    HOTFIX(void, SetQualityLevel, level);
    Logger::Log("===graphic SetQualityLevel: {0}", level);
    Quality& quality = Quality::current();
    // Content may define fewer levels.
    quality.setLevel(std::min(level < 2 ? 1 : 2, int(quality.levels.size()) - 1), false);
    SaveQualityLevel(level);
    SynchroAA();
}

void GraphSetting::SynchroAA() {
    HOTFIX(void, SynchroAA);
    Quality::current().antiAliasing = activePipeline().msaaSamples;
}

void GraphSetting::SetMsaaSampleCount(int count) {
    HOTFIX(void, SetMsaaSampleCount, count);
    activePipeline().msaaSamples = count;
    Logger::Log("[GraphSetting] MSAA Sample Count set to {0}", count);
}

void GraphSetting::SetShaderLODLevel(int level) {
    HOTFIX(void, SetShaderLODLevel, level);
    Shader::mostLevelOfDetail = level;
}

void GraphSetting::SetDynamicResolution(float scale) {
    HOTFIX(void, SetDynamicResolution, scale);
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
    return nameOf(world().part<Platform>().kind);
}

}

using namespace Varnholt::Framework;
DESCRIBE(Varnholt::Framework::GraphSetting::TextureStatus, engine::Record) {
    field<&Self::depth>("depth");
    field<&Self::opaque>("opaque");
}

DESCRIBE(Varnholt::Framework::GraphSetting, Varnholt::Framework::ServiceBase) {
    field<&Self::_enableDepth>("_enableDepth");
    field<&Self::_enableOpaque>("_enableOpaque");
    field<&Self::_enableScriptableRenderPipelineBatching>("_enableScriptableRenderPipelineBatching");
    field<&Self::_enableDynamicBatching>("_enableDynamicBatching");
    field<&Self::_closeLog>("_closeLog");
    field<&Self::hignRenderPipelineAsset>("hignRenderPipelineAsset");
    field<&Self::midRenderPipelineAsset>("midRenderPipelineAsset");
    field<&Self::lowRenderPipelineAsset>("lowRenderPipelineAsset");
    field<&Self::dynamicResolution>("dynamicResolution");
    field<&Self::qualityLevelKey>("qualityLevelKey");
    property<&Self::Instance>("Instance");
    property<&Self::CameraData>("CameraData");
    property<&Self::IsInitialized>("IsInitialized");
    property<static_cast<bool (Self::*)()>(&Self::EnableDepthTexture),
             static_cast<void (Self::*)(bool)>(&Self::EnableDepthTexture)>("EnableDepthTexture");
    property<static_cast<bool (Self::*)()>(&Self::EnableOpaqueTexture),
             static_cast<void (Self::*)(bool)>(&Self::EnableOpaqueTexture)>("EnableOpaqueTexture");
    property<static_cast<bool (Self::*)()>(&Self::EnableScriptableRenderPipelineBatching),
             static_cast<void (Self::*)(bool)>(&Self::EnableScriptableRenderPipelineBatching)>(
        "EnableScriptableRenderPipelineBatching");
    property<static_cast<bool (Self::*)()>(&Self::EnableDynamicBatching),
             static_cast<void (Self::*)(bool)>(&Self::EnableDynamicBatching)>("EnableDynamicBatching");
    property<&Self::qualityLevel>("qualityLevel");
    method<&Self::Startup>("Startup");
    method<&Self::GetQualityLevel>("GetQualityLevel");
    method<&Self::SaveQualityLevel>("SaveQualityLevel");
    method<&Self::SetQualityLevel>("SetQualityLevel");
    method<&Self::SynchroAA>("SynchroAA");
    method<&Self::SetMsaaSampleCount>("SetMsaaSampleCount");
    method<&Self::SetShaderLODLevel>("SetShaderLODLevel");
    method<&Self::SetDynamicResolution>("SetDynamicResolution");
    method<&Self::GetDeviceModel>("GetDeviceModel");
    method<&Self::GetDeviceName>("GetDeviceName");
    method<&Self::GetDeviceType>("GetDeviceType");
    method<&Self::SetCameraDepthTexture>("SetCameraDepthTexture");
    method<&Self::SetCameraDepthNormalsTexture>("SetCameraDepthNormalsTexture");
    method<&Self::SetCameraMotionVectors>("SetCameraMotionVectors");
    method<&Self::GetCameraDepthTextureMode>("GetCameraDepthTextureMode");
    method<&Self::CheckCameraDepthStatus>("CheckCameraDepthStatus");
    method<&Self::SetCameraPerformanceMode>("SetCameraPerformanceMode");
    method<&Self::SetCameraQualityMode>("SetCameraQualityMode");
    method<&Self::ToggleDepthTexture>("ToggleDepthTexture");
    method<&Self::ToggleOpaqueTexture>("ToggleOpaqueTexture");
    method<&Self::EnableDepthTextureRuntime>("EnableDepthTextureRuntime");
    method<&Self::DisableDepthTextureRuntime>("DisableDepthTextureRuntime");
    method<&Self::EnableOpaqueTextureRuntime>("EnableOpaqueTextureRuntime");
    method<&Self::DisableOpaqueTextureRuntime>("DisableOpaqueTextureRuntime");
    method<&Self::SetDepthTexture>("SetDepthTexture");
    method<&Self::SetOpaqueTexture>("SetOpaqueTexture");
    method<&Self::ConfigureCameraTextures>("ConfigureCameraTextures");
    method<&Self::SetPerformanceMode>("SetPerformanceMode");
    method<&Self::SetQualityMode>("SetQualityMode");
    method<&Self::ApplyToAllCameras>("ApplyToAllCameras");
    method<&Self::ForceSyncDepthTexture>("ForceSyncDepthTexture");
    method<&Self::CheckDepthTextureStatus>("CheckDepthTextureStatus");
    method<&Self::GetCameraTextureStatus>("GetCameraTextureStatus");
    method<&Self::SetMainCameraDepthTexture>("SetMainCameraDepthTexture");
    method<&Self::SetMainCameraDepthNormals>("SetMainCameraDepthNormals");
    method<&Self::SetMainCameraMotionVectors>("SetMainCameraMotionVectors");
    method<&Self::GetDepthTextureEnabled>("GetDepthTextureEnabled");
    method<&Self::GetOpaqueTextureEnabled>("GetOpaqueTextureEnabled");
    method<&Self::GetMainCameraDepthMode>("GetMainCameraDepthMode");
    method<&Self::ToggleDepthTextureLua>("ToggleDepthTextureLua");
    method<&Self::ToggleOpaqueTextureLua>("ToggleOpaqueTextureLua");
    method<&Self::SetCameraPerformanceModeFromLua>("SetCameraPerformanceModeFromLua");
    method<&Self::SetCameraQualityModeFromLua>("SetCameraQualityModeFromLua");
    method<&Self::ConfigureCameraTexturesFromLua>("ConfigureCameraTexturesFromLua");
    method<&Self::AutoConfigureCameraTextures>("AutoConfigureCameraTextures");
    method<&Self::SmartAutoConfigureCameraTextures>("SmartAutoConfigureCameraTextures");
    method<&Self::StartPerformanceMonitoring>("StartPerformanceMonitoring");
}
