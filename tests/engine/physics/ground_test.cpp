/*
 * Builds small scenes in a fresh PhysicsWorld, lets them run for some simulated time, and compares
 * where the bodies ended up or how fast they moved with fixed bounds. Bodies get their shape and
 * pose first, then their velocities, and the world runs last. Helpers make pens, wheeled carts,
 * stacks and an undamped lamp. Random poses come from a generator that starts from the same seed
 * wherever one is made, so no case depends on those before it. Stacks and plates are woken before
 * each frame, because sleep would hide a slow drift.
 */
#include "engine/physics/teleport.h"
#include "engine/physics/wheel.h"
#include "tests/engine/physics/scenes.h"

using namespace engine;

// Items on a surface don't fall through it, thrown items stop at it, and stuck items come out.
namespace {

// Selects the collider that `pen` builds, so that one scene can run with three shapes of nearly
// the same size. The failure trace prints it as a number, with Capsule as 0.
enum class Form { Capsule, Rod, Hull };

// A pen, 14 cm long and 1 cm thick, along its own y axis.
SceneObject& pen(PhysicsWorld& world, Form form, const Pose& pose) {
    SceneObject& object = world.at(pose.position, "Pen");
    object.setRotation(pose.rotation);
    if (form == Form::Capsule) {
        auto& capsule = object.add<CapsuleCollider>();
        capsule.setRadius(0.005f);
        capsule.setHeight(0.14f);
    } else if (form == Form::Rod) {
        object.add<BoxCollider>().setSize({0.01f, 0.14f, 0.01f});
    } else {
        auto mesh = make<PointSurface>();
        // Two rings of six corners, the lower one first, make a six-sided prism: corners 0 to 5
        // are at y = -0.07 and corners 6 to 11 at y = 0.07.
        for (float y : {-0.07f, 0.07f})
            for (int i = 0; i < 6; ++i)
                mesh->corners.push_back(
                    {0.005f * std::cos(float(i) * pi / 3), y, 0.005f * std::sin(float(i) * pi / 3)});
        // Names each corner once. As triangles these are two in each ring and none along the
        // sides, so the corners give the pen its form, not a closed skin.
        mesh->indices = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
        object.add<MeshCollider>().setMesh(mesh);
    }
    Body& body = bodyOf(world.addBody(object, 0.02f));
    // The fastest case below spins at up to 30 radians a second about each axis. A limit far below
    // that would slow the pens and make the case milder.
    body.setMaxAngularVelocity(50);
    return object;
}

// Random numbers that are the same in each run.
struct Chance {
    uint32_t state = 12345;
    float operator()(float low, float high) {
        // Unsigned arithmetic wraps at 32 bits, which is part of the generator. From 12345 the
        // first state is 87628868.
        state = state * 1664525 + 1013904223;
        // The upper 24 bits fit into a float exactly. The first state gives 342300 / 16777216,
        // about 0.0204, so a first call with 0 and 360 returns about 7.3.
        return low + (high - low) * float(state >> 8) / float(1 << 24);
    }
};

}

TEST(Ground, PensDoNotFallThroughTables) {
    struct Case {
        const char* what;
        float thickness, height, speed, turning; // metres, metres a second, radians a second
        bool upright;
    };
    // The speeds are high for the thickness: at 12 m/s a pen crosses the 1 cm tray in less than a
    // millisecond, and at 25 m/s it crosses 2 cm in 0.8 milliseconds.
    for (auto& c : std::vector<Case>{{"dropped on a tray", 0.01f, 0.5f, 0, 5, false},
                                     {"thrown on a table", 0.04f, 0.3f, 3, 15, false},
                                     {"hurled on a tray", 0.01f, 0.5f, 12, 30, false},
                                     {"point first from just above", 0.01f, 0.05f, 0, 0, true},
                                     {"point first from 2 m", 0.02f, 2, 0, 0, true},
                                     {"point first at 25 m/s", 0.02f, 0.5f, 25, 0, true}})
        for (Form form : {Form::Capsule, Form::Rod, Form::Hull}) {
            SCOPED_TRACE(std::string(c.what) + ", form " + std::to_string(int(form)));
            PhysicsWorld world;
            // The centre lies half the thickness below 1, so the upper side is at y = 1 in each
            // case and the check below needs no thickness.
            world.box({14, c.thickness, 14}, {0, 1 - c.thickness / 2, 0}, 0, "Top");
            Chance chance;
            std::vector<SceneObject*> pens;
            for (int i = 0; i < 64; ++i) {
                // An 8 by 8 grid from -5 to 4.8, well inside the edges at 7. The 1.07 includes
                // half a pen's length, so the lower tip of an upright pen starts `height` above
                // the top.
                Vector3 at(float(i % 8) * 1.4f - 5, 1.07f + c.height, float(i / 8) * 1.4f - 5);
                // Upright pens lean by up to 2 degrees about two axes, so they land on their tip
                // and then topple.
                Quaternion turn = c.upright ? euler(chance(-2, 2), 0, chance(-2, 2))
                                            : euler(chance(0, 360), chance(0, 360), chance(0, 360));
                Body& body = bodyOf(*pens.emplace_back(&pen(world, form, {at, turn})));
                body.setVelocity({0, -c.speed, 0});
                body.setAngularVelocity(
                    {chance(-c.turning, c.turning), chance(-c.turning, c.turning), chance(-c.turning, c.turning)});
            }
            world.run(2);
            int through = 0;
            // A pen may roll over the edge and drop outside. Only those that are below the upper
            // side and still within the top's outline went through it.
            for (SceneObject* thrown : pens)
                through += thrown->position().y < 1 &&
                           std::max(std::abs(thrown->position().x), std::abs(thrown->position().z)) < 7;
            EXPECT_EQ(through, 0);
        }
}

