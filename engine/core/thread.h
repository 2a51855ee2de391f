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

// Runs functions on the main thread. Any thread can post them; they run in order at the next `drain`.
class MainThread {
public:
    MainThread();
    ~MainThread();
    void post(std::function<void()> work); // any thread
    void drain(); // main thread only; also runs functions that are posted meanwhile, up to a limit
    // Waits until a function is posted or the time is over, then drains. For blocking waits on the main thread.
    void drainWithin(std::chrono::milliseconds timeout);
    bool isHere() const { return std::this_thread::get_id() == thread; }

private:
    bool runTurn();

    std::thread::id thread = std::this_thread::get_id();
    std::mutex mutex;
    std::condition_variable posted;
    std::vector<std::function<void()>> waiting, running;
    size_t next = 0; // index in `running`
};
MainThread& mainThread();

// A named thread that runs its jobs in order and sleeps when idle. The destructor drops the jobs that have not begun,
// requests the running one to stop, and waits for it.
class Worker {
public:
    explicit Worker(std::string name);
    ~Worker();
    void post(std::function<void(std::stop_token)> job);
    void finish(); // waits until all posted jobs are done

private:
    void run(std::stop_token stop);

    std::mutex mutex;
    std::condition_variable_any changed;
    std::vector<std::function<void(std::stop_token)>> jobs;
    bool busy = false;
    std::jthread thread;
};

// Runs a short job on one of a few shared threads. The order of the jobs is not defined.
void runInPool(std::function<void()> job);
bool isPoolIdle(); // true if all jobs of `runInPool` are done
// Waits for the running jobs and drops the others. Call it at the program's end, before anything that jobs use is
// destroyed.
void endPool();
// Calls `part(first, end)` for batches in parallel and returns when all are done. `helpers` is the maximum number of
// threads to wake up.
void parallelFor(size_t count, size_t batch, const std::function<void(size_t, size_t)>& part, size_t helpers = 7);

void nameThisThread(const std::string& name);

}
