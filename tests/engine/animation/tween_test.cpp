/*
 * Runs tweens in a test world and checks the values they reach at known times. A frame of that
 * world takes 0.02 s, so 5 frames are 0.1 s. The tests create a tween first and set its ease,
 * delay or loops afterwards, before a frame runs or the tween is advanced by hand. Variables that
 * a tween reads and writes are captured by reference and have to live as long as it runs.
 */
#include "engine/animation/tween.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

using namespace engine;

TEST(Easing, GoesFromZeroToOneAndKeepsItsStoredNumber) {
    for (int i = 0; i <= int(Ease::InOutBounce); ++i) {
        EXPECT_EQ(eased(Ease(i), 0), 0) << i;
        EXPECT_EQ(eased(Ease(i), 1), 1) << i;
        EXPECT_NEAR(eased(Ease(i), 0.001f), 0, 0.05) << i; // without a jump at either end
        EXPECT_NEAR(eased(Ease(i), 0.999f), 1, 0.05) << i;
    }
    EXPECT_FLOAT_EQ(eased(Ease(6), 0.5f), 0.75f); // content stores 6 for quadratic out
    EXPECT_FLOAT_EQ(eased(Ease::InCubic, 0.5f), 0.125f);
    EXPECT_FLOAT_EQ(eased(Ease::InOutQuad, 0.25f), 0.125f);
    // This ease swings back before it starts, so eased values can leave the range from 0 to 1.
    EXPECT_LT(eased(Ease::InBack, 0.3f), 0);
    EXPECT_FLOAT_EQ(eased(Ease::OutBounce, 1 / 2.75f), 1);
}

TEST(Tween, MovesToItsTargetAndRaisesItsEvents) {
    TestWorld world;
    SceneObject& tray = world.create("Tray");
    int started = 0, done = 0;
    auto flight = tweens::position(tray, {2, 0, 0}, 0.2f);
    flight->ease = Ease::Linear;
    flight->delay = 0.1f;
    flight->onStart.add([&] { ++started; });
    flight->onComplete.add([&] { ++done; });
    world.frames(4);
    EXPECT_EQ(started, 0);
    tray.setPosition({1, 0, 0}); // the tween starts from the position after the delay
    world.frames(6);
    EXPECT_EQ(started, 1);
    // 0.2 s have passed, of which 0.1 s are delay, so the tween is halfway from 1 to 2. With the
    // start from its creation it would be at 1.
    EXPECT_NEAR(tray.position().x, 1.5f, 1e-4);
    EXPECT_TRUE(flight->isActive());
    world.frames(6);
    EXPECT_FLOAT_EQ(tray.position().x, 2);
    EXPECT_EQ(done, 1);
    EXPECT_FALSE(flight->isActive());
}

TEST(Tween, EndsSilentlyWithItsTarget) {
    TestWorld world;
    SceneObject& tray = world.create("Tray");
    bool done = false;
    auto flight = tweens::position(tray, {2, 0, 0}, 0.1f);
    flight->onComplete.add([&] { done = true; });
    world.frames(2);
    tray.destroy();
    world.frames(10);
    EXPECT_FALSE(done);
    EXPECT_FALSE(flight->isActive());
    EXPECT_EQ(world.logged("tween"), 0u);
}

TEST(Tween, OthersContinueWhenAScriptDestroysOne) {
    TestWorld world;
    SceneObject &tray = world.create("Tray"), &cup = world.create("Cup");
    auto destroyed = tweens::position(tray, {1, 0, 0}, 0.2f);
    tweens::position(cup, {1, 0, 0}, 0.2f);
    // This happens before the first frame, while the handle still refers to the tween. The removal
    // must not make the world skip the next one.
    destroyed->destroy();
    world.run(0.4);
    EXPECT_EQ(cup.position().x, 1);
    EXPECT_TRUE(world.lines.empty());
}

