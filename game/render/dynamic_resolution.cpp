/*
 * Two independent controllers trade image size for speed. The first compares GPU time with a frame
 * budget and resizes the scalable buffers; its state belongs to the world, so the static switches
 * work without an instance. The second keeps recent frame rates in a ring buffer, and a routine
 * moves the render scale of the current pipeline one step whenever their average leaves a band.
 */
#include "game/render/dynamic_resolution.h"

#include "engine/core/log.h"
#include "engine/graphics/pipeline.h"

#include <numeric>

using namespace engine;

static void resizeBuffers(float factor) {
    // Maps 0 to half size and 1 to full size. The initial factor of 0.8 gives 0.5 + 0.5 * 0.8 =
    // 0.9 in both directions.
    float scale = DynamicResolution::MinScaleFactor +
                  (DynamicResolution::MaxScaleFactor - DynamicResolution::MinScaleFactor) * clamp01(factor);
    ScalableBuffers::resize(scale, scale);
}

void DynamicResolution::SetNewScale(float scale) { resizeBuffers(scale); }
void DynamicResolution::Enable() {
    if (shared->PlatformSupported) shared->SystemEnabled = true;
}

void DynamicResolution::Disable() {
    shared->SystemEnabled = false;
    if (shared->PlatformSupported) ResetScale();
}

void DynamicResolution::ResetScale() {
    shared->CurrentScaleFactor = 1;
    resizeBuffers(1);
}

void DynamicResolution::SetTargetFramerate(double target) {
    shared->DesiredFrameRate = target;
    shared->DesiredFrameTime = 1000 / target;
    ResetScale();
}

void DynamicResolution::onStart() {
    auto& timing = world().part<FrameTiming>();
    // A frequency of zero is taken as having no usable timing. Clearing PlatformSupported as well
    // makes later calls of Enable do nothing.
    if (timing.cpuFrequency == 0 || timing.gpuFrequency == 0) shared->SystemEnabled = shared->PlatformSupported = false;
    shared->CanUpdate = true;
    resizeBuffers(shared->CurrentScaleFactor);
}

void DynamicResolution::readFrameTiming() {
    if (FrameCount == 0) {
        FrameCount = 1;
        return;
    }
    auto& timing = world().part<FrameTiming>();
    // Until the frame has completed, the previous readings and their delta stay in force.
    if (timing.frameComplete < timing.presentCalled) return;
    // The first reading has nothing to be compared with, so the delta stays 0.
    if (GPUFrameTime != 0) GPUTimeDelta = timing.gpuTime - GPUFrameTime;
    GPUFrameTime = timing.gpuTime;
    CPUFrameTime = timing.cpuTime;
}

void DynamicResolution::onFrame() {
    if (!shared->SystemEnabled || !shared->CanUpdate) return;
    readFrameTiming();
    const double budget = shared->DesiredFrameTime, headroom = budget - GPUFrameTime;
    float& factor = shared->CurrentScaleFactor;
    if (headroom < 0) {
        ScaleRaiseCounter = 0;
        // The headroom is negative here, so this lowers the factor: 20 ms of GPU time on a budget
        // of 16 ms takes off 4 / 16 = 0.25.
        factor += float(headroom / budget);
    } else if (GPUTimeDelta > headroom) { // the next frame would be late
        ScaleRaiseCounter = 0;
        factor -= float(GPUTimeDelta / budget);
    } else {
        // Raising needs patience, lowering does not. Falling GPU time adds 10 per frame and
        // reaches the limit of 360 after 36 frames; steady time with enough headroom adds 3 and
        // needs 120. Other frames leave the counter as it is.
        if (GPUTimeDelta < 0) ScaleRaiseCounter += ScaleRaiseCounterBigIncrement;
        else if (headroom > HeadroomThreshold * budget && GPUTimeDelta < DeltaThreshold * budget)
            ScaleRaiseCounter += ScaleRaiseCounterSmallIncrement;
        if (ScaleRaiseCounter < ScaleRaiseCounterLimit) return;
        ScaleRaiseCounter = 0;
        // The more headroom, the bigger the step. A headroom of 30% of the budget gives t = 0.5
        // and a raise of 0.035 * 0.625, about 0.022.
        float t = clamp01((float(headroom / budget) - ScaleHeadroomClampMin) /
                          (ScaleHeadroomClampMax - ScaleHeadroomClampMin));
        factor += ScaleIncreaseBasis * lerp(ScaleIncreaseSmallFactor, ScaleIncreaseBigFactor, t);
    }
    factor = clamp01(factor);
    resizeBuffers(factor);
}

