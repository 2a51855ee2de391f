#pragma once

#include <coroutine>
#include <exception>
#include <utility>

namespace engine {

// Limits how many steps of a `SteppedTask` run at once. Each `co_await pace.step()` ends a step.
struct Pace {
    int left = -1; // steps until the next pause; negative: never pauses
    std::coroutine_handle<> paused;

    struct Step {
        explicit Step(Pace& pace) : pace(pace) {}
        bool await_ready() const { return pace.left < 0 || --pace.left > 0; }
        void await_suspend(std::coroutine_handle<> here) const { pace.paused = here; }
        void await_resume() const {}
        Pace& pace;
    };
    Step step() { return Step(*this); }
};

// A coroutine that can pause after each step, also inside nested tasks, and later continues there. The caller of the
// outermost task decides how much runs at once: everything, or some steps per frame.
//
//     SteppedTask Baker::bake() {
//         for (auto& loaf : loaves) {
//             co_await bakeOne(loaf);
//             co_await pace.step();
//         }
//     }
//
// Objects that are passed by reference must outlive the coroutine.
class SteppedTask {
public:
    struct promise_type;
    using Body = std::coroutine_handle<promise_type>;

    SteppedTask() = default;
    SteppedTask(SteppedTask&& other) noexcept : body(std::exchange(other.body, nullptr)) {}
    SteppedTask& operator=(SteppedTask&& other) noexcept {
        std::swap(body, other.body);
        return *this;
    }
    ~SteppedTask() {
        if (body) body.destroy();
    }

    explicit operator bool() const { return bool(body); }
    // Runs until `pace` pauses it or it ends. Returns true once it has ended, and rethrows its exceptions.
    bool resume(Pace& pace) {
        if (body.done()) return true;
        std::coroutine_handle<> here = std::exchange(pace.paused, nullptr);
        if (here) here.resume();
        else body.resume();
        if (body.done()) await_resume();
        return body.done();
    }

    bool await_ready() const {
        body.resume();
        return body.done();
    }
    void await_suspend(std::coroutine_handle<> outer) const;
    void await_resume() const;

private:
    explicit SteppedTask(Body body) : body(body) {}
    Body body;
};

struct SteppedTask::promise_type {
    std::coroutine_handle<> outer; // the awaiting task, to resume at the end; null unless this task has paused
    std::exception_ptr failure;

    struct End {
        bool await_ready() const noexcept { return false; }
        std::coroutine_handle<> await_suspend(Body ended) const noexcept {
            return ended.promise().outer ? ended.promise().outer : std::noop_coroutine();
        }
        void await_resume() const noexcept {}
    };
    SteppedTask get_return_object() { return SteppedTask(Body::from_promise(*this)); }
    std::suspend_always initial_suspend() { return {}; }
    End final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { failure = std::current_exception(); }
};

inline void SteppedTask::await_suspend(std::coroutine_handle<> outer) const { body.promise().outer = outer; }
inline void SteppedTask::await_resume() const {
    if (body.promise().failure) std::rethrow_exception(body.promise().failure);
}

}
