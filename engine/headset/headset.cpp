#include "engine/headset/headset.h"

#include "engine/headset/session.h"
#include "engine/platform/platform.h"

#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <future>
#include <unistd.h>

namespace engine {

using namespace std::chrono_literals;

namespace {

// Silences stderr while it exists. Without a headset, the OpenXR loader and the runtimes print errors that don't
// concern the player; the log reports the problem once.
class SilencedErrors {
public:
    SilencedErrors() {
        if (int nowhere = open("/dev/null", O_WRONLY | O_CLOEXEC); nowhere >= 0) {
            dup2(nowhere, STDERR_FILENO);
            close(nowhere);
        }
    }
    ~SilencedErrors() {
        if (terminal < 0) return;
        dup2(terminal, STDERR_FILENO);
        close(terminal);
    }

private:
    int terminal = fcntl(STDERR_FILENO, F_DUPFD_CLOEXEC, 3);
};

std::atomic<int> unanswered = 0; // number of threads that ask a runtime

// Asks a runtime on another thread, because it may start programs before it answers, or hang.
template <class Question> auto ask(Question question) {
    std::packaged_task<std::invoke_result_t<Question>()> task(question);
    auto answer = task.get_future();
    ++unanswered;
    std::thread([task = std::move(task)]() mutable {
        task();
        task = {}; // destroys the answer here if nobody waits for it any more
        --unanswered;
    }).detach();
    return answer;
}

// Call it after giving up on an answer. If the runtime is still busy when the program ends, the destructors of global
// objects are skipped, because the runtime's thread uses them.
void stopWaiting() {
    if (!unanswered) return;
    ::on_exit(
        [](int result, void*) {
            if (!unanswered) return;
            std::fflush(nullptr);
            std::_Exit(result);
        },
        nullptr);
}

}

struct Headset::State {
    State(World& world, Display& display, Event<bool>& onFocus)
        : world(world), input(world.part<Input>()), platform(world.part<Platform>()), display(display),
          onFocus(onFocus) {
        findRuntime();
        answer.wait_for(1s);
        silenced.reset();
    }
    ~State() {
        leave();
        stopWaiting();
    }

    World& world;
    Input& input;
    Platform& platform;
    Display& display;
    Event<bool>& onFocus;
    std::future<std::unique_ptr<xr::Runtime>> answer;
    std::optional<SilencedErrors> silenced; // set until the runtime answers, but at most for a moment
    double silenceEnd = 0;
    std::unique_ptr<xr::Runtime> runtime;
    std::unique_ptr<xr::Controllers> controllers;
    std::unique_ptr<xr::Session> session;
    std::optional<double> nextTry; // when to create a session again, or to look for the runtime
    bool isWorn = false, isFocused = true, hasWorked = false;
    std::string lastReport, pendingReport; // for the log
    float desktopRate = 0;

    void report(const std::string& message) {
        if (std::exchange(lastReport, message) != message) pendingReport = message;
    }

    void findRuntime() {
        silenced.emplace();
        silenceEnd = world.realTime() + 0.05;
        answer = ask([sharing = xr::currentSharing()] {
            auto found = std::make_unique<xr::Runtime>(sharing);
            try {
                found->headset();
            } catch (const xr::Failure& missing) { // the headset may be connected later
                if (missing.result != XR_ERROR_FORM_FACTOR_UNAVAILABLE) throw;
            }
            return found;
        });
    }
    void checkAnswer() {
        bool isHere = answer.valid() && answer.wait_for(0s) == std::future_status::ready;
        if (isHere || world.realTime() > silenceEnd) silenced.reset();
        if (!isHere) return;
        runtime = answer.get();
        controllers = std::make_unique<xr::Controllers>(*runtime);
        nextTry = world.realTime();
    }

