/*
 * Keeps a list of subscriptions and attaches them to the observer's current table. on() only
 * records a subscription, listen() carries them out once per table, and stop() undoes them.
 */
#include "game/scripts/script_events.h"

#include "game/scripts/observer.h"

using namespace engine;

void ScriptEvents::on(Component& owner, int64_t eventId, std::function<void()> callback) {
    // The listener may outlive its owner, so it checks the Ref before each call.
    std::function<void()> listener = [alive = Ref<Component>(owner), callback = std::move(callback)] {
        if (alive) callback();
    };
    listeners.push_back({[=] { return Observer::Instance().AddListener(eventId, listener); }, {}});
}

void ScriptEvents::on(Component& owner, int64_t eventId, std::function<void(bool)> callback) {
    std::function<void(bool)> listener = [alive = Ref<Component>(owner), callback = std::move(callback)](bool is) {
        if (alive) callback(is);
    };
    listeners.push_back({[=] { return Observer::Instance().AddListener(eventId, listener); }, {}});
}

void ScriptEvents::listen() {
    // The same table means that the listeners are already attached; one recorded after that waits
    // for the next table.
    if (!Observer::Exists() || !Observer::Instance().IsValid() || Observer::Instance().luaObserver == table) return;
    table = Observer::Instance().luaObserver;
    for (Listener& listener : listeners) listener.handle = listener.subscribe();
}

void ScriptEvents::stop() {
    if (table && Observer::Exists() && Observer::Instance().luaObserver == table)
        for (Listener& listener : listeners) Observer::Instance().RemoveListener(listener.handle);
    table = nullptr;
}
