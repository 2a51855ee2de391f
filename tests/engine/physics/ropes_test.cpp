/*
 * Builds ropes from capsules and joints, moves or loads them, and limits how far the joints may
 * come apart. A Rope creates its hand and links in the given world, and load() may then hang a
 * ball from the last link. The tests advance the world and measure after each frame or at the end.
 * Gaps are measured in two ways: between simulated poses, to judge the physics, and between the
 * poses of the scene objects, to judge what is seen.
 */
#include "tests/engine/physics/scenes.h"

#include <algorithm>
#include <numeric>

using namespace engine;

namespace {
// A chain of links that hangs from a hand.
struct Rope {
    // The centre of link i lies (i + 0.5) lengths from the hand, so links of 0.06 are centred at
    // 0.03, 0.09, 0.15 and so on, and their ends meet without a gap.
    Rope(PhysicsWorld& world, Vector3 at, Vector3 along, int count, float mass, float length = 0.06f) : length(length) {
        hand = &world.addBody(world.at(at, "Hand"), 1);
        bodyOf(*hand).setKinematic(true);
        for (int i = 0; i < count; ++i) {
            SceneObject& link = world.at(at + along * (length * (float(i) + 0.5f)), "Link");
            // Turns the link's local down direction along the rope, so its local +y end faces the
            // hand. The anchor below and gaps() both rely on this.
            link.setRotation(fromTo(-up, along));
            auto& form = link.add<CapsuleCollider>();
            form.setRadius(0.005f);
            form.setHeight(length);
            world.addBody(link, mass);
            auto& joint = link.add<ConfigurableJoint>();
            joint.setMotions(JointMotion::Locked, JointMotion::Free);
            joint.setAnchor({0, length / 2, 0});
            // Must run before the link is added to the list, or links.back() would be the link
            // itself.
            joint.setConnectedBody(links.empty() ? hand->get<Body>() : links.back()->get<Body>());
            links.push_back(&link);
        }
    }
    // Hangs a ball of radius 0.05 so that its top touches the lower end of the last link; with a
    // length of 0.06 its centre is 0.03 + 0.05 = 0.08 below that link's centre. The ball joins the
    // list as its last element, so the measurements include it and the tests reach it with
    // links.back(). Call this once, after the constructor has made at least one link.
    void load(PhysicsWorld& world, float mass) {
        Pose last = links.back()->pose();
        SceneObject& weight = world.ball(0.05f, (last * Pose{{0, -length / 2 - 0.05f, 0}}).position, mass, "Load");
        auto& joint = weight.add<ConfigurableJoint>();
        joint.setMotions(JointMotion::Locked, JointMotion::Free);
        joint.setAnchor({0, 0.05f, 0});
        joint.setConnectedBody(links.back()->get<Body>());
        links.push_back(&weight);
    }
    // Each entry is the distance from the upper anchor of a link to the lower end of the one
    // before it, and entry 0 is the gap at the hand. The load is recognised by its name, because
    // its anchor is a ball's radius from the centre and not half a link.
    template <class PoseOf> std::vector<float> gaps(const PoseOf& poseOf) const { // metres, starting at the hand
        std::vector<float> all;
        Vector3 end = poseOf(*hand).position;
        for (SceneObject* link : links) {
            Pose pose = poseOf(*link);
            all.push_back(distance((pose * Pose{{0, link->name() == "Load" ? 0.05f : length / 2, 0}}).position, end));
            end = (pose * Pose{{0, -length / 2, 0}}).position;
        }
        return all;
    }
    // Adds up the gaps of the whole rope, so many small ones count as much as a wide one.
    float stretch() const {
        auto all = gaps([](SceneObject& object) { return bodyOf(object).simulatedPose(); });
        // Skips the gap at the hand: the hand moves in each frame, but the links only in physics steps.
        return std::accumulate(all.begin() + 1, all.end(), 0.0f);
    }
    // The widest single gap between the poses of the scene objects, including the one at the hand.
    float widestGapSeen() const {
        auto all = gaps([](SceneObject& object) { return object.pose(); });
        return *std::max_element(all.begin(), all.end());
    }
    float fastest() const {
        float most = 0;
        // The qualified name is needed because the member `length` hides the function.
        for (SceneObject* link : links) most = std::max(most, engine::length(bodyOf(*link).velocity()));
        return most;
    }
    // Swings the hand for five seconds, and expects the rope to hold together. `gap`: limit of the gaps between links,
    // metres.
    void swing(PhysicsWorld& world, float frame, float gap) {
        for (SceneObject* link : links) bodyOf(*link).setDamping(2.5f), bodyOf(*link).setAngularDamping(10);
        float most = 0, seen = 0;
        for (float t = 0; t < 5; t += frame) {
            // One swing a second, 0.25 to each side. The height is fixed, so the rope must have
            // been created with its hand at y = 2.
            hand->setPosition(Vector3(0.25f * std::sin(t * 2 * pi), 2, 0));
            world.frames(1, frame);
            most = std::max(most, stretch());
            seen = std::max(seen, widestGapSeen());
        }
        EXPECT_LT(most, 0.01f);
        EXPECT_LT(seen, gap);
    }
    float length;
    SceneObject* hand;
    std::vector<SceneObject*> links;
};
}

