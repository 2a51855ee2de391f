/*
 * Builds a small scene for each test, adds the component under test to an object, lets simulated
 * time pass and then checks positions, parents, events or recorded sounds. The fixture supplies a
 * new world, a floor and a right hand, and tests that need more create it themselves. Objects
 * usually get a few frames after they are set up, before the hand grips or damage is dealt. Checks
 * that follow a call without a frame in between demand an immediate effect, while those after
 * frames or run allow the world time to react. Sound tests must start recording before anything
 * can land.
 */
#include "engine/audio/events.h"
#include "engine/graphics/camera.h"
#include "game/base/layers.h"
#include "game/base/vr_utils.h"
#include "game/grab/snap_zone.h"
#include "game/hands/interaction_finger.h"
#include "game/mechanisms/button.h"
#include "game/mechanisms/camera_shake.h"
#include "game/mechanisms/collision_sound.h"
#include "game/mechanisms/damageable.h"
#include "game/mechanisms/grab_point_trigger.h"
#include "game/mechanisms/grab_reactions.h"
#include "game/mechanisms/hand_offset.h"
#include "game/mechanisms/joint_breaker.h"
#include "game/mechanisms/puncture_collider.h"
#include "game/mechanisms/static_batch.h"
#include "game/mechanisms/tooltip.h"
#include "game/sound/audio_manager.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
// Members are initialised in the order of their declaration, so world has to stay first: both the
// hand and the floor are created in it. The floor is 1 m thick and centred at y = -0.5, which puts
// its surface at y = 0, the height that the tests count from.
struct Mechanisms : testing::Test {
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}};
    SceneObject& floor = world.box("Floor", {0, -0.5f, 0}, {20, 1, 20});
    Mechanisms() { floor.setLayer(layers::surface); }
    // Makes one channel at 8000 samples per second, so beep(0.5f) holds 4000 samples and lasts
    // half a second at normal pitch.
    Keep<AudioClip> beep(float seconds) {
        return AudioClip::make("beep", std::vector<float>(size_t(seconds * 8000), 0.1f), 1, 8000);
    }
};
}

// Two cups fall from 1 m while a ball rolls between them. The ball starts with its centre one
// radius above the floor and so has no fall that could count as a landing: exactly two sounds
// means that rolling is silent.
TEST_F(Mechanisms, LandingsMakeOneSoundAtTheirPosition) {
    AudioManager::Instance().initState = Varnholt::Framework::InitState::Inited;
    auto& audio = world.part<Audio>();
    audio.record();
    for (float x : {-1.0f, 2.0f}) world.item("Cup", {x, 1, 0}).object().add<CollisionSound>();
    auto& ball = world.create("Ball");
    ball.setPosition({0, 0.05f, -3});
    ball.add<SphereCollider>().setRadius(0.05f);
    ball.add<Body>();
    ball.add<CollisionSound>();
    world.run(0.3);
    ball.get<Body>()->setVelocity({0, 0, 1});
    world.run(2);
    ASSERT_EQ(audio.startedSounds.size(), 2u);
    // The cups may land in either order, so the sum of both positions is checked: -1 + 2 = 1.
    EXPECT_NEAR(audio.startedSounds[0].position.x + audio.startedSounds[1].position.x, 1, 0.1f);
    // Cups at rest still touch the floor, and that lasting contact must not start another sound.
    world.run(2);
    EXPECT_EQ(audio.startedSounds.size(), 2u);
}

TEST_F(Mechanisms, ItemsSoundLikeTheirMaterial) {
    AudioManager::Instance().initState = Varnholt::Framework::InitState::Inited;
    auto& audio = world.part<Audio>();
    audio.record();
    const struct {
        const char *item, *clips;
    } cases[] = {
        {"tin", "metal"}, {"bottle", "glass"}, {"rubber_ball", "rubber"}, {"plush_toy", "thud"}, {"pen", "knock"}};
    // All items fall from the same place, one after the other, and the clip's name needs to
    // contain the expected word but not equal it.
    for (auto& c : cases) {
        Pose above{{0, 0.5f, 0}};
        SceneObject& item =
            content().load<Template>(std::string("props/") + c.item)->instantiate(world, nullptr, &above);
        // Clearing the list just before the fall makes entry 0 the first sound of this item and
        // not one of the item before it.
        audio.startedSounds.clear();
        world.run(1);
        ASSERT_FALSE(audio.startedSounds.empty()) << c.item;
        EXPECT_NE(audio.startedSounds[0].clip.find(c.clips), std::string::npos)
            << c.item << " sounds like " << audio.startedSounds[0].clip;
        // The next item appears at the same spot and would otherwise land on this one, which could
        // mix two materials.
        item.destroy();
    }
}

