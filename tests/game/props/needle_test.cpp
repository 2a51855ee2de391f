/*
 * Tests tools that enter something: the syringe's needle, a nasal swab, and a plug in its socket,
 * together with the injections and the liquid that depend on them. The Needle fixture puts the
 * syringe into a simulated hand; a test then pierces an object by touch or by calling
 * InitializePuncture, moves the hand or the object, and checks who holds the syringe, where it is
 * and whether collisions are back. Other tests build their own scene for every case, with a
 * patient or a player with two hands. Time matters throughout, because a needle refuses to pierce
 * for two seconds after its creation and after each puncture, so hold() waits before it grabs.
 */
#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/player/player_teleport.h"
#include "game/props/insertable.h"
#include "game/props/nasal_swab.h"
#include "game/props/on_body.h"
#include "game/props/syringe.h"
#include "tests/game/patient/patient.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
// The content's syringe and a hand for it.
struct Needle : testing::Test {
    GameWorld world;
    Vm vm;
    // Members are initialised in the order of their declaration. prop() needs world, and the three
    // references below need the syringe, so these lines can't be reordered freely.
    SceneObject& syringe = prop("syringe", {0, 1.3f, 0});
    PunctureController& needle = *syringe.get<PunctureController>();
    SyringeControll& shots = *syringe.get<SyringeControll>();
    Grabbable& tool = *syringe.get<Grabbable>();
    CaringHand hand{world, ControllerHand::Right, {0, 1.3f, 0}};
    // The step that the helpers pass to the world. A test that wants another frame rate has to set
    // it before it calls hold().
    float frame = 1 / 72.0f;

    // Gravity is switched off so that the prop floats where it was put until a hand takes it.
    // Props without a body are accepted too.
    SceneObject& prop(const std::string& name, Vector3 at) {
        content().addFolder(SOURCE_FOLDER "/content");
        Pose pose{at};
        SceneObject& made = content().load<Template>("props/" + name)->instantiate(world, nullptr, &pose);
        if (auto* body = made.get<Body>()) body->setUsesGravity(false);
        return made;
    }
    // Waits until the needle may pierce, brings the syringe to the hand at rest and lets the hand
    // grab it. The ASSERT at the end leaves only this function, so a test goes on after a failed
    // grab.
    void hold() {
        world.run(2.1, frame); // a needle can't pierce for two seconds after its creation and after each puncture
        // An earlier case may have left the syringe moving or turning, which would spoil the pose
        // set below.
        syringe.get<Body>()->setVelocity(Vector3(0));
        syringe.get<Body>()->setAngularVelocity(Vector3(0));
        syringe.setPose(hand.target.position(), noRotation);
        hand.squeeze(1);
        hand.grabber->GrabGrabbable(&tool, false, nullptr);
        world.run(0.5, frame);
        ASSERT_TRUE(tool.BeingHeld);
    }
    SceneObject& tip() { return *syringe.child("syringe_tip"); }
    // Moves the hand so that the tip reaches this position.
    void moveTipTo(Vector3 position, double seconds) {
        // The hand is shifted by the gap between the tip and its goal: with the tip at y = 1.25
        // and a goal of 1.1, it goes down by 0.15. The gap is measured once, so the syringe must
        // not turn on the way.
        hand.moveTo(hand.target.position() + position - tip().position(), seconds, frame);
    }
    // One pair of solid colliders that ignore each other is enough for true. A false result
    // therefore says that no such pair is left, while a true one doesn't say that all pairs are
    // ignored.
    bool passesThrough(SceneObject& one, SceneObject& other) {
        for (Collider* a : one.allInChildren<Collider>(true))
            for (Collider* b : other.allInChildren<Collider>(true))
                if (!a->isTrigger() && !b->isTrigger() && a->ignores(*b)) return true;
        return false;
    }
};
}

TEST_F(Needle, GoesInSlidesAndComesOut) {
    for (float rate : {30.0f, 72.0f, 120.0f}) {
        frame = 1 / rate;
        // The doll is 0.2 high and centred on y = 1, so its top is at 1.1. It is kinematic, so the
        // needle can't push it away.
        Grabbable& doll = world.item("Doll", {0, 1, 0}, Vector3(0.2f), 5);
        doll.object().get<Body>()->setKinematic(true);
        tool.object().setPosition({0, 1.3f, 0});
        int broke = 0, joined = 0, off = 0;
        auto out = needle.OnBreakEvent.add([&](SceneObject* of) { broke += of == &doll.object(); });
        auto in = needle.OnJointEvent.add([&](SceneObject* of) { joined += of == &doll.object(); });
        auto pulled = tool.OnPullOffEvent.add([&](Grabbable*) { ++off; });
        hold();
        Vector3 upright = tool.object().up();
        // The goal lies 2 mm below the doll's top along the needle's axis, just deep enough to
        // touch. The needle is thus still close to coming out again.
        moveTipTo(Vector3(0, 1.1f, 0) - upright * 0.002f, 1);
        ASSERT_TRUE(needle.IsPunctured()) << rate;
        EXPECT_EQ(joined, 1);
        EXPECT_TRUE(needle.bNearPullOffPuncture());
        EXPECT_EQ(needle.punctureType, PunctureType::Npc);
        EXPECT_TRUE(tool.BeingHeld);
        EXPECT_TRUE(passesThrough(syringe, doll.object()));

        // Measured in the doll's space, so that the later difference shows how far the needle has
        // slid since it went in.
        Vector3 at = doll.object().toLocal(syringe.position());
        // The hand goes 0.1 further, but the needle may slide only about 0.02. The rest stays as a
        // gap between hand and syringe.
        hand.moveTo(hand.target.position() - upright * 0.1f, 0.3, frame);
        EXPECT_FALSE(needle.bNearPullOffPuncture());
        world.run(2, frame);
        Vector3 offset = doll.object().toLocal(syringe.position()) - at;
        EXPECT_NEAR(length(offset), 0.02f, 0.003f) << "wrong depth at " << rate << " frames per second";
        // fromTo() gives the rotation from the direction of the slide to the needle's axis; its
        // angle is the error in degrees. The doll isn't rotated, so its local directions equal
        // those of the world.
        EXPECT_LT(angle(fromTo(offset, -upright), noRotation), 3)
            << "the needle doesn't go in along its axis at " << rate << " frames per second";

        hand.moveTo(hand.target.position() + upright * 0.3f, 0.3, frame);
        // The needle slides out over several frames, so the test waits for the end of the
        // puncture, but no longer than six seconds.
        world.runUntil([&] { return !needle.IsPunctured(); }, 6);
        EXPECT_FALSE(needle.IsPunctured()) << rate;
        EXPECT_EQ(broke, 1);
        EXPECT_EQ(off, 1);
        EXPECT_TRUE(tool.BeingHeld);
        world.run(0.5, frame);
        EXPECT_LT(distance(hand.grabber->object().position(), tool.GetGrabPoint()->position()), 0.01f)
            << "the syringe doesn't follow the hand again at " << rate << " frames per second";
        EXPECT_FALSE(passesThrough(syringe, doll.object())) << rate;
        // The goal is 1 cm inside the doll, about one second after the needle came out, so only
        // the waiting time prevents a new puncture.
        moveTipTo(Vector3(0, 1.09f, 0), 0.5);
        EXPECT_FALSE(needle.IsPunctured()) << "the needle can't pierce again for two seconds";
        // The listeners refer to counters that live for one pass of the loop, so they have to be
        // removed before the next pass.
        needle.OnBreakEvent.removeKey(out);
        needle.OnJointEvent.removeKey(in);
        tool.OnPullOffEvent.removeKey(pulled);
        tool.DropItem(hand.grabber);
        hand.squeeze(0);
        doll.object().destroyNow();
        hand.target.setPosition({0, 1.3f, 0});
        world.frames(5);
    }
}

