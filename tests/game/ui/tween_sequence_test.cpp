/*
 * Plays tween sequences on a test canvas and compares the animated values with ones worked out by
 * hand at chosen times. The fixture pastes the JSON of the steps into a panel template, then a
 * test starts the sequence and moves time on with world.run. Steps that give no duration last one
 * second here, and the run times rely on it: 0.5 is half-way, 1.1 is just past the end. Other
 * tests add the component to a button in code and drive it with the pointer. The last test needs
 * no sequence and checks helpers that change or convert coordinates.
 */
#include "engine/reflect/help.h"
#include "game/scripts/scene_object_extension.h"
#include "game/ui/tween_sequence.h"
#include "game/ui/ui_extension.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

struct Tweens : testing::Test {
    PanelWorld world;
    // Creates a panel with a child "Thing" that has all components which can be animated.
    TweenSequence& createSequence(const std::string& fields) {
        // The fields land right after a comma and before the closing brace of the component, so
        // they must be at least one JSON member and must not end with a comma.
        auto made = Template::parse(
            R"({"name": "Panel", "components": [{"type": "engine.Rectangle"}, {"type": "TweenSequence", )" + fields +
                R"(}],
            "children": [{"name": "Thing", "components": [{"type": "engine.Rectangle"}, {"type": "engine.Image", "imageType": "Filled"},
                {"type": "engine.CanvasGroup"}, {"type": "engine.LayoutElement"}, {"type": "engine.Slider", "maxValue": 1000}]}]})",
            "panel");
        SceneObject& panel = made->instantiate(world, &world.canvas.object());
        animated = panel.child("Thing");
        return *panel.get<TweenSequence>();
    }
    // The child that the steps refer to as "Thing". Each createSequence call points it at the
    // child of the newest panel.
    Ref<SceneObject> animated;
};

