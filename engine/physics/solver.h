#pragma once

#include "engine/physics/joint.h"
#include "engine/physics/wide.h"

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
// A body while its island is solved.
struct SolverBody {
    BodyState* body = nullptr;                             // none for what is only pushed against
    Velocity velocity, forceVelocity;                      // as the step begins, and what this step's forces add
    Velocity correction;                                   // gets parted joints together, without speed
    btVector3 inverseMass{0, 0, 0};                        // 1 / kilograms, along the world's axes
    btMatrix3x3 inverseInertia{0, 0, 0, 0, 0, 0, 0, 0, 0}; // what a turning push makes of it
};

// One point of contact of each of four pairs. What they hold there is a motion away from each other, and two along the
// surface.
struct BatchPoint {
    Wide axes[3], armA, armB; // from the mass centres
    Four effectiveMass[3]{};  // of the motions' resistance
    Four friction{};
    struct Rows {
        Four target[3]{};  // changes of the motions
        Four impulse[3]{}; // newton seconds
    };
    Rows velocity, position;    // the second gets them out of each other, and back to where they stuck together
    Four maxPositionFriction{}; // of the second's impulses
    btManifoldPoint* source[4]{};
};
// Pairs of bodies that touch, none in two of them, so that they are solved side by side.
struct ContactBatch {
    int a[4]{}, b[4]{};           // bodies in the solver
    int count = 0, maxPoints = 0; // pairs; the most points that one has
    size_t firstPoint = 0;        // of its points
    Wide inverseMassA, inverseMassB, inverseInertiaA[3], inverseInertiaB[3];
};

// One motion between two bodies that a joint rules: along or about an axis.
struct JointRow {
    btVector3 axis{0, 0, 0};                        // zero for a turning motion
    btVector3 angularA{0, 0, 0}, angularB{0, 0, 0}; // how turning counts for the motion
    btVector3 armA{0, 0, 0}, armB{0, 0, 0};         // of a hard joint, from the mass centres to its anchors
    btVector3 linearResponseA, angularResponseA, linearResponseB, angularResponseB; // what a unit of impulse changes
    float effectiveMass = 0; // of the motion's resistance with the softness
    float target = 0;        // change of the motion that this step wants
    float softness = 0;      // of a unit of impulse; 0 is rigid
    float correction = 0;    // motion that puts right where a hard joint went wrong, without speed
    float minImpulse = 0, maxImpulse = 0, impulse = 0; // newton seconds
    int a = 0, b = 0, slot = 0;                        // bodies in the solver; the joint's memory of this motion
    bool hasMassScale = false;                         // its bodies count as lighter or heavier
    Joint::State* joint = nullptr;
};

struct Joint::State {
    explicit State(Joint& joint) : joint(joint) {}
    BodyState* own() const;
    BodyState* other() const; // none for the world, and while there is no such body
    bool isRigid() const;     // its anchors cannot part
    bool isDriven() const;    // by a spring or a motor, which may be slow
    bool isDetached() const;  // its other body is gone or switched off
    void attachToBodies();    // with its bodies
    void detachFromBodies();
    void captureFrames();         // takes the bodies' present turn as the one to keep
    void updateConnectedAnchor(); // the automatic one
    void applySettings();         // changes wake the bodies; what is no number goes back
    void clearForces() { usedSlots = 0, force = torque = btVector3(0, 0, 0); } // the last step

    Joint& joint;
    Ref<Body> body;
    bool isEnabled = false, hasFrames = false;               // with both bodies there
    Quaternion frameOwn{1, 0, 0, 0}, frameOther{1, 0, 0, 0}; // the joint's axes in each object's space, or the world's
    BodyState* attachedTo[2] = {};
    static constexpr int slots = 20;
    float lastForces[slots] = {};              // forces of the last step, for a good first guess
    uint32_t usedSlots = 0;                    // which of them
    btVector3 force{0, 0, 0}, torque{0, 0, 0}; // on the own body
    float leverArms[2] = {};                   // from each body's mass centre to its anchor, metres
    Vector3 anchors[2] = {};                   // in each body's unscaled space, or the world's

    struct CommonSettings { // what all joints have
        float mass = 1, connectedMass = 1, breakForce = 0, breakTorque = 0;
        bool operator==(const CommonSettings&) const = default;
    };
    CommonSettings validCommon;
    ConfigurableSettings validConfigurable;
    HingeSettings validHinge;
    SpringSettings validSpring;
};

// Rows without a limit to their force, of joints that hang together: they are solved exactly, all at once. Going
// through them one by one, a chain would stretch and a held tool would lag.
struct JointBlock {
    void reset(size_t count);
    bool factorize();
    void solve();
    std::vector<int> rows;
    std::vector<int> jointStarts;  // where each joint's rows begin among those, and their end
    std::vector<double> lower;     // of their resistance's factors, row by row
    std::vector<int> firstNonZero; // of each row's numbers that are not zero
    std::vector<double> solution;
};

