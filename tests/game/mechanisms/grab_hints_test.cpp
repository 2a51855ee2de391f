/*
 * Exercises the hints that show a player what a hand can grab: vibration, outlines, swapped
 * materials, rings and curved lines. Most tests share a fixture holding a world, two hands and a
 * camera; they place items, move a hand or the eye, let frames pass, and then read the state of
 * the outline, canvas, label or line. Checks made without a frame in between pin down effects that
 * must be immediate. The tests based on Studio render a picture and judge its pixels instead.
 */
#include "engine/graphics/camera.h"
#include "game/grab/snap_zone.h"
#include "game/mechanisms/followers.h"
#include "game/mechanisms/grab_highlights.h"
#include "game/mechanisms/grab_rings.h"
#include "game/mechanisms/grabbable_haptics.h"
#include "tests/support/player.h"
#include "tests/support/studio.h"

using namespace engine;
using namespace Hestan;

namespace {
// A player with two hands and a camera, and floating items in front of them.
struct GrabHints : testing::Test {
    // Must stay the first member: the hands and the eye are constructed from it, and members are
    // initialised in declaration order.
    GameWorld world;
    // The hands start one unit apart, so an item placed near the origin begins close to the right
    // hand only.
    TestHand right{world, ControllerHand::Right, {0, 1, 0}}, left{world, ControllerHand::Left, {-1, 1, 0}};
    SceneObject& eye = world.create("Eye");
    GrabHints() {
        right.target.setTag("Hand");
        left.target.setTag("Hand");
        eye.setTag("MainCamera");
        eye.add<Camera>();
        eye.setPosition({0, 1.4f, -0.5f});
    }
    Grabbable& addItem(Vector3 place) { return prepare(world.item("Cup", place, Vector3(0.06f))); }
    // Creates the item with its listener through itemWith instead of adding the listener to a
    // finished item. Use it for components that react to grab events.
    template <class Listener> Grabbable& addItemWith(Vector3 place) {
        return prepare(*world.itemWith<Listener>("Cup", place, Vector3(0.06f)).grab);
    }
    // Without gravity an item stays where the test put it while frames pass. The outline starts
    // disabled, so finding it enabled later means that a hint switched it on.
    static Grabbable& prepare(Grabbable& item) {
        item.object().get<Body>()->setUsesGravity(false);
        item.object().add<Outline>().setEnabled(false);
        return item;
    }
    // Needs an object that went through prepare, since the outline pointer is used without a
    // check.
    static bool isHighlighted(Component& of) { return of.object().get<Outline>()->isEnabled(); }
};
}

TEST_F(GrabHints, HandVibratesWhenItGrabsAnItemAndWhenThatHitsSomething) {
    std::vector<float> pulses;
    // Stores only the durations, but fails on a pulse meant for the left hand, which stays at x -1
    // throughout.
    world.input->onVibrationRequested.add([&](float, float, float duration, ControllerHand hand) {
        EXPECT_EQ(hand, ControllerHand::Right);
        pulses.push_back(duration);
    });
    Grabbable& cup = addItemWith<GrabbableHaptics>({0, 1, 0});
    auto& feel = *cup.object().get<GrabbableHaptics>();
    feel.VibrateDuration = 0.2f;
    SceneObject& wall = world.box("Wall", {0.5f, 1, 0}, {0.1f, 1, 1});
    world.frames(10);
    EXPECT_EQ(pulses, (std::vector{0.2f})) << "the hand vibrates once, when the item comes within reach";
    pulses.clear();
    right.grab();
    EXPECT_EQ(pulses, (std::vector{0.2f}));
    // The target is the centre of the wall, so the held cup has to touch it on the way. The number
    // of contacts is up to the physics, hence the lower bound of two.
    right.moveTo({0.5f, 1, 0}, 0.3);
    world.frames(10);
    EXPECT_GE(pulses.size(), 2u) << "the hand vibrates when the item hits the wall";
    right.moveTo({0, 1, 0}, 0.3);
    // The released cup is still within reach, which alone caused a pulse at the start of the test.
    // Switching that pulse off leaves collisions as the thing being tested.
    feel.HapticsOnValidPickup = false;
    right.release();
    pulses.clear();
    // At speed 4 for 0.3 seconds the cup could cover 1.2 units, enough to reach the wall at x 0.5.
    cup.object().get<Body>()->setVelocity({4, 0, 0});
    world.run(0.3);
    EXPECT_TRUE(pulses.empty()) << "a released item must not cause vibrations";
    feel.ContinuouslyDoHaptics(ControllerHand::Right);
    feel.StopDoHaptics(ControllerHand::Right);
    // The braces give a list of two floats, not 360 copies of 0.02: one pulse of duration 360 from
    // the start call, then one of 0.02 from the stop call.
    EXPECT_EQ(pulses, (std::vector{360, 0.02f}));
    wall.destroy();
}

