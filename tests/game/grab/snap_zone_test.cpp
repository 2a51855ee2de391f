// Listeners, hands and other items interfere with an item in a snap zone.
#include "game/grab/snap_zone.h"

#include "engine/audio/audio.h"
#include "engine/graphics/mesh.h"
#include "engine/graphics/renderer.h"
#include "game/grab/grabbables_in_trigger.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
// Counts the snap zones that hold the item, according to its events.
struct ZoneCounter : GrabbableEvents {
    // Is 1 in a zone and 0 outside. A repeated entry without an exit would show as 2, and an exit
    // without an entry as -1.
    int in = 0;
    void OnSnapZoneGetIn(SnapZone*) override { ++in; }
    void OnSnapZoneGetOut(SnapZone*) override { --in; }
};
// Accepts zones but does nothing for them, so a zone that relies on it gets no updates from here.
struct EmptyUpdater : SnapZoneUpdater {
    void RegisterSnapZone(SnapZone*) override {}
    void UnregisterSnapZone(SnapZone*) override {}
};

struct SnapZones : testing::Test {
    GameWorld world;
    // Declared after the world that it uses, so it is created later and destroyed earlier. It
    // starts where addClip puts its items, which lets a test call grab() without moving the hand
    // first.
    TestHand right{world, ControllerHand::Right, {0, 1, 0}};
    SnapZones() { world.box("Floor", {0, -0.5f, 0}, {20, 1, 20}); }
    SnapZone& addZone(const char* name, Vector3 position) {
        SceneObject& stand = world.create(name);
        stand.setPosition(position);
        auto& reach = stand.add<SphereCollider>();
        reach.setTrigger(true);
        reach.setRadius(0.1f);
        stand.add<GrabbablesInTrigger>();
        // Added last, when the trigger and the list of grabbables in it are already on the object.
        return stand.add<SnapZone>();
    }
    Grabbable& addClip() {
        // The name matters to the test of allowed and excluded names.
        SceneObject& object = world.box("Clip", {0, 1, 0}, Vector3(0.05f), 0.2f);
        object.add<ZoneCounter>();
        object.add<PropItem>().SnapZoneItemGrabbable = true;
        // A zone disables the box collider, as expectIn checks, but this trigger remains.
        auto& touch = object.add<SphereCollider>(); // lets hands find it in a zone too
        touch.setTrigger(true);
        touch.setRadius(0.05f);
        return object.add<Grabbable>();
    }
    // The item must belong to the zone alone: no hand holds it, it lies within 1 mm of the zone,
    // and its entries and exits leave exactly one zone.
    void expectIn(SnapZone& zone, Grabbable& item) {
        EXPECT_EQ(zone.HeldItem, &item);
        EXPECT_FALSE(item.BeingHeld || right.grabber->HoldingItem());
        EXPECT_LT(distance(item.object().position(), zone.object().position()), 0.001f);
        EXPECT_FALSE(item.object().get<BoxCollider>()->isEnabled());
        EXPECT_EQ(item.object().get<ZoneCounter>()->in, 1);
    }
    // Falling from 1 m takes about 0.45 s, so the callers let the world run for a second or more
    // after the release. An item that kept a parent, a disabled collider or an open zone event
    // fails here.
    void expectFree(Grabbable& item) {
        EXPECT_FALSE(item.BeingHeld || item.object().parent());
        EXPECT_TRUE(item.isEnabled() && item.object().get<BoxCollider>()->isEnabled());
        EXPECT_LT(item.object().position().y, 0.1f) << "the item hangs in the air";
        EXPECT_EQ(item.object().get<ZoneCounter>()->in, 0);
    }
};
}
DESCRIBE(ZoneCounter, Hestan::GrabbableEvents) {}
DESCRIBE(EmptyUpdater, Hestan::SnapZoneUpdater) {}

// A patient updates the snap zones of their room, and leaves before these are destroyed.
TEST_F(SnapZones, WorkWithoutTheirUpdater) {
    SceneObject &room = world.create("Room"), &patient = world.create("Patient", &room);
    patient.add<EmptyUpdater>();
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    stand.object().setParent(&room);
    Grabbable& item = addClip();
    right.grab();
    right.moveTo({0.5f, 1, 0}, 0.3);
    // Without this check the test could pass with a zone that had never found the updater.
    ASSERT_TRUE(stand.UpdateHelper);
    // The updater disappears while the hand holds the item at the zone. The zone must still notice
    // the release that follows.
    patient.setActive(false);
    world.run(0.3);
    right.release();
    world.run(0.3);
    expectIn(stand, item);
}

