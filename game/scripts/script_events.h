#pragma once

#include "engine/scene/component.h"

// What a component hears from the scripts. It listens from when their event table is there, anew after the scripts have
// restarted, and until it stops or ends.
class ScriptEvents {
public:
    void on(engine::Component& owner, int64_t eventId, std::function<void()> heard);
    void on(engine::Component& owner, int64_t eventId, std::function<void(bool)> heard); // one that says whether
    void listen();                                                                       // in each frame
    void stop();

private:
    struct Listener {
        std::function<engine::Value()> enter; // at the table; gives the handle
        engine::Value handle;
    };
    std::vector<Listener> listeners;
    engine::Keep<engine::Table> table; // where they are entered
};