// The player lets go of the stuck syringe, then grabs it from a distance.
TEST_F(Needle, ComesOutWhenItIsGrabbedFromADistance) {
    Grabbable& doll = world.item("Doll", {0, 1.1f, 0}, Vector3(0.2f), 5);
    doll.object().get<Body>()->setKinematic(true);
    hold();
    needle.InitializePuncture(&doll.object(), false, false);
    hand.squeeze(0);
    tool.DropItem(hand.grabber);
    // The hand ends about 1.1 away from where it let go, so the next grab has to fetch the syringe
    // from a distance.
    hand.moveTo({0.5f, 1.3f, -1}, 0.5, frame);
    ASSERT_TRUE(needle.IsPunctured() && !tool.BeingHeld);

    hand.squeeze(1);
    hand.grabber->RemoteGrabGrabbable(&tool);
    world.run(1, frame);
    EXPECT_TRUE(tool.BeingHeld);
    EXPECT_FALSE(needle.IsPunctured());
    EXPECT_LT(distance(syringe.position(), hand.grabber->object().position()), 0.15f);
}

// Neither a needle nor a swab holds a patient who falls or is deactivated.
TEST(Patient, SlipsOffANeedleOrSwabThatAHandHolds) {
    for (float rate : {15.0f, 72.0f})
        for (const char* name : {"syringe", "swab"})
            for (bool falls : {true, false}) {
                SCOPED_TRACE(std::string(name) + (falls ? " falls " : " is off ") + std::to_string(int(rate)));
                // Every combination gets a new scene, because a fallen or deactivated patient
                // can't serve the next one.
                PatientScene scene;
                GameWorld& world = scene.world;
                Pose place{{0, 1.4f, 0.3f}};
                SceneObject& object =
                    content().load<Template>(std::string("props/") + name)->instantiate(world, nullptr, &place);
                object.get<Body>()->setUsesGravity(false);
                auto& tool = *object.get<Grabbable>();
                CaringHand hand(world, ControllerHand::Right, place.position);
                world.run(2.1, 1 / rate);
                hand.squeeze(1);
                hand.grabber->GrabGrabbable(&tool, false, nullptr);
                world.run(0.5, 1 / rate);
                auto* needle = object.get<PunctureController>();
                auto* swab = object.get<NasalSwabController>();
                if (needle) needle->InitializePuncture(scene.muscle("Spine1").transform, false, false);
                if (swab)
                    swab->nostrilCollider = *scene.patient.descendant("nostril_l")->get<Collider>(),
                    swab->TextTriggerEnter();
                // Each prop has just one of the two controllers. When there is no needle, the swab
                // is used without a check, so a new prop in the list needs one of them.
                auto isIn = [&] { return needle ? needle->IsPunctured() : swab->wasInsert(); };
                world.run(0.5, 1 / rate);
                ASSERT_TRUE(isIn());
                // Both ways take the patient from the tool while the hand keeps its grip, so
                // afterwards the tool has to be back in the hand.
                falls ? scene.body.fall() : scene.patient.setActive(false);
                world.run(1.5, 1 / rate);
                EXPECT_FALSE(isIn());
                EXPECT_TRUE(tool.BeingHeld);
                EXPECT_LT(distance(object.position(), hand.grabber->object().position()), 0.15f);
                // A head below 0.7 shows that the patient really fell and doesn't hang on the
                // tool. A deactivated patient is exempt.
                EXPECT_TRUE(!falls || scene.muscle("Head").transform->position().y < 0.7f);
            }
}

// On its way back into the hand, a swab may fly through the nostril.
TEST(Patient, IsNotEnteredByASwabThatHasJustComeOut) {
    PatientScene scene;
    Pose place{{0, 1.4f, 0.3f}};
    SceneObject& object = content().load<Template>("props/swab")->instantiate(scene.world, nullptr, &place);
    object.get<Body>()->setUsesGravity(false);
    CaringHand hand(scene.world, ControllerHand::Right, place.position);
    scene.world.run(2.1);
    hand.squeeze(1);
    hand.grabber->GrabGrabbable(object.get<Grabbable>(), false, nullptr);
    scene.world.run(0.5);
    auto& swab = *object.get<NasalSwabController>();
    swab.nostrilCollider = *scene.patient.descendant("nostril_l")->get<Collider>();
    swab.TextTriggerEnter();
    ASSERT_TRUE(swab.wasInsert());
    swab.Reset();
    // The waits add up: the first try comes 0.1 seconds after Reset() and is refused, the second
    // one 0.6 seconds after it and succeeds.
    for (double wait : {0.1, 0.5}) {
        scene.world.run(wait);
        swab.TextTriggerEnter();
        EXPECT_EQ(swab.wasInsert(), wait > 0.4);
    }
}

