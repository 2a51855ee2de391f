/*
 * Poses a small skeleton and measures in metres and degrees where its bones end up after inverse
 * kinematics. Person builds the figure and places targets in the space of its body, so a test can
 * state its numbers as if the figure stood at the origin. The tests then solve directly, or give a
 * component its targets and run frames of the test world. They don't reset the skeleton between
 * the poses of one test.
 */
#include "engine/animation/animator.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
// A figure of 1.7 m in a T-pose that faces along z. Its bones have arbitrary rotations, as in exported models.
struct Person {
    TestWorld world;
    SceneObject& body = world.create("Patient");

    Person() {
        // The body is away from the origin and its forward is the x axis of the world, so code
        // that mixes up local and world space fails.
        body.setPose({1, 0, 2}, euler(0, 90, 0));
        bone("Bip001", "Patient", {0, 0.95f, 0});
        bone("Bip001 Pelvis", "Bip001", {0, 0.95f, 0});
        bone("Bip001 Spine", "Bip001 Pelvis", {0, 1.05f, 0});
        bone("Bip001 Spine1", "Bip001 Spine", {0, 1.25f, 0});
        bone("Bip001 Neck", "Bip001 Spine1", {0, 1.45f, 0});
        bone("Bip001 Head", "Bip001 Neck", {0, 1.55f, 0});
        for (float side : {-1.0f, 1.0f}) {
            std::string prefix = side < 0 ? "Bip001 L " : "Bip001 R ";
            bone(prefix + "Clavicle", "Bip001 Neck", {side * 0.03f, 1.42f, 0});
            bone(prefix + "UpperArm", prefix + "Clavicle", {side * 0.17f, 1.42f, 0});
            bone(prefix + "Forearm", prefix + "UpperArm", {side * 0.45f, 1.42f, 0});
            bone(prefix + "Hand", prefix + "Forearm", {side * 0.7f, 1.42f, 0});
            bone(prefix + "Finger0", prefix + "Hand", {side * 0.75f, 1.42f, 0.03f});
            bone(prefix + "Thigh", "Bip001 Pelvis", {side * 0.1f, 0.9f, 0});
            bone(prefix + "Calf", prefix + "Thigh", {side * 0.1f, 0.5f, 0});
            bone(prefix + "Foot", prefix + "Calf", {side * 0.1f, 0.08f, 0});
            bone(prefix + "Toe0", prefix + "Foot", {side * 0.1f, 0.02f, 0.12f});
        }
    }
    // The place is relative to the body and not to the parent bone, so limb lengths follow from
    // the calls above: an upper arm has 0.45 - 0.17 = 0.28 m. The parent is looked up by its name
    // and has to exist, so bones must be made from the root outwards.
    void bone(const std::string& name, const std::string& parent, Vector3 place) {
        SceneObject& made = world.create(name, parent == "Patient" ? &body : body.descendant(parent));
        // The length of the name varies the rotation: Bip001 has 6 characters, which gives 6 * 37
        // = 222 degrees. Left and right bones have names of equal length and thus equal rotations,
        // not mirrored ones.
        made.setPose(body.toWorld(place), body.rotation() * euler(float(name.size() * 37), 90, 20));
    }
    SceneObject& at(const char* name) { return *body.descendant(std::string("Bip001 ") + name); }
    // The target has no parent, so it stays in place when a solver moves or turns the body.
    SceneObject& target(Vector3 place, const Quaternion& rotation = noRotation) {
        SceneObject& made = world.create("Target");
        made.setPose(body.toWorld(place), body.rotation() * rotation);
        return made;
    }
};
}

TEST(HumanBones, AreDetectedForAllCommonNamingSchemes) {
    TestWorld world;
    const char* conventions[][8] = {
        {"Bip001 Pelvis", "Bip001 Spine", "Bip001 Head", "Bip001 L UpperArm", "Bip001 L Forearm", "Bip001 R Thigh",
         "Bip001 R Calf", "Bip001 R Toe0"},
        {"mixamorig:Hips", "mixamorig:Spine", "mixamorig:Head", "mixamorig:LeftArm", "mixamorig:LeftForeArm",
         "mixamorig:RightUpLeg", "mixamorig:RightLeg", "mixamorig:RightToeBase"},
        {"pelvis", "spine_01", "head", "upperarm_l", "lowerarm_l", "thigh_r", "calf_r", "ball_r"},
        {"hips", "spine.001", "head", "upper_arm.L", "forearm.L", "thigh.R", "shin.R", "toe.R"}};
    using enum HumanBone;
    for (auto& names : conventions) {
        SceneObject& figure = world.create("Figure");
        // Each bone becomes the child of the one before, even an arm of the head, so detection has
        // to rely on the names.
        SceneObject* parent = &figure;
        for (const char* name : names) parent = &world.create(name, parent);
        world.create("LeftHandAnimationReference", parent); // not a bone
        HumanBones bones = HumanBones::detect(figure);
        HumanBone wanted[] = {Pelvis, Spine, Head, LeftUpperArm, LeftForearm, RightThigh, RightCalf, RightToes};
        for (int i = 0; i < 8; ++i) EXPECT_TRUE(bones[wanted[i]] && bones[wanted[i]]->name() == names[i]) << names[i];
        EXPECT_FALSE(bones.leftHand);
        EXPECT_EQ(bones.list().size(), 22u);
        EXPECT_EQ(bones.list()[0], &figure);
    }
    Person person;
    HumanBones bones = HumanBones::detect(person.body);
    EXPECT_TRUE(bones.isFilled());
    EXPECT_EQ(bones.chest, &person.at("Spine1"));
}

