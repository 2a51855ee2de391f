/*
 * Plays through firearms and what belongs to them: shots, slides, magazines, ammunition,
 * projectiles, and some smaller scripts. Pistol is a bare weapon of boxes that writes its events
 * as letters, so a whole sequence of inputs can be compared with a short string. PistolAndMagazine
 * uses the real toy pistol in tracked hands, where physics, frame rate and the player's movement
 * matter. Inputs take effect when the world advances, so the tests set an input, run some frames
 * and then look. Many tests repeat this at several frame rates, since large physics steps and
 * small ones fail in different ways.
 */
#include "engine/graphics/camera.h"
#include "game/base/vr_utils.h"
#include "game/grab/snap_zone.h"
#include "game/mechanisms/bullet_hole.h"
#include "game/mechanisms/damageable.h"
#include "game/mechanisms/detachable_limb.h"
#include "game/player/player_teleport.h"
#include "game/player/smooth_locomotion.h"
#include "game/weapons/ammunition.h"
#include "game/weapons/demo_script.h"
#include "game/weapons/magazine_slide.h"
#include "game/weapons/weapon_slide.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Hestan;

namespace {
// Frames per second; a frame lasts 1 / rate seconds.
constexpr float rates[] = {30, 72, 120};

// A pistol made of boxes, in one or both hands. `events` records what it does: s a shot, e a click without a round,
// d a round loaded by the slide, m a magazine inserted, o a magazine ejected.
struct Pistol {
    // Must be declared before the hands, which are built in it and have to be destroyed before it.
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {-0.1f, 1, 0}};
    RaycastWeapon* weapon;
    WeaponSlide* slide;
    std::string events;

    explicit Pistol(bool inBothHands = false) {
        // Lies exactly where the right hand is, so that a simple grab finds it.
        weapon = &world.itemWith<RaycastWeapon>("Pistol", {0, 1, 0}, Vector3(0.05f));
        SceneObject& pistol = weapon->object();
        pistol.get<Body>()->setUsesGravity(false);
        weapon->grab->SecondaryGrabBehavior = inBothHands ? OtherGrabBehavior::DualGrab : OtherGrabBehavior::None;
        weapon->MuzzlePointTransform = world.create("Muzzle", &pistol);
        weapon->MuzzlePointTransform->setLocalPosition({0, 0, 0.05f});
        SceneObject& back = world.create("Slide", &pistol);
        slide = &back.add<WeaponSlide>();
        weapon->SlideTransform = back;
        // The listeners keep a pointer to this Pistol, so it must not be copied or moved.
        weapon->onShootEvent.add([this] { events += 's'; });
        weapon->onWeaponChargedEvent.add([this] { events += 'd'; });
        weapon->onAttachedAmmoEvent.add([this] { events += 'm'; });
        weapon->onDetachedAmmoEvent.add([this] { events += 'o'; });
        // A click has no event of its own. It is recognized by its vibration, the one with an
        // amplitude of 0.05.
        world.input->onVibrationRequested.add([this](float, float amplitude, float, ControllerHand) {
            if (amplitude == 0.05f) events += 'e';
        });
        world.run(0.5);
        right.grab();
        // The left hand waits 10 centimetres to the side until the right one holds the pistol, and
        // then needs a few frames to notice it.
        if (inBothHands) left.target.setPosition({0, 1, 0}), world.frames(3), left.grab();
    }
    void trigger(float pull) { world.input->RightTrigger = pull; }
    // Plays inputs and returns the events: p pulls and releases the trigger, h holds it for a second, b presses the
    // slide release, < and > move the slide back and forward.
    std::string play(const std::string& inputs) {
        events.clear();
        for (char input : inputs) {
            if (input == 'p' || input == 'h') trigger(1);
            if (input == 'b') world.input->AButtonDown = true;
            if (input == '<' || input == '>') slide->object().setLocalPosition({0, 0, input == '<' ? -0.03f : 0.0f});
            // The button counts as pressed down for this one frame. The trigger, in contrast,
            // stays pulled until the time below has passed.
            world.frame(0.02f);
            world.input->AButtonDown = false;
            // Long enough for the weapon to be ready for the next input, and in the case of h for
            // automatic fire to run out of rounds.
            world.run(input == 'h' ? 1 : 0.3);
            trigger(0);
            world.frames(2);
        }
        return events;
    }
};
}

// Every case runs with one and with two hands on the pistol. In "pp<>ppp", for example, two pulls
// click because the chamber is empty, the slide loads the first of two rounds, the next shot loads
// the second by itself, and after that shot the weapon clicks: "eedsse".
TEST(Weapons, ShootAndLoadInTheRightOrder) {
    using enum ReloadType;
    const struct {
        ReloadType rounds;
        int count; // not counting the one in the chamber
        bool inChamber, mustChamber, autoChamber;
        FiringType method;
        const char *inputs, *events;
    } cases[] = {
        {InfiniteAmmo, 0, false, false, true, FiringType::Semi, "pph", "sss"},
        {InternalAmmo, 1, false, false, true, FiringType::Semi, "ppppbp", "sseeds"}, // an empty chamber fires, too
        {InternalAmmo, 0, true, true, true, FiringType::Semi, "pppb", "seed"},
        {InternalAmmo, 2, false, true, true, FiringType::Semi, "pp<>ppp", "eedsse"},
        {InternalAmmo, 3, true, true, true, FiringType::Semi, "<>pp", "dss"}, // the slide ejects the chambered round
        {InternalAmmo, 2, true, true, false, FiringType::Semi, "ppbpp", "sedse"}, // each round is loaded by hand
        {InternalAmmo, 0, false, true, true, FiringType::Semi, "<>p<>p", "dede"},
        {InternalAmmo, 2, true, true, true, FiringType::Automatic, "h", "ssse"},
        {InternalAmmo, 0, false, false, true, FiringType::Automatic, "h", "seeee"}, // it clicks as often as it fires
        {ManualClip, 2, true, true, true, FiringType::Semi, "pppp", "ssse"},
        {ManualClip, 1, false, true, true, FiringType::Semi, "<<>>p", "ds"}, // one round per stroke
    };
    for (bool both : {false, true})
        for (auto& c : cases) {
            Pistol w(both);
            w.weapon->ReloadMethod = c.rounds;
            w.weapon->InternalAmmo = float(c.count);
            // In a ManualClip weapon the rounds are Bullet objects below the weapon, so a number
            // alone would not load it.
            for (int i = 0; i < c.count && c.rounds == ManualClip; ++i)
                w.world.create("Round", &w.weapon->object()).add<Bullet>();
            w.weapon->BulletInChamber = c.inChamber;
            w.weapon->MustChamberRounds = c.mustChamber;
            w.weapon->AutoChamberRounds = c.autoChamber;
            w.weapon->FiringMethod = c.method;
            // The difference of the addresses is the index of the case in the table.
            EXPECT_EQ(w.play(c.inputs), c.events) << "case " << &c - cases << (both ? ", both hands" : "");
        }
}

TEST(Weapons, TriggerMustReturnHalfWayBeforeTheNextShot) {
    Pistol w;
    // Going back to 0.6 doesn't release the trigger, so the pull after it is no new shot. Going
    // back to 0.5 does, which makes two shots in all.
    for (float pull : {1.0f, 0.6f, 1.0f, 0.5f, 1.0f}) w.trigger(pull), w.world.run(0.3);
    EXPECT_EQ(w.events, "ss");
}

