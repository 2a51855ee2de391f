/*
 * Four independent helpers move scrolling content or text. Two act on request: one glides a view
 * until an item is at the upper edge, the other mirrors values between a slider and a scroll bar.
 * The other two run by themselves, on unscaled time that is limited per frame: a routine carries
 * text across its parent, and a per-frame update moves an overlong line along a curve, with its
 * width checked again about every 0.3 seconds.
 */
#include "game/ui/scroll_helpers.h"

#include "engine/ui/layout.h"

using namespace engine;

// --- scrolling to an item

void ScrollViewNevigation::Init() {
    // Only empty references are filled, so parts that were set beforehand are kept and repeated
    // calls don't replace them.
    if (!scrollRect) scrollRect = object().get<ScrollView>();
    auto find = [this](Ref<Rectangle>& part, const char* path) {
        SceneObject* found = part ? nullptr : object().child(path);
        if (found) part = found->getOrAdd<Rectangle>();
    };
    find(viewport, "Viewport");
    find(content, "Viewport/Content");
}

void ScrollViewNevigation::Nevigate(Rectangle* item) {
    Init(); // a script may call this before `onStart`
    if (!item || !scrollRect || !viewport || !content) return;
    relayoutNow(viewport->object()); // texts may have changed
    float hidden = content->size().y - viewport->size().y;
    if (hidden <= 0) return; // the whole content is in view
    auto top = [this](const Rectangle& of) { return scrollRect->object().toLocal(of.worldCorners()[1]).y; };
    Vector2 now = scrollRect->normalizedPosition();
    // Position 1 is the top and 0 the bottom. With 600 units hidden and the item 150 below the
    // view's edge, a position of 1 becomes 1 - 150 / 600 = 0.75. Items near the end can't reach
    // the edge, so the result stops at 0.
    float to = clamp01(now.y - (top(*viewport) - top(*item)) / hidden);
    if (glide) glide->kill();
    scrollRect->StopMovement();
    scrollRect->setHorizontalNormalizedPosition(clamp01(now.x));
    Ref<ScrollView> view = scrollRect;
    glide = tweens::value([view] { return view->verticalNormalizedPosition(); },
                          [view](float y) { view->setVerticalNormalizedPosition(y); }, to, 0.2f);
    glide->target = view;
    glide->unscaled = true; // menus also scroll while the game is paused
}

// The mapping is the same in both directions: a slider at 0.25 puts the bar at 0.75, and that bar
// puts the slider back at 0.25.
void ScrollViewSlider::setScrollView() {
    if (scrollbar && slider) scrollbar->setValue(1 - slider->value());
}
void ScrollViewSlider::setSliderValue() {
    if (slider && scrollbar) slider->setValue(1 - scrollbar->value());
}

// --- moving text

// Texts also move on the pause menu, but don't jump after a slow frame.
static float passedIn(World& world) { return std::min(world.clock.unscaledFrameTime, world.maxFrameTime); }

void ScrollTextEffect::onCreate() { textRectTransform = object().getOrAdd<Rectangle>(); }

void ScrollTextEffect::onStart() {
    if (!parentRectTransform) return logError("Parent RectTransform not assigned!");
    hasStarted = true;
    RepeatScroll();
}

void ScrollTextEffect::onEnable() {
    if (hasStarted) RepeatScroll(); // the movement stopped when the panel was disabled
}

float ScrollTextEffect::GetDuration() {
    // A parent 300 wide at speed 2 gives 300 / 100 / 2 = 1.5 seconds. A result of 0 makes
    // `moveText` wait.
    duration = parentRectTransform && speed != 0 ? parentRectTransform->size().x / 100 / speed : 0;
    return duration;
}

void ScrollTextEffect::RepeatScroll() {
    if (movement) movement->stop();
    if (parentRectTransform) movement = start(moveText());
}

Routine ScrollTextEffect::moveText() {
    for (float passed = 0;; co_await nextFrame()) {
        if (!parentRectTransform || !textRectTransform) co_return;
        float from = parentRectTransform->size().x, to = -textRectTransform->size().x, length = GetDuration();
        // `continue` still reaches the loop's `co_await`, so this checks again in the next frame,
        // with `passed` unchanged.
        if (from <= 0 || length <= 0) continue; // not laid out yet
        textRectTransform->setAnchoredPosition(
            {lerp(from, to, passed / length), textRectTransform->anchoredPosition().y});
        passed = passed >= length ? 0 : passed + passedIn(world());
    }
}