    std::optional<float> waitForFrame() {
        constexpr double logBegins = 10; // seconds; earlier log messages would also appear in the terminal
        if (!pendingReport.empty() && world.clock.unscaledTime > logBegins)
            logInfo("{0}", std::exchange(pendingReport, {}));
        checkAnswer();
        if (nextTry && world.realTime() >= *nextTry) {
            nextTry.reset();
            if (runtime) session = std::make_unique<xr::Session>(*runtime, *controllers, input);
            else findRuntime();
        }
        if (runtime) handleEvents();
        if (!session || !session->isRunning) {
            takeOff();
            return {};
        }
        float passed = session->begin();
        session->isShown() ? wear() : takeOff();
        return passed;
    }
    void handleEvents() {
        XrEventDataBuffer event{XR_TYPE_EVENT_DATA_BUFFER};
        while (XR(xrPollEvent, runtime->instance, &event) == XR_SUCCESS) {
            if (event.type == XR_TYPE_EVENT_DATA_INSTANCE_LOSS_PENDING)
                throw xr::Failure("xrPollEvent", XR_ERROR_INSTANCE_LOST);
            if (event.type == XR_TYPE_EVENT_DATA_DISPLAY_REFRESH_RATE_CHANGED_FB && isWorn)
                platform.refreshRate =
                    reinterpret_cast<const XrEventDataDisplayRefreshRateChangedFB&>(event).toDisplayRefreshRate;
            if (session) session->handleEvent(event);
            event = {XR_TYPE_EVENT_DATA_BUFFER};
        }
        if (session && session->hasEnded) leave(); // closed from the headset's menu
    }

    void wear() {
        if (!std::exchange(isWorn, true)) {
            hasWorked = true;
            display.setHeadsetSize(session->width, session->height);
            desktopRate = std::exchange(platform.refreshRate, 1 / session->frameLength);
            report(format("Headset: {0}, {1} by {2} pixels for each eye, {3} times a second", session->name,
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
        display.setHeadsetSize(0, 0);
        platform.refreshRate = desktopRate;
        if (!isFocused) setFocus(true);
    }
    void leave() {
        session.reset();
        takeOff();
    }
    // Ends the session after a failure. Tries again later if that may help: the player may still connect the headset,
    // end another program that uses it, or start or update its runtime.
    void handleFailure(const Error& failure) {
        auto* answer = dynamic_cast<const xr::Failure*>(&failure);
        auto isAny = [&](auto... results) { return answer && ((answer->result == results) || ...); };
        bool isAway = isAny(XR_ERROR_SESSION_LOST, XR_ERROR_FORM_FACTOR_UNAVAILABLE, XR_ERROR_LIMIT_REACHED);
        bool hasEnded = isAny(XR_ERROR_INSTANCE_LOST, XR_ERROR_RUNTIME_FAILURE);
        bool isInstalled = answer && (!runtime || hasEnded) && answer->result != XR_ERROR_RUNTIME_UNAVAILABLE;
        SilencedErrors silenced; // a lost runtime prints an error for each call during the cleanup
        leave();
        if (!isAway || !controllers) {
            controllers.reset();
            runtime.reset();
        }
        if (hasWorked || isAway || isInstalled) nextTry = world.realTime() + (hasWorked ? 2 : 5);
        report(format("No headset: {0}", failure.what()));
    }
};

Headset::Headset(World& world, Display& display) : state(std::make_shared<State>(world, display, onFocus)) {
    world.at(
        Stage::End,
        [state = std::weak_ptr(state)] { // runs before the window waits for its screen's next refresh
            auto alive = state.lock();
            if (!alive || !alive->session) return;
            try {
                alive->session->end(alive->isWorn ? &alive->display.screen() : nullptr);
            } catch (const Error& failure) {
                alive->handleFailure(failure);
            }
        },
        -1);
}
Headset::~Headset() = default;
bool Headset::wantsGlx() {
    SilencedErrors silenced;
    auto answer = ask([] { return xr::Runtime::supports(xr::Sharing::Glx); });
    try {
        if (answer.wait_for(1s) == std::future_status::ready) return answer.get();
        stopWaiting();
        return false;
    } catch (const Error&) {
        return false; // the log reports it when the game looks for the headset
    }
}

std::optional<float> Headset::waitForFrame() {
    try {
        return state->waitForFrame();
    } catch (const Error& failure) {
        state->handleFailure(failure);
        return {};
    }
}
bool Headset::isWorn() const { return state->isWorn; }

}