TEST(Weapons, AutomaticWeaponsHaveAnotherRateInSlowMotion) {
    const std::pair<float, int> cases[] = {{1, 10}, {0.5f, 4}}; // speed of time, shots in a second of game time
    for (auto [scale, shots] : cases) {
        Pistol w;
        w.weapon->FiringMethod = FiringType::Automatic;
        w.weapon->FiringRate = 0.09f;
        // Slow motion uses this interval instead, counted in game time: 1 / 0.24 is about 4 shots.
        // At normal speed the interval of 0.09 allows about 11, fewer when shots wait for the next
        // frame.
        w.weapon->SlowMoRateOfFire = 0.24f;
        w.world.clock.scale = scale;
        w.trigger(1);
        // Runs for one second of game time, which takes two real seconds at half speed.
        w.world.run(1 / scale);
        EXPECT_NEAR(int(w.events.size()), shots, 1) << scale;
    }
}

TEST(Weapons, CasingsAreEjectedOnceAndTheSlideReturnsAfterReloading) {
    Pistol w;
    SceneObject &casing = w.world.create("Casing"), &round = w.world.create("ChamberedRound", &w.weapon->object());
    // The pattern for the copies is far below, where it can't get in the way.
    casing.setPosition({0, -50, 0});
    w.weapon->BulletCasingPrefab = Template::of(casing);
    w.weapon->EjectPointTransform = w.weapon->MuzzlePointTransform;
    w.weapon->ChamberedBullet = round;
    w.weapon->ReloadMethod = ReloadType::InternalAmmo;
    w.weapon->BulletInChamber = w.weapon->MustChamberRounds = true;
    // Without automatic loading, the spent casing stays in the chamber until the slide is moved by
    // hand.
    w.weapon->AutoChamberRounds = w.weapon->ForceSlideBackOnLastShot = false;
    auto casings = [&] {
        // Ejected casings have no parent, so they are found among the roots, and "(Clone)" tells
        // them from the pattern.
        auto all = w.world.roots();
        return std::ranges::count_if(all, [](SceneObject* o) { return o->name() == "Casing(Clone)"; });
    };
    EXPECT_EQ(w.play("p"), "s");
    EXPECT_TRUE(casings() == 0 && round.isActive()) << "the empty casing is still in the chamber";
    // The first stroke throws out the casing. The second finds no spent casing, so their number
    // stays at one.
    for (int stroke : {1, 2}) {
        EXPECT_EQ(w.play("<>"), "d");
        EXPECT_TRUE(casings() == 1 && !round.isActive()) << stroke;
    }

    // Now the weapon loads by itself and has one last round in the chamber, after which the slide
    // must stay open.
    w.weapon->AutoChamberRounds = w.weapon->ForceSlideBackOnLastShot = w.weapon->BulletInChamber = true;
    EXPECT_EQ(w.play("p"), "s");
    EXPECT_LT(w.slide->object().localPosition().z, -0.02f) << "the last shot leaves the weapon open";
    w.weapon->InternalAmmo = 3;
    // The slide release closes the weapon and loads one of the new rounds, which the next pull
    // fires.
    EXPECT_EQ(w.play("bp"), "ds");
    EXPECT_EQ(w.slide->object().localPosition().z, 0);
    w.weapon->SlideDistance = w.slide->MinLocalZ;
    EXPECT_EQ(w.play("p"), "s") << "the slide loads another round";
}

TEST(Weapons, VisibleProjectilesLeaveTheWeaponAndFlyOn) {
    Pistol w;
    SceneObject& bullet = w.world.create("Projectile");
    bullet.setPosition({0, -60, 0});
    bullet.add<SphereCollider>().setRadius(0.01f);
    bullet.add<Body>().setUsesGravity(false);
    bullet.add<Projectile>();
    w.weapon->ProjectilePrefab = Template::of(bullet);
    w.weapon->AlwaysFireProjectile = true;
    w.weapon->MuzzlePointTransform->setLocalPosition({0, 0, 0.02f}); // inside the weapon's collider
    EXPECT_EQ(w.play("p"), "s");
    auto all = w.world.all<Projectile>();
    // One is the pattern, which is itself a Projectile in this world, and the other its fired
    // copy.
    ASSERT_EQ(all.size(), 2u);
    for (Projectile* one : all)
        if (&one->object() != &bullet) {
            // The projectile starts inside the pistol. A collision with it would change this
            // speed.
            EXPECT_NEAR(one->object().get<Body>()->velocity().z, 10, 0.1f);
        }
}

TEST(Weapons, BulletMarksFaceAwayFromTheSurface) {
    Pistol w;
    SceneObject &wall = w.world.box("Wall", {0, 1, 3}, {3, 3, 0.1f}), &effect = w.world.create("Effect");
    // With a turned wall, a mark that merely faces the shooter or follows a world axis would be
    // noticed.
    wall.setRotation(euler(20, 40, 0));
    effect.setPosition({0, -50, 0});
    w.weapon->HitFXPrefab = Template::of(effect);
    w.world.frames(2);
    EXPECT_EQ(w.play("p"), "s");
    SceneObject* mark = w.world.find("Effect(Clone)");
    ASSERT_TRUE(mark);
    EXPECT_LT(angle(mark->forward(), -wall.forward()), 0.5f);
}

TEST(Weapons, ThrownProjectilesHitWithEitherEndIfTheyAreFastEnough) {
    // Both directions at 5 metres per second do 25 damage. At 1 metre per second the knife is
    // below MinForceHit and does none.
    const std::pair<float, float> cases[] = {{5, 75}, {-5, 75}, {1, 100}}; // metres per second forwards, health left
    for (auto [speed, health] : cases) {
        GameWorld world;
        // Without gravity the knife flies straight, so its speed changes noticeably just when it
        // hits something.
        physics().gravity = Vector3(0);
        auto& target = world.box("Target", {0, 1, speed > 0 ? 0.5f : -0.5f}, Vector3(0.2f)).add<Damageable>();
        SceneObject& knife = world.box("Knife", {0, 1, 0}, Vector3(0.05f), 0.1f);
        auto& projectile = knife.add<Projectile>();
        projectile.MinForceHit = 3;
        projectile.StickToObject = true;
        world.frames(2);
        knife.get<Body>()->setVelocity({0, 0, speed});
        // The hit is recognized by the changed speed. Even the slow knife needs less than half a
        // second for the gap, so 2 seconds are plenty.
        ASSERT_TRUE(world.runUntil([&] { return std::abs(knife.get<Body>()->velocity().z - speed) > 0.5f; }, 2));
        world.frames(2);
        EXPECT_EQ(target.Health, health) << speed;
    }
}

TEST(Weapons, ShotsDamagePushAndMarkTheirTarget) {
    Pistol w;
    SceneObject& can = w.world.box("Can", {0, 1, 3}, Vector3(0.2f), 0.5f);
    can.get<Body>()->setUsesGravity(false);
    auto& damageable = can.add<Damageable>();
    // The target remains after its death, so that the removal of its bullet marks can be observed.
    damageable.DestroyOnDeath = false;
    SceneObject& effect = w.world.create("Effect");
    SceneObject& mark = w.world.create("Decal", &effect);
    effect.add<BulletHole>().BulletHoleDecal = mark;
    effect.setPosition({0, -50, 0});
    w.weapon->HitFXPrefab = Template::of(effect);
    w.weapon->BulletImpactForce = 20;
    EXPECT_EQ(w.play("pp"), "ss");
    EXPECT_EQ(damageable.Health, 50);
    // Each shot pushes with a force of 20 for one physics step of 0.02 seconds: 20 * 0.02 / 0.5 kg
    // is 0.8 metres per second, and two shots make 1.6.
    EXPECT_NEAR(can.get<Body>()->velocity().z, 2 * 20 * 0.02f / 0.5f, 0.1f);
    EXPECT_EQ(can.childCount(), 2) << "bullet marks";
    damageable.DealDamage(50);
    w.world.frames(2);
    // The marks are removed when the health reaches zero, although the can itself stays.
    EXPECT_EQ(can.childCount(), 0);
}

