/*
 * Keeps each collider component in step with its state in the physics world. The setters store the
 * new value in the component and then, while the collider is enabled, have the world's internal
 * part wake, reshape or re-register what is affected. Component events add the collider to that
 * part, remove it, or attach it again after a move in the tree. Ignored pairs are counted per pair
 * of collider ids, so that independent callers can each add and withdraw a reason. Questions about
 * bounds and nearest points take over pending transforms first.
 */
#include "engine/physics/async_shapes.h"
#include "engine/physics/ignored_collisions.h"
#include "engine/physics/inside.h"

using namespace engine;

DESCRIBE_ENUM(engine::PhysicsMaterial::Combine, Average, Minimum, Multiply, Maximum);
DESCRIBE(engine::PhysicsMaterial, engine::Asset) {
    FIELDS(friction, staticFriction, bounciness, frictionCombine, bounceCombine);
}

// Returns the collider's point that is nearest to a ray. Alternates between the nearest points on the ray and on the
// collider, which converges.
static Vector3 closestPointToRay(Collider& own, const Vector3& origin, const Vector3& direction) {
    Vector3 ahead = normalized(direction), point = own.object().position();
    for (int i = 0; i < 8; ++i) {
        // The clamp to 0 keeps the query on the ray: with origin (0, 0, 0), direction (1, 0, 0)
        // and a point at (-3, 2, 0), the dot product is -3, so the origin itself is queried. The
        // argument is evaluated before the exchange and still uses the previous point.
        Vector3 before =
            std::exchange(point, own.closestPoint(origin + ahead * std::max(0.0f, dot(point - origin, ahead))));
        if (distance(before, point) < 1e-4f) break;
    }
    return point;
}

DESCRIBE(engine::Collider, engine::Component) {
    property<&Self::isTrigger, &Self::setTrigger>("isTrigger").isStored = true;
    property<&Self::material, &Self::setMaterial>("material").isStored = true;
    PROPERTIES(body);
    method<&Self::closestPoint>("ClosestPoint");
    extension<closestPointToRay>("ClosestPointToRay");
    // Bound to the variant for scripts, so that a script can only withdraw its own reason to
    // ignore a pair.
    method<&Self::ignoreForScripts>("Ignore").defaults(true);
    method<&Self::ignores>("Ignores");
}
DESCRIBE(engine::BoxCollider, engine::Collider) {
    property<&Self::center, &Self::setCenter>("center").isStored = true;
    property<&Self::size, &Self::setSize>("size").isStored = true;
}
DESCRIBE(engine::SphereCollider, engine::Collider) {
    property<&Self::center, &Self::setCenter>("center").isStored = true;
    property<&Self::radius, &Self::setRadius>("radius").isStored = true;
}
DESCRIBE(engine::CapsuleCollider, engine::Collider) {
    property<&Self::center, &Self::setCenter>("center").isStored = true;
    property<&Self::radius, &Self::setRadius>("radius").isStored = true;
    property<&Self::height, &Self::setHeight>("height").isStored = true;
    property<&Self::direction, &Self::setDirection>("direction").isStored = true;
}
DESCRIBE(engine::MeshCollider, engine::Collider) {
    property<&Self::isConvex, &Self::setConvex>("convex").isStored = true;
    property<&Self::mesh, &Self::setMesh>("mesh").isStored = true;
}

