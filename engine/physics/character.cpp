#include "engine/physics/inside.h"

#include <BulletCollision/CollisionShapes/btCapsuleShape.h>

#include <algorithm>
#include <cmath>

using namespace engine;

DESCRIBE(engine::CharacterCapsule, engine::Collider) {
    property<&Self::center, &Self::setCenter>("center").isStored = true;
    property<&Self::radius, &Self::setRadius>("radius").isStored = true;
    property<&Self::height, &Self::setHeight>("height").isStored = true;
    PROPERTIES(isGrounded, velocity);
    FIELDS(skinWidth, stepOffset, slopeLimit, wallLayers);
    method<&Self::move>("Move");
}

namespace engine {

static void checkFinite(bool fine) {
    if (!fine) throw Error("a character's dimensions and motions must be finite");
}

void CharacterCapsule::setCenter(const Vector3& center) {
    checkFinite(isFinite(center));
    resize({center, requested.radius, requested.height});
}

void CharacterCapsule::setRadius(float radius) {
    checkFinite(isFinite(radius));
    resize({requested.center, radius, requested.height});
}

void CharacterCapsule::setHeight(float height) {
    checkFinite(isFinite(height));
    resize({requested.center, requested.radius, height});
}

void CharacterCapsule::resize(const Form& form) {
    if (std::exchange(requested, form) == form) return;
    if (state->isEnabled && state->shape && !hasRoom(form)) return; // the next `move` tries to make room
    current = form;
    changeShape();
}

// Calls back for each collider near a shape or its path that stops the person.
template <class Place, class Call> static void eachObstacle(Physics::Inside& physics, const ColliderState& self,
                                                            const btConvexShape& shape, const Place& place,
                                                            const Call& call) {
    eachNear(physics.broadphase, shape, place, [&](ColliderState& other) {
        if (&other != &self && !other.isTrigger && physics.collide(self, other)) call(other);
    });
}

// True if a capsule of that size overlaps no static or kinematic collider, except those that it already overlaps.
bool CharacterCapsule::hasRoom(const Form& form, const Vector3& offset) const {
    Physics::Inside& physics = world().part<Physics>().inside();
    physics.takeTransforms();
    const ColliderState& self = *state;
    float radius = std::abs(form.radius) * std::max(self.scale.x, self.scale.z);
    btCapsuleShape shape(radius, std::max(0.0f, std::abs(form.height) * self.scale.y - 2 * radius));
    btTransform here = self.object.getWorldTransform(), target = here;
    target.setOrigin(here * bt(form.center * object().worldScale() - self.offset) + bt(offset));
    bool fits = true;
    eachObstacle(physics, self, shape, target, [&](const ColliderState& other) {
        constexpr float deep = 0.03f; // metres
        // No tolerance, because sweeps ignore overlaps: the person would sink into the floor and walk through tables.
        if (!(other.body && other.body->isDynamic()) && touches(shape, target, other) &&
            !touches(self.convex(), here, other, -deep))
            fits = false;
    });
    return fits;
}

static btVector3 surfaceVelocityAt(const BodyState& body, const btVector3& point) {
    Velocity surface = body.surfaceVelocity();
    return surface.linear + surface.angular.cross(point - body.rigid.getWorldTransform().getOrigin());
}

// One move of the capsule: it moves up to an obstacle, and then slides along it.
struct Walk {
    Physics::Inside& physics;
    ColliderState& self;
    const btConvexShape& shape;
    btTransform transform;
    float skin, stepOffset, height, radius; // metres
    float minNormalY;                       // the smallest upward component of a normal that one can stand on
    uint32_t wallLayers;
    int touched = 0;