// Whatever happens to the hand and to the pierced object, the needle ends up either in it or free again.
TEST_F(Needle, AStuckNeedleSurvivesEveryChange) {
    // stays tells whether the needle is still in the doll after the event. The loop below expects
    // the syringe's attachment to agree with it.
    struct {
        const char* what;
        std::function<void(SceneObject&)> happens;
        bool stays;
    } cases[] = {
        {"let go", [&](SceneObject&) { tool.DropItem(hand.grabber); }, true},
        {"let go and taken again",
         [&](SceneObject&) {
             // Between these two calls nobody holds the syringe, and the needle has to stay in all
             // the same.
             tool.DropItem(hand.grabber);
             hand.grabber->GrabGrabbable(&tool, false, nullptr);
         },
         true},
        {"pulled off by a script", [&](SceneObject&) { tool.DetachFromGrabbable(true); }, false},
        {"released", [&](SceneObject&) { needle.ForceReleasePuncture(); }, false},
        {"hidden for a moment",
         [&](SceneObject&) { syringe.setActive(false), world.run(0.1, frame), syringe.setActive(true); }, true},
        {"the patient is destroyed", [&](SceneObject& doll) { doll.destroyNow(); }, false},
        {"the patient is deactivated", [&](SceneObject& doll) { doll.setActive(false); }, false},
        {"a listener ends it twice",
         [&](SceneObject&) {
             // The listener releases the puncture while it is already being ended, so the second
             // call arrives in the middle of the first. It is removed afterwards, or it would
             // answer later breaks too.
             auto key = needle.OnBreakEvent.add([&](SceneObject*) { needle.ForceReleasePuncture(); });
             needle.PunctureJoint()->BreakJoint();
             needle.OnBreakEvent.removeKey(key);
         },
         false},
    };
    for (auto& c : cases) {
        // A Ref, because one case destroys the doll. The checks below ask for it before they use
        // it.
        Ref<SceneObject> doll = world.item("Doll", {0, 1, 0}, Vector3(0.2f), 5).object();
        // The doll isn't kinematic here, so it can be given a velocity later and the test can see
        // whether a puncture leaves it kinematic.
        doll->get<Body>()->setUsesGravity(false);
        hold();
        needle.InitializePuncture(doll, false, false);
        ASSERT_TRUE(needle.IsPunctured()) << c.what;
        world.run(0.2, frame);
        c.happens(*doll);
        world.run(0.3, frame);
        EXPECT_EQ(needle.IsPunctured(), c.stays) << c.what;
        EXPECT_EQ(tool.BAttachToGrabbable(), c.stays) << c.what;
        EXPECT_FALSE(doll && doll->get<Body>()->isKinematic()) << c.what;
        if (c.stays) {
            Vector3 at = doll->toLocal(syringe.position());
            // In 20 frames of 1/72 second a free doll would travel about 0.14, while the syringe
            // may shift by less than 0.004 in the doll's space.
            doll->get<Body>()->setVelocity({0.5f, 0, 0});
            float off = 0;
            for (int i = 0; i < 20; ++i) {
                world.frame(frame);
                off = std::max(off, distance(doll->toLocal(syringe.position()), at));
            }
            EXPECT_LT(off, 0.004f) << c.what;
            needle.ForceReleasePuncture();
        }
        // Some cases have already dropped the syringe and others leave it in the hand. Both have
        // to end with a free, non-kinematic syringe.
        if (tool.BeingHeld) tool.DropItem(hand.grabber);
        hand.squeeze(0);
        world.frames(2);
        EXPECT_FALSE(tool.BeingHeld) << c.what;
        EXPECT_FALSE(syringe.get<Body>()->isKinematic()) << c.what << ": a free syringe has to fall";
        syringe.get<Body>()->setVelocity(Vector3(0));
        syringe.setPosition({0, 1.3f, 0});
        hand.target.setPosition({0, 1.3f, 0});
        // Collisions between the syringe and the doll don't have to be back at once; they get 0.3
        // seconds.
        world.run(0.3, frame);
        if (doll) {
            EXPECT_FALSE(passesThrough(syringe, *doll)) << c.what;
            doll->destroyNow();
        }
    }
}

