/*
 * Tests which contacts and trigger visits the physics world reports, to whom, in what order and
 * how often, and which collisions it ignores. Components on the colliding objects log each begin
 * and end as a line of text; a test changes the scene, simulates some frames and takes the lines,
 * which empties the log for the next check. Some checks simulate nothing in between, because the
 * report has to come at once. Derived loggers interfere from within a report: they simulate a
 * step, remove colliders or move objects, and the reports must stay complete and in pairs. Further
 * tests cover ignored pairs with several owners, layers and materials.
 */
#include "engine/physics/ignored_collisions.h"
#include "engine/physics/inside.h"
#include "engine/physics/passing.h"
#include "tests/engine/physics/scenes.h"

using namespace engine;

namespace {
// Begins and ends become lines, so their order can be compared. Reports that repeat while a
// contact or a visit lasts are merely counted, both kinds in the same counter, and the details are
// kept for contacts that begin.
struct ContactLogger : Component { // logs its contacts
    std::vector<std::string> lines;
    std::vector<Contact> contacts;
    int stays = 0;
    void note(const char* what, Collider* other) {
        lines.push_back(std::string(what) + " " + (other ? other->object().name() : "none"));
    }
    void onContactBegin(const Contact& c) override {
        note("touches", c.collider);
        contacts.push_back(c);
    }
    void onContactStay(const Contact&) override { ++stays; }
    void onContactEnd(const Contact& c) override { note("parts from", c.collider); }
    void onTriggerEnter(Collider& c) override { note("enters", &c); }
    void onTriggerStay(Collider&) override { ++stays; }
    void onTriggerExit(Collider& c) override { note("leaves", &c); }
    // Hands over the lines and leaves the log empty, so the next check sees just what happened
    // since this one.
    std::vector<std::string> takeLines() { return std::exchange(lines, {}); }
};
using Lines = std::vector<std::string>;
}
DESCRIBE(ContactLogger, Component) {}

TEST(Contacts, ReportTheirImpulseAndTheSpeedBeforehand) {
    PhysicsWorld world;
    SceneObject& floor = world.floor();
    SceneObject& crate = world.box({0.2f, 0.2f, 0.2f}, {0, 0.2f, 0}, 2, "Crate");
    ContactLogger &above = crate.add<ContactLogger>(), &below = floor.add<ContactLogger>();
    above.setEnabled(false); // disabled components are notified, too
    // The crate's lower face is 0.1 m above the floor. Gravity adds a little on the way, to sqrt(9
    // + 2 * 9.81 * 0.1) = 3.3 m/s at most, which is why about 3.2 m/s are expected below.
    bodyOf(crate).setVelocity({0, -3, 0});
    world.frames(3);
    ASSERT_EQ(above.takeLines(), Lines{"touches Floor"});
    ASSERT_EQ(below.takeLines(), Lines{"touches Crate"});
    // These refer to elements of the loggers' vectors. The next touch appends to the vectors and
    // may move their elements, so the references must not be used after the crate has touched the
    // floor again.
    const Contact &contact = above.contacts[0], &other = below.contacts[0];
    EXPECT_NEAR(contact.relativeVelocity.y, 3.2f, 0.3f); // seen from the crate, the floor approaches
    EXPECT_NEAR(other.relativeVelocity.y, -contact.relativeVelocity.y, 1e-5f);
    // The impulse that stops the crate is its mass times its speed, 2 * 3.2 = 6.4.
    EXPECT_NEAR(contact.impulse.y, 2 * 3.2f, 1.5f);
    EXPECT_EQ(contact.body, nullptr);
    EXPECT_EQ(other.object, &crate);
    EXPECT_EQ(contact.points.size(), 4u);
    for (const ContactPoint& point : contact.points) EXPECT_NEAR(point.normal.y, 1, 1e-4f);
    world.run(0.4);
    EXPECT_GE(above.stays, 20); // in each step
    world.run(3);
    int stays = above.stays;
    world.run(1);
    EXPECT_EQ(above.stays, stays);            // a sleeping crate reports nothing
    floor.get<Collider>()->setEnabled(false); // wakes the crate, which reports the end of the contact
    EXPECT_EQ(above.takeLines(), Lines{"parts from Floor"});
    EXPECT_EQ(below.takeLines(), Lines{"parts from Crate"});
    floor.get<Collider>()->setEnabled(true);
    world.run(3);
    EXPECT_EQ(above.takeLines(), Lines{"touches Floor"});
    EXPECT_EQ(below.takeLines(), Lines{"touches Crate"});
    // Moving the crate away is noticed in the next frame, unlike the disabled collider above,
    // whose contact ended without one.
    crate.setPosition({0, 2, 0});
    world.frames(1);
    EXPECT_EQ(above.takeLines(), Lines{"parts from Floor"});
    EXPECT_EQ(below.takeLines(), Lines{"parts from Crate"});
}