// Checks each kind of animation at its start, half-way and at its end.
TEST_F(Tweens, EveryKindAnimatesFromItsStartToItsEndValue) {
    // The row number is used as the number of the AnimationKind, so the rows must stay in the
    // order of that enumeration. A new kind needs its row at the same place.
    struct {
        // The engine component that the step refers to; an empty name stands for the scene object
        // itself.
        const char* target;
        std::function<Vector4(SceneObject&)> value;
        // How many leading parts of the value are compared. A kind that animates one number uses
        // 1, so just the first number of FromValue and ToValue counts for it.
        int parts;
    } kinds[] = {
        {"", [](auto& o) { return Vector4(o.position(), 0); }, 3},
        {"", [](auto& o) { return Vector4(o.position().x); }, 1},
        {"", [](auto& o) { return Vector4(o.position().y); }, 1},
        {"", [](auto& o) { return Vector4(o.position().z); }, 1},
        {"", [](auto& o) { return Vector4(o.localPosition(), 0); }, 3},
        {"", [](auto& o) { return Vector4(o.localPosition().x); }, 1},
        {"", [](auto& o) { return Vector4(o.localPosition().y); }, 1},
        {"", [](auto& o) { return Vector4(o.localPosition().z); }, 1},
        {"", [](auto& o) { return Vector4(o.localScale(), 0); }, 3},
        {"", [](auto& o) { return Vector4(o.localScale().x); }, 1},
        {"", [](auto& o) { return Vector4(o.localScale().y); }, 1},
        {"", [](auto& o) { return Vector4(o.localScale().z); }, 1},
        {"", [](auto& o) { return Vector4(o.eulerAngles(), 0); }, 3},
        {"", [](auto& o) { return Vector4(o.localEulerAngles(), 0); }, 3},
        {"Rectangle", [](auto& o) { return Vector4(o.template get<Rectangle>()->anchoredPosition(), 0, 0); }, 2},
        {"Rectangle", [](auto& o) { return Vector4(o.template get<Rectangle>()->anchoredPosition().x); }, 1},
        {"Rectangle", [](auto& o) { return Vector4(o.template get<Rectangle>()->anchoredPosition().y); }, 1},
        {"Rectangle", [](auto& o) { return Vector4(o.localPosition().z); }, 1},
        {"Rectangle", [](auto& o) { return Vector4(o.template get<Rectangle>()->anchoredPosition3D(), 0); }, 3},
        {"Image",
         [](auto& o) {
             Color c = o.template get<Image>()->color();
             return Vector4(c.r, c.g, c.b, c.a);
         },
         4},
        {"Image", [](auto& o) { return Vector4(o.template get<Image>()->color().a); }, 1},
        {"CanvasGroup", [](auto& o) { return Vector4(o.template get<CanvasGroup>()->alpha); }, 1},
        {"Image", [](auto& o) { return Vector4(o.template get<Image>()->fillAmount()); }, 1},
        {"LayoutElement",
         [](auto& o) { return Vector4(UIExtension::GetFlexibleSize(*o.template get<LayoutElement>()), 0, 0); }, 2},
        {"LayoutElement",
         [](auto& o) { return Vector4(UIExtension::GetMinSize(*o.template get<LayoutElement>()), 0, 0); }, 2},
        {"LayoutElement",
         [](auto& o) { return Vector4(UIExtension::GetPreferredSize(*o.template get<LayoutElement>()), 0, 0); }, 2},
        {"Rectangle", [](auto& o) { return Vector4(o.template get<Rectangle>()->sizeDelta(), 0, 0); }, 2},
        {"Slider", [](auto& o) { return Vector4(o.template get<Slider>()->value()); }, 1},
    };
    // Stops the test if a kind was added without a row here, since the rows would no longer cover
    // the enumeration.
    ASSERT_EQ(std::size(kinds), enumerationOf(typeid(AnimationKind))->values.size());
    for (size_t kind = 0; kind < std::size(kinds); ++kind) {
        // For "Image" this gives , "type": "engine.Image" and for an empty target nothing, so the
        // reference then means the object.
        std::string type = *kinds[kind].target ? std::string(R"(, "type": "engine.)") + kinds[kind].target + "\"" : "";
        auto& sequence = createSequence(
            R"("m_Ease": "Linear", "m_Sequence": [{"AnimationType": )" + std::to_string(kind) +
            R"(, "Target": {"ref": "Thing")" + type +
            R"(}, "UseFromValue": true, "FromValue": [0.2, 0.3, 0.4, 0.5], "ToValue": [0.6, 0.5, 0.8, 0.7], "Ease": "Linear"}])");
        // Reads the value through the function in the row, so a kind is checked by its effect on
        // the object and not by the state of the tween.
        auto at = [&](Vector4 wanted, const char* when) {
            Vector4 value = kinds[kind].value(*animated);
            for (int i = 0; i < kinds[kind].parts; ++i) EXPECT_NEAR(value[i], wanted[i], 0.002f) << kind << when << i;
        };
        // The sequence has not been played yet, so these numbers can only come from FromValue
        // being applied when the panel is created.
        at({0.2f, 0.3f, 0.4f, 0.5f}, " before any play, ");
        sequence.Play();
        world.run(0.5);
        // With linear easing the middle is the mean of both ends: 0.2 and 0.6 give 0.4, 0.3 and
        // 0.5 give 0.4, 0.4 and 0.8 give 0.6, 0.5 and 0.7 give 0.6.
        at({0.4f, 0.4f, 0.6f, 0.6f}, " half-way, ");
        world.run(0.6);
        at({0.6f, 0.5f, 0.8f, 0.7f}, " at its end, ");
        // Removes the whole panel with its child, so that panels of earlier kinds don't pile up in
        // the shared world.
        sequence.object().destroyNow();
    }
}

TEST_F(Tweens, FadingInAndOutWorksForwardAndReversed) {
    auto& sequence = createSequence(R"("m_Ease": "Linear", "m_Sequence": [
        {"AnimationType": "Fade", "Target": {"ref": "Thing", "type": "engine.Image"}, "UseFromValue": true, "FromValue": 0, "ToValue": 1, "Ease": "Linear"},
        {"AnimationType": "Fade", "Target": {"ref": "Thing", "type": "engine.Image"}, "UseFromValue": true, "FromValue": 1, "ToValue": 0, "Ease": "Linear"}])");
    auto alpha = [&] { return animated->get<Image>()->color().a; };
    // Both steps set a start value for the same alpha. The expected 0 is that of the first step;
    // the 1 of the second must not overwrite it.
    EXPECT_EQ(alpha(), 0) << "the start value applies before the first play";
    for (bool reverse : {false, true}) {
        reverse ? sequence.PlayReversed() : sequence.PlayForward();
        EXPECT_EQ(alpha(), 0);
        // Two steps of one second go 0, 1, 0. The curve is symmetric, so the same four samples
        // hold in both directions.
        for (float wanted : {0.5f, 1.0f, 0.5f, 0.0f}) {
            world.run(0.5);
            EXPECT_NEAR(alpha(), wanted, 0.03f);
        }
    }
}

