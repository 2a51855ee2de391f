#pragma once

#include "engine/physics/joint.h"

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

namespace engine {

struct BodyState;

// One motion between two bodies that a joint rules: along or about an axis.
struct JointRow {
    btVector3 along{0, 0, 0};                     // zero for a turning motion
    btVector3 turnA{0, 0, 0}, turnB{0, 0, 0};     // how turning counts for the motion
    btVector3 armA{0, 0, 0}, armB{0, 0, 0};       // of a hard joint, from the mass centres to its anchors
    btVector3 pushA, spinA, pushB, spinB;         // what a unit of impulse changes
    float inverse = 0;                            // of the motion's resistance with the softness
    float target = 0;                             // change of the motion that this step wants
    float softness = 0;                           // of a unit of impulse; 0 is rigid
    float repair = 0;                             // motion that puts right where a hard joint went wrong, without speed
    float least = 0, most = 0, impulse = 0;       // newton seconds
    int a = 0, b = 0, slot = 0;                   // bodies in the solver; the joint's memory of this motion
    bool isScaled = false;                        // its bodies count as lighter or heavier
    Joint::State* joint = nullptr;
};

struct Joint::State {
    explicit State(Joint& joint) : joint(joint) {}
    BodyState* own() const;
    BodyState* other() const;   // none for the world, and while there is no such body
    bool isRigid() const;       // its anchors cannot part
    bool isLoose() const;       // its other body is gone or switched off
    void list();                // with its bodies
    void unlist();
    void begin();               // takes the bodies' present turn as the one to keep
    void placeAnchor();         // the automatic one
    void takeSettings();        // changes wake the bodies; what is no number goes back

    Joint& joint;
    Ref<Body> body;
    bool running = false;
    Quaternion frameOwn{1, 0, 0, 0}, frameOther{1, 0, 0, 0}; // the joint's axes in each object's space, or the world's
    BodyState* listedAt[2] = {};
    static constexpr int slots = 20;
    float memory[slots] = {};    // forces of the last step, for a good first guess
    uint32_t used = 0;           // which of them
    btVector3 force{0, 0, 0}, torque{0, 0, 0}; // on the own body
    float arms[2] = {};          // from each body's mass centre to its anchor, metres

    struct Scales { // what all joints have
        float mass = 1, connectedMass = 1, breakForce = 0, breakTorque = 0;
        bool operator==(const Scales&) const = default;
    };
    Scales goodScales;
    ConfigurableSettings goodConfigurable;
    HingeSettings goodHinge;
    SpringSettings goodSpring;
};

// Rows without a limit to their force, of joints that hang together: they are solved exactly, all at once. Going through
// them one by one, a chain would stretch and a held tool would lag.
struct JointBlock {
    std::vector<int> rows;
    std::vector<double> lower; // of their resistance's factors, row by row
    std::vector<int> first;    // of each row's numbers that are not zero
    std::vector<double> change;
};

// The library's solver for contacts, with joints of our own in real units: a row of stiffness k and damper c becomes,
// for a step h, an aim of k/(hk + c) of its error and a softness of 1/(h(hk + c)) that also counts in its resistance.
class JointSolver final : public btSequentialImpulseConstraintSolver {
public:
    std::vector<Joint::State*>* joints = nullptr;
    float wholeStep = 0.02f; // seconds; what is solved may be a part of it

protected:
    btScalar solveGroupCacheFriendlySetup(btCollisionObject** bodies, int bodyCount, btPersistentManifold** manifolds,
                                          int manifoldCount, btTypedConstraint** constraints, int constraintCount,
                                          const btContactSolverInfo& info, btIDebugDraw* draw) override;
    btScalar solveSingleIteration(int iteration, btCollisionObject** bodies, int bodyCount,
                                  btPersistentManifold** manifolds, int manifoldCount, btTypedConstraint** constraints,
                                  int constraintCount, const btContactSolverInfo& info, btIDebugDraw* draw) override;
    btScalar solveGroupCacheFriendlyFinish(btCollisionObject** bodies, int bodyCount,
                                           const btContactSolverInfo& info) override;

private:
    friend struct RowBuilder;
    float solve(JointRow& row);
    float missing(const JointRow& row) const; // of the motion that it wants
    void apply(JointRow& row, float change);
    void gatherBlocks();
    bool factor(JointBlock& block) const;
    template <class Missing> void solve(JointBlock& block, const Missing& missing);
    void repair(float length); // errors of place: they shift the bodies and add nothing to their speed
    std::vector<JointRow> rows;
    std::vector<JointBlock> blocks;
    size_t blockCount = 0; // those in use; the others keep their memory
    std::vector<int> groups, single;
    std::vector<std::pair<btVector3, btVector3>> shifts; // of the solver's bodies, as velocities
};

}