// When one corner of a card touches the table, the card turns about it and swings the others into the table.
TEST(Ground, CardsDoNotFallThroughTables) {
    for (float thickness : {0.001f, 0.002f})
        for (float speed : {0.0f, 8.0f}) {
            SCOPED_TRACE(std::to_string(thickness) + " m thick, at " + std::to_string(speed) + " m/s");
            PhysicsWorld world;
            world.box({14, 0.02f, 14}, {0, 0.99f, 0}, 0, "Top");
            Chance chance;
            std::vector<SceneObject*> cards;
            for (int i = 0; i < 64; ++i) {
                // Cards start 0.6 m above the upper side, which is at y = 1, and at least 2 m from
                // the nearest edge.
                Vector3 at(float(i % 8) * 1.4f - 5, 1.6f, float(i / 8) * 1.4f - 5);
                SceneObject& card = *cards.emplace_back(&world.box({0.1f, thickness, 0.15f}, at, 0.02f, "Card"));
                card.setRotation(euler(chance(0, 360), chance(0, 360), chance(0, 360)));
                bodyOf(card).setVelocity({0, -speed, 0});
                bodyOf(card).setAngularVelocity({chance(-9, 9), chance(-9, 9), chance(-9, 9)});
            }
            world.run(2);
            // There is no exception for the edge, unlike with the pens: a card that slides off the
            // top fails too.
            for (SceneObject* card : cards) EXPECT_GT(card->position().y, 1);
        }
}

TEST(Ground, NeedlesDoNotFallThroughTriangles) {
    for (int i = 0; i < 8; ++i) {
        PhysicsWorld world;
        // Two triangles share the diagonal from corner 1 to corner 2 and form a flat square
        // without thickness. Both are wound the same way round, so their normals agree.
        auto plane = make<PointSurface>(std::vector<Vector3>{{-5, 0, -5}, {-5, 0, 5}, {5, 0, -5}, {5, 0, 5}},
                                        std::vector<uint32_t>{0, 1, 2, 2, 1, 3});
        world.at({0, 0, 0}).add<MeshCollider>().setMesh(plane);
        SceneObject& needle = world.box({0.03f, 0.001f, 0.001f}, {0.5f, 0.3f, 0.3f}, 0.01f);
        // Eight different attitudes. The added 10 degrees keep the first needle, whose other
        // angles are 0, from starting level.
        needle.setRotation(euler(float(i) * 50, float(i) * 70, float(i) * 20 + 10));
        world.run(2);
        EXPECT_GT(needle.position().y, 0) << i;
    }
}

TEST(Ground, ArrowsStopAtThinWalls) {
    for (float speed : {5.0f, 25.0f, 60.0f}) {
        SCOPED_TRACE(speed);
        PhysicsWorld world;
        // The wall reaches from z = 4.99 to z = 5.01. At 60 m/s an arrow would cross it in a third
        // of a millisecond.
        world.box({10, 10, 0.02f}, {0, 0, 5}, 0, "Wall");
        std::vector<SceneObject*> arrows;
        for (int i = 0; i < 40; ++i) {
            // The quarter turn about x lays the pen's long axis along z, so it flies point first.
            // Starts are 1.3 cm apart, from z = 3 to about 3.51, so that the arrows meet the wall
            // at different moments within a step.
            SceneObject& arrow = *arrows.emplace_back(&pen(
                world, Form::Capsule, {{float(i % 8) - 4, float(i / 8) - 2, 3 + float(i) * 0.013f}, euler(90, 0, 0)}));
            // Without gravity the arrows fly straight and can't drop below the wall's lower edge.
            bodyOf(arrow).setUsesGravity(false);
            bodyOf(arrow).setVelocity({0, 0, speed});
        }
        world.run(1);
        // The centre must stay in front of the wall's middle plane. A tip that enters the wall a
        // little is no failure.
        for (SceneObject* arrow : arrows) EXPECT_LT(arrow->position().z, 5);
    }
}

