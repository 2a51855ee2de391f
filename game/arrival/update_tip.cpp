/*
 * Connects the update panel to the services that fetch the first package and update the content.
 * `onStart` subscribes to their events, whose handlers change the text, the slider and the
 * buttons. A handler for a failure also stores the step that failed. `OnRetry` takes the stored
 * step and calls the service it belongs to, whose events then drive the panel again.
 */
#include "game/arrival/update_tip.h"

#include "game/base/launcher.h"

using namespace engine;

static constexpr const char* tryAgain = "Download failed. Would you like to try again?";

void UpdateTip::onStart() {
    auto& package = UncomporessResource::Instance();
    package.onUncompressProgress.add(*this, &UpdateTip::SetUncompressPercent);
    package.onDownProgress.add(*this, &UpdateTip::SetFirstPackagePercent);
    package.onDownloadSuccess.add(*this, &UpdateTip::EndIniting);
    package.onExtracted.add(*this, &UpdateTip::EndIniting);
    package.onDownloadFail.add(*this, [this](std::string text) { showError(text, Retry::FirstPackage); });
    package.DisconnectNet.add(*this, [this] { showError("Network connection unavailable", Retry::Version); });
    package.FirstAddressError.add(*this, [this](std::string text) { showError(text, Retry::Version); });
    package.onGetVersionInfo.add(*this, [this](std::string text) {
        // This is information and not a failure, so there is no step to retry and the buttons are
        // hidden.
        show(text);
        SetBtnActive(false);
    });
    auto& updater = Updater::Instance();
    updater.ResourceSize.add(*this, &UpdateTip::SetSize);
    updater.DowonloadPercent.add(*this, &UpdateTip::SetPercent);
    updater.DownloadComplete.add(*this, &UpdateTip::EndIniting);
    updater.UpdateError.add(*this, [this](std::string text) { showError(text, Retry::Download); });
    // Retrying the download also suits a loss during the catalog check, because `StartDownLoad`
    // goes back to the check while the keys are unknown.
    updater.DisconnectNet.add(*this, [this] { showError(tryAgain, Retry::Download); });
    updater.ReconnectNet.add(*this, [this] {
        // A download resumes by itself, but a failed check has to be retried with the button.
        if (Updater::Instance().GetHotState() == HotState::None) return;
        // `DisconnectNet` has shown the buttons and replaced the text. The updater raises this
        // event just before it resumes, so the last known size is put back here.
        SetBtnActive(false);
        showSize();
    });
    updater.FirstAddressError.add(*this, [this](std::string) { showError(tryAgain, Retry::Address); });
    updater.VerionCheckError.add(*this, [this](std::string) { showError(tryAgain, Retry::Catalogs); });
    updater.VerionUpdateError.add(*this, [this](std::string) { showError(tryAgain, Retry::Catalogs); });
    if (cancleBtn) cancleBtn->onClick.add(*this, &UpdateTip::OnCancel);
    if (retryBtn) retryBtn->onClick.add(*this, &UpdateTip::OnRetry);
}

// --- texts and progress

void UpdateTip::show(const std::string& text) {
    if (tipobj) tipobj->setActive(true);
    if (tipText) tipText->setText(text);
}

void UpdateTip::showError(const std::string& text, Retry retry) {
    show(text);
    SetBtnActive(true);
    curErrorType = retry;
}

// Hides the panel but leaves `curErrorType` and the slider as they are.
void UpdateTip::EndIniting() {
    if (tipText) tipText->setText("");
    if (tipobj) tipobj->setActive(false);
}

void UpdateTip::SetBtnActive(bool active) {
    for (auto& button : {cancleBtn, retryBtn})
        if (button) button->object().setActive(active);
}

void UpdateTip::SetProgress(float progress, float duration) {
    if (!slider) return;
    slider->object().setActive(true);
    // A transition that kept running would overwrite the new value in the next frame.
    if (transition) transition->stop();
    if (duration == 0) slider->setValue(progress);
    else transition = start(SliderValueTransition(duration, slider->value(), progress));
}

Routine UpdateTip::SliderValueTransition(float duration, float startValue, float endValue) {
    // With a duration of 0.5 from 0.2 to 0.6, the slider is at 0.4 after 0.25 seconds. The loop
    // ends before the quotient reaches 1, so the exact end value is set after it. A duration of 0
    // or less skips the loop and its division.
    for (float elapsed = 0; elapsed < duration; elapsed += world().clock.frameTime) {
        slider->setValue(lerp(startValue, endValue, elapsed / duration));
        co_await nextFrame();
    }
    slider->setValue(endValue);
}

void UpdateTip::showProgress(const char* text, float percent) {
    // The text is set only when the panel is hidden, so a message that is already visible stays
    // while the slider moves.
    if (tipobj && !tipobj->isActiveSelf()) show(text);
    SetProgress(percent, 0);
}

void UpdateTip::showSize() { show(format("Downloading...\n {0:0.00}MB/{1:0.00}MB", currentSize, totalSize)); }

void UpdateTip::SetSize(float size) {
    // The total has to be stored first, because `SetPercent` derives the current size from it.
    totalSize = size;
    SetPercent(0);
}

void UpdateTip::SetPercent(float percent) {
    SetProgress(percent, 0);
    // `percent` is a fraction: 0.25 of 80 MB gives "20.00MB/80.00MB".
    currentSize = totalSize * percent;
    showSize();
}

// --- the buttons

void UpdateTip::OnCancel() {
    if (auto& launcher = *Varnholt::Launcher::running) launcher->OnExitGame();
    else world().quit();
}

void UpdateTip::OnRetry() {
    // The buttons are hidden before the step is called, since a step that fails at once shows them
    // again.
    SetBtnActive(false);
    auto& updater = Updater::Instance();
    // The stored step is reset before the call and not after it. `SetAddress`, for example, can
    // raise an error immediately, and the step stored by that error must survive.
    switch (std::exchange(curErrorType, Retry::Download)) {
    case Retry::Version: return UncomporessResource::Instance().Startup();
    case Retry::FirstPackage: return UncomporessResource::Instance().beginDownload();
    case Retry::Address: return updater.SetAddress();
    case Retry::Catalogs: return updater.checkCatalogs();
    case Retry::Download: break;
    }
    show("Initializing...");
    updater.StartDownLoad();
}

DESCRIBE_ENUM(UpdateTip::Retry, Download, Address, FirstPackage, Version, Catalogs);
DESCRIBE(UpdateTip, Component) {
    readOnly<&Self::Instance>("Instance");
    FIELDS(tipobj, cancleBtn, retryBtn, tipText, slider, curErrorType);
    METHODS(StartIniting, EndIniting, SetProgress);
}
