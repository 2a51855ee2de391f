#include "game/grab/pass_through.h"

#include "engine/scene/lists.h"
#include "engine/scene/world.h"
#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"

using namespace engine;

// Returns the colliders of an object. Fingers always belong to their hand, even while they are children of the item
// that it holds. Items in a snap zone, such as a bottle in a syringe, don't count as parts.
static std::vector<Collider*> partsOf(SceneObject& object) {
    auto parts = object.allInChildren<Collider>(true);
    object.world().each<Hestan::HandBody>([&](Hestan::HandBody& hand) {
        for (auto& finger : hand.handColliders) {
            if (&hand.object() != &object) std::erase(parts, finger.get());
            else if (finger) addOnce(parts, finger.get());
        }
    });
    std::erase_if(parts, [&](Collider* part) {
        auto* item = Hestan::grabbableOf(*part);
        return part->isTrigger() || (item && &item->object() != &object && item->isInZone());
    });
    return parts;
}

void setPassThrough(SceneObject& one, SceneObject& other, bool passes) {
    auto others = partsOf(other);
    for (Collider* a : partsOf(one))
        for (Collider* b : others) a->ignore(*b, passes);
}

PassThrough::PassThrough(Ref<SceneObject> one, Ref<SceneObject> other) : one(one), other(other) { renew(); }

PassThrough& PassThrough::operator=(PassThrough&& from) {
    // End the old pair first, because the new one may be the same.
    PassThrough next(std::move(from));
    end();
    std::swap(one, next.one);
    std::swap(other, next.other);
    renew();
    return *this;
}

void PassThrough::renew() {
    if (one && other) setPassThrough(*one, *other, true);
}
void PassThrough::end() {
    Ref<SceneObject> first = std::exchange(one, nullptr), second = std::exchange(other, nullptr);
    if (first && second) guarded("restored collisions", [&] { setPassThrough(*first, *second, false); });
}

bool PassThrough::areApart() const {
    if (!one || !other) return true;
    auto others = other->allInChildren<Collider>();
    for (Collider* a : one->allInChildren<Collider>())
        for (Collider* b : others)
            if (!a->isTrigger() && !b->isTrigger() && a->bounds().intersects(b->bounds())) return false;
    return true;
}
