#pragma once

#include "engine/scene/standstill.h"

// The pause menu: scripts say what its buttons do.
class UIPausePanel : public engine::Component {
public:
    using Click = engine::Callback<void()>;
    engine::Ref<engine::SceneObject> _debugButtonGo; // shown only while ads are tested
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

// Asks whether to quit. The game stands still while it is there.
class UIQuitPanel : public engine::Component {
public:
    void OnQuitClick();
    void onEnable() override { standstill.emplace(world()); }
    void onDisable() override { standstill.reset(); }

private:
    std::optional<engine::Standstill> standstill;
};