// Two tall toys stand above each other on a shelf. The position of each is at its feet, so the head of the lower one is
// nearer to the feet of the upper one than to its own.
TEST_F(SnapZones, GiveTheItemThatTheHandTouches) {
    Ref<Grabbable> toys[2];
    for (int i = 0; i < 2; ++i) {
        SnapZone& shelf = addZone("Shelf", {0.5f, 1 + 0.3f * float(i), 0.05f});
        // The hand finds the shelf's own grabbable rather than the toy, and the zone on the same
        // object then tells which item is meant.
        shelf.object().add<Grabbable>().GrabPhysics = GrabPhysics::None;
        toys[i] = addClip();
        SceneObject& shown = world.create("Shown", &toys[i]->object());
        // The visible box is 20 cm tall and stands on the toy's position, so the lower toy reaches
        // from 1 m to 1.2 m and the upper one from 1.3 m to 1.5 m.
        shown.setLocalPosition({0, 0.1f, 0});
        shown.add<MeshRenderer>().setSharedMesh(Mesh::box({0.1f, 0.2f, 0.1f}));
        shelf.GrabGrabbable(toys[i].get(), false);
    }
    // At 1.18 m the hand is beside the lower toy's head. It is 18 cm above that toy's position but
    // only 12 cm below the upper one's, so comparing positions would choose the wrong shelf.
    right.moveTo({0.5f, 1.18f, 0}, 0.3);
    world.run(0.2);
    auto* shelf = right.grabber->GrabsInTrigger()->ClosestGrabbable.get();
    ASSERT_TRUE(shelf);
    EXPECT_EQ(shelf->object().get<SnapZone>()->HeldItem, toys[0]);
}

// When the item is detached from a finger, a listener puts it back into its stand.
TEST_F(SnapZones, KeepAnItemThatTheyTakeBackWhenItIsDetached) {
    Grabbable& finger = world.box("Finger", {1, 1, 0}, Vector3(0.03f)).add<Grabbable>();
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    for (bool isPinned : {false, true})
        for (bool isHeld : {false, true}) {
            SCOPED_TRACE(format("pinned {0}, held {1}", isPinned, isHeld));
            Grabbable& item = addClip();
            world.frames(2);
            item.AttachToGrabbable(&finger, ControllerHand::Right, 1, isPinned, nullptr, PunctureType::Npc);
            world.run(0.2);
            if (isHeld) right.grabber->GrabGrabbable(&item, false, nullptr);
            right.squeeze(0.7f);
            // The zone takes the item while DetachFromGrabbable is still running, so the rest of
            // that call must not undo the snap. The listener belongs to the item and goes with it
            // at the end of the round.
            item.OnPullOffEvent.add([&](Grabbable*) { stand.GrabGrabbable(&item, true); });
            item.DetachFromGrabbable(true);
            world.run(1);
            expectIn(stand, item);
            EXPECT_FALSE(item.attachToGrabbable || item.IsBeingDragged());
            // The item must also leave normally afterwards, with nothing left over from the finger
            // or the hand.
            stand.ReleaseAll();
            world.run(1);
            expectFree(item);
            item.object().destroyNow();
            world.frames(2);
        }
}