TEST_F(GrabHints, EachHandHighlightsOneItem) {
    // The cup is 0.02 from the right hand and the neighbour 0.05, so the nearer one must win. The
    // far item is a whole unit away.
    Grabbable &cup = addItem({0.02f, 1, 0}), &neighbour = addItem({-0.05f, 1, 0}), &far = addItem({0, 1, 1});
    for (Grabbable* item : {&cup, &neighbour, &far}) item->object().add<GrabbableHighlightHelper>();
    world.frames(5);
    EXPECT_TRUE(isHighlighted(cup));
    EXPECT_FALSE(isHighlighted(neighbour));
    EXPECT_FALSE(isHighlighted(far));
    for (bool isHidden : {true, false}) { // hides the hand, or only disables its grabber
        auto show = [&](bool on) { isHidden ? right.grabber->object().setActive(on) : right.grabber->setEnabled(on); };
        show(false);
        world.frames(5);
        EXPECT_FALSE(isHighlighted(cup)) << isHidden;
        show(true);
        world.frames(5);
        EXPECT_TRUE(isHighlighted(cup)) << isHidden;
    }

    // Stepping single frames stops the loop in the very frame in which the cup becomes held. A
    // fixed number of frames could hide a highlight that ends late.
    right.squeeze(1);
    while (!cup.BeingHeld) world.frame(0.02f);
    EXPECT_FALSE(isHighlighted(cup)) << "the highlight ends in the frame in which the hand closes";
    // Puts the left hand 0.05 from the neighbour. The cup is already held, so the neighbour is now
    // the item to highlight.
    left.target.setPosition({-0.1f, 1, 0});
    world.frames(4);
    EXPECT_TRUE(isHighlighted(neighbour));
    // Gives the left hand something to hold, so that it can return to the same spot beside the
    // neighbour with the hand full as the only difference.
    Grabbable& other = addItem({-1, 1, 0});
    left.target.setPosition({-1, 1, 0});
    world.frames(4);
    left.grab();
    ASSERT_TRUE(other.BeingHeld);
    left.target.setPosition({-0.1f, 1, 0});
    world.frames(4);
    EXPECT_FALSE(isHighlighted(neighbour)) << "both hands are full";
    left.release();
    right.release();
    // Both hands are empty again and the cup is still by the right one, so the eye's distance of
    // about 5 is what must end the highlight.
    eye.setPosition({0, 1, -5});
    world.frames(6);
    EXPECT_FALSE(isHighlighted(cup)) << "the player is too far away";
}

TEST_F(GrabHints, StayWhileOneOfTwoHandsIsNear) {
    Grabbable &cup = addItemWith<GrabbableHighlight>({0, 1, 0}), &jar = addItemWith<GrabbableBezierLine>({0, 1, 0.5f});
    auto& line = *jar.object().get<GrabbableBezierLine>();
    // Each hand takes a turn at leaving first, so a hint that is dropped when either hand leaves
    // fails in one of the rounds. The right hand starts on the cup, so in the first round it is
    // there before the left one arrives.
    for (TestHand* first : {&left, &right}) {
        TestHand* last = first == &left ? &right : &left;
        SCOPED_TRACE(first->right);
        for (Grabbable* item : {&cup, &jar}) {
            first->target.setPosition(item->object().position());
            world.frames(5);
            last->target.setPosition(item->object().position());
            world.frames(5);
            first->target.setPosition({-1, 1, 0});
            world.frames(5);
            // For the jar a visible line is not enough: it must lead to the hand that stayed.
            EXPECT_TRUE(item == &cup ? isHighlighted(cup) : line.lineToGrabber == last->grabber);
            last->target.setPosition({1, 1, 0});
            world.frames(5);
            EXPECT_FALSE(item == &cup ? isHighlighted(cup) : bool(line.lineToGrabber));
        }
    }
}

