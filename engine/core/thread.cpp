#include "engine/core/thread.h"

#include "engine/core/log.h"

#include <pthread.h>
#include <sched.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <utility>

namespace engine {

using namespace std::chrono_literals;

// Created before `main` runs, because it stores the id of the thread that creates it as that of the main thread.
static MainThread theMainThread;
MainThread& mainThread() { return theMainThread; }

// Creates the log first, which then outlives this object: functions dropped by the destructor may log.
MainThread::MainThread() { theLog().handler(); }
MainThread::~MainThread() {
    running.clear();
    while (!waiting.empty()) std::vector(std::move(waiting)).clear(); // destroying a function may post another one
}

void MainThread::post(std::function<void()> work) {
    {
        std::lock_guard lock(mutex);
        waiting.push_back(std::move(work));
    }
    posted.notify_one();
}

void MainThread::drain() {
    // Chains of awaited tasks can finish within one frame. The limit keeps an endless chain from blocking the frame.
    constexpr int maxTurns = 16;
    for (int turn = 0; turn < maxTurns && runTurn(); ++turn) {}
}

bool MainThread::runTurn() {
    if (next == running.size()) { // otherwise a function of this turn has called `drain`, which runs the rest of them
        running.clear();          // keeps its capacity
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

void MainThread::drainWithin(std::chrono::milliseconds timeout) {
    {
        std::unique_lock lock(mutex);
        posted.wait_for(lock, timeout, [this] { return !waiting.empty(); });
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
        job = nullptr; // its captures are destroyed outside the lock
        lock.lock();
        busy = false;
        changed.notify_all();
    }
}

// The number of cores that this process may use, which can be fewer than the machine has.
static unsigned coreCount() {
    cpu_set_t cores;
    return sched_getaffinity(0, sizeof(cores), &cores) == 0 ? unsigned(CPU_COUNT(&cores))
                                                            : std::thread::hardware_concurrency();
}

namespace {
// The batches of a `parallelFor`, which several threads process in parallel.
struct Batches {
    Batches(size_t count, size_t batch, const std::function<void(size_t, size_t)>& part)
        : count(count), batch(batch), batchCount((count + batch - 1) / batch), unfinished(batchCount), part(part) {}
    bool isTaken() const { return next >= batchCount; }
    // A thread that comes late finds no batch left and so doesn't use `part`, which may no longer exist.
    void work() {
        for (size_t index; (index = next++) < batchCount;) {
            try {
                part(index * batch, std::min(count, (index + 1) * batch));
            } catch (...) {
                std::lock_guard lock(mutex);
                if (!failure) failure = std::current_exception();
            }
            if (--unfinished == 0) unfinished.notify_all();
        }
    }
    size_t count, batch, batchCount;
    std::atomic<size_t> next{0}, unfinished;
    const std::function<void(size_t, size_t)>& part;
    std::mutex mutex;
    std::exception_ptr failure;
};

// Spins until the condition holds or the time is up. Threads do this after their work before they sleep, because waking
// them takes longer.
template <class Condition> void spinUntil(std::chrono::microseconds timeout, const Condition& isOver) {
    for (auto begin = std::chrono::steady_clock::now();
         !isOver() && std::chrono::steady_clock::now() - begin < timeout;)
        std::this_thread::yield();
}

class Pool {
public:
    Pool() {
        unsigned count = std::clamp(coreCount(), 2u, 8u);
        for (unsigned i = 0; i < count; ++i)
            threads.emplace_back([this](std::stop_token stop) {
                nameThisThread("pool");
                run(stop);
            });
    }
    ~Pool() { end(); }
    void end() {
        for (auto& thread : threads) thread.request_stop();
        changed.notify_all();
        threads.clear();
        // Destroys the captures of the dropped jobs now, while the objects that they use still exist.
        auto dropped = std::exchange(jobs, {});
    }

    void post(std::function<void()> job) {
        {
            std::lock_guard lock(mutex);
            jobs.push_back(std::move(job));
            ++submissions;
            ++unfinished;
        }
        changed.notify_one();
    }
    bool isIdle() const { return unfinished == 0; }

    void share(const std::shared_ptr<Batches>& batches, size_t helpers) {
        {
            std::lock_guard lock(mutex);
            shared.push_back(batches);
            ++submissions;
        }
        for (helpers = std::min<size_t>({helpers, batches->batchCount - 1, sleepers}); helpers > 0; --helpers)
            changed.notify_one();
        batches->work();
        std::lock_guard lock(mutex);
        std::erase(shared, batches);
    }

private:
    bool hasWork() const {
        return !jobs.empty() ||
               std::any_of(shared.begin(), shared.end(), [](auto& batches) { return !batches->isTaken(); });
    }

    void run(std::stop_token stop) {
        std::unique_lock lock(mutex);
        while (!stop.stop_requested()) {
            // Other threads take batches without the lock. So there may be none left, even if `hasWork` was just true.
            auto found = std::find_if(shared.begin(), shared.end(), [](auto& batches) { return !batches->isTaken(); });
            if (found != shared.end()) {
                auto batches = *found;
                size_t known = submissions; // read now, because new work may arrive before the batches are done
                lock.unlock();
                batches->work();
                batches = nullptr;
                spinUntil(20us, [&] { return submissions != known || stop.stop_requested(); });
            } else if (!jobs.empty()) {
                auto job = std::move(jobs.front());
                jobs.pop_front();
                lock.unlock();
                guarded("a pool job", job);
                job = nullptr; // its captures are destroyed outside the lock
                --unfinished;
            } else {
                ++sleepers;
                changed.wait(lock, stop, [this] { return hasWork(); });
                --sleepers;
                continue;
            }
            lock.lock();
        }
    }
    std::mutex mutex;
    std::condition_variable_any changed;
    std::deque<std::function<void()>> jobs;
    std::vector<std::shared_ptr<Batches>> shared;
    std::atomic<size_t> submissions{0}, sleepers{0}, unfinished{0}; // `unfinished` counts jobs
    std::vector<std::jthread> threads;
};
Pool& pool() {
    static Pool pool;
    return pool;
}
}

void runInPool(std::function<void()> job) { pool().post(std::move(job)); }
bool isPoolIdle() { return pool().isIdle(); }
void endPool() { pool().end(); }

void parallelFor(size_t count, size_t batch, const std::function<void(size_t, size_t)>& part, size_t helpers) {
    if (!count) return;
    batch = std::max<size_t>(batch, 1);
    static const bool hasOneCore = coreCount() == 1;
    if (hasOneCore || count <= batch) return part(0, count);
    auto batches = std::make_shared<Batches>(count, batch, part);
    pool().share(batches, helpers);
    spinUntil(50us, [&] { return !batches->unfinished; });
    for (size_t left; (left = batches->unfinished);) batches->unfinished.wait(left);
    if (batches->failure) std::rethrow_exception(batches->failure);
}

}
