#pragma once

#include "engine/animation/tween.h"
#include "engine/scene/routine.h"
#include "engine/ui/label.h"
#include "engine/ui/scroll_view.h"

// Scrolls so far that an item's upper edge comes to the view's.
class ScrollViewNevigation : public engine::Component {
public:
    engine::Ref<engine::ScrollView> scrollRect;
    engine::Ref<engine::Rectangle> viewport, content, targetPort;
    engine::Vector2 pos{0}; // for the scripts
    void Init();
    void Nevigate(engine::Rectangle* item);
    void onStart() override { Init(); }

private:
    engine::Keep<engine::Tween> glide;
};

// A slider and a scroll bar that turn each other the other way round.
class ScrollViewSlider : public engine::Component {
public:
    engine::Ref<engine::ScrollBar> scrollbar;
    engine::Ref<engine::Slider> slider;
    void setScrollView();
    void setSliderValue();
};

// A line of text that wanders across its parent, again and again.
class ScrollTextEffect : public engine::Component {
public:
    engine::Ref<engine::Rectangle> parentRectTransform, textRectTransform;
    float speed = 1, duration = 1; // 100 units a second; seconds
    void RepeatScroll();
    float GetDuration();
    void onCreate() override;
    void onStart() override;
    void onEnable() override;

private:
    engine::Routine wander();
    engine::Keep<engine::RunningRoutine> wandering;
    bool hasBegun = false;
};

// A line that is too long for its box slides to its end and back.
class TextScroll : public engine::Component {
public:
    int softness = 0;    // of the box's edges while it slides
    engine::Curve curve; // how far it is, 0 to 1, by the second
    void TextReset();
    void SetTextDirection();
    bool isScrolling() const { return activate; }
    TextScroll();
    void onStart() override;
    void onFrame() override;

private:
    void hang(engine::Vector2 at);
    engine::Ref<engine::RectMask> rectMask2D;
    engine::Ref<engine::Rectangle> contentTransform, rectTransform;
    engine::Ref<engine::Label> content;
    bool activate = false, isMidText = false;
    float distance = 0, flowtime = 0, fulltime = 0, updatetime = 0;
};