// Whichever of the two is created first or is lighter: normals point from the other collider to the listener's own.
TEST(Contacts, AreSeenFromTheListenersSide) {
    for (bool isLowerFirst : {true, false})
        for (float lowerMass : {0.0f, 1.0f}) {
            PhysicsWorld world;
            SceneObject* balls[2];
            for (int i : {0, 1}) {
                // Both orders of creation are tried, but the lower ball is stored at index 0 in
                // either case, so the checks below don't depend on the order.
                bool isLower = (i == 0) == isLowerFirst;
                balls[isLower ? 0 : 1] = &world.ball(0.1f, {0, isLower ? 0.0f : 0.25f, 0}, isLower ? lowerMass : 1);
            }
            world.physics.gravity = Vector3(0);
            for (SceneObject* ball : balls) ball->add<ContactLogger>();
            bodyOf(*balls[1]).setVelocity({0, -2, 0});
            world.run(0.1);
            for (int i : {0, 1}) {
                SCOPED_TRACE(format("{0} {1} {2}", isLowerFirst, lowerMass, i));
                auto& contacts = balls[i]->get<ContactLogger>()->contacts;
                ASSERT_EQ(contacts.size(), 1u);
                // The expected direction, up for the upper ball and down for the lower one. The
                // upper ball moves down at 2 m/s, so it sees the lower one approach upwards, and
                // the impulse that it receives points upwards, too.
                Vector3 side = i ? up : -up;
                EXPECT_GT(dot(contacts[0].impulse, side), 0.5f);
                EXPECT_GT(dot(contacts[0].relativeVelocity, side), 1);
                ASSERT_FALSE(contacts[0].points.empty());
                const ContactPoint& point = contacts[0].points[0];
                EXPECT_GT(dot(point.normal, side), 0.99f);
                EXPECT_EQ(point.collider, balls[i]->get<Collider>());
                EXPECT_EQ(point.otherCollider, balls[1 - i]->get<Collider>());
            }
        }
}

// Joints are simulated in substeps. After the first one, the ball may already have hit the floor and left it again.
TEST(Contacts, ReportFastBouncesWhileAJointMoves) {
    for (float speed : {5.0f, 8.0f, 12.0f}) {
        PhysicsWorld world;
        world.floor();
        SceneObject& lamp = world.ball(0.1f, {3, 3, 0}, 1, "Lamp"); // keeps swinging
        auto& cord = lamp.add<ConfigurableJoint>();
        // The lamp starts level with its pivot, 1 m to the side of it, so it swings and keeps the
        // joint busy while the ball bounces.
        cord.setAnchor({1, 0, 0});
        cord.setMotions(JointMotion::Locked, JointMotion::Free);
        SceneObject& ball = world.ball(0.035f, {0, 0.3f, 0});
        auto rubber = make<PhysicsMaterial>();
        rubber->bounciness = 0.8f;
        rubber->bounceCombine = PhysicsMaterial::Combine::Maximum;
        ball.get<SphereCollider>()->setMaterial(rubber);
        ContactLogger& log = ball.add<ContactLogger>();
        bodyOf(ball).setVelocity({0, -speed, 0});
        // Waits until the ball is above its starting height again, which proves that it has hit
        // the floor and left it. Both reports are due by then, however briefly the two touched.
        ASSERT_TRUE(world.runUntil([&] { return bodyOf(ball).velocity().y > 0 && ball.position().y > 0.3f; }, 1));
        EXPECT_EQ(log.takeLines(), (Lines{"touches Floor", "parts from Floor"})) << speed;
    }
}