// A limb that was pressed into the floor by more than half comes out on top again.
TEST(Ground, BodiesInsideAnotherComeOutOnTheNearestSide) {
    for (float depth : {0.02f, 0.06f, 0.1f}) { // metres from the surface to the limb's centre
        SCOPED_TRACE(depth);
        PhysicsWorld world;
        world.floor();
        SceneObject& limb = world.at({3, -depth, 2}, "Limb");
        // The limb lies 10 degrees from level, so the centres of its round ends are about 2.6 cm
        // above and below its middle. At a depth of 0.06 the higher end still looks out of the
        // floor by about 1.6 cm, while at 0.1 the whole limb is below it.
        limb.setEulerAngles({0, 0, 80});
        auto& form = limb.add<CapsuleCollider>();
        form.setRadius(0.05f);
        form.setHeight(0.4f);
        world.addBody(limb, 3);
        world.run(2);
        // Lying on its side, the limb rests with its centre one radius above the floor.
        EXPECT_NEAR(limb.position().y, 0.05f, 0.01f);
        // It must rise more or less straight up, and not be flung away while it is pushed out.
        EXPECT_LT(distance(limb.position(), {3, 0, 2}), 0.3f);
    }
}

// A gun can get stuck in a table when the hand jumps. The table then pushes the barrel upwards and the grip downwards.
TEST(Ground, GunsStuckInATableComeOut) {
    PhysicsWorld world;
    Chance chance;
    std::vector<SceneObject*> guns;
    for (int i = 0; i < 40; ++i) {
        // Tables are 1 m wide and 2 m apart, so each gun has its own. Each table reaches from y =
        // 0.985 to 1.015.
        Vector3 at(float(i % 8) * 2 - 8, 1, float(i / 8) * 2 - 5);
        world.box({1, 0.03f, 1}, at, 0, "Top");
        // The barrel's centre is at most 5 cm from the table's middle, so guns start at varied
        // depths and with the grip on either side.
        SceneObject& gun = *guns.emplace_back(&world.at(at + Vector3(0, chance(-0.05f, 0.05f), 0), "Gun"));
        gun.setRotation(euler(chance(0, 360), chance(0, 360), chance(0, 360)));
        gun.add<BoxCollider>().setSize({0.03f, 0.04f, 0.18f});
        // The grip is a child with its own collider, while only the gun gets a body. The two parts
        // can therefore be pushed in opposite directions but must move together.
        auto& grip = world.create("Grip", &gun).add<BoxCollider>();
        grip.object().setLocalPose({0, -0.06f, -0.06f}, noRotation);
        grip.setSize({0.025f, 0.1f, 0.04f});
        world.addBody(gun, 0.3f);
    }
    world.run(2);
    int stuck = 0;
    for (SceneObject* gun : guns) {
        bool isAbove = false, isBelow = false;
        for (Collider* part : gun->allInChildren<Collider>()) {
            // Tests each part by the centre of its bounds. A gun that slipped out below the table
            // counts as free, as long as both parts are on that side.
            float high = part->bounds().center.y;
            (high > 1 ? isAbove : isBelow) = true;
            // The table's half thickness is 1.5 cm, so a part whose centre is within 2 cm of the
            // middle is still in it or nearly so.
            stuck += std::abs(high - 1) < 0.02f;
        }
        // Parts on opposite sides mean that the gun straddles the table. One gun can add up to 3
        // to the count, which doesn't matter as 0 is expected.
        stuck += isAbove && isBelow;
    }
    EXPECT_EQ(stuck, 0);
}

TEST(Ground, JumpingBodiesPushNothing) {
    struct Case {
        const char* what;
        bool isAnnounced, isDriven; // true if `markTeleported` is called; true if `moveTo` drives the hand
    };
    for (auto& c : std::vector<Case>{{"a tracked hand moves", false, false},
                                     {"a written hand jumps", true, false},
                                     {"a driven hand jumps", true, true}}) {
        SCOPED_TRACE(c.what);
        PhysicsWorld world;
        world.floor();
        SceneObject &rig = world.at({0, 0, 0}, "Rig"), &hand = world.box({0.1f, 0.1f, 0.1f}, {0, 0.1f, 0}, 1, "Hand");
        hand.setParent(&rig);
        bodyOf(hand).setKinematic(true);
        // The glass begins at x = 0.051 and the hand ends at 0.05. The gap of 1 mm keeps them
        // apart at first, but any sweep to the right hits the glass.
        SceneObject& glass = world.box({0.05f, 0.1f, 0.05f}, {0.076f, 0.05f, 0}, 0.2f, "Glass");
        world.run(0.5);
        // Asks for the place where the hand already is. The request is made before the rig jumps,
        // and the hand must still end at 0.4 instead of being drawn back to it.
        if (c.isDriven) bodyOf(hand).moveTo({0, 0.1f, 0});
        rig.setPosition({0.4f, 0, 0}); // to the other side of the glass
        // Called after the new position is written. Without the call the same change counts as
        // motion: 0.4 m in a frame of 0.02 s is 20 m/s, which knocks the glass away.
        if (c.isAnnounced) markTeleported(rig);
        float fastest = 0;
        for (int i = 0; i < 10; ++i) {
            world.frames(1, 0.02f);
            // Keeps the peak, since a glass that was hit may have slowed down again by the last
            // frame.
            fastest = std::max(fastest, length(bodyOf(glass).velocity()));
        }
        EXPECT_NEAR(hand.position().x, 0.4f, 1e-3f);
        if (c.isAnnounced) EXPECT_LT(fastest, 0.01f);
        else EXPECT_GT(fastest, 3);
    }
}

