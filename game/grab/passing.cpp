#include "game/grab/passing.h"

#include "engine/physics/collider.h"
#include "game/scripts/game_utility.h"

using namespace engine;

Passing::Passing(Ref<SceneObject> one, Ref<SceneObject> other) : one(one), other(other) { renew(); }
Passing& Passing::operator=(Passing&& from) {
    // The new pair may be the old one, so that ends first.
    Passing next(std::move(from));
    end();
    std::swap(one, next.one);
    std::swap(other, next.other);
    renew();
    return *this;
}
void Passing::renew() {
    if (one && other) GameUtility::IgnoreCollision(one, other, true);
}
void Passing::end() {
    Ref<SceneObject> first = std::exchange(one, nullptr), second = std::exchange(other, nullptr);
    if (first && second) guarded("things that collide again", [&] { GameUtility::IgnoreCollision(first, second, false); });
}
bool Passing::isApart() const {
    if (!one || !other) return true;
    auto others = other->allInChildren<Collider>();
    for (Collider* a : one->allInChildren<Collider>())
        for (Collider* b : others)
            if (!a->isTrigger() && !b->isTrigger() && a->bounds().intersects(b->bounds())) return false;
    return true;
}
