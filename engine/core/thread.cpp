#include "engine/core/thread.h"

#include "engine/core/log.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <deque>

namespace engine {

// The main thread is the one that loads the program.
static MainThread theMainThread;
MainThread& mainThread() { return theMainThread; }

MainThread::MainThread() { theLog().handler(); } // the log outlives it, for what ends with it may have something to say
MainThread::~MainThread() {
    running.clear();
    while (!waiting.empty()) std::vector(std::move(waiting)).clear(); // what is dropped may post once more
}

void MainThread::post(std::function<void()> work) {
    {
        std::lock_guard lock(mutex);
        waiting.push_back(std::move(work));
    }
    posted.notify_one();
}

void MainThread::drain() {
    // Chains of awaited things come through within a frame; one that never ends takes a turn in the next one.
    constexpr int mostTurns = 16;
    for (int turn = 0; turn < mostTurns && runTurn(); ++turn) {}
}
bool MainThread::runTurn() {
    if (next == running.size()) { // else work that waits for something drains the rest of its own turn
        running.clear(); // keeps its memory from frame to frame
        next = 0;
        std::lock_guard lock(mutex);
        running.swap(waiting);
    }
    bool any = next < running.size();
    while (next < running.size()) {
        auto work = std::move(running[next++]);
        guarded("a call from another thread", work);
    }
    return any;
}

void MainThread::drainWithin(std::chrono::milliseconds most) {
    {
        std::unique_lock lock(mutex);
        posted.wait_for(lock, most, [this] { return !waiting.empty(); });
    }
    drain();
}

void nameThisThread(const std::string& name) { pthread_setname_np(pthread_self(), name.substr(0, 15).c_str()); }

Worker::Worker(std::string name)
    : thread([this, name = std::move(name)](std::stop_token stop) {
          nameThisThread(name);
          run(stop);
      }) {}

Worker::~Worker() {
    thread.request_stop();
    changed.notify_all();
    thread.join();
}

void Worker::post(std::function<void(std::stop_token)> job) {
    {
        std::lock_guard lock(mutex);
        jobs.push_back(std::move(job));
    }
    changed.notify_all();
}

void Worker::finish() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [this] { return jobs.empty() && !busy; });
}

void Worker::run(std::stop_token stop) {
    std::unique_lock lock(mutex);
    while (changed.wait(lock, stop, [this] { return !jobs.empty(); }) && !stop.stop_requested()) {
        auto job = std::move(jobs.front());
        jobs.erase(jobs.begin());
        busy = true;
        lock.unlock();
        guarded("a worker's job", [&] { job(stop); });
        job = nullptr; // what it holds goes outside the lock
        lock.lock();
        busy = false;
        changed.notify_all();
    }
}

namespace {
class Pool {
public:
    Pool() {
        unsigned count = std::clamp(std::thread::hardware_concurrency(), 2u, 8u);
        for (unsigned i = 0; i < count; ++i)
            threads.emplace_back([this](std::stop_token stop) {
                nameThisThread("pool");
                run(stop);
            });
    }
    ~Pool() {
        for (auto& thread : threads) thread.request_stop();
        changed.notify_all();
    }
    void post(std::function<void()> job) {
        {
            std::lock_guard lock(mutex);
            jobs.push_back(std::move(job));
        }
        changed.notify_one();
    }
    size_t size() const { return threads.size(); }

private:
    void run(std::stop_token stop) {
        std::unique_lock lock(mutex);
        while (changed.wait(lock, stop, [this] { return !jobs.empty(); }) && !stop.stop_requested()) {
            auto job = std::move(jobs.front());
            jobs.pop_front();
            lock.unlock();
            guarded("a pool job", job);
            job = nullptr;
            lock.lock();
        }
    }
    std::mutex mutex;
    std::condition_variable_any changed;
    std::deque<std::function<void()>> jobs;
    std::vector<std::jthread> threads;
};
Pool& pool() {
    static Pool pool;
    return pool;
}
}

void runInPool(std::function<void()> job) { pool().post(std::move(job)); }

void parallelFor(size_t count, size_t batch, const std::function<void(size_t, size_t)>& part) {
    if (!count) return;
    batch = std::max<size_t>(batch, 1);
    struct Shared {
        std::atomic<size_t> next{0};
        std::mutex mutex;
        std::condition_variable done;
        size_t open = 0;
        std::exception_ptr failure;
    };
    auto shared = std::make_shared<Shared>();
    size_t batches = (count + batch - 1) / batch;
    shared->open = batches;
    // A helper that comes late finds no batch left and never touches `part`.
    auto work = [shared, batches, batch, count, &part] {
        for (size_t index; (index = shared->next++) < batches;) {
            std::exception_ptr failure;
            try {
                part(index * batch, std::min(count, (index + 1) * batch));
            } catch (...) {
                failure = std::current_exception();
            }
            std::lock_guard lock(shared->mutex);
            if (failure && !shared->failure) shared->failure = failure;
            if (!--shared->open) shared->done.notify_all();
        }
    };
    for (size_t i = 1; i < std::min(batches, pool().size()); ++i) pool().post(work);
    work();
    std::unique_lock lock(shared->mutex);
    shared->done.wait(lock, [&] { return !shared->open; });
    if (shared->failure) std::rethrow_exception(shared->failure);
}

}
