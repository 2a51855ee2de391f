#include "game/scripts/script_events.h"

#include "game/scripts/observer.h"

using namespace engine;

void ScriptEvents::on(Component& owner, int64_t eventId, std::function<void()> heard) {
    listeners.push_back({eventId, [alive = Ref<Component>(owner), heard = std::move(heard)] {
                             if (alive) heard();
                         }, {}});
}
void ScriptEvents::listen() {
    if (!Observer::Exists() || !Observer::Instance().IsValid() || Observer::Instance().luaObserver == table) return;
    table = Observer::Instance().luaObserver;
    for (Listener& listener : listeners) listener.handle = Observer::Instance().AddListener(listener.eventId, listener.heard);
}
void ScriptEvents::stop() {
    if (table && Observer::Exists() && Observer::Instance().luaObserver == table)
        for (Listener& listener : listeners) Observer::Instance().RemoveListener(listener.handle);
    table = nullptr;
}