TEST(Ropes, HoldTogetherWhileTheHandSwingsThem) {
    for (float frame : {1 / 30.0f, 1 / 50.0f, 1 / 72.0f, 1 / 120.0f}) {
        SCOPED_TRACE(frame);
        PhysicsWorld world;
        Rope rope(world, {0, 2, 0}, -up, 10, 0.02f);
        rope.swing(world, frame, 0.005f);
        // The hand now stays where the last swing left it.
        world.run(3, frame);
        EXPECT_LT(rope.fastest(), 0.05f); // the swinging fades out
    }
}

TEST(Ropes, HoldTogetherOverTheEdgeOfATable) {
    for (float frame : {1 / 30.0f, 1 / 72.0f, 1 / 120.0f}) {
        SCOPED_TRACE(frame);
        PhysicsWorld world;
        // The table's edge is 5 cm beside the centre of the hand's path.
        world.box({0.6f, 0.04f, 0.6f}, {0.35f, 1.75f, 0}, 0, "Table");
        // Ten links of 0.06 reach from y = 2 down to 1.4, past the table's top at 1.75 + 0.02 =
        // 1.77, so the swinging rope is laid over the edge.
        Rope rope(world, {0, 2, 0}, -up, 10, 0.02f);
        rope.swing(world, frame, 0.006f); // links that slip over the edge rotate far between two steps
    }
}

TEST(Ropes, CarryAHeavySwingingLoad) {
    for (float push : {1.0f, 3.0f}) {
        SCOPED_TRACE(push);
        PhysicsWorld world;
        Rope rope(world, {0, 3, 0}, -up, 10, 0.1f);
        rope.load(world, 10);
        world.run(2);
        EXPECT_LT(rope.stretch(), 1e-3f);
        // A change of velocity does not depend on the mass, so the load starts with 1 or 3 metres
        // a second although it weighs 10.
        bodyOf(*rope.links.back()).addForce({push, 0, 0}, ForceMode::VelocityChange);
        float most = 0, seen = 0;
        for (int i = 0; i < 250; ++i) {
            world.frames(1);
            most = std::max(most, rope.stretch());
            seen = std::max(seen, rope.widestGapSeen());
        }
        EXPECT_LT(most, 0.01f);
        EXPECT_LT(seen, 0.005f);
    }
}

TEST(Ropes, KeepSwingingUnderALoad) {
    PhysicsWorld world;
    Rope rope(world, {0, 3, 0}, euler(0, 0, 60) * -up, 8, 0.02f);
    rope.load(world, 2);
    for (SceneObject* link : rope.links) bodyOf(*link).setAngularDamping(0);
    Body& load = bodyOf(*rope.links.back());
    // Each call also advances the world by 150 frames. The lowest position is 3 - 8 * 0.06 - 0.05
    // = 2.47, with the rope hanging straight down.
    auto highest = [&] { // within three seconds, metres above the lowest position
        float most = 0;
        for (int i = 0; i < 150; ++i) world.frames(1), most = std::max(most, load.simulatedPose().position.y);
        return most - (3 - 8 * rope.length - 0.05f);
    };
    float before = highest();
    world.run(8);
    // The rope starts 60 degrees from the vertical. After eleven seconds the load must still reach
    // 80 % of its first height, so a solver that drains energy fails.
    EXPECT_GT(highest(), 0.8f * before);
}

TEST(Ropes, OfAHundredLinksHangStill) {
    PhysicsWorld world;
    // The links span 6 metres, from 9 down to 3, and their gaps together may be at most a
    // millimetre.
    Rope rope(world, {0, 9, 0}, -up, 100, 0.05f);
    rope.load(world, 10);
    world.run(4);
    EXPECT_LT(rope.fastest(), 1e-3f);
    EXPECT_LT(rope.stretch(), 1e-3f);
}

// The hand moves so fast that the rope goes slack and snaps tight again.
TEST(Ropes, OfLightLinksCarryAHeavyLoadThatIsShaken) {
    for (float shake : {0.2f, 0.25f, 0.3f}) { // metres
        SCOPED_TRACE(shake);
        PhysicsWorld world;
        // Each link weighs a ten-thousandth of the load, a ratio that is hard for joint solvers.
        Rope rope(world, {0, 3, 0}, -up, 10, 0.001f);
        rope.load(world, 10);
        float most = 0;
        for (int i = 0; i < 200; ++i) {
            float t = float(i) / 50 * 2 * pi;
            // The hand moves up and down twice while it goes once from side to side, which draws a
            // figure of eight every 50 frames.
            rope.hand->setPosition({shake * std::sin(t), 3 + shake * std::sin(2 * t), 0});
            world.frames(1);
            auto gaps = rope.gaps([](SceneObject& object) { return bodyOf(object).simulatedPose(); });
            most = std::max(most, *std::max_element(gaps.begin() + 1, gaps.end()));
        }
        EXPECT_LT(most, 0.02f);
    }
}
