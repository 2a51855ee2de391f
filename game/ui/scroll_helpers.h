#pragma once

#include "engine/animation/tween.h"
#include "engine/scene/routine.h"
#include "engine/ui/label.h"
#include "engine/ui/scroll_view.h"

// Scrolls an item to the upper edge of the view.
class ScrollViewNevigation : public engine::Component {
public:
    engine::Ref<engine::ScrollView> scrollRect;
    engine::Ref<engine::Rectangle> viewport, content, targetPort;
    engine::Vector2 pos{0}; // no effect; scripts and content may set it
    void Init();
    void Nevigate(engine::Rectangle* item);
    void onStart() override { Init(); }

private:
    engine::Keep<engine::Tween> glide;
};

// Connects a slider and a scroll bar that run in opposite directions.
class ScrollViewSlider : public engine::Component {
public:
    engine::Ref<engine::ScrollBar> scrollbar;
    engine::Ref<engine::Slider> slider;
    void setScrollView();
    void setSliderValue();
};

// Moves a line of text across its parent, again and again.
class ScrollTextEffect : public engine::Component {
public:
    engine::Ref<engine::Rectangle> parentRectTransform, textRectTransform;
    float speed = 1;
    float duration = 1; // seconds for one pass: the parent's width / 100 / `speed`
    void RepeatScroll();
    float GetDuration();
    void onCreate() override;
    void onStart() override;
    void onEnable() override;

private:
    engine::Routine moveText();
    engine::Keep<engine::RunningRoutine> movement;
    bool hasStarted = false;
};

// Scrolls a line that is too long for its box to its end and back.
class TextScroll : public engine::Component {
public:
    int softness = 0;    // softness of the box's edges while the line scrolls
    engine::Curve curve; // scroll position, 0 to 1, over the time in seconds
    void TextReset();
    void SetTextDirection();
    bool isScrolling() const { return scrolling; }
    TextScroll();
    void onStart() override;
    void onFrame() override;

private:
    void anchorAt(engine::Vector2 at);
    engine::Ref<engine::RectMask> rectMask2D;
    engine::Ref<engine::Rectangle> contentTransform, rectTransform;
    engine::Ref<engine::Label> content;
    bool scrolling = false, isCentered = false;
    float distance = 0, flowtime = 0, fulltime = 0, updatetime = 0;
};