// Whatever the player does, a needle in an arm either stays on its axis, or comes out and is in the hand again.
TEST(NeedleInTheArm, StaysOnItsAxisOrFollowsTheHand) {
    // Each move acts on a fresh player whose right hand, sides[1], holds the syringe in an arm. A
    // move may tear the needle out, unless it checks the puncture itself.
    const std::pair<const char*, std::function<void(FullHands&)>> moves[] = {
        {"pulls sideways",
         [](FullHands& w) {
             w.moveHands(1, [](auto& s, float t) { return Pose{s.rest.position + Vector3(0.2f * t, 0, 0)}; });
         }},
        {"turns the wrist",
         [](FullHands& w) {
             // The two swings reach 60 and 90 degrees at different rates, so the wrist passes
             // through many mixed rotations.
             w.moveHands(1, [](auto& s, float t) {
                 return Pose{s.rest.position, euler(60 * std::sin(t * 9), 0, 90 * std::sin(t * 5))};
             });
         }},
        {"walks away",
         [](FullHands& w) {
             w.leftStick = {0, -1}, w.run(1);
         }},
        {"makes a snap turn",
         [](FullHands& w) {
             w.rightStick = {1, 0}, w.run(0.2);
         }},
        {"teleports",
         [](FullHands& w) {
             w.player->inChildren<PlayerTeleport>()->TeleportPlayer({3, 0, 3}, euler(0, 90, 0));
         }},
        {"points at a menu while the game is paused",
         [](FullHands& w) {
             // The hands wander off while time stands still and are back at rest before the clock
             // runs again, so the needle must not have come out.
             w.world.clock.scale = 0;
             w.moveHands(0.3f, [](auto& s, float t) { return Pose{s.rest.position + Vector3(2 * t, t, 0)}; });
             w.moveHands(0.1f, [](auto& s, float) { return s.rest; });
             w.world.clock.scale = 1;
             EXPECT_TRUE(w.sides[1].item->object().get<PunctureController>()->IsPunctured());
         }},
        {"takes it with the other hand",
         [](FullHands& w) {
             // Now the other hand holds the syringe, which is why the final checks ask the tool
             // for its grabber instead of assuming the right hand.
             w.sides[0].hand->ThisGrabber->GrabGrabbable(w.sides[1].item, false, nullptr), w.run(0.5);
         }},
    };
    for (float rate : {30.0f, 72.0f, 120.0f})
        for (auto& [what, move] : moves) {
            SCOPED_TRACE(format("{0} frames a second, the player {1}", rate, what));
            FullHands w(rate);
            Grabbable& tool = w.take(w.sides[1], "syringe");
            auto& needle = *tool.object().get<PunctureController>();
            // A new needle can't pierce for two seconds, so the arm must not appear at the tip
            // earlier.
            w.run(2);
            // The arm is placed right on the tip, so touch alone pierces it. It is a free body
            // without gravity, so it can be dragged along, and damping calms it.
            SceneObject& arm =
                w.world.item("Arm", tool.object().child("syringe_tip")->position(), Vector3(0.04f), 3).object();
            arm.get<Body>()->setUsesGravity(false);
            arm.get<Body>()->setDamping(2);
            w.world.frames(3, w.frame);
            ASSERT_TRUE(needle.IsPunctured());
            // The position and the axis are kept in the arm's space, so the arm's own movement
            // doesn't count as an error.
            Vector3 at = arm.toLocal(tool.object().position());
            Vector3 axis = inverse(arm.rotation()) * tool.object().up();
            auto expectOnAxis = [&] {
                // The offset is split into a part along the axis and the rest. With the axis (0,
                // 1, 0), an offset of (0.0005, 0.01, 0) passes: it is 0.0005 beside the axis and
                // has slid by 0.01.
                Vector3 off = arm.toLocal(tool.object().position()) - at;
                EXPECT_LT(length(off - axis * dot(off, axis)), 0.001f);
                EXPECT_LT(std::abs(dot(off, axis)), 0.0215f);
            };
            move(w);
            if (needle.IsPunctured()) expectOnAxis();
            // The sticks keep their last value, so without this the player would go on walking
            // while things settle.
            w.leftStick = w.rightStick = Vector2(0);
            w.run(1.5);
            EXPECT_TRUE(tool.BeingHeld);
            EXPECT_TRUE(isFinite(arm.position()));
            if (needle.IsPunctured()) {
                expectOnAxis();
                // Released by hand when the move didn't tear it out, so that the checks below see
                // the same state in both cases.
                needle.ForceReleasePuncture();
                w.run(1);
            }
            Grabber* hand = tool.GetPrimaryGrabber();
            ASSERT_TRUE(hand);
            EXPECT_LT(distance(tool.GetGrabPoint()->position(), hand->object().position()), 0.01f);
            EXPECT_FALSE(tool.BAttachToGrabbable());
        }
}

TEST_F(Needle, ALimbFollowsAHandThatPullsItsNeedle) {
    SceneObject& patient = PatientScene::place(world, {0, 0, 0.6f});
    world.box("Ground", {0, -0.5f, 0}, {20, 1, 20});
    hold();
    SceneObject& arm = *OnBody::boneOf(patient, "Bip001 L Forearm");
    moveTipTo(arm.toWorld({-0.08f, 0, 0}), 1);
    // Touch alone may not have pierced the arm. The test is about pulling, so it then starts the
    // puncture itself.
    if (!needle.IsPunctured()) needle.InitializePuncture(&arm, false, false);
    ASSERT_TRUE(needle.IsPunctured());
    world.run(0.2, frame);
    Vector3 from = arm.position(), at = arm.toLocal(syringe.position()), axis = inverse(arm.rotation()) * syringe.up();
    // The pull goes across the needle's axis, where it can't slide, so the arm has to give way.
    hand.moveTo(hand.target.position() + syringe.right() * 0.12f, 1, frame);
    float off = 0;
    // 36 frames of 1/72 second are half a second. Sliding along the axis is allowed, so only the
    // part across it is compared.
    for (int i = 0; i < 36; ++i) {
        world.frame(frame);
        Vector3 offset = arm.toLocal(syringe.position()) - at;
        off = std::max(off, length(offset - axis * dot(offset, axis)));
    }
    EXPECT_LT(off, 0.001f) << "the needle leaves its axis";
    // The hand has moved by 0.12. Less than 0.05 would mean that the limb stays behind, more than
    // 0.25 that it flies off.
    EXPECT_GT(distance(arm.position(), from), 0.05f) << "the arm doesn't follow";
    EXPECT_LT(distance(arm.position(), from), 0.25f) << "the arm is torn away";
}

TEST_F(Needle, ThePatientIsNotifiedOfAPrickInTheBelly) {
    SceneObject& patient = PatientScene::place(world, {0, 0, 2});
    auto& bridge = *patient.inChildren<ExtensionsBehaviourTree>();
    // Each call adds "in" or "out" and the first letter of the tool's name, so a prick with the
    // syringe reads "ins".
    vm.run(
        "said = '' person = {} function person:on_prick(into, tool) said = said .. (into and 'in' or 'out') .. tool.name:sub(1, 1) end");
    bridge.SetLuaObject(vm.global("person").table());
    hold();
    SceneObject& belly = *OnBody::boneOf(patient, "Bip001 Pelvis");
    needle.InitializePuncture(&belly, false, false);
    ASSERT_TRUE(needle.IsPunctured());
    EXPECT_EQ(vm.global("said").text(), "ins");
    // The pelvis was pierced, yet the head is ignored as well: collisions are switched off for
    // more of the patient than the pierced bone.
    EXPECT_TRUE(passesThrough(syringe, *OnBody::boneOf(patient, "Bip001 Head")));
    world.run(0.2, frame);
    needle.PunctureJoint()->BreakJoint();
    // Only the first six characters are compared, which leaves out the letter of the tool after
    // "out".
    EXPECT_EQ(vm.global("said").text().substr(0, 6), "insout");
    // The syringe and its hand are moved clear of the patient together, or the hand would pull the
    // syringe back.
    syringe.setPosition({0, 1.3f, -1});
    hand.target.setPosition({0, 1.3f, -1});
    world.run(0.5, frame);
    EXPECT_FALSE(passesThrough(syringe, patient));
}

