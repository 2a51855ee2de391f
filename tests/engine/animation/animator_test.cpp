/*
 * Checks how animators, clip players and timelines move bones, call methods and cope with changes
 * made while they play. Most tests register clips in the content first and then parse a controller
 * that refers to them by path, so the clips have to exist before parsing. A figure's arm moves
 * along x in proportion to a clip's time, which makes its position a readout of time and blend
 * weights. Frames last 0.02 s unless a length is given: after 5 frames, a clip that moves to 10
 * has the arm at 1.
 */
#include "engine/animation/animator.h"
#include "engine/animation/clip_player.h"
#include "engine/animation/timeline.h"
#include "engine/graphics/renderer.h"
#include "engine/script/vm.h"
#include "tests/support/test_world.h"

using namespace engine;

namespace {
struct Bell : Component { // clips call its methods and animate its field
    std::string rung;
    float loudness = 0;
    float thePitch = 0;
    int changes = 0;
    // Runs at the next change only. It is emptied before the call, so a callback that causes
    // another change doesn't enter itself again.
    std::function<void()> atChange;
    void onAnimated() override {
        ++changes;
        if (atChange) std::exchange(atChange, nullptr)();
    }
    float pitch() const { return thePitch; }
    // Runs the hook inside the write of the field, when whoever plays the clip is still in the
    // middle of applying it.
    void setPitch(float pitch) {
        thePitch = pitch;
        if (atChange) std::exchange(atChange, nullptr)();
    }
    void Ring(const std::string& how) { rung += how; }
    // Leaves a mark of its own, so that `rung` shows the order of both methods' calls.
    void Stop() { rung += "."; }
};
// Lets a timeline, which calls methods by name, run a lambda of the test.
struct Caller : Component {
    std::function<void()> act;
    void Call() { act(); }
};
struct StateLogger : StateBehaviour {
    // Shared by all loggers, because the controller creates them from JSON; a test has to clear it
    // before it starts.
    static inline std::string lines;
    std::string id;
    void onEnter(Animator&, const StateInfo&, int) override { lines += id + "+"; }
    void onExit(Animator& animator, const StateInfo& state, int layer) override {
        // On leaving, the behaviour must get its own state, not the one that follows.
        EXPECT_TRUE(state.isName(id));
        EXPECT_EQ(layer, 0);
        // Writes a parameter from within a callback; the test reads it back to see that the change
        // is kept.
        animator.setInteger("left", animator.getInteger("left") + 1);
        lines += id + "-";
    }
};

// Returns a clip that moves `path` from 0 to `far` along x in one second.
Keep<Clip> moves(const std::string& name, float far, const std::string& path = "Arm", bool loops = true) {
    auto clip = make<Clip>();
    clip->name = name;
    clip->length = 1;
    clip->loops = loops;
    // A position channel has three values per key, here (0, 0, 0) at 0 s and (far, 0, 0) at 1 s.
    clip->channels = {{.path = path, .times = {0, 1}, .values = {0, 0, 0, far, 0, 0}}};
    content().put("clips/" + name, clip);
    return clip;
}

// The order of the members matters: they are initialized from top to bottom, and each object needs
// the world and its parent before it.
struct Figure {
    TestWorld world;
    SceneObject& body = world.create("Body");
    SceneObject &arm = world.create("Arm", &body), &hand = world.create("Hand", &arm);
    Animator& animator = body.add<Animator>();
    float armAt() const { return arm.localPosition().x; }
};

// Needs the clips idle, walk and wave. Idle fades to Walk in 0.2 s while `walks` is set; Walk
// returns at once, but only from the middle of its clip; the trigger `wave` leads from any state
// to Wave, which returns to Idle when its clip ends.
const char* walker = R"({
    "parameters": [{"name": "walks", "kind": "Bool"}, {"name": "wave", "kind": "Trigger"}, {"name": "left", "kind": "Int"},
                   {"name": "pace", "value": 1}],
    "layers": [{"start": "Idle", "states": [
        {"name": "Idle", "clip": {"asset": "clips/idle"}, "behaviours": [{"type": "StateLogger", "id": "Idle"}],
         "transitions": [{"to": "Walk", "conditions": [{"parameter": "walks"}], "duration": 0.2}]},
        {"name": "Walk", "clip": {"asset": "clips/walk"}, "speedParameter": "pace", "behaviours": [{"type": "StateLogger", "id": "Walk"}],
         "transitions": [{"to": "Idle", "conditions": [{"parameter": "walks", "is": "False"}], "exitTime": 0.5, "duration": 0}]},
        {"name": "Wave", "clip": {"asset": "clips/wave"}, "transitions": [{"to": "Idle", "exitTime": 1, "duration": 0}]}],
      "fromAny": [{"to": "Wave", "conditions": [{"parameter": "wave"}], "duration": 0}]}]})";
}
DESCRIBE(Bell, Component) {
    FIELDS(loudness);
    // Described as a property, so that a clip's writes pass through setPitch(), whereas `loudness`
    // is written directly.
    property<&Self::pitch, &Self::setPitch>("pitch");
    METHODS(Ring, Stop);
}
DESCRIBE(Caller, Component) { METHODS(Call); }
DESCRIBE(StateLogger, StateBehaviour) { field<&StateLogger::id>("id"); }

