/*
 * Connects buttons and scripts through numbered events: the click operations dispatch one through
 * the shared Observer, while networkinfo registers three handlers on creation and shows one
 * picture for each.
 */
#include "game/ui/button_event.h"

#include "game/scripts/observer.h"

using namespace engine;

void ButtonEvent::OnOpenSetting() { Observer::Instance().Dispatch(18002); }
void ButtonEvent::OnOpenHistory() { Observer::Instance().Dispatch(18003); }
void ButtonEvent::OnOpenAchievement() { Observer::Instance().Dispatch(18004); }
void ButtonEvent::OnPracticeRoom() { Observer::Instance().Dispatch(18033); }

void MirrorClose::OnClose() {
    Observer::Instance().Dispatch(50001);
    close_action();
}

void MirrorClose::OnCreatNpc() { Observer::Instance().Dispatch(50002, {Value(obj_npc)}); }

void networkinfo::onCreate() {
    events.on(*this, 31000, [this] { show(full); });
    events.on(*this, 31001, [this] { show(mid); });
    events.on(*this, 31002, [this] { show(low); });
}

void networkinfo::show(const Ref<SceneObject>& shown) {
    // Compares addresses, not targets, so `shown` must be one of the three members itself; a copy
    // of a Ref would hide all the icons.
    for (auto* picture : {&full, &mid, &low})
        if (*picture) (*picture)->setActive(picture == &shown);
}

DESCRIBE(ButtonEvent, engine::Component) { METHODS(OnOpenSetting, OnOpenHistory, OnOpenAchievement, OnPracticeRoom); }

DESCRIBE(MirrorClose, engine::Component) {
    FIELDS(close_action, obj_npc);
    METHODS(Init, OnClose, OnCreatNpc);
}

DESCRIBE(networkinfo, engine::Component) { FIELDS(full, mid, low); }