TEST(Ik, ArmReachesItsGoalAndKeepsItsLength) {
    Person person;
    SceneObject &upper = person.at("L UpperArm"), &lower = person.at("L Forearm"), &hand = person.at("L Hand");
    // The goals are 0.39, 0.2, 0.46 and 0.06 m from the shoulder. With bones of 0.28 and 0.25 m
    // the hand can reach distances from 0.03 to 0.53 m, the last goal only with a sharply bent
    // elbow.
    for (Vector3 goal : {Vector3(-0.3f, 1.2f, 0.3f), Vector3(-0.17f, 1.42f, 0.2f), Vector3(0.1f, 1.1f, 0.2f),
                         Vector3(-0.2f, 1.42f, 0.05f)}) {
        goal = person.body.toWorld(goal);
        reach(upper, lower, hand, goal, 1, -up);
        EXPECT_NEAR(distance(hand.position(), goal), 0, 1e-3);
        EXPECT_NEAR(distance(upper.position(), lower.position()), 0.28f, 1e-4);
        EXPECT_NEAR(distance(lower.position(), hand.position()), 0.25f, 1e-4);
    }
    Vector3 tooFar = person.body.toWorld({-5, 1.42f, 0});
    reach(upper, lower, hand, tooFar);
    EXPECT_NEAR(angle(hand.position() - upper.position(), tooFar - upper.position()), 0, 0.1);
    EXPECT_NEAR(distance(hand.position(), upper.position()), 0.53f, 1e-3);
    reach(upper, lower, hand, upper.position()); // a target at the shoulder has no direction
    EXPECT_TRUE(isFinite(hand.position()));
}

TEST(FullBodyIk, CrouchesWithItsFeetOnTheGround) {
    Person person;
    FullBodyIk& ik = person.body.add<FullBodyIk>();
    Vector3 foot = person.at("L Foot").position();
    SceneObject& head = person.target({0, 1.1f, 0.05f}, euler(20, 0, 0));
    ik.headTarget = head;
    ik.leftArmTarget = person.target({-0.2f, 0.9f, 0.4f}, euler(0, 0, 0));
    ik.rightArmTarget = person.target({0.3f, 0.8f, 0.3f}, euler(-90, 0, 0));
    int solved = 0;
    ik.onSolved.add([&] {
        ++solved;
        EXPECT_NEAR(distance(person.at("Head").position(), head.position()), 0, 1e-3);
    });
    person.world.frames(50);
    EXPECT_EQ(solved, 50);
    EXPECT_NEAR(distance(person.at("L Foot").position(), foot), 0, 0.01);
    EXPECT_NEAR(distance(person.at("L Hand").position(), ik.leftArmTarget->position()), 0, 1e-3);
    EXPECT_NEAR(distance(person.at("R Hand").position(), ik.rightArmTarget->position()), 0, 1e-3);
    // Knees bend forwards, and the hand points in the direction of its controller.
    EXPECT_GT(person.body.toLocal(person.at("L Calf").position()).z, 0.1f);
    Vector3 thumb = person.at("L Hand").toLocal(person.at("L Finger0").position());
    EXPECT_NEAR(distance(thumb, person.at("L Finger0").localPosition()), 0, 1e-5);
    // In the T-pose the finger lies 0.05 m further out than the hand and just 0.03 m ahead of it,
    // so more than 0.04 m ahead takes a hand that has turned forwards.
    EXPECT_GT(dot(person.at("L Finger0").position() - person.at("L Hand").position(), person.body.forward()), 0.04f);
}

