#pragma once

#include "engine/ui/button.h"
#include "engine/ui/label.h"
#include "engine/ui/slider.h"
#include "game/arrival/uncomporess_resource.h"

// The panel that shows the progress and the errors of an update. Its button retries the failed step.
class UpdateTip : public engine::Component {
public:
    enum class Retry { Download, Address, FirstPackage, Version, Catalogs };
    static inline engine::PerWorld<engine::Ref<UpdateTip>> Instance; // the most recently created panel

    engine::Ref<engine::SceneObject> tipobj;
    engine::Ref<engine::Button> cancleBtn, retryBtn;
    engine::Ref<engine::Label> tipText;
    engine::Ref<engine::Slider> slider;
    float totalSize = 0, currentSize = 0; // megabytes
    Retry curErrorType = Retry::Download; // the step that the retry button repeats

    void onCreate() override { Instance = engine::Ref<UpdateTip>(this); }
    void onStart() override;

    void StartIniting() { show("Initializing..."); }
    void EndIniting();
    void SetProgress(float progress, float duration); // moves the slider to this value within `duration` seconds
    void SetSize(float size);
    void SetPercent(float percent);
    void SetUncompressPercent(float percent) { showProgress("Initializing, please wait...", percent); }
    void SetFirstPackagePercent(float percent) { showProgress("Loading, please wait...", percent); }
    void SetBtnActive(bool active);
    engine::Routine SliderValueTransition(float duration, float startValue, float endValue);
    void OnCancel();
    void OnRetry();

private:
    void show(const std::string& text);
    void showError(const std::string& text, Retry retry);
    void showProgress(const char* text, float percent);
    void showSize();
    engine::RoutineHandle transition;
};