TEST(Animator, FollowsItsTransitions) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", -1, "Arm", false);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    StateLogger::lines.clear();
    f.world.frames(5);
    EXPECT_TRUE(f.animator.currentState().isName("Base Layer.Idle"));
    f.animator.setBool("walks", true);
    f.world.frames(1); // the cross-fade begins
    EXPECT_TRUE(f.animator.isInTransition());
    EXPECT_EQ(f.animator.nextState().name, "Walk");
    f.world.frames(5);
    EXPECT_NEAR(f.armAt(), 0.5f * 1, 1e-3); // half of the walk's position at 0.1 s
    // These 6 frames bring the fade to 0.22 s, past its 0.2 s.
    f.world.frames(6);
    EXPECT_EQ(f.animator.currentState().name, "Walk");
    // Walk is entered when the fade begins, but Idle is left only when it ends, hence the two plus
    // signs in a row.
    EXPECT_EQ(StateLogger::lines, "Idle+Walk+Idle-");
    EXPECT_EQ(f.animator.getInteger("left"), 1);

    f.animator.setBool("walks", false); // the transition has an exit time in the middle of the clip
    // Walk is then at about 0.38 s, still before its exit time of 0.5 s.
    f.world.frames(8);
    EXPECT_EQ(f.animator.currentState().name, "Walk");
    f.world.runUntil([&] { return f.animator.currentState().name == "Idle"; }, 0.3);
    EXPECT_EQ(f.animator.currentState().name, "Idle");

    f.animator.setTrigger("wave"); // the trigger resets itself after one transition
    f.world.frames(1);
    EXPECT_EQ(f.animator.currentState().name, "Wave");
    // Long enough for Wave to end after 1 s. A trigger that was still set would start it again.
    f.world.run(1.2);
    EXPECT_EQ(f.animator.currentState().name, "Idle");
}

TEST(Animator, BlendsTheClipsNextToItsParameter) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("run", 40);
    f.animator.controller = AnimatorController::parse(R"({"parameters": [{"name": "pace"}],
        "layers": [{"states": [{"name": "Move", "blendBy": "pace", "blend": [
            {"clip": {"asset": "clips/idle"}, "at": 0}, {"clip": {"asset": "clips/walk"}, "at": 1},
            {"clip": {"asset": "clips/run"}, "at": 3}]}]}]})",
                                                      "mover");
    // Between two clips the weights are linear: 1.5 is a quarter of the way from 1 to 3, so 10 +
    // 0.25 * 30 = 17.5. Values beyond the first or last clip, -1 and 9, use that clip alone.
    for (auto [pace, far] : {std::pair(-1.0f, 0.0f), {0.25f, 2.5f}, {1, 10}, {1.5f, 17.5f}, {3, 40}, {9, 40}}) {
        f.animator.setFloat("pace", pace);
        // One frame of 0.02 s leads from 0.48 to the middle of the clips, where the arm is at half
        // of `far`.
        f.animator.play("Move", 0, 0.48f);
        f.world.frames(1);
        EXPECT_NEAR(f.armAt(), far / 2, 1e-3f) << pace;
    }
}

TEST(Animator, TransitionsStartAtTheirOffsetAndResetOnlyTheirOwnTriggers) {
    Figure f;
    moves("idle", 0), moves("walk", 10)->length = 2;
    f.animator.controller = AnimatorController::parse(R"({
        "parameters": [{"name": "go", "kind": "Trigger"}, {"name": "halt", "kind": "Trigger"}],
        "layers": [{"states": [
            {"name": "Idle", "clip": {"asset": "clips/idle"},
             "transitions": [{"to": "Walk", "conditions": [{"parameter": "go"}], "duration": 0, "offset": 0.25}]},
            {"name": "Walk", "clip": {"asset": "clips/walk"},
             "transitions": [{"to": "Idle", "conditions": [{"parameter": "halt"}], "duration": 0}]}]}]})",
                                                      "walker");
    // Both triggers are set at once, but the first transition may use up only `go`; `halt` has to
    // survive for the second frame.
    f.animator.setTrigger("go"), f.animator.setTrigger("halt");
    f.world.frames(1);
    EXPECT_EQ(f.animator.currentState().name, "Walk");
    // Walk is entered at a quarter of its clip, and the frame of the transition adds no time to
    // that.
    EXPECT_NEAR(f.animator.currentState().normalizedTime, 0.25f, 1e-4f);
    f.world.frames(1);
    EXPECT_EQ(f.animator.currentState().name, "Idle") << "the second trigger is still set";

    f.animator.play("Walk");
    f.animator.crossFade("Idle", 0.5f); // half of the two seconds of the current state
    // The fade takes 1 s: it still runs at 0.9 s and is over at 1.1 s. Had the 0.5 been taken as
    // seconds, the first check would fail.
    f.world.run(0.9);
    EXPECT_TRUE(f.animator.isInTransition());
    f.world.run(0.2);
    EXPECT_FALSE(f.animator.isInTransition());
}

TEST(Animator, StatesMayReturnToThemselves) {
    Figure f;
    moves("wave", 10, "Arm", false);
    f.animator.controller =
        AnimatorController::parse(R"({"layers": [{"states": [{"name": "Wave", "clip": {"asset": "clips/wave"},
        "transitions": [{"to": "Wave", "exitTime": 1, "duration": 0}]}]}]})",
                                  "waver");
    // The clip doesn't loop, so only the transition can restart it. After 2.5 s the third pass is
    // halfway; without restarts the arm would rest at 10.
    f.world.run(2.5);
    EXPECT_NEAR(f.armAt(), 5, 0.01f);
}

