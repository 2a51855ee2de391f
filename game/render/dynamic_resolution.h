#pragma once

#include "engine/scene/routine.h"
#include "engine/scene/world.h"

struct ResolutionState {
    double DesiredFrameRate = 60;          // frames per second
    double DesiredFrameTime = 1000.0 / 60; // milliseconds
    float CurrentScaleFactor = 0.8f;       // 0 to 1
    bool CanUpdate = false, SystemEnabled = false, PlatformSupported = true;
};

// Scales the resizable buffers according to the GPU time of the last frames. Does nothing until `Enable` is called.
class DynamicResolution : public engine::Component {
public:
    static constexpr unsigned ScaleRaiseCounterLimit = 360, ScaleRaiseCounterSmallIncrement = 3,
                              ScaleRaiseCounterBigIncrement = 10;
    // Fractions of the frame time.
    static constexpr double HeadroomThreshold = 0.06, DeltaThreshold = 0.035;
    static constexpr float ScaleIncreaseBasis = 0.035f, ScaleIncreaseSmallFactor = 0.25f, ScaleIncreaseBigFactor = 1,
                           ScaleHeadroomClampMin = 0.1f, ScaleHeadroomClampMax = 0.5f;
    static constexpr float MinScaleFactor = 0.5f, MaxScaleFactor = 1;

    static inline engine::PerWorld<ResolutionState> shared;

    void SetNewScale(float scale); // resizes the buffers once; CurrentScaleFactor stays the same
    static void Enable();
    static void Disable();
    static void ResetScale();
    static bool IsSupportedOnPlatform() { return shared->PlatformSupported; }
    static bool IsEnabled() { return shared->SystemEnabled; }
    static double GetTargetFramerate() { return shared->DesiredFrameRate; }
    static void SetTargetFramerate(double target);

    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    void readFrameTiming();
    int FrameCount = 0;
    double GPUFrameTime = 0, CPUFrameTime = 0, GPUTimeDelta = 0; // milliseconds
    unsigned ScaleRaiseCounter = 0;
};

// Raises or lowers the render scale once a second to hold the headset's frame rate.
class AdaptiveFFRManager : public engine::Component {
public:
    static inline engine::PerWorld<engine::Ref<AdaptiveFFRManager>> theInstance;
    static AdaptiveFFRManager* Instance() { return *theInstance; }

    float appPerfRate = 72, targetFrameRate = 80; // frames per second
    float frameRateCheckInterval = 1;             // seconds
    int frameRateSamples = 30;
    bool enableAdaptiveFoveation = true;
    float performanceThresholdLow = 0.85f, performanceThresholdHigh = 0.95f; // unused; kept for existing content
    bool enableDynamicResolution = true;
    float maxResolutionScale = 1, minResolutionScale = 0.8f, resolutionAdjustAmount = 0.1f;
    float lowFrameRateThreshold = 63, highFrameRateThreshold = 72;

    void SetResolutionScale(float scale);
    void ManualSetResolutionScale(float scale);
    void SetPefreshRate(int rate);
    void EnableAdaptiveFoveation(bool enable);
    void EnableDynamicResolution(bool enable);
    float GetCurrentResolutionScale() const { return currentResolutionScale; }

    void onStart() override;
    void onFrame() override;
    void onDestroy() override;

private:
    engine::Routine monitor();
    std::vector<float> frameRateHistory;
    size_t frameRateIndex = 0;
    float currentResolutionScale = 1;
    engine::Keep<engine::RunningRoutine> monitoringCoroutine;
};
