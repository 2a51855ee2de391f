#include "engine/scene/routine.h"

#include "engine/scene/world.h"

namespace engine {

RunningRoutine::~RunningRoutine() {
    if (body) body.destroy();
}

void RunningRoutine::waitFor(Wait what, double howLong, std::function<bool()> condition) {
    const Clock& clock = World::current().clock;
    wait = what;
    frame = clock.frame;
    pass = World::current().pass;
    due = howLong + (what == Wait::RealSeconds ? clock.unscaledTime : clock.time);
    until = std::move(condition);
}

bool RunningRoutine::isDue(Wait phase) const {
    const Clock& clock = World::current().clock;
    if (phase != Wait::Frame) return wait == phase && pass != World::current().pass; // at most once per phase
    if (clock.frame <= frame) return false;                                          // started waiting in this frame
    switch (wait) {
    case Wait::Frame: return true;
    case Wait::Seconds: return clock.time + 1e-6 >= due;
    case Wait::RealSeconds: return clock.unscaledTime + 1e-6 >= due;
    case Wait::Until: return !until || until();
    default: return false;
    }
}

void RunningRoutine::resume() {
    if (done || stepping || !body) return;
    RoutineHandle alive(this);
    // If the object is deactivated, an awaited routine ends and resumes this one, which has to end too.
    if (!runner || !owner || !runner->object().isActive()) return stop();
    stepping = true;
    body.resume();
    stepping = false;
    if (!body.done() && !stopRequested) return;
    done = true;
    std::exchange(body, nullptr).destroy();
    for (auto& follower : std::exchange(followers, {}))
        if (follower) follower->resume();
    if (!failure) return; // null too once a waiting routine has rethrown it
    try {
        std::rethrow_exception(failure);
    } catch (...) {
        logException("a routine");
    }
}

void RunningRoutine::stop() {
    if (done) return;
    stopRequested = true;
    if (stepping) return; // it ends at its next suspension
    done = true;
    if (body) std::exchange(body, nullptr).destroy();
    for (auto& follower : std::exchange(followers, {}))
        if (follower) follower->resume();
}

void waits::Simple::await_suspend(Routine::Body body) { body.promise().run->waitFor(what, howLong, std::move(until)); }

void Routine::promise_type::unhandled_exception() { run->failure = std::current_exception(); }

void Routine::promise_type::ForRoutine::await_suspend(Body body) {
    RunningRoutine* run = body.promise().run;
    run->waitFor(RunningRoutine::Wait::Answer);
    other->followers.push_back(run);
}
void Routine::promise_type::ForRoutine::await_resume() {
    if (other && other->failure) std::rethrow_exception(std::exchange(other->failure, nullptr));
}
Routine::promise_type::ForRoutine Routine::promise_type::await_transform(Routine&& other) {
    if (!run->runner) return ForRoutine(nullptr);
    return ForRoutine(run->runner->start(std::move(other)));
}

// A C++ routine that a script received, to pass to `StartRoutine` or `coroutine.yield`.
class GivenRoutine : public Function {
public:
    explicit GivenRoutine(Routine routine) : routine(std::move(routine)) {}
    size_t invoke(const Value*, size_t, Value*, size_t) override {
        throw Error("this is a routine: StartRoutine starts it");
    }
    Routine take() {
        if (!routine) throw Error("this routine was started before");
        Routine taken = std::move(*routine);
        routine.reset();
        return taken;
    }

private:
    std::optional<Routine> routine;
};

// Runs a script's coroutine. The yielded value tells how long to wait: nil for a frame, a number of seconds, or another
// routine.
static Routine followScript(Keep<Function> script) {
    for (;;) {
        Value answers[2];
        if (!script) co_return;
        size_t count = script->invoke(nullptr, 0, answers, 2);
        if (!count || !answers[0].flag()) co_return;
        if (answers[1].isNumber()) {
            co_await seconds(answers[1].number());
        } else if (auto* other = answers[1].as<RunningRoutine>()) {
            RoutineHandle handle(other);
            co_await handle;
        } else if (auto* given = dynamic_cast<GivenRoutine*>(answers[1].function())) {
            co_await given->take();
        } else {
            co_await nextFrame();
        }
    }
}

Routine Routine::ofScript(Keep<Function> script) {
    if (auto* given = dynamic_cast<GivenRoutine*>(script.get())) return given->take();
    return followScript(script->coroutine());
}

const Type& TypeOf<Routine>::type() {
    static const Type type{Type::Kind::Function,
                           sizeof(Routine),
                           &typeid(Routine),
                           [](void* at) { return Value(make<GivenRoutine>(std::move(*static_cast<Routine*>(at)))); },
                           nullptr,
                           [](const Value& v) { return v.function() ? 2 : 0; },
                           nullptr};
    return type;
}

}

DESCRIBE(engine::RunningRoutine, engine::Object) {
    PROPERTIES(isRunning);
    method<&Self::stop>("Stop");
}