TEST(Animator, HiddenFiguresKeepTheirTimeOrRest) {
    using enum Animator::CullingMode;
    // Each row gives a mode, the arm's position and the state's time after 0.5 s unseen: the first
    // mode moves both, the second only the time, the third neither.
    for (auto [mode, arm, time] :
         {std::tuple(AlwaysAnimate, 5.0f, 0.5f), {CullUpdateTransforms, 0, 0.5f}, {CullCompletely, 0, 0}}) {
        Figure f;
        f.body.add<MeshRenderer>(); // no camera has seen it
        moves("walk", 10);
        f.animator.controller = AnimatorController::parse(
            R"({"layers": [{"states": [{"name": "Walk", "clip": {"asset": "clips/walk"}}]}]})", "walker");
        f.animator.cullingMode = mode;
        f.world.run(0.5);
        EXPECT_NEAR(f.armAt(), arm, 0.01f) << int(mode);
        EXPECT_NEAR(f.animator.currentState().normalizedTime, time, 1e-3f) << int(mode);
    }
}

TEST(Animator, SpeedParameterPlaysForwardsAndBackwards) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", 1);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    f.animator.play("Walk", 0, 0.5f);
    f.animator.setFloat("pace", 0);
    f.world.frames(3);
    EXPECT_FLOAT_EQ(f.animator.currentState().normalizedTime, 0.5f);
    EXPECT_NEAR(f.armAt(), 5, 1e-3);
    // 5 frames at double speed go back by 0.2, from 0.5 to 0.3. The next 10 go back by another
    // 0.4, to -0.1.
    f.animator.setFloat("pace", -2);
    f.world.frames(5);
    EXPECT_NEAR(f.animator.currentState().normalizedTime, 0.3f, 1e-4);
    f.world.frames(10);
    EXPECT_LT(f.animator.currentState().normalizedTime, 0); // tells callers that the clip ran past its start
    f.animator.setFloat("pace", 2);
    f.animator.play("Walk", 0, 0.9f);
    // Adds 0.4 to 0.9. The time isn't wrapped to the range from 0 to 1, although the clip loops.
    f.world.frames(10);
    EXPECT_GT(f.animator.currentState().normalizedTime, 1);
}

TEST(Animator, StandsStillAtSpeedZeroUntilItIsAdvanced) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", 1);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    f.animator.play("Walk");
    f.animator.speed = 0;
    f.world.frames(10);
    EXPECT_NEAR(f.armAt(), 0, 1e-4);
    f.animator.speed = 1;
    // advance() is subject to the speed as well, so the speed is 1 for this call. The following
    // call with 0 must keep the arm at 3.
    f.animator.advance(0.3f);
    f.animator.speed = 0;
    f.animator.advance(0);
    EXPECT_NEAR(f.armAt(), 3, 1e-3);
    f.animator.speed = 1;
    // With unscaled updates, the animator goes on while the world's clock stands still: 5 frames
    // add 0.1 s and move the arm from 3 to 4.
    f.animator.updateMode = Animator::UpdateMode::Unscaled;
    f.world.clock.scale = 0;
    f.world.frames(5);
    EXPECT_NEAR(f.armAt(), 4, 1e-3);
    f.animator.setEnabled(false); // a disabled animator doesn't move the bones
    // An animator that still ran would overwrite this position in the next frame.
    f.arm.setLocalPosition({7, 0, 0});
    f.world.frames(2);
    EXPECT_EQ(f.armAt(), 7);
}

TEST(Animator, LayersOnlyMoveTheBonesInTheirMask) {
    Figure f;
    moves("open", 0, "Arm"), moves("fist", 4, "Arm", false);
    auto point = moves("point", 2, "Arm/Hand", false);
    // The clip also moves the arm, which the layer's mask leaves out; the 9s must never show up.
    point->channels.push_back({.path = "Arm", .times = {0}, .values = {9, 9, 9}});
    f.animator.controller = AnimatorController::parse(R"({
        "parameters": [{"name": "Flex"}],
        "layers": [{"states": [{"name": "Grip", "blendBy": "Flex", "blend": [
                        {"clip": {"asset": "clips/open"}, "at": 0}, {"clip": {"asset": "clips/fist"}, "at": 1}]}]},
                   {"name": "Point", "weight": 0, "mask": ["Hand"], "states": [{"name": "Point", "clip": {"asset": "clips/point"}}]}]})",
                                                      "hand");
    f.animator.setFloat("Flex", 0.5f);
    // The second layer starts with weight 0 in the controller, so it takes part only because of
    // this call.
    f.animator.setLayerWeight(1, 0.25f);
    f.animator.setLayerWeight(0, 0); // the base layer ignores its weight
    f.hand.setLocalPosition({-2, 0, 0});
    f.world.frames(1, 0.02f);
    // After 0.02 s the clip has the hand at 0.04, which is 2.04 away from -2, and a quarter of
    // that is applied.
    EXPECT_NEAR(f.hand.localPosition().x, -2 + 0.25f * 2.04f, 1e-3) << "in the first frame";
    f.world.run(1.1);
    // Half of the fist's 4, as `Flex` is halfway between both clips.
    EXPECT_NEAR(f.armAt(), 2, 1e-3);
    // A quarter of the way from -2 to 2. The layer has to blend with the original pose in each
    // frame; blending with its own last result would creep on towards 2.
    EXPECT_NEAR(f.hand.localPosition().x, -1, 1e-3);
    EXPECT_EQ(f.animator.layerIndex("Point"), 1);
    EXPECT_EQ(f.animator.layerWeight(7), 0);
}

