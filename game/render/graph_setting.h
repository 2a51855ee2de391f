#pragma once

#include "engine/graphics/pipeline.h"
#include "game/base/mono_singleton.h"
#include "game/render/dynamic_resolution.h"

namespace Varnholt::Framework {

// Service for graphics settings that can change while the game runs. It starts after all other services. Render scale
// and MSAA belong to the active pipeline asset; depth texture, opaque texture and batching to the default one.
class GraphSetting : public MonoSingleton<GraphSetting>, public IInitializable {
public:
    engine::Ref<engine::Camera> mainCamera;
    // Not used by the engine; scripts may store pipeline assets here.
    engine::Keep<engine::PipelineAsset> hignRenderPipelineAsset, midRenderPipelineAsset, lowRenderPipelineAsset;
    engine::Ref<DynamicResolution> dynamicResolution;
    std::string qualityLevelKey = "Quillmare_QualityLevel";

    void Init() override;
    void Startup() override;
    void Dispose() override;
    bool IsInitialized() override;

    engine::Camera* CameraData(); // the main camera, whose `data` the pipeline reads
    bool EnableDepthTexture();
    void EnableDepthTexture(bool on);
    bool EnableOpaqueTexture();
    void EnableOpaqueTexture(bool on);
    bool EnableScriptableRenderPipelineBatching();
    void EnableScriptableRenderPipelineBatching(bool on);
    bool EnableDynamicBatching();
    void EnableDynamicBatching(bool on);
    int qualityLevel();

    void ApplyResolutionScale(float scale);
    int GetQualityLevel(); // the stored level; -1 if none was stored
    int SaveQualityLevel(int level);
    void SetQualityLevel(int level); // below 2: medium quality; otherwise low quality
    void SynchroAA();
    void SetMsaaSampleCount(int count);
    void SetShaderLODLevel(int level);
    void SetDynamicResolution(float scale);
    std::string GetDeviceModel();
    std::string GetDeviceName();
    std::string GetDeviceType();

    // --- textures that cameras provide for shaders: bits of `Camera::textureMode`
    enum DepthTextureMode { None = 0, Depth = 1, DepthNormals = 2, MotionVectors = 4 };
    struct TextureStatus {
        bool depth = false, opaque = false;
    };
    engine::Camera* GetMainCamera();
    void SetCameraDepthTexture(bool enable);
    void SetCameraDepthNormalsTexture(bool enable);
    void SetCameraMotionVectors(bool enable);
    int GetCameraDepthTextureMode(); // the main camera's `textureMode`
    void CheckCameraDepthStatus();
    void SetCameraPerformanceMode();
    void SetCameraQualityMode();

    void ToggleDepthTexture();
    void ToggleOpaqueTexture();
    void EnableDepthTextureRuntime();
    void DisableDepthTextureRuntime();
    void EnableOpaqueTextureRuntime();
    void DisableOpaqueTextureRuntime();
    void SetDepthTexture(bool enable);
    void SetOpaqueTexture(bool enable);
    void ConfigureCameraTextures(bool enableDepth, bool enableOpaque);
    void SetPerformanceMode();
    void SetQualityMode();
    void ApplyToAllCameras(bool enableDepth, bool enableMotionVectors);
    void ForceSyncDepthTexture();
    void CheckDepthTextureStatus();
    TextureStatus GetCameraTextureStatus(); // the settings of the default pipeline asset

    // --- aliases for scripts
    void SetMainCameraDepthTexture(bool enable);
    void SetMainCameraDepthNormals(bool enable);
    void SetMainCameraMotionVectors(bool enable);
    bool GetDepthTextureEnabled();
    bool GetOpaqueTextureEnabled();
    int GetMainCameraDepthMode();
    void ToggleDepthTextureLua();
    void ToggleOpaqueTextureLua();
    void SetCameraPerformanceModeFromLua();
    void SetCameraQualityModeFromLua();
    void ConfigureCameraTexturesFromLua(bool enableDepth, bool enableOpaque);

    // --- automatic configuration
    void AutoConfigureCameraTextures();      // chooses the textures by device
    void SmartAutoConfigureCameraTextures(); // chooses the textures by device and scene complexity
    void StartPerformanceMonitoring();       // switches textures off at low frame rates, and on at high ones

private:
    DESCRIBED;
    engine::Camera* mainCameraOrError();
    void setTextureBit(DepthTextureMode bit, bool enable, const char* what);
    engine::Routine monitorPerformance();
    bool _enableDepth = false, _enableOpaque = false, _closeLog = false;
    bool _enableScriptableRenderPipelineBatching = true, _enableDynamicBatching = true;
};

}
