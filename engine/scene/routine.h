#pragma once

#include "engine/core/task.h"
#include "engine/scene/component.h"

#include <coroutine>

namespace engine {

// A coroutine of a component that runs across several frames:
//
//     Routine Bell::Ring() {
//         light->setEnabled(true);
//         co_await seconds(0.5f);
//         light->setEnabled(false);
//     }
//
// Take parameters by value. Start it with `component.start(Ring())`. An exception ends it and is logged. Store a
// capturing lambda or a braced struct in a variable before you pass it to an awaited call, because g++ 12 destroys such
// temporaries twice.
class Routine {
public:
    struct promise_type;
    using Body = std::coroutine_handle<promise_type>;

    Routine(Routine&& other) noexcept : body(std::exchange(other.body, nullptr)) {}
    Routine& operator=(Routine&& other) noexcept {
        std::swap(body, other.body);
        return *this;
    }
    ~Routine() {
        if (body) body.destroy();
    }
    // Runs a script's function as a coroutine. A native function is called repeatedly instead: it returns whether to
    // continue, and what to wait for.
    static Routine ofScript(Keep<Function> script);

private:
    friend class RunningRoutine;
    friend class Component;
    explicit Routine(Body body) : body(body) {}
    Body body;
};

// A started routine. Await it to wait for its end.
class RunningRoutine : public Counted {
public:
    ~RunningRoutine() override;
    bool isRunning() const { return !done; }
    void stop();

    // --- waiting; used by the awaiters below
    enum class Wait : uint8_t { Frame, Seconds, RealSeconds, FrameEnd, Step, Until, Answer };
    void waitFor(Wait what, double howLong = 0, std::function<bool()> until = {});
    void resume();

private:
    friend class World;
    friend class Component;
    friend struct Routine::promise_type;
    bool isDue(Wait phase) const;

    Routine::Body body;
    Ref<Component> runner, owner;
    Wait wait = Wait::Frame;
    double due = 0;
    uint64_t frame = 0, pass = 0;
    std::function<bool()> until;
    std::exception_ptr failure;
    std::vector<Keep<RunningRoutine>> followers; // routines that await this one
    bool done = false, stepping = false, stopRequested = false;
};
using RoutineHandle = Keep<RunningRoutine>;

namespace waits {
// Suspends a routine until a time, a frame phase or a condition.
struct Simple {
    Simple(RunningRoutine::Wait what, double howLong = 0, std::function<bool()> until = {})
        : what(what), howLong(howLong), until(std::move(until)) {}
    RunningRoutine::Wait what;
    double howLong;
    std::function<bool()> until;
    bool await_ready() const { return false; }
    void await_suspend(Routine::Body body);
    void await_resume() const {}
};
}

inline waits::Simple nextFrame() { return {RunningRoutine::Wait::Frame}; }
inline waits::Simple seconds(double gameTime) { return {RunningRoutine::Wait::Seconds, gameTime}; }
inline waits::Simple realSeconds(double time) { return {RunningRoutine::Wait::RealSeconds, time}; }
inline waits::Simple frameEnd() { return {RunningRoutine::Wait::FrameEnd}; }
inline waits::Simple physicsStep() { return {RunningRoutine::Wait::Step}; }
inline waits::Simple until(std::function<bool()> condition) { // checked each frame
    return {RunningRoutine::Wait::Until, 0, std::move(condition)};
}

struct Routine::promise_type {
    promise_type() = default;
    template <class T, class... More>
    requires std::is_base_of_v<Component, std::remove_cvref_t<T>>
    explicit promise_type(T& self, More&...) : owner(const_cast<std::remove_cvref_t<T>*>(&self)), hasOwner(true) {}

    RunningRoutine* run = nullptr;
    Ref<Component> owner; // the component that defines this routine
    bool hasOwner = false;

    Routine get_return_object() { return Routine(Body::from_promise(*this)); }
    std::suspend_always initial_suspend() { return {}; }
    std::suspend_always final_suspend() noexcept { return {}; }
    void return_void() {}
    void unhandled_exception();

    template <class Awaiter> Awaiter&& await_transform(Awaiter&& awaiter) { return std::forward<Awaiter>(awaiter); }

    // Waits for another routine and rethrows its exception.
    struct ForRoutine {
        explicit ForRoutine(RoutineHandle other) : other(std::move(other)) {}
        RoutineHandle other;
        bool await_ready() const { return !other || !other->isRunning(); }
        void await_suspend(Body body);
        void await_resume();
    };
    ForRoutine await_transform(RoutineHandle other) { return ForRoutine(std::move(other)); }
    ForRoutine await_transform(Routine&& other);

    template <class T> struct ForTask {
        explicit ForTask(Task<T> task) : task(std::move(task)) {}
        Task<T> task;
        bool await_ready() const { return false; }
        void await_suspend(Body body) {
            RunningRoutine* run = body.promise().run;
            run->waitFor(RunningRoutine::Wait::Answer);
            task.then([run = RoutineHandle(run)](auto&) {
                if (run) run->resume();
            });
        }
        T await_resume() {
            if constexpr (std::is_void_v<T>) task.result();
            else return task.result();
        }
    };
    template <class T> ForTask<T> await_transform(Task<T> task) { return ForTask<T>(std::move(task)); }
};

// Where C++ expects a routine, scripts pass a coroutine or a function.
template <> struct TypeOf<Routine> {
    static Routine from(const Value& v) {
        if (!v.function()) wants("a coroutine or a function", v);
        return Routine::ofScript(Keep<Function>(v.function()));
    }
    static const Type& type();
};

}