TEST(Animator, OverriddenClipsContinueAtTheSameTime) {
    Figure f;
    auto idle = moves("idle", 0);
    moves("walk", 10), moves("wave", 1);
    auto dance = moves("dance", -10);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    // Keeps Walk from returning to Idle at its exit time, which is reached just when the
    // controller is replaced.
    f.animator.setBool("walks", true);
    f.animator.play("Walk");
    // 25 frames bring Walk to 0.5 s; 5 more after the replacement make 0.6 s, where `dance` has
    // the arm at -6.
    f.world.frames(25);
    auto other = make<OverrideController>(*f.animator.controller);
    other->set("walk", dance);
    f.animator.controller = other;
    f.world.frames(5);
    EXPECT_NEAR(f.armAt(), -6, 0.01); // the state continues at its current time
    // An override of an override keeps the earlier replacements and knows the clips by their original names.
    auto third = make<OverrideController>(*f.animator.controller);
    third->set("idle", dance);
    // One pair for each clip of the original controller, in the order of its states: idle, walk,
    // wave. The last has no replacement.
    ASSERT_EQ(third->pairs().size(), 3u);
    EXPECT_EQ(third->pairs()[0].base, idle);
    EXPECT_EQ(third->pairs()[1].base->name, "walk");
    EXPECT_EQ(third->pairs()[1].replacement, dance);
    EXPECT_FALSE(third->pairs()[2].replacement);
}

// The preset `sanitizers` reports accesses to parts that were moved while they were written.
TEST(ClipPlayer, AnimatedFieldMayPlayAnotherClip) {
    Figure f;
    auto sing = make<Clip>(), dance = moves("dance", 10);
    sing->length = 1;
    sing->channels = {
        {.kind = Channel::Kind::Field, .component = "Bell", .field = "pitch", .times = {0, 1}, .values = {0, 1}}};
    // Gives `dance` ten channels against the single one of `sing`, so that storage for bound
    // channels has to grow while the pitch is being written.
    for (int i = 0; i < 9; ++i) {
        std::string leg = "Leg" + std::to_string(i);
        f.world.create(leg, &f.body);
        dance->channels.push_back({.path = leg, .times = {0, 1}, .values = {0, 0, 0, 5, 0, 0}});
    }
    ClipPlayer& player = f.body.add<ClipPlayer>();
    player.addClip(*sing, "sing");
    player.addClip(*dance, "dance");
    // Starts the other clip and advances it to 0.5 s from within the setter that `sing` is
    // calling.
    f.body.add<Bell>().atChange = [&] {
        player.play("dance");
        player.advance(0.5f);
    };
    player.play("sing");
    f.world.frames(6);
    // `dance` has 0.5 s from the callback plus part of the 6 frames, so about 0.6 s: 6 for the
    // arm, and 3 for the last leg, whose channel was added last.
    EXPECT_NEAR(f.armAt(), 6, 0.5f);
    EXPECT_NEAR(f.body.child("Leg8")->localPosition().x, 3, 0.25f);
}

TEST(Animator, AnimatedFieldMayChangeTheController) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", 1);
    moves("idle", 0)->channels.push_back(
        {.kind = Channel::Kind::Field, .component = "Bell", .field = "loudness", .times = {0, 1}, .values = {0, 1}});
    f.animator.controller = AnimatorController::parse(walker, "walker");
    // Replaces the controller while one of its clips is writing `loudness`. The new one is parsed
    // from the same text, so only its identity differs.
    f.body.add<Bell>().atChange = [&] {
        f.animator.controller = AnimatorController::parse(walker, "walker 2");
        f.animator.play("Walk");
    };
    f.world.frames(11);
    EXPECT_TRUE(f.animator.currentState().isName("Walk"));
    EXPECT_NEAR(f.armAt(), 1.6f, 0.5f);
}

// A script may replace the controller, destroy the previous one, or change its states, while they are playing.
TEST(Animator, ContinuesWhenScriptsChangeItsController) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", 1), moves("dance", -10);
    auto base = AnimatorController::parse(walker, "walker");
    Vm vm;
    vm.setGlobal("animator", Value(f.animator));
    auto first = make<OverrideController>(*base), second = make<OverrideController>(*base);
    f.animator.controller = first;
    f.animator.setBool("walks", true);
    f.animator.play("Walk");
    f.world.frames(25);
    vm.setGlobal("second", Value(second));
    // The first controller is destroyed right after it was replaced, before another frame could
    // let go of its states or clips.
    vm.run("local first = animator.controller animator.controller = second engine.Destroy(first)");
    f.world.frames(5);
    // 30 frames in total, across the replacement: Walk is at 0.6 s.
    EXPECT_NEAR(f.armAt(), 6, 0.01);

    vm.setGlobal("base", Value(base));
    // Adds 20 states to the list that the playing override is based on, so the list may move in
    // memory while one of its states is current. The animator also has to find the new states by
    // name.
    vm.run(R"(local states = base.layers[1].states
              for i = 1, 20 do states:add({name = "Dance" .. i, clip = engine.Load("clips/dance", engine.Clip)}) end
              animator:Play("Dance20"))");
    // 10 frames make 0.2 s of `dance`, which puts the arm at -2.
    f.world.frames(10);
    EXPECT_NEAR(f.armAt(), -2, 0.01);
    EXPECT_TRUE(f.animator.currentState().isName("Dance20"));
}