TEST_F(Needle, StaysWhereAScriptAttachesItWhenItComesOut) {
    Grabbable &doll = world.item("Doll", {0, 1, 0}, Vector3(0.2f), 5), &dish = world.item("Dish", {1, 1, 0});
    for (Grabbable* thing : {&doll, &dish}) thing->object().get<Body>()->setKinematic(true);
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"torn out", [&] { needle.PunctureJoint()->BreakJoint(); }},
        {"taken off by a script", [&] { tool.DetachFromGrabbable(true); }},
    };
    for (auto& [how, comesOut] : ways) {
        hold();
        needle.InitializePuncture(&doll.object(), false, false);
        ASSERT_TRUE(needle.IsPunctured()) << how;
        // The listener attaches the syringe to the dish while it is still being pulled off the
        // doll. The rest of the release must not undo this.
        auto key = tool.OnPullOffEvent.add([&](Grabbable*) {
            tool.AttachToGrabbable(&dish, ControllerHand::None, 1, true, nullptr, PunctureType::None);
        });
        comesOut();
        // Detaching from the dish below raises the same event, so the listener has to go first, or
        // it would attach the syringe again.
        tool.OnPullOffEvent.removeKey(key);
        EXPECT_FALSE(needle.IsPunctured()) << how;
        Vector3 at = syringe.position();
        // If the syringe is really attached, it makes the same step of 1 along z, although the
        // hand stays behind.
        dish.object().move({0, 0, 1}, true);
        world.frames(2);
        EXPECT_LT(distance(syringe.position(), at + Vector3(0, 0, 1)), 0.001f) << how;
        tool.DetachFromGrabbable(true);
        tool.DropItem(hand.grabber);
    }
}

TEST_F(Needle, ARefusedPunctureHasNoEffect) {
    hold();
    auto touch = [&](SceneObject& thing) {
        needle.InitializePuncture(&thing, false, false);
        return needle.IsPunctured();
    };
    SceneObject& stone = world.item("Stone", {0, 0.5f, 0}).object();
    // A refusal has to come before anything changes: the collisions stay on and the type stays
    // None.
    stone.get<Grabbable>()->couldBePunctured = false;
    EXPECT_FALSE(touch(stone));
    EXPECT_FALSE(passesThrough(syringe, stone));
    EXPECT_EQ(needle.punctureType, PunctureType::None);
    stone.get<Grabbable>()->couldBePunctured = true;
    // The hand grabs the syringe again during the puncture.
    auto key = tool.OnReleaseEvent.add([&] { tool.DetachFromGrabbable(true); });
    // The listener undoes the attachment during the puncture, so the needle must end up free and
    // follow the hand again.
    EXPECT_FALSE(touch(stone));
    tool.OnReleaseEvent.removeKey(key);
    hand.moveTo({0.5f, 1.3f, 0}, 0.5, frame);
    world.run(0.3, frame);
    EXPECT_LT(distance(hand.grabber->object().position(), tool.GetGrabPoint()->position()), 0.01f)
        << "the syringe stays in the hand";
    needle.force_joint = false;
    int told = 0;
    // The listeners append digits, so the order shows: joined gives 1, then broken gives 1 * 10 +
    // 2 = 12. The reverse order would give 21.
    needle.OnJointEvent.add([&](SceneObject*) { told = told * 10 + 1; });
    needle.OnBreakEvent.add([&](SceneObject*) { told = told * 10 + 2; });
    EXPECT_FALSE(touch(stone));
    EXPECT_EQ(told, 12);
    EXPECT_TRUE(passesThrough(syringe, stone)) << "the needle passes through";
    needle.force_joint = true;
    // The stone may be pierced again and force_joint is back on, so the empty hand is the only
    // reason left for a refusal.
    tool.DropItem(hand.grabber);
    EXPECT_FALSE(touch(stone)) << "nobody holds it";
}

TEST_F(Needle, CarriesAPiercedItem) {
    hold();
    // The apple appears right on the tip, so the needle pierces it by touch within a few frames.
    SceneObject& apple = world.item("Apple", tip().position(), Vector3(0.05f)).object();
    apple.get<Body>()->setUsesGravity(false);
    auto& item = apple.add<PropItem>();
    item.Spiked = true;
    world.frames(3, frame);
    ASSERT_TRUE(needle.IsPunctured());
    EXPECT_EQ(needle.punctureType, PunctureType::Item);
    EXPECT_TRUE(needle.IsShowOutline());
    // Here the syringe carries the object, so the apple's place is measured in the syringe's
    // space, the reverse of the tests with a doll.
    Vector3 at = syringe.toLocal(apple.position());
    hand.moveTo({0.5f, 1.5f, 0.3f}, 0.5, frame);
    EXPECT_LT(distance(syringe.toLocal(apple.position()), at), 0.01f);
    needle.ForceReleasePuncture();
    world.frames(2, frame);
    EXPECT_FALSE(apple.get<Grabbable>()->BAttachToGrabbable());
    EXPECT_FALSE(apple.get<Body>()->isKinematic());
}

TEST_F(Needle, AHandCanPullAPiercedItemOffSideways) {
    for (bool isToolHeld : {true, false}) {
        SCOPED_TRACE(isToolHeld);
        hold();
        Grabbable& apple = world.item("Apple", tip().position(), Vector3(0.05f));
        apple.object().add<PropItem>().Spiked = true;
        world.frames(3, frame);
        ASSERT_TRUE(needle.IsPunctured());
        // The apple has to come off both when another hand steadies the syringe and when nothing
        // but the needle holds the two together.
        if (!isToolHeld) tool.DropItem(hand.grabber);
        CaringHand other{world, ControllerHand::Left, apple.object().position()};
        other.squeeze(1);
        other.grabber->GrabGrabbable(&apple, false, nullptr);
        other.moveTo(other.target.position() + Vector3(0.6f, 0, 0), 0.5, frame);
        world.run(0.5, frame);
        EXPECT_FALSE(needle.IsPunctured());
        EXPECT_EQ(other.grabber->HeldGrabbable, &apple);
        EXPECT_LT(distance(apple.object().position(), other.target.position()), 0.1f);
        apple.object().destroyNow();
        // The next pass makes another left hand in the same world, so this one has to go.
        other.hand->object().destroyNow();
    }
}

