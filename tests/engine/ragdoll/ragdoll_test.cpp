/*
 * Builds a four-part figure in a small physics world and checks how the ragdoll controller makes
 * its bodies follow animated bones, also after a hit, on a seat, without its first muscle, and
 * while dead, kinematic or disabled. The tests move the bones or change the controller, let the
 * world run, and then compare simulated positions with animated ones. Each test lets the world run
 * before it reads the muscles of a new figure.
 */
#include "engine/ragdoll/ragdoll.h"
#include "tests/engine/physics/scenes.h"

using namespace engine;

namespace {
// A figure with four parts: bones that an animation moves, and bodies that follow them.
struct Figure {
    explicit Figure(PhysicsWorld& world) : world(world) {
        bones = &world.at({0, 1, 0}, "Hips");
        doll = &world.at({0, 0, 0}, "Ragdoll");
        SceneObject *bone = bones, *body = nullptr;
        const char* names[] = {"Hips", "Chest", "Arm", "Hand"};
        for (int i = 0; i < 4; ++i) {
            // For i = 0 the bone is the hips object made above. The others follow 0.3 apart, so
            // the hand, i = 3, is at height 1.9.
            if (i)
                bone = &world.at({0, 1 + 0.3f * float(i), 0}, names[i], bone),
                bone->setPosition({0, 1 + 0.3f * float(i), 0});
            // `body` still refers to the previous part here, so the new part becomes its child;
            // the first one hangs from the doll.
            body = &world.at({0, 0, 0}, names[i], i ? body : doll);
            body->setPosition(bone->position());
            auto& capsule = body->add<CapsuleCollider>();
            capsule.setRadius(0.06f);
            capsule.setHeight(0.28f);
            // The centre lies half of the 0.3 spacing above the bone, so the capsule fills the gap
            // to the next part.
            capsule.setCenter({0, 0.15f, 0});
            body->add<Body>().setMass(5);
            body->add<MuscleRelay>().muscleIndex = i;
        }
        controller = &doll->add<RagdollController>();
        controller->targetRoot = *bones;
        behaviour = &doll->add<RagdollBehaviour>();
        // The relays were made before the controller existed, so they get their pointer to it
        // last.
        for (MuscleRelay* relay : doll->allInChildren<MuscleRelay>()) relay->controller = controller;
    }
    // The largest distance between a body and its animated position.
    float largestError() const {
        float most = 0;
        for (auto& muscle : controller->muscles)
            most = std::max(most, distance(muscle->body->simulatedPose().position, muscle->animatedPosition()));
        return most;
    }
    PhysicsWorld& world;
    SceneObject *bones, *doll;
    RagdollController* controller;
    RagdollBehaviour* behaviour;
};
}

TEST(Ragdoll, YieldsToAHitAndStandsUpAgain) {
    PhysicsWorld world;
    world.floor();
    Figure figure(world);
    world.run(2);
    ASSERT_TRUE(figure.controller->isInitialised());
    EXPECT_LT(figure.largestError(), 0.01f);

    // The ball starts 0.6 in front of the figure's axis at height 1.7, between the arm at 1.6 and
    // the hand at 1.9. At speed 8 along z it gets there after about 0.6 / 8 = 0.075 seconds.
    SceneObject& ball = world.ball(0.1f, {0, 1.7f, -0.6f}, 5, "Ball");
    bodyOf(ball).setVelocity({0, 1, 8});
    // Both maxima are gathered over the 25 frames, because the largest deflection can come and go
    // between the first frame and the last.
    float most = 0, shown = 0;
    for (int i = 0; i < 25; ++i) {
        world.frames(1);
        most = std::max(most, figure.largestError());
        for (auto& muscle : figure.controller->muscles)
            shown = std::max(shown, distance(muscle->target->position(), muscle->transform->position()));
    }
    // Without this lower limit the test would also pass if the ball missed the figure.
    EXPECT_GT(most, 0.05f);
    EXPECT_LT(shown, 1e-4f); // the bones are shown where the bodies are
    world.run(4);
    EXPECT_LT(figure.largestError(), 0.01f);
}

TEST(Ragdoll, FollowsTheAnimationAndAHandThatHoldsIt) {
    PhysicsWorld world;
    Figure figure(world);
    SceneObject& arm = *figure.bones->descendant("Arm");
    for (int i = 0; i <= 50; ++i) {
        // Fifty steps of -1.2 degrees end at -60 degrees; i = 0 is the unturned pose.
        arm.setLocalEulerAngles({0, 0, -1.2f * float(i)});
        world.frames(1);
    }
    for (int i = 0; i < 50; ++i) world.frames(1);
    Muscle& hand = *figure.controller->find("Hand");
    // The hand is 0.3 away from the arm, which is at height 1.6. Turned by 60 degrees, it lies at
    // x = 0.3 * sin 60 = 0.26 and y = 1.6 + 0.3 * cos 60 = 1.75.
    EXPECT_NEAR(distance(hand.animatedPosition(), Vector3(0.3f * std::sin(60 * toRadians), 1.6f + 0.15f, 0)), 0, 1e-3f);
    EXPECT_LT(figure.largestError(), 0.01f);
    EXPECT_LT(angle(figure.controller->find("Arm")->transform->rotation(), euler(0, 0, -60)), 3);

    // The grip is about 0.21 away from the animated hand, so a hand that just follows the
    // animation cannot meet the limit of 0.04 below.
    SceneObject& grip = world.at({0.2f, 1.7f, 0.2f}, "Grip");
    hand.customTarget = grip;
    // The other muscles are pinned weakly so that the arm can give way while the hand goes to the
    // grip.
    for (auto& muscle : figure.controller->muscles)
        if (muscle != &hand) muscle->maxPinWeight = 0.2f;
    world.run(2);
    EXPECT_LT(distance(hand.transform->position(), grip.position()), 0.04f);
    // `customTarget` is not reset: with its target gone and the weights back at 1, the hand must
    // return to the animation by itself.
    grip.destroyNow();
    for (auto& muscle : figure.controller->muscles) muscle->maxPinWeight = 1;
    world.run(2);
    EXPECT_LT(figure.largestError(), 0.01f);
}