namespace engine {

ColliderState::ColliderState(Collider& collider) : collider(collider) {
    static uint32_t last = 0; // shared by all worlds, so that ids are unique
    id = ++last;
    // Leads from Bullet's object back to this state, which must therefore stay at one address;
    // `Collider` holds it by a unique pointer.
    object.setUserPointer(this);
}
ColliderState::~ColliderState() = default;

Collider::Collider() : state(std::make_unique<ColliderState>(*this)) {}
// Defined here because the header only declares `ColliderState`, and deleting it needs the
// complete type.
Collider::~Collider() {
    if (state->hasIgnoredPairs)
        // Colliders that were never enabled can have ignored pairs too.
        world().part<Physics>().inside().destroyedColliders.insert(state->id);
}

// This can't happen in the constructor of `Collider`: the derived part doesn't exist yet there,
// and the cast would give null.
void Collider::onCreate() { state->isCharacter = dynamic_cast<CharacterCapsule*>(this); }
void Collider::onEnable() { world().part<Physics>().inside().add(*state); }
void Collider::onDisable() { world().part<Physics>().inside().remove(*state, false); }
void Collider::onDestroy() { world().part<Physics>().inside().remove(*state, true); }
// A new parent can mean a different nearest body.
void Collider::onTreeChange() {
    if (isActive()) world().part<Physics>().inside().attach(*state);
}
void Collider::changeShape() {
    if (state->isEnabled) world().part<Physics>().inside().reshape(*state);
}

void Collider::setTrigger(bool value) {
    if (trigger == value) return;
    trigger = value;
    auto& physics = world().part<Physics>().inside();
    if (state->isEnabled) physics.endTouches(*state); // listeners may disable the collider or call this again
    // Compares with the member, not with `value`: if a listener has set the old value again during
    // `endTouches`, both are equal by now and nothing is left to do. The same holds if a nested
    // call has already completed the change.
    if (state->isTrigger == trigger) return;
    // Also reached when a listener has just disabled the collider. `triggerCount` stays as it is
    // here.
    if (!state->isEnabled) {
        state->isTrigger = value;
        return;
    }
    physics.wakeAround(*state);
    state->isTrigger = value;
    physics.triggerCount += value ? 1 : -1;
    if (dynamic_cast<MeshCollider*>(this)) physics.reshape(*state);
    physics.recreateProxy(*state);
    physics.wakeAround(*state);
    if (state->body) state->body->massChanged = true;
}

void Collider::setMaterial(const Keep<PhysicsMaterial>& material) {
    // Bodies at rest must react to a different friction, for example by starting to slide.
    if (state->isEnabled && material != theMaterial) world().part<Physics>().inside().wakeAround(*state);
    theMaterial = material;
    PhysicsMaterial usual;
    const PhysicsMaterial& m = material ? *material : usual;
    // Replaces negative, infinite and NaN values, so that they can't spread through the solver: a
    // friction of -1 becomes 0.6, while a bounciness of 1.5 passes and is then clamped to 1.
    auto sound = [](float value, float fallback) { return isFinite(value) && value >= 0 ? value : fallback; };
    state->friction = sound(m.friction, usual.friction);
    state->staticFriction = sound(m.staticFriction, usual.staticFriction);
    state->bounciness = clamp01(sound(m.bounciness, 0));
    state->frictionCombine = m.frictionCombine;
    state->bounceCombine = m.bounceCombine;
}

Body* Collider::body() const {
    if (state->isEnabled) return state->body ? &state->body->body : nullptr;
    // A character that stands on a moving object doesn't become part of its body.
    return state->isCharacter ? object().get<Body>() : object().inParents<Body>();
}

Bounds Collider::bounds() const {
    // Without a shape in the world, the result is an empty box at the object's position.
    if (!state->isEnabled || !state->shape) return {object().position(), Vector3(0)};
    world().part<Physics>().takeTransforms();
    btVector3 low, high;
    state->shape->getAabb(state->object.getWorldTransform(), low, high);
    return Bounds::between(of(low), of(high));
}

Vector3 Collider::closestPoint(const Vector3& point) const {
    if (!isFinite(point)) throw Error("a point must be finite");
    if (!state->isEnabled || !state->shape) return object().position();
    world().part<Physics>().takeTransforms();
    return engine::closestPoint(*state, point);
}

// Changes the number of reasons to ignore the collisions of a pair.
void Collider::countIgnored(Collider& other, int change) {
    if (&other == this) return;
    auto& ignored = world().part<Physics>().inside().ignored;
    // A new pair starts at 0. Only the first reason and the withdrawal of the last one get past
    // the early return: counts going 0, 1, 2, 1, 0 wake the bodies at the first and last change.
    // Withdrawing a reason that was never added gives -1, and the entry is erased again.
    auto [pair, isNew] = ignored.try_emplace(Physics::Inside::key(state->id, other.state->id));
    pair->second += change;
    if (pair->second > 0 && !isNew) return;
    if (pair->second <= 0) ignored.erase(pair);
    state->hasIgnoredPairs = other.state->hasIgnoredPairs = true;
    for (Collider* c : {this, &other})
        if (BodyState* body = c->state->body) body->wake();
}

void Collider::ignoreForScripts(Collider& other, bool ignore) {
    if (&other == this) return;
    auto& pairs = world().part<Physics>().inside().ignoredByScripts;
    uint64_t pair = Physics::Inside::key(state->id, other.state->id);
    // The set makes repeated calls count once: after two calls with true, a single call with false
    // withdraws the reason.
    if (ignore ? pairs.insert(pair).second : pairs.erase(pair) > 0) countIgnored(other, ignore ? 1 : -1);
}

bool Collider::ignores(const Collider& other) const {
    return world().part<Physics>().inside().ignored.contains(Physics::Inside::key(state->id, other.state->id));
}

IgnoredCollisions::IgnoredCollisions(Colliders some, Colliders others)
    : some(std::move(some)), others(std::move(others)) {
    count(1);
}

// Covers each combination of the two groups, so 3 and 4 colliders give 12 pairs. Empty references
// are skipped.
void IgnoredCollisions::count(int change) {
    for (auto& one : some)
        for (auto& other : others)
            if (one && other) one->countIgnored(*other, change);
}

// Compares bounding boxes, so it can return false although the shapes themselves don't touch. A
// disabled collider counts as a point at its object's position.
bool IgnoredCollisions::areApart() const {
    for (auto& one : some)
        for (auto& other : others)
            if (one && other && one->bounds().intersects(other->bounds())) return false;
    return true;
}

// --- shapes

static void set(Vector3& value, const Vector3& wanted) {
    // Throws before the assignment, so the old dimensions stay in place.
    if (!isFinite(wanted)) throw Error("a collider's dimensions must be finite");
    value = wanted;
}

static void set(float& value, float wanted) {
    if (!isFinite(wanted)) throw Error("a collider's dimensions must be finite");
    value = wanted;
}

// Returns false if the value is the same as before.
template <class T> static bool update(T& value, const T& wanted) {
    // NaN differs from everything, even from itself, so it always gets to the check in `set`.
    if (value == wanted) return false;
    set(value, wanted);
    return true;
}

void BoxCollider::setCenter(const Vector3& center) {
    if (update(theCenter, center)) changeShape();
}
void BoxCollider::setSize(const Vector3& size) {
    if (update(theSize, size)) changeShape();
}
void SphereCollider::setCenter(const Vector3& center) {
    if (update(theCenter, center)) changeShape();
}
void SphereCollider::setRadius(float radius) {
    if (update(theRadius, radius)) changeShape();
}
void CapsuleCollider::setCenter(const Vector3& center) {
    if (update(theCenter, center)) changeShape();
}
void CapsuleCollider::setRadius(float radius) {
    if (update(theRadius, radius)) changeShape();
}
void CapsuleCollider::setHeight(float height) {
    if (update(theHeight, height)) changeShape();
}

void CapsuleCollider::setDirection(int direction) {
    if (direction < 0 || direction > 2) throw Error("the direction of a capsule is 0, 1 or 2, not {0}", direction);
    if (std::exchange(axis, direction) != direction) changeShape();
}

// Disabled colliders build their hulls too. That takes milliseconds, which would otherwise delay the frame in which the
// player enters a room.
static void buildHull(MeshCollider& collider, const ColliderState& state) {
    // Enabled colliders are left out because `changeShape` has already dealt with them.
    if (!state.isEnabled && collider.mesh() && !usesTriangles(state, collider)) buildHullAhead(collider);
}

// Doesn't skip an unchanged mesh, because its points may have changed. Both flags of the old mesh
// are reset before `changeShape`, so that reshaping doesn't see them.
void MeshCollider::setMesh(const Keep<Surface>& mesh) {
    theMesh = mesh;
    state->pendingMesh = nullptr; // replaces a mesh whose shape another thread still builds
    state->hasCurrentHull = false;
    changeShape();
    buildHull(*this, *state);
}

void MeshCollider::setConvex(bool value) {
    if (std::exchange(convex, value) == value) return;
    changeShape();
    buildHull(*this, *state);
}

}