TEST(Tween, CanRestartInItsCompletionEvent) {
    TestWorld world;
    SceneObject& tray = world.create("Tray");
    int rounds = 0;
    auto flight = tweens::position(tray, {1, 0, 0}, 0.1f);
    flight->onComplete.add([&] {
        if (++rounds < 3) flight->restart();
    });
    // Rounds end after 0.1, 0.2 and 0.3 s, so the third one is under way here.
    world.run(0.25);
    EXPECT_TRUE(flight->isActive());
    world.run(0.2);
    EXPECT_EQ(rounds, 3);
    EXPECT_FALSE(flight->isActive());
    flight->restart();
    EXPECT_EQ(tray.position().x, 0); // `restart` moves the tray back immediately
    rounds = 0;
    // The handler runs inside this call and restarts the tween, as rounds is only 1. The tween
    // must not be stopped after the event.
    flight->complete();
    EXPECT_EQ(rounds, 1);
    EXPECT_TRUE(flight->isActive());
}

TEST(Tween, CanCompleteInItsUpdateEvent) {
    TestWorld world;
    SceneObject& tray = world.create("Tray");
    // At 0.5 the call cuts the tween short. At 1 it comes in the update that would complete the
    // tween anyway, and completion must still be raised just once.
    for (float halfway : {0.5f, 1.0f}) {
        int done = 0;
        tray.setPosition({0, 0, 0});
        auto flight = tweens::position(tray, {1, 0, 0}, 0.1f);
        flight->onUpdate.add([&] {
            if (tray.position().x >= halfway) flight->complete();
        });
        flight->onComplete.add([&] { ++done; });
        world.run(0.2);
        EXPECT_FLOAT_EQ(tray.position().x, 1);
        EXPECT_EQ(done, 1) << halfway;
        EXPECT_FALSE(flight->isActive());
    }
}

TEST(Sequence, CanRestartInOneOfItsCalls) {
    TestWorld world;
    SceneObject& box = world.create("Box");
    int calls = 0;
    auto sequence = tweens::sequence();
    sequence->append(tweens::localPosition(box, {1, 0, 0}, 0.1f))
        .appendCall([&] {
            if (++calls < 3) sequence->restart();
        })
        .append(tweens::localPosition(box, {2, 0, 0}, 0.1f));
    // A pass takes 0.1 s up to the call, so the third call comes after about 0.3 s. It doesn't
    // restart, and the second part follows.
    ASSERT_TRUE(world.runUntil([&] { return calls == 3; }, 0.5));
    EXPECT_GE(box.localPosition().x, 0.99f); // the second tween starts where the first one ended
    world.run(0.2);
    EXPECT_FLOAT_EQ(box.localPosition().x, 2);
    EXPECT_FALSE(sequence->isActive());
}

TEST(Tween, LoopsInThreeWays) {
    TestWorld world;
    struct {
        LoopKind kind;
        float inSecondLoop, atEnd;
    } cases[] = {{LoopKind::Restart, 0.5f, 1}, {LoopKind::BackAndForth, 0.5f, 0}, {LoopKind::Incremental, 1.5f, 2}};
    // After 0.3 s, loops of 0.2 s are halfway through their second round. Restart and BackAndForth
    // both pass 0.5 there, one on its way up and the other down, so only the end tells them apart.
    // Incremental builds on the last round: 1 + 0.5, then 2.
    for (auto& c : cases) {
        float value = 0;
        auto tween = tweens::value([&] { return value; }, [&](float v) { value = v; }, 1, 0.2f);
        tween->ease = Ease::Linear;
        tween->loops = 2;
        tween->loopKind = c.kind;
        world.frames(15);
        EXPECT_NEAR(value, c.inSecondLoop, 1e-4) << int(c.kind);
        EXPECT_NEAR(tween->elapsed(), 0.3f, 1e-4);
        world.frames(6);
        EXPECT_NEAR(value, c.atEnd, 1e-4) << int(c.kind);
    }
}

