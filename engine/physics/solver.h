#pragma once

#include "engine/physics/joint.h"
#include "engine/physics/simd.h"

#include <BulletDynamics/Dynamics/btRigidBody.h>

#include <span>

class btManifoldPoint;
class btPersistentManifold;

namespace engine {

struct BodyState;
struct ColliderState;
struct TouchingPair;

struct Velocity {
    btVector3 linear{0, 0, 0}, angular{0, 0, 0};
};
// Rotation without torque. Unless a body spins about a principal axis, its angular velocity changes all the time.
struct FreeRotation {
    btVector3 start{0, 0, 0}, mean{0, 0, 0}, end{0, 0, 0}; // angular velocity in the step
};
// A body while its island is solved.
struct SolverBody {
    BodyState* body = nullptr;      // null for static and kinematic bodies
    Velocity velocity;              // at the beginning of the step
    Velocity forceVelocity;         // added by the forces of this step
    Velocity correction;            // moves it in this step only, for example to close joint errors
    FreeRotation rotation;          // with the current velocity changes
    bool isGyroscopic = false;      // its angular velocity changes without torque
    btVector3 inverseMass{0, 0, 0}; // 1/kg, along the world's axes
    btMatrix3x3 inverseInertia{0, 0, 0, 0, 0, 0, 0, 0, 0}; // in the world's axes
};

// One contact point of each of the four pairs in a batch, with three constraint rows: the normal and two tangents.
struct BatchPoint {
    Wide axes[3], armA, armB; // normal and tangents; the lever arms start at the mass centres
    Four effectiveMass[3]{};  // of each row, kg
    Four friction{};
    struct Rows {
        Four target[3]{};  // change of the relative velocity, metres per second
        Four impulse[3]{}; // accumulated, newton seconds
    };
    // Parts of the normal's target velocity, metres per second.
    Four bounce{}, surge{};     // `surge` is the speed of a kinematic body beyond its mean
    Rows velocity;              // lasting changes: impacts, resting contact and friction
    Rows position;              // resolves penetration and slip in this step, without lasting speed
    Four maxPositionFriction{}; // limit of the friction impulse in `position`
    btManifoldPoint* source[4]{};
};
// Up to four pairs of touching bodies, solved in parallel (SIMD). A moving body is in at most one of them.
struct ContactBatch {
    int a[4]{}, b[4]{};    // indices in `IslandSolver::bodies`
    int count = 0;         // pairs in use
    int maxPoints = 0;     // largest number of contact points of any of the pairs
    size_t firstPoint = 0; // index in `IslandSolver::points`
    Wide inverseMassA, inverseMassB, inverseInertiaA[3], inverseInertiaB[3];
    Four minInverseMass{}; // 1/kg; a pair that a contact moves less is held by frozen axes
};

constexpr float minBounceSpeed = 0.2f;  // metres per second, at which a contact begins to bounce
constexpr float maxCorrectionSpeed = 2; // metres per second, at which a hard joint brings its anchors together

// One constraint row of a joint, along or about an axis: the Jacobian is (axis, angularA, -axis, angularB).
struct JointRow {
    btVector3 axis{0, 0, 0}; // zero in an angular row
    btVector3 angularA{0, 0, 0}, angularB{0, 0, 0};
    btVector3 armA{0, 0, 0}, armB{0, 0, 0}; // of a hard joint, from the mass centres to the anchors
    bool isHard = false;                    // keeps an error at zero
    bool followsArcs = false;               // `curve` has to match the rotation of the bodies
    // Change of the bodies' velocities per unit of impulse.
    btVector3 linearResponseA, angularResponseA, linearResponseB, angularResponseB;
    float effectiveMass = 0; // includes the softness
    float target = 0;        // change of the relative velocity that this step needs
    float softness = 0;      // compliance: velocity error that remains per unit of impulse; 0 is rigid
    float curve = 0;         // part of `target` that makes the bodies follow their arcs
    float correction = 0;    // velocity that closes the error of a hard joint in this step, without lasting speed
    float minImpulse = 0, maxImpulse = 0, impulse = 0; // newton seconds
    int a = 0, b = 0;                                  // indices in `IslandSolver::bodies`
    int slot = 0;                                      // index in `Joint::State::lastForces`
    bool hasMassScale = false;                         // the joint scales the mass of a body
    Joint::State* joint = nullptr;
};

struct Joint::State {
    explicit State(Joint& joint) : joint(joint) {}
    BodyState* own() const;
    BodyState* other() const; // null for the world or a disabled body
    bool isRigid() const;     // its anchors can't separate
    bool isDriven() const;    // by a spring or a motor
    bool isDetached() const;  // its other body was destroyed or switched off
    bool isResting() const;   // its bodies are asleep; the joint keeps its last forces
    void attachToBodies();    // adds the joint to the lists of its bodies
    void detachFromBodies();
    void captureFrames();         // the bodies' current relative rotation becomes the joint's rest rotation
    void updateConnectedAnchor(); // only while it is automatic
    void applySettings();         // restores invalid settings; valid changes wake the bodies
    void clearForces() { usedSlots = 0, force = torque = btVector3(0, 0, 0); }

