#include "game/sculpt/main_thread_dispatcher.h"

using namespace engine;

struct Plastrel_MainThreadDispatcher::Entry {
    std::function<void()> action;
    std::mutex mutex;
    std::condition_variable_any changed;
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
    return **_instance;
}
void Plastrel_MainThreadDispatcher::onEnable() {
    if (*_instance && *_instance != this) return object().destroyNow();
    _instance = this;
    object().survivesScenes = true;
}

void Plastrel_MainThreadDispatcher::put(std::shared_ptr<Entry> entry) {
    std::lock_guard guard(lock);
    _executionQueue.push_back(std::move(entry));
}
void Plastrel_MainThreadDispatcher::Enqueue(std::function<void()> action) {
    auto entry = std::make_shared<Entry>();
    entry->action = std::move(action);
    put(std::move(entry));
}
bool Plastrel_MainThreadDispatcher::ask(const std::function<void()>& action, std::stop_token stop) {
    if (mainThread().isHere()) return guarded("what sculpting asks for", action);
    auto entry = std::make_shared<Entry>();
    entry->action = action;
    put(entry);
    std::unique_lock guard(entry->mutex);
    entry->changed.wait(guard, stop, [&] { return entry->isOver; });
    if (!entry->isOver) entry->action = nullptr; // whoever waited is gone, and with it what the action refers to
    return entry->isDone;
}
// What is put in meanwhile has its turn too. The lock is free while an action runs.
void Plastrel_MainThreadDispatcher::drain() {
    while (true) {
        std::shared_ptr<Entry> entry;
        {
            std::lock_guard guard(lock);
            if (_executionQueue.empty()) return;
            entry = std::move(_executionQueue.front());
            _executionQueue.pop_front();
        }
        std::unique_lock guard(entry->mutex); // it can't be given up half-way
        bool isDone = entry->action && guarded("what sculpting asks for", entry->action);
        guard.unlock();
        entry->end(isDone);
    }
}
void Plastrel_MainThreadDispatcher::onDestroy() {
    std::deque<std::shared_ptr<Entry>> left;
    {
        std::lock_guard guard(lock);
        left.swap(_executionQueue);
    }
    for (auto& entry : left) entry->end(false);
}

DESCRIBE(Plastrel_MainThreadDispatcher, Component) {}