    struct Block {
        float fraction = 1;
        Vector3 normal{0}, point{0};
        ColliderState* collider = nullptr;
        explicit operator bool() const { return fraction < 1; }
    };
    Block wall; // the first one on the way
    Block findBlock(const Vector3& motion) {
        Block block;
        Sweep path{transform, bt(motion)};
        eachObstacle(physics, self, shape, path, [&](ColliderState& other) {
            btVector3 normal, point;
            float part = sweepCast(shape, path, other, normal, point);
            if (part < block.fraction) block = {part, of(normal), of(point), &other};
        });
        return block;
    }
    // Moves as far as possible, but stays a skin's width away from obstacles.
    Block moveBy(const Vector3& motion) {
        float length = engine::length(motion);
        if (length < 1e-7f) return {};
        // Looks ahead by the skin's width.
        Block block = findBlock(motion * ((length + skin) / length));
        float moved = block ? std::clamp(block.fraction * (length + skin) - skin, 0.0f, length) : length;
        transform.setOrigin(transform.getOrigin() + bt(motion * (moved / length)));
        block.fraction = block ? moved / length : 1;
        if (block.fraction >= 1) return {};
        touched |= isWalkable(block)        ? CharacterCapsule::Below
                   : block.normal.y < -0.3f ? CharacterCapsule::Above
                                            : CharacterCapsule::Sides;
        if (!wall && touched & CharacterCapsule::Sides) wall = block;
        return block;
    }
    float feet() const { return float(transform.getOrigin().y()) - height / 2; }
    // True for ground that is gentle enough to stand on. At the edge of a step, the slope of the step's top counts.
    bool isWalkable(const Block& block) const {
        if (wallLayers >> block.collider->layer & 1) return false;
        if (block.normal.y >= minNormalY) return true;
        float highest = feet() + stepOffset + skin;
        if (block.normal.y <= 0 || block.point.y > highest) return false;
        Vector3 top, inwards = normalized(Vector3(-block.normal.x, 0, -block.normal.z));
        float distance = raycast(*block.collider, block.point + inwards * 0.005f + up * 0.05f, -up, 0.06f, top);
        return distance >= 0 && block.point.y + 0.05f - distance <= highest && top.y >= minNormalY;
    }