namespace {
// A box of 100 kg on two rows of wheels. The wheels are children of the box, and `wheels` points
// to their colliders so that a test can tune them after construction.
struct Cart {
    // `wheelCount` must be even and at least 4, because the spacing divides by `wheelCount / 2 -
    // 1`.
    Cart(PhysicsWorld& world, const Pose& pose, int wheelCount = 4)
        : object(world.box({0.8f, 0.2f, 1.4f}, pose.position, 100, "Cart")) {
        object.setRotation(pose.rotation);
        for (int i = 0; i < wheelCount; ++i) {
            auto& wheel = world.create("Wheel", &object).add<WheelCollider>();
            wheel.object().setLocalPose(Vector3(0), noRotation);
            // Odd wheels are at positive x, even ones at negative x, and each pair shares a z from
            // -0.6 to 0.6. With 8 wheels, wheel 2 is at 1.2 * 1 / 3 - 0.6 = -0.2.
            wheel.center = {i & 1 ? 0.4f : -0.4f, 0, 1.2f * float(i / 2) / float(wheelCount / 2 - 1) - 0.6f};
            wheel.radius = 0.2f;
            wheel.suspensionDistance = 0.2f;
            wheel.suspensionSpring = 5000;
            wheel.suspensionDamper = 500;
            wheel.mass = 5;
            wheels.push_back(&wheel);
        }
    }
    // Sets both torques on each wheel, so a call with a brake alone also ends an earlier drive.
    void all(float motor, float brake) {
        for (auto* wheel : wheels) wheel->motorTorque = motor, wheel->brakeTorque = brake;
    }
    SceneObject& object;
    std::vector<WheelCollider*> wheels;
};
}

TEST(Ground, BrakedCartsStayInPlace) {
    for (float heading : {0.0f, 90.0f, 30.0f}) { // downhill, across, diagonally
        SCOPED_TRACE(heading);
        PhysicsWorld world;
        Quaternion slope = euler(10, 0, 0);
        // Moves the box half its height along its own downward direction, so the upper side passes
        // through the origin at any tilt.
        world.box({40, 1, 40}, slope * Vector3(0, -0.5f, 0), 0, "Slope").setRotation(slope);
        // The heading is applied within the slope's frame, so the cart stays parallel to the
        // surface. At 0.35 m it is within reach of the wheels, which extend to 0.4 m below its
        // centre.
        Cart cart(world, {slope * Vector3(0, 0.35f, 0), slope * euler(0, heading, 0)});
        cart.all(0, 200);
        world.run(3);
        // The place is taken after 3 seconds of settling, so only creep during the next 20 seconds
        // counts.
        Vector3 stopped = cart.object.position();
        world.run(20);
        EXPECT_LT(distance(cart.object.position(), stopped), 0.005f);
    }
}

TEST(Ground, CartsComeToRestOnTheirSpringsAfterABump) {
    struct Case {
        int wheels;
        float width;
    };
    for (auto [wheels, width] : {Case{4, 0.8f}, {4, 0.3f}, {8, 0.8f}}) {
        SCOPED_TRACE(std::to_string(wheels) + " wheels, " + std::to_string(width) + " metres");
        PhysicsWorld world;
        world.box({40, 1, 40}, {0, -0.5f, 0}, 0, "Road");
        Cart cart(world, {{0, 0.35f, 0}}, wheels);
        cart.object.get<BoxCollider>()->setSize({width, 0.2f, 1.4f});
        // Brings the wheels in with the narrower box: at a width of 0.3 they move from 0.4 to 0.15
        // on each side, which makes the cart easier to tip.
        for (auto* wheel : cart.wheels) wheel->center.x *= width / 0.8f, wheel->suspensionSpring = 7500;
        cart.all(0, 200);
        world.run(3);
        // The bump: a turn about x and z at once, which loads the springs unevenly.
        bodyOf(cart.object).setAngularVelocity({0.5f, 0, 1});
        world.run(5);
        EXPECT_LT(length(bodyOf(cart.object).angularVelocity()), 0.01f);
        // Wheel radius plus suspension travel, less the compression under each wheel's share of
        // the weight. Four wheels give 0.4 - 981 / 4 / 7500 = 0.367, and eight give 0.384.
        EXPECT_NEAR(cart.object.position().y, 0.2f + 0.2f - 100 * 9.81f / float(wheels) / 7500, 0.003f);
    }
}

