#pragma once

#include "engine/core/log.h"
#include "engine/core/thread.h"

#include <condition_variable>
#include <coroutine>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>

namespace engine {

// Something that finishes later: a download, a database call, a coroutine that awaits others. Whoever awaits it goes
// on the main thread, in a later turn of its queue, never inside the call. It may be dropped.
template <class T> class Task {
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<Value> value;
        std::exception_ptr failure;
        std::string trace;
        std::vector<std::function<void()>> waiters;
        std::atomic<bool> done{false}, seen{false};

        ~State() {
            if (failure && !seen) theLog().write(LogLevel::Exception, message(failure) + " (in a task)", trace);
        }
        void finish(std::optional<Value> result, std::exception_ptr why) {
            std::vector<std::function<void()>> ready;
            {
                std::lock_guard lock(mutex);
                if (done) return; // the first answer counts
                value = std::move(result);
                failure = why;
                if (why) trace = thrownFrom();
                done = true;
                ready.swap(waiters);
            }
            changed.notify_all();
            for (auto& waiter : ready) mainThread().post(std::move(waiter));
        }
        void whenDone(std::function<void()> waiter) {
            std::unique_lock lock(mutex);
            if (!done) {
                waiters.push_back(std::move(waiter));
                return;
            }
            lock.unlock();
            mainThread().post(std::move(waiter));
        }
    };

public:
    // The other end: whoever does the work answers here, from any thread.
    class Source {
    public:
        Task task() const { return Task(state); }
        void succeed(Value value = {}) const { state->finish(std::move(value), nullptr); }
        void fail(std::exception_ptr why) const { state->finish(std::nullopt, why); }
        void fail(std::string_view why) const {
            state->finish(std::nullopt, std::make_exception_ptr(Error("{0}", why)));
        }
        bool isDone() const { return state->done; }

    private:
        std::shared_ptr<State> state = std::make_shared<State>();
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
    // The result, or the failure as an exception. Only once it is done.
    const Value& result() const {
        if (!isDone()) throw Error("this task is not done yet");
        state->seen = true;
        if (state->failure) std::rethrow_exception(state->failure);
        return *state->value;
    }
    void then(std::function<void(const Task&)> call) const {
        state->whenDone([task = *this, call = std::move(call)] { call(task); });
    }
    // Blocks, and keeps the main thread's queue going meanwhile, so that work which needs it can end.
    const Value& wait() const {
        while (!state->done) {
            if (mainThread().isHere()) {
                mainThread().drainWithin(std::chrono::milliseconds(2));
            } else {
                std::unique_lock lock(state->mutex);
                state->changed.wait(lock, [this] { return state->done.load(); });
            }
        }
        return result();
    }

    class Awaiter {
    public:
        explicit Awaiter(Task task) : task(std::move(task)) {}
        Awaiter(Awaiter&&) = default;
        ~Awaiter() {
            if (handle) *handle = nullptr; // the coroutine ended while it waited
        }
        bool await_ready() const { return false; }
        void await_suspend(std::coroutine_handle<> waiting) {
            handle = std::make_shared<std::coroutine_handle<>>(waiting);
            task.state->whenDone([handle = handle] {
                if (*handle) handle->resume();
            });
        }
        T await_resume() {
            handle.reset();
            if constexpr (std::is_void_v<T>) task.result();
            else return task.result();
        }

    private:
        Task task;
        std::shared_ptr<std::coroutine_handle<>> handle;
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

// Runs the work on another thread; the task ends with what it returns.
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