TEST(Weapons, RecoilTiltsTheWeaponUpForAMoment) {
    Pistol w;
    w.weapon->RecoilForce = {0, 0.5f, -0.6f};
    w.weapon->RecoilDuration = 0.1f;
    // The muzzle is above the hand, so a push backwards there turns the weapon upwards.
    w.weapon->MuzzlePointTransform->setLocalPosition({0, 0.05f, 0.1f});
    w.weapon->ReloadMethod = ReloadType::InfiniteAmmo;
    w.weapon->MustChamberRounds = false;
    // The angle in degrees between the barrel and the horizontal; positive means up.
    auto tilt = [&] { return std::asin(w.weapon->object().forward().y) / toRadians; };
    float before = tilt(), highest = before;
    w.trigger(1);
    // The highest tilt may come at any moment of the recoil, so all ten frames are examined, not
    // just the last.
    for (int i = 0; i < 10; ++i) w.world.frame(0.01f), highest = std::max(highest, tilt());
    EXPECT_GT(highest, before + 3);
    EXPECT_LT(highest, before + 30);
    w.world.run(0.1);
    EXPECT_NEAR(tilt(), before, 0.1f);
}

// In slow motion, the bullet is a visible projectile. It must still hit its target when time returns to normal.
TEST(Weapons, ShotsInSlowMotionHitWhenTimeReturnsToNormal) {
    for (float rate : rates) {
        Pistol w;
        SceneObject& can = w.world.box("Can", {0, 1, 4}, Vector3(0.3f), 0.5f);
        can.get<Body>()->setUsesGravity(false);
        auto& damageable = can.add<Damageable>();
        SceneObject& bullet = w.world.create("Projectile");
        bullet.setPosition({0, -60, 0});
        bullet.add<SphereCollider>().setRadius(0.01f);
        bullet.add<Body>().setUsesGravity(false);
        SceneObject& effect = w.world.create("Effect");
        effect.add<BulletHole>().BulletHoleDecal = w.world.create("Decal", &effect);
        bullet.add<Projectile>().HitFXPrefab = Template::of(effect);
        w.weapon->ProjectilePrefab = Template::of(bullet);
        w.world.run(0.5, 1 / rate);
        // One real second is now a tenth of a second of game time, so the projectile is still on
        // its way after the run below.
        w.world.clock.scale = 0.1f;
        w.trigger(1);
        w.world.run(1, 1 / rate);
        EXPECT_EQ(w.events, "s");
        ASSERT_EQ(w.world.all<Projectile>().size(), 2u);
        EXPECT_EQ(can.get<Body>()->velocity(), Vector3(0));
        // From here the shot has 0.1 seconds to hit; the projectile must be replaced by a hit, not
        // just fly faster.
        w.world.clock.scale = 1;
        w.world.run(0.1, 1 / rate);
        EXPECT_EQ(w.world.all<Projectile>().size(), 1u) << "the fired projectile is gone";
        EXPECT_NEAR(can.get<Body>()->velocity().z, 5, 0.2f) << rate;
        // A shot that began as a projectile pushes and marks the can here but takes no health. The
        // direct shot at the end takes 25.
        EXPECT_EQ(damageable.Health, 100);
        EXPECT_EQ(can.childCount(), 1) << "the bullet mark is attached to the target";

        can.get<Body>()->setVelocity(Vector3(0));
        w.weapon->ProjectilePrefab = nullptr;
        w.world.clock.scale = 0.5f;
        // The trigger is released for a while so that the next pull counts as a new shot.
        w.trigger(0), w.world.run(1, 1 / rate);
        w.trigger(1), w.world.run(0.1, 1 / rate);
        EXPECT_EQ(damageable.Health, 75) << "without a projectile, shots hit at once";
    }
}

TEST(Weapons, FiftyShotsLeaveNoObjectsBehind) {
    FullHands w(72);
    w.world.box("Wall", {0, 1.5f, 4}, {4, 3, 0.1f});
    Grabbable& pistol = w.take(w.sides[1], "toy_pistol");
    auto& weapon = *pistol.object().get<RaycastWeapon>();
    weapon.ReloadMethod = ReloadType::InfiniteAmmo;
    weapon.BulletInChamber = true;
    // Called before the objects are counted, so that anything it creates for itself is not
    // mistaken for something the shots left behind.
    VRUtils::Instance();
    w.run(1);
    size_t before = w.world.objectCount();
    int shots = 0;
    weapon.onShootEvent.add([&] { ++shots; });
    // The trigger is set after the inputs have been updated, since the update would overwrite it.
    // It is pulled for 0.1 of every 0.2 seconds, so 50 shots take about 10 seconds.
    auto pull = InputBridge::OnInputsUpdated->add(
        [&] { InputBridge::Instance().RightTrigger = std::fmod(w.world.clock.time, 0.2) < 0.1 ? 1 : 0; });
    weapon.FiringRate = 0.1f;
    while (shots < 50) w.world.frame(w.frame);
    // Proves that the shots do create objects; without this, the final comparison could pass for
    // no reason.
    EXPECT_GT(w.world.objectCount(), before);
    InputBridge::OnInputsUpdated->removeKey(pull);
    // Gives the casings, marks and effects time to expire after the shooting has stopped.
    w.run(20);
    EXPECT_EQ(w.world.objectCount(), before);
}

// --- the magazine

namespace {
// The toy pistol in the right hand, and a magazine in the left one.
struct PistolAndMagazine : FullHands {
    // Puts just the pistol into the right hand. The left one stays empty until a test takes
    // something or calls load().
    explicit PistolAndMagazine(float rate, GrabPhysics kind = GrabPhysics::Velocity) : FullHands(rate) {
        pistol = take(sides[1], "toy_pistol", kind);
        weapon = pistol->object().get<RaycastWeapon>();
        socket = pistol->object().inChildren<MagazineSlide>();
        weapon->onAttachedAmmoEvent.add([this] { ++inserted; });
        weapon->onDetachedAmmoEvent.add([this] { ++ejected; });
        run(0.5);
    }
    // The item of the left hand stays known after the hand has let go, so this also works for a
    // locked or ejected magazine. Before anything has been taken, it must not be called.
    Grabbable& magazine() { return *sides[0].item; }
    // The left hand pushes the magazine into the pistol from below, up to `upTo` metres from its final position.
    void push(float upTo) {
        Vector3 up = socket->object().up();
        // The speed is half a metre per second at any frame rate, so the way from 0.25 metres to
        // the end takes half a second. The socket is read anew in each step, because the pistol
        // may move.
        for (float below = 0.25f; below > upTo; below -= 0.5f * frame) {
            sides[0].device->set(Pose{socket->object().position() - up * below - gripOffset()});
            world.frame(frame);
        }
    }
    // From the grip to the origin of the magazine. The hand is placed at the grip, but it is the
    // origin that has to meet the socket.
    Vector3 gripOffset() {
        return magazine().GetGrabPoint() ? magazine().object().position() - magazine().GetGrabPoint()->position()
                                         : Vector3(0);
    }
    // Takes a new magazine if the last one was destroyed, and otherwise uses the one it had. The
    // second at the end covers the time in which a freshly grabbed magazine doesn't lock.
    void load() {
        if (!sides[0].item) take(sides[0], "toy_magazine");
        run(0.3);
        push(0);
        run(1);
    }
    float gap() { // between the shown magazine and its final pose, in metres
        SceneObject& there = magazine().object();
        // Turns are counted as the way of a point 0.1 metres from the centre: 1 degree adds about
        // 1.7 millimetres.
        return distance(there.position(), socket->object().position()) +
               0.1f * angle(there.rotation(), socket->object().rotation()) * toRadians;
    }
    Ref<Grabbable> pistol;
    Ref<RaycastWeapon> weapon;
    Ref<MagazineSlide> socket;
    int inserted = 0, ejected = 0;
};
}

