/*
 * Shows a value as its distance from the middle of a slider, and enlarges the handle while it is
 * in use. `refresh` derives the two side sliders, the fill and the handle's place from the same
 * normalized value. The animator gets its state from pointer events. For a hand it also compares
 * the object being dragged in each frame, and so notices the end of a drag without a release
 * event.
 */
#include "game/ui/zer_arur_slider.h"

using namespace engine;

void ZerArurSlider::onCreate() {
    SliderBase::onCreate();
    for (auto& side : {leftFill, rightFill})
        if (side) side->setValue(0);
}

void ZerArurSlider::SetDirection(SliderDirection direction, bool includeRectLayouts) {
    // Read before the change, because both comparisons below need the old direction.
    SliderDirection former = this->direction();
    if (direction != former) setDirection(direction);
    if (!includeRectLayouts) return;
    auto& rectangle = object().getOrAdd<Rectangle>();
    // Turning between horizontal and vertical swaps the axes; a change of the reversal mirrors
    // along the new axis. Both can happen in one call.
    if (axisOf(direction) != axisOf(former)) rectangle.flipAxes(true, true);
    if (isReversed(direction) != isReversed(former)) rectangle.flipAlong(axisOf(direction), true, true);
}

static void setAnchors(Rectangle& rectangle, Vector2 min, Vector2 max) {
    rectangle.driven |= Rectangle::Anchors;
    rectangle.setAnchors(min, max);
}

void ZerArurSlider::refresh() {
    constexpr float middle = 0.5f;
    float fraction = normalizedValue();
    bool isRight = fraction > middle;
    // Doubles the distance from the middle, so each side runs from 0 to 1. A fraction of 0.8 gives
    // 0.6 on the right and 0 on the left, 0.25 gives 0.5 on the left, and exactly 0.5 leaves both
    // at 0.
    if (leftFill) leftFill->setValue(isRight ? 0 : (middle - fraction) * 2);
    if (rightFill) rightFill->setValue(isRight ? (fraction - middle) * 2 : 0);

    float end = isRight ? 1 : middle;
    // The slider's own rectangle is left out, since new anchors would move the whole slider.
    if (fill && fill != object().get<Rectangle>()) {
        auto* image = fill->object().get<Image>();
        Vector2 min{middle, 0}, max{end, 1};
        if (image && image->type() == Image::Type::Filled) image->setFillAmount(fraction);
        else if (theDirection == SliderDirection::LeftToRight) max.x = fraction;
        else if (theDirection == SliderDirection::BottomToTop) max.y = fraction;
        else if (theDirection == SliderDirection::RightToLeft) min.x = 1 - fraction;
        else min.y = 1 - fraction;
        setAnchors(*fill, min, max);
    }
    if (handle && handle != object().get<Rectangle>()) {
        // In a reversed direction, 0.2 puts the handle at 0.8.
        float place = isReversed(theDirection) ? 1 - fraction : fraction;
        if (axisOf(theDirection) == 0) setAnchors(*handle, {place, 0}, {place, 1});
        else setAnchors(*handle, {middle, place}, {end, place});
    }
}

// --- the handle

void ZerArurSliderAnimator::onStart() {
    rectTransform = object().get<Rectangle>();
    SceneObject* handle = object().child("Handle Slide Area/Handle");
    Handle = handle ? handle->get<Rectangle>() : nullptr;
    SceneObject* pointers = world().find("Boot/EventSystemManager");
    vRUISystem = pointers ? pointers->get<Hestan::VRUISystem>() : nullptr;
}

void ZerArurSliderAnimator::onDisable() { // a closed panel isn't notified when the pointer leaves
    isdragging = false;
    // Resets the size only if the handle was enlarged.
    if (isLarge) show(false);
}

void ZerArurSliderAnimator::show(bool large) {
    isLarge = large;
    if (Handle) Handle->setSizeDelta({large ? 64 : 40, 0});
    if (rectTransform) rectTransform->setSizeDelta({338, 32});
}

void ZerArurSliderAnimator::OnPointerEnter(PointerEvent&) {
    if (!isdragging) show(true);
}

void ZerArurSliderAnimator::OnPointerExit(PointerEvent& data) {
    if (vRUISystem && vRUISystem->DraggingObject == object()) OnPointerDown(data); // a hand's drag sends no press
    if (!isdragging) show(false);
}

void ZerArurSliderAnimator::OnPointerDown(PointerEvent&) {
    isdragging = true;
    // Still null if the drag hasn't begun; `onFrame` then fills it in.
    releasObj = vRUISystem ? vRUISystem->DraggingObject : nullptr;
    show(true);
}

void ZerArurSliderAnimator::OnPointerUp(PointerEvent&) {
    isdragging = false;
    show(false);
}

void ZerArurSliderAnimator::onFrame() {
    if (!isdragging || !vRUISystem) return;
    if (!releasObj) releasObj = vRUISystem->DraggingObject; // the drag begins a little after the press
    // Before a drag begins both are null, so a plain press stays active until `OnPointerUp`.
    // Afterwards any change of the dragged object counts as the release.
    if (vRUISystem->DraggingObject == releasObj) return;
    isdragging = false;
    show(false);
}

DESCRIBE(ZerArurSlider, engine::SliderBase) {
    FIELDS(leftFill, rightFill);
    PROPERTIES(stepSize);
    METHODS(SetDirection);
}

DESCRIBE(ZerArurSliderAnimator, engine::Component) {
    FIELDS(Handle, rectTransform);
    // Belongs to a running drag, like `releasObj`, and so isn't stored.
    field<&Self::isdragging>("isdragging").isStored = false;
    FIELDS(vRUISystem);
    field<&Self::releasObj>("releasObj").isStored = false;
}