TEST(Animator, ClipsCallMethodsAndAnimateFields) {
    Figure f;
    Bell& bell = f.body.add<Bell>();
    auto clip = moves("idle", 0);
    // An event has a time, a method and a value. No component has a method `Sneeze`, which must
    // end in a message in the log and not in an error.
    clip->events = {{0, "Ring", "ding"}, {0.5f, "Stop", {}}, {0.7f, "Sneeze", {}}};
    clip->channels.push_back(
        {.kind = Channel::Kind::Field, .component = "Bell", .field = "loudness", .times = {0, 1}, .values = {0, 1}});
    // A flag can't be interpolated: with steps, the hand is active until 0.5 s and then inactive
    // until the clip starts over.
    clip->channels.push_back({.path = "Arm/Hand",
                              .kind = Channel::Kind::Field,
                              .field = "active",
                              .between = Channel::Between::Step,
                              .times = {0, 0.5f},
                              .values = {1, 0}});
    // Not played here, but the controller refers to both, and parsing fails if a clip is missing.
    moves("walk", 1), moves("wave", 1);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    f.world.frames(26);
    EXPECT_EQ(bell.rung, "ding.");
    EXPECT_NEAR(bell.loudness, 0.52f, 1e-3);
    // One notification per frame, not one per channel.
    EXPECT_EQ(bell.changes, 26);
    EXPECT_FALSE(f.hand.isActive());
    // Reaches 1.06 s: the clip starts over, so the event at 0 fires again and the hand is active
    // again, while 0.7 s was passed only once.
    f.world.frames(27);
    EXPECT_EQ(bell.rung, "ding.ding");
    EXPECT_TRUE(f.hand.isActive());
    EXPECT_EQ(f.world.logged("Sneeze"), 1u);
}

TEST(Animator, EventsAtTheEndOfAStateFireBeforeItIsLeft) {
    Figure f;
    Bell& bell = f.body.add<Bell>();
    moves("idle", 0), moves("walk", 1);
    // Both events fall into the last frame before the exit time of 1, one of them exactly on it.
    // The frame that leaves the state has to fire them first, in order.
    moves("wave", 1, "Arm", false)->events = {{0.995f, "Ring", "hi"}, {1, "Stop", {}}};
    f.animator.controller = AnimatorController::parse(walker, "walker");
    f.animator.setTrigger("wave");
    f.world.run(1.5);
    EXPECT_EQ(f.animator.currentState().name, "Idle");
    EXPECT_EQ(bell.rung, "hi.");
}

// The states take 1, 0.35 and 0.2 s. The last one could be left after 0.05 s, but only when its fade has ended.
TEST(Animator, StatesAndEventsFollowEachOtherAtEveryFrameRate) {
    // A lasts 1 s. B is left at 0.35 s, but plays on during the fade of 0.2 s, so it reaches 0.55
    // s: its event at 0.5 s fires, the one at 0.6 s doesn't. C plays at double speed and gets to
    // 0.4 in these 0.2 s, which includes 0.35 but not 0.5.
    constexpr double cycle = 1.55;
    for (int rate : {15, 30, 72, 90, 144}) {
        // The pause is a single long frame. One of 3.2 s spans more than two whole cycles, whose
        // transitions and events must all happen within it.
        for (double pause : {0.0, 1.0, 3.2}) {
            Figure f;
            Bell& bell = f.body.add<Bell>();
            moves("idle", 0, "Arm", false)->events = {{0, "Ring", "a"}, {1, "Ring", "b"}};
            moves("walk", 0)->events = {{0, "Ring", "c"}, {0.5f, "Ring", "d"}, {0.6f, "Ring", "late"}};
            moves("wave", 0, "Arm", false)->events = {{0, "Ring", "e"}, {0.35f, "Ring", "f"}, {0.5f, "Ring", "late"}};
            f.animator.controller = AnimatorController::parse(R"({"layers": [{"states": [
                {"name": "A", "clip": {"asset": "clips/idle"}, "transitions": [{"to": "B", "exitTime": 1, "duration": 0}]},
                {"name": "B", "clip": {"asset": "clips/walk"}, "transitions": [{"to": "C", "exitTime": 0.35, "duration": 0.2}]},
                {"name": "C", "clip": {"asset": "clips/wave"}, "speed": 2, "transitions": [{"to": "A", "exitTime": 0.1, "duration": 0}]}]}]})",
                                                              "cycle");
            double seconds = 0;
            auto frame = [&](double length) {
                f.animator.advance(float(length));
                seconds += length;
            };
            // A frame without length enters the first state, so that `seconds` and the animator's
            // time both start at 0.
            f.world.frames(1, 0);
            while (seconds < 4) frame(1.0 / rate);
            if (pause > 0) frame(pause);
            while (seconds < 10 * cycle + 0.5) frame(1.0 / rate);
            SCOPED_TRACE(format("{0} frames per second, a pause of {1} s", rate, pause));
            EXPECT_EQ(f.animator.currentState().name, "A");
            // After ten cycles, or 15.5 s, A is entered again. The rest of the time must be in A
            // without loss, so errors of single transitions may not add up.
            EXPECT_NEAR(f.animator.currentState().normalizedTime, seconds - 10 * cycle, 1e-3);
            // Compares how often each event fired, regardless of order. A has begun eleven times
            // but ended only ten, which gives one more "a" than "b".
            std::sort(bell.rung.begin(), bell.rung.end());
            EXPECT_EQ(bell.rung, "aaaaaaaaaaabbbbbbbbbbccccccccccddddddddddeeeeeeeeeeffffffffff");
        }
    }
}

