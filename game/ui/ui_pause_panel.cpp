/*
 * Carries out the buttons of the pause menu and the quit panel. Two of them run callbacks that are
 * set and removed together; the others act directly.
 */
#include "game/ui/ui_pause_panel.h"

#include "game/ads/ads_manager2.h"

using namespace engine;
using Varnholt::Framework::AdsManager2;

void UIPausePanel::InitCallBack(Click onResume, Click onDiscord) {
    OnResumeClickCallBack = std::move(onResume);
    OnDiscordClickCallBack = std::move(onDiscord);
}

void UIPausePanel::RemoveCallBack() { InitCallBack({}, {}); }
void UIPausePanel::OnDebugClick() { AdsManager2::Instance().ShowAdDebugView(); }
// Runs at the start and whenever the panel is enabled, so the button follows the current test
// mode.
void UIPausePanel::showDebugButton() {
    if (_debugButtonGo) _debugButtonGo->setActive(AdsManager2::Instance().EnableTestMode());
}

void UIQuitPanel::OnQuitClick() { world().quit(); }

DESCRIBE(UIPausePanel, Component) {
    FIELDS(_debugButtonGo, OnResumeClickCallBack, OnDiscordClickCallBack);
    METHODS(InitCallBack, RemoveCallBack, OnResumeClick, OnDiscordClick, OnDebugClick);
}

DESCRIBE(UIQuitPanel, Component) { method<&Self::OnQuitClick>("OnQuitClick"); }
