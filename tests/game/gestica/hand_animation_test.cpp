/*
 * Runs hand strikes, composites, clips, restore behaviour and camera shakes in a simulated world
 * and checks where the transforms end up. Most hand tests build a fresh Player, register configs
 * by name, start them through the controller and advance simulated time, then compare the hand's
 * local pose with its rest pose. Expected positions follow from progress, which is elapsed time
 * divided by duration, so durations and run times in a test belong together and must be changed
 * together. The recurring requirement is that a hand comes back to rest and drops its pose
 * override whatever cuts the animation short. The last tests cover the camera shake, the script
 * interface and the easing functions.
 */
#include "engine/script/vm.h"
#include "game/gestica/camera_shake.h"
#include "game/gestica/composite.h"
#include "game/gestica/config_manager.h"
#include "game/gestica/controller.h"
#include "game/gestica/curves.h"
#include "game/gestica/restore_preset.h"
#include "game/gestica/strikes.h"
#include "game/grab/grabbable.h"
#include "game/hands/hand_controller.h"
#include "tests/support/full_hands.h"

using namespace engine;
using namespace Gestica;

namespace {
// A player with two hands who looks along -x, so that code which mixes up local and world axes fails.
struct Player {
    // The members initialise in declaration order and each uses earlier ones: the world creates
    // the objects, the body is the parent of both hands, and the components are added to objects
    // that already exist. Keep the world first.
    TestWorld world;
    SceneObject& body = world.create("Player");
    SceneObject &right = world.create("RightHand", &body), &left = world.create("LeftHand", &body);
    FirstPersonAnimationConfigManager& configs = world.create("Configs").add<FirstPersonAnimationConfigManager>();
    FirstPersonAnimationController& hands = body.add<FirstPersonAnimationController>();
    Hestan::HandController& posed = right.add<Hestan::HandController>();
    static constexpr Vector3 rightRest{0.3f, 1, 0.2f}, leftRest{-0.3f, 1, 0.2f};

    // The hands get their rest poses before the frame at the end runs, so that the controller
    // finds its references and the poses in place by then. The right hand is also turned by 30
    // degrees, so a rotation that is reset to identity instead of to its rest value shows up.
    Player() {
        body.setPose({2, 0, 1}, euler(0, -90, 0));
        right.setLocalPose(rightRest, euler(0, 30, 0));
        left.setLocalPose(leftRest, noRotation);
        hands.RightHand = right;
        hands.LeftHand = left;
        hands.RightHandController = posed;
        world.frames(1);
    }
    // Config is the type by which a test wants to reach the settings. The dynamic_cast to a
    // reference throws if CreateConfig makes another class for the given type.
    template <class Config = FirstPersonAnimationConfig>
    Config& add(const std::string& name, FirstPersonAnimationType type, HandSide side = HandSide::Right) {
        auto config = FirstPersonAnimationConfig::CreateConfig(type);
        config->Hand = side;
        // With a straight curve the eased progress equals the plain progress, which lets the tests
        // work out expected positions by hand.
        config->AnimationCurve = Curve::linear(0, 0, 1, 1);
        configs.SetConfigByName(name, config);
        return dynamic_cast<Config&>(*config);
    }
    // The position is in the player's local space and is converted to world space here. The new
    // object also replaces the controller's current target.
    SceneObject& target(Vector3 position) {
        SceneObject& made = world.create("Target");
        made.setPosition(body.toWorld(position));
        hands.Target = made;
        return made;
    }
    // Measured in the parent's space, so it is independent of where the player stands and looks.
    float displacement() const { return distance(right.localPosition(), rightRest); }
    // The right hand has to be back at exactly its rest position, not just near it, so a restore
    // must finish by assigning the stored pose rather than by stopping close to it.
    bool isAtRest() const {
        return displacement() == 0 && same(right.localRotation(), euler(0, 30, 0)) && left.localPosition() == leftRest;
    }
};
constexpr auto Right = HandSide::Right, Left = HandSide::Left;
using Kind = FirstPersonAnimationType;
}