TEST_F(GrabHints, ItemsInASnapZoneAreHighlightedWhileRemovable) {
    Grabbable& tool = addItem({2, 1, 0});
    SceneObject& place = world.create("Place", &tool.object());
    auto& zone = place.add<SnapZone>();
    auto& handle = place.add<Grabbable>();
    Grabbable& needle = addItem({0.3f, 1, 0});
    needle.object().add<GrabbableHighlightHelper>();
    world.frames(2);
    zone.GrabGrabbable(&needle, false);
    handle.AddValidGrabber(right.grabber);
    // Registers the hand by call, because it stays at x 0 while the tool is at x 2, and then runs
    // one frame for the highlight to follow.
    auto isShown = [&] {
        handle.AddValidGrabber(right.grabber);
        world.frames(1);
        return isHighlighted(needle);
    };
    EXPECT_TRUE(isShown());
    zone.CanRemoveItem = false;
    EXPECT_FALSE(isShown());
    // Restored before the next flag is cleared, so that the last check depends on CanDropItem
    // alone.
    zone.CanRemoveItem = true;
    EXPECT_TRUE(isShown());
    zone.CanDropItem = false;
    EXPECT_FALSE(isShown());
}

TEST_F(GrabHints, TweezersHighlightForATenthOfASecond) {
    // Three units from the right hand, so the clamp call is what lights it.
    Grabbable& splinter = addItem({0, 1, 3});
    auto& light = splinter.object().add<GrabbableHighlightHelper>();
    light.controlledByClamp = true;
    world.frames(1);
    // The loop header runs a frame after each check, so the light is renewed once per frame and
    // must not flicker.
    for (int i = 0; i < 10; ++i, world.frames(1)) {
        light.ClampRaycasterLight();
        EXPECT_TRUE(isHighlighted(splinter));
    }
    // The last renewal was followed by one frame in the loop; these make four, and the light must
    // still be on. Four more make eight, by which time it must be off.
    world.frames(3);
    EXPECT_TRUE(isHighlighted(splinter));
    world.frames(4);
    EXPECT_FALSE(isHighlighted(splinter));
    light.ClampRaycasterLight();
    // The light was renewed just before and no frame runs here, so toggling the object must itself
    // end the highlight rather than leave it to the timer.
    splinter.object().setActive(false);
    splinter.object().setActive(true);
    EXPECT_FALSE(isHighlighted(splinter));
}

TEST_F(GrabHints, ListenersSwapMaterialsOrShowTheOutline) {
    Grabbable& cup = addItemWith<GrabbableHighlightMaterial>({0, 1, 0});
    auto& renderer = cup.object().add<MeshRenderer>();
    Keep<Material> plain = Material::plain({0, 0, 1, 1}), gold = Material::plain({1, 1, 0, 1});
    renderer.setSharedMaterial(plain);
    auto& swap = *cup.object().get<GrabbableHighlightMaterial>();
    auto& light = cup.object().add<GrabbableHighlight>();
    world.frames(1);
    // HighlightMaterials is still empty at this point, so the call must leave the renderer alone.
    swap.HighlightItem();
    EXPECT_EQ(renderer.sharedMaterial(), plain) << "the item keeps its material when there is no highlight material";
    swap.HighlightMaterials = {gold};
    world.frames(5);
    EXPECT_EQ(renderer.sharedMaterial(), gold);
    EXPECT_TRUE(isHighlighted(cup));
    right.grab();
    EXPECT_EQ(renderer.sharedMaterial(), plain);
    light.OnGrab(right.grabber);
    EXPECT_FALSE(isHighlighted(cup));
    // Removes the outline at once, so the next highlight call meets an item without one and must
    // log a single message. isHighlighted can't be used on the cup after this.
    SceneObject::destroyNow(*cup.object().get<Outline>());
    light.HighlightItem();
    EXPECT_EQ(world.logged("Outline component not found on Cup"), 1u);
}