TEST(Weapons, RecoilTiltsPistolsOnAJointToo) {
    PistolAndMagazine w(72, GrabPhysics::PhysicsJoint);
    w.weapon->ReloadMethod = ReloadType::InfiniteAmmo;
    w.weapon->MustChamberRounds = false;
    Quaternion before = w.pistol->object().rotation();
    // On a joint the pistol may give way in any direction, so the angle to its first rotation is
    // measured rather than its upward tilt.
    float largest = 0;
    w.weapon->Shoot();
    for (int i = 0; i < 10; ++i)
        w.world.frame(w.frame), largest = std::max(largest, angle(w.pistol->object().rotation(), before));
    EXPECT_GT(largest, 3);
    EXPECT_LT(largest, 30);
    w.run(0.3);
    EXPECT_LT(angle(w.pistol->object().rotation(), before), 0.1f);
}

TEST(Weapons, MagazinesLockWhenPushedInAndStayWhateverThePlayerDoes) {
    for (float rate : rates) {
        PistolAndMagazine w(rate);
        w.take(w.sides[0], "toy_magazine");
        w.run(0.3);
        // The magazine was taken about 0.75 seconds ago: 0.3 of waiting and 0.44 of pushing. The
        // socket already guides it, but it may not lock yet.
        w.push(0.03f);
        EXPECT_EQ(w.socket->HeldMagazine, w.sides[0].item) << rate;
        EXPECT_EQ(w.inserted, 0) << rate << ": the magazine must not lock within a second after it was grabbed";
        w.run(1);
        ASSERT_EQ(std::pair(w.inserted, w.ejected), std::pair(1, 0)) << rate;
        EXPECT_FALSE(w.sides[0].hand->HoldingObject());
        w.sides[0].grip = 0;
        float largest = 0, shake = 0;
        Vector3 last(0);
        // Looks at the gap after every frame of a movement, because a magazine that lags behind
        // and catches up would look fine at the end.
        auto watch = [&](const char* during, float seconds, auto&& move) {
            largest = 0;
            for (float t = 0; t < seconds; t += w.frame) {
                move(t);
                w.world.frame(w.frame);
                largest = std::max(largest, w.gap());
            }
            EXPECT_LT(largest, 0.001f) << rate << ", " << during;
        };
        Pose rest = w.sides[1].rest;
        watch("rest", 0.5f, [](float) {});
        watch("a swing", 1, [&](float t) {
            // The directions swing at different speeds, so that the pistol goes through many
            // combinations of place and rotation.
            w.sides[1].device->set(Pose{rest.position + Vector3(0.2f * std::sin(t * 11), 0.25f * std::sin(t * 8), 0),
                                        euler(60 * std::sin(t * 9), 0, 80 * std::sin(t * 7))});
        });
        w.sides[1].device->set(rest);
        w.run(0.5);
        w.leftStick = {0, 1};
        watch("a walk", 1, [](float) {});
        w.leftStick = {0, 0};
        w.rightStick = {1, 0};
        watch("a turn", 0.3f, [](float) {});
        w.rightStick = {0, 0};
        w.player->inChildren<PlayerTeleport>()->TeleportPlayer({3, 0, 3}, euler(0, 90, 0));
        watch("a teleport", 1, [](float) {});
        // The pistol must not tremble in the hand.
        for (int i = 0; i < 50; ++i) {
            w.world.frame(w.frame);
            // Skips the first frame, for which there is no previous position of the standing
            // pistol.
            if (i > 0) shake = std::max(shake, distance(last, w.pistol->object().position()));
            last = w.pistol->object().position();
        }
        EXPECT_LT(shake, 0.00005f) << rate;

        w.weapon->EjectMagazine();
        // The second call finds the socket empty and must not count as another ejection.
        w.weapon->EjectMagazine();
        largest = 0;
        for (float t = 0; t < 0.5f; t += w.frame) {
            w.world.frame(w.frame);
            // Compared with the position from before the ejection, as the magazine leaves through
            // the pistol's own colliders and could push it.
            largest = std::max(largest, distance(last, w.pistol->object().position()));
        }
        EXPECT_LT(largest, 0.0005f) << rate << ": the magazine pushes the pistol";
        EXPECT_EQ(std::pair(w.inserted, w.ejected), std::pair(1, 1)) << rate;
        EXPECT_LT(w.magazine().object().position().y, w.socket->object().position().y - 0.5f) << rate;
        EXPECT_FALSE(w.socket->HeldMagazine);
    }
}

TEST(Weapons, QuicklyInsertedMagazinesStayIn) {
    // At 15 frames a second the hand moves more than 3 centimetres per frame, which is further
    // than the rest of the way to the lock.
    for (float rate : {15, 30, 72, 144}) {
        PistolAndMagazine w(rate);
        w.take(w.sides[0], "toy_magazine");
        w.push(0.03f);
        // The hand opens before the second after the grab has passed, so the magazine isn't locked
        // yet. The socket must hold it and lock it later instead of letting it fall.
        w.sides[0].grip = 0;
        w.run(0.1);
        EXPECT_FALSE(w.sides[0].hand->HoldingObject()) << rate;
        EXPECT_EQ(w.inserted, 0) << rate;
        w.sides[0].device->set(w.sides[0].rest);
        w.run(1);
        EXPECT_EQ(std::pair(w.inserted, w.ejected), std::pair(1, 0)) << rate;
    }
}