TEST_F(Tweens, PlayingReversedGoesBackThroughAllSteps) {
    // The second step has no start value and goes on from the 10 that the first one reaches. The
    // third is joined to the second, so forward play takes two seconds in total.
    auto& sequence = createSequence(R"("m_Ease": "Linear", "m_Sequence": [
        {"AnimationType": "LocalMoveX", "Target": {"ref": "Thing"}, "UseFromValue": true, "FromValue": 0, "ToValue": 10, "Ease": "Linear"},
        {"AnimationType": "LocalMoveX", "Target": {"ref": "Thing"}, "ToValue": 20, "Ease": "Linear"},
        {"AddType": "Join", "AnimationType": "LocalMoveY", "Target": {"ref": "Thing"}, "UseFromValue": true, "FromValue": 5, "ToValue": 6}])");
    sequence.Play();
    world.run(2.1);
    EXPECT_NEAR(animated->localPosition().x, 20, 1e-3f);
    EXPECT_NEAR(animated->localPosition().y, 6, 1e-3f);
    sequence.PlayReversed();
    // Played backwards, the joined step runs alone in the first second (y from 6 to 5), then x
    // goes from 20 to 10 and from 10 to 0 in one second each. After 1.5 seconds x is therefore
    // half-way through the second part, at 15.
    world.run(1.5);
    EXPECT_NEAR(animated->localPosition().y, 5, 1e-3f) << "the joined step comes first now";
    EXPECT_NEAR(animated->localPosition().x, 15, 0.5f);
    // Brings the total to 3.1 seconds, just past the three that the reversed order takes.
    world.run(1.6);
    EXPECT_NEAR(animated->localPosition().x, 0, 1e-3f);
}

TEST_F(Tweens, PlayingAgainEndsThePreviousTween) {
    auto& sequence = createSequence(
        R"("m_Sequence": [{"AnimationType": "ScaleZ", "Target": {"ref": "Thing"}, "UseFromValue": true, "FromValue": [2, 5, 9, 0], "ToValue": 4}])");
    // ScaleZ takes the first number of FromValue, 2, although z is the third coordinate; the 5 and
    // the 9 are ignored.
    EXPECT_EQ(animated->localScale(), Vector3(1, 1, 2));
    sequence.Play();
    // Holds on to the first tween, so that its state can still be asked for after the component
    // has replaced it.
    Keep<Sequence> former = sequence.m_Tween;
    world.run(0.5);
    sequence.PlayReversed();
    EXPECT_FALSE(former->isActive());
    world.run(0.1);
    // The reversed tween starts at 4 and has run for a tenth of its second, so it must still be
    // nearer to 4 than to 2.
    EXPECT_GT(animated->localScale().z, 3);
    sequence.Complete(true);
    // Completing a reversed tween leads to the start value, not to ToValue.
    EXPECT_EQ(animated->localScale().z, 2);
    sequence.Kill();
    EXPECT_FALSE(sequence.m_Tween);
    sequence.m_Sequence.clear();
    // Without steps there is nothing to play: the result is empty, and the Complete call after it
    // must cope with having no tween.
    EXPECT_FALSE(sequence.PlayForward());
    sequence.Complete(true);
}

TEST_F(Tweens, InvalidStepsAreLoggedAndTheOthersPlay) {
    auto& sequence =
        createSequence(R"("m_Sequence": [{"AnimationType": "Fade", "Target": {"ref": "Thing"}, "ToValue": 0},
        {"AnimationType": "ScaleX", "Target": {"ref": "Thing"}, "ToValue": 3, "SpeedBased": true, "DurationOrSpeed": 4}, {"AnimationType": "Move"}])");
    // Step 0 can't fade because its target is a scene object, and step 2 has no target. Both are
    // skipped with a message that gives the index of the step, while step 1 plays.
    sequence.Play();
    EXPECT_EQ(world.logged("No tween for step 0, kind Fade, target engine.SceneObject"), 1u);
    EXPECT_EQ(world.logged("No tween for step 2, kind Move, target null"), 1u);
    world.run(0.55); // a change of 2 at 4 per second
    EXPECT_EQ(animated->localScale().x, 3);
    // The angle is measured the short way round: from 350 to 10 degrees it is 20, not 340.
    EXPECT_NEAR(SequenceAnimation::GetEulerAnglesAngle({0, 350, 0}, {0, 10, 0}), 20, 1e-3f);
}