namespace {
struct SteppingLogger : ContactLogger { // simulates another step in the middle of a contact report
    void onContactBegin(const Contact& c) override {
        ContactLogger::onContactBegin(c);
        world().simulate(0.02f);
    }
};
}
DESCRIBE(SteppingLogger, ContactLogger) {}

TEST(Contacts, AreReportedOnceEvenIfAListenerSimulatesAStep) {
    PhysicsWorld world;
    ContactLogger& below = world.floor().add<ContactLogger>();
    // The balls are 1 m apart and don't touch one another. Their lower sides are 0.05, 0.15, 0.25
    // and 0.35 m above the floor, so they land one after the other, and each landing simulates a
    // step while others are still falling.
    for (int i = 0; i < 4; ++i)
        world.ball(0.1f, {float(i), 0.15f + 0.1f * float(i), 0}, 1, "Ball").add<SteppingLogger>();
    world.run(4);
    EXPECT_EQ(below.takeLines(), Lines(4, "touches Ball"));
    world.each<SteppingLogger>([](SteppingLogger& ball) { ball.object().destroy(); });
    world.frames(2);
    EXPECT_EQ(below.takeLines(), Lines(4, "parts from Ball"));
}

namespace {
struct RemovingLogger : ContactLogger { // removes everything that enters
    std::function<void(SceneObject&)> remove;
    void onTriggerEnter(Collider& c) override {
        // The entry has to be logged first, because the removal can report the exit before it
        // returns, and the lines would be in the wrong order.
        ContactLogger::onTriggerEnter(c);
        remove(c.object());
    }
};
}
DESCRIBE(RemovingLogger, ContactLogger) {}

namespace {
struct StrippingLogger : ContactLogger { // removes the collider that leaves
    void onTriggerExit(Collider& c) override { SceneObject::destroyNow(c); }
};
}
DESCRIBE(StrippingLogger, ContactLogger) {}

TEST(Contacts, NewBodiesHaveAllCollidersEvenIfAListenerRemovesOne) {
    PhysicsWorld world;
    SceneObject &region = world.create("Region"), &crate = world.create("Crate");
    region.add<BoxCollider>().setTrigger(true);
    region.add<StrippingLogger>();
    crate.setPosition({0, 0.4f, 0});
    crate.add<BoxCollider>().setSize(Vector3(0.4f)); // only this one is in the region
    BoxCollider* others[] = {&crate.add<BoxCollider>(), &crate.add<BoxCollider>()};
    for (BoxCollider* other : others) other->setCenter({0, 2, 0});
    world.frames(2);
    // The new body takes over colliders that existed without one. If the region reports that the
    // first collider leaves meanwhile, its listener destroys that collider on the spot. The two
    // others must belong to the body even so.
    Body& body = crate.add<Body>();
    for (BoxCollider* other : others) EXPECT_EQ(other->body(), &body);
}