void DynamicResolution::onDestroy() {
    if (shared->SystemEnabled) ResetScale();
}

// --- adapting to the frame rate

void AdaptiveFFRManager::onStart() {
    // A second instance destroys its whole object, not just the component, and leaves the first
    // one registered.
    if (Instance() && Instance() != this) {
        object().destroy();
        return;
    }
    theInstance = Ref<AdaptiveFFRManager>(this);
    // At least one entry keeps the divisor in monitor and the modulus in onFrame above zero.
    frameRateHistory.assign(size_t(std::max(frameRateSamples, 1)), 0);
    currentResolutionScale = maxResolutionScale;
    if (enableDynamicResolution) SetResolutionScale(maxResolutionScale);
    if (enableAdaptiveFoveation) EnableAdaptiveFoveation(true); // starts monitoring, unless a script has done so
    SetPefreshRate(int(appPerfRate));
}

void AdaptiveFFRManager::onDestroy() {
    // A duplicate that is being destroyed must not clear the reference to the instance in use.
    if (Instance() == this) theInstance = Ref<AdaptiveFFRManager>();
}

void AdaptiveFFRManager::onFrame() {
    float duration = world().clock.unscaledFrameTime;
    if (!enableAdaptiveFoveation || frameRateHistory.empty() || duration <= 0) return;
    frameRateHistory[frameRateIndex] = 1 / duration;
    // Uses the size of the list, not frameRateSamples, which scripts may have changed.
    frameRateIndex = (frameRateIndex + 1) % frameRateHistory.size();
}

Routine AdaptiveFFRManager::monitor() {
    for (;;) {
        co_await seconds(frameRateCheckInterval);
        float average =
            std::accumulate(frameRateHistory.begin(), frameRateHistory.end(), 0.0f) / float(frameRateHistory.size());
        // The routine keeps running, so dynamic resolution can be turned on again without
        // restarting it.
        if (!enableDynamicResolution) continue;
        float scale = currentResolutionScale;
        // Averages between the two thresholds change nothing, which prevents constant switching.
        // With the defaults, an average of 60 takes the scale from 1 to 0.9, and one of 75 takes
        // it back to 1.
        if (average < lowFrameRateThreshold) scale = std::max(minResolutionScale, scale - resolutionAdjustAmount);
        else if (average > highFrameRateThreshold) scale = std::min(maxResolutionScale, scale + resolutionAdjustAmount);
        if (scale != currentResolutionScale) SetResolutionScale(scale);
    }
}

void AdaptiveFFRManager::SetResolutionScale(float scale) {
    currentResolutionScale = clamp(scale, minResolutionScale, maxResolutionScale);
    Quality::current().pipeline().renderScale = currentResolutionScale;
}

void AdaptiveFFRManager::ManualSetResolutionScale(float scale) {
    if (scale < minResolutionScale || scale > maxResolutionScale)
        logWarning("Resolution scale {0} is out of bounds. Clamping to [{1}, {2}]", scale, minResolutionScale,
                   maxResolutionScale);
    SetResolutionScale(scale);
}

void AdaptiveFFRManager::SetPefreshRate(int rate) { Quality::current().targetFrameRate = rate; }

void AdaptiveFFRManager::EnableAdaptiveFoveation(bool enable) {
    enableAdaptiveFoveation = enable;
    // A routine that is already running is kept, so repeated calls do not start a second one.
    if (enable && (!monitoringCoroutine || !monitoringCoroutine->isRunning())) monitoringCoroutine = start(monitor());
    if (enable || !monitoringCoroutine) return;
    monitoringCoroutine->stop();
    monitoringCoroutine = {};
}

void AdaptiveFFRManager::EnableDynamicResolution(bool enable) {
    enableDynamicResolution = enable;
    // The monitor no longer touches the scale from here on, so a lowered one would otherwise
    // remain.
    if (!enable) SetResolutionScale(maxResolutionScale);
}

DESCRIBE(DynamicResolution, Component) {}
DESCRIBE(AdaptiveFFRManager, Component) {
    FIELDS(appPerfRate, targetFrameRate, frameRateCheckInterval, frameRateSamples, enableAdaptiveFoveation,
           performanceThresholdLow, performanceThresholdHigh, enableDynamicResolution, maxResolutionScale,
           minResolutionScale, resolutionAdjustAmount, lowFrameRateThreshold, highFrameRateThreshold);
    PROPERTIES(Instance);
    METHODS(SetResolutionScale, ManualSetResolutionScale, SetPefreshRate, EnableAdaptiveFoveation,
            EnableDynamicResolution, GetCurrentResolutionScale);
}
