#include "engine/script/vm.h"
#include "game/patient/extensions_behaviour_tree.h"
#include "game/patient/game_data_controller.h"
#include "game/props/feed_controller.h"
#include "game/props/puncture.h"
#include "tests/game/patient/patient.h"

using namespace engine;
using namespace Hestan;

namespace {
// The clinic's patient, and a ball of food in a hand 60 cm before its mouth.
struct Meal {
    float frame;
    PatientScene scene;
    PlayWorld& world = scene.world;
    SceneObject& figure = *scene.patient.descendant("b_00001_1");
    Ref<SceneObject> mouthCenter = figure.get<ExtensionsBehaviourTree>()->mouthCenter;
    std::string said;
    Vector3 away = mouth() + figure.forward() * 0.6f;
    SceneObject& ball = prop("rubber_ball", away);
    Grabbable& item = *ball.get<Grabbable>();
    FeedController& food = ball.add<FeedController>();
    CaringHand hand{world, ControllerHand::Right, away};

    explicit Meal(float rate) : frame(1 / rate) {
        GameDataController::Instance().SetNpc(&figure);
        ball.get<PropItem>()->Spiked = true;
        food.InitCallBack([this] { said += "open "; }, [this] { said += "close "; }, [this](bool) { said += "chew "; });
        world.run(0.5, frame);
    }
    Vector3 mouth() { return mouthCenter->position(); }
    SceneObject& prop(const std::string& name, Vector3 at) {
        Pose pose{at};
        SceneObject& made = content().load<Template>("props/" + name)->instantiate(world, nullptr, &pose);
        made.get<Body>()->setUsesGravity(false);
        return made;
    }
    void take(CaringHand& with, Grabbable& thing) {
        with.squeeze(1);
        with.grabber->GrabGrabbable(&thing, false, nullptr);
        world.run(0.3, frame);
        ASSERT_TRUE(thing.BeingHeld);
    }
    // The food, that far before the mouth.
    void bring(float metres) {
        world.run(0.3, frame);
        Vector3 grip = ball.position() - hand.target.position();
        hand.moveTo(mouth() + figure.forward() * metres - grip, 0.7, frame);
        world.run(0.3, frame);
    }
    // Onto a syringe's needle, and that into the hand.
    Grabbable& skewer() {
        SceneObject& syringe = prop("syringe", away + Vector3(0, 0.3f, 0));
        Grabbable& tool = *syringe.get<Grabbable>();
        world.run(2.1, frame); // a needle rests at first
        syringe.setPose(away + Vector3(0, 0.3f, 0), noRotation);
        hand.target.setPosition(syringe.position());
        hand.hand->object().setPosition(syringe.position());
        take(hand, tool);
        ball.setPosition(syringe.child("syringe_tip")->position() - Vector3(0, 0.08f, 0));
        hand.moveTo(hand.target.position() - Vector3(0, 0.08f, 0), 0.5, frame);
        EXPECT_TRUE(item.BAttachToGrabbable());
        EXPECT_FALSE(item.BeingHeld);
        EXPECT_TRUE(food.BGrabing());
        return tool;
    }
    void expectFlight() {
        bring(0.15f);
        EXPECT_EQ(said, "open ");
        Vector3 goal = mouth();
        food.FlyToMouthAndEat();
        food.FlyToMouthAndEat(); // twice is once
        EXPECT_FALSE(food.BGrabing());
        world.run(0.2, frame);
        EXPECT_EQ(said, "open ");
        world.run(0.15, frame);
        EXPECT_EQ(said, "open chew ");
        EXPECT_FALSE(ball.isActive());
        EXPECT_LT(distance(ball.position(), goal), 0.001f);
        ball.setActive(true);
        food.Recover();
        EXPECT_TRUE(item.isActive() && ball.get<Collider>()->isActive() && !ball.get<Body>()->isKinematic());
    }
};
struct Feeding : testing::TestWithParam<float> {
    Meal meal{GetParam()};
};
}
INSTANTIATE_TEST_SUITE_P(FramesASecond, Feeding, testing::Values(30.0f, 72.0f, 120.0f));

TEST_P(Feeding, AMouthOpensForFoodInTheHandAndChewsOnce) {
    meal.take(meal.hand, meal.item);
    meal.bring(0.3f);
    EXPECT_EQ(meal.said, "");
    meal.bring(0.15f);
    EXPECT_EQ(meal.said, "open ");
    meal.bring(0.25f); // between the two distances it stays as it is
    EXPECT_EQ(meal.said, "open ");
    meal.bring(0.02f);
    EXPECT_EQ(meal.said, "open chew ");
    meal.hand.release();
    meal.world.run(0.5, meal.frame);
    EXPECT_EQ(meal.said, "open chew ");
}

