/*
 * Collects the loose bodies that rest on a carrier, stack by stack, and keeps them with it. `find`
 * has to come first: it records each item together with its current parent. `attach` then parents
 * the items to the carrier, `moveAlong` shifts them, and `release` gives the old parents back.
 */
#include "game/grab/cargo.h"

#include "engine/physics/body.h"
#include "engine/physics/joint.h"
#include "engine/physics/penetration.h"
#include "engine/physics/physics.h"
#include "engine/physics/teleport.h"
#include "game/grab/grabbable.h"
#include "game/grab/in_hands.h"

#include <algorithm>
#include <cmath>

using namespace engine;

namespace Hestan {

void Cargo::find(SceneObject& newCarrier) {
    // Must run before `carrier` changes, because `release` compares the items' parents with the
    // old carrier.
    release();
    carrier = newCarrier;
    addWhatLiesOn(newCarrier);
}

void Cargo::attach() {
    for (auto& item : items)
        if (item.object && carrier) item.object->setParent(carrier);
}

void Cargo::moveAlong(const Vector3& offset) {
    for (auto& item : items)
        if (item.object) engine::moveAlong(*item.object, offset);
}

void Cargo::release() {
    // Emptying the list first makes a second call do nothing. An item that has been given another
    // parent since `attach` keeps it.
    for (auto& [object, parent] : std::exchange(items, {}))
        if (object && carrier && object->parent() == carrier) object->setParent(parent);
}

void Cargo::addWhatLiesOn(SceneObject& object) {
    constexpr float gap = 0.01f; // metres that an item may be above the surface
    for (Collider* part : object.allInChildren<Collider>()) {
        Bounds around = part->bounds();
        Ref<Collider> near[64];
        size_t count = physics().overlapBox(around.center, around.extents + Vector3(gap), noRotation, near,
                                            defaultLayers, Triggers::Ignore);
        for (auto& other : std::span(near, count)) {
            Body* body = other ? other->body() : nullptr;
            Grabbable* item = body ? body->object().get<Grabbable>() : nullptr;
            if (!item || body->isKinematic() || isInHands(*other) || body->object().get<Joint>()) continue;
            bool isKnown =
                std::any_of(items.begin(), items.end(), [&](auto& i) { return i.object == &body->object(); });
            // Skipping known items ends the recursion when two items touch each other.
            if (isKnown || body->object().isBelow(*carrier)) continue;
            // With extents of 0.3 in x, a centre of mass 0.25 to the side counts as above, one at
            // 0.35 doesn't.
            Vector3 offset = body->worldCenterOfMass() - around.center;
            bool isAbove =
                offset.y > 0 && std::abs(offset.x) <= around.extents.x && std::abs(offset.z) <= around.extents.z;
            if (!isAbove || !areNear(*part, *other, gap)) continue;
            items.push_back({body->object(), body->object().parent()});
            addWhatLiesOn(body->object());
        }
    }
}

}