    Joint& joint;
    Ref<Body> body;
    bool isEnabled = false;
    bool hasFrames = false; // the frames below were measured, with both bodies present
    // The joint's axes in the space of each object, or of the world.
    Quaternion frameOwn{1, 0, 0, 0}, frameOther{1, 0, 0, 0};
    BodyState* attachedTo[2] = {};
    static constexpr int slots = 20;
    float lastForces[slots] = {};                      // of the last step, for the warm start
    uint32_t usedSlots = 0;                            // bit mask of the valid `lastForces`
    btVector3 force{0, 0, 0}, torque{0, 0, 0};         // on the own body, in this substep
    btVector3 meanForce{0, 0, 0}, meanTorque{0, 0, 0}; // in the whole step
    // Metres along each body's principal axes, from its mass centre to its anchor.
    btVector3 leverArms[2] = {btVector3(0, 0, 0), btVector3(0, 0, 0)};
    Vector3 anchors[2] = {}; // in each body's unscaled space, or in the world's

    struct CommonSettings { // settings of all types of joint
        float mass = 1, connectedMass = 1, breakForce = 0, breakTorque = 0;
        bool operator==(const CommonSettings&) const = default;
    };
    CommonSettings validCommon;
    ConfigurableSettings validConfigurable;
    HingeSettings validHinge;
    SpringSettings validSpring;
};

// Constraint rows of connected joints that have no impulse limit, solved together by a Cholesky factorisation. If they
// were solved one after another, chains would stretch and held tools would lag.
struct JointBlock {
    void reset(size_t count);
    size_t cost() const; // multiplications to factorise it
    double factorize();
    void solve();
    std::vector<int> rows;
    std::vector<int> jointStarts; // index of each joint's first row in `rows`, then the end
    // Cholesky factor of the rows' coupling matrix, row by row; the diagonal is stored inverted.
    std::vector<double> lower;
    std::vector<int> firstNonZero; // column of each row's first value that is not zero
    std::vector<double> solution;
};

// Flag of a Bullet contact point that sticks. Its lateral friction directions then store the friction anchors: the
// point where it began to stick, in the space of each collider.
constexpr int hasFrictionAnchors = 1 << 10;

// The contact points of two colliders, as input for the solver.
struct ContactManifold {
    btPersistentManifold* manifold;
    ColliderState *a, *b;
    TouchingPair* touch;
    ContactManifold* nextOfBody[2] = {}; // other contacts of each moving body
};
float restitutionOf(const ContactManifold& contact);

// Bodies connected by contacts and joints. Islands are independent of each other.
struct Island {
    std::vector<BodyState*> bodies;
    std::vector<ContactManifold*> contacts;
    std::vector<Joint::State*> joints;
    int pointCount = 0; // contact points
    float step = 0;     // seconds to solve now; 0 when the island has finished the whole step
    bool usesSubsteps = false;
    btVector3 low{0, 0, 0}, high{0, 0, 0}; // bounding box of the bodies' paths in the whole step
    void clear();
};

inline bool shareBody(const JointRow& a, const JointRow& b) {
    return a.a == b.a || a.a == b.b || a.b == b.a || a.b == b.b;
}
// Change of the first row's relative velocity per unit of impulse on the other one.
float coupling(const JointRow& row, const JointRow& other);

// Solves the contacts and joints of an island by projected Gauss-Seidel, in SI units. For a time step h, a joint row
// with stiffness k and damping c gets the target velocity -error * k/(hk + c) and the softness 1/(h(hk + c)), which is
// also part of its effective mass.
class IslandSolver {
public:
    struct Times {
        float step = 0.02f, wholeStep = 0.02f; // seconds; `step` is shorter when the whole step is divided
    };
    void solve(Island& island, const Times& times);

private:
    friend struct RowBuilder;
    void begin(Island& island);
    void iterate(Island& island);
    void measureForces(const Island& island);
    void rotateBodies();
    void solveVelocities(bool hasJoints, int rounds);
    void limitBounces(int rounds); // so that they add no energy
    void removeSurges(int rounds); // objects keep only the speed of a kinematic body's mean motion
    float contactWork() const;
    int indexOf(BodyState* body); // in `bodies`; 0 stands for everything static
    void addContacts(const std::vector<ContactManifold*>& contacts);
    void passOnImpacts(const std::vector<ContactManifold*>& contacts);
    void buildBatches(const std::vector<ContactManifold*>& contacts);
    void addContact(const ContactManifold& contact, ContactBatch& batch, int lane);
    void prepare(ContactBatch& batch);
    float warmStartFactor(int a, int b) const; // factor for the last impulses, with which the solver starts
    void applyRollingFriction(const ContactManifold& contact, int a, int b);
    template <bool isSpeed> bool solveContacts(float tolerance);
    void addJoint(Joint::State& joint);
    float solveJoints();
    float solve(JointRow& row);
    float residual(const JointRow& row) const; // change of velocity that is still missing
    void applyImpulse(JointRow& row, float change);
    void buildBlocks();
    bool factorize(JointBlock& block);
    void couple(JointBlock& block) const;
    template <class Missing> void solve(JointBlock& block, const Missing& missing);
    bool solveContactsDirectly(); // all contacts at once; true when exact
    bool solveActiveSet(), applyActiveSet();
    bool coupleTouchingBodies(size_t count), addMasses(size_t count);
    Four activeDamping(size_t point, int axis) const;
    void addContactDamping(const ContactBatch& batch, size_t count);
    bool solveBoundedRows(); // together with the joint blocks; true when exact
    bool canAllMove() const;
    float solveBlocks();
    void gatherContactRows(), buildSchurComplement(), solveSchurComplement(),
        accelerateBoundedRows(bool isFirst, float&lastSize);
    bool activateRows();
    void accelerate(bool isFirst); // extrapolates the changes of the last iterations
    float updateArcs();            // returns the largest change
    void correctPositions();       // shifts the bodies without adding speed
    void finish(Island& island);