TEST_P(Feeding, AMouthClosesOnceHoweverTheFoodIsTakenFromIt) {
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
    for (auto& [what, happens] : cases) {
        meal.said = "";
        meal.hand.release();
        meal.ball.setActive(true);
        meal.ball.setPosition(meal.away);
        meal.hand.target.setPosition(meal.away);
        meal.world.run(0.5, meal.frame);
        meal.take(meal.hand, meal.item);
        meal.bring(0.15f);
        EXPECT_EQ(meal.said, "open ") << what;
        happens();
        meal.world.run(0.3, meal.frame);
        EXPECT_EQ(meal.said, "open close ") << what;
    }
}

TEST_P(Feeding, TheOtherHandMayTakeItAwayFromTheMouth) {
    meal.take(meal.hand, meal.item);
    meal.bring(0.15f);
    CaringHand other(meal.world, ControllerHand::Left, meal.ball.position());
    meal.take(other, meal.item);
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
    other.moveTo(meal.away, 0.5, meal.frame);
    meal.world.run(0.3, meal.frame);
    EXPECT_EQ(meal.said, "open close open close "); // a hand let go of it in between
    EXPECT_TRUE(meal.food.BGrabing());
}

// What scripts do when they are told.
TEST_P(Feeding, ListenersMayTakeTheFoodAway) {
    auto say = [&](const char* what) { return [this, what] { meal.said += what; }; };
    auto chew = [&](bool) { meal.said += "chew "; };
    auto serve = [&] {
        meal.said = "";
        meal.hand.release();
        meal.food.Recover();
        meal.ball.get<Body>()->setUsesGravity(false);
        meal.hand.target.setPosition(meal.away);
        meal.world.run(0.3, meal.frame);
        meal.ball.setActive(true);
        meal.ball.setPosition(meal.away);
        meal.take(meal.hand, meal.item);
    };
    meal.food.InitCallBack([&] { meal.said += "open ", meal.food.FlyToMouthAndEat(); }, say("close "), chew);
    serve();
    meal.bring(0.01f);
    EXPECT_EQ(meal.said, "open chew ");
    EXPECT_FALSE(meal.ball.isActive() || meal.hand.grabber->HoldingItem());

    meal.food.InitCallBack([&] { meal.said += "open ", meal.item.DropItem(meal.item.GetPrimaryGrabber()); },
                           say("close "), chew);
    serve();
    meal.bring(0.15f);
    EXPECT_EQ(meal.said, "open close ");

    meal.food.InitCallBack(say("open "), say("close "), [&](bool) { meal.said += "chew ", meal.ball.destroyNow(); });
    serve();
    Vector3 grip = meal.ball.position() - meal.hand.target.position();
    meal.hand.moveTo(meal.mouth() - grip, 0.7, meal.frame);
    meal.world.run(0.3, meal.frame);
    EXPECT_EQ(meal.said, "open chew ");
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
}

TEST_P(Feeding, FoodOnASkewerCountsUntilItComesOff) {
    Grabbable& tool = meal.skewer();
    meal.bring(0.15f);
    EXPECT_EQ(meal.said, "open ");
    meal.hand.release();
    meal.world.run(0.2, meal.frame);
    EXPECT_EQ(meal.said, "open close ");
    meal.take(meal.hand, tool);
    meal.bring(0.15f);
    EXPECT_EQ(meal.said, "open close open ");
    CaringHand other(meal.world, ControllerHand::Left, meal.ball.position());
    meal.take(other, meal.item); // and lets go before it has come off
    other.release();
    EXPECT_TRUE(meal.item.BAttachToGrabbable());
    EXPECT_TRUE(meal.food.BGrabing());
    EXPECT_EQ(meal.said, "open close open ");
    meal.ball.get<FixJoint>()->BreakJoint();
    meal.world.run(0.2, meal.frame);
    EXPECT_EQ(meal.said, "open close open close ");
    EXPECT_FALSE(meal.food.BGrabing());
}

TEST_P(Feeding, FoodFliesOutOfTheHandIntoTheOpenMouth) {
    meal.take(meal.hand, meal.item);
    meal.expectFlight();
    EXPECT_FALSE(meal.hand.grabber->HoldingItem());
}
TEST_P(Feeding, FoodFliesOffItsSkewerIntoTheOpenMouth) {
    meal.skewer();
    meal.expectFlight();
    EXPECT_TRUE(meal.hand.grabber->HoldingItem());
}