TEST(Clip, RotatesEvenlyBetweenKeys) {
    Quaternion far = euler(0, 160, 0);
    Channel turn{.kind = Channel::Kind::Rotation,
                 .times = {0, 1},
                 .values = {0, 0, 0, 1, -far.x, -far.y, -far.z, -far.w}}; // the same rotation as a negated quaternion
    // Mixing the components and normalizing would give about 34.5 degrees at 0.25, not 40. The
    // negated key must not send the rotation the long way round either.
    for (float at : {0.25f, 0.5f, 0.75f}) {
        Vector4 q = turn.at(at);
        // A channel stores x, y, z, w, while the constructor takes w first.
        EXPECT_NEAR(angle(normalized(Quaternion(q.w, q.x, q.y, q.z)), noRotation), 160 * at, 0.1f);
    }
}

TEST(Animator, ErrorsInContentNameTheirLocation) {
    moves("idle", 0);
    // Pairs a faulty controller with a part of the message that it must cause, so that the rest of
    // the wording can change.
    struct {
        const char *json, *says;
    } cases[] = {
        {R"({"layers": [{"states": [{"name": "A", "transitions": [{"to": "B"}]}]}]})", "there is no state B"},
        {R"({"layers": [{"states": [{"name": "A", "speedParameter": "pace"}]}]})", "there is no parameter pace"},
        {R"({"layers": [{"states": [{"name": "A", "behaviours": [{"type": "Bell"}]}]}]})",
         "layers/0/states/0/behaviours/0: there is no state behaviour Bell"},
        {R"({"layers": [{"states": [{"name": "A", "behaviours": [{"type": "StateLogger", "ink": 1}]}]}]})",
         "StateLogger has no such field"},
        {R"({"layers": [{"states": [{"name": "A", "clip": {"asset": "clips/lost"}}]}]})", "clips/lost"},
        {R"({"layers": [{"states": []}]})", "a layer needs at least one state"},
    };
    for (auto& c : cases) {
        try {
            AnimatorController::parse(c.json, "test");
            // Reached only if the parser accepts the text. It records the failure without leaving
            // the loop, so the other cases are still tried.
            ADD_FAILURE() << c.json;
        } catch (const Error& error) {
            EXPECT_NE(std::string(error.what()).find(c.says), std::string::npos) << error.what();
        }
    }
}

TEST(Animator, CanBeControlledByScripts) {
    Figure f;
    moves("idle", 0), moves("walk", 10), moves("wave", 1);
    f.animator.controller = AnimatorController::parse(walker, "walker");
    Vm vm;
    vm.setGlobal("body", Value(f.body));
    // `animator` is a global on purpose, because the later calls of run() use it too. The unknown
    // parameter `flies` only logs a message: the lines after it still have to run. A hash is
    // accepted in place of a parameter's name.
    vm.run(R"(
        animator = body:GetComponent("engine.Animator")
        animator:SetBool("walks", true)
        animator:SetBool("flies", true)
        animator:SetInteger(engine.Animator.StringToHash("left"), 4)
        animator:Play("Wave")
    )");
    EXPECT_TRUE(f.animator.getBool("walks"));
    EXPECT_EQ(f.animator.getInteger("left"), 4);
    EXPECT_EQ(vm.run("return animator:GetCurrentState().name"), Value("Wave"));
    EXPECT_EQ(f.world.logged("flies"), 1u);
    // Changes the controller while it is in use: the only transition from any state now leads to a
    // state that doesn't exist.
    vm.run("animator.controller.layers[1].fromAny[1].to = 'Swim' animator:SetTrigger('wave')");
    f.world.frames(3); // a transition to an unknown state is skipped
    EXPECT_EQ(vm.run("return animator:GetCurrentState().name"), Value("Wave"));
    // One message, not one for each of the three frames.
    EXPECT_EQ(f.world.logged("Swim"), 1u);
}

TEST(ClipPlayer, FadesFromOneClipToTheNext) {
    Figure f;
    f.animator.setEnabled(false);
    ClipPlayer& player = f.body.add<ClipPlayer>();
    // The clip in `clip` plays without a call of play(); the others have to be started by name.
    player.clip = moves("sway", 1);
    player.clips = {moves("sit", 10, "Arm", false)};
    f.world.frames(10);
    EXPECT_NEAR(f.armAt(), 0.2f, 1e-3);
    EXPECT_TRUE(player.crossFade("sit", 0.2f));
    f.world.frames(5);
    // Halfway through the fade, half of sway's 0.3 and half of sit's 1 add up to 0.65. The old
    // clip keeps moving while it fades.
    EXPECT_NEAR(f.armAt(), 0.5f * 1 + 0.5f * 0.3f, 1e-3);
    f.world.frames(10);
    // The fade has ended, so `sit` alone counts, at 0.3 s.
    EXPECT_NEAR(f.armAt(), 3, 1e-3);
    EXPECT_FALSE(player.isPlaying("sway"));
    f.world.run(1);
    EXPECT_FALSE(player.isPlaying());
    EXPECT_NEAR(f.armAt(), 10, 1e-3); // the arm stays in the last pose
    // An unknown name is reported through the result.
    EXPECT_FALSE(player.play("fly"));
}