TEST_F(GrabHints, NearbyItemsShowARing) {
    Grabbable& cup = addItem({0, 1, 0.5f});
    cup.object().add<GrabbableRingHelper>();
    world.frames(30);
    auto* ring = cup.object().inChildren<RingHelper>();
    ASSERT_TRUE(ring);
    SceneObject& mark = ring->object();
    // Pure green makes the later check simple: a red component of 0 identifies this colour.
    ring->RingSecondarySelectedColor = {0, 1, 0, 1};
    auto& canvas = *mark.get<Canvas>();
    auto& text = *mark.get<Label>();
    auto& scaler = *mark.get<CanvasScaler>();
    float full = text.color().a;
    EXPECT_TRUE(canvas.isEnabled());
    EXPECT_EQ(text.text(), "o");
    EXPECT_EQ(scaler.dynamicPixelsPerUnit, 1500);
    auto width = [&] { return text.characters()[0].right - text.characters()[0].left; };
    float small = width();
    // The ring's forward axis points away from the eye, along the line of sight.
    EXPECT_LT(angle(mark.forward(), mark.position() - eye.position()), 0.1f);

    left.target.setPosition({0, 1, 0.45f});
    world.frames(5);
    EXPECT_EQ(scaler.dynamicPixelsPerUnit, 1100);
    // Fewer pixels per unit make the glyph wider: 1500 / 1100 is about 1.36, just above the 1.3
    // demanded.
    EXPECT_GT(width(), 1.3f * small);
    EXPECT_EQ(text.color().r, 0) << "the ring has the left hand's colour";

    eye.setPosition({0, 1, -3});
    // Catches the ring in the middle of its fade: the canvas is still on but the text is already
    // more transparent. The canvas goes off only later.
    world.frames(2);
    EXPECT_TRUE(canvas.isEnabled());
    EXPECT_LT(text.color().a, full);
    world.run(0.2);
    EXPECT_FALSE(canvas.isEnabled());
    eye.setPosition({0, 1, 0});
    world.run(0.5);
    EXPECT_FLOAT_EQ(text.color().a, full);
    left.squeeze(1);
    while (!cup.BeingHeld) world.frame(0.02f);
    EXPECT_FALSE(canvas.isEnabled()) << "the ring of a held item is hidden immediately";
}

TEST_F(GrabHints, SnapZoneRingGrowsForAMatchingHeldItem) {
    SceneObject& place = world.create("Place");
    place.setPosition({0, 1, 2});
    place.add<SphereCollider>().setTrigger(true);
    place.add<GrabbablesInTrigger>();
    auto& zone = place.add<SnapZone>();
    SceneObject& mark = world.create("Ring", &place);
    mark.add<Canvas>();
    auto& scaler = mark.add<CanvasScaler>();
    // A known starting value, which an empty zone must leave unchanged. It falls to 800 while a
    // matching item is held in the zone and returns once the zone has taken the item.
    scaler.dynamicPixelsPerUnit = 1000;
    mark.add<PlainLabel>();
    auto& ring = mark.add<SnapZoneRingHelper>();
    ring.Snap = zone;
    world.frames(10);
    EXPECT_EQ(scaler.dynamicPixelsPerUnit, 1000);
    Grabbable& cup = addItem({0, 1, 0});
    world.frames(4);
    right.grab();
    right.moveTo({0, 1, 2}, 0.3);
    world.frames(10);
    EXPECT_TRUE(ring.validSnap);
    EXPECT_NEAR(scaler.dynamicPixelsPerUnit, 800, 1);
    EXPECT_EQ(mark.get<Label>()->color().r, 1);
    right.release();
    world.run(0.5);
    EXPECT_EQ(zone.HeldItem, &cup);
    EXPECT_NEAR(scaler.dynamicPixelsPerUnit, 1000, 1);
}