TEST(Ground, BrakedCartsStayOnAFerryThatIsMovedInFrames) {
    for (float rate : {30.0f, 72.0f, 144.0f}) {
        SCOPED_TRACE(rate);
        PhysicsWorld world;
        SceneObject& ferry = world.box({4, 0.1f, 4}, {0, -0.05f, 0}, 5, "Ferry");
        bodyOf(ferry).setKinematic(true);
        Cart cart(world, {{0, 0.35f, 0}});
        cart.all(0, 200);
        world.run(1);
        float furthest = 0;
        for (float time = 0; time < 3; time += 1 / rate) { // 2 metres to the right, smoothly
            // Follows a cosine from 0 to 2 m, so the ferry starts and stops gently. Its top speed
            // is pi / 3, about 1.05 m/s, or 3.5 cm in a frame at 30 frames per second.
            ferry.setPosition({1 - std::cos(time / 3 * pi), -0.05f, 0});
            world.frames(1, 1 / rate);
            furthest = std::max(furthest, std::abs(cart.object.position().x - ferry.position().x));
        }
        EXPECT_LT(furthest, 0.05f);
    }
}

TEST(Ground, CartsWeighOnWhatTheyStandOn) {
    PhysicsWorld world;
    // The ball lies at x = 0.4, z = 1.81, 1 cm from the middle of a front wheel at 1.2 + 0.6 =
    // 1.8.
    SceneObject &plank = world.box({1.5f, 0.1f, 6}, {0, -0.05f, 0}, 30, "Seesaw"),
                &ball = world.ball(0.03f, {0.4f, 0.03f, 1.81f}, 0.05f);
    auto& hinge = plank.add<HingeJoint>();
    hinge.useLimits = true;
    hinge.minLimit = -10, hinge.maxLimit = 10;
    Cart cart(world, {{0, 0.35f, 1.2f}});
    cart.all(0, 200);
    float fastest = 0;
    for (int i = 0; i < 100; ++i) world.frames(1), fastest = std::max(fastest, length(bodyOf(ball).velocity()));
    // The plank must lie against a limit of its hinge, which happens only if the wheels pass the
    // cart's weight on to it. The angle has no sign, so either limit would do.
    EXPECT_NEAR(angle(plank.up(), up), 10, 0.5f);
    EXPECT_LT(fastest, 5); // it was below a tyre, and rolls down
}

TEST(Ground, FreeWheelsSlowDown) {
    PhysicsWorld world;
    world.box({400, 1, 400}, {0, -0.5f, 0}, 0, "Road");
    Cart cart(world, {{0, 0.35f, 0}});
    cart.all(5, 0);
    world.run(4);
    float fast = length(bodyOf(cart.object).velocity());
    EXPECT_GT(fast, 2);
    cart.all(0, 0);
    world.run(6);
    EXPECT_LT(length(bodyOf(cart.object).velocity()), fast - 0.5f);

    bodyOf(cart.object).setUsesGravity(false); // lifted off the road
    cart.object.setPosition({0, 5, 0});
    bodyOf(cart.object).setVelocity(Vector3(0));
    cart.all(5, 0);
    world.run(30);
    float spin = cart.wheels[0]->rpm();
    world.run(10);
    // Under a constant torque and without a limit, 10 seconds more after 30 would add about a
    // third to the speed.
    EXPECT_LT(cart.wheels[0]->rpm(), spin * 1.02f); // the wheels' speed has a limit
    cart.all(0, 0);
    world.run(10);
    EXPECT_LT(cart.wheels[0]->rpm(), spin * 0.2f);
}

