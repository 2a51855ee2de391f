#include "engine/headset/headset.h"

#include "engine/headset/session.h"
#include "engine/platform/platform.h"

#include <fcntl.h>
#include <future>
#include <unistd.h>

namespace engine {

using namespace std::chrono_literals;

namespace {

// The loader and the runtimes tell the terminal what they miss. Who has no headset need not read it; the log says it once.
class Hush {
public:
    Hush() {
        if (int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC); nowhere >= 0) {
            dup2(nowhere, STDERR_FILENO);
            close(nowhere);
        }
    }
    ~Hush() {
        if (terminal < 0) return;
        dup2(terminal, STDERR_FILENO);
        close(terminal);
    }

private:
    int terminal = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3);
};

}

struct Headset::State {
    State(World& world, Display& display, Event<bool>& onFocus)
        : world(world), input(world.part<Input>()), platform(world.part<Platform>()), display(display), onFocus(onFocus) {
        ask(1s);
    }
    ~State() { leave(); }

    World& world;
    Input& input;
    Platform& platform;
    Display& display;
    Event<bool>& onFocus;
    std::future<std::unique_ptr<xr::Runtime>> answer;
    std::unique_ptr<xr::Runtime> runtime;
    std::unique_ptr<xr::Controllers> controllers;
    std::unique_ptr<xr::Session> session;
    std::optional<double> nextTry; // to have a session, or the runtime that was lost
    bool isWorn = false, isFocused = true, hasWorked = false;
    std::string lastFailure;
    bool isUntold = false;
    float deskRate = 0;

    // A runtime may start programs before it answers, or hang: nobody waits longer than that for it.
    void ask(std::chrono::milliseconds patience) {
        std::packaged_task<std::unique_ptr<xr::Runtime>()> question([] {
            auto found = std::make_unique<xr::Runtime>();
            found->headset();
            return found;
        });
        answer = question.get_future();
        Hush hush;
        std::thread(std::move(question)).detach();
        answer.wait_for(patience);
    }
    void hearAnswer() {
        if (!answer.valid() || answer.wait_for(0s) != std::future_status::ready) return;
        runtime = answer.get();
        controllers = std::make_unique<xr::Controllers>(*runtime);
        nextTry = world.realTime();
    }

    std::optional<float> waitForFrame() {
        constexpr double logBegins = 10; // seconds; until then the game's lines go to the terminal
        if (isUntold && world.clock.unscaledTime > logBegins) logInfo("No headset: {0}", lastFailure), isUntold = false;
        hearAnswer();
        if (nextTry && world.realTime() >= *nextTry) {
            nextTry.reset();
            if (runtime) session = std::make_unique<xr::Session>(*runtime, *controllers, input);
            else ask(50ms);
        }
        if (runtime) hearEvents();
        if (!session || !session->isRunning) {
            takeOff();
            return {};
        }
        float passed = session->begin();
        session->isShown() ? wear() : takeOff();
        return passed;
    }
    void hearEvents() {
        XrEventDataBuffer event{XR_TYPE_EVENT_DATA_BUFFER};
        while (XR(xrPollEvent, runtime->instance, &event) == XR_SUCCESS) {
            if (event.type == XR_TYPE_EVENT_DATA_INSTANCE_LOSS_PENDING) throw xr::Failure("xrPollEvent", XR_ERROR_INSTANCE_LOST);
            if (session) session->hear(event);
            event = {XR_TYPE_EVENT_DATA_BUFFER};
        }
        if (session && session->hasEnded) leave(); // the player wants no more of it
    }

    void wear() {
        if (!std::exchange(isWorn, true)) {
            hasWorked = true;
            display.wear(session->width, session->height);
            deskRate = std::exchange(platform.refreshRate, 1 / session->frameLength);
            world.setFocus(true);
        }
        if (isFocused != session->isFocused()) setFocus(session->isFocused());
    }
    void setFocus(bool focused) {
        isFocused = focused;
        world.setFocus(focused);
        onFocus(focused);
    }
    void takeOff() {
        if (!std::exchange(isWorn, false)) return;
        display.wear(0, 0);
        platform.refreshRate = deskRate;
        if (!isFocused) setFocus(true);
    }
    void leave() {
        session.reset();
        takeOff();
    }
    // What has worked may come back: a headset that is plugged in again, a runtime that was updated.
    void lose(const Error& failure) {
        auto* answer = dynamic_cast<const xr::Failure*>(&failure);
        Hush hush; // a runtime that is gone complains of each goodbye
        leave();
        if (!answer || (answer->result != XR_ERROR_SESSION_LOST && answer->result != XR_ERROR_FORM_FACTOR_UNAVAILABLE)) {
            controllers.reset();
            runtime.reset();
        }
        if (hasWorked) nextTry = world.realTime() + 2;
        if (std::exchange(lastFailure, failure.what()) != failure.what()) isUntold = true;
    }
};

Headset::Headset(World& world, Display& display) : state(std::make_shared<State>(world, display, onFocus)) {
    world.at(Stage::End, [state = std::weak_ptr(state)] { // before the window waits for its screen
        auto alive = state.lock();
        if (!alive || !alive->session) return;
        try {
            alive->session->end(alive->isWorn ? &alive->display.screen() : nullptr);
        } catch (const Error& failure) {
            alive->lose(failure);
        }
    }, -1);
}
Headset::~Headset() = default;

std::optional<float> Headset::waitForFrame() {
    try {
        return state->waitForFrame();
    } catch (const Error& failure) {
        state->lose(failure);
        return {};
    }
}
bool Headset::isWorn() const { return state->isWorn; }

}
