/*
 * Drives a slider with the mouse, the keyboard and direct calls, and checks its value, its
 * listeners and the two side sliders that show how far it is from zero. The fixture connects fill,
 * handle and side sliders, and records each notification. The last test covers a ring whose end
 * marker travels along its edge.
 */
#include "game/ui/ring_progress_bar.h"
#include "game/ui/zer_arur_slider.h"
#include "tests/engine/ui/panel_world.h"

using namespace engine;

struct ShapingSlider : testing::Test {
    PanelWorld world;
    ZerArurSlider& slider = world.addControl<ZerArurSlider>("slider", {200, 300}, {200, 20});
    Slider& left = world.addControl<Slider>("left", {50, 100}, {50, 20});
    Slider& right = world.addControl<Slider>("right", {150, 100}, {50, 20});
    // Values passed to onValueChanged, oldest first. Tests clear it after their setup, since a
    // change of the range can notify as well.
    std::vector<float> heard;

    ShapingSlider() {
        slider.leftFill = left, slider.rightFill = right;
        slider.setFillRect(&world.add<Image>("fill", {0, 0}, {0, 0}, &slider.object()).rectangle());
        slider.setHandleRect(&world.add<Image>("handle", {0, 0}, {20, 0}, &slider.object()).rectangle());
        slider.onValueChanged.add([this](float value) { heard.push_back(value); });
        world.frames(1);
    }
};

TEST_F(ShapingSlider, APointerSetsValuesOnBothSidesOfTheMiddle) {
    // The slider spans x from 100 to 300, so x = 150 is a quarter of the way: -50 + 0.25 * 100 =
    // -25. The left slider then shows 25 / 50 = 0.5 and the right one 0. A pointer at 20 is
    // clamped to -50.
    slider.setMaxValue(50);
    slider.setMinValue(-50);
    heard.clear();
    struct {
        float at, value, left, right;
    } points[] = {{150, -25, 0.5f, 0}, {250, 25, 0, 0.5f}, {200, 0, 0, 0}, {300, 50, 0, 1}, {20, -50, 1, 0}};
    world.moveMouse({170, 300}); // beside the handle, which jumps there
    world.pressMouse();
    for (auto& point : points) {
        // The pointer is 50 units above the slider here; a drag that began on it goes on outside.
        world.moveMouse({point.at, 350});
        EXPECT_NEAR(slider.value(), point.value, 1e-3f);
        EXPECT_NEAR(left.value(), point.left, 1e-4f) << point.at;
        EXPECT_NEAR(right.value(), point.right, 1e-4f) << point.at;
        EXPECT_NEAR(heard.back(), point.value, 1e-3f);
    }
    // One notification for the jump to x = 170 at the press, and one for each of the five moves.
    EXPECT_EQ(heard.size(), 6u);
    world.pressMouse(false);

    slider.setWholeNumbers(true);
    // Halves round to the even number, so 2.5 becomes 2, and the arrow key then adds a whole step.
    slider.setValue(2.5f);
    EXPECT_EQ(slider.value(), 2);
    world.strike(Key::RightArrow);
    EXPECT_EQ(slider.value(), 3);
    heard.clear();
    slider.setValue(3);
    slider.SetValueWithoutNotify(-10);
    EXPECT_TRUE(heard.empty());
    // The silent -10 is now below the minimum. Raising it to 0 changes the value, and that is
    // reported once.
    slider.setMinValue(0);
    EXPECT_EQ(heard, std::vector<float>{0});
}

TEST_F(ShapingSlider, ItsDirectionCanBeChanged) {
    slider.setValue(0.75f);
    EXPECT_EQ(slider.fillRect()->anchorMax(), Vector2(0.75f, 1));
    // With true the rectangle turns as well, from 200 by 20 to 20 by 200. With false, below, only
    // the direction changes, and the handle's anchor is mirrored: 1 - 0.75 = 0.25.
    slider.SetDirection(SliderDirection::BottomToTop, true);
    EXPECT_EQ(slider.object().get<Rectangle>()->size(), Vector2(20, 200));
    EXPECT_EQ(slider.handleRect()->anchorMin(), Vector2(0.5f, 0.75f));
    slider.SetDirection(SliderDirection::TopToBottom, false);
    EXPECT_EQ(slider.handleRect()->anchorMin(), Vector2(0.5f, 0.25f));
    world.moveMouse({200, 300});
    world.pressMouse();
    // The slider now reaches from y = 200 to 400 with its maximum at the bottom, so y = 380 gives
    // about 0.1.
    world.moveMouse({200, 380}); // dragging up lowers the value
    EXPECT_LT(slider.value(), 0.2f);
}

TEST_F(ShapingSlider, ItsHandleIsLargeWhileItIsUsed) {
    SceneObject& area = world.create("Handle Slide Area", &slider.object());
    area.add<Rectangle>();
    auto& handle = world.create("Handle", &area).add<Rectangle>();
    slider.object().add<ZerArurSliderAnimator>();
    world.frames(1);
    world.moveMouse({200, 300});
    EXPECT_EQ(handle.sizeDelta().x, 64);
    world.pressMouse();
    // Far outside the slider, but the button is still held. The size falls back to 40 at the
    // release.
    world.moveMouse({250, 500});
    EXPECT_EQ(handle.sizeDelta().x, 64) << "dragged from far away";
    world.pressMouse(false);
    EXPECT_EQ(handle.sizeDelta().x, 40);
}

TEST_F(ShapingSlider, ARingFillsClockwiseFromTheTop) {
    auto& ring = world.addControl<RingProgressBar>("ring", {400, 300}, {100, 100});
    ring.HeadCircle = world.create("head", &world.canvas.object());
    // The head marks the ring's top, 50 units above its centre. A quarter clockwise from there is
    // (50, 0).
    ring.HeadCircle->setLocalPosition(ring.object().localPosition() + Vector3(0, 50, 0));
    ring.EndCircle = world.create("end", &world.canvas.object());
    world.frames(2);
    EXPECT_FALSE(ring.EndCircle->isActive());
    ring.value = 0.25f;
    world.frames(1);
    EXPECT_TRUE(ring.EndCircle->isActive());
    EXPECT_EQ(ring.object().get<Image>()->fillAmount(), 0.25f);
    Vector3 from = ring.EndCircle->localPosition() - ring.object().localPosition();
    EXPECT_LT(distance(Vector2(from), Vector2(50, 0)), 0.2f) << "three o'clock";
    ring.value = 0;
    world.frames(1);
    EXPECT_FALSE(ring.EndCircle->isActive());
}
