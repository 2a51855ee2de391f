#pragma once

#include "engine/core/log.h"
#include "engine/core/thread.h"

#include <condition_variable>
#include <coroutine>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>

namespace engine {

// The future result of a download, a database call or a coroutine. Callbacks and awaiting coroutines always continue
// later on the main thread, never inside the call. A task may be dropped before its end.
template <class T> class Task {
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<Value> value;
        std::exception_ptr failure;
        std::string trace;
        std::vector<std::function<void()>> waiters;
        std::atomic<bool> done{false}, isAbandoned{false}, seen{false};

        ~State() {
            if (failure && !seen) theLog().write(LogLevel::Exception, message(failure) + " (in a task)", trace);
        }
        void finish(std::optional<Value> result, std::exception_ptr why) {
            std::vector<std::function<void()>> ready;
            {
                std::lock_guard lock(mutex);
                if (done) return; // only the first result counts
                value = std::move(result);
                failure = why;
                if (why) trace = thrownFrom();
                done = true;
                ready.swap(waiters);
            }
            changed.notify_all();
            for (auto& waiter : ready) mainThread().post(std::move(waiter));
        }
        // Called when no `Source` is left that could finish the task.
        void abandon() {
            std::lock_guard lock(mutex);
            isAbandoned = !done;
            dropWaiters();
            changed.notify_all();
        }
        void dropWaiters() { // destroys the waiting callbacks, on the main thread
            if (!waiters.empty()) mainThread().post([dropped = std::exchange(waiters, {})] {});
        }
        void whenDone(std::function<void()> waiter) {
            std::unique_lock lock(mutex);
            if (!done) {
                waiters.push_back(std::move(waiter));
                if (isAbandoned) dropWaiters();
                return;
            }
            lock.unlock();
            mainThread().post(std::move(waiter));
        }
    };

public:
    // The producer's end of a task, which sets its result. Usable from any thread.
    class Source {
    public:
        Task task() const { return Task(end->state); }
        void succeed(Value value = {}) const { end->state->finish(std::move(value), nullptr); }
        void fail(std::exception_ptr why) const { end->state->finish(std::nullopt, why); }
        void fail(std::string_view why) const {
            end->state->finish(std::nullopt, std::make_exception_ptr(Error("{0}", why)));
        }
        bool isDone() const { return end->state->done; }

    private:
        struct End { // shared by the copies
            std::shared_ptr<State> state = std::make_shared<State>();
            ~End() { state->abandon(); }
        };
        std::shared_ptr<End> end = std::make_shared<End>();
    };

    Task() = default;
    static Task finished(Value value = {}) {
        Source source;
        source.succeed(std::move(value));
        return source.task();
    }

    explicit operator bool() const { return state != nullptr; }
    bool isDone() const { return state && state->done; }
    bool hasFailed() const { return isDone() && state->failure; }
    std::string failureText() const {
        if (!hasFailed()) return {};
        state->seen = true;
        return message(state->failure);
    }
    // Returns the result or throws the failure. The task must be done.
    const Value& result() const {
        if (!isDone()) throw Error("this task is not done yet");
        state->seen = true;
        if (state->failure) std::rethrow_exception(state->failure);
        return *state->value;
    }
    void then(std::function<void(const Task&)> call) const {
        state->whenDone([task = *this, call = std::move(call)] { call(task); });
    }
    // Blocks until the task is done; throws if it will never finish. On the main thread, this runs posted functions
    // meanwhile, because the task may need them.
    const Value& wait() const {
        while (!state->done) {
            if (state->isAbandoned) throw Error("this task was dropped before its end");
            if (mainThread().isHere()) {
                mainThread().drainWithin(std::chrono::milliseconds(2));
            } else {
                std::unique_lock lock(state->mutex);
                state->changed.wait(lock, [this] { return state->done || state->isAbandoned; });
            }
        }
        return result();
    }

    // Owns a waiting coroutine. If the task will never finish, the coroutine is destroyed.
    struct Waiting {
        explicit Waiting(std::coroutine_handle<> coroutine) : coroutine(coroutine) {}
        Waiting(const Waiting&) = delete;
        ~Waiting() {
            if (coroutine) coroutine.destroy();
        }
        void goOn() {
            if (coroutine) std::exchange(coroutine, nullptr).resume();
        }
        std::coroutine_handle<> coroutine;
    };
    class Awaiter {
    public:
        explicit Awaiter(Task task) : task(std::move(task)) {}
        bool await_ready() const { return false; }
        void await_suspend(std::coroutine_handle<> coroutine) {
            task.state->whenDone([waiting = std::make_shared<Waiting>(coroutine)] { waiting->goOn(); });
        }
        T await_resume() {
            if constexpr (std::is_void_v<T>) task.result();
            else return task.result();
        }

    private:
        Task task;
    };
    Awaiter operator co_await() const { return Awaiter(*this); }

    struct PromiseBase {
        Source source;
        Task get_return_object() { return source.task(); }
        std::suspend_never initial_suspend() { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void unhandled_exception() { source.fail(std::current_exception()); }
    };
    struct PromiseOfVoid : PromiseBase {
        void return_void() { this->source.succeed(); }
    };
    struct PromiseOfValue : PromiseBase {
        template <class U> void return_value(U&& value) { this->source.succeed(Value(std::forward<U>(value))); }
    };
    using promise_type = std::conditional_t<std::is_void_v<T>, PromiseOfVoid, PromiseOfValue>;

private:
    explicit Task(std::shared_ptr<State> state) : state(std::move(state)) {}
    std::shared_ptr<State> state;
};

// Runs `call` on a pool thread. Its return value becomes the task's result.
template <class Call> auto inPool(Call call) {
    using Result = std::invoke_result_t<Call>;
    typename Task<Result>::Source source;
    runInPool([source, call = std::move(call)]() mutable {
        try {
            if constexpr (std::is_void_v<Result>) {
                call();
                source.succeed();
            } else {
                source.succeed(call());
            }
        } catch (...) {
            source.fail(std::current_exception());
        }
    });
    return source.task();
}

}
