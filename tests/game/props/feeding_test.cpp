/*
 * Moves food towards a patient's mouth and checks when the mouth opens, closes and chews. Meal
 * builds the scene and appends a word to events in each callback, so comparing the whole string
 * also reveals a repeated or misplaced call. The tests take the food by hand or on a syringe's
 * needle, bring it to a distance and then let go, pass it on or let it fly. They run at 30, 72 and
 * 120 frames a second, with the frame length handed to every run and move.
 */
#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/game_data_controller.h"
#include "game/props/feed_controller.h"
#include "game/props/puncture.h"
#include "tests/game/patient/patient.h"

using namespace engine;
using namespace Hestan;

namespace {
// The clinic's patient, and a ball as their food in a hand 60 cm in front of their mouth.
struct Meal {
    // The order of these members matters, because they are initialised from top to bottom: start
    // needs mouthCenter, the ball and the hand need start, and item and food need the ball.
    float frame;
    PatientScene scene;
    GameWorld& world = scene.world;
    SceneObject& figure = *scene.patient.descendant("b_00001_1");
    Ref<SceneObject> mouthCenter = figure.get<ExtensionsBehaviourTree>()->mouthCenter;
    std::string events;
    Vector3 start = mouth() + figure.forward() * 0.6f;
    SceneObject& ball = prop("rubber_ball", start);
    Grabbable& item = *ball.get<Grabbable>();
    FeedController& food = ball.add<FeedController>();
    CaringHand hand{world, ControllerHand::Right, start};

    explicit Meal(float rate) : frame(1 / rate) {
        GameDataController::Instance().SetNpc(&figure);
        ball.get<PropItem>()->Spiked = true;
        food.InitCallBack([this] { events += "open "; }, [this] { events += "close "; },
                          [this](bool) { events += "chew "; });
        world.run(0.5, frame);
    }
    Vector3 mouth() { return mouthCenter->position(); }
    SceneObject& prop(const std::string& name, Vector3 at) {
        Pose pose{at};
        SceneObject& made = content().load<Template>("props/" + name)->instantiate(world, nullptr, &pose);
        // The props wait in mid-air until a hand takes them, so they mustn't fall.
        made.get<Body>()->setUsesGravity(false);
        return made;
    }
    void take(CaringHand& with, Grabbable& grabbable) {
        with.squeeze(1);
        with.grabber->GrabGrabbable(&grabbable, false, nullptr);
        world.run(0.3, frame);
        // A failed ASSERT leaves only take(), not the test that called it.
        ASSERT_TRUE(grabbable.BeingHeld);
    }
    // Moves the food to this distance in front of the mouth.
    void bring(float metres) {
        world.run(0.3, frame);
        // The hand is steered so that the ball, not the hand, ends at the distance. If the ball is
        // 4 cm nearer to the mouth than the hand, a distance of 15 cm sends the hand to 19 cm.
        Vector3 grip = ball.position() - hand.target.position();
        hand.moveTo(mouth() + figure.forward() * metres - grip, 0.7, frame);
        world.run(0.3, frame);
    }
    // Puts the food on the needle of a syringe that the hand holds.
    Grabbable& putOnNeedle() {
        SceneObject& syringe = prop("syringe", start + Vector3(0, 0.3f, 0));
        Grabbable& tool = *syringe.get<Grabbable>();
        world.run(2.1, frame); // a new needle can't pierce for two seconds
        syringe.setPose(start + Vector3(0, 0.3f, 0), noRotation);
        hand.target.setPosition(syringe.position());
        hand.hand->object().setPosition(syringe.position());
        take(hand, tool);
        // The ball is put 8 cm below the needle's tip and the hand then moves down by the same 8
        // cm, so the tip ends in the ball's middle.
        ball.setPosition(syringe.child("syringe_tip")->position() - Vector3(0, 0.08f, 0));
        hand.moveTo(hand.target.position() - Vector3(0, 0.08f, 0), 0.5, frame);
        EXPECT_TRUE(item.BAttachToGrabbable());
        EXPECT_FALSE(item.BeingHeld);
        EXPECT_TRUE(food.BGrabing());
        return tool;
    }
    void expectFlight() {
        bring(0.15f);
        EXPECT_EQ(events, "open ");
        Vector3 goal = mouth();
        food.FlyToMouthAndEat();
        food.FlyToMouthAndEat(); // a second call has no effect
        EXPECT_FALSE(food.BGrabing());
        // The flight must take between 0.2 and 0.35 seconds at every frame rate: no chewing yet
        // after the first wait, but after the second.
        world.run(0.2, frame);
        EXPECT_EQ(events, "open ");
        world.run(0.15, frame);
        EXPECT_EQ(events, "open chew ");
        EXPECT_FALSE(ball.isActive());
        EXPECT_LT(distance(ball.position(), goal), 0.001f);
        ball.setActive(true);
        food.Recover();
        // Recover() has to undo what eating did to the item, the collider and the body, so that
        // the food can be taken again.
        EXPECT_TRUE(item.isActive() && ball.get<Collider>()->isActive() && !ball.get<Body>()->isKinematic());
    }
};
struct Feeding : testing::TestWithParam<float> {
    Meal meal{GetParam()};
};
}
INSTANTIATE_TEST_SUITE_P(FramesASecond, Feeding, testing::Values(30.0f, 72.0f, 120.0f));

