#pragma once

#include "engine/core/thread.h"
#include "engine/scene/world.h"

#include <deque>

// Does on the main thread what the sculpting worker may not: rays, colliders. Once a frame.
class Plastrel_MainThreadDispatcher : public engine::Component {
public:
    static bool Exists() { return bool(*_instance); }
    static Plastrel_MainThreadDispatcher& Instance(); // main thread
    static void CheckDispatcher() {
        if (!Exists()) Instance();
    }
    static void Enqueue(std::function<void()> action); // any thread

    // Does it on the main thread and waits for it: at once when already there. False when nobody will do it any more.
    static bool ask(const std::function<void()>& action, std::stop_token stop = {});
    static void drain(); // main thread

    void onEnable() override;
    void onFrame() override { drain(); }
    void onDestroy() override;

private:
    struct Entry; // one that is dropped tells who waits for it
    static inline engine::PerWorld<engine::Ref<Plastrel_MainThreadDispatcher>> _instance;
    static inline std::mutex lock;
    static inline std::deque<std::shared_ptr<Entry>> _executionQueue;
    static void put(std::shared_ptr<Entry> entry);
};
