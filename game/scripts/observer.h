#pragma once

#include "game/base/mono_singleton.h"

// Tells the scripts that something happened, and lets components hear what the scripts raise. The event table itself
// is the scripts' "app.observer"; while there is none, everything here does nothing.
class Observer : public Varnholt::Framework::MonoSingleton<Observer> {
public:
    engine::Keep<engine::Table> luaObserver;
    engine::Keep<engine::Function> luaAddListener, luaRemoveListener, luaDispatch;

    void OnInit();  // again after a restart, for the new machine
    bool IsValid(); // the scripts are there

    // The handle takes the listener off again; none before the scripts are there.
    engine::Value AddListener(int64_t eventId, std::function<void()> listener);
    engine::Value AddListener(int64_t eventId, std::function<void(bool)> listener);
    void RemoveListener(const engine::Value& listenerId);
    void Dispatch(int64_t eventId, const std::vector<engine::Value>& values = {});
    void TextObserver();
};
