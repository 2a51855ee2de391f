#include "engine/headset/headset.h"

#include "engine/headset/session.h"
#include "engine/platform/platform.h"

#include <fcntl.h>
#include <future>
#include <unistd.h>

namespace engine {

using namespace std::chrono_literals;

namespace {

// The loader and the runtimes tell the terminal what they miss. Who has no headset need not read it; the log says it
// once.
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

// A runtime may start programs before it answers, or hang: nobody waits longer than that for it.
template <class Question> auto ask(Question question, std::chrono::milliseconds patience) {
    std::packaged_task<std::invoke_result_t<Question>()> task(question);
    auto answer = task.get_future();
    Hush hush;
    std::thread(std::move(task)).detach();
    answer.wait_for(patience);
    return answer;
}

}

struct Headset::State {
    State(World& world, Display& display, Event<bool>& onFocus)
        : world(world), input(world.part<Input>()), platform(world.part<Platform>()), display(display),
          onFocus(onFocus) {
        findRuntime(1s);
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
    std::string lastNews, untold; // for the log
    float deskRate = 0;

    void tell(const std::string& news) {
        if (std::exchange(lastNews, news) != news) untold = news;
    }

    void findRuntime(std::chrono::milliseconds patience) {
        answer = ask(
            [sharing = xr::presentSharing()] {
                auto found = std::make_unique<xr::Runtime>(sharing);
                try {
                    found->headset();
                } catch (const xr::Failure& missing) { // it may be plugged in later
                    if (missing.result != XR_ERROR_FORM_FACTOR_UNAVAILABLE) throw;
                }
                return found;
            },
            patience);
    }
    void hearAnswer() {
        if (!answer.valid() || answer.wait_for(0s) != std::future_status::ready) return;
        runtime = answer.get();
        controllers = std::make_unique<xr::Controllers>(*runtime);
        nextTry = world.realTime();
    }

    std::optional<float> waitForFrame() {
        constexpr double logBegins = 10; // seconds; until then the game's lines go to the terminal
        if (!untold.empty() && world.clock.unscaledTime > logBegins) logInfo("{0}", std::exchange(untold, {}));
        hearAnswer();
        if (nextTry && world.realTime() >= *nextTry) {
            nextTry.reset();
            if (runtime) session = std::make_unique<xr::Session>(*runtime, *controllers, input);
            else findRuntime(50ms);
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
            if (event.type == XR_TYPE_EVENT_DATA_INSTANCE_LOSS_PENDING)
                throw xr::Failure("xrPollEvent", XR_ERROR_INSTANCE_LOST);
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
            tell(format("Headset: {0}, {1} by {2} pixels for each eye, {3} times a second", session->name,
                        session->width, session->height, std::lround(platform.refreshRate)));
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
    // What has worked may come back: a headset that is plugged in again, a runtime that was updated. And who begins at
    // a desk may plug in his headset, or start its runtime, only then.
    void lose(const Error& failure) {
        auto* answer = dynamic_cast<const xr::Failure*>(&failure);
        bool isAway =
            answer && (answer->result == XR_ERROR_SESSION_LOST || answer->result == XR_ERROR_FORM_FACTOR_UNAVAILABLE);
        bool isInstalled = answer && !runtime && answer->result != XR_ERROR_RUNTIME_UNAVAILABLE;
        Hush hush; // a runtime that is gone complains of each goodbye
        leave();
        if (!isAway) {
            controllers.reset();
            runtime.reset();
        }
        if (hasWorked || isAway || isInstalled) nextTry = world.realTime() + (hasWorked ? 2 : 5);
        tell(format("No headset: {0}", failure.what()));
    }
};

Headset::Headset(World& world, Display& display) : state(std::make_shared<State>(world, display, onFocus)) {
    world.at(
        Stage::End,
        [state = std::weak_ptr(state)] { // before the window waits for its screen
            auto alive = state.lock();
            if (!alive || !alive->session) return;
            try {
                alive->session->end(alive->isWorn ? &alive->display.screen() : nullptr);
            } catch (const Error& failure) {
                alive->lose(failure);
            }
        },
        -1);
}
Headset::~Headset() = default;
bool Headset::wantsGlx() {
    auto answer = ask([] { return xr::Runtime::takes(xr::Sharing::Glx); }, 1s);
    try {
        return answer.wait_for(0s) == std::future_status::ready && answer.get();
    } catch (const Error&) {
        return false; // the log says why once the game asks for the headset
    }
}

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
