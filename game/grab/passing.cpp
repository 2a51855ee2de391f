#include "game/grab/passing.h"

#include "engine/scene/lists.h"
#include "engine/scene/world.h"
#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"

using namespace engine;

// Fingers are a part of their hand, wherever they are, and none of the thing that it holds: that lets go of them. Nor
// is the bottle in a syringe a part of that.
static std::vector<Collider*> partsOf(SceneObject& thing) {
    auto parts = thing.allInChildren<Collider>(true);
    thing.world().each<Hestan::HandBody>([&](Hestan::HandBody& hand) {
        for (auto& finger : hand.handColliders) {
            if (&hand.object() != &thing) std::erase(parts, finger.get());
            else if (finger) addOnce(parts, finger.get());
        }
    });
    std::erase_if(parts, [&](Collider* part) {
        auto* item = Hestan::grabbableOf(*part);
        return part->isTrigger() || (item && &item->object() != &thing && item->isInZone());
    });
    return parts;
}
void letPass(SceneObject& one, SceneObject& other, bool passes) {
    auto others = partsOf(other);
    for (Collider* a : partsOf(one))
        for (Collider* b : others) a->ignore(*b, passes);
}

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
    if (one && other) letPass(*one, *other, true);
}
void Passing::end() {
    Ref<SceneObject> first = std::exchange(one, nullptr), second = std::exchange(other, nullptr);
    if (first && second) guarded("things that collide again", [&] { letPass(*first, *second, false); });
}
bool Passing::isApart() const {
    if (!one || !other) return true;
    auto others = other->allInChildren<Collider>();
    for (Collider* a : one->allInChildren<Collider>())
        for (Collider* b : others)
            if (!a->isTrigger() && !b->isTrigger() && a->bounds().intersects(b->bounds())) return false;
    return true;
}