TEST_F(Mechanisms, HardLandingsAreLouderAndAnItemThatTremblesIsSilent) {
    AudioManager::Instance().initState = Varnholt::Framework::InitState::Inited;
    auto& audio = world.part<Audio>();
    audio.record();
    SceneObject& cup = world.item("Cup", {0, 0.05f, 0}).object();
    cup.add<CollisionSound>();
    world.run(1);
    // Throws the resting cup upwards and returns the volume of the first sound that follows, or 0
    // if there was none. The pause must be longer than the flight, or the landing would be counted
    // for the next throw. At normal gravity 3 m/s means about 0.6 s in the air, well within the
    // 1.5 s given.
    auto throwUp = [&](float speed, double pause) {
        audio.startedSounds.clear();
        cup.get<Body>()->setVelocity({0, speed, 0});
        world.run(pause);
        return audio.startedSounds.empty() ? 0 : audio.startedSounds[0].volume;
    };
    // At 0.25 m/s the cup rises by about 3 mm, which stands for trembling. Ten hops in a row show
    // that repetition doesn't add up to a sound either.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(throwUp(0.25f, 0.2), 0);
    float soft = throwUp(1, 1), hard = throwUp(3, 1.5);
    EXPECT_GT(soft, 0);
    EXPECT_GT(hard, 1.2f * soft);
}

// Follows one cup through damage, death in the hand and respawn. The string of events records
// their order as well as their number, so a repeated or misplaced event fails the last check.
TEST_F(Mechanisms, DestroyedItemsLeaveTheHandAndRespawn) {
    Grabbable& cup = world.item("Cup", {0, 1, 0});
    auto& damageable = cup.object().add<Damageable>();
    damageable.Health = 10;
    damageable.DestroyOnDeath = false;
    damageable.Respawn = true;
    damageable.RespawnTime = 1;
    // The shards are a child of the cup and start inactive. Death has to switch them on, and the
    // respawn has to switch them off again.
    SceneObject& shards = world.create("Shards", &cup.object());
    shards.setActive(false);
    damageable.ActivateGameObjectsOnDeath = {shards};
    auto& collider = cup.object().add<DamageCollider>();
    collider.TakeCollisionDamage = true;
    std::string events;
    // A collision is expected to cost 5, so a Health of 10 lasts for two hits. Any other amount
    // leaves a question mark in the string.
    damageable.onDamaged.add([&](float amount) { events += amount == 5 ? "hit " : "? "; });
    damageable.onDestroyed.add([&] {
        events += "dead ";
        damageable.DestroyThis(); // must have no effect
    });
    damageable.onRespawn.add([&] { events += "back"; });
    SceneObject& table = world.box("Table", {0, 0.4f, 0}, {1, 0.8f, 1});
    world.frames(5);
    right.grab();
    ASSERT_TRUE(cup.BeingHeld);
    // The table's top is at y = 0.8, so moving the hand there from y = 1 knocks the held cup
    // against it. The second hit should be fatal, and the loop allows one more before it gives up.
    for (int i = 0; i < 3 && !damageable.destroyed; ++i) {
        right.moveTo({0, 0.8f, 0}, 0.1);
        right.moveTo({0, 1, 0}, 0.1);
    }
    ASSERT_TRUE(damageable.destroyed);
    // Death must take the cup out of the hand although the grip is still closed, and a kinematic
    // body keeps the dead cup from falling.
    EXPECT_FALSE(right.grabber->HoldingItem());
    EXPECT_TRUE(cup.object().get<Body>()->isKinematic());
    EXPECT_TRUE(shards.isActive());
    right.squeeze(0);
    // Damage to an item that is already dead must be ignored: it would otherwise add another entry
    // to the events.
    damageable.DealDamage(50);
    // Without the table there is nothing close below the revived cup to hit, so Health can be
    // compared with its full value of 10.
    table.destroy();
    world.run(1.1);
    EXPECT_FALSE(damageable.destroyed);
    EXPECT_EQ(damageable.Health, 10);
    EXPECT_FALSE(cup.object().get<Body>()->isKinematic());
    EXPECT_FALSE(shards.isActive());
    EXPECT_TRUE(events == "hit hit dead back") << events;
}

// The vase is put into the zone during the half second in which it is dead. The respawn must then
// leave it on the shelf and not take it back to where it started, about 1.4 m away.
TEST_F(Mechanisms, DestroyedItemsRespawnInTheSnapZoneThatHoldsThem) {
    Grabbable& vase = world.item("Vase", {0, 1, 0}, Vector3(0.05f));
    auto& damageable = vase.object().add<Damageable>();
    damageable.DestroyOnDeath = false;
    damageable.Respawn = true;
    damageable.RespawnTime = 0.5f;
    SceneObject& shelf = world.create("Shelf");
    shelf.setPosition({1, 1, 1});
    auto& zone = shelf.add<SnapZone>();
    world.frames(2);
    damageable.DealDamage(1000);
    zone.GrabGrabbable(&vase, false);
    world.run(1.5);
    ASSERT_FALSE(damageable.destroyed);
    EXPECT_LT(distance(vase.object().position(), shelf.position()), 0.001f);
}