TEST(Weapons, HandsAtTheMagazineGrabItInsteadOfThePistol) {
    PistolAndMagazine w(72);
    w.load();
    ASSERT_EQ(w.inserted, 1);
    w.sides[0].grip = 0;
    Grabbable& magazine = w.magazine();
    // Puts the hand below the magazine's slot and waits until it has arrived and the area has
    // reacted.
    auto at = [&](float below) {
        w.sides[0].device->set(Pose{w.socket->object().position() - w.socket->object().up() * below});
        w.run(0.4);
    };
    at(0.5f);
    EXPECT_TRUE(w.pistol->bGrabbable);
    at(0.14f);
    // Near the magazine the pistol can't be grabbed, so that the grip chooses the magazine between
    // the two.
    EXPECT_FALSE(w.pistol->bGrabbable);
    EXPECT_TRUE(magazine.object().get<Outline>()->isEnabled());
    w.sides[0].grip = 1;
    // The press lasts one frame and is set after the update of the inputs, which would otherwise
    // reset it.
    auto down = InputBridge::OnInputsUpdated->add([&] { InputBridge::Instance().LeftGripDown = true; });
    w.world.frame(w.frame);
    InputBridge::OnInputsUpdated->removeKey(down);
    EXPECT_EQ(w.sides[0].hand->ThisGrabber->HeldGrabbable, &magazine);
    EXPECT_EQ(w.ejected, 1);
    EXPECT_TRUE(w.pistol->bGrabbable);
    at(0.5f);
    EXPECT_TRUE(magazine.BeingHeld);
    EXPECT_FALSE(w.socket->HeldMagazine);

    // A magazine that is destroyed inside the pistol makes room for the next one.
    w.load();
    ASSERT_EQ(w.inserted, 2);
    magazine.object().destroy();
    w.run(0.2);
    // The destruction counts as an ejection, which keeps the weapon's idea of its rounds in step
    // with the socket.
    EXPECT_EQ(w.ejected, 2);
    // The old item no longer exists, so load() takes a new magazine here.
    w.load();
    EXPECT_EQ(w.inserted, 3);
    at(0.14f);
    EXPECT_FALSE(w.pistol->bGrabbable);
    // No frame follows: hiding the slot must free the pistol at once, because a hidden area
    // notices no hand that leaves.
    w.socket->object().setActive(false);
    EXPECT_TRUE(w.pistol->bGrabbable) << "the pistol can be grabbed again once the magazine's slot is hidden";
}

TEST(Weapons, NewMagazinesEjectThePreviousOne) {
    GameWorld world;
    Grabbable& tool = world.item("Tool", {0, 1, 2});
    // The tool has to stay in place, as no hand holds it.
    tool.object().get<Body>()->setKinematic(true);
    auto& socket = world.create("Socket", &tool.object()).add<MagazineSlide>();
    std::vector<Grabbable*> magazines;
    for (const char* name : {"First", "Second"}) {
        magazines.push_back(&world.item(name, {0, 1, 2}, Vector3(0.02f)));
        socket.AttachGrabbableMagazine(magazines.back(), nullptr);
        world.run(0.5);
        EXPECT_EQ(socket.HeldMagazine, magazines.back()) << name;
        // A locked magazine has its Grabbable turned off, so hands can't take it directly.
        EXPECT_FALSE(magazines.back()->isEnabled()) << name << " is not locked";
    }
    Grabbable& ejected = *magazines.front();
    EXPECT_FALSE(ejected.object().parent());
    // The ejected magazine is an independent object again, with everything turned back on that the
    // lock had turned off.
    EXPECT_TRUE(ejected.isEnabled() && ejected.object().get<Collider>()->isEnabled());
}

TEST(Weapons, PistolsDoNotTakeEachOtherForMagazines) {
    PistolAndMagazine w(72);
    SceneObject& other = w.take(w.sides[0], "toy_pistol").object();
    // The round makes the second pistol resemble a magazine, which also contains Bullet objects.
    w.world.create("Round", &other).add<Bullet>();
    w.push(0);
    w.run(1);
    EXPECT_FALSE(w.socket->HeldMagazine);
    // In this test magazine() is the second pistol, which must remain in the left hand.
    EXPECT_TRUE(w.magazine().BeingHeld);
}

TEST(Weapons, EjectedMagazinesKeepTheSpeedOfTheWeapon) {
    GameWorld world;
    // Without gravity the tool keeps the speed that it gets below.
    physics().gravity = Vector3(0);
    Grabbable &tool = world.item("Tool", {0, 1, 2}), &magazine = world.item("Magazine", {0, 1, 2}, Vector3(0.02f));
    SceneObject& base = world.create("Base", &magazine.object());
    // A second collider on a child: locking must turn off all colliders of the magazine, and
    // ejecting must turn them on again.
    base.add<SphereCollider>().setRadius(0.01f);
    auto& socket = world.create("Socket", &tool.object()).add<MagazineSlide>();
    socket.AttachGrabbableMagazine(&magazine, magazine.object().get<Collider>());
    world.run(0.5);
    ASSERT_FALSE(magazine.isEnabled() || base.get<Collider>()->isEnabled());
    tool.object().get<Body>()->setVelocity({2, 0, 0});
    world.frames(2);
    socket.EjectMagazine();
    world.frames(2);
    // An ejected magazine that started at rest would be left behind by a moving weapon.
    EXPECT_NEAR(magazine.object().get<Body>()->velocity().x, 2, 0.1f);
    EXPECT_TRUE(base.get<Collider>()->isEnabled());
}

TEST(Weapons, HandsTakeTheMagazineOnlyOutOfAHeldWeapon) {
    GameWorld world;
    physics().gravity = Vector3(0);
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {0, 1, 2}};
    Grabbable &tool = world.item("Tool", {0, 1, 2}), &magazine = world.item("Magazine", {0, 1, 2}, Vector3(0.02f));
    auto& socket = world.create("Socket", &tool.object()).add<MagazineSlide>();
    socket.AttachedWeapon = tool;
    socket.HeldMagazine = magazine;
    SceneObject& region = world.create("Region", &socket.object());
    region.add<SphereCollider>().setTrigger(true);
    region.add<GrabberArea>().magazineSlide = socket;
    world.run(0.5);
    // With the weapon lying free, the left hand takes the weapon. Once the right hand holds it,
    // the same grip takes the magazine.
    for (bool isHeld : {false, true}) {
        if (isHeld) {
            right.squeeze(1);
            right.grabber->GrabGrabbable(&tool, false, nullptr);
            // The tool has moved to the right hand, so the left one has to follow it.
            left.target.setPosition(tool.object().position());
            world.frames(3);
        }
        world.input->LeftGripDown = true;
        left.squeeze(1);
        world.frames(3);
        world.input->LeftGripDown = false;
        EXPECT_EQ(left.grabber->HeldGrabbable, isHeld ? &magazine : &tool);
        left.release();
    }
}

TEST(Weapons, HiddenHandsLeaveTheMagazineArea) {
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {0, 1, 0}},
        holder{world, ControllerHand::Right, {0, 1, 2}};
    Grabbable& tool = world.item("Tool", {0, 1, 2});
    SceneObject& socket = world.create("Socket", &tool.object());
    auto& slide = socket.add<MagazineSlide>();
    slide.AttachedWeapon = tool;
    slide.HeldMagazine = world.item("Magazine", {0, 1, 2}, Vector3(0.02f));
    SceneObject& region = world.create("Region");
    region.setPosition({0, 1, 0});
    region.add<SphereCollider>().setTrigger(true);
    auto& area = region.add<GrabberArea>();
    area.magazineSlide = slide;
    world.frames(2);
    // The area blocks the tool only while somebody holds it, which is the task of this third hand
    // away from the area.
    holder.grab();
    world.frames(3);
    EXPECT_EQ(area.grabbersInArea.size(), 2u);
    EXPECT_FALSE(tool.bGrabbable);
    // A hidden hand doesn't move out of the area, so the area has to notice by itself that it is
    // gone.
    right.target.setActive(false);
    world.frames(3);
    EXPECT_FALSE(tool.bGrabbable) << "the other hand is still in the area";
    EXPECT_EQ(area.InArea, left.grabber);
    left.target.setPosition({0, 5, 0});
    world.frames(3);
    EXPECT_TRUE(tool.bGrabbable);
}

// --- ammunition