// A config file takes the place of a default config with the same name, while defaults without a
// file stay as they are.
TEST(HandAnimation, PackagedConfigsReplaceDefaultOnes) {
    TestWorld world;
    files::write(world.dataFolder / "resources/Gestica/Configs/Jab.json",
                 R"({"type": "Gestica.FirstPersonPunchAnimationConfig",
        "AnimationType": "Punch", "Hand": "Left", "Settings": {"MaxPunchDistance": 0.8}, "RaycastLayerMask": ["Ragdoll"]})");
    // The key is "Hands" instead of "Hand". The file must be reported in the log, once, without
    // disturbing the others.
    files::write(world.dataFolder / "resources/Gestica/Configs/Broken.json", R"({"Hands": 2})");
    content().addFolder(world.dataFolder);
    auto own = make<FirstPersonAnimationConfig>(), other = make<FirstPersonAnimationConfig>();
    own->name = "Jab";
    other->name = "Other";
    SceneObject& object = world.create("Configs");
    // The callback fills the list while the component is being added, because the manager already
    // answers lookups right after this call. The null entry checks that an empty slot in the list
    // is tolerated.
    object.add(classOf<FirstPersonAnimationConfigManager>(), [&](Component& made) {
        static_cast<FirstPersonAnimationConfigManager&>(made).defaultConfigs = {own, other, nullptr};
    });
    auto& configs = *object.get<FirstPersonAnimationConfigManager>();
    auto* jab = dynamic_cast<FirstPersonPunchAnimationConfig*>(configs.GetConfigByName("Jab"));
    ASSERT_TRUE(jab);
    EXPECT_EQ(jab->Hand, Left);
    EXPECT_EQ(jab->Settings.MaxPunchDistance, 0.8f);
    // The file leaves out PunchDirection, so the value from the class remains. The same goes for
    // RestoreToInitialPositionOnComplete below.
    EXPECT_EQ(jab->Settings.PunchDirection, Vector3(0, 0, 0.3f));
    EXPECT_EQ(jab->RaycastLayerMask, 1 << 27); // the file names the layers, as scenes do
    // The default config object itself must stay unmodified: the file's values go into a separate
    // object.
    EXPECT_EQ(own->RaycastLayerMask, -1);
    EXPECT_TRUE(jab->RestoreToInitialPositionOnComplete);
    EXPECT_EQ(configs.GetConfigByName("Other"), other);
    // LoadConfig takes the path below "resources" without the extension, and the "type" entry in
    // the file decides which class is made. "Other" exists in the manager but has no file, so
    // loading it gives null.
    EXPECT_TRUE(dynamic_cast<FirstPersonPunchAnimationConfig*>(
        FirstPersonAnimationConfig::LoadConfig("Gestica/Configs/Jab").get()));
    EXPECT_FALSE(FirstPersonAnimationConfig::LoadConfig("Gestica/Configs/Other"));
    EXPECT_EQ(world.logged("Hands"), 1u);
    EXPECT_EQ(world.logged("已加载 3 个默认配置。"), 1u);

    // A variant copies the values but not the listeners, otherwise playing the variant would also
    // notify whoever listens to the original. It is stored under both names joined by an
    // underscore.
    jab->OnAnimationStart.add([] {});
    auto variant = configs.CreateConfigVariant("Jab", "Fast");
    EXPECT_TRUE(variant->OnAnimationStart.empty());
    EXPECT_EQ(configs.GetConfigByName("Jab_Fast"), variant);
    EXPECT_EQ(variant->Hand, Left);
    EXPECT_EQ(dynamic_cast<FirstPersonPunchAnimationConfig&>(*variant).Settings.MaxPunchDistance, 0.8f);

    // A second manager has to remove itself, object included, and leave Instance pointing at the
    // first.
    world.create("Second").add<FirstPersonAnimationConfigManager>();
    world.frames(2);
    EXPECT_FALSE(world.find("Second"));
    EXPECT_EQ(FirstPersonAnimationConfigManager::Instance.get(), &configs);
}

TEST(HandAnimation, RecordsInterpolateTheirValues) {
    Vector3AnimationData record;
    record.EndValue = {0, 0, 0.5f};
    // The second argument replaces EndValue unless it is practically zero. A length of 1e-6 counts
    // as zero, so half of 0.5 gives 0.25, whereas {0, 2, 0} in the next check is used and gives 1.
    EXPECT_EQ(record.GetComponentValues(0.5f, {0, 0, 1e-6f}), Vector3(0, 0, 0.25f));
    EXPECT_EQ(record.GetComponentValues(0.5f, {0, 2, 0}), Vector3(0, 1, 0));
    // This curve reaches 2 at the end. GetComponentValues limits the factor to 1 and stays at 0.5,
    // but GetCurveValues passes the 2 on unchanged.
    record.Curve = Curve::linear(0, 0, 1, 2);
    EXPECT_EQ(record.GetComponentValues(1, {}).z, 0.5f);
    EXPECT_EQ(record.GetCurveValues(1), Vector3(2));
    record.SeparateComponents = true;
    record.XComponent.Enabled = true;
    // Y has a start value but isn't enabled, so it must contribute 0 and not 7.
    record.YComponent.StartValue = 7;
    EXPECT_EQ(record.GetComponentValues(1, {}), Vector3(1, 0, 0));
}

TEST(HandAnimation, EachHandQueuesItsAnimationsAndBothMoveInParallel) {
    Player p;
    p.add("Punch", Kind::Punch);
    p.add("Stab", Kind::Stab, Left);
    std::string ends;
    // Both punches are for the right hand, so the second waits for the first. The name is captured
    // by value because it changes with each round of the loop.
    for (const char* name : {"1", "2"}) p.hands.PlayAnimation("Punch", 1, 0.4f, [&ends, name] { ends += name; });
    p.hands.PlayAnimation("Stab", 1, 0.4f, [&] { ends += "s"; });
    p.world.run(0.2);
    // Half of 0.4 s is the peak of the punch, with a reach of 0.5. The stab reaches 0.6 at 0.3 of
    // its progress and is still held there at 0.5.
    EXPECT_NEAR(p.displacement(), 0.5f, 0.01);
    EXPECT_NEAR(distance(p.left.localPosition(), p.leftRest), 0.6f, 0.01);
    p.world.run(0.3);
    EXPECT_EQ(ends.size(), 2u);
    EXPECT_EQ(p.hands.CurrentState(Right), FirstPersonAnimationState::Playing); // the hand is still returning
    p.world.run(0.4);
    EXPECT_EQ(p.hands.CurrentState(Left), FirstPersonAnimationState::Idle);
    // The first punch takes 0.4 s and the return about 0.2 s, so the second is 0.3 s in by now:
    // sin(0.75 * pi) * 0.5 is about 0.35.
    EXPECT_GT(p.displacement(), 0.3f);
    p.world.run(1);
    EXPECT_EQ(ends.back(), '2');
    EXPECT_TRUE(p.isAtRest());
}