TEST(Tween, LoopsEndlesslyAgainWhenRestartedAfterCompletion) {
    TestWorld world;
    float value = 0;
    auto tween = tweens::value([&] { return value; }, [&](float v) { value = v; }, 1, 0.1f);
    tween->loops = -1;
    world.frames(2);
    // An endless tween has no last loop, yet this takes it to its target. The number of loops must
    // stay as it is, or the restarted tween would end.
    tween->complete();
    EXPECT_EQ(value, 1);
    EXPECT_FALSE(tween->isActive());
    tween->restart();
    world.run(0.5);
    EXPECT_TRUE(tween->isActive());
}

TEST(Tween, WithZeroDurationCompletesImmediately) {
    TestWorld world;
    float value = 0;
    int rounds = 0;
    std::function<void()> again = [&] { // starting the next tween in the completion event must not hang the frame
        ++rounds;
        tweens::value([&] { return value; }, [&](float v) { value = v; }, value + 1, 0)->onComplete.add(again);
    };
    again();
    // An empty sequence has no duration either, and its endless loops must not keep a frame busy
    // forever.
    tweens::sequence()->loops = -1;
    world.frames(5);
    // A tween started in the event waits for the following frame, so 5 frames complete 5 tweens.
    // The call by hand makes it 6 rounds.
    EXPECT_EQ(value, 5);
    EXPECT_EQ(rounds, 6);
}

TEST(Tween, RunsOnItsChosenClock) {
    TestWorld world;
    // A scale of 0 stops scaled time, so frames advance only the unscaled tween, by 5 * 0.02 = 0.1
    // s. The stepped one moves with simulate and the manual one with advance.
    world.clock.scale = 0;
    float frames = 0, real = 0, steps = 0, manual = 0;
    auto start = [](float& value) {
        auto tween = tweens::value([&] { return value; }, [&](float v) { value = v; }, 1, 1);
        tween->ease = Ease::Linear;
        return tween;
    };
    start(frames);
    start(real)->unscaled = true;
    start(steps)->update = TweenUpdate::Step;
    auto byHand = start(manual);
    byHand->update = TweenUpdate::Manual;
    world.frames(5);
    EXPECT_EQ(frames, 0);
    EXPECT_NEAR(real, 0.1f, 1e-4);
    EXPECT_EQ(steps, 0);
    world.simulate(0.02f);
    byHand->advance(0.5f);
    EXPECT_NEAR(steps, 0.02f, 1e-4);
    EXPECT_NEAR(manual, 0.5f, 1e-4);
}

TEST(Tween, AnglesCanExceedOneTurnAndRotationsTakeTheShortWay) {
    TestWorld world;
    SceneObject &wheel = world.create("Wheel"), &door = world.create("Door");
    auto spin = tweens::angles(wheel, {0, 720, 0}, 1);
    spin->ease = Ease::Linear;
    door.setEulerAngles({0, 350, 0});
    auto swing = tweens::rotation(door, euler(0, 10, 0), 1);
    swing->ease = Ease::Linear;
    world.run(0.6);
    // After 0.6 s the wheel has turned by 0.6 * 720 = 432 degrees, which reads as 72. The door
    // goes 20 degrees through zero instead of 340 back: 350 + 12 = 362, which reads as 2.
    EXPECT_NEAR(wheel.eulerAngles().y, 72, 0.1);
    EXPECT_NEAR(door.eulerAngles().y, 2, 0.1);
    auto turn = tweens::localAngles(door, {0, 30, 0}, 0.1f);
    turn->relative = true;
    // Both tweens turn the door, so the old one has to stop before the next frame. It leaves the
    // door at 2 degrees, to which the relative one adds 30.
    swing->kill();
    world.run(0.2);
    EXPECT_NEAR(door.eulerAngles().y, 32, 0.1);
}