TEST_F(Mechanisms, ItemsThatDeactivateThemselvesOnDeathRespawn) {
    SceneObject& shelf = world.create("Shelf");
    // The first pass deactivates the cup itself and the second its parent. isActive is false for
    // the cup in both cases, so the countdown to the respawn has to go on although the object that
    // owns it is inactive.
    for (bool withParent : {false, true}) {
        Grabbable& cup = world.item("Cup", {0, 1, 0});
        cup.object().setParent(&shelf);
        auto& damageable = cup.object().add<Damageable>();
        damageable.DestroyOnDeath = false;
        damageable.Respawn = true;
        damageable.RespawnTime = 0.5f;
        damageable.DeactivateGameObjectsOnDeath = {withParent ? shelf : cup.object()};
        world.frames(3);
        damageable.DealDamage(100);
        // The respawn is due after 0.5 s. The checks at 0.3 s and 0.7 s lie on either side of it.
        world.run(0.3);
        EXPECT_FALSE(cup.object().isActive());
        world.run(0.4);
        EXPECT_TRUE(cup.object().isActive()) << withParent;
        EXPECT_FALSE(damageable.destroyed);
        // Health was not set here, so this also checks that the default of 100 is restored.
        EXPECT_EQ(damageable.Health, 100);
        EXPECT_FALSE(cup.object().get<Body>()->isKinematic());
        cup.object().destroy();
    }
}

// Covers the whole life of a puncture: the needle flies into the doll, is drawn out again, and
// finally is destroyed while it sticks.
TEST_F(Mechanisms, NeedlesStickUntilPulledOut) {
    SceneObject& needle = world.create("Needle");
    needle.setPosition({0, 1, 0});
    needle.add<CapsuleCollider>().setRadius(0.01f);
    needle.get<CapsuleCollider>()->setHeight(0.2f);
    needle.add<Body>().setUsesGravity(false);
    auto& puncture = needle.add<PunctureCollider>();
    puncture.FRequiredPenetrationForce = 20;
    SceneObject& doll = world.box("Doll", {0, 1.4f, 0}, Vector3(0.2f), 2);
    doll.get<Body>()->setUsesGravity(false);
    SceneObject& wall = world.box("Wall", {0, 1, 0.5f}, Vector3(0.2f));
    wall.isStatic = true;
    // A static object can't be punctured, even though the wall has a collider like the doll.
    EXPECT_FALSE(puncture.CanPunctureObject(&wall));
    world.frames(2);
    // The needle's tip is at y = 1.1 and the doll's underside at 1.3. At 6 m/s the gap closes in
    // about 0.03 s, so one second is ample time to wait for the puncture.
    needle.get<Body>()->setVelocity({0, 6, 0});
    ASSERT_TRUE(world.runUntil([&] { return puncture.HasPunctured; }, 1));
    EXPECT_EQ(puncture.PuncturedObject, &doll);
    // While the needle sticks, the two colliders must ignore each other, or physics would push the
    // overlapping bodies apart.
    EXPECT_TRUE(needle.get<Collider>()->ignores(*doll.get<Collider>()));
    EXPECT_TRUE(world.find("JointHelper"));

    // The doll is held in place while the needle is pulled out slowly.
    doll.get<Body>()->setKinematic(true);
    // With both bodies kinematic, the joint can't drag the doll along, and the distance between
    // them depends on the steps below alone.
    needle.get<Body>()->setKinematic(true);
    Vector3 place = needle.position();
    // The target moves down by 5 mm per frame and is kept in place, not read back from the needle.
    // The limit of 200 steps, or 1 m, ends the loop if the needle never comes free.
    for (int i = 0; i < 200 && puncture.HasPunctured; ++i, world.frames(1))
        needle.get<Body>()->moveTo(place -= Vector3(0, 0.005f, 0));
    EXPECT_FALSE(puncture.HasPunctured);
    // The colliders and the helper object are checked one frame after the puncture has ended,
    // which leaves time for the clean-up.
    world.frames(1);
    EXPECT_FALSE(needle.get<Collider>()->ignores(*doll.get<Collider>()));
    EXPECT_FALSE(world.find("JointHelper"));
    EXPECT_FALSE(doll.get<FixedJoint>());

    doll.get<Body>()->setKinematic(false);
    // Punctures by a direct call, without an impact, to have the needle stuck again at once.
    puncture.DoPuncture(doll.get<Collider>(), Vector3(0));
    ASSERT_TRUE(puncture.HasPunctured);
    needle.destroy();
    world.frames(2);
    EXPECT_FALSE(world.find("JointHelper")) << "the joint's helper object is left";
}

// The skewer is kinematic and stands still, so the height of the cheese shows how far the hand has
// slid it. The skewer's upper end is at y = 1.15: a goal of 1.1 pushes the cheese on, and 1.6 is
// far beyond the end.
TEST_F(Mechanisms, HandsSlideAnObjectAlongASkewerAndPullItOff) {
    SceneObject& skewer = world.create("Skewer");
    skewer.setPosition({0, 1, 0});
    skewer.add<CapsuleCollider>().setRadius(0.005f);
    skewer.get<CapsuleCollider>()->setHeight(0.3f);
    skewer.add<Body>().setKinematic(true);
    auto& puncture = skewer.add<PunctureCollider>();
    Grabbable& cheese = world.item("Cheese", {0, 1.19f, 0});
    world.frames(2);
    puncture.DoPuncture(cheese.object().get<Collider>(), Vector3(0));
    ASSERT_TRUE(puncture.HasPunctured);
    right.moveTo({0, 1.19f, 0}, 0.2);
    right.grab();
    ASSERT_TRUE(cheese.BeingHeld);
    right.moveTo({0, 1.1f, 0}, 0.5);
    world.run(0.5);
    EXPECT_NEAR(cheese.object().position().y, 1.1f, 0.02f) << "pushed onto the skewer";
    right.moveTo({0, 1.6f, 0}, 0.5);
    world.run(0.5);
    EXPECT_FALSE(puncture.HasPunctured);
    // Coming off the skewer must end the puncture but not the grip.
    EXPECT_TRUE(cheese.BeingHeld);
    EXPECT_NEAR(cheese.object().position().y, 1.6f, 0.05f);
}