// Each interruption, at any time, ends with the hand in its rest pose and without a pose override.
TEST(HandAnimation, TheHandReturnsAfterEveryInterruption) {
    // The first group stops the hand, the others replace the animation, reset, report a hit,
    // pause, stop one executor or switch the controller off and on. The failure messages print the
    // index into this array.
    std::function<void(Player&)> interruptions[] = {
        [](Player& p) { p.hands.StopAllAnimations(); },
        [](Player& p) { p.hands.PlayAnimation("Fist"); },
        [](Player& p) { p.hands.PlayAnimation("Turn"); },
        [](Player& p) { p.hands.ResetToInitialState(); },
        [](Player& p) { p.hands.OnHitCollider(Right); },
        [](Player& p) { p.hands.PausePlay(Right), p.world.frames(30), p.hands.ResumePlay(Right); },
        [](Player& p) { p.hands.StopCurrentAnimation(p.hands.GetExecutor(Kind::Punch, Right)); },
        [](Player& p) { p.hands.setEnabled(false), p.world.frames(2), p.hands.setEnabled(true); },
    };
    // Plays until 0.3 s, waits until 0.6 s, returns until 0.8 s.
    for (float when : {0.1f, 0.2f, 0.35f, 0.55f, 0.65f, 0.9f}) {
        for (size_t index = 0; index < std::size(interruptions); ++index) {
            Player p;
            auto& fist = p.add("Fist", Kind::Punch);
            fist.HandPoseOverride = make<Hestan::HandPose>();
            // CanInterrupt lets a new "Fist" replace the running one instead of queueing behind
            // it, and StopOnHit makes OnHitCollider end it.
            fist.CanInterrupt = fist.StopOnHit = true;
            auto& turn = p.add("Turn", Kind::Swing);
            turn.CanInterrupt = true;
            // "Turn" moves and rotates the hand, so a return that restores only the position or
            // only the rotation fails.
            turn.RotationAnimation.Enabled = turn.PositionAnimation.Enabled = true;
            turn.RotationAnimation.EndValue = {0, 90, 0};
            turn.PositionAnimation.EndValue = {0, 0.2f, 0};
            p.hands.PlayAnimation("Fist", 1, 0.3f, nullptr, 0.3f);
            EXPECT_TRUE(p.posed.HandPoseOverride);
            p.world.run(double(when));
            interruptions[index](p);
            // Long enough for any animation that the interruption itself has started to play and
            // return as well.
            p.world.run(3);
            EXPECT_TRUE(p.isAtRest()) << "interruption " << index << " at " << when << ": " << p.displacement();
            EXPECT_FALSE(p.posed.HandPoseOverride) << "interruption " << index << " at " << when;
            EXPECT_EQ(p.hands.CurrentState(Right), FirstPersonAnimationState::Idle);
        }
    }
}

// The callback for the end of an animation stops all animations, disables or destroys their controller, or plays
// another.
TEST(HandAnimation, TheHandReturnsWhateverACallbackDoesAtTheEnd) {
    std::function<void(Player&)> callbacks[] = {
        [](Player& p) { p.hands.StopAllAnimations(); },   [](Player& p) { p.hands.ResetToInitialState(); },
        [](Player& p) { p.hands.setEnabled(false); },     [](Player& p) { SceneObject::destroyNow(p.hands); },
        [](Player& p) { p.hands.PlayAnimation("Turn"); },
    };
    for (size_t index = 0; index < std::size(callbacks); ++index) {
        Player p;
        p.add("Hammer", Kind::Hammer).HandPoseOverride = make<Hestan::HandPose>();
        auto& turn = p.add("Turn", Kind::Swing);
        turn.CanInterrupt = turn.RotationAnimation.Enabled = true;
        turn.RotationAnimation.EndValue = {0, 90, 0};
        int ends = 0;
        p.hands.PlayAnimation("Hammer", 1, 0.3f, [&] {
            ++ends;
            // The callback runs while the hand is still extended, before the return, so each
            // action has to deal with a displaced hand.
            EXPECT_GT(p.displacement(), 0.1f);
            // One of the callbacks destroys the controller that is calling it. After that p.hands
            // must not be used, which is why the checks below read only the hand objects and the
            // posed component.
            callbacks[index](p);
        });
        p.world.run(0.4);
        // At 0.4 s the hammer has been over for 0.1 s. Its pose override must be gone by then,
        // even if "Turn", which has none, is playing.
        EXPECT_FALSE(p.posed.HandPoseOverride) << index;
        p.world.run(2);
        EXPECT_TRUE(p.isAtRest()) << "callback " << index << ": " << p.displacement();
        EXPECT_EQ(ends, 1);
    }
}

TEST(HandAnimation, TheHandReturnsWhenItsControllerIsDestroyed) {
    Player p;
    p.add("Punch", Kind::Punch);
    p.hands.PlayAnimation("Punch");
    p.world.run(0.2);
    EXPECT_GT(p.displacement(), 0.2f);
    // No frame runs between this and the check, so the controller has to put the hand back during
    // its destruction.
    SceneObject::destroyNow(p.hands);
    EXPECT_TRUE(p.isAtRest());
}