TEST(Tween, SpeedBasedTweensSnapToWholeNumbers) {
    TestWorld world;
    float value = 0;
    auto tween = tweens::value([&] { return value; }, [&](float v) { value = v; }, 10, 20); // 20 units a second
    tween->speedBased = tween->snapping = true;
    tween->ease = Ease::Linear;
    world.frames(7);
    EXPECT_EQ(value, 3); // snapped from 2.8
    EXPECT_FLOAT_EQ(tween->duration(), 0.5f);
    tween->complete(false);
    EXPECT_EQ(value, 10);
    auto later = tweens::value([&] { return value; }, [&](float v) { value = v; }, 10, 20);
    later->speedBased = true;
    later->from = Vector4(4, 0, 0, 0);
    // The value is at 10 already, so without its own start the tween would have no way to go. From
    // 4 it takes 6 / 20 = 0.3 s.
    EXPECT_FLOAT_EQ(later->duration(), 0.3f);
}

TEST(Sequence, AppendsJoinsAndInsertsParts) {
    TestWorld world;
    SceneObject& box = world.create("Box");
    std::string calls;
    auto linear = [](Keep<ValueTween> tween) { return tween->ease = Ease::Linear, tween; };
    auto sequence = tweens::sequence();
    // The first move takes 0.2 s with the scale beside it, then come call a and the second move
    // until 0.4 s. Calls are raised by their time and not in the order they were added, so i
    // precedes a.
    sequence->append(linear(tweens::localPosition(box, {1, 0, 0}, 0.2f)))
        .join(linear(tweens::localScale(box, Vector3(2), 0.1f)))
        .appendCall([&] { calls += "a"; })
        .append(linear(tweens::localPosition(box, {1, 1, 0}, 0.2f)))
        .insertCall(0.1f, [&] { calls += "i"; });
    sequence->onComplete.add([&] { calls += "."; });
    EXPECT_FLOAT_EQ(sequence->duration(), 0.4f);
    world.frames(6);
    EXPECT_NEAR(box.localPosition().x, 0.6f, 1e-4);
    EXPECT_NEAR(box.localScale().x, 2, 1e-4);
    EXPECT_EQ(calls, "i");
    world.frames(9);
    EXPECT_NEAR(distance(box.localPosition(), {1, 0.5f, 0}), 0, 1e-4);
    world.frames(6);
    EXPECT_EQ(calls, "ia.");
}

TEST(Sequence, PartsKeepTheirDelayForwardsAndBackwards) {
    TestWorld world;
    SceneObject& box = world.create("Box");
    auto move = tweens::localPosition(box, {1, 0, 0}, 0.2f);
    move->ease = Ease::Linear;
    move->delay = 0.2f;
    auto sequence = tweens::sequence();
    sequence->append(move);
    sequence->loops = 2;
    sequence->loopKind = LoopKind::BackAndForth;
    EXPECT_FLOAT_EQ(sequence->duration(), 0.8f);
    // A pass is 0.2 s of delay and 0.2 s of movement. The checks come at 0.1, 0.3, 0.44 and 0.7 s.
    // At 0.44 s the way back has run for 0.04 s, which mirrors 0.36 s: (0.36 - 0.2) / 0.2 = 0.8.
    // At 0.7 s it is in the delay again.
    for (auto [frames, expected] : {std::pair(5, 0.0f), {10, 0.5f}, {7, 0.8f}, {13, 0.0f}}) {
        world.frames(frames);
        EXPECT_NEAR(box.localPosition().x, expected, 1e-3f) << sequence->elapsed();
    }

    auto grow = tweens::localScale(box, Vector3(3), 0.2f);
    grow->ease = Ease::Linear;
    auto pause = tweens::sequence();
    pause->append(tweens::localPosition(box, {5, 0, 0}, 0.1f)).appendInterval(0.4f).join(grow); // with the pause
    world.frames(10);
    // The growth starts with the pause at 0.1 s, so at 0.2 s it is halfway from 1 to 3.
    EXPECT_NEAR(box.localScale().x, 2, 1e-3f);
}