TEST(ClipPlayer, FiresEventsAtBothEndsForwardsAndBackwards) {
    Figure f;
    f.animator.setEnabled(false);
    Bell& bell = f.body.add<Bell>();
    auto clip = moves("press", 1, "Arm", false);
    clip->events = {{.time = 0, .call = "Ring", .value = "a"},
                    {.time = 0.5f, .call = "Ring", .value = "b"},
                    {.time = 1, .call = "Ring", .value = "c"}};
    ClipPlayer& player = f.body.add<ClipPlayer>();
    player.clip = clip;
    // Played backwards, a clip starts at its end, so "c" comes first. A loop passes the end and
    // the start at the same moment and fires both: "abc", then "ab" up to 1.9 s. At speed -30 a
    // frame covers 0.6 s, so "c" and "b" share the first frame, and no event may be lost or
    // repeated.
    struct {
        float speed;
        bool loops;
        double seconds;
        const char* rung;
        float armAt;
    } cases[] = {{1, false, 1.5, "abc", 1},
                 {-1, false, 1.5, "cba", 0},
                 {1, true, 1.9, "abcab", 0.9f},
                 {-1, true, 1.9, "cbacb", 0.1f},
                 {-30, false, 0.1, "cba", 0}};
    for (auto& c : cases) {
        clip->loops = c.loops;
        player.speed = c.speed;
        player.play();
        f.world.run(c.seconds);
        // Empties the record for the next case.
        EXPECT_EQ(std::exchange(bell.rung, {}), c.rung) << c.speed << c.loops;
        EXPECT_NEAR(f.armAt(), c.armAt, 1e-3) << c.speed << c.loops;
        EXPECT_EQ(player.isPlaying(), c.loops);
        // The looping cases would otherwise still be playing when the next one begins.
        player.stop();
    }
}

TEST(ClipPlayer, FadeFromAnEndedClipStartsAtItsLastPose) {
    Figure f;
    f.animator.setEnabled(false);
    ClipPlayer& player = f.body.add<ClipPlayer>();
    player.clips = {moves("sit", 1, "Arm", false), moves("stand", 0, "Arm")};
    player.play("sit");
    // Leaves `sit` 0.1 s before its end, so it is over after a quarter of the fade.
    f.world.run(0.9);
    player.crossFade("stand", 0.4f); // "sit" ends during the fade
    float before = f.armAt();
    for (int i = 0; i < 25; ++i) {
        f.world.frames(1);
        // The fade itself moves the arm by about 0.05 per frame. If the ended clip dropped out or
        // went back to its start, the arm would jump by about 0.75.
        EXPECT_LT(std::abs(f.armAt() - before), 0.08f) << i;
        before = f.armAt();
    }
    EXPECT_NEAR(before, 0, 1e-3);
}

TEST(ClipPlayer, InterruptedFadeContinuesFromTheCurrentPose) {
    Figure f;
    f.animator.setEnabled(false);
    ClipPlayer& player = f.body.add<ClipPlayer>();
    auto raised = moves("raise", 1);
    // Holds the arm at 1 for the whole clip, so any movement comes from the fades.
    raised->channels[0].values = {1, 0, 0, 1, 0, 0};
    player.clips = {moves("rest", 0), raised};
    player.play("rest");
    f.world.run(0.1);
    float before = f.armAt();
    for (int i = 0; i < 40; ++i) {
        if (i % 10 == 0) player.crossFade(i % 20 ? "rest" : "raise", 0.4f); // starts halfway through the previous fade
        f.world.frames(1);
        // A fade that began at the full pose of either clip, not at the current mixture, would
        // jump by about 0.5 here.
        EXPECT_LT(std::abs(f.armAt() - before), 0.08f) << i;
        before = f.armAt();
    }
}

TEST(Timeline, NewTimelineStartsAtItsBeginningAndCanPlayBackwards) {
    Figure f;
    Bell& bell = f.body.add<Bell>();
    auto brief = make<Timeline>(), lengthy = make<Timeline>();
    brief->items = {{.start = 0, .clip = moves("nod", 1, "Arm", false)}};
    lengthy->length = 3;
    lengthy->items = {{.start = 0, .call = "Ring", .value = "a"}, {.start = 2.5f, .call = "Ring", .value = "b"}};
    TimelinePlayer& player = f.body.add<TimelinePlayer>();
    int stops = 0;
    player.onStopped.add([&](TimelinePlayer*) { ++stops; });
    player.timeline = brief;
    player.play();
    // The short timeline ends by itself after 1 s, which is the first of the counted stops.
    f.world.run(1.2);
    player.timeline = lengthy;
    player.play();
    f.world.run(0.1);
    // "a" is at 0, so it rings only if the new timeline doesn't continue at the time of the old
    // one.
    EXPECT_EQ(bell.rung, "a");
    f.world.run(3);
    EXPECT_EQ(std::exchange(bell.rung, {}), "ab");
    EXPECT_EQ(stops, 2);
    player.speed = -1;
    // Backwards, play() starts at the end of the 3 s. After 2.9 s only "b" has been passed; "a" at
    // 0 comes with the last step, which also stops the player.
    player.play();
    f.world.run(2.9);
    EXPECT_TRUE(player.isPlaying());
    f.world.run(0.2);
    EXPECT_EQ(bell.rung, "ba");
    EXPECT_FALSE(player.isPlaying());
    EXPECT_EQ(stops, 3);
}

