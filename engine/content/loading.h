#pragma once

#include "engine/core/event.h"
#include "engine/core/task.h"
#include "engine/reflect/class.h"

namespace engine {

enum class LoadStatus { None, Succeeded, Failed };

// Content that is being loaded. Call `release` when it is no longer needed; assets in use are kept.
class Loading : public Counted {
public:
    const std::string address;
    LoadStatus status = LoadStatus::None;
    std::vector<Keep<Asset>> results; // the loaded assets in the order of their keys
    Asset* result() const { return results.empty() ? nullptr : results.front().get(); }
    std::string failure;    // the error message
    Event<Loading*> onDone; // raised on the main thread; listeners that are added after the end are not called

    bool isDone() const { return status != LoadStatus::None; }
    bool isValid() const { return !released; }
    float progress() const; // 0 to 1
    Loading& wait();        // blocks until everything is loaded
    void release();
    Task<void> task() const { return source.task(); } // finishes when loading ends, also after a failure

    explicit Loading(std::string address) : address(std::move(address)) {}

private:
    friend class Content;
    void finish(); // does the remaining work immediately
    std::function<void()> work;
    std::function<float()> measure;
    std::function<void()> cancel;
    Task<void>::Source source;
    bool released = false, working = false;
};

}