TEST(Sequence, StartsEachLoopFromTheBeginning) {
    TestWorld world;
    SceneObject& box = world.create("Box");
    int calls = 0, steps = 0;
    auto sequence = tweens::sequence();
    for (float x : {1.0f, 2.0f}) {
        auto step = tweens::localPosition(box, {x, 0, 0}, 0.1f);
        step->ease = Ease::Linear;
        step->onComplete.add([&] { ++steps; });
        sequence->append(step);
    }
    sequence->insertCall(0, [&] { ++calls; });
    sequence->loops = -1;
    tweens::killAll(box); // has no effect on the sequence
    world.frames(13);
    // This is 0.06 s into the second loop, which starts from 0 again. A start from the 2 of the
    // last loop would give 1.4.
    EXPECT_NEAR(box.localPosition().x, 0.6f, 1e-3);
    world.frames(5);
    EXPECT_NEAR(box.localPosition().x, 1.6f, 1e-3);
    EXPECT_EQ(calls, 2);
    // Two parts of the first loop have completed and one of the second.
    EXPECT_EQ(steps, 3);
    sequence->kill();
    world.frames(5);
    EXPECT_NEAR(box.localPosition().x, 1.6f, 1e-3);

    auto goesBack = tweens::sequence();
    auto step = tweens::localPosition(box, {0, 0, 0}, 0.1f);
    goesBack->append(step);
    goesBack->loops = 2;
    goesBack->loopKind = LoopKind::BackAndForth;
    world.frames(12);
    EXPECT_NEAR(box.localPosition().x, 1.6f, 1e-3);
    EXPECT_FALSE(goesBack->isActive());
}

TEST(Sequence, CompletesItsLastTweenAfterALongTime) {
    TestWorld world;
    for (float wait : {35.1f, 100.1f, 300.3f, 1000.7f}) {
        float value = 0;
        int completed = 0;
        auto last = tweens::value([&] { return value; }, [&](float v) { value = v; }, 1, 0.7f);
        last->onComplete.add([&] { ++completed; });
        auto sequence = tweens::sequence();
        sequence->appendInterval(wait).append(last);
        // Late times are rounded: near 1000 s, floats are about 0.00006 s apart. The last part
        // must still reach its end exactly and complete just once.
        sequence->advance(wait);
        sequence->advance(1);
        EXPECT_EQ(value, 1) << wait;
        EXPECT_EQ(completed, 1) << wait;
    }
}

TEST(Sequence, HopsAlongAPath) {
    TestWorld world;
    SceneObject& frog = world.create("Frog");
    auto hops = tweens::sequence();
    for (int i = 1; i <= 2; ++i) {
        auto hop = tweens::jump(frog, {float(i), 0, 0}, 0.2f, 1, 0.2f);
        hop->ease = Ease::Linear;
        hops->append(hop);
    }
    world.frames(15);
    // 0.3 s is the middle of the second hop, at its full height of 0.2.
    EXPECT_NEAR(distance(frog.position(), {1.5f, 0.2f, 0}), 0, 1e-3);
    hops->pause();
    world.frames(5);
    // The paused frames don't count: 0.3 / 0.4 = 0.75.
    EXPECT_NEAR(hops->elapsed() / hops->duration(), 0.75f, 1e-3);
    hops->play();
    world.frames(6);
    EXPECT_NEAR(distance(frog.position(), {2, 0, 0}), 0, 1e-3);
}

TEST(Tween, CanBeStartedByScripts) {
    TestWorld world;
    Vm vm;
    SceneObject& tray = world.create("Tray");
    vm.setGlobal("tray", Value(tray));
    vm.run(R"(
        t = engine.Tween.LocalMove(tray, engine.Vector3(0, 1, 0), 0.1)
        t.ease = engine.Ease.Linear
        t.OnComplete:add(function() done = true end)
        engine.Tween.Field(tray, "localScale", engine.Vector3(3, 3, 3), 0.1)
    )");
    world.frames(7);
    EXPECT_EQ(vm.global("done"), Value(true));
    EXPECT_EQ(tray.localPosition(), Vector3(0, 1, 0));
    EXPECT_EQ(tray.localScale(), Vector3(3));
    // The name is text and can't be tweened to a number, so the call itself fails rather than a
    // later frame.
    EXPECT_THROW(vm.run("engine.Tween.Field(tray, 'name', 3, 1)"), ScriptError);
}