TEST_F(Needle, APimpleIsSqueezedUntilItBursts) {
    // The pimple is 3 away from the syringe, so no touch can start a puncture before the call
    // below does.
    SceneObject& pimple = world.item("Pimple", {3, 1, 0}, Vector3(0.01f)).object();
    auto& item = pimple.add<PropItem>();
    item.Broken = true;
    vm.setGlobal("pimple", Value(item));
    // most keeps the last value reported, not the largest, so the check below shows that the
    // squeezing ended close to 1.
    vm.run("most, said = 0, '' pimple.luaOnExtrusionHandle = function(_, _, how) most = how end "
           "pimple.luaOnEnterExitExtrusionHandle = function(_, _, into) said = said .. (into and 'in' or 'out') end");
    hold();
    needle.InitializePuncture(&pimple, true, false);
    ASSERT_TRUE(needle.IsPunctured());
    EXPECT_EQ(needle.punctureType, PunctureType::TinyItem);
    world.frames(2, frame);
    hand.moveTo(hand.target.position() - syringe.up() * 0.1f, 0.2, frame);
    // Nobody releases the needle here: the puncture ends by itself once the hand has pushed far
    // enough.
    world.runUntil([&] { return !needle.IsPunctured(); }, 3);
    EXPECT_FALSE(needle.IsPunctured());
    EXPECT_GT(vm.global("most").number(), 0.99);
    EXPECT_EQ(vm.global("said").text(), "inout");
}

TEST_F(Needle, ScriptsAttachTheSyringeToALimbAndFreeIt) {
    // Without gravity, the syringe doesn't drop away from the limb in the passes where no hand
    // holds it.
    physics().gravity = Vector3(0);
    SceneObject& sensor = world.create("Sensor", &tip());
    auto& reach = sensor.add<SphereCollider>();
    reach.setRadius(0.005f), reach.setTrigger(true);
    auto& pin = sensor.add<SyringeNeedle>();
    pin.syringeControll = shots;
    for (bool isHeld : {false, true})
        for (bool isPulled : {false, true}) {
            SCOPED_TRACE(std::string(isHeld ? "held, " : "alone, ") + (isPulled ? "pulled off" : "freed"));
            hold();
            if (!isHeld) tool.DropItem(hand.grabber), hand.squeeze(0);
            // The place is read only now, because the syringe may have been let go just before.
            Pose place{tip().position()};
            SceneObject& limb = world.box("Limb", place.position, Vector3(0.02f), 3);
            limb.setLayer(Layers::number("Ragdoll"));
            limb.get<Body>()->setKinematic(true);
            limb.add<Grabbable>().couldBePunctured = false; // keeps the needle itself from piercing the limb
            world.frames(3, frame);
            ASSERT_TRUE(pin.bCanPluginNpc());
            pin.FixJoinTheTrigger();
            Vector3 before = syringe.position();
            // The limb jumps by 0.1 and the syringe has to make the same step, even when a hand
            // that stays behind holds it.
            limb.setPosition(limb.position() + Vector3(0.1f, 0, 0));
            world.frames(3, frame);
            EXPECT_LT(distance(syringe.position(), before + Vector3(0.1f, 0, 0)), 1e-3f)
                << "the syringe follows the limb";

            // Pulling the tool off and releasing the pin have to lead to the same state: nothing
            // plugged in and a syringe that isn't kinematic.
            if (isPulled) tool.DetachFromGrabbable(true);
            else pin.ReleaseFixJoinTheTrigger();
            EXPECT_FALSE(pin.bPluginNpc());
            // With the limb gone, the pin can't find it again while the hand moves away.
            limb.destroyNow();
            hand.moveTo(hand.target.position() + Vector3(0, 0.1f, 0), 0.2, frame);
            world.run(0.5, frame);
            EXPECT_FALSE(syringe.get<Body>()->isKinematic());
            EXPECT_TRUE(!isHeld || distance(hand.grabber->object().position(), tool.GetGrabPoint()->position()) < 0.01f)
                << "the syringe follows the hand";
            tool.DropItem(hand.grabber);
            hand.squeeze(0);
        }
}

// A needle between two limbs touches both.
TEST_F(Needle, IsFixedToTheLimbThatItStillTouches) {
    SceneObject& sensor = world.create("Sensor");
    sensor.add<SphereCollider>().setTrigger(true);
    sensor.get<SphereCollider>()->setRadius(0.01f);
    sensor.add<Body>().setKinematic(true);
    auto& pin = sensor.add<SyringeNeedle>();
    pin.syringeControll = shots;
    std::vector<SceneObject*> limbs;
    for (const char* name : {"Upper arm", "Forearm"}) {
        limbs.push_back(&world.box(name, Vector3(0), Vector3(0.02f), 3));
        limbs.back()->setLayer(Layers::number("Ragdoll"));
        limbs.back()->get<Body>()->setKinematic(true);
        limbs.back()->add<Grabbable>();
        // The frames between the two make the limbs enter the trigger one after the other, the
        // forearm last.
        world.frames(3, frame);
    }
    // First the limb that entered last leaves, then the one that entered first. Remembering only
    // the latest contact, or clearing it on any exit, would fail in one of the passes.
    for (SceneObject* left : {limbs[1], limbs[0]}) {
        SceneObject* touched = left == limbs[0] ? limbs[1] : limbs[0];
        left->setPosition({1, 0, 0});
        world.frames(3, frame);
        EXPECT_TRUE(pin.bCanPluginNpc());
        pin.FixJoinTheTrigger();
        EXPECT_TRUE(pin.bPluginNpc());
        EXPECT_EQ(tool.attachToGrabbable, touched->get<Grabbable>());
        pin.ReleaseFixJoinTheTrigger();
        // The limb returns for the next pass and thereby becomes the last one to enter.
        left->setPosition(Vector3(0));
        world.frames(3, frame);
    }
}

// --- injections