TEST(HandAnimation, APreviewShowsAnAnimationAtTheGivenProgress) {
    Player p;
    auto& jab = p.add<FirstPersonPunchAnimationConfig>("Jab", Kind::Punch);
    auto& punch = p.add<FirstPersonPunchAnimationConfig>("Punch", Kind::Punch);
    jab.Settings.MaxPunchDistance = 0.2f;
    // Both parts get half of the sequence. Progress 0.25 is therefore the middle of the jab, with
    // reach 0.2, and 0.75 the middle of the punch, with reach 0.5.
    p.add<FirstPersonCompositeAnimationConfig>("Both", Kind::Composite).CreateSequence({&jab, &punch});
    const struct {
        const char* name;
        float progress, reach;
    } previews[] = {{"Jab", 0.5f, 0.2f}, {"Punch", 0.5f, 0.5f}, {"Both", 0.25f, 0.2f}, {"Both", 0.75f, 0.5f}};
    for (auto& preview : previews) {
        // No frames run in this test: a preview has to move the hand within the call.
        p.hands.PreviewAnimationAtProgress(preview.name, preview.progress);
        EXPECT_NEAR(p.displacement(), preview.reach, 1e-3f) << preview.name << " at " << preview.progress;
    }
    p.hands.StopPreview();
    EXPECT_TRUE(p.isAtRest());
    jab.Settings.MaxPunchDistance = 0.3f; // settings can change between previews
    p.hands.PreviewAnimationAtProgress("Jab", 0.5f);
    EXPECT_NEAR(p.displacement(), 0.3f, 1e-3f);
}

TEST(HandAnimation, AnimationsPauseWhileTheyAreDisabled) {
    Player p;
    p.add("Punch", Kind::Punch);
    for (float when : {0.2f, 0.45f}) { // while punching, and while returning
        p.hands.PlayAnimation("Punch", 1, 0.6f);
        p.world.run(double(when));
        float displacement = p.displacement();
        // After 0.2 s of 0.6 s the punch is at about 0.43, and after 0.45 s it has come back to
        // about 0.35, so the hand is clearly displaced in both rounds.
        EXPECT_GT(displacement, 0.1f);
        p.hands.EnableProceduralAnimation = false;
        p.world.run(3);
        EXPECT_EQ(p.displacement(), displacement);
        p.hands.EnableProceduralAnimation = true;
        p.world.frames(1);
        // The 3 s spent disabled must not be caught up. A single frame moves the hand only a
        // little, whereas a jump to the end would exceed the tolerance.
        EXPECT_NEAR(p.displacement(), displacement, 0.15f) << when;
        EXPECT_FALSE(p.isAtRest());
        p.world.run(2);
        EXPECT_TRUE(p.isAtRest());
    }
}

// A script pauses the animation at its end, so that the hand holds the pose.
TEST(HandAnimation, AListenerCanPauseAnAnimationAtItsEnd) {
    for (bool returns : {true, false}) {
        Player p;
        auto& hammer = p.add("Hammer", Kind::Hammer);
        hammer.RestoreToInitialPositionOnComplete = returns;
        // The pause comes from inside the progress notification at its last step. The animation
        // must then neither call its end callback nor begin the return until it is resumed, and
        // the resumed animation has to finish although this listener is still attached.
        hammer.OnAnimationProgress.add([&] {
            if (p.hands.GetCurrentAnimationProgress(Right) >= 1) p.hands.PausePlay(Right);
        });
        int ends = 0;
        p.hands.PlayAnimation("Hammer", 1, 0.3f, [&] { ++ends; });
        p.world.run(1);
        EXPECT_EQ(ends, 0);
        EXPECT_GT(p.displacement(), 0.1f);
        p.hands.ResumePlay(Right);
        p.world.run(1);
        EXPECT_EQ(ends, 1);
        // Without the restore the hand keeps the final pose, yet the state is Idle in both cases.
        EXPECT_EQ(p.isAtRest(), returns);
        EXPECT_EQ(p.hands.CurrentState(Right), FirstPersonAnimationState::Idle);
    }
}

TEST(HandAnimation, PausesDoNotAdvanceThePartsOfAComposite) {
    Player p;
    auto& stab = p.add("Stab", Kind::Stab);
    // The part plays for 0.4 s before the pause and 0.3 s after it, 0.7 s of 1 s in total, so it
    // can't have ended. If the 2 s pause counted, it would have. The last 0.5 s take it past its
    // end.
    stab.DefaultDuration = 1;
    int ends = 0;
    stab.OnAnimationEnd.add([&] { ++ends; });
    p.add<FirstPersonCompositeAnimationConfig>("Alone", Kind::Composite).CreateParallel({&stab});
    p.hands.PlayAnimation("Alone");
    p.world.run(0.4);
    p.hands.PausePlay(Right);
    p.world.run(2);
    p.hands.ResumePlay(Right);
    p.world.run(0.3);
    EXPECT_EQ(ends, 0);
    p.world.run(0.5);
    EXPECT_EQ(ends, 1);
}