TEST_F(Mechanisms, SkewerInARubberBallDoesNotBounce) {
    world.box("Floor", {5, -0.5f, 5}, {4, 1, 4});
    SceneObject &ball = world.create("Ball"), &skewer = world.create("Skewer");
    ball.setPosition({5, 0.035f, 5});
    ball.add<SphereCollider>().setRadius(0.035f);
    // A bouncy material and a light ball are the hardest case: the impact of the skewer must end
    // in a puncture before the rebound can throw the ball.
    auto rubber = make<PhysicsMaterial>();
    rubber->bounciness = 0.8f;
    ball.get<SphereCollider>()->setMaterial(rubber);
    ball.add<Body>().setMass(0.06f);
    skewer.setPosition({5, 0.4f, 5});
    skewer.add<CapsuleCollider>().setRadius(0.005f);
    skewer.get<CapsuleCollider>()->setHeight(0.3f);
    skewer.add<Body>();
    auto& puncture = skewer.add<PunctureCollider>();
    world.frames(2);
    skewer.get<Body>()->setVelocity({0, -6, 0});
    // Every frame is checked because a bounce could be over by the end. The ball's centre rests at
    // y = 0.035, so it may rise by less than 6.5 cm.
    for (int i = 0; i < 72; ++i) {
        world.frames(1);
        ASSERT_LT(ball.position().y, 0.1f);
    }
    EXPECT_TRUE(puncture.HasPunctured);
}

// The hand's model is attached to the grab point nearest to an empty hand before anything is
// gripped. The test then walks through what can take that point away: a held item, a disabled
// point and the destruction of the whole lever.
TEST_F(Mechanisms, EmptyHandsAreShownAtAGrabPointBeforeGrabbing) {
    SceneObject& model = world.create("Model", &right.target);
    right.grabber->HandsGraphics = model;
    Grabbable& lever = world.item("Lever", {0, 1, 0.5f});
    lever.object().get<Body>()->setUsesGravity(false);
    SceneObject& volume = world.create("Volume", &lever.object());
    SceneObject& grip = world.create("Grip", &lever.object());
    grip.add<GrabPoint>();
    volume.add<SphereCollider>().setTrigger(true);
    volume.get<SphereCollider>()->setRadius(0.15f);
    auto& trigger = volume.add<GrabPointTrigger>();
    trigger.GrabObject = lever;
    SceneObject& end = world.create("End", &lever.object());
    end.setPosition({0.1f, 1, 0.5f});
    trigger.GrabPoints = {*grip.get<GrabPoint>(), end.add<GrabPoint>()};
    Grabbable& cup = world.item("Cup", {0, 1, 0}, Vector3(0.05f));
    world.frames(5);
    right.grab();
    ASSERT_TRUE(cup.BeingHeld);
    // The hand is now 0.1 m from the centre of a trigger with a radius of 0.15 m. It is inside,
    // but it still holds the cup.
    right.moveTo({0, 1, 0.4f}, 0.2);
    world.frames(3);
    EXPECT_EQ(right.grabber->HeldGrabbable, &cup) << "hands that hold an item are ignored";
    right.release();
    // The hand becomes empty while it is inside the trigger, so the attachment can't depend on a
    // new entry into the volume.
    cup.object().destroy();
    world.frames(3);
    EXPECT_EQ(model.parent(), &grip) << "the model moves without leaving the trigger first";
    EXPECT_FALSE(lever.BeingHeld);

    lever.object().get<Body>()->setVelocity(Vector3(0)); // the cup has pushed the lever
    lever.object().get<Body>()->setAngularVelocity(Vector3(0));
    // The second grab point is 0.1 m beside the first. With the hand directly at it, it is the
    // nearer one and has to take over the model.
    right.moveTo(end.position(), 0.2);
    world.frames(2);
    ASSERT_EQ(model.parent(), &end);
    grip.setActive(false);
    world.frames(2);
    EXPECT_EQ(model.parent(), &end) << "disabling the other grab point must not move the model";
    grip.setActive(true);
    end.setActive(false);
    // There is no frame before this check: the model has to leave a disabled grab point at once,
    // since it would be hidden along with it.
    EXPECT_EQ(model.parent(), &right.target) << "the model returns from the disabled grab point";
    world.frames(2);
    EXPECT_EQ(model.parent(), &grip) << "the model moves to the other grab point";

    right.squeeze(1);
    world.frames(4);
    EXPECT_EQ(right.grabber->HeldGrabbable, &lever);
    right.release();
    world.frames(3);
    ASSERT_EQ(model.parent(), &grip);
    // The model is a child of the grip at this moment and would be destroyed with the lever if it
    // weren't given back to the hand first.
    lever.object().destroy();
    world.frames(2);
    EXPECT_EQ(model.parent(), &right.target) << "the model returns from the destroyed item";
    EXPECT_TRUE(model.isActive());
    EXPECT_FALSE(right.grabber->HoldingItem());
}