// The patient moves before the trigger is read, but the needle follows only at the end of the frame.
TEST_F(Needle, InjectsIntoALimbThatMovesInTheSameFrame) {
    vm.setGlobal("syringe", Value(shots));
    vm.run(R"(said = ''
        syringe.luaFunctionOnRaycastHit = function(_, hit) said = said .. hit.collider.object.name end
        syringe.luaOnShootNoPlug = function() said = said .. 'missed' end)");
    hold();
    SceneObject& limb = world.item("Limb", tip().position(), Vector3(0.04f)).object();
    limb.get<Body>()->setKinematic(true);
    needle.InitializePuncture(&limb, false, false);
    ASSERT_TRUE(needle.IsPunctured());
    // Called directly, since no bottle is put into the syringe in this test.
    shots.OnAttachedAmmo();
    // The limb reaches only 0.02 to each side, so after a jump of 0.3 a ray from the syringe's old
    // place would miss it.
    limb.setPosition(limb.position() + Vector3(0.3f, 0, 0));
    shots.Shoot();
    EXPECT_EQ(vm.global("said").text(), "Limb");
}

// The limb moves while the needle comes out, but an inserted needle follows only at the end of the frame.
TEST_F(Needle, BruisesTheLimbWhereItIsNow) {
    // The replacement function captures nothing, so it can hand out its result only through a
    // static variable, which has to be cleared first.
    static Vector3 bruise;
    bruise = Vector3(0);
    // The hook is shared by all syringes and has to be put back at the end. An ASSERT in this
    // test's body could return early and skip that.
    auto original = std::exchange(SyringeControll::bruise,
                                  [](SceneObject&, const Vector3& at, const Vector3&, float, float) { bruise = at; });
    hold();
    SceneObject& limb = world.item("Limb", tip().position(), Vector3(0.04f)).object();
    limb.get<Body>()->setKinematic(true);
    needle.InitializePuncture(&limb, false, false);
    for (int i = 0; i < 10 && needle.IsPunctured(); ++i) { // until the limb is too far from the hand
        limb.setPosition(limb.position() + Vector3(0.1f, 0, 0));
        world.frame(1 / 15.0f);
    }
    // A bruise at the limb's place of one frame earlier would be 0.1 off and exceed this limit.
    EXPECT_LT(distance(bruise, limb.position()), 0.04f);
    SyringeControll::bruise = original;
}

TEST_F(Needle, AnInjectionEmptiesTheInsertedBottle) {
    SceneObject &bottle = prop("bottle", {2, 1, 0}), &ball = prop("rubber_ball", {2, 1, 1});
    auto& liquid = *bottle.inChildren<FluidFillController>();
    vm.setGlobal("syringe", Value(shots));
    vm.setGlobal("bottle", Value(*bottle.get<PotionBottle>()));
    // The script writes a short protocol: the audio code as a digit, h for a hit, n for a shot
    // that isn't plugged in, a and d for a bottle attached and detached.
    vm.run(R"(said = ''
        syringe.luaObject = {}
        syringe.luaFunctionPlayerAudio = function(t, code) assert(t == syringe.luaObject) said = said .. code sounds_empty = syringe.bEmptyAmmo end
        syringe.luaFunctionOnRaycastHit = function(_, hit) said = said .. 'h' assert(hit.distance < 0.06 and hit.collider.object.name == 'Arm') end
        syringe.luaOnShootNoPlug = function() said = said .. 'n' end
        bottle.luaObject = {}
        bottle.luaFuncOnAttachedAmmo = function(t, tool) assert(tool == syringe) said = said .. 'a' end
        bottle.luaFuncOnDetachedAmmo = function(t, tool) said = said .. 'd' end)");
    // Reading also clears the text, so each check sees only what happened since the last one.
    auto said = [&] {
        std::string all = vm.global("said").text();
        vm.run("said = ''");
        return all;
    };
    // Holds the trigger for three frames, then lets go for three, so that the next press counts as
    // a new one.
    auto press = [&](float most = 1) {
        world.input->RightTrigger = most;
        world.frames(3, frame);
        world.input->RightTrigger = 0;
        world.frames(3, frame);
        return said();
    };
    hold();
    shots.emptyTip = world.create("Tip", &syringe);
    EXPECT_EQ(press(), "1n") << "no bottle";
    EXPECT_TRUE(shots.emptyTip->isActive());
    SnapZone& seat = *shots.PotionSnapZone();
    seat.GrabGrabbable(ball.get<Grabbable>(), true);
    EXPECT_FALSE(seat.HeldItem) << "no potion";
    seat.GrabGrabbable(bottle.get<Grabbable>(), true);
    ASSERT_TRUE(seat.HeldItem);
    EXPECT_EQ(said(), "a");
    world.box("Arm", tip().position(), Vector3(0.04f));
    // A trigger pressed to 0.6 doesn't shoot yet, so the script hears nothing.
    EXPECT_EQ(press(0.6f), "");
    EXPECT_EQ(press(), "1h");
    world.run(1.6, frame);
    EXPECT_EQ(liquid.liquidRenderer->level, 0);

    // Refilled before the bottle is taken out, so that any liquid lost after that would show.
    liquid.RecoverLiquid(true);
    world.input->BButtonDown = true;
    world.frame(frame);
    world.input->BButtonDown = false;
    EXPECT_FALSE(seat.HeldItem);
    EXPECT_EQ(said(), "d");
    // The arm is still at the tip, but without a bottle the shot is reported as not plugged in
    // instead of as a hit.
    EXPECT_EQ(press(), "1n");
    world.run(1, frame);
    EXPECT_EQ(liquid.liquidRenderer->level, 1) << "a removed bottle keeps its liquid";
    // HeldBottle() still gives the bottle after it has left the seat, so it doesn't tell whether
    // one is inserted.
    EXPECT_EQ(shots.HeldBottle(), bottle.get<PotionBottle>());
    seat.GrabGrabbable(bottle.get<Grabbable>(), true);
    EXPECT_EQ(said(), "a");
    // The bottle is destroyed in its seat. The text after the next press has no d, so the script
    // isn't told of a detachment.
    bottle.destroyNow();
    EXPECT_EQ(press(), "1n") << "the bottle has disappeared from the syringe";
    EXPECT_TRUE(vm.global("sounds_empty").flag());
    shots.MustChamberRounds = true, shots.BulletInChamber = false;
    EXPECT_EQ(press(), "2");
}

