#pragma once

#include "game/base/mono_singleton.h"

// Exchanges events between components and scripts. The event table is the scripts' "app.observer"; while there is none,
// all functions here have no effect.
class Observer : public Varnholt::Framework::MonoSingleton<Observer> {
public:
    engine::Keep<engine::Table> luaObserver;
    engine::Keep<engine::Function> luaAddListener, luaRemoveListener, luaDispatch;

    void OnInit();  // call it again after the scripts were restarted
    bool IsValid(); // true while there is an event table

    // Returns a handle for `RemoveListener`, or an empty value while there is no event table.
    engine::Value AddListener(int64_t eventId, std::function<void()> listener);
    engine::Value AddListener(int64_t eventId, std::function<void(bool)> listener);
    void RemoveListener(const engine::Value& listenerId);
    void Dispatch(int64_t eventId, const std::vector<engine::Value>& values = {});
    void TextObserver();
};
