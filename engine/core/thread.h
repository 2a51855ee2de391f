#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

namespace engine {

// The one way back from any thread to the main one: what is posted runs there in order, at the next drain.
class MainThread {
public:
    MainThread();
    ~MainThread();
    void post(std::function<void()> work); // any thread
    void drain();                          // main thread; what is posted meanwhile takes a later turn
    // Waits until something is posted or the time is over, then drains. For blocking waits on the main thread.
    void drainWithin(std::chrono::milliseconds most);
    bool isHere() const { return std::this_thread::get_id() == thread; }

private:
    bool runTurn();

    std::thread::id thread = std::this_thread::get_id();
    std::mutex mutex;
    std::condition_variable posted;
    std::vector<std::function<void()>> waiting, running;
    size_t next = 0; // of those that run
};
MainThread& mainThread();

// One thread with a name that does its jobs in order, sleeps when idle, and ends when destroyed: jobs that have not
// begun are dropped, the running one sees the stop token.
class Worker {
public:
    explicit Worker(std::string name);
    ~Worker();
    void post(std::function<void(std::stop_token)> job);
    void finish(); // waits until all that was posted is done

private:
    void run(std::stop_token stop);

    std::mutex mutex;
    std::condition_variable_any changed;
    std::vector<std::function<void(std::stop_token)>> jobs;
    bool busy = false;
    std::jthread thread;
};

// A few shared threads for short jobs that need no order.
void runInPool(std::function<void()> job);
void endPool(); // at a program's end: a job still uses what ends with it, so those that run are waited for, and the
                // others dropped
// Calls `part(first, below)` for batches side by side and returns when all are done. `helpers`: threads that are woken,
// at most.
void parallelFor(size_t count, size_t batch, const std::function<void(size_t, size_t)>& part, size_t helpers = 7);

void nameThisThread(const std::string& name);

}
