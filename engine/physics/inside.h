#pragma once

#include "engine/physics/broad_phase.h"
#include "engine/physics/character.h"
#include "engine/physics/joint.h"
#include "engine/physics/mesh_form.h"
#include "engine/physics/physics.h"
#include "engine/physics/solver.h"

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>
#include <BulletCollision/CollisionDispatch/btCollisionObject.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionShapes/btConvexShape.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

#include <unordered_map>
#include <unordered_set>

// The library's side of the physics room; nobody else includes this.
//
// Each collider is a collision object of its own, so pairs, triggers, layers and materials are those of single
// colliders. Bodies are rigid bodies without a shape: before the solver runs, the contacts of their colliders are
// handed to them.
namespace engine {

inline btVector3 bt(const Vector3& v) { return {v.x, v.y, v.z}; }
inline btQuaternion bt(const Quaternion& q) { return {q.x, q.y, q.z, q.w}; }
inline btTransform bt(const Pose& p) { return btTransform(bt(p.rotation), bt(p.position)); }
inline Vector3 of(const btVector3& v) { return {v.x(), v.y(), v.z()}; }
inline Quaternion of(const btQuaternion& q) { return {q.w(), q.x(), q.y(), q.z()}; }
inline Pose of(const btTransform& t) { return {of(t.getOrigin()), of(t.getRotation())}; }
Pose blend(const Pose& from, const Pose& to, float t);

constexpr float thinMargin = 0.0005f; // metres; so much the library rounds the corners of boxes and hulls

struct TouchingPair;
struct ReadyHull;

struct ColliderState {
    enum class Kind : uint8_t { None, Box, Sphere, Capsule, Hull, Mesh };

    explicit ColliderState(Collider& collider);
    ~ColliderState();
    const btConvexShape& convex() const { return static_cast<const btConvexShape&>(*shape); }

    Collider& collider;
    uint32_t id;
    btCollisionObject object; // where the simulation has it
    std::unique_ptr<btCollisionShape> shape;
    std::unique_ptr<MeshForm> mesh;           // of the kind Mesh
    std::optional<NewForm> builtMesh;         // the next one, if somebody has made it already
    Keep<Surface> pendingMesh;                // what another thread makes one of
    bool isBuilding = false, isStale = false; // it has changed since
    std::vector<btVector4> planes;            // of the kind Hull: normals and distances
    std::shared_ptr<const ReadyHull> hull;    // shared by all that have the same one
    bool hasCurrentHull = false;              // made from the mesh that the collider has now
    Kind kind = Kind::None;
    BodyState* body = nullptr;
    Pose local;                  // towards its body
    Vector3 scale{1}, offset{0}; // of its object; the form's middle, scaled
    float volume = 0, innerRadius = 0, outerRadius = 0;
    Vector3 massCenter{0}; // from the form's middle
    glm::mat3 inertia{0};  // about the mass centre, for one kilogram

    bool isEnabled = false, isTrigger = false, isCharacter = false, hasIgnoredPairs = false;
    int layer = 0;
    float friction = 0.6f, staticFriction = 0.6f, bounciness = 0;
    PhysicsMaterial::Combine frictionCombine{}, bounceCombine{};
    uint64_t movedInStep = 0;              // the step
    btVector3 low{0, 0, 0}, high{0, 0, 0}; // of the box around it
    bool isProxyOutdated = false;          // from where the broad phase has it
    uint32_t callbacks = 0;                // callbacks of the components that hear of it
    uint64_t callbacksVersion = 0;
    std::vector<TouchingPair*> touches; // that it takes part in, the oldest first
};

struct BodyState {
    explicit BodyState(Body& body);
    bool isDynamic() const { return isEnabled && !body.isKinematic(); }
    bool isAwake() const { return isEnabled && (body.isKinematic() ? isMoving : !isAsleep); }
    void place(const Pose& pose); // the rigid body and its colliders
    void placeColliders(const Pose& pose, bool alsoFrom = false);
    void updateMass();
    void applyConstraints();
    bool limitAngularVelocity(); // says whether it had to
    void stabilise(float length);
    void wake();
    void fallAsleep();
    // It stands where somebody writes it, as a tracked hand does, or hangs below such a one.
    bool followsWrittenPoses() const {
        return isEnabled && body.isKinematic() && !wasRequested && (!parentBody || parentBody->followsWrittenPoses());
    }
    bool isCarriedBy(const BodyState* other) const; // while kinematic
    bool ignoresSolids() const { return isPassing || (parentBody && parentBody->ignoresSolids()); }
    void stopHere();     // it was put where it is
    void followParent(); // a kinematic body goes where the bodies above it took its object