// The stand's listener puts the item back whenever it is taken out, in any way.
TEST_F(SnapZones, KeepAnItemThatTheirListenerTakesBack) {
    SnapZone &stand = addZone("Stand", {0.5f, 1, 0}), &other = addZone("Other", {2, 1, 0});
    for (int method = 0; method < 6; ++method) {
        SCOPED_TRACE(method);
        Grabbable &item = addClip(), &rival = addClip();
        // Puts the second clip on the floor, away from the stand and the hand. Only method 4
        // brings it into play.
        rival.object().setPosition({1, 0.03f, 0});
        right.target.setPosition({0.5f, 1, 0.02f});
        world.frames(3);
        stand.GrabGrabbable(&item, true);
        world.frames(3);
        // While this is true, the listener undoes each removal from within the event. It is
        // cleared later so that the last release can succeed.
        bool insists = true;
        auto key = stand.OnDetachEvent.add([&](Grabbable* leaving) {
            if (insists) stand.GrabGrabbable(leaving, true);
        });
        // The ways out are a release, two grabs through the zone, a grab by the hand itself, a
        // replacement by another item, and a change of parent that bypasses the zone's methods.
        switch (method) {
        case 0: stand.ReleaseAll(); break;
        case 1: stand.GrabEquipped(right.grabber); break;
        case 2: stand.GrabEquippedByPunch(); break;
        case 3: right.grabber->GrabGrabbable(&item, false, nullptr); break;
        case 4: stand.GrabGrabbable(&rival, true); break;
        case 5: item.object().setParent(nullptr); break;
        }
        // The hand is right beside the stand and keeps squeezing, so it would still hold the item
        // if its grab had won over the listener.
        right.squeeze(0.7f);
        world.run(0.5);
        expectIn(stand, item);
        // In method 4 the returning item displaces the rival, which must then be in no zone and no
        // hand.
        EXPECT_FALSE(rival.isInZone() || rival.BeingHeld);
        insists = false;
        stand.ReleaseAll();
        world.run(1);
        expectFree(item);
        expectFree(rival);
        // The stand outlives the round, but the listener refers to a variable of the round, so it
        // has to be removed here.
        stand.OnDetachEvent.removeKey(key);
        item.object().destroyNow();
        rival.object().destroyNow();
        right.release();
    }
    // The second zone is empty throughout, so an item found here would have gone to the wrong one.
    EXPECT_FALSE(other.HeldItem);
}

// The world has run for a while, as when the player enters another room.
TEST_F(SnapZones, AreSilentAboutTheirStartingItem) {
    world.run(0.5);
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    Grabbable& item = addClip();
    stand.StartingItem = item;
    // The sound lasts a full second, 48000 samples at 48000 per second, so it is still playing
    // when it is counted.
    stand.SoundOnSnap = AudioClip::make("click", std::vector<float>(48000, 0.1f), 1, 48000);
    world.frames(2);
    expectIn(stand, item);
    EXPECT_EQ(world.part<Audio>().playingCount(), 0u);
    // The silence covers the start alone: the same item makes a sound when it is put back later.
    stand.ReleaseAll();
    stand.GrabGrabbable(&item, true);
    EXPECT_EQ(world.part<Audio>().playingCount(), 1u);
}

TEST_F(SnapZones, ReleaseAnItemThatTheyTookBeforeTheirStart) {
    Grabbable& item = addClip();
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    stand.GrabGrabbable(&item, true); // before the zone has started
    world.run(0.2);
    expectIn(stand, item);
    // The zone disabled this item's colliders while the setting was on. It must enable them again
    // although the setting has changed since then.
    stand.DisableColliders = false; // for the next item
    stand.ReleaseAll();
    world.run(1.5);
    expectFree(item);
}

TEST_F(SnapZones, TakeItemsOutOfHandsButNotOutOfOtherZones) {
    SnapZone &stand = addZone("Stand", {0.5f, 1, 0}), &other = addZone("Other", {2, 1, 0});
    Grabbable& item = addClip();
    world.frames(2);
    right.grabber->GrabGrabbable(&item, false, nullptr);
    right.squeeze(0.7f);
    world.run(0.2);
    stand.GrabGrabbable(&item, true);
    world.run(0.5);
    expectIn(stand, item);
    // The second zone has to refuse. Otherwise the item would have two zones, and its counter
    // would no longer be 1.
    other.GrabGrabbable(&item, true); // the item already lies in the stand
    expectIn(stand, item);

    // A listener of the stand releases the item again and gives it to the other zone.
    stand.ReleaseAll();
    auto key = stand.OnSnapEvent.add([&](Grabbable* it) {
        // This runs inside the stand's own GrabGrabbable, which must cope with the item being gone
        // by the time its listeners return. The item's counter shows whether entries and exits
        // still match.
        stand.ReleaseAll();
        other.GrabGrabbable(it, true);
    });
    stand.GrabGrabbable(&item, true);
    stand.OnSnapEvent.removeKey(key);
    world.run(0.5);
    EXPECT_FALSE(stand.HeldItem);
    expectIn(other, item);

    SceneObject::destroyNow(other); // the zone is destroyed, its item is not
    world.run(1);
    expectFree(item);
}