// A mark of a point of contact that sticks: its lateral directions tell where, in each collider's space.
constexpr int hasFrictionAnchors = 1 << 10;

// Two colliders whose points of contact are solved.
struct ContactManifold {
    btPersistentManifold* manifold;
    ColliderState *a, *b;
    TouchingPair* touch;
};

// Bodies that touch or hang together. What happens to them depends on nobody else.
struct Island {
    std::vector<BodyState*> bodies;
    std::vector<ContactManifold*> contacts;
    std::vector<Joint::State*> joints;
    int pointCount = 0;                    // of contact
    float step = 0;                        // seconds that it is solved for now; 0 when it has gone its whole way
    bool usesSubsteps = false;             // it takes small steps
    btVector3 low{0, 0, 0}, high{0, 0, 0}; // what it may reach within the whole step
    void clear();
};

inline bool shareBody(const JointRow& a, const JointRow& b) {
    return a.a == b.a || a.a == b.b || a.b == b.a || a.b == b.b;
}
float coupling(const JointRow& row,
               const JointRow& other); // how a unit of impulse on the second changes the first one's motion

// Solves an island: contacts and joints by rounds, in real units. A joint's row of stiffness k and damper c becomes,
// for a step h, an aim of k/(hk + c) of its error and a softness of 1/(h(hk + c)) that also counts in its resistance.
class IslandSolver {
public:
    struct Times {
        float step = 0.02f, wholeStep = 0.02f; // seconds; what is solved may be a part of a step
    };
    void solve(Island& island, const Times& times);

private:
    friend struct RowBuilder;
    void begin(Island& island);
    int indexOf(BodyState* body); // in `bodies`; 0 is all that stands still
    void addContacts(const std::vector<ContactManifold*>& contacts);
    void buildBatches(const std::vector<ContactManifold*>& contacts);
    void addContact(const ContactManifold& contact, ContactBatch& batch, int lane);
    void prepare(ContactBatch& batch);
    float warmStartFactor(int a, int b) const; // the share of the last impulses that makes a good first guess
    void applyRollingFriction(const ContactManifold& contact, int a, int b);
    template <bool isSpeed> bool solveContacts(float tolerance);
    void addJoint(Joint::State& joint);
    float solveJoints();
    float solve(JointRow& row);
    float residual(const JointRow& row) const; // of the motion that it wants
    void applyImpulse(JointRow& row, float change);
    void buildBlocks();
    bool factorize(JointBlock& block) const;
    template <class Missing> void solve(JointBlock& block, const Missing& missing);
    bool solveContactsDirectly(); // all of them
    bool solveActiveSet(), applyActiveSet();
    bool solveBoundedRows(); // with all that hangs on them
    bool canAllMove() const;
    float solveBlocks();
    void gatherContactRows(), gatherActiveLimits(), buildSchurComplement(), solveSchurComplement(),
        accelerateBoundedRows(bool isFirst, float&lastSize);
    void accelerate(bool isFirst); // goes further the way that the last rounds went
    void correctPositions();       // errors of place: they shift the bodies and add nothing to their speed
    void finish(Island& island);

    Times times;
    std::vector<SolverBody> bodies;
    std::vector<Velocity> velocityChanges,
        pushVelocities; // of each: by contacts and joints, and to get overlapping things apart without speed
    std::vector<ContactBatch> batches;
    std::vector<BatchPoint> points;
    std::vector<JointRow> rows;
    struct ActivePoint {          // a point while all that holds is solved at once
        Four presses{}, sticks{}; // 0 or 1
        Four change[3]{};         // of its impulses
    };
    std::vector<ActivePoint> activePoints;
    std::vector<Velocity> activeVelocities;
    struct Trend { // of four numbers, from round to round
        Four previous{}, direction{};
    };
    std::vector<Trend> trends; // of the bodies' changes, then of all impulses
    float lastStepSize = 0;
    JointBlock contactBlock;
    std::vector<JointRow> contactRows;  // three for each point of contact
    std::vector<float> friction;        // of each point
    std::vector<JointRow*> boundedRows; // those, and joints' rows that stand at a limit or use all their force
    std::vector<int> inactiveRows;      // joints' rows that may still get there
    size_t stride = 0;                  // of the grips' lists, which the processor takes by fours
    std::vector<float> schur,
        blockCoupling; // of each grip's motion to a unit of impulse on each; what the joints take of it
    std::vector<float> residuals, impulses; // of each grip
    std::vector<JointBlock> blocks;
    size_t blockCount = 0; // those in use; the others keep their memory
    std::vector<int> groups, singleRows;
    std::vector<int> contactLanes;       // of each contact: its pairs, and which of the four
    std::vector<uint64_t> batchesOfBody; // which of the last pairs a body is in
};

}
