/*
 * Drives the physics components from a script and lets the script check the results with its own
 * asserts. Afterwards the world runs for a moment with the objects that the script created.
 */
#include "engine/script/vm.h"
#include "tests/engine/physics/scenes.h"

using namespace engine;

TEST(PhysicsScripts, CreateBodiesApplyForcesAndRunQueries) {
    PhysicsWorld world;
    Vm vm;
    // The numbers follow from the crate: an impulse of 4 on a mass of 2 gives a speed of 2, and
    // the ray from y = 9 meets the top at 5 + 0.5 after 3.5. A mass of 0 must raise an error and
    // leave the old value.
    vm.run(R"(
        crate = engine.Create("Crate")
        crate.position = engine.Vector3(0, 5, 0)
        local box = crate:AddComponent("engine.BoxCollider")
        box.size = engine.Vector3(2, 1, 1)
        body = crate:AddComponent("engine.Body")
        body.mass = 2
        body.usesGravity = false
        body:AddForce(engine.Vector3(4, 0, 0), engine.ForceMode.Impulse)
        assert(body.velocity.x == 2)
        assert(not pcall(function() body.mass = 0 end) and body.mass == 2)
        local hit = engine.Space.Ray(engine.Vector3(0, 9, 0), engine.Vector3(0, -1, 0))
        assert(hit.collider == box and math.abs(hit.distance - 3.5) < 0.001)
        assert(#engine.Space.OverlapSphere(engine.Vector3(0, 5, 0), 1) == 1)
        local hinge = crate:AddComponent("engine.HingeJoint")
        hinge.useLimits, hinge.maxLimit = true, 30
        hinge.axis = engine.Vector3(0, 1, 0)
        local joint = crate:AddComponent("engine.ConfigurableJoint")
        joint.slerpDrive.spring = 500
        joint.xMotion = engine.JointMotion.Locked
        assert(joint.slerpDrive.spring == 500)
    )");
    world.run(0.2);
    // Neither the script nor the steps with both joints may have logged anything.
    EXPECT_TRUE(world.lines.empty());
}
