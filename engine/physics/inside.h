#pragma once

#include "engine/physics/broad_phase.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/mesh_shape.h"
#include "engine/physics/physics.h"
#include "engine/physics/solver.h"

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>
#include <BulletCollision/CollisionDispatch/btCollisionObject.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionShapes/btConvexShape.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>
#include <LinearMath/btAabbUtil2.h>

#include <unordered_map>
#include <unordered_set>

// The implementation of `Physics`, only for the sources of this folder.
//
// Each collider is a Bullet collision object of its own, so pairs, triggers, layers and materials are handled per
// collider. Bodies are rigid bodies without a shape; before each solve they receive the contacts of their colliders.
namespace engine {

inline btVector3 bt(const Vector3& v) { return {v.x, v.y, v.z}; }
inline btQuaternion bt(const Quaternion& q) { return {q.x, q.y, q.z, q.w}; }
inline btTransform bt(const Pose& p) { return btTransform(bt(p.rotation), bt(p.position)); }
inline Vector3 of(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
inline Quaternion of(const btQuaternion& q) { return {q.w(), q.x(), q.y(), q.z()}; }
inline Pose of(const btTransform& t) { return {of(t.getOrigin()), of(t.getRotation())}; }
inline bool equal(const Pose& a, const Pose& b) { return a.position == b.position && a.rotation == b.rotation; }
Pose blend(const Pose& from, const Pose& to, float t);
Vector3 rotationVector(const Quaternion& turn); // along the axis, as long as the angle in radians

constexpr float thinMargin = 0.0005f; // metres by which Bullet rounds the corners of boxes and hulls

struct TouchingPair;
struct SharedHull;

struct ColliderState {
    enum class Kind : uint8_t { None, Box, Sphere, Capsule, Hull, Mesh };

    explicit ColliderState(Collider& collider);
    ~ColliderState();
    const btConvexShape& convex() const { return static_cast<const btConvexShape&>(*shape); }

    Collider& collider;
    uint32_t id;
    btCollisionObject object; // has the pose in the simulation
    std::unique_ptr<btCollisionShape> shape;
    std::unique_ptr<MeshShape> mesh;        // for `Kind::Mesh`
    std::optional<BuiltMesh> builtMesh;     // the shape for the next mesh, when it was built in advance
    Keep<Surface> pendingMesh;              // the mesh whose shape another thread builds
    bool isBuilding = false;                // another thread builds the shape of `pendingMesh`
    bool isStale = false;                   // `pendingMesh` has changed since that build began
    std::vector<btVector4> planes;          // for `Kind::Hull`: normal and distance
    std::shared_ptr<const SharedHull> hull; // shared by all colliders with the same hull
    bool hasCurrentHull = false;            // the hull was built from the collider's current mesh
    Kind kind = Kind::None;
    BodyState* body = nullptr;
    Pose local;        // relative to its body
    Vector3 scale{1};  // of its object
    Vector3 offset{0}; // of the shape's centre from the object's origin, scaled
    float volume = 0, innerRadius = 0, outerRadius = 0;
    Vector3 massCenter{0}; // relative to the shape's centre
    glm::mat3 inertia{0};  // per kilogram, about the mass centre

    bool isEnabled = false, isTrigger = false, isCharacter = false, hasIgnoredPairs = false;
    int layer = 0;
    float friction = 0.6f, staticFriction = 0.6f, bounciness = 0;
    PhysicsMaterial::Combine frictionCombine{}, bounceCombine{};
    uint64_t movedInStep = 0;              // number of the step in which it last moved
    btVector3 low{0, 0, 0}, high{0, 0, 0}; // bounding box, a little enlarged
    bool isProxyOutdated = false;          // the broad phase doesn't have the current bounding box yet
    uint32_t callbacks = 0;                // bit mask of the contact and trigger callbacks that any listener overrides
    uint64_t callbacksVersion = 0;
    std::vector<TouchingPair*> touches; // with other colliders, the oldest first
};

struct BodyState {
    explicit BodyState(Body& body);
    bool isDynamic() const { return isEnabled && !body.isKinematic(); }
    bool isAwake() const { return isEnabled && (body.isKinematic() ? isMoving : !isAsleep); }
    void place(const Pose& pose); // moves the rigid body and its colliders
    void placeColliders(const Pose& pose, bool alsoFrom = false);
    void updateMass();
    void applyConstraints();
    btMatrix3x3 inverseInertia() const; // in the world's axes; zero about frozen ones
    FreeRotation freeRotation(const btVector3& start, float step) const;
    bool limitAngularVelocity(); // returns true if it was too fast
    btVector3 stableInertia(float length) const;
    bool isStable(float length) const;
    void stabilise(float length, bool isInStep = false);
    void wake();
    void fallAsleep();
    // True for kinematic bodies whose transform is written directly, like that of a tracked hand, and for those below
    // them.
    bool followsWrittenPoses() const {
        return isEnabled && body.isKinematic() && !wasRequested && (!parentBody || parentBody->followsWrittenPoses());
    }
    Velocity surfaceVelocity() const;               // the velocity that friction follows
    bool isCarriedBy(const BodyState* other) const; // true while kinematic and below `other` in the scene
    bool ignoresSolids() const { return isPassing || (parentBody && parentBody->ignoresSolids()); }
    void stopHere();     // ends all motion at the current pose
    void followParent(); // for kinematic bodies below others that have moved

    Body& body;
    btRigidBody rigid;
    btVector3 inertia{1, 1, 1}; // about the principal axes
    Pose core;                  // centre of mass and principal axes, in the object's unscaled space
    Pose now;                   // of the object, after the last step
    Pose before;                // of the object, after the step before that
    // Half a step before `now`. Without it, links of a chain that swings fast would be displayed apart.
    std::optional<Pose> middle;
    // For a kinematic body, its poses at the end of the last two steps and of the next one. For a dynamic one, `start`
    // is the pose at which it came to rest.
    Pose previousStart, start, target;
    Pose stepStart; // of a dynamic body, at the beginning of this step
    // A kinematic body that is moved in frames moves unevenly from step to step, because frames are longer or shorter
    // than steps. Friction follows its mean velocity instead, otherwise everything on it would slip.
    Velocity meanVelocity;
    double writtenAt = 0, reachedAt = 0; // game time when `target` and `start` were written
    float lead = 0, nextLead = 0;        // seconds by which `start` and `target` are ahead of the mean motion
    Pose shown, shownLocal;
    Velocity correction;               // moves the body in this substep only, for example to close joint errors
    btVector3 carried{0, 0, 0};        // metres; an obstacle moves it that far after the impact in this substep
    btVector3 excessVelocity{0, 0, 0}; // removed after the substep, because an obstacle stops the body earlier
    std::vector<ColliderState*> colliders;
    ContactManifold* contacts = nullptr; // the last one found, only valid in `ignoreSeams`
    BodyState* parentBody = nullptr;     // the next body above it in the scene
    // The members from here on are also read for sleeping bodies, so they are kept together.
    std::vector<Joint::State*> joints;
    int depth = 0;       // number of bodies above it
    int island = 0;      // index of its island in this step
    int solverIndex = 0; // in `IslandSolver::bodies`
    float quietTime = 0; // seconds that it has hardly moved
    // Metres; in this step the body resists rotation as if its radius of gyration were at least this.
    float minInertiaRadius = 0;
    float step = 0;               // seconds to move in this substep
    float impulseStep = 0.02f;    // seconds; length of the step that the last impulses belong to
    float freeFraction = 1;       // part of its path in this step that is free of obstacles
    bool isSpinLimited = false;   // the solver's result exceeded its maximum angular velocity
    bool followsArcs = false;     // touches nothing, so its joints can follow their arcs
    bool hasContact = false;      // lies on something or touches it
    bool touchesMoving = false;   // touches a body that doesn't rest
    bool isStruck = false;        // woken by an impact in this substep, directly or through others
    bool isFast = false;          // may pass through something in this substep
    bool hasFinishedStep = false; // has moved for the whole step, while other bodies still move in substeps
    bool isEnabled = false, isAsleep = false, massChanged = true, isMoving = false;
    bool movesTo = false, turnsTo = false; // requested by `moveTo` and `turnTo`
    bool isShownAside = false;             // the object is displayed at another pose than `now`
    bool wasRequested = false;             // its last motion came from `moveTo` or `turnTo`
    bool isMovedInSteps = false;           // its last pose was written by a step callback, not in a frame
    bool isPassing = false;                // passes through solid objects
    Physics::Inside* physics = nullptr;
};

// Two colliders whose bounding boxes overlap, and of which at least one has listeners. It is kept until the end of the
// touch has been reported.
struct TouchingPair {
    Ref<Collider> a, b;
    ColliderState *stateA, *stateB; // null after the collider was destroyed
    uint64_t order = 0;             // pairs are reported in the order of their creation
    size_t index = 0;               // in `Physics::Inside::touches`
    bool isDue = false;             // listed in `duePairs`
    bool isTrigger = false, isTouching = false;
    bool isReported = false;   // the listeners were notified that the touch began
    bool hasSeparated = false; // the bounding boxes don't overlap any more
    uint64_t seenInStep = 0;
    uint64_t passedInStep = 0;               // in which a fast body flew through the trigger
    Vector3 impulse{0}, relativeVelocity{0}; // as seen from `a`
    std::vector<ContactPoint> points;        // as seen from `a`
    // While the beginning of the touch is being reported: the listeners that were already notified.
    const std::vector<Ref<Component>>* notifiedSoFar = nullptr;
};

// Collects the pairs with listeners whose bounding boxes have separated.
struct PairCache final : btHashedOverlappingPairCache {
    void* removeOverlappingPair(btBroadphaseProxy* a, btBroadphaseProxy* b, btDispatcher* dispatcher) override;
    std::vector<TouchingPair*> separated; // since the last report
};
struct PairFilter final : btOverlapFilterCallback {
    bool needBroadphaseCollision(btBroadphaseProxy* a, btBroadphaseProxy* b) const override;
};
struct Dispatcher final : btCollisionDispatcher {
    using btCollisionDispatcher::btCollisionDispatcher;
    btPersistentManifold* getNewManifold(const btCollisionObject* a, const btCollisionObject* b) override;
};

struct Physics::Inside {
    Inside(Physics& physics, World& world);
    ~Inside();

    // --- bodies and colliders
    void add(BodyState& body);
    void remove(BodyState& body);
    void add(ColliderState& collider);
    void remove(ColliderState& collider, bool isDestroyed);
    void attach(ColliderState& collider); // to the next active body above it
    void attachBelow(SceneObject& object);
    template <class Call> void eachCollider(const SceneObject& object, const Call& call);
    void recreateProxy(ColliderState& collider); // in the broad phase, for example when the collider becomes a trigger
    void reshape(ColliderState& collider);
    void place(ColliderState& collider, const Pose& pose, bool alsoFrom = false);
    void updateProxy(ColliderState& collider); // sends the bounding box to the broad phase
    void wakeAround(const ColliderState& collider);

    // --- transforms
    void takeTransforms();
    void takeBody(SceneObject& object, BodyState& body);
    void recordWriting(BodyState& body); // when a body gets a new pose
    void takeCollider(ColliderState& collider);
    void restoreSimulatedPoses(); // moves the objects back to their simulated poses
    void show();                  // moves the objects to poses between the last two steps
    void show(BodyState& body, const Pose& pose);
    void showAside(BodyState& body, const Pose& pose); // displays a body at another pose than the simulated one
    void showHeld();
    void showHanging();
    Pose poseBetweenSteps(const BodyState& body) const;
    void sortBodies();

    // --- one step
    void step(float length);
    int substepCount(float length) const; // number of substeps in a step
    struct Substep {
        float length, wholeStep; // seconds
        bool isFirst, isLast;
    };
    void forgetDestroyedColliders();
    void applySettings();
    void startBody(BodyState& body, float length);
    void startKinematic(BodyState& body, float length);
    float motionTime(const BodyState& body, float length) const;
    void advance(const Substep& substep);
    enum class PairAction : uint8_t { Skip, Create, Update, UpdateMesh, Remove };
    PairAction actionFor(const btBroadphasePair& pair, bool isFirst) const;
    void findContacts(const Substep& substep);
    void findPoints(const btBroadphasePair& pair, float wholeStep); // contact points of two colliders
    void testTriggers();
    void findPassedTriggers(const BodyState& body);
    void collectManifolds(); // the contact points for the solver
    void ignoreSeams();      // contacts with the covered edges of flush colliders
    void freeWedged();       // objects that are stuck in static ones
    void buildIslands();
    void findSubsteppedIslands(float wholeStep); // marks the islands that need substeps
    void assignSteps(const Substep& substep);    // how far each island moves in this substep
    void solve(const Substep& substep);
    void moveAll(const Substep& substep);
    void move(BodyState& body, const Substep& substep);
    struct Obstacle;
    Obstacle firstObstacle(const BodyState& body);
    float freeFraction(BodyState& body); // for a fast body, the part of its path that is free of obstacles
    void updateSleep(float length);
    void breakJoints();
    bool collide(const ColliderState& a, const ColliderState& b) const;
    bool areSolid(const ColliderState& a, const ColliderState& b) const; // includes small items that feet kick aside
    bool overlap(const ColliderState& a, const ColliderState& b) const;

    // --- contact and trigger callbacks
    uint32_t callbacksOf(ColliderState& collider);
    TouchingPair& addTouch(ColliderState& a, ColliderState& b);
    TouchingPair& touchOf(btBroadphasePair& pair);
    TouchingPair* startTouch(btPersistentManifold& manifold); // null if nothing listens to the contact
    void recordImpulses();
    void scheduleReport(TouchingPair* touch); // after this step
    void report();
    void report(TouchingPair& touch);
    void dropFinishedTouches();
    void notify(TouchingPair& touch, Callbacks what, bool end = false);
    void endTouches(ColliderState& collider);

    // --- pairs that ignore each other
    static uint64_t key(uint32_t a, uint32_t b) { return a < b ? uint64_t(a) << 32 | b : uint64_t(b) << 32 | a; }
    std::unordered_map<uint64_t, int> ignored;       // number of reasons to ignore the pair, at least 1
    std::unordered_set<uint64_t> ignoredByScripts;   // pairs that scripts ignore; `ignored` contains them too
    std::unordered_set<uint32_t> destroyedColliders; // ids of destroyed colliders that had ignored pairs

    Physics& physics;
    World& world;
    btDefaultCollisionConfiguration configuration;
    Dispatcher dispatcher{&configuration};
    PairCache pairs;
    PairFilter filter;
    BroadPhase broadphase{&pairs};
    btDispatcherInfo dispatchInfo;

    struct ObjectParts {
        BodyState* body = nullptr;
        std::vector<ColliderState*> colliders;
    };
    std::unordered_map<const SceneObject*, ObjectParts> objectParts;
    std::vector<SceneObject*> moved;
    std::vector<BodyState*> bodies;       // in the order of the scene: parents first
    std::vector<BodyState*> activeBodies; // awake in this step
    std::vector<BodyState*> heldItems;    // items that are displayed in a tracked hand
    std::vector<Joint::State*> joints;
    std::vector<std::unique_ptr<TouchingPair>> touches;
    std::vector<TouchingPair*> duePairs; // pairs that may have something to report; resting ones don't
    uint64_t lastTouchOrder = 0;
    int notifyDepth = 0; // depth of nested reports
    std::vector<ContactManifold> manifolds;
    std::vector<Island> islands;
    size_t islandCount = 0; // number of `islands` in use; unused ones keep their memory
    std::vector<int> roots, islandNumbers;
    std::vector<PairAction> pairActions; // for each pair of the broad phase
    size_t updateCount = 0;              // pairs with `PairAction::Update` in the last search
    std::vector<btBroadphasePair*> createdPairs;
    Vector3 gravity = physics.gravity; // of the last step
    uint64_t stepCount = 1;
    int triggerCount = 0; // number of active triggers
    struct PassedTrigger {
        float fraction; // of the body's path in this step, up to the trigger
        ColliderState *own, *trigger;
    };
    std::vector<PassedTrigger> passedTriggers;
    bool areBodiesSorted = true, isStepping = false;
    bool isFirstStep = true;       // the current step is the first one of its frame
    bool isWrittenInSteps = false; // new transforms come from step callbacks, not from a frame
    bool defersProxies = false;    // true while bodies move in parallel; the broad phase is updated afterwards
};

inline bool isSimulated(const BodyState* body) { return body && body->isDynamic() && !body->isAsleep; }
// False for pairs that the broad phase keeps although their bounding boxes are up to some centimetres apart.
inline bool doBoxesTouch(const btBroadphasePair& pair) {
    return TestAabbAgainstAabb2(pair.m_pProxy0->m_aabbMin, pair.m_pProxy0->m_aabbMax, pair.m_pProxy1->m_aabbMin,
                                pair.m_pProxy1->m_aabbMax);
}

// True for small, light items such as tins and pens. They neither stop nor lift a walking person, who kicks them aside.
bool isKickedAside(const ColliderState& item);
inline ColliderState& stateOf(const btBroadphaseProxy* proxy) {
    return *static_cast<ColliderState*>(static_cast<btCollisionObject*>(proxy->m_clientObject)->getUserPointer());
}
inline ColliderState& stateOf(const btCollisionObject* object) {
    return *static_cast<ColliderState*>(object->getUserPointer());
}

inline btVector3 velocityAt(const ColliderState& c, const btVector3& point) {
    if (!c.body) return {0, 0, 0};
    return c.body->rigid.getVelocityInLocalPoint(point - c.body->rigid.getWorldTransform().getOrigin());
}

// Maximum distance in metres from `pivot` to any point of the collider.
inline float reachFrom(const btVector3& pivot, const ColliderState& c) {
    return c.outerRadius + float((c.object.getWorldTransform() * bt(c.massCenter)).distance(pivot));
}

float contactDistance(const ColliderState& collider);
// Returns how far a convex collider has to move along `out` to leave the other one.
btScalar exitDistance(const ColliderState& own, const ColliderState& other, const btVector3& out);
void registerContactAlgorithms(btCollisionDispatcher& dispatcher); // our own, more exact contact tests

// --- shapes (shapes.cpp)
void buildShape(ColliderState& collider);
// Whether a mesh collider collides with the triangles of its mesh instead of its hull.
bool usesTriangles(const ColliderState& state, const MeshCollider& collider);
bool touches(const btConvexShape& shape, const btTransform& transform, const ColliderState& collider, float within = 0);
Vector3 closestPoint(const ColliderState& collider, const Vector3& point);
// Returns true if a shape that lies on a triangle of the mesh touches an inner edge of the surface, with a normal that
// would stop it. All vectors are in the mesh's space.
bool slidesOverEdge(const btConvexShape& shape, const btTransform& transform, const ColliderState& mesh,
                    const btVector3* corners, const btVector3& point, const btVector3& normal);
// Returns the distance to the first front face that the ray hits, up to `maxDistance`, or a negative number for none.
float raycast(const ColliderState& collider, const Vector3& origin, const Vector3& direction, float maxDistance,
              Vector3& normal);
// The path of a moving shape.
struct Sweep {
    btTransform from;
    btVector3 displacement{0, 0, 0};
    btVector3 rotation{0, 0, 0}; // radians, over the whole path
    btVector3 pivot{0, 0, 0};    // centre of the rotation; it moves along
    float radius = 0;            // metres, from the pivot to the shape's farthest point
    float allowedDepth = 0;      // metres that the shape may sink in; more when it starts deeper
    float maxStartDepth = 0;     // metres; only the solver can free a shape that starts deeper than this
    btTransform at(float fraction) const;
    // Maximum distance in metres that any point of the shape moves.
    float length() const { return float(displacement.length() + rotation.length() * radius); }
    btScalar maxApproach(const btVector3& normal) const;
    Sweep relativeTo(const btTransform& transform) const;
    void bounds(const btConvexShape& shape, btVector3& low, btVector3& high) const;
};
// Returns the fraction of the path at which the shape first touches the collider, or 2 for none. A collider that the
// shape already overlaps at the start doesn't count.
float sweepCast(const btConvexShape& shape, const Sweep& sweep, const ColliderState& collider, btVector3& normal,
                btVector3& point);

// --- colliders near a box, a shape or its path; some are up to a few centimetres away
template <class Call>
void eachNear(BroadPhase& broadphase, const btVector3& low, const btVector3& high, const Call& call) {
    struct Each final : btBroadphaseAabbCallback {
        explicit Each(const Call& call) : call(call) {}
        bool process(const btBroadphaseProxy* proxy) override { return call(stateOf(proxy)), true; }
        const Call& call;
    } each(call);
    broadphase.aabbTest(low, high, each);
}
template <class Call>
void eachNear(BroadPhase& broadphase, const btConvexShape& shape, const btTransform& transform, const Call& call) {
    btVector3 low, high;
    shape.getAabb(transform, low, high);
    eachNear(broadphase, low, high, call);
}
template <class Call>
void eachNear(BroadPhase& broadphase, const btConvexShape& shape, const Sweep& sweep, const Call& call) {
    btVector3 low, high;
    sweep.bounds(shape, low, high);
    eachNear(broadphase, low, high, call);
}

}