TEST(HandAnimation, StrikesMoveTowardsTheirTarget) {
    struct {
        Kind type;
        float t;
        bool aims;
        // A punch follows half a sine wave: with the target 0.4 away, progress 0.25 gives 0.4 *
        // sin(45 degrees) = 0.2828. A stab is out at 0.3, held for 0.1 / 0.5 = 0.2 until 0.5, and
        // halfway back at 0.75, which gives 0.2.
        Vector3 offset; // in the player's local space
    } cases[] = {{Kind::Punch, 0.5f, false, {0, 0, 0.5f}},         {Kind::Punch, 0.5f, true, {0, 0.4f, 0}},
                 {Kind::Punch, 0.25f, true, {0, 0.2828f, 0}},      {Kind::Stab, 0.3f, false, {0, 0, 0.6f}},
                 {Kind::Stab, 0.45f, true, {0, 0.4f, 0}}, // held for 0.1 s of 0.5 s
                 {Kind::Stab, 0.75f, true, {0, 0.2f, 0}},          {Kind::Stab, 1, false, {0, 0, 0}},
                 {Kind::Hammer, 0.4f, false, {0, 0.2427f, 0.12f}}, {Kind::Hammer, 0.7f, true, {0, 0.4f, 0}}};
    for (auto& c : cases) {
        Player p;
        p.add("Strike", c.type);
        // The target is straight above the resting hand, at a right angle to the default
        // direction, so a strike that ignores it is clearly off.
        if (c.aims) p.target(Player::rightRest + Vector3(0, 0.4f, 0));
        p.hands.PreviewAnimationAtProgress("Strike", 0); // an earlier preview must not change the aim
        p.hands.ResetToInitialState();
        p.hands.PlayAnimation("Strike", 1, 0.5f);
        // Setting the progress directly avoids rounding to whole frames, which the tolerance of
        // 2e-3 wouldn't allow for.
        dynamic_cast<FirstPersonAnimationExecutorBase&>(*p.hands.GetExecutor(c.type, Right)).SetProgress(c.t);
        EXPECT_NEAR(distance(p.right.localPosition(), Player::rightRest + c.offset), 0, 2e-3)
            << int(c.type) << " at " << c.t << ": " << p.right.localPosition().y - 1 << " "
            << p.right.localPosition().z - 0.2f;
    }
}

TEST(HandAnimation, AStabCanStayExtendedUntilItIsWithdrawn) {
    Player p;
    auto& stab = p.add<FirstPersonStabAnimationConfig>("Stab", Kind::Stab);
    // The hold outlasts the animation, so the stab ends while extended instead of withdrawing on
    // its own.
    stab.Settings.HoldTime = 1;
    stab.RestoreToInitialPositionOnComplete = false;
    p.hands.PlayAnimation("Stab");
    p.world.run(2);
    EXPECT_NEAR(p.displacement(), 0.6f, 1e-3);
    // Idle means that nothing is playing, not that the hand is at rest. RestoreToInitial has to
    // work from this state too.
    EXPECT_EQ(p.hands.CurrentState(Right), FirstPersonAnimationState::Idle);
    p.add("Punch", Kind::Punch);
    p.hands.RestoreToInitial("Stab");
    p.world.run(0.1);
    // The return takes about 0.2 s, so after 0.1 s the hand is roughly halfway from 0.6.
    EXPECT_NEAR(p.displacement(), 0.3f, 0.1);
    p.hands.PlayAnimation("Punch"); // starts while the hand returns, but relative to its rest position
    p.world.run(2);
    EXPECT_TRUE(p.isAtRest());
}

// The stab holds its end pose because it never stops by itself. The hand is free for the next animation afterwards.
TEST(HandAnimation, AStabThatNeverStopsCanBeWithdrawn) {
    Player p;
    p.add("Punch", Kind::Punch);
    auto& stab = p.add<FirstPersonStabAnimationConfig>("Stab", Kind::Stab);
    stab.Settings.HoldTime = 1;
    stab.DontStop = true;
    // The stab waits in the queue behind the punch, so it is not the first animation the hand has
    // played when it holds its pose.
    for (const char* name : {"Punch", "Stab"}) p.hands.PlayAnimation(name);
    p.world.run(3);
    EXPECT_NEAR(p.displacement(), 0.6f, 1e-3);
    p.hands.RestoreToInitial("Stab");
    p.world.run(1);
    EXPECT_TRUE(p.isAtRest()) << p.displacement();
    // Withdrawing must also end the stab that is still playing, otherwise the punch below would
    // wait in the queue forever.
    EXPECT_EQ(p.hands.CurrentState(Right), FirstPersonAnimationState::Idle);
    p.hands.PlayAnimation("Punch", 1, 0.4f);
    p.world.run(0.2);
    EXPECT_GT(p.displacement(), 0.4f);
}

TEST(HandAnimation, AnimationsWithoutADurationEndAtOnce) {
    for (float length : {0.0f, -2.0f}) {
        Player p;
        p.add("Blink", Kind::Swing).DefaultDuration = length;
        int ends = 0;
        // Neither the -1 given here nor DefaultDuration is a positive length. Both calls must
        // still notify their callbacks, so the first may not block the queue, and no division by
        // the length may reach the hand's position.
        for (int i = 0; i < 2; ++i) p.hands.PlayAnimation("Blink", 1, -1, [&] { ++ends; });
        p.world.run(1);
        EXPECT_EQ(ends, 2);
        EXPECT_TRUE(p.isAtRest());
    }
}