TEST(Timeline, ShowsItsItemsAndRaisesOnStopped) {
    Figure f;
    SceneObject& glass = f.world.create("Glass", &f.body);
    Bell& bell = glass.add<Bell>();
    auto breaks = make<Timeline>();
    // The glass is shown for 0.5 s, the arm moves from 0.2 s on, and the call at 0.4 s goes to the
    // glass, not to the player's own object.
    breaks->items = {{.start = 0, .length = 0.5f, .object = "Glass", .shows = true},
                     {.start = 0.2f, .clip = moves("sway", 1, "Arm", false)},
                     {.start = 0.4f, .object = "Glass", .call = "Ring", .value = "crash"}};
    TimelinePlayer& player = f.body.add<TimelinePlayer>();
    player.timeline = breaks;
    int stops = 0;
    player.onStopped.add([&](TimelinePlayer*) { ++stops; });
    player.play();
    f.world.frames(21);
    EXPECT_EQ(bell.rung, "crash");
    EXPECT_TRUE(glass.isActive());
    // At 0.42 s the clip has run for 0.22 s, because it started at 0.2 s.
    EXPECT_NEAR(f.armAt(), 0.22f, 1e-3);
    f.world.frames(10);
    EXPECT_FALSE(glass.isActive());
    player.setTime(0);
    player.evaluate(); // shows the glass again, but doesn't call `Ring`
    EXPECT_TRUE(glass.isActive());
    EXPECT_EQ(bell.rung, "crash");
    // Enough to play from 0 to the end of the clip at 1.2 s, where the player stops by itself.
    f.world.run(1.3);
    EXPECT_EQ(stops, 1);
    EXPECT_FALSE(player.isPlaying());
    player.play();
    // Stopping by hand raises onStopped as well.
    player.stop();
    EXPECT_EQ(stops, 2);
}

TEST(Timeline, AnObjectIsShownDuringEachOfItsItems) {
    TestWorld world;
    SceneObject &stage = world.create("Stage"), &lamp = world.create("Lamp", &stage);
    TimelinePlayer& player = stage.add<TimelinePlayer>();
    player.timeline = make<Timeline>();
    player.timeline->items = {{.start = 0, .length = 1, .object = "Lamp", .shows = true},
                              {.start = 2, .length = 1, .object = "Lamp", .shows = true}};
    // The times lie in the first item, between both, in the second and after it. At 0.5 s the
    // second item isn't due, but it must not hide what the first one shows.
    for (auto [time, isShown] : {std::pair(0.5f, true), {1.5f, false}, {2.5f, true}, {3.5f, false}}) {
        player.setTime(time);
        player.evaluate();
        EXPECT_EQ(lamp.isActive(), isShown) << time;
    }
}

TEST(Timeline, CallsNothingAgainWhenItHidesItsOwnPlayer) {
    Figure f;
    Bell& bell = f.body.add<Bell>();
    TimelinePlayer& player = f.body.add<TimelinePlayer>();
    player.timeline = make<Timeline>();
    // Without `object`, an item refers to the player's own object, so the player deactivates
    // itself at 0.5 s. "b" at 1 s is then never reached, and "a" must not ring twice.
    player.timeline->items = {{.start = 0, .length = 0.5f, .shows = true},
                              {.start = 0.2f, .call = "Ring", .value = "a"},
                              {.start = 1, .call = "Ring", .value = "b"}};
    player.play();
    f.world.run(2);
    EXPECT_FALSE(f.body.isActive());
    EXPECT_EQ(bell.rung, "a");
}

TEST(Timeline, LastCallMayRestartIt) {
    TestWorld world;
    SceneObject& clock = world.create("Clock");
    Bell& bell = clock.add<Bell>();
    TimelinePlayer& player = clock.add<TimelinePlayer>();
    player.timeline = make<Timeline>();
    // `Play` is the player's own method, called by its last item. The timeline restarts every 0.5
    // s, so "a" rings at 0.2, 0.7 and 1.2 s. As it never comes to rest, onStopped isn't raised.
    player.timeline->items = {{.start = 0.2f, .call = "Ring", .value = "a"}, {.start = 0.5f, .call = "Play"}};
    int stops = 0;
    player.onStopped.add([&](TimelinePlayer*) { ++stops; });
    player.play();
    world.run(1.3);
    EXPECT_EQ(bell.rung, "aaa");
    EXPECT_TRUE(player.isPlaying());
    EXPECT_EQ(stops, 0);
}

TEST(Timeline, CallMayMoveOrStopIt) {
    TestWorld world;
    SceneObject& clock = world.create("Clock");
    Bell& bell = clock.add<Bell>();
    Caller& caller = clock.add<Caller>();
    TimelinePlayer& player = clock.add<TimelinePlayer>();
    player.timeline = make<Timeline>();
    player.timeline->loops = true;
    player.timeline->items = {{.start = 0.2f, .call = "Ring", .value = "a"},
                              {.start = 0.5f, .call = "Ring", .value = "b"},
                              {.start = 1, .call = "Call"},
                              {.start = 1, .call = "Ring", .value = "c"}};
    // At 1 s the call moves the time back to 0.4 s, so "b" rings again at 1.1 s. "c" is due at the
    // same time as the call but stands after it in the list, so it must be dropped.
    caller.act = [&] { player.setTime(0.4f); };
    player.play();
    world.run(1.2);
    EXPECT_EQ(std::exchange(bell.rung, {}), "abb"); // "a" is before the new time
    // The next time 1 s is reached, the call stops the player: neither "c" nor another loop may
    // follow.
    caller.act = [&] { player.stop(); };
    world.run(2);
    EXPECT_EQ(bell.rung, "");
    EXPECT_FALSE(player.isPlaying());
}