    Body& body;
    btRigidBody rigid;
    btVector3 inertia{1, 1, 1}; // about the main axes
    Pose core;                  // centre of mass and main axes, in the object's unscaled space
    Pose now, before;           // of the object, after the last two steps
    // Kinematic: at the last two steps' ends, and where it has to be at the next one's. Else `start` is where it came
    // to lie.
    Pose previousStart, start, target;
    Pose shown, shownLocal;
    btVector3 correction{0, 0, 0}, angularCorrection{0, 0, 0}; // what joints put right in this step, as velocities
    std::vector<ColliderState*> colliders;
    BodyState* parentBody = nullptr;                // the nearest body above it
    std::vector<Joint::State*> joints;              // from here on lies all that is asked of sleepers, too
    int depth = 0;                                  // bodies above it
    int island = 0, solverIndex = 0;                // of this step; in its solver
    float quietTime = 0;                            // seconds
    float minInertiaRadius = 0;                     // metres that it turns as heavily as, within this step
    float step = 0;                                 // seconds that it moves on now
    float impulseStep = 0.02f;                      // seconds that its last impulses are for
    float freeFraction = 1;                         // of this step's way, until something is in it
    bool isSpinLimited = false;                     // than it should have, to get out of the way
    bool hasContact = false, touchesMoving = false; // on something; touches somebody who does not lie still
    bool isFast = false;                            // enough to pass something in this part of a step
    bool hasFinishedStep = false; // it has gone this step's whole way, while others go theirs bit by bit
    bool isEnabled = false, isAsleep = false, massChanged = true, isMoving = false;
    bool movesTo = false, turnsTo = false; // asked for by moveTo and turnTo
    bool isShown = false;                  // its object is shown elsewhere than `now`
    bool wasRequested = false;             // its last way was asked for
    bool isPassing = false;                // through solid things
    Physics::Inside* physics = nullptr;
};

// Two colliders that touch, while somebody wants to know.
struct TouchingPair {
    Ref<Collider> a, b;
    ColliderState *stateA, *stateB;                                 // none once they are gone
    uint64_t order = 0;                                             // the order in which they are told
    size_t index = 0;                                               // among all touches
    bool isDue = false;                                             // it is looked at after each step
    bool isTrigger = false, isTouching = false, isReported = false; // told: that it began
    bool hasSeparated = false;                                      // their boxes parted
    uint64_t seenInStep = 0;
    Vector3 impulse{0}, relativeVelocity{0};                    // as a feels and sees it
    std::vector<ContactPoint> points;                           // for a
    const std::vector<Ref<Component>>* notifiedSoFar = nullptr; // while its beginning goes round
};

// Says when a pair that somebody listens to has parted.
struct PairCache final : btHashedOverlappingPairCache {
    void* removeOverlappingPair(btBroadphaseProxy* a, btBroadphaseProxy* b, btDispatcher* dispatcher) override;
    std::vector<TouchingPair*> separated; // since the last reports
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

    // --- who takes part
    void add(BodyState& body);
    void remove(BodyState& body);
    void add(ColliderState& collider);
    void remove(ColliderState& collider, bool forGood);
    void attach(ColliderState& collider); // to the nearest running body
    void attachBelow(SceneObject& object);
    void recreateProxy(ColliderState& collider); // in the broad phase, after it became another kind of thing
    void reshape(ColliderState& collider);
    void place(ColliderState& collider, const Pose& pose, bool alsoFrom = false);
    void updateProxy(ColliderState& collider); // the broad phase, or move in it
    void wakeAround(const ColliderState& collider);

    // --- transforms
    void takeTransforms();
    void takeBody(SceneObject& object, BodyState& body);
    void takeCollider(ColliderState& collider);
    void restoreSimulatedPoses(); // objects stand where their bodies are
    void show();                  // objects stand between the last two steps
    void show(BodyState& body, const Pose& pose);
    void showAside(BodyState& body, const Pose& pose); // elsewhere than the simulation has it
    void showHeld();
    void showHanging();
    Pose poseBetweenSteps(const BodyState& body) const;
    void sortBodies();