// Components on a body's object also receive the triggers of the colliders below it.
TEST(Contacts, EndForABodyThatLosesItsCollider) {
    // The plus signs turn the lambdas into plain function pointers, which gives them a common type
    // for the list. The last one keeps the body but moves its collider to another body.
    for (auto lose : {+[](SceneObject& syringe) { syringe.setActive(false); },
                      +[](SceneObject& syringe) { bodyOf(syringe).setEnabled(false); },
                      +[](SceneObject& syringe) { SceneObject::destroyNow(bodyOf(syringe)); },
                      +[](SceneObject& syringe) { syringe.child("Tip")->setParent(syringe.world().find("Hand")); }}) {
        PhysicsWorld world;
        world.box({1, 1, 1}, {0, 0, 0}, 0, "Arm");
        SceneObject &syringe = world.at({0, 0, 0}, "Syringe"), &hand = world.at({0, 0, 0}, "Hand");
        for (SceneObject* one : {&syringe, &hand}) one->add<Body>().setKinematic(true);
        ContactLogger &ear = syringe.add<ContactLogger>(), &other = hand.add<ContactLogger>();
        SceneObject& tip = world.at({0, 0, 0}, "Tip", &syringe);
        tip.add<SphereCollider>().setTrigger(true);
        world.frames(2);
        lose(syringe);
        EXPECT_EQ(ear.takeLines(), (Lines{"enters Arm", "leaves Arm"}));
        world.frames(2);
        // When the tip now belongs to the hand, the hand's body is a new visitor for the arm and
        // reports its own entry. In the other cases the hand has no collider and reports nothing.
        EXPECT_EQ(other.takeLines(), tip.parent() == &hand ? Lines{"enters Arm"} : Lines{});
    }
}

TEST(Contacts, ExitsAreOnlyReportedAfterEntries) {
    for (auto remove : {+[](SceneObject& ball) { ball.setActive(false); },
                        +[](SceneObject& ball) { ball.get<Collider>()->setEnabled(false); },
                        +[](SceneObject& ball) { ball.destroyNow(); }}) {
        PhysicsWorld world;
        SceneObject& zone = world.box({1, 1, 1}, {0, 0, 0}, 0, "Zone");
        zone.get<BoxCollider>()->setTrigger(true);
        // The three loggers on the zone are told in the order in which they were added. The middle
        // one removes the ball during the entry report, so the last one never hears of the entry
        // and must not hear of an exit either.
        ContactLogger& before = zone.add<ContactLogger>();
        RemovingLogger& remover = zone.add<RemovingLogger>();
        ContactLogger& after = zone.add<ContactLogger>();
        remover.remove = remove;
        bodyOf(world.ball(0.1f, {0, 0, 0}, 1, "Ball")).setUsesGravity(false);
        world.frames(4);
        EXPECT_EQ(before.takeLines(), (Lines{"enters Ball", "leaves Ball"}));
        EXPECT_EQ(remover.takeLines(), (Lines{"enters Ball", "leaves Ball"}));
        EXPECT_EQ(after.takeLines(), Lines{});
    }
}

TEST(Contacts, TriggersReportEverythingThatEntersOrLeaves) {
    PhysicsWorld world;
    SceneObject& zone = world.box({1, 1, 1}, {0, 0, 0}, 0, "Zone");
    zone.get<BoxCollider>()->setTrigger(true);
    ContactLogger& ear = zone.add<ContactLogger>();
    SceneObject& shelf = world.box({0.2f, 0.2f, 0.2f}, {0.4f, 0, 0}, 0, "Shelf");
    SceneObject& hand = world.ball(0.05f, {3, 0, 0}, 1, "Hand");
    bodyOf(hand).setKinematic(true);
    hand.get<SphereCollider>()->setTrigger(true);
    SceneObject& ball = world.ball(0.05f, {-3, 0, 0}, 1, "Ball");
    bodyOf(ball).setUsesGravity(false);
    world.frames(1);
    EXPECT_EQ(ear.takeLines(), Lines{"enters Shelf"});
    hand.setPosition({0, 0, 0});
    ball.setPosition({0, 0.3f, 0});
    world.frames(1);
    auto lines = ear.takeLines();
    std::sort(lines.begin(), lines.end());
    EXPECT_EQ(lines, (Lines{"enters Ball", "enters Hand"}));
    hand.get<SphereCollider>()->setEnabled(false); // reported immediately
    EXPECT_EQ(ear.takeLines(), Lines{"leaves Hand"});
    hand.get<SphereCollider>()->setEnabled(true);
    world.frames(1);
    EXPECT_EQ(ear.takeLines(), Lines{"enters Hand"});
    auto& grip = hand.add<FixedJoint>(); // a trigger also reports a body joined to it, like a held item
    grip.setConnectedBody(&bodyOf(ball));
    ContactLogger& palm = hand.add<ContactLogger>();
    ball.setPosition({0, 0.02f, 0});
    world.frames(1);
    EXPECT_TRUE(std::ranges::count(palm.lines, "enters Ball"));
    SceneObject::destroyNow(grip);
    // No frame follows before the check: destroying or deactivating an object has to report the
    // exits at once, in the order of these calls.
    ball.destroyNow();
    shelf.setActive(false);
    EXPECT_EQ(ear.takeLines(), (Lines{"leaves Ball", "leaves Shelf"}));
    hand.setPosition({0, 3, 0});
    world.frames(1);
    EXPECT_EQ(ear.takeLines(), Lines{"leaves Hand"});
}