TEST(Ragdoll, LeavesItsSeatWhenItIsTeleported) {
    for (bool seatRemains : {true, false}) {
        PhysicsWorld world;
        Figure figure(world);
        world.frames(3);
        SceneObject& seat = world.at({0, 0.5f, 0}, "Seat");
        figure.controller->sit(seat);
        world.run(1);
        // This short move keeps the figure seated. After the long one to x = 3 and `standUp`, it
        // must stand there whether or not the seat still exists.
        figure.controller->teleport({0, 1, 0.1f}, noRotation); // still on the seat
        EXPECT_EQ(figure.controller->posture(), RagdollController::Posture::Sitting);
        if (!seatRemains) seat.destroyNow(); // together with the room that the figure leaves
        figure.controller->teleport({3, 1, 0}, noRotation);
        figure.controller->standUp();
        world.run(1);
        EXPECT_EQ(figure.controller->posture(), RagdollController::Posture::Standing) << seatRemains;
        EXPECT_NEAR(figure.bones->position().x, 3, 0.01f);
    }
}

TEST(Ragdoll, LimbsStayConnectedWhenScriptsRemoveAMuscle) {
    for (bool isDestroyed : {true, false}) {
        PhysicsWorld world;
        Figure figure(world);
        world.frames(3);
        auto& muscles = figure.controller->muscles;
        if (isDestroyed) muscles[0]->destroy();
        else muscles.erase(muscles.begin());
        // The controller gets one frame to adapt. After the erasure the arm moves from place 2 to
        // 1 and the hand from 3 to 2, so the stored parent numbers must change too; a destroyed
        // muscle leaves the hand at 3.
        world.frames(1);
        Muscle& hand = *figure.controller->find("Hand");
        EXPECT_EQ(muscles[size_t(hand.parent)]->name, "Arm");
        EXPECT_EQ(hand.index, isDestroyed ? 3 : 2) << "other components store the indices of the remaining muscles";
        figure.doll->setActive(false);
        figure.doll->setActive(true);
        figure.controller->state = RagdollController::State::Dead;
        // This world has no floor, so a dead figure whose hand lost the grip would fall far beyond
        // the limit of 0.1.
        SceneObject& grip = world.at({0, 2.2f, 0}, "Grip");
        hand.customTarget = grip;
        world.run(2);
        EXPECT_LT(distance(hand.transform->position(), grip.position()), 0.1f);
    }
}

TEST(Ragdoll, FallsWhenDeadAndFollowsExactlyWhileKinematic) {
    PhysicsWorld world;
    world.floor();
    Figure figure(world);
    world.run(0.5);
    figure.controller->state = RagdollController::State::Dead;
    world.run(2);
    // The hips started at height 1, so a height below 0.3 means that the figure has collapsed.
    EXPECT_LT(figure.controller->find("Hips")->transform->position().y, 0.3f);
    figure.controller->state = RagdollController::State::Alive;
    world.frames(1);
    EXPECT_TRUE(figure.controller->isSwitchingToAlive());
    world.run(5);
    EXPECT_FALSE(figure.controller->isSwitchingToAlive());
    EXPECT_LT(figure.largestError(), 0.01f);

    figure.controller->setMode(RagdollController::Mode::Kinematic);
    figure.controller->fall(); // ignored: only ragdolls in active mode can fall
    // The bones jump by 2 at once. The limit below is a hundred times stricter than in active
    // mode, because kinematic bodies must not lag behind.
    figure.bones->setPosition({2, 1, 0});
    world.frames(3);
    EXPECT_EQ(figure.controller->posture(), RagdollController::Posture::Standing);
    EXPECT_LT(figure.largestError(), 1e-4f);
    figure.controller->setMode(RagdollController::Mode::Disabled);
    // The ray passes through x = 2 at height 1.1, where the hips were left. A hit would mean that
    // a disabled figure still has colliders in the world.
    EXPECT_FALSE(world.physics.ray({2, 1.1f, -3}, forward, 10));
    figure.bones->setPosition({0, 1, 0});
    world.frames(2);
    figure.controller->setMode(RagdollController::Mode::Active);
    world.run(1);
    EXPECT_LT(figure.largestError(), 0.01f);

    // The strength 0.6 is taken from the arm's multiplier, 1 - 0.6 = 0.4. The hand next to it
    // loses half as much, 1 - 0.3 = 0.7.
    figure.behaviour->MuscleHit({2, 0.6f, {0, 0, 20}, figure.controller->muscles[2]->transform->position()}, false);
    EXPECT_NEAR(figure.controller->muscles[2]->pinWeightMultiplier, 0.4f, 1e-5f);
    EXPECT_NEAR(figure.controller->muscles[3]->pinWeightMultiplier, 0.7f, 1e-5f);
}
