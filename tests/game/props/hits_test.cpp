/*
 * Drives props that react to touch and checks what they report, mostly through script callbacks
 * that append words to the global string "heard". The fixture's heard() reads and empties that
 * string, so a check covers only what happened since the previous call. Tests that loop over cases
 * build fresh targets and destroy them again, because the cases share one world and leftovers
 * would be touched in the next round. Gravity is off, so that props stay where a case puts them.
 */
#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/props/breakable.h"
#include "game/props/shatter_hit.h"
#include "game/props/vision_stick.h"
#include "game/props/water_gun_v2.h"
#include "game/sculpt/shape_bounds.h"
#include "tests/support/player.h"

using namespace engine;
using namespace Hestan;

namespace {
struct Hits : testing::Test {
    GameWorld world;
    Vm vm;
    Hits() { physics().gravity = Vector3(0); }
    // Copies the text before the script clears it. A call whose result is dropped serves to forget
    // reports from the preparation of a case.
    std::string heard() {
        std::string all(vm.global("heard").text());
        vm.run("heard = ''");
        return all;
    }
};
}

TEST_F(Hits, AVisionStickReportsTheBoxesThatContainItsTip) {
    SceneObject &object = world.create("Stick"), &tip = world.create("Tip", &object);
    auto& shown = object.add<MeshRenderer>();
    shown.setSharedMaterial(Material::of("Lit"));
    auto& stick = object.add<VisionStickController>();
    stick.targetTransform = tip;
    for (auto [name, x] : {std::pair("E", 0.0f), {"F", 0.3f}, {"P", 2.0f}}) {
        SceneObject& box = world.create(name);
        box.setPosition({x, 0, 0});
        auto& bound = box.add<Plastrel_MonoBoxBound>();
        bound.BoxBound = make<BoxBound>(Vector3(0), Vector3(0.5f));
        stick.BoxBounds.emplace_back(bound);
    }
    // The listener is a global function, so that the same function can be passed to the unregister
    // call at the end.
    vm.run(R"(heard = ''
        function listen(name) heard = heard .. name .. ' ' end
        stick = engine.Find('Stick'):GetComponent('VisionStickController')
        stick:RegisterCheckSuccessEvent(listen))");
    // Asks the renderer for its material at each call, so the check also holds if grabbing swaps
    // the material.
    auto colour = [&] { return shown.sharedMaterial()->getColor("_BaseColor").r; };
    world.frames(8, 0.04f);
    EXPECT_EQ(heard(), ""); // the stick isn't held
    stick.OnGrab(nullptr);
    EXPECT_EQ(colour(), 1);
    // At x = 0.15 the tip lies between the centres of E and F and inside both, while P stands
    // apart at x = 2. Both names must arrive in the order of the list.
    tip.setPosition({0.15f, 0, 0});
    world.frames(1, 0.04f);
    EXPECT_EQ(heard(), "E F ");
    // The tip stays in the same boxes, and boxes already reported must not be reported again.
    world.frames(3, 0.04f);
    EXPECT_EQ(heard(), "");
    tip.setPosition({2, 0, 0});
    world.frames(1, 0.04f);
    EXPECT_EQ(heard(), "P ");
    tip.setPosition({0, 1, 0});
    // Four frames outside all boxes give a single "empty", so leaving is reported as a change and
    // not as a lasting state.
    world.frames(4, 0.04f);
    EXPECT_EQ(heard(), "empty ");
    stick.OnRelease();
    EXPECT_EQ(colour(), 0.5f);
    world.frames(8, 0.04f);
    EXPECT_EQ(heard(), "");
    vm.run("stick:UnregisterCheckSuccessEvent(listen)");
    stick.OnGrab(nullptr);
    world.frames(8, 0.04f);
    EXPECT_EQ(heard(), "");
}