TEST(Weapons, DispensersGiveAmmunitionForTheHeldWeapon) {
    Pistol w;
    SceneObject &box = w.world.create("Box"), &clip = w.world.create("PistolClip"), &shell = w.world.create("Shell");
    for (SceneObject* o : {&clip, &shell}) {
        o->setPosition({0, -40, 0});
        o->add<SphereCollider>().setRadius(0.02f);
        o->add<Body>().setUsesGravity(false);
        o->add<Grabbable>();
    }
    SceneObject& body = w.world.create("Body", &box);
    auto& dispenser = box.add<AmmoDispenser>();
    dispenser.AmmoDispenserObject = body;
    dispenser.PistolClip = Template::of(clip);
    dispenser.ShotgunShell = Template::of(shell);
    w.world.frames(2);
    EXPECT_TRUE(body.isActive());
    // There are five clips, so the sixth attempt leaves the hand empty.
    for (int i = 0; i < 6; ++i) {
        dispenser.GrabAmmo(w.left.grabber);
        EXPECT_EQ(w.left.grabber->HoldingItem(), i < 5) << i;
        if (i < 5) {
            EXPECT_EQ(w.left.grabber->HeldGrabbable->object().name(), "PistolClip(Clone)");
            // The hand must be empty before it can receive the next clip.
            w.left.grabber->HeldGrabbable->object().destroyNow();
        }
    }
    // The name of a copied clip ends in "(Clone)" and must still be recognized.
    dispenser.AddAmmo("PistolClip(Clone)");
    EXPECT_EQ(dispenser.CurrentPistolClips, 1);
    // The name contains both words, and the shotgun takes precedence: one of 30 shells is used and
    // no clip.
    w.weapon->object().setName("Pistol of a Shotgun");
    dispenser.GrabAmmo(w.left.grabber);
    EXPECT_EQ(dispenser.CurrentShotgunShells, 29);
    w.right.release();
    w.left.release();
    w.world.frames(2);
    EXPECT_FALSE(body.isActive());
}

TEST(Weapons, SingleRoundsCanBeInsertedUntilTheWeaponIsFull) {
    for (ReloadType method : {ReloadType::ManualClip, ReloadType::InternalAmmo}) {
        Pistol w;
        w.weapon->ReloadMethod = method;
        w.weapon->MaxInternalAmmo = 2;
        SceneObject& port = w.world.create("Port");
        port.setPosition({0, 1, 2});
        port.add<SphereCollider>().setTrigger(true);
        port.add<BulletInsert>().Weapon = w.weapon;
        for (int i = 0; i < 3; ++i) {
            // The reference becomes empty when the weapon takes the round. The third one finds the
            // weapon full and stays.
            Ref<Grabbable> round = w.world.item("Bullet 9 mm", {0, 1, 2}, Vector3(0.02f));
            round->object().get<Body>()->setUsesGravity(false);
            w.world.frames(3);
            EXPECT_EQ(bool(round), i == 2) << i;
            EXPECT_EQ(w.weapon->GetBulletCount(), std::min(i + 1, 2));
        }
    }
}

TEST(Weapons, DemoScriptResetsItemsUpdatesTextsAndShoots) {
    GameWorld world;
    SceneObject &room = world.create("Room"), &items = world.create("Items"), &ball = world.create("Ball"),
                &muzzle = world.create("Muzzle");
    Grabbable &cup = world.item("Cup", {0, 1, 0}), &taken = world.item("Taken", {1, 1, 0});
    for (Grabbable* item : {&cup, &taken}) item->object().setParent(&items);
    ball.add<Body>().setUsesGravity(false);
    auto& launcher = world.create("Launcher").add<ProjectileLauncher>();
    launcher.ProjectileObject = Template::of(ball);
    launcher.MuzzleTransform = muzzle;
    auto& script = room.add<DemoScript>();
    script.ItemsHolder = items;
    script.DemoLauncher = launcher;
    script.LabelToUpdate = world.create("Label").add<PlainLabel>();
    script.JoystickText = world.create("Text").add<PlainLabel>();
    SceneObject& cube = world.create("GravityCube 2");
    cube.add<Body>().setUsesGravity(false);
    world.frames(3);
    EXPECT_EQ(cube.get<Body>()->angularVelocity().y, 0.2f);

    // Items that have been taken out of the holder belong to someone else by now, so the reset
    // leaves them where they are.
    taken.object().setParent(nullptr);
    for (Grabbable* item : {&cup, &taken}) item->object().setPosition({5, 5, 5});
    script.ResetGrabbables();
    EXPECT_EQ(cup.object().position().x, 0);
    EXPECT_EQ(taken.object().position().x, 5);

    // The text cuts off the fraction, but the force uses it: 0.509 * 15 is about 7.6. The initial
    // force stays 15, so further changes don't build on each other.
    script.UpdateSliderText(50.9f);
    EXPECT_EQ(script.LabelToUpdate->text(), "Power : 50%");
    EXPECT_NEAR(launcher.ProjectileForce, 7.6f, 0.1f);
    EXPECT_EQ(launcher.GetInitialProjectileForce(), 15);
    // Both values are cut towards zero; rounding would show 1 for 0.9.
    script.UpdateJoystickText(0.9f, -0.4f);
    EXPECT_EQ(script.JoystickText->text(), "X : 0\nY: 0");
    // Nine shots leave six balls, since the oldest make room for new ones. The frame between them
    // lets removed balls disappear.
    for (int i = 0; i < 9; ++i, world.frames(1)) script.ShootLauncher();
    int flying = 0;
    for (SceneObject* o : world.roots()) flying += o->name() == "Ball(Clone)";
    EXPECT_EQ(flying, 6);

    auto& strict = room.add<DemoScript>();
    strict.MaxLaunchedObjects = -1;
    strict.ShootLauncher(); // must not fail although there is nothing to remove yet
}

TEST(Weapons, DetachedLimbsAppearInTheHand) {
    GameWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}};
    SceneObject &doll = world.create("Doll"), &arm = world.create("Arm", &doll), &wound = world.create("Wound", &doll);
    Grabbable &loose = world.item("LooseArm", {0, 1, 2}), &cup = world.item("Cup", {0, 1, 0});
    loose.object().setActive(false);
    wound.setActive(false);
    auto& limb = doll.add<DetachableLimb>();
    limb.ShrinkBone = arm;
    limb.EnableOnDetach = wound;
    limb.ReplaceGrabbableWith = loose.object();
    world.frames(3);
    right.grab();
    ASSERT_TRUE(cup.BeingHeld);
    // The hand is still full. It has to drop the cup to receive the loose arm.
    limb.DoDismemberment(right.grabber);
    EXPECT_EQ(right.grabber->HeldGrabbable, &loose);
    EXPECT_FALSE(arm.isActive());
    EXPECT_TRUE(wound.isActive());
    limb.ReverseDismemberment();
    EXPECT_TRUE(arm.isActive());
    EXPECT_EQ(arm.localScale(), Vector3(1));
    // Healing the doll brings its own arm back but doesn't take the loose one out of the hand.
    EXPECT_TRUE(loose.BeingHeld);

    SceneObject& marker = world.create("Marker", &cup.object());
    marker.setLocalPosition({0, -0.1f, 0});
    cup.object().add<CustomCenterOfMass>().CenterOfMassTransform = marker;
    world.frames(1);
    EXPECT_EQ(cup.object().get<Body>()->centerOfMass(), Vector3(0, -0.1f, 0));
}

