#pragma once

#include <coroutine>
#include <exception>
#include <utility>

namespace engine {

// Limits how many steps of a `Piece` run at once. Each `co_await pace.thing()` ends a step.
struct Pace {
    int left = -1; // steps until the next pause; negative: never pauses
    std::coroutine_handle<> paused;

    struct Thing {
        explicit Thing(Pace& pace) : pace(pace) {}
        bool await_ready() const { return pace.left < 0 || --pace.left > 0; }
        void await_suspend(std::coroutine_handle<> here) const { pace.paused = here; }
        void await_resume() const {}
        Pace& pace;
    };
    Thing thing() { return Thing(*this); }
};

// A coroutine that can pause after each step, also inside nested pieces, and later continues there. The caller of the
// outermost piece decides how much runs at once: everything, or some steps per frame.
//
//     Piece Baker::bake() {
//         for (auto& loaf : loaves) {
//             co_await bakeOne(loaf);
//             co_await pace.thing();
//         }
//     }
//
// Objects that are passed by reference must outlive the coroutine.
class Piece {
public:
    struct promise_type;
    using Body = std::coroutine_handle<promise_type>;

    Piece() = default;
    Piece(Piece&& other) noexcept : body(std::exchange(other.body, nullptr)) {}
    Piece& operator=(Piece&& other) noexcept {
        std::swap(body, other.body);
        return *this;
    }
    ~Piece() {
        if (body) body.destroy();
    }

    explicit operator bool() const { return bool(body); }
    // Runs until `pace` pauses it or it ends. Returns true once it has ended, and rethrows its exceptions.
    bool goOn(Pace& pace) {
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
    explicit Piece(Body body) : body(body) {}
    Body body;
};

struct Piece::promise_type {
    std::coroutine_handle<> outer; // the awaiting piece, to resume at the end; null unless this piece has paused
    std::exception_ptr failure;

    struct End {
        bool await_ready() const noexcept { return false; }
        std::coroutine_handle<> await_suspend(Body ended) const noexcept {
            return ended.promise().outer ? ended.promise().outer : std::noop_coroutine();
        }
        void await_resume() const noexcept {}
    };
    Piece get_return_object() { return Piece(Body::from_promise(*this)); }
    std::suspend_always initial_suspend() { return {}; }
    End final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception() { failure = std::current_exception(); }
};

inline void Piece::await_suspend(std::coroutine_handle<> outer) const { body.promise().outer = outer; }
inline void Piece::await_resume() const {
    if (body.promise().failure) std::rethrow_exception(body.promise().failure);
}

}
