// What listeners and other things do to an item in its place.
#include "game/grab/snap_zone.h"

#include "engine/audio/audio.h"
#include "game/grab/grabbables_in_trigger.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
// Counts how often an item believes that it lies in a zone.
struct InOrOut : GrabbableEvents {
    int in = 0;
    void OnSnapZoneGetIn(SnapZone*) override { ++in; }
    void OnSnapZoneGetOut(SnapZone*) override { --in; }
};
struct Idler : SnapZoneUpdater {
    void RegisterSnapZone(SnapZone*) override {}
    void UnregisterSnapZone(SnapZone*) override {}
};

struct Places : testing::Test {
    PlayWorld world;
    TestHand right{world, ControllerHand::Right, {0, 1, 0}};
    Places() { world.box("Floor", {0, -0.5f, 0}, {20, 1, 20}); }
    SnapZone& place(const char* name, Vector3 position) {
        SceneObject& stand = world.create(name);
        stand.setPosition(position);
        auto& reach = stand.add<SphereCollider>();
        reach.setTrigger(true);
        reach.setRadius(0.1f);
        stand.add<GrabbablesInTrigger>();
        return stand.add<SnapZone>();
    }
    Grabbable& clip() {
        SceneObject& object = world.box("Clip", {0, 1, 0}, Vector3(0.05f), 0.2f);
        object.add<InOrOut>();
        object.add<PropItem>().SnapZoneItemGrabbable = true;
        auto& touch = object.add<SphereCollider>(); // a hand feels it in its place too
        touch.setTrigger(true);
        touch.setRadius(0.05f);
        return object.add<Grabbable>();
    }
    void expectIn(SnapZone& zone, Grabbable& item) {
        EXPECT_EQ(zone.HeldItem, &item);
        EXPECT_FALSE(item.BeingHeld || right.grabber->HoldingItem());
        EXPECT_LT(distance(item.object().position(), zone.object().position()), 0.001f);
        EXPECT_FALSE(item.object().get<BoxCollider>()->isEnabled());
        EXPECT_EQ(item.object().get<InOrOut>()->in, 1);
    }
    // Nothing of the place stays on it.
    void expectFree(Grabbable& item) {
        EXPECT_FALSE(item.BeingHeld || item.object().parent());
        EXPECT_TRUE(item.isEnabled() && item.object().get<BoxCollider>()->isEnabled());
        EXPECT_LT(item.object().position().y, 0.1f) << "hangs in the air";
        EXPECT_EQ(item.object().get<InOrOut>()->in, 0);
    }
};
}
DESCRIBE(InOrOut, Hestan::GrabbableEvents) {}
DESCRIBE(Idler, Hestan::SnapZoneUpdater) {}

// A patient updates the places of its room, and is gone before they are.
TEST_F(Places, GoOnWithoutWhoeverUpdatedThem) {
    SceneObject &room = world.create("Room"), &patient = world.create("Patient", &room);
    patient.add<Idler>();
    SnapZone& stand = place("Stand", {0.5f, 1, 0});
    stand.object().setParent(&room);
    Grabbable& item = clip();
    right.grab();
    right.moveTo({0.5f, 1, 0}, 0.3);
    ASSERT_TRUE(stand.UpdateHelper);
    patient.setActive(false);
    world.run(0.3);
    right.release();
    world.run(0.3);
    expectIn(stand, item);
}

// It comes off a finger, and whoever hears of it puts it back into its stand.
TEST_F(Places, WhatComesOffAThingStaysInThePlaceThatTakesItBack) {
    Grabbable& finger = world.box("Finger", {1, 1, 0}, Vector3(0.03f)).add<Grabbable>();
    SnapZone& stand = place("Stand", {0.5f, 1, 0});
    for (bool isPinned : {false, true})
        for (bool isHeld : {false, true}) {
            SCOPED_TRACE(format("pinned {0}, held {1}", isPinned, isHeld));
            Grabbable& item = clip();
            world.frames(2);
            item.AttachToGrabbable(&finger, ControllerHand::Right, 1, isPinned, nullptr, PunctureType::Npc);
            world.run(0.2);
            if (isHeld) right.grabber->GrabGrabbable(&item, false, nullptr);
            right.squeeze(0.7f);
            item.OnPullOffEvent.add([&](Grabbable*) { stand.GrabGrabbable(&item, true); });
            item.DetachFromGrabbable(true);
            world.run(1);
            expectIn(stand, item);
            EXPECT_FALSE(item.attachToGrabbable || item.IsBeingDragged());
            stand.ReleaseAll();
            world.run(1);
            expectFree(item);
            item.object().destroyNow();
            world.frames(2);
        }
}