TEST(Contacts, TriggersReportPassingBodiesButNoIgnoredOnes) {
    PhysicsWorld world;
    world.physics.gravity = Vector3(0);
    SceneObject &zone = world.box(Vector3(1), Vector3(0), 0, "Zone"), &ball = world.ball(0.1f, {3, 0, 0});
    zone.get<Collider>()->setTrigger(true);
    ContactLogger& log = zone.add<ContactLogger>();
    setPassing(bodyOf(ball), true);
    ball.setPosition(Vector3(0));
    world.frames(2);
    EXPECT_EQ(log.takeLines(), Lines{"enters Ball"});
    // The ball is at the zone's centre and would need 6 s at 0.1 m/s to get out, for 0.6 m. So the
    // exit after three frames comes from ignoring the pair, not from the motion.
    zone.get<Collider>()->ignore(*ball.get<Collider>());
    bodyOf(ball).setVelocity({0.1f, 0, 0});
    world.frames(3);
    EXPECT_EQ(log.takeLines(), Lines{"leaves Ball"});
}

TEST(Contacts, TriggersReportWhatFliesThroughWithinAStep) {
    // A goal is 0.02 m thick and the ball 0.06 m wide, so they overlap for 0.08 m of the flight,
    // which takes just 2 ms at 40 m/s. The different starts shift where the simulated steps end in
    // relation to the goals.
    for (float speed : {5, 10, 40}) // metres per second
        for (float start = 0; start < 1; start += 0.07f) {
            PhysicsWorld world;
            std::vector<ContactLogger*> ears;
            for (Vector3 center : {Vector3(0, 0, 3.1f), {0, 0, 3}, {0, 1.2f, 3}}) { // the ball flies past the last one
                SceneObject& goal = world.box({1, 1, 0.02f}, center, 0, "Goal");
                goal.get<Collider>()->setTrigger(true);
                ears.push_back(&goal.add<ContactLogger>());
            }
            SceneObject& ball = world.ball(0.03f, {0, 0, start}, 1, "Ball");
            ContactLogger& goals = ball.add<ContactLogger>();
            bodyOf(ball).setUsesGravity(false);
            bodyOf(ball).setVelocity({0, 0, speed});
            world.run(1);
            for (int i : {0, 1}) EXPECT_EQ(ears[size_t(i)]->lines, (Lines{"enters Ball", "leaves Ball"})) << speed;
            EXPECT_EQ(ears[2]->lines, Lines{});
            EXPECT_EQ(goals.lines.size(), 4u);
        }
}

