#include "engine/scene/component.h"

#include "engine/core/small_allocator.h"
#include "engine/scene/world.h"

namespace engine {

void* Component::operator new(size_t size) { return allocateSmall(size); }
void Component::operator delete(void* memory, size_t size) { freeSmall(memory, size); }

World& Component::world() const { return owner->world(); }
bool Component::isActive() const { return enabledFlag && owner->isActive(); }
bool Component::isBeingDestroyed() const { return ending || owner->isBeingDestroyed(); }

void Component::setEnabled(bool enabled) {
    if (enabledFlag == enabled) return;
    enabledFlag = enabled;
    if (enabled) owner->activate(*this);
    else world().disable(*this);
}

Keep<RunningRoutine> Component::start(Routine routine) {
    RoutineHandle run = make<RunningRoutine>();
    auto& promise = routine.body.promise();
    promise.run = run;
    run->runner = this;
    run->owner = promise.hasOwner ? promise.owner : Ref<Component>(this);
    run->body = std::exchange(routine.body, nullptr);
    if (!isAlive() || !owner->isActive()) {
        logWarning("{0} is not active and starts no routine", owner->name());
        run->stop();
        return run;
    }
    hasRoutines = true;
    if (run->owner) run->owner->hasRoutines = true;
    world().routines.push_back(run);
    run->resume();
    return run;
}

void Component::stopRoutines() {
    for (size_t i = 0; i < world().routines.size(); ++i) {
        RoutineHandle run = world().routines[i];
        if (run && run->runner == this) run->stop();
    }
}

void Component::callAfter(float seconds, std::function<void()> call, std::string name) {
    callEvery(seconds, 0, std::move(call), std::move(name));
}
void Component::callEvery(float first, float every, std::function<void()> call, std::string name) {
    world().delayedCalls.push_back(std::make_shared<World::DelayedCall>(
        World::DelayedCall{this, std::move(name), world().clock.time + first, every, std::move(call)}));
}
void Component::cancelCalls(const std::string& name) {
    for (auto& call : world().delayedCalls)
        if (call->owner == this && (name.empty() || call->name == name)) call->gone = true;
}

}
