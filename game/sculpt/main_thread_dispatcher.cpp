/*
 * Passes actions from other threads to the main thread through one static queue. Enqueue leaves an
 * entry and returns; ask also waits on its entry until drain has run the action or onDestroy has
 * given it up. The queue's lock is held only to add or take entries, and an entry's own mutex
 * covers its result, so a waiting thread doesn't block the queue.
 */
#include "game/sculpt/main_thread_dispatcher.h"

using namespace engine;

struct Plastrel_MainThreadDispatcher::Entry {
    std::function<void()> action;
    std::mutex mutex;
    std::condition_variable changed;
    bool isOver = false, isDone = false;

    void end(bool done) {
        std::lock_guard guard(mutex);
        isOver = true;
        isDone = done;
        changed.notify_all();
    }
};

Plastrel_MainThreadDispatcher& Plastrel_MainThreadDispatcher::Instance() {
    if (!Exists()) World::current().create("Plastrel_MainThreadDispatcher").add<Plastrel_MainThreadDispatcher>();
    return **dispatcher;
}

void Plastrel_MainThreadDispatcher::onEnable() {
    // A second instance removes its own object, so the one registered first stays in use.
    if (*dispatcher && *dispatcher != this) return object().destroyNow();
    dispatcher = this;
    object().survivesScenes = true;
}

void Plastrel_MainThreadDispatcher::put(std::shared_ptr<Entry> entry) {
    std::lock_guard guard(lock);
    actions.push_back(std::move(entry));
}

void Plastrel_MainThreadDispatcher::Enqueue(std::function<void()> action) {
    auto entry = std::make_shared<Entry>();
    entry->action = std::move(action);
    put(std::move(entry));
}

bool Plastrel_MainThreadDispatcher::ask(const std::function<void()>& action) {
    // Waiting on the main thread would never end, because drain runs on that same thread.
    if (mainThread().isHere()) return guarded("an action for the sculpting worker", action);
    auto entry = std::make_shared<Entry>();
    entry->action = action;
    put(entry);
    std::unique_lock guard(entry->mutex);
    // The condition covers an end before the wait begins as well as a spurious wake-up.
    entry->changed.wait(guard, [&] { return entry->isOver; });
    return entry->isDone;
}

// Also runs actions that are added during the call. The queue is not locked while an action runs.
void Plastrel_MainThreadDispatcher::drain() {
    while (true) {
        std::shared_ptr<Entry> entry;
        {
            std::lock_guard guard(lock);
            if (actions.empty()) return;
            entry = std::move(actions.front());
            actions.pop_front();
        }
        entry->end(guarded("an action for the sculpting worker", entry->action));
    }
}

void Plastrel_MainThreadDispatcher::onDestroy() {
    std::deque<std::shared_ptr<Entry>> left;
    {
        std::lock_guard guard(lock);
        left.swap(actions);
    }
    // Wakes the threads in ask, which then return false; the actions themselves don't run.
    for (auto& entry : left) entry->end(false);
}

DESCRIBE(Plastrel_MainThreadDispatcher, Component) {}