TEST(Ground, GrowingCharactersMakeRoomForThemselves) {
    struct Case {
        const char* what;
        float ceiling, feet, height; // height of the ceiling and of the feet, and the capsule's final length
    };
    for (auto& c : std::vector<Case>{{"onto a loft", 5, -0.55f, 1.6f}, // pulled up over the edge, with hanging legs
                                     {"under a low roof", 1, -0.55f, 0.5f},
                                     {"from a rope to a low room", 1.5f, 0.01f, 1.05f}}) {
        SCOPED_TRACE(c.what);
        PhysicsWorld world;
        // The loft's upper side is at y = 0 and the roof's lower side at `ceiling`, so the free
        // height equals `ceiling`.
        world.box({4, 0.1f, 4}, {0, -0.05f, 0}, 0, "Loft"); // high above the ground
        world.box({4, 0.1f, 4}, {0, c.ceiling + 0.05f, 0}, 0, "Roof");
        SceneObject& player = world.at({0, c.feet, 0}, "Player");
        auto& capsule = player.add<CharacterCapsule>();
        capsule.setRadius(0.2f);
        capsule.setHeight(0.5f);
        // The short capsule reaches from 0.56 to 1.06 above the feet. With the feet at -0.55 it
        // starts 1 cm above the loft, although the legs hang below.
        capsule.setCenter({0, 0.81f, 0});
        world.frames(1);
        // At 1.6 m the capsule would reach down to 1 cm above the feet, and so through the loft.
        // The expected 1.05 is halfway between 0.5 and 1.6: it fits below 1.5 m but not below 1 m,
        // where the length stays at 0.5.
        capsule.setHeight(1.6f);
        for (int i = 0; i < 50; ++i) {
            capsule.move({0, -0.02f, 0});
            world.frames(1);
            // Checked from the first frame on, so the player must be lifted at once. A failure
            // ends the whole test, including the cases that remain.
            ASSERT_NEAR(player.position().y, 0, 0.02f) << i;
        }
        EXPECT_TRUE(capsule.isGrounded());
        EXPECT_NEAR(2 * capsule.bounds().extents.y, c.height, 0.01f);
        EXPECT_NEAR(capsule.bounds().min().y, 0, 0.01f); // on the loft, not through it
        player.setPosition({10, 0, 0});                  // without a ceiling, the player stands at full height
        // The full height must come back without another `setHeight`, so the shortened capsule has
        // to keep the length it was asked for.
        capsule.move({0, -0.02f, 0});
        EXPECT_NEAR(2 * capsule.bounds().extents.y, 1.6f, 0.01f);
    }
}

namespace {
// Stacks boxes without gaps, with `at` as the middle of the lowest box's underside. At a size of
// 0.1 the third box has its centre at 0.25.
std::vector<SceneObject*> stack(PhysicsWorld& world, int count, Vector3 at, float size = 0.1f) {
    std::vector<SceneObject*> boxes;
    for (int i = 0; i < count; ++i)
        boxes.push_back(&world.box(Vector3(size), at + Vector3(0, size * (float(i) + 0.5f), 0), 0.5f));
    return boxes;
}
// Adds a swinging lamp. Its joint makes the engine simulate in substeps, which must not disturb stacks.
void addSwingingLamp(PhysicsWorld& world) {
    SceneObject& lamp = world.ball(0.1f, {-8, 3, 0}, 1, "Lamp");
    auto& joint = lamp.add<ConfigurableJoint>();
    joint.setMotions(JointMotion::Locked, JointMotion::Free);
    // The lamp hangs 1 m below its anchor and swings about a point at y = 4. Without damping it
    // keeps moving for the whole test.
    joint.setAnchor({0, 1, 0});
    bodyOf(lamp).setDamping(0);
    bodyOf(lamp).setVelocity({1, 0, 0});
}
}

TEST(Ground, StacksStandWhileTheyAreKeptAwake) {
    for (int count : {6, 10})
        for (bool withLamp : {false, true}) {
            SCOPED_TRACE(std::to_string(count) + (withLamp ? " beside a swinging lamp" : ""));
            PhysicsWorld world;
            world.floor();
            if (withLamp) addSwingingLamp(world);
            auto boxes = stack(world, count, {0.5f, 0, 0.3f});
            Vector3 top = boxes.back()->position();
            for (int i = 0; i < 1000; ++i) {
                for (SceneObject* box : boxes) bodyOf(*box).wake();
                world.frames(1, 0.02f);
            }
            EXPECT_LT(distance(boxes.back()->position(), top), 0.05f);
            // Shows that the stack was really simulated to the end, and did not stand still only
            // because it slept.
            EXPECT_FALSE(bodyOf(*boxes.back()).isSleeping());
        }
}

TEST(Ground, LightBoxesCarryHeavyOnes) {
    PhysicsWorld world;
    world.floor();
    std::vector<SceneObject*> boxes;
    // Light and heavy boxes alternate from the bottom, so the lowest one, of 0.1 kg, carries 200.1
    // kg.
    for (int i = 0; i < 4; ++i)
        boxes.push_back(&world.box(Vector3(0.2f), {0, 0.1f + 0.2f * float(i), 0}, i % 2 ? 100 : 0.1f));
    world.run(4);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(boxes[size_t(i)]->position().y, 0.1f + 0.2f * float(i), 2e-3f) << i;
}