// The hands are 1 m apart and each has a trigger of its own, but both triggers name the same grab
// point. Its destruction has to send each model back to its own hand.
TEST_F(Mechanisms, BothHandModelsReturnFromADestroyedGrabPoint) {
    TestHand left{world, ControllerHand::Left, {-0.5f, 1, 1}};
    right.target.setPosition({0.5f, 1, 1});
    SceneObject &lever = world.create("Lever"), &grip = world.create("Grip", &lever);
    lever.setPosition({0, 1, 1});
    grip.add<GrabPoint>();
    std::vector<SceneObject*> models;
    for (TestHand* hand : {&right, &left}) {
        models.push_back(&world.create("Model", &hand->target));
        hand->grabber->HandsGraphics = *models.back();
        SceneObject& volume = world.create("Volume", &lever);
        volume.setPosition(hand->target.position());
        volume.add<SphereCollider>().setTrigger(true);
        volume.get<SphereCollider>()->setRadius(0.1f);
        volume.add<GrabPointTrigger>().GrabPoints = {*grip.get<GrabPoint>()};
    }
    world.frames(3);
    ASSERT_TRUE(models[0]->isBelow(grip) && models[1]->isBelow(grip));
    lever.destroy();
    world.frames(2);
    EXPECT_EQ(models[0]->parent(), &right.target);
    EXPECT_EQ(models[1]->parent(), &left.target);
}

// Goes through a return that is interrupted: caught by a hand, blocked by another item, then
// completed. Gravity is checked at each stage, because the return switches it off and has to give
// it back whenever it stops early.
TEST_F(Mechanisms, ItemsReturnToTheirSnapZoneUnlessItIsOccupied) {
    SceneObject& place = world.create("Place");
    place.setPosition({0, 1, 1});
    auto& zone = place.add<SnapZone>();
    Grabbable& cup = world.item("Cup", {0, 1, 0}, Vector3(0.05f));
    auto& back = cup.object().add<ReturnToSnapZone>();
    back.ReturnTo = zone;
    back.LerpSpeed = 2;
    Grabbable& other = world.item("Other", {1, 1, 0}, Vector3(0.05f));
    world.frames(3);
    right.grab();
    world.run(0.3);
    ASSERT_TRUE(cup.BeingHeld);
    right.release();
    world.run(0.3);
    EXPECT_FALSE(cup.object().get<Body>()->usesGravity()) << "the item floats on its way back";
    right.grabber->GrabGrabbable(&cup, false, nullptr); // caught on its way
    right.squeeze(0.7f);
    world.frames(3);
    EXPECT_FALSE(cup.object().get<Body>()->usesGravity()) << "the hand carries the item's weight";
    right.release();
    EXPECT_TRUE(cup.object().get<Body>()->usesGravity());
    world.run(0.3);
    // The cup is on its way again when another item takes its place. It can't arrive now and must
    // fall like an ordinary item.
    zone.GrabGrabbable(&other, false);
    world.frames(2);
    EXPECT_TRUE(cup.object().get<Body>()->usesGravity()) << "the item must not float permanently";
    zone.ReleaseAll();
    other.object().destroy();
    world.run(0.06);
    EXPECT_TRUE(cup.object().get<Body>()->usesGravity()) << "the item waits before it returns, as after a release";
    EXPECT_TRUE(world.runUntil([&] { return zone.HeldItem == &cup; }, 2));

    SceneObject& shelf = world.create("Shelf");
    shelf.setPosition({1, 1, 1});
    // The first zone is emptied so that it could take the cup back. What keeps the cup away is
    // then that another zone holds it.
    zone.ReleaseAll();
    shelf.add<SnapZone>().GrabGrabbable(&cup, false);
    world.run(1);
    EXPECT_LT(distance(cup.object().position(), shelf.position()), 0.001f) << "the item stays where the player put it";
}

TEST_F(Mechanisms, GrabActionsHappenAtMostOnceInAFifthOfASecond) {
    auto& action = world.itemWith<GrabAction>("Bell", {0, 1, 0});
    int calls = 0;
    action.OnGrabEvent.add([&](Grabber*) { ++calls; });
    world.run(0.3);
    // The grabs happen at 0, 0.1 and 0.35 s. The second comes too soon after the first, and the
    // third is far enough from both, which makes two calls.
    for (float wait : {0.1f, 0.25f, 0.25f}) {
        right.grabber->GrabGrabbable(action.grab, false, nullptr);
        // Such an item triggers its event and doesn't stay in the hand.
        EXPECT_FALSE(right.grabber->HoldingItem());
        world.run(wait);
    }
    EXPECT_EQ(calls, 2);
}