TEST(HandAnimation, PunchesPushTheObjectsTheyHit) {
    Player p;
    SceneObject& ball = p.world.create("Ball");
    // The ball lies along the hand's own forward axis, which is 30 degrees off the player's: 0.4
    // ahead of the hand is an offset of (0.2, 0, 0.346) in the player's space.
    ball.setPosition(p.right.toWorld({0, 0, 0.4f}));
    ball.add<SphereCollider>().setRadius(0.1f);
    Body& body = ball.add<Body>();
    // Without gravity, the velocity checked below can come only from the hit.
    body.setUsesGravity(false);
    auto& punch = p.add<FirstPersonPunchAnimationConfig>("Punch", Kind::Punch);
    punch.Settings.EnableCollisionDetection = true;
    p.hands.PlayAnimation("Punch");
    p.world.frames(3);
    EXPECT_GT(dot(body.velocity(), p.right.forward()), 1);
    EXPECT_GE(p.world.logged("出拳击中: Ball at"), 1u);
}

TEST(HandAnimation, ARaycastStopsAPunchAtAWall) {
    Player p;
    Camera& camera = p.world.create("Eyes").add<Camera>();
    camera.object().setPose(p.body.toWorld({0, 1, 0}), p.body.rotation());
    p.hands.FirstPersonCamera = camera;
    p.target({0, 1, 3});
    SceneObject& wall = p.world.create("Wall");
    // The wall is 0.1 thick and centred at 0.55, so its near face is at 0.5, the distance expected
    // in the log.
    wall.setPose(p.body.toWorld({0, 1, 0.55f}), p.body.rotation());
    wall.add<BoxCollider>().setSize({4, 4, 0.1f});
    auto& punch = p.add("Punch", Kind::Punch);
    punch.UseRaycast = punch.ShowRaycastDebug = true;
    p.hands.PlayAnimation("Punch", 1, 0.4f);
    p.world.run(0.2);
    // The hand rests at (0.3, 1, 0.2) and should stop at (0, 1, 0.5), where the ray from the
    // camera meets the wall. That is 0.3 sideways and 0.3 forwards, reached at the peak after half
    // of 0.4 s.
    EXPECT_NEAR(p.displacement(), std::sqrt(0.3f * 0.3f + 0.3f * 0.3f), 0.01);
    EXPECT_EQ(p.world.logged("检测到障碍物 'Wall' 在距离 0.50m"), 1u);
}

TEST(HandAnimation, AHitEndsOnlyTheCurrentPartOfASequence) {
    Player p;
    auto& punch = p.add("Punch", Kind::Punch);
    punch.StopOnHit = true;
    auto& stab = p.add("Stab", Kind::Stab);
    int punches = 0, stabs = 0, ends = 0;
    punch.OnAnimationStart.add([&] { ++punches; });
    stab.OnAnimationStart.add([&] { ++stabs; });
    auto& both = p.add<FirstPersonCompositeAnimationConfig>("Both", Kind::Composite);
    both.CreateSequence({&punch, &stab, &both}); // a sequence skips itself
    // The sequence itself still takes up a third slot, although it isn't played. Each slot is a
    // third of 1.5 s: the punch has 0 to 0.5 s, the stab 0.5 to 1 s, and the rest is empty.
    EXPECT_FLOAT_EQ(both.SubAnimations[1].EndTime, 2 / 3.0f);
    p.hands.PlayAnimation("Both", 1, 1.5f, [&] { ++ends; });
    p.world.run(0.2);
    EXPECT_GT(p.displacement(), 0.3f);
    p.hands.OnHitCollider(Right);
    EXPECT_TRUE(p.hands.IsCompositeAnimationPlaying(Right));
    p.world.run(0.2);
    EXPECT_EQ(punches, 1); // the punch doesn't start again in the rest of its time
    p.world.run(0.3);
    EXPECT_EQ(stabs, 1);
    // At 0.7 s the stab is at 0.2 / 0.5 = 0.4 of its progress, in the hold at its full reach of
    // 0.6.
    EXPECT_GT(p.displacement(), 0.5f);
    p.world.run(1.5);
    EXPECT_EQ(ends, 1);
    // The hit on the punch must not start a return of its own. Only the end of the whole sequence
    // does.
    EXPECT_EQ(p.world.logged("Starting Restore"), 1u);
    EXPECT_TRUE(p.isAtRest());
    both.SubAnimations.clear(); // breaks the reference cycle
}

TEST(HandAnimation, NoFurtherPartStartsAfterAListenerHasStoppedTheComposite) {
    Player p;
    auto &stab = p.add("Stab", Kind::Stab), &punch = p.add("Punch", Kind::Punch);
    // The listener stops everything while the composite is still starting its parts. If the punch
    // started afterwards, nothing would remove its pose override.
    stab.OnAnimationStart.add([&] { p.hands.StopAllAnimations(); });
    punch.HandPoseOverride = make<Hestan::HandPose>();
    p.add<FirstPersonCompositeAnimationConfig>("Both", Kind::Composite).CreateParallel({&stab, &punch});
    p.hands.PlayAnimation("Both");
    p.world.run(1);
    EXPECT_FALSE(p.posed.HandPoseOverride);
    EXPECT_TRUE(p.isAtRest());
}

