/*
 * Collects listeners for script events and attaches them all at once to the scripts' event bus if
 * it is built in. `on` only adds to the list, so it has to come before `listen`. A listener whose
 * owner is gone stays listed but does nothing.
 */
#include "game/app/script_events.h"

#if __has_include("game/app/observer.h") // the scripts' event bus; its room is being built
#include "game/app/observer.h"
#define HAS_OBSERVER
#endif

using namespace engine;

void ScriptEvents::on(Component& owner, int64_t eventId, std::function<void()> heard) {
    listeners.push_back({eventId, [alive = Ref<Component>(owner), heard = std::move(heard)] {
                             if (alive) heard();
                         }, {}});
}
#ifdef HAS_OBSERVER
void ScriptEvents::listen() {
    // Repeated calls return here while the bus keeps the same Lua table; a new table gets the
    // whole list again.
    if (!Observer::Exists() || !Observer::Instance().IsValid() || Observer::Instance().luaObserver == table) return;
    table = Observer::Instance().luaObserver;
    for (Listener& listener : listeners) listener.handle = Observer::Instance().AddListener(listener.eventId, listener.heard);
}
void ScriptEvents::stop() {
    // Handles from a table that has since been replaced are not handed to the new one.
    if (table && Observer::Exists() && Observer::Instance().luaObserver == table)
        for (Listener& listener : listeners) Observer::Instance().RemoveListener(listener.handle);
    table = nullptr;
}
#else
void ScriptEvents::listen() {}
void ScriptEvents::stop() {}
#endif