TEST_F(Mechanisms, OnlyEmptyHandsPushButtons) {
    // Runs the same presses on a button that moves without physics forces and on one that a spring
    // pulls up. Both must behave alike.
    for (bool hasPhysics : {false, true}) {
        SceneObject& button = world.create("Button");
        button.setPosition({0, 0, 2});
        button.add<SphereCollider>().setTrigger(true);
        button.add<Body>().setUsesGravity(false);
        button.get<Body>()->setConstraints(Freeze::PositionX | Freeze::PositionZ | Freeze::Rotation);
        if (hasPhysics) {
            auto& spring = button.add<SpringJoint>();
            spring.setAutomaticAnchor(false);
            // The spring pulls towards y = 0.6, above the expected rest height of 0.55, so the
            // button is held against its upper limit instead of hanging below it.
            spring.setConnectedAnchor({0, 0.6f, 2});
        }
        auto& push = button.add<Button>();
        push.AllowPhysicsForces = hasPhysics;
        int down = 0, up = 0;
        push.onButtonDown.add([&] { ++down; });
        push.onButtonUp.add([&] { ++up; });
        world.run(0.5);
        EXPECT_FLOAT_EQ(button.localPosition().y, 0.55f) << hasPhysics;

        right.target.setPosition({0, 0.6f, 2});
        world.run(1);
        EXPECT_LT(button.localPosition().y, 0.27f);
        // A button that is held down for a second reports one press and no release until the hand
        // leaves.
        EXPECT_EQ(std::pair(down, up), std::pair(1, 0)) << hasPhysics;
        right.target.setPosition({0, 3, 2});
        world.run(1);
        EXPECT_EQ(std::pair(down, up), std::pair(1, 1)) << hasPhysics;

        Grabbable& cup = world.item("Cup", {0, 3, 2}, Vector3(0.05f));
        cup.object().get<Body>()->setUsesGravity(false);
        world.frames(5);
        right.grab();
        ASSERT_TRUE(cup.BeingHeld);
        right.target.setPosition({0, 0.6f, 2});
        world.run(0.5);
        EXPECT_EQ(down, 1) << "hands that hold an item don't push";
        right.release();
        cup.object().destroy();
        // The hand moves away and the button is destroyed before the next pass builds a new one at
        // the same place.
        right.target.setPosition({0, 3, 2});
        button.destroy();
        world.run(0.3);
    }
}

TEST_F(Mechanisms, ButtonsCountAFingerThatBouncesOnce) {
    Pose table{{0, 1, 2}};
    SceneObject& housing = content().load<Template>("props/push_button")->instantiate(world, nullptr, &table);
    auto& button = *housing.inChildren<Button>();
    int presses = 0;
    button.onButtonDown.add([&] { ++presses; });
    SceneObject& finger = world.create("Finger");
    finger.add<SphereCollider>().setRadius(0.008f);
    finger.add<Body>().setKinematic(true);
    finger.add<InteractionFinger>();
    Vector3 cap = button.object().position() + Vector3(0, 0.015f, 0);
    // Holds the finger on the cap for 0.2 s and then lifts it by the given height for another 0.2
    // s.
    auto push = [&](float lift) {
        finger.setPosition(cap);
        world.run(0.2);
        finger.setPosition(cap + Vector3(0, lift, 0));
        world.run(0.2);
    };
    // A lift of 2 cm is too small to end a press, so three of them count as one. The lifts of 5 cm
    // do end it, but the first push of the second series follows a small lift. That adds two
    // presses, not three.
    for (int i = 0; i < 3; ++i) push(0.02f);
    EXPECT_EQ(presses, 1);
    for (int i = 0; i < 3; ++i) push(0.05f);
    EXPECT_EQ(presses, 3) << "the first of them still belongs to the bounces";
}

TEST_F(Mechanisms, LogPanelCountsRepeatedMessages) {
    auto& utils = VRUtils::Instance();
    SceneObject& holder = world.create("Log");
    utils.DebugTextHolder = holder;
    utils.Log("");
    // The same text three times makes one line with a counter, so the panel has two lines together
    // with the empty one.
    for (int i = 0; i < 3; ++i) utils.Warn("again");
    ASSERT_EQ(holder.childCount(), 2);
    EXPECT_EQ(holder.childAt(1)->get<Label>()->text(), "(3) again");
    for (int i = 0; i < 11; ++i) utils.Error(std::to_string(i));
    EXPECT_EQ(holder.childCount(), 10);
    EXPECT_EQ(holder.children().front()->get<Label>()->text(), "1");
    auto& next = world.create("Room").add<VRUtils>(); // of the next room, which is built before this one ends
    // The old instance goes away after the new one exists, and its end must not clear or replace
    // the entry for the new one.
    utils.object().destroyNow();
    world.frames(2);
    EXPECT_EQ(&VRUtils::Instance(), &next);
}