TEST_P(Feeding, TheMouthOpensForFoodInTheHandAndChewsOnce) {
    meal.take(meal.hand, meal.item);
    meal.bring(0.3f);
    EXPECT_EQ(meal.events, "");
    meal.bring(0.15f);
    EXPECT_EQ(meal.events, "open ");
    meal.bring(0.25f); // still closer than the distance at which the mouth closes
    EXPECT_EQ(meal.events, "open ");
    meal.bring(0.02f);
    EXPECT_EQ(meal.events, "open chew ");
    Collider &palm = *meal.hand.hand->object().get<Collider>(), &ball = *meal.ball.get<Collider>();
    EXPECT_TRUE(palm.ignores(ball));
    meal.hand.release();
    meal.world.run(0.5, meal.frame);
    EXPECT_EQ(meal.events, "open chew ");
    EXPECT_FALSE(palm.ignores(ball)) << "the hand passes through released food";
}

TEST_P(Feeding, TheMouthClosesOnceHoweverTheFoodIsRemoved) {
    struct {
        const char* what;
        std::function<void()> happens;
    } cases[] = {
        {"let go", [&] { meal.hand.release(); }},
        {"the player is elsewhere",
         [&] {
             meal.hand.target.setPosition({5, 1, 5});
         }},
        {"put away", [&] { meal.ball.setActive(false); }},
        {"destroyed", [&] { meal.ball.destroy(); }},
    };
    // Each case resets the scene with the same ball, so the one that destroys it has to be the
    // last.
    for (auto& [what, happens] : cases) {
        // Cleared before the hand lets go, so that a late second "close" from the case before
        // would show up in this one.
        meal.events = "";
        meal.hand.release();
        meal.ball.setActive(true);
        meal.ball.setPosition(meal.start);
        meal.hand.target.setPosition(meal.start);
        meal.world.run(0.5, meal.frame);
        meal.take(meal.hand, meal.item);
        meal.bring(0.15f);
        EXPECT_EQ(meal.events, "open ") << what;
        happens();
        meal.world.run(0.3, meal.frame);
        EXPECT_EQ(meal.events, "open close ") << what;
    }
}

TEST_P(Feeding, TheOtherHandCanTakeTheFoodAway) {
    meal.take(meal.hand, meal.item);
    meal.bring(0.15f);
    CaringHand other(meal.world, ControllerHand::Left, meal.ball.position());
    meal.take(other, meal.item);
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
    other.moveTo(meal.start, 0.5, meal.frame);
    meal.world.run(0.3, meal.frame);
    EXPECT_EQ(meal.events, "open close open close "); // the first hand releases the food in between
    EXPECT_TRUE(meal.food.BGrabing());
}