TEST(HandAnimation, AHandReturnsAlthoughACompositeOfTheOtherHandMovesItToo) {
    Player p;
    auto& swing = p.add("Swing", Kind::Swing);
    swing.PositionAnimation.Enabled = true;
    swing.PositionAnimation.EndValue = {0, 0, 0.4f};
    // The composite belongs to the left hand, but its part is configured for the right, so for 2 s
    // two independent animations move the right hand.
    p.add<FirstPersonCompositeAnimationConfig>("Both", Kind::Composite, Left).CreateParallel({&swing});
    p.add("Punch", Kind::Punch);
    p.add("Stab", Kind::Stab);
    p.hands.PlayAnimation("Both", 1, 2);
    // These start while the composite has the right hand displaced. If a strike took that position
    // for the rest position, the hand would end up there.
    for (const char* name : {"Punch", "Stab"}) {
        p.hands.PlayAnimation(name, 1, 0.2f);
        p.world.run(1);
    }
    p.world.run(2);
    EXPECT_TRUE(p.isAtRest());
}

TEST(HandAnimation, BothHandsReturnWhenAScriptRemovesTheirAnimations) {
    Player p;
    auto &punch = p.add("Punch", Kind::Punch), &stab = p.add("Stab", Kind::Stab, Left);
    punch.StopOnHit = true;
    auto& both = p.add<FirstPersonCompositeAnimationConfig>("Both", Kind::Composite);
    // Each change takes a part away while it is moving a hand. The composite must still return the
    // left hand, though its own config no longer mentions it.
    const std::function<void()> changes[] = {[&] { both.SubAnimations[1].Enabled = false; },
                                             [&] { both.ClearSubAnimations(); },
                                             [&] { both.ClearSubAnimations(), p.hands.OnHitCollider(Right); }};
    for (auto& change : changes) {
        // Rebuilds the parts in every round, since the previous change disabled or removed them.
        both.CreateParallel({&punch, &stab});
        p.hands.PlayAnimation("Both", 1, 1);
        p.world.run(0.2);
        EXPECT_GT(distance(p.left.localPosition(), p.leftRest), 0.3f);
        change();
        p.world.run(2);
        EXPECT_TRUE(p.isAtRest()) << &change - changes;
        EXPECT_LT(distance(p.left.localPosition(), p.leftRest), 1e-4f) << &change - changes;
    }
}

TEST(HandAnimation, ClipsChangeOnlyWhatTheyAnimate) {
    Player p;
    auto& wave = p.add<FirstPersonAnimationClipAnimationConfig>("Wave", Kind::AnimationClip);
    auto clip = make<Clip>();
    clip->length = 0.4f;
    // There is only a rotation channel, 0 to 80 degrees about y, so the position must stay where
    // it is.
    clip->channels = {{.kind = Channel::Kind::Angles, .times = {0, 0.4f}, .values = {0, 0, 0, 0, 80, 0}}};
    wave.Settings.AnimationClip = clip;
    int over = 0;
    wave.Settings.OnClipComplete.add([&] { ++over; });
    for (int round = 0; round < 2; ++round) {
        p.hands.PlayAnimation("Wave", 1, 0.6f);
        for (int i = 0; i < 15; ++i) {
            p.world.frames(1);
            EXPECT_LT(p.displacement(), 1e-5f);
        }
        // The clip runs at its own speed and isn't stretched to 0.6 s: 15 frames of 0.02 s are 0.3
        // s of its 0.4 s, so 0.75 * 80 = 60 degrees. The angle adds to the rest rotation; if it
        // replaced it, the difference would be 30.
        EXPECT_NEAR(angle(p.right.localRotation(), euler(0, 30, 0)), 60, 5);
        p.world.run(1.5);
    }
    // The clip finishes before the animation does, but completion is reported once per round.
    EXPECT_EQ(over, 2);
    EXPECT_TRUE(p.isAtRest());
}

TEST(HandAnimation, CanBeginInTheFrameThatCreatesTheController) {
    TestWorld world;
    world.create("Configs").add<FirstPersonAnimationConfigManager>();
    auto& hands = world.create("Player").add<FirstPersonAnimationController>();
    hands.RightHand = world.create("Hand");
    // No frame has run since the components were added, and no test config is registered, so the
    // manager must already offer its built-in ones and the controller must accept the hand
    // assigned just before.
    hands.PlayAnimation("Punch_Default");
    world.run(0.25);
    EXPECT_GT(hands.RightHand->position().z, 0.4f);
}

TEST(CameraShake, StaysWithinItsRangeAndEndsWhereItBegan) {
    TestWorld world;
    SceneObject& camera = world.create("Camera");
    camera.setLocalPosition({0, 1.6f, 0});
    auto& shake = camera.add<CameraShakeSystem>();
    world.frames(1);
    shake.StartShake(2, 0.4f, 0);
    float furthest = 0;
    // A frame lasts 0.02 s, so these 19 frames stay just inside the 0.4 s. After ten of them half
    // the time is over and the intensity has fallen from 2 to 1.
    for (int i = 0; i < 19; ++i) {
        world.frames(1);
        furthest = std::max(furthest, distance(camera.localPosition(), {0, 1.6f, 0}));
        if (i == 9) {
            EXPECT_NEAR(shake.GetCurrentIntensity(), 1, 1e-3);
        }
    }
    EXPECT_GT(furthest, 0.02f);
    EXPECT_LE(furthest, 0.1001f);
    world.frames(2);
    // The offset must be removed completely, since any remainder would add up over many shakes.
    EXPECT_EQ(camera.localPosition(), Vector3(0, 1.6f, 0));
    shake.StartShake(2, 0.4f, 0);
    world.frames(5);
    EXPECT_NE(camera.localPosition(), Vector3(0, 1.6f, 0));
    // A frame of zero length stands for a paused game. The camera goes back to its base position
    // meanwhile, and the shake continues once time passes again.
    world.frames(1, 0);
    EXPECT_EQ(camera.localPosition(), Vector3(0, 1.6f, 0)) << "the game is paused";
    world.frames(2);
    EXPECT_NE(camera.localPosition(), Vector3(0, 1.6f, 0));
    // Disabling has to restore the position at once, as no further frame runs here.
    shake.setEnabled(false);
    EXPECT_EQ(camera.localPosition(), Vector3(0, 1.6f, 0));
}