TEST(FullBodyIk, BowsWithStraightLegsAndSquatsWithAnUprightBack) {
    // Both movements lower the head by the same amount; its path and pitch have to tell the solver
    // whether to bend the back or the knees.
    for (bool movesRoot : {true, false})
        for (bool isBow : {true, false}) {
            SCOPED_TRACE(std::string(movesRoot ? "moving root, " : "") + (isBow ? "bow" : "squat"));
            Person person;
            FullBodyIk& ik = person.body.add<FullBodyIk>();
            ik.movesRoot = movesRoot;
            SceneObject& head = person.target({0, 1.55f, 0});
            ik.headTarget = head;
            person.world.frames(5);
            Vector3 start = person.body.position(), foot = person.at("L Foot").position();
            for (float angle = 0; angle <= 60; angle += 2) { // the hips of a person who bows move back by up to 0.14 m
                float s = std::sin(angle * toRadians), c = std::cos(angle * toRadians);
                // The head circles around hips at 0.95 m with a radius of 0.6 m, the height of the
                // head bone above the pelvis. At 60 degrees it is 0.95 + 0.6 * 0.5 = 1.25 m high
                // and, in a bow, 0.44 * 0.87 = 0.38 m ahead of the start.
                head.setPosition(start + person.body.forward() * (isBow ? 0.6f * s - 0.16f * s : 0) +
                                 up * (0.95f + 0.6f * c));
                head.setRotation(person.body.rotation() * euler(isBow ? angle : 0, 0, 0));
                if (!movesRoot)
                    person.body.setPosition(projectOnPlane(head.position(), up)); // as the player's body does
                person.world.frames(1);
            }
            Vector3 hip = person.at("L Thigh").position(), knee = person.at("L Calf").position();
            float bend = angle(hip - knee, knee - person.at("L Foot").position());
            float lean = angle(person.at("Neck").position() - person.at("Pelvis").position(), up);
            EXPECT_LT(distance(person.at("L Foot").position(), foot), 0.03f);
            EXPECT_LT(distance(person.at("Head").position(), head.position()), 0.001f);
            EXPECT_EQ(bend < 20, isBow) << bend;
            EXPECT_NEAR(lean, isBow ? 60 : 0, 12);
        }
}

TEST(FullBodyIk, ElbowsAreBehindTheHands) {
    Person person;
    FullBodyIk& ik = person.body.add<FullBodyIk>();
    ik.headTarget = person.target({0, 1.55f, 0});
    struct Case {
        const char* place;
        Vector3 hand, fingers; // of the right hand; the left one is its mirror image
    };
    for (auto [place, hand, fingers] : {Case{"behind the head", {0.1f, 1.55f, -0.1f}, {-1, 0.1f, -0.2f}},
                                        {"on the hip", {0.22f, 1.05f, 0.05f}, {-0.7f, -0.6f, 0.5f}},
                                        {"on the other arm", {-0.1f, 1.2f, 0.25f}, {-1, 0.1f, 0.1f}},
                                        {"ahead", {0.2f, 1.15f, 0.35f}, {0, 0.1f, 1}}}) {
        // Both arms get the same task, mirrored at the middle of the body, so a solver that treats
        // the sides differently fails the second check.
        Vector3 mirror(-1, 1, 1);
        ik.rightArmTarget = person.target(hand, lookRotation(fingers, up));
        ik.leftArmTarget = person.target(hand * mirror, lookRotation(fingers * mirror, up));
        person.world.frames(2);
        Vector3 elbow = person.body.toLocal(person.at("R Forearm").position());
        // From elbow to hand is the direction of the forearm. The further the fingers turn away
        // from it, the more the wrist is bent.
        EXPECT_LT(angle(hand - elbow, fingers), 35) << place;
        EXPECT_LT(distance(person.body.toLocal(person.at("L Forearm").position()), elbow * mirror), 0.001f) << place;
    }
}

// A tall player's arms are up to a third longer than those of the figure.
TEST(FullBodyIk, ArmsStretchToTheHandsOfTallPlayers) {
    Person person;
    auto& ik = person.body.add<FullBodyIk>();
    ik.headTarget = person.target({0, 1.55f, 0});
    // The shoulder is at 0.17 m, so the hand is 0.68 m away from it, 1.28 times the arm's 0.53 m.
    SceneObject& hand = person.target({0.85f, 1.42f, 0});
    ik.rightArmTarget = hand;
    for (Vector3 place : {Vector3(0.85f, 1.42f, 0), Vector3(0.4f, 1.2f, 0.3f)}) {
        hand.setPosition(person.body.toWorld(place));
        // Nothing resets the pose between these solves, so a stretch applied on top of the last
        // one would keep growing.
        for (int i = 0; i < 3; ++i) ik.solve();
        EXPECT_LT(distance(person.at("R Hand").position(), hand.position()), 0.002f);
    }
    // The last place is about 0.44 m from the shoulder, within normal reach, so the forearm must
    // have its own length again.
    EXPECT_NEAR(distance(person.at("R Hand").position(), person.at("R Forearm").position()), 0.25f, 0.001f);
}