TEST(Ground, PlatesAndTinsLieStillOnASlope) {
    PhysicsWorld world;
    world.floor();
    std::vector<SceneObject*> round;
    for (float radius : {0.02f, 0.05f, 0.15f})
        for (float thickness : {0.2f, 1.0f})
            for (int sides : {8, 12, 24, 32}) {
                auto mesh = make<PointSurface>();
                for (int i = 0; i < 2 * sides; ++i) {
                    float angle = float(i / 2) * 2 * pi / float(sides);
                    // Even corners form the lower ring and odd ones the upper ring. The thickness
                    // is a fraction of the radius: 0.2 at a radius of 0.02 makes a plate 4 mm
                    // high.
                    mesh->corners.push_back(radius * Vector3(std::cos(angle), i % 2 ? thickness : 0, std::sin(angle)));
                    mesh->indices.push_back(uint32_t(i));
                }
                // Cuts the indices to whole triangles. With 8 sides 12 of 16 remain, and the
                // corners that are no longer named stay in the mesh.
                mesh->indices.resize(size_t(sides / 3 * 6));
                Vector3 place(float(round.size() % 6) - 3, 0, float(round.size() / 6) - 2);
                round.push_back(&world.at(place, std::to_string(sides) + " sides, radius " + std::to_string(radius)));
                round.back()->add<MeshCollider>().setMesh(mesh);
                world.addBody(*round.back(), 0.1f);
            }
    std::vector<Vector3> places;
    for (SceneObject* object : round) places.push_back(object->position());
    constexpr float slope = 20 * toRadians;
    // Tilts gravity by 20 degrees instead of the floor, after the places are noted. Holding still
    // takes a friction coefficient of at least tan 20°, about 0.36.
    world.physics.gravity = 9.81f * Vector3(std::sin(slope), -std::cos(slope), 0);
    for (int i = 0; i < 100; ++i) {
        for (SceneObject* object : round) bodyOf(*object).wake();
        world.frames(1);
    }
    for (size_t i = 0; i < round.size(); ++i)
        EXPECT_LT(distance(round[i]->position(), places[i]), 1e-4f) << round[i]->name();
}

namespace {
// Turns its body by a target angle in each step, so the motion is even however long the frames
// are. It reaches full speed after 4.2 / 1.5 = 2.8 seconds, gently enough for objects to follow.
struct Turntable : Component {
    float speed = 0, angle = 0; // radians a second, radians
    void onStep() override {
        auto* body = object().get<Body>();
        if (!body) return; // in the test that calls all classes at random
        speed = std::min(speed + 1.5f * world().clock.step, 4.2f);
        body->turnTo(euler(0, (angle += speed * world().clock.step) * toDegrees, 0));
    }
};
}
DESCRIBE(Turntable, Component) {}

TEST(Ground, TurntablesCarryObjectsWithTheirFriction) {
    PhysicsWorld world;
    SceneObject& table = world.box({1.4f, 0.1f, 1.4f}, {0, -0.05f, 0}, 5, "Table");
    bodyOf(table).setKinematic(true);
    table.add<Turntable>();
    // At 4.2 radians a second, friction can hold what is less than 0.33 m from the centre.
    SceneObject &inner = world.box({0.08f, 0.04f, 0.08f}, {0.3f, 0.02f, 0}),
                &outer = world.box({0.08f, 0.04f, 0.08f}, {-0.4f, 0.02f, 0});
    world.run(12);
    // Undoes the table's rotation, so the place is compared in the table's own frame and the
    // number of turns doesn't matter.
    EXPECT_LT(distance(inverse(table.rotation()) * inner.position(), {0.3f, 0.02f, 0}), 0.03f);
    // The outer box needs 4.2² * 0.4, about 7.1 m/s² towards the centre. It slides off the edge,
    // and nothing below catches it.
    EXPECT_LT(outer.position().y, -0.1f);
}

// Frames and steps have different lengths, so a cart that is moved in frames moves unevenly from step to step.
TEST(Ground, CartsThatAreMovedInFramesCarryObjects) {
    for (float rate : {20.0f, 30.0f, 72.0f, 90.0f, 144.0f})
        for (bool isRequested : {false, true}) {
            SCOPED_TRACE((isRequested ? "moveTo at " : "setPosition at ") + std::to_string(rate));
            PhysicsWorld world;
            SceneObject &cart = world.box({1, 0.1f, 1}, {0, -0.05f, 0}, 5, "Cart"),
                        &crate = world.box(Vector3(0.1f), {0.3f, 0.05f, 0});
            bodyOf(cart).setKinematic(true);
            world.run(1);
            Vector3 place = cart.position();
            // Speeds up to 1 m/s within a second. `place` is summed here and not read back, so
            // both ways of moving get the same path.
            for (float time = 0, speed = 0; time < 4; time += 1 / rate) {
                speed = std::min(speed + 1 / rate, 1.0f);
                place.x += speed / rate;
                if (isRequested) bodyOf(cart).moveTo(place);
                else cart.setPosition(place);
                world.frames(1, 1 / rate);
            }
            Vector3 offset = bodyOf(crate).simulatedPose().position - bodyOf(cart).simulatedPose().position;
            EXPECT_LT(distance(offset, {0.3f, 0.1f, 0}), 0.05f); // a frame's motion at 20 frames per second
        }
}