TEST_F(GrabHints, PlacesOnThePatientShowARing) {
    SceneObject& mark = world.create("Ring");
    mark.add<Canvas>();
    mark.add<CanvasScaler>();
    mark.add<PlainLabel>();
    auto& ring = mark.add<NearRingHelper>();
    auto& canvas = *mark.get<Canvas>();
    EXPECT_FALSE(canvas.isEnabled());
    // Asking for the canvas has no effect while ShowRingHelper is off, so the request is repeated
    // after the flag is set.
    ring.ShowCanvas(true);
    world.frames(1);
    EXPECT_FALSE(canvas.isEnabled()) << "ShowRingHelper is off";
    ring.ShowRingHelper = true;
    ring.ShowCanvas(true);
    ring.SetText(true);
    world.frames(1);
    EXPECT_TRUE(canvas.isEnabled());
    EXPECT_EQ(mark.get<Label>()->text(), "●");
    EXPECT_LT(angle(mark.forward(), mark.position() - eye.position()), 0.1f);
    EXPECT_EQ(mark.get<CanvasScaler>()->dynamicPixelsPerUnit, 7000);
}

TEST_F(Studio, RingsAreDrawnForThePlayer) {
    eye.setPosition({0, 0, -1});
    SceneObject& item = world.create("Item");
    item.add<Grabbable>();
    for (const char* address : {"resources/RingHelper", "Assets/Res/prefabs/help/nearringhelper.prefab"}) {
        SceneObject& ring = content().load<Template>(address)->instantiate(world, &item);
        // This kind of ring has to be switched on by hand, flag first; the other kind gets no such
        // help.
        if (auto* mark = ring.get<NearRingHelper>()) {
            mark->ShowRingHelper = true;
            mark->ShowCanvas(true);
            mark->SetText(true);
        }
        for (int i = 0; i < 20; ++i) render();
        EXPECT_TRUE(std::ranges::any_of(picture->pixels(), [](const Color& c) { return c.g > 0.3f; })) << address;
        // Destroyed before the next round, or its pixels could satisfy the check for the second
        // prefab.
        ring.destroyNow();
    }
}

TEST_F(GrabHints, CurvedLineConnectsAnItemToTheHand) {
    Grabbable& cup = addItemWith<GrabbableBezierLine>({0, 1, 0.05f});
    auto& line = cup.object().add<LineRenderer>();
    world.frames(1);
    EXPECT_FALSE(line.isEnabled());
    world.frames(5);
    EXPECT_TRUE(line.isEnabled());
    // Stops the test on a wrong count, because points 50 and 99 are read below.
    ASSERT_EQ(line.positionCount(), 100);
    EXPECT_EQ(line.position(0), cup.object().position());
    EXPECT_LT(distance(line.position(99), right.grabber->object().position()), 0.02f);
    // The ends lie at a height of about 1, so a middle at 1.25 shows that the line arches upwards.
    EXPECT_NEAR(line.position(50).y, 1.25f, 0.01f);
    // Both hands are now 0.05 from the cup, and the line must switch to the one that arrived last.
    left.moveTo({0, 1, 0.1f}, 0.3);
    EXPECT_LT(distance(line.position(99), left.grabber->object().position()), 0.02f);
    left.moveTo({-1, 1, 0}, 0.3);
    EXPECT_LT(distance(line.position(99), right.grabber->object().position()), 0.02f);
    EXPECT_TRUE(line.isEnabled()) << "the right hand is still near";
    right.grab();
    world.frames(1);
    EXPECT_FALSE(line.isEnabled());
}

using Rings = Studio;
TEST_F(Rings, AreDrawnOnTheItemThatSurroundsThem) {
    camera.nearClip = 0.02f;
    // The black sphere encloses the ring, so a bright centre means that the ring shows through the
    // item around it.
    put(Mesh::sphere(0.05f), unlit({0, 0, 0, 1}), {0, 0, 0});
    auto& ring = put(Mesh::quad(), content().load<Material>("resources/Materials/Ring"), {0, 0, 0});
    ring.object().setLocalScale(Vector3(0.06f));
    for (float distance : {0.15f, 0.25f, 0.6f, 2.0f}) {
        eye.setPosition({0, 0, -distance});
        render();
        EXPECT_GT(brightness(colorAt({0, 0, 0})), 0.8f) << distance;
    }
    // The eye is still at z -2 from the last round, so this quad lies between it and the sphere.
    // The ring may show through its own item but not through something in front of that.
    put(Mesh::quad(), unlit({0, 1, 0, 1}), {0, 0, -0.15f});
    render();
    EXPECT_TRUE(isGreen(colorAt({0, 0, 0}))) << "a hand in front of the item hides its ring";
}