TEST(Contacts, IgnoredPairsAreRemovedWithTheirColliders) {
    PhysicsWorld world;
    for (bool isActive : {true, false}) { // an unbroken pot's shards are inactive colliders
        SceneObject& pot = world.at({0, 1, 0}, "Pot");
        pot.setActive(isActive);
        Collider &belly = pot.add<SphereCollider>(), &lid = pot.add<BoxCollider>();
        belly.ignore(lid);
        belly.ignoreForScripts(lid, true);
        IgnoredCollisions passing({belly}, {lid});
        pot.destroy();
        world.run(0.1);
        // The colliders are gone by now, but their owner still ends the ignored pair. This must
        // neither fail nor leave an entry in the two sets.
        passing.end();
        EXPECT_TRUE(world.physics.inside().ignored.empty());
        EXPECT_TRUE(world.physics.inside().ignoredByScripts.empty());
    }
}

TEST(Contacts, IgnoredPairsStayIgnoredWhenCollidersAreToggled) {
    PhysicsWorld world;
    world.floor();
    SceneObject& table = world.box({1, 0.1f, 1}, {0, 1, 0}, 0, "Table");
    SceneObject& tool = world.at({0, 1.2f, 0}, "Tool");
    tool.add<Body>();
    auto &head = tool.add<BoxCollider>(), &grip = tool.add<BoxCollider>();
    head.setSize({0.1f, 0.1f, 0.1f});
    grip.setSize({0.1f, 0.1f, 0.1f});
    grip.setCenter({0.1f, 0, 0});
    Collider& top = *table.get<BoxCollider>();
    IgnoredCollisions passing({head}, {top});
    world.run(0.5);
    EXPECT_GT(tool.position().y, 1); // the grip still collides with the table
    // From here on, both boxes of the tool ignore the table, the head through the object above and
    // the grip through this call. Disabling and enabling colliders on either side must not forget
    // this, so the tool falls to the floor and rests with its centre at 0.05 m.
    top.ignore(grip);
    table.setActive(false);
    table.setActive(true);
    grip.setEnabled(false);
    grip.setEnabled(true);
    world.run(1.5);
    EXPECT_NEAR(tool.position().y, 0.05f, 2e-3f);
    passing.end();
    EXPECT_FALSE(head.ignores(top));
    // Ending one owner's pairs doesn't touch the pair that was set directly. The head alone can
    // hold the tool on the table in the last drop.
    EXPECT_TRUE(grip.ignores(top));
    tool.setPosition({0, 1.3f, 0});
    tool.setRotation(noRotation);
    bodyOf(tool).setVelocity(Vector3(0));
    world.run(0.5);
    EXPECT_GT(tool.position().y, 1);
}

// Hands, tools and scripts ignore collisions independently. With one shared flag, a bottle fell through a patient.
TEST(Contacts, ACollisionIsIgnoredUntilNoOwnerIgnoresIt) {
    PhysicsWorld world;
    Collider& table = *world.box({1, 0.1f, 1}, {0, 1, 0}, 0, "Table").get<Collider>();
    SceneObject& bottle = world.box({0.1f, 0.1f, 0.1f}, {0, 1.2f, 0}, 1, "Bottle");
    Collider& glass = *bottle.get<Collider>();
    // Drops the bottle anew each time. It rests at 1.05 + 0.05 = 1.1 m if the table holds it; in
    // free fall it would drop 1.2 m in half a second, so 1 m tells the two apart.
    auto fallsThrough = [&] {
        bottle.setPosition({0, 1.2f, 0});
        bodyOf(bottle).setVelocity(Vector3(0));
        world.run(0.5);
        return bottle.position().y < 1;
    };
    // The same pair is given in both orders, as the order must not matter.
    IgnoredCollisions byHand({glass}, {table}), byTool({table}, {glass});
    byHand.end();
    EXPECT_TRUE(fallsThrough()) << "the tool still ignores the collision";
    glass.ignoreForScripts(table, false);
    EXPECT_TRUE(fallsThrough()) << "a script can't end what the tool ignores";
    glass.ignoreForScripts(table, true);
    table.ignoreForScripts(glass, true); // both calls set the same flag, so one call clears it
    // The hand's object, which has already ended, takes over the tool's pair. Assigning a new one
    // then has to end that pair, and end() finishes the new one. If any of these were left behind,
    // the bottle would still fall through after the script's flag is cleared.
    byHand = std::move(byTool);
    byHand = {{glass}, {table}};
    byHand.end();
    EXPECT_TRUE(fallsThrough()) << "a script still ignores the collision";
    glass.ignoreForScripts(table, false);
    EXPECT_FALSE(fallsThrough());
}