    Times times;
    std::vector<SolverBody> bodies;
    std::vector<Velocity> velocityChanges; // of each body, by contacts and joints
    std::vector<Velocity> pushVelocities;  // of each body, to resolve penetration without lasting speed
    std::vector<ContactBatch> batches;
    std::vector<BatchPoint> points;
    bool hasBounces = false, hasSurges = false; // at any of the points
    std::vector<JointRow> rows;
    struct ActivePoint {          // a contact point while all contacts are solved at once
        Four presses{}, sticks{}; // 0 or 1
        Four change[3]{};         // of its impulses
    };
    std::vector<ActivePoint> activePoints;
    std::vector<int> firstCoupled; // for each moving body, the first one that it touches
    float heaviestMass = 0;        // of the moving bodies
    std::vector<Velocity> activeVelocities;
    struct Trend { // how four values change between iterations
        Four previous{}, direction{};
    };
    std::vector<Trend> trends; // of the bodies' velocity changes, then of all impulses
    float lastStepSize = 0;
    JointBlock contactBlock;
    struct ContactRows {  // a contact point while it is solved together with the joints
        JointRow rows[3]; // for the normal and both tangents
        float friction = 0;
        bool isActive = false;
    };
    std::vector<ContactRows> contactRows;
    std::vector<ContactRows*> activeContacts; // contacts that press
    std::vector<JointRow*> activeLimits;      // joint rows that are at a limit or use their full force
    std::vector<int> inactiveRows;            // joint rows that may still become active
    std::vector<JointRow*> boundedRows;       // the rows of the active contacts, then the active limits
    size_t stride = 0;                        // number of bounded rows, rounded up to a multiple of four
    std::vector<float> schur;                 // coupling of the bounded rows, with the joint blocks eliminated
    std::vector<float> blockCoupling;         // of the rows of one block to each bounded row
    std::vector<float> residuals, impulses;   // of each bounded row
    std::vector<JointBlock> blocks;
    size_t blockCount = 0;               // number of `blocks` in use; unused ones keep their memory
    std::vector<int> groups;             // for each body, another one of its group or itself; joints connect groups
    std::vector<int> singleRows;         // joint rows that are in no block and solved one by one
    std::vector<int> contactLanes;       // of each contact: four times its batch, plus its lane
    std::vector<uint64_t> batchesOfBody; // bit mask for each body, of the recent batches that contain it
};

}