TEST_F(Tweens, PointersStartATweenOnlyOnEnabledControls) {
    auto& button = world.addControl<Button>("button", {100, 100}, {80, 30});
    auto& sequence = static_cast<TweenSequence&>(button.object().add(classOf<TweenSequence>(), [&](Component& c) {
        auto& made = static_cast<TweenSequence&>(c);
        made.m_PlayType = PlayType::OnPointDown;
        made.m_Sequence.resize(1);
        made.m_Sequence[0].AnimationType = AnimationKind::Scale;
        made.m_Sequence[0].Target = button.object();
        made.m_Sequence[0].ToValue = Vector4(2);
    }));
    int plays = 0, ends = 0;
    sequence.m_OnPlay.add([&] { ++plays; });
    sequence.m_Sequence[0].OnComplete.add([&] { ++ends; });
    world.frames(1);
    button.setInteractable(false);
    // The button is not interactable, so this press must not even create a tween.
    world.click({100, 100});
    EXPECT_FALSE(sequence.m_Tween);
    button.setInteractable(true);
    world.click({100, 100});
    // These listeners join after the tween has started. One is added to the event of the sequence
    // and one to that of its step, hence the 2 expected below.
    int lateEnds = 0;
    for (Event<>* event : {&sequence.m_OnComplete, &sequence.m_Sequence[0].OnComplete})
        event->add([&] { ++lateEnds; }); // while it plays
    world.run(1.1);
    // Of the two clicks just the one on the enabled button counts.
    EXPECT_EQ(plays, 1);
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(lateEnds, 2);
    EXPECT_EQ(button.object().localScale(), Vector3(2));
}

TEST_F(Tweens, AButtonThatIsHiddenUnderThePointerReappearsAsIfThePointerHadLeft) {
    SceneObject& button = world.addControl<Button>("button", {100, 100}, {80, 30}).object();
    button.add(classOf<TweenSequence>(), [&](Component& c) {
        auto& made = static_cast<TweenSequence&>(c);
        made.m_PlayType = PlayType::OnPointExit;
        made.m_Sequence.resize(1);
        made.m_Sequence[0].AnimationType = AnimationKind::Scale;
        made.m_Sequence[0].Target = button;
        made.m_Sequence[0].ToValue = Vector4(1);
    });
    world.frames(1);
    world.moveMouse({100, 100});
    button.setLocalScale(Vector3(2)); // another sequence enlarges it under the pointer
    button.setActive(false);
    // The pointer leaves while the button is inactive, so the exit has to be made up for when it
    // is shown again. Otherwise the button would keep its scale of 2.
    world.moveMouse({500, 500});
    button.setActive(true);
    world.run(1.1);
    EXPECT_EQ(button.localScale(), Vector3(1));
}

TEST_F(Tweens, ListenersAreCalledAlsoAfterTheComponentIsDestroyed) {
    auto& sequence =
        createSequence(R"("m_Sequence": [{"AnimationType": "ScaleX", "Target": {"ref": "Thing"}, "ToValue": 2,
        "OnComplete": [{"target": "Thing", "call": "tag", "value": "Scaled"}]}],
        "m_OnComplete": [{"target": "Thing", "call": "SetActive", "value": false}])");
    // Moves the child out of the panel, as it would otherwise be destroyed together with the
    // sequence below.
    animated->setParent(&world.canvas.object());
    sequence.Play();
    world.run(0.5);
    // Half of the second is left at this point. The tween must finish without its component and
    // then call the listeners of both the step and the sequence.
    sequence.object().destroyNow();
    world.run(0.6);
    EXPECT_EQ(animated->tag(), "Scaled");
    EXPECT_FALSE(animated->isActive());
}

TEST(SceneObjectExtension, ChangesSingleCoordinates) {
    TestWorld world;
    SceneObject& o = world.create("Lamp");
    o.setPosition({1, 2, 3});
    SceneObjectExtension::SetPositionY(o, 5);
    SceneObjectExtension::AddPositionZ(o, -1);
    SceneObjectExtension::AddLocalScaleX(o, 2);
    EXPECT_EQ(o.position(), Vector3(1, 5, 2));
    EXPECT_EQ(o.localScale(), Vector3(3, 1, 1));
    o.setEulerAngles({20, 0, 0});
    // The object is at {1, 5, 2}, so this target differs in height alone and gives no horizontal
    // direction; the rotation has to stay as it was.
    SceneObjectExtension::LookAt2D(o, {1, 100, 2});
    EXPECT_NEAR(o.eulerAngles().x, 20, 1e-3f) << "the target is directly above it";
    // Now the target is 3 further along x. The height is ignored, so the object looks level to the
    // right and its earlier tilt of 20 degrees is gone.
    SceneObjectExtension::LookAt2D(o, {4, 100, 2});
    EXPECT_LT(distance(o.forward(), right), 1e-5f);
    // ToVector2 keeps x and z, here 7 and 9, and ToVector3 puts the given height of 1 between
    // them.
    EXPECT_EQ(SceneObjectExtension::ToVector3(SceneObjectExtension::ToVector2({7, 8, 9}), 1), Vector3(7, 1, 9));
    EXPECT_FALSE(SceneObjectExtension::InScene(o));
}