TEST_F(SnapZones, TakeOnlyTheItemsThatTheyAllow) {
    struct {
        std::vector<std::string> allowed, excluded;
        // Allowed names are compared as a whole, so "Clip 2" does not admit "Clip", while an
        // excluded "li" is found inside it. In the last row both lists match, and the exclusion
        // wins.
        bool isTaken;
    } cases[] = {{{}, {}, true},           {{"Pen", "Clip"}, {}, true}, {{"Pen", "Clip 2"}, {}, false},
                 {{}, {"Pen"}, true},      {{}, {"Pen", "li"}, false}, // a part of the name is enough
                 {{"Clip"}, {"Cl"}, false}};
    for (auto& c : cases) {
        SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
        stand.OnlyAllowNames = c.allowed;
        stand.ExcludeTransformNames = c.excluded;
        Grabbable& item = addClip();
        // The previous round left the hand at the stand, but the new clip appears at the hand's
        // first position.
        right.target.setPosition({0, 1, 0});
        world.frames(5);
        right.grab();
        right.moveTo({0.5f, 1, 0}, 0.3);
        world.run(0.2);
        right.release();
        world.run(0.3);
        // The message is the index of the row in the table.
        EXPECT_EQ(stand.HeldItem == &item, c.isTaken) << &c - cases;
        stand.object().destroyNow();
        item.object().destroyNow();
        world.frames(2);
    }
}

TEST_F(SnapZones, ScaleAndDelayItemsAsTheseAsk) {
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    Grabbable& item = addClip();
    item.object().setLocalScale(Vector3(2));
    auto& scale = item.object().add<SnapZoneScale>();
    scale.Scale = 0.5f;
    item.object().add<SnapZoneCoolDown>().CoolDownTime = 1;
    world.frames(3);
    stand.GrabGrabbable(&item, true);
    EXPECT_EQ(stand.HeldItem, &item);
    // The zone's scale replaces the item's own: multiplying them would give 2 * 0.5 = 1.
    EXPECT_EQ(item.object().localScale(), Vector3(0.5f));
    stand.ReleaseAll();
    world.run(0.5);
    stand.GrabGrabbable(&item, true);
    EXPECT_FALSE(stand.HeldItem) << "the item has left the zone only half a second ago";
    // Now 0.5 + 0.6 = 1.1 s have passed since the release, just more than the cool-down of 1 s.
    world.run(0.6);
    stand.GrabGrabbable(&item, true);
    EXPECT_EQ(stand.HeldItem, &item);
}

TEST_F(SnapZones, HoldSomePropsUntilTheyArePulledFarEnough) {
    // At 0.05 m the zone keeps its claim and gets the item back. At 0.2 m it still claims the
    // item, but this is beyond its 10 cm reach and falls when the hand opens. At 0.5 m the zone
    // has given it up while the hand still holds it.
    for (float pulled : {0.05f, 0.2f, 0.5f}) {
        SnapZone& stand = addZone("Stand", {0, 1, 0.05f});
        Grabbable& clip = addClip();
        auto& prop = *clip.object().get<PropItem>();
        prop.EnableDistanceRelease = true;
        prop.ReleaseDistance = 0.3f;
        world.frames(3);
        stand.GrabGrabbable(&clip, true);
        world.run(0.2);
        right.grab();
        right.moveTo({pulled, 1, 0}, 0.3);
        world.run(0.2);
        EXPECT_EQ(right.grabber->HeldGrabbable, &clip);
        // The hand moves the item in each case, even while the zone still counts it as its own.
        EXPECT_NEAR(clip.object().position().x, pulled, 0.01f) << "the item follows the hand";
        EXPECT_EQ(bool(stand.HeldItem), pulled < 0.3f) << pulled;
        right.release();
        world.run(1);
        if (pulled < 0.1f) expectIn(stand, clip);
        else expectFree(clip);
        clip.object().destroyNow();
        stand.object().destroyNow();
        right.target.setPosition({0, 1, 0});
        world.frames(3);
    }
}

