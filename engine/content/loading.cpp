/*
 * Runs a load's remaining work at most once, records the outcome and wakes those who wait;
 * `release` gives the load up instead.
 */
#include "engine/content/loading.h"

#include "engine/core/log.h"
#include "engine/reflect/describe.h"

namespace engine {

void Loading::finish() {
    if (isDone() || released || working) return;
    Keep<Loading> self(this); // a listener may drop the last reference
    working = true;
    try {
        work();
        status = LoadStatus::Succeeded;
    } catch (const std::exception& error) {
        failure = error.what();
        results.clear();
        status = LoadStatus::Failed;
    }
    working = false;
    // A `release` after the end then finds nothing to cancel, and what the two functions captured
    // is freed.
    work = cancel = nullptr;
    source.succeed();
    onDone.raise(this);
}

float Loading::progress() const { return isDone() ? 1 : measure ? measure() : 0; }

Loading& Loading::wait() {
    if (working) throw Error("{0} waits for itself", address);
    finish();
    return *this;
}

void Loading::release() {
    released = true;
    // Emptied before the call, so that a second `release`, even from inside it, cancels nothing
    // twice.
    if (auto call = std::exchange(cancel, nullptr)) call();
    results.clear();
    work = nullptr;
    measure = nullptr;
    source.succeed();
}

}

DESCRIBE_ENUM(engine::LoadStatus, None, Succeeded, Failed);
DESCRIBE(engine::Loading, engine::Object) {
    FIELDS(address, status);
    PROPERTIES(result);
    FIELDS(results, failure);
    EVENTS(onDone);
    PROPERTIES(isDone, isValid, progress);
    METHODS(wait, release);
}
