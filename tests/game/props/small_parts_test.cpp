/*
 * Checks small prop components one at a time: a mover, paths, a snap zone, a hammer, a button and
 * the liquid in a bottle. Each test builds its objects in the fixture's world, changes a position
 * or calls a component as a script or the engine would, lets time pass where needed and compares
 * the outcome. Components that talk to scripts get Lua tables whose functions record calls in
 * globals, which the test reads back through the Vm.
 */
#include "engine/content/content.h"
#include "engine/script/vm.h"
#include "game/props/bottle_water.h"
#include "game/props/joint_helpers.h"
#include "game/props/mjolnir.h"
#include "game/props/rigid_move_helper.h"
#include "game/props/snap_zone_event.h"
#include "game/props/spline_container_helper.h"
#include "tests/support/player.h"
#include "tests/support/script_bus.h"

#include <cmath>

using namespace engine;

namespace {
// The test framework makes a new fixture for each test, so neither objects nor Lua globals carry
// over from one to the next.
struct SmallParts : testing::Test {
    GameWorld world;
    Vm vm;
};
}

TEST_F(SmallParts, AMoverReportsItsArrivalOnceAndReturns) {
    SceneObject& cell = world.box("Cell", {1, 2, 3}, Vector3(0.1f), 1);
    auto& mover = cell.add<RigidMoveHelper>();
    int arrivals = 0;
    mover.afterMove.add([&] { ++arrivals; });
    // Nothing has been moved yet, so this must neither shift the cell nor report an arrival.
    mover.Recover(); // as a script does when it empties a cabinet's cell at the start of the scene
    world.frames(2);
    mover.MoveTo(2.15f);
    float step = world.clock.step;
    // The mover covers 0.06 per step: 2.06, then 2.12, then 2.15 instead of 2.18, because the last
    // step is cut at the target. The fourth step stays there and must not report a second arrival.
    for (float height : {2.06f, 2.12f, 2.15f, 2.15f}) {
        world.simulate(step);
        EXPECT_NEAR(cell.position().y, height, 1e-4f);
    }
    EXPECT_EQ(arrivals, 1);
    mover.MoveTo(0);
    world.simulate(step);
    // Breaks off the move to 0 after one step. Neither the broken move nor the way back may count
    // as an arrival.
    mover.Recover();
    world.run(0.2);
    EXPECT_NEAR(distance(cell.position(), {1, 2, 3}), 0, 1e-5f);
    EXPECT_EQ(arrivals, 1);
}

TEST_F(SmallParts, PathsStayInPlaceWhenTheirTransformsAreReset) {
    SceneObject &all = world.create("Paths"), &first = world.create("Way", &all), &second = world.create("Way", &all);
    all.setPose({1, 2, 3}, euler(0, 90, 0));
    first.setLocalPose({0, 0, 5}, euler(30, 0, 0));
    first.setLocalScale(Vector3(2));
    auto& path = first.add<SplineContainer>();
    auto& other = second.add<SplineContainer>();
    for (float x : {0.0f, 1.0f, 2.0f})
        path.spline.knots.push_back(
            {.position = {x, x * x, 0}, .tangentIn = {-0.3f, 0, 0}, .tangentOut = {0.3f, 0.1f, 0}});
    auto& helper = all.add<SplineContainerHelper>();
    // Both children are called "Way". The name finds the first of them; the second is reached by
    // its index.
    EXPECT_EQ(helper.GetSplineContainer("Way"), &path);
    EXPECT_EQ(helper.GetSplineContainer(1), &other);
    EXPECT_FALSE(helper.GetSplineContainer(-1) || helper.GetSplineContainer(2) || helper.GetSplineContainer("Nowhere"));
    SceneObject& below = world.create("Below", &first); // a path below another one
    below.setLocalPose({1, 0, 0}, euler(0, 0, 45));
    auto& branch = below.add<SplineContainer>();
    branch.spline.knots = {{.position = {0, 0, 0}}, {.position = {0, 1, 0}}};
    // Taken before the helper does anything. Resetting the parent's transform would drag this path
    // along unless its own knots are converted too.
    Vector3 tip = branch.position(1);
    helper.InitSplineContainer();
    std::vector<Vector3> before;
    // There are five places but only three knots, so some lie between knots, where the tangents
    // shape the curve. The parent's scale of 2 and the rotations must therefore go into the
    // tangents as well.
    for (float t : {0.0f, 0.3f, 0.5f, 0.9f, 1.0f}) before.push_back(path.position(t));
    helper.RenormalizeSplineContainer();
    EXPECT_LT(distance(branch.position(1), tip), 0.001f);
    EXPECT_EQ(first.position(), Vector3(0));
    size_t i = 0;
    for (float t : {0.0f, 0.3f, 0.5f, 0.9f, 1.0f}) EXPECT_LT(distance(path.position(t), before[i++]), 0.001f) << t;
}