TEST_F(Mechanisms, SoundsFollowTheTimeScale) {
    auto& utils = VRUtils::Instance();
    EXPECT_FALSE(utils.PlaySpatialClipAt(nullptr, Vector3(0), 1));
    world.clock.scale = 0.5f;
    // At half speed the clip of 0.5 s needs a full second. After 0.6 s it has played 0.3 s, the
    // pause adds nothing, and the remaining 0.2 s end within the last 0.4 s at normal speed. The
    // reference becomes empty when the source is gone.
    Ref<AudioSource> slow = utils.PlaySpatialClipAt(beep(0.5f), {1, 2, 3}, 1);
    EXPECT_EQ(slow->pitch, 0.5f);
    EXPECT_EQ(slow->object().position(), Vector3(1, 2, 3));
    world.run(0.6);
    EXPECT_TRUE(slow);
    world.clock.scale = 0;
    world.run(1);
    EXPECT_TRUE(slow) << "the sound pauses with the game";
    world.clock.scale = 1;
    world.run(0.4);
    EXPECT_FALSE(slow);
}

TEST_F(Mechanisms, CameraShakeRestoresCameraAndPlayer) {
    SceneObject& rig = world.create("Rig");
    auto& player = rig.add<HestanPlayerController>();
    SceneObject& eye = world.create("Eye", &rig);
    eye.setLocalPosition({0, 1.6f, 0});
    auto& shake = eye.add<CameraShake>();
    shake.hestanPlayerController = player;
    // A shake changes two things, the camera's local position and the player's
    // MoveCharacterWithCamera, and both must be as before.
    auto isBack = [&] { return distance(eye.localPosition(), {0, 1.6f, 0}) < 1e-5f && player.MoveCharacterWithCamera; };
    shake.ShakeFor(0.5f, 0.1f);
    world.frames(3);
    EXPECT_FALSE(isBack());
    EXPECT_LT(distance(eye.localPosition(), {0, 1.6f, 0}), 0.101f);
    // The second shake starts while the camera is displaced. It must return to the original place
    // and not to the one where it found the camera.
    shake.ShakeFor(0.5f, 0.1f);
    world.run(0.6);
    EXPECT_TRUE(isBack());
    shake.ShakeFor(0.5f, 0.1f);
    world.frames(3);
    for (int i = 0; i < 5; ++i) {
        world.frame(0);
        EXPECT_LT(distance(eye.localPosition(), {0, 1.6f, 0}), 1e-5f) << "the view is still while the game is paused";
    }
    world.frames(3);
    EXPECT_FALSE(isBack());
    eye.setActive(false);
    EXPECT_TRUE(isBack()) << "a camera that is disabled during a shake is restored";
    shake.ShakeFor(0.5f, 0.1f);
    EXPECT_TRUE(isBack()) << "a disabled camera must not start to shake";
    eye.setActive(true);
    // Two shakes share one player but end at 0.2 s and 0.4 s. If the second one restored the
    // setting as it found it, the player would stay switched off for good.
    auto& second = world.create("Picture").add<CameraShake>();
    second.hestanPlayerController = player;
    shake.ShakeFor(0.2f, 0.1f);
    second.ShakeFor(0.4f, 0.1f);
    world.run(0.5);
    EXPECT_TRUE(isBack()) << "after two shakes that overlapped";
}

TEST_F(Mechanisms, RotateTowardsEndsFacingItsTarget) {
    SceneObject& lamp = world.create("Lamp");
    SceneObject& cup = world.create("Cup");
    cup.setPosition({3, 0, 0});
    lamp.add<RotateTowards>().TargetTransform = cup;
    // A quarter turn is about 1.57 radians: after one second the lamp is at 57.3 degrees, and the
    // next second is enough to finish without turning too far.
    world.run(1);
    EXPECT_NEAR(lamp.eulerAngles().y, toDegrees, 1.5f) << "the lamp turns by one radian per second";
    world.run(1);
    EXPECT_NEAR(lamp.forward().x, 1, 1e-5f);
}

TEST_F(Mechanisms, ItemsThatHangAtTheirLimitStayStill) {
    SceneObject& cord = world.item("Cord", {0, 1.2f, 1}).object();
    auto& limits = cord.add<ConstrainLocalPosition>();
    limits.ConstrainLocalY = true;
    limits.LocalYMin = 1.1f;
    limits.LocalYMax = 1.5f;
    // Gravity pulls the cord down to its lower limit of 1.1. Holding the position alone wouldn't
    // do, since the velocity would keep growing for five seconds.
    world.run(5);
    EXPECT_EQ(cord.position().y, 1.1f);
    EXPECT_LT(length(cord.get<Body>()->velocity()), 0.5f) << "it would knock a hand away";
}

TEST_F(Mechanisms, TooltipsHangBesideTheirItem) {
    SceneObject& eye = world.create("Eye");
    eye.setTag("MainCamera");
    eye.add<Camera>();
    SceneObject& cup = world.create("Cup");
    cup.setPose({0, 1, 2}, euler(0, 0, 90));
    SceneObject& sign = world.create("Sign");
    SceneObject& content = world.create("Text", &sign);
    SceneObject& line = world.create("Line", &sign);
    auto& renderer = line.add<LineRenderer>();
    line.add<LineToTransform>();
    auto& tip = sign.add<Tooltip>();
    tip.DrawLineTo = cup;
    tip.TipOffset = {0.5f, 0.2f, 0};
    world.frames(3);
    // The item's turn by 90 degrees makes the sideways offset of 0.5 point upwards, while the 0.2
    // stays vertical: 1 + 0.5 + 0.2 = 1.7.
    EXPECT_LT(distance(sign.position(), Vector3(0, 1.7f, 2)), 0.001f)
        << "the offset's height is vertical even when the item is rotated";
    EXPECT_LT(distance(line.toWorld(renderer.position(1)), cup.position()), 0.001f);
    EXPECT_TRUE(content.isActive());
    // The item is now 12 m from the camera instead of 2, which is too far for the text to be
    // shown.
    cup.setPosition({0, 1, 12});
    world.frames(1);
    EXPECT_FALSE(content.isActive());
}