// A stand that insists on its item: whoever takes it away, and how.
TEST_F(Places, APlaceThatTakesBackInItsListenerHasItAndNobodyElse) {
    SnapZone &stand = place("Stand", {0.5f, 1, 0}), &other = place("Other", {2, 1, 0});
    for (int way = 0; way < 6; ++way) {
        SCOPED_TRACE(way);
        Grabbable &item = clip(), &rival = clip();
        rival.object().setPosition({1, 0.03f, 0});
        right.target.setPosition({0.5f, 1, 0.02f});
        world.frames(3);
        stand.GrabGrabbable(&item, true);
        world.frames(3);
        bool insists = true;
        auto key = stand.OnDetachEvent.add([&](Grabbable* leaving) {
            if (insists) stand.GrabGrabbable(leaving, true);
        });
        switch (way) {
        case 0: stand.ReleaseAll(); break;
        case 1: stand.GrabEquipped(right.grabber); break;
        case 2: stand.GrabEquippedByPunch(); break;
        case 3: right.grabber->GrabGrabbable(&item, false, nullptr); break;
        case 4: stand.GrabGrabbable(&rival, true); break;
        case 5: item.object().setParent(nullptr); break;
        }
        right.squeeze(0.7f);
        world.run(0.5);
        expectIn(stand, item);
        EXPECT_FALSE(rival.isInZone() || rival.BeingHeld);
        insists = false;
        stand.ReleaseAll();
        world.run(1);
        expectFree(item);
        expectFree(rival);
        stand.OnDetachEvent.removeKey(key);
        item.object().destroyNow();
        rival.object().destroyNow();
        right.release();
    }
    EXPECT_FALSE(other.HeldItem);
}

// A room that is entered later is as quiet as the first one.
TEST_F(Places, WhatLiesThereFromTheBeginningMakesNoSound) {
    world.run(0.5);
    SnapZone& stand = place("Stand", {0.5f, 1, 0});
    Grabbable& item = clip();
    stand.StartingItem = item;
    stand.SoundOnSnap = AudioClip::make("click", std::vector<float>(48000, 0.1f), 1, 48000);
    world.frames(2);
    expectIn(stand, item);
    EXPECT_EQ(world.part<Audio>().playingCount(), 0u);
    stand.ReleaseAll();
    stand.GrabGrabbable(&item, true);
    EXPECT_EQ(world.part<Audio>().playingCount(), 1u);
}

// A script puts what a hand holds into a place: the hand is empty then.
TEST_F(Places, WhatIsPutIntoANewPlaceAtOnceComesOutWhole) {
    Grabbable& item = clip();
    SnapZone& stand = place("Stand", {0.5f, 1, 0});
    stand.GrabGrabbable(&item, true); // ahead of its start
    world.run(0.2);
    expectIn(stand, item);
    stand.ReleaseAll();
    world.run(1.5);
    expectFree(item);
}

TEST_F(Places, WhatIsPutIntoAPlaceIsInNoHand) {
    SnapZone &stand = place("Stand", {0.5f, 1, 0}), &other = place("Other", {2, 1, 0});
    Grabbable& item = clip();
    world.frames(2);
    right.grabber->GrabGrabbable(&item, false, nullptr);
    right.squeeze(0.7f);
    world.run(0.2);
    stand.GrabGrabbable(&item, true);
    world.run(0.5);
    expectIn(stand, item);
    other.GrabGrabbable(&item, true); // it lies somewhere already
    expectIn(stand, item);

    // Put back out by whoever hears that it came, and taken back at once by the other one.
    stand.ReleaseAll();
    auto key = stand.OnSnapEvent.add([&](Grabbable* it) {
        stand.ReleaseAll();
        other.GrabGrabbable(it, true);
    });
    stand.GrabGrabbable(&item, true);
    stand.OnSnapEvent.removeKey(key);
    world.run(0.5);
    EXPECT_FALSE(stand.HeldItem);
    expectIn(other, item);

    SceneObject::destroyNow(other); // the place is gone, the thing is not
    world.run(1);
    expectFree(item);
}
