#include "game/grab/passing.h"

#include "game/scripts/game_utility.h"

using namespace engine;

Passing::Passing(Ref<SceneObject> one, Ref<SceneObject> other) : one(one), other(other) {
    if (one && other) GameUtility::IgnoreCollision(one, other, true);
}
Passing& Passing::operator=(Passing&& from) {
    // The new pair may be the old one, so that ends first.
    Passing next(std::move(from));
    end();
    std::swap(one, next.one);
    std::swap(other, next.other);
    if (one && other) GameUtility::IgnoreCollision(one, other, true);
    return *this;
}
void Passing::end() {
    Ref<SceneObject> first = std::exchange(one, nullptr), second = std::exchange(other, nullptr);
    if (first && second) guarded("things that collide again", [&] { GameUtility::IgnoreCollision(first, second, false); });
}