TEST(FullBodyIk, BodyFollowsItsHead) {
    Person person;
    FullBodyIk& ik = person.body.add<FullBodyIk>();
    SceneObject& head = person.target({0, 1.55f, 0});
    ik.headTarget = head;
    person.world.frames(5);
    EXPECT_NEAR(distance(person.body.position(), {1, 0, 2}), 0, 1e-3); // doesn't move: the head is at its target
    EXPECT_LT(angle(person.at("Spine1").rotation() * inverse(person.at("Pelvis").rotation()), noRotation), 180);
    head.move({2, 0, 0}, true);
    head.setEulerAngles({0, 0, 0}); // looks to the left of the body
    person.world.frames(1);
    // The head is now at x = 3 with a yaw of 0. The body follows to 0.2 m behind it and turns from
    // 90 to 40 degrees; the rest remains between them.
    EXPECT_NEAR(person.body.position().x, 2.8f, 0.01);
    EXPECT_EQ(person.body.position().y, 0);
    EXPECT_NEAR(person.body.eulerAngles().y, 40, 0.5);
    EXPECT_NEAR(distance(person.at("Head").position(), head.position()), 0, 1e-3);
}

TEST(FullBodyIk, FeetStandBelowTheBodyAfterATeleport) {
    Person person;
    person.body.add<FullBodyIk>().headTarget = person.target({0, 1.55f, 0});
    for (Vector3 jump :
         {Vector3(0), Vector3(3, 0, 4), Vector3(0.5f, 0, 0)}) { // the first frame is like a teleport, too
        // Body and head jump together, so the feet keep their place relative to the body. Each of
        // the ten frames is checked because a foot that slides into place late would look right at
        // the end.
        person.body.move(jump, true);
        person.body.get<FullBodyIk>()->headTarget->move(jump, true);
        for (int frame = 0; frame < 10; ++frame) {
            person.world.frames(1);
            Vector3 left = person.body.toLocal(person.at("L Foot").position());
            EXPECT_NEAR(distance(left, {-0.1f, 0.08f, 0}), 0, 0.01f) << jump.x << " " << frame;
        }
    }
}

TEST(Animator, ReachesTheGoalsOfItsIkPass) {
    Person person;
    Animator& animator = person.body.add<Animator>();
    // The clip has no channels, so movements of the bones come from the IK pass.
    auto still = make<Clip>();
    still->length = 1;
    content().put("clips/still", still);
    animator.controller = AnimatorController::parse(
        R"({"layers": [{"states": [{"name": "Still", "clip": {"asset": "clips/still"}}]}]})", "still");
    Quaternion facing = person.at("Head").rotation();
    Vector3 goal = person.body.toWorld({0.3f, 1.1f, 0.3f}), apple = person.body.toWorld({1, 1.55f, 1});
    // The handler captures goal and apple by reference, so the new place of the apple further down
    // counts in the next pass. For now it is 1 m to the right and 1 m ahead at the height of the
    // head, hence the 45 degrees below.
    animator.onIk.add([&](int) {
        animator.setGoalPosition(Limb::RightHand, goal);
        animator.setGoalWeights(Limb::RightHand, 1, 0);
        animator.setLookAtPosition(apple);
        animator.setLookAtWeight(1);
    });
    person.world.frames(1);
    EXPECT_NEAR(distance(person.at("R Hand").position(), goal), 0, 1e-3);
    EXPECT_NEAR(angle(person.at("Head").rotation(), facing), 45, 0.5);
    EXPECT_EQ(animator.bone(HumanBone::LeftShoulder), &person.at("L Clavicle"));

    // The neck turns by 80 degrees at most. A hand takes the rotation of its goal by its own weight.
    apple = person.body.toWorld({0.3f, 1.55f, -3});
    Quaternion relaxed = person.at("R Hand").rotation();
    // This handler has to run after the first one, which sets the weights to 1 and 0 in each pass.
    animator.onIk.add([&](int) { animator.setGoalWeights(Limb::RightHand, 0, 1); });
    animator.setGoalRotation(Limb::RightHand, person.body.rotation() * euler(0, 0, 70));
    person.world.frames(1);
    EXPECT_NEAR(angle(person.at("Head").rotation(), facing), 80, 0.5);
    EXPECT_GT(angle(person.at("R Hand").rotation(), relaxed), 20);
}