    // Slides along the ground and the walls; steep slopes count as walls.
    void slide(Vector3 motion) {
        const Vector3 wanted = motion;
        Vector3 walls[4];
        int count = 0;
        for (int i = 0; i < 4 && length(motion) > 1e-6f; ++i) {
            Block block = moveBy(motion);
            if (!block) return;
            Vector3 normal = block.normal;
            bool walkable = isWalkable(block);
            if (normal.y > 0 && !walkable) normal = normalized(Vector3(normal.x, 0, normal.z));
            motion *= 1 - block.fraction;
            if (walkable && motion.y >= 0) { // keeps its speed on slopes, but rises no higher than the edge of a step
                motion.y = -(normal.x * motion.x + normal.z * motion.z) / normal.y;
                if (normal.y < minNormalY) motion.y = std::min(motion.y, std::max(block.point.y - feet(), 0.0f) + skin);
            } else {
                motion = projectOnPlane(motion, normal);
            }
            motion += normal * (length(motion) * 1e-4f); // keeps rounding errors from pushing it into the obstacle
            walls[count++] = normal;
            for (int k = 0; k + 1 < count; ++k)
                if (dot(motion, walls[k]) < 0) { // in a corner it can only move along both walls
                    Vector3 edge = normalized(cross(walls[k], normal));
                    motion = edge * dot(motion, edge);
                }
            if (dot(motion, wanted) <= 0) return; // otherwise it would slip back and forth between two round obstacles
        }
    }
    // Returns how fast the fastest kinematic floor at the capsule rises, in metres per second. Null without such a
    // floor.
    std::optional<float> risingSpeed() {
        std::optional<float> fastest;
        eachObstacle(physics, self, shape, transform, [&](const ColliderState& other) {
            if (!other.body || other.body->isDynamic()) return;
            float speed = float(surfaceVelocityAt(*other.body, transform.getOrigin()).y());
            fastest = std::max(fastest.value_or(0), speed);
        });
        return fastest;
    }
    // Moves a person out of the way of kinematic objects such as sliding doors. A person who stands beside a rising
    // lift, but not clear of its edge, moves aside by up to `limit` metres; otherwise the lift would carry them up by
    // the edge of their capsule. Returns true if there is such a lift.
    bool makeWay(float limit) {
        Vector3 middle = of(transform.getOrigin()), path(0);
        Hit floor = physics.physics.ray(middle, -up, height / 2 + stepOffset, allLayers, Triggers::Ignore);
        btVector3 floorVelocity(0, 0, 0);
        if (floor.body()) floorVelocity = surfaceVelocityAt(floor.body()->inside(), bt(middle));
        bool isLift = false;
        eachObstacle(physics, self, shape, transform, [&](const ColliderState& other) {
            constexpr float slow = 0.01f, minSize = 0.8f; // metres per second, metres
            // Small or carried objects don't move a person.
            if (!other.body || other.body->isDynamic() || 2 * other.outerRadius < minSize ||
                (other.body->parentBody && other.body->parentBody->isDynamic()))
                return;
            Vector3 speed = of(surfaceVelocityAt(*other.body, bt(middle)) - floorVelocity), top;
            Vector3 below(middle.x, feet() - 0.005f, middle.z), away = below - closestPoint(other, below);
            bool isBelow = away.y > 0.001f, rises = speed.y > slow;
            away.y = speed.y = 0;
            float missing = radius + skin - length(away);
            if (isZero(away)) away = speed; // the object has already reached the middle
            bool approaches = dot(speed, away) > slow * length(away);
            if (isBelow || missing <= length(path) || !(rises || approaches)) return;
            if (raycast(other, middle, -up, height, top) >= 0) return; // the person stands on it
            path = normalized(away) * missing;
            isLift = !approaches;
        });
        if (isZero(path) || (isLift && !floor)) return false;
        moveBy(isLift ? clampLength(path, limit) : path);
        return isLift;
    }
    // Slides in short pieces, because a long one would continue to rise after the end of a slope.
    void follow(const Vector3& motion) {
        constexpr float piece = 0.05f; // metres
        int pieces = std::clamp(int(std::ceil(length(motion) / piece)), 1, 20);
        for (int i = 0; i < pieces; ++i) slide(motion / float(pieces));
    }
};

// Ground that rises below the capsule, such as an elevator, may already overlap the feet, and sweeps ignore such
// overlaps. So this sweeps down from above. A small overlap raises the capsule only gradually, because the displayed
// ground is up to one step behind the simulated one.
static bool stepOntoRisen(Walk& walk, float maxRise) {
    constexpr float maxDisplayLag = 0.025f; // metres
    btTransform start = walk.transform;
    int touched = walk.touched;
    walk.moveBy({0, maxRise, 0});
    walk.touched = touched;
    float risen = float(walk.transform.getOrigin().y() - start.getOrigin().y());
    Walk::Block ground = walk.moveBy({0, -risen, 0});
    float sunk = float(walk.transform.getOrigin().y() - start.getOrigin().y());
    bool stands = ground && sunk > 0.0005f && walk.isWalkable(ground);
    walk.transform = start;
    if (!stands) walk.touched = touched;
    else walk.transform.getOrigin() += bt(up * (sunk > maxDisplayLag ? sunk - maxDisplayLag * 0.9f : sunk * 0.1f));
    return stands;
}

// --- light items, which a walking person kicks along

// True for a free item that weighs up to 5 kg, with all parts that are joined to it, such as a stethoscope's tube.
static bool isLight(const BodyState* item) {
    constexpr float maxMass = 5; // kilograms
    constexpr size_t maxParts = 64;
    std::array<const BodyState*, maxParts> parts{item};
    size_t count = 1;
    float mass = 0;
    for (size_t i = 0; i < count; ++i) {
        if (!parts[i] || !parts[i]->isDynamic() || (mass += parts[i]->body.mass()) > maxMass) return false;
        for (const Joint::State* joint : parts[i]->joints)
            for (const BodyState* next : joint->attachedTo) { // null: the world
                if (std::find(parts.begin(), parts.begin() + count, next) != parts.begin() + count) continue;
                if (count == maxParts) return false;
                parts[count++] = next;
            }
    }
    return true;
}

bool isKickedAside(const ColliderState& item) {
    constexpr float maxThickness = 0.1f, maxLength = 0.8f; // metres
    return !item.isTrigger && 2 * item.innerRadius <= maxThickness && 2 * item.outerRadius <= maxLength &&
           isLight(item.body);
}

// Pushes a light body in the horizontal direction `away`.
static void kick(BodyState* body, const Vector3& away, const Vector3& speed) {
    constexpr float maxSpeed = 3; // metres per second
    if (!isLight(body)) return;
    // A little faster than the person, so that it slides ahead in spite of its friction.
    float missing = std::min(1.5f * dot(speed, away), maxSpeed) - dot(body->body.velocity(), away);
    if (missing > 0) body->body.addForce(away * missing, ForceMode::VelocityChange);
}

// Items at the edge of a table stay where they are when a person steps up to it.
static void kickSmallItems(const Walk& walk, const Vector3& speed) {
    constexpr float kneeHeight = 0.5f; // metres
    eachNear(walk.physics.broadphase, walk.shape, walk.transform, [&](ColliderState& item) {
        if (!isKickedAside(item) || !walk.physics.areSolid(walk.self, item) ||
            !touches(walk.shape, walk.transform, item))
            return;
        Vector3 centre = item.body->body.worldCenterOfMass();
        if (centre.y > walk.feet() + kneeHeight) return;
        Vector3 away = centre - of(walk.transform.getOrigin());
        away.y = 0;
        kick(item.body, normalized(away), speed);
    });
}

static Walk startWalk(const CharacterCapsule& capsule, Physics::Inside& physics, ColliderState& self) {
    return {physics,
            self,
            self.convex(),
            self.object.getWorldTransform(),
            std::max(capsule.skinWidth, 0.0005f),
            std::max(capsule.stepOffset, 0.0f),
            2 * self.outerRadius,
            std::abs(capsule.radius()) * std::max(self.scale.x, self.scale.z),
            std::cos(std::clamp(capsule.slopeLimit, 0.0f, 89.0f) * toRadians) - 0.001f,
            capsule.wallLayers};
}

void CharacterCapsule::makeRoom() {
    Physics::Inside& physics = world().part<Physics>().inside();
    auto feet = [&](const Form& form) {
        return (form.center.y - std::max(std::abs(form.height) / 2, std::abs(form.radius))) * state->scale.y;
    };
    float lower = feet(current) - feet(requested), lift = 0; // metres
    if (lower > 0) {
        Walk walk = startWalk(*this, physics, *state);
        float start = walk.feet();
        walk.moveBy({0, -lower, 0});
        lift = lower - (start - walk.feet());
    }
    Form next = requested;
    if (!hasRoom(next, up * lift)) { // below a low ceiling, only grow downwards, so that the feet stay above the floor
        float head = current.center.y + std::abs(current.height) / 2 - lift / state->scale.y;
        float foot = requested.center.y - std::abs(requested.height) / 2;
        next.center.y = (head + foot) / 2;
        next.height = head - foot;
        if (lower <= 0 || next.height < 2 * std::abs(next.radius) || !hasRoom(next, up * lift)) return;
    }
    current = next;
    if (lift > 0) object().setPosition(object().position() + up * lift);
    changeShape();
    physics.takeTransforms();
}

// Walks along the ground. At an obstacle, tries again from a step's height, and keeps the result if it gets further and
// lands on walkable ground. Returns the covered fraction of the way.
static btScalar walkAhead(Walk& walk, const Vector3& level) {
    btTransform before = walk.transform;
    int touchedBefore = walk.touched;
    auto advance = [&](const btTransform& place) {
        return (place.getOrigin() - before.getOrigin()).dot(bt(level)) / dot(level, level);
    };
    walk.follow(level);
    btTransform slid = walk.transform;
    if (advance(slid) >= 0.99f || walk.stepOffset <= 0) return advance(slid);

    int touchedSliding = walk.touched;
    walk.transform = before;
    walk.touched = touchedBefore;
    float highest = walk.feet() + walk.stepOffset + 0.002f;
    walk.moveBy({0, walk.stepOffset, 0});
    float risen = float(walk.transform.getOrigin().y() - before.getOrigin().y());
    walk.follow(level);
    Walk::Block ground = walk.moveBy({0, -risen - walk.skin, 0});
    if (!ground || ground.point.y > highest || !walk.isWalkable(ground) ||
        advance(walk.transform) <= advance(slid) + 0.01f) {
        walk.transform = slid;
        walk.touched = touchedSliding;
    }
    return advance(walk.transform);
}

// Moves down by the given distance, or up with ground that has risen. Slides down steep slopes.
static void descend(Walk& walk, float distance, const Clock& clock) {
    std::optional<float> rising = walk.risingSpeed();
    constexpr float asideSpeed = 1.5f; // metres per second
    bool isAside = rising && walk.makeWay(asideSpeed * clock.delta());
    btTransform before = walk.transform;
    uint32_t wallLayers = std::exchange(walk.wallLayers, 0); // it may land on these layers when it falls
    Walk::Block ground = walk.moveBy({0, -distance, 0});
    bool isLifted = false;
    if ((!ground || rising) && !isAside && walk.stepOffset > 0) {
        walk.wallLayers = wallLayers;
        std::swap(before, walk.transform);
        float duration = clock.delta() + clock.step; // the steps of a frame can be longer than the frame by one step
        isLifted = stepOntoRisen(walk, walk.stepOffset + rising.value_or(0) * duration);
        if (!isLifted) walk.transform = before;
        walk.wallLayers = 0;
    }
    if (!isLifted && ground && !walk.isWalkable(ground))
        walk.slide(projectOnPlane(Vector3(0, -distance * (1 - ground.fraction), 0), ground.normal));
}

int CharacterCapsule::move(const Vector3& motion) {
    checkFinite(isFinite(motion));
    Physics::Inside& physics = world().part<Physics>().inside();
    physics.takeTransforms();
    ColliderState& self = *state;
    touched = 0;
    if (self.isEnabled && self.shape && !(current == requested)) makeRoom();
    Vector3 start = object().position();
    if (!self.isEnabled || !self.shape) {
        object().setPosition(start + motion);
        return 0;
    }
    Walk walk = startWalk(*this, physics, self);
    btVector3 first = walk.transform.getOrigin();
    const Clock& clock = world().clock;
    float duration = clock.delta();

    Vector3 level(motion.x, 0, motion.z);
    if (motion.y > 0) walk.stepOffset = 0; // a step would add to the height of a jump
    if (!isZero(level)) {
        bool isStopped = walkAhead(walk, level) < 0.99f;
        if (isStopped && walk.wall && duration > 0)
            kick(walk.wall.collider->body, normalized(Vector3(-walk.wall.normal.x, 0, -walk.wall.normal.z)),
                 level / duration);
        if (duration > 0) kickSmallItems(walk, level / duration);
    }
    // Rises last: in a long frame, a jump would otherwise reach higher ledges before gravity acts.
    if (motion.y > 0) walk.slide({0, motion.y, 0});
    if (motion.y < 0) descend(walk, -motion.y, clock);

    Vector3 displacement = of(walk.transform.getOrigin() - first);
    touched = walk.touched;
    lastVelocity = duration > 0 ? displacement / duration : Vector3(0);
    object().setPosition(start + displacement);
    return touched;
}

}
