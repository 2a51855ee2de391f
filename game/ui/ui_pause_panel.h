#pragma once

#include "engine/scene/time_stop.h"

// The pause menu. Scripts set the actions of its buttons.
class UIPausePanel : public engine::Component {
public:
    using Click = engine::Callback<void()>;
    engine::Ref<engine::SceneObject> _debugButtonGo; // shown only in the test mode for ads
    Click OnResumeClickCallBack, OnDiscordClickCallBack;

    void InitCallBack(Click onResume, Click onDiscord);
    void RemoveCallBack();
    void OnResumeClick() { OnResumeClickCallBack(); }
    void OnDiscordClick() { OnDiscordClickCallBack(); }
    void OnDebugClick();

    void onStart() override { showDebugButton(); }
    void onEnable() override { showDebugButton(); }

private:
    void showDebugButton();
};

// Asks whether to quit. The game is paused while this panel is open.
class UIQuitPanel : public engine::Component {
public:
    void OnQuitClick();
    void onEnable() override { timeStop.emplace(world()); }
    void onDisable() override { timeStop.reset(); }

private:
    std::optional<engine::TimeStop> timeStop;
};