TEST(CameraShake, IsSeenWithAHeadsetWhereverThePlayerLooksFrom) {
    FullHands player(72);
    SceneObject& eye = *player.world.findByTag("MainCamera");
    auto& shake = eye.add<CameraShakeSystem>();
    player.run(0.1);
    constexpr Vector3 head{0.6f, 1.2f, 0.5f};
    // Tracking sets the eye's position, so the shake must be an offset from the current head pose.
    // Returning to a position remembered from before the headset moved would pull the view away.
    player.world.part<Input>().device(InputDevice::Head)->set(Pose{head});
    player.run(0.1);
    shake.StartShake(2, 0.4f);
    float furthest = 0;
    for (int i = 0; i < 20; ++i) {
        player.world.frames(1, player.frame);
        // 20 frames at 72 per second are about 0.28 s, so the shake is still running throughout
        // the loop. The 0.3 s afterwards take it past 0.4 s.
        furthest = std::max(furthest, distance(eye.localPosition(), head));
    }
    EXPECT_GT(furthest, 0.02f);
    EXPECT_LE(furthest, 0.1001f);
    player.run(0.3);
    EXPECT_EQ(eye.localPosition(), head);
}

TEST(HandAnimation, ScriptsCreateAnimationsAndAreNotifiedOfTheirEnd) {
    Player player;
    Vm vm;
    // The script works on the same controller as the test, so effects of its calls show up in the
    // player.
    vm.setGlobal("hands", Value(player.hands));
    vm.run(R"(
        local wave = Gestica.FirstPersonAnimationConfig.CreateConfig(Gestica.FirstPersonAnimationType.Swing)
        wave.PositionAnimation.Enabled = true
        wave.PositionAnimation.EndValue = engine.Vector3(0, 0.2, 0)
        wave.AnimationCurve = Gestica.AnimationCurvePresets.Linear
        Gestica.Core.PositionRestorePreset.CreateFast():ApplyTo(wave)
        Gestica.FirstPersonAnimationConfigManager.Instance:SetConfigByName("Wave", wave)
        hands:PlayAnimation("Wave", 1, 0.4, function() hasWaved = true end)
        hands:PausePlay(Gestica.HandSide.Right))");
    // Longer than the 0.4 s animation, so the callback would have set the global by now if the
    // pause, made in the same script run as the start, had no effect.
    player.world.run(0.5f);
    EXPECT_TRUE(vm.global("hasWaved").isNone()) << "the animation is paused";
    vm.run("hands:ResumePlay(Gestica.HandSide.Right)");
    player.world.run(0.3f);
    // 0.3 s of 0.4 s on a linear curve gives 0.75 * 0.2 = 0.15.
    EXPECT_NEAR(player.displacement(), 0.15f, 0.02f);
    EXPECT_TRUE(vm.run("return hands:IsAnyAnimationPlaying(Gestica.HandSide.Right)").flag());
    player.world.run(0.5f);
    EXPECT_TRUE(vm.global("hasWaved").flag());
    EXPECT_TRUE(player.isAtRest());
}

TEST(AnimationMaths, EasesAndSmoothsValues) {
    TestWorld world;
    world.frames(1);
    // An elastic ease overshoots its goal, so callers must cope with results above 1.
    EXPECT_FLOAT_EQ(AnimationUtils::ElasticOut(0.2f), 1.25f);
    // The midpoint stays on the circle around the centre, at distance 1. Straight interpolation
    // would give (0.5, 0.5, 0), only 0.71 away.
    EXPECT_NEAR(distance(AnimationUtils::ArcLerp({1, 0, 0}, {0, 1, 0}, {0, 0, 0}, 0.5f), {0.7071f, 0.7071f, 0}), 0,
                1e-4);
    Quaternion now = euler(80, 20, 0), goal = euler(0, 130, 45);
    Vector3 speed(0);
    // The speed carries over from call to call and has to be kept by the caller. No time step is
    // passed in, so the world above runs a frame first.
    for (int i = 0; i < 100; ++i) now = AnimationMath::SmoothDampRotation(now, goal, speed, 0.1f);
    EXPECT_LT(angle(now, goal), 1);
    FirstPersonAnimationConfig config;
    Core::PositionRestorePreset::CreateBounce()->ApplyTo(&config);
    // The bounce goes 20 percent beyond the rest pose before it settles.
    EXPECT_FLOAT_EQ(config.RestoreCurve.evaluate(0.6f), 1.2f);
    EXPECT_FLOAT_EQ(config.RestoreDuration, 0.6f);
}