TEST_F(Hits, AHammerReportsFastHitsButNotItsOwnHand) {
    // The first three runs vary the frame rate, and the last repeats 72 frames a second with the
    // other collider setup.
    for (auto [rate, ownColliders] : {std::pair(30.0f, false), {72.0f, false}, {120.0f, false}, {72.0f, true}}) {
        SCOPED_TRACE(testing::Message() << rate << ownColliders);
        vm.run("heard = '' entity = {hit_other_prop = function() heard = heard .. 'hit ' end}");
        Grabbable& hammer = world.item("Hammer", {0, 0, 0});
        hammer.ParentHandModel = ownColliders; // otherwise the hand gets copies of the colliders
        SceneObject& head = world.create("Head", &hammer.object());
        head.setLocalPosition({0, 0, 0.1f});
        auto& striking = head.add<BoxCollider>();
        striking.setSize(Vector3(0.12f)); // reaches into the handle
        striking.setTrigger(true);
        hammer.object().add<ExtensionsBehaviourTree>().SetLuaObject(vm.global("entity").table());
        auto& hits = hammer.object().add<ShatterHit>();
        hits.grabbale = hammer, hits.hitTrigger = striking;
        // The mask 1 contains only layer 0. An object on layer 6 can therefore count only through
        // its tag.
        hits.hitLayerMask = 1, hits.hitTags = {"IceShell"};
        hits.IsEnableHit = true;
        TestHand hand(world, ControllerHand::Right, {0, 0, -0.5f}, true);
        hand.squeeze(1);
        world.run(0.1, 1 / rate);
        hand.grabber->GrabGrabbable(&hammer, false, nullptr); // the hammer moves to the hand
        ASSERT_TRUE(hammer.BeingHeld);
        // Nothing but the hand is near the hammer during this movement, so any report here would
        // come from the hand's own colliders.
        hand.moveTo({0, 0, 0}, 0.4, 1 / rate);
        world.run(0.5, 1 / rate);
        // Makes sure that the run really tests its setup: the copied colliders exist exactly when
        // the hammer doesn't use its own.
        ASSERT_EQ(bool(hand.hand->GrabbableColRoot()), !ownColliders);
        EXPECT_EQ(heard(), "");

        struct {
            const char* what;
            int layer;
            const char* tag;
            bool isEnabled;
            float threshold;
            const char* answer;
        } cases[] = {{"on a listed layer", 0, "", true, 0, "hit "},
                     {"with a listed tag", 6, "IceShell", true, 0, "hit "},
                     {"neither", 6, "", true, 0, ""},
                     {"switched off", 0, "", false, 0, ""},
                     {"fast enough", 0, "", true, 0.5f, "hit "},
                     {"too slow", 0, "", true, 5, ""}};
        // The cases with a speed threshold need the tracker of the hand that swings the hammer.
        hits.velocityTracker = hand.grabber->velocityTracker;
        for (auto& c : cases) {
            SceneObject& pot = world.box("Pot", {0, 0, 0.6f}, Vector3(0.1f));
            pot.setLayer(c.layer);
            pot.setTag(c.tag);
            hits.IsEnableHit = c.isEnabled, hits.speedThreshold = c.threshold;
            // The head is centred 0.1 before the hammer and is 0.12 long, so with the hammer at
            // 0.45 it reaches about 0.61, past the pot's near side at 0.55. Moving 0.45 m in 0.4 s
            // averages about 1.1 m/s, which lies between the thresholds 0.5 and 5.
            hand.moveTo({0, 0, 0.45f}, 0.4, 1 / rate);
            EXPECT_EQ(heard(), c.answer) << c.what;
            // The pot goes before the hand moves back, so the way back can't add a hit to the next
            // case.
            pot.destroyNow();
            hand.moveTo({0, 0, 0}, 0.4, 1 / rate);
            heard();
        }
        hand.release();
        hammer.object().destroyNow();
        hand.hand->object().destroyNow();
        hand.target.destroyNow();
    }
}

TEST_F(Hits, AJetReportsTheCottonBudAndHandsOncePerStep) {
    // Replaces the script's dispatch function with a recorder that writes the event id and, if a
    // first value exists, the name of its object. The cotton bud's event comes without one, hence
    // "97001 " alone.
    vm.run(R"(heard = '' hotfix(Observer, 'Dispatch', function(_, id, values)
        heard = heard .. id .. ' ' .. (values[1] and values[1].object.name .. ' ' or '') end))");
    SceneObject& nozzle = world.create("Nozzle");
    auto& jet = nozzle.add<ParticleEffect>();
    jet.shape = ParticleShape::Cone, jet.shapeRadius = 0.005f, jet.shapeAngle = 0;
    // At 5000 particles a second many of them arrive in one step, so a single word in the answer
    // shows that they are reported together.
    jet.rate = 5000, jet.speedMin = jet.speedMax = 5, jet.collides = true;
    nozzle.add<WatergunCollider>();
    struct {
        const char *name, *tag;
        bool hasGrabber;
        const char* answer;
    } cases[] = {{"cotton_bud_collider", "Hand", true, "97001 "},
                 {"palm", "Hand", true, "97002 Grip "},
                 {"fingers", "Hand", true, "97002 Grip "},
                 {"glove", "Hand", false, ""},
                 {"wall", "", true, ""}};
    for (auto& c : cases) {
        bool isInParts = std::string_view(c.name) == "fingers"; // like the player's fingers
        SceneObject& target = isInParts ? world.create(c.name) : world.box(c.name, {0, 0, 1}, Vector3(0.5f));
        // The two fingers are 6 mm wide and meet at x = 0. Together they cover the jet's radius of
        // 5 mm, so particles hit two colliders in the same step and must still give one report.
        for (float x : {-0.003f, 0.003f})
            if (isInParts) world.box("finger", {x, 0, 1}, {0.006f, 0.5f, 0.5f}).setParent(&target);
        target.setTag(c.tag);
        if (c.hasGrabber) world.create("Grip", &target).add<Grabber>();
        // Particles from the previous case would otherwise still be flying.
        jet.clear();
        // A particle needs about 0.15 s to the target's near side at z = 0.75. After half a second
        // the stream is steady, its reports are dropped, and the next frame is judged alone.
        world.run(0.5);
        heard();
        world.frames(1);
        EXPECT_EQ(heard(), c.answer) << c.name;
        target.destroyNow();
    }
}