TEST_F(SnapZones, LetHandsMoveAndThrowPropsThatTheyHaveNotReleasedYet) {
    // The zones are 0.3 m apart, well within the release distance, so the clip reaches the second
    // one while the first still claims it.
    SnapZone &other = addZone("Other", {0.3f, 1, 0.05f}), &stand = addZone("Stand", {0, 1, 0.05f});
    Grabbable& clip = addClip();
    clip.object().get<PropItem>()->EnableDistanceRelease = true; // beyond 1 m
    world.frames(3);
    stand.GrabGrabbable(&clip, true);
    world.run(0.2);
    right.grab();
    right.moveTo({0.3f, 1, 0}, 0.3);
    world.run(0.2);
    right.release();
    world.run(0.3);
    expectIn(other, clip);
    EXPECT_FALSE(stand.HeldItem);
    right.grab();
    right.moveTo({0.9f, 1, 0}, 0.3);
    // The hand opens in the middle of a steady movement: 0.6 m in 0.3 s before and 0.1 m in 0.05 s
    // after, both 2 m/s. It is then 0.6 m from the zone, which has not released the clip yet.
    right.squeeze(0);
    right.moveTo({1, 1, 0}, 0.05);
    world.run(1);
    expectFree(clip);
    // A clip that lost its speed on leaving the zone would land near the hand, at about 1 m.
    EXPECT_GT(clip.object().position().x, 2);
}

TEST_F(SnapZones, LetItemsHoverAgainThatHoveredBefore) {
    for (bool hovers : {false, true}) {
        SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
        Grabbable& item = addClip();
        item.object().get<Body>()->setKinematic(hovers);
        world.frames(3);
        stand.GrabGrabbable(&item, true);
        world.frames(3);
        // The zone makes the body kinematic in both rounds, so it has to remember the earlier
        // state to restore it. The check after the release allows no frame in between.
        EXPECT_TRUE(item.object().get<Body>()->isKinematic());
        stand.ReleaseAll();
        EXPECT_EQ(item.object().get<Body>()->isKinematic(), hovers);
        stand.object().destroyNow();
        item.object().destroyNow();
    }
}

TEST_F(SnapZones, TakeTheirItemBackOnlyOnceItIsFree) {
    Grabbable& finger = world.box("Finger", {1, 1, 0}, Vector3(0.03f)).add<Grabbable>();
    SnapZone& stand = addZone("Stand", {0.5f, 1, 0});
    // The zone fetches its item back once nobody has it any more.
    stand.CanDropItem = false;
    Grabbable& item = addClip();
    world.frames(3);
    stand.GrabGrabbable(&item, true);
    world.frames(3);
    right.squeeze(0.7f);
    right.grabber->GrabGrabbable(&item, false, nullptr);
    right.moveTo({1, 1.05f, 0}, 0.3);
    world.run(0.2);
    // The finger takes the item before the hand lets go, so there is no moment at which it is
    // free.
    item.AttachToGrabbable(&finger, ControllerHand::Right, 1, true, nullptr, PunctureType::Npc);
    right.release();
    world.run(0.5);
    EXPECT_FALSE(stand.HeldItem) << "the item is on a finger";
    item.DetachFromGrabbable(true);
    world.run(0.3);
    expectIn(stand, item);
}

TEST_F(SnapZones, KeepACopyOfATakenItemIfTheyAreSupplies) {
    SnapZone& supplies = addZone("Supplies", {0, 1, 0});
    supplies.DuplicateItemOnGrab = true;
    Grabbable& item = addClip();
    world.frames(3);
    supplies.GrabGrabbable(&item, true);
    for (int i = 0; i < 3; ++i) {
        // The original goes to the hand and a copy takes its place in the zone. The next round
        // takes that copy, which must be able to leave another one behind.
        Ref<Grabbable> next = supplies.HeldItem;
        right.squeeze(0.7f);
        supplies.GrabEquipped(right.grabber);
        world.run(0.3);
        EXPECT_EQ(right.grabber->HeldGrabbable, next) << i;
        ASSERT_TRUE(supplies.HeldItem && supplies.HeldItem != next) << i;
        // Carries the item out of the zone's reach before dropping it, so that it does not snap
        // back in.
        right.moveTo({1, 1, 0}, 0.2);
        right.release();
        right.target.setPosition({0, 1, 0});
        world.frames(2);
    }
}

TEST_F(SnapZones, ReleaseTheEndOfARopeWhenTheyAreDestroyed) {
    Grabbable& end = addClip();
    end.LinkToRope(world.item("Other end", {1, 1, 0}).object().get<Body>(), 2);
    SnapZone& zone = addZone("Stand", {0, 1, 0.2f});
    world.frames(3);
    zone.GrabGrabbable(&end, true);
    world.run(0.5);
    expectIn(zone, end);
    // The zone's object disappears while it still holds the rope's end, which must come loose with
    // its collider enabled and without a parent.
    zone.object().destroy();
    world.run(2);
    expectFree(end);
}
