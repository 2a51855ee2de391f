#pragma once

#include <coroutine>
#include <exception>
#include <utility>

namespace engine {

// How much of a piece of work is done at once, counted in whatever it says is a thing.
struct Pace {
    int left = -1; // things until it pauses; below 0 it never does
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

// Work that can pause amid its things, however deep, and goes on where it stood. Whoever drives the outermost piece
// says when: all in one call, or some things a frame.
//
//     Piece Baker::bake() {
//         for (auto& loaf : loaves) {
//             co_await bakeOne(loaf);
//             co_await pace.thing();
//         }
//     }
//
// References in its parameters must live as long as it does.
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
    // Goes on until the pace ends, or to its end: then it answers true. What it throws comes out here.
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
    std::coroutine_handle<> outer; // goes on after a piece that has paused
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