TEST(FluidFillController, StopsAtItsTargetLevel) {
    GameWorld world;
    SceneObject& glass = world.create("Glass");
    // The level is later compared with ==, so filling has to end exactly on the target and not
    // merely within a step of it.
    glass.add<Liquid>().level = 0.755f;
    auto& fill = glass.add<FluidFillController>();
    int cleared = 0, finished = 0;
    fill.RegisterOnClearEvent([&] { ++cleared; });
    fill.OnFinishEvent.add([&] { ++finished; });
    fill.ClearLiquid();
    // The clear event comes at once, before any frame has run, while the finish event waits until
    // the level is reached.
    EXPECT_EQ(cleared, 1);
    // Frames with a step of zero stand for a pause: the level must not change although updates go
    // on.
    world.frames(100, 0);
    EXPECT_EQ(glass.get<Liquid>()->level, 0.755f) << "the game is paused";
    world.frames(100);
    EXPECT_EQ(finished, 1);
    fill.RecoverLiquid(false);
    world.frames(100);
    EXPECT_EQ(finished, 2);
    EXPECT_EQ(glass.get<Liquid>()->level, 0.755f);
    // The level stops at 1, short of the wanted 1.5, so the finish event isn't raised a third
    // time.
    fill.SetLiquidLevel(1.5f); // more than the glass holds
    world.frames(100);
    EXPECT_EQ(finished, 2);
    EXPECT_EQ(glass.get<Liquid>()->level, 1);
}

TEST(Insertable, StaysInItsSocketUntilItIsPulledOut) {
    GameWorld world;
    SceneObject& socket = world.create("Socket");
    socket.setPosition({0, 1, 0});
    auto& around = socket.add<SphereCollider>();
    around.setTrigger(true);
    around.setRadius(0.1f);
    auto& insertor = socket.add<Insertor>();
    insertor.AttachPoint = world.create("Point", &socket);
    insertor.GrabbableComp = socket.add<Grabbable>();
    Grabbable& plug = world.item("Plug", {0, 1, 0.4f}, Vector3(0.04f));
    plug.object().get<Body>()->setUsesGravity(false);
    auto& insertable = plug.object().add<Insertable>();
    TestHand hand(world, ControllerHand::Right, {0, 1, 0.4f}, true);
    world.run(0.3);
    plug.object().get<Body>()->setUsesGravity(true);
    hand.grab();
    ASSERT_TRUE(plug.BeingHeld);
    // Moves the hand by the distance the plug still has to go, so it is the plug and not the hand
    // that arrives at the place.
    auto plugTo = [&](Vector3 place) { hand.moveTo(hand.target.position() + place - plug.object().position(), 0.5); };
    plugTo({0, 1, 0.1f});
    EXPECT_TRUE(insertable.InInsertingProgress()) << plug.object().position().z;
    // At the centre of the socket the plug is taken over: it leaves the hand and sits exactly on
    // the attach point.
    plugTo({0, 1, 0});
    EXPECT_TRUE(insertable.IsAttached());
    EXPECT_FALSE(plug.BeingHeld);
    EXPECT_EQ(plug.object().localPosition(), Vector3(0));

    // At 0.1 the plug is let go half way and still belongs to the socket; at 0.3 it is out. The
    // limit of 0.15 below only tells the two passes apart.
    for (float offset : {0.1f, 0.3f}) { // half way, and out
        hand.squeeze(0);
        hand.target.setPosition({0, 1, 0});
        world.run(0.3);
        hand.squeeze(1);
        hand.grabber->GrabGrabbable(&plug, false, nullptr);
        EXPECT_TRUE(insertable.InRemovalProgress());
        hand.moveTo({0, 1, offset}, 0.6);
        EXPECT_EQ(insertable.IsAttached(), offset < 0.15f);
        EXPECT_FALSE(plug.object().get<Body>()->usesGravity()) << "the plug would sag in the hand";
        hand.release();
    }
    EXPECT_TRUE(plug.object().get<Body>()->usesGravity()) << "the plug would stay in the air";
    EXPECT_FALSE(plug.object().parent());
    EXPECT_FALSE(plug.object().get<Body>()->isKinematic());
    Vector3 at = plug.object().position();
    // The socket jumps up by 4 and its release event is raised. A plug that is already out must
    // neither follow nor react.
    socket.setPosition({0, 5, 0});
    insertor.GrabbableComp->OnReleaseEvent.raise();
    world.frames(2);
    EXPECT_LT(distance(plug.object().position(), at), 0.1f);
    EXPECT_TRUE(plug.isEnabled());

    // The socket disappears while a hand, to which the plug is parented, takes the plug out.
    plug.GrabPhysics = GrabPhysics::Kinematic;
    plug.ParentToHands = true;
    auto grab = [&] {
        hand.squeeze(1);
        hand.grabber->GrabGrabbable(&plug, false, nullptr);
    };
    socket.setPosition({0, 1, 0});
    hand.target.setPosition({0, 1, 0.03f});
    world.run(0.3);
    plug.object().setPosition({0, 1, 0.03f}); // only now; otherwise the hand would push it away
    grab();
    // Inserted by a direct call while the hand holds the plug, so that the hand is its parent when
    // the insertion begins.
    insertable.StartInsert(&insertor);
    world.frames(2);
    ASSERT_TRUE(insertable.IsAttached());
    grab();
    ASSERT_TRUE(insertable.InRemovalProgress());
    // The socket goes in the middle of the removal, so the plug has to get its collider back
    // without the socket's help.
    socket.destroyNow();
    world.frames(2);
    hand.release();
    EXPECT_FALSE(insertable.IsAttached());
    EXPECT_TRUE(plug.object().get<Collider>()->isEnabled()) << "the plug would fall through the floor";

    // The plug is in no socket now, so detaching must leave the parent that something else has
    // given it.
    SceneObject& tray = world.create("Tray");
    plug.object().setParent(&tray);
    insertable.DetachTarget(); // scripts also call this for plugs that are in no socket
    EXPECT_EQ(plug.object().parent(), &tray);
}