TEST(Ground, StacksAreNotAffectedByDistantBodies) {
    std::vector<Vector3> tops;
    for (bool busy : {false, true}) {
        PhysicsWorld world;
        world.box({400, 1, 400}, {0, -0.5f, 0}, 0, "Floor");
        auto boxes = stack(world, 6, {0, 0, 0});
        // The weight of 10 kg rests on a stack of 3 kg, which makes the solver's result sensitive
        // to small changes.
        world.box({0.1f, 0.1f, 0.1f}, {0, 0.65f, 0}, 10, "Weight");
        if (busy) addSwingingLamp(world);
        // Without `busy` the loop doesn't run. Otherwise it adds 20 layers of 25 crates about 70 m
        // away, with gaps between them so that they fall and collide.
        for (int i = 0; busy && i < 500; ++i)
            world.box(Vector3(0.4f),
                      {70 + float(i % 5) * 0.45f, 0.2f + 0.41f * float(i / 25), float(i / 5 % 5) * 0.45f}, 5, "Crate");
        for (int i = 0; i < 300; ++i) {
            for (SceneObject* box : boxes) bodyOf(*box).wake();
            world.frames(1, 0.02f);
        }
        tops.push_back(boxes.back()->position());
    }
    EXPECT_NEAR(tops[0].y, 0.55f, 0.005f);
    EXPECT_EQ(tops[0], tops[1]); // identical to the last bit, whichever thread simulates the stack
}

// Threads solve the heaps in any order, which must not change the result.
TEST(Ground, HeapsFallTheSameWayInEachRun) {
    std::vector<Pose> first;
    for (int run = 0; run < 2; ++run) {
        PhysicsWorld world;
        world.box({100, 1, 100}, {0, -0.5f, 0}, 0, "Floor");
        std::vector<SceneObject*> crates;
        for (int i = 0; i < 600; ++i) {
            // Thirty heaps of 20 crates stand 3 m apart. Sideways offsets within a heap make it
            // topple rather than stand.
            Vector3 ground(float(i / 20 % 6) * 3 - 9, 0, float(i / 120) * 3 - 9);
            crates.push_back(&world.box(
                Vector3(0.4f), ground + Vector3(float(i % 2) * 0.3f, 0.3f + 0.45f * float(i % 20), float(i % 3) * 0.1f),
                5, "Crate"));
        }
        world.run(2);
        // The first run only records its poses and then matches itself. The second run makes the
        // real comparison, bit by bit and without a tolerance.
        if (!run)
            for (SceneObject* crate : crates) first.push_back(bodyOf(*crate).simulatedPose());
        int differences = 0;
        for (size_t i = 0; i < crates.size(); ++i) {
            Pose pose = bodyOf(*crates[i]).simulatedPose();
            differences += !(pose.position == first[i].position && pose.rotation == first[i].rotation);
        }
        EXPECT_EQ(differences, 0);
    }
}

TEST(Ground, HeapsOfPropsComeToRest) {
    PhysicsWorld world;
    world.floor();
    // Bit 0 of `side` picks the axis and bit 1 the sign, which gives a square pit whose inner
    // faces are 1.4 m from the middle.
    for (int side = 0; side < 4; ++side)
        world.box(side & 1 ? Vector3(0.2f, 3, 3) : Vector3(3, 3, 0.2f),
                  (side & 2 ? 1.0f : -1.0f) * (side & 1 ? Vector3(1.5f, 0, 0) : Vector3(0, 0, 1.5f)) + up * 1.5f, 0,
                  "Wall");
    Chance chance;
    for (int i = 0; i < 600; ++i) {
        // Layers of 8 by 8 props, 0.3 m apart in each direction, fill the pit from the floor up to
        // a height of 3 m.
        Vector3 at(float(i % 8) * 0.3f - 1.05f, 0.3f + float(i / 64) * 0.3f, float(i / 8 % 8) * 0.3f - 1.05f);
        Quaternion turn = euler(chance(0, 360), chance(0, 360), chance(0, 360));
        if (i % 4 == 0)
            world.box({chance(0.05f, 0.2f), chance(0.03f, 0.2f), chance(0.05f, 0.2f)}, at, chance(0.1f, 1))
                .setRotation(turn);
        else if (i % 4 == 1) world.ball(chance(0.03f, 0.08f), at, chance(0.1f, 0.5f));
        else pen(world, i % 4 == 2 ? Form::Capsule : Form::Hull, {at, turn});
    }
    world.run(20);
    // A single prop that still jitters after 20 seconds fails this, since it keeps itself and
    // perhaps its neighbours awake.
    EXPECT_EQ(world.physics.awakeCount(), 0u);
}