TEST(Weapons, OtherHandPullsTheSlideWhichThenReturns) {
    const std::pair<float, GrabPhysics> cases[] = {{30, GrabPhysics::Velocity},     {72, GrabPhysics::Velocity},
                                                   {120, GrabPhysics::Velocity},    {72, GrabPhysics::Kinematic},
                                                   {72, GrabPhysics::PhysicsJoint}, {72, GrabPhysics::FixedJoint}};
    for (auto& [rate, kind] : cases) {
        SCOPED_TRACE(int(kind));
        PistolAndMagazine w(rate, kind);
        w.load();
        w.sides[0].grip = 0;
        SceneObject& slide = *w.pistol->object().child("toy_pistol_slide");
        int drawn = 0;
        w.weapon->onWeaponChargedEvent.add([&] { ++drawn; });
        // Moves the hand evenly from where it is to a point on the slide, `back` metres behind its
        // closed position. The goal is fixed at the start, so a pistol that gives way isn't
        // followed.
        auto reach = [&](float back, float seconds) {
            Vector3 from = w.sides[0].anchor->position(), to = w.pistol->object().toWorld({0, 0.09f, -0.03f - back});
            for (float t = 0; t < seconds; t += w.frame) {
                w.sides[0].device->set(Pose{lerp(from, to, t / seconds)});
                w.world.frame(w.frame);
            }
        };
        // Goes away from the pistol first, so that the hand doesn't touch the magazine on its way
        // to the slide.
        w.sides[0].device->set(Pose{{-0.2f, 1.5f, 0.2f}});
        w.run(0.5);
        reach(0, 0.5f);
        w.run(0.2);
        w.sides[0].grip = 1;
        w.run(0.2);
        ASSERT_TRUE(slide.get<Grabbable>()->BeingHeld) << rate;
        Vector3 place = w.pistol->object().position();
        // Pulls twice as far as the 3 centimetres that the slide can move, to be sure that it
        // reaches its end.
        reach(0.06f, 0.3f);
        w.run(0.1);
        EXPECT_EQ(drawn, 1) << rate;
        EXPECT_TRUE(w.weapon->BulletInChamber);
        // The pull on the slide must not drag the pistol out of the other hand.
        EXPECT_LT(distance(place, w.pistol->object().position()), 0.02f) << rate;
        w.sides[0].grip = 0;
        w.run(0.5);
        EXPECT_EQ(slide.localPosition().z, 0) << rate;
        EXPECT_EQ(drawn, 1) << rate;
        // A full magazine has 7 rounds, one of which is now in the chamber and no longer counted.
        EXPECT_EQ(w.weapon->GetBulletCount(), 6);
    }
}

TEST(Weapons, OtherHandReleasesALockedSlide) {
    PistolAndMagazine w(72);
    w.load();
    w.sides[0].grip = 0;
    auto& slide = *w.pistol->object().inChildren<WeaponSlide>();
    slide.LockBack();
    w.run(0.3);
    EXPECT_LT(slide.object().localPosition().z, -0.02f);
    w.sides[0].device->set(Pose{w.pistol->object().toWorld({0, 0.09f, -0.06f})});
    w.run(0.3);
    w.sides[0].hand->ThisGrabber->GrabGrabbable(slide.object().get<Grabbable>(), false, nullptr);
    // Closing the hand around the slide is enough to release the lock; the hand doesn't pull.
    w.sides[0].grip = 0.7f;
    w.run(0.1);
    EXPECT_FALSE(slide.LockedBack);
    w.sides[0].grip = 0;
    w.run(0.5);
    EXPECT_EQ(slide.object().localPosition().z, 0);
}

// The left hand holds the magazine or the slide while the player moves or the controller is lost.
TEST(Weapons, SlideAndMagazineStayInPlaceWhileThePlayerMoves) {
    for (float rate : rates)
        for (const char* what : {"a walk", "a turn", "a teleport", "a twist of the hand", "a lost controller"})
            for (bool withSlide : {false, true}) {
                SCOPED_TRACE(format("{0}, {1} frames a second, {2} in the left hand", what, rate,
                                    withSlide ? "the slide" : "the magazine"));
                PistolAndMagazine w(rate);
                SceneObject& slide = *w.pistol->object().child("toy_pistol_slide");
                if (withSlide) {
                    // The magazine goes in first, because the left hand has to be free for the
                    // slide.
                    w.load();
                    w.sides[0].grip = 0;
                    w.run(0.2);
                    w.sides[0].device->set(Pose{w.pistol->object().toWorld({0, 0.09f, -0.03f})});
                    w.run(0.3);
                    w.sides[0].hand->ThisGrabber->GrabGrabbable(slide.get<Grabbable>(), false, nullptr);
                    w.sides[0].grip = 0.7f;
                } else {
                    w.take(w.sides[0], "toy_magazine");
                    w.run(0.3);
                    // Stops 8 centimetres before the end, where the socket guides the magazine but
                    // the hand still holds it.
                    w.push(0.08f);
                    ASSERT_EQ(w.socket->HeldMagazine, w.sides[0].item);
                }
                std::string move = what;
                if (move == "a walk") w.leftStick = {0, 1};
                if (move == "a turn") w.rightStick = {1, 0};
                if (move == "a teleport")
                    w.player->inChildren<PlayerTeleport>()->TeleportPlayer({3, 0, 3}, euler(0, 90, 0));
                if (move == "a twist of the hand")
                    w.sides[0].device->set(
                        Pose{w.player->pose().inverse() * Pose{w.sides[0].anchor->position(), euler(30, 0, 50)}});
                if (move == "a lost controller") w.world.part<Input>().disconnect(*w.sides[0].device);
                for (float t = 0; t < 1; t += w.frame) {
                    w.world.frame(w.frame);
                    // Ends the turn after a moment, so that the rest of the second shows how
                    // things settle.
                    if (t > 0.2f) w.rightStick = {0, 0};
                    Vector3 at = slide.localPosition();
                    ASSERT_LT(std::hypot(at.x, at.y), 0.0005f) << t;
                    // The slide can move 3 centimetres back, with half a millimetre of tolerance
                    // at either end.
                    ASSERT_TRUE(at.z >= -0.0305f && at.z <= 0.0005f) << t << ": " << at.z;
                    ASSERT_LT(angle(slide.localRotation(), noRotation), 0.1f) << t;
                    ASSERT_TRUE(w.pistol->BeingHeld);
                    if (Grabbable* magazine = w.socket->HeldMagazine) {
                        Vector3 place = w.socket->object().toLocal(magazine->object().position());
                        // The magazine may be lower than its final place, but not beside its path
                        // or above its end.
                        ASSERT_TRUE(std::hypot(place.x, place.z) < 0.0005f && place.y < 0.0005f)
                            << t << ": " << place.x << " " << place.y << " " << place.z;
                    }
                }
                w.leftStick = {0, 0};
                w.run(1);
                w.sides[1].item = w.pistol;
                Pose grip = w.pistol->GetGrabPoint()->pose(), hand = w.sides[1].anchor->pose();
                // After all of this, the pistol must again be exactly where the right hand holds
                // it.
                EXPECT_LT(distance(grip.position, hand.position), 0.002f);
            }
}