// Two colliders of the pot touch the hammer in the same step.
TEST_F(Hits, AHeldHammerBreaksAPotInTheBodyOnce) {
    vm.run(
        "heard = '' hotfix(Observer, 'Dispatch', function(_, id, values) heard = heard .. id .. ' ' .. values[1].object.name .. ' ' end)");
    for (bool isTrigger : {true, false}) {
        SceneObject& body = world.create("zhongjizhu_virtual");
        SceneObject& pot = world.box("Pot", {0, 0, 0.5f}, Vector3(0.1f), 0.4f);
        // The handle overlaps the pot, and both have their near side at z = 0.45, so the hammer
        // reaches them together.
        world.box("Handle", {0.03f, 0, 0.5f}, Vector3(0.1f)).setParent(&pot);
        pot.setParent(&body);
        pot.add<MeshRenderer>().setSharedMesh(Mesh::box(Vector3(0.1f)));
        pot.add<PropItem>().CouldBeShattered = true;
        pot.add<Breakable>();
        Grabbable& hammer = world.item("Hammer", {0, 0, 0});
        hammer.object().get<Collider>()->setTrigger(isTrigger);
        hammer.object().add<DamageHelper>();
        TestHand hand(world, ControllerHand::Right, {0, 0, 0}, true);
        hand.grab();
        ASSERT_TRUE(hammer.BeingHeld);
        world.run(0.2);
        // Holding the hammer at a distance must not break the pot, otherwise the check after the
        // swing would prove nothing.
        EXPECT_TRUE(pot.isActive());
        hand.moveTo({0, 0, 0.6f}, 0.4);
        EXPECT_FALSE(pot.isActive()) << isTrigger;
        // The pot breaks in both rounds, but only a hammer with a trigger collider sends the
        // event, and it sends it once despite the two colliders.
        EXPECT_EQ(heard(), isTrigger ? "62002 Pot " : "");
        hand.release();
        for (SceneObject* gone : {&body, &hammer.object(), &hand.hand->object(), &hand.target}) gone->destroyNow();
    }
}

TEST_F(Hits, AChopperAcceptsListedTypesAndARelayKeepsListenersFromTemplates) {
    SceneObject& block = world.box("Block", {0, 0, 0}, Vector3(0.5f));
    block.get<Collider>()->setTrigger(true);
    auto& chopper = block.add<ChoppedUpController>();
    chopper.detectionTypes = {PropType::Carrot, PropType::Carrot};
    int chopped = 0, entered = 0, left = 0;
    chopper.InitCallBack([&] { ++chopped; });
    auto& relay = block.add<ItemCollisionTrigger>();
    relay.triggerEnter.add([&](Collider*) { ++entered; });
    relay.triggerExit.insert(
        nullptr, [&](Collider*) { ++left; }, {}, true); // a listener from a template
    // Drops a small item into the middle of the block and destroys it there. The three frames
    // after each step let the enter and then the exit arrive, so one call gives the relay one of
    // each.
    auto put = [&](PropType type) {
        SceneObject& item = world.box("Thing", {0, 0, 0}, Vector3(0.1f), 0.1f);
        item.add<PropItem>().propType = type;
        world.frames(3);
        item.destroyNow();
        world.frames(3);
    };
    put(PropType::Stone);
    EXPECT_EQ(chopped, 0);
    put(PropType::Carrot);
    EXPECT_EQ(chopped, 2); // the type is listed twice
    // The relay doesn't look at the type, so the stone and the carrot both count.
    EXPECT_EQ(entered, 2);
    relay.ClearAllListeners();
    chopper.RemoveCallBack();
    put(PropType::Carrot);
    EXPECT_EQ(chopped, 2);
    EXPECT_EQ(entered, 2);
    // Stone, carrot and carrot: the listener from the template also hears the last exit, although
    // the listeners were cleared before it.
    EXPECT_EQ(left, 3);
}