TEST(Contacts, EachColliderUsesItsLayerAndMaterial) {
    PhysicsWorld world;
    SceneObject& slope = world.box({20, 1, 20}, {0, 0, 0}, 0, "Slope");
    slope.setEulerAngles({20, 0, 0});
    auto ice = make<PhysicsMaterial>(), felt = make<PhysicsMaterial>();
    ice->friction = ice->staticFriction = 0;
    felt->friction = felt->staticFriction = 1;
    // The lower friction of a pair counts. Ice on felt gives 0 and slides; felt on felt gives 1,
    // more than the tangent of 20 degrees, 0.36, so that crate stays.
    for (auto& material : {ice, felt}) material->frictionCombine = PhysicsMaterial::Combine::Minimum;
    slope.get<BoxCollider>()->setMaterial(felt);
    auto put = [&](float x, const Keep<PhysicsMaterial>& material) -> SceneObject& {
        SceneObject& crate = world.box({0.2f, 0.2f, 0.2f}, Vector3(x, 0, 0) + slope.up() * 0.6f, 1);
        crate.setRotation(slope.rotation());
        crate.get<BoxCollider>()->setMaterial(material);
        return crate;
    };
    SceneObject &slides = put(0, ice), &stays = put(1, felt), &falls = put(2, felt);
    Vector3 start = stays.position();
    falls.setLayer(7);
    world.physics.ignoreLayers(0, 7);
    world.run(1);
    // Without friction the crate is accelerated by 9.81 * sin 20 along the slope, which makes 1.68
    // m in a second. It started 1 m to the left of the crate that stays, hence the subtraction.
    EXPECT_NEAR(distance(slides.position(), start - Vector3(1, 0, 0)), 0.5f * 9.81f * std::sin(20 * toRadians), 0.1f);
    EXPECT_LT(distance(stays.position(), start), 2e-3f);
    EXPECT_LT(falls.position().y, -4);
}

namespace {
// The exit is logged before the reaction, which may destroy the collider. A test has to set react
// before anything can leave, since calling an empty std::function throws.
struct ReactingLogger : ContactLogger { // reacts when something leaves
    std::function<void(Collider& other)> react;
    void onTriggerExit(Collider& other) override {
        ContactLogger::onTriggerExit(other);
        react(other);
    }
};
}
DESCRIBE(ReactingLogger, ContactLogger) {}

TEST(Contacts, TriggersKeepWorkingAfterOneIsDisabledWhileItBecomesSolid) {
    PhysicsWorld world;
    SceneObject &gate = world.box({1, 1, 1}, {0, 0, 0}, 0, "Gate"), &zone = world.box({1, 1, 1}, {0, 0, 0}, 0, "Zone");
    for (SceneObject* one : {&gate, &zone}) one->get<Collider>()->setTrigger(true);
    gate.add<ReactingLogger>().react = [&](Collider&) { gate.get<Collider>()->setEnabled(false); };
    ContactLogger& ear = zone.add<ContactLogger>();
    SceneObject& ball = world.ball(0.1f, {0, 0, 0}, 1, "Ball");
    bodyOf(ball).setKinematic(true);
    world.frames(2);
    // Becoming solid ends the ball's visit to the gate, and the gate's listener then disables the
    // collider that is just being changed. The second trigger at the same place must go on
    // noticing the ball, when it leaves and when it returns.
    gate.get<Collider>()->setTrigger(false);
    ball.setPosition({3, 0, 0});
    world.frames(2);
    ear.takeLines();
    ball.setPosition({0, 0, 0});
    world.frames(2);
    EXPECT_EQ(ear.takeLines(), Lines{"enters Ball"});
}