// Turn, scale and an own mesh on the group are there to reveal a merge that mixes up local and
// world space.
TEST_F(Mechanisms, MergedMeshesKeepTheirPositions) {
    SceneObject& group = world.create("Group");
    group.setPose({1, 2, 3}, euler(0, 30, 0));
    group.setLocalScale(Vector3(2));
    group.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.1f)));
    Bounds before = Bounds::between(Vector3(1e9f), Vector3(-1e9f));
    for (int i = 0; i < 3; ++i) {
        SceneObject& part = world.create("Part", &group);
        part.setLocalPose({float(i), 0, 0.5f}, euler(0, 0, 20.0f * float(i)));
        part.add<MeshRenderer>().setSharedMesh(Mesh::box());
        Bounds one = part.get<MeshRenderer>()->bounds();
        // The first part supplies the starting bounds, and the later ones extend them.
        before = i ? Bounds::between(glm::min(before.min(), one.min()), glm::max(before.max(), one.max())) : one;
    }
    auto& batch = group.add<StaticBatch>();
    batch.CombineMaterial = Material::plain({1, 1, 1, 1});
    world.frames(1);
    // Three boxes' worth of vertices means that the group's own small mesh is replaced and not
    // merged with the parts.
    EXPECT_EQ(group.get<MeshFilter>()->sharedMesh->vertexCount(), 3 * Mesh::box()->vertexCount());
    for (SceneObject* part : group.children()) EXPECT_FALSE(part->isActive());
    Vector3 low(1e9f), high(-1e9f);
    for (auto& v : group.get<MeshFilter>()->sharedMesh->vertices) {
        low = glm::min(low, group.toWorld(v));
        high = glm::max(high, group.toWorld(v));
    }
    EXPECT_GE(low.x, before.min().x - 0.001f);
    EXPECT_LE(high.x, before.max().x + 0.001f);
    // A mesh whose parts had all collapsed into one place would pass the two limits above, so the
    // width needs a lower bound too.
    EXPECT_GT(high.x - low.x, 0.6f * (before.max().x - before.min().x));
}

TEST_F(Mechanisms, BrokenJointsReportTheHandThatPulled) {
    Grabbable& knob = world.item("Knob", {0, 1, 0}, Vector3(0.05f));
    knob.object().add<FixedJoint>();
    auto& breaker = knob.object().add<JointBreaker>();
    int broken = 0;
    // Counts the calls that name the right hand. A break that is reported without a hand leaves
    // the number at 0.
    breaker.OnBreakEvent.add([&](Grabber* hand) { broken += hand == right.grabber; });
    world.frames(3);
    // Moving the knob by 0.3 m breaks the joint while nobody holds it. The hand that grabs the
    // knob afterwards is the one to be reported.
    knob.object().setPosition({0.3f, 1, 0});
    world.frames(2);
    EXPECT_FALSE(knob.object().get<FixedJoint>());
    EXPECT_EQ(broken, 0);
    right.target.setPosition({0.3f, 1, 0});
    world.frames(4);
    right.grab();
    world.frames(3);
    EXPECT_EQ(broken, 1);
}

TEST_F(Mechanisms, OldGrabPointsAreAdjustedToTheNewHand) {
    SceneObject& cup = world.create("Cup");
    auto grip = [&](bool left, bool right) -> SceneObject& {
        SceneObject& place = world.create("Grip", &cup);
        auto& point = place.add<GrabPoint>();
        point.LeftHandIsValid = left;
        point.RightHandIsValid = right;
        return place;
    };
    // A point that is valid for both hands is treated as one for the right hand, the left one gets
    // the mirrored x offset, and a point for neither hand stays as it is.
    SceneObject &forRight = grip(true, true), &forLeft = grip(true, false), &forNone = grip(false, false);
    cup.add<CorvaneGrabpointUpdater>();
    world.frames(1);
    EXPECT_LT(distance(forRight.localPosition(), {-0.018f, 0.051f, 0.041f}), 1e-5f);
    EXPECT_LT(distance(forLeft.localPosition(), {0.018f, 0.051f, 0.041f}), 1e-5f);
    EXPECT_EQ(forNone.localPosition(), Vector3(0));
    Quaternion turn = euler(-12.041f, 13, -90) * inverse(euler(-6, 0.43f, -90));
    EXPECT_LT(angle(forRight.localRotation(), turn), 0.1f);
    // Makes sure that the expected turn is large enough to be told apart from no turn at all.
    EXPECT_GT(angle(forRight.localRotation(), noRotation), 5);
}