// Scripts drop, hide or destroy the food in these callbacks.
TEST_P(Feeding, CallbacksCanRemoveTheFood) {
    auto say = [&](const char* what) { return [this, what] { meal.events += what; }; };
    auto chew = [&](bool) { meal.events += "chew "; };
    auto serve = [&] {
        meal.events = "";
        meal.hand.release();
        meal.food.Recover();
        meal.ball.get<Body>()->setUsesGravity(false);
        meal.hand.target.setPosition(meal.start);
        meal.world.run(0.3, meal.frame);
        meal.ball.setActive(true);
        meal.ball.setPosition(meal.start);
        meal.take(meal.hand, meal.item);
    };
    // The flight starts inside the open callback while the hand is still moving on to 1 cm. The
    // food must be chewed once, not a second time for being so close.
    meal.food.InitCallBack([&] { meal.events += "open ", meal.food.FlyToMouthAndEat(); }, say("close "), chew);
    serve();
    meal.bring(0.01f);
    EXPECT_EQ(meal.events, "open chew ");
    EXPECT_FALSE(meal.ball.isActive() || meal.hand.grabber->HoldingItem());

    meal.food.InitCallBack([&] { meal.events += "open ", meal.item.DropItem(meal.item.GetPrimaryGrabber()); },
                           say("close "), chew);
    serve();
    meal.bring(0.15f);
    EXPECT_EQ(meal.events, "open close ");

    // destroyNow() removes the ball together with the controller that is just running this
    // callback. This has to be the last round, as food and item refer to parts of the ball.
    meal.food.InitCallBack(say("open "), say("close "), [&](bool) { meal.events += "chew ", meal.ball.destroyNow(); });
    serve();
    Vector3 grip = meal.ball.position() - meal.hand.target.position();
    meal.hand.moveTo(meal.mouth() - grip, 0.7, meal.frame);
    meal.world.run(0.3, meal.frame);
    EXPECT_EQ(meal.events, "open chew ");
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
}

TEST_P(Feeding, FoodOnANeedleCountsAsHeldUntilItComesOff) {
    Grabbable& tool = meal.putOnNeedle();
    meal.bring(0.15f);
    EXPECT_EQ(meal.events, "open ");
    // The food stays on the needle, but no hand holds the syringe any more, and that is enough to
    // close the mouth.
    meal.hand.release();
    meal.world.run(0.2, meal.frame);
    EXPECT_EQ(meal.events, "open close ");
    meal.take(meal.hand, tool);
    meal.bring(0.15f);
    EXPECT_EQ(meal.events, "open close open ");
    CaringHand other(meal.world, ControllerHand::Left, meal.ball.position());
    meal.take(other, meal.item); // the other hand releases the item before the food comes off the needle
    other.release();
    EXPECT_TRUE(meal.item.BAttachToGrabbable());
    EXPECT_TRUE(meal.food.BGrabing());
    EXPECT_EQ(meal.events, "open close open ");
    // The hand still holds the syringe here, so the mouth closes only because the food has come
    // off.
    meal.ball.get<FixJoint>()->BreakJoint();
    meal.world.run(0.2, meal.frame);
    EXPECT_EQ(meal.events, "open close open close ");
    EXPECT_FALSE(meal.food.BGrabing());
}

TEST_P(Feeding, FoodFliesOutOfTheHandIntoTheOpenMouth) {
    meal.take(meal.hand, meal.item);
    meal.expectFlight();
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
}
TEST_P(Feeding, FoodFliesOffTheNeedleIntoTheOpenMouth) {
    meal.putOnNeedle();
    meal.expectFlight();
    // Only the food leaves. The syringe stays in the hand, unlike in the test above, where the
    // hand ends up empty.
    EXPECT_TRUE(meal.hand.grabber->HoldingItem());
}
