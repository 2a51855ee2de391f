#include "engine/scene/component.h"

#include "engine/scene/world.h"

namespace engine {

#if defined(__SANITIZE_ADDRESS__)
void* Component::operator new(size_t size) { return ::operator new(size); }
void Component::operator delete(void* memory, size_t size) { ::operator delete(memory, size); }
#else
namespace {
struct Shelf { // free places of one size; their memory is kept for the next world
    struct Free {
        Free* next;
    };
    Free* free = nullptr;
    void fill(size_t size) {
        constexpr size_t together = 64;
        auto* block = static_cast<std::byte*>(::operator new(size * together));
        for (size_t i = together; i-- > 0;) free = new (block + i * size) Free{free};
    }
};
constexpr size_t largest = 2048;
Shelf shelves[largest / 16 + 1];
}

void* Component::operator new(size_t size) {
    if (size > largest) return ::operator new(size);
    size_t place = (size + 15) / 16;
    Shelf& shelf = shelves[place];
    if (!shelf.free) shelf.fill(place * 16);
    return std::exchange(shelf.free, shelf.free->next);
}
void Component::operator delete(void* memory, size_t size) {
    if (size > largest) return ::operator delete(memory, size);
    Shelf& shelf = shelves[(size + 15) / 16];
    shelf.free = new (memory) Shelf::Free{shelf.free};
}
#endif

World& Component::world() const { return owner->world(); }
bool Component::isActive() const { return enabledFlag && owner->isActive(); }
bool Component::isEnding() const { return ending || owner->isEnding(); }

void Component::setEnabled(bool enabled) {
    if (enabledFlag == enabled) return;
    enabledFlag = enabled;
    if (enabled) owner->wake(*this);
    else world().sleep(*this);
}

Keep<RunningRoutine> Component::start(Routine routine) {
    RoutineHandle run = make<RunningRoutine>();
    auto& promise = routine.body.promise();
    promise.run = run;
    run->runner = this;
    run->owner = promise.owned ? promise.owner : Ref<Component>(this);
    run->body = std::exchange(routine.body, nullptr);
    if (!isAlive() || !owner->isActive()) {
        logWarning("{0} is not active and starts no routine", owner->name());
        run->stop();
        return run;
    }
    hasRoutines = true;
    if (run->owner) run->owner->hasRoutines = true;
    world().routines.push_back(run);
    run->goOn();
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
