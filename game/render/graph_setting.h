#pragma once

#include "engine/graphics/pipeline.h"
#include "game/base/mono_singleton.h"
#include "game/render/dynamic_resolution.h"

namespace Varnholt::Framework {

// The graphics switches that the game turns while it runs. The last service to start. Scale and samples concern the
// pipeline asset in force; depth, opaque texture and batching the default one.
class GraphSetting : public MonoSingleton<GraphSetting>, public IInitializable {
public:
    engine::Ref<engine::Camera> mainCamera;
    engine::Keep<engine::PipelineAsset> hignRenderPipelineAsset, midRenderPipelineAsset, lowRenderPipelineAsset; // for scripts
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
    int GetQualityLevel(); // the stored one, -1 before any was chosen
    int SaveQualityLevel(int level);
    void SetQualityLevel(int level);
    void SynchroAA();
    void SetMsaaSampleCount(int count);
    void SetShaderLODLevel(int level);
    void SetDynamicResolution(float scale);
    std::string GetDeviceModel();
    std::string GetDeviceName();
    std::string GetDeviceType();

private:
    DESCRIBED;
    bool _enableDepth = false, _enableOpaque = false, _closeLog = false;
    bool _enableScriptableRenderPipelineBatching = true, _enableDynamicBatching = true;
};

}
