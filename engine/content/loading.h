#pragma once

#include "engine/core/event.h"
#include "engine/core/task.h"
#include "engine/reflect/class.h"

namespace engine {

enum class LoadStatus { None, Succeeded, Failed };

// Content on its way. Whoever asked for it releases it; what was loaded stays while somebody else keeps it.
class Loading : public Counted {
public:
    const std::string address;
    LoadStatus status = LoadStatus::None;
    std::vector<Keep<Asset>> results; // in the order of the keys
    Asset* result() const { return results.empty() ? nullptr : results.front().get(); }
    std::string failure;    // why it failed
    Event<Loading*> onDone; // on the main thread; whoever comes too late asks `isDone`

    bool isDone() const { return status != LoadStatus::None; }
    bool isValid() const { return !released; }
    float progress() const; // 0 to 1
    Loading& wait();        // blocks
    void release();
    Task<void> task() const { return source.task(); } // ends with it, also when it failed

    explicit Loading(std::string address) : address(std::move(address)) {}

private:
    friend class Content;
    void finish(); // does at once what is left to do
    std::function<void()> work;
    std::function<float()> measure;
    std::function<void()> cancel;
    Task<void>::Source source;
    bool released = false, working = false;
};

}
