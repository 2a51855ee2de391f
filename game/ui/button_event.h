#pragma once

#include "game/scripts/script_events.h"

// Buttons whose clicks mean something to the scripts. Content wires these operations to them.
class ButtonEvent : public engine::Component {
public:
    void OnOpenSetting();
    void OnOpenHistory();
    void OnOpenAchievement();
    void OnPracticeRoom();
};

// The mirror's two buttons.
class MirrorClose : public engine::Component {
public:
    engine::Callback<void()> close_action;
    engine::Ref<engine::SceneObject> obj_npc; // goes along with the wish for a new character

    void Init(engine::Callback<void()> action) { close_action = std::move(action); }
    void OnClose();
    void OnCreatNpc();
    void onDestroy() override { close_action = {}; }
};

// Shows one of three pictures for how good the line to the server is, as the scripts say.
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