    // --- one step
    void step(float length);
    int substepCount(float length) const; // smaller steps that it is made of
    struct Substep {
        float length, wholeStep; // seconds
        bool isFirst, isLast;
    };
    void advance(const Substep& part);
    void startKinematic(BodyState& body, float length);
    enum class PairAction : uint8_t { Skip, Create, Update, UpdateMesh, Remove };
    PairAction actionFor(const btBroadphasePair& pair, bool isFirst) const;
    void findContacts(bool isFirst);
    void testTriggers();
    void collectManifolds(); // contacts
    void freeWedged();       // what sticks in something that stands still
    void buildIslands();
    void findSubsteppedIslands(float wholeStep); // islands that need small steps
    void assignSteps(const Substep& part);       // how far each island goes in this part
    void solve(const Substep& part);
    void moveAll(const Substep& part);
    void move(BodyState& body, const Substep& part);
    struct Obstacle;
    Obstacle firstObstacle(const BodyState& body);
    float freeFraction(BodyState& body); // of a fast body's way
    void updateSleep(float length);
    void breakJoints();
    bool collide(const ColliderState& a, const ColliderState& b) const;
    bool overlap(const ColliderState& a, const ColliderState& b) const;

    // --- what touches
    uint32_t callbacksOf(ColliderState& collider);
    TouchingPair& touchOf(btBroadphasePair& pair);
    void recordImpulses();
    void scheduleReport(TouchingPair* touch); // once this step is over
    void report();
    void report(TouchingPair& touch);
    void dropFinishedTouches();
    void notify(TouchingPair& touch, Callbacks what, bool end = false);
    void endTouches(ColliderState& collider);

    // --- pairs that never collide
    static uint64_t key(uint32_t a, uint32_t b) { return a < b ? uint64_t(a) << 32 | b : uint64_t(b) << 32 | a; }
    std::unordered_set<uint64_t> ignored;
    std::unordered_set<uint32_t> destroyedColliders; // colliders that had such pairs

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
    std::vector<BodyState*> bodies;       // parents first
    std::vector<BodyState*> activeBodies; // in this step
    std::vector<BodyState*> heldItems;    // things that are shown in a tracked hand
    std::vector<Joint::State*> joints;
    std::vector<std::unique_ptr<TouchingPair>> touches;
    std::vector<TouchingPair*> duePairs; // those that may have something to tell; what lies still has not
    uint64_t lastTouchOrder = 0;
    int notifyDepth = 0; // rounds of callbacks, one within the other
    std::vector<ContactManifold> manifolds;
    std::vector<Island> islands;
    size_t islandCount = 0; // those in use; the others keep their memory
    std::vector<int> roots, islandNumbers;
    std::vector<PairAction> pairActions; // of the broad phase's pairs
    size_t updateCount = 0;              // of those that went on when they were last looked at
    std::vector<btBroadphasePair*> createdPairs;
    Contact contact;    // the one that callbacks get
    Vector3 gravity{0}; // the last that was made of numbers
    uint64_t stepCount = 1;
    int triggerCount = 0; // switched on
    bool areBodiesSorted = true, isStepping = false;
    bool defersProxies = false; // side by side: the broad phase hears of it afterwards
};

inline ColliderState& stateOf(const btBroadphaseProxy* proxy) {
    return *static_cast<ColliderState*>(static_cast<btCollisionObject*>(proxy->m_clientObject)->getUserPointer());
}
inline ColliderState& stateOf(const btCollisionObject* object) {
    return *static_cast<ColliderState*>(object->getUserPointer());
}

void registerContactAlgorithms(btCollisionDispatcher& dispatcher); // by our own, exact tests

// --- forms (shapes.cpp)
void buildShape(ColliderState& collider);
bool touches(const btConvexShape& shape, const btTransform& place, const ColliderState& collider, float within = 0);
Vector3 closestPoint(const ColliderState& collider, const Vector3& point);
// The way to the front face that a ray meets first, or below 0. `most` bounds it.
float raycast(const ColliderState& collider, const Vector3& origin, const Vector3& direction, float most,
              Vector3& normal);
// The way of a moving form.
struct Sweep {
    btTransform from;
    btVector3 displacement{0, 0, 0};
    btVector3 rotation{0, 0, 0}, pivot{0, 0, 0}; // radians on the whole way, about a point that goes along
    float radius = 0;                            // from the pivot to the form's farthest point
    float allowedDepth = 0;  // metres that it may sink in, and a little more where it lies deeper already
    float maxStartDepth = 0; // from here on only the solver knows the way out
    btTransform at(float part) const;
    btScalar maxApproach(const btVector3& normal) const;
    Sweep relativeTo(const btTransform& place) const;
    void bounds(const btConvexShape& shape, btVector3& low, btVector3& high) const;
};
// The share of the way at which it touches first, or 2. None when it touches at the start.
float sweepCast(const btConvexShape& shape, const Sweep& sweep, const ColliderState& collider, btVector3& normal,
                btVector3& point);

}