TEST(Contacts, TriggersNoticeWhatWasOutOfTheQuestionBefore) {
    PhysicsWorld world;
    SceneObject &zone = world.box(Vector3(1), {0, 0, 0}, 0, "Zone"),
                &cup = world.box(Vector3(0.1f), {0, 0, 0}, 0, "Cup");
    ContactLogger& logger = zone.add<ContactLogger>();
    world.frames(2);
    EXPECT_EQ(logger.takeLines(), Lines{}); // fixed solid objects don't touch
    // The change is made while the collider is disabled. Nothing moves here, so the cup has to be
    // found although the pair was of no interest before.
    zone.get<Collider>()->setEnabled(false);
    zone.get<Collider>()->setTrigger(true);
    zone.get<Collider>()->setEnabled(true);
    world.frames(2);
    EXPECT_EQ(logger.takeLines(), Lines{"enters Cup"});

    SceneObject* carts[] = {&world.at({0, 0, 0}, "One"), &world.at({0, 0, 0}, "Other")};
    for (SceneObject* cart : carts) cart->add<Body>().setKinematic(true);
    zone.setParent(carts[0]);
    cup.setParent(carts[0]); // a part of the same body
    world.frames(2);
    logger.takeLines();
    // The cup stays where it is and just changes its body. As a part of the zone's own body it
    // wasn't a visitor; as a part of the other cart it is one.
    cup.setParent(carts[1]);
    world.frames(2);
    EXPECT_EQ(logger.takeLines(), Lines{"enters Cup"});
}

// An object that is scaled to zero leaves the trigger while all written transforms are passed on to the simulation.
TEST(Contacts, ListenersMayMoveAndDestroyObjectsWhenAnObjectShrinksAway) {
    PhysicsWorld world;
    SceneObject& zone = world.box({1, 1, 1}, {0, 0, 0}, 0, "Zone");
    zone.get<Collider>()->setTrigger(true);
    std::vector<SceneObject*> others;
    for (int i = 0; i < 8; ++i) others.push_back(&world.box({0.1f, 0.1f, 0.1f}, {float(i), 5, 0}, 0, "Other"));
    ReactingLogger& ear = zone.add<ReactingLogger>();
    // Runs while the world is passing on written transforms. It writes new ones and starts the
    // same work again from within, twice, then leaves further writes pending and destroys the
    // object whose transform is being handled.
    ear.react = [&](Collider& leaving) {
        for (float z : {1.0f, 2.0f}) {
            for (SceneObject* other : others) other->setPosition({other->position().x, 5, z});
            world.physics.takeTransforms();
        }
        for (SceneObject* other : others) other->setPosition({other->position().x, 5, 3});
        leaving.object().destroyNow();
    };
    SceneObject& ball = world.ball(0.1f, {0, 0, 0}, 1, "Ball");
    bodyOf(ball).setKinematic(true);
    SceneObject& wall = world.box({1, 1, 1}, {10, 0, 0}, 0, "Wall");
    world.frames(2);
    ball.setLocalScale(Vector3(0));
    // This write waits together with the ball's new scale. The ray makes the world pass both on,
    // and the nested rounds in the listener must not lose the wall, so the first ray finds its old
    // place empty and the second finds it at x = 20.
    wall.setPosition({20, 0, 0});
    EXPECT_FALSE(world.physics.ray({10, 0, -5}, forward)) << "the wall was moved away";
    EXPECT_EQ(world.physics.ray({20, 0, -5}, forward).object(), &wall);
    EXPECT_EQ(ear.takeLines(), (Lines{"enters Ball", "leaves Ball"}));
}
