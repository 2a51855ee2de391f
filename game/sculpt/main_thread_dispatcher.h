#pragma once

#include "engine/core/thread.h"
#include "engine/scene/world.h"

#include <deque>

// Runs actions that the sculpting worker can't run itself, such as ray casts, on the main thread, once a frame.
class Plastrel_MainThreadDispatcher : public engine::Component {
public:
    static bool Exists() { return bool(*dispatcher); }
    static Plastrel_MainThreadDispatcher& Instance(); // main thread
    static void CheckDispatcher() {
        if (!Exists()) Instance();
    }
    static void Enqueue(std::function<void()> action); // any thread

    // Runs an action on the main thread and waits for its end. Returns false if the action can't run any more.
    static bool ask(const std::function<void()>& action);
    static void drain(); // main thread

    void onEnable() override;
    void onFrame() override { drain(); }
    void onDestroy() override;

private:
    struct Entry; // an action, and the state that a waiting thread observes
    static inline engine::PerWorld<engine::Ref<Plastrel_MainThreadDispatcher>> dispatcher;
    static inline std::mutex lock;
    static inline std::deque<std::shared_ptr<Entry>> actions;
    static void put(std::shared_ptr<Entry> entry);
};
