#include "game/grab/pass_through.h"

#include "engine/scene/lists.h"
#include "engine/scene/world.h"
#include "game/grab/grabbable.h"
#include "game/grab/hand_body.h"

using namespace engine;

// Returns the colliders of an object. Fingers always belong to their hand, even while they are children of the item
// that it holds. Items in a snap zone, such as a bottle in a syringe, don't count as parts, because they can be taken
// out at any time.
static IgnoredCollisions::Colliders partsOf(SceneObject& object) {
    auto all = object.allInChildren<Collider>(true);
    IgnoredCollisions::Colliders parts(all.begin(), all.end());
    object.world().each<Hestan::HandBody>([&](Hestan::HandBody& hand) {
        for (auto& finger : hand.handColliders) {
            if (&hand.object() != &object) std::erase(parts, finger);
            else if (finger) addOnce(parts, finger);
        }
    });
    std::erase_if(parts, [&](auto& part) {
        auto* item = Hestan::grabbableOf(*part);
        return part->isTrigger() || (item && &item->object() != &object && item->isInZone());
    });
    return parts;
}

IgnoredCollisions passThrough(const Ref<SceneObject>& one, const Ref<SceneObject>& other) {
    if (!one || !other) return {};
    auto some = partsOf(*one), others = partsOf(*other);
    for (auto& part : some) std::erase(others, part); // a worn tool is a child of the body
    return {some, others};
}
