#pragma once

#include "engine/physics/joint.h"

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

namespace engine {

struct BodyState;

// One motion between two bodies that a joint rules: along or about an axis.
struct JointRow {
    btVector3 along{0, 0, 0};                     // zero for a turning motion
    btVector3 turnA{0, 0, 0}, turnB{0, 0, 0};     // how turning counts for the motion
    btVector3 pushA, spinA, pushB, spinB;         // what a unit of impulse changes
    float inverse = 0;                            // of the motion's resistance with the softness
    float target = 0;                             // change of the motion that this step wants
    float softness = 0;                           // of a unit of impulse; 0 is rigid
    float least = 0, most = 0, impulse = 0;       // newton seconds
    int a = 0, b = 0, slot = 0;                   // bodies in the solver; the joint's memory of this motion
    Joint::State* joint = nullptr;
};

struct Joint::State {
    explicit State(Joint& joint) : joint(joint) {}
    BodyState* own() const;
    BodyState* other() const;   // none for the world, and while there is no such body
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
    float memory[slots] = {};    // impulses of the last step, for a good first guess
    uint32_t used = 0;           // which of them
    btVector3 force{0, 0, 0}, torque{0, 0, 0}; // on the own body

    struct Scales { // what all joints have
        float mass = 1, connectedMass = 1, breakForce = 0, breakTorque = 0;
        bool operator==(const Scales&) const = default;
    };
    Scales goodScales;
    ConfigurableSettings goodConfigurable;
    HingeSettings goodHinge;
    SpringSettings goodSpring;
};

// The library's solver for contacts, with joints of our own in real units: a row of stiffness k and damper c becomes,
// for a step h, an aim of k/(hk + c) of its error and a softness of 1/(h(hk + c)) that also counts in its resistance.
class JointSolver final : public btSequentialImpulseConstraintSolver {
public:
    std::vector<Joint::State*>* joints = nullptr;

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
    std::vector<JointRow> rows;
};

}