TEST_F(SmallParts, ZonesReportEnteringAndLeavingItemsToScripts) {
    // The table from told has no fields, so any method looked up in it goes to __index, which
    // returns a function that appends "who.name " to calls. This logs each method call without
    // listing the methods.
    vm.run(R"(calls = ""
        function told(who) return setmetatable({}, {__index = function(_, name) return function(_, ...) calls = calls .. who .. "." .. name .. " " end end}) end
        patient, thing = told("patient"), told("thing"))");
    SceneObject& zone = world.create("Zone");
    auto& bridge = zone.add<ExtensionsBehaviourTree>();
    bridge.SetLuaObject(vm.global("patient").table());
    auto& events = zone.add<SnapZoneEvent>();
    struct {
        PropType kind;
        bool wasThere; // the prop is already in the zone when the level starts
        const char *comes, *goes;
    } cases[] = {{PropType::Stone, false, "thing.on_enter_npc_body ", "thing.on_leave_npc_body "},
                 {PropType::Carrot, false, "", ""},
                 {PropType::GlobeFish, true, "", "patient.set_npc_value_by_treatment thing.on_leave_npc_body "},
                 {PropType::GlobeFish, false, "patient.set_npc_value_by_treatment thing.on_enter_npc_body ",
                  "patient.set_npc_value_by_treatment thing.on_leave_npc_body "}};
    // Returns the calls logged since the last time and empties the log. With withoutSound, one
    // call of the pull-out sound is cut out, 35 characters with its trailing space, so the
    // comparison holds with or without it.
    auto said = [&](bool withoutSound = false) {
        std::string calls = vm.global("calls").text();
        vm.run("calls = ''");
        if (withoutSound)
            if (size_t at = calls.find("thing.play_pull_out_from_npc_sound "); at != std::string::npos)
                calls.erase(at, 35);
        return calls;
    };
    for (auto& c : cases) {
        SceneObject& thing = world.create("Thing", &zone);
        thing.add<PropItem>().propType = c.kind;
        thing.add<ExtensionsBehaviourTree>().SetLuaObject(vm.global("thing").table());
        // Tells the zone that the prop was there from the start. The snap that follows must then
        // stay silent, while taking the prop out is still reported.
        if (c.wasThere) events.OnStartEventDIS();
        events.OnPropSnapEvent();
        EXPECT_EQ(said(), c.comes) << int(c.kind);
        events.OnPropDetachEvent();
        EXPECT_EQ(said(true), c.goes) << int(c.kind);
        thing.destroyNow();
        // Drops anything logged while the prop was destroyed, so that the next case starts with an
        // empty log.
        said();
    }
    events.OnPropSnapEvent();
    events.OnPropDetachEvent();
    events.OnPropLeaveEar(true);
    EXPECT_EQ(said(), "") << "the zone was empty";
}

TEST_F(SmallParts, AHammerChargesAboveTheHeadAndStrikesAPatientOnce) {
    SceneObject &head = world.create("IKHMDTarget"), &surround = world.create("Thunder");
    // Nothing here hands the head to the hammer. The heights below count from this 1.6: a hand at
    // 2 is high enough to charge, one at 1.7 is not.
    head.setPosition({0, 1.6f, 0});
    surround.setActive(false);
    Hestan::Grabbable& item = world.item("Hammer", {0, 1, 0});
    TestHand hand(world, Hestan::ControllerHand::Right, {0, 1, 0});
    auto& hammer = item.object().add<MjolnirHelper>();
    hammer.grabbable = &item;
    hammer.ThunderSurroundEffect = surround;
    hand.grab();
    SceneObject &container = world.create("b_00001_1_container(Clone)"),
                &figure = world.create("b_00001_1", &container);
    vm.run(
        "struck, off = 0, 0 patient = {} function patient:struck_by_lightning() struck = struck + 1 end function patient:struck_by_lightning_off() off = off + 1 end");
    // The script table sits on the figure, while the collider that is hit is another child of the
    // container. The hammer has to get from one to the other.
    figure.add<ExtensionsBehaviourTree>().SetLuaObject(vm.global("patient").table());
    SceneObject& belly = world.box("Belly", {0, 2.2f, 0.4f}, Vector3(0.2f));
    belly.setParent(&container);
    belly.setLayer(27);
    Collider& part = *belly.get<BoxCollider>();
    auto lift = [&](float height, double seconds) {
        hand.moveTo({0, height, 0}, 0.1);
        world.run(seconds);
    };
    // Two stretches of 2.7 s add up to more than the charge needs, but the drop between them must
    // discard the first. The 0.4 s added later complete the second at a little over 3 s.
    lift(2, 2.7);
    lift(1.7f, 0.1); // too low, so the charging starts again
    lift(2, 2.7);
    hammer.onTriggerEnter(part);
    EXPECT_FALSE(surround.isActive() || hammer.IsElectric);
    lift(2, 0.4);
    EXPECT_TRUE(surround.isActive());
    hammer.onTriggerEnter(part);
    // A second contact during the same shock must not strike again.
    hammer.onTriggerEnter(part);
    EXPECT_EQ(vm.global("struck").whole(), 1);
    world.clock.scale = 0; // the hand points at a menu while the game is paused
    // Down to 1.5 and back, as in the move that ends the shock below, but with the clock stopped
    // it must have no effect.
    hand.moveTo({0, 1.5f, 0}, 0.1);
    hand.moveTo({0, 2, 0}, 0.1);
    world.clock.scale = 1;
    EXPECT_EQ(vm.global("off").whole(), 0);
    lift(1.5f, 0.1); // away from the patient
    EXPECT_EQ(vm.global("off").whole(), 1);
    // The charge has outlasted the drop, so this contact starts a new shock, and disabling the
    // hammer must end it without waiting for a frame.
    lift(2, 0.1);
    hammer.onTriggerEnter(part);
    hammer.setEnabled(false);
    EXPECT_EQ(vm.global("off").whole(), 2) << "disabling the hammer ends the patient's shock";
    EXPECT_FALSE(surround.isActive());
    hammer.setEnabled(true);
    lift(2, 3.2);
    EXPECT_TRUE(surround.isActive());
    lift(2, 10);
    EXPECT_FALSE(surround.isActive()) << "the charge ends and doesn't start again at once";
}

