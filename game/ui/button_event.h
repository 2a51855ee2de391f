#pragma once

#include "game/scripts/script_events.h"

// Operations that send an event to the scripts. Content connects them to buttons.
class ButtonEvent : public engine::Component {
public:
    void OnOpenSetting();
    void OnOpenHistory();
    void OnOpenAchievement();
    void OnPracticeRoom();
};

// The operations of the mirror's two buttons.
class MirrorClose : public engine::Component {
public:
    engine::Callback<void()> close_action;
    engine::Ref<engine::SceneObject> obj_npc; // passed to the scripts when a new character is requested

    void Init(engine::Callback<void()> action) { close_action = std::move(action); }
    void OnClose();
    void OnCreatNpc();
    void onDestroy() override { close_action = {}; }
};

// Shows one of three icons for the quality of the connection to the server, which scripts report.
class networkinfo : public engine::Component {
public:
    engine::Ref<engine::SceneObject> full, mid, low;
    void onCreate() override;
    void onFrame() override { events.listen(); }
    void onDestroy() override { events.stop(); }

private:
    void show(const engine::Ref<engine::SceneObject>& shown);
    ScriptEvents events;
};
