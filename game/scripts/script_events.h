#pragma once

#include "engine/scene/component.h"

// A component's listeners for events of the scripts. They are added once the scripts' event table exists, and again
// after the scripts were restarted.
class ScriptEvents {
public:
    void on(engine::Component& owner, int64_t eventId, std::function<void()> callback);
    void on(engine::Component& owner, int64_t eventId, std::function<void(bool)> callback); // for an event with a flag
    void listen();                                                                          // call it each frame
    void stop();

private:
    struct Listener {
        std::function<engine::Value()> subscribe; // adds the listener to the table and returns its handle
        engine::Value handle;
    };
    std::vector<Listener> listeners;
    engine::Keep<engine::Table> table; // the table with the listeners
};