TEST_F(SmallParts, AButtonStaysWithinItsTravel) {
    SceneObject& cap = world.create("Cap");
    cap.setPosition({0.1f, 1, 0.2f});
    auto& lock = cap.add<JointHelperButton>();
    lock.LockXPosition = lock.LockZPosition = true;
    struct {
        // The rest height is 1 and the lowest is 0.972, a travel of 28 mm. A push to 0.95 stops
        // there, a pull to 1.1 returns to 1, and 0.99 is kept while x and z go back to their
        // locked values.
        Vector3 pushed, kept;
    } cases[] = {{{0.1f, 0.95f, 0.2f}, {0.1f, 0.972f, 0.2f}},
                 {{0.1f, 1.1f, 0.2f}, {0.1f, 1, 0.2f}},
                 {{0.2f, 0.99f, 0.19f}, {0.1f, 0.99f, 0.2f}}};
    for (auto& c : cases) {
        cap.setPosition(c.pushed);
        world.frames(1);
        EXPECT_LT(distance(cap.position(), c.kept), 1e-5f);
    }
    lock.LockXPosition = lock.LockZPosition = false;
    cap.setPosition({0, 0, 0});
    world.frames(1);
    EXPECT_EQ(cap.position(), Vector3(0)) << "without a lock nothing limits it";
}

TEST_F(SmallParts, TheLiquidInABottleSettlesAfterAPause) {
    content().addFolder(SOURCE_FOLDER "/content");
    SceneObject& bottle = world.create("Bottle");
    auto mesh = make<Mesh>();
    mesh->vertices = {{-0.02f, 0, 0}, {0.02f, 0, 0}, {0, 0.1f, 0}};
    mesh->setTriangles({0, 1, 2});
    bottle.add<MeshRenderer>().setSharedMesh(mesh);
    bottle.get<MeshRenderer>()->setSharedMaterial(&Material::standard());
    auto& water = bottle.add<bottlewater>();
    world.frames(2);
    auto wobble = [&] {
        // Absolute values, so that wobbles of opposite sign can't cancel out.
        return std::abs(water.material->getFloat("_WobbleX")) + std::abs(water.material->getFloat("_WobbleZ"));
    };
    float largest = 0;
    for (int i = 0; i < 72; ++i) {
        // The bottle swings 10 cm to each side, almost six times within this second.
        bottle.setPosition({0.1f * std::sin(float(i) * 0.5f), 0, 0});
        world.frame(1 / 72.0f);
        largest = std::max(largest, wobble());
    }
    EXPECT_GT(largest, 0.005f);
    // Frames without any passing time: a speed found by dividing by the time step would become NaN
    // here and could stay in the wobble for good.
    world.clock.scale = 0;
    world.frames(10);
    world.clock.scale = 1;
    world.run(12);
    EXPECT_LT(wobble(), 0.001f); // fails for NaN as well
    EXPECT_NEAR(water.height, 0.1f, 1e-4f);
    bottle.setRotation(euler(0, 0, 90));
    water.full = 0.5f;
    world.frames(1);
    // Lying on its side, the triangle is as high as its base is wide, 0.02 + 0.02 = 0.04. The
    // height is the extent of the turned mesh, and setting full to 0.5 doesn't halve it.
    EXPECT_NEAR(water.height, 0.04f, 1e-4f);
}