// --- text that is too long

static Curve defaultCurve() { return Curve({{0, 0}, {2, 1}, {3, 1}, {5, 0}, {6, 0}}); }
TextScroll::TextScroll() : curve(defaultCurve()) {}

void TextScroll::onStart() {
    rectTransform = object().getOrAdd<Rectangle>();
    content = object().inChildren<Label>();
    if (!content) return;
    contentTransform = content->rectangle();
    content->object().getOrAdd<SizeFitter>().horizontalFit = SizeFitter::Fit::PreferredSize;
    content->setWraps(false);
    // Alignments count in rows of three: the remainder is the column, with 1 for the middle. It is
    // remembered here because `SetTextDirection` overwrites the column.
    isCentered = int(content->alignment()) % 3 == 1;
    rectMask2D = object().get<RectMask>();
    fulltime = curve.endTime();
}

void TextScroll::onFrame() {
    if (!content) return;
    float passed = passedIn(world());
    updatetime += passed;
    if (updatetime >= 0.3f) {
        TextReset();
        updatetime = 0;
    }
    if (!scrolling) return;
    flowtime += passed;
    // The text moves towards the side where it starts, which brings its hidden end into the box.
    float displacement = content->rightToLeft() ? distance : -distance;
    contentTransform->setAnchoredPosition(
        {clamp01(curve.evaluate(flowtime)) * displacement, contentTransform->anchoredPosition().y});
    if (flowtime >= fulltime) flowtime = 0;
}

void TextScroll::anchorAt(Vector2 at) {
    contentTransform->setPivot(at);
    contentTransform->setAnchors(at, at);
}

void TextScroll::TextReset() {
    if (!content) return;
    float width = content->preferredWidth(), room = rectTransform->size().x;
    if (contentTransform->size().x != width) contentTransform->setSize(0, width);
    auto put = [this](float x) { contentTransform->setAnchoredPosition({x, contentTransform->anchoredPosition().y}); };
    if (width < room) {
        if (std::exchange(scrolling, false)) {
            if (isCentered) {
                content->setAlignment(Alignment(int(content->alignment()) / 3 * 3 + 1));
                anchorAt({0.5f, 0.5f});
            }
            if (rectMask2D) rectMask2D->softness = Vector2(0);
        }
        return put(0);
    }
    // A line of 500 in a box of 300 gives a distance of 200. While that stays the same, the
    // repeated check must not restart the movement; a new distance starts it from the beginning.
    if (std::exchange(distance, width - room) == width - room && scrolling) return;
    if (!std::exchange(scrolling, true)) SetTextDirection(); // if it is already scrolling, only its text has changed
    flowtime = 0;
    if (rectMask2D) rectMask2D->softness = {float(softness), 0};
}

// Pins the start of the line to the matching edge of the box, so that position 0 shows its
// beginning and the excess lies past the other edge. An alignment of 4 becomes 3, or 5 for text
// from the right.
void TextScroll::SetTextDirection() {
    if (!content) return;
    bool fromRight = content->rightToLeft();
    content->setAlignment(Alignment(int(content->alignment()) / 3 * 3 + (fromRight ? 2 : 0)));
    anchorAt({fromRight ? 1 : 0, 0.5f});
}

DESCRIBE(ScrollViewNevigation, Component) {
    FIELDS(scrollRect, viewport, content, targetPort, pos);
    METHODS(Nevigate);
}

DESCRIBE(ScrollViewSlider, Component) {
    FIELDS(scrollbar, slider);
    METHODS(setScrollView, setSliderValue);
}

DESCRIBE(ScrollTextEffect, Component) {
    FIELDS(parentRectTransform, textRectTransform, speed, duration);
    METHODS(RepeatScroll, GetDuration);
}

DESCRIBE(TextScroll, Component) {
    FIELDS(softness, curve);
    METHODS(TextReset, SetTextDirection);
}