TEST(Weapons, DroppedPistolsLieStillInOnePiece) {
    for (float rate : rates) {
        PistolAndMagazine w(rate);
        w.load();
        w.sides[0].device->set(Pose{{-0.5f, 1.5f, 0}});
        w.sides[0].grip = 0;
        w.run(0.5);
        Body& slide = *w.pistol->object().child("toy_pistol_slide")->get<Body>();
        // While held, the slide is a body of its own that the other hand can pull. On the ground
        // it has almost no mass, so the pistol behaves as one piece and comes to rest.
        EXPECT_GT(slide.mass(), 0.01f) << "in a hand, the slide has its own mass";
        w.sides[1].grip = 0;
        w.run(4);
        EXPECT_LT(slide.mass(), 0.001f) << rate;
        EXPECT_FALSE(w.pistol->BeingHeld);
        EXPECT_GT(w.pistol->object().position().y, 0.005f) << rate;
        EXPECT_LT(w.pistol->object().position().y, 0.2f) << rate;
        // A body falls asleep when it has stopped moving, so this rules out trembling between the
        // pistol and its parts.
        EXPECT_TRUE(w.pistol->object().get<Body>()->isSleeping()) << rate;
        EXPECT_LT(w.gap(), 0.0001f) << rate;
        EXPECT_EQ(w.pistol->object().child("toy_pistol_slide")->localPosition(), Vector3(0));
        EXPECT_EQ(std::pair(w.inserted, w.ejected), std::pair(1, 0));
    }
}

TEST(Weapons, SlideIsResetWhenThePistolIsHiddenDuringAShotUnlessItWasTheLastOne) {
    for (int frames : {0, 1, 2})
        for (bool isLast : {false, true}) {
            Pistol w;
            if (isLast) w.weapon->ReloadMethod = ReloadType::InternalAmmo;
            w.trigger(1);
            w.world.frame(0.02f);
            w.world.frames(frames);
            ASSERT_LT(w.slide->object().localPosition().z, 0) << frames;
            // Hiding interrupts the movement of the slide. It must not stay half open afterwards,
            // except after the last round, when the weapon is meant to be open.
            w.weapon->object().setActive(false);
            w.weapon->object().setActive(true);
            EXPECT_EQ(w.slide->object().localPosition().z < 0, isLast) << frames;
        }
}

// Listeners change the pistol or its magazine during the pistol's events.
TEST(Weapons, ListenersMayEjectDropHideOrDestroy) {
    const std::pair<const char*, std::function<void(PistolAndMagazine&)>> listeners[] = {
        {"ejects the magazine as it locks",
         [](PistolAndMagazine& w) { w.weapon->onAttachedAmmoEvent.add([&] { w.weapon->EjectMagazine(); }); }},
        {"destroys the magazine as it locks",
         [](PistolAndMagazine& w) {
             w.weapon->onAttachedAmmoEvent.add([&] {
                 // The left hand's item may be gone already, and magazine() would then have
                 // nothing to refer to.
                 if (w.sides[0].item) w.magazine().object().destroyNow();
             });
         }},
        {"destroys the pistol as it locks",
         [](PistolAndMagazine& w) { w.weapon->onAttachedAmmoEvent.add([&] { w.pistol->object().destroyNow(); }); }},
        {"drops the pistol as it loads",
         [](PistolAndMagazine& w) {
             w.weapon->onWeaponChargedEvent.add([&] { w.pistol->DropItem(false, true, false); });
         }},
        {"destroys the pistol as it shoots",
         [](PistolAndMagazine& w) { w.weapon->onShootEvent.add([&] { w.pistol->object().destroyNow(); }); }},
        {"hides the pistol as it shoots",
         [](PistolAndMagazine& w) { w.weapon->onShootEvent.add([&] { w.pistol->object().setActive(false); }); }},
        {"ejects the magazine as it shoots",
         [](PistolAndMagazine& w) { w.weapon->onShootEvent.add([&] { w.weapon->EjectMagazine(); }); }},
        {"stops time as it shoots",
         [](PistolAndMagazine& w) { w.weapon->onShootEvent.add([&] { w.world.clock.scale = 0; }); }},
    };
    for (auto& [what, addListener] : listeners) {
        SCOPED_TRACE(what);
        PistolAndMagazine w(72);
        // Added before the magazine goes in, because some listeners already act at the lock.
        addListener(w);
        w.load();
        w.sides[0].grip = 0;
        // Some listeners destroy the pistol during load(), so everything that follows first asks
        // whether it still exists.
        if (w.pistol) {
            auto& slide = *w.pistol->object().inChildren<WeaponSlide>();
            slide.LockBack();
            w.run(0.1);
            // Closing the locked slide loads a round, which raises the event for the listener that
            // drops the pistol.
            w.weapon->UnlockSlide();
        }
        w.run(0.3);
        auto pull = InputBridge::OnInputsUpdated->add([&] { InputBridge::Instance().RightTrigger = 1; });
        w.run(0.5);
        InputBridge::OnInputsUpdated->removeKey(pull);
        w.run(1);
        // One listener stops time, so it is started again to let everything settle.
        w.world.clock.scale = 1;
        w.run(1);
        // Log lines with a stack trace come from errors, which must not occur with any of the
        // listeners.
        for (auto& line : w.world.lines) EXPECT_EQ(line.trace, "") << line.text;
        auto* slide = w.pistol ? w.pistol->object().inChildren<WeaponSlide>() : nullptr;
        EXPECT_TRUE(!slide || std::abs(slide->object().localPosition().z) < 0.0311f);
        for (auto& side : w.sides) { // each hand's model must be at its controller
            side.grip = 0;
            w.run(0.1);
            EXPECT_LT(distance(side.hand->HandModelOffset->position(), side.anchor->position()), 0.2f) << side.isRight;
        }
    }
}

TEST(Weapons, LoadedPistolsCanBeCopiedHolsteredAndGrabbedAgain) {
    PistolAndMagazine w(72);
    w.load();
    w.sides[0].grip = 0;
    w.sides[0].device->set(Pose{{-0.5f, 1.5f, 0}});
    w.run(0.5);
    // The copy is made while the magazine is locked inside, so it must get a magazine of its own
    // and refer to that one.
    SceneObject& copy = Template::of(w.pistol->object())->instantiate(w.world);
    copy.setPosition({2, 1, 2});
    copy.get<Body>()->setKinematic(true);
    w.run(0.2);
    EXPECT_EQ(copy.get<RaycastWeapon>()->GetBulletCount(), 7);
    // If the copy still referred to the first pistol's magazine, this would empty the wrong
    // weapon.
    copy.get<RaycastWeapon>()->EjectMagazine();
    w.run(0.5);
    EXPECT_EQ(copy.get<RaycastWeapon>()->GetBulletCount(), 0);
    EXPECT_EQ(w.weapon->GetBulletCount(), 7) << "the original keeps its magazine";

    SceneObject& holster = w.world.create("Holster");
    holster.setPosition({0, 1, 3});
    auto& zone = holster.add<SnapZone>();
    w.run(0.1);
    // The holster takes the pistol out of the right hand, and its body and parent may change. The
    // magazine has to come along without being ejected.
    zone.GrabGrabbable(w.pistol, true);
    w.run(0.5);
    EXPECT_EQ(zone.HeldItem, w.pistol);
    EXPECT_LT(w.gap(), 0.0001f);
    w.sides[1].grip = 0.7f;
    zone.GrabEquipped(w.sides[1].hand->ThisGrabber);
    w.run(1);
    EXPECT_TRUE(w.pistol->BeingHeld);
    EXPECT_LT(w.gap(), 0.0001f);
    // Neither the way into the holster nor the way back may count as an ejection or a new
    // insertion.
    EXPECT_EQ(std::pair(w.inserted, w.ejected), std::pair(1, 0));
    // After all these changes of owner the magazine must still come out normally.
    w.weapon->EjectMagazine();
    w.run(0.5);
    EXPECT_LT(w.magazine().object().position().y, 0.8f) << "the ejected magazine falls";
}
