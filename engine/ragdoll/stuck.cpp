#include "engine/ragdoll/ragdoll.h"

#include "engine/physics/selective_queries.h"
#include <algorithm>

namespace engine {

static constexpr float near = 0.03f; // metres; breathing moves the limbs this far

// A character that is placed inside furniture keeps its pose. Its limbs would tremble permanently, pushed out by the
// furniture and pulled back by the muscles, so these collisions are ignored until the limbs are out.
void RagdollController::ignoreOverlaps(bool logs) {
    if (theMode != Mode::Active || isDown()) return;
    constexpr float deep = 0.04f; // metres; a sitting body sinks into the seat
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        for (Penetration& stuck : findPenetrations(*muscle->body, deep)) {
            if (isUnderfoot(*stuck.other)) continue;
            if (logs)
                logInfo("{0} stands in {1}: {2} goes through it.", object().path(), stuck.other->object().path(),
                        muscle->name);
            return ignoreNearbyColliders();
        }
    }
}

void RagdollController::ignoreNearbyColliders() {
    for (auto& muscle : muscles) {
        if (!muscle->exists()) continue;
        for (Penetration& stuck : findPenetrations(*muscle->body, -near)) {
            if (isUnderfoot(*stuck.other)) continue;
            overlaps.push_back({stuck, {{stuck.own}, {stuck.other}}});
        }
    }
}

bool RagdollController::isUnderfoot(const Collider& thing) const {
    return thing.bounds().max().y < character.latest().position.y + 0.05f;
}

void RagdollController::updateIgnoredColliders() {
    std::erase_if(overlaps, [this](Overlap& overlap) {
        auto& [own, other] = overlap.colliders;
        return !own || !other || isDown() || !areNear(*own, *other, near);
    });
    if (!isDown() && hips()) lastFreePosition = hips()->body->worldCenterOfMass();
    else if (theMode == Mode::Active) leaveWall();
}

// Limbs behind a wall never come back by themselves. Returns the offset in metres that moves the whole body to the side
// from which it came. Returns nothing if only limbs are caught, from more than one side: getting up frees them.
std::optional<Vector3> RagdollController::offsetOutOfWall() {
    constexpr float clearance = 0.1f; // metres
    Vector3 offset(0);
    auto between = [&](const Vector3& from, const Vector3& to) {
        return nearestHit(from + offset, to - from, distance(from, to), defaultLayers,
                          [](Collider& c) { return !c.body(); });
    };
    std::vector<bool> isBeyond(muscles.size());
    bool areHipsBeyond = false;
    for (int round = 0; round < 6; ++round) {
        Hit wall;
        size_t begin = 0;
        for (; begin < muscles.size() && !wall; ++begin) {
            Muscle& muscle = *muscles[begin];
            if (!muscle.exists()) continue;
            Vector3 joint = muscle.transform->position(), middle = muscle.body->worldCenterOfMass();
            if (muscle.parent < 0) wall = between(lastFreePosition - offset, middle);
            else if (Muscle& above = *muscles[size_t(muscle.parent)]; above.exists())
                wall = between(above.body->worldCenterOfMass(), joint);
            if (!wall && muscle.parent >= 0) wall = between(joint, middle);
        }
        if (!wall) return offset;
        areHipsBeyond |= begin == 1;
        float deepest = 0;
        isBeyond.assign(muscles.size(), false);
        for (size_t i = begin - 1; i < muscles.size(); ++i) {
            isBeyond[i] = i == begin - 1 || (muscles[i]->parent >= 0 && isBeyond[size_t(muscles[i]->parent)]);
            if (isBeyond[i] && muscles[i]->exists())
                deepest =
                    std::max(deepest, dot(wall.point - muscles[i]->body->worldCenterOfMass() - offset, wall.normal));
        }
        offset += wall.normal * (deepest + clearance);
    }
    return areHipsBeyond ? std::optional(offset) : std::nullopt;
}

void RagdollController::leaveWall() {
    Muscle* muscle = hips();
    if (!muscle || muscle->body->isSleeping() || isHeld()) return;
    auto offset = offsetOutOfWall();
    if (!offset) return;
    if (*offset == Vector3(0)) {
        lastFreePosition = muscle->body->worldCenterOfMass();
        return;
    }
    constexpr float pace = 2; // metres per second
    waitTime = 0;
    carryBodies({clampLength(*offset, pace * world().clock.frameTime)});
}

}
